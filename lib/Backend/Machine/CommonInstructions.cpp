//===- CommonInstructions.cpp - Compute equal values once -----------------===//
//
// An instruction that repeats an earlier one on every way to it takes that one's
// results. Each instruction is hashed once, by what its operands are.
//
// a0 takes no part in that, since a physical register doesn't keep its value. Instead each block is
// walked with what a0 holds:
//
//   $hw_a0 = HIMOVAr %1          $hw_a0 = HIMOVAr %1
//   ... c0[a0]                   ... c0[a0]
//   $hw_a0 = HIMOVAr %1     =>   ... c4[a0]
//   ... c4[a0]
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/KillFlags.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/Registers.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class CommonInstructions : public MachineFunctionPass {
public:
  CommonInstructions(char &ID, CommonScope Scope, unsigned Most)
      : MachineFunctionPass(ID), Scope(Scope), Most(Most) {}
  StringRef getPassName() const override { return "Common instructions"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    if (Scope != CommonScope::NearInBlock)
      AU.addRequired<MachineDominatorTree>();
    AU.addPreserved<MachineDominatorTree>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  bool copiesUniform(const MachineInstr &MI) const;
  bool isCandidate(const MachineInstr &MI) const;
  static uint64_t hash(const MachineInstr &MI);
  bool replace(MachineInstr &MI, MachineInstr &Earlier);
  bool repeatsAddress(const MachineInstr &MI) const;
  void trackAddress(const MachineInstr &MI);
  bool isWorthIt(const MachineInstr &MI, const MachineInstr &Earlier) const;

  const CommonScope Scope;
  const unsigned Most; ///< instructions that may go
  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  Optional<KillFlagCleaner> Kills;
  const TargetInstrInfo *TII = nullptr;
  bool HasWaitingHalves = false;
  const MachineInstr *AddressWrite = nullptr; ///< what a0 holds here; null when nobody knows
};

template <CommonScope Where> struct CommonInstructionsOf : CommonInstructions {
  static char ID;
  explicit CommonInstructionsOf(unsigned Most = ~0u) : CommonInstructions(ID, Where, Most) {}
};
template <CommonScope Where> char CommonInstructionsOf<Where>::ID = 0;

} // namespace

/// An operation on two uniforms copies one of them first.
bool CommonInstructions::copiesUniform(const MachineInstr &MI) const {
  return ZGPUInstrInfo::isMovInstruction(MI) && any_of(MI.uses(), [&](const MachineOperand &MO) {
           return MO.isReg() && MO.getReg().isVirtual() &&
                  ZGPURI::getRegAllocationHint(*MF, MO.getReg()).first == ZGPURI::RegConst;
         });
}

/// The index of a row. Each row of a matrix comes with its own.
static bool isAddressIndex(const MachineInstr &MI, const MachineRegisterInfo &MRI) {
  if (MI.getOpcode() != ZGPU::ISHLri)
    return false;
  const Register Result = MI.getOperand(0).getReg();
  return Result.isVirtual() && MRI.hasOneUse(Result) &&
         MRI.use_begin(Result)->getParent()->getOpcode() == ZGPU::HIMOVAr;
}

/// Does MI give all readers of a half a full register?
static bool widensHalf(const MachineInstr &MI, const MachineRegisterInfo &MRI) {
  if (MI.getOpcode() != ZGPU::CVTr)
    return false;
  const MachineOperand &Source = MI.getOperand(1);
  return Source.isReg() && Source.getReg().isVirtual() &&
         !ZGPURegisterInfo::isFullPrecisionRegisterClass(MRI.getRegClass(Source.getReg())) &&
         ZGPURegisterInfo::isFullPrecisionRegisterClass(MRI.getRegClass(MI.getOperand(0).getReg()));
}

