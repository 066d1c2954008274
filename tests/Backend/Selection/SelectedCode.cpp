//===- SelectedCode.cpp - Runs machine code as it comes out of selection --===//

#include "SelectedCode.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/APFloat.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Function.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

static APFloat toFloat(uint32_t Bits, bool Half) {
  // A half lives in the low 16 bits of the value. The mask drops whatever is above them, so the
  // number fits the 16-bit APInt.
  return Half ? APFloat(APFloat::IEEEhalf(), APInt(16, Bits & 0xFFFF))
              : APFloat(APFloat::IEEEsingle(), APInt(32, Bits));
}

static uint32_t toBits(const APFloat &F) { return F.bitcastToAPInt().getZExtValue(); }

static APFloat::roundingMode getRounding(uint64_t Mods) {
  static constexpr APFloat::roundingMode Modes[] = {
      APFloat::rmTowardZero, APFloat::rmNearestTiesToEven, APFloat::rmTowardPositive,
      APFloat::rmTowardNegative};
  // The modifier field is used directly as the index, so the order of the table is the encoding
  // and must not be rearranged.
  return Modes[Mod::Output.get(Mods)];
}

/// CVTr.
static uint32_t convert(uint32_t Bits, unsigned Code, uint64_t Mods) {
  // The code packs two types into one number: the source type above bit 8, the destination type in
  // the low byte.
  const unsigned From = Code >> 8, To = Code & 0xFF;
  const APFloat::roundingMode Rounding = getRounding(Mods);
  const bool ToFloatType = To == ZGPU::F16 || To == ZGPU::F32;
  const bool IsSigned = To == ZGPU::S16 || To == ZGPU::S32;
  const unsigned Width = To == ZGPU::F16 || To == ZGPU::U16 || To == ZGPU::S16 ? 16 : 32;
  const fltSemantics &ToSemantics = Width == 16 ? APFloat::IEEEhalf() : APFloat::IEEEsingle();

  if (From == ZGPU::F16 || From == ZGPU::F32) {
    APFloat F = toFloat(Bits, From == ZGPU::F16);
    bool Ignored;
    if (ToFloatType) {
      F.convert(ToSemantics, Rounding, &Ignored);
      return toBits(F);
    }
    if (F.isNaN())
      return 0;
    // The second argument of APSInt means unsigned, hence the negation. It decides the range that
    // out-of-range numbers saturate to: 70000.0 becomes 32767 as S16 and 65535 as U16.
    APSInt Int(Width, !IsSigned);
    F.convertToInteger(Int, Rounding, &Ignored); // saturates
    return Int.getZExtValue();
  }
  // Each source type is widened to 64 bits with its own signedness, so that one signed conversion
  // below serves them all. 0xFFFFFFFF becomes -1 from S32 but 4294967295 from U32. Any type not
  // listed is read as a signed byte.
  int64_t Int = From == ZGPU::S16   ? int16_t(Bits)
                : From == ZGPU::U16 ? uint16_t(Bits)
                : From == ZGPU::S32 ? int32_t(Bits)
                : From == ZGPU::U32 ? int64_t(Bits)
                                    : int8_t(Bits);
  // From integer to integer nothing saturates: the widened value is just cut to the destination's
  // width. An S16 of -1 gives 0xFFFFFFFF for 32 bits and 0xFFFF for 16.
  if (!ToFloatType)
    return Width == 16 ? Int & 0xFFFF : Int;
  APFloat F(ToSemantics);
  F.convertFromAPInt(APInt(64, Int, true), true, Rounding);
  return toBits(F);
}

// Order is negative, zero or positive, as from a three-way comparison. Unordered floats have no
// such order, so Compare deals with them before it comes here.
static bool compares(unsigned Condition, int Order) {
  switch (Condition) {
  case 0:
    return Order < 0;
  case 1:
    return Order <= 0;
  case 2:
    return Order > 0;
  case 3:
    return Order >= 0;
  case 4:
    return Order == 0;
  default:
    return Order != 0;
  }
}

//===----------------------------------------------------------------------===//
// The machine
//===----------------------------------------------------------------------===//

SelectedCode::SelectedCode(const MachineFunction &MF)
    : MF(MF), TII(*MF.getSubtarget().getInstrInfo()), Memory(4096) {
  // Frame objects are laid out from address 64 upwards, each at a multiple of 16. Objects of 20
  // and 4 bytes get the addresses 64 and 96. Objects with negative indices get no address, and
  // value() refuses them.
  uint32_t Next = 64;
  const MachineFrameInfo &MFI = MF.getFrameInfo();
  for (int I = 0; I < MFI.getObjectIndexEnd(); ++I) {
    Next = alignTo(Next, 16);
    FrameAddresses.push_back(Next);
    Next += MFI.getObjectSize(I);
  }
  // Keeps at least 64 bytes behind the last object, and only grows the memory when the frame needs
  // more than it has.
  Memory.resize(std::max<size_t>(Memory.size(), Next + 64));
}

// Once registers are allocated, a full one can consist of two halves.

