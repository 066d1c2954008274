//===- RepeatMerging.cpp - One instruction for consecutive registers ------===//
//
// Neighbours that ZGPUVectorize takes for one repeat become one. That takes a part of the words. It
// also takes the same time, since the waits are there already: only instructions that follow one
// another without any become one, so each run starts when its instruction did.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/Passes.h"
#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Machine/ZGPUVectorize.h"
#include "Backend/Target/CompileOptions.h"

using namespace llvm;

namespace zgpu {

/// What an instruction may carry for all of its runs: they come before the first.
static constexpr uint64_t BeforeFirstRun = Mod::LongSync | Mod::ShortSync | Mod::Jump;

bool canFormRepeat(const MachineInstr &First, const MachineInstr &Next) {
  ZGPUVectorize::Increments Advances = {};
  return ZGPUVectorize::isRepeatable(First) &&
         ZGPUVectorize::canVectorizeALU(First, Next, 1, Advances, BeforeFirstRun);
}

/// Where two runs with halves share a cycle, whoever reads the results would come too early, so
/// those have been merged before.
void ZGPUPostLatencyPass::mergeRepeats() {
  if (!TM->getCompileOptions().DisableRepeatMerging)
    ZGPUVectorize::mergeNeighbours(
        *MF, [](const MachineInstr &MI) { return !ZGPUVectorize::isFasterRepeated(MI); },
        BeforeFirstRun);
}

} // namespace zgpu
