//===- ZGPUISelPrepareIntegers.cpp - Integers, compares and selects -------===//
//
//   mul %x, %y                      =>   umul24(%x, %y)    when 24 bits hold both factors
//   add (shl %x, 6), %y             =>   shlg(6, %x, %y)   when no bit is in both
//   shl %x, (and %y, 31)            =>   shl %x, %y        the shifter reads no more bits
//   add (add %x, 5), -5             =>   %x
//   sext (icmp slt %x, %y)          =>   icmpx(%x, %y, slt, 0)
//   select (icmp eq %x, 0), %a, %b  =>   iselx(%x, %b, %a, 0)
//   ubfe(%bits, %offset, %x)        =>   two shifts
//
// All of it is about values that fill one register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static bool isNotNegative(const Value *V, const Instruction &I) {
  return isKnownNonNegative(V, I.getModule()->getDataLayout());
}

//===----------------------------------------------------------------------===//
// Sums and products
//===----------------------------------------------------------------------===//

/// What V is, also when a constant register holds the number.
static const Value *getNumber(const Value *V) {
  if (isa<Constant>(V) || !isConstantRead(V))
    return V;
  auto *Global = dyn_cast<GlobalVariable>(cast<CallInst>(V)->getArgOperand(0));
  const bool IsKnown = Global && Global->isConstant() && Global->hasInitializer() &&
                       Global->getValueType() == V->getType();
  return IsKnown ? Global->getInitializer() : V;
}

/// 32 bits are multiplied in halves, unless 24 bits are enough. A factor of 16 bits spares one
/// step.
static Value *multiply(Instruction &I, IRBuilder<> &B) {
  const DataLayout &DL = I.getModule()->getDataLayout();
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  auto FitsInto = [&](Value *V, unsigned Bits) {
    return MaskedValueIsZero(getNumber(V), APInt::getHighBitsSet(32, 32 - Bits), DL);
  };
  const APInt *Power;
  if (!I.getType()->isIntegerTy(32))
    return nullptr;
  if (match(Y, m_Power2(Power)))
    return B.CreateShl(X, Power->logBase2());
  if (match(Y, m_AllOnes())) // loops that count down
    return B.CreateNeg(X);
  const bool IsShort = FitsInto(X, 24); // it takes a while to find out
  if (IsShort && FitsInto(Y, 24))
    return createCall(B, Intrinsic::zgpu_umul24, I.getType(), {X, Y});
  if (IsShort && FitsInto(X, 16))
    std::swap(X, Y);
  if (isConstantRead(X) || !FitsInto(Y, 16))
    return nullptr;
  Value *Low = createCall(B, Intrinsic::zgpu_umull16, I.getType(), {X, Y});
  return createCall(B, Intrinsic::zgpu_mmadsh, I.getType(), {Y, X, Low});
}

/// One instruction shifts a value and adds bits to it, or masks it.
static Value *joinWithShift(Instruction &I, IRBuilder<> &B) {
  constexpr unsigned ImmBits = 10;
  const bool IsMask = I.getOpcode() == Instruction::And;
  auto IsSource = [](const Value *V) {
    const auto *Int = dyn_cast<ConstantInt>(V);
    return Int ? Int->getValue().isIntN(ImmBits) : !isConstantRead(V);
  };
  for (unsigned Operand : {0, 1}) {
    auto *Shift = dyn_cast<BinaryOperator>(I.getOperand(Operand));
    Value *Other = I.getOperand(1 - Operand);
    if (!Shift || !Shift->hasOneUse() || !IsSource(Other) || !IsSource(Shift->getOperand(1)) ||
        isConstantRead(Shift->getOperand(0)))
      continue;
    const bool IsLeft = Shift->getOpcode() == Instruction::Shl;
    if (!IsLeft && Shift->getOpcode() != Instruction::LShr)
      continue;
    if (I.getOpcode() == Instruction::Add &&
        !haveNoCommonBitsSet(Shift, Other, I.getModule()->getDataLayout()))
      continue;
    const unsigned ID = IsMask   ? IsLeft ? Intrinsic::zgpu_shlm : Intrinsic::zgpu_shrm
                        : IsLeft ? Intrinsic::zgpu_shlg
                                 : Intrinsic::zgpu_shrg;
    return createCall(B, ID, {I.getType(), I.getType()},
                      {Shift->getOperand(1), Shift->getOperand(0), Other});
  }
  return nullptr;
}

