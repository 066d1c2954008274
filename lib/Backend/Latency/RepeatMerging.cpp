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
#include "Foundation/Chips.h"
#include "llvm/ADT/DepthFirstIterator.h"

using namespace llvm;

namespace zgpu {

/// What an instruction may carry for all of its runs: they come before the first.
static constexpr uint64_t BeforeFirstRun = Mod::LongSync | Mod::ShortSync | Mod::Jump;

/// Where two runs with halves share a cycle, whoever reads the results would come too early.
static bool isFasterRepeated(const MachineInstr &MI) {
  return getTargetFeatureFlag(ChipFlag::ZF_PACKS_HALF_REPEATS) &&
         ZGPUInstrInfo::isHalfPrecisionDst(MI);
}

static bool isMergeable(const MachineInstr &MI) {
  return ZGPUVectorize::isRepeatable(MI) && !isFasterRepeated(MI);
}

bool canFormRepeat(const MachineInstr &First, const MachineInstr &Next) {
  ZGPUVectorize::Increments Advances = {};
  return isMergeable(First) &&
         ZGPUVectorize::canVectorizeALU(First, Next, 1, Advances, false, BeforeFirstRun);
}

void ZGPUPostLatencyPass::mergeRepeats() {
  if (TM->getCompileOptions().DisableRepeatMerging)
    return;
  SmallPtrSet<const MachineBasicBlock *, 8> Preamble; // the scalar ALU repeats nothing
  if (MachineBasicBlock *End = TM->getPreamble(*MF))
    Preamble.insert(idf_begin(End), idf_end(End));
  RepeatHazards Hazards(*MF);
  for (MachineBasicBlock &MBB : *MF) {
    if (Preamble.count(&MBB))
      continue;
    Hazards.enterBlock();
    for (MachineInstr &First : MBB) {
      Hazards.pass(First);
      auto Next = std::next(First.getIterator());
      if (Next == MBB.end() || Next->getOpcode() != First.getOpcode() || !isMergeable(First) ||
          ZGPUVectorize::isRepeatRestricted(First, Hazards))
        continue;
      SmallVector<MachineInstr *, 3> Others;
      ZGPUVectorize::Increments Advances = {};
      while (Others.size() + 1 != ZGPUVectorize::VECTOR_LIMIT && Next != MBB.end() &&
             ZGPUVectorize::canVectorizeALU(First, *Next, Others.size() + 1, Advances, false,
                                            BeforeFirstRun))
        Others.push_back(&*Next++);
      if (!Others.empty())
        ZGPUVectorize::makeRepeat(First, Others, Advances);
    }
  }
}

} // namespace zgpu
