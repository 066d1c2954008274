/*
 * Rewrites one scalar float operation, together with the product, sum or constant beside it, into
 * a single intrinsic call. combineFAdd and combineFSub drop a zero operand first; otherwise
 * findProduct picks the multiplication worth absorbing, and combineScaledSum or multiplyAdd builds
 * the call. combineFMul deals with a constant factor. New calls stand right before the old
 * instruction, whose uses finish hands over while it fills in the CombineResult. The old
 * instruction stays in its block for the caller to delete, and an absorbed fmul stays as well,
 * because others may read it.
 */
#include "Backend/Preparation/ZGPUBreakComplexExprUtils.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

// A product reaches MinScore by standing in the block of the sum (4) or by fitting into one
// instruction (2). Having few uses (1) isn't enough alone.
static constexpr unsigned MinScore = 2, MaxMulUses = 13;

//===----------------------------------------------------------------------===//
// Questions
//===----------------------------------------------------------------------===//

bool isFloatArithmetic(const Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I)
    return false;
  switch (I->getOpcode()) {
  case Instruction::FAdd:
  case Instruction::FSub:
  case Instruction::FMul:
  case Instruction::FDiv:
  case Instruction::FNeg:
    return true;
  default:
    break;
  }
  // Besides plain opcodes, these intrinsics count as arithmetic. combineIdentity relies on the
  // answer when it drops an operation that would have treated denormals, so an entry here must
  // treat them itself.
  switch (getIntrinsicID(I)) {
  case Intrinsic::fabs:
  case Intrinsic::zgpu_absneg:
  case Intrinsic::zgpu_clamp:
  case Intrinsic::zgpu_fceil:
  case Intrinsic::zgpu_floor:
  case Intrinsic::zgpu_fract:
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_rcp:
  case Intrinsic::zgpu_rsq:
  case Intrinsic::zgpu_fcombine2:
  case Intrinsic::zgpu_fcombine3:
  case Intrinsic::zgpu_fcombine4:
  case Intrinsic::zgpu_fcombine8:
  case Intrinsic::zgpu_fcombine16:
    return true;
  default:
    return false;
  }
}

// Walks through negations, absolute values and truncations to the value below, since those don't
// decide where the value lives. Constants, reads in the constant address space and promoted rows
// need no general register. Arguments and whatever isn't recognised count as registers.
bool isRegisterOperand(const Value *V) {
  while (true) {
    if (isa<Constant>(V))
      return false;
    auto *I = dyn_cast<Instruction>(V);
    if (!I)
      return true;
    const unsigned ID = getIntrinsicID(I);
    if (ID == Intrinsic::zgpu_absneg || I->getOpcode() == Instruction::FNeg ||
        I->getOpcode() == Instruction::FPTrunc) {
      V = I->getOperand(0);
      continue;
    }
    if (Intrinsic::isRegisterRead(ID))
      return I->getOperand(0)->getType()->getPointerAddressSpace() != AddressSpace::Constant;
    // An element of a row that a pass has put into constant registers.
    auto *Extract = dyn_cast<ExtractElementInst>(I);
    auto *Row = Extract ? dyn_cast<Instruction>(Extract->getVectorOperand()) : nullptr;
    // The index has to be a constant; an element chosen at run time counts as a register even if
    // its row was promoted.
    return !(Row && isa<ConstantInt>(Extract->getIndexOperand()) && getIntrinsicID(Row) &&
             Row->getMetadata(ModuleName::PromoteLdc));
  }
}

// The weights are 4, 2 and 1, so a higher criterion outweighs all lower ones together. A product
// in block B with one use and a constant factor gets 4 + 2 + 1 = 7. One from another block with
// two different register factors gets 1, which is below MinScore.
unsigned getMulCombineScore(const Instruction &M, const BasicBlock &B) {
  const Value *X = M.getOperand(0), *Y = M.getOperand(1);
  // X == Y needs one register however often it is read, so a square fits too.
  const bool FitsOneInstruction =
      M.hasOneUse() && (X == Y || isRegisterOperand(X) + isRegisterOperand(Y) <= 1);
  return (M.getParent() == &B ? 4 : 0) + (FitsOneInstruction ? 2 : 0) +
         (M.hasNUsesOrMore(MaxMulUses + 1) ? 0 : 1);
}

static bool isScalarOfALU(const Instruction &I) {
  return I.getType()->isHalfTy() || I.getType()->isFloatTy();
}

/// Our graphics front ends mark everything that need not be precise, and clang what it may join.
static bool mayContract(const Instruction &I) {
  // Modules that are neither our graphics nor kernels carry no such marks, so there contraction is
  // allowed without a flag.
  return I.hasAllowContract() || I.hasAllowReassoc() ||
         !(isOwnGraphicsModule(I.getModule()) || isKernelModule(I.getModule()));
}

