//===- ZGPUISelPrepareFloats.cpp - Arithmetic of floats -------------------===//
//
//   fadd (fmul %x, %y), %z       =>   mad(%x, %y, %z)
//   fdiv 1.0, (sqrt %x)          =>   rsq(%x)             when it may be contracted
//   mad(%x, 1.0, %z)             =>   fadd %x, %z
//   absneg(absneg(%x, 1), 1)     =>   fmul %x, 1.0
//   fneg (mad(%x, %y, %z))       =>   mad(-%x, %y, -%z)   when its reader takes no signs
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUBreakComplexExprUtils.h"
#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

// Ty picks the overload of the intrinsic. The module comes from the insertion block, so B must
// already point into a function.
static Value *call(IRBuilder<> &B, unsigned ID, Type *Ty, ArrayRef<Value *> Arguments) {
  Module *M = B.GetInsertBlock()->getModule();
  return B.CreateCall(Intrinsic::getDeclaration(M, ID, Ty), Arguments);
}

/// What absneg does with its operand
enum SignMode { ClearSign, FlipSign, SetSign };

// The enumerator itself becomes the second operand: 0 clears the sign, 1 flips it, 2 sets it. So
// the order of SignMode must not change.
static Value *changeSign(IRBuilder<> &B, Value *X, SignMode Mode) {
  return call(B, Intrinsic::zgpu_absneg, X->getType(), {X, B.getInt32(Mode)});
}

// With an empty slot no chains are joined.
static bool mayJoinChains(LLVMContext &Context) {
  auto *Control = static_cast<const uint32_t *>(getContextSlot(Context, ContextSlot::FloatControl));
  return Control && *Control & JoinChainedSums;
}

/// Sums and products become multiply-adds.
bool ZGPUISelPrepare::combineSum(Instruction &I) {
  CombineResult R;
  if (I.getOpcode() == Instruction::FAdd)
    combineFAdd(I, &R, mayJoinChains(I.getContext()));
  else if (I.getOpcode() == Instruction::FSub)
    combineFSub(I, &R);
  else
    combineFMul(I, &R);
  if (!R.Changed)
    return false;
  if (R.NewValue)
    WL.push(R.NewValue);
  eraseDeadCombineAware(I);
  return true;
}

//===----------------------------------------------------------------------===//
// Reciprocals
//===----------------------------------------------------------------------===//

static Value *divide(Instruction &I, IRBuilder<> &B) {
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  auto Invert = [&](Value *V) { return call(B, Intrinsic::zgpu_rcp, I.getType(), V); };
  if (match(X, m_FPOne()))
    return Invert(Y);
  // The sign moves into the operand: -1 / y = 1 / -y.
  if (match(X, m_SpecificFP(-1.0)))
    return Invert(changeSign(B, Y, FlipSign));
  // The product becomes part of the sum.
  if (isa<ConstantFP>(X) || !I.hasOneUse())
    return nullptr;
  // There is exactly one use here, so user_back() is the only reader. With any other reader than
  // an fadd the division stays whole.
  auto *Sum = cast<Instruction>(I.user_back());
  return Sum->getOpcode() == Instruction::FAdd ? B.CreateFMul(X, Invert(Y)) : nullptr;
}

static Value *simplifyRcp(CallInst &I, IRBuilder<> &B) {
  Value *X = I.getArgOperand(0), *Root;
  APFloat Inverse(0.0);
  // Only a number with an exact inverse is folded: rcp(4.0) becomes 0.25, but rcp(3.0) stays, as
  // 1/3 would have to be rounded.
  if (auto *K = dyn_cast<ConstantFP>(X))
    return K->getValueAPF().getExactInverse(&Inverse) ? ConstantFP::get(I.getContext(), Inverse)
                                                      : nullptr;
  // The flag is asked of the reciprocal, not of the square root.
  if (I.hasAllowContract() && match(X, m_Intrinsic<Intrinsic::sqrt>(m_Value(Root))))
    return call(B, Intrinsic::zgpu_rsq, I.getType(), Root);
  return nullptr;
}

//===----------------------------------------------------------------------===//
// Signs, multiply-adds, rounding
//===----------------------------------------------------------------------===//

