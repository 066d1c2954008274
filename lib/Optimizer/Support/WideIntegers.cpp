#include "Optimizer/Support/WideIntegers.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

bool isWideInteger(const Type *Ty) {
  if (!Ty->isIntOrIntVectorTy())
    return false;
  const unsigned Bits = Ty->getScalarSizeInBits();
  return Bits > 32 && Bits <= 64;
}

Type *getEmulatedType(Type *Ty) {
  if (!isWideInteger(Ty))
    return Ty;
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  return FixedVectorType::get(Type::getInt32Ty(Ty->getContext()),
                              2 * (Vector ? Vector->getNumElements() : 1));
}

Constant *getConstantWord(const Constant *C, unsigned Index) {
  Type *Word = Type::getInt32Ty(C->getContext());
  const Constant *Element = C->getType()->isVectorTy() ? C->getAggregateElement(Index / 2) : C;
  if (Element && isa<UndefValue>(Element))
    return ConstantInt::get(Word, 0);
  auto *Int = dyn_cast_or_null<ConstantInt>(Element);
  return Int ? ConstantInt::get(Word, Int->getZExtValue() >> 32 * (Index % 2) & UINT32_MAX)
             : nullptr;
}

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

static Value *makeBinOp(IRBuilderBase &B, Instruction::BinaryOps Opcode, Value *X, Value *Y) {
  const DataLayout &DL = B.GetInsertBlock()->getModule()->getDataLayout();
  if (Value *Known = SimplifyBinOp(Opcode, X, Y, DL))
    return Known;
  return B.CreateBinOp(Opcode, X, Y);
}
static Value *add(IRBuilderBase &B, Value *X, Value *Y) {
  return makeBinOp(B, Instruction::Add, X, Y);
}
static Value *subtract(IRBuilderBase &B, Value *X, Value *Y) {
  return makeBinOp(B, Instruction::Sub, X, Y);
}

/// One instruction, where all three count.
static Value *addThree(IRBuilderBase &B, Value *X, Value *Y, Value *Z) {
  if (any_of(ArrayRef<Value *>{X, Y, Z}, [](Value *V) { return isa<Constant>(V); }))
    return add(B, add(B, X, Y), Z);
  return createCall(B, Intrinsic::zgpu_sad, {B.getInt32Ty()}, {X, Y, Z, B.getInt32(0)});
}

static Value *toWord(IRBuilderBase &B, Value *Bool) { return B.CreateZExt(Bool, B.getInt32Ty()); }

Words addWords(IRBuilderBase &B, Words X, Words Y) {
  Value *Low = add(B, X.Low, Y.Low);
  // A sum that is one of its parts hasn't wrapped.
  if (Low == X.Low || Low == Y.Low)
    return {Low, add(B, X.High, Y.High)};
  Value *Carry = toWord(B, B.CreateICmpULT(Low, X.Low));
  return {Low, addThree(B, X.High, Y.High, Carry)};
}

Words subtractWords(IRBuilderBase &B, Words X, Words Y) {
  Value *High = subtract(B, X.High, Y.High);
  if (!match(Y.Low, m_Zero()))
    High = subtract(B, High, toWord(B, B.CreateICmpULT(X.Low, Y.Low)));
  return {subtract(B, X.Low, Y.Low), High};
}

Words negateWords(IRBuilderBase &B, Words X) {
  return subtractWords(B, {B.getInt32(0), B.getInt32(0)}, X);
}

Words multiplyWords(IRBuilderBase &B, Words X, Words Y) {
  Value *High = createCall(B, Intrinsic::zgpu_mulhi, {}, {X.Low, Y.Low});
  High = addThree(B, High, makeBinOp(B, Instruction::Mul, X.Low, Y.High),
                  makeBinOp(B, Instruction::Mul, X.High, Y.Low));
  return {makeBinOp(B, Instruction::Mul, X.Low, Y.Low), High};
}

