//===- JoinedBranches.cpp - Two branches in a row are one -----------------===//
//
//   branch p0.x, end                     branch p0.x or p0.y, end
//   branch p0.y, end             =>      ...
//   ...
//
//   branch p0.x, end                     branch not p0.x and p0.y, loop
//   branch p0.y, loop            =>      end: ...
//   end: ...
//
// Loops that also end in the middle are full of these: the optimiser leaves each condition a block
// of its own, and what the second one needs has been computed in front of the first one.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// What a branch says besides which of its predicates are inverted.
static uint64_t getOtherModifiers(const MachineInstr &Branch) {
  return ZGPUInstrInfo::getInstrModifiers(Branch) &
         ~(Mod::source(0).mask() | Mod::source(1).mask());
}

static bool isPlainBranch(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::BRANCH && MI.getOperand(0).isReg() &&
         !(ZGPUInstrInfo::getInstrModifiers(MI) & Mod::Saturate);
}

static bool isInverted(const MachineInstr &Branch) {
  return ZGPUInstrInfo::getSrcModifier(Branch, 0) == Negate;
}

/// The branch that ends MBB, when all other fibers go on to the next block.
static MachineInstr *getLastBranch(MachineBasicBlock &MBB) {
  return !MBB.empty() && isPlainBranch(MBB.back()) && &*MBB.getFirstTerminator() == &MBB.back() &&
                 MBB.succ_size() == 2
             ? &MBB.back()
             : nullptr;
}

bool joinBranches(MachineFunction &MF) {
  const ZGPUInstrInfo &TII = *getTargetMachine(MF).getInstrInfo();
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF) {
    MachineBasicBlock *Next = MBB.getNextNode();
    MachineInstr *First = Next ? getLastBranch(MBB) : nullptr;
    MachineInstr *Second = First && Next->size() == 1 ? getLastBranch(*Next) : nullptr;
    if (!Second || Next->pred_size() != 1 ||
        getOtherModifiers(*First) != getOtherModifiers(*Second))
      continue;
    MachineBasicBlock *End = FLOWInstrInfo::getBranchTargetMBB(*First);
    const bool IsSameTarget = FLOWInstrInfo::getBranchTargetMBB(*Second) == End;
    if (End == Next || (!IsSameTarget && Next->getNextNode() != End))
      continue;
    const Register Predicates[] = {First->getOperand(0).getReg(), Second->getOperand(0).getReg()};
    uint64_t Mods = getOtherModifiers(*Second);
    Mods = Mod::source(0).with(Mods, isInverted(*First) == IsSameTarget ? Negate : 0);
    Mods = Mod::source(1).with(Mods, isInverted(*Second) ? Negate : 0);
    BuildMI(*Next, Second, Second->getDebugLoc(), TII.get(IsSameTarget ? ZGPU::BRAO : ZGPU::BRAA))
        .addReg(Predicates[0])
        .addReg(Predicates[1])
        .add(Second->getOperand(1))
        .addImm(Mods);
    Second->eraseFromParent();
    First->eraseFromParent();
    MBB.removeSuccessor(End, /*NormalizeSuccProbs=*/true);
    if (MF.getRegInfo().tracksLiveness() && !Next->isLiveIn(Predicates[0]))
      Next->addLiveIn(Predicates[0]);
    Changed = true;
  }
  return Changed;
}

} // namespace zgpu
