//===- Branches.cpp - Predicates come from where a truth is found out -----===//
//
//   foldTwoOperandBRA
//     %1:fullrc = FCMP32rr %0, %3, <             %5:predrc = FCMP32rr %0, %3, <
//     %2:fullrc = FCMP32rr %0, %4, <             %6:predrc = FCMP32rr %0, %4, <
//     %5:predrc = ANDrr %1, %2              =>   BRAA %5, %6, %bb.1
//     BRANCH %5, %bb.1
//
//   foldLogicCompare
//     %1:fullrc = ANDrr %0, %3                   %2:predrc = ANDrr %0, %3
//     %2:predrc = ICMP32ri %1, 0, !=        =>
//
//     %1:fullrc = ORrr %0, %3                    %2:predrc = ANDrr ~%0, %3
//     %2:predrc = ICMP32rr %1, %0, !=       =>
//
//   convertToConstBranch, when the driver asks for it
//     %1:predrc = ICMP32ri %0, 3, ==             BRAC 0, 15, 64, 3, equal, %0, %bb.1
//     BRANCH %1, %bb.1                      =>
//
// Between an operation and its reader lie three cycles, and six in front of a branch.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"

using namespace llvm;

namespace zgpu {

static constexpr uint64_t IsInverted = Mod::Saturate; ///< of compares and logic

//===----------------------------------------------------------------------===//
// Branches on two predicates
//===----------------------------------------------------------------------===//

namespace {

/// What computes a condition, and whether the opposite is meant.
struct Producer {
  MachineInstr *MI = nullptr;
  bool IsNegated = false;
};

} // namespace

/// A half that is cut out of a full result says nothing of the upper bits, which a predicate would
/// see.
static bool canWritePredicate(const MachineInstr &MI) {
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  switch (MI.getOpcode()) {
  case ZGPU::XORri:
  case ZGPU::XORrr:
  case ZGPU::ORri:
  case ZGPU::ORrr:
  case ZGPU::ANDri:
  case ZGPU::ANDrr:
    return !(Mods & (IsInverted | Mod::SwapPrecision));
  case ZGPU::UCMP16ri:
  case ZGPU::UCMP16rr:
  case ZGPU::UCMP32ri:
  case ZGPU::UCMP32rr:
  case ZGPU::ICMP16ri:
  case ZGPU::ICMP16rr:
  case ZGPU::ICMP32ri:
  case ZGPU::ICMP32rr:
  case ZGPU::FCMP16ri:
  case ZGPU::FCMP16rr:
  case ZGPU::FCMP32ri:
  case ZGPU::FCMP32rr:
  case ZGPU::HXORri:
  case ZGPU::HXORrr:
  case ZGPU::HORri:
  case ZGPU::HORrr:
  case ZGPU::HANDri:
  case ZGPU::HANDrr:
    return !(Mods & IsInverted);
  default:
    return false;
  }
}

static bool isComplement(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::NOTr || MI.getOpcode() == ZGPU::HNOTr;
}

/// The complement of a truth value, without its upper bits: `and(not(x), 1)`. Returns what stands
/// for the complement, if nobody else reads it.
static MachineInstr *findMaskedComplement(Peephole &P, const MachineInstr &MI) {
  if ((MI.getOpcode() != ZGPU::ANDri && MI.getOpcode() != ZGPU::HANDri) || !hasNoModifiers(MI) ||
      !MI.getOperand(1).isReg() || !MI.getOperand(2).isImm() || MI.getOperand(2).getImm() != 1)
    return nullptr;
  MachineInstr *Not = P.getDefinition(MI.getOperand(1));
  return Not && isComplement(*Not) && P.MRI.hasOneNonDBGUse(Not->getOperand(0).getReg()) ? Not
                                                                                         : nullptr;
}

/// Follows moves of a truth value that nobody else reads, and one complement.
static Producer findProducer(Peephole &P, const MachineOperand &Condition, bool IsComplement) {
  Producer Found{P.getDefinition(Condition), IsComplement};
  for (bool IsFirst = true; Found.MI; IsFirst = false) {
    if (!P.MRI.hasOneNonDBGUse(Found.MI->getOperand(0).getReg()))
      return {};
    if (MachineInstr *Not = IsFirst ? findMaskedComplement(P, *Found.MI) : nullptr)
      Found.MI = Not;
    MachineInstr &MI = *Found.MI;
    if (canWritePredicate(MI) && !ZGPUInstrInfo::isByteMaskAnd(MI))
      return Found;
    const bool IsNot = isComplement(MI);
    if (!((IsNot && IsFirst) || MI.isCopy() || ZGPUInstrInfo::isByteMaskAnd(MI) ||
          ZGPUInstrInfo::isIntegerMove(MI)) ||
        !hasNoModifiers(MI) || !MI.getOperand(1).isReg() ||
        !P.Values.get(MI.getOperand(1).getReg()).isTruthValue())
      return {};
    Found.IsNegated ^= IsNot;
    Found.MI = P.getDefinition(MI.getOperand(1));
  }
  return Found;
}

/// A result in other registers, or as 16 bits, becomes a truth.
static void writePredicate(Peephole &P, MachineInstr &MI, Register Predicate) {
  MI.getOperand(0).setReg(Predicate);
  ZGPUInstrInfo::setInstrModifiers(
      MI, (ZGPUInstrInfo::getInstrModifiers(MI) & ~Mod::SwapPrecision) | Mod::PredicateResult);
}

bool foldTwoOperandBRA(Peephole &P, MachineInstr &Branch) {
  if (Branch.getOpcode() != ZGPU::BRANCH)
    return false;
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Branch);
  MachineInstr *Logic = P.getDefinition(Branch.getOperand(0));
  if (!Logic || !P.MRI.hasOneNonDBGUse(Branch.getOperand(0).getReg()) || Mods & IsInverted ||
      ZGPUInstrInfo::getInstrModifiers(*Logic) & IsInverted)
    return false;
  const bool IsAnd = Logic->getOpcode() == ZGPU::ANDrr || Logic->getOpcode() == ZGPU::HANDrr;
  if (!IsAnd && Logic->getOpcode() != ZGPU::ORrr && Logic->getOpcode() != ZGPU::HORrr)
    return false;
  Producer Sources[2];
  for (unsigned I : {0, 1}) {
    Sources[I] = findProducer(P, Logic->getOperand(I + 1),
                              ZGPUInstrInfo::getSrcModifier(*Logic, I) == Negate);
    // Predicates are few, so they don't live from block to block.
    if (!Sources[I].MI || Sources[I].MI->getParent() != Branch.getParent())
      return false;
  }
  // The complement of 0 or 1 has many bits. Only a truth value on the other side takes them away.
  // And two numbers may have no bit in common.
  const unsigned NumNegated = Sources[0].IsNegated + Sources[1].IsNegated;
  if (Sources[0].MI == Sources[1].MI || NumNegated > IsAnd ||
      (IsAnd && any_of(Sources, [&](const Producer &Source) {
         return !P.Values.get(Source.MI->getOperand(0).getReg()).isTruthValue();
       })))
    return false;
  // Not (a and b) is (not a) or (not b).
  const bool IsOpposite = Mod::source(0).get(Mods) == Negate;
  uint64_t NewMods = Mods & ~(Mod::source(0).mask() | Mod::source(1).mask());
  Register Predicates[2];
  for (unsigned I : {0, 1}) {
    Predicates[I] = P.MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
    const Register Old = Logic->getOperand(I + 1).getReg();
    writePredicate(P, *Sources[I].MI, Predicates[I]);
    NewMods = Mod::source(I).with(NewMods, Sources[I].IsNegated != IsOpposite ? Negate : 0);
    // Moves between the producer and here have lost their source.
    for (MachineInstr *Move = P.getDefinition(Old); Move;) {
      MachineInstr *Next = P.getDefinition(Move->getOperand(1));
      P.erase(*Move);
      Move = Next;
    }
  }
  P.build(*Branch.getParent(), Branch.getIterator(), Branch.getDebugLoc(),
          IsAnd != IsOpposite ? ZGPU::BRAA : ZGPU::BRAO)
      .addReg(Predicates[0])
      .addReg(Predicates[1])
      .add(Branch.getOperand(1))
      .addImm(NewMods);
  P.erase(Branch);
  P.erase(*Logic);
  return true;
}