Words shiftWords(IRBuilderBase &B, Instruction::BinaryOps Opcode, Words X, Value *Amount) {
  const bool Left = Opcode == Instruction::Shl;
  Value *Sign = Opcode == Instruction::AShr
                    ? makeBinOp(B, Instruction::AShr, X.High, B.getInt32(31))
                    : B.getInt32(0);
  // The word that bits leave, the one that they come to, and what follows them.
  Value *From = Left ? X.Low : X.High, *To = Left ? X.High : X.Low;
  auto MakeWords = [&](Value *F, Value *T) { return Left ? Words{F, T} : Words{T, F}; };
  auto Move = [&](Value *V, Value *By) { return makeBinOp(B, Opcode, V, By); };
  auto MoveBits = [&](Value *V, Value *By) {
    return makeBinOp(B, Left ? Instruction::Shl : Instruction::LShr, V, By);
  };
  auto MoveBack = [&](Value *V, Value *By) {
    return makeBinOp(B, Left ? Instruction::LShr : Instruction::Shl, V, By);
  };
  if (auto *Constant = dyn_cast<ConstantInt>(Amount)) {
    const uint64_t By = Constant->getZExtValue() & 63;
    if (By == 0)
      return X;
    if (By >= 32)
      return MakeWords(Sign, By == 32 ? From : Move(From, B.getInt32(By - 32)));
    return MakeWords(Move(From, B.getInt32(By)),
                     makeBinOp(B, Instruction::Or, MoveBits(To, B.getInt32(By)),
                               MoveBack(From, B.getInt32(32 - By))));
  }
  // In two steps, because a shift by 32 doesn't exist.
  Value *By = B.CreateAnd(Amount, 31);
  Value *Over = MoveBack(MoveBack(From, B.getInt32(1)), B.CreateXor(By, 31));
  Value *Moved = Move(From, By), *Joined = makeBinOp(B, Instruction::Or, MoveBits(To, By), Over);
  Value *IsFar = B.CreateICmpNE(B.CreateAnd(Amount, 32), B.getInt32(0));
  return MakeWords(B.CreateSelect(IsFar, Sign, Moved), B.CreateSelect(IsFar, Moved, Joined));
}

Words combineBits(IRBuilderBase &B, Instruction::BinaryOps Opcode, Words X, Words Y) {
  return {makeBinOp(B, Opcode, X.Low, Y.Low), makeBinOp(B, Opcode, X.High, Y.High)};
}

/// The high words decide, and the low ones when those are equal. Often one pair is enough:
///
///   icmp slt i64 %a, 0   =>   icmp slt i32 a.high, 0
Value *compareWords(IRBuilderBase &B, CmpInst::Predicate Pred, Words X, Words Y) {
  const CmpInst::Predicate LowPred =
      CmpInst::isSigned(Pred) ? CmpInst::getUnsignedPredicate(Pred) : Pred;
  if (X.High == Y.High)
    return B.CreateICmp(LowPred, X.Low, Y.Low);
  if (ICmpInst::isEquality(Pred)) {
    Value *Differences = makeBinOp(B, Instruction::Or, makeBinOp(B, Instruction::Xor, X.Low, Y.Low),
                                   makeBinOp(B, Instruction::Xor, X.High, Y.High));
    return B.CreateICmp(Pred, Differences, B.getInt32(0));
  }
  // The least and the largest number with some high word are on the same side as all others.
  const bool IsLeast = match(Y.Low, m_Zero()), IsLargest = match(Y.Low, m_AllOnes());
  const bool TakesLeast = Pred == CmpInst::ICMP_ULT || Pred == CmpInst::ICMP_SLT ||
                          Pred == CmpInst::ICMP_UGE || Pred == CmpInst::ICMP_SGE;
  if (TakesLeast ? IsLeast : IsLargest)
    return B.CreateICmp(Pred, X.High, Y.High);
  Value *High = toWord(B, B.CreateICmp(Pred, X.High, Y.High));
  Value *Low = toWord(B, B.CreateICmp(LowPred, X.Low, Y.Low));
  return B.CreateICmpNE(B.CreateSelect(B.CreateICmpEQ(X.High, Y.High), Low, High), B.getInt32(0));
}

