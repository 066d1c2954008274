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
//   foldDstConversion
//     %1:fullrc = ICMP32rr %0, %3                %2:halfrc = ICMP32rr %0, %3  (swap precision)
//     %2:halfrc = CVTr %1, u32 to u16       =>
//
//   foldCvtChain, when the value fits
//     %1:halfrc = CVTr %0, s32 to s16            %2 is %0
//     %2:fullrc = CVTr %1, s16 to s32       =>
//
//   roundInConversion
//     %1:fullfrc = FRNDNEr %0                    %2:fullrc = CVTr %0, f32 to s32  (even)
//     %2:fullrc = CVTr %1, f32 to s32       =>
//
//   dropByteMask
//     %1:halfrc = HANDri %0, 255            HISTORE8g %2, %0
//     HISTORE8g %2, %1                =>
//
//   computeInFull
//     %2:halfrc = CVTr %0, u32 to u16
//     %3:halfrc = CVTr %1, u32 to u16
//     %4:halfrc = HIADDrr %2, %3            =>   %4:halfrc = IADDrr %0, %1  (swap precision)
//
//   readWidenedHalf
//     %1:fullrc = CVTr %0, u16 to u32            %2:predrc = HANDri %0, 1
//     %2:predrc = ANDri %1, 1               =>
//
//   fuseAbsNegAndConversion
//     %1:fullfrc = CVTr %0, f16 to f32           %2:fullfrc = HFADDri -%0, -0.0  (swap precision)
//     %2:fullfrc = FABSNEGr -%1             =>
//
//   narrowResourceCoords, when the driver asks for it
//     %1:fullrc = CVTr %0, s16 to s32            image load at %0
//     image load at %1                      =>
//
//   foldHalfSourceConversion, when the driver asks for it
//     %1:fullfrc = CVTr %0, f16 to f32           %2:fullfrc = MMAD32FHFrrr %3, %0, %4
//     %2:fullfrc = FMAD32rrr %3, %1, %4     =>
//
//   extractHalfRegisters, where halves lie inside the full registers
//     %1:halfrc = CVTr %0, s32 to s16            %1:halfrc = EXTRACT_HALFREG %0, 0
//     %2:halfrc = ISHRri %0, 16  (swap)     =>   %2:halfrc = EXTRACT_HALFREG %0, 1
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"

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
  if (Conversion.getOpcode() != ZGPU::CVTr || ZGPUInstrInfo::hasModFlag11(Conversion))
    return false; // a limit depends on all bits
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
        (PeepholeOption::EnableAddropt &&
         all_of(P.MRI.use_nodbg_instructions(Result), ZGPUInstrInfo::isMoveToAddrReg))))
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

//===----------------------------------------------------------------------===//
// Results that are converted
//===----------------------------------------------------------------------===//

static bool isFloatType(unsigned Type) { return Type == ZGPU::F16 || Type == ZGPU::F32; }
static bool isShort(unsigned Type) {
  return Type == ZGPU::F16 || Type == ZGPU::U16 || Type == ZGPU::S16;
}

/// Does the conversion only change the precision, without rounding or saturating in its own way?
static bool isPlainConversion(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::CVTr && hasNoModifiers(MI) &&
         ZGPUInstrInfo::isPairedTypeConversion(MI);
}

/// Can MI give its result as Conversion would?
static bool convertsResult(Peephole &P, const MachineInstr &MI, const MachineInstr &Conversion) {
  const unsigned Type = ZGPUInstrInfo::getResultDataType(MI);
  const unsigned From = ZGPUInstrInfo::getMovSrcType(Conversion);
  if (isFloatType(From) != isFloatType(Type) || isShort(From) != isShort(Type))
    return false;
  if (isFloatType(From))
    return From == ZGPU::F32 || !ZGPUInstrInfo::isEFUInstruction(MI) ||
           PeepholeOption::EnableEfuFp16to32Dc;
  if (!isShort(From))
    return true;
  // A mask fills the whole register. All others give 0 or 1, or the sum would go beyond 16 bits.
  if (ZGPUInstrInfo::isCompareInstruction(MI))
    return ZGPUInstrInfo::isScalarCompare(MI) || From == ZGPU::S16;
  return !ZGPUInstrInfo::isShiftInstruction(MI) &&
         P.Values.get(MI.getOperand(0).getReg()).Known.isNonNegative();
}

