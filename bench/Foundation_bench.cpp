// Questions that passes ask for each instruction.

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Module.h"
#include <benchmark/benchmark.h>

using namespace llvm;
using namespace zgpu;

static void ChipHasFlag(benchmark::State &State) {
  selectChip(0x51010000);
  for (auto _ : State)
    benchmark::DoNotOptimize(getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC));
}
BENCHMARK(ChipHasFlag);

static void IntrinsicOfCall(benchmark::State &State) {
  LLVMContext Context;
  Module M("m", Context);
  Function *F =
      zgpu::Intrinsic::getDeclaration(&M, zgpu::Intrinsic::zgpu_mad, {Type::getFloatTy(Context)});
  for (auto _ : State)
    benchmark::DoNotOptimize(getIntrinsicID(*F));
}
BENCHMARK(IntrinsicOfCall);

static void SlotOfContext(benchmark::State &State) {
  LLVMContext Context;
  for (auto _ : State)
    benchmark::DoNotOptimize(getContextSlot(Context, ContextSlot::FloatControl));
}
BENCHMARK(SlotOfContext);