//===----------------------------------------------------------------------===//
// Compares of logic
//===----------------------------------------------------------------------===//

static bool isLogic(const MachineInstr &MI) {
  return isFamily(MI, ZGPU::Family::AND, ZGPU::Family::HAND, ZGPU::Family::OR, ZGPU::Family::HOR,
                  ZGPU::Family::XOR, ZGPU::Family::HXOR);
}

/// The register or number that moves lead to. A uniform register ends the way: there, all fibers
/// get the value of one.
static const MachineOperand &followMoveChain(const Peephole &P, const MachineOperand &Start,
                                             bool IsOnlyReader) {
  const MachineOperand *Op = &Start;
  while (Op->isReg() && Op->getReg().isVirtual() &&
         (!IsOnlyReader || P.MRI.hasOneNonDBGUse(Op->getReg()))) {
    const MachineInstr *Move = P.getDefinition(*Op);
    if (!Move ||
        !(isPlainCopy(*Move) || Move->isMoveImmediate() || Move->getOpcode() == ZGPU::IMOVri ||
          Move->getOpcode() == ZGPU::HIMOVri) ||
        !hasNoModifiers(*Move) || ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Op->getReg())) ||
        (Move->getOperand(1).isReg() &&
         (ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Move->getOperand(1).getReg())) ||
          !ZGPURegisterInfo::haveSamePrecision(P.getClass(Op->getReg()),
                                               P.getClass(Move->getOperand(1).getReg())))))
      break;
    Op = &Move->getOperand(1);
  }
  return *Op;
}