uint32_t SelectedCode::read(unsigned Reg) {
  // The halves are the storage for a physical register that has them; nothing is kept under the
  // full register's own number. Halves of 0x0001 (low) and 0x0002 (high) read as 0x00020001.
  // Virtual registers have an entry of their own.
  const TargetRegisterInfo &TRI = *MF.getSubtarget().getRegisterInfo();
  if (Register::isPhysicalRegister(Reg))
    if (unsigned Low = TRI.getSubReg(Reg, ZGPU::sub_half_lo))
      return (Regs[Low] & 0xFFFF) | Regs[TRI.getSubReg(Reg, ZGPU::sub_half_hi)] << 16;
  return Regs[Reg];
}

// Mirrors read(): a full register made of halves is split, so that a later read of either half
// sees the new value. Writing 0x12345678 puts 0x5678 in the low half and 0x1234 in the high one.
void SelectedCode::write(unsigned Reg, uint32_t Value) {
  const TargetRegisterInfo &TRI = *MF.getSubtarget().getRegisterInfo();
  unsigned Low = 0;
  if (Register::isPhysicalRegister(Reg))
    Low = TRI.getSubReg(Reg, ZGPU::sub_half_lo);
  if (!Low) {
    Regs[Reg] = Value;
    return;
  }
  Regs[Low] = Value & 0xFFFF;
  Regs[TRI.getSubReg(Reg, ZGPU::sub_half_hi)] = Value >> 16;
}

// Returns the 32 bits that an operand stands for: a register's content, an immediate cut to 32
// bits, the bit pattern of a float or the address of a frame object. Anything else sets Problem,
// which makes run() stop after the current instruction; the 0 returned then means nothing.
uint32_t SelectedCode::value(const MachineOperand &MO) {
  if (MO.isReg())
    return reg(MO.getReg());
  if (MO.isImm())
    return MO.getImm();
  if (MO.isFPImm())
    return toBits(MO.getFPImm()->getValueAPF());
  if (MO.isFI() && MO.getIndex() >= 0)
    return FrameAddresses[MO.getIndex()];
  Problem = "an operand of an unknown kind";
  return 0;
}

// Does the work of all PHIs of To at once, on the edge from From. After its result, a PHI lists
// pairs of a register and the block it comes from.
void SelectedCode::passPHIs(const MachineBasicBlock &From, const MachineBasicBlock &To) {
  std::vector<std::pair<Register, uint32_t>> Values;
  for (const MachineInstr &PHI : To.phis())
    for (unsigned I = 1; I < PHI.getNumOperands(); I += 2)
      if (PHI.getOperand(I + 1).getMBB() == &From)
        Values.emplace_back(PHI.getOperand(0).getReg(), reg(PHI.getOperand(I).getReg()));
  // Written only after every value has been read, because one PHI may use the result of another.
  // With a = PHI b and b = PHI a, writing at once would give both the same value instead of
  // swapping them.
  for (auto [Reg, Value] : Values)
    reg(Reg) = Value;
}

uint8_t *SelectedCode::getMemory(uint64_t Address, unsigned Size, bool IsGlobal) {
  MutableArrayRef<uint8_t> Bytes = IsGlobal ? GlobalMemory : MutableArrayRef<uint8_t>(Memory);
  // A global address below GlobalAddress wraps to a huge offset here, which the range check then
  // refuses.
  const uint64_t Offset = Address - (IsGlobal ? GlobalAddress : 0);
  // Every byte of the access has to fit: 4 bytes at offset 4094 of 4096 are refused. Testing
  // Offset alone first also keeps Offset + Size from wrapping round to a small number.
  if (Offset < Bytes.size() && Offset + Size <= Bytes.size())
    return &Bytes[Offset];
  Problem = ("an access to 0x" + Twine::utohexstr(Address)).str();
  return nullptr;
}

// Works out the access from the instruction's name. False means that this is no memory access and
// step() has to try compute(). An access out of range still returns true and is reported through
// Problem.
bool SelectedCode::accessMemory(const MachineInstr &MI) {
  StringRef Name = TII.getName(MI.getOpcode());
  const bool IsLoad = Name.contains("LOAD"), IsStore = Name.contains("STORE");
  // The 64 has to be stripped first, since the letter that tells global from private memory stands
  // in front of it. The checks below rely on the shortened name too.
  const bool Is64 = Name.consume_back("64"), IsGlobal = Name.endswith("g");
  if ((!IsLoad && !IsStore) || (!IsGlobal && !Name.endswith("p")))
    return false;
  const unsigned Size = Name.contains("BLOAD") || Name.contains("STORE8")                      ? 1
                        : Name.startswith("H") || Name.startswith("VH") || Name.contains("16") ? 2
                                                                                               : 4;
  unsigned Next = MI.getNumExplicitDefs();
  uint64_t Address = value(MI.getOperand(Next++));
  if (Is64)
    Address |= uint64_t(value(MI.getOperand(Next++))) << 32;
  // The offset is signed. The conversion to int32_t extends it to 64 bits, so an offset of -4
  // steps back from a 64-bit address too.
  Address += int32_t(value(MI.getOperand(Next++)));
  // 32-bit addresses wrap: 0xFFFFFFF0 plus 0x20 is 0x10, not 0x100000010.
  if (!Is64)
    Address = uint32_t(Address);
  // The number of elements is the last explicit operand but one. A store has one operand for each
  // element, while a load names only its first register and fills the ones numbered after it.
  // Elements before a failing one have already been transferred.
  const unsigned Count = value(MI.getOperand(MI.getNumExplicitOperands() - 2));
  for (unsigned I = 0; I != Count; ++I, Address += Size) {
    uint8_t *Bytes = getMemory(Address, Size, IsGlobal);
    if (!Bytes)
      break;
    if (IsStore) {
      uint32_t V = value(MI.getOperand(Next + I));
      memcpy(Bytes, &V, Size);
      continue;
    }
    // Starts at zero because memcpy fills only Size bytes; the rest of a short load has to read as
    // zero.
    uint32_t V = 0;
    memcpy(&V, Bytes, Size);
    // Signed bytes are extended to 16 bits and no further: 0x80 is loaded as 0xFF80.
    reg(MI.getOperand(0).getReg() + I) = Name.contains("BLOADS8") ? uint16_t(int8_t(V)) : V;
  }
  return true;
}

