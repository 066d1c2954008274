//===- NamedConstants.h - Constants that the driver supplies --------------===//
//
// They are found by their numbers.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_NAMEDCONSTANTS_H
#define ZCC_FRONTEND_BUILDER_NAMEDCONSTANTS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

// Of the draw, from constant RAM.
void declareDrawParameters(CodeGenHelper &Builder);
void declareFramebufferTime(CodeGenHelper &Builder);

/// A constant that the driver supplies, by its number.
Symbol *getOrCreateNamedConstantSymbol(CodeGenHelper &Builder, unsigned Number,
                                       const SymbolType &Ty);
Symbol *findNamedConstantSymbol(const CodeGenHelper &Builder, unsigned Number);
Operand *declareNamedConstantVariable(CodeGenHelper &Builder, Symbol *Sym, llvm::Constant *Default);
Operand *declareScalarSymbol(CodeGenHelper &Builder, uint32_t Semantic, Symbol *Sym, bool IsInt,
                             bool IsUint, llvm::Constant *Initializer = nullptr);
Operand *declareNamedConstantArray(CodeGenHelper &Builder, Symbol *Sym, unsigned VectorSize,
                                   unsigned ArraySize, bool IsInt, bool IsUint);
Operand *declareFloatConstantOne(CodeGenHelper &Builder, Symbol *Sym);
Operand *declareVectorConstantZero(CodeGenHelper &Builder, Symbol *Sym, unsigned Count, bool IsInt,
                                   bool IsUint);
Operand *declareYUVMatrixArray(CodeGenHelper &Builder, Symbol *Sym);
/// A matrix of two rows and columns; Negate turns its second row around.
Operand *loadRotationMatrixConstant(CodeGenHelper &Builder, Symbol *Sym, bool Negate,
                                    llvm::Instruction *Before = nullptr);
llvm::Value *selectSampleIdForConditionalMsaa(CodeGenHelper &Builder, llvm::Value *SampleIndex);

//===--- What several of the builder's files need ----------------------------===//

Operand *declareVec2ConstantZero(CodeGenHelper &Builder, Symbol *Sym);
Operand *declareWithOperand(CodeGenHelper &Builder, Symbol *Sym, llvm::Type *ElementTy,
                            llvm::Constant *Initializer, uint32_t TypeFlags);

} // namespace zcc

#endif
