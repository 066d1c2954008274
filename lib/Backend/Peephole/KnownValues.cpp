//===- KnownValues.cpp - What is known needn't be computed ----------------===//
//
//   foldKnownValue
//     %1:fullrc = IMOVri 0                   %2 is 0
//     %2:fullrc = UMINri %1, 7          =>
//
//     %4:fullrc = ICMP32rr %0, %3            %5 is %4
//     %5:fullrc = ANDri %4, 1           =>
//
//   convertNumber
//     %6:fullrc = IMOVri -2                  %8:fullrc = IMOVri 1073741824
//     %7:fullrc = IABSNEGr %6, abs      =>
//     %8:fullrc = CVTr %7, s32 to f32
//
// Optimised IR has little of that. It comes from addresses, joins and conversions, which are known
// only now.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Peephole/SourceSlots.h"
#include <atomic>

using namespace llvm;

namespace zgpu {

/// A predicate that is always the same: the complement of 0, or the complement of that.
static void buildPredicate(Peephole &P, MachineInstr &MI, bool Value) {
  P.buildBefore(MI, ZGPU::HNOTi, MI.getOperand(0).getReg())
      .addImm(0)
      .addImm(Mod::ComponentX | (Value ? 0 : uint64_t(Mod::Saturate)));
}

/// The register that the result is equal to; none when it isn't just a register.
static Register findSameRegister(Peephole &P, const MachineInstr &MI) {
  const int Source = P.Values.findSameSource(MI);
  if (Source < 0 || ZGPUInstrInfo::getSrcModifier(MI, Source))
    return Register();
  const ZGPUTDOprnd Place = ZGPUInstrInfo::getSrcOprnd(MI, Source);
  const MachineOperand &Op = MI.getOperand(Place.First);
  return Place.size() == 1 && Op.isReg() &&
                 ZGPURegisterInfo::haveSamePrecision(P.getClass(Op.getReg()),
                                                     P.getClass(MI.getOperand(0).getReg()))
             ? Op.getReg()
             : Register();
}

/// Counts what is folded in this process, when there is a limit. Who looks for a fault halves it.
static bool isWithinLimit() {
  static std::atomic<unsigned> NumFolds;
  return PeepholeOption::MaxSimpleFolderFolds == ~0u ||
         NumFolds++ < PeepholeOption::MaxSimpleFolderFolds;
}

bool foldKnownValue(Peephole &P, MachineInstr &MI) {
  if ((!isClass(MI, ZGPU::ZIC_ALU2) && !isClass(MI, ZGPU::ZIC_ALU3)) ||
      MI.getNumExplicitDefs() != 1 || !KnownValues::canCalculate(MI))
    return false;
  const Register Result = MI.getOperand(0).getReg();
  if (!Result.isVirtual() || !P.MRI.hasOneDef(Result) ||
      ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Result)))
    return false;
  const ValueBits Value = P.Values.get(Result);
  const bool IsPredicate = ZGPURegisterInfo::isPredRegisterClass(P.getClass(Result));
  const Register Same = Value.isConstant() || IsPredicate ? Register() : findSameRegister(P, MI);
  if ((!Value.isConstant() && !Same) || !isWithinLimit())
    return false;
  if (!Value.isConstant()) {
    P.forward(MI, Same);
    return true;
  }
  if (IsPredicate)
    buildPredicate(P, MI, Value.getConstant());
  else
    P.buildBefore(MI, Value.getWidth() == 32 ? ZGPU::IMOVri : ZGPU::HIMOVri, Result)
        .addImm(Value.getConstant())
        .addImm(Mod::ComponentX);
  P.erase(MI);
  return true;
}

//===----------------------------------------------------------------------===//
// Conversions of numbers
//===----------------------------------------------------------------------===//

static bool isFloatType(unsigned Type) { return Type == ZGPU::F16 || Type == ZGPU::F32; }
static const fltSemantics &getSemantics(unsigned Type) {
  return Type == ZGPU::F16 ? APFloat::IEEEhalf() : APFloat::IEEEsingle();
}
static Optional<unsigned> getWidth(unsigned Type) {
  switch (Type) {
  case ZGPU::F16:
  case ZGPU::S16:
  case ZGPU::U16:
    return 16;
  case ZGPU::F32:
  case ZGPU::S32:
  case ZGPU::U32:
    return 32;
  default:
    return None;
  }
}

