//===- Arithmetic.cpp - Intrinsics that are one instruction ---------------===//
//
// Tables say which opcode an intrinsic has for 16 and for 32 bits. What needs more
// than an opcode (a predicate as result, a mode as operand) has a function of its own.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

namespace {

// emitUnary reads these rows by position of the fields, so 16 bits come before 32 in each row. The
// type of the result picks the column: f32 takes Full, f16 takes Half or, with Mod::SwapPrecision,
// HalfConverted. A HalfConverted of 0 means that Half serves in both cases.
struct UnaryRow {
  unsigned ID;
  // When set, emitUnary passes the source through enforceEFUArgument before it builds the
  // instruction.
  bool IsTranscendental;
  unsigned Half, Full;
  unsigned HalfConverted = 0; ///< for a result of 32 bits, where that makes a difference
};

// The modifiers are added to those of the call, so one pair of opcodes can serve a clamped sum as
// well as a shifted one. An empty Half means that there is no form for 16 bits, and emitBinary
// asserts if a call asks for it.
struct BinaryRow {
  unsigned ID;
  BinaryOpcodes Half, Full;
  uint64_t Modifiers = 0;
};

} // namespace

// The order of rows is free because findRow searches by ID, but an ID must stand here only once:
// the first match wins. An intrinsic listed here never reaches the second table or the switch in
// ZGPUHandleALUIntrinsic.
static constexpr UnaryRow UnaryRows[] = {
    {Intrinsic::cos, true, ZGPU::HCOSr, ZGPU::FCOSr},
    {Intrinsic::sin, true, ZGPU::HSINr, ZGPU::FSINr},
    {Intrinsic::sqrt, true, ZGPU::HSQRTr, ZGPU::FSQRTr},
    {Intrinsic::exp2, true, ZGPU::HEXP2Hr, ZGPU::FEXP2r, ZGPU::HEXP2r},
    {Intrinsic::log2, true, ZGPU::HLOG2Hr, ZGPU::FLOG2r, ZGPU::HLOG2r},
    {Intrinsic::zgpu_rcp, true, ZGPU::HRCPr, ZGPU::FRCPr},
    {Intrinsic::zgpu_rsq, true, ZGPU::HRSQHr, ZGPU::FRSQr, ZGPU::HRSQr},
    {Intrinsic::zgpu_fceil, false, ZGPU::HFCEILr, ZGPU::FCEILr},
    {Intrinsic::zgpu_floor, false, ZGPU::HFLOORr, ZGPU::FLOORr},
    {Intrinsic::zgpu_trunc, false, ZGPU::HFTRUNCr, ZGPU::FTRUNCr},
    {Intrinsic::zgpu_sign, false, ZGPU::HFSGNr, ZGPU::FSGNr},
};

