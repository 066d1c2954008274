//===- Negations.cpp - Signs become modifiers -----------------------------===//
//
//   foldAbsNegMove
//     %1:fullfrc = FABSNEGr %0, -|x|      %2:fullfrc = FADDrr -|%0|, %3
//     %2:fullfrc = FADDrr %1, %3     =>
//
//   foldShiftAmountNegation; amounts count modulo 32
//     %1:fullrc = ISUBir 32, %0           %2:fullrc = ISHLrr %3, -%0
//     %2:fullrc = ISHLrr %3, %1      =>
//
//   foldAccumulatorNegation
//     %1:fullrc = ISUBir 0, %0            %2:fullrc = DP4ACCrrr %3, %4, -%0
//     %2:fullrc = DP4ACCrrr %3, %4, %1  =>
//
//   foldCompareIntoVectorCompare; a compare gives 0 or 1, a vector compare 0 or -1
//     %1:fullrc = ICMP32rr %0, %3, ==     %2:fullrc = ICMPv32rr %0, %3, !=
//     %2:fullrc = IADDri %1, -1      =>
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Target/Description/ArithmeticRules.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Signs of floats
//===----------------------------------------------------------------------===//

/// What Outer does with the result of Inner, in one.
static unsigned combine(unsigned Outer, unsigned Inner) {
  // An outer absolute value hides whatever sign the inner value had, so Outer stays as it is, its
  // own Negate included. Otherwise the signs cancel or add up bit by bit: for -(-|x|), Negate ^
  // (Negate | Absolute) leaves Absolute, which is |x|.
  return Outer & Absolute ? Outer : Outer ^ Inner;
}

/// Does the instruction treat the source as the float that it is? A bitwise select has no type: on
/// most chips a sign is that of a float there.
static bool readsFloat(const MachineInstr &MI, const MachineInstr &Move) {
  if (isClass(MI, ZGPU::ZIC_EFU))
    return true;
  // For a bitwise select the precision must match that of the move, since the sign bit sits
  // elsewhere in a half than in a full float. Chips with the workaround take no modifiers here at
  // all.
  if (isFamily(MI, ZGPU::Family::BSELECT, ZGPU::Family::BFSELECT, ZGPU::Family::HBSELECT,
               ZGPU::Family::HBFSELECT))
    return ZGPUInstrInfo::isHalfPrecisionOpcode(MI.getOpcode()) ==
               ZGPUInstrInfo::isHalfPrecisionOpcode(Move.getOpcode()) &&
           !getTargetFeatures().getWorkarounds().has(Workaround::NoModifiersOnBitwiseSelect);
  return (isClass(MI, ZGPU::ZIC_ALU2) || isClass(MI, ZGPU::ZIC_ALU3)) &&
         ZGPUInstrInfo::getMovNumComponents(MI.getOpcode()) ==
             ZGPUInstrInfo::getMovNumComponents(Move.getOpcode());
}

// Works reader by reader: one that can't take the modifier keeps reading the move, which goes only
// when nobody reads it any more.
bool foldAbsNegMove(Peephole &P, MachineInstr &Move) {
  // Only the modifiers of source 0 are carried over to the readers. Any other modifier that
  // changes the value would be lost with the move, so it stops the fold.
  if ((Move.getOpcode() != ZGPU::FABSNEGr && Move.getOpcode() != ZGPU::HFABSNEGr) ||
      ZGPUInstrInfo::getInstrModifiers(Move) &
          ~(Mod::Components.mask() | Mod::Uniformity.mask() | Mod::source(0).mask()))
    return false;
  const Register Result = Move.getOperand(0).getReg(), Source = Move.getOperand(1).getReg();
  // The readers are to read Source in place of Result, so both must be of one precision.
  if (!Result.isVirtual() || !Source.isVirtual() ||
      !ZGPURegisterInfo::isGeneralPurposeRegisterClass(P.getClass(Result)) ||
      !ZGPURegisterInfo::haveSamePrecision(P.getClass(Result), P.getClass(Source)))
    return false;
  NewSource New;
  New.IsConstant = getConstant(P, Move.getOperand(1));
  // A constant is exempt from this test, but must pass getFoldableSrcSlot at each reader instead.
  if (!New.IsConstant && P.isShared(Source))
    return false;
  const unsigned Inner = ZGPUInstrInfo::getSrcModifier(Move, 0);
  // All checks come before the first change, so a reader for which this returns false is left
  // untouched.
  return P.changeReaders(Result, [&](MachineOperand &Use) {
    MachineInstr &MI = *Use.getParent();
    const unsigned OpNum = MI.getOperandNo(&Use);
    if (!readsFloat(MI, Move))
      return false;
    // Modifiers are numbered by source, not by operand. With one destination, the described
    // operand with index 2 is source slot 1.
    unsigned Slot = ZGPUInstrInfo::getTDOprndIndexOfOperand(MI.getOpcode(), OpNum) -
                    ZGPUInstrInfo::getNumISADstOpds(MI.getOpcode());
    // The reader's own modifier is applied last, so it is the outer one.
    const unsigned Modifier = combine(ZGPUInstrInfo::getSrcModifier(MI, Slot), Inner);
    if (New.IsConstant) {
      const Optional<SourceSlot> Place = getFoldableSrcSlot(P, MI, OpNum, New);
      // Slot and Modifier were worked out for the present order of sources, so a place that needs
      // a swap is refused.
      if (!Place || Place->SwapTo)
        return false;
    }
    // A modifier holds for the whole slot. Where a slot spans several registers, the sign would
    // also hit those that didn't come through the move.
    if (Modifier & ~getAllowedMods(MI, Slot) || ZGPUInstrInfo::getSrcOprnd(MI, Slot).size() != 1)
      return false;
    P.setSource(Use, Source);
    ZGPUInstrInfo::setSrcModifier(MI, Slot, Modifier);
    return true;
  }) && P.eraseWhenUnread(Move);
}

