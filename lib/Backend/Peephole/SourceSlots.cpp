#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ArithmeticRules.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/TargetLowering.h"

using namespace llvm;

namespace zgpu {

Register getConstant(const Peephole &P, const MachineOperand &Op) {
  if (!Op.isReg() || !Op.getReg())
    return Register();
  const Register Reg = Op.getReg();
  if (ZGPURegisterInfo::isConstRegisterClass(P.getClass(Reg)))
    return Reg;
  return Reg.isVirtual() && P.getHint(Reg) == ZGPURI::RegConst ? Reg : Register();
}

Register traceToConstReg(const Peephole &P, const MachineOperand &Op) {
  const MachineOperand *Source = &Op;
  for (;;) {
    const MachineInstr *Move = P.getDefinition(*Source);
    if (!Move || P.getClass(Source->getReg()) != &ZGPU::FullRCRegClass ||
        !(Move->isCopy() || Move->getOpcode() == ZGPU::FMOVrr ||
          ZGPUInstrInfo::isCvtF32ToF16(*Move)))
      return Register();
    Source = &Move->getOperand(1);
    if (const Register Constant = getConstant(P, *Source))
      return Constant;
  }
}

static bool isNumber(const MachineOperand &Op) { return Op.isImm() || Op.isFPImm(); }

static bool isUniform(const Peephole &P, const MachineOperand &Op) {
  return Op.isReg() && Op.getReg() &&
         ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Op.getReg()));
}

static bool isAtIndexOrLocal(const MachineInstr &MI, unsigned Source) {
  ZGPUOpdSet Set;
  ZGPUInstrInfo::getSrcOpdSet(Set, MI, Source);
  return Set.isRegRelAddr() || Set.getKind() == ZGPUOpdSet::LocalMemory;
}

/// When both could be constants but only one may, the one that is read less often goes there: then
/// its copy is no longer needed.
static bool isOtherBetter(const Peephole &P, const MachineInstr &MI, unsigned OpNum,
                          const MachineOperand &Other) {
  constexpr unsigned ManyReaders = 256; // more of them are as good
  auto CountReaders = [&](const MachineOperand &Op) {
    unsigned Count = 0;
    for (auto Use = P.MRI.use_nodbg_begin(Op.getReg());
         Use != P.MRI.use_nodbg_end() && Count != ManyReaders; ++Use)
      ++Count;
    return Count;
  };
  const MachineOperand &Op = MI.getOperand(OpNum);
  return Op.isReg() && Other.isReg() && traceToConstReg(P, Other) &&
         CountReaders(Op) > CountReaders(Other);
}

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

Optional<uint32_t> getNumber(const MachineInstr &Move) {
  switch (Move.getOpcode()) {
  case ZGPU::IMOVri:
  case ZGPU::FMOVri:
  case ZGPU::HIMOVri:
  case ZGPU::HFMOVri:
    break;
  default:
    return None;
  }
  const MachineOperand &Number = Move.getOperand(1);
  if (ZGPUInstrInfo::getInstrModifiers(Move) & ~Mod::Components.mask())
    return None;
  if (Number.isImm())
    return Number.getImm();
  const bool IsHalf = Move.getOpcode() == ZGPU::HIMOVri || Move.getOpcode() == ZGPU::HFMOVri;
  return Number.isFPImm() && Number.getFPImm()->getType()->isHalfTy() == IsHalf
             ? Optional<uint32_t>(Number.getFPImm()->getValueAPF().bitcastToAPInt().getZExtValue())
             : None;
}

/// The type of an instruction's sources, as far as numbers are concerned.
static unsigned getNumberType(const MachineInstr &MI) {
  return ZGPUInstrInfo::getMovNumComponents(MI.getOpcode());
}

static bool isShortType(unsigned Type) {
  return Type == ZGPU::F16 || Type == ZGPU::U16 || Type == ZGPU::S16;
}

APFloat getFloat(uint32_t Number, bool IsHalf) {
  return IsHalf ? APFloat(APFloat::IEEEhalf(), APInt(16, Number & 0xFFFF))
                : APFloat(APFloat::IEEEsingle(), APInt(32, Number));
}

/// Arithmetic with three sources, other than shifts, takes bytes with a sign.
static bool takesBytes(const MachineInstr &MI) {
  return isClass(MI, ZGPU::ZIC_ALU3) && !ZGPUInstrInfo::isALU3ShiftGroupOp(MI, false);
}

