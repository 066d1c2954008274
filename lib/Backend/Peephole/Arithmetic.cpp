//===- Arithmetic.cpp - Two operations become one -------------------------===//
//
//   joinMasks
//     %7:halfrc = HANDri %8, 255          %9:halfrc = HANDri %8, 15
//     %9:halfrc = HANDri %7, 15      =>
//
//   joinShifts
//     %7:halfrc = ISHLri %8, 2            %9:halfrc = ISHLri %8, 4
//     %9:halfrc = ISHLri %7, 2       =>
//
//     %7:halfrc = ISHLri %8, 2            %9:halfrc = ISHLri %8, 1
//     %9:halfrc = ISHRri %7, 1       =>
//
//   propagateZeroMove
//     %1:fullrc = IMOVri 0                %3 is %0
//     %3:fullrc = IADDrr %0, %1      =>   %4:fullrc = IMOVri 0
//     %4:fullrc = UMULLrr %0, %1
//
//   multiplyAndAdd
//     %7:fullrc = UMULLrr %0, %1          %9:fullrc = UMAD16rrr %0, %1, %8
//     %9:fullrc = IADDrr %8, %7      =>
//
//   joinLogic
//     %7:fullrc = ANDri %0, 255           %9:fullrc = ANDG32irr 255, %0, %8
//     %9:fullrc = ORrr %7, %8        =>
//
//   multiplyByShifted
//     %7:fullrc = UMULLri %0, 12          %8:fullrc = UMULLri %0, 48
//     %8:fullrc = ISHLri %7, 2       =>
//
//   scaleResult
//     %7:fullrc = FADDrr %0, %1           %8:fullrc = FADDMUL2rr %0, %1
//     %8:fullrc = FMULri %7, 2.0     =>
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"

using namespace llvm;

