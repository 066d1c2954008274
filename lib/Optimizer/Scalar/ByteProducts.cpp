//===- ByteProducts.cpp - Dot products of the bytes of two words ----------===//
//
// Quantised networks and filters multiply bytes that they cut out of words. One instruction does
// four of these products and adds them:
//
//   byte(x, 0) * byte(y, 0) + ... + byte(x, 3) * byte(y, 3) + t    =>    dot.product.acc(x, y, t)
//
// Acts on sums of a block whose terms hold all four products of two words, when
//   1. the bytes of a word are all signed or all unsigned, and
//   2. nobody else needs the products or the sums between them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

constexpr unsigned BytesOfWord = 4;

struct Byte {
  Value *Word;
  uint64_t Number; ///< 0 for the lowest
  bool IsSigned;
};

/// The products of two words that have been found in a sum.
struct Products {
  Byte First, Second; ///< of any of them
  std::array<Instruction *, BytesOfWord> Terms = {};
};

class ByteProducts : public FunctionPass {
public:
  static char ID;
  ByteProducts() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

static Optional<Byte> findByte(Value *V) {
  Value *Word;
  uint64_t Shift = 0;
  if (match(V, m_AShr(m_Shl(m_Value(Word), m_ConstantInt(Shift)), m_SpecificInt(24))) &&
      Shift <= 24 && Shift % 8 == 0)
    return Byte{Word, (24 - Shift) / 8, true};
  if (match(V, m_AShr(m_Value(Word), m_SpecificInt(24))))
    return Byte{Word, 3, true};
  if (match(V, m_LShr(m_Value(Word), m_SpecificInt(24))))
    return Byte{Word, 3, false};
  if (match(V, m_And(m_LShr(m_Value(Word), m_ConstantInt(Shift)), m_SpecificInt(255))) &&
      Shift < 32 && Shift % 8 == 0)
    return Byte{Word, Shift / 8, false};
  if (match(V, m_And(m_Value(Word), m_SpecificInt(255))))
    return Byte{Word, 0, false};
  return None;
}

/// The first sum of a row, whose result isn't another term of one.
static bool isWholeSum(const Instruction &I) {
  if (I.getOpcode() != Instruction::Add || !I.getType()->isIntegerTy(32))
    return false;
  auto *User = I.hasOneUse() ? cast<Instruction>(I.user_back()) : nullptr;
  return !User || User->getOpcode() != Instruction::Add || User->getParent() != I.getParent();
}

static SmallVector<Value *, 32> findTerms(Instruction &Sum) {
  constexpr unsigned MostTerms = 256;
  SmallVector<Value *, 32> Terms, Worklist = {Sum.getOperand(1), Sum.getOperand(0)};
  while (!Worklist.empty()) {
    Value *V = Worklist.pop_back_val();
    auto *Part = dyn_cast<BinaryOperator>(V);
    if (Part && Part->getOpcode() == Instruction::Add && Part->hasOneUse() &&
        Part->getParent() == Sum.getParent() && Terms.size() + Worklist.size() < MostTerms)
      Worklist.append({Part->getOperand(1), Part->getOperand(0)});
    else
      Terms.push_back(V);
  }
  return Terms;
}

static void addProduct(SmallVectorImpl<Products> &Found, Instruction &Term) {
  auto A = findByte(Term.getOperand(0)), B = findByte(Term.getOperand(1));
  if (!A || !B || A->Number != B->Number)
    return;
  auto IsAlike = [](const Byte &X, const Byte &Y) {
    return X.Word == Y.Word && X.IsSigned == Y.IsSigned;
  };
  for (Products &P : Found) {
    Instruction *&Place = P.Terms[A->Number];
    if (!Place && ((IsAlike(P.First, *A) && IsAlike(P.Second, *B)) ||
                   (IsAlike(P.First, *B) && IsAlike(P.Second, *A)))) {
      Place = &Term;
      return;
    }
  }
  Found.push_back({*A, *B});
  Found.back().Terms[A->Number] = &Term;
}

static Value *createDotProduct(IRBuilder<> &Builder, const Products &P, Value *Addend) {
  enum Mode : uint64_t { FirstSigned = 1, SecondSigned = 2, ResultSigned = 4 };
  // Signed second factors take two instructions on some chips.
  const bool Swaps = P.Second.IsSigned && !P.First.IsSigned;
  const Byte &First = Swaps ? P.Second : P.First, &Second = Swaps ? P.First : P.Second;
  const uint64_t Bits =
      (First.IsSigned ? FirstSigned | ResultSigned : 0) | (Second.IsSigned ? SecondSigned : 0);
  return createCall(Builder, Intrinsic::zgpu_dot_product_acc, {},
                    {Builder.getInt32(Bits), First.Word, Second.Word, Addend});
}

static bool joinProducts(Instruction &Sum) {
  SmallVector<Value *, 32> Terms = findTerms(Sum);
  SmallVector<Products, 8> Found;
  for (Value *Term : Terms)
    if (match(Term, m_OneUse(m_Mul(m_Value(), m_Value()))))
      addProduct(Found, *cast<Instruction>(Term));
  erase_if(Found, [](const Products &P) { return is_contained(P.Terms, nullptr); });
  if (Found.empty())
    return false;

  SmallPtrSet<Value *, 32> Joined;
  for (const Products &P : Found)
    Joined.insert(P.Terms.begin(), P.Terms.end());
  IRBuilder<> Builder(&Sum);
  Value *Total = nullptr;
  for (Value *Term : Terms)
    if (!Joined.contains(Term))
      Total = Total ? Builder.CreateAdd(Total, Term) : Term;
  Total = Total ? Total : Builder.getInt32(0);
  for (const Products &P : Found)
    Total = createDotProduct(Builder, P, Total);
  Sum.replaceAllUsesWith(Total);
  return true;
}

bool ByteProducts::runOnFunction(Function &F) {
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DP4ACC))
    return false;
  SmallVector<Instruction *, 8> Sums;
  for (BasicBlock &Block : F)
    for (Instruction &I : Block)
      if (isWholeSum(I))
        Sums.push_back(&I);
  SmallVector<WeakTrackingVH, 8> Dead;
  for (Instruction *Sum : Sums)
    if (joinProducts(*Sum))
      Dead.push_back(Sum);
  return RecursivelyDeleteTriviallyDeadInstructionsPermissive(Dead);
}

char ByteProducts::ID = 0;
static PassEntry<ByteProducts> Entry("byte-products", "Dot products of bytes");

FunctionPass *createByteProductsPass() { return new ByteProducts; }

} // namespace zgpu
