//===- Conversions.h - Numbers of other types and widths ------------------===//
//
// Also casts of whole aggregates.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_CONVERSIONS_H
#define ZCC_FRONTEND_BUILDER_CONVERSIONS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// An array or a structure of these elements.
llvm::Value *createAggregate(CodeGenHelper &Builder, llvm::Type *Ty,
                             llvm::ArrayRef<llvm::Value *> Elements);
/// Aggregates member by member.
llvm::Value *castAggregateValue(CodeGenHelper &Builder, llvm::Type *Ty, llvm::Value *V,
                                bool SourceSigned, bool DestinationSigned);
/// Null for a constant of another kind.
llvm::Constant *convertAggregate(CodeGenHelper &Builder, llvm::Constant *C, llvm::Type *Ty,
                                 bool IsSigned);

// Returns an operand of the given width; generateQuantizeToF16 uses it to bring halves to single
// width.
Operand *convertOperandWidth(CodeGenHelper &Builder, Operand *O, int Width,
                             unsigned RoundingMode = 0);
// Works on Record in place and returns nothing, so a caller that still needs the old components
// must copy them first.
void convertOperandPrecision(CodeGenHelper &Builder, LLVMOperand &Record, bool To16Bit,
                             bool IsInteger, unsigned RoundingMode = 0,
                             llvm::Instruction *Before = nullptr);

// Keeps the operand's width, except for truth values, which become half or single depending on
// Relaxed.
Operand *generateConversionWithPrecision(CodeGenHelper &Builder, Operand *O, unsigned Operator,
                                         bool Relaxed);
// Width is that of the result, save where a float is truncated without native integers.
Operand *generateConversion(CodeGenHelper &Builder, Operand *O, unsigned Operator, int Width,
                            unsigned RoundingMode = 0);
// The bit conversion at single width with the number of components unchanged.
Operand *generateBitcastOperation(CodeGenHelper &Builder, Operand *O, unsigned Operator);
// A negative ComponentCount keeps the operand's number. Any other must divide it or be a multiple
// of it.
Operand *generateBitConversion(CodeGenHelper &Builder, Operand *O, unsigned Operator, int Width,
                               int ComponentCount = -1);
// The result has single width, whether the operand was a half or not.
Operand *generateQuantizeToF16(CodeGenHelper &Builder, Operand *O);

//===--- What several of the builder's files need ----------------------------===//

LLVMOperand castOperandComponents(CodeGenHelper &Builder, const LLVMOperand &Source, llvm::Type *Ty,
                                  llvm::Instruction::CastOps Op, unsigned RoundingMode = 0,
                                  llvm::Instruction *Before = nullptr);

// In bits. generateBitConversion doesn't use it for the size of quarter-width pieces, but counts 8
// for them itself.
unsigned getIntegerBitWidth(int Width);

} // namespace zcc

#endif
