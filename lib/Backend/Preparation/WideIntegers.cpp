//===- WideIntegers.cpp - 64-bit arithmetic in words of 32 bits -----------===//
//
// A 64-bit integer is a pair of registers, and the bit cast to two words costs nothing:
//
//   add i64 %a, %b   =>   %low  = add i32 a.low, b.low
//                         %high = a.high + b.high + (%low < a.low)
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/WideIntegers.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

Optional<Words> findWords(IRBuilderBase &B, Value *V) {
  if (auto *Int = dyn_cast<ConstantInt>(V))
    return Words{B.getInt32(Int->getZExtValue()), B.getInt32(Int->getZExtValue() >> 32)};
  // What joinWords has made, or the front of a product of two words.
  Value *Low, *High;
  if (match(V, m_ZExt(m_Value(Low))) && Low->getType()->getIntegerBitWidth() <= 32)
    return Words{B.CreateZExt(Low, B.getInt32Ty()), B.getInt32(0)};
  if (match(V, m_BitCast(m_InsertElt(m_InsertElt(m_Value(), m_Value(Low), m_Zero()), m_Value(High),
                                     m_One()))) &&
      Low->getType()->isIntegerTy(32))
    return Words{Low, High};
  Constant *LowPart;
  if (match(V, m_BitCast(m_InsertElt(m_Constant(LowPart), m_Value(High), m_One()))) &&
      High->getType()->isIntegerTy(32))
    if (Constant *Element = LowPart->getAggregateElement(0u))
      return Words{Element, High};
  return None;
}

Words splitWords(IRBuilderBase &B, Value *V) {
  if (Optional<Words> Known = findWords(B, V))
    return *Known;
  Value *Pair = B.CreateBitCast(V, FixedVectorType::get(B.getInt32Ty(), 2));
  return {B.CreateExtractElement(Pair, B.getInt32(0)), B.CreateExtractElement(Pair, B.getInt32(1))};
}

Value *joinWords(IRBuilderBase &B, Words W) {
  Value *Pair = UndefValue::get(FixedVectorType::get(B.getInt32Ty(), 2));
  Pair = B.CreateInsertElement(Pair, W.Low, B.getInt32(0));
  Pair = B.CreateInsertElement(Pair, W.High, B.getInt32(1));
  return B.CreateBitCast(Pair, B.getInt64Ty());
}

/// Often a word is zero or a constant, and the operation has a known result.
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

static Value *toWord(IRBuilderBase &B, Value *Bool) { return B.CreateZExt(Bool, B.getInt32Ty()); }

static Words multiply(IRBuilderBase &B, Words X, Words Y) {
  Function *MulHi =
      Intrinsic::getDeclaration(B.GetInsertBlock()->getModule(), Intrinsic::zgpu_mulhi);
  Value *High = B.CreateCall(MulHi, {X.Low, Y.Low});
  for (auto [A, C] : {std::pair(X.Low, Y.High), std::pair(X.High, Y.Low)})
    if (!match(A, m_Zero()) && !match(C, m_Zero()))
      High = add(B, High, makeBinOp(B, Instruction::Mul, A, C));
  return {makeBinOp(B, Instruction::Mul, X.Low, Y.Low), High};
}

