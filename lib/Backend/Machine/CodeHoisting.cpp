//===- CodeHoisting.cpp - Compute before a branch what all its ways compute ===//
//
//   a: br %c, b, d          a: %x = IADDrr %p, %q; br %c, b, d
//   b: %x = IADDrr %p, %q   b:
//   d: %y = IADDrr %p, %q   d:                       %y is %x from here on
//
// Others may come to d too. Then the block that they come from computes the value as
// well, and a PHI joins both. That block must not branch itself, unless size counts more
// than time.
//
// An instruction stays where it is when it asks which fibers are active, belongs to a
// group of registers, or reads something that only one of the ways has computed.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

// Moves computations that all successors of a branching block share up into that block, while the
// code is in SSA form. The pass gathers the movable instructions of each block, then visits the
// branching blocks until a whole round moves nothing. isCommon() tells whether an expression may
// move, isProfitable() whether it should, and hoist() clones it, joins values where needed and
// erases the old copies. They share Candidates, which an instruction must leave before it is
// erased.
#define DEBUG_TYPE "machine-gch"

using namespace llvm;

namespace zgpu {

STATISTIC(NumHoisted, "Number of copies hoisted");

namespace {

class MachineGCH : public MachineFunctionPass {
public:
  static char ID;
  MachineGCH() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Machine Global Code Hoisting/Unification"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    // Instructions move but blocks and edges stay, so the dominators hold during the run and after
    // it.
    preserveCFG(AU);
    AU.addRequired<MachineDominatorTree>();
    AU.addPreserved<MachineDominatorTree>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;
  void releaseMemory() override { Candidates.clear(); }

private:
  /// Instructions that differ in nothing but the registers of their results are the same.
  using Expressions = DenseSet<MachineInstr *, MachineInstrExpressionTrait>;