Words selectWords(IRBuilderBase &B, Value *Condition, Words X, Words Y) {
  return {X.Low == Y.Low ? X.Low : B.CreateSelect(Condition, X.Low, Y.Low),
          X.High == Y.High ? X.High : B.CreateSelect(Condition, X.High, Y.High)};
}

//===----------------------------------------------------------------------===//
// Floats
//===----------------------------------------------------------------------===//

/// 2 to the power of Exponent, which is an i32.
static Value *makePowerOfTwo(IRBuilderBase &B, Value *Exponent) {
  constexpr unsigned Bias = 127, MantissaBits = 23;
  Value *Bits = B.CreateShl(B.CreateAdd(Exponent, B.getInt32(Bias)), MantissaBits);
  return B.CreateBitCast(Bits, B.getFloatTy());
}

Value *convertWordsToFloat(IRBuilderBase &B, Words X, bool IsSigned) {
  if (IsSigned) {
    Value *IsNegative = B.CreateICmpSLT(X.High, B.getInt32(0));
    Value *F = convertWordsToFloat(B, selectWords(B, IsNegative, negateWords(B, X), X), false);
    return B.CreateSelect(IsNegative, B.CreateFNeg(F), F);
  }
  // The upper 32 bits that count decide, and whether anything stands below them.
  Value *Zeros = B.CreateBinaryIntrinsic(Intrinsic::ctlz, X.High, B.getFalse());
  const Words Top = shiftWords(B, Instruction::Shl, X, Zeros);
  Value *Sticky = toWord(B, B.CreateICmpNE(Top.Low, B.getInt32(0)));
  Value *F = B.CreateUIToFP(B.CreateOr(Top.High, Sticky), B.getFloatTy());
  F = B.CreateFMul(F, makePowerOfTwo(B, B.CreateSub(B.getInt32(32), Zeros)));
  return B.CreateSelect(B.CreateICmpEQ(X.High, B.getInt32(0)),
                        B.CreateUIToFP(X.Low, B.getFloatTy()), F);
}

Words convertFloatToWords(IRBuilderBase &B, Value *F, bool IsSigned) {
  Type *Float = B.getFloatTy();
  if (!IsSigned) {
    // Both steps are exact: a float has 24 bits, wherever they are. The GPU's own conversions stay
    // at the ends of their range, and only floats behind it fill the high word.
    Value *High = B.CreateFPToUI(B.CreateFMul(F, ConstantFP::get(Float, 0x1p-32)), B.getInt32Ty());
    Value *HighPart = B.CreateFMul(B.CreateUIToFP(High, Float), ConstantFP::get(Float, 0x1p32));
    Value *Low = B.CreateFPToUI(B.CreateFSub(F, HighPart), B.getInt32Ty());
    Value *IsBehind = B.CreateICmpEQ(High, B.getInt32(UINT32_MAX));
    return {B.CreateSelect(IsBehind, High, Low), High};
  }
  Value *IsNegative = B.CreateFCmpOLT(F, ConstantFP::get(Float, 0.0));
  const Words Size = convertFloatToWords(B, B.CreateSelect(IsNegative, B.CreateFNeg(F), F), false);
  const Words Result = selectWords(B, IsNegative, negateWords(B, Size), Size);
  const Words Lowest{B.getInt32(0), B.getInt32(0x80000000)};
  const Words Highest{B.getInt32(UINT32_MAX), B.getInt32(INT32_MAX)};
  Value *IsOutside = B.CreateICmpSLT(Size.High, B.getInt32(0));
  return selectWords(B, IsOutside, selectWords(B, IsNegative, Lowest, Highest), Result);
}

} // namespace zgpu
