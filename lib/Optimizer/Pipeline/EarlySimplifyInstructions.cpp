//===- EarlySimplifyInstructions.cpp - What the combiner would spoil ------===//
//
// Two things have to be done before the first combiner. Shaders count bits by adding fields of 1,
// 2, 4, 8 and 16 bits in pairs, since older versions of their languages had no function for it:
//
//   x = (x & 0x55555555) + (x >> 1 & 0x55555555)
//   ...                                              =>  ctpop(x)
//   x = (x & 0x0000FFFF) + (x >> 16 & 0x0000FFFF)
//
// The combiner takes bits out of the masks that it knows to be 0. It finds the long forms of bit
// reversals and byte swaps itself.
//
// And indices can wrap: `a[x + 0x7FFFFFFF]` is a[0] when x is 0x80000001. The combiner would
// multiply both parts by the size of an element, which takes the upper bits from the constant, and
// the element's number couldn't be found again. A minimum that changes nothing holds them
// together:
//
//   mul nsw (add %x, 0x7FFFFFFF), 4   =>   mul nsw (imin (add %x, 0x7FFFFFFF), 0x1FFFFFFF), 4
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class EarlySimplifyInstructions : public FunctionPass {
public:
  static char ID;
  EarlySimplifyInstructions() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Early Simplify Instructions Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// The value whose fields Sum adds in pairs, each field Shift bits wide; null for another sum.
static Value *matchPairwiseSum(Value *Sum, unsigned Shift) {
  const unsigned Width = Sum->getType()->getIntegerBitWidth();
  const APInt Mask = APInt::getSplat(Width, APInt::getLowBitsSet(2 * Shift, Shift));
  Value *Fields;
  return match(Sum,
               m_c_Add(m_c_And(m_LShr(m_Value(Fields), m_SpecificInt(Shift)), m_SpecificInt(Mask)),
                       m_c_And(m_Deferred(Fields), m_SpecificInt(Mask))))
             ? Fields
             : nullptr;
}

/// The value whose bits Sum counts; null when it counts none.
static Value *matchPopulationCount(Instruction &Sum) {
  const auto *Ty = dyn_cast<IntegerType>(Sum.getType());
  if (!Ty || Sum.getOpcode() != Instruction::Add || Ty->getBitWidth() < 8 ||
      Ty->getBitWidth() > 32 || !isPowerOf2_32(Ty->getBitWidth()))
    return nullptr;
  Value *Fields = &Sum;
  for (unsigned Shift = Ty->getBitWidth() / 2; Shift && Fields; Shift /= 2)
    Fields = matchPairwiseSum(Fields, Shift);
  return Fields;
}

/// Does V clear upper bits by multiplying a value, and dividing it again? The multiplication by the
/// size of an element would stand for both.
static bool clearsUpperBits(const Value *V) {
  const Value *A, *B;
  const APInt *C, *Factor;
  unsigned Bits;
  if (match(V, m_Shr(m_Value(A), m_APInt(C))) && C->ult(32))
    Bits = C->getZExtValue();
  else if (match(V, m_UDiv(m_Value(A), m_Power2(C))))
    Bits = C->logBase2();
  else
    return false;
  return Bits && ((match(A, m_Shl(m_Value(B), m_APInt(Factor))) && Factor->uge(Bits)) ||
                  (match(A, m_c_Mul(m_Value(B), m_APInt(Factor))) &&
                   Factor->countTrailingZeros() >= Bits));
}

/// Would a constant in V lose upper bits when Scale multiplies each part of V instead of the whole?
static bool losesBitsWhenSplit(const Value *V, int64_t Scale, unsigned Depth = 0) {
  constexpr unsigned MostDepth = 6;
  if (!isInt<32>(Scale))
    return true;
  if (auto *Number = dyn_cast<ConstantInt>(V))
    return !isInt<32>(Scale * Number->getSExtValue());
  const Value *A, *B;
  const APInt *C;
  if (Depth == MostDepth)
    return false;
  if (match(V, m_Add(m_Value(A), m_Value(B))) || match(V, m_Sub(m_Value(A), m_Value(B))))
    return losesBitsWhenSplit(A, Scale, Depth + 1) || losesBitsWhenSplit(B, Scale, Depth + 1);
  if (auto *Operation = dyn_cast<BinaryOperator>(V); Operation && Operation->isBitwiseLogicOp())
    return match(V, m_c_BinOp(m_Value(), m_APInt(C))) && !isInt<32>(Scale * C->getSExtValue());
  if (match(V, m_URem(m_Value(), m_Power2(C))))
    return !isInt<32>(Scale * C->getZExtValue());
  if (clearsUpperBits(V))
    return true;
  if (match(V, m_c_Mul(m_Value(A), m_APInt(C))))
    return losesBitsWhenSplit(A, Scale * C->getSExtValue(), Depth + 1);
  if (match(V, m_Shl(m_Value(A), m_APInt(C))) && C->ult(32))
    return losesBitsWhenSplit(A, Scale << C->getZExtValue(), Depth + 1);
  return false;
}

/// Only the products that place an element can't wrap.
static bool holdIndexTogether(Instruction &I) {
  Value *Index;
  const APInt *Size;
  if (!I.getType()->isIntegerTy(32) || !match(&I, m_NSWMul(m_Value(Index), m_APInt(Size))) ||
      !Size->isStrictlyPositive() || !isa<Instruction>(Index) ||
      !losesBitsWhenSplit(Index, Size->getSExtValue()))
    return false;
  IRBuilder<> Builder(&I);
  Value *Largest = Builder.getInt32(INT32_MAX / Size->getSExtValue());
  I.setOperand(0, createCall(Builder, Intrinsic::zgpu_imin, {I.getType()}, {Index, Largest}));
  return true;
}

bool EarlySimplifyInstructions::runOnFunction(Function &F) {
  bool Changed = false;
  SmallVector<WeakTrackingVH, 4> Replaced;
  for (Instruction &I : instructions(F)) {
    Changed |= holdIndexTogether(I);
    Value *Counted = matchPopulationCount(I);
    if (!Counted)
      continue;
    IRBuilder<> Builder(&I);
    I.replaceAllUsesWith(createCall(Builder, Intrinsic::ctpop, {I.getType()}, {Counted}));
    Replaced.push_back(&I);
  }
  RecursivelyDeleteTriviallyDeadInstructions(Replaced);
  return Changed || !Replaced.empty();
}

char EarlySimplifyInstructions::ID = 0;
static PassEntry<EarlySimplifyInstructions> Entry("EarlySimplifyInstructions",
                                                  "Early Simplify Instructions");

FunctionPass *createEarlySimplifyInstructionsPass() { return new EarlySimplifyInstructions(); }

} // namespace zgpu
