#include "Analysis/IndexDecomposer.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Indices of more terms are left whole.
static constexpr unsigned MostTerms = 16, DeepestExpression = 16, DeepestBound = 9;

static bool isValid(const SCEV *S) { return S && !isa<SCEVCouldNotCompute>(S); }

static const APInt *getConstant(const SCEV *S) {
  auto *Constant = dyn_cast_or_null<SCEVConstant>(S);
  return Constant ? &Constant->getAPInt() : nullptr;
}

IndexDecomposer::IndexDecomposer(ScalarEvolution &Evolution) : Evolution(Evolution) {}

const SCEV *IndexDecomposer::getNumber(uint64_t Value) {
  return Evolution.getConstant(Type::getInt32Ty(Evolution.getContext()), Value);
}

void IndexDecomposer::setWorkGroupFacts(ArrayRef<Value *> Sizes, ArrayRef<CallInst *> Ids) {
  for (auto [Size, Id] : zip(Sizes, Ids)) {
    if (!Id || !Id->getType()->isIntegerTy(32))
      continue;
    LocalIds.insert(Id);
    if (Size && Size->getType()->isIntegerTy(32))
      Bounds[Evolution.getSCEV(Id)] = Evolution.getMinusSCEV(Evolution.getSCEV(Size), getNumber(1));
  }
}

//===----------------------------------------------------------------------===//
// Questions about expressions
//===----------------------------------------------------------------------===//

/// The largest value of S; S itself when nothing is known.
const SCEV *IndexDecomposer::upperBound(const SCEV *S, unsigned Depth) {
  if (Depth > DeepestBound || isa<SCEVConstant>(S))
    return S;
  if (const SCEV *Bound = Bounds.lookup(S))
    return Bound;
  const SCEV *Bound = computeUpperBound(S, Depth);
  return Bounds[S] = Bound;
}

/// Does Part make a sum smaller, or turn the order of a product's values round?
static bool isNegative(const SCEV *Part) {
  if (auto *Product = dyn_cast<SCEVMulExpr>(Part))
    Part = Product->getOperand(0); // where its constant stands
  const APInt *Factor = getConstant(Part);
  return Factor && Factor->isNegative();
}

/// What may fall below 0 on the way has no bound: its index would reach into the row before.
const SCEV *IndexDecomposer::computeUpperBound(const SCEV *S, unsigned Depth) {
  if (isa<SCEVAddExpr, SCEVMulExpr>(S)) {
    if (any_of(cast<SCEVNAryExpr>(S)->operands(), isNegative))
      return S;
    SmallVector<const SCEV *, 4> Operands;
    for (const SCEV *Operand : cast<SCEVNAryExpr>(S)->operands())
      Operands.push_back(upperBound(Operand, Depth + 1));
    return isa<SCEVAddExpr>(S) ? Evolution.getAddExpr(Operands) : Evolution.getMulExpr(Operands);
  }
  if (auto *Recurrence = dyn_cast<SCEVAddRecExpr>(S)) {
    const SCEV *Rounds = Evolution.getBackedgeTakenCount(Recurrence->getLoop());
    const SCEV *Step = Recurrence->getStepRecurrence(Evolution);
    if (!Recurrence->isAffine() || !isValid(Rounds) || Rounds->getType() != S->getType() ||
        !getConstant(Step) || isNegative(Step) || isNegative(Recurrence->getStart()))
      return S;
    return Evolution.getAddExpr(upperBound(Recurrence->getStart(), Depth + 1),
                                Evolution.getMulExpr(Rounds, Step));
  }
  if (auto *Quotient = dyn_cast<SCEVUDivExpr>(S))
    return isa<SCEVConstant>(Quotient->getRHS())
               ? Evolution.getUDivExpr(upperBound(Quotient->getLHS(), Depth + 1),
                                       Quotient->getRHS())
               : S;
  Value *Divisor;
  if (auto *Unknown = dyn_cast<SCEVUnknown>(S);
      Unknown && match(Unknown->getValue(), m_URem(m_Value(), m_Value(Divisor))))
    return Evolution.getMinusSCEV(Evolution.getSCEV(Divisor), getNumber(1));
  return S;
}