/// What a conversion makes of a number, when it doesn't have to round.
static Optional<APInt> convert(const APInt &Number, unsigned From, unsigned To) {
  const unsigned Width = *getWidth(To);
  const bool IsSigned = From == ZGPU::S16 || From == ZGPU::S32;
  if (!isFloatType(From) && !isFloatType(To))
    return IsSigned ? Number.sextOrTrunc(Width) : Number.zextOrTrunc(Width);
  if (!isFloatType(From)) {
    APFloat Result(getSemantics(To));
    return Result.convertFromAPInt(Number, IsSigned, APFloat::rmTowardZero) == APFloat::opOK
               ? Optional<APInt>(Result.bitcastToAPInt())
               : None;
  }
  APFloat Value(getSemantics(From), Number);
  bool IsExact;
  if (isFloatType(To)) {
    const bool IsSame =
        Value.convert(getSemantics(To), APFloat::rmTowardZero, &IsExact) == APFloat::opOK;
    return IsSame && !Value.isDenormal() ? Optional<APInt>(Value.bitcastToAPInt()) : None;
  }
  APSInt Result(Width, /*isUnsigned=*/To == ZGPU::U16 || To == ZGPU::U32);
  return Value.convertToInteger(Result, APFloat::rmTowardZero, &IsExact) == APFloat::opOK
             ? Optional<APInt>(Result)
             : None;
}

/// The magnitude of a number, its opposite, or both.
static APInt changeSign(APInt Number, bool IsFloat, unsigned Modifier) {
  const unsigned Sign = Number.getBitWidth() - 1;
  if (Modifier & Absolute) {
    if (IsFloat)
      Number.clearBit(Sign);
    else
      Number = Number.abs();
  }
  if (Modifier & Negate) {
    if (IsFloat)
      Number.flipBit(Sign);
    else
      Number.negate();
  }
  return Number;
}

bool convertNumber(Peephole &P, MachineInstr &MI) {
  const bool IsConversion = MI.getOpcode() == ZGPU::CVTr;
  if (!IsConversion && !isFamily(MI, ZGPU::Family::IABSNEG, ZGPU::Family::HIABSNEG,
                                 ZGPU::Family::FABSNEG, ZGPU::Family::HFABSNEG))
    return false;
  const MachineInstr *Move = P.getDefinition(MI.getOperand(1));
  const Optional<uint32_t> Bits = Move ? getNumber(*Move) : None;
  const Register Result = MI.getOperand(0).getReg();
  if (!Bits || !Result.isVirtual() || ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Result)))
    return false;
  const unsigned From = IsConversion ? ZGPUInstrInfo::getMovSrcType(MI)
                                     : ZGPUInstrInfo::getMovNumComponents(MI.getOpcode());
  const unsigned To = IsConversion ? ZGPUInstrInfo::getMovDstType(MI) : From;
  const Optional<unsigned> FromWidth = getWidth(From), Width = getWidth(To);
  const unsigned ResultWidth =
      ZGPURegisterInfo::isFullPrecisionRegisterClass(P.getClass(Result)) ? 32 : 16;
  if (!FromWidth || Width != ResultWidth)
    return false;

  const APInt Number(*FromWidth, *Bits);
  if (isFloatType(From)) // the hardware has its own ways with these
    if (const APFloat Value = getFloat(*Bits, From == ZGPU::F16);
        Value.isNaN() || Value.isDenormal())
      return false;
  Optional<APInt> Known;
  if (IsConversion) {
    if (hasNoModifiers(MI))
      Known = convert(Number, From, To);
  } else if (const unsigned Modifier = ZGPUInstrInfo::getSrcModifier(MI, 0);
             !(ZGPUInstrInfo::getInstrModifiers(MI) & Mod::Saturate)) {
    Known = changeSign(Number, isFloatType(From), Modifier);
  }
  if (!Known)
    return false;
  P.buildBefore(MI, ResultWidth == 32 ? ZGPU::IMOVri : ZGPU::HIMOVri, Result)
      .addImm(Known->getZExtValue())
      .addImm(Mod::ComponentX);
  P.erase(MI);
  return true;
}

} // namespace zgpu