/// Everything that computes something, the Repeat-th time. False when the opcode isn't known.
bool SelectedCode::compute(const MachineInstr &MI, unsigned Repeat) {
  if (MI.isCopy()) {
    reg(MI.getOperand(0).getReg()) = value(MI.getOperand(1));
    return true;
  }
  const unsigned Opcode = MI.getOpcode(), Family = ZGPU::getFamily(Opcode);
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const bool Saturate = Mods & Mod::Saturate;
  // A repeated instruction writes registers with consecutive numbers, one for each repeat.
  const Register Dst = MI.getOperand(0).getReg() + Repeat;

  // Sources as the instruction counts them. One that is found through a0 has three operands:
  // register, a0 and offset.
  const bool IsMove = Family == ZGPU::Family::IMOV || Family == ZGPU::Family::FMOV ||
                      Family == ZGPU::Family::HIMOV || Family == ZGPU::Family::HFMOV;
  // Moves are left out because they handle their a0 forms themselves in the switch and need to
  // count a0 and the offset as sources of their own.
  auto IsRelative = [&](unsigned Place) {
    return !IsMove && Place + 1 < MI.getNumExplicitOperands() && MI.getOperand(Place + 1).isReg() &&
           MI.getOperand(Place + 1).getReg() == ZGPU::HW_A0;
  };
  // Finds the I-th source by walking over the ones before it, starting behind the single result.
  // If source 0 goes through a0, it fills operands 1 to 3, and source 1 is operand 4. Modifiers
  // aren't applied here.
  auto Raw = [&](unsigned I) {
    unsigned Place = 1;
    for (unsigned Source = 0; Source != I; ++Source)
      Place += IsRelative(Place) ? 3 : 1;
    const MachineOperand &Source = MI.getOperand(Place);
    // The register's number is computed when the code runs. Only the low 16 bits of a0 count, and
    // they are signed, so 0xFFFF means one register back.
    if (IsRelative(Place))
      return uint32_t(
          reg(Source.getReg() + int16_t(reg(ZGPU::HW_A0)) + value(MI.getOperand(Place + 2))));
    // Only a source with its repeat flag moves on with the result. Without the flag every repeat
    // reads the same register.
    const bool Advances = Repeat && Source.isReg() && ZGPUInstrInfo::getSrcRptFlag(MI, I);
    return Advances ? uint32_t(reg(Source.getReg() + Repeat)) : value(Source);
  };
  auto Modifier = [&](unsigned I) { return Mod::source(I).get(Mods); };
  auto Integer = [&](unsigned I, unsigned Bits) { // with its modifier
    int32_t V = Bits == 16 ? int16_t(Raw(I)) : int32_t(Raw(I));
    // Absolute comes before Negate, so both together give minus the absolute value: 5 and -5 both
    // become -5. Subtracting from 0u makes the most negative number wrap to itself instead of
    // overflowing.
    if (Modifier(I) & Absolute)
      V = V < 0 ? 0u - V : V;
    return uint32_t(Modifier(I) & Negate ? 0u - V : V) & (Bits == 16 ? 0xFFFFu : ~0u);
  };
  // For logic operations, Negate inverts all the bits instead of changing the sign.
  auto Logic = [&](unsigned I) { return Modifier(I) & Negate ? ~Raw(I) : Raw(I); };
  auto Float = [&](unsigned I, bool Half) {
    APFloat F = toFloat(Raw(I), Half);
    if (Modifier(I) & Absolute)
      F.clearSign();
    if (Modifier(I) & Negate)
      F.changeSign();
    return F;
  };
  auto Set = [&](uint32_t V, unsigned Bits = 32) {
    // With PredicateResult only the test for nonzero is stored, and Saturate inverts it instead of
    // clamping: a result of 6 gives 1, or 0 with Saturate. In a 16-bit operation the upper bits
    // don't take part in the test.
    if (Mods & Mod::PredicateResult)
      V = ((V & (Bits == 16 ? 0xFFFF : ~0u)) != 0) != Saturate;
    const bool IntoHalf = ZGPURegisterInfo::isHalfPrecisionRegisterClass(
        Dst.isVirtual() ? MF.getRegInfo().getRegClass(Dst)
                        : ZGPURegisterInfo::getPhysRegClass(Dst));
    // A 16-bit operation and a half register as destination both clear the upper 16 bits, so later
    // reads never see leftovers there.
    reg(Dst) = Bits == 16 || IntoHalf ? V & 0xFFFF : V;
    return true;
  };
  // For the families that use this, Negate chooses the upper half of the register instead of
  // changing a sign: 0x00030002 gives 3 with it and 2 without.
  auto HalfOf = [&](unsigned I) { return Modifier(I) & Negate ? Raw(I) >> 16 : Raw(I) & 0xFFFF; };
  auto SetFloat = [&](APFloat F) {
    if (Saturate) {
      APFloat Zero = APFloat::getZero(F.getSemantics()), One(F.getSemantics(), 1);
      // Saturating clamps to the range from 0 to 1. NaN and negative zero both become positive
      // zero.
      F = F.isNaN() || F.isNegative() || F.isZero() ? Zero : F > One ? One : F;
    }
    // The precision changes after clamping, and only this step uses the rounding mode from the
    // modifiers. Set below asks for the semantics again because the width may be different now.
    if (Mods & Mod::SwapPrecision) {
      const bool IsHalf = &F.getSemantics() == &APFloat::IEEEhalf();
      bool Inexact;
      F.convert(IsHalf ? APFloat::IEEEsingle() : APFloat::IEEEhalf(), getRounding(Mods), &Inexact);
    }
    return Set(toBits(F), &F.getSemantics() == &APFloat::IEEEhalf() ? 16 : 32);
  };
  // Source 2 holds the condition. When an operand is NaN, only condition 5, not equal, holds. This
  // writes the register itself rather than through Set, which would apply PredicateResult and its
  // inversion a second time.
  auto Compare = [&](int Order, bool Unordered, bool AllBits, unsigned Bits) {
    const unsigned Condition = Raw(2);
    bool Holds = (Unordered ? Condition == 5 : compares(Condition, Order));
    if (Mods & Mod::PredicateResult) {
      reg(Dst) = Holds != Saturate;
      return true;
    }
    // The v families fill the whole width when the condition holds, so that the result can serve
    // as a mask; the others give 1.
    reg(Dst) = Holds ? (AllBits ? (Bits == 16 ? 0xFFFF : ~0u) : 1) : 0;
    return true;
  };
  auto CompareInts = [&](int64_t A, int64_t B, bool AllBits, unsigned Bits) {
    return Compare(A < B ? -1 : A > B, false, AllBits, Bits);
  };
  auto CompareFloats = [&](bool AllBits, bool Half) {
    const APFloat::cmpResult R = Float(0, Half).compare(Float(1, Half));
    return Compare(R == APFloat::cmpLessThan ? -1 : R == APFloat::cmpGreaterThan,
                   R == APFloat::cmpUnordered, AllBits, Half ? 16 : 32);
  };
  auto Clamp = [&](uint64_t V) { return Saturate && V > 0xFFFFFFFF ? 0xFFFFFFFFu : uint32_t(V); };
  // Sum arrives exact, in more bits than the result has, so overflow can still be seen. In 16
  // bits, 30000 + 10000 gives 32767 with Saturate and wraps to 0x9C40 without.
  auto SignedSum = [&](int64_t Sum, unsigned Bits) {
    const int64_t Max = Bits == 16 ? INT16_MAX : INT32_MAX;
    return Set(Saturate ? std::max(std::min(Sum, Max), -Max - 1) : Sum, Bits);
  };
  // Serves differences as well, so Sum can be negative: 3 - 5 saturates to 0. Sum has to stay
  // signed for that.
  auto UnsignedSum = [&](int64_t Sum, unsigned Bits) {
    const int64_t Max = Bits == 16 ? UINT16_MAX : UINT32_MAX;
    // Halves the full sum before it is cut to size, which keeps the carry: 0xFFFFFFFF + 1 becomes
    // 0x80000000 rather than 0.
    if (Mods & Mod::ShiftRight)
      Sum >>= 1;
    return Set(Saturate ? std::max(std::min(Sum, Max), int64_t(0)) : Sum, Bits);
  };
  // Rounds twice, after the multiplication and after the addition. A fused operation could differ
  // in the last bit.
  auto MultiplyAdd = [&](bool Half) {
    APFloat F = Float(0, Half);
    F.multiply(Float(1, Half), APFloat::rmNearestTiesToEven);
    F.add(Float(2, Half), APFloat::rmNearestTiesToEven);
    return SetFloat(F);
  };
  auto Reciprocal = [&](bool Half) {
    APFloat F(Half ? APFloat::IEEEhalf() : APFloat::IEEEsingle(), 1);
    F.divide(Float(0, Half), APFloat::rmNearestTiesToEven);
    return SetFloat(F);
  };
  auto RoundFloat = [&](bool Half, APFloat::roundingMode Mode) {
    APFloat F = Float(0, Half);
    F.roundToIntegral(Mode);
    return SetFloat(F);
  };
  auto Arithmetic = [&](bool Half, APFloat::opStatus (APFloat::*Operation)(const APFloat &,
                                                                           APFloat::roundingMode)) {
    APFloat F = Float(0, Half);
    (F.*Operation)(Float(1, Half), APFloat::rmNearestTiesToEven);
    return SetFloat(F);
  };
  // Sources are read before the switch, whether the family needs them or not. The counts include
  // the result and one last operand that isn't taken for a source: three explicit operands mean
  // that only A is read. These are raw values; cases that honour source modifiers go through
  // Integer, Logic, HalfOf or Float.
  const uint32_t A = MI.getNumExplicitOperands() > 2 ? Raw(0) : 0,
                 B = MI.getNumExplicitOperands() > 3 ? Raw(1) : 0,
                 C = MI.getNumExplicitOperands() > 4 ? Raw(2) : 0;

  using namespace ZGPU::Family;
  switch (Family) {
  case IMOV:
  case FMOV:
  case HIMOV:
  case HFMOV: {
    const bool IsHalf = Family == HIMOV || Family == HFMOV;
    // Here A is the content of a0, B the offset and C the value to move.
    if (ZGPU::getForm(Opcode) == "ar") { // the result's register is found through a0
      reg(Dst + int16_t(A) + B) = IsHalf ? C & 0xFFFF : C;
      return true;
    }
    if (ZGPU::getForm(Opcode) != "ra")
      return Set(A, IsHalf ? 16 : 32);
    // Raw(2) is operand 3, the offset, because a move's a0 counts as source 1.
    return Set(reg(MI.getOperand(1).getReg() + int16_t(reg(ZGPU::HW_A0)) + Raw(2)),
               IsHalf ? 16 : 32);
  }
  case HIMOVA:
    return Set(A, 16);
  case CVT:
    return Set(convert(A, B, Mods));
  case PREDMOVE:
    return Set(A);
  case IADD:
    return SignedSum(int64_t(int32_t(A)) + int32_t(B), 32);
  case UADD:
    return UnsignedSum(int64_t(A) + B, 32);
  case HIADD:
    return SignedSum(int16_t(A) + int16_t(B), 16);
  case ISUB:
    return SignedSum(int64_t(int32_t(A)) - int32_t(B), 32);
  case USUB:
    return UnsignedSum(int64_t(A) - B, 32);
  case HUADD:
    return UnsignedSum(uint16_t(A) + uint16_t(B), 16);
  case HUSUB:
    return UnsignedSum(uint16_t(A) - uint16_t(B), 16);
  case IMAX:
    return Set(std::max(int32_t(A), int32_t(B)));
  case IMIN:
    return Set(std::min(int32_t(A), int32_t(B)));
  case UMAX:
    return Set(std::max(A, B));
  case UMIN:
    return Set(std::min(A, B));
  case HIMAX:
    return Set(std::max(int16_t(A), int16_t(B)), 16);
  case HIMIN:
    return Set(std::min(int16_t(A), int16_t(B)), 16);
  case HUMAX:
    return Set(std::max(uint16_t(A), uint16_t(B)), 16);
  case HUMIN:
    return Set(std::min(uint16_t(A), uint16_t(B)), 16);
  // Counting zeros in 0 gives all ones, not the width.
  case ICLZ:
    return Set(A ? countLeadingZeros(A) : ~0u);
  case ICTZ:
    return Set(A ? countTrailingZeros(A) : ~0u);
  // The cast makes the count run over 16 bits: 1 has 15 leading zeros here and 31 in ICLZ.
  case HCLZ:
    return Set(uint16_t(A) ? countLeadingZeros(uint16_t(A)) : ~0u, 16);
  case HCTZ:
    return Set(uint16_t(A) ? countTrailingZeros(uint16_t(A)) : ~0u, 16);
  // Counts the low 16 bits only; a full word needs two of these and an addition.
  case CBITS:
    return Set(countPopulation(A & 0xFFFF));
  case BFREV:
    return Set(reverseBits(A));
  case MAD32U16:
    return Set(HalfOf(0) * HalfOf(1) + HalfOf(2));
  case UADDH:
    return Set(A + HalfOf(1));
  case HISUB:
    return SignedSum(int16_t(A) - int16_t(B), 16);
  case IMUL16:
    return Set(int16_t(A) * int16_t(B));
  case IMUL24:
    return Set(SignExtend32<24>(A) * SignExtend32<24>(B));
  case UMUL24:
    return Set((A & 0xFFFFFF) * (B & 0xFFFFFF));
  // Makes a mask of A ones that starts at bit B: 4 and 8 give 0xF00. A width of 32 wraps to 0 and
  // gives an empty mask.
  case MGEN:
    return Set(maskTrailingOnes<uint32_t>(A & 31) << (B & 31));
  case UMUL16:
  case UMULL:
    return Set((A & 0xFFFF) * (B & 0xFFFF));
  // Computed in 64 bits so that Clamp can tell when the sum doesn't fit in 32.
  case UMAD16:
    return Set(Clamp(uint64_t(A & 0xFFFF) * (B & 0xFFFF) + C));
  case IMAD24:
    return Set(SignExtend32<24>(A) * SignExtend32<24>(B) + C);
  case UMAD24:
    return Set((A & 0xFFFFFF) * (B & 0xFFFFFF) + C);
  case IMAD16L:
    return Set(A * B + C, 16);
  // Multiplies the low half of A by the high half of B and adds the product 16 bits up: 2 and
  // 0x00030000 give 0x60000 + C.
  case UMADSH16:
  case IMADSH16:
    return Set(Clamp((uint64_t(A & 0xFFFF) * (B >> 16) << 16) + C));
  case AND:
    return Set(Logic(0) & Logic(1));
  case OR:
    return Set(Logic(0) | Logic(1));
  case XOR:
    return Set(Logic(0) ^ Logic(1));
  case NOT:
    return Set(~A);
  case HAND:
    return Set(Logic(0) & Logic(1), 16);
  case HOR:
    return Set(Logic(0) | Logic(1), 16);
  case HXOR:
    return Set(Logic(0) ^ Logic(1), 16);
  case HNOT:
    return Set(~A, 16);
  // Shift amounts wrap at the operand's width, so shifting by 33 shifts by 1. Without the mask,
  // C++ would leave such a shift undefined.
  case ISHL:
    return Set(A << (B & 31));
  case ISHR:
    return Set(A >> (B & 31));
  case ASHR:
    return Set(int32_t(A) >> (B & 31));
  case HISHL:
    return Set(A << (B & 15), 16);
  // Cuts the value to 16 bits before shifting; otherwise bits from the upper half would move down
  // into the result.
  case HISHR:
    return Set((A & 0xFFFF) >> (B & 15), 16);
  case HASHR:
    return Set(int16_t(A) >> (B & 15), 16);
  case ANDG32:
    return Set((A & B) | C);
  case ANDG16:
    return Set((A & B) | C, 16);
  // In these combined shifts source 0 is the amount and source 1 the value. The shift binds
  // tighter than the operator after it, so 4, 3 and 1 give 3 << 4 | 1 = 0x31.
  case SHLG32:
    return Set(B << (A & 31) | C);
  case SHRG32:
    return Set(B >> (A & 31) | C);
  case SHLM32:
    return Set(B << (A & 31) & C);
  case SHRM32:
    return Set(B >> (A & 31) & C);
  case SHLG16:
    return Set(B << (A & 15) | C, 16);
  case SHRG16:
    return Set((B & 0xFFFF) >> (A & 15) | C, 16);
  case SHLM16:
    return Set(B << (A & 15) & C, 16);
  case SHRM16:
    return Set((B & 0xFFFF) >> (A & 15) & C, 16);
  case ICMP32:
  case ICMPv32:
    return CompareInts(int32_t(A), int32_t(B), Family == ICMPv32, 32);
  case UCMP32:
  case UCMPv32:
    return CompareInts(A, B, Family == UCMPv32, 32);
  case ICMP16:
  case ICMPv16:
    return CompareInts(int16_t(A), int16_t(B), Family == ICMPv16, 16);
  case UCMP16:
  case UCMPv16:
    return CompareInts(uint16_t(A), uint16_t(B), Family == UCMPv16, 16);
  case FCMP32:
  case FCMPv32:
    return CompareFloats(Family == FCMPv32, false);
  case FCMP16:
  case FCMPv16:
    return CompareFloats(Family == FCMPv16, true);
  case BSELECT:
    return Set(B ? A : C);
  case HBSELECT:
    return Set(B & 0xFFFF ? A : C, 16);
  // The sign of B chooses, and zero counts as positive. The modifiers belong to the chosen value,
  // not to B.
  case ISELECT:
    return Set(int32_t(B) >= 0 ? Integer(0, 32) : Integer(2, 32));
  case HISELECT:
    return Set(int16_t(B) >= 0 ? Integer(0, 16) : Integer(2, 16), 16);
  // Negative zero compares equal to zero and takes A. NaN fails the comparison and takes C.
  case FSELECT:
    return Set(toFloat(B, false) >= APFloat(0.0f) ? A : C);
  case HFSELECT: {
    APFloat Zero = APFloat::getZero(APFloat::IEEEhalf());
    return Set(toFloat(B, true) >= Zero ? A : C, 16);
  }
  case IABSNEG:
    return Set(Integer(0, 32));
  case ISAD32:
    return Set(Integer(0, 32) + Integer(1, 32) + Integer(2, 32));
  case HIABSNEG:
    return Set(Integer(0, 16), 16);
  case FABSNEG:
    return SetFloat(Float(0, false));
  case FMAX:
  case HFMAX:
    return SetFloat(maxnum(Float(0, Family == HFMAX), Float(1, Family == HFMAX)));
  case FMIN:
  case HFMIN:
    return SetFloat(minnum(Float(0, Family == HFMIN), Float(1, Family == HFMIN)));
  case FADD:
    return Arithmetic(false, &APFloat::add);
  case HFADD:
    return Arithmetic(true, &APFloat::add);
  case FMUL:
    return Arithmetic(false, &APFloat::multiply);
  case HFMUL:
    return Arithmetic(true, &APFloat::multiply);
  case FMAD32:
    return MultiplyAdd(false);
  case FMAD16:
    return MultiplyAdd(true);
  case FRCP:
    return Reciprocal(false);
  case HRCP:
    return Reciprocal(true);
  case FRNDAZ:
    return RoundFloat(false, APFloat::rmNearestTiesToAway);
  case FTRUNC:
    return RoundFloat(false, APFloat::rmTowardZero);
  case FLOOR:
    return RoundFloat(false, APFloat::rmTowardNegative);
  // A zero passes through with its sign instead of becoming 1 or -1.
  case FSGN: {
    APFloat F = Float(0, false);
    return SetFloat(F.isZero() ? F : APFloat(F.isNegative() ? -1.0f : 1.0f));
  }
  default:
    return false;
  }
}

