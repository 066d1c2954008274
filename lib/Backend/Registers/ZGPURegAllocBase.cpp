//===- ZGPURegAllocBase.cpp - The control flow around allocation ----------===//

#include "Backend/Registers/ZGPURegAllocBase.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/WaysOut.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// A split block stays when its successor is further away than this in the layout.
static constexpr unsigned MaxFoldDistance = 5;

static bool isJump(const MachineInstr &MI) { return MI.getOpcode() == ZGPU::JUMP; }

/// Is there nothing in the block but a jump?
static bool isOnlyJump(const MachineBasicBlock &MBB) {
  return hasSingleElement(MBB) && isJump(MBB.front());
}

/// Does a branch at the end of MBB name this target?
static bool hasBranchTo(MachineBasicBlock &MBB, const MachineBasicBlock *Target) {
  return any_of(MBB.terminators(), [&](const MachineInstr &MI) {
    return any_of(MI.operands(),
                  [&](const MachineOperand &MO) { return MO.isMBB() && MO.getMBB() == Target; });
  });
}

/// Does MBB end in a choice between lanes, which can't be analysed as a branch? Then Special and
/// Jump are its targets.
static bool endsInWaveBranch(const ZGPUInstrInfo &ZII, MachineBasicBlock *MBB,
                             MachineBasicBlock *&Special, MachineBasicBlock *&Jump) {
  Special = Jump = nullptr;
  return !ZII.analyzeWaveBranch(*MBB, Special, Jump) && Special && Jump;
}

MachineBasicBlock *ZGPURegAllocBase::getFallThroughSuccessor(MachineBasicBlock *MBB) {
  if (MBB->empty() || isJump(MBB->back()))
    return nullptr;
  MachineBasicBlock *Next = MBB->getNextNode();
  return Next && MBB->isSuccessor(Next) ? Next : nullptr;
}

void ZGPURegAllocBase::insertJump(MachineBasicBlock *MBB, MachineBasicBlock *To) {
  BuildMI(MBB, DebugLoc(), ZII->get(ZGPU::JUMP)).addMBB(To).addImm(Mod::ComponentX);
}

//===----------------------------------------------------------------------===//
// Before allocation
//===----------------------------------------------------------------------===//

void ZGPURegAllocBase::splitCriticalEdges(MachineFunction &MF, bool DoSplit) {
  removeUnreachableBlocks(MF);
  if (!DoSplit)
    return;
  SmallSetVector<MachineBasicBlock *, 16> Targets;
  for (MachineBasicBlock &MBB : make_early_inc_range(MF)) {
    auto Terminator = MBB.getFirstTerminator();
    if (MBB.succ_size() < 2 ||
        (Terminator != MBB.end() && FLOWInstrInfo::isGetOneOrLast(*Terminator)))
      continue;
    SmallVector<MachineBasicBlock *, 4> Successors(MBB.successors());
    for (MachineBasicBlock *Succ : Successors)
      if (Succ->pred_size() >= 2) {
        insertBlockOnEdge(&MBB, Succ);
        Targets.insert(Succ);
      }
  }
  for (MachineBasicBlock *Target : Targets)
    takeOverInputs(*Target);
}

/// What a PHI gets through a split edge comes from the edge's new block. A PHI may have thousands
/// of inputs, so this is done once for all edges to MBB.
void ZGPURegAllocBase::takeOverInputs(MachineBasicBlock &MBB) {
  if (MBB.phis().empty())
    return;
  SmallDenseMap<MachineBasicBlock *, MachineBasicBlock *, 8> OnEdge; // by where the edge begins
  for (MachineBasicBlock *Pred : MBB.predecessors())
    if (SplitBlocks.count(Pred))
      OnEdge[*Pred->pred_begin()] = Pred;
  for (MachineInstr &PHI : MBB.phis())
    if (PHI.getOperand(0).getReg() != ZGPU::HW_NULL0)
      for (unsigned I = 2; I < PHI.getNumOperands(); I += 2)
        if (MachineBasicBlock *New = OnEdge.lookup(PHI.getOperand(I).getMBB()))
          PHI.getOperand(I).setMBB(New);
}