static bool isSameValue(const MachineOperand &A, const MachineOperand &B) {
  return (A.isReg() && B.isReg() && A.getReg().isVirtual() && A.getReg() == B.getReg()) ||
         (A.isImm() && B.isImm() && A.getImm() == B.getImm());
}

/// Is the result of the logic in Left unlike Right? Then it can say so itself.
static bool retargetLogic(Peephole &P, const MachineInstr &Compare, const MachineOperand &Left,
                          const MachineOperand &Right, bool IsUnlike) {
  MachineInstr *Logic = P.getDefinition(Left);
  if (!Logic || !isLogic(*Logic) || Logic->getParent() != Compare.getParent() ||
      !P.MRI.hasOneNonDBGUse(Left.getReg()) || Logic->getNumExplicitOperands() != 4 ||
      ZGPUInstrInfo::getInstrModifiers(*Logic) & (IsInverted | Mod::SwapPrecision))
    return false;
  const MachineOperand &Other = followMoveChain(P, Right, /*IsOnlyReader=*/false);
  if (!Other.isImm() || Other.getImm()) {
    const bool IsOr = isFamily(*Logic, ZGPU::Family::OR, ZGPU::Family::HOR);
    if (!IsOr && !isFamily(*Logic, ZGPU::Family::AND, ZGPU::Family::HAND))
      return false;
    int Match = -1;
    for (unsigned I : {1, 0})
      if (isSameValue(followMoveChain(P, Logic->getOperand(I + 1), false), Other) &&
          !ZGPUInstrInfo::getSrcModifier(*Logic, I))
        Match = I;
    if (Match < 0)
      return false;
    // (a & b) != a is (a & ~b) != 0, and (a | b) != a is (~a & b) != 0.
    const unsigned Complemented = IsOr ? Match : !Match;
    if (IsOr)
      Logic->setDesc(P.ZII.get(ZGPU::getOpcode(
          isFamily(*Logic, ZGPU::Family::OR) ? ZGPU::Family::AND : ZGPU::Family::HAND,
          ZGPU::getForm(Logic->getOpcode()))));
    ZGPUInstrInfo::setSrcModifier(*Logic, Complemented,
                                  ZGPUInstrInfo::getSrcModifier(*Logic, Complemented) ^ Negate);
  }
  writePredicate(P, *Logic, Compare.getOperand(0).getReg());
  if (!IsUnlike)
    ZGPUInstrInfo::setInstrModifiers(*Logic, ZGPUInstrInfo::getInstrModifiers(*Logic) | IsInverted);
  return true;
}

bool foldLogicCompare(Peephole &P, MachineInstr &Compare) {
  if (!isFamily(Compare, ZGPU::Family::ICMP16, ZGPU::Family::ICMP32, ZGPU::Family::ICMPv16,
                ZGPU::Family::ICMPv32, ZGPU::Family::UCMP16, ZGPU::Family::UCMP32,
                ZGPU::Family::UCMPv16, ZGPU::Family::UCMPv32) ||
      Compare.getNumExplicitOperands() != 5 ||
      !ZGPURegisterInfo::isPredRegisterClass(P.getClass(Compare.getOperand(0).getReg())))
    return false;
  const int64_t Mode = Compare.getOperand(3).getImm();
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Compare);
  if ((Mode != Comparison::Equal && Mode != Comparison::NotEqual) || Mod::source(0).get(Mods) ||
      Mod::source(1).get(Mods))
    return false;
  const bool IsUnlike = (Mode == Comparison::NotEqual) != bool(Mods & IsInverted);
  const MachineOperand &Left = followMoveChain(P, Compare.getOperand(1), true),
                       &Right = followMoveChain(P, Compare.getOperand(2), true);
  if (!retargetLogic(P, Compare, Left, Right, IsUnlike) &&
      !retargetLogic(P, Compare, Right, Left, IsUnlike))
    return false;
  const Register Unread[] = {
      Compare.getOperand(1).isReg() ? Compare.getOperand(1).getReg() : Register(),
      Compare.getOperand(2).isReg() ? Compare.getOperand(2).getReg() : Register()};
  P.erase(Compare);
  for (Register Reg : Unread)
    P.eraseUnread(Reg);
  return true;
}