/// Combine calls don't count.
static bool hasOtherReader(const Value &V, const Instruction &Reader) {
  return any_of(V.users(), [&](const User *U) { return U != &Reader && !isCombineCall(U); });
}

/// (x + k) + l = x + (k + l), when nobody else needs x + k
static Value *foldAddConstantChain(Instruction &I, IRBuilder<> &B) {
  Value *X;
  const APInt *K, *L;
  if (match(&I, m_c_Add(m_Value(X), m_Zero())) || match(&I, m_Sub(m_Value(X), m_Zero())))
    return X;
  Value *Sum = I.getOperand(0);
  if (!match(I.getOperand(1), m_APInt(L)) || !match(Sum, m_Add(m_Value(X), m_APInt(K))) ||
      hasOtherReader(*Sum, I))
    return nullptr;
  const APInt Total = I.getOpcode() == Instruction::Add ? *K + *L : *K - *L;
  return Total.isZero() ? X : B.CreateAdd(X, ConstantInt::get(I.getType(), Total));
}

/// a * b + c, where a and b can be shorter than c
static Value *lowerDotProductMad(CallInst &I, IRBuilder<> &B, bool IsSigned) {
  Value *X = I.getArgOperand(0), *Y = I.getArgOperand(1), *Addend = I.getArgOperand(2);
  auto *Saturates = dyn_cast<ConstantInt>(I.getArgOperand(3));
  auto IsShort = [](const Value *V) { return V->getType()->isIntegerTy(16); };
  if (!Saturates || IsShort(Addend) || IsShort(X) != IsShort(Y))
    return nullptr;
  Value *Product =
      !IsShort(X)
          ? B.CreateMul(X, Y)
          : createCall(B, IsSigned ? Intrinsic::zgpu_mul16 : Intrinsic::zgpu_umul16, {}, {X, Y});
  if (Saturates->isZero())
    return B.CreateAdd(Product, Addend);
  return createCall(B, IsSigned ? Intrinsic::zgpu_iadd_sat : Intrinsic::zgpu_uadd_sat, I.getType(),
                    {Product, Addend});
}

//===----------------------------------------------------------------------===//
// Shifts
//===----------------------------------------------------------------------===//

/// (x + k) >> s = (x >> s) + (k >> s), when the sum has no carry and k nothing below s
static Value *shiftSum(Instruction &I, IRBuilder<> &B) {
  Value *X;
  const APInt *K, *Amount;
  if (!match(&I, m_LShr(m_Add(m_Value(X), m_APInt(K)), m_APInt(Amount))) ||
      Amount->uge(K->getBitWidth()) || K->countTrailingZeros() < Amount->getZExtValue())
    return nullptr;
  auto *Sum = cast<BinaryOperator>(I.getOperand(0));
  if (!Sum->hasNoUnsignedWrap() && (K->isNegative() || !isNotNegative(X, I)))
    return nullptr;
  return B.CreateNUWAdd(B.CreateLShr(X, I.getOperand(1)),
                        ConstantInt::get(I.getType(), K->lshr(*Amount)));
}

/// mul16(x, k) >> s = mul16(x, k >> s), when no factor is negative
static Value *shiftProduct(Instruction &I, IRBuilder<> &B) {
  const APInt *Amount;
  auto *Product = dyn_cast<CallInst>(I.getOperand(0));
  if (!Product || getIntrinsicID(Product) != Intrinsic::zgpu_mul16 ||
      !match(I.getOperand(1), m_APInt(Amount)) || Amount->uge(16))
    return nullptr;
  auto *K = dyn_cast<ConstantInt>(Product->getArgOperand(1));
  if (!K || K->isNegative() || K->isZero() ||
      K->getValue().countTrailingZeros() < Amount->getZExtValue() ||
      !isNotNegative(Product->getArgOperand(0), I))
    return nullptr;
  return createCall(B, Intrinsic::zgpu_mul16, {},
                    {Product->getArgOperand(0),
                     ConstantInt::get(K->getType(), K->getValue().lshr(Amount->getZExtValue()))});
}

