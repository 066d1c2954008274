//===- Compares.cpp - Compares --------------------------------------------===//
//
// The hardware compares two sources under one of six conditions. With a NaN only "not
// equal" holds. The other predicates of the IR take more than one instruction:
//
//   ult, uge ...   the opposite ordered compare, inverted
//   one, ueq       the compare, and each operand against itself: x == x fails for a NaN
//   ord, uno       the operands against themselves
//
// A compare into a predicate register inverts its result by itself. 64-bit integers are
// compared by words.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/SymbolInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

// The number of an enumerator goes into the instruction as its condition operand, so the order
// here is part of the encoding. None is for predicates without a condition of their own, such as
// ord and uno, which are settled before emitMain() would ask for one.
enum Condition : unsigned { Less, LessEqual, Greater, GreaterEqual, Equal, NotEqual, None };

// First index into the table of getForms(), whose rows must keep this order. Equality can share
// the signed compares because equal bits are equal under either reading.
enum Family { Float, SignedOrEquality, Unsigned };

/// Immediate and register form.
struct CompareForms {
  unsigned ri, rr;
};

} // namespace

// Drops what a condition can't express: signedness, which getFamily() carries, and the outcome
// with a NaN, for which emitMain() asks isInverted() and isNaNCombined(). une needs neither, since
// "not equal" already holds with a NaN.
static Condition getCondition(CmpInst::Predicate Pred) {
  switch (Pred) {
  case CmpInst::FCMP_OEQ:
  case CmpInst::FCMP_UEQ:
  case CmpInst::ICMP_EQ:
    return Equal;
  case CmpInst::FCMP_OGT:
  case CmpInst::FCMP_UGT:
  case CmpInst::ICMP_UGT:
  case CmpInst::ICMP_SGT:
    return Greater;
  case CmpInst::FCMP_OGE:
  case CmpInst::FCMP_UGE:
  case CmpInst::ICMP_UGE:
  case CmpInst::ICMP_SGE:
    return GreaterEqual;
  case CmpInst::FCMP_OLT:
  case CmpInst::FCMP_ULT:
  case CmpInst::ICMP_ULT:
  case CmpInst::ICMP_SLT:
    return Less;
  case CmpInst::FCMP_OLE:
  case CmpInst::FCMP_ULE:
  case CmpInst::ICMP_ULE:
  case CmpInst::ICMP_SLE:
    return LessEqual;
  case CmpInst::FCMP_ONE:
  case CmpInst::FCMP_UNE:
  case CmpInst::ICMP_NE:
    return NotEqual;
  default:
    return None;
  }
}

/// BoolResult: true is 1; otherwise it has all bits.
static CompareForms getForms(Family F, bool Is32, bool BoolResult) {
  // Indexed by family, by 16 or 32 bits, and by the form of the result. An unsigned 32-bit compare
  // that gives a mask is Forms[2][1][0], the UCMPv32 pair. Bytes use the 16-bit rows.
  static constexpr CompareForms Forms[3][2][2] = {
      {{{ZGPU::FCMPv16ri, ZGPU::FCMPv16rr}, {ZGPU::FCMP16ri, ZGPU::FCMP16rr}},
       {{ZGPU::FCMPv32ri, ZGPU::FCMPv32rr}, {ZGPU::FCMP32ri, ZGPU::FCMP32rr}}},
      {{{ZGPU::ICMPv16ri, ZGPU::ICMPv16rr}, {ZGPU::ICMP16ri, ZGPU::ICMP16rr}},
       {{ZGPU::ICMPv32ri, ZGPU::ICMPv32rr}, {ZGPU::ICMP32ri, ZGPU::ICMP32rr}}},
      {{{ZGPU::UCMPv16ri, ZGPU::UCMPv16rr}, {ZGPU::UCMP16ri, ZGPU::UCMP16rr}},
       {{ZGPU::UCMPv32ri, ZGPU::UCMPv32rr}, {ZGPU::UCMP32ri, ZGPU::UCMP32rr}}}};
  return Forms[F][Is32][BoolResult];
}

// For these four the opposite ordered compare is false exactly when the predicate is true, NaNs
// included. ueq can't be done this way: its opposite, one, needs the check for NaNs itself.
static bool isInverted(CmpInst::Predicate Pred) {
  return Pred == CmpInst::FCMP_UGT || Pred == CmpInst::FCMP_UGE || Pred == CmpInst::FCMP_ULT ||
         Pred == CmpInst::FCMP_ULE;
}