/// Floats must be in the hardware's table, where only their magnitude counts: the sign becomes a
/// modifier. Arithmetic with three sources only shifts by numbers, unless the driver says
/// otherwise.
static bool takesNumber(const Peephole &P, const MachineInstr &MI, unsigned Slot, uint32_t Number) {
  constexpr unsigned UnsignedBits = 10, SignedBits = 11, SmallBits = 8;
  const bool IsSmall = takesBytes(MI), IsShift = isClass(MI, ZGPU::ZIC_ALU3) && !IsSmall;
  if (IsSmall && !P.Options.EnableSignedImmInALU3)
    return false;
  const unsigned Type = getNumberType(MI), Width = isShortType(Type) ? 16 : 32;
  const int64_t Signed = SignExtend64(Number, Width);
  switch (Type) {
  case ZGPU::F16:
  case ZGPU::F32: {
    assert(!IsShift && "unrecognized data type for shift/mask instr");
    const APFloat Value = getFloat(Number, Type == ZGPU::F16);
    return P.MF.getSubtarget().getTargetLowering()->isFPImmLegal(Value, EVT()) &&
           (!Value.isNegative() || ZGPUInstrInfo::getSrcModifier(MI, Slot) & Absolute ||
            getAllowedMods(MI, Slot) & MayNegate);
  }
  case ZGPU::S16:
  case ZGPU::S32:
    if (!IsShift)
      return isIntN(IsSmall ? SmallBits : SignedBits, Signed);
    LLVM_FALLTHROUGH;
  case ZGPU::U16:
  case ZGPU::U32:
    return IsSmall ? isIntN(SmallBits, Signed)
                   : isUIntN(UnsignedBits, Number & maskTrailingOnes<uint32_t>(Width));
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

static Optional<SourceSlot> getMoveSlot(const MachineInstr &MI) {
  constexpr unsigned MostOperands = 4;
  if (!MI.isCopy() && (MI.getNumExplicitOperands() > MostOperands || ZGPUInstrInfo::isMOVS(MI) ||
                       hasFlag(MI, ZGPU::MOV_SourceThroughA0)))
    return None;
  return SourceSlot{0};
}

static Optional<SourceSlot> getALU2Slot(const Peephole &P, const MachineInstr &MI, unsigned OpNum,
                                        const NewSource &New) {
  const ZGPUTDOprnd First = ZGPUInstrInfo::getSrcOprnd(MI, 0);
  SourceSlot Result{OpNum != First.First};
  if (hasFlag(MI, ZGPU::ALU2_OneSource)) {
    if (New.Number) // the result is a number, too
      return None;
  } else {
    const unsigned OtherSlot = !Result.Slot;
    const MachineOperand &Other = MI.getOperand(ZGPUInstrInfo::getSrcOprnd(MI, OtherSlot).First);
    const bool IsOtherConstant = getConstant(P, Other), IsOtherUniform = isUniform(P, Other);
    const bool MayMix = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE);
    if (isAtIndexOrLocal(MI, Result.Slot))
      return None;
    if (New.Number) {
      if (isNumber(Other) || ((IsOtherConstant || IsOtherUniform) && !MayMix) ||
          (!MayMix && traceToConstReg(P, Other)))
        return None;
    } else if (New.IsConstant || New.IsUniform) {
      const MachineOperand &Op = MI.getOperand(OpNum); // a copy that is read twice would stay
      if ((Op.isReg() && Other.isReg() && Op.getReg() == Other.getReg()) || IsOtherConstant ||
          IsOtherUniform || (isNumber(Other) && !MayMix) || isAtIndexOrLocal(MI, OtherSlot) ||
          isOtherBetter(P, MI, OpNum, Other))
        return None;
    }
    if (New.IsLocal && (IsOtherConstant || IsOtherUniform))
      return None;
  }
  if (New.Number && !takesNumber(P, MI, Result.Slot, *New.Number))
    return None;
  return Result;
}

/// Only factors can change places. Source 1 of a select is its condition.
static Optional<SourceSlot> getSwappedSlot(const Peephole &P, const MachineInstr &MI,
                                           unsigned OpNum) {
  const ZGPUTDOprnd First = ZGPUInstrInfo::getSrcOprnd(MI, 0);
  const MachineOperand &Other = MI.getOperand(First.First);
  if (!ZGPUInstrInfo::isNonMatrixMAD(MI) || !Other.isReg() || getConstant(P, Other) ||
      isUniform(P, Other) || isAtIndexOrLocal(MI, 0) || isOtherBetter(P, MI, OpNum, Other))
    return None;
  SourceSlot Result{0};
  Result.SwapTo = First.First;
  return Result;
}

static Optional<SourceSlot> getALU3Slot(const Peephole &P, const MachineInstr &MI, unsigned OpNum,
                                        const NewSource &New) {
  const MachineOperand *Sources[3];
  unsigned Slot = 1;
  for (unsigned I = 0; I != 3; ++I) {
    const unsigned First = ZGPUInstrInfo::getSrcOprnd(MI, I).First;
    Sources[I] = &MI.getOperand(First);
    if (First == OpNum)
      Slot = I;
  }
  const bool IsShift = ZGPUInstrInfo::isALU3ShiftGroupOp(MI, /*WithoutAND=*/false);
  const bool IsConstant0 = getConstant(P, *Sources[0]), IsConstant2 = getConstant(P, *Sources[2]);
  const bool IsUniform0 = isUniform(P, *Sources[0]), IsUniform1 = isUniform(P, *Sources[1]);
  const bool IsAtIndex0 = hasFlag(MI, ZGPU::ALU3_Source0ThroughA0),
             IsAtIndex2 = hasFlag(MI, ZGPU::ALU3_Source2ThroughA0);
  if ((New.IsConstant && IsShift) || (Slot == 0 && IsAtIndex0) || (Slot == 2 && IsAtIndex2))
    return None;
  if (New.IsUniform || New.IsConstant || New.IsLocal)
    if ((Slot == 0 && IsUniform1) || (Slot == 1 && (IsConstant0 || IsAtIndex0 || IsUniform0)))
      return None;

  if (New.Number && ((!IsShift && (isNumber(*Sources[0]) || isNumber(*Sources[2]))) ||
                     !takesNumber(P, MI, Slot, *New.Number)))
    return None;

  if (Slot == 2 && (ZGPUInstrInfo::isDP4ACCrrForm(MI) || ZGPUInstrInfo::isDP2ACCrrForm(MI)))
    return None;
  Optional<SourceSlot> Result = SourceSlot{Slot};
  if (Slot == 1) {
    if (New.IsUniform && (IsUniform0 || !(IsShift || ZGPUInstrInfo::isNonMatrixMAD(MI))))
      return None;
    if (IsConstant2 && ((IsConstant0 && (New.IsAtIndex || New.IsUniform)) ||
                        (New.IsConstant && (New.IsAtIndex || IsAtIndex2))))
      return None;
    if (New.IsConstant || New.Number || New.IsLocal || New.IsAtIndex)
      Result = getSwappedSlot(P, MI, OpNum);
  } else if (New.IsConstant && !P.Options.EnableALU3DualRelConst) {
    // Only one of two constants may lie at an index.
    if ((New.IsAtIndex && (IsConstant0 || IsConstant2)) || (IsConstant0 && IsAtIndex0) ||
        (IsConstant2 && IsAtIndex2))
      return None;
  }
  return Result;
}

/// Coordinates lie in a row, so they change together.
static Optional<SourceSlot> getTextureSlot(const Peephole &P, const MachineInstr &MI,
                                           unsigned OpNum, const NewSource &New) {
  if (!New.IsUniform)
    return None;
  for (unsigned Source : {1, 2}) {
    const ZGPUTDOprnd Operand = ZGPUInstrInfo::getSrcOprnd(MI, Source);
    if (Operand.isAbsent() || OpNum < Operand.First || OpNum >= Operand.End)
      continue;
    if (Source == 2 && !getTargetFeatureFlag(ChipFlag::ZF_SAMPLES_TAKE_SECOND_UGPR))
      return None;
    SourceSlot Result{Source};
    if (!P.Options.EnableAliasTP) {
      Result.VectorBegin = Operand.First;
      Result.VectorEnd = Operand.End;
    }
    return Result;
  }
  return None;
}

Optional<SourceSlot> getFoldableSrcSlot(const Peephole &P, const MachineInstr &MI, unsigned OpNum,
                                        const NewSource &New) {
  if (MI.isCopy())
    return getMoveSlot(MI);
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
    return getMoveSlot(MI);
  case ZGPU::ZIC_ALU2:
    return getALU2Slot(P, MI, OpNum, New);
  case ZGPU::ZIC_ALU3:
    return getALU3Slot(P, MI, OpNum, New);
  case ZGPU::ZIC_TEX:
    return getTextureSlot(P, MI, OpNum, New);
  case ZGPU::ZIC_LDST:
    return New.IsConstant && MI.getOpcode() == ZGPU::RAY_INTERSECTION &&
                   OpNum == ZGPUInstrInfo::getSrcOprnd(MI, 0).First
               ? Optional<SourceSlot>(SourceSlot{0})
               : None;
  default:
    return None;
  }
}