static Value *shift(Instruction &I, IRBuilder<> &B) {
  Value *Amount;
  const unsigned Bits = I.getType()->getScalarSizeInBits();
  if (match(I.getOperand(1), m_Zero()))
    return I.getOperand(0);
  if (match(I.getOperand(1), m_And(m_Value(Amount), m_SpecificInt(Bits - 1)))) {
    // LLVM would fold a shift by a known amount that is too large.
    if (auto *Known = dyn_cast<ConstantInt>(Amount))
      Amount = ConstantInt::get(I.getType(), Known->getZExtValue() & (Bits - 1));
    return B.CreateBinOp(Instruction::BinaryOps(I.getOpcode()), I.getOperand(0), Amount);
  }
  if (I.getOpcode() != Instruction::LShr)
    return nullptr;
  Value *New = shiftSum(I, B);
  return New ? New : shiftProduct(I, B);
}

static Value *choose(IRBuilder<> &B, Value *Condition, Value *IfTrue, Value *IfFalse) {
  if (auto *Known = dyn_cast<ConstantInt>(Condition))
    return Known->isOne() ? IfTrue : IfFalse;
  return B.CreateSelect(Condition, IfTrue, IfFalse);
}

/// A field that ends behind the value's last bit has only the bits that are there.
static Value *lowerBitfieldExtract(CallInst &I, IRBuilder<> &B, bool IsSigned) {
  Type *Ty = I.getType();
  assert(Ty->isIntegerTy() && "bitfield_extract only accepts int");
  Value *Bits = B.CreateZExtOrTrunc(I.getArgOperand(0), Ty);
  Value *Offset = B.CreateZExtOrTrunc(I.getArgOperand(1), Ty), *V = I.getArgOperand(2);
  Value *Zero = ConstantInt::get(Ty, 0);
  auto ShiftRight = [&](Value *X, Value *Amount) {
    return IsSigned ? B.CreateAShr(X, Amount) : B.CreateLShr(X, Amount);
  };
  Value *Left = B.CreateSub(ConstantInt::get(Ty, Ty->getIntegerBitWidth()), Bits);
  Value *Above = B.CreateSub(Left, Offset);
  Value *Inner = ShiftRight(B.CreateShl(V, Above), Left);
  Value *Last = ShiftRight(V, Offset);
  Value *IsEmpty = B.CreateICmpEQ(Bits, Zero), *IsInner = B.CreateICmpSGT(Above, Zero);
  return choose(B, IsEmpty, Zero, choose(B, IsInner, Inner, Last));
}

//===----------------------------------------------------------------------===//
// Compares and selects
//===----------------------------------------------------------------------===//

static Value *extendCompare(CastInst &I, IRBuilder<> &B) {
  enum Mode { AllOnes, One };
  auto *Compare = dyn_cast<CmpInst>(I.getOperand(0));
  if (!Compare)
    return nullptr;
  Type *Compared = Compare->getOperand(0)->getType();
  if (Compared->isPointerTy() ||
      Compared->getScalarSizeInBits() != I.getType()->getScalarSizeInBits())
    return nullptr;
  return createCall(B, isa<ICmpInst>(Compare) ? Intrinsic::zgpu_icmpx : Intrinsic::zgpu_fcmpx,
                    {I.getType(), Compared},
                    {Compare->getOperand(0), Compare->getOperand(1),
                     B.getInt32(Compare->getPredicate()),
                     B.getInt32(isa<ZExtInst>(I) ? One : AllOnes)});
}