// A short name that keeps each row on one line. It is undefined again right behind the table.
#define OPCODES ZGPU_BINARY_OPCODES
// The width of the result picks the column. For example sadd_sat on i16 becomes HIADD with
// Mod::Saturate, and on i32 IADD with the same modifier. Signed and unsigned variants need rows of
// their own, as the type in the IR doesn't tell them apart.
static constexpr BinaryRow BinaryRows[] = {
    {Intrinsic::zgpu_iadd_sat, OPCODES(HIADD), OPCODES(IADD), Mod::Saturate},
    {Intrinsic::zgpu_iadd_shr, OPCODES(HIADD), OPCODES(IADD), Mod::ShiftRight},
    {Intrinsic::zgpu_isub_sat, OPCODES(HISUB), OPCODES(ISUB), Mod::Saturate},
    {Intrinsic::zgpu_isub_shr, OPCODES(HISUB), OPCODES(ISUB), Mod::ShiftRight},
    {Intrinsic::zgpu_uadd_sat, OPCODES(HUADD), OPCODES(UADD), Mod::Saturate},
    {Intrinsic::zgpu_uadd_shr, OPCODES(HUADD), OPCODES(UADD), Mod::ShiftRight},
    {Intrinsic::zgpu_usub_sat, OPCODES(HUSUB), OPCODES(USUB), Mod::Saturate},
    {Intrinsic::zgpu_usub_shr, OPCODES(HUSUB), OPCODES(USUB), Mod::ShiftRight},
    {Intrinsic::zgpu_imax, OPCODES(HIMAX), OPCODES(IMAX)},
    {Intrinsic::zgpu_imin, OPCODES(HIMIN), OPCODES(IMIN)},
    {Intrinsic::zgpu_umax, OPCODES(HUMAX), OPCODES(UMAX)},
    {Intrinsic::zgpu_umin, OPCODES(HUMIN), OPCODES(UMIN)},
    {Intrinsic::zgpu_max, OPCODES(HFMAX), OPCODES(FMAX)},
    {Intrinsic::zgpu_min, OPCODES(HFMIN), OPCODES(FMIN)},
    {Intrinsic::zgpu_mul16, {}, OPCODES(IMUL16)},
    {Intrinsic::zgpu_umul16, {}, OPCODES(UMUL16)},
    {Intrinsic::zgpu_umull16, {}, OPCODES(UMULL)},

    // Forms that LLVM's own optimisers prefer.
    {Intrinsic::sadd_sat, OPCODES(HIADD), OPCODES(IADD), Mod::Saturate},
    {Intrinsic::ssub_sat, OPCODES(HISUB), OPCODES(ISUB), Mod::Saturate},
    {Intrinsic::uadd_sat, OPCODES(HUADD), OPCODES(UADD), Mod::Saturate},
    {Intrinsic::usub_sat, OPCODES(HUSUB), OPCODES(USUB), Mod::Saturate},
    {Intrinsic::smax, OPCODES(HIMAX), OPCODES(IMAX)},
    {Intrinsic::smin, OPCODES(HIMIN), OPCODES(IMIN)},
    {Intrinsic::umax, OPCODES(HUMAX), OPCODES(UMAX)},
    {Intrinsic::umin, OPCODES(HUMIN), OPCODES(UMIN)},
    {Intrinsic::maxnum, OPCODES(HFMAX), OPCODES(FMAX)},
    {Intrinsic::minnum, OPCODES(HFMIN), OPCODES(FMIN)},
};
#undef OPCODES

// A linear search. The result points into a static table, so it stays valid after the call.
template <typename Row, size_t N> static const Row *findRow(const Row (&Rows)[N], unsigned ID) {
  const Row *It = find_if(Rows, [&](const Row &R) { return R.ID == ID; });
  // The end of the table becomes null, so that the caller can test the row in its condition and go
  // on to the next table.
  return It == std::end(Rows) ? nullptr : It;
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

/// Widens a byte, of which instructions know nothing.
static Register getSource(ZGPUFastISel &S, const CallInst &Call, unsigned Operand) {
  // The register comes first in its own class, which may be one of constants. Callers that can't
  // read those move it afterwards.
  Register Reg = S.getRegForValue(Call.getArgOperand(Operand));
  // The first argument speaks for all operands: its type is asked, whichever operand is wanted.
  if (!Call.getArgOperand(0)->getType()->isIntegerTy(8))
    return Reg;
  // The sign is kept, so the byte 0xFF becomes 0xFFFF and 0x7F becomes 0x007F. The result is a new
  // half register, and the register of the value itself stays as it was.
  return S.emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Reg, Source::imm(SignExtendByte), 0);
}

/// Two sources, of which only one may be a constant register.
static std::pair<Register, Register> getSourcePair(ZGPUFastISel &S, const CallInst &Call) {
  // Both sources are widened before their classes are compared, because a widened byte is no
  // longer in a constant register.
  Register A = getSource(S, Call, 0), B = getSource(S, Call, 1);
  const TargetRegisterClass *RC = S.getRegClass(B);
  // Only B is copied, and only if A is constant too; a single constant stays where it is. The copy
  // keeps the width: a full constant goes to a full register, any other to a half one.
  if (S.TRI.isConstRegisterClass(S.getRegClass(A)) && S.TRI.isConstRegisterClass(RC))
    B = S.emitInst_r(S.TII.getMoveOpcodeForRegClass(RC),
                     RC == &ZGPU::FullCCRegClass ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass, B,
                     0);
  return {A, B};
}

//===----------------------------------------------------------------------===//
// One source
//===----------------------------------------------------------------------===//