/// In the precision of V.
static bool isExactly(const Value *V, double Number) {
  // Constants are unique within a context, so comparing pointers is enough. Number is first
  // rounded to V's type, which lets 78.233 match although no float holds it exactly.
  return V == ConstantFP::get(V->getType(), Number);
}

//===----------------------------------------------------------------------===//
// Building blocks
//===----------------------------------------------------------------------===//

void replaceValue(Instruction &I, Value *New) {
  // Until the marker is in the module, combine calls without Preserve get undef in place of I.
  // This has to come before replaceAllUsesWith, which would otherwise redirect them to New as
  // well.
  if (!I.getModule()->getNamedMetadata(ModuleName::IselprepareDone))
    I.replaceUsesWithIf(UndefValue::get(I.getType()), [](const Use &U) {
      return Intrinsic::isCombineIntrinsic(getIntrinsicID(U.getUser())) &&
             !cast<Instruction>(U.getUser())->getMetadata(ModuleName::Preserve);
    });
  I.replaceAllUsesWith(New);
}

/// New does what I does, and perhaps what an operand of I has done.
static void markLike(const Instruction &I, Instruction &New) {
  const auto HasMoreBits = [&](const Value *V) {
    return isa<BinaryOperator>(V) && !is_contained(New.operands(), V) &&
           !isMediumArithmetic(*cast<Instruction>(V));
  };
  if (any_of(I.operands(), HasMoreBits))
    markRounded(New);
  else
    markMedium(New);
}

static bool finish(Instruction &I, Value *New, CombineResult *R, bool IsNew = true) {
  if (IsNew && isMedium(I))
    markLike(I, *cast<Instruction>(New));
  replaceValue(I, New);
  if (R) {
    R->Changed = true;
    R->NewValue = IsNew ? dyn_cast<Instruction>(New) : nullptr;
  }
  return true;
}

static Value *call(Instruction &Before, unsigned ID, ArrayRef<Value *> Arguments) {
  IRBuilder<> B(&Before);
  // The flags of the old operation carry over. combineChain depends on this: it accepts a
  // multiply-add as a link only if that allows reassociation.
  B.setFastMathFlags(Before.getFastMathFlags());
  SmallVector<Type *, 1> Types;
  // An overloaded intrinsic is declared for the type of Before, so the float arguments must have
  // that type too.
  if (Intrinsic::isOverloaded(ID))
    Types.push_back(Before.getType());
  return B.CreateCall(Intrinsic::getDeclaration(Before.getModule(), ID, Types), Arguments);
}

static Value *negate(Instruction &Before, Value *V) {
  constexpr unsigned Negate = 1;
  Value *Modifier = ConstantInt::get(Type::getInt32Ty(V->getContext()), Negate);
  return call(Before, Intrinsic::zgpu_absneg, {V, Modifier});
}

static Value *multiplyAdd(Instruction &Before, Value *X, Value *Y, Value *Addend) {
  if (!isa<ConstantFP>(X) && isa<ConstantFP>(Y))
    std::swap(X, Y); // a number has room as the first factor only
  return call(Before, Intrinsic::zgpu_mad, {X, Y, Addend});
}

/// Adding -0 or subtracting 0 changes nothing but denormals, and those only where the ALU hasn't
/// seen them yet.
static bool combineIdentity(Instruction &I, Value *Same, CombineResult *R) {
  if (!isFloatArithmetic(Same) && !all_of(I.users(), isFloatArithmetic))
    return false;
  return finish(I, Same, R, /*IsNew=*/false);
}

static bool addsNothing(const Instruction &I) {
  auto *Zero = dyn_cast<ConstantFP>(I.getOperand(1));
  // x + -0 and x - +0 give x even for x = -0, whereas -0 + +0 would give +0. The wrong sign of
  // zero is therefore accepted only where signed zeros don't matter.
  return Zero && Zero->isZero() &&
         (I.hasNoSignedZeros() || Zero->isNegative() == (I.getOpcode() == Instruction::FAdd));
}

namespace {

/// A multiplication among the operands of a sum.
struct Product {
  Instruction *Mul = nullptr; ///< null when there is none
  // The operand beside Mul. Without a Mul it is simply the second operand.
  Value *Addend = nullptr;
  bool IsSecond = false; ///< the second operand of the sum
  bool MayJoin = false;  ///< it may become part of the sum, and that pays
};

} // namespace

static Instruction *getMul(Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  return I && I->getOpcode() == Instruction::FMul ? I : nullptr;
}