//===----------------------------------------------------------------------===//
// Branches on constants
//===----------------------------------------------------------------------===//

namespace {

/// Where a constant of the driver lies.
struct ConstantPlace {
  Register Reg;
  unsigned Buffer, Offset; ///< in bytes
};

} // namespace

constexpr unsigned WordBytes = 4;

/// Symbols of constant buffers say in elements 3 and 4 of their vector where they lie.
static Optional<ConstantPlace> getSymbolPlace(const Peephole &P, const MachineInstr &Symbol,
                                              Register Reg) {
  constexpr unsigned BufferElement = 3, OffsetElement = 4, GlobalOperand = 5;
  const auto *Variable = dyn_cast<GlobalVariable>(Symbol.getOperand(GlobalOperand).getGlobal());
  ZGPUSymbolRegInfo Record;
  if (!Variable || !Variable->isConstant() || !Variable->hasInitializer() ||
      !P.TM.Symbols.getSymbolRegByValue(Variable, Record))
    return None;
  auto GetElement = [&](unsigned I) -> Optional<unsigned> {
    const Constant *Element = Variable->getInitializer()->getAggregateElement(I);
    if (const auto *Int = dyn_cast_or_null<ConstantInt>(Element))
      return Int->getZExtValue();
    if (const auto *Float = dyn_cast_or_null<ConstantFP>(Element))
      return unsigned(Float->getValueAPF().convertToDouble());
    return None;
  };
  const Optional<unsigned> Buffer = GetElement(BufferElement), Offset = GetElement(OffsetElement);
  if (!Buffer || !Offset || Reg < Record.vreg)
    return None;
  return ConstantPlace{Reg, *Buffer, *Offset + WordBytes * (Reg - Record.vreg)};
}

/// What a load from a constant buffer puts into Reg. Others than these take the buffer from a heap.
static Optional<ConstantPlace> getLoadPlace(const MachineInstr &Load, Register Reg) {
  constexpr unsigned ComponentOperand = 4, RowOperand = 5, BufferOperand = 6, HeapOperand = 8,
                     ModeOperand = 9, RowWords = 4;
  if (Load.getOperand(HeapOperand).getImm() || Load.getOperand(ModeOperand).getImm())
    return None;
  const unsigned Component =
      Load.getOperand(ComponentOperand).getImm() + Load.findRegisterDefOperandIdx(Reg);
  return ConstantPlace{Reg, unsigned(Load.getOperand(BufferOperand).getImm()),
                       WordBytes *
                           (RowWords * unsigned(Load.getOperand(RowOperand).getImm()) + Component)};
}

/// Follows moves that keep all bits.
static Optional<ConstantPlace> findConstantPlace(const Peephole &P, const MachineOperand &Value) {
  constexpr unsigned MostBuffers = 16;
  const MachineOperand *Op = &Value;
  const MachineInstr *MI = P.getDefinition(*Op);
  while (MI && isPlainCopy(*MI) && hasNoModifiers(*MI)) {
    Op = &MI->getOperand(1);
    MI = P.getDefinition(*Op);
  }
  Optional<ConstantPlace> Place;
  if (MI && MI->getOpcode() == ZGPU::IFAKEMOV4ri)
    Place = getSymbolPlace(P, *MI, Op->getReg());
  else if (MI && MI->getOpcode() == ZGPU::LDCAii)
    Place = getLoadPlace(*MI, Op->getReg());
  return Place && Place->Buffer < MostBuffers ? Place : None;
}

/// What the driver compares: it knows one code for each condition and type.
static unsigned getBracCondCode(unsigned Mode, const MachineInstr &Compare) {
  constexpr unsigned FirstEquality = 4, Equalities = 16, Orders = 20;
  const unsigned Type = ZGPUInstrInfo::getMovNumComponents(Compare.getOpcode());
  const bool IsFloat = Type == ZGPU::F32;
  if (Mode >= FirstEquality)
    return Equalities + 2 * (Mode - FirstEquality) + IsFloat;
  return Orders + 3 * Mode + (IsFloat ? 2 : 1); // unsigned ones come first
}

