//===- Selects.cpp - Selects ----------------------------------------------===//
//
//   sel.b   a where the condition isn't 0, else b
//   sel.f   a where the condition isn't negative, else b
//
// The second one saves the compare in "x >= 0 ? a : b".
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// The type in which a select works.
static EVT getWorkingVT(EVT VT) { return VT == MVT::i1 || VT == MVT::i8 ? EVT(MVT::i16) : VT; }

// An i8 or i1 select counts with its working type i16. One user that isn't a select, or that works
// in another class, makes the answer false; an empty range makes it true.
static bool allSelectUsersHaveClass(ZGPUFastISel &S, Value::const_use_iterator Use,
                                    Value::const_use_iterator End, const TargetRegisterClass *RC) {
  return std::all_of(Use, End, [&](const llvm::Use &U) {
    auto *Select = dyn_cast<SelectInst>(U.getUser());
    return Select && S.getRegClassForScalarVT(getWorkingVT(S.getLegalVT(Select->getType()))) == RC;
  });
}

// Looks through the trunc to the call below it, so that the select can test the call's own 32-bit
// register and needs no boolean made from it. Gives null for conditions of another shape and for
// calls without the metadata.
const CallInst *getPreambleBool(const Value *Cond) {
  auto *Trunc = dyn_cast<TruncInst>(Cond);
  auto *Call = Trunc ? dyn_cast<CallInst>(Trunc->getOperand(0)) : nullptr;
  bool IsBool = Call && getIntrinsicID(Call) == Intrinsic::zgpu_global_iget_reg &&
                Call->getMetadata(ModuleName::I1Preamble);
  return IsBool ? Call : nullptr;
}

