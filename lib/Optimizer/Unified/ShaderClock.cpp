//===- ShaderClock.cpp - What time is it? ---------------------------------===//
//
// The hardware counts the cycles of a unit, which is enough for the lanes of a subgroup. The
// device has one clock for all, in memory: a lane reads it for the whole wave.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// The front ends' codes of who shares a clock.
enum ClockScope : uint64_t { DeviceClock = 1, WorkGroupClock = 2, SubgroupClock = 4 };

Value *Expander::expandReadShaderClock(CallInst &Call) {
  auto *Scope = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  if (!Scope)
    return nullptr;
  switch (Scope->getZExtValue()) {
  case WorkGroupClock:
  case SubgroupClock:
    if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SUBGROUP_CLOCK)) {
      IRBuilder<> Builder(&Call);
      return Builder.CreateBitCast(createCall(Builder, Intrinsic::zgpu_get_cycle, {}, {}),
                                   Call.getType());
    }
    [[fallthrough]];
  case DeviceClock:
    return readDeviceClock(Call);
  default:
    assert(false && "unknown clock scope");
    return nullptr;
  }
}

Value *Expander::readDeviceClock(CallInst &Call) {
  Type *T = Call.getType();
  IRBuilder<> Builder(&Call);
  Value *IsReader = createCall(Builder, Intrinsic::zgpu_getone, {}, {});

  GlobalVariable *Shared = M.getGlobalVariable("ugpr_clockValue", /*AllowInternal=*/true);
  if (!Shared)
    Shared = new GlobalVariable(M, T, /*isConstant=*/false, GlobalValue::InternalLinkage,
                                Constant::getNullValue(T), "ugpr_clockValue", nullptr,
                                GlobalValue::NotThreadLocal, AddressSpace::UGPR);
  Value *Place = Builder.CreateBitCast(Shared, T->getPointerTo(AddressSpace::UGPR));

  Instruction *End = SplitBlockAndInsertIfThen(IsReader, &Call, /*Unreachable=*/false);
  End->getParent()->setName("readRBBMClock");
  Builder.SetInsertPoint(End);
  PointerType *Global = T->getPointerTo(AddressSpace::Global);
  Value *Clock;
  if (isKernelModule(&M)) {
    Clock = createCall(Builder, Intrinsic::zgpu_get_uche_trap_base_reg, {Global}, {});
  } else {
    const unsigned Bits = M.getDataLayout().getPointerSizeInBits(AddressSpace::Global);
    Clock =
        Builder.CreateIntToPtr(Builder.getInt(APInt(64, Options.ClockAddress).zextOrTrunc(Bits)),
                               Global, "uche_trap_base_ptr");
  }
  Builder.CreateStore(Builder.CreateLoad(T, Clock, /*isVolatile=*/true, "counter_load"), Place);

  Builder.SetInsertPoint(&Call);
  return Builder.CreateLoad(T, Place, "readClockLoad");
}

} // namespace zgpu