/// A / B when B divides A; for constants rounded down. Else null.
const SCEV *IndexDecomposer::quotient(const SCEV *A, const SCEV *B) {
  if (A == B)
    return getNumber(1);
  if (B->isOne())
    return A;
  if (B->isZero())
    return nullptr;
  const SCEV *Folded = Evolution.getUDivExpr(A, B);
  if (!isa<SCEVUDivExpr>(Folded))
    return Folded;
  auto *Product = dyn_cast<SCEVMulExpr>(A);
  if (!Product)
    return nullptr;
  SmallVector<const SCEV *, 4> Factors(Product->operands()), Divisors = {B};
  if (auto *Several = dyn_cast<SCEVMulExpr>(B))
    Divisors.assign(Several->op_begin(), Several->op_end());
  for (const SCEV *Divisor : Divisors) {
    auto Found = find(Factors, Divisor);
    if (Found == Factors.end())
      return nullptr;
    Factors.erase(Found);
  }
  Factors.push_back(getNumber(1));
  return Evolution.getMulExpr(Factors);
}

/// The `or` that S is, when no bit meets another one.
Instruction *IndexDecomposer::asDisjointOr(const SCEV *S) {
  auto *Unknown = dyn_cast<SCEVUnknown>(S);
  Value *Other;
  const APInt *Bits;
  if (!Unknown || !match(Unknown->getValue(), m_Or(m_Value(Other), m_APInt(Bits))))
    return nullptr;
  const APInt *Largest = getConstant(upperBound(Evolution.getSCEV(Other)));
  if (!Largest || Bits->countTrailingZeros() < Largest->getActiveBits())
    return nullptr;
  HasReadOr = true;
  return cast<Instruction>(Unknown->getValue());
}

bool IndexDecomposer::mentions(const SCEV *Expression, const Value *V) {
  auto IsValue = [&](const SCEV *S) {
    auto *Unknown = dyn_cast<SCEVUnknown>(S);
    return Unknown && Unknown->getValue() == V;
  };
  auto *Sum = dyn_cast<SCEVAddExpr>(Expression);
  return V && (IsValue(Expression) || (Sum && any_of(Sum->operands(), IsValue)));
}

//===----------------------------------------------------------------------===//
// Sums
//===----------------------------------------------------------------------===//

/// Appends terms whose sum is S.
bool IndexDecomposer::decomposeExpr(TermList &Terms, const SCEV *S, unsigned Depth) {
  const SCEV *One = getNumber(1);
  if (Terms.size() >= MostTerms || ++Depth > DeepestExpression)
    return false;
  if (Instruction *Or = asDisjointOr(S))
    return decomposeExpr(Terms, Evolution.getSCEV(Or->getOperand(0)), Depth) &&
           decomposeExpr(Terms, Evolution.getSCEV(Or->getOperand(1)), Depth);
  if (isa<SCEVConstant>(S)) {
    Terms.push_back({S, nullptr, One});
    return true;
  }
  if (auto *Sum = dyn_cast<SCEVAddExpr>(S))
    return all_of(Sum->operands(),
                  [&](const SCEV *Part) { return decomposeExpr(Terms, Part, Depth); });
  if (auto *Product = dyn_cast<SCEVMulExpr>(S))
    return decomposeProduct(Terms, Product, Depth);
  if (auto *Recurrence = dyn_cast<SCEVAddRecExpr>(S)) {
    const Loop *L = Recurrence->getLoop();
    const SCEV *Rounds = Evolution.getBackedgeTakenCount(L);
    PHINode *Counter = L->getCanonicalInductionVariable();
    if (!Recurrence->isAffine() || !Counter || !isValid(Rounds) ||
        Rounds->getType() != S->getType() || Counter->getType() != S->getType() ||
        !decomposeExpr(Terms, Recurrence->getStart(), Depth))
      return false;
    Terms.push_back({Evolution.getSCEV(Counter), Evolution.getAddExpr(Rounds, One),
                     Recurrence->getStepRecurrence(Evolution), /*IsLoop=*/true});
    return true;
  }
  const SCEV *Bound = upperBound(S);
  if (Bound == S)
    Terms.push_back({nullptr, nullptr, S});
  else
    Terms.push_back({S, Evolution.getAddExpr(Bound, One), One});
  return true;
}

