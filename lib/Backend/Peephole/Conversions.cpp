//===- Conversions.cpp - Values have the right width at once --------------===//
//
//   loadWithoutSign
//     %7:byterc = BLOADS8l %8             %7:byterc = BLOADZ8l %8
//     %9:halfrc = HANDri %7, 255     =>   %9:halfrc = COPY %7
//
//   computeAsShort, for values that fit and for indices, of which only the lower half counts
//     %2:fullrc = ISHLri %0, 16
//     %3:fullrc = ASHRri %2, 16
//     %1:fullrc = IADDri %3, 2
//     %4:halfrc = CVTr %1                        %4:halfrc = IADDri %0, 2  (swap precision)
//     $hw_a0 = HIMOVAr %4                   =>   $hw_a0 = HIMOVAr %4
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/Description/ConversionCodes.h"

using namespace llvm;

namespace zgpu {

/// Nobody minds the upper bits of a byte, so they can be those that a mask would leave.
bool loadWithoutSign(Peephole &P, MachineInstr &And) {
  constexpr int64_t Byte = 255;
  if (And.getOpcode() != ZGPU::ANDri && And.getOpcode() != ZGPU::HANDri)
    return false;
  const MachineOperand &Source = And.getOperand(1);
  if (!And.getOperand(2).isImm() || And.getOperand(2).getImm() != Byte || !Source.isReg() ||
      !Source.getReg().isVirtual() || ZGPUInstrInfo::getInstrModifiers(And) != Mod::ComponentX ||
      P.getClass(Source.getReg()) != &ZGPU::ByteRCRegClass)
    return false;
  MachineInstr *Load = P.getDefinition(Source);
  if (!Load || Load->getNumExplicitDefs() != 1)
    return false;
  if (!LDSTInstrInfo::isZeroExtendByteLoad(*Load)) {
    const unsigned Opcode = LDSTInstrInfo::getZeroExtendByteLoad(Load->getOpcode());
    if (!Opcode)
      return false;
    Load->setDesc(P.ZII.get(Opcode));
  }
  P.MRI.clearKillFlags(Source.getReg());
  P.buildBefore(And, TargetOpcode::COPY, And.getOperand(0).getReg()).addReg(Source.getReg());
  P.erase(And);
  return true;
}

//===----------------------------------------------------------------------===//
// Short integers
//===----------------------------------------------------------------------===//

/// An integer with the same lower half as Reg, for which less was computed.
static Register skipUpperHalf(const Peephole &P, Register Reg) {
  constexpr int64_t HalfBits = 16;
  auto ShiftsHalf = [&](const MachineInstr *MI, unsigned Opcode) {
    return MI && MI->getOpcode() == Opcode && MI->getOperand(2).isImm() &&
           MI->getOperand(2).getImm() == HalfBits &&
           ZGPUInstrInfo::getInstrModifiers(*MI) == Mod::ComponentX;
  };
  while (const MachineInstr *MI = P.getDefinition(Reg)) {
    const MachineOperand *Next = nullptr;
    if (MI->getOpcode() == ZGPU::IMADSH16rrr || MI->getOpcode() == ZGPU::UMADSH16rrr)
      Next = &MI->getOperand(3); // the sum of products adds to the upper half
    else if (ShiftsHalf(MI, ZGPU::ASHRri))
      if (const MachineInstr *Shift = P.getDefinition(MI->getOperand(1));
          ShiftsHalf(Shift, ZGPU::ISHLri))
        Next = &Shift->getOperand(1);
    if (!Next || !Next->isReg() || !Next->getReg().isVirtual() ||
        P.getClass(Next->getReg()) != &ZGPU::FullRCRegClass ||
        ZGPUInstrInfo::getInstrModifiers(*MI) != Mod::ComponentX)
      break;
    Reg = Next->getReg();
  }
  return Reg;
}

/// Source belongs to an instruction whose short result depends on the lower half only.
static bool readLowerHalf(Peephole &P, MachineOperand &Source) {
  if (!Source.isReg() || !Source.getReg().isVirtual())
    return false;
  const Register Old = Source.getReg(), New = skipUpperHalf(P, Old);
  if (New == Old)
    return false;
  P.setSource(Source, New);
  P.eraseUnread(Old);
  return true;
}

/// Integers that fit into 16 bits, whatever is computed.
static bool isAlwaysShort(const MachineInstr &MI) {
  constexpr int64_t Highest = 65535, ShortBits = 16;
  if (!MI.getOperand(2).isImm() || ZGPUInstrInfo::getInstrModifiers(MI) != Mod::ComponentX)
    return false;
  const int64_t Number = MI.getOperand(2).getImm();
  switch (MI.getOpcode()) {
  case ZGPU::ANDri:
  case ZGPU::UMINri:
    return Number >= 0 && Number <= Highest;
  case ZGPU::ISHRri:
    return Number >= ShortBits;
  default:
    return false;
  }
}

static bool isIntegerArithmetic(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::ANDri:
  case ZGPU::ANDrr:
  case ZGPU::IADDri:
  case ZGPU::IADDrr:
  case ZGPU::IMAXri:
  case ZGPU::IMAXrr:
  case ZGPU::IMINri:
  case ZGPU::IMINrr:
  case ZGPU::ISHLri:
  case ZGPU::ISHRri:
  case ZGPU::ISUBri:
  case ZGPU::ISUBrr:
  case ZGPU::UMINri:
  case ZGPU::UMINrr:
    return ZGPUInstrInfo::getInstrModifiers(MI) == Mod::ComponentX;
  default:
    return false;
  }
}