/// The switch leaves those that the chip or the driver speaks of.
static bool mayConvertResult(const MachineInstr &MI) {
  return !PeepholeOption::NoDcvtFoldingPh || ZGPUInstrInfo::isCompareInstruction(MI) ||
         ZGPUInstrInfo::isMinMax(MI);
}

/// COMBINEVECs follow the value to its new register.
bool foldDstConversion(Peephole &P, MachineInstr &Conversion) {
  MachineInstr *MI =
      isPlainConversion(Conversion) ? P.getDefinition(Conversion.getOperand(1)) : nullptr;
  const bool IsFiberID = MI && ZGPUInstrInfo::isGetFiberID(*MI);
  if (!MI || !mayConvertResult(*MI) || (!IsFiberID && !ZGPUInstrInfo::isVectorizableOpcode(*MI)))
    return false;
  const Register Old = Conversion.getOperand(1).getReg(), New = Conversion.getOperand(0).getReg();
  if (ZGPUInstrInfo::getInstrModifiers(*MI) & Mod::SwapPrecision ||
      MI->getOperand(0).getReg() != Old || ZGPURI::isMustVecHint(P.getHint(Old)) ||
      !P.hasOneReader(Old) || !P.MRI.hasOneDef(Old) || !convertsResult(P, *MI, Conversion) ||
      !New.isVirtual() || !ZGPURegisterInfo::isGeneralPurposeRegisterClass(P.getClass(New)))
    return false;
  P.erase(Conversion);
  if (IsFiberID)
    MI->setDesc(P.ZII.get(ZGPURegisterInfo::isFullPrecisionRegisterClass(P.getClass(New))
                              ? ZGPU::GETFIBERID
                              : ZGPU::GETFIBERID16));
  else
    ZGPUInstrInfo::setInstrModifiers(*MI,
                                     ZGPUInstrInfo::getInstrModifiers(*MI) | Mod::SwapPrecision);
  P.MRI.replaceRegWith(Old, New);
  return true;
}

//===----------------------------------------------------------------------===//
// Conversions of conversions
//===----------------------------------------------------------------------===//

/// A conversion to an integer drops what is behind the point, or rounds to the nearest one.
bool roundInConversion(Peephole &P, MachineInstr &Conversion) {
  if (Conversion.getOpcode() != ZGPU::CVTr || !hasNoModifiers(Conversion) ||
      !isFloatType(ZGPUInstrInfo::getMovSrcType(Conversion)) ||
      isFloatType(ZGPUInstrInfo::getMovDstType(Conversion)))
    return false;
  const MachineInstr *Rounding = P.getDefinition(Conversion.getOperand(1));
  if (!Rounding ||
      (Rounding->getOpcode() != ZGPU::FRNDNEr && Rounding->getOpcode() != ZGPU::HFRNDNEr) ||
      !hasNoModifiers(*Rounding) || !Rounding->getOperand(1).isReg() ||
      !Rounding->getOperand(1).getReg().isVirtual())
    return false;
  const Register Rounded = Conversion.getOperand(1).getReg();
  P.setSource(Conversion.getOperand(1), Rounding->getOperand(1).getReg());
  ZGPUInstrInfo::setInstrModifiers(
      Conversion, Mod::Output.with(ZGPUInstrInfo::getInstrModifiers(Conversion), OutputEven));
  P.eraseUnread(Rounded);
  return true;
}

static bool holdsByte(const TargetRegisterClass *RC) {
  return RC == &ZGPU::ByteRCRegClass || ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC);
}

/// The value of a store of bytes, which isn't an address.
static bool isStoredByte(const Peephole &P, const MachineOperand &Use) {
  return isFamily(*Use.getParent(), ZGPU::Family::HISTORE8, ZGPU::Family::HUSTORE8) &&
         holdsByte(P.getClass(Use.getReg()));
}