static bool emitUnary(ZGPUFastISel &S, const CallInst &Call, const UnaryRow &Row, EVT VT,
                      uint64_t Mods) {
  // The caller passes the type of a component, so a vector gets this far as its element type.
  assert((VT == MVT::f16 || VT == MVT::f32) && "no instruction for this type");
  Register Dst = S.getRegForValue(&Call), Src = getSource(S, Call, 0);
  // This has to come before the instruction that reads Src is built.
  if (Row.IsTranscendental)
    enforceEFUArgument(S, Src);
  // Both conditions count. An f16 exp2 takes HEXP2r when it converts and HEXP2Hr when it doesn't,
  // while cos takes HCOSr either way. For f32 the answer has no effect, since Full is chosen
  // first.
  const bool IsConverted = (Mods & Mod::SwapPrecision) && Row.HalfConverted;
  S.buildInstr_r(VT == MVT::f32 ? Row.Full
                 : IsConverted  ? Row.HalfConverted
                                : Row.Half,
                 Dst, Src, Mods);
  return Dst.isValid();
}

/// Changes the sign of a number, by the modifier of the source.
static bool emitAbsNeg(ZGPUFastISel &S, const CallInst &Call, EVT VT, SourceModifier Modifier,
                       uint64_t Mods) {
  // Integers of up to 16 bits share one opcode, which fits with getSource having widened a byte to
  // a half register. The 0 at the end stands for a type without an instruction.
  unsigned Opcode = VT == MVT::f32                          ? ZGPU::FABSNEGr
                    : VT == MVT::f16                        ? ZGPU::HFABSNEGr
                    : VT == MVT::i32                        ? ZGPU::IABSNEGr
                    : VT.isInteger() && VT.bitsLE(MVT::i16) ? ZGPU::HIABSNEGr
                                                            : 0;
  // Two checks for the same 0: the first gives an integer abs a message of its own, the second
  // catches the other intrinsics.
  assert((Opcode || getIntrinsicID(&Call) != Intrinsic::iabs) && "Abs not supported for type");
  assert(Opcode && "Absneg not supported for type");
  Register Dst = S.getRegForValue(&Call);
  // The operation is wholly in the modifier of source 0; the opcode is the same for an absolute
  // value and for a negation. The modifiers of the call are merged in, so a clamp is kept.
  S.buildInstr_r(Opcode, Dst, getSource(S, Call, 0), Mod::source(0).with(Mods, Modifier));
  return Dst.isValid();
}

// The second argument is an index into Modifiers: 0 gives the absolute value, 1 the negated one, 2
// the negated absolute one. Their order is therefore part of what the intrinsic means and must not
// change.
static bool emitAbsNegByMode(ZGPUFastISel &S, const CallInst &Call, EVT VT, uint64_t Mods) {
  static constexpr SourceModifier Modifiers[] = {Absolute, Negate, NegatedAbsolute};
  auto *Mode = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  // A modifier is fixed when the instruction is built, so a mode known only at run time can't be
  // expressed. Nothing has been emitted at this point.
  if (!Mode)
    return false;
  // The array has three entries, so 2 is the last mode with a meaning.
  assert(Mode->getValue().ult(array_lengthof(Modifiers)) && "Unknown mode in absneg intrinsic");
  return emitAbsNeg(S, Call, VT, Modifiers[Mode->getZExtValue()], Mods);
}

//===----------------------------------------------------------------------===//
// Two sources
//===----------------------------------------------------------------------===//

static bool emitBinary(ZGPUFastISel &S, const CallInst &Call, const BinaryRow &Row, EVT VT,
                       uint64_t Mods) {
  // Only the width counts here, so the same test serves integers and floats. A row without a form
  // for 16 bits has 0 as its rr opcode and is caught by the assertion.
  const BinaryOpcodes &Opcodes = VT.getSizeInBits() == 32 ? Row.Full : Row.Half;
  assert((VT.getSizeInBits() == 32 || VT.getSizeInBits() == 16) && Opcodes.rr &&
         "no instruction for this type");
  // Added rather than assigned: what the caller asked for, such as a conversion, must survive.
  Mods |= Row.Modifiers;
  return emitBinaryOp(S, Call, Opcodes, S.getRegForValue(&Call), Mods);
}

