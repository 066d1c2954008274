#include "Backend/Scheduling/EvacuationHotspot.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

std::vector<EvacuationCluster> takeWorthwhile(MapVector<unsigned, EvacuationCluster> &&Clusters) {
  std::vector<EvacuationCluster> Result;
  for (auto &Entry : Clusters)
    if (Entry.second.Saving > 0)
      Result.push_back(std::move(Entry.second));
  stable_sort(Result, [](const EvacuationCluster &A, const EvacuationCluster &B) {
    return A.Instrs.size() * B.Saving < B.Instrs.size() * A.Saving;
  });
  return Result;
}

EvacuationHotspot::EvacuationHotspot(MachineFunction &MF, const MachineLoopInfo &Loops,
                                     EvacuationMoves &Moves)
    : MRI(MF.getRegInfo()), Loops(Loops), DomTree(MF), MF(MF), Moves(Moves) {
  PostDomTree.getBase().recalculate(MF);
  if (MachineBasicBlock *End = getPreamble(MF))
    Preamble.insert(idf_begin(End), idf_end(End));
}

unsigned EvacuationHotspot::find(unsigned FPTarget) {
  DenseMap<const MachineInstr *, unsigned> Pressures;
  LivenessMap Blocks;
  const unsigned Highest = ZGPUMIRInterface::computeRegPressure(MF, Pressures, Blocks);
  if (Highest <= FPTarget)
    return Highest;
  Moves.numberPlaces();
  HotMBB = nullptr;
  for (MachineBasicBlock &MBB : MF)
    if (!HotMBB || Blocks[MBB.getNumber()].PeakPressure > Blocks[HotMBB->getNumber()].PeakPressure)
      HotMBB = &MBB;
  const LivenessSummary &Summary = Blocks[HotMBB->getNumber()];
  Live = Summary.PeakFull;
  Live |= Summary.PeakHalf;
  IsHotToEnd = ZGPUMIRInterface::getPressure(Summary.LiveOutFull.count(),
                                             Summary.LiveOutHalf.count()) > FPTarget;
  First = nullptr;
  for (MachineInstr &MI : *HotMBB)
    if (Pressures.lookup(&MI) > FPTarget) {
      LastHot = Moves.getPlace(MI);
      if (!First)
        First = &MI;
    }
  FirstHot = Moves.getPlace(*First);
  computeReachableMBBs();
  return Highest;
}

void EvacuationHotspot::computeReachableMBBs() {
  ReachableMBBs.clear();
  SmallVector<MachineBasicBlock *, 16> Work = {HotMBB};
  while (!Work.empty()) {
    MachineBasicBlock *MBB = Work.pop_back_val();
    if (!ReachableMBBs.insert(MBB).second)
      continue;
    for (MachineBasicBlock *Successor : MBB->successors())
      if (!DomTree.dominates(Successor, MBB))
        Work.push_back(Successor);
  }
}

bool EvacuationHotspot::isGPR(Register Reg) const {
  return Reg.isVirtual() && ZGPURegisterInfo::isGeneralPurposeRegisterClass(MRI.getRegClass(Reg)) &&
         !ZGPURegisterInfo::isUGPRRegisterClass(MRI.getRegClass(Reg));
}

int EvacuationHotspot::getWeight(Register Reg) const {
  return ZGPURegisterInfo::isFullPrecisionRegisterClass(MRI.getRegClass(Reg)) ? 2 : 1;
}

MachineBasicBlock *EvacuationHotspot::getUseMBB(const MachineOperand &Use) {
  const MachineInstr &Reader = *Use.getParent();
  return Reader.isPHI() ? Reader.getOperand(Reader.getOperandNo(&Use) + 1).getMBB()
                        : const_cast<MachineBasicBlock *>(Reader.getParent());
}

bool EvacuationHotspot::isAbove(const MachineInstr &MI) const {
  const MachineBasicBlock *MBB = MI.getParent();
  return !Preamble.count(MBB) &&
         (MBB == HotMBB ? Moves.getPlace(MI) < FirstHot : !ReachableMBBs.count(MBB));
}

bool EvacuationHotspot::isTarget(const MachineBasicBlock &MBB) const {
  return ReachableMBBs.count(&MBB) && (&MBB != HotMBB || !IsHotToEnd) && !Preamble.count(&MBB) &&
         !MBB.isEHPad() && !MBB.hasAddressTaken();
}

bool EvacuationHotspot::isBelow(const MachineOperand &Use) const {
  const MachineBasicBlock *MBB = getUseMBB(Use);
  return isTarget(*MBB) &&
         (MBB != HotMBB || Use.getParent()->isPHI() || Moves.getPlace(*Use.getParent()) > LastHot);
}

bool EvacuationHotspot::isNeededFor(const MachineOperand &Use) const {
  const MachineInstr &Reader = *Use.getParent();
  const MachineBasicBlock *MBB = getUseMBB(Use);
  if (MBB == HotMBB ? Reader.isPHI() || Moves.getPlace(Reader) >= FirstHot
                    : ReachableMBBs.count(MBB))
    return true;
  // The next round of a loop needs it again.
  const MachineLoop *Loop = Loops.getLoopFor(HotMBB);
  while (Loop && !Loop->contains(MBB))
    Loop = Loop->getParentLoop();
  return Loop && !Loop->contains(MRI.getVRegDef(Use.getReg()));
}

} // namespace zgpu
