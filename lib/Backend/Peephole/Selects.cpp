//===- Selects.cpp - Selects without a compare of their own ---------------===//
//
//   foldCmpIntoSel
//     %1:fullrc = ICMP32ri %0, 0, !=             %2:fullrc = BSELECTrrr %3, %0, %4
//     %2:fullrc = BSELECTrrr %3, %1, %4     =>
//
//     %1:fullrc = ICMP32ri %0, 0, <              %2:fullrc = ISELECTrrr %4, %0, %3
//     %2:fullrc = BSELECTrrr %3, %1, %4     =>
//
//     %1:fullrc = ICMP32rr %0, %5, <             %1:fullrc = ICMPv32rr %0, %5, <
//     %2:fullrc = BSELECTrrr %3, %1, 0      =>   %2:fullrc = ANDrr %3, %1
//
//   dropEqualSelect
//     %2:fullrc = BSELECTrrr %0, %1, %0     =>   readers of %2 read %0
//
//   selectTruthAsLogic
//     %2:fullrc = BSELECTrrr %0, %0, %1     =>   %2:fullrc = ORrr %0, %1
//     %2:fullrc = BSELECTrrr %0, %1, %1     =>   %2:fullrc = ANDrr %0, %1
//
// A bitwise select asks whether its condition is 0, the others ask for its sign. A vector compare
// gives a mask.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/Description/Comparisons.h"

using namespace llvm;