/// How many of the low bits somebody reads.
static unsigned getReadBits(const Peephole &P, Register Reg, unsigned Depth = 0) {
  constexpr unsigned Byte = 8, Short = 16, Full = 32, MaxDepth = 3;
  unsigned Most = 0;
  for (const MachineOperand &Use : P.MRI.use_nodbg_operands(Reg)) {
    const MachineInstr &Reader = *Use.getParent();
    if (ZGPUInstrInfo::isByteMaskAnd(Reader) || isStoredByte(P, Use))
      Most = std::max(Most, Byte);
    else if (ZGPUInstrInfo::isCvt32To16Int(Reader) && hasNoModifiers(Reader))
      Most = std::max(
          Most, Depth < MaxDepth && Reader.getOperand(0).getReg().isVirtual()
                    ? std::min(Short, getReadBits(P, Reader.getOperand(0).getReg(), Depth + 1))
                    : Short);
    else if (!ZGPUInstrInfo::isCombineInstruction(Reader))
      return Full;
  }
  return Most;
}

/// Does a conversion to 16 bits and back change what is read?
static bool survivesAsShort(Peephole &P, Register Source, const MachineInstr &Widening) {
  constexpr unsigned Short = 16;
  if (getReadBits(P, Widening.getOperand(0).getReg()) <= Short)
    return true;
  const ValueBits Value = P.Values.get(Source);
  return ZGPUInstrInfo::hasS16OrByteSrcType(Widening) ? Value.getSignedBits() <= Short
                                                      : Value.getActiveBits() <= Short;
}

bool foldCvtChain(Peephole &P, MachineInstr &Outer) {
  if (Outer.getOpcode() != ZGPU::CVTr || !P.getChainMoveDst(Outer) || !isPlainConversion(Outer))
    return false;
  const MachineInstr *Inner = P.getDefinition(Outer.getOperand(1));
  if (Inner->getOpcode() != ZGPU::CVTr || !P.getChainMoveDst(*Inner) || !isPlainConversion(*Inner))
    return false;
  const Register Source = Inner->getOperand(1).getReg(), Result = Outer.getOperand(0).getReg();
  if (P.getClass(Source) != P.getClass(Result) ||
      (!isShort(ZGPUInstrInfo::getMovDstType(Outer)) && !survivesAsShort(P, Source, Outer)))
    return false;
  const Register Between = Outer.getOperand(1).getReg();
  P.forward(Outer, Source);
  P.eraseUnread(Between);
  return true;
}

/// Who stores a byte, or masks it again, doesn't mind the other bits.
bool dropByteMask(Peephole &P, MachineInstr &And) {
  constexpr unsigned Byte = 8;
  if (!ZGPUInstrInfo::isByteMaskAnd(And) || !hasNoModifiers(And) || !And.getOperand(1).isReg())
    return false;
  const Register Source = And.getOperand(1).getReg(), Result = And.getOperand(0).getReg();
  if (!Source.isVirtual() || !Result.isVirtual() || P.isShared(Source) ||
      P.MRI.use_nodbg_empty(Result) || getReadBits(P, Result) > Byte)
    return false;
  const TargetRegisterClass *From = P.getClass(Source), *To = P.getClass(Result);
  if (To == &ZGPU::ByteRCRegClass ? !holdsByte(From)
                                  : !ZGPURegisterInfo::isGeneralPurposeRegisterClass(To) ||
                                        !ZGPURegisterInfo::haveSamePrecision(From, To))
    return false;
  P.forward(And, Source);
  return true;
}

/// Operations on halves, and those on full registers with the same lower half.
static constexpr std::pair<unsigned, unsigned> WideOperations[] = {
    {ZGPU::HANDrr, ZGPU::ANDrr},   {ZGPU::HANDri, ZGPU::ANDri},      {ZGPU::HORrr, ZGPU::ORrr},
    {ZGPU::HORri, ZGPU::ORri},     {ZGPU::HXORrr, ZGPU::XORrr},      {ZGPU::HXORri, ZGPU::XORri},
    {ZGPU::HIADDrr, ZGPU::IADDrr}, {ZGPU::HIADDri, ZGPU::IADDri},    {ZGPU::HISUBrr, ZGPU::ISUBrr},
    {ZGPU::HISUBri, ZGPU::ISUBri}, {ZGPU::IMUL16rr, ZGPU::IMUL24rr}, {ZGPU::HISHLri, ZGPU::ISHLri},
};