static Value *selectByZero(SelectInst &I, IRBuilder<> &B) {
  enum Mode { IsNotZero, IsNotNegative };
  ICmpInst::Predicate Predicate;
  Value *X, *Number, *IfTrue = I.getTrueValue(), *IfFalse = I.getFalseValue();
  if (!match(I.getCondition(), m_ICmp(Predicate, m_Value(X), m_Value(Number))) ||
      !X->getType()->isIntegerTy() ||
      X->getType()->getScalarSizeInBits() != I.getType()->getScalarSizeInBits())
    return nullptr;
  Mode Test;
  if (match(Number, m_Zero()) && ICmpInst::isEquality(Predicate))
    Test = IsNotZero;
  else if ((match(Number, m_Zero()) &&
            (Predicate == ICmpInst::ICMP_SGE || Predicate == ICmpInst::ICMP_SLT)) ||
           (match(Number, m_AllOnes()) && Predicate == ICmpInst::ICMP_SGT))
    Test = IsNotNegative;
  else
    return nullptr;
  if (Predicate == ICmpInst::ICMP_EQ || Predicate == ICmpInst::ICMP_SLT)
    std::swap(IfTrue, IfFalse);
  if (getIntrinsicID(IfTrue) == Intrinsic::zgpu_absneg ||
      getIntrinsicID(IfFalse) == Intrinsic::zgpu_absneg)
    return nullptr; // the select reads a negated float for nothing
  Value *New = createCall(B, Intrinsic::zgpu_iselx, X->getType(),
                          {X, B.CreateBitCast(IfTrue, X->getType()),
                           B.CreateBitCast(IfFalse, X->getType()), B.getInt32(Test)});
  return B.CreateBitCast(New, I.getType());
}

static Value *simplifySelect(CallInst &I) {
  if (match(I.getArgOperand(0), m_One()))
    return I.getArgOperand(1);
  if (match(I.getArgOperand(0), m_Zero()) && match(I.getArgOperand(3), m_Zero()))
    return I.getArgOperand(2);
  return nullptr;
}

/// The instruction has room for a number as its second operand.
static Value *moveConstantBehind(CallInst &I, IRBuilder<> &B) {
  Value *X = I.getArgOperand(0), *Y = I.getArgOperand(1);
  if (!isa<Constant>(X) || isa<Constant>(Y))
    return nullptr;
  return createCall(B, getIntrinsicID(&I), I.getType(), {Y, X});
}

//===----------------------------------------------------------------------===//
// By instruction
//===----------------------------------------------------------------------===//

/// The call goes when nobody reads it. LLVM takes it for one that may do something.
static Value *replaceQuestion(CallInst &I, Constant *Answer) {
  I.setDoesNotAccessMemory();
  I.setDoesNotThrow();
  I.addFnAttr(Attribute::WillReturn);
  return Answer;
}

static Value *simplifyCall(CallInst &I, IRBuilder<> &B) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_ibfe:
    return lowerBitfieldExtract(I, B, /*IsSigned=*/true);
  case Intrinsic::zgpu_ubfe:
    return lowerBitfieldExtract(I, B, /*IsSigned=*/false);
  case Intrinsic::zgpu_dp_imad:
    return lowerDotProductMad(I, B, /*IsSigned=*/true);
  case Intrinsic::zgpu_dp_umad:
    return lowerDotProductMad(I, B, /*IsSigned=*/false);
  case Intrinsic::zgpu_iselx:
    return simplifySelect(I);
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_umull16:
    return moveConstantBehind(I, B);
  case Intrinsic::flt_rounds: {
    constexpr unsigned ToNearest = 1; // what the ALU does
    return replaceQuestion(I, B.getInt32(ToNearest));
  }
  case Intrinsic::workaround_mask:
    return replaceQuestion(I, Constant::getNullValue(I.getType()));
  default:
    return nullptr;
  }
}

Value *ZGPUISelPrepare::visitInteger(Instruction &I, IRBuilder<> &B) {
  if (isa<BinaryOperator>(I)) // elements of vectors have become numbers
    if (Constant *Known = ConstantFoldInstruction(&I, I.getModule()->getDataLayout());
        Known && isa<ConstantInt>(Known))
      return Known;
  switch (I.getOpcode()) {
  case Instruction::Call:
    return simplifyCall(cast<CallInst>(I), B);
  case Instruction::Mul:
    return multiply(I, B);
  case Instruction::Add:
    if (Value *New = joinWithShift(I, B))
      return New;
    return foldAddConstantChain(I, B);
  case Instruction::Sub:
    return foldAddConstantChain(I, B);
  case Instruction::And:
  case Instruction::Or:
    return joinWithShift(I, B);
  case Instruction::Shl:
  case Instruction::LShr:
    return shift(I, B);
  case Instruction::ZExt:
  case Instruction::SExt:
    return extendCompare(cast<CastInst>(I), B);
  case Instruction::Select:
    return selectByZero(cast<SelectInst>(I), B);
  default:
    return nullptr;
  }
}

} // namespace zgpu