/// Says that registers have their values from outside.
static bool isFakeMove(const MachineInstr &MI) {
  const unsigned Opcode = MI.getOpcode();
  return Opcode == ZGPU::IFAKEMOVri || Opcode == ZGPU::IFAKEMOV2ri || Opcode == ZGPU::IFAKEMOV3ri ||
         Opcode == ZGPU::IFAKEMOV4ri;
}

/// Returns the block to go on with, null for the next instruction.
const MachineBasicBlock *SelectedCode::step(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::BRANCH: {
    // This bit of the last operand makes the branch go on zero instead of nonzero.
    const bool Inverted = MI.getOperand(2).getImm() & 16;
    return (value(MI.getOperand(0)) != 0) != Inverted ? MI.getOperand(1).getMBB() : nullptr;
  }
  case ZGPU::BRAA:
  case ZGPU::BRAO: {
    // Each of the two conditions has its own Negate, applied before they are combined: BRAA needs
    // both to hold, BRAO one of them.
    auto Holds = [&](unsigned I) {
      const bool Inverted = Mod::source(I).get(MI.getOperand(3).getImm()) == Negate;
      return (value(MI.getOperand(I)) != 0) != Inverted;
    };
    const bool IsTaken = MI.getOpcode() == ZGPU::BRAA ? Holds(0) && Holds(1) : Holds(0) || Holds(1);
    return IsTaken ? MI.getOperand(2).getMBB() : nullptr;
  }
  case ZGPU::JUMP:
    return MI.getOperand(0).getMBB();
  case ZGPU::CSWZrr:
  case ZGPU::ISWZrr:
  case ZGPU::FGATrr:
  case ZGPU::FSCTrr:
  case ZGPU::HFGATrr:
  case ZGPU::HFSCTrr:
  case ZGPU::HIGATrr:
  case ZGPU::HISCTrr:
  case ZGPU::IGATrr:
  case ZGPU::ISCTrr: {
    // These have as many sources as results. All sources are read, and converted for CSWZ, before
    // the first result is written, because a result may share its register with a source that is
    // still to be read.
    const unsigned Count = MI.getNumExplicitDefs();
    std::vector<uint32_t> Values;
    for (unsigned I = 0; I != Count; ++I)
      Values.push_back(value(MI.getOperand(Count + I)));
    if (MI.getOpcode() == ZGPU::CSWZrr)
      for (uint32_t &Value : Values)
        Value = convert(Value, MI.getOperand(5).getImm(), ZGPUInstrInfo::getInstrModifiers(MI));
    for (unsigned I = 0; I != Count; ++I)
      reg(MI.getOperand(I).getReg()) = Values[I];
    return nullptr;
  }
  // PHIs have already been carried out by passPHIs on the way into the block.
  case TargetOpcode::PHI:
  case ZGPU::NOP:
  case ZGPU::COMBINEVEC2:
  case ZGPU::COMBINEVEC3:
  case ZGPU::COMBINEVEC4:
  case ZGPU::EXTENDREGUSE:
  case ZGPU::EXTENDREGUSE2:
  case ZGPU::EXTENDREGUSE3:
  case ZGPU::EXTENDREGUSE4:
    return nullptr;
  case ZGPU::IINSERT:
  case ZGPU::HIINSERT: {
    // Results, the old vector, a0, the new element, an offset, modifiers.
    const unsigned Count = (MI.getNumExplicitOperands() - 4) / 2;
    std::vector<uint32_t> Elements;
    for (unsigned I = 0; I != Count; ++I)
      Elements.push_back(value(MI.getOperand(Count + I)));
    const uint32_t Index = reg(ZGPU::HW_A0) + value(MI.getOperand(2 * Count + 2));
    // Index is unsigned, so a negative sum becomes a large number. Any index outside the vector
    // leaves the old elements unchanged.
    if (Index < Count)
      Elements[Index] = value(MI.getOperand(2 * Count + 1));
    for (unsigned I = 0; I != Count; ++I)
      reg(MI.getOperand(I).getReg()) = Elements[I];
    return nullptr;
  }
  default:
    // The order matters: fake moves got their values from loadConstants, memory accesses handle
    // their own element count, and only the rest goes to compute(). A repeat value of 2 computes
    // three times.
    if (isFakeMove(MI))
      return nullptr;
    if (accessMemory(MI))
      return nullptr;
    for (unsigned Repeat = 0; Repeat <= ZGPUInstrInfo::getDestRptVal(MI); ++Repeat)
      if (!compute(MI, Repeat))
        Problem = ("can't run " + TII.getName(MI.getOpcode())).str();
    return nullptr;
  }
}