/// The better multiplication; the first one when both are as good.
static Product findProduct(Instruction &I) {
  Value *A = I.getOperand(0), *B = I.getOperand(1);
  auto GetScore = [&](Value *V) {
    auto *Arithmetic = dyn_cast<BinaryOperator>(V);
    return Arithmetic ? getMulCombineScore(*Arithmetic, *I.getParent()) : 0;
  };
  Product P{getMul(A), B};
  // Compares strictly, so a tie keeps the first operand. IsSecond tells combineFSub which side
  // carries the minus.
  if (getMul(B) && (!P.Mul || GetScore(A) < GetScore(B)))
    P = {getMul(B), A, /*IsSecond=*/true};
  // The limit on uses is checked again because a product in the same block scores 4 however many
  // readers it has. With 14 readers it stays out of the sum.
  P.MayJoin = P.Mul && GetScore(P.Mul) >= MinScore && !P.Mul->hasNUsesOrMore(MaxMulUses + 1) &&
              mayContract(*P.Mul);
  return P;
}

/// x * 2 + k = (x + k / 2) * 2. Signs: what the sum does with the product and the addend.
static Value *combineScaledSum(Instruction &I, const Product &P, bool NegatesProduct,
                               bool NegatesAddend) {
  auto *Y = dyn_cast<ConstantFP>(P.Mul->getOperand(1));
  auto *K = dyn_cast<ConstantFP>(P.Addend);
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADD_MUL2) || !I.getType()->isFloatTy() || !Y ||
      !K)
    return nullptr;
  // Only the size of the factor picks the instruction; its sign moves to x further down.
  const APFloat Scale = abs(Y->getValueAPF());
  const bool Doubles = Scale.isExactlyValue(2.0);
  if (!Doubles && !Scale.isExactlyValue(0.5))
    return nullptr;
  APFloat Addend = K->getValueAPF();
  if (NegatesAddend)
    Addend.changeSign();
  // The addend is divided by the scale: x * 2 + 1 becomes (x + 0.5) * 2, and x * 0.5 + 3 becomes
  // (x + 6) / 2. A quotient that is rounded, overflows or ends up denormal is refused, as it would
  // change the result.
  const bool IsExact = Addend.divide(Scale, APFloat::rmNearestTiesToEven) == APFloat::opOK &&
                       (Addend.isNormal() || Addend.isZero());
  if (!IsExact)
    return nullptr;
  Value *X = P.Mul->getOperand(0);
  // Two minus signs cancel: for k - x * -2 the factor is negative and the sum negates the product,
  // so x stays as it is.
  if (Y->isNegative() != NegatesProduct)
    X = negate(I, X);
  return call(I, Doubles ? Intrinsic::zgpu_add_mul2 : Intrinsic::zgpu_add_div2,
              {X, ConstantFP::get(I.getContext(), Addend)});
}

//===----------------------------------------------------------------------===//
// Chains
//===----------------------------------------------------------------------===//

/// Is V only read once, apart from a wish for neighbouring registers?
static bool hasOneReader(const Value &V) {
  return V.hasOneUse() ||
         (V.hasNUses(2) && any_of(V.users(), [](const User *U) { return isCombineCall(U); }));
}

// Chains are reordered, so every link must allow reassociation and have one real reader. Otherwise
// the old value would still be needed after its multiply-add is gone.
static bool isLink(const Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  return I && isa<FPMathOperator>(I) && I->hasAllowReassoc() && hasOneReader(*I);
}

/// T + (a * b + (c * d + e * f))   =>   e * f + (c * d + (a * b + T))
static bool combineChain(Instruction &I, CombineResult *R) {
  if (!isLink(&I))
    return false;
  // The chain may be either operand of the sum. If the first one isn't an intrinsic call, the two
  // change roles.
  Value *P = I.getOperand(0), *T = I.getOperand(1);
  if (!getIntrinsicID(P))
    std::swap(P, T);
  SmallVector<CallInst *, 8> Chain;
  // Follows the addends inward. For T + mad(a, b, mad(c, d, e * f)) Chain holds the calls with a,
  // b and with c, d, and P ends at e * f. Another intrinsic on the way makes the whole attempt
  // fail, before anything has been changed.
  for (; getIntrinsicID(P); P = Chain.back()->getArgOperand(2)) {
    if (getIntrinsicID(P) != Intrinsic::zgpu_mad || !isLink(P))
      return false;
    Chain.push_back(cast<CallInst>(P));
  }
  Instruction *End = getMul(P);
  if (Chain.empty() || !End || !isLink(End) || getMulCombineScore(*End, *I.getParent()) < MinScore)
    return false;

  // Rebuilds from the outside in: mad(a, b, T), then mad(c, d, that), and last mad(e, f, that).
  // All new calls stand before I, where T and the factors are available.
  Value *Sum = T;
  for (CallInst *M : Chain) {
    for (User *U : make_early_inc_range(M->users()))
      if (isCombineCall(U))
        cast<CallInst>(U)->eraseFromParent(); // it stands before the new place
    Sum = call(I, Intrinsic::zgpu_mad, {M->getArgOperand(0), M->getArgOperand(1), Sum});
    M->replaceAllUsesWith(Sum);
  }
  Value *Last = call(I, Intrinsic::zgpu_mad, {End->getOperand(0), End->getOperand(1), Sum});
  finish(I, Last, R);
  // The old calls have given their uses away and are erased here, not by the caller. Whoever walks
  // the block must not hold on to them.
  for (CallInst *M : Chain)
    M->dropAllReferences();
  for (CallInst *M : Chain)
    M->eraseFromParent();
  return true;
}