/// The mode of fabs or absneg; none for other values.
static std::optional<uint64_t> getSignMode(const Value *V) {
  switch (getIntrinsicID(V)) {
  case Intrinsic::fabs:
    return ClearSign;
  case Intrinsic::zgpu_absneg:
    // A mode that is no constant says nothing about the sign, so the caller must leave the value
    // alone.
    if (auto *Mode = dyn_cast<ConstantInt>(cast<CallInst>(V)->getArgOperand(1)))
      return Mode->getZExtValue();
    return std::nullopt;
  default:
    return std::nullopt;
  }
}

static Value *foldAbsNeg(CallInst &I, IRBuilder<> &B) {
  std::optional<uint64_t> Outer = getSignMode(&I), Inner = getSignMode(I.getArgOperand(0));
  if (!Outer || !Inner)
    return nullptr;
  Value *X = cast<CallInst>(I.getArgOperand(0))->getArgOperand(0);
  // Clearing or setting the sign overrides whatever the inner call did, so the inner mode doesn't
  // matter.
  if (*Outer == ClearSign || *Outer == SetSign)
    return changeSign(B, X, SignMode(*Outer));
  if (*Outer != FlipSign)
    return nullptr;
  // A flip depends on the inner mode. For x = -2, clearing gives 2 and flipping that gives -2,
  // which is what SetSign makes of x at once.
  switch (*Inner) {
  case ClearSign:
    return changeSign(B, X, SetSign);
  case SetSign:
    return changeSign(B, X, ClearSign);
  case FlipSign:
    return B.CreateFMul(X, ConstantFP::get(X->getType(), 1.0)); // still flushes denormals
  default:
    return nullptr;
  }
}

// Both forms hold the negated value in operand 0, which negateOperands relies on. An empty mode is
// unequal to FlipSign, so other values don't pass.
static bool isNegation(const Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  return I && (I->getOpcode() == Instruction::FNeg || getSignMode(V) == FlipSign);
}

/// Sums and products flip the signs of what they read for nothing.
static bool isReadByArithmetic(const Instruction &I) {
  // This is also true without any users, so negateOperands leaves an unread negation alone.
  return all_of(I.users(), [](const User *U) {
    const unsigned Opcode = cast<Instruction>(U)->getOpcode(), ID = getIntrinsicID(U);
    return Opcode == Instruction::FAdd || Opcode == Instruction::FSub ||
           Opcode == Instruction::FMul || ID == Intrinsic::zgpu_mad ||
           Intrinsic::isCombineIntrinsic(ID);
  });
}

/// Negates what a sum or product reads in place of its result.
static Value *negateOperands(Instruction &Negation, IRBuilder<> &B) {
  auto *X = dyn_cast<Instruction>(Negation.getOperand(0));
  // With a second reader X would have to stay, and the arithmetic would be done twice.
  if (!X || !X->hasOneUse() || X->getParent() != Negation.getParent() ||
      isReadByArithmetic(Negation))
    return nullptr;
  // A number is negated right here and a negation loses its sign; only other values cost a new
  // absneg.
  auto Negate = [&](Value *V) -> Value * {
    if (auto *Number = dyn_cast<ConstantFP>(V))
      return ConstantFP::get(B.getContext(), neg(Number->getValueAPF()));
    return isNegation(V) ? cast<Instruction>(V)->getOperand(0) : changeSign(B, V, FlipSign);
  };
  if (X->getOpcode() == Instruction::FMul) {
    // One factor is enough, and a number is preferred because its sign changes for free: -(x *
    // 2.0) = x * -2.0. This is right for zeros too, so it needs no flag.
    const bool IsByNumber = isa<ConstantFP>(X->getOperand(1));
    return B.CreateFMul(IsByNumber ? X->getOperand(0) : Negate(X->getOperand(0)),
                        IsByNumber ? Negate(X->getOperand(1)) : X->getOperand(1));
  }
  // FPMathOperator is tested first because hasNoSignedZeros() may only be asked of such an
  // operator.
  if (!X->getType()->isFPOrFPVectorTy() || !isa<FPMathOperator>(X) || !X->hasNoSignedZeros())
    return nullptr; // x - x is 0, and so is its negation
  if (X->getOpcode() == Instruction::FAdd)
    return B.CreateFSub(Negate(X->getOperand(0)), X->getOperand(1));
  if (X->getOpcode() == Instruction::FSub)
    return B.CreateFSub(X->getOperand(1), X->getOperand(0));
  // Product and addend both change their sign: -(2 * 3 + 4) = -2 * 3 - 4 = -10.
  if (getIntrinsicID(X) == Intrinsic::zgpu_mad)
    return call(B, Intrinsic::zgpu_mad, X->getType(),
                {Negate(X->getOperand(0)), X->getOperand(1), Negate(X->getOperand(2))});
  return nullptr;
}

