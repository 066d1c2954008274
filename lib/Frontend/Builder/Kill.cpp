//===- Kill.cpp - Fragments that end early -----------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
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

void CodeGenHelper::createRT0WriteTest() { mRT0WriteTest = createFlag(ModuleName::RT0WriteTest); }

void CodeGenHelper::recordRT0WriteTest(Operand *Index) {
  Value *V = getOperandValue(Index).mValues[0];
  if (!V->getType()->isIntegerTy())
    V = createCast(Instruction::FPToUI, V, mInt32Ty);
  Value *IsFirst = createCmp(CmpInst::ICMP_EQ, V, Constant::getNullValue(V->getType()));
  createStore(createBinaryOp(Instruction::Or, createLoad(mRT0WriteTest), IsFirst), mRT0WriteTest);
}

//===----------------------------------------------------------------------===//
// Kills that wait for the end of the shader
//===----------------------------------------------------------------------===//

void CodeGenHelper::initKillFlags() {
  for (GlobalVariable *Flag : {mGlobalKill, mRT0WriteTest})
    if (Flag)
      createStore(ConstantInt::getFalse(getContext()), Flag, getFirstNonAllocaInstruction());
}

void CodeGenHelper::emitGlobalKill() {
  if (!mGlobalKill && !mRT0WriteTest)
    return;
  bool IsLate = mDiscardOutsideMain || mHasReturned;
  if (mGlobalKill && !IsLate)
    for (BasicBlock *Block : mKillBlocks) {
      Instruction *First = &*Block->getFirstInsertionPt();
      callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, createLoad(mGlobalKill, "", First), First);
    }
  Value *Kill = mGlobalKill && IsLate ? createLoad(mGlobalKill, "", mExitInsertPoint) : nullptr;
  if (mRT0WriteTest) {
    Value *Missed =
        createBinaryOp(Instruction::Xor, createLoad(mRT0WriteTest, "", mExitInsertPoint),
                       ConstantInt::getTrue(getContext()), "", mExitInsertPoint);
    Kill = Kill ? createBinaryOp(Instruction::Or, Kill, Missed, "", mExitInsertPoint) : Missed;
  }
  if (Kill)
    callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, Kill, mExitInsertPoint);
}

} // namespace zcc
