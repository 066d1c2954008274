/*
 * Picks the blocks whose a1 samples are rewritten before scheduling and hands them to
 * rewriteA1Block. A first pass collects the blocks with more than one opcode of such samples and
 * marks the loops that hold a block near the function's peak pressure. Collected blocks in a
 * marked loop are selected; the others are then measured against them by pressure and instruction
 * counts. If none is selected, nothing is rewritten. The simple mode skips all this and goes by
 * pressure alone.
 */
#include "Backend/Scheduling/OnRequest/A1Grouping.h"
#include "Backend/Machine/A1Moves.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool>
    SimpleA1Grouping("simple-a1-grouping",
                     cl::desc("Only use register pressure of BB to control A1 grouping heuristic"),
                     cl::init(false), cl::Hidden);

namespace {

/// A block whose samples with a1 are of several kinds.
struct MixedBlock {
  MachineBasicBlock *MBB;
  unsigned Pressure;
  unsigned NumInstrs = 0, NumTextures = 0, NumLoadStores = 0;
  bool IsSelected = false;
};

} // namespace

static bool isMixed(const MachineBasicBlock &MBB) {
  unsigned First = 0;
  for (const MachineInstr &MI : MBB) {
    if (!TEXInstrInfo::isA1Form(MI))
      continue;
    if (First && First != MI.getOpcode())
      return true;
    First = MI.getOpcode();
  }
  return false;
}

/// Does the block do about the same as a selected one, with registers to spare?
static bool isSpared(const MixedBlock &Block, ArrayRef<MixedBlock> Blocks, unsigned Threshold) {
  // Both tests add instead of subtracting, as an unsigned difference could wrap: 100 and 114
  // instructions count as alike, 100 and 115 don't. One selected block that differs is enough to
  // have this one rewritten too.
  constexpr unsigned MostDifference = 14;
  return !Block.IsSelected && all_of(Blocks, [&](const MixedBlock &Selected) {
    return !Selected.IsSelected ||
           (Block.Pressure < Threshold && Block.NumLoadStores == Selected.NumLoadStores &&
            Block.NumTextures == Selected.NumTextures &&
            Block.NumInstrs + MostDifference >= Selected.NumInstrs &&
            Selected.NumInstrs + MostDifference >= Block.NumInstrs);
  });
}

void groupA1Samples(MachineFunction &MF, const MachineLoopInfo *MLI, const LivenessMap &Pressures,
                    unsigned FunctionPressure) {
  if (Pressures.empty() || !(MLI || SimpleA1Grouping))
    return;
  // Truncated to whole registers: a function pressure of 30 gives 19, while a loop becomes hot
  // through a block with 29 or more.
  const unsigned Threshold = 0.66 * FunctionPressure;
  std::vector<MixedBlock> Mixed;
  SmallPtrSet<const MachineLoop *, 8> HotLoops;
  for (MachineBasicBlock &MBB : MF) {
    auto Found = Pressures.find(MBB.getNumber());
    MixedBlock Block = {&MBB, Found == Pressures.end() ? 0 : Found->second.PeakPressure};
    if (MLI && 0.95 * FunctionPressure < Block.Pressure)
      if (const MachineLoop *Loop = MLI->getLoopFor(&MBB))
        HotLoops.insert(Loop);
    if (isMixed(MBB))
      Mixed.push_back(Block);
  }
  if (SimpleA1Grouping) {
    for (const MixedBlock &Block : Mixed)
      if (Block.Pressure > Threshold)
        rewriteA1Block(*Block.MBB);
    return;
  }
  for (MixedBlock &Block : Mixed) {
    // A block outside all loops yields null, which is never in the set. getLoopFor names the
    // innermost loop, so pressure in an inner loop doesn't select blocks of the loop around it.
    Block.IsSelected = HotLoops.count(MLI->getLoopFor(Block.MBB));
    Block.NumInstrs = Block.MBB->size();
    for (const MachineInstr &MI : *Block.MBB)
      if (MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL ||
          ZGPUInstrInfo::isTextureInstruction(MI))
        ++Block.NumTextures;
      else
        Block.NumLoadStores += ZGPUInstrInfo::isLoadStoreInstruction(MI);
  }
  if (none_of(Mixed, [](const MixedBlock &Block) { return Block.IsSelected; }))
    return;
  std::vector<MachineBasicBlock *> Rewritten;
  for (const MixedBlock &Block : Mixed)
    if (!isSpared(Block, Mixed, Threshold))
      Rewritten.push_back(Block.MBB);
  for (MachineBasicBlock *MBB : Rewritten)
    rewriteA1Block(*MBB);
}

} // namespace zgpu