/// Does the lower half of the result depend on nothing but those of the sources?
static bool worksByHalves(const MachineInstr &MI) {
  if (ZGPUInstrInfo::getInstrModifiers(MI) != Mod::ComponentX) // one shifts the sum
    return false;
  switch (MI.getOpcode()) {
  case ZGPU::ANDrr:
  case ZGPU::IADDri:
  case ZGPU::IADDrr:
  case ZGPU::ISHLri:
  case ZGPU::ISUBri:
  case ZGPU::ISUBrr:
  case ZGPU::UMULLri:
  case ZGPU::UMULLrr:
    return true;
  default:
    return false;
  }
}

/// An instruction can give its result in the other precision.
bool computeAsShort(Peephole &P, MachineInstr &Conversion) {
  if (Conversion.getOpcode() != ZGPU::CVTr)
    return false;
  if (Conversion.getOperand(2).getImm() == IntToShort)
    readLowerHalf(P, Conversion.getOperand(1));
  const Register Result = Conversion.getOperand(0).getReg(),
                 Full = Conversion.getOperand(1).isReg() ? Conversion.getOperand(1).getReg()
                                                         : Register();
  if (!Full.isVirtual() || !Result.isVirtual() || Conversion.getOperand(2).getImm() != IntToShort ||
      P.getClass(Full) != &ZGPU::FullRCRegClass || P.getClass(Result) != &ZGPU::HalfRCRegClass ||
      !P.MRI.hasOneNonDBGUse(Full) || !P.isFree(Full))
    return false;
  MachineInstr *Source = P.getDefinition(Full);
  if (Source && worksByHalves(*Source)) // Conversion is the only reader
    for (unsigned OpNum : {1, 2})
      readLowerHalf(P, Source->getOperand(OpNum));
  if (!Source || !isIntegerArithmetic(*Source) ||
      !(isAlwaysShort(*Source) ||
        all_of(P.MRI.use_nodbg_instructions(Result), ZGPUInstrInfo::isMoveToAddrReg)))
    return false;
  Source->getOperand(0).setReg(Result);
  ZGPUInstrInfo::setInstrModifiers(*Source, Mod::ComponentX | Mod::SwapPrecision);
  P.erase(Conversion);
  return true;
}

/// The same for a shift whose result is short.
bool shiftLowerHalf(Peephole &P, MachineInstr &Shift) {
  return Shift.getOpcode() == ZGPU::ISHLri &&
         P.getClass(Shift.getOperand(0).getReg()) == &ZGPU::HalfRCRegClass &&
         readLowerHalf(P, Shift.getOperand(1));
}

} // namespace zgpu
