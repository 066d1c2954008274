//===- ZGPURegisterInfoFrame.cpp - Stack slots become addresses -----------===//
//
// The stack grows up and HW_SP points behind the frame, so a slot is HW_SP minus an offset. Offsets
// that don't fit into the instruction go through a register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/RegisterScavenging.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Frame indices
//===----------------------------------------------------------------------===//

static constexpr int64_t MaxMemoryOffset = 4096;

/// Saved registers still make the frame larger. A slot that gets too far away nevertheless is
/// reached without a free register.
bool ZGPURegisterInfo::requiresRegisterScavenging(const MachineFunction &MF) const {
  return MF.getFrameInfo().estimateStackSize(MF) > MaxMemoryOffset / 2;
}

/// Adds an offset that doesn't fit into an arithmetic instruction: it goes through the register
/// that the instruction writes anyway.
static void addLargeOffset(MachineInstr &MI, unsigned OffsetOpNum, int Offset,
                           const ZGPUInstrInfo &TII) {
  const unsigned NewOpcode = ZGPUInstrInfo::getALU2OperandFormOpcode(MI.getOpcode(), 1, 'r');
  assert(NewOpcode && "Couldn't find a proper opcode");
  Register Temporary = MI.getOperand(0).getReg();
  if (Temporary == ZGPU::HW_SP)
    Temporary = ZGPU::HW_TREG32;
  BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), TII.get(ZGPU::IMOVri), Temporary)
      .addImm(Offset)
      .addImm(0);
  MI.setDesc(TII.get(NewOpcode));
  MI.getOperand(OffsetOpNum).ChangeToRegister(Temporary, /*isDef=*/false);
}

/// Moves HW_SP down by Distance in front of MI, and up again behind it.
static void moveStackPointerFor(MachineInstr &MI, int64_t Distance, const ZGPUInstrInfo &TII) {
  constexpr int64_t LongestStep = 1023;
  MachineBasicBlock &MBB = *MI.getParent();
  auto Move = [&](MachineBasicBlock::iterator Where, int64_t Sign) {
    for (int64_t Rest = Distance, Step; Rest; Rest -= Step) {
      Step = std::min(Rest, LongestStep);
      BuildMI(MBB, Where, MI.getDebugLoc(), TII.get(ZGPU::IADDri), ZGPU::HW_SP)
          .addReg(ZGPU::HW_SP)
          .addImm(Sign * Step)
          .addImm(Mod::ComponentX);
    }
  };
  Move(MI, -1);
  Move(std::next(MI.getIterator()), 1);
}

void ZGPURegisterInfo::eliminateFrameIndex(MachineBasicBlock::iterator II, int SPAdj,
                                           unsigned FIOperandNum, RegScavenger *RS) const {
  constexpr int64_t MaxArithmeticOffset = 1023;
  MachineInstr &MI = *II;
  const MachineFunction &MF = *MI.getMF();
  const MachineFrameInfo &Frame = MF.getFrameInfo();
  MachineOperand &Base = MI.getOperand(FIOperandNum), &Offset = MI.getOperand(FIOperandNum + 1);
  const int64_t spOffset =
      int64_t(Frame.getStackSize()) - Offset.getImm() - Frame.getObjectOffset(Base.getIndex());
  assert(spOffset <= INT_MAX && "The spOffset is too large.");

  const bool IsStore = ZGPUInstrInfo::isStoreInstruction(MI);
  const bool IsMemory = IsStore || ZGPUInstrInfo::isMemoryReadInstruction(MI);
  if (!IsMemory) {
    assert(isClass(MI, ZGPU::ZIC_ALU2) &&
           "Only ALU2 and load/store instructions can have frame index");
    Base.ChangeToRegister(ZGPU::HW_SP, /*isDef=*/false);
    if (spOffset <= MaxArithmeticOffset)
      Offset.setImm(-spOffset);
    else
      addLargeOffset(MI, FIOperandNum + 1, -spOffset, TII);
    return;
  }
  if (spOffset <= MaxMemoryOffset) {
    Base.ChangeToRegister(ZGPU::HW_SP, /*isDef=*/false);
    Offset.setImm(-spOffset);
    return;
  }

  // A load that writes the temporary may also use it for its address; a store can't.
  Register Scratch = ZGPU::HW_TREG32;
  if (IsStore && MI.readsRegister(ZGPU::HW_TREG32)) {
    const auto &TM = getTargetMachine(MF);
    Scratch = RS ? findScratchReg(getRFModeSpecificGPRC(TM).first, II, SPAdj, RS) : Register();
    if (!Scratch) {
      moveStackPointerFor(MI, spOffset - MaxMemoryOffset, TII);
      Base.ChangeToRegister(ZGPU::HW_SP, /*isDef=*/false);
      Offset.setImm(-MaxMemoryOffset);
      return;
    }
  }
  MachineBasicBlock &MBB = *MI.getParent();
  BuildMI(MBB, II, MI.getDebugLoc(), TII.get(ZGPU::IMOVri), Scratch).addImm(-spOffset).addImm(0);
  BuildMI(MBB, II, MI.getDebugLoc(), TII.get(ZGPU::IADDrr), Scratch)
      .addReg(Scratch)
      .addReg(ZGPU::HW_SP)
      .addImm(0);
  Base.ChangeToRegister(Scratch, /*isDef=*/false, /*isImp=*/false, /*isKill=*/true);
  Offset.setImm(0);
}

