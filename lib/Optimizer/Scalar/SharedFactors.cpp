//===- SharedFactors.cpp - What several products share is multiplied once -===//
//
// Shaders scale vectors, but compute numbers. What scales all components, or many points, is joined
// first:
//
//   x = a.x * s * t                         f = s * t
//   y = a.y * s * t                   =>    x = a.x * f
//   z = a.z * s * t                         y = a.y * f ...
//
//   p = (c * 0.3 + s * 0.9) * r             d = c * r, e = s * r
//   q = (c * 0.5 - s * 0.1) * r       =>    p = d * 0.3 + e * 0.9
//   ...                                     q = d * 0.5 - e * 0.1 ...
//
// Products of uniforms cost nothing, as they are computed before the shader starts. So uniforms are
// only joined with other values when no uniform is left to multiply them with.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Expressions.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class SharedFactors : public FunctionPass {
public:
  static char ID;
  SharedFactors() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Multiply shared factors once"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LazyUniformityAnalysis>();
    preserveCFG(AU);
  }
  bool runOnFunction(Function &F) override;

private:
  using Factors = SmallVector<Value *, 6>;
  struct Product {
    Instruction *Root;
    Factors Of;
    bool IsTaken = false;
  };
  /// Products that have some factors in common.
  struct Family {
    SmallVector<Instruction *, 4> Members;
    SmallVector<unsigned, 4> Shared; ///< places in the first product
  };
  bool isUniform(const Value *V) const { return isa<Constant>(V) || !Uniformity->isNotUniform(V); }
  SmallVector<unsigned, 4> getShared(const Product &A, const Product &B) const;
  std::vector<Family> findFamilies(BasicBlock &Block) const;
  bool scaleOnce(BasicBlock &Block) const;

  LazyUniformityAnalysis *Uniformity = nullptr;
};

/// A product of Scale and a sum of a few values, each times a number.
struct ScaledSum {
  Instruction *Product;
  Value *Scale;
  SmallVector<Part, 8> Parts; ///< of the sum
  FastMathFlags Flags;
};

} // namespace

//===----------------------------------------------------------------------===//
// Points that are scaled alike
//===----------------------------------------------------------------------===//

/// The value that P multiplies with a number, and the number; null when it is the value itself.
static std::pair<Value *, Value *> splitNumber(const Part &P) {
  Value *V, *Number;
  if (P.Factor)
    return isa<Constant>(P.V) ? std::make_pair(P.Factor, P.V) : std::make_pair(P.V, P.Factor);
  if (match(P.V, m_OneUse(m_FMul(m_Value(V), m_Value(Number)))) && isa<Constant>(Number) &&
      mayRegroup(*cast<Instruction>(P.V)))
    return {V, Number};
  return {P.V, nullptr};
}

static Optional<ScaledSum> findScaledSum(Instruction &Product) {
  constexpr unsigned MostParts = 4;
  if (Product.getOpcode() != Instruction::FMul || !mayRegroup(Product))
    return None;
  for (unsigned N : {0, 1}) {
    auto *Sum = dyn_cast<Instruction>(Product.getOperand(N));
    if (!Sum || !Sum->hasOneUse() || Sum->getParent() != Product.getParent() || !isSum(*Sum) ||
        !mayRegroup(*Sum))
      continue;
    ScaledSum Found = {&Product, Product.getOperand(1 - N), {}, {}};
    Found.Parts = flatten(*Sum, Found.Flags);
    Found.Flags &= Product.getFastMathFlags();
    if (Found.Parts.size() <= MostParts && !isa<Constant>(Found.Scale) &&
        all_of(Found.Parts, [](const Part &P) {
          const auto [V, Number] = splitNumber(P);
          return !isa<Constant>(V) && (!Number || isa<Constant>(Number));
        }))
      return Found;
  }
  return None;
}

/// Each point costs a product less, and each value that they are made of one more.
bool SharedFactors::scaleOnce(BasicBlock &Block) const {
  constexpr unsigned ManyPoints = 3;
  SmallVector<ScaledSum, 8> Sums;
  DenseMap<std::pair<Value *, Value *>, unsigned> Counts; ///< of a value and its scale
  for (Instruction &I : Block)
    if (Optional<ScaledSum> Found = findScaledSum(I)) {
      if (all_of(Found->Parts, [&](const Part &P) { return isUniform(splitNumber(P).first); }))
        continue;
      for (const Part &P : Found->Parts)
        ++Counts[{splitNumber(P).first, Found->Scale}];
      Sums.push_back(std::move(*Found));
    }
  SmallPtrSet<const Value *, 8> Gone;
  DenseMap<std::pair<Value *, Value *>, Value *> Scaled;
  for (ScaledSum &S : Sums) {
    if (Gone.count(S.Scale) || any_of(S.Parts, [&](const Part &P) {
          return Gone.count(P.V) || Counts.lookup({splitNumber(P).first, S.Scale}) < ManyPoints;
        }))
      continue;
    IRBuilder<> B(S.Product);
    B.setFastMathFlags(S.Flags);
    Value *Result = nullptr;
    for (const Part &P : S.Parts) {
      const auto [V, Number] = splitNumber(P);
      Value *&Shared = Scaled[{V, S.Scale}];
      if (!Shared)
        Shared = B.CreateFMul(V, S.Scale);
      Value *Point = Number ? B.CreateFMul(Shared, Number) : Shared;
      Result = !Result       ? P.IsNegated ? B.CreateFNeg(Point) : Point
               : P.IsNegated ? B.CreateFSub(Result, Point)
                             : B.CreateFAdd(Result, Point);
    }
    S.Product->replaceAllUsesWith(Result);
    Gone.insert(S.Product);
    eraseExpression(*S.Product);
  }
  return !Scaled.empty();
}