/// The full register that a conversion cuts, if the reader of the half can read it, too.
static Register getCutRegister(const Peephole &P, const MachineOperand &Half) {
  const MachineInstr *Conversion = P.getDefinition(Half);
  const bool IsCut = Conversion && Conversion->getOpcode() == ZGPU::CVTr &&
                     hasNoModifiers(*Conversion) && ZGPUInstrInfo::isCvt32To16Int(*Conversion) &&
                     Conversion->getOperand(1).isReg();
  const Register Full = IsCut ? Conversion->getOperand(1).getReg() : Register();
  return Full && !ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Full)) &&
                 P.isConstantSame(Full, *Conversion, *Half.getParent())
             ? Full
             : Register();
}

/// Does an operation on full registers give this half, which could as well be a full result?
static bool isCutResult(const Peephole &P, const MachineOperand &Half) {
  const MachineInstr *MI = P.getDefinition(Half);
  if (!MI || ZGPUInstrInfo::getInstrModifiers(*MI) != (Mod::ComponentX | Mod::SwapPrecision) ||
      !P.MRI.hasOneNonDBGUse(Half.getReg()) || !P.isFree(Half.getReg()) ||
      P.getClass(Half.getReg()) != &ZGPU::HalfRCRegClass)
    return false;
  return any_of(WideOperations, [&](auto Row) { return Row.second == MI->getOpcode(); });
}

/// The lower half of a result comes from the lower halves of the sources, so these needn't be cut
/// out first.
bool computeInFull(Peephole &P, MachineInstr &MI) {
  const auto *Row = find_if(WideOperations, [&](auto R) { return R.first == MI.getOpcode(); });
  if (Row == std::end(WideOperations) || !hasNoModifiers(MI) ||
      P.getClass(MI.getOperand(0).getReg()) != &ZGPU::HalfRCRegClass ||
      MI.getOperand(1).isIdenticalTo(MI.getOperand(2)))
    return false;
  Register Cut[2];
  bool SavesConversion = false;
  unsigned NumShared = 0; // there is room for one
  for (unsigned I : {0, 1}) {
    const MachineOperand &Half = MI.getOperand(I + 1);
    if (Half.isImm()) {
      NumShared += !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE);
      continue;
    }
    Cut[I] = getCutRegister(P, Half);
    if (!Cut[I] && !isCutResult(P, Half))
      return false;
    SavesConversion |= Cut[I] && P.MRI.hasOneNonDBGUse(Half.getReg());
    NumShared += Cut[I] && P.isShared(Cut[I]);
  }
  if (!SavesConversion || NumShared > 1)
    return false;
  MI.setDesc(P.ZII.get(Row->second));
  ZGPUInstrInfo::setInstrModifiers(MI, Mod::ComponentX | Mod::SwapPrecision);
  for (unsigned I : {0, 1}) {
    MachineOperand &Source = MI.getOperand(I + 1);
    if (Source.isImm())
      continue;
    const Register Half = Source.getReg();
    if (Cut[I]) {
      P.setSource(Source, Cut[I]);
      P.eraseUnread(Half);
      continue;
    }
    MachineInstr &Definition = *P.getDefinition(Half);
    const Register Full = P.MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
    Definition.getOperand(0).setReg(Full);
    ZGPUInstrInfo::setInstrModifiers(Definition, Mod::ComponentX);
    P.setSource(Source, Full);
  }
  return true;
}

/// The same operation on halves, when a widened half and a number are all that it reads; 0 if its
/// result could be another one.
static unsigned getHalfOperation(Peephole &P, const MachineInstr &MI,
                                 const MachineInstr &Conversion) {
  constexpr unsigned Bits = 16;
  const int64_t Number = MI.getOperand(2).getImm();
  const bool IsSigned = ZGPUInstrInfo::hasS16OrByteSrcType(Conversion);
  const bool IsSmall = Number >= 0 && isInt<Bits>(Number);
  switch (MI.getOpcode()) {
  case ZGPU::ANDri:
    return IsSmall ? ZGPU::HANDri : 0;
  case ZGPU::ICMP32ri:
    return isInt<Bits>(Number) &&
                   (IsSigned ||
                    P.Values.get(Conversion.getOperand(1).getReg()).Known.isNonNegative())
               ? ZGPU::ICMP16ri
               : 0;
  case ZGPU::UCMP32ri:
    return IsSmall && !IsSigned ? ZGPU::UCMP16ri : 0;
  default:
    return 0;
  }
}