bool setSource(Peephole &P, MachineOperand &Source, const NewSource &New, Register Reg) {
  MachineInstr &MI = *Source.getParent();
  const Optional<SourceSlot> Slot = getFoldableSrcSlot(P, MI, MI.getOperandNo(&Source), New);
  if (!Slot || Slot->VectorEnd)
    return false;
  if (!Slot->SwapTo) {
    P.setSource(Source, Reg);
    return true;
  }
  MachineOperand &Other = MI.getOperand(Slot->SwapTo);
  P.setSource(Source, Other.getReg());
  P.setSource(Other, Reg);
  const unsigned Mod0 = ZGPUInstrInfo::getSrcModifier(MI, 0),
                 Mod1 = ZGPUInstrInfo::getSrcModifier(MI, 1);
  ZGPUInstrInfo::setSrcModifier(MI, 0, Mod1);
  ZGPUInstrInfo::setSrcModifier(MI, 1, Mod0);
  return true;
}

/// The move of a number into what a copy writes; 0 when there is none.
static unsigned getMoveOfNumber(const Peephole &P, const MachineInstr &Copy) {
  const TargetRegisterClass *RC = P.getClass(Copy.getOperand(0).getReg());
  if (!ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC) || RC == &ZGPU::ByteRCRegClass)
    return 0;
  return ZGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? ZGPU::IMOVri : ZGPU::HIMOVri;
}