/// By an amount below 64.
static Words shift(IRBuilderBase &B, Instruction::BinaryOps Opcode, Words X, Value *Amount) {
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

Value *expandWideOperation(IRBuilderBase &B, BinaryOperator &I) {
  const Instruction::BinaryOps Opcode = I.getOpcode();
  if (I.isIntDivRem())
    return nullptr;
  const Words X = splitWords(B, I.getOperand(0)), Y = splitWords(B, I.getOperand(1));
  switch (Opcode) {
  case Instruction::Add: {
    Value *Low = add(B, X.Low, Y.Low), *High = add(B, X.High, Y.High);
    // A sum that is one of its parts hasn't wrapped.
    if (Low != X.Low && Low != Y.Low)
      High = add(B, High, toWord(B, B.CreateICmpULT(Low, X.Low)));
    return joinWords(B, {Low, High});
  }
  case Instruction::Sub: {
    Value *High = subtract(B, X.High, Y.High);
    if (!match(Y.Low, m_Zero()))
      High = subtract(B, High, toWord(B, B.CreateICmpULT(X.Low, Y.Low)));
    return joinWords(B, {subtract(B, X.Low, Y.Low), High});
  }
  case Instruction::Mul:
    return joinWords(B, multiply(B, X, Y));
  case Instruction::Shl:
  case Instruction::LShr:
  case Instruction::AShr:
    return joinWords(B, shift(B, Opcode, X, Y.Low));
  default:
    return joinWords(B, {makeBinOp(B, Opcode, X.Low, Y.Low), makeBinOp(B, Opcode, X.High, Y.High)});
  }
}

/// The high words decide, and the low ones when those are equal. Often one pair is enough:
///
///   icmp slt i64 %a, 0   =>   icmp slt i32 a.high, 0
Value *compareWide(IRBuilderBase &B, const ICmpInst &I) {
  const Words X = splitWords(B, I.getOperand(0)), Y = splitWords(B, I.getOperand(1));
  const CmpInst::Predicate Pred = I.getPredicate();
  const CmpInst::Predicate LowPred = I.isSigned() ? CmpInst::getUnsignedPredicate(Pred) : Pred;
  if (X.High == Y.High)
    return B.CreateICmp(LowPred, X.Low, Y.Low);
  if (I.isEquality()) {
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

//===----------------------------------------------------------------------===//
// Floats
//===----------------------------------------------------------------------===//

/// 2 to the power of Exponent, which is an i32.
static Value *makePowerOfTwo(IRBuilderBase &B, Value *Exponent) {
  constexpr unsigned Bias = 127, MantissaBits = 23;
  Value *Bits = B.CreateShl(B.CreateAdd(Exponent, B.getInt32(Bias)), MantissaBits);
  return B.CreateBitCast(Bits, B.getFloatTy());
}

Value *convertWideToFloat(IRBuilderBase &B, Value *V, bool IsSigned) {
  Type *I32 = B.getInt32Ty();
  if (IsSigned) {
    Value *IsNegative = B.CreateICmpSLT(splitWords(B, V).High, B.getInt32(0));
    Value *F = convertWideToFloat(B, B.CreateSelect(IsNegative, B.CreateNeg(V), V), false);
    return B.CreateSelect(IsNegative, B.CreateFNeg(F), F);
  }
  // The upper 32 bits that count decide, and whether anything stands below them.
  const Words W = splitWords(B, V);
  Value *Zeros = B.CreateBinaryIntrinsic(Intrinsic::ctlz, W.High, B.getFalse());
  const Words Top = splitWords(B, B.CreateShl(V, B.CreateZExt(Zeros, B.getInt64Ty())));
  Value *Sticky = toWord(B, B.CreateICmpNE(Top.Low, B.getInt32(0)));
  Value *F = B.CreateUIToFP(B.CreateOr(Top.High, Sticky), B.getFloatTy());
  F = B.CreateFMul(F, makePowerOfTwo(B, B.CreateSub(ConstantInt::get(I32, 32), Zeros)));
  return B.CreateSelect(B.CreateICmpEQ(W.High, B.getInt32(0)),
                        B.CreateUIToFP(W.Low, B.getFloatTy()), F);
}

Value *convertFloatToWide(IRBuilderBase &B, Value *F, bool IsSigned) {
  Type *Float = B.getFloatTy();
  if (IsSigned) {
    Value *IsNegative = B.CreateFCmpOLT(F, ConstantFP::get(Float, 0.0));
    Value *V = convertFloatToWide(B, B.CreateSelect(IsNegative, B.CreateFNeg(F), F), false);
    return B.CreateSelect(IsNegative, B.CreateNeg(V), V);
  }
  // Both steps are exact: a float has 24 bits, wherever they are.
  Value *High = B.CreateFPToUI(B.CreateFMul(F, ConstantFP::get(Float, 0x1p-32)), B.getInt32Ty());
  Value *HighPart = B.CreateFMul(B.CreateUIToFP(High, Float), ConstantFP::get(Float, 0x1p32));
  Value *Low = B.CreateFPToUI(B.CreateFSub(F, HighPart), B.getInt32Ty());
  return joinWords(B, {Low, High});
}

} // namespace zgpu