bool readWidenedHalf(Peephole &P, MachineInstr &MI) {
  if ((MI.getOpcode() != ZGPU::ANDri && MI.getOpcode() != ZGPU::ICMP32ri &&
       MI.getOpcode() != ZGPU::UCMP32ri) ||
      !MI.getOperand(2).isImm())
    return false;
  const MachineInstr *Conversion = P.getDefinition(MI.getOperand(1));
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  if (!Conversion || !isPlainConversion(*Conversion) || !Conversion->getOperand(1).isReg() ||
      !isShort(ZGPUInstrInfo::getMovSrcType(*Conversion)) ||
      isFloatType(ZGPUInstrInfo::getMovSrcType(*Conversion)) || Mod::source(0).get(Mods) ||
      Mod::source(1).get(Mods) || !P.MRI.hasOneNonDBGUse(MI.getOperand(1).getReg()) ||
      P.isShared(Conversion->getOperand(1).getReg()))
    return false;
  const bool IsPredicate =
      ZGPURegisterInfo::isPredRegisterClass(P.getClass(MI.getOperand(0).getReg()));
  const unsigned Opcode = getHalfOperation(P, MI, *Conversion);
  if (!Opcode || (!IsPredicate && !ZGPUInstrInfo::isVectorizableOpcode(MI)))
    return false;
  const Register Full = MI.getOperand(1).getReg();
  P.setSource(MI.getOperand(1), Conversion->getOperand(1).getReg());
  MI.setDesc(P.ZII.get(Opcode));
  if (!IsPredicate) // the result stays as wide as it was
    ZGPUInstrInfo::setInstrModifiers(MI, Mods ^ Mod::SwapPrecision);
  P.eraseUnread(Full);
  return true;
}

//===----------------------------------------------------------------------===//
// Signs and precisions
//===----------------------------------------------------------------------===//

static bool isAbsNeg(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::FABSNEGr || MI.getOpcode() == ZGPU::HFABSNEGr;
}

/// An addition of -0.0 changes nothing, but it has both, a modifier and a conversion.
bool fuseAbsNegAndConversion(Peephole &P, MachineInstr &Last) {
  const bool EndsWithSign = isAbsNeg(Last);
  if (!EndsWithSign &&
      (!isPlainConversion(Last) || !isFloatType(ZGPUInstrInfo::getMovSrcType(Last))))
    return false;
  MachineInstr *First = P.getDefinition(Last.getOperand(1));
  if (!First || !P.MRI.hasOneNonDBGUse(Last.getOperand(1).getReg()) ||
      !(EndsWithSign ? isPlainConversion(*First) : isAbsNeg(*First)) ||
      !First->getOperand(1).isReg())
    return false;
  const MachineInstr &Sign = EndsWithSign ? Last : *First,
                     &Conversion = EndsWithSign ? *First : Last;
  constexpr uint64_t Kept = Mod::source(0).mask();
  if (ZGPUInstrInfo::getInstrModifiers(Sign) &
      ~(Kept | Mod::Components.mask() | Mod::Uniformity.mask()))
    return false;
  const Register Source = First->getOperand(1).getReg();
  const unsigned From = ZGPUInstrInfo::getMovSrcType(Conversion);
  if (!isFloatType(From) || !Source.isVirtual() ||
      !ZGPURegisterInfo::isGeneralPurposeRegisterClass(P.getClass(Source)))
    return false;
  LLVMContext &Context = P.MF.getFunction().getContext();
  const Constant *Zero =
      ConstantFP::get(From == ZGPU::F16 ? Type::getHalfTy(Context) : Type::getFloatTy(Context), 0);
  const uint64_t Mods = (ZGPUInstrInfo::getInstrModifiers(Sign) & Kept) | Mod::ComponentX |
                        Mod::source(1).put(Negate) | Mod::SwapPrecision;
  P.buildBefore(Last, From == ZGPU::F16 ? ZGPU::HFADDri : ZGPU::FADDri, Last.getOperand(0).getReg())
      .addReg(Source)
      .addFPImm(cast<ConstantFP>(Zero))
      .addImm(Mods);
  P.MRI.clearKillFlags(Source);
  P.erase(Last);
  P.erase(*First);
  return true;
}