  bool isCandidate(const MachineInstr &MI) const;
  bool hoistFrom(MachineBasicBlock &Branching);
  bool isCommon(MachineInstr &MI, const MachineBasicBlock &Branching);
  bool isProfitable(MachineInstr &MI, MachineBasicBlock &Branching);
  void hoist(MachineInstr &MI, MachineBasicBlock &Branching);
  MachineInstr &insertClone(MachineBasicBlock &MBB, const MachineInstr &MI);
  MachineInstr *cloneWithNewDefs(const MachineInstr &MI);
  MachineInstr *take(MachineBasicBlock &MBB, MachineInstr &Expression);
  static MachineBasicBlock *getOtherWay(MachineBasicBlock &To, const MachineBasicBlock &From);

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  MachineDominatorTree *Dominators = nullptr;
  // Holds one instruction per block and expression, as a set drops a second equal one. The
  // pointers lead into the current function, so the map is cleared before the next.
  DenseMap<const MachineBasicBlock *, Expressions> Candidates;
};

} // namespace

//===----------------------------------------------------------------------===//
// What may move
//===----------------------------------------------------------------------===//

bool MachineGCH::isCandidate(const MachineInstr &MI) const {
  bool SawStore = true; // only loads that nobody can change
  if (MI.isBundled() || MI.isPosition() || MI.isPHI() || MI.isImplicitDef() || MI.isKill() ||
      MI.isInlineAsm() || MI.isDebugInstr() || MI.isCopyLike() || MI.isConvergent() ||
      !MI.getNumExplicitDefs() || !MI.isSafeToMove(nullptr, SawStore))
    return false;
  // SSA form doesn't cover physical registers: another write could lie between the old place and
  // the new one.
  return all_of(MI.operands(), [&](const MachineOperand &MO) {
    if (!MO.isReg() || !MO.getReg())
      return true;
    const Register Reg = MO.getReg();
    return Reg.isVirtual() && !ZGPURI::getRegAllocationHint(*MF, Reg).first &&
           !ZGPURegisterInfo::isUGPRRegisterClass(MRI->getRegClass(Reg));
  });
}

/// Do all ways compute it, from values that the branching block has?
bool MachineGCH::isCommon(MachineInstr &MI, const MachineBasicBlock &Branching) {
  // A way that leads straight back to Branching is refused, and so is Branching itself when it is
  // its own successor.
  for (const MachineBasicBlock *Way : Branching.successors())
    if (Way->isSuccessor(&Branching) || !Candidates[Way].count(&MI))
      return false;
  // A source is computed in the way itself or in a block that dominates the way, and thus
  // Branching too. The first kind isn't there yet at the end of Branching.
  return none_of(MI.uses(), [&](const MachineOperand &MO) {
    const MachineInstr *Def = MO.isReg() && MO.getReg() ? MRI->getVRegDef(MO.getReg()) : nullptr;
    return Def && Branching.isSuccessor(Def->getParent());
  });
}

MachineBasicBlock *MachineGCH::getOtherWay(MachineBasicBlock &To, const MachineBasicBlock &From) {
  // The PHI in hoist() has two entries, one for From and one for the other block, so a third
  // predecessor gives null.
  if (To.pred_size() != 2)
    return nullptr;
  auto Other =
      find_if(To.predecessors(), [&](const MachineBasicBlock *Pred) { return Pred != &From; });
  return Other == To.pred_end() ? nullptr : *Other;
}

bool MachineGCH::isProfitable(MachineInstr &MI, MachineBasicBlock &Branching) {
  bool Saves = false, CostsTime = false;
  for (MachineBasicBlock *Way : Branching.successors()) {
    // The hoisted value reaches all of Way, whose own copy goes away without a PHI.
    if (Dominators->dominates(&Branching, Way)) {
      Saves = true;
      continue;
    }
    const MachineBasicBlock *Other = getOtherWay(*Way, Branching);
    if (!Other)
      return false;
    // If Other computes it already, the PHI can take that value. If not, Other needs a clone,
    // which costs time on the ways from Other that don't lead here.
    if (Candidates[Other].count(&MI))
      Saves = true;
    else
      CostsTime |= Other->succ_size() > 1;
  }
  return Saves && (!CostsTime || MF->getFunction().hasOptSize());
}

//===----------------------------------------------------------------------===//
// Moving it
//===----------------------------------------------------------------------===//

MachineInstr *MachineGCH::cloneWithNewDefs(const MachineInstr &MI) {
  MachineInstr *Clone = MF->CloneMachineInstr(&MI);
  // In SSA form a register has one definition, so the clone needs its own. A result that was dead
  // in MI may get readers now.
  for (MachineOperand &Def : Clone->defs()) {
    assert(Def.getReg().isVirtual() && "Not a virtual register");
    Def.setReg(MRI->createVirtualRegister(MRI->getRegClass(Def.getReg())));
    Def.setIsDead(false);
  }
  for (const MachineOperand &Use : Clone->uses())
    if (Use.isReg() && Use.getReg())
      MRI->clearKillFlags(Use.getReg());
  // The clone isn't in a block yet, so the register's use lists lack its operands and the loop
  // above doesn't reach them.
  Clone->clearKillInfo();
  return Clone;
}

MachineInstr &MachineGCH::insertClone(MachineBasicBlock &MBB, const MachineInstr &MI) {
  MachineInstr *Clone = cloneWithNewDefs(MI);
  MBB.insert(MBB.getFirstTerminator(), Clone);
  // As a candidate, the clone can move further up in a later visit.
  Candidates[&MBB].insert(Clone);
  return *Clone;
}

/// The block's own instruction for this expression. It is no candidate any more.
MachineInstr *MachineGCH::take(MachineBasicBlock &MBB, MachineInstr &Expression) {
  Expressions &Own = Candidates[&MBB];
  auto Found = Own.find(&Expression);
  if (Found == Own.end())
    return nullptr;
  MachineInstr *MI = *Found;
  Own.erase(Found);
  return MI;
}

void MachineGCH::hoist(MachineInstr &MI, MachineBasicBlock &Branching) {
  const TargetInstrInfo &TII = *MF->getSubtarget().getInstrInfo();
  // MI is the first way's own copy and is erased in the loop below, so Hoisted stands for the
  // expression from here on.
  MachineInstr &Hoisted = insertClone(Branching, MI);
  SmallVector<std::pair<Register, Register>, 4> Replaced; // old, new
  const SmallVector<MachineBasicBlock *, 2> Ways(Branching.successors());
  for (MachineBasicBlock *Way : Ways) {
    MachineInstr *Old = take(*Way, Hoisted);
    if (!Old)
      continue;
    MachineInstr *FromOther = nullptr;
    MachineBasicBlock *Other = nullptr;
    if (!Dominators->dominates(&Branching, Way)) {
      // Not null, since isProfitable() has refused the ways for which it would be.
      Other = getOtherWay(*Way, Branching);
      auto Found = Candidates[Other].find(Old);
      FromOther = Found == Candidates[Other].end() ? &insertClone(*Other, *Old) : *Found;
    }
    for (unsigned D = 0, E = Old->getNumExplicitDefs(); D != E; ++D) {
      const Register OldReg = Old->getOperand(D).getReg();
      Register New = Hoisted.getOperand(D).getReg();
      if (FromOther) {
        const Register Joined = MRI->createVirtualRegister(MRI->getRegClass(OldReg));
        FromOther->getOperand(D).setIsDead(false);
        // PHIs have to lead their block, so this one goes to its very start.
        BuildMI(*Way, Way->begin(), Old->getDebugLoc(), TII.get(TargetOpcode::PHI), Joined)
            .addReg(FromOther->getOperand(D).getReg())
            .addMBB(Other)
            .addReg(New)
            .addMBB(&Branching);
        New = Joined;
      }
      Replaced.push_back({OldReg, New});
    }
    Old->eraseFromParent();
  }
  ++NumHoisted;
  // The old definitions are erased by now. replaceRegWith() rewrites definitions too, so New would
  // otherwise get a second one.
  for (auto [Old, New] : Replaced) {
    MRI->replaceRegWith(Old, New);
    // The last reader of Old need not be the last one of New, which may live on in other ways.
    MRI->clearKillFlags(New);
  }
}

bool MachineGCH::hoistFrom(MachineBasicBlock &Branching) {
  bool Changed = false;
  // What all ways compute is in the first one too, so searching that one is enough.
  MachineBasicBlock &First = **Branching.succ_begin();
  for (MachineInstr &MI : make_early_inc_range(First)) {
    auto Own = Candidates[&First].find(&MI);
    // find() returns the instruction that stands for the expression in First; another equal one in
    // the block is passed over.
    if (Own == Candidates[&First].end() || *Own != &MI || !isCommon(MI, Branching))
      continue;
    if (!isProfitable(MI, Branching)) {
      // isCommon() then no longer finds it in First, not even for another branching block that
      // leads here.
      Candidates[&First].erase(&MI);
      continue;
    }
    hoist(MI, Branching);
    Changed = true;
  }
  return Changed;
}

bool MachineGCH::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  Dominators = &getAnalysis<MachineDominatorTree>();
  SmallVector<MachineBasicBlock *, 16> Branching;
  for (MachineBasicBlock &MBB : *MF) {
    if (MBB.succ_size() > 1)
      Branching.push_back(&MBB);
    for (MachineInstr &MI : MBB)
      if (isCandidate(MI))
        Candidates[&MBB].insert(&MI);
  }
  bool Changed = false;
  // Say a goes to b and e, b goes to c and d, and c, d and e compute the same. The visit to a
  // finds nothing in b, then b takes it from c and d, and in the next round a takes it from b and
  // e.
  for (bool ChangedNow = true; ChangedNow; Changed |= ChangedNow) {
    ChangedNow = false;
    for (MachineBasicBlock *MBB : Branching)
      ChangedNow |= hoistFrom(*MBB);
  }
  releaseMemory();
  return Changed;
}

char MachineGCH::ID = 0;

static PassEntry<MachineGCH> Entry("machine-gch", "Machine Global Code Hoisting/Unification");

FunctionPass *createMachineGCHPass() { return new MachineGCH; }

} // namespace zgpu