//===----------------------------------------------------------------------===//
// Signs of integers
//===----------------------------------------------------------------------===//

/// What is subtracted from a multiple of Modulus; null when the operand is no such difference.
static const MachineOperand *getSubtrahend(const Peephole &P, const MachineOperand &Source,
                                           unsigned Modulus) {
  const MachineInstr *Difference = P.getDefinition(Source);
  // A multiple of the modulus vanishes: with 32 and x = 5, 32 - 5 is 27, and -5 modulo 32 is 27
  // too. A modifier on the difference would make it something other than number minus register, so
  // there must be none.
  return Difference && ZGPUInstrInfo::isIntSub(*Difference) &&
                 ZGPU::getForm(Difference->getOpcode()) == "ir" && hasNoModifiers(*Difference) &&
                 Difference->getOperand(1).isImm() && Difference->getOperand(2).isReg() &&
                 Difference->getOperand(1).getImm() % Modulus == 0
             ? &Difference->getOperand(2)
             : nullptr;
}

bool foldShiftAmountNegation(Peephole &P, MachineInstr &Shift) {
  const bool HasThree = isClass(Shift, ZGPU::ZIC_ALU3);
  if (!(HasThree ? ZGPUInstrInfo::isALU3ShiftGroupOp(Shift, /*WithoutAND=*/true)
                 : isClass(Shift, ZGPU::ZIC_ALU2) && ZGPUInstrInfo::isShiftInstruction(Shift)))
    return false;
  // The amount is source 0 of the three-source shifts and source 1 of the two-source ones.
  const unsigned Slot = !HasThree;
  const ZGPUTDOprnd Place = ZGPUInstrInfo::getSrcOprnd(Shift, Slot);
  // Negate is set outright below, not combined, so the slot must have no modifier yet.
  if (Place.size() != 1 || ZGPUInstrInfo::getSrcModifier(Shift, Slot))
    return false;
  MachineOperand *Amount = &Shift.getOperand(Place.First);
  // Looks through a chain move and changes its source instead; the sign still goes on the shift.
  // The shift must be the move's only reader, as any other would suddenly get %0 instead of 32 -
  // %0.
  if (MachineInstr *Move = P.getDefinition(*Amount);
      Move && P.getChainMoveDst(*Move) && P.MRI.hasOneNonDBGUse(Amount->getReg()))
    Amount = &Move->getOperand(1);
  const bool IsHalf = ZGPUInstrInfo::isHalfPrecisionOpcode(Shift.getOpcode());
  const MachineOperand *Source = getSubtrahend(P, *Amount, IsHalf ? 16 : 32);
  // The operand may become a shared register only where it was one before.
  if (!Source || (P.isShared(Source->getReg()) && !P.isShared(Amount->getReg())))
    return false;
  // Kept because setSource overwrites the operand. The difference may go only after that, since
  // Source points into it.
  const Register Old = Amount->getReg();
  P.setSource(*Amount, Source->getReg());
  ZGPUInstrInfo::setSrcModifier(Shift, Slot, Negate);
  P.eraseUnread(Old);
  return true;
}

bool foldAccumulatorNegation(Peephole &P, MachineInstr &Product) {
  if (!ZGPUInstrInfo::isDP2ACCrrForm(Product) && !ZGPUInstrInfo::isDP4ACCrrForm(Product))
    return false;
  constexpr unsigned Slot = 2;
  MachineOperand &Sum = Product.getOperand(ZGPUInstrInfo::getSrcOprnd(Product, Slot).First);
  const MachineInstr *Difference = P.getDefinition(Sum);
  // Modulus 1 lets every number pass. The sum doesn't wrap as a shift amount does, so the next
  // test insists on 0.
  const MachineOperand *Source = getSubtrahend(P, Sum, 1);
  if (!Source || Difference->getOperand(1).getImm() || P.isShared(Source->getReg()))
    return false;
  const Register Old = Sum.getReg();
  P.setSource(Sum, Source->getReg());
  // Toggled, not set: where the sum was already negated, -(0 - x) is x and the sign disappears.
  ZGPUInstrInfo::setSrcModifier(Product, Slot,
                                ZGPUInstrInfo::getSrcModifier(Product, Slot) ^ Negate);
  P.eraseUnread(Old);
  return true;
}

