//===- Kill.cpp - Fragments that end early -----------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/CodeGenHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

CallInst *CodeGenHelper::generateKill(Value *Condition) {
  return callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, Condition);
}

void CodeGenHelper::generateDiscard() {
  mDiscardOutsideMain |= !mInMainFunction;
  generateKill(ConstantInt::getTrue(getContext()));
}

CallInst *CodeGenHelper::generateDemote(Value *HelperFlag) {
  mHasDemote = true;
  createStore(ConstantInt::getTrue(getContext()), HelperFlag);
  return callIntrinsic(zgpu::Intrinsic::zgpu_demote_to_helper_invocation, {}, {});
}

CallInst *CodeGenHelper::generateTerminateInvocation() {
  mHasTerminate = true;
  return callIntrinsic(zgpu::Intrinsic::zgpu_terminate_invocation, {}, {});
}

//===----------------------------------------------------------------------===//
// Kills that wait for the end of the shader
//===----------------------------------------------------------------------===//

void CodeGenHelper::initKillFlags() {
  if (mGlobalKill)
    createStore(ConstantInt::getFalse(getContext()), mGlobalKill, getFirstNonAllocaInstruction());
}

void CodeGenHelper::emitGlobalKill() {
  if (!mGlobalKill)
    return;
  if (mDiscardOutsideMain || mHasReturned) {
    callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, createLoad(mGlobalKill, "", mExitInsertPoint),
                  mExitInsertPoint);
    return;
  }
  for (BasicBlock *Block : mKillBlocks) {
    Instruction *First = &*Block->getFirstInsertionPt();
    callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, createLoad(mGlobalKill, "", First), First);
  }
}

} // namespace zcc
