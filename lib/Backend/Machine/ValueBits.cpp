/*
 * Works out which bits of a register are certain and between which numbers its value lies, by
 * going back through the instructions that define it. A question enters at get, which hands the
 * definition to compute; from there convert follows moves and calculate follows arithmetic, and
 * both come back to get for their sources. Depth bounds that recursion, and answers are kept in
 * Values, so they hold only until a register changes its meaning and forget must be called.
 * findSameSource uses the same facts to tell when a result is merely one of its sources.
 */
#include "Backend/Machine/ValueBits.h"
#include "Backend/Machine/InstrQueries.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/GlobalVariable.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Bits and ranges
//===----------------------------------------------------------------------===//

ValueBits::ValueBits(const KnownBits &Bits, const ConstantRange &Limits)
    : Known(Bits),
      Range(Limits.intersectWith(ConstantRange::fromKnownBits(Bits, /*IsSigned=*/false))) {
  // An empty range has no ends to compare, and a wrapped one holds both 0 and the highest number,
  // which share no leading bits.
  if (Range.isEmptySet() || Range.isFullSet() || Range.isWrappedSet())
    return;
  // Both ends begin with the same bits, and so does all between.
  const APInt Low = Range.getUnsignedMin(), High = Range.getUnsignedMax();
  // At 16 bits, a range from 0x40 to 0x47 gives Low ^ High = 7 with 13 leading zeros. So the upper
  // 13 bits are certain, bit 6 as 1 and the others as 0, and the low three stay open.
  const unsigned Width = getWidth(), Same = (Low ^ High).countLeadingZeros();
  const APInt Mask = APInt::getHighBitsSet(Width, Same);
  Known.One |= Low & Mask;
  Known.Zero |= ~Low & Mask;
}

ValueBits ValueBits::constant(unsigned Width, uint64_t Value) {
  ValueBits Result(Width);
  // Value is cut to Width, so an immediate of -1 becomes 0xFFFF at 16 bits.
  Result.Range = ConstantRange(APInt(Width, Value));
  Result.Known = KnownBits::makeConstant(*Result.Range.getSingleElement());
  return Result;
}

unsigned ValueBits::getSignedBits() const {
  // Bits and range may each know more than the other, so the smaller answer counts. If the top 25
  // of 32 bits are known to be equal, the first gives 32 - 25 + 1 = 8.
  return std::min(getWidth() - Known.countMinSignBits() + 1, Range.getMinSignedBits());
}

