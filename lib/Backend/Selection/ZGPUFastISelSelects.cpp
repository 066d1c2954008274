//===- ZGPUFastISelSelects.cpp - Selects ----------------------------------===//
//
//   sel.b   a where the condition isn't 0, else b
//   sel.f   a where the condition isn't negative, else b
//
// The second one saves the compare in "x >= 0 ? a : b".
//
//===----------------------------------------------------------------------===//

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

bool ZGPUFastISel::allSelectUsersHaveClass(Value::const_use_iterator Use,
                                           Value::const_use_iterator End, const RegClass *RC) {
  return std::all_of(Use, End, [&](const llvm::Use &U) {
    auto *Select = dyn_cast<SelectInst>(U.getUser());
    return Select && getRegClassForScalarVT(getWorkingVT(getLegalVT(Select->getType()))) == RC;
  });
}

const CallInst *ZGPUFastISel::getPreambleBool(const Value *Cond) {
  auto *Trunc = dyn_cast<TruncInst>(Cond);
  auto *Call = Trunc ? dyn_cast<CallInst>(Trunc->getOperand(0)) : nullptr;
  bool IsBool = Call && getIntrinsicID(Call) == Intrinsic::zgpu_global_iget_reg &&
                Call->getMetadata(ModuleName::I1Preamble);
  return IsBool ? Call : nullptr;
}

bool ZGPUFastISel::selectSelect(const Instruction &I) {
  const Value *Cond = I.getOperand(0), *A = I.getOperand(1), *B = I.getOperand(2);
  // Optimisers write "and" and "or" of booleans as selects.
  if (I.getType()->isIntegerTy(1) && match(B, m_Zero()))
    return emitLogical(I, Instruction::And, Cond, A);
  if (I.getType()->isIntegerTy(1) && match(A, m_One()))
    return emitLogical(I, Instruction::Or, Cond, B);
  const EVT VT = getWorkingVT(getLegalVT(I.getType()));
  if (VT.isVector())
    assert(false && "No vector select");
  const RegClass *RC = getRegClassForScalarVT(VT);
  const unsigned Count = getNumRegsForValue(&I);
  const Register Result = getRegForValue(&I);
  const bool IntoPredicate = getRegClass(Result) == &ZGPU::PredRCRegClass;
  const Register Dst = IntoPredicate ? MRI.createVirtualRegister(&ZGPU::HalfRCRegClass) : Result;

  auto Finish = [&] {
    if (!IntoPredicate)
      return true;
    Register Bit = emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, Dst, Source::imm(1));
    emit(ZGPU::ICMP16ri, Result)
        .addReg(Bit)
        .addImm(1)
        .addImm(Comparison::Equal)
        .addImm(Mod::ComponentX | Mod::PredicateResult);
    return true;
  };
  if (A == B) {
    Register Src = getRegForValue(A);
    for (unsigned N = 0; N != Count; ++N)
      emit(TargetOpcode::COPY, Dst + N).addReg(Src + N);
    return Finish();
  }

  Register RA = getRegForValue(A), RB = getRegForValue(B);
  if (RA)
    emitConvert(VT, RA, getLegalVT(A->getType()));
  const bool IsHalf = VT == MVT::i16 || VT == MVT::f16;
  if (const Value *Bool = IntoPredicate || Count != 1 ? nullptr : getPreambleBool(Cond)) {
    Register Src = getRegForValue(Bool);
    emitConvert(IsHalf ? MVT::i16 : MVT::i32, Src, MVT::i32);
    moveToGPR(Src, IsHalf ? MVT::i16 : MVT::i32);
    buildInstr_rrr(IsHalf ? ZGPU::HBSELECTrrr : ZGPU::BSELECTrrr, Dst, RA, Src, RB);
    return true;
  }

  // x >= 0 ? a : b. A NaN isn't, for sel.f either.
  bool BySign = false;
  CmpInst::Predicate Pred;
  const Value *X;
  if (match(Cond, m_FCmp(Pred, m_Value(X), m_AnyZeroFP())) && Pred == CmpInst::FCMP_OGE &&
      getLegalVT(X->getType()).getSizeInBits() == VT.getSizeInBits() && VT != MVT::i16) {
    addFoldedUses(*cast<Instruction>(Cond), 1);
    Cond = X;
    BySign = true;
  }

  // Made for selects alone, the condition comes as they need it. The first of them decides.
  const bool IsForSelects = !lookUpRegForValue(Cond) &&
                            (isa<CmpInst>(Cond) || getIntrinsicID(Cond) == Intrinsic::zgpu_getbit ||
                             isWideCondition(Cond)) &&
                            allSelectUsersHaveClass(Cond->use_begin(), Cond->use_end(), RC);
  Register RCond = getRegForValue(Cond, IsForSelects ? RC : nullptr);
  if (!RCond)
    return false;
  const bool IsPredSrc1Reg = getRegClass(RCond) == &ZGPU::PredRCRegClass;
  assert(!IsPredSrc1Reg && "SELECT cannot have a predicate register");
  emitConvert(BySign   ? VT
              : IsHalf ? EVT(MVT::i16)
                       : EVT(MVT::i32),
              RCond, getLegalVT(Cond->getType()));
  moveToGPR(RCond, VT);

  unsigned Opcode;
  if (IsHalf) {
    Opcode = BySign ? ZGPU::HFSELECTrrr : ZGPU::HBSELECTrrr;
  } else if (VT == MVT::f32 || VT == MVT::i32 || VT == MVT::i64) {
    Opcode = BySign ? ZGPU::FSELECTrrr : ZGPU::BSELECTrrr;
  } else {
    assert(false && "Unsupported type in select \n");
  }
  for (unsigned N = 0; N != Count; ++N)
    buildInstr_rrr(Opcode, Dst + N, Register(RA + N), RCond, Register(RB + N));
  return Finish();
}

} // namespace zgpu