//===----------------------------------------------------------------------===//
// Masks
//===----------------------------------------------------------------------===//

/// How an instruction makes a mask from a truth value.
enum class MaskKind { None, Same, Inverted };

/// 0 - x and -x are the mask, x - 1 is that of the opposite.
static MaskKind getMaskKind(const MachineInstr &MI) {
  // Without a modifier operand all bits count as set, which ends in None on either path below.
  const uint64_t Mods =
      ZGPUInstrInfo::hasInstrModifiers(MI) ? ZGPUInstrInfo::getInstrModifiers(MI) : ~0ull;
  const uint64_t Others = Mods & ~(Mod::Components.mask() | Mod::Uniformity.mask());
  if (isFamily(MI, ZGPU::Family::IABSNEG, ZGPU::Family::HIABSNEG))
    return Others == Mod::source(0).put(Negate) && MI.getOperand(1).isReg() ? MaskKind::Same
                                                                            : MaskKind::None;
  const StringRef Form = ZGPU::getForm(MI.getOpcode());
  if (Others || (Form != "ir" && Form != "ri"))
    return MaskKind::None;
  // The number comes first in the "ir" form and second in "ri".
  const MachineOperand &Source = MI.getOperand(Form == "ir" ? 1 : 2);
  if (!Source.isImm()) // an address
    return MaskKind::None;
  const int64_t Number = Source.getImm();
  // For truth values 0 and 1, 0 - x gives 0 and -1, the mask itself, while x - 1 gives -1 and 0,
  // the mask of the opposite.
  if (ZGPUInstrInfo::isIntSub(MI))
    return Form == "ir" && Number == 0   ? MaskKind::Same
           : Form == "ri" && Number == 1 ? MaskKind::Inverted
                                         : MaskKind::None;
  // Addition commutes, so -1 may stand on either side.
  return ZGPUInstrInfo::isIntAdd(MI) && Number == -1 ? MaskKind::Inverted : MaskKind::None;
}

bool foldCompareIntoVectorCompare(Peephole &P, MachineInstr &Compare) {
  if (!isClass(Compare, ZGPU::ZIC_ALU2) || !ZGPUInstrInfo::isScalarCompare(Compare))
    return false;
  const Register Result = Compare.getOperand(0).getReg();
  const unsigned Opcode = ZGPUInstrInfo::getVectorCompareOpcode(Compare.getOpcode());
  // The compare will no longer give 0 or 1, so the instruction that makes the mask must be its
  // only reader. An unchanged opcode means that there is no vector compare to turn into.
  if (!Result.isVirtual() || !P.MRI.hasOneNonDBGUse(Result) || Opcode == Compare.getOpcode())
    return false;
  MachineInstr *User = &*P.MRI.use_instr_nodbg_begin(Result);
  const MaskKind Kind = getMaskKind(*User);
  if (Kind == MaskKind::None)
    return false;
  constexpr unsigned FirstEquality = 4;
  const unsigned ModeOperand = Compare.getNumExplicitOperands() - 2;
  unsigned Mode = Compare.getOperand(ModeOperand).getImm();
  // (x == y) - 1 is 0 for equal values and -1 for others, which is what a vector compare gives for
  // x != y.
  if (Kind == MaskKind::Inverted) {
    const bool IsFloat =
        isFamily(Compare, ZGPU::Family::FCMP16, ZGPU::Family::FCMP32); // both are false for a NaN
    // With a NaN both x < y and x >= y are false, so neither is the opposite of the other.
    // Equality has no such gap: == is false and != is true.
    if (IsFloat && Mode < FirstEquality)
      return false;
    Mode = invertCmpMode(Mode);
  }
  const Register Mask = User->getOperand(0).getReg();
  const TargetRegisterClass *MaskRC = P.getClass(Mask);
  // The upper half of an unsigned difference that was short would be set.
  if (!Mask.isVirtual() || !ZGPURegisterInfo::haveSamePrecision(MaskRC, P.getClass(Result)))
    return false;
  const bool IsHalf = ZGPUInstrInfo::isHalfPrecisionOpcode(Compare.getOpcode());
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Compare) & ~Mod::SwapPrecision;
  // Worked out anew from the mask's class: a half compare with a full mask, or a full one with a
  // half mask, needs the bit; equal precisions don't.
  if (IsHalf == ZGPURegisterInfo::isFullPrecisionRegisterClass(MaskRC))
    Mods |= Mod::SwapPrecision;
  // Where the mask was: the compare's sources may live on, but the result has its place there.
  P.erase(*User);
  Compare.setDesc(P.ZII.get(Opcode));
  Compare.getOperand(ModeOperand).setImm(Mode);
  // The compare now defines the register of the erased instruction, so the mask's readers stay as
  // they are.
  Compare.getOperand(0).setReg(Mask);
  ZGPUInstrInfo::setInstrModifiers(Compare, Mods);
  return true;
}

} // namespace zgpu