//===----------------------------------------------------------------------===//
// Half sources
//===----------------------------------------------------------------------===//

/// The half register that a conversion widens, as long as its sign says the same; none for others.
static Register getNarrowSource(Peephole &P, const MachineOperand &Coordinate) {
  const MachineInstr *Conversion = P.getDefinition(Coordinate);
  if (!Conversion || Conversion->getOpcode() != ZGPU::CVTr || !hasNoModifiers(*Conversion))
    return Register();
  const MachineOperand &Source = Conversion->getOperand(1);
  const unsigned From = ZGPUInstrInfo::getMovSrcType(*Conversion),
                 To = ZGPUInstrInfo::getMovDstType(*Conversion);
  return Source.isReg() && Source.getReg().isVirtual() &&
                 P.getClass(Source.getReg()) == &ZGPU::HalfRCRegClass &&
                 ((From == ZGPU::S16 && To == ZGPU::S32) ||
                  (From == ZGPU::U16 && To == ZGPU::U32 &&
                   P.Values.get(Source.getReg()).Known.isNonNegative()))
             ? Source.getReg()
             : Register();
}

/// Registers that lie in a row for the instruction, which names only the first one.
static void moveIntoRow(Peephole &P, MachineInstr &MI, MutableArrayRef<Register> Registers) {
  const Register First = P.MRI.createVirtualRegister(&ZGPU::HalfRCRegClass);
  for (unsigned I = 1; I != Registers.size(); ++I)
    P.MRI.createVirtualRegister(&ZGPU::HalfRCRegClass);
  ZGPURI::setVectorRegHints(P.MF, First, ZGPURI::RegMustVec, Registers.size());
  for (unsigned I = 0; I != Registers.size(); ++I) {
    P.buildBefore(MI, ZGPU::HIMOVrr, First + I).addReg(Registers[I]).addImm(Mod::ComponentX);
    P.MRI.clearKillFlags(Registers[I]);
    Registers[I] = First + I;
  }
}

bool narrowResourceCoords(Peephole &P, MachineInstr &MI) {
  if (!isClass(MI, ZGPU::ZIC_LDST) || !ZGPUInstrInfo::isMemoryReadInstruction(MI) ||
      !LDSTInstrInfo::isResourceAccess(MI))
    return false;
  const ZGPUTDOprnd Place = ZGPUInstrInfo::getSrcOprnd(MI, 1);
  SmallVector<Register, 4> Halves, Old;
  for (unsigned I = Place.First; !Place.isAbsent() && I != Place.End; ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    if (Op.isReg() && ZGPURegisterInfo::isNullRegister(Op.getReg()))
      break;
    const Register Half = getNarrowSource(P, Op);
    if (!Half)
      return false;
    Halves.push_back(Half);
    Old.push_back(Op.getReg());
  }
  if (Halves.empty())
    return false;
  if (Halves.size() > 1)
    moveIntoRow(P, MI, Halves);
  for (unsigned I = 0; I != Halves.size(); ++I)
    P.setSource(MI.getOperand(Place.First + I), Halves[I]);
  for (Register Reg : Old)
    P.eraseUnread(Reg);
  return true;
}

namespace {

/// A multiply-add that reads some of its sources as halves.
struct MixedMAD {
  unsigned Opcode = 0;
  bool IsSwapped = false; ///< the half factor comes second
};

} // namespace

/// Bit N of Halves: source N is a half.
static MixedMAD getMixedMAD(unsigned Halves, StringRef Form) {
  constexpr unsigned First = 1, Second = 2, Third = 4;
  const bool IsSwapped = (Halves & (First | Second)) == First;
  if (IsSwapped) {
    if (Form[0] != 'r')
      return {};
    Halves ^= First | Second;
  }
  const unsigned Family = Halves == Third              ? ZGPU::Family::MMAD32FFH
                          : Halves == Second           ? ZGPU::Family::MMAD32FHF
                          : Halves == (Second | Third) ? ZGPU::Family::MMAD32FHH
                          : Halves == (First | Second) ? ZGPU::Family::MMAD32HHF
                                                       : 0;
  return {Family ? ZGPU::getOpcode(Family, Form) : 0, IsSwapped};
}