/// Do the operands have to be compared with themselves?
static bool isNaNCombined(CmpInst::Predicate Pred) {
  // ord and uno consist of this check alone; one and ueq join it to a compare of the two operands.
  return Pred == CmpInst::FCMP_ONE || Pred == CmpInst::FCMP_ORD || Pred == CmpInst::FCMP_UNO ||
         Pred == CmpInst::FCMP_UEQ;
}

namespace {

/// Builds one compare of the IR.
class CompareBuilder {
public:
  // newReg() reads RC, and members are initialized in the order of their declaration, so Check and
  // Main have to stay declared after RC.
  CompareBuilder(ZGPUFastISel &S, const Instruction &I, CmpInst::Predicate Pred, Register Dst,
                 EVT VT, bool BoolResult)
      : S(S), I(I), Pred(Pred), Dst(Dst), VT(VT), BoolResult(BoolResult),
        IsPredicate(S.getRegClass(Dst) == &ZGPU::PredRCRegClass), RC(S.getRegClassForScalarVT(VT)),
        Mods(S.addUniformityFlags(I, S.getWriteMaskForVT(VT))), Check(newReg()), Main(newReg()) {}

  void run(const Value *LHS, const Value *RHS);

private:
  Register newReg() { return S.MRI.createVirtualRegister(RC); }
  bool is32() const { return VT == MVT::f32 || VT == MVT::i32; }
  // Equality counts as signed here, so bytes are sign-extended for it as well. Both sides must be
  // extended alike, or equal bytes would differ.
  Family getFamily() const {
    return CmpInst::isFPPredicate(Pred)                           ? Float
           : CmpInst::isSigned(Pred) || CmpInst::isEquality(Pred) ? SignedOrEquality
                                                                  : Unsigned;
  }
  // Belongs on the instruction that writes Dst and on no other: intermediate results lie in
  // ordinary registers even when Dst is a predicate.
  uint64_t getResultMods() const { return IsPredicate ? Mod::PredicateResult : 0; }
  uint64_t getHelperMods() const { return S.getUniformityOperandFlags(I); }

  void writeConstant(bool Truth);
  // Both try functions return false before they have emitted anything, so run() can still go on to
  // the register form.
  bool tryInteger(const ConstantInt &C, bool WasNullPointer, Register L);
  bool tryFloat(const ConstantFP &C, Register L);
  void compareRegisters(const Value *RHS, Register L, Register R);
  void compareWords(const Value *LHS, const Value *RHS);
  // Takes references because an operand in a constant register is replaced by its copy, which the
  // main compare then reads too.
  void checkOperands(Register &L, Register &R);
  Register extendByte(Register Reg);
  Register moveOutOfConstants(Register Reg, EVT MoveVT, const TargetRegisterClass *NewRC,
                              uint64_t MoveMods);
  void emitCompare(unsigned Opcode, Register To, Register A, const MachineOperand &B, Condition C,
                   uint64_t M);
  void emitMain(unsigned Opcode, Register L, const MachineOperand &R, uint64_t M);
  void emitCombine(Register To, Register A, Register B);

  ZGPUFastISel &S;
  const Instruction &I;
  const CmpInst::Predicate Pred;
  const Register Dst;
  const EVT VT;
  const bool BoolResult;
  const bool IsPredicate;
  const TargetRegisterClass *RC;
  const uint64_t Mods;
  const Register Check; ///< says whether the operands are numbers
  const Register Main;  ///< the compare that Check is combined with
};

} // namespace

static MachineOperand useReg(Register Reg) { return MachineOperand::CreateReg(Reg, false); }

void CompareBuilder::emitCompare(unsigned Opcode, Register To, Register A, const MachineOperand &B,
                                 Condition C, uint64_t M) {
  S.emit(Opcode, To).addReg(A).add(B).addImm(C).addImm(M);
}

/// The results of two compares: both must hold, or one of them.
void CompareBuilder::emitCombine(Register To, Register A, Register B) {
  // one and ord need all parts to hold, ueq and uno just one. Bitwise operations will do because
  // both inputs have the same form of true: 1 & 1 is 1, and -1 & -1 is -1.
  const bool All = Pred == CmpInst::FCMP_ONE || Pred == CmpInst::FCMP_ORD;
  unsigned Opcode =
      VT == MVT::f32 ? (All ? ZGPU::ANDrr : ZGPU::ORrr) : (All ? ZGPU::HANDrr : ZGPU::HORrr);
  S.buildInstr(Opcode, To, A, B, getHelperMods() | (To == Dst ? getResultMods() : 0));
}

