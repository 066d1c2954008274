//===- ZGPUInstrInfoBuilders.cpp - Small instructions that passes insert --===//

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

/// The two types of a conversion, as its immediate holds them.
static constexpr unsigned conversion(unsigned Dst, unsigned Src) { return Src << 8 | Dst; }

MachineInstr *ZGPUInstrInfo::buildHWRegMove(MachineBasicBlock &MBB, Iterator I, Register Dst,
                                            const MachineOperand &Src, unsigned MoveOpcode) const {
  const RegClass *RC = getRegClassOfRegInMF(*MBB.getParent(), Dst);
  if (!MoveOpcode) {
    assert(RC != &ZGPU::HWRCRegClass && "Specify MoveOpc for hardware registers");
    const bool IsFull = ZGPURegisterInfo::isFullPrecisionRegisterClass(RC);
    if (Src.isReg())
      MoveOpcode = IsFull ? ZGPU::FMOVrr : ZGPU::HFMOVrr;
    else
      MoveOpcode = IsFull ? ZGPU::FMOVri : ZGPU::HFMOVri;
  }
  MachineInstrBuilder Move = BuildMI(MBB, I, DebugLoc(), get(MoveOpcode), Dst);
  if (Src.isReg())
    Move.addReg(Src.getReg(), 0, Src.getSubReg());
  else
    Move.add(Src);
  return Move.addImm(Mod::ComponentX);
}

MachineInstr *ZGPUInstrInfo::buildTREG16Move(MachineBasicBlock &MBB, Iterator I, Register A,
                                             Register B, unsigned Opcode) const {
  assert((A == ZGPU::HW_TREG16 || B == ZGPU::HW_TREG16) &&
         "Expect either SrcReg or DstReg to be HW_TREG16!");
  // The value goes through the temporary of 32 bits.
  if (B == ZGPU::HW_TREG16)
    return BuildMI(MBB, I, DebugLoc(), get(Opcode), A)
        .addReg(ZGPU::HW_TREG32)
        .addImm(conversion(ZGPU::U16, ZGPU::U32))
        .addImm(Mod::ComponentX);
  return BuildMI(MBB, I, DebugLoc(), get(Opcode), ZGPU::HW_TREG32)
      .addReg(B)
      .addImm(conversion(ZGPU::U32, ZGPU::U16))
      .addImm(Mod::ComponentX);
}

MachineInstr *ZGPUInstrInfo::buildZeroInit(MachineBasicBlock &MBB, Iterator I, Register Dst,
                                           EVT VT) const {
  LLVMContext &Context = MBB.getParent()->getFunction().getContext();
  const unsigned Opcode = getMoveOpcodeForVT(getRegComponentVT(VT), MoveForm::Immediate);
  if (!VT.isFloatingPoint())
    return buildHWRegMove(MBB, I, Dst, MachineOperand::CreateImm(0), Opcode);
  auto *Zero = ConstantFP::get(Context, APFloat::getZero(VT.getScalarType() == MVT::f16
                                                             ? APFloat::IEEEhalf()
                                                             : APFloat::IEEEsingle()));
  return buildHWRegMove(MBB, I, Dst, MachineOperand::CreateFPImm(Zero), Opcode);
}

//===----------------------------------------------------------------------===//
// Lists of registers
//===----------------------------------------------------------------------===//

static MachineInstr *buildRegisterList(MachineBasicBlock &MBB, MachineBasicBlock::iterator I,
                                       const MCInstrDesc &Desc, ArrayRef<unsigned> Regs) {
  MachineInstrBuilder List = BuildMI(MBB, I, DebugLoc(), Desc);
  for (unsigned Reg : Regs)
    List.addReg(Reg);
  return List.addImm(Mod::ComponentX);
}

MachineInstr *ZGPUInstrInfo::buildCOMBINE(MachineBasicBlock &MBB, Iterator I,
                                          ArrayRef<unsigned> Regs) const {
  const unsigned Opcode = getCOMBINEOpcode(Regs.size());
  assert(Opcode && "Too many operands for COMBINE");
  return buildRegisterList(MBB, I, get(Opcode), Regs);
}

void ZGPUInstrInfo::buildExtendRegUse(MachineBasicBlock &MBB, Iterator I,
                                      ArrayRef<unsigned> Regs) const {
  static constexpr unsigned Opcodes[] = {ZGPU::EXTENDREGUSE, ZGPU::EXTENDREGUSE2,
                                         ZGPU::EXTENDREGUSE3, ZGPU::EXTENDREGUSE4};
  while (!Regs.empty()) {
    ArrayRef<unsigned> Group = Regs.take_front(4);
    buildRegisterList(MBB, I, get(Opcodes[Group.size() - 1]), Group);
    Regs = Regs.drop_front(Group.size());
  }
}

void ZGPUInstrInfo::rebuildCombineWithoutUndef(MachineInstr &MI) const {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  SmallVector<unsigned, 5> Regs;
  for (unsigned I = 0; I + 1 < MI.getNumExplicitOperands(); ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    const bool IsMissing = !Op.isReg() || (Op.getReg().isVirtual() && MRI.def_empty(Op.getReg()));
    Regs.push_back(IsMissing ? 0 : unsigned(Op.getReg()));
  }
  if (!is_contained(Regs, 0u))
    return;

  ArrayRef<unsigned> Rest = Regs;
  while (!Rest.empty()) {
    ArrayRef<unsigned> Run = Rest.take_while([](unsigned Reg) { return Reg != 0; });
    if (Run.size() >= 2)
      buildCOMBINE(*MI.getParent(), MI, Run);
    Rest = Rest.drop_front(std::min(Run.size() + 1, Rest.size()));
  }
  MI.eraseFromParent();
}

} // namespace zgpu