/// A sum, doubled or halved. Chips that can't do it on the way out take a second instruction, which
/// then is the one that clamps and converts.
static bool emitScaledSum(ZGPUFastISel &S, const CallInst &Call, EVT VT, uint64_t Mods) {
  static constexpr BinaryOpcodes Add = ZGPU_BINARY_OPCODES(FADD),
                                 AddAndDouble = ZGPU_BINARY_OPCODES(FADDMUL2),
                                 AddAndHalve = ZGPU_BINARY_OPCODES(FADDDIV2);
  assert(VT == MVT::f32 && "no instruction for this type");
  const bool Doubles = getIntrinsicID(&Call) == Intrinsic::zgpu_add_mul2;
  const Register Dst = S.getRegForValue(&Call);
  // With this feature a single instruction adds and scales, so it can take all modifiers as they
  // are.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADD_MUL2))
    return emitBinaryOp(S, Call, Doubles ? AddAndDouble : AddAndHalve, Dst, Mods);
  const Register Sum = S.MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
  // Clamping must wait until the number is scaled. With 0.8 + 0.6 = 1.4, halving gives 0.7; a sum
  // clamped to 1 first would give 0.5. The conversion waits too, because Sum is a full register
  // that the multiplication reads.
  uint64_t SumMods = Mods & ~(Mod::Saturate | Mod::SwapPrecision);
  if (!emitBinaryOp(S, Call, Add, Sum, SumMods))
    return false;
  // The factor is 2 or 0.5, and the full set of modifiers is back on this last instruction.
  S.emit(ZGPU::FMULri, Dst)
      .addReg(Sum)
      .addFPImm(cast<ConstantFP>(ConstantFP::get(Type::getFloatTy(S.Context), Doubles ? 2 : 0.5)))
      .addImm(Mods);
  return true;
}

// The opcode alone says how many components are multiplied. The limit of one constant register
// holds here as well, hence getSourcePair.
static bool emitDotProduct(ZGPUFastISel &S, const CallInst &Call, unsigned Opcode, uint64_t Mods) {
  Register Dst = S.getRegForValue(&Call);
  auto [A, B] = getSourcePair(S, Call);
  S.buildInstr(Opcode, Dst, A, B, Mods);
  return true;
}

/// Is one bit of a number set? A branch wants to know it as a predicate.
static bool emitGetBit(ZGPUFastISel &S, const CallInst &Call, uint64_t Mods) {
  // The type is taken from the number that is tested, since the result may have another width or
  // be a predicate.
  EVT VT = S.getLegalVT(Call.getArgOperand(0)->getType());
  assert((VT == MVT::i16 || VT == MVT::i32) && "no instruction for this type");
  auto [A, B] = getSourcePair(S, Call);
  Register Dst = S.getRegForValue(&Call);
  // There are four cases: Dst is a predicate already, a lone branch makes it one, Dst has the
  // class of the sources and is written directly, or Dst has another width and needs a conversion.
  const bool IsPredicate = S.getRegClass(Dst) == &ZGPU::PredRCRegClass;
  const TargetRegisterClass *RC = S.getRegClassForScalarVT(VT);

  Register Bit = Dst;
  // One use is required because the value moves to a new register here. Any other reader would
  // expect it in the class chosen before.
  if (!IsPredicate && Call.hasOneUse() && isa<BranchInst>(Call.user_back())) {
    Bit = Dst = S.MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
    // From now on the branch finds the value in the predicate register; without this it would read
    // the old register, which nothing writes.
    S.UpdateValueMap(&Call, Dst, 1);
  } else if (!IsPredicate && S.getRegClass(Dst) != RC) {
    // The instruction writes a register as wide as its sources, so the bit goes to a temporary one
    // first and is converted below.
    Bit = S.MRI.createVirtualRegister(RC);
  }
  // Asked of the final Bit, so this must stay behind the choice above.
  if (S.getRegClass(Bit) == &ZGPU::PredRCRegClass)
    Mods |= Mod::PredicateResult;
  S.buildInstr(VT == MVT::i32 ? ZGPU::GETBITrr : ZGPU::HGETBITrr, Bit, A, B, Mods);
  // True only for the case with a temporary register. A number of 32 bits is narrowed for a half
  // result, one of 16 bits is widened for a full result.
  if (Bit != Dst)
    S.buildInstr(
        ZGPU::CVTr, Dst, Bit,
        Source::imm(VT == MVT::i32 ? unsigned(IntToShort) : conversion(ZGPU::U16, ZGPU::U32)), 0);
  return true;
}

