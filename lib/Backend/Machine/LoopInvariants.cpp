//===- LoopInvariants.cpp - Computes before a loop what doesn't change in it ===//
//
//     loop:                                      %4:fullfrc = FMULrr %0, %1
//     %4:fullfrc = FMULrr %0, %1           =>    loop:
//     %5:fullfrc = FADDrr %3, %4                 %5:fullfrc = FADDrr %3, %4
//
// An instruction leaves the outermost loop when
//
//  1. it has the same sources in each round, and no effect but its result,
//  2. the loop has a register for the result, or the instruction frees one. A cheap one only moves
//     when it frees one: to compute it again costs less than a register,
//  3. no copy comes into being because a PHI wants the result elsewhere,
//  4. it doesn't write a predicate: there are four, and the loop's branches need them.
//
// Optimised IR has little of that. What is left comes from selection.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Registers that are alive, by the place where they lie.
struct Pressure {
  enum Place { Full, Half, Predicate, Elsewhere };
  int Counts[Elsewhere + 1] = {};
};

class LoopInvariants : public MachineFunctionPass {
public:
  static char ID;
  LoopInvariants() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Loop invariants"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineDominatorTree>();
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineDominatorTree>(); // also when an edge is split
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  MachineBasicBlock *findPreheader();
  void leaveLoop();
  void count(const MachineInstr &MI, bool IsBeforeLoop);
  void countBefore(MachineBasicBlock &MBB);
  Pressure getCost(const MachineInstr &MI) const;
  bool freesRegister(const MachineInstr &MI) const;
  bool hasRoom(const Pressure &Cost) const;
  bool alwaysRuns(MachineBasicBlock &MBB) const;
  bool isInvariant(MachineInstr &MI) const;
  bool needsCopy(const MachineInstr &MI) const;
  bool isWorthIt(const MachineInstr &MI) const;
  bool repeatsEarlier(MachineInstr &MI);
  bool hoist(MachineInstr &MI);

  Pressure::Place getPlace(Register Reg) const;
  bool isLastUse(const MachineOperand &Use) const {
    return Use.isKill() || MRI->hasOneNonDBGUse(Use.getReg());
  }