/// Constants have the same value everywhere. A register with a hint belongs to a group, whose
/// members lie side by side.
bool CommonInstructions::isCandidate(const MachineInstr &MI) const {
  const MCInstrDesc &Desc = MI.getDesc(); // there are no bundles
  if (Desc.mayStore() || Desc.isCall() || Desc.hasUnmodeledSideEffects() || Desc.isTerminator() ||
      MI.isPosition() || MI.isPHI() || MI.isImplicitDef() || MI.isKill() || MI.isInlineAsm() ||
      MI.isDebugInstr() || MI.isCopyLike() ||
      (Scope == CommonScope::CopiesOfUniforms && !copiesUniform(MI) && !isAddressIndex(MI, *MRI)) ||
      (HasWaitingHalves && widensHalf(MI, *MRI)))
    return false;
  bool HasResult = false;
  for (const MachineOperand &MO : MI.operands()) {
    if (!MO.isReg() || !MO.getReg())
      continue;
    const Register Reg = MO.getReg();
    if (Reg.isPhysical()) {
      if (MO.isDef() || !ZGPU::isConstReg(Reg))
        return false;
      continue;
    }
    if (MO.isDef()) {
      HasResult = true;
      if (ZGPURegisterInfo::isUGPRRegisterClass(MRI->getRegClass(Reg)))
        return false;
    }
    // Uniforms have their constant registers by a hint, too. A copy of one is cheap to keep.
    const unsigned Hint = ZGPURI::getRegAllocationHint(*MF, Reg).first;
    if (Hint && (MO.isDef() || !copiesUniform(MI)))
      return false;
  }
  bool SawStore = true; // only loads that nobody can change
  return HasResult && (!Desc.mayLoad() || MI.isSafeToMove(nullptr, SawStore));
}

uint64_t CommonInstructions::hash(const MachineInstr &MI) {
  uint64_t Hash = MI.getOpcode();
  for (const MachineOperand &MO : MI.operands()) {
    uint64_t Value = MO.getType();
    if (MO.isReg())
      Value = MO.isDef() ? 0 : MO.getReg().id() + 16;
    else if (MO.isImm())
      Value = MO.getImm() * 2 + 1;
    Hash = (Hash ^ Value) * 0x9E3779B97F4A7C15ull;
    Hash ^= Hash >> 29;
  }
  return Hash;
}

/// Behind the scheduler a register must not live longer for it: Earlier's result has no reader yet,
/// or its last one stands directly before MI, and MI's first one directly behind.
static bool staysNear(const MachineInstr &MI, const MachineInstr &Earlier) {
  constexpr unsigned Farthest = 64;
  const Register Result = MI.getOperand(0).getReg(), Old = Earlier.getOperand(0).getReg();
  unsigned Distance = 0;
  for (const MachineInstr *I = Earlier.getNextNode(); I != &MI; I = I->getNextNode())
    if (++Distance > Farthest)
      return false;
    else if (I->readsRegister(Old))
      return I->getNextNode() == &MI && MI.getNextNode() && MI.getNextNode()->readsRegister(Result);
  return true;
}

/// A cheap instruction isn't worth a register over many blocks, and neither is a value for a PHI
/// that no one else around it reads.
bool CommonInstructions::isWorthIt(const MachineInstr &MI, const MachineInstr &Earlier) const {
  const MachineBasicBlock *Home = MI.getParent(), *Other = Earlier.getParent();
  if (Home == Other)
    return Scope != CommonScope::NearInBlock || staysNear(MI, Earlier);
  return !TII->isAsCheapAsAMove(MI) || Other->isSuccessor(Home);
}

bool CommonInstructions::replace(MachineInstr &MI, MachineInstr &Earlier) {
  if (!isWorthIt(MI, Earlier))
    return false;
  for (unsigned I = 0, E = MI.getNumOperands(); I != E; ++I) {
    const MachineOperand &Old = MI.getOperand(I);
    if (Old.isReg() && Old.isDef() && Old.getReg() &&
        !MRI->constrainRegAttrs(Earlier.getOperand(I).getReg(), Old.getReg()))
      return false;
  }
  for (unsigned I = 0, E = MI.getNumOperands(); I != E; ++I) {
    const MachineOperand &Old = MI.getOperand(I);
    if (!Old.isReg() || !Old.isDef() || !Old.getReg())
      continue;
    MachineOperand &New = Earlier.getOperand(I);
    New.setIsDead(false);
    Kills->clear(New.getReg());
    MRI->clearKillFlags(Old.getReg());
    MRI->replaceRegWith(Old.getReg(), New.getReg());
  }
  MI.eraseFromParent();
  return true;
}