//===----------------------------------------------------------------------===//
// Comparisons, checkpoints, kill
//===----------------------------------------------------------------------===//

static bool emitExplicitCompare(ZGPUFastISel &S, const CallInst &Call) {
  // The cast demands a constant: the predicate and the kind of result must be known when the code
  // is selected.
  auto GetNumber = [&](unsigned Operand) {
    return cast<ConstantInt>(Call.getArgOperand(Operand))->getZExtValue();
  };
  const Value *LHS = Call.getArgOperand(0), *RHS = Call.getArgOperand(1);
  // The argument uses LLVM's own numbering of predicates and is taken over without a table.
  const auto Pred = CmpInst::Predicate(GetNumber(2));
  const Register Dst = S.getRegForValue(&Call);
  const bool BoolResult = GetNumber(3) != 0;
  // The type compared is that of the right side. The result can't tell it, as it is only a truth
  // value.
  if (getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS)) // the compare changes the width itself
    return emitCompare(S, Call, Pred, Dst, LHS, RHS, S.getLegalVT(RHS->getType()), BoolResult);
  emitConvertedCompare(S, Call, Pred, Dst, LHS, RHS, BoolResult);
  return true;
}

// The type of the result decides between the integer and the float instruction, not the types of
// the sources.
static bool emitCheckpoint(ZGPUFastISel &S, const CallInst &Call, EVT VT, uint64_t Mods) {
  assert(!VT.isVector() && "No vector support");
  Register Dst = S.getRegForValue(&Call), Sources[3];
  for (unsigned I = 0; I != 3; ++I) {
    Sources[I] = getSource(S, Call, I);
    // All three sources are moved, even if only one is in a constant register. Each goes by its
    // own type, which may differ from that of the result.
    S.moveToGPR(Sources[I], S.getLegalVT(Call.getArgOperand(I)->getType()));
  }
  S.buildInstr_rrr(VT.isInteger() ? ZGPU::ICHKPTrr : ZGPU::FCHKPTrr, Dst, Sources[0], Sources[1],
                   Sources[2], Mods);
  return true;
}

