//===- WaysOut.cpp - Ways out of loops become jumps -----------------------===//
//
// A way out of a loop in which fibers meet leads back, too, so that it stays in the loop (see
// Foundation/Meetings.h). Nobody takes that way:
//
//   bany (no condition), behind         jump behind
//   jump head
//
// That comes when all blocks have their places and all marks are set: from here on the order of the
// blocks says who waits for whom.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/WaysOut.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/TargetInstrInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class WaysOut : public MachineFunctionPass {
public:
  static char ID;
  WaysOut() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Ways out of loops"; }

  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  void makeJump(MachineBasicBlock &MBB, MachineInstr &WayOut);
  void removeUnreached(MachineBasicBlock *MBB);
  void forward(MachineBasicBlock &MBB);

  const TargetInstrInfo *TII;
  /// Blocks with a way out, but for those that only a way back has led to.
  SmallSetVector<MachineBasicBlock *, 4> Blocks;
};

} // namespace

void WaysOut::makeJump(MachineBasicBlock &MBB, MachineInstr &WayOut) {
  MachineBasicBlock *Behind = FLOWInstrInfo::getBranchTargetMBB(WayOut);
  MBB.erase(WayOut.getIterator(), MBB.end());
  TII->insertUnconditionalBranch(MBB, Behind, DebugLoc());
  for (MachineBasicBlock *Next : SmallVector<MachineBasicBlock *, 2>(MBB.successors()))
    if (Next != Behind) {
      MBB.removeSuccessor(Next);
      removeUnreached(Next);
    }
}

/// What was copied for the way back. The shader's first block is reached without a branch.
void WaysOut::removeUnreached(MachineBasicBlock *MBB) {
  if (!MBB->pred_empty() || MBB->isEntryBlock() || MBB->succ_size() != 1)
    return;
  MachineBasicBlock *Next = *MBB->succ_begin();
  MBB->removeSuccessor(Next);
  Blocks.remove(MBB);
  MBB->eraseFromParent();
  removeUnreached(Next);
}

/// Who comes to a block that only jumps can go on at once.
void WaysOut::forward(MachineBasicBlock &MBB) {
  if (MBB.size() != 1 || MBB.succ_size() != 1 || MBB.hasAddressTaken())
    return;
  MachineBasicBlock *Behind = *MBB.succ_begin();
  for (MachineBasicBlock *Before : SmallVector<MachineBasicBlock *, 4>(MBB.predecessors())) {
    MachineBasicBlock *True = nullptr, *False = nullptr;
    SmallVector<MachineOperand, 4> Condition;
    if (TII->analyzeBranch(*Before, True, False, Condition) || Before->isSuccessor(Behind))
      continue;
    const bool RunsOn = Before->isLayoutSuccessor(&MBB) && True != &MBB && False != &MBB;
    if (!RunsOn) {
      Before->ReplaceUsesOfBlockWith(&MBB, Behind);
    } else if (True && MBB.isLayoutSuccessor(True) && MBB.pred_size() == 1 &&
               !TII->reverseBranchCondition(Condition)) {
      TII->removeBranch(*Before);
      TII->insertBranch(*Before, Behind, nullptr, Condition, DebugLoc());
      Before->replaceSuccessor(&MBB, Behind);
    }
  }
  if (!MBB.pred_empty())
    return;
  MBB.removeSuccessor(Behind);
  MBB.eraseFromParent();
}

bool WaysOut::runOnMachineFunction(MachineFunction &MF) {
  TII = MF.getSubtarget().getInstrInfo();
  Blocks.clear();
  for (MachineBasicBlock &MBB : MF)
    if (any_of(MBB.terminators(), isWayOut))
      Blocks.insert(&MBB);
  const auto Found = Blocks.getArrayRef().vec();
  for (MachineBasicBlock *MBB : Found)
    if (Blocks.count(MBB))
      makeJump(*MBB, *find_if(MBB->terminators(), isWayOut));
  for (MachineBasicBlock *MBB : Blocks)
    forward(*MBB);
  if (!Found.empty())
    removeJumpsToNextBlock(MF);
  return !Found.empty();
}

/// Is this the way back that nobody takes? For a loop around, the other way can lead back.
static bool isUntaken(MachineBasicBlock &From, const MachineBasicBlock &To) {
  auto WayOut = find_if(From.terminators(), isWayOut);
  return WayOut != From.end() && FLOWInstrInfo::getBranchTargetMBB(*WayOut) != &To;
}

bool comesFromWayOut(MachineBasicBlock &Latch, const MachineBasicBlock &Header) {
  return isUntaken(Latch, Header) ||
         (Latch.pred_size() == 1 && isUntaken(**Latch.pred_begin(), Latch));
}

bool removeJumpsToNextBlock(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF)
    if (!MBB.empty() && FLOWInstrInfo::isJump(MBB.back()) &&
        MBB.isLayoutSuccessor(FLOWInstrInfo::getBranchTargetMBB(MBB.back()))) {
      MBB.back().eraseFromParent();
      Changed = true;
    }
  return Changed;
}

/// The inner loop that L enters before it does anything else for sure.
static const MachineLoop *getFirstInnerLoop(const MachineLoop &L, const MachineLoopInfo &Loops) {
  const MachineBasicBlock *MBB = L.getHeader();
  do {
    if (MBB->succ_size() != 1)
      return nullptr;
    MBB = *MBB->succ_begin();
  } while (!Loops.isLoopHeader(MBB));
  const MachineLoop *Inner = Loops.getLoopFor(MBB);
  return Inner != &L && L.contains(Inner) ? Inner : nullptr;
}

void keepFirstBlocks(MachineLoopInfo &Loops) {
  for (MachineLoop *L : Loops.getBase().getLoopsInPreorder()) {
    const MachineLoop *Inner = L->isInnermost() ? nullptr : getFirstInnerLoop(*L, Loops);
    if (Inner && any_of(L->blocks(), [&](const MachineBasicBlock *MBB) {
          return !Inner->contains(MBB) &&
                 any_of(*MBB, [](const MachineInstr &MI) { return MI.isConvergent(); });
        }))
      L->getHeader()->setHasAddressTaken();
  }
}

char WaysOut::ID = 0;

static PassEntry<WaysOut> Entry("zgpu-ways-out", "Ways out of loops");

FunctionPass *createWaysOut() { return new WaysOut; }

} // namespace zgpu