void ZGPURegAllocBase::removeUnreachableBlocks(MachineFunction &MF) {
  df_iterator_default_set<MachineBasicBlock *> Reachable;
  for (MachineBasicBlock *MBB : depth_first_ext(&MF, Reachable))
    (void)MBB;

  SmallVector<MachineBasicBlock *, 8> Dead;
  for (MachineBasicBlock &MBB : MF)
    if (!Reachable.count(&MBB))
      Dead.push_back(&MBB);
  for (MachineBasicBlock *MBB : Dead)
    while (!MBB->succ_empty()) {
      MachineBasicBlock *Succ = *MBB->succ_begin();
      // A later block can get the address of this one, and its inputs with it.
      for (MachineInstr &PHI : Succ->phis())
        for (unsigned I = PHI.getNumOperands() - 1; I >= 2; I -= 2)
          if (PHI.getOperand(I).isMBB() && PHI.getOperand(I).getMBB() == MBB) {
            PHI.RemoveOperand(I);
            PHI.RemoveOperand(I - 1);
          }
      MBB->removeSuccessor(MBB->succ_begin());
    }
  for (MachineBasicBlock *MBB : Dead)
    eraseBlock(MBB);
}

void ZGPURegAllocBase::eraseBlock(MachineBasicBlock *MBB) {
  if (Loops)
    Loops->getBase().removeBlock(MBB);
  forgetSplitBlock(MBB);
  MBB->eraseFromParent();
}

MachineBasicBlock *ZGPURegAllocBase::splitCriticalEdge(MachineBasicBlock *Pred,
                                                       MachineBasicBlock *Succ) {
  MachineBasicBlock *New = insertBlockOnEdge(Pred, Succ);
  takeOverInputs(*Succ);
  return New;
}

MachineBasicBlock *ZGPURegAllocBase::insertBlockOnEdge(MachineBasicBlock *Pred,
                                                       MachineBasicBlock *Succ) {
  MachineFunction &MF = *Pred->getParent();
  MachineBasicBlock *FallThrough = getFallThroughSuccessor(Pred);
  MachineBasicBlock *New = MF.CreateMachineBasicBlock(Pred->getBasicBlock());
  MF.insert(std::next(Pred->getIterator()), New);
  SplitBlocks[New] = true;

  Pred->ReplaceUsesOfBlockWith(Succ, New);
  if (FallThrough && FallThrough != Succ)
    insertJump(Pred, FallThrough);
  New->addSuccessor(Succ);
  // Without an instruction the block couldn't be told from one that nobody needs.
  if (!New->isLayoutSuccessor(Succ))
    insertJump(New, Succ);

  MachineLoop *From = Loops ? Loops->getLoopFor(Pred) : nullptr;
  MachineLoop *To = Loops ? Loops->getLoopFor(Succ) : nullptr;
  if (From && To) {
    MachineLoop *Home;
    if (From == To || From->contains(To)) {
      Home = From;
    } else if (To->contains(From)) {
      Home = To;
    } else {
      assert(To->getHeader() == Succ && "Should not create irreducible loops!");
      Home = To->getParentLoop();
    }
    if (Home)
      Home->addBasicBlockToLoop(New, Loops->getBase());
  }
  return New;
}

bool ZGPURegAllocBase::tryCoalesceCopy(MachineInstr &MI) {
  unsigned Opcode = MI.getOpcode();
  bool IsPlainMove = Opcode == ZGPU::FMOVrr || Opcode == ZGPU::HFMOVrr || Opcode == ZGPU::HIMOVrr ||
                     Opcode == ZGPU::IMOVrr;
  if (Opcode != TargetOpcode::COPY && !IsPlainMove)
    return false;
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  if (IsPlainMove && ZGPUInstrInfo::getInstrModifiers(MI) > 1)
    return false; // it changes the value
  Register Dst = MI.getOperand(0).getReg(), Src = MI.getOperand(1).getReg();
  if (!Dst.isVirtual() || !Src.isVirtual())
    return false;

  // A register that is written again can't stand for another one.
  if (!MRI.hasOneDef(Dst) || !MRI.hasOneDef(Src))
    return false;
  const MachineFunction &MF = *MI.getMF();
  if (ZGPURI::isMustVecHint(ZGPURI::getRegAllocationHint(MF, Dst).first) ||
      ZGPURI::hasRegAliasHint(MF, Dst))
    return false;
  if (IsPlainMove) {
    if (ZGPURI::getRegAllocationHint(MF, Src).first == ZGPURI::RegIpMustVec)
      return false;
    if (any_of(MRI.use_nodbg_instructions(Dst),
               [](MachineInstr &User) { return isOutputInstruction(User.getOpcode()); }))
      return false;
  }

  auto ClassOf = [&](Register R) {
    const TargetRegisterClass *RC = MRI.getRegClass(R);
    return RC == &ZGPU::ByteRCRegClass ? &ZGPU::HalfRCRegClass : RC;
  };
  if (ClassOf(Dst) != ClassOf(Src) || ZGPURegisterInfo::isUGPRRegisterClass(ClassOf(Dst)))
    return false;
  MRI.clearKillFlags(Src);
  MRI.replaceRegWith(Dst, Src);
  return true;
}

