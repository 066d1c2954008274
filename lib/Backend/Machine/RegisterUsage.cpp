//===- RegisterUsage.cpp - Which registers a call leaves alone ------------===//
//
// Functions are compiled before those that call them. What a function has touched is
// noted down when its code is finished, so its callers keep their values in all other
// registers, where they would save them on the stack otherwise.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class RegisterUsage : public MachineFunctionPass {
public:
  static char ID;
  RegisterUsage() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override {
    return "ZGPU Register Usage Information Collector Pass";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};

} // namespace

/// Constants stay as they are. The address registers don't outlive an instruction's neighbourhood,
/// but nobody may rely on them behind a call that writes them.
static bool isTouched(const MachineRegisterInfo &MRI, MCPhysReg Reg) {
  const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
  const bool HoldsValues =
      RC == &ZGPU::PredRCRegClass || ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC) ||
      ZGPURegisterInfo::isUGPRRegisterClass(RC) || ZGPURegisterInfo::isVGPRRegisterClass(RC);
  return HoldsValues ? MRI.isPhysRegUsed(Reg)
                     : (Reg == ZGPU::HW_A0 || Reg == ZGPU::HW_A1) && MRI.isPhysRegModified(Reg);
}

bool RegisterUsage::runOnMachineFunction(MachineFunction &MF) {
  constexpr unsigned WordBits = 32;
  const Function &F = MF.getFunction();
  if (F.use_empty())
    return false;
  const TargetRegisterInfo &TRI = *MF.getSubtarget().getRegisterInfo();
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  std::vector<uint32_t> Preserved((TRI.getNumRegs() + WordBits - 1) / WordBits, ~0u);
  for (unsigned Reg = 1; Reg != ZGPU::NUM_TABLE_REGS; ++Reg)
    if (isTouched(MF.getRegInfo(), Reg))
      for (MCRegAliasIterator Alias(Reg, &TRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
        Preserved[*Alias / WordBits] &= ~(1u << *Alias % WordBits);

  for (const Function *Callee : TM.Functions.CalleeSets[&F]) {
    const std::vector<uint32_t> &Recorded = TM.Functions.RegUsageMasks[Callee];
    // What calls expect of a function that wasn't compiled before them.
    const uint32_t *Mask =
        Recorded.empty() ? TM.getRegisterInfo()->getReturnRegList(*Callee, TM) : Recorded.data();
    for (unsigned Word = 0; Word != Preserved.size(); ++Word)
      Preserved[Word] &= Mask[Word];
  }
  TM.Functions.RegUsageMasks[&F] = std::move(Preserved);
  return false;
}

char RegisterUsage::ID = 0;

static PassEntry<RegisterUsage> Entry("zgpu-register-usage",
                                      "ZGPU Register Usage Information Collector Pass");

FunctionPass *createRegisterUsage() { return new RegisterUsage; }

} // namespace zgpu