ValueBits ValueBits::resize(unsigned Width, bool IsSigned) const {
  if (Width == getWidth())
    return *this;
  // Narrowing keeps the low bits, and IsSigned has no say in it.
  if (Width < getWidth())
    return ValueBits(Known.trunc(Width), Range.truncate(Width));
  return IsSigned ? ValueBits(Known.sext(Width), Range.signExtend(Width))
                  : ValueBits(Known.zext(Width), Range.zeroExtend(Width));
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

unsigned KnownValues::getWidth(Register Reg) const {
  const TargetRegisterClass *RC =
      Reg.isVirtual() ? MRI.getRegClass(Reg) : ZGPURegisterInfo::getPhysRegClass(Reg);
  if (ZGPURegisterInfo::isPredRegisterClass(RC))
    return 1;
  return ZGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? 32 : 16;
}

/// How far a question goes back. Whoever goes through a function in its order asks about what was
/// just computed, so nothing is lost.
static constexpr unsigned MostSteps = 6;

ValueBits KnownValues::get(Register Reg, unsigned Depth) {
  // A register with several definitions has no unique one and stays unknown. Stopping at a PHI
  // also keeps the walk from going round a loop.
  const MachineInstr *Definition = Reg.isVirtual() ? MRI.getUniqueVRegDef(Reg) : nullptr;
  if (!Definition || Definition->isPHI())
    return ValueBits(Reg ? getWidth(Reg) : 32);
  // Definitions that can't tell anything are turned away before the map is touched, so they take
  // no entries in it.
  if (!Definition->isCopy() && !isSymbolMove(*Definition) &&
      !ZGPUInstrInfo::isMovInstruction(*Definition) &&
      !isFamily(*Definition, ZGPU::Family::BLOADS8, ZGPU::Family::BLOADZ8) &&
      !canCalculate(*Definition))
    return ValueBits(getWidth(Reg));
  // The cache is asked before the depth is checked. That is how a chain longer than MostSteps
  // stays known when its earlier registers were asked about first.
  if (auto Found = Values.find(Reg); Found != Values.end())
    return Found->second;
  // This answer isn't stored, so a later question that starts closer can still find out more.
  if (Depth == MostSteps)
    return ValueBits(getWidth(Reg));
  // compute comes back to get and may insert the sources, which can move the entries of the map.
  // No iterator or reference into it may be held across this call.
  ValueBits Result = compute(*Definition, Reg, Depth + 1);
  Values.insert({Reg, Result});
  return Result;
}

/// The number that a symbol's register holds. A vector says where constants of the driver lie.
static Optional<uint64_t> getSymbolConstant(const MachineInstr &Move) {
  if (Move.getOpcode() != ZGPU::IFAKEMOVri || !Move.getOperand(2).isGlobal())
    return None;
  const auto *Variable = dyn_cast<GlobalVariable>(Move.getOperand(2).getGlobal());
  // Without a definitive initializer another definition could take the place of this one, and its
  // number with it.
  if (!Variable || !Variable->isConstant() || !Variable->hasDefinitiveInitializer())
    return None;
  const Constant *Value = Variable->getInitializer();
  if (const auto *Int = dyn_cast<ConstantInt>(Value); Int && Int->getBitWidth() <= 32)
    return Int->getZExtValue();
  // Floats count as their bits: 1.0 as a 32-bit float is 0x3F800000.
  if (const auto *Float = dyn_cast<ConstantFP>(Value);
      Float && Float->getType()->getPrimitiveSizeInBits() <= 32)
    return Float->getValueAPF().bitcastToAPInt().getZExtValue();
  return None;
}

ValueBits KnownValues::compute(const MachineInstr &MI, Register Reg, unsigned Depth) {
  constexpr unsigned ByteBits = 8;
  const unsigned Width = getWidth(Reg);
  // A copy between registers of different widths tells nothing here.
  if (MI.isCopy())
    return getWidth(MI.getOperand(1).getReg()) == Width ? get(MI.getOperand(1).getReg(), Depth)
                                                        : ValueBits(Width);
  if (isSymbolMove(MI)) {
    const Optional<uint64_t> Number = getSymbolConstant(MI);
    return Number ? ValueBits::constant(Width, *Number) : ValueBits(Width);
  }
  // Eight unknown bits are extended to the register. BLOADZ8 leaves the bits above them 0; BLOADS8
  // leaves a range from -128 to 127, from which getSignedBits answers 8. With more than one
  // result, it isn't clear here which one Reg is, so nothing is said.
  if (isFamily(MI, ZGPU::Family::BLOADS8, ZGPU::Family::BLOADZ8) && MI.getNumExplicitDefs() == 1)
    return ValueBits(ByteBits).resize(Width, isFamily(MI, ZGPU::Family::BLOADS8));
  if (ZGPUInstrInfo::isMovInstruction(MI)) {
    const ValueBits Result = convert(MI, Depth);
    // convert answers in the width of the destination type, while callers rely on that of the
    // register.
    return Result.getWidth() == Width ? Result : ValueBits(Width);
  }
  return isClass(MI, ZGPU::ZIC_ALU2) || isClass(MI, ZGPU::ZIC_ALU3) ? calculate(MI, Width, Depth)
                                                                    : ValueBits(Width);
}

//===----------------------------------------------------------------------===//
// Moves
//===----------------------------------------------------------------------===//

static unsigned getTypeWidth(unsigned Type) {
  // A byte type counts with the width of the register around it, so S8_16 is 16. Cutting down to
  // the byte itself is left to convert.
  return Type == ZGPU::F16 || Type == ZGPU::U16 || Type == ZGPU::S16 || Type == ZGPU::S8_16 ? 16
                                                                                            : 32;
}

ValueBits KnownValues::convert(const MachineInstr &MI, unsigned Depth) {
  constexpr uint64_t WithoutEffect = Mod::Components.mask() | Mod::Uniformity.mask();
  constexpr unsigned ByteBits = 8;
  const unsigned From = ZGPUInstrInfo::getMovSrcType(MI), To = ZGPUInstrInfo::getMovDstType(MI);
  const unsigned Width = getTypeWidth(To);
  const bool IsNumber = ZGPU::getForm(MI.getOpcode()) == "ri";
  // Any modifier outside WithoutEffect may change the value, so the move then counts as unknown.
  if ((!IsNumber && !isPlainMove(MI.getOpcode()) && MI.getOpcode() != ZGPU::CVTr) ||
      ZGPUInstrInfo::getInstrModifiers(MI) & ~WithoutEffect)
    return ValueBits(Width);
  const MachineOperand &Source = MI.getOperand(1);
  if (Source.isImm())
    return From == To || !IsNumber ? ValueBits::constant(Width, Source.getImm()) : ValueBits(Width);
  if (Source.isFPImm()) {
    const APInt Bits = Source.getFPImm()->getValueAPF().bitcastToAPInt();
    // The bits are those of the immediate's own float format. A 32-bit float moved into a half
    // would need a conversion that isn't done here.
    return Bits.getBitWidth() == Width ? ValueBits::constant(Width, Bits.getZExtValue())
                                       : ValueBits(Width);
  }
  if (!Source.isReg() || getWidth(Source.getReg()) != getTypeWidth(From))
    return ValueBits(Width);
  const ValueBits Value = get(Source.getReg(), Depth);
  // Without a conversion the bits pass unchanged, floats included.
  if (From == To)
    return Value;
  // Conversion from or to a float makes a new bit pattern, of which the old one says nothing
  // useful.
  if (From == ZGPU::F16 || From == ZGPU::F32 || To == ZGPU::F16 || To == ZGPU::F32)
    return ValueBits(Width);
  const bool IsSigned = ZGPUInstrInfo::hasS16OrByteSrcType(MI);
  // Only the low byte counts and its top bit is the sign: 0x80 becomes 0xFF80 at 16 bits.
  if (From == ZGPU::S8_16 || From == ZGPU::S8_32)
    return Value.resize(ByteBits, false).resize(Width, true);
  // A sign that goes into an unsigned number is nobody's promise.
  if (Width > Value.getWidth() && IsSigned != (To == ZGPU::S32) && !Value.Known.isNonNegative())
    return ValueBits(Width);
  // A value that is widened here either has a sign that fits the destination type or is known not
  // to be negative, and then both ways of extending give the same.
  return Value.resize(Width, IsSigned);
}

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

namespace {

// What a family of opcodes does to bits, apart from type and width. None marks a family without an
// entry in ValueTransfers.def. A new kind needs a case in calculate, and one in findSameSource if
// its result can equal a source; until then it is merely unknown.
enum class Operation {
  None,
  And,
  Or,
  Xor,
  ShiftLeft,
  ShiftRight,
  ShiftSigned,
  Add,
  Subtract,
  Multiply16,
  Multiply24,
  MultiplyLow16,
  UnsignedMax,
  UnsignedMin,
  SignedMax,
  SignedMin,
  Compare,
  CompareMask,
  OneBit,
  Select,
  AndOr,
  MultiplyAdd16,
  MultiplyAdd24,
  MultiplyAddHigh
};

} // namespace

static Operation getOperation(const MachineInstr &MI) {
  switch (ZGPU::getFamily(MI.getOpcode())) {
// Each TRANSFER entry of the table becomes a case. canCalculate reads the same table, so an entry
// also opens the way through get.
#define TRANSFER(Name, Op)                                                                         \
  case ZGPU::Family::Name:                                                                         \
    return Operation::Op;
#include "Backend/Machine/ValueTransfers.def"
  default:
    return Operation::None;
  }
}

bool KnownValues::canCalculate(const MachineInstr &MI) {
  return getOperation(MI) != Operation::None;
}

/// Is nothing known of the result when nothing is known of the first two sources?
static bool leavesNothingKnown(Operation Op) {
  // Compares and OneBit still give a result of one bit or a mask, and the third source of AndOr
  // can set bits by itself.
  return Op != Operation::Compare && Op != Operation::CompareMask && Op != Operation::OneBit &&
         Op != Operation::AndOr;
}
static bool isLogic(Operation Op) {
  return Op == Operation::And || Op == Operation::Or || Op == Operation::Xor;
}
static bool isShift(Operation Op) {
  return Op == Operation::ShiftLeft || Op == Operation::ShiftRight || Op == Operation::ShiftSigned;
}

static ValueBits negate(const ValueBits &Value) {
  const unsigned Width = Value.getWidth();
  // Computed as 0 - Value for bits and range alike: 5 becomes 0xFFFFFFFB at 32 bits.
  return ValueBits(KnownBits::computeForAddSub(
                       false, false, KnownBits::makeConstant(APInt(Width, 0)), Value.Known),
                   ConstantRange(APInt(Width, 0)).sub(Value.Range));
}

ValueBits KnownValues::getSource(const MachineInstr &MI, unsigned Source, unsigned Depth) {
  const unsigned Width = ZGPUInstrInfo::isHalfPrecisionOpcode(MI.getOpcode()) ? 16 : 32;
  const ZGPUTDOprnd Place = ZGPUInstrInfo::getSrcOprnd(MI, Source);
  // A source that spans several registers has no single value to report.
  if (Place.isAbsent() || Place.size() != 1)
    return ValueBits(Width);
  const MachineOperand &Op = MI.getOperand(Place.First);
  // A register of another width than the instruction computes in would need a conversion first, so
  // it stays unknown.
  const bool IsReg = Op.isReg() && Op.getReg() && getWidth(Op.getReg()) == Width;
  if (!IsReg && !Op.isImm())
    return ValueBits(Width);
  ValueBits Value = IsReg ? get(Op.getReg(), Depth) : ValueBits::constant(Width, Op.getImm());
  const unsigned Modifier = ZGPUInstrInfo::getSrcModifier(MI, Source);
  if (!Modifier || Value.isUnknown())
    return Value;
  const Operation Kind = getOperation(MI);
  // On a shift amount Negate is a true minus; on the value shifted and on sources of logic it is a
  // complement. With arithmetic such as an addition, a modified source is left unknown.
  if (Modifier == Negate && isShift(Kind) && Source == 1)
    return negate(Value);
  if (Modifier != Negate || !(isLogic(Kind) || isShift(Kind)))
    return ValueBits(Width);
  // Swapping the masks flips each known bit, so 0x000F becomes 0xFFF0. The old range no longer
  // fits and is dropped; the constructor derives a new one from the bits.
  std::swap(Value.Known.Zero, Value.Known.One); // a complement
  return ValueBits(Value.Known);
}

/// The bits of the amount that count.
static ValueBits getAmount(const ValueBits &Amount) {
  // Amounts count modulo the width. At 32 bits, 35 shifts by 3 and an unknown amount is at most
  // 31, as only its low five bits are kept; at 16 bits it is four. LLVM's shifts would otherwise
  // see amounts beyond the width, for which they promise nothing.
  const unsigned Width = Amount.getWidth();
  if (Amount.isConstant())
    return ValueBits::constant(Width, Amount.getConstant() % Width);
  return Amount.resize(Log2_32(Width), false).resize(Width, false);
}

static ValueBits shift(Operation Op, const ValueBits &A, const ValueBits &Amount) {
  if (Op == Operation::ShiftLeft)
    return ValueBits(KnownBits::shl(A.Known, Amount.Known), A.Range.shl(Amount.Range));
  if (Op == Operation::ShiftRight)
    return ValueBits(KnownBits::lshr(A.Known, Amount.Known), A.Range.lshr(Amount.Range));
  return ValueBits(KnownBits::ashr(A.Known, Amount.Known), A.Range.ashr(Amount.Range));
}

/// One bit more than the sources have keeps the carry, which "(shr)" shifts back.
static ValueBits addOrSubtract(const MachineInstr &MI, bool IsAdd, const ValueBits &A,
                               const ValueBits &B) {
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const unsigned Width = A.getWidth();
  // Whatever its name says, getMovNumComponents is compared with types here, as in compare.
  const bool IsSigned = ZGPUInstrInfo::getMovNumComponents(MI.getOpcode()) == ZGPU::S16 ||
                        ZGPUInstrInfo::getMovNumComponents(MI.getOpcode()) == ZGPU::S32;
  if (Mods & Mod::ShiftRight) {
    if (Mods & Mod::Saturate)
      return ValueBits(Width);
    // At 16 bits, 0xFFFF + 1 is 0x10000 in 17 bits and 0x8000 after the shift. Added in 16 bits,
    // it would have wrapped to 0 first.
    const ValueBits WideA = A.resize(Width + 1, IsSigned), WideB = B.resize(Width + 1, IsSigned);
    const ConstantRange Sum = IsAdd ? WideA.Range.add(WideB.Range) : WideA.Range.sub(WideB.Range);
    const ConstantRange One(APInt(Width + 1, 1));
    return ValueBits((IsSigned ? Sum.ashr(One) : Sum.lshr(One)).truncate(Width));
  }
  // Known bits of a wrapping sum don't hold once the result sticks at a limit, so only the ranges
  // are used.
  if (Mods & Mod::Saturate) {
    if (IsAdd)
      return ValueBits(IsSigned ? A.Range.sadd_sat(B.Range) : A.Range.uadd_sat(B.Range));
    return ValueBits(IsSigned ? A.Range.ssub_sat(B.Range) : A.Range.usub_sat(B.Range));
  }
  return ValueBits(KnownBits::computeForAddSub(IsAdd, false, A.Known, B.Known),
                   IsAdd ? A.Range.add(B.Range) : A.Range.sub(B.Range));
}

/// The truth of an integer comparison, if that is certain.
static Optional<bool> compare(const MachineInstr &MI, const ValueBits &A, const ValueBits &B) {
  // Mode is an index into this table, so the order of its entries must follow the numbers of the
  // instruction's modes. The mode is the second operand from the end.
  static constexpr CmpInst::Predicate Signed[] = {CmpInst::ICMP_SLT, CmpInst::ICMP_SLE,
                                                  CmpInst::ICMP_SGT, CmpInst::ICMP_SGE,
                                                  CmpInst::ICMP_EQ,  CmpInst::ICMP_NE};
  const int64_t Mode = MI.getOperand(MI.getNumExplicitOperands() - 2).getImm();
  const unsigned Type = ZGPUInstrInfo::getMovNumComponents(MI.getOpcode());
  if (Type == ZGPU::F16 || Type == ZGPU::F32 || Mode < 0 || Mode >= int64_t(std::size(Signed)))
    return None;
  // Equal and unequal have no sign and pass through getUnsignedPredicate unchanged.
  CmpInst::Predicate Condition = Signed[Mode];
  if (Type == ZGPU::U16 || Type == ZGPU::U32)
    Condition = ICmpInst::getUnsignedPredicate(Condition);
  // icmp holds only if it does for every pair from the two ranges. With A from 0 to 15 and B = 16,
  // less-than is certain. If neither the condition nor its inverse holds for all pairs, the
  // question stays open.
  if (A.Range.icmp(Condition, B.Range))
    return true;
  if (A.Range.icmp(CmpInst::getInversePredicate(Condition), B.Range))
    return false;
  // Ranges can overlap although one bit already differs: an even number never equals an odd one.
  if (Condition == CmpInst::ICMP_EQ || Condition == CmpInst::ICMP_NE)
    if (const Optional<bool> AreEqual = KnownBits::eq(A.Known, B.Known))
      return *AreEqual == (Condition == CmpInst::ICMP_EQ);
  return None;
}

/// Are the low bits of one factor all 0?
static bool isProductZero(const ValueBits &A, const ValueBits &B, unsigned Bits) {
  return A.Known.countMinTrailingZeros() >= Bits || B.Known.countMinTrailingZeros() >= Bits;
}

/// The low Bits of both sources count.
static ValueBits multiply(const ValueBits &A, const ValueBits &B, unsigned Bits) {
  const unsigned Width = A.getWidth();
  if (isProductZero(A, B, Bits))
    return ValueBits::constant(Width, 0);
  // A sign that is cut off would be extended again.
  if (!A.Known.Zero[Bits - 1] || !B.Known.Zero[Bits - 1])
    return ValueBits(Width);
  // With the top bit of each factor known to be 0, cutting and extending by zeros is exact.
  // Factors up to 255 and up to 3 give at most 765, which leaves ten active bits.
  const ValueBits Left = A.resize(Bits, false).resize(Width, false),
                  Right = B.resize(Bits, false).resize(Width, false);
  return ValueBits(KnownBits::mul(Left.Known, Right.Known), Left.Range.multiply(Right.Range));
}

static ValueBits unite(const ValueBits &A, const ValueBits &B) {
  if (A.isUnknown() || B.isUnknown())
    return ValueBits(A.getWidth());
  // Only what holds for both is kept: of 4 and 5, bit 0 is lost and the range is 4 to 5.
  return ValueBits(KnownBits::commonBits(A.Known, B.Known), A.Range.unionWith(B.Range));
}

/// A predicate is whether a result isn't 0, or is when the instruction says so.
static ValueBits makePredicate(const ValueBits &Value, bool IsInverted) {
  if (Value.Known.isZero() || Value.Known.isNonZero())
    return ValueBits::constant(1, Value.Known.isZero() == IsInverted);
  return ValueBits(1);
}

ValueBits KnownValues::calculate(const MachineInstr &MI, unsigned Width, unsigned Depth) {
  const Operation Op = getOperation(MI);
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const bool IsInverted = Mods & Mod::Saturate; // of compares and logic
  if (Op == Operation::None || Mods & Mod::RepeatCount.mask())
    return ValueBits(Width);
  const ValueBits A = getSource(MI, 0, Depth), B = getSource(MI, 1, Depth);
  // Own is the width the instruction computes in, Width that of the register it writes. They can
  // differ, and the end of this function bridges them.
  const unsigned Own = A.getWidth();
  // A wrapping sum with one unknown source can be anything. One that saturates or is shifted back
  // may still be bounded by the other source, so it goes on.
  const bool IsPlainSum = (Op == Operation::Add || Op == Operation::Subtract) &&
                          !(Mods & (Mod::Saturate | Mod::ShiftRight));
  const bool LeavesNothingKnown = IsPlainSum
                                      ? A.isUnknown() || B.isUnknown()
                                      : A.isUnknown() && B.isUnknown() && leavesNothingKnown(Op);
  // A wider register is worth going on for even then: 16 unknown bits extended by zeros still
  // leave the upper half of 32 known.
  if (LeavesNothingKnown && Width <= Own)
    return ValueBits(Width);
  ValueBits Result(Own);
  bool IsSigned = false, MayWiden = true;
  switch (Op) {
  case Operation::And:
    Result = ValueBits(A.Known & B.Known);
    break;
  case Operation::Or:
    Result = ValueBits(A.Known | B.Known);
    break;
  case Operation::Xor:
    Result = ValueBits(A.Known ^ B.Known);
    break;
  case Operation::ShiftLeft:
  case Operation::ShiftRight:
  case Operation::ShiftSigned:
    Result = shift(Op, A, getAmount(B));
    // MayWiden is off where it isn't certain how the result is extended into a wider register; it
    // is then used only if it can't be negative.
    MayWiden = false;
    break;
  case Operation::Add:
  case Operation::Subtract:
    Result = addOrSubtract(MI, Op == Operation::Add, A, B);
    IsSigned = isFamily(MI, ZGPU::Family::IADD, ZGPU::Family::HIADD, ZGPU::Family::ISUB,
                        ZGPU::Family::HISUB);
    break;
  case Operation::Multiply16:
  case Operation::Multiply24:
  case Operation::MultiplyLow16:
    Result = multiply(A, B, Op == Operation::Multiply24 ? 24 : 16);
    MayWiden = false;
    break;
  case Operation::UnsignedMax:
    Result = ValueBits(KnownBits::umax(A.Known, B.Known), A.Range.umax(B.Range));
    break;
  case Operation::UnsignedMin:
    Result = ValueBits(KnownBits::umin(A.Known, B.Known), A.Range.umin(B.Range));
    break;
  case Operation::SignedMax:
    Result = ValueBits(KnownBits::smax(A.Known, B.Known), A.Range.smax(B.Range));
    MayWiden = false;
    break;
  case Operation::SignedMin:
    Result = ValueBits(KnownBits::smin(A.Known, B.Known), A.Range.smin(B.Range));
    MayWiden = false;
    break;
  case Operation::Compare:
  case Operation::CompareMask: {
    const Optional<bool> Truth = compare(MI, A, B);
    const bool IsMask = Op == Operation::CompareMask;
    // A mask sets all bits where a plain compare gives 1. The constant is cut to Width, so in a
    // predicate both are 1.
    if (Truth)
      return ValueBits::constant(Width, *Truth == IsInverted ? 0 : IsMask ? ~0ull : 1);
    // One unknown bit becomes 0 or 1, or as a mask, extended by its sign, 0 or all ones.
    return ValueBits(1).resize(Width, IsMask);
  }
  case Operation::OneBit:
    return ValueBits(1).resize(Width, false);
  case Operation::Select: {
    const ValueBits C = getSource(MI, 2, Depth);
    // The second source is the condition: 0 picks the third, anything else the first. If it is
    // open, only what both have in common remains.
    Result = B.Known.isZero() ? C : B.Known.isNonZero() ? A : unite(A, C);
    break;
  }
  case Operation::AndOr:
    Result = ValueBits((A.Known & B.Known) | getSource(MI, 2, Depth).Known);
    break;
  // The sum itself isn't worked out. These kinds have entries for findSameSource, which knows when
  // the product vanishes.
  case Operation::MultiplyAdd16:
  case Operation::MultiplyAdd24:
  case Operation::MultiplyAddHigh:
  case Operation::None:
    break;
  }
  // This must come before the test of Saturate below, because for logic that writes a predicate
  // the same bit means inversion and is already dealt with here.
  if (isLogic(Op) && Width == 1)
    return makePredicate(Result, IsInverted);
  if (Mods & Mod::Saturate && Op != Operation::Add && Op != Operation::Subtract)
    return ValueBits(Width);
  // Not all operations are known to extend a result by its sign.
  if (Width > Own && !MayWiden && !Result.Known.isNonNegative())
    return ValueBits(Width);
  // A narrower register keeps the low bits, a wider one gets the sign only from the signed
  // families of add and subtract.
  return Result.resize(Width, IsSigned);
}

//===----------------------------------------------------------------------===//
// Results that are sources
//===----------------------------------------------------------------------===//

/// Has A no bit set that B could lack?
static bool isWithin(const ValueBits &A, const ValueBits &B) {
  // Each bit that A may have set must be known as set in B. A value below 16 lies within 0xFF, so
  // And with 0xFF returns it unchanged.
  return (~A.Known.Zero & ~B.Known.One).isZero();
}

// The answer is the index of a source, not of an operand. The result equals that source after its
// modifiers, so whoever puts the source in place of the result must heed them.
int KnownValues::findSameSource(const MachineInstr &MI) {
  const Operation Op = getOperation(MI);
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  if (Op == Operation::None || Op == Operation::Compare || Op == Operation::CompareMask ||
      Op == Operation::OneBit || Op == Operation::AndOr ||
      Mods & (Mod::RepeatCount.mask() | Mod::Saturate | Mod::ShiftRight | Mod::SwapPrecision))
    return -1;
  const ValueBits A = getSource(MI, 0), B = getSource(MI, 1);
  // Select goes on, since two equal choices decide it even when nothing is known of their values.
  if (A.isUnknown() && B.isUnknown() && Op != Operation::Select)
    return -1;
  auto Order = [&](CmpInst::Predicate Condition) { // of a maximum; a minimum is the other one
    // The condition must hold for every pair of values. For an unsigned minimum of A up to 200 and
    // B = 255, A is never above B and the answer is 0.
    return A.Range.icmp(Condition, B.Range) ? 0 : B.Range.icmp(Condition, A.Range) ? 1 : -1;
  };
  switch (Op) {
  case Operation::And:
    return isWithin(A, B) ? 0 : isWithin(B, A) ? 1 : -1;
  case Operation::Or:
    // The roles are swapped against And: when B adds no bit that A could lack, the result is A.
    return isWithin(B, A) ? 0 : isWithin(A, B) ? 1 : -1;
  case Operation::Xor:
  case Operation::Add:
    return B.Known.isZero() ? 0 : A.Known.isZero() ? 1 : -1;
  // 0 is neutral only on the right, as 0 - B is not B.
  case Operation::Subtract:
    return B.Known.isZero() ? 0 : -1;
  case Operation::ShiftLeft:
  case Operation::ShiftRight:
  case Operation::ShiftSigned:
    // The amount is reduced first, so at 32 bits a shift by 32 also returns its first source.
    return getAmount(B).Known.isZero() ? 0 : -1;
  case Operation::UnsignedMax:
    return Order(CmpInst::ICMP_UGE);
  case Operation::UnsignedMin:
    return Order(CmpInst::ICMP_ULE);
  case Operation::SignedMax:
    return Order(CmpInst::ICMP_SGE);
  case Operation::SignedMin:
    return Order(CmpInst::ICMP_SLE);
  case Operation::Select: {
    const ZGPUTDOprnd First = ZGPUInstrInfo::getSrcOprnd(MI, 0),
                      Last = ZGPUInstrInfo::getSrcOprnd(MI, 2);
    if (B.Known.isZero())
      return 2;
    // Either the condition is certainly not 0, or the choices are the same operand with the same
    // modifiers and the condition doesn't matter.
    return B.Known.isNonZero() ||
                   (First.size() == 1 && Last.size() == 1 &&
                    MI.getOperand(First.First).isIdenticalTo(MI.getOperand(Last.First)) &&
                    ZGPUInstrInfo::getSrcModifier(MI, 0) == ZGPUInstrInfo::getSrcModifier(MI, 2))
               ? 0
               : -1;
  }
  // When the product is 0, only the addend is left, which is source 2.
  case Operation::MultiplyAdd16:
    return isProductZero(A, B, 16) ? 2 : -1;
  case Operation::MultiplyAdd24:
    return isProductZero(A, B, 24) ? 2 : -1;
  case Operation::MultiplyAddHigh: // the low half of A times the high one of B
    // A = 0x30000 has an empty low half, and B = 0xFFFF an empty high one; either makes the
    // product 0.
    return A.Known.countMinTrailingZeros() >= 16 || B.getActiveBits() <= 16 ? 2 : -1;
  default:
    return -1;
  }
}

} // namespace zgpu