/// Does MI write to a0 what is there already?
bool CommonInstructions::repeatsAddress(const MachineInstr &MI) const {
  return AddressWrite && MI.getOpcode() == ZGPU::HIMOVAr && MI.isIdenticalTo(*AddressWrite);
}

/// Memory accesses may need a0 for themselves.
void CommonInstructions::trackAddress(const MachineInstr &MI) {
  if (MI.getOpcode() == ZGPU::HIMOVAr)
    AddressWrite = &MI;
  else if (!AddressWrite)
    return;
  else if (MI.mayLoadOrStore() || MI.isCall() || MI.isInlineAsm() || MI.hasUnmodeledSideEffects() ||
           MI.modifiesRegister(ZGPU::HW_A0))
    AddressWrite = nullptr;
}

bool CommonInstructions::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  Kills.emplace(*MRI);
  TII = MF->getSubtarget().getInstrInfo();
  HasWaitingHalves = MF->getFunction().hasFnAttribute(WaitingHalvesAttribute);
  const bool IsLocal = Scope == CommonScope::NearInBlock;
  auto *Dominators = IsLocal ? nullptr : &getAnalysis<MachineDominatorTree>();
  if (!IsLocal && std::next(MF->begin()) != MF->end())
    Dominators->getBase().updateDFSNumbers();
  // Few registers are results of candidates, and a smaller table stays in the cache.
  DenseMap<uint64_t, MachineInstr *> Known(
      Scope == CommonScope::CopiesOfUniforms ? 0 : MRI->getNumVirtRegs() / 4);
  bool Changed = false;
  unsigned NumGone = 0;
  for (MachineBasicBlock *MBB : ReversePostOrderTraversal<MachineFunction *>(MF)) {
    const BasicBlock *BB = MBB->getBasicBlock();
    const bool KeepsItsOwn =
        BB && BB->getTerminator() && BB->getTerminator()->getMetadata(ModuleName::DisableCse);
    AddressWrite = nullptr;
    for (MachineInstr &MI : make_early_inc_range(*MBB)) {
      if (NumGone == Most)
        break;
      if (repeatsAddress(MI)) {
        MI.eraseFromParent();
        Changed = true;
        ++NumGone;
        continue;
      }
      trackAddress(MI);
      if (!isCandidate(MI))
        continue;
      MachineInstr *&Earlier = Known[hash(MI) & ~(3ull << 62)];
      const bool SameBlock = Earlier && Earlier->getParent() == MBB;
      if (Earlier &&
          (SameBlock || (!IsLocal && !KeepsItsOwn && !MI.isConvergent() &&
                         Dominators->dominates(Earlier->getParent(), MBB))) &&
          MI.isIdenticalTo(*Earlier, MachineInstr::IgnoreVRegDefs) && replace(MI, *Earlier)) {
        Changed = true;
        ++NumGone;
        continue;
      }
      Earlier = &MI;
    }
  }
  Kills.reset();
  return Changed;
}

using Everything = CommonInstructionsOf<CommonScope::Everything>;
using CopiesOfUniforms = CommonInstructionsOf<CommonScope::CopiesOfUniforms>;
using NearInBlock = CommonInstructionsOf<CommonScope::NearInBlock>;

static PassEntry<Everything> Entry("zgpu-common-instructions", "Common instructions");
static PassEntry<NearInBlock> NearEntry("zgpu-common-near", "Common instructions of a schedule");

FunctionPass *createCommonInstructions(CommonScope Scope, unsigned Most) {
  switch (Scope) {
  case CommonScope::Everything:
    return new Everything(Most);
  case CommonScope::CopiesOfUniforms:
    return new CopiesOfUniforms(Most);
  case CommonScope::NearInBlock:
    return new NearInBlock(Most);
  }
  llvm_unreachable("no such scope");
}

} // namespace zgpu
