//===- Operations.h - Operators, comparisons and simple functions ---------===//
//
// Operands may have any width and size. The result is a new operand.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_OPERATIONS_H
#define ZCC_FRONTEND_BUILDER_OPERATIONS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// Operator also takes the codes of compound assignments; the caller stores the result.
Operand *generateBinaryOperator(CodeGenHelper &Builder, Operand *A, Operand *B, unsigned Operator,
                                bool Truncate = false, bool ForceUint = false,
                                bool ForceInt = false);
/// Does a value that takes another width stay what it is? Nobody knows that of a uniform.
bool keepsValue(const LLVMOperand &Record);
/// Loads both operands and brings them to one type. Returns their common width.
int getBinaryOperandValues(CodeGenHelper &Builder, Operand *A, Operand *B, LLVMOperand &ARecord,
                           LLVMOperand &BRecord, llvm::BasicBlock *ABlock = nullptr,
                           llvm::BasicBlock *BBlock = nullptr);
Operand *generateNegate(CodeGenHelper &Builder, Operand *O);
void convertRecord(CodeGenHelper &Builder, LLVMOperand &Record, llvm::Type *Ty, bool SourceSigned,
                   bool DestinationSigned, llvm::BasicBlock *Block = nullptr);

// Types are needed for arrays and structures only.
Operand *generateCompare(CodeGenHelper &Builder, unsigned Operator, Operand *A,
                         const GlslType *AType, Operand *B, const GlslType *BType);
/// A truth value for each component.
Operand *generateVectorCompare(CodeGenHelper &Builder, Operand *A, Operand *B, unsigned Operator,
                               bool IsOrdered = true, bool ExplicitSign = false,
                               bool IsUnsigned = false);

Operand *generateOneOpndIntrinsic(CodeGenHelper &Builder, Operand *O, unsigned Operator,
                                  bool ForceUint = false, bool ForceInt = false);
Operand *generateSelect(CodeGenHelper &Builder, llvm::Value *Condition, Operand *A, Operand *B);
/// Condition has a component for each of theirs.
Operand *selectComponents(CodeGenHelper &Builder, Operand *Condition, Operand *A, Operand *B);
Operand *convertToBoolVector(CodeGenHelper &Builder, Operand *O);
Operand *generateLogicalNot(CodeGenHelper &Builder, Operand *O);
Operand *generateBitwiseNot(CodeGenHelper &Builder, Operand *O);
Operand *generateAnyAll(CodeGenHelper &Builder, Operand *O, unsigned Operator);
Operand *generateFma(CodeGenHelper &Builder, Operand *A, Operand *B, Operand *C);
Operand *generateIncDec(CodeGenHelper &Builder, Operand *O, unsigned Operator);
Operand *generateTwoOpndIntrinsic(CodeGenHelper &Builder, Operand *X, Operand *Y, unsigned Operator,
                                  bool NaNAware = false, bool ForceUint = false,
                                  bool ForceInt = false);
Operand *generateClamp(CodeGenHelper &Builder, Operand *X, Operand *Low, Operand *High,
                       bool NaNAware = false, bool ForceUint = false, bool ForceInt = false);
Operand *generateIsNan(CodeGenHelper &Builder, Operand *O);
Operand *generateIsInf(CodeGenHelper &Builder, Operand *O);
Operand *generateAbs(CodeGenHelper &Builder, Operand *O);

//===--- What several of the builder's files need ----------------------------===//

/// Columns of up to four components.
Operand *createMatrixOperand(CodeGenHelper &Builder, llvm::Value *const (&Elements)[4][4],
                             unsigned Columns, unsigned Rows, int Width);
/// Applies Op to two vectors, component by component.
LLVMOperand combineVectors(CodeGenHelper &Builder, llvm::Instruction::BinaryOps Op, llvm::Value *L,
                           llvm::Value *R);
bool isAdaptable(const CodeGenHelper &Builder, const Operand *O, const LLVMOperand &Record);
void makeMatrix(Operand *O, const LLVMOperand &Shape);

Operand *createBool(CodeGenHelper &Builder, llvm::Value *V, int Width = E_WIDTH_SINGLE);

Operand *mapComponents(CodeGenHelper &Builder, Operand *O,
                       llvm::function_ref<llvm::Value *(llvm::Value *)> Change);

} // namespace zcc

#endif