/// Which sources of a multiply-add are halves already.
static unsigned getHalves(const MachineInstr &MI) {
  switch (ZGPU::getFamily(MI.getOpcode())) {
  case ZGPU::Family::MMAD32FFH:
    return 4;
  case ZGPU::Family::MMAD32FHF:
    return 2;
  case ZGPU::Family::MMAD32FHH:
    return 6;
  case ZGPU::Family::MMAD32HHF:
    return 3;
  default:
    return 0;
  }
}

/// The form of MI in which every source that is Full is a half instead.
static MixedMAD getMixedForm(const Peephole &P, const MachineInstr &MI, Register Full) {
  const bool IsSum = MI.getOpcode() == ZGPU::FADDrr, IsProduct = MI.getOpcode() == ZGPU::FMULrr;
  unsigned Halves = getHalves(MI);
  if (IsSum || IsProduct) {
    constexpr uint64_t Absolutes = Mod::source(0).put(Absolute) | Mod::source(1).put(Absolute);
    if (!P.Options.EnableSignedImmInALU3 || ZGPUInstrInfo::getInstrModifiers(MI) & Absolutes ||
        P.isShared(MI.getOperand(1).getReg()) || P.isShared(MI.getOperand(2).getReg()))
      return {};
    for (unsigned I : {0, 1}) // 1 * a + b, and a * b - 0
      Halves |= (MI.getOperand(I + 1).getReg() == Full) << (I + IsSum);
    return getMixedMAD(Halves, IsSum ? "irr" : "rri");
  }
  if (!isFamily(MI, ZGPU::Family::FMAD32) && !Halves)
    return {};
  for (unsigned I : {0, 1, 2}) {
    const ZGPUTDOprnd Place = ZGPUInstrInfo::getSrcOprnd(MI, I);
    if (Place.size() == 1 && MI.getOperand(Place.First).isReg() &&
        MI.getOperand(Place.First).getReg() == Full)
      Halves |= 1 << I;
  }
  const MixedMAD Found = getMixedMAD(Halves, ZGPU::getForm(MI.getOpcode()));
  return Found.IsSwapped && P.isShared(MI.getOperand(1).getReg()) ? MixedMAD{} : Found;
}

static void readHalf(Peephole &P, MachineInstr &MI, MixedMAD New, Register Full, Register Half) {
  const bool IsSum = MI.getOpcode() == ZGPU::FADDrr, IsProduct = MI.getOpcode() == ZGPU::FMULrr;
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const Type *Float = Type::getFloatTy(P.MF.getFunction().getContext());
  auto GetNumber = [&](double Value) {
    return cast<ConstantFP>(ConstantFP::get(const_cast<Type *>(Float), Value));
  };
  MachineInstrBuilder Built = P.buildBefore(MI, New.Opcode, MI.getOperand(0).getReg());
  if (IsSum)
    Built.addFPImm(GetNumber(1));
  const unsigned NumSources = MI.getNumExplicitOperands() - 2;
  for (unsigned I = 1; I <= NumSources; ++I) {
    const unsigned From = New.IsSwapped && I <= 2 ? 3 - I : I;
    const MachineOperand &Source = MI.getOperand(From);
    if (!Source.isReg()) {
      Built.add(Source);
      continue;
    }
    const Register Reg = Source.getReg() == Full ? Half : Source.getReg();
    if (Reg.isVirtual())
      P.MRI.clearKillFlags(Reg);
    Built.addReg(Reg);
  }
  if (IsProduct)
    Built.addFPImm(GetNumber(0));
  if (IsSum) {
    // 1 is the first source now.
    Mods = Mod::SourceModifiers.with(Mods, Mod::SourceModifiers.get(Mods) << 2);
  } else {
    if (New.IsSwapped)
      Mods = Mod::swapSources(Mods);
    if (IsProduct) // minus 0 keeps the sign of a product that is 0
      Mods = Mod::source(2).with(Mods, Negate);
  }
  Built.addImm(Mods);
  P.erase(MI);
}

