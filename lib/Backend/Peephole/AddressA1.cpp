//===- AddressA1.cpp - Samples that find registers through a1 -------------===//
//
//   convertGradSampleToA1Form, where others read the gradients, too
//     %10..%17 = copies of coordinates           %10..%13 = copies of coordinates
//                and gradients             =>    $hw_a1 = IFAKEMOVA1 0
//     SAMGQ %10..%17                             SAMGQA1 %10..%13, %4, %5, %6, %7, $hw_a1
//
//   commonMOVA1
//     $hw_a1 = IMOVA1i 4                         $hw_a1 = IMOVA1i 4
//     ...                                  =>    ...
//     $hw_a1 = IMOVA1i 4
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/Peephole.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

static unsigned getGradientA1Form(unsigned Opcode) {
  static constexpr std::pair<unsigned, unsigned> Forms[] = {
      {ZGPU::FSAMGPi, ZGPU::FSAMGPA1i}, {ZGPU::FSAMGPr, ZGPU::FSAMGPA1r},
      {ZGPU::FSAMGQi, ZGPU::FSAMGQA1i}, {ZGPU::FSAMGQr, ZGPU::FSAMGQA1r},
      {ZGPU::ISAMGPi, ZGPU::ISAMGPA1i}, {ZGPU::ISAMGPr, ZGPU::ISAMGPA1r},
      {ZGPU::ISAMGQi, ZGPU::ISAMGQA1i}, {ZGPU::ISAMGQr, ZGPU::ISAMGQA1r},
      {ZGPU::USAMGPi, ZGPU::USAMGPA1i}, {ZGPU::USAMGPr, ZGPU::USAMGPA1r},
      {ZGPU::USAMGQi, ZGPU::USAMGQA1i}, {ZGPU::USAMGQr, ZGPU::USAMGQA1r}};
  for (auto [Plain, A1] : Forms)
    if (Plain == Opcode)
      return A1;
  return 0;
}

/// Components of one gradient; 0 for an unknown kind of texture.
static unsigned getGradientSize(const MachineInstr &Sample) {
  constexpr uint64_t HasThree = 3 << 5, HasTwo = 3 << 7;
  const uint64_t Bits = TEXInstrInfo::getSamplerAttrs(Sample);
  return Bits & HasThree ? 3 : Bits & HasTwo ? 2 : 0;
}

/// A value that somebody else reads, too, would have to be copied into the row.
static bool isCopyOfShared(const Peephole &P, Register Reg) {
  const MachineInstr *Copy = P.getDefinition(Reg);
  return isPlainCopy(*Copy) && Copy->getOperand(1).isReg() &&
         Copy->getOperand(1).getReg().isVirtual() && !P.hasOneReader(Copy->getOperand(1).getReg());
}

/// Setting a1 costs an instruction and its gap, so it must save several copies. It has numbers of
/// full registers only.
bool convertGradSampleToA1Form(Peephole &P, MachineInstr &Sample) {
  constexpr unsigned FirstSource = 4, Coordinates = 4, Others = 14, Rest = 20, GradientPlaces = 3;
  const unsigned Opcode = getGradientA1Form(Sample.getOpcode());
  if (!Opcode)
    return false;
  const unsigned Type = TEXInstrInfo::getTexTypeField(Sample), Size = getGradientSize(Sample);
  // The bit that says so belongs to the base of a descriptor, on chips with many bases.
  constexpr unsigned WithBase = 3;
  if (Type & WithBase || !Size)
    return false;
  const unsigned Count = Coordinates + 2 * Size;
  unsigned NumShared = 0;
  for (unsigned I = 0; I != Count; ++I)
    if (const MachineOperand &Op = Sample.getOperand(FirstSource + I);
        !Op.isReg() || !Op.getReg().isVirtual() || !P.getDefinition(Op) ||
        ZGPURegisterInfo::isHalfPrecisionRegisterClass(P.getClass(Op.getReg())))
      return false;
    else if (I >= Coordinates)
      NumShared += isCopyOfShared(P, Op.getReg());
  if (NumShared < 2 * Size)
    return false;

  SmallVector<Register, 10> New;
  for (unsigned I = 0; I != Count; ++I)
    New.push_back(
        P.MRI.createVirtualRegister(P.getClass(Sample.getOperand(FirstSource + I).getReg())));
  for (unsigned I = 0; I != Count; ++I) {
    const Register Old = Sample.getOperand(FirstSource + I).getReg();
    MachineInstr &Definition = *P.getDefinition(Old);
    if (Definition.getNumExplicitDefs() == 1 && P.MRI.hasOneNonDBGUse(Old)) {
      Definition.getOperand(0).setReg(New[I]);
      continue;
    }
    const bool IsHalf = ZGPURegisterInfo::isHalfPrecisionRegisterClass(P.getClass(Old));
    P.MRI.clearKillFlags(Old);
    P.buildBefore(Sample, IsHalf ? ZGPU::HIMOVrr : ZGPU::IMOVrr, New[I])
        .addReg(Old)
        .addImm(Mod::ComponentX);
  }
  ZGPURI::setVectorRegHints(P.MF, New[0], ZGPURI::RegMustVec, Coordinates);
  ZGPURI::setVectorRegHints(P.MF, New[Coordinates], ZGPURI::RegMustVec, Size);
  ZGPURI::setVectorRegHints(P.MF, New[Coordinates + Size], ZGPURI::RegMustVec, Size);

  P.buildBefore(Sample, ZGPU::IFAKEMOVA1, ZGPU::HW_A1).addImm(0);
  auto A1Form = P.build(*Sample.getParent(), Sample, Sample.getDebugLoc(), Opcode);
  auto AddOld = [&](unsigned Begin, unsigned End) {
    for (unsigned I = Begin; I != End; ++I)
      A1Form.add(Sample.getOperand(I));
  };
  AddOld(0, FirstSource);
  for (unsigned I = 0; I != Coordinates; ++I)
    A1Form.addReg(New[I]);
  AddOld(Others, Rest);
  for (unsigned Vector : {0, 1})
    for (unsigned I = 0; I != GradientPlaces; ++I)
      A1Form.addReg(I < Size ? New[Coordinates + Vector * Size + I] : Register(ZGPU::HW_NULL0));
  A1Form.addReg(ZGPU::HW_A1);
  AddOld(Rest, Sample.getNumExplicitOperands());
  P.erase(Sample);
  return true;
}