/// Arithmetic only takes negations of its own block into itself.
bool ZGPUISelPrepare::sinkNegation(Instruction &I) {
  return isNegation(&I) && isReadByArithmetic(I) && copyToReaders(I);
}

static Value *simplifyMad(CallInst &I, IRBuilder<> &B) {
  Value *X = I.getArgOperand(0), *Y = I.getArgOperand(1), *Addend = I.getArgOperand(2);
  if (match(X, m_FPOne()))
    return B.CreateFAdd(Y, Addend);
  if (match(Y, m_FPOne()))
    return B.CreateFAdd(X, Addend);
  // Adding -0.0 changes no product. Adding +0.0 turns a product of -0.0 into +0.0, so that needs
  // the flag.
  if (match(Addend, m_NegZeroFP()) || (match(Addend, m_PosZeroFP()) && I.hasNoSignedZeros()))
    return B.CreateFMul(X, Y);
  return nullptr;
}

Value *ZGPUISelPrepare::visitFloat(Instruction &I, IRBuilder<> &B) {
  if (I.getOpcode() == Instruction::FDiv)
    return divide(I, B);
  // If the operands can't take the sign, an absneg still gets its chance in foldAbsNeg below. An
  // fneg is no call and ends there.
  if (isNegation(&I))
    if (Value *New = negateOperands(I, B))
      return New;
  auto *Call = dyn_cast<CallInst>(&I);
  if (!Call)
    return nullptr;
  switch (getIntrinsicID(Call)) {
  case Intrinsic::fabs:
  case Intrinsic::zgpu_absneg:
    return foldAbsNeg(*Call, B);
  case Intrinsic::zgpu_mad:
    return simplifyMad(*Call, B);
  case Intrinsic::zgpu_rcp:
    return simplifyRcp(*Call, B);
  default:
    return nullptr;
  }
}

//===----------------------------------------------------------------------===//
// Shared operands of multiply-adds
//===----------------------------------------------------------------------===//

bool isConstantRead(const Value *V) {
  if (isa<Constant>(V))
    return true;
  if (!Intrinsic::isRegisterRead(getIntrinsicID(V)))
    return false;
  auto *Read = cast<CallInst>(V);
  // Both remaining operands must be constants as well; a read at a computed index doesn't count.
  return Read->getArgOperand(0)->getType()->getPointerAddressSpace() == AddressSpace::Constant &&
         isa<Constant>(Read->getArgOperand(1)) && isa<Constant>(Read->getArgOperand(2));
}

void ZGPUISelPrepare::countMadOperands(Instruction &I) {
  // Only where both factors are constant reads is there a choice of which one comes second.
  if (getIntrinsicID(&I) != Intrinsic::zgpu_mad || !isConstantRead(I.getOperand(0)) ||
      !isConstantRead(I.getOperand(1)))
    return;
  // A mad that multiplies a value by itself counts it twice.
  ++MadOperands[I.getOperand(0)];
  ++MadOperands[I.getOperand(1)];
  Mads.push_back(&I);
}

/// As the second factor a constant needs a general register, which others can share.
bool ZGPUISelPrepare::orderMadOperands() {
  bool Changed = false;
  for (Value *V : Mads) {
    auto *Mad = cast_or_null<CallInst>(V);
    // The factor with more uses goes second. If c is in mad(c, a, ..) and mad(c, b, ..), it counts
    // 2 against 1, so both are swapped and share c. A tie stays as it is, so a second run would
    // swap nothing back. The counts must be complete before the first swap.
    if (!Mad ||
        MadOperands.lookup(Mad->getArgOperand(0)) <= MadOperands.lookup(Mad->getArgOperand(1)))
      continue;
    Value *First = Mad->getArgOperand(0);
    Mad->setArgOperand(0, Mad->getArgOperand(1));
    Mad->setArgOperand(1, First);
    Changed = true;
  }
  return Changed;
}

} // namespace zgpu