namespace {

struct DriverCondition {
  ConstantPlace Place;
  uint32_t Number;
  unsigned Code;
};

} // namespace

/// Bit N of a named constant.
static Optional<DriverCondition> getBitCondition(const Peephole &P, const MachineInstr &Test,
                                                 bool IsInverted) {
  constexpr unsigned NamedConstants = 14, IsSet = 0, IsClear = 1;
  const MachineOperand &Bit = Test.getOperand(2);
  const Optional<uint32_t> Number = Bit.isImm()   ? Optional<uint32_t>(Bit.getImm())
                                    : Bit.isReg() ? P.getIntConstOfReg(Bit.getReg())
                                                  : None;
  const Optional<ConstantPlace> Place = findConstantPlace(P, Test.getOperand(1));
  if (!Number || !Place || Place->Buffer != NamedConstants)
    return None;
  return DriverCondition{*Place, *Number, IsInverted ? IsClear : IsSet};
}

static Optional<DriverCondition> getCompareCondition(const Peephole &P, const MachineInstr &Compare,
                                                     bool IsInverted) {
  constexpr unsigned NamedConstants = 14, DefaultBuffer = 15, FirstEquality = 4;
  const uint64_t Modifiers = Mod::source(0).mask() | Mod::source(1).mask() | Mod::Saturate;
  const MachineOperand &Right = Compare.getOperand(2);
  const bool IsFloat = isFamily(Compare, ZGPU::Family::FCMP32);
  if (ZGPUInstrInfo::getInstrModifiers(Compare) & Modifiers ||
      Compare.getNumExplicitOperands() != 5)
    return None;
  const Optional<uint32_t> Number =
      Right.isFPImm()
          ? Optional<uint32_t>(Right.getFPImm()->getValueAPF().bitcastToAPInt().getZExtValue())
      : Right.isImm() ? Optional<uint32_t>(Right.getImm())
      : IsFloat       ? P.getFloatConstOfReg(Right.getReg())
                      : P.getIntConstOfReg(Right.getReg());
  const Optional<ConstantPlace> Place = findConstantPlace(P, Compare.getOperand(1));
  unsigned Mode = Compare.getOperand(3).getImm();
  if (!Number || !Place || Place->Buffer == NamedConstants ||
      !(Place->Buffer == DefaultBuffer ? P.Options.EnableDefaultUBOBrac
                                       : P.Options.EnableUserUBOBrac))
    return None;
  if (IsInverted) {
    if (IsFloat && Mode < FirstEquality) // both are false for a NaN
      return None;
    Mode = invertCmpMode(Mode);
  }
  return DriverCondition{*Place, *Number, getBracCondCode(Mode, Compare)};
}

/// The driver decides such branches before the shader runs. It has a bit for each.
bool convertToConstBranch(Peephole &P) {
  constexpr unsigned MostBranches = 32;
  unsigned Count = 0;
  for (MachineBasicBlock &MBB : P.MF)
    for (MachineInstr &Branch : make_early_inc_range(MBB)) {
      if (Branch.getOpcode() != ZGPU::BRANCH || Count == MostBranches)
        continue;
      const MachineInstr *Condition = P.getDefinition(Branch.getOperand(0));
      const unsigned Modifier = ZGPUInstrInfo::getSrcModifier(Branch, 0);
      if (!Condition || Modifier > Negate)
        continue;
      Optional<DriverCondition> Found;
      if (isFamily(*Condition, ZGPU::Family::GETBIT)) {
        if (P.Options.EnableNamedConstBrac && Condition->getNumExplicitOperands() == 4)
          Found = getBitCondition(P, *Condition, Modifier == Negate);
      } else if (isFamily(*Condition, ZGPU::Family::ICMP32, ZGPU::Family::FCMP32)) {
        Found = getCompareCondition(P, *Condition, Modifier == Negate);
      }
      if (!Found)
        continue;
      P.build(MBB, Branch.getIterator(), Branch.getDebugLoc(), ZGPU::BRAC)
          .addImm(Count++)
          .addImm(Found->Place.Buffer)
          .addImm(Found->Place.Offset)
          .addImm(Found->Number)
          .addImm(Found->Code)
          .addReg(Found->Place.Reg)
          .add(Branch.getOperand(1))
          .addImm(Mod::ComponentX);
      const Register Unread = Branch.getOperand(0).getReg();
      P.erase(Branch);
      P.eraseUnread(Unread);
    }
  P.TM.Facts.ConstBranchCount = std::max(P.TM.Facts.ConstBranchCount, Count);
  return Count;
}

} // namespace zgpu
