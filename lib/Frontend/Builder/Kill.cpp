//===- Kill.cpp - Fragments that end early -----------------------------------===//

#include "Frontend/Builder/Kill.h"
#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/InterfaceCopies.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Emits the instructions that end a fragment or turn it into a helper, and records in the builder
// which kinds occur. Kills can also wait in the flag mGlobalKill: initKillFlags clears it at the
// start of the shader, and emitGlobalKill reads it near the end and kills if it is set. The latter
// depends on what the body has recorded, so it has to run once the body is complete.
CallInst *generateKill(CodeGenHelper &Builder, Value *Condition) {
  return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, Condition);
}

void generateDiscard(CodeGenHelper &Builder) {
  // Once set, this stays set; emitGlobalKill then chooses the common exit.
  Builder.mDiscardOutsideMain |= !Builder.mInMainFunction;
  generateKill(Builder, ConstantInt::getTrue(Builder.getContext()));
}

// The flag is set before the demotion, so reads of it that follow see a helper.
CallInst *generateDemote(CodeGenHelper &Builder, Value *HelperFlag) {
  Builder.mHasDemote = true;
  Builder.createStore(ConstantInt::getTrue(Builder.getContext()), HelperFlag);
  return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_demote_to_helper_invocation, {}, {});
}

CallInst *generateTerminateInvocation(CodeGenHelper &Builder) {
  Builder.mHasTerminate = true;
  return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_terminate_invocation, {}, {});
}

//===----------------------------------------------------------------------===//
// Kills that wait for the end of the shader
//===----------------------------------------------------------------------===//

void initKillFlags(CodeGenHelper &Builder) {
  // Without this store, a path that never sets the flag would have no defined value to read at the
  // end.
  if (Builder.mGlobalKill)
    Builder.createStore(ConstantInt::getFalse(Builder.getContext()), Builder.mGlobalKill,
                        getFirstNonAllocaInstruction(Builder));
}

void emitGlobalKill(CodeGenHelper &Builder) {
  if (!Builder.mGlobalKill)
    return;
  // With a discard in another function or an early return, the listed blocks are not relied on;
  // one check at the common exit serves instead.
  if (Builder.mDiscardOutsideMain || Builder.mHasReturned) {
    Builder.callIntrinsic(zgpu::Intrinsic::zgpu_kill, {},
                          Builder.createLoad(Builder.mGlobalKill, "", Builder.mExitInsertPoint),
                          Builder.mExitInsertPoint);
    return;
  }
  for (BasicBlock *Block : Builder.mKillBlocks) {
    // The insertion point lies behind any phi nodes, which must stay first. Load and kill both go
    // before it, in that order.
    Instruction *First = &*Block->getFirstInsertionPt();
    Builder.callIntrinsic(zgpu::Intrinsic::zgpu_kill, {},
                          Builder.createLoad(Builder.mGlobalKill, "", First), First);
  }
}

} // namespace zcc