/// The driver's part: literals are in their registers when the program starts.
void SelectedCode::loadConstants() {
  std::map<const GlobalVariable *, Register> FirstRegs;
  for (const MachineInstr &MI : MF.front()) {
    if (!isFakeMove(MI))
      continue;
    const unsigned Count = MI.getNumExplicitDefs();
    auto *G = dyn_cast<GlobalVariable>(MI.getOperand(Count + 1).getGlobal());
    if (!G || !G->hasInitializer())
      continue;
    // insert keeps an entry that is already there, so First is the first register of the global's
    // first fake move. A later move of the same vector that starts two registers further on
    // therefore begins with element 2.
    const Register First = FirstRegs.insert({G, MI.getOperand(0).getReg()}).first->second;
    for (unsigned I = 0; I != Count; ++I) {
      const Register Reg = MI.getOperand(I).getReg();
      const Constant *Element = G->getInitializer();
      // A scalar initialiser has no elements and goes whole into each register of the move.
      if (Element->getType()->isVectorTy())
        Element = Element->getAggregateElement(Reg - First);
      if (auto *Int = dyn_cast<ConstantInt>(Element))
        reg(Reg) = Int->getZExtValue();
      else if (auto *Float = dyn_cast<ConstantFP>(Element))
        reg(Reg) = toBits(Float->getValueAPF());
    }
  }
}