/// All or nothing: if one reader needs the conversion, the others can have it, too.
bool foldHalfSourceConversion(Peephole &P, MachineInstr &Conversion) {
  if (!isPlainConversion(Conversion) || ZGPUInstrInfo::getMovSrcType(Conversion) != ZGPU::F16 ||
      !Conversion.getOperand(1).isReg())
    return false;
  const Register Full = Conversion.getOperand(0).getReg(), Half = Conversion.getOperand(1).getReg();
  if (!Full.isVirtual() || !Half.isVirtual() || P.isShared(Full) || P.isShared(Half) ||
      P.MRI.use_nodbg_empty(Full))
    return false;
  SmallVector<MachineInstr *, 4> Readers;
  for (MachineInstr &Reader : P.MRI.use_nodbg_instructions(Full)) {
    if (!getMixedForm(P, Reader, Full).Opcode)
      return false;
    if (!is_contained(Readers, &Reader))
      Readers.push_back(&Reader);
  }
  for (MachineInstr *Reader : Readers)
    readHalf(P, *Reader, getMixedForm(P, *Reader, Full), Full, Half);
  return P.eraseWhenUnread(Conversion);
}

//===----------------------------------------------------------------------===//
// Halves of registers
//===----------------------------------------------------------------------===//

/// 0 for the low half of a register, 1 for the high one, -1 for everything else.
static int getExtractedHalf(const MachineInstr &MI) {
  constexpr int64_t HalfBits = 16;
  if (MI.getOpcode() == ZGPU::CVTr)
    return ZGPUInstrInfo::isCvt32To16Int(MI) && !ZGPUInstrInfo::hasModFlag11(MI) ? 0 : -1;
  return (MI.getOpcode() == ZGPU::ISHRri || MI.getOpcode() == ZGPU::ASHRri) &&
                 ZGPUInstrInfo::getInstrModifiers(MI) & Mod::SwapPrecision &&
                 !ZGPUInstrInfo::getSrcModifier(MI, 0) && MI.getOperand(2).isImm() &&
                 MI.getOperand(2).getImm() == HalfBits
             ? 1
             : -1;
}

/// Can the half stay where it is, as long as it is read?
static bool mayShareRegister(const Peephole &P, const MachineInstr &MI) {
  if (!MI.getOperand(1).isReg())
    return false;
  const Register Half = MI.getOperand(0).getReg(), Full = MI.getOperand(1).getReg();
  if (!Half.isVirtual() || !Full.isVirtual() || P.isShared(Half) || P.isShared(Full) ||
      !ZGPURegisterInfo::isAnyGPRRegisterClass(P.getClass(Full)) ||
      P.getHint(Half) == ZGPURI::RegPref || P.getHint(Half) == ZGPURI::RegMayVec ||
      ZGPURI::isBindingHint(P.getHint(Half)) || ZGPURI::isBindingHint(P.getHint(Full)))
    return false;
  const MachineInstr *Source = P.getDefinition(Full);
  if (!Source || Source->isPHI() ||
      (Source->isCopy() &&
       (Source->getOperand(1).getReg().isPhysical() || P.isShared(Source->getOperand(1).getReg()))))
    return false;
  return all_of(P.MRI.use_nodbg_instructions(Half), [&](const MachineInstr &Reader) {
    return Reader.getParent() == MI.getParent() && !Reader.isPHI() && !Reader.isCopy() &&
           !ZGPUInstrInfo::isRelativeAddressing(Reader);
  });
}

/// A few in each block: the full registers live on with their halves.
bool extractHalfRegisters(Peephole &P) {
  constexpr unsigned MostSources = 8, MostBlocks = 499;
  if (P.MF.size() > MostBlocks || !decideRegFileModeForFunction(P.MF))
    return false;
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF) {
    SmallSet<Register, MostSources> Sources;
    if (isInPreamble(MBB))
      continue;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      const int Half = getExtractedHalf(MI);
      if (Half < 0 || Sources.size() == MostSources || !mayShareRegister(P, MI))
        continue;
      const Register Source = MI.getOperand(1).getReg();
      P.buildBefore(MI, ZGPU::EXTRACT_HALFREG, MI.getOperand(0).getReg())
          .addReg(Source)
          .addImm(Half)
          .addImm(ZGPUInstrInfo::getInstrModifiers(MI));
      P.MRI.clearKillFlags(Source);
      P.erase(MI);
      Sources.insert(Source);
      IsChanged = true;
    }
  }
  return IsChanged;
}

} // namespace zgpu