/// What has been copied into Reg, as a row of its own.
static Register getOriginal(const Peephole &P, Register Reg) {
  const MachineInstr *Copy = Reg.isVirtual() ? P.getDefinition(Reg) : nullptr;
  const bool HasOriginal = Copy && isPlainCopy(*Copy) && Copy->getOperand(1).isReg() &&
                           Copy->getOperand(1).getReg().isVirtual();
  return HasOriginal ? Copy->getOperand(1).getReg() : Reg;
}

/// The two registers that a1 leads a sample to, when the sample reads it next behind Marker.
static std::pair<Register, Register> findA1Sources(const Peephole &P, MachineInstr &Marker) {
  for (MachineInstr *MI = Marker.getNextNode(); MI; MI = MI->getNextNode()) {
    if (MI->readsRegister(ZGPU::HW_A1)) {
      if (ZGPUInstrInfo::getNumISASrcOpds(MI->getOpcode()) != 5)
        return {};
      ZGPUOpdSet A, B;
      ZGPUInstrInfo::getSrcOpdSet(A, *MI, 3);
      ZGPUInstrInfo::getSrcOpdSet(B, *MI, 4);
      return A.isRegisters() && B.isRegisters()
                 ? std::pair(getOriginal(P, A.getRegister(0)), getOriginal(P, B.getRegister(0)))
                 : std::pair<Register, Register>();
    }
    if (MI->definesRegister(ZGPU::HW_A1))
      return {};
  }
  return {};
}

/// Do both leave the same in a1? Where equal rows don't become one, the lowering writes it again.
static bool isSameA1(const Peephole &P, MachineInstr &A, MachineInstr &B) {
  if (A.getOpcode() != B.getOpcode() || A.isCall())
    return false;
  if (A.getOpcode() == ZGPU::IMOVA1i)
    return A.getOperand(1).isImm() && A.getOperand(1).isIdenticalTo(B.getOperand(1));
  if (A.getOpcode() != ZGPU::IFAKEMOVA1)
    return false;
  const auto Sources = findA1Sources(P, A);
  return Sources.first && Sources == findA1Sources(P, B);
}

/// Before scheduling, since samples that share a write can wait together, and behind the last rule
/// that writes a1.
bool commonMOVA1(Peephole &P) {
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF) {
    MachineInstr *Current = nullptr;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (!MI.definesRegister(ZGPU::HW_A1) && !MI.isCall())
        continue;
      if (!Current || !isSameA1(P, *Current, MI)) {
        Current = &MI;
        continue;
      }
      for (auto I = Current->getIterator(); &*I != &MI; ++I)
        I->clearRegisterKills(ZGPU::HW_A1, nullptr);
      P.erase(MI);
      IsChanged = true;
    }
  }
  return IsChanged;
}

} // namespace zgpu