/// The register that a late pass has chosen for the stack pointer.
Register SelectedCode::findStackPointer() const {
  // Takes the base of the first private access that uses a physical register. A frame index or
  // virtual register as base doesn't count, and 0 means that there is none.
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      if (ZGPUInstrInfo::mayAccessPrivateMemory(MI)) {
        const MachineOperand &Base = MI.getOperand(MI.getNumExplicitDefs());
        if (Base.isReg() && Base.getReg().isPhysical())
          return Base.getReg();
      }
  return 0;
}

// Needs one entry in Arguments for each parameter of the function. It returns 0 when something
// went wrong, which is also a possible result, so only Problem tells the two apart.
uint64_t SelectedCode::run(ArrayRef<uint64_t> Arguments) {
  // Registers start afresh from Constants in each run, while Memory isn't reset here.
  Regs = Constants;
  Problem.clear();
  const Function &F = MF.getFunction();
  const auto &TM = static_cast<const ZGPUTargetMachine &>(MF.getTarget());
  // Allocation gives registers other names when both sizes share a file.
  const bool IsAllocated =
      MF.getProperties().hasProperty(MachineFunctionProperties::Property::NoVRegs);
  auto Named = [&](unsigned Reg) {
    return IsAllocated ? unsigned(ZGPURegisterInfo::getRegForRegFileMode(Reg, TM, false)) : Reg;
  };
  const unsigned FirstFull = Named(ZGPU::R1_b), FirstHalf = Named(ZGPU::HR0_a);
  unsigned Full = FirstFull, Half = FirstHalf;
  for (const Argument &A : F.args()) {
    const uint64_t V = Arguments[A.getArgNo()];
    const unsigned Bits = F.getParent()->getDataLayout().getTypeSizeInBits(A.getType());
    // Full and half registers are handed out by separate counters. Arguments i32, i16 and i64 take
    // the first full register, the first half and then the second and third full ones, low word
    // first.
    reg(Bits < 32 ? Half++ : Full++) = V;
    if (Bits == 64)
      reg(Full++) = V >> 32;
  }

  loadConstants();
  // The stack pointer starts in the middle, which leaves room for accesses on both sides of it.
  reg(ZGPU::HW_SP) = Memory.size() / 2;
  if (Register SP = findStackPointer())
    reg(SP) = Memory.size() / 2;

  const MachineBasicBlock *MBB = &MF.front();
  unsigned Steps = 0;
  while (Problem.empty()) {
    const MachineBasicBlock *Next = nullptr;
    for (const MachineInstr &MI : *MBB) {
      if (MI.getOpcode() == ZGPU::RETn)
        return F.getReturnType()->getPrimitiveSizeInBits() == 64
                   ? reg(FirstFull) | uint64_t(reg(FirstFull + 1)) << 32
                   : reg(F.getReturnType()->getPrimitiveSizeInBits() == 32 ? FirstFull : FirstHalf);
      // Ends code that loops forever; the counter runs across all blocks.
      if (++Steps > 1000000)
        Problem = "too many steps";
      if ((Next = step(MI)) || !Problem.empty())
        break;
    }
    // Without a taken branch, control falls through to the next block in layout order, not to a
    // successor from the flow graph.
    if (!Next)
      Next = MBB->getNextNode();
    if (!Next) {
      if (Problem.empty())
        Problem = "no return";
      break;
    }
    // Has to happen while the block being left is still known, since it decides which value each
    // PHI takes.
    passPHIs(*MBB, *Next);
    MBB = Next;
  }
  return 0;
}

} // namespace zgpu
