//===- OperandValues.h - What operands hold -------------------------------===//
//
// Loads them, and handles their components and the memory behind them.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_OPERANDVALUES_H
#define ZCC_FRONTEND_BUILDER_OPERANDVALUES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

// Values of 8 bits live in registers of 16. Their upper bits are what the last operation left.
void mask8BitValues(CodeGenHelper &Builder, const Operand *O, LLVMOperand &Record, bool SignExtend);
llvm::Value *normalize8BitValue(CodeGenHelper &Builder, llvm::Value *V, bool IsUnsigned);

llvm::Constant *getNullPointerInAddressSpace(const llvm::GlobalVariable *GV, unsigned Space);
void setVec2x32PromotionBlocked(CodeGenHelper &Builder, llvm::StringRef GlobalName, bool Allowed);

//===--- What several of the builder's files need ----------------------------===//

llvm::Value *convertLoadedScalar(CodeGenHelper &Builder, const Operand *O, llvm::Value *V,
                                 llvm::Instruction *Before = nullptr);
LLVMOperand loadMatrixIntoRecord(CodeGenHelper &Builder, Operand *Matrix,
                                 llvm::Instruction *Before = nullptr);
llvm::Value *signExtend8BitValue(CodeGenHelper &Builder, llvm::Value *V);
OperandValueCache *getValueCache(const CodeGenHelper &Builder, const Operand *O);

void createComponentMap(CodeGenHelper &Builder, LLVMOperand &Record,
                        llvm::Instruction *Before = nullptr);
void zeroInitialize(CodeGenHelper &Builder, llvm::Type *Ty, llvm::Value *Pointer,
                    llvm::Instruction *Before = nullptr);
/// Does the address select one element of a vector?
bool splitVectorElementAddress(CodeGenHelper &Builder, llvm::Value *Address, llvm::Value *&Vector,
                               llvm::Value *&Index);
/// The same for an input whose components are counted among those of all inputs.
bool splitComponentAddress(CodeGenHelper &Builder, llvm::Value *Address, llvm::Value *&Vector,
                           llvm::Value *&Component);

/// One vector of them, or the only one.
llvm::Value *packComponents(CodeGenHelper &Builder, llvm::ArrayRef<llvm::Value *> Components);

} // namespace zcc

#endif