bool IndexDecomposer::decomposeProduct(TermList &Terms, const SCEVMulExpr *Product,
                                       unsigned Depth) {
  for (const SCEV *Factor : Product->operands()) {
    const SCEV *Rest = quotient(Product, Factor);
    if (!Rest)
      continue;
    if (auto *Sum = dyn_cast<SCEVAddExpr>(Factor))
      return all_of(Sum->operands(), [&](const SCEV *Part) {
        return decomposeExpr(Terms, Evolution.getMulExpr(Part, Rest), Depth);
      });
    if (Instruction *Or = asDisjointOr(Factor))
      return all_of(Or->operands(), [&](Value *Part) {
        return decomposeExpr(Terms, Evolution.getMulExpr(Evolution.getSCEV(Part), Rest), Depth);
      });
    if (isa<SCEVAddRecExpr>(Factor)) {
      TermList Own;
      if (!decomposeExpr(Own, Factor, Depth))
        return false;
      for (const DimensionTerm &Term : Own)
        Terms.push_back(
            {Term.Index, Term.Extent, Evolution.getMulExpr(Term.Coefficient, Rest), Term.IsLoop});
      return true;
    }
  }
  for (const SCEV *Factor : Product->operands()) {
    auto *Unknown = dyn_cast<SCEVUnknown>(Factor);
    const SCEV *Bound = upperBound(Factor);
    if (isa<SCEVConstant>(Factor) ||
        (Bound == Factor && !(Unknown && LocalIds.count(Unknown->getValue()))))
      continue;
    const SCEV *Rest = quotient(Product, Factor);
    const SCEV *Extent = Bound == Factor ? nullptr : Evolution.getAddExpr(Bound, getNumber(1));
    if (Rest)
      Terms.push_back({Factor, Extent, Rest});
    else
      Terms.push_back({Product, nullptr, getNumber(1)});
    return true;
  }
  Terms.push_back({nullptr, nullptr, Product});
  return true;
}

//===----------------------------------------------------------------------===//
// Dimensions
//===----------------------------------------------------------------------===//

/// Is A's coefficient known to be the smaller one?
bool IndexDecomposer::comesBefore(const DimensionTerm &A, const DimensionTerm &B) {
  const SCEV *Ratio = quotient(B.Coefficient, A.Coefficient);
  return Ratio && !Ratio->isZero() && !Ratio->isOne();
}

void IndexDecomposer::sortByCoefficient(TermList &Terms) {
  for (unsigned I = 0; I != Terms.size(); ++I)
    for (unsigned J = I + 1; J < Terms.size(); ++J)
      if (comesBefore(Terms[J], Terms[I]))
        std::swap(Terms[I], Terms[J]);
}

/// x and y of `x + y` are one dimension.
void IndexDecomposer::mergeEqualCoefficients(TermList &Terms) {
  for (unsigned I = 0; I + 1 < Terms.size();) {
    DimensionTerm &A = Terms[I], &B = Terms[I + 1];
    if (A.Coefficient != B.Coefficient || !isValid(A.Index) || !isValid(B.Index) ||
        !isValid(A.Extent) || !isValid(B.Extent)) {
      ++I;
      continue;
    }
    A.Index = Evolution.getAddExpr(A.Index, B.Index);
    A.Extent = Evolution.getMinusSCEV(Evolution.getAddExpr(A.Extent, B.Extent), getNumber(1));
    Terms.erase(&B);
  }
}

/// An array can have dimensions in which this index never moves.
void IndexDecomposer::fillGaps(TermList &Terms) {
  const SCEV *Zero = getNumber(0);
  for (unsigned I = 0; I + 1 < Terms.size() && Terms.size() <= MostTerms; ++I) {
    if (!isValid(Terms[I].Index) || !isValid(Terms[I].Extent) || Terms[I].Extent->isOne())
      continue;
    const SCEV *Span = Evolution.getMulExpr(Terms[I].Extent, Terms[I].Coefficient);
    DimensionTerm &Next = Terms[I + 1];
    const SCEV *Ratio = quotient(Next.Coefficient, Span);
    if (!Ratio) {
      Terms[I].Extent = nullptr;
    } else if (!isValid(Next.Index)) {
      Next.Index = Ratio;
      Next.Coefficient = Span;
    } else if (!Ratio->isOne() && !Ratio->isZero() && !Next.Index->isZero()) {
      Terms.insert(&Next, {Zero, nullptr, Span});
    }
  }
  // An inner dimension ends where the next one goes on.
  for (unsigned I = Terms.size() - 1; I-- > 0;)
    if (const SCEV *Ratio = quotient(Terms[I + 1].Coefficient, Terms[I].Coefficient))
      Terms[I].Extent = Ratio;
}

/// Adds a constant to the dimensions that it reaches.
bool IndexDecomposer::distributeOffset(TermList &Terms, uint32_t Offset) {
  for (DimensionTerm &Term : reverse(Terms)) {
    const APInt *Coefficient = getConstant(Term.Coefficient);
    if (!Offset || !Coefficient)
      continue;
    const uint32_t Width = Coefficient->getZExtValue();
    if (!Width)
      return false;
    if (Offset < Width)
      continue;
    if (!isValid(Term.Index))
      return false;
    Term.Index = Evolution.getAddExpr(Term.Index, getNumber(Offset / Width));
    Offset %= Width;
  }
  return !Offset;
}