namespace zgpu {

/// The same operation with another number, which computes what Outer reads; null if there is none.
/// Modifiers of sources, which may negate the number, are none of that.
static const MachineInstr *findInner(const Peephole &P, const MachineInstr &Outer) {
  // Outer may carry this bit because join leaves Outer and its modifiers in place. Inner may carry
  // no modifier at all, since what it did to its result would be lost with it.
  constexpr uint64_t Result = Mod::SwapPrecision;
  const MachineInstr *Inner = P.getDefinition(Outer.getOperand(1));
  // Both numbers must be immediates, because the callers calculate the joined one from them.
  // P.getDefinition may give null, so Inner is tested before its operands are read.
  const bool CanJoin = Inner && Inner->getOpcode() == Outer.getOpcode() &&
                       Inner->getOperand(1).isReg() && Inner->getOperand(1).getReg().isVirtual() &&
                       Inner->getOperand(2).isImm() && Outer.getOperand(2).isImm() &&
                       !P.isShared(Inner->getOperand(1).getReg()) &&
                       (ZGPUInstrInfo::getInstrModifiers(Outer) & ~Result) == Mod::ComponentX &&
                       ZGPUInstrInfo::getInstrModifiers(*Inner) == Mod::ComponentX;
  return CanJoin ? Inner : nullptr;
}

/// Outer does what Inner does, too, which goes when nobody else reads it.
static void join(Peephole &P, MachineInstr &Outer, const MachineInstr &Inner, int64_t Number) {
  Outer.getOperand(2).setImm(Number);
  // Both registers are noted before setSource overwrites the operand that names Between, and
  // before eraseUnread may delete Inner.
  const Register Source = Inner.getOperand(1).getReg(), Between = Outer.getOperand(1).getReg();
  P.setSource(Outer.getOperand(1), Source);
  P.eraseUnread(Between);
}

// Each round puts the inner mask's source into And, so the next call of findInner looks one
// instruction further up. Masks 255, 60 and 15 in a row end as 12: first 15 & 60 = 12, then 12 &
// 255 = 12. The loop ends at the first definition that is no mask of the same opcode with an
// immediate.
bool joinMasks(Peephole &P, MachineInstr &And) {
  if (And.getOpcode() != ZGPU::ANDri && And.getOpcode() != ZGPU::HANDri)
    return false;
  bool IsChanged = false;
  while (const MachineInstr *Inner = findInner(P, And)) {
    join(P, And, *Inner, And.getOperand(2).getImm() & Inner->getOperand(2).getImm());
    IsChanged = true;
  }
  return IsChanged;
}

/// A shift to the right undoes one to the left, as far as that has lost no bits.
static bool undoShift(Peephole &P, MachineInstr &Right) {
  const bool IsShort = Right.getOpcode() == ZGPU::HISHRri || Right.getOpcode() == ZGPU::HASHRri,
             IsSigned = Right.getOpcode() == ZGPU::ASHRri || Right.getOpcode() == ZGPU::HASHRri;
  // The left shift must work at the same width as the right one. Otherwise the two would drop bits
  // at different places and would not cancel.
  const unsigned LeftOpcode = IsShort ? ZGPU::HISHLri : ZGPU::ISHLri, Bits = IsShort ? 16 : 32;
  if (!IsShort && !IsSigned && Right.getOpcode() != ZGPU::ISHRri)
    return false;
  const MachineInstr *Left = P.getDefinition(Right.getOperand(1));
  if (!Left || Left->getOpcode() != LeftOpcode || !hasNoModifiers(*Left) ||
      !hasNoModifiers(Right) || !Left->getOperand(2).isImm() || !Right.getOperand(2).isImm())
    return false;
  // Between is kept here because its operand in Right gets replaced below, while the left shift
  // can go only after that.
  const Register Source = Left->getOperand(1).getReg(), Between = Right.getOperand(1).getReg();
  const int64_t Before = Left->getOperand(2).getImm(), Behind = Right.getOperand(2).getImm();
  // The last test asks whether the left shift keeps all bits of the source. Eight active bits
  // moved by 24 just fit, as 8 + 24 = 32. For a signed shift one more bit must stay free, so the
  // same source gives 33 and is refused: bit 31 could be set and would be copied downwards.
  if (!Source.isVirtual() || P.isShared(Source) || Before < 0 || Behind < 0 || Behind >= Bits ||
      !ZGPURegisterInfo::haveSamePrecision(P.getClass(Source), P.getClass(Between)) ||
      P.Values.get(Source).getActiveBits() + Before + IsSigned > Bits)
    return false;
  // Equal distances leave the source as it was, so it can stand for the result. That needs a
  // result of the same precision, which the test above has checked for the register between but
  // not for this one.
  if (Before == Behind) {
    if (!ZGPURegisterInfo::haveSamePrecision(P.getClass(Source),
                                             P.getClass(Right.getOperand(0).getReg())))
      return false;
    P.forward(Right, Source);
  } else {
    P.setSource(Right.getOperand(1), Source);
    // The longer shift wins and the difference remains. Left by 2 and right by 1 become left by 1,
    // and the opcode changes; left by 1 and right by 3 become right by 2, and the opcode stays.
    // Right is altered in place, so its result register and the readers of that are untouched.
    Right.getOperand(2).setImm(std::abs(Behind - Before));
    if (Before > Behind)
      Right.setDesc(P.ZII.get(LeftOpcode));
  }
  P.eraseUnread(Between);
  return true;
}

// Opposite directions are tried first. What follows handles chains of one opcode, whose distances
// add up.
bool joinShifts(Peephole &P, MachineInstr &Shift) {
  if (undoShift(P, Shift))
    return true;
  const unsigned Opcode = Shift.getOpcode();
  const bool IsShort =
      Opcode == ZGPU::HISHLri || Opcode == ZGPU::HISHRri || Opcode == ZGPU::HASHRri;
  if (!IsShort && Opcode != ZGPU::ISHLri && Opcode != ZGPU::ISHRri && Opcode != ZGPU::ASHRri)
    return false;
  const int64_t Bits = IsShort ? 16 : 32;
  bool IsChanged = false;
  while (const MachineInstr *Inner = findInner(P, Shift)) {
    // The sum must still be a distance the width allows: 20 and 20 make 40, which a 32-bit shift
    // can't express, so that pair stays. Joins made in earlier rounds are kept and reported.
    const int64_t Distance = Shift.getOperand(2).getImm() + Inner->getOperand(2).getImm();
    // What a shift into the other precision cuts off would come back.
    if (Distance < 0 || Distance >= Bits ||
        !ZGPURegisterInfo::haveSamePrecision(P.getClass(Inner->getOperand(0).getReg()),
                                             P.getClass(Inner->getOperand(1).getReg())))
      break;
    join(P, Shift, *Inner, Distance);
    IsChanged = true;
  }
  return IsChanged;
}

/// The sum or product of something and an integer 0.
static bool foldZero(Peephole &P, MachineOperand &Zero) {
  MachineInstr &MI = *Zero.getParent();
  const bool IsSum = ZGPUInstrInfo::isIntAdd(MI);
  // Four operands are the result, two sources and the modifiers. The index arithmetic below relies
  // on that layout.
  if ((!IsSum && !ZGPUInstrInfo::isIntMul(MI)) || MI.getNumExplicitOperands() != 4)
    return false;
  const Register Result = MI.getOperand(0).getReg();
  // The sources are operands 1 and 2, so 3 minus the index of one gives the other.
  const MachineOperand &Other = MI.getOperand(3 - MI.getOperandNo(&Zero));
  // A product with 0 is 0 whatever the other source holds, and so is a sum that reads the zero
  // register twice. Both become a move of 0 into the class of the result.
  if (!IsSum || (Other.isReg() && Other.getReg() == Zero.getReg())) {
    const unsigned Move =
        ZGPUInstrInfo::getMoveOpcodeForRegClass(P.getClass(Result), MoveForm::Immediate);
    if (!Move)
      return false;
    P.buildBefore(MI, Move, Result).addImm(0).addImm(Mod::ComponentX);
  } else {
    // One shifts or saturates the sum, or negates the other source.
    if (!Other.isReg() || !hasNoModifiers(MI) ||
        !ZGPURegisterInfo::haveSamePrecision(P.getClass(Result), P.getClass(Other.getReg())))
      return false;
    P.buildBefore(MI, TargetOpcode::COPY, Result).addReg(Other.getReg());
    if (Other.getReg().isVirtual())
      P.MRI.clearKillFlags(Other.getReg());
  }
  P.erase(MI);
  return true;
}

/// In shaders nobody leaves zeros behind, but the addresses of local variables become some.
bool propagateZeroMove(Peephole &P, MachineInstr &Move) {
  const Optional<uint32_t> Number = getNumber(Move);
  const MachineOperand &Result = Move.getOperand(0);
  // An immediate move must hold exactly 0. A copy counts when its register is known to be 0; an
  // unknown constant is an empty optional, which differs from 0 and ends the attempt.
  if (Number ? *Number != 0
             : !isPlainCopy(Move) || !Result.getReg().isVirtual() ||
                   P.getIntConstOfReg(Result.getReg()) != 0u)
    return false;
  // Readers that foldZero refuses still need the register, so the move is erased under the
  // condition that nobody reads it.
  return Result.getReg().isVirtual() &&
         P.changeReaders(Result.getReg(), [&](MachineOperand &Use) { return foldZero(P, Use); }) &&
         P.eraseWhenUnread(Move);
}

//===----------------------------------------------------------------------===//
// Three sources
//===----------------------------------------------------------------------===//

namespace {

/// Inner computes a source of Outer, and one instruction does the work of both.
struct FusedPair {
  unsigned Inner, Outer; ///< families
  unsigned Fused;        ///< reads Inner's sources, then Outer's other one
  // Selects HalfRC instead of FullRC for the result of both instructions, and for the virtual
  // registers they read.
  bool IsShort;
  bool IsShift = false; ///< the distance comes first
};

} // namespace

static constexpr FusedPair MultiplyAdds[] = {
    {ZGPU::Family::UMULL, ZGPU::Family::IADD, ZGPU::UMAD16rrr, false},
    {ZGPU::Family::UMUL24, ZGPU::Family::IADD, ZGPU::UMAD24rrr, false},
    {ZGPU::Family::IMUL24, ZGPU::Family::IADD, ZGPU::IMAD24rrr, false},
    {ZGPU::Family::IMUL16, ZGPU::Family::HIADD, ZGPU::IMAD16Lrrr, true},
};

// The outer operation is an OR in the G forms and an AND in the M forms. For instance (x >> 4) &
// 15 becomes SHRM32 with the sources 4, x, 15.
static constexpr FusedPair LogicPairs[] = {
    {ZGPU::Family::AND, ZGPU::Family::OR, ZGPU::ANDG32rrr, false},
    {ZGPU::Family::HAND, ZGPU::Family::HOR, ZGPU::ANDG16rrr, true},
    {ZGPU::Family::ISHL, ZGPU::Family::OR, ZGPU::SHLG32rrr, false, true},
    {ZGPU::Family::HISHL, ZGPU::Family::HOR, ZGPU::SHLG16rrr, true, true},
    {ZGPU::Family::ISHR, ZGPU::Family::OR, ZGPU::SHRG32rrr, false, true},
    {ZGPU::Family::HISHR, ZGPU::Family::HOR, ZGPU::SHRG16rrr, true, true},
    {ZGPU::Family::ISHR, ZGPU::Family::AND, ZGPU::SHRM32rrr, false, true},
    {ZGPU::Family::HISHR, ZGPU::Family::HAND, ZGPU::SHRM16rrr, true, true},
    {ZGPU::Family::ISHL, ZGPU::Family::AND, ZGPU::SHLM32rrr, false, true},
    {ZGPU::Family::HISHL, ZGPU::Family::HAND, ZGPU::SHLM16rrr, true, true},
};

/// Two sources, registers or numbers, and nothing that changes them or the result.
static bool isPlainPair(const MachineInstr &MI) {
  // These bits don't count as changes, so a pair that carries them can still be fused.
  constexpr uint64_t Notes = Mod::Uniformity.mask() | Mod::UniformPredicate;
  const StringRef Form = ZGPU::getForm(MI.getOpcode());
  return (Form == "rr" || Form == "ri" || Form == "ir") &&
         (ZGPUInstrInfo::getInstrModifiers(MI) & ~Notes) == Mod::ComponentX;
}

/// Must the register lie beside others?
static bool isInFixedGroup(const Peephole &P, Register Reg) {
  // Fusing deletes the register between the two instructions, and a group that counts on it would
  // lose a member.
  switch (P.getHint(Reg)) {
  case ZGPURI::RegAgg:
  case ZGPURI::RegMustVec:
  case ZGPURI::RegOpMustVec:
  case ZGPURI::RegIpMustVec:
    return true;
  }
  return false;
}

// Slot tells which source of Outer, 0 or 1, is computed by Inner; the other one becomes the third
// source. All tests come before the first change, so a refusal leaves the code as it was.
static bool fuse(Peephole &P, MachineInstr &Outer, unsigned Slot, const FusedPair &Pair,
                 bool IsMultiplyAdd) {
  const TargetRegisterClass *RC = Pair.IsShort ? &ZGPU::HalfRCRegClass : &ZGPU::FullRCRegClass;
  const MachineOperand &Between = Outer.getOperand(1 + Slot), &Other = Outer.getOperand(2 - Slot);
  MachineInstr *Inner = P.getDefinition(Between);
  if (!Inner || Inner->getParent() != Outer.getParent() ||
      ZGPU::getFamily(Inner->getOpcode()) != Pair.Inner || !isPlainPair(*Inner) ||
      !P.hasOneReader(Between.getReg()) || isInFixedGroup(P, Between.getReg()) ||
      P.getClass(Between.getReg()) != RC || P.getClass(Outer.getOperand(0).getReg()) != RC)
    return false;

  const MachineOperand &Second = Inner->getOperand(2);
  // The middle place takes neither a number nor a constant register, so such a second source moves
  // to the front: AND of %0 and 255 is read as 255, %0. A shift is turned round in any case, as
  // its distance leads. A number shifted by a register therefore lands in the middle and is
  // refused.
  const bool IsSwapped =
      Pair.IsShift || Second.isImm() || (IsMultiplyAdd && getConstant(P, Second));
  const MachineOperand *Sources[] = {&Inner->getOperand(1 + IsSwapped),
                                     &Inner->getOperand(2 - IsSwapped), &Other};
  unsigned Opcode = Pair.Fused, NumNumbers = 0;
  for (unsigned I : {0, 1, 2}) {
    const MachineOperand &Source = *Sources[I];
    if (Source.isReg()) {
      const Register Reg = Source.getReg();
      // Constant factors make kernels faster, but short vertex shaders slower.
      if (const Register Constant = getConstant(P, Source)) {
        // Constant registers go into multiply-adds alone, and not into the middle. The first
        // source was read at Inner and will now be read at Outer, so the constant must hold the
        // same value at both. The third was read at Outer already and needs no such test.
        if (!IsMultiplyAdd || I == 1 || !ZGPURegisterInfo::haveSamePrecision(P.getClass(Reg), RC) ||
            (I == 0 && !(P.IsKernel && P.isConstantSame(Constant, *Inner, Outer))))
          return false;
      } else if (!Reg.isVirtual() || P.getClass(Reg) != RC || P.getHint(Reg) == ZGPURI::RegAgg)
        return false;
      continue;
    }
    // Multiply-adds accept -128 to 127, if the option allows numbers at all, and logic accepts 0
    // to 1023.
    if (I == 1 || !Source.isImm() ||
        !(IsMultiplyAdd ? P.Options.EnableSignedImmInALU3 && isInt<8>(Source.getImm())
                        : isUInt<10>(Source.getImm())))
      return false;
    // Switches to the form with a number at place I, so 255 in front turns ANDG32rrr into
    // ANDG32irr. The test behind the loop rejects a form that doesn't exist.
    Opcode = ZGPUInstrInfo::getOperandFormOpcode(Opcode, I, 'i');
    ++NumNumbers;
  }
  if (!Opcode || (IsMultiplyAdd && NumNumbers > 1))
    return false;

  // Inner's sources are now read at Outer, further down than before. Kill flags in between would
  // end their lives too early, hence they are cleared.
  MachineInstrBuilder Fused = P.buildBefore(Outer, Opcode, Outer.getOperand(0).getReg());
  for (const MachineOperand *Source : Sources) {
    if (Source->isImm()) {
      Fused.addImm(Source->getImm());
      continue;
    }
    Fused.addReg(Source->getReg());
    if (Source->getReg().isVirtual())
      P.MRI.clearKillFlags(Source->getReg());
  }
  Fused.addImm(ZGPUInstrInfo::getInstrModifiers(Outer));
  // Sources points into both instructions, so they can go only once the new one is complete. Outer
  // goes first because it reads Inner's result.
  P.erase(Outer);
  P.erase(*Inner);
  return true;
}

static bool fuseOneOf(Peephole &P, MachineInstr &Outer, ArrayRef<FusedPair> Pairs,
                      bool IsMultiplyAdd) {
  const unsigned Family = ZGPU::getFamily(Outer.getOpcode());
  if (none_of(Pairs, [&](const FusedPair &Pair) { return Pair.Outer == Family; }) ||
      !isPlainPair(Outer))
    return false;
  // The outer operations are commutative, so either source may be the inner result. When both
  // sources of a sum are products, the first that fits is fused and the other stays as the addend.
  for (unsigned Slot : {0, 1})
    for (const FusedPair &Pair : Pairs)
      if (Pair.Outer == Family && fuse(P, Outer, Slot, Pair, IsMultiplyAdd))
        return true;
  return false;
}

/// Only integers: a float's product would lose its rounding.
bool multiplyAndAdd(Peephole &P, MachineInstr &Sum) {
  return fuseOneOf(P, Sum, MultiplyAdds, /*IsMultiplyAdd=*/true);
}

bool joinLogic(Peephole &P, MachineInstr &Logic) {
  return fuseOneOf(P, Logic, LogicPairs, /*IsMultiplyAdd=*/false);
}

/// The product of two 16-bit numbers is exact, so even a right shift can go into the factor. All
/// readers must be shifts: otherwise the product stays, and nothing is won.
bool multiplyByShifted(Peephole &P, MachineInstr &Product) {
  if (Product.getOpcode() != ZGPU::UMULLri || !isPlainPair(Product) ||
      !Product.getOperand(1).isReg() || !Product.getOperand(0).getReg().isVirtual())
    return false;
  const Register Result = Product.getOperand(0).getReg(), Source = Product.getOperand(1).getReg();
  const uint64_t Factor = Product.getOperand(2).getImm();
  SmallVector<std::pair<MachineInstr *, uint64_t>, 4> Shifts;
  // This loop just collects. Erasing here would disturb the list of uses being walked, and a
  // reader refused later would find others already rewritten.
  for (MachineInstr &Shift : P.MRI.use_nodbg_instructions(Result)) {
    const unsigned Opcode = Shift.getOpcode();
    const bool IsLeft = Opcode == ZGPU::ISHLri;
    if ((!IsLeft && Opcode != ZGPU::ISHRri && Opcode != ZGPU::ASHRri) || !isPlainPair(Shift) ||
        Shift.getParent() != Product.getParent() ||
        P.getClass(Shift.getOperand(0).getReg()) != &ZGPU::FullRCRegClass)
      return false;
    const uint64_t Distance = Shift.getOperand(2).getImm();
    // A right shift may drop only zeros of the factor: 12 >> 2 gives 3, but 12 >> 3 would lose a
    // set bit. A negative distance becomes huge as an unsigned number and fails the first test,
    // which also keeps the shifts below in range.
    if (Distance >= 32 || (!IsLeft && Factor & maskTrailingOnes<uint64_t>(Distance)))
      return false;
    const uint64_t Shifted = IsLeft ? Factor << Distance : Factor >> Distance;
    // The new factor must fit in ten bits. 12 << 2 = 48 does, 300 << 2 = 1200 doesn't.
    if (!isUInt<10>(Shifted))
      return false;
    Shifts.push_back({&Shift, Shifted});
  }
  if (Shifts.empty())
    return false;
  if (Source.isVirtual())
    P.MRI.clearKillFlags(Source);
  // Each shift is replaced where it stands by a product of its own that defines the same register,
  // so later readers notice nothing. Product loses its last reader here and can go afterwards.
  for (auto [Shift, Shifted] : Shifts) {
    P.buildBefore(*Shift, ZGPU::UMULLri, Shift->getOperand(0).getReg())
        .addReg(Source)
        .addImm(Shifted)
        .addImm(ZGPUInstrInfo::getInstrModifiers(*Shift));
    P.erase(*Shift);
  }
  P.erase(Product);
  return true;
}

//===----------------------------------------------------------------------===//
// Results that are doubled or halved
//===----------------------------------------------------------------------===//

/// The modifiers of a sum, product or multiply-add whose result is negated.
static uint64_t negateResult(const MachineInstr &MI, uint64_t Mods) {
  const uint64_t Sign[] = {Mod::source(0).put(Negate), Mod::source(1).put(Negate),
                           Mod::source(2).put(Negate)};
  // -(a + b) is -a + -b, so both signs flip.
  if (isFamily(MI, ZGPU::Family::FADD))
    return Mods ^ Sign[0] ^ Sign[1];
  // A product changes its sign when exactly one factor does. A minus on source 0 is removed if
  // there is one, otherwise source 1 is flipped: -a * b becomes a * b, and a * b becomes a * -b. A
  // multiply-add must flip its addend as well.
  Mods ^= Mods & Sign[0] ? Sign[0] : Sign[1];
  return isFamily(MI, ZGPU::Family::FMUL) ? Mods : Mods ^ Sign[2];
}

bool scaleResult(Peephole &P, MachineInstr &Scale) {
  constexpr uint64_t OfResult = Mod::Saturate | Mod::SwapPrecision;
  if ((Scale.getOpcode() != ZGPU::FMULri && Scale.getOpcode() != ZGPU::HFMULri) ||
      !Scale.getOperand(2).isFPImm())
    return false;
  const APFloat &Factor = Scale.getOperand(2).getFPImm()->getValueAPF();
  const bool IsDouble = Factor.isExactlyValue(2.0);
  MachineInstr *Inner = P.getDefinition(Scale.getOperand(1));
  if ((!IsDouble && !Factor.isExactlyValue(0.5)) || !Inner ||
      !ZGPUInstrInfo::hasMul2Variant(Inner->getOpcode()) ||
      !P.MRI.hasOneNonDBGUse(Inner->getOperand(0).getReg()) ||
      Inner->getParent() != Scale.getParent())
    return false;
  const uint64_t ScaleMods = ZGPUInstrInfo::getInstrModifiers(Scale);
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(*Inner);
  // Inner may not saturate, because the order matters: 1.5 clamped to 1 and doubled is 2, while 3
  // clamped is 1. Scale may, since its result is the one that remains.
  if (Mods & OfResult || Mod::source(0).get(ScaleMods) ||
      (isClass(*Inner, ZGPU::ZIC_ALU3) && isInPreamble(*Scale.getParent())))
    return false;
  // A minus on the factor moves into Inner's sources: (a + b) * -2.0 becomes the doubled sum of -a
  // and -b.
  if (Mod::source(1).get(ScaleMods) & Negate)
    Mods = negateResult(*Inner, Mods);

  const unsigned Opcode = IsDouble ? ZGPUInstrInfo::getMUL2Opcode(Inner->getOpcode())
                                   : ZGPUInstrInfo::getDIV2Opcode(Inner->getOpcode());
  MachineInstrBuilder Scaled = P.buildBefore(Scale, Opcode, Scale.getOperand(0).getReg());
  // Operand 0 is the result and the last one holds the modifiers, which are written anew below.
  // Registers are added without their old flags, since they are now read at the place of Scale.
  for (unsigned I = 1, E = Inner->getNumExplicitOperands() - 1; I != E; ++I) {
    const MachineOperand &Source = Inner->getOperand(I);
    if (!Source.isReg()) {
      Scaled.add(Source);
      continue;
    }
    Scaled.addReg(Source.getReg());
    if (Source.getReg().isVirtual())
      P.MRI.clearKillFlags(Source.getReg());
  }
  // Inner has been checked to hold none of the result bits, so those of Scale can simply be added.
  Scaled.addImm(Mods | (ScaleMods & OfResult));
  P.erase(Scale);
  P.erase(*Inner);
  return true;
}

} // namespace zgpu