/// The compare itself, with what its predicate needs around it.
void CompareBuilder::emitMain(unsigned Opcode, Register L, const MachineOperand &R, uint64_t M) {
  // Check must have been written by now; tryFloat() and compareRegisters() see to that before they
  // come here. Main gets no result modifier, because the combination writes Dst.
  if (isNaNCombined(Pred)) {
    emitCompare(Opcode, Main, L, R, getCondition(Pred), M);
    return emitCombine(Dst, Main, Check);
  }
  M |= getResultMods();
  if (!isInverted(Pred))
    return emitCompare(Opcode, Dst, L, R, getCondition(Pred), M);

  // ult becomes oge, for example. For 1.0 ult NaN, oge fails and its inversion is true, as ult
  // demands; a plain Less would say false.
  Condition Opposite = getCondition(CmpInst::getInversePredicate(Pred));
  // On a compare into a predicate this bit inverts the result, which saves the NOT below.
  if (IsPredicate)
    return emitCompare(Opcode, Dst, L, R, Opposite, M | Mod::Saturate);
  // NOT turns a mask into the opposite mask, and that is final. Where true is 1 it leaves upper
  // bits set: 1 becomes 0xFFFFFFFE, which the AND with 1 makes 0, and 0 becomes all bits and then
  // 1.
  Register Holds = newReg(), Inverted = newReg();
  const bool Is32 = VT.getSizeInBits() == 32;
  emitCompare(Opcode, Holds, L, R, Opposite, M);
  S.buildInstr_r(Is32 ? ZGPU::NOTr : ZGPU::HNOTr, BoolResult ? Inverted : Dst, Holds, 0);
  if (BoolResult)
    S.buildInstr(Is32 ? ZGPU::ANDri : ZGPU::HANDri, Dst, Inverted, Source::imm(1), 0);
}

void CompareBuilder::writeConstant(bool Truth) {
  const int64_t Value = !Truth ? 0 : BoolResult ? 1 : -1;
  if (!IsPredicate) {
    bool IsFull = S.getRegClass(Dst) == &ZGPU::FullRCRegClass;
    S.emit(IsFull ? ZGPU::IMOVri : ZGPU::HIMOVri, Dst).addImm(Value).addImm(Mod::ComponentX);
    return;
  }
  // A predicate gets its value by a copy from a half register, where it is 0 or 1 whatever
  // BoolResult says.
  Register Half = S.emitInst_r(ZGPU::HIMOVri, &ZGPU::HalfRCRegClass, Source::imm(Truth));
  S.copyRegister(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Dst, Half);
}

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

bool CompareBuilder::tryInteger(const ConstantInt &C, bool WasNullPointer, Register L) {
  // Immediates have to fit in this many bits. A wider number is refused and ends up in a register.
  constexpr unsigned ImmBits = 10;
  const Family F = getFamily();
  if (F == Float || !fitsImmBits(C.getValue(), ImmBits, isSignedImmUser(I)))
    return false;
  // A single bit is read as unsigned, since a sign-extended i1 true would be -1. For a byte the
  // sign matters: in an equality compare 200 becomes -56, which matches the left operand, as run()
  // has sign-extended that too.
  const bool IsSigned = F == SignedOrEquality && C.getBitWidth() > 1;
  int64_t Imm = IsSigned ? C.getSExtValue() : C.getZExtValue();
  if (WasNullPointer) {
    // In kernels, address 0 of local and private memory is an ordinary one.
    const Type *Ty = I.getOperand(1)->getType();
    // Null is -1 in these two spaces, so the 0 that run() put in its place has to change. The type
    // comes from the instruction because the operand passed in is an integer by now.
    if (Ty->isPointerTy() && (S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) &&
        (Ty->getPointerAddressSpace() == 0 || Ty->getPointerAddressSpace() == 3))
      Imm = -1;
  }
  S.moveToGPR(L, VT);
  emitMain(getForms(F, is32(), BoolResult).ri, L, MachineOperand::CreateImm(Imm), Mods);
  return true;
}

