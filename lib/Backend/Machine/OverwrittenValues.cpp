//===- OverwrittenValues.cpp - Copies of values that would be lost --------===//
//
// Inline assembly and matrix products can add to a register: they read it and leave the
// result there. Up to here source and result have registers of their own. Now the source
// is copied into the result's:
//
//   %d = FWMMaccu ..., %a     =>   %d = COPY %a
//                                  %d = FWMMaccu ..., %d
//
// The allocator mostly gives both the same place, unless the source is read again.
//
// Assembly can also name registers. Those that hold an input of the shader, such as its
// ids, are read at the start then, since no allocator moves an input.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/InlineAsm.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Places of a result and of the source that it begins as.
using TiedPairs = SmallVector<std::pair<unsigned, unsigned>, 64>;

class OverwrittenValues : public MachineFunctionPass {
public:
  static char ID;
  OverwrittenValues() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Copies of values that would be lost"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};

} // namespace

/// The flag word in front of an input says which constraint's registers it shares.
static TiedPairs findPairsOfAsm(const MachineInstr &MI) {
  TiedPairs Pairs;
  SmallVector<unsigned, 8> Groups;
  for (unsigned I = InlineAsm::MIOp_FirstOperand;
       I < MI.getNumOperands() && MI.getOperand(I).isImm();) {
    const unsigned Word = MI.getOperand(I).getImm();
    const unsigned Count = InlineAsm::getNumOperandRegisters(Word);
    Groups.push_back(I + 1);
    unsigned Match;
    if (InlineAsm::isUseOperandTiedToDef(Word, Match) && Match < Groups.size())
      for (unsigned R = 0; R != Count; ++R)
        Pairs.push_back({Groups[Match] + R, I + 1 + R});
    I += Count + 1;
  }
  return Pairs;
}

/// The accumulator stands last, as long as the result, in front of the modifiers.
static TiedPairs findPairsOfProduct(const MachineInstr &MI) {
  TiedPairs Pairs;
  const unsigned Count = MI.getNumExplicitDefs(), First = MI.getNumExplicitOperands() - 1 - Count;
  for (unsigned R = 0; R != Count; ++R)
    Pairs.push_back({R, First + R});
  return Pairs;
}

static bool tie(MachineInstr &MI) {
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  bool Changed = false;
  for (auto [Result, Source] : MI.isInlineAsm() ? findPairsOfAsm(MI) : findPairsOfProduct(MI)) {
    MachineOperand &Use = MI.getOperand(Source);
    const Register To = MI.getOperand(Result).getReg(), From = Use.getReg();
    if (!To.isVirtual() || !From.isVirtual() || To == From)
      continue;
    BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
            MI.getMF()->getSubtarget().getInstrInfo()->get(TargetOpcode::COPY), To)
        .addReg(From);
    Use.setReg(To);
    Use.setIsKill(true);
    MRI.clearKillFlags(From);
    Changed = true;
  }
  return Changed;
}

/// The registers that assembly names, apart from constants.
static void findNamedRegisters(const MachineInstr &MI, DenseSet<Register> &Named) {
  for (const MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.getReg().isPhysical() && !ZGPU::isConstReg(MO.getReg()) &&
        !ZGPURegisterInfo::isNullRegister(MO.getReg()))
      Named.insert(MO.getReg());
}

/// Copies the inputs in these registers as soon as they are there.
static bool moveInputsAway(MachineFunction &MF, const DenseSet<Register> &Named) {
  MachineRegisterInfo &MRI = MF.getRegInfo();
  bool Changed = false;
  for (unsigned I = 0, E = Named.empty() ? 0 : MRI.getNumVirtRegs(); I != E; ++I) {
    const Register Input = Register::index2VirtReg(I);
    auto [Type, Place] = ZGPURI::getRegAllocationHint(MF, Input);
    if (Type != ZGPURI::RegConst || !Named.count(Place) || !MRI.hasOneDef(Input))
      continue;
    const Register Copy = MRI.createVirtualRegister(MRI.getRegClass(Input));
    MRI.replaceRegWith(Input, Copy);
    MachineOperand &Def = *MRI.def_begin(Copy);
    Def.setReg(Input);
    MachineInstr &MI = *Def.getParent();
    BuildMI(*MI.getParent(), std::next(MI.getIterator()), DebugLoc(),
            MF.getSubtarget().getInstrInfo()->get(TargetOpcode::COPY), Copy)
        .addReg(Input);
    // The allocators don't undo the copy of a group, even if it has one member.
    ZGPURI::setVectorRegHints(MF, Copy, ZGPURI::RegMustVec, 1);
    Changed = true;
  }
  return Changed;
}

bool OverwrittenValues::runOnMachineFunction(MachineFunction &MF) {
  DenseSet<Register> Named;
  bool IsTied = false;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (ZGPUInstrInfo::isInlineAsmOrWMMAccu(MI)) {
        IsTied |= tie(MI);
        if (MI.isInlineAsm())
          findNamedRegisters(MI, Named);
      }
  if (IsTied)
    MF.getRegInfo().leaveSSA();
  return moveInputsAway(MF, Named) || IsTied;
}

char OverwrittenValues::ID = 0;

static PassEntry<OverwrittenValues> Entry("zgpu-overwritten-values",
                                          "Copies of values that would be lost");

FunctionPass *createOverwrittenValues() { return new OverwrittenValues; }

} // namespace zgpu