//===----------------------------------------------------------------------===//
// After allocation
//===----------------------------------------------------------------------===//

bool ZGPURegAllocBase::simplifyCFG(MachineFunction &MF) {
  if (Loops)
    keepFirstBlocks(*Loops);
  bool Changed = false;
  for (bool ChangedNow = true; ChangedNow; Changed |= ChangedNow) {
    MF.RenumberBlocks();
    ChangedNow = false;
    for (MachineBasicBlock &MBB : make_early_inc_range(MF)) {
      ChangedNow |= forwardJumpBlock(&MBB);
      ChangedNow |= removeRedundantBranch(&MBB);
      if (&MBB == &MF.front() || !MBB.pred_empty())
        continue;
      while (!MBB.succ_empty())
        MBB.removeSuccessor(MBB.succ_begin());
      eraseBlock(&MBB);
    }
  }
  return removeEmptyBlocks(MF) || Changed;
}

/// Later passes put what a shader begins with into its first block, or the first one behind the
/// preamble. So this one stays in front of a loop, also when it is empty. Nor does LLVM expect that
/// anybody goes back to a function's first block.
bool ZGPURegAllocBase::isStartBeforeLoop(const MachineBasicBlock &MBB) const {
  MachineFunction &MF = const_cast<MachineFunction &>(*MBB.getParent());
  return Loops && Loops->getLoopFor(*MBB.succ_begin()) && !Loops->getLoopFor(&MBB) &&
         (getPreamble(MF) ? getFirstBlockAfterPreamble(MF) : &MF.front()) == &MBB;
}

bool ZGPURegAllocBase::forwardJumpBlock(MachineBasicBlock *MBB) {
  const bool KeepsLoop = Loops && MBB->hasAddressTaken() && Loops->isLoopHeader(MBB);
  if (!isOnlyJump(*MBB) || isStartBeforeLoop(*MBB) || KeepsLoop)
    return false;
  MachineBasicBlock *Target = MBB->front().getOperand(0).getMBB();
  bool IsBackward = Target->getNumber() <= MBB->getNumber();
  if (IsBackward && (MBB->hasAddressTaken() || Target->hasAddressTaken()))
    return false;
  SmallVector<MachineBasicBlock *, 8> Predecessors(MBB->predecessors());
  for (MachineBasicBlock *Pred : Predecessors) {
    const bool ComesBack = Pred->getNumber() >= MBB->getNumber();
    if (Pred == MBB || (IsBackward && Pred->hasAddressTaken()) ||
        (ComesBack && MBB->hasAddressTaken()))
      return false;
  }

  DebugLoc DL = MBB->front().getDebugLoc();
  bool Changed = false;
  for (MachineBasicBlock *Pred : Predecessors) {
    MachineBasicBlock *TBB, *FBB;
    if (endsInWaveBranch(*ZII, Pred, TBB, FBB)) {
      if (TBB == Target || FBB == Target)
        continue;
      Pred->ReplaceUsesOfBlockWith(MBB, Target);
      Changed = true;
      continue;
    }

    SmallVector<MachineOperand, 8> Condition;
    TBB = FBB = nullptr;
    if (ZII->analyzeBranch(*Pred, TBB, FBB, Condition))
      continue;
    if (Pred->isSuccessor(Target)) {
      assert(Pred->succ_size() == 2 && "Unusual CFG pattern not handled");
      assert(TBB && "Broken CFG?");
      ZII->removeBranch(*Pred);
      ZII->insertBranch(*Pred, Target, nullptr, {}, DL);
    } else {
      if (!TBB && !FBB) {
        ZII->insertBranch(*Pred, Target, nullptr, {}, DL);
      } else if (FBB) {
        ZII->removeBranch(*Pred);
        ZII->insertBranch(*Pred, TBB == MBB ? Target : TBB, FBB == MBB ? Target : FBB, Condition,
                          DL);
      } else if (TBB == MBB) {
        ZII->removeBranch(*Pred);
        ZII->insertBranch(*Pred, Target, nullptr, Condition, DL);
      } else {
        // Control ran on into this block; now it has to jump.
        ZII->removeBranch(*Pred);
        ZII->insertBranch(*Pred, TBB, Target, Condition, DL);
      }
      Pred->addSuccessor(Target);
    }
    Pred->removeSuccessor(MBB);
    Changed = true;
  }
  return Changed;
}