/// Ends the fibers for which the condition holds.
static bool emitKill(ZGPUFastISel &S, const CallInst &Call, uint64_t Mods) {
  const Value *Condition = Call.getArgOperand(0);
  // A condition that suits a predicate register is asked for in that class, which can save the
  // copy below. Null leaves the choice of class open.
  Register Reg = S.getRegForValue(
      Condition, wantsPredicateRegister(Condition) ? &ZGPU::PredRCRegClass : nullptr);
  // Asking for a class is no guarantee, so the register that came back is checked. KILLFIBER gets
  // a predicate in either case.
  if (S.getRegClass(Reg) != &ZGPU::PredRCRegClass) {
    Register Predicate = S.MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
    S.copyRegister(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Predicate, Reg);
    Reg = Predicate;
  }
  S.emit(ZGPU::KILLFIBER).addReg(Reg).addImm(Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// The routines
//===----------------------------------------------------------------------===//

bool ZGPUHandleALUIntrinsic(ZGPUFastISel &S, const CallInst &Call, bool Saturate, bool Converted) {
  // A kill has no result, so there is no type to make legal and isVoid stands in for it.
  const bool IsVoid = Call.getType()->isVoidTy();
  EVT VT = IsVoid ? EVT(MVT::isVoid) : S.getLegalVT(Call.getType());
  // The handlers that take Mods share this one set. The write mask follows from the type of the
  // result, and the two flags say whether that result is clamped and converted.
  uint64_t Mods = S.getWriteMaskForVT(VT) | (Saturate ? Mod::Saturate : 0) |
                  (Converted ? Mod::SwapPrecision : 0);
  S.setUniformityFlags(Call, Mods);

  const unsigned ID = getIntrinsicID(&Call);
  // The tables and most handlers want the type of one component. Checkpoints get VT itself, so
  // that their assertion can notice a vector.
  const EVT ComponentVT = VT.getScalarType();
  // The tables come first, and the switch sees only what neither of them has.
  if (const UnaryRow *Row = findRow(UnaryRows, ID))
    return emitUnary(S, Call, *Row, ComponentVT, Mods);
  if (const BinaryRow *Row = findRow(BinaryRows, ID))
    return emitBinary(S, Call, *Row, ComponentVT, Mods);
  switch (ID) {
  case Intrinsic::zgpu_add_div2:
  case Intrinsic::zgpu_add_mul2:
    // Both intrinsics share a handler, which asks for the ID again to tell doubling from halving.
    return emitScaledSum(S, Call, ComponentVT, Mods);
  case Intrinsic::abs:
  case Intrinsic::fabs:
  case Intrinsic::iabs:
    return emitAbsNeg(S, Call, ComponentVT, Absolute, Mods);
  case Intrinsic::zgpu_absneg:
  case Intrinsic::zgpu_iabsneg:
    return emitAbsNegByMode(S, Call, ComponentVT, Mods);
  case Intrinsic::zgpu_dp2:
    return emitDotProduct(S, Call, ZGPU::PSEUDO_DP2rr, Mods);
  case Intrinsic::zgpu_dp3:
    return emitDotProduct(S, Call, ZGPU::PSEUDO_DP3rr, Mods);
  case Intrinsic::zgpu_dp4:
    return emitDotProduct(S, Call, ZGPU::PSEUDO_DP4rr, Mods);
  case Intrinsic::zgpu_getbit:
    return emitGetBit(S, Call, Mods);
  case Intrinsic::zgpu_fchkpt:
  case Intrinsic::zgpu_ichkpt:
    return emitCheckpoint(S, Call, VT, Mods);
  case Intrinsic::zgpu_fcmpx:
  case Intrinsic::zgpu_icmpx:
    // Comparisons get no modifiers from here: their predicate and kind of result are arguments of
    // the call.
    return emitExplicitCompare(S, Call);
  case Intrinsic::zgpu_kill:
    return emitKill(S, Call, Mods);
  default:
    // Tells the caller that the intrinsic was not selected here; no instruction for it has been
    // built.
    return false;
  }
}

/// Three halves, scaled by one instruction for vectors.
bool ZGPUHandleScale(ZGPUFastISel &S, const CallInst &Call) {
  // The three components lie in consecutive registers, from First for the source and from Dst for
  // the result.
  constexpr unsigned Count = 3;
  Register Dst = S.getRegForValue(&Call), First = S.getRegForValue(Call.getArgOperand(0));
  Register Sources[Count];
  // Becomes true once a constant register has been let through. With three constants the first
  // stays and the other two are moved.
  bool HasConstant = false;
  for (unsigned I = 0; I != Count; ++I) {
    // Asked for each register on its own, because the classes decide one by one which source needs
    // a move.
    const TargetRegisterClass *RC = S.getRegClass(First + I);
    Sources[I] = First + I;
    if (RC == &ZGPU::HalfRCRegClass)
      continue;
    if (RC == &ZGPU::HalfCCRegClass && !HasConstant)
      HasConstant = true; // the instruction can read one
    else
      Sources[I] = S.emitInst_r(ZGPU::HIMOVrr, &ZGPU::HalfRCRegClass, Sources[I], 0);
  }

  // The result must end up in neighbouring registers, since one instruction writes all three.
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  InstrBuilder MIB = S.emit(ZGPU::VECTORr);
  for (unsigned I = 0; I != Count; ++I)
    MIB.addDef(Dst + I);
  // There is a fourth place for a result, which is filled with the null register and marked dead.
  MIB.addDef(ZGPU::HW_NULL0, RegState::Dead);
  // Each component reads the same number three times, once for each source of SCALErrr, and the
  // fourth place stays null.
  for (Register Source : Sources)
    MIB.addReg(Source).addReg(Source).addReg(Source).addReg(ZGPU::HW_NULL0);
  // VECTORr is only the frame: the number of components and the operation to repeat are passed as
  // immediates.
  MIB.addImm(Count).addImm(ZGPU::SCALErrr).addImm(0).addImm(0);
  return true;
}

} // namespace zgpu