//===----------------------------------------------------------------------===//
// Components that are scaled alike
//===----------------------------------------------------------------------===//

/// Vectors divided by a number have a reciprocal for each component.
static bool joinReciprocals(BasicBlock &Block) {
  DenseMap<Value *, Instruction *> Known; ///< by what is inverted
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(Block)) {
    Value *Divisor;
    if (!match(&I, m_FDiv(m_FPOne(), m_Value(Divisor))))
      continue;
    Instruction *&First = Known[Divisor];
    if (!First) {
      First = &I;
      continue;
    }
    First->andIRFlags(&I);
    I.replaceAllUsesWith(First);
    I.eraseFromParent();
    Changed = true;
  }
  return Changed;
}

static SmallVector<Value *, 6> getFactors(Instruction &Product, FastMathFlags &Flags) {
  SmallVector<Value *, 6> Factors;
  for (const Part &P : flatten(Product, Flags))
    Factors.push_back(P.V);
  return Factors;
}

/// Takes Part out of Whole. Returns false when it isn't there as often.
static bool takeOut(ArrayRef<Value *> Part, SmallVectorImpl<Value *> &Whole) {
  for (Value *V : Part) {
    auto Place = find(Whole, V);
    if (Place == Whole.end())
      return false;
    Whole.erase(Place);
  }
  return true;
}

/// Places in A of the factors that pay when they are joined for both.
SmallVector<unsigned, 4> SharedFactors::getShared(const Product &A, const Product &B) const {
  SmallVector<unsigned, 4> Shared;
  Factors RestOfA, RestOfB = B.Of;
  for (unsigned Place = 0; Place != A.Of.size(); ++Place)
    if (takeOut(A.Of[Place], RestOfB))
      Shared.push_back(Place);
    else
      RestOfA.push_back(A.Of[Place]);
  auto IsUniform = [this](const Value *V) { return isUniform(V); };
  if (Shared.size() > 1 && (any_of(RestOfA, IsUniform) || any_of(RestOfB, IsUniform)))
    erase_if(Shared, [&](unsigned Place) { return isUniform(A.Of[Place]); });
  return Shared;
}

std::vector<SharedFactors::Family> SharedFactors::findFamilies(BasicBlock &Block) const {
  constexpr size_t FewestFactors = 3, Near = 4; // components are close to each other
  std::vector<Product> Products;
  for (Instruction &I : Block) {
    if (I.getOpcode() != Instruction::FMul || !mayRegroup(I) ||
        (I.hasOneUse() && isPartOf(&I, *cast<Instruction>(I.user_back()))))
      continue;
    FastMathFlags Flags;
    Factors Of = getFactors(I, Flags);
    if (Of.size() >= FewestFactors)
      Products.push_back({&I, std::move(Of)});
  }
  std::vector<Family> Families;
  for (size_t First = 0; First < Products.size(); ++First) {
    const Product &A = Products[First];
    auto Others =
        makeMutableArrayRef(Products.data(), Products.size()).slice(First).take_front(Near);
    Family Found;
    for (const Product &B : Others.drop_front())
      if (!A.IsTaken && !B.IsTaken)
        if (auto Shared = getShared(A, B); Shared.size() > std::max<size_t>(Found.Shared.size(), 1))
          Found.Shared = std::move(Shared);
    if (Found.Shared.empty())
      continue;
    Factors Shared;
    for (unsigned Place : Found.Shared)
      Shared.push_back(A.Of[Place]);
    for (Product &P : Others)
      if (Factors Rest = P.Of; !P.IsTaken && takeOut(Shared, Rest)) {
        P.IsTaken = true;
        Found.Members.push_back(P.Root);
      }
    Families.push_back(std::move(Found));
  }
  return Families;
}

static Value *multiply(IRBuilder<> &B, ArrayRef<Value *> Factors) {
  Value *Result = Factors.front();
  for (Value *V : Factors.drop_front())
    Result = B.CreateFMul(Result, V);
  return Result;
}

/// Members can be factors of each other, so these are looked up again.
static void multiplyTogether(ArrayRef<Instruction *> Members, ArrayRef<unsigned> Places) {
  SmallVector<Value *, 6> Shared;
  Value *Together = nullptr;
  for (Instruction *Product : Members) {
    FastMathFlags Flags;
    SmallVector<Value *, 6> Factors = getFactors(*Product, Flags);
    IRBuilder<> B(Product);
    B.setFastMathFlags(Flags);
    if (!Together) {
      for (unsigned Place : Places)
        Shared.push_back(Factors[Place]);
      Together = multiply(B, Shared);
    }
    if (!takeOut(Shared, Factors))
      continue;
    Factors.push_back(Together);
    Product->replaceAllUsesWith(multiply(B, Factors));
    eraseExpression(*Product);
  }
}

bool SharedFactors::runOnFunction(Function &F) {
  Uniformity = &getAnalysis<LazyUniformityAnalysis>();
  bool Changed = false;
  for (BasicBlock &Block : F) {
    Changed |= scaleOnce(Block);
    Changed |= joinReciprocals(Block);
    for (const Family &Found : findFamilies(Block)) {
      multiplyTogether(Found.Members, Found.Shared);
      Changed = true;
    }
  }
  return Changed;
}

char SharedFactors::ID = 0;

static PassEntry<SharedFactors> Entry("shared-factors", "Multiply shared factors once");

FunctionPass *createSharedFactorsPass() { return new SharedFactors; }

} // namespace zgpu