bool setNumber(Peephole &P, MachineOperand &Source, uint32_t Number) {
  MachineInstr &MI = *Source.getParent();
  NewSource New;
  New.Number = Number;
  const Optional<SourceSlot> Slot = getFoldableSrcSlot(P, MI, MI.getOperandNo(&Source), New);
  if (!Slot || Slot->SwapTo || Slot->VectorEnd)
    return false;
  if (isPlainCopy(MI)) {
    const unsigned Opcode = getMoveOfNumber(P, MI);
    if (!Opcode || (!MI.isCopy() && ZGPUInstrInfo::getInstrModifiers(MI) & ~Mod::Components.mask()))
      return false;
    P.buildBefore(MI, Opcode, MI.getOperand(0).getReg()).addImm(Number).addImm(Mod::ComponentX);
    P.erase(MI);
    return true;
  }
  const unsigned Opcode = ZGPUInstrInfo::getOperandFormOpcode(MI.getOpcode(), Slot->Slot, 'i');
  if (!Opcode || ZGPUInstrInfo::isMovInstruction(MI))
    return false;
  const unsigned Type = getNumberType(MI), Width = isShortType(Type) ? 16 : 32;
  MI.setDesc(P.ZII.get(Opcode));
  if (Type != ZGPU::F16 && Type != ZGPU::F32) {
    const bool IsSigned = Type == ZGPU::S16 || Type == ZGPU::S32 || takesBytes(MI);
    Source.ChangeToImmediate(IsSigned ? SignExtend64(Number, Width)
                                      : Number & maskTrailingOnes<uint32_t>(Width));
    return true;
  }
  const APFloat Value = getFloat(Number, Type == ZGPU::F16);
  Source.ChangeToFPImmediate(ConstantFP::get(P.MF.getFunction().getContext(), abs(Value)));
  const unsigned Modifier = ZGPUInstrInfo::getSrcModifier(MI, Slot->Slot);
  if (Value.isNegative() && !(Modifier & Absolute))
    ZGPUInstrInfo::setSrcModifier(MI, Slot->Slot, Modifier ^ Negate);
  return true;
}

} // namespace zgpu
