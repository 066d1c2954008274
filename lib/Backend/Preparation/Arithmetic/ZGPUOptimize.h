//===- ZGPUOptimize.h - Cheap arithmetic in place of dear one -------------===//
//
// Divisions by known numbers become products, narrow products take one instruction, and a
// float is divided by multiplying with a reciprocal:
//
//   udiv i32 %x, 10             =>   lshr (mulhi(%x, 0xCCCCCCCD)), 3
//   mul (and %x, 65535), 300    =>   umull16(%x, 300)
//   fdiv float %x, %y           =>   fmul %x, (rcp(%y))
//
// This comes before uniforms and constants move into registers: a number in a register tells
// nobody what it is.
//
// ZGPUOptimize.cpp   the walk, and which rule is for which instruction
// Divisions.cpp      integers, divided by a known number
// Products.cpp       products, masks, multiply-adds and limits of integers
// Reciprocals.cpp    divisions, zeros, signs and conversions of floats
// Offsets.cpp        addresses, coordinates and vectors of one element
// ZGPURematerializer large kernels compute cheap values again behind barriers
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_ARITHMETIC_ZGPUOPTIMIZE_H
#define ZGPU_BACKEND_PREPARATION_ARITHMETIC_ZGPUOPTIMIZE_H

#include "Foundation/PassEntry.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Pass.h"

namespace zgpu {

class ZGPUOptimize : public llvm::FunctionPass {
public:
  static char ID;
  ZGPUOptimize() : FunctionPass(ID) {}
  llvm::StringRef getPassName() const override { return "Optimize ZGPU "; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(llvm::Function &F) override;

private:
  /// Each returns what takes the instruction's place, made with B; the instruction itself when it
  /// has changed; null when nothing has.
  using Builder = llvm::IRBuilderBase;
  llvm::Value *optimizeUDiv(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeSDiv(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeURem(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeSRem(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeAdd(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeMul(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeShl(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeSelect(llvm::Instruction &I, Builder &B);

  llvm::Value *optimizeIToFP(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeFDiv(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeFAdd(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeFSub(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeGEP(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeIntrinsicCall(llvm::Instruction &I, Builder &B);
  llvm::Value *simplifyCoordinateOperand(llvm::Instruction &Current, Builder &B);
  llvm::Value *optimizeExtractElement(llvm::Instruction &I, Builder &B);
  llvm::Value *optimizeInsertElement(llvm::Instruction &I, Builder &B);

  llvm::Value *optimize(llvm::Instruction &I, Builder &B);
  bool visit(llvm::Instruction &I, Builder &B);
  /// Are divisions of unsigned integers left to selection?
  bool keepsUnsignedDivisions(const llvm::Function &F) const;

  llvm::SmallVector<llvm::Instruction *, 16> Worklist; ///< the next one stands last
  llvm::SmallVector<llvm::Instruction *, 8> Made;      ///< for the visited instruction
  llvm::SmallVector<llvm::WeakVH, 16> Dead;            ///< replaced; they go when the walk is over
  bool IsKernel = false;
  bool SkipsUnsignedDivisions = false;
  bool KeepsFloatDivisions = false; ///< in large shaders, on chips that want it so
};

/// The quotient of X and a known number. The width is 16 or 32.
llvm::Value *expandUDivByConstant(llvm::IRBuilderBase &B, llvm::Value *X, const llvm::APInt &D);
llvm::Value *expandSDivByConstant(llvm::IRBuilderBase &B, llvm::Value *X, const llvm::APInt &D);

} // namespace zgpu

#endif