bool CompareBuilder::tryFloat(const ConstantFP &C, Register L) {
  const bool Is32 = VT.getSizeInBits() == 32;
  // run() has already settled a NaN constant, so C is a number and the answer depends on L alone:
  // ord x, 2.0 is x == x. The value of C plays no part, so it needn't be a legal immediate either.
  if (Pred == CmpInst::FCMP_ORD || Pred == CmpInst::FCMP_UNO) {
    S.moveToGPR(L, VT);
    emitCompare(getForms(Float, Is32, BoolResult).rr, Dst, L, useReg(L),
                Pred == CmpInst::FCMP_ORD ? Equal : NotEqual, Mods | getResultMods());
    return true;
  }
  if (getFamily() != Float || !S.TLI.isFPImmLegal(C.getValueAPF(), VT))
    return false;
  // Instructions take the magnitude; the sign becomes a modifier.
  const ConstantFP *Magnitude = &C;
  uint64_t M = Mods;
  // -2.0 is written as 2.0 with Negate on the second source. -0.0 counts as negative too and
  // becomes a negated 0.0.
  if (C.isNegative()) {
    Magnitude = ConstantFP::get(S.Context, abs(C.getValueAPF()));
    M |= Mod::source(1).put(Negate);
  }
  S.moveToGPR(L, VT);
  // L alone is checked, because C is a number. For ueq x, 1.0 this writes Check = (x != x), and
  // emitMain() joins it by OR to Main = (x == 1.0). It has to come first, since emitMain() reads
  // Check.
  if (isNaNCombined(Pred))
    emitCompare(getForms(Float, is32(), BoolResult).rr, Check, L, useReg(L),
                Pred == CmpInst::FCMP_ONE ? Equal : NotEqual, getHelperMods());
  emitMain(getForms(Float, is32(), BoolResult).ri, L, MachineOperand::CreateFPImm(Magnitude), M);
  return true;
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

Register CompareBuilder::extendByte(Register Reg) {
  // Bytes go through the 16-bit compares, so a signed compare needs the sign spread first: 0x80
  // has to count as -128 and not as 128.
  return S.emitInst_rr(ZGPU::CVTr, S.getRegClassForScalarVT(VT), Reg, Source::imm(SignExtendByte),
                       Mods);
}

// Gives back Reg itself if that is no constant register. Callers must go on with the result and
// not with what they passed in.
Register CompareBuilder::moveOutOfConstants(Register Reg, EVT MoveVT,
                                            const TargetRegisterClass *NewRC, uint64_t MoveMods) {
  if (!S.TRI.isConstRegisterClass(S.getRegClass(Reg)))
    return Reg;
  return S.emitInst_r(S.TII.getMoveOpcodeForVT(MoveVT), NewRC, Reg, MoveMods);
}

// Accepts null. A symbol without an initializer, or with anything but a scalar floating-point
// literal, gives false.
static bool holdsNaN(const Value *Symbol) {
  auto *G = dyn_cast_or_null<GlobalVariable>(Symbol);
  auto *Literal = G && G->hasInitializer() ? dyn_cast<ConstantFP>(G->getInitializer()) : nullptr;
  return Literal && Literal->isNaN();
}

/// Compares the operands with themselves. What comes from a literal's register is a number, unless
/// the literal is none.
void CompareBuilder::checkOperands(Register &L, Register &R) {
  // A self compare with Equal says "is a number", with NotEqual "is a NaN". emitCombine() joins
  // the first kind by AND and the second by OR.
  const bool Ordered = Pred == CmpInst::FCMP_ONE || Pred == CmpInst::FCMP_ORD;
  const bool IsWhole = Pred == CmpInst::FCMP_ORD || Pred == CmpInst::FCMP_UNO;
  // For ord and uno the check is the whole answer and goes straight to Dst. For the others
  // emitMain() still has to combine it.
  const Register Target = IsWhole ? Dst : Check;
  // Tells whether the self compare can be left out: the register has a symbol of category 0 that
  // holds no NaN.
  auto IsUniform = [&](Register Reg) {
    ZGPUSymbolRegInfo Symbol;
    return S.ZTM.Symbols.getSymbolRegByVReg(Reg, Symbol) && Symbol.category == 0 &&
           !holdsNaN(Symbol.value);
  };
  // x == x reads its register as both sources, and no more than one source may be a constant
  // register, hence the copy.
  auto CheckOne = [&](Register &Reg, Register To) {
    Reg = moveOutOfConstants(Reg, VT, RC, getHelperMods());
    emitCompare(getForms(Float, is32(), BoolResult).rr, To, Reg, useReg(Reg),
                Ordered ? Equal : NotEqual, getHelperMods() | (To == Dst ? getResultMods() : 0));
  };

  // A single check writes Target directly; two are joined there. If both could be left out, R is
  // compared all the same, so that Target is written on every path.
  const bool SkipL = IsUniform(L), SkipR = IsUniform(R);
  const Register LHolds = newReg(), RHolds = newReg();
  if (!SkipL)
    CheckOne(L, SkipR ? Target : LHolds);
  if (SkipR && !SkipL)
    return;
  CheckOne(R, SkipL ? Target : RHolds);
  if (!SkipL)
    emitCombine(Target, LHolds, RHolds);
}

void CompareBuilder::compareRegisters(const Value *RHS, Register L, Register R) {
  const Family F = getFamily();
  // L has had the same extension in run().
  if (F == SignedOrEquality && S.getLegalVT(RHS->getType()) == MVT::i8)
    R = extendByte(R);
  // Has to precede the main compare, which reads Check and the registers that checkOperands() may
  // have replaced.
  if (isNaNCombined(Pred)) {
    checkOperands(L, R);
    if (Pred == CmpInst::FCMP_ORD || Pred == CmpInst::FCMP_UNO)
      return;
  }
  // Only one source may be a constant register.
  if (S.TRI.isConstRegisterClass(S.getRegClass(L)))
    R = moveOutOfConstants(R, S.getLegalVT(RHS->getType()),
                           is32() ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass, 0);
  emitMain(getForms(F, is32(), BoolResult).rr, L, useReg(R), Mods);
}

/// The high words decide, and the low ones when those are equal.
void CompareBuilder::compareWords(const Value *LHS, const Value *RHS) {
  // A 64-bit value lies in two registers in a row, the low word first. The forms for 32 bits are
  // asked for outright below, since is32() is false for i64.
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  Register L = S.getRegForValue(LHS), R = S.getRegForValue(RHS);
  S.moveToGPR(L, VT);
  S.moveToGPR(R, VT);
  auto Compare = [&](Family F, Condition C, unsigned Word) {
    Register Holds = S.MRI.createVirtualRegister(Full);
    emitCompare(getForms(F, true, BoolResult).rr, Holds, L + Word, useReg(R + Word), C, 1);
    return Holds;
  };
  const Condition C = getCondition(Pred);
  // Two values are equal if both words are, and differ if either word does.
  if (C == Equal || C == NotEqual) {
    Register Low = Compare(SignedOrEquality, C, 0), High = Compare(SignedOrEquality, C, 1);
    return S.buildInstr(C == Equal ? ZGPU::ANDrr : ZGPU::ORrr, Dst, Low, High, 1 | getResultMods());
  }
  // Equal high words are covered by Same, so the compare of the high words is strict even for <=
  // and >=.
  const Condition Strict = C == Less || C == LessEqual ? Less : Greater;
  // The sign is in the high word, so the low words are compared unsigned whatever the predicate.
  // Take 0x1_80000000 sle 0x1_00000005: Low is false, Same is true and High is false, which gives
  // false. A signed compare would take the low word 0x80000000 for a negative number and say true.
  Register Low = Compare(Unsigned, C, 0), Same = Compare(SignedOrEquality, Equal, 1);
  Register High = Compare(getFamily(), Strict, 1);
  Register LowDecides = S.emitInst_rr(ZGPU::ANDrr, Full, Low, Same);
  S.buildInstr(ZGPU::ORrr, Dst, LowDecides, High, 1 | getResultMods());
}

// Cases with a fixed outcome come first, then 64-bit integers, then an immediate on the right, and
// last two registers. Later steps rely on this order: tryFloat() takes for granted that its
// constant is no NaN.
void CompareBuilder::run(const Value *LHS, const Value *RHS) {
  auto *Number = dyn_cast<ConstantFP>(RHS);
  const bool AgainstNaN = Number && Number->isNaN();
  if (Pred == CmpInst::FCMP_FALSE || (AgainstNaN && CmpInst::isOrdered(Pred)))
    return writeConstant(false);
  if (Pred == CmpInst::FCMP_TRUE || (AgainstNaN && CmpInst::isUnordered(Pred)))
    return writeConstant(true);
  // Leaves before immediates are tried, so a 64-bit constant, null included, is compared from
  // registers.
  if (VT == MVT::i64)
    return compareWords(LHS, RHS);

  Register L = S.getRegForValue(LHS);
  emitConvert(S, VT, L);
  if (VT == MVT::i8 && getFamily() == SignedOrEquality)
    L = extendByte(L);

  // The pointer type is lost once RHS is the integer 0. tryInteger() has to know, because null may
  // be another number there.
  const bool IsNull = isa<ConstantPointerNull>(RHS);
  if (IsNull)
    RHS = ConstantInt::get(S.DL.getIntPtrType(RHS->getType()), 0);
  if (auto *C = dyn_cast<ConstantInt>(RHS))
    if (tryInteger(*C, IsNull, L))
      return;
  if (Number && tryFloat(*Number, L))
    return;

  // Asked for this late so that a constant that went in as an immediate isn't put into a register
  // as well.
  Register R = S.getRegForValue(RHS);
  emitConvert(S, VT, R);
  compareRegisters(RHS, L, R);
}

bool emitCompare(ZGPUFastISel &S, const Instruction &I, CmpInst::Predicate Pred, Register Dst,
                 const Value *LHS, const Value *RHS, EVT VT, bool BoolResult) {
  if (VT != MVT::i1 && VT != MVT::i8 && VT != MVT::i16 && VT != MVT::i32 && VT != MVT::i64 &&
      VT != MVT::f16 && VT != MVT::f32)
    assert(false && "Unsupported type in compare \n");
  if (isa<Constant>(LHS) && !isa<Constant>(RHS)) { // only the second operand may be a number
    // Swapping the sides mirrors the predicate and doesn't invert it: 5 < x becomes x > 5. Two
    // constants stay as they are, and the left one goes into a register.
    std::swap(LHS, RHS);
    Pred = CmpInst::getSwappedPredicate(Pred);
  }
  CompareBuilder(S, I, Pred, Dst, VT, BoolResult).run(LHS, RHS);
  return true;
}

void emitConvertedCompare(ZGPUFastISel &S, const Instruction &I, CmpInst::Predicate Pred,
                          Register Dst, const Value *LHS, const Value *RHS, bool BoolResult) {
  const EVT VT = S.getLegalVT(LHS->getType());
  const TargetRegisterClass *OpRC = S.getRegClassForScalarVT(getRegComponentVT(VT)),
                            *DstRC = S.getRegClass(Dst);
  // A compare writes a register as wide as its operands, or as one word of them for i64, and Dst
  // may be of another class. Byte operands suit a half Dst because they use the 16-bit forms.
  const bool Fits = OpRC == DstRC || DstRC == &ZGPU::PredRCRegClass ||
                    (OpRC == &ZGPU::ByteRCRegClass && DstRC == &ZGPU::HalfRCRegClass);
  Register Result = Fits ? Dst : S.MRI.createVirtualRegister(OpRC);
  emitCompare(S, I, Pred, Result, LHS, RHS, VT, BoolResult);
  // An i32 compare for a half Dst is narrowed. A 16-bit one for a full Dst is sign-extended, which
  // keeps both forms of true: 1 stays 1, and 0xFFFF becomes 0xFFFFFFFF.
  if (!Fits)
    S.emit(ZGPU::CVTr, Dst)
        .addReg(Result)
        .addImm(OpRC == &ZGPU::FullRCRegClass ? IntToShort : SignExtendShort)
        .addImm(S.addUniformityFlags(I, 0));
}

bool selectCmp(ZGPUFastISel &S, const Instruction &I) {
  // Selects may have taken the compare into themselves.
  if (!useCountDiffers(S, I, /*CountAll=*/false))
    return true;
  const Value *Op0 = I.getOperand(0), *Op1 = I.getOperand(1);
  assert(Op0 && Op1);
  // Without a register for the result the compare is reported as not selected, and nothing has
  // been emitted.
  Register Dst = S.getRegForValue(&I);
  if (!Dst)
    return false;
  emitConvertedCompare(S, I, cast<CmpInst>(I).getPredicate(), Dst, Op0, Op1, /*BoolResult=*/true);
  return true;
}

} // namespace zgpu