bool ZGPURegAllocBase::removeRedundantBranch(MachineBasicBlock *MBB) {
  MachineBasicBlock *Next = MBB->getNextNode();
  if (!Next || !hasBranchTo(*MBB, Next))
    return false;
  MachineBasicBlock *TBB, *FBB;
  if (endsInWaveBranch(*ZII, MBB, TBB, FBB)) {
    if (FBB != Next)
      return false;
    MachineInstr *MI = &MBB->back();
    assert(MI->getOpcode() == ZGPU::JUMP);
    MI->eraseFromParent();
    return true;
  }

  SmallVector<MachineOperand, 8> Condition;
  TBB = FBB = nullptr;
  if (ZII->analyzeBranch(*MBB, TBB, FBB, Condition) || !TBB)
    return false;
  DebugLoc DL = MBB->findBranchDebugLoc();
  if (FBB == Next) {
    ZII->removeBranch(*MBB);
    ZII->insertBranch(*MBB, TBB, nullptr, Condition, DL);
    return true;
  }
  if (TBB != Next || (FBB && ZII->reverseBranchCondition(Condition)))
    return false;
  ZII->removeBranch(*MBB);
  if (FBB)
    ZII->insertBranch(*MBB, FBB, nullptr, Condition, DL);
  return true;
}

bool ZGPURegAllocBase::removeEmptyBlocks(MachineFunction &MF) {
  SmallVector<MachineBasicBlock *, 8> Empty;
  for (MachineBasicBlock &MBB : MF)
    if (MBB.empty() && !MBB.succ_empty() && !MBB.hasAddressTaken() && !isStartBeforeLoop(MBB))
      Empty.push_back(&MBB);
  for (MachineBasicBlock *MBB : Empty) {
    MachineBasicBlock *Succ = *MBB->succ_begin();
    SmallVector<MachineBasicBlock *, 8> Predecessors(MBB->predecessors());
    for (MachineBasicBlock *Pred : Predecessors)
      Pred->ReplaceUsesOfBlockWith(MBB, Succ);
    MBB->removeSuccessor(Succ);
    eraseBlock(MBB);
  }
  return !Empty.empty();
}

void ZGPURegAllocBase::foldSplitBlocks(MachineFunction &MF) {
  // These shaders are tuned block by block later, and the tuning counts on the blocks. Only the way
  // around the preamble never has one of its own.
  const bool KeepsBlocks =
      getShaderKind(MF.getFunction().getParent()) == 15 && ZTM->getCompileOptions().IsVulkan;
  if (KeepsBlocks && !getPreamble(MF))
    return;

  auto IsTwoWayBranchInSameLoop = [this](MachineBasicBlock *MBB, MachineBasicBlock *Pred,
                                         MachineBasicBlock *Join) {
    if (Pred->succ_size() != 2)
      return false;
    if (Loops->empty())
      return true;
    MachineBasicBlock *Other = *Pred->succ_begin();
    if (Other == MBB)
      Other = *std::next(Pred->succ_begin());
    MachineLoop *L = Loops->getLoopFor(Pred);
    return L == Loops->getLoopFor(MBB) && L == Loops->getLoopFor(Other) &&
           L == Loops->getLoopFor(Join);
  };
  auto IsCloseBehind = [](MachineBasicBlock *MBB, MachineBasicBlock *Succ) {
    for (unsigned I = 0; I < MaxFoldDistance && MBB; ++I)
      if ((MBB = MBB->getNextNode()) == Succ)
        return MBB != nullptr;
    return false;
  };

  for (MachineBasicBlock &MBB : make_early_inc_range(MF)) {
    if (MBB.pred_size() != 1 || MBB.succ_size() != 1 || !isOnlyJump(MBB))
      continue;
    MachineBasicBlock *Pred = *MBB.pred_begin(), *Succ = *MBB.succ_begin();
    if (KeepsBlocks && Pred != &MF.front())
      continue;
    if ((Loops && !IsTwoWayBranchInSameLoop(&MBB, Pred, Succ)) || !IsCloseBehind(&MBB, Succ))
      continue;
    if (getFallThroughSuccessor(Pred) == &MBB && Pred != &MBB)
      Pred->splice(Pred->end(), &MBB, MBB.begin(), MBB.end());
    Pred->ReplaceUsesOfBlockWith(&MBB, Succ);
    MBB.removeSuccessor(Succ);
    eraseBlock(&MBB);
  }
}

} // namespace zgpu
