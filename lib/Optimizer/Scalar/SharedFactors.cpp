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
// So are those that multiply-adds bring, as in sums of weighted points. Divisions by the same value
// share its reciprocal. What is there last stays alone when too few products would go: its readers
// would wait for one more.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Expressions.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/InstructionKinds.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

using Factors = SmallVector<Value *, 6>;

struct Product {
  Instruction *Root;
  Factors Of;
  bool IsTaken = false;
};

/// Products that have some factors in common.
struct Family {
  SmallVector<Product *, 4> Members;
  SmallVector<unsigned, 4> Shared; ///< places in the first product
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
    // What is added to something costs no product, unless the sum has to begin with one.
    const bool IsAdded = Product.hasOneUse() && isSum(*cast<Instruction>(Product.user_back()));
    if (Found.Parts.size() <= MostParts && !isa<Constant>(Found.Scale) &&
        all_of(Found.Parts, [&](const Part &P) {
          const auto [V, Number] = splitNumber(P);
          return !isa<Constant>(V) && (Number ? isa<Constant>(Number) : !IsAdded);
        }))
      return Found;
  }
  return None;
}

static bool scaleOnce(BasicBlock &Block) {
  SmallVector<ScaledSum, 8> Sums;
  using ScaledValue = std::pair<Value *, Value *>;
  DenseMap<ScaledValue, unsigned> Counts;
  for (Instruction &I : Block)
    if (Optional<ScaledSum> Found = findScaledSum(I)) {
      for (const Part &P : Found->Parts)
        ++Counts[{splitNumber(P).first, Found->Scale}];
      Sums.push_back(std::move(*Found));
    }
  erase_if(Sums, [&](const ScaledSum &S) {
    return any_of(S.Parts, [&](const Part &P) {
      return Counts.lookup({splitNumber(P).first, S.Scale}) < 2;
    });
  });
  // Each point costs a product less, and each value that they are made of one more.
  DenseMap<Value *, int> Gains; ///< by scale
  DenseMap<ScaledValue, Value *> Scaled;
  for (const ScaledSum &S : Sums) {
    ++Gains[S.Scale];
    for (const Part &P : S.Parts)
      Gains[S.Scale] -= Scaled.insert({{splitNumber(P).first, S.Scale}, nullptr}).second;
  }
  erase_if(Sums, [&](const ScaledSum &S) { return Gains.lookup(S.Scale) <= 0; });
  SmallPtrSet<const Value *, 8> Gone;
  for (ScaledSum &S : Sums) {
    if (Gone.count(S.Scale) || any_of(S.Parts, [&](const Part &P) {
          return Gone.count(P.V) || !Scaled.count({splitNumber(P).first, S.Scale});
        }))
      continue;
    llvm::stable_sort(S.Parts,
                      [](const Part &A, const Part &B) { return A.IsNegated < B.IsNegated; });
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
  return !Sums.empty();
}

//===----------------------------------------------------------------------===//
// Components that are scaled alike
//===----------------------------------------------------------------------===//

/// Vectors that are divided by a number are multiplied with one reciprocal.
static bool divideOnce(BasicBlock &Block) {
  MapVector<Value *, SmallVector<Instruction *, 4>> Divisions; ///< by what they divide by
  for (Instruction &I : Block)
    if (I.getOpcode() == Instruction::FDiv && !isa<Constant>(I.getOperand(1)) &&
        I.hasAllowReciprocal() && I.hasAllowReassoc())
      Divisions[I.getOperand(1)].push_back(&I);
  bool Changed = false;
  for (auto &Group : Divisions) {
    auto &Quotients = Group.second;
    if (Quotients.size() < 2)
      continue;
    Value *Divisor = Quotients.front()->getOperand(1); // not the one of the map, which may be gone
    IRBuilder<> B(Quotients.front());
    FastMathFlags Flags = Quotients.front()->getFastMathFlags();
    for (const Instruction *I : Quotients)
      Flags &= I->getFastMathFlags();
    B.setFastMathFlags(Flags);
    Value *Inverse = B.CreateFDiv(ConstantFP::get(Divisor->getType(), 1.0), Divisor);
    for (Instruction *I : Quotients) {
      B.SetInsertPoint(I);
      I->replaceAllUsesWith(
          match(I->getOperand(0), m_FPOne()) ? Inverse : B.CreateFMul(I->getOperand(0), Inverse));
      I->eraseFromParent();
    }
    Changed = true;
  }
  return Changed;
}

/// A product that only serves Reader, as one of its factors.
static bool isFactorOf(const Value *V, const Instruction &Reader) {
  auto *I = dyn_cast<Instruction>(V);
  return I && I->getOpcode() == Instruction::FMul && I->hasOneUse() &&
         I->getParent() == Reader.getParent() && mayRegroup(*I);
}

/// Of a product, or of the one that a multiply-add brings.
static Factors getFactors(Instruction &Product, FastMathFlags &Flags) {
  Factors Found;
  if (!isMultiplyAdd(Product)) {
    for (const Part &P : flatten(Product, Flags))
      Found.push_back(P.V);
    return Found;
  }
  Flags = Product.getFastMathFlags();
  for (unsigned N : {0, 1}) {
    Value *V = Product.getOperand(N);
    FastMathFlags Inner = Flags;
    if (isFactorOf(V, Product))
      append_range(Found, getFactors(*cast<Instruction>(V), Inner));
    else
      Found.push_back(V);
    Flags &= Inner;
  }
  return Found;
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

/// Places in A of the factors that B has, too.
static SmallVector<unsigned, 4> getShared(const Product &A, const Product &B) {
  SmallVector<unsigned, 4> Shared;
  Factors Rest = B.Of;
  for (unsigned Place = 0; Place != A.Of.size(); ++Place)
    if (takeOut(A.Of[Place], Rest))
      Shared.push_back(Place);
  return Shared;
}

/// Then Reader has all factors of I.
static bool isPartOfProduct(const Instruction &I, const Instruction &Reader) {
  return I.getOpcode() == Instruction::FMul &&
         (isPartOf(&I, Reader) || (isMultiplyAdd(Reader) && mayRegroup(Reader) &&
                                   Reader.getOperand(2) != &I && isFactorOf(&I, Reader)));
}

static std::vector<Product> findProducts(BasicBlock &Block) {
  constexpr size_t FewestFactors = 3;
  std::vector<Product> Products;
  for (Instruction &I : Block) {
    if ((I.getOpcode() != Instruction::FMul && !isMultiplyAdd(I)) || !mayRegroup(I) ||
        (I.hasOneUse() && isPartOfProduct(I, *cast<Instruction>(I.user_back()))))
      continue;
    FastMathFlags Flags;
    Factors Of = getFactors(I, Flags);
    if (Of.size() >= FewestFactors)
      Products.push_back({&I, std::move(Of)});
  }
  return Products;
}

/// Comes from memory, a texture or an elementary function.
static bool takesLong(const Instruction &I) {
  if (auto *Element = dyn_cast<ExtractElementInst>(&I))
    return isa<CallInst>(Element->getVectorOperand());
  return I.getOpcode() == Instruction::FDiv || (isa<CallInst>(I) && !isALUInstruction(I));
}

/// The factor that is there last; null when the block begins with all of them.
static const Instruction *getLatest(const Instruction &Product, ArrayRef<Value *> Factors) {
  const Instruction *Latest = nullptr;
  for (const Value *V : Factors) {
    auto *I = dyn_cast<Instruction>(V);
    if (!I || I->getParent() != Product.getParent() || isVariableRead(I))
      continue;
    if (!Latest || takesLong(*I) > takesLong(*Latest) ||
        (takesLong(*I) == takesLong(*Latest) && Latest->comesBefore(I)))
      Latest = I;
  }
  return Latest;
}

/// The first of some neighbours, and those that share the most factors with it.
static Family findFamily(MutableArrayRef<Product> Neighbours) {
  constexpr size_t WorthOfWaiting = 4; // products, for one that begins later
  const Product &First = Neighbours.front();
  Family Found;
  for (const Product &Other : Neighbours.drop_front())
    if (!Other.IsTaken)
      if (auto Shared = getShared(First, Other); Shared.size() > Found.Shared.size())
        Found.Shared = std::move(Shared);
  auto Contains = [&](const Product &P) {
    Factors Shared, Rest = P.Of;
    for (unsigned Place : Found.Shared)
      Shared.push_back(First.Of[Place]);
    return !P.IsTaken && takeOut(Shared, Rest);
  };
  const Instruction *Latest = getLatest(*First.Root, First.Of);
  // What is added waits for the sum in front of it, so arithmetic is there in time.
  const bool IsInTime = !Latest || (isMultiplyAdd(*First.Root) && !takesLong(*Latest));
  if (Found.Shared.size() > 1 && !IsInTime &&
      (Found.Shared.size() - 1) * (count_if(Neighbours, Contains) - 1) < WorthOfWaiting)
    erase_if(Found.Shared, [&](unsigned Place) { return First.Of[Place] == Latest; });
  if (Found.Shared.size() < 2)
    return {};
  for (Product &P : Neighbours)
    if (Contains(P))
      Found.Members.push_back(&P);
  return Found;
}

static Value *multiply(IRBuilder<> &B, ArrayRef<Value *> Factors) {
  Value *Result = Factors.front();
  for (Value *V : Factors.drop_front())
    Result = B.CreateFMul(Result, V);
  return Result;
}

static void replaceFactors(Instruction &Product, ArrayRef<Value *> Factors, IRBuilder<> &B) {
  if (!isMultiplyAdd(Product)) {
    Product.replaceAllUsesWith(multiply(B, Factors));
    eraseExpression(Product);
    return;
  }
  if (Factors.size() == 1) { // others have them all
    Product.replaceAllUsesWith(B.CreateFAdd(Factors[0], Product.getOperand(2)));
    eraseExpression(Product);
    return;
  }
  Value *Old[] = {Product.getOperand(0), Product.getOperand(1)};
  Product.setOperand(0, multiply(B, Factors.drop_back()));
  Product.setOperand(1, Factors.back());
  for (Value *V : Old)
    if (auto *I = dyn_cast<Instruction>(V); I && I->use_empty())
      eraseExpression(*I);
}

static bool multiplyTogether(BasicBlock &Block) {
  constexpr size_t Near = 4; // components are close to each other
  std::vector<Product> Products = findProducts(Block);
  std::vector<Family> Families;
  for (auto Left = makeMutableArrayRef(Products.data(), Products.size()); !Left.empty();
       Left = Left.drop_front()) {
    if (Left.front().IsTaken)
      continue;
    Family Found = findFamily(Left.take_front(Near));
    for (Product *Member : Found.Members)
      Member->IsTaken = true;
    if (!Found.Members.empty())
      Families.push_back(std::move(Found));
  }
  for (const Family &F : Families) {
    Factors Shared;
    Value *Together = nullptr;
    for (const Product *Member : F.Members) {
      // Members can be factors of each other, so these are looked up again.
      FastMathFlags Flags;
      Factors Of = getFactors(*Member->Root, Flags);
      if (Of.size() != Member->Of.size())
        continue;
      IRBuilder<> B(Member->Root);
      B.setFastMathFlags(Flags);
      if (!Together) {
        for (unsigned Place : F.Shared)
          Shared.push_back(Of[Place]);
        Together = multiply(B, Shared);
      }
      if (!takeOut(Shared, Of))
        continue;
      Of.push_back(Together);
      replaceFactors(*Member->Root, Of, B);
    }
  }
  return !Families.empty();
}

namespace {

class SharedFactors : public FunctionPass {
public:
  static char ID;
  SharedFactors() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Multiply shared factors once"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (BasicBlock &Block : F) {
      Changed |= scaleOnce(Block);
      Changed |= divideOnce(Block);
      Changed |= multiplyTogether(Block);
    }
    return Changed;
  }
};

} // namespace

char SharedFactors::ID = 0;

static PassEntry<SharedFactors> Entry("shared-factors", "Multiply shared factors once");

FunctionPass *createSharedFactorsPass() { return new SharedFactors; }

} // namespace zgpu
