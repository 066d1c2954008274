//===- MatrixChains.cpp - A vector goes through one matrix after another --===//
//
// Shaders multiply from left to right, and so multiply whole matrices for a single vector. That
// takes up to three times as much as to multiply the vector by each of them:
//
//   seen = (view * model) * p                    =>   view * (model * p)
//
// The front ends do so where the text has them in a row, that of SPIR-V for vertices only, and for
// vertices that of GLSL also where a variable holds the row. What is left has a matrix in a
// variable, or comes from another language.
//
// Matrices are scalars by now. Row r of M * p, where M = A * B, is a sum of sums:
//
//   M[c][r] = sum of A[k][r] * B[c][k]           =>   q[k] = sum of B[c][k] * p[c]
//   out[r]  = sum of M[c][r] * p[c]                   out[r] = sum of A[k][r] * q[k]
//
// It is changed when
//   1. all stands in the same loop, or in none: what a loop finds ready stays so;
//   2. three rows share their q, or two rows are all that reads M. Otherwise q would have no use;
//   3. all operations may be regrouped. What is `invariant` mayn't: which rows are found, and how
//      often, depends on what else the shader does, and its position needs the bits that another
//      shader with the same text gets.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Expressions.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned MostColumns = 4;

namespace {

/// Two factors of a sum's part; the second is null when the first stands alone.
using Factors = std::pair<Value *, Value *>;
using Sum = SmallVector<Factors, MostColumns>;

/// A component of (A * B) * p.
struct Row {
  WeakVH Root; ///< null when an earlier change has left it without readers
  SmallVector<Value *, MostColumns> OfA; ///< A[k][r]
  Value *Rest;                           ///< what else is added
  bool IsOnlyReader;                     ///< of its elements of A * B
};

/// Rows that multiply the same B * p.
struct Product {
  bool IsVectorFirst;                    ///< p * (A * B) has its factors the other way round
  SmallVector<Sum, MostColumns> OfBAndP; ///< for each k the parts of q[k]
  SmallVector<Row, MostColumns> Rows;    ///< from the last to the first
};

/// The blocks of one loop that are in no inner one, or those in no loop.
class SameLoop {
public:
  SameLoop(const LoopInfo &Loops, const BasicBlock &Block)
      : Loops(Loops), Innermost(Loops.getLoopFor(&Block)) {}
  bool contains(const Instruction &I) const { return Loops.getLoopFor(I.getParent()) == Innermost; }

private:
  const LoopInfo &Loops;
  const Loop *Innermost;
};

class MatrixChains : public FunctionPass {
public:
  static char ID;
  MatrixChains() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Vectors through chains of matrices"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

//===----------------------------------------------------------------------===//
// Finding rows
//===----------------------------------------------------------------------===//

/// A sum or product in Place that may be regrouped.
static Instruction *getOperation(Value *V, const SameLoop &Place) {
  auto *I = dyn_cast_or_null<Instruction>(V);
  return I && Place.contains(*I) && I->getType()->isFloatTy() && !isAddOrSub(*I) && mayRegroup(*I)
             ? I
             : nullptr;
}

/// An element of a product of matrices, or what else looks like one.
static Sum readElement(Value *V, const SameLoop &Place) {
  Sum Parts;
  while (Parts.size() != MostColumns) {
    Instruction *I = getOperation(V, Place);
    Parts.push_back(I ? Factors(I->getOperand(0), I->getOperand(1)) : Factors(V, nullptr));
    if (!I || !isMultiplyAdd(*I))
      return Parts;
    V = I->getOperand(2);
  }
  return {};
}

/// What P multiplies with Shared. The number 1 when that stands alone, null when it isn't there.
static Value *getOther(const Factors &P, const Value *Shared) {
  if (P.first == Shared)
    return P.second ? P.second : ConstantFP::get(P.first->getType(), 1);
  return P.second == Shared ? P.first : nullptr;
}

/// The factors that the elements M[0][r] and M[1][r] share: A[k][r] for each k.
static SmallVector<Value *, MostColumns> findShared(const Sum &First, const Sum &Second) {
  SmallVector<Value *, MostColumns> Shared;
  if (First.size() != Second.size() || First.size() < 2)
    return {};
  for (unsigned K = 0; K != First.size(); ++K) {
    Value *V = getOther(Second[K], First[K].first) ? First[K].first : First[K].second;
    if (!V || !getOther(Second[K], V))
      return {};
    Shared.push_back(V);
  }
  return Shared;
}

/// Adds the column of Element to P, as a factor of Component, if it belongs to the row.
static bool addColumn(const Row &R, Value *Element, Value *Component, const SameLoop &Place,
                      Product &P) {
  const Sum Parts = readElement(Element, Place);
  if (Parts.size() != R.OfA.size())
    return false;
  SmallVector<Value *, MostColumns> OfB;
  for (unsigned K = 0; K != Parts.size(); ++K) {
    OfB.push_back(getOther(Parts[K], R.OfA[K]));
    if (!OfB.back())
      return false;
  }
  P.OfBAndP.resize(OfB.size());
  for (unsigned K = 0; K != OfB.size(); ++K)
    P.OfBAndP[K].push_back({OfB[K], Component});
  return true;
}

/// Reads Root as a row: M[0][r] * p[0] + (M[1][r] * p[1] + ...), where the last p may be 1.
static Optional<Product> findRow(Instruction &Root, bool IsVectorFirst, const SameLoop &Place) {
  Instruction *Next = getOperation(Root.getOperand(2), Place);
  if (!Next)
    return None;
  const Sum First = readElement(Root.getOperand(IsVectorFirst), Place);
  Row R = {&Root, findShared(First, readElement(Next->getOperand(IsVectorFirst), Place)), {}, true};
  if (R.OfA.empty()) // of two columns, where p[1] is 1
    R.OfA = findShared(First, readElement(Next, Place));
  if (R.OfA.empty())
    return None;

  Product P = {IsVectorFirst, {}, {}};
  Value *V = &Root;
  for (unsigned C = 0; V && C != MostColumns; ++C) {
    Instruction *I = getOperation(V, Place);
    Value *Element = V, *Component = nullptr;
    if (!C || !addColumn(R, Element, Component, Place, P)) {
      if (!I || !addColumn(R, Element = I->getOperand(IsVectorFirst),
                           Component = I->getOperand(!IsVectorFirst), Place, P))
        break;
      V = isMultiplyAdd(*I) ? I->getOperand(2) : nullptr;
    } else {
      V = nullptr;
    }
    R.IsOnlyReader &= Element->hasOneUse();
  }
  if (P.OfBAndP.empty() || P.OfBAndP[0].size() < 2)
    return None;
  R.Rest = V;
  P.Rows.push_back(std::move(R));
  return P;
}

//===----------------------------------------------------------------------===//
// Writing them anew
//===----------------------------------------------------------------------===//

static Value *addProduct(IRBuilder<> &B, Value *X, Value *Y, Value *Rest) {
  if (!Y || match(X, m_FPOne())) {
    Value *Alone = Y ? Y : X;
    return Rest ? B.CreateFAdd(Alone, Rest) : Alone;
  }
  return Rest ? B.CreateCall(Intrinsic::getDeclaration(B.GetInsertBlock()->getModule(),
                                                       Intrinsic::zgpu_mad, X->getType()),
                             {X, Y, Rest})
              : B.CreateFMul(X, Y);
}

static void rewrite(const Product &P) {
  auto *First = cast<Instruction>(P.Rows.back().Root);
  IRBuilder<> B(First);
  B.setFastMathFlags(First->getFastMathFlags());
  SmallVector<Value *, MostColumns> Vector; // B * p
  for (const Sum &Parts : P.OfBAndP) {
    Value *Component = nullptr;
    for (const auto &[OfB, OfP] : reverse(Parts))
      Component = addProduct(B, OfB, OfP, Component);
    Vector.push_back(Component);
  }
  for (const Row &R : P.Rows) {
    B.SetInsertPoint(cast<Instruction>(R.Root));
    Value *Result = R.Rest;
    for (unsigned K = R.OfA.size(); K--;)
      Result = P.IsVectorFirst ? addProduct(B, Vector[K], R.OfA[K], Result)
                               : addProduct(B, R.OfA[K], Vector[K], Result);
    R.Root->replaceAllUsesWith(Result);
  }
  for (const Row &R : P.Rows)
    if (R.Root)
      RecursivelyDeleteTriviallyDeadInstructions(R.Root);
}

static bool isWorthwhile(const Product &P) {
  return all_of(P.Rows, [](const Row &R) { return R.Root; }) &&
         (P.Rows.size() > 2 ||
          (P.Rows.size() == 2 && all_of(P.Rows, [](const Row &R) { return R.IsOnlyReader; })));
}

/// The rows of a product follow one another. So none of the products behind it reads it, and all
/// can be changed in their order without a look at what the others have become.
static void addRow(SmallVectorImpl<Product> &Products, Product &&P) {
  if (!Products.empty() && Products.back().IsVectorFirst == P.IsVectorFirst &&
      Products.back().OfBAndP == P.OfBAndP)
    Products.back().Rows.push_back(std::move(P.Rows[0]));
  else
    Products.push_back(std::move(P));
}

static bool rewriteProducts(BasicBlock &Block, const SameLoop &Place) {
  SmallVector<Product, 4> Products;
  SmallPtrSet<const Value *, 16> Parts; // of rows that are known
  for (Instruction &I : reverse(Block)) {
    if (!getOperation(&I, Place) || !isMultiplyAdd(I) || Parts.count(&I))
      continue;
    Optional<Product> P = findRow(I, /*IsVectorFirst=*/false, Place);
    if (!P)
      P = findRow(I, /*IsVectorFirst=*/true, Place);
    if (!P)
      continue;
    Value *V = &I;
    for (const auto &[OfB, OfP] : drop_begin(P->OfBAndP[0]))
      if (OfP)
        Parts.insert(V = cast<Instruction>(V)->getOperand(2));
    addRow(Products, std::move(*P));
  }
  bool Changed = false;
  for (const Product &P : Products)
    if (isWorthwhile(P)) {
      rewrite(P);
      Changed = true;
    }
  return Changed;
}

/// Columns were vectors while the matrix was in a variable. Their readers get the components. What
/// nobody has set stays: it has a value, but others choose which.
static bool readComponents(BasicBlock &Block) {
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(Block)) {
    Value *Vector, *Component;
    uint64_t Index;
    if (match(&I, m_ExtractElt(m_Value(Vector), m_ConstantInt(Index))) &&
        (Component = findScalarElement(Vector, Index)) && !isa<UndefValue>(Component)) {
      I.replaceAllUsesWith(Component);
      RecursivelyDeleteTriviallyDeadInstructions(&I);
      Changed = true;
    }
  }
  return Changed;
}

bool MatrixChains::runOnFunction(Function &F) {
  constexpr unsigned MostMatrices = 8; // in a row
  const LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  bool Changed = false;
  for (BasicBlock *Block : depth_first(&F)) { // values may go in a circle where nobody gets
    Changed |= readComponents(*Block);
    for (unsigned N = 1; N != MostMatrices && rewriteProducts(*Block, SameLoop(Loops, *Block)); ++N)
      Changed = true;
  }
  return Changed;
}

char MatrixChains::ID = 0;
static PassEntry<MatrixChains> Entry("matrix-chains", "Vectors through chains of matrices");

FunctionPass *createMatrixChainsPass() { return new MatrixChains; }

} // namespace zgpu