bool selectSelect(ZGPUFastISel &S, const Instruction &I) {
  const Value *Cond = I.getOperand(0), *A = I.getOperand(1), *B = I.getOperand(2);
  // Optimisers write "and" and "or" of booleans as selects.
  if (I.getType()->isIntegerTy(1) && match(B, m_Zero()))
    return emitLogical(S, I, Instruction::And, Cond, A);
  if (I.getType()->isIntegerTy(1) && match(A, m_One()))
    return emitLogical(S, I, Instruction::Or, Cond, B);
  const EVT VT = getWorkingVT(S.getLegalVT(I.getType()));
  if (VT.isVector())
    assert(false && "No vector select");
  const TargetRegisterClass *RC = S.getRegClassForScalarVT(VT);
  const unsigned Count = S.getNumRegsForValue(&I);
  const Register Result = S.getRegForValue(&I);
  // The selects write general registers. A result that lives in a predicate register is therefore
  // made in a half register first, and Finish turns it into the predicate.
  const bool IntoPredicate = S.getRegClass(Result) == &ZGPU::PredRCRegClass;
  const Register Dst = IntoPredicate ? S.MRI.createVirtualRegister(&ZGPU::HalfRCRegClass) : Result;

  // Paths that write Dst must end here, or a predicate Result would stay without a definition.
  // Only the lowest bit counts: 0xFFFF & 1 is 1, which equals 1 and gives true, while 2 & 1 is 0
  // and gives false.
  auto Finish = [&] {
    if (!IntoPredicate)
      return true;
    Register Bit = S.emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, Dst, Source::imm(1));
    S.emit(ZGPU::ICMP16ri, Result)
        .addReg(Bit)
        .addImm(1)
        .addImm(Comparison::Equal)
        .addImm(Mod::ComponentX | Mod::PredicateResult);
    return true;
  };
  // With equal arms the condition has no influence, so no register is asked for it.
  if (A == B) {
    Register Src = S.getRegForValue(A);
    for (unsigned N = 0; N != Count; ++N)
      S.emit(TargetOpcode::COPY, Dst + N).addReg(Src + N);
    return Finish();
  }

  Register RA = S.getRegForValue(A), RB = S.getRegForValue(B);
  if (RA)
    emitConvert(S, VT, RA, S.getLegalVT(A->getType()));
  const bool IsHalf = VT == MVT::i16 || VT == MVT::f16;
  // This path returns without Finish and writes a single register, hence the tests of
  // IntoPredicate and Count.
  if (const Value *Bool = IntoPredicate || Count != 1 ? nullptr : getPreambleBool(Cond)) {
    Register Src = S.getRegForValue(Bool);
    emitConvert(S, IsHalf ? MVT::i16 : MVT::i32, Src, MVT::i32);
    S.moveToGPR(Src, IsHalf ? MVT::i16 : MVT::i32);
    S.buildInstr_rrr(IsHalf ? ZGPU::HBSELECTrrr : ZGPU::BSELECTrrr, Dst, RA, Src, RB);
    return true;
  }

  // x >= 0 ? a : b. A NaN isn't, for sel.f either.
  bool BySign = false;
  CmpInst::Predicate Pred;
  const Value *X;
  // The compare must be the ordered one, which is false for a NaN. X must also be as wide as the
  // result: an f32 can steer an i32 select, a half can't. Working type i16 is left out, so of the
  // half types only f16 goes by sign.
  if (match(Cond, m_FCmp(Pred, m_Value(X), m_AnyZeroFP())) && Pred == CmpInst::FCMP_OGE &&
      S.getLegalVT(X->getType()).getSizeInBits() == VT.getSizeInBits() && VT != MVT::i16) {
    // From here on the condition is X itself, and the register of the compare is not asked for.
    addFoldedUses(S, *cast<Instruction>(Cond), 1);
    Cond = X;
    BySign = true;
  }

  // Made for selects alone, the condition comes as they need it. The first of them decides.
  const bool IsForSelects = !S.lookUpRegForValue(Cond) &&
                            (isa<CmpInst>(Cond) || getIntrinsicID(Cond) == Intrinsic::zgpu_getbit ||
                             isWideCondition(S, Cond)) &&
                            (allSelectUsersHaveClass(S, Cond->use_begin(), Cond->use_end(), RC) ||
                             (RC == &ZGPU::FullRCRegClass && hasWideReaders(S, Cond)));
  // A condition made for selects comes in the class of their data at once. Others come in whatever
  // class they have and are fitted by the conversion below.
  Register RCond = S.getRegForValue(Cond, IsForSelects ? RC : nullptr);
  if (!RCond)
    return false;
  const bool IsPredSrc1Reg = S.getRegClass(RCond) == &ZGPU::PredRCRegClass;
  assert(!IsPredSrc1Reg && "SELECT cannot have a predicate register");
  // By sign, the condition keeps the type of the data. Otherwise it is an integer of 16 bits for
  // half selects and of 32 bits for the rest, i64 included.
  emitConvert(S,
              BySign   ? VT
              : IsHalf ? EVT(MVT::i16)
                       : EVT(MVT::i32),
              RCond, S.getLegalVT(Cond->getType()));
  S.moveToGPR(RCond, VT);

  unsigned Opcode;
  if (IsHalf) {
    Opcode = BySign ? ZGPU::HFSELECTrrr : ZGPU::HBSELECTrrr;
  } else if (VT == MVT::f32 || VT == MVT::i32 || VT == MVT::i64) {
    // An i64 uses the 32-bit opcodes, as the loop below selects one register at a time.
    Opcode = BySign ? ZGPU::FSELECTrrr : ZGPU::BSELECTrrr;
  } else {
    assert(false && "Unsupported type in select \n");
  }
  // All parts of a wide value test the same RCond. With a Count of 2, the first select takes RA or
  // RB into Dst, the second RA + 1 or RB + 1 into Dst + 1.
  for (unsigned N = 0; N != Count; ++N)
    S.buildInstr_rrr(Opcode, Dst + N, Register(RA + N), RCond, Register(RB + N));
  return Finish();
}

} // namespace zgpu
