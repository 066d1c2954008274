//===- ZGPUEmulate.h - 64-bit integers become pairs of words --------------===//
//
//   %s = add i64 %a, %b   =>   %s_lo = add i32 %a_lo, %b_lo
//                              %carry = icmp ult i32 %s_lo, %a_lo
//                              ...
//
// The pass goes through a function in an order in which each definition comes before
// its uses; only PHIs get their incoming values at the end. Each 64-bit value has its words
// in the value map from then on. Where it is needed whole, as in a call or an atomic, it is
// put together again, once, behind its definition.
//
// Integers of 33 to 63 bits are pairs too, with anything above the value. SelectableTypes runs
// first: it computes with them in 64 bits, and has no vectors left but those in memory and at
// the borders of functions.
//
// ZGPUEmulate.cpp        the walk through a function, and the value map
// ...Instructions.cpp    instructions
// ...Calls.cpp           calls of intrinsics
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_INT64_ZGPUEMULATE_H
#define ZGPU_BACKEND_INT64_ZGPUEMULATE_H

#include "Optimizer/Support/ZGPUInstMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Pass.h"

namespace zgpu {

class ZGPUEmulate : public llvm::FunctionPass {
public:
  static char ID;
  ZGPUEmulate() : FunctionPass(ID) {}
  llvm::StringRef getPassName() const override { return "Emulate Corvid BC instructions"; }
  bool runOnFunction(llvm::Function &F) override;

private:
  // The walk.
  void generateMapForI64Arguments(llvm::Function &F, llvm::BasicBlock &BB);
  void emulateBlocks(llvm::Function &F);
  void finishPHIs();
  void eraseTranslated();

  // The value map.
  Words getWords(llvm::Value *V, unsigned Element = 0);
  llvm::Value *getWhole(llvm::Value *V);
  void replaceWith(llvm::Instruction &I, llvm::ArrayRef<llvm::Value *> Components);
  void replaceWith(llvm::Instruction &I, Words W) {
    replaceWith(I, llvm::ArrayRef<llvm::Value *>{W.Low, W.High});
  }
  void replaceWith(llvm::Instruction &I, llvm::Value *Scalar);
  void replaceWithVector(llvm::Instruction &I, llvm::Value *Vector);

  // Rules for instructions. Each one leaves I as it is, or calls replaceWith.
  void emulateInstruction(llvm::Instruction &I);
  void emulateAsI64Instruction(llvm::Instruction &I);
  void emulateBinaryOperator(llvm::BinaryOperator &I);
  void emulateICmp(llvm::ICmpInst &I);
  void emulateSelect(llvm::SelectInst &I);
  void emulateFreeze(llvm::FreezeInst &I);
  void emulatePHI(llvm::PHINode &I);
  void emulateExtend(llvm::CastInst &I);
  void emulateTrunc(llvm::TruncInst &I);
  void emulateIntToFP(llvm::CastInst &I);
  void expandFPToI64(llvm::CastInst &I);
  void emulatePtrToInt(llvm::PtrToIntInst &I);
  void emulateIntToPtr(llvm::IntToPtrInst &I);
  void emulateBitCast(llvm::BitCastInst &I);
  void emulateExtractElement(llvm::ExtractElementInst &I);
  void emulateInsertElement(llvm::InsertElementInst &I);
  void emulateShuffleVector(llvm::ShuffleVectorInst &I);

  // Rules for calls of intrinsics.
  void emulateIntrinsic(llvm::CallInst &I);
  void emulateIAbsNeg(llvm::CallInst &I, unsigned Mode);
  void emulateMinMax(llvm::CallInst &I, llvm::CmpInst::Predicate Pred);
  void emulateCountZeros(llvm::CallInst &I, unsigned WordID, bool FromTop, bool HasNone);
  void emulateCtpop(llvm::CallInst &I);
  void emulateReversal(llvm::CallInst &I);
  void emulateIShuffle(llvm::CallInst &I);
  void emulateLoadComponent(llvm::CallInst &I);
  void emulateAsVector(llvm::CallInst &I, unsigned VectorID);
  void emulateCombineOrCreateMap(llvm::CallInst &I);
  void emulateInterpolate(llvm::CallInst &I);
  void emulateDotProduct(llvm::CallInst &I);

  ZGPUInstMap ValueMap{/*SplitsWideIntegers=*/true};
  /// Instructions that go when the function is done, and their 64-bit values where one was needed.
  llvm::MapVector<llvm::Instruction *, llvm::Value *> Translated;
  std::vector<llvm::PHINode *> OpenPHIs; ///< the new ones have no incoming values yet
};

} // namespace zgpu

#endif