/// Does every dimension keep to itself?
bool IndexDecomposer::isInRange(const TermList &Terms) {
  for (const DimensionTerm &Term : Terms) {
    const bool IsLast = &Term == &Terms.back();
    if (!isValid(Term.Index) || (!IsLast && !isValid(Term.Extent)))
      return false;
    if (!isValid(Term.Extent))
      continue;
    const APInt *Room = getConstant(Evolution.getMinusSCEV(upperBound(Term.Index), Term.Extent));
    if (!Room || !Room->isNegative())
      return false;
  }
  return true;
}

bool IndexDecomposer::delinearize(TermList &Terms, Value *V, uint64_t ArrayLength) {
  const SCEV *Whole = Evolution.getSCEV(V);
  TermList Parts;
  HasReadOr = false;
  if (!decomposeExpr(Parts, Whole, 0))
    return false;
  uint32_t Offset = 0;
  for (const DimensionTerm &Part : Parts) {
    const APInt *Index = getConstant(Part.Index), *Coefficient = getConstant(Part.Coefficient);
    if (Index && Coefficient && !Part.Extent)
      Offset += Index->getZExtValue() * Coefficient->getZExtValue();
    else
      Terms.push_back(Part);
  }
  if (Terms.empty())
    return false;
  sortByCoefficient(Terms);
  mergeEqualCoefficients(Terms);

  const SCEV *Zero = getNumber(0), *One = getNumber(1);
  const bool HasEnd =
      ArrayLength && isUInt<31>(ArrayLength) && getConstant(Terms.back().Coefficient);
  if (HasEnd)
    Terms.push_back({Zero, One, getNumber(ArrayLength)});
  if (!Terms.front().Coefficient->isOne()) {
    DimensionTerm &Inner = Terms.front();
    if (isValid(Inner.Index) && isValid(Inner.Extent)) {
      Terms.insert(Terms.begin(), {Zero, nullptr, One});
    } else if (!isValid(Inner.Index)) {
      Inner.Index = Inner.Coefficient;
      Inner.Coefficient = One;
    }
  }
  fillGaps(Terms);
  if (HasEnd)
    Terms.pop_back();
  else if (!Terms.empty()) // nobody knows how far it reaches, so it must stay the outermost
    Terms.back().Extent = nullptr;
  if (any_of(Terms, [](const DimensionTerm &Term) {
        const APInt *Coefficient = getConstant(Term.Coefficient);
        return Coefficient && Coefficient->isNegative();
      }))
    return false;
  return !Terms.empty() && Terms.front().Coefficient->isOne() && distributeOffset(Terms, Offset) &&
         isInRange(Terms) && (HasReadOr || linearize(Terms) == Whole);
}

const TermList *IndexDecomposer::decomposeIndex(Value *V, uint64_t ArrayLength) {
  const TermList *&Terms = Known[V];
  if (Terms)
    return Terms;
  auto List = std::make_unique<TermList>();
  if (!V->getType()->isIntegerTy(32) || !delinearize(*List, V, ArrayLength))
    *List = {{Evolution.getSCEV(V), nullptr, nullptr}};
  Lists.push_back(std::move(List));
  return Terms = Lists.back().get();
}

const TermList *IndexDecomposer::permute(const TermList &Terms, ArrayRef<unsigned> Order) {
  if (Order.size() != Terms.size())
    return nullptr;
  auto List = std::make_unique<TermList>();
  const SCEV *Coefficient = getNumber(1);
  for (unsigned From : Order) {
    if (!Coefficient)
      return nullptr;
    const DimensionTerm &Term = Terms[From];
    List->push_back({Term.Index, Term.Extent, Coefficient, Term.IsLoop});
    Coefficient = isValid(Term.Extent) ? Evolution.getMulExpr(Coefficient, Term.Extent) : nullptr;
  }
  Lists.push_back(std::move(List));
  return Lists.back().get();
}

const SCEV *IndexDecomposer::linearize(const TermList &Terms) {
  SmallVector<const SCEV *, 8> Parts = {Terms.front().Index};
  for (const DimensionTerm &Term : drop_begin(Terms))
    Parts.push_back(Evolution.getMulExpr(Term.Index, Term.Coefficient));
  return Evolution.getAddExpr(Parts);
}

const SCEV *IndexDecomposer::difference(const TermList &A, const TermList &B) {
  return Evolution.getMinusSCEV(linearize(A), linearize(B));
}

const SCEV *IndexDecomposer::coefficientOf(const TermList &Terms, const Value *V) {
  for (const DimensionTerm &Term : Terms)
    if (mentions(Term.Index, V))
      return Term.Coefficient;
  return getNumber(0);
}

} // namespace zgpu
