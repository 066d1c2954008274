//===- ZGPUBreakComplexExprUtils.h - Products and sums in one instruction -===//
//
// The GPU multiplies and adds in one step. The functions here look at one addition,
// subtraction or multiplication of floats and the expression around it:
//
//   fadd (fmul %x, %y), %z       =>   llvm.zgpu.mad(%x, %y, %z)
//   fsub %z, (fmul %x, %y)       =>   llvm.zgpu.mad(absneg(%x, 1), %y, %z)
//   fadd (fmul %x, 2.0), 1.0     =>   llvm.zgpu.add.mul2(%x, 0.5)     on chips that have it
//   fmul %x, 1.0                 =>   %x
//
// They are for scalars of 16 and 32 bits. A value that must be precise is left alone: it
// makes a difference whether the product is rounded.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_ZGPUBREAKCOMPLEXEXPRUTILS_H
#define ZGPU_BACKEND_PREPARATION_ZGPUBREAKCOMPLEXEXPRUTILS_H

#include "llvm/IR/Instruction.h"

namespace zgpu {

struct CombineResult {
  llvm::Instruction *NewValue = nullptr; ///< null when an operand has taken the place
  bool Changed = false;
};

/// Each returns whether nobody uses I any more; then the caller deletes it. AllowChain also turns a
/// long sum of products around, so that it begins with the addend.
bool combineFAdd(llvm::Instruction &I, CombineResult *R = nullptr, bool AllowChain = false);
bool combineFSub(llvm::Instruction &I, CombineResult *R = nullptr);
bool combineFMul(llvm::Instruction &I, CombineResult *R = nullptr);

/// New takes I's place. A combine call follows its value only when it says so, or once selection is
/// prepared.
void replaceValue(llvm::Instruction &I, llvm::Value *New);

/// Does V come out of the ALU as a float, with denormals treated as the ALU does?
bool isFloatArithmetic(const llvm::Value *V);

/// Does an instruction need a general register to read V?
bool isRegisterOperand(const llvm::Value *V);

/// How desirable it is to make the multiplication M part of a sum in block B: 0 to 7.
unsigned getMulCombineScore(const llvm::Instruction &M, const llvm::BasicBlock &B);

} // namespace zgpu

#endif