  const TargetInstrInfo *TII = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  MachineDominatorTree *Dominators = nullptr;
  MachineLoop *Loop = nullptr;
  MachineBasicBlock *Preheader = nullptr;
  BitVector Seen; ///< registers by their index
  Pressure Now;
  SmallVector<Pressure, 8> Above; ///< where this block and those that dominate it begin
  bool Changed = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

Pressure::Place LoopInvariants::getPlace(Register Reg) const {
  const TargetRegisterClass *RC = MRI->getRegClass(Reg);
  if (ZGPURegisterInfo::isPredRegisterClass(RC))
    return Pressure::Predicate;
  if (!ZGPURegisterInfo::isAnyGPRRegisterClass(RC))
    return Pressure::Elsewhere;
  return ZGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? Pressure::Full : Pressure::Half;
}

/// A value that nobody has read or written so far was there before the loop, or isn't counted.
void LoopInvariants::count(const MachineInstr &MI, bool IsBeforeLoop) {
  for (const MachineOperand &Op : MI.explicit_operands()) {
    if (!Op.isReg() || !Op.getReg().isVirtual())
      continue;
    const unsigned Index = Register::virtReg2Index(Op.getReg());
    const bool IsNew = !Seen.test(Index);
    Seen.set(Index);
    int &Count = Now.Counts[getPlace(Op.getReg())];
    if (Op.isDef())
      ++Count;
    else if (IsNew)
      Count += IsBeforeLoop && !isLastUse(Op);
    else if (Count && isLastUse(Op))
      --Count;
  }
}

/// What lives at the end of a block, as far as it and the blocks tell that lead to no other.
void LoopInvariants::countBefore(MachineBasicBlock &MBB) {
  SmallVector<MachineBasicBlock *, 4> Blocks = {&MBB};
  while (Blocks.back()->pred_size() == 1 && Blocks.back()->succ_size() == 1)
    Blocks.push_back(*Blocks.back()->pred_begin());
  for (MachineBasicBlock *Before : reverse(Blocks))
    for (const MachineInstr &MI : *Before)
      count(MI, /*IsBeforeLoop=*/true);
}

/// What the loop has to keep more, or less, when MI stands before it.
Pressure LoopInvariants::getCost(const MachineInstr &MI) const {
  Pressure Cost;
  for (const MachineOperand &Op : MI.explicit_operands())
    if (Op.isReg() && Op.getReg().isVirtual())
      Cost.Counts[getPlace(Op.getReg())] += Op.isDef() ? 1 : -isLastUse(Op);
  return Cost;
}

/// Can each result take the register of a source that nobody else reads?
bool LoopInvariants::freesRegister(const MachineInstr &MI) const {
  return all_of(MI.defs(), [&](const MachineOperand &Result) {
    return any_of(MI.uses(), [&](const MachineOperand &Source) {
      return Source.isReg() && Source.getReg().isVirtual() && isLastUse(Source) &&
             MRI->getRegClass(Source.getReg()) == MRI->getRegClass(Result.getReg());
    });
  });
}

bool LoopInvariants::hasRoom(const Pressure &Cost) const {
  constexpr int Limits[] = {192, 192, 4, 192};
  for (unsigned Place = 0; Place != std::size(Limits); ++Place)
    if (Cost.Counts[Place] > 0 && any_of(Above, [&](const Pressure &There) {
          return There.Counts[Place] + Cost.Counts[Place] >= Limits[Place];
        }))
      return false;
  return true;
}

//===----------------------------------------------------------------------===//
// What may leave the loop
//===----------------------------------------------------------------------===//

/// Does the block run in each round?
bool LoopInvariants::alwaysRuns(MachineBasicBlock &MBB) const {
  SmallVector<MachineBasicBlock *, 8> Exiting;
  Loop->getExitingBlocks(Exiting);
  return all_of(Exiting,
                [&](MachineBasicBlock *Exit) { return Dominators->dominates(&MBB, Exit); });
}

bool LoopInvariants::isInvariant(MachineInstr &MI) const {
  bool SawStore = true; // only loads that nobody can change
  return !MI.isConvergent() && Loop->isLoopInvariant(MI) && MI.isSafeToMove(nullptr, SawStore) &&
         (!MI.mayLoad() || alwaysRuns(*MI.getParent()));
}

/// Does a PHI of the loop or behind it want the result, perhaps through copies?
bool LoopInvariants::needsCopy(const MachineInstr &MI) const {
  SmallVector<const MachineInstr *, 8> Worklist = {&MI};
  while (!Worklist.empty())
    for (const MachineOperand &Result : Worklist.pop_back_val()->defs()) {
      if (!Result.getReg().isVirtual())
        continue;
      for (const MachineInstr &User : MRI->use_instructions(Result.getReg())) {
        const bool IsInside = Loop->contains(&User);
        if (User.isPHI() && (IsInside || any_of(User.getParent()->predecessors(),
                                                [&](const MachineBasicBlock *From) {
                                                  return Loop->contains(From);
                                                })))
          return true;
        if (User.isCopy() && IsInside)
          Worklist.push_back(&User);
      }
    }
  return false;
}

bool LoopInvariants::isWorthIt(const MachineInstr &MI) const {
  if (MI.isImplicitDef())
    return true;
  if (getCost(MI).Counts[Pressure::Predicate] > 0)
    return false;
  if (TII->isAsCheapAsAMove(MI) || MI.isCopyLike())
    return freesRegister(MI) && !needsCopy(MI);
  return hasRoom(getCost(MI));
}

//===----------------------------------------------------------------------===//
// Changes
//===----------------------------------------------------------------------===//

/// Takes the results of an instruction that stands before the loop already.
bool LoopInvariants::repeatsEarlier(MachineInstr &MI) {
  if (MI.isImplicitDef())
    return false;
  for (MachineInstr &Earlier : *Preheader) {
    if (Earlier.getOpcode() != MI.getOpcode() || !TII->produceSameValue(MI, Earlier, MRI))
      continue;
    for (unsigned I = 0, E = MI.getNumExplicitDefs(); I != E; ++I)
      if (!MRI->constrainRegClass(Earlier.getOperand(I).getReg(),
                                  MRI->getRegClass(MI.getOperand(I).getReg())))
        return false;
    for (unsigned I = 0, E = MI.getNumExplicitDefs(); I != E; ++I) {
      const Register Same = Earlier.getOperand(I).getReg();
      MRI->replaceRegWith(MI.getOperand(I).getReg(), Same);
      MRI->clearKillFlags(Same);
      Earlier.getOperand(I).setIsDead(false);
    }
    MI.eraseFromParent();
    return true;
  }
  return false;
}

bool LoopInvariants::hoist(MachineInstr &MI) {
  if (!isInvariant(MI) || !isWorthIt(MI))
    return false;
  Changed = true;
  if (repeatsEarlier(MI))
    return true;
  const Pressure Cost = getCost(MI);
  for (Pressure &There : Above)
    for (unsigned Place = 0; Place != std::size(Cost.Counts); ++Place)
      There.Counts[Place] += Cost.Counts[Place];
  Preheader->splice(Preheader->getFirstTerminator(), MI.getParent(), MI);
  MI.setDebugLoc(DebugLoc());
  for (const MachineOperand &Result : MI.defs())
    if (Result.getReg().isVirtual())
      MRI->clearKillFlags(Result.getReg());
  return true;
}

/// The block before the loop that leads nowhere else; null when there can't be one.
MachineBasicBlock *LoopInvariants::findPreheader() {
  if (MachineBasicBlock *Found = Loop->getLoopPreheader())
    return Found;
  MachineBasicBlock *Before = Loop->getLoopPredecessor();
  MachineBasicBlock *New = Before ? Before->SplitCriticalEdge(Loop->getHeader(), *this) : nullptr;
  Changed |= New != nullptr;
  return New;
}

void LoopInvariants::leaveLoop() {
  constexpr unsigned LargeSwitch = 25;
  Preheader = findPreheader();
  if (!Preheader)
    return;
  Seen.reset();
  Now = Pressure();
  Above.clear();
  countBefore(*Preheader);
  for (auto Node = df_begin(Dominators->getNode(Loop->getHeader())),
            End = df_end(Dominators->getNode(Loop->getHeader()));
       Node != End;) {
    MachineBasicBlock &MBB = *Node->getBlock();
    if (!Loop->contains(&MBB)) {
      Node.skipChildren();
      continue;
    }
    Above.resize(Node.getPathLength() - 1);
    Above.push_back(Now);
    for (MachineInstr &MI : make_early_inc_range(MBB))
      if (!hoist(MI))
        count(MI, /*IsBeforeLoop=*/false);
    if (MBB.succ_size() < LargeSwitch)
      ++Node;
    else
      Node.skipChildren();
  }
}

bool LoopInvariants::runOnMachineFunction(MachineFunction &MF) {
  auto &Loops = getAnalysis<MachineLoopInfo>();
  if (Loops.empty())
    return false;
  TII = MF.getSubtarget().getInstrInfo();
  MRI = &MF.getRegInfo();
  Dominators = &getAnalysis<MachineDominatorTree>();
  Seen.resize(MRI->getNumVirtRegs());
  Changed = false;
  SmallVector<MachineLoop *, 8> Worklist(Loops.begin(), Loops.end());
  while (!Worklist.empty()) {
    Loop = Worklist.pop_back_val();
    if (Loop->getLoopPredecessor())
      leaveLoop();
    else // an inner one can still have a place before it
      Worklist.append(Loop->begin(), Loop->end());
  }
  return Changed;
}

char LoopInvariants::ID = 0;

static PassEntry<LoopInvariants> Entry("zgpu-loop-invariants", "Loop invariants");

FunctionPass *createLoopInvariants() { return new LoopInvariants; }

} // namespace zgpu