namespace zgpu {

namespace {

/// What the selects become that read a comparison with 0.
struct NewSelect {
  unsigned Opcode = 0;
  bool IsSwapped = false;
};

} // namespace

static bool isBitwiseSelect(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::BSELECTrrr || MI.getOpcode() == ZGPU::HBSELECTrrr;
}

static bool isFloatCompare(const MachineInstr &MI) {
  return isFamily(MI, ZGPU::Family::FCMP16, ZGPU::Family::FCMP32);
}

/// Modifiers of the two values that a select chooses from.
static constexpr uint64_t ValueModifiers = Mod::source(0).mask() | Mod::source(2).mask();

/// Opcode 0 when the selects must stay as they are.
static NewSelect getSelForZeroCmp(const Peephole &P, const MachineInstr &Compare, bool IsHalf) {
  const MachineOperand &Number = Compare.getOperand(2);
  const bool IsFloat = isFloatCompare(Compare);
  const bool IsSigned = isFamily(Compare, ZGPU::Family::ICMP16, ZGPU::Family::ICMP32);
  if (!(IsFloat || IsSigned || isFamily(Compare, ZGPU::Family::UCMP16, ZGPU::Family::UCMP32)) ||
      ZGPU::getForm(Compare.getOpcode()) != "ri" ||
      !(IsFloat ? Number.isFPImm() && Number.getFPImm()->isZero()
                : Number.isImm() && !Number.getImm()))
    return {};
  const int64_t Mode = Compare.getOperand(3).getImm();
  if (IsFloat)
    return Mode == Comparison::GreaterEqual
               ? NewSelect{IsHalf ? ZGPU::HFSELECTrrr : ZGPU::FSELECTrrr, false}
               : NewSelect{};
  if (Mode == Comparison::Equal || Mode == Comparison::NotEqual)
    return {IsHalf ? ZGPU::HBSELECTrrr : ZGPU::BSELECTrrr, Mode == Comparison::Equal};
  return IsSigned && (Mode == Comparison::Less || Mode == Comparison::GreaterEqual)
             ? NewSelect{IsHalf ? ZGPU::HISELECTrrr : ZGPU::ISELECTrrr, Mode == Comparison::Less}
             : NewSelect{};
}

/// The compare reads the other precision than the selects. Then the value is computed in theirs,
/// when it fits and nobody else reads it.
static bool computeInOtherPrecision(Peephole &P, MachineInstr &Compare, bool IsHalf) {
  constexpr unsigned HalfBits = 16;
  const Register Value = Compare.getOperand(1).getReg(), Mask = Compare.getOperand(0).getReg();
  MachineInstr *Definition = P.getDefinition(Value);
  if (!Definition || !ZGPUInstrInfo::isVectorizableOpcode(*Definition) ||
      ZGPUInstrInfo::getInstrModifiers(*Definition) & Mod::SwapPrecision ||
      !P.MRI.hasOneNonDBGUse(Value) || !P.isFree(Value) || !P.isFree(Mask))
    return false;
  const unsigned Type = ZGPUInstrInfo::getResultDataType(*Definition);
  if (Type < ZGPU::U16 || Type > ZGPU::S32 ||
      P.Values.get(Value).getActiveBits() > (IsHalf ? HalfBits : 2 * HalfBits))
    return false;
  Definition->getOperand(0).setReg(Mask);
  ZGPUInstrInfo::setInstrModifiers(*Definition, ZGPUInstrInfo::getInstrModifiers(*Definition) |
                                                    Mod::SwapPrecision);
  return true;
}

/// The compared value itself is the condition, which must be as wide as the select.
static bool readComparedValue(Peephole &P, MachineInstr &Compare,
                              ArrayRef<MachineInstr *> Selects) {
  const bool IsHalf = Selects.front()->getOpcode() == ZGPU::HBSELECTrrr;
  const NewSelect New = getSelForZeroCmp(P, Compare, IsHalf);
  if (!New.Opcode)
    return false;
  Register Value = Compare.getOperand(1).getReg();
  const bool IsOther = ZGPUInstrInfo::isHalfPrecisionOpcode(Compare.getOpcode()) != IsHalf;
  if (P.isShared(Value) || (IsOther && isFloatCompare(Compare)))
    return false;
  // Values that change places take their modifiers along, and those of floats mean something else.
  const bool IsTyped = New.Opcode != Selects.front()->getOpcode();
  if (IsTyped && any_of(Selects, [](const MachineInstr *Select) {
        return ZGPUInstrInfo::getInstrModifiers(*Select) & ValueModifiers;
      }))
    return false;
  if (IsOther) {
    if (IsTyped || !computeInOtherPrecision(P, Compare, IsHalf))
      return false;
    Value = Compare.getOperand(0).getReg();
  }
  for (MachineInstr *Select : Selects) {
    Select->setDesc(P.ZII.get(New.Opcode));
    P.setSource(Select->getOperand(2), Value);
    if (!New.IsSwapped)
      continue;
    MachineOperand &A = Select->getOperand(1), &B = Select->getOperand(3);
    const Register Old = A.getReg();
    P.setSource(A, B.getReg());
    P.setSource(B, Old);
    const unsigned ModA = ZGPUInstrInfo::getSrcModifier(*Select, 0),
                   ModB = ZGPUInstrInfo::getSrcModifier(*Select, 2);
    ZGPUInstrInfo::setSrcModifier(*Select, 0, ModB);
    ZGPUInstrInfo::setSrcModifier(*Select, 2, ModA);
  }
  P.erase(Compare);
  return true;
}

/// The select becomes A or B, or A and B.
static void replaceByLogic(Peephole &P, MachineInstr &Select, bool IsOr, Register A, Register B) {
  const bool IsHalf = Select.getOpcode() == ZGPU::HBSELECTrrr;
  P.buildBefore(Select,
                IsOr ? (IsHalf ? ZGPU::HORrr : ZGPU::ORrr) : (IsHalf ? ZGPU::HANDrr : ZGPU::ANDrr),
                Select.getOperand(0).getReg())
      .addReg(A)
      .addReg(B)
      .addImm(Mod::ComponentX);
  P.MRI.clearKillFlags(A);
  P.MRI.clearKillFlags(B);
  P.erase(Select);
}

/// All ones or something is a bitwise or, something or 0 a bitwise and.
static bool foldConstSelectToLogic(Peephole &P, MachineInstr &Compare, MachineInstr &Select) {
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Select);
  const unsigned Opcode = ZGPUInstrInfo::getVectorCompareOpcode(Compare.getOpcode());
  if (ZGPUInstrInfo::getInstrModifiers(Compare) & Mod::SwapPrecision ||
      Mods & ~(Mod::Components.mask() | Mod::Uniformity.mask()) || Opcode == Compare.getOpcode() ||
      !Select.getOperand(1).isReg() || !Select.getOperand(3).isReg())
    return false;
  const ValueBits A = P.Values.get(Select.getOperand(1).getReg()),
                  B = P.Values.get(Select.getOperand(3).getReg());
  const bool IsOr = A.Known.isAllOnes();
  if (!IsOr && !B.Known.isZero())
    return false;
  MachineOperand &Constant = Select.getOperand(IsOr ? 1 : 3),
                 &Value = Select.getOperand(IsOr ? 3 : 1);
  const Register Mask = Compare.getOperand(0).getReg(), Kept = Value.getReg(),
                 Unread = Constant.getReg();
  replaceByLogic(P, Select, IsOr, Kept, Mask);
  Compare.setDesc(P.ZII.get(Opcode));
  P.eraseUnread(Unread);
  return true;
}