/// A register that holds nothing at this place, or none. HW_SP and the temporaries still have to
/// get registers that the function doesn't use, so the last of those stay free.
Register ZGPURegisterInfo::findScratchReg(const RegClass *RC, MachineBasicBlock::iterator II, int,
                                          RegScavenger *RS) const {
  assert(RS && "RegScavenger isn't available!");
  const MachineFunction &MF = *II->getMF();
  for (MCPhysReg Reg : *RC)
    if (!MF.getRegInfo().reg_nodbg_empty(Reg) && !RS->isRegUsed(Reg))
      return Reg;
  unsigned KeptRegs = 3;
  if (const auto &TM = getTargetMachine(MF);
      TM.Waves.getRegFileMode() !=
      RegFile_Merged) { // the halves have a place of their own behind them
    const RegClass *Halves = getRFModeSpecificGPRC(TM).second;
    unsigned NumHalves = Halves->getNumRegs();
    while (NumHalves && MF.getRegInfo().reg_nodbg_empty(Halves->getRegister(NumHalves - 1)))
      --NumHalves;
    if (!TM.getCompileOptions().DisableReserveHalfRegister)
      ++NumHalves; // the temporary one
    KeptRegs += alignTo(divideCeil(NumHalves, 2), 4);
  }
  std::vector<uint32_t> Free;
  return findFreeRegs(Free, MF, RC, KeptRegs + 1) ? Register(Free.front()) : Register();
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

/// HW_SP moves right at the call: the allocator has put saves and restores between, and those count
/// from where it stands in the rest of the function.
void ZGPURegisterInfo::eliminateCallFramePseudoInstr(MachineFunction &, MachineBasicBlock &MBB,
                                                     MachineBasicBlock::iterator I) const {
  const DebugLoc DL = I->getDebugLoc();
  int64_t Amount = I->getOperand(0).getImm();
  MachineBasicBlock::iterator Where = I;
  if (I->getOpcode() == ZGPU::ADJCALLSTACKDOWN) {
    Amount = -Amount;
    auto Call = std::find_if(I, MBB.end(), [](const MachineInstr &MI) { return MI.isCall(); });
    if (Call != MBB.end())
      Where = Call;
  } else {
    auto Call = std::find_if(I.getReverse(), MBB.rend(),
                             [](const MachineInstr &MI) { return MI.isCall(); });
    if (Call != MBB.rend())
      Where = std::next(Call.getReverse());
  }
  if (Amount >= -1024 && Amount <= 1023) {
    BuildMI(MBB, Where, DL, TII.get(ZGPU::IADDri), ZGPU::HW_SP)
        .addReg(ZGPU::HW_SP)
        .addImm(Amount)
        .addImm(Mod::ComponentX);
  } else {
    BuildMI(MBB, Where, DL, TII.get(ZGPU::IMOVri), ZGPU::HW_TREG32)
        .addImm(Amount)
        .addImm(Mod::ComponentX);
    BuildMI(MBB, Where, DL, TII.get(ZGPU::IADDrr), ZGPU::HW_SP)
        .addReg(ZGPU::HW_SP)
        .addReg(ZGPU::HW_TREG32)
        .addImm(Mod::ComponentX);
  }
  MBB.erase(I);
}

} // namespace zgpu