//===----------------------------------------------------------------------===//
// Rules
//===----------------------------------------------------------------------===//

bool combineFAdd(Instruction &I, CombineResult *R, bool AllowChain) {
  Value *A = I.getOperand(0), *B = I.getOperand(1);
  if (!isScalarOfALU(I))
    return false;
  // Comes before the question about contraction, because leaving out a zero joins no rounding
  // steps and is open to precise values too.
  if (addsNothing(I) && combineIdentity(I, A, R))
    return true;
  // When both operands are the same product, joining one leaves the other reading it, so the
  // multiplication would remain.
  if (A == B || !mayContract(I))
    return false;
  const Product P = findProduct(I);
  if (!P.Mul)
    return AllowChain && combineChain(I, R);
  if (!P.MayJoin)
    return false;
  Value *New = combineScaledSum(I, P, false, false);
  return finish(I, New ? New : multiplyAdd(I, P.Mul->getOperand(0), P.Mul->getOperand(1), P.Addend),
                R);
}

bool combineFSub(Instruction &I, CombineResult *R) {
  Value *A = I.getOperand(0), *B = I.getOperand(1);
  if (!isScalarOfALU(I))
    return false;
  if (addsNothing(I) && combineIdentity(I, A, R))
    return true;
  if (A == B || !mayContract(I))
    return false;
  const Product P = findProduct(I);
  if (!P.MayJoin)
    return false;
  // The minus falls on the product if that is the second operand, otherwise on the addend. 1 - x *
  // 2 becomes (-x + 0.5) * 2, and x * y - z becomes mad(x, y, -z).
  Value *New = combineScaledSum(I, P, P.IsSecond, !P.IsSecond);
  if (!New) {
    Value *X = P.Mul->getOperand(0), *Addend = P.Addend;
    (P.IsSecond ? X : Addend) = negate(I, P.IsSecond ? X : Addend);
    New = multiplyAdd(I, X, P.Mul->getOperand(1), Addend);
  }
  return finish(I, New, R);
}

/// (x + k2) * k = x * k + k * k2. Two constants belong to a formula for noise whose results are
/// known to differ then. A sum that is 0 has the sign of k, the other form has none.
static bool combineDistribution(Instruction &I, ConstantFP &K, CombineResult *R) {
  auto *Sum = dyn_cast<BinaryOperator>(I.getOperand(0));
  // The sum must have no other reader, or it would be computed in addition to the new call.
  if (!I.hasAllowReassoc() || !Sum || Sum->getOpcode() != Instruction::FAdd ||
      !Sum->hasAllowReassoc() || !Sum->hasOneUse())
    return false;
  if ((K.isZero() || K.isNegative()) && !I.hasNoSignedZeros())
    return false;
  auto *K2 = dyn_cast<ConstantFP>(Sum->getOperand(1));
  if (!K2 || K2->isZero() || K2->isInfinity() || K.isInfinity() ||
      (K2->isExactlyValue(1.0) && (isExactly(&K, 78.233) || isExactly(&K, 12.9898))))
    return false;
  // The constants are multiplied here: (x + 3) * 2 becomes mad(x, 2, 6).
  APFloat Product = K.getValueAPF();
  Product.multiply(K2->getValueAPF(), APFloat::rmNearestTiesToEven);
  if (Product.isInfinity()) // too large for a half, but (x - 200) * 400 needn't be
    return false;
  return finish(I,
                call(I, Intrinsic::zgpu_mad,
                     {Sum->getOperand(0), &K, ConstantFP::get(I.getContext(), Product)}),
                R);
}

bool combineFMul(Instruction &I, CombineResult *R) {
  Value *A = I.getOperand(0);
  auto *K = dyn_cast<ConstantFP>(I.getOperand(1));
  if (!isScalarOfALU(I) || !K)
    return false;
  if (K->isExactlyValue(1.0) && combineIdentity(I, A, R))
    return true;
  // Multiplying by -1 only flips the sign, so a modifier on x replaces the multiplication.
  if (K->isExactlyValue(-1.0))
    return finish(I, negate(I, A), R);
  return combineDistribution(I, *K, R);
}

} // namespace zgpu