bool foldCmpIntoSel(Peephole &P, MachineInstr &Compare) {
  constexpr uint64_t Forbidden = Mod::source(0).mask() | Mod::source(1).mask() | Mod::Saturate;
  if (!isClass(Compare, ZGPU::ZIC_ALU2) || !ZGPUInstrInfo::isScalarCompare(Compare) ||
      ZGPUInstrInfo::getInstrModifiers(Compare) & Forbidden)
    return false;
  const Register Result = Compare.getOperand(0).getReg();
  SmallVector<MachineInstr *, 4> Selects;
  for (MachineOperand &Use : P.MRI.use_nodbg_operands(Result)) {
    MachineInstr &Reader = *Use.getParent();
    if (!isBitwiseSelect(Reader) || Reader.getOperandNo(&Use) != 2 ||
        (!Selects.empty() && Selects.front()->getOpcode() != Reader.getOpcode()))
      return false;
    Selects.push_back(&Reader);
  }
  return !Selects.empty() &&
         (readComparedValue(P, Compare, Selects) ||
          (Selects.size() == 1 && foldConstSelectToLogic(P, Compare, *Selects.front())));
}

/// Two values are one when their copies have gone.
bool dropEqualSelect(Peephole &P, MachineInstr &Select) {
  if (!ZGPUInstrInfo::isSelectInstruction(Select) || !hasNoModifiers(Select))
    return false;
  const MachineOperand &A = Select.getOperand(1), &Condition = Select.getOperand(2),
                       &B = Select.getOperand(3);
  if (!A.isReg() || !B.isReg() || !Condition.isReg() || A.getReg() != B.getReg())
    return false;
  const Register Value = A.getReg(), Unread = Condition.getReg();
  P.forward(Select, Value);
  if (Unread != Value)
    P.eraseUnread(Unread);
  return true;
}

/// a ? a : b is a or b, a ? b : a is a and b. Branches can take such logic apart.
bool selectTruthAsLogic(Peephole &P, MachineInstr &Select) {
  if (!isBitwiseSelect(Select) || !hasNoModifiers(Select))
    return false;
  const Register A = Select.getOperand(1).getReg(), Condition = Select.getOperand(2).getReg(),
                 B = Select.getOperand(3).getReg();
  const bool IsOr = A == Condition;
  if (!(IsOr || B == Condition) || any_of(ArrayRef<Register>{A, B}, [&](Register Reg) {
        return !Reg.isVirtual() || P.isShared(Reg) || !P.Values.get(Reg).isTruthValue();
      }))
    return false;
  replaceByLogic(P, Select, IsOr, A, B);
  return true;
}

} // namespace zgpu
