//===- TransposeCandidate.cpp - Does another layout pay, and how ----------===//
//
// An invocation that reads tile[0][x], tile[1][x], ... needs an instruction for each. When the rows
// are the inner dimension, one instruction reads four:
//
//   load tile[x], load tile[32 + x], ...   =>   load <4 x float> tile[4 * x]
//
// The layout changes when all of these hold:
//   1. a barrier stands between all stores and all loads;
//   2. all indices have the same dimensions;
//   3. the accesses take fewer transactions of local memory, counted with the rounds of loops.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Transpose/TransposeCandidate.h"
#include "Foundation/Chips.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"

using namespace llvm;

namespace zgpu {

void TransposeCandidate::recordAccess(Instruction &Access) {
  const bool Continues =
      !Groups.empty() &&
      (Groups.back().empty() || (Groups.back().front()->getParent() == Access.getParent() &&
                                 Groups.back().front()->getOpcode() == Access.getOpcode()));
  if (!Continues)
    Groups.emplace_back();
  Groups.back().push_back(&Access);
}

const TermList *TransposeCandidate::getTerms(const Instruction *Access) const {
  return Terms.lookup(getLoadStorePointerOperand(Access));
}

//===----------------------------------------------------------------------===//
// Conditions
//===----------------------------------------------------------------------===//

bool TransposeCandidate::isStoredBeforeLoaded(const TransposeFacts &Facts) const {
  return any_of(Facts.Barriers, [&](const Instruction *Barrier) {
    return all_of(Groups, [&](const AccessGroup &Group) {
      if (Group.empty())
        return true;
      const Instruction *Last = Group.back();
      if (isa<LoadInst>(Last))
        return Facts.Dominators.dominates(Barrier, Group.front());
      return Last->getParent() == Barrier->getParent()
                 ? !Facts.Dominators.dominates(Barrier, Last)
                 : Facts.PostDominators.dominates(Barrier->getParent(), Last->getParent());
    });
  });
}

bool TransposeCandidate::decomposeIndices(const TransposeFacts &Facts) {
  const TermList *First = nullptr;
  for (GetElementPtrInst *Address : Addresses) {
    const TermList *List =
        Facts.Decomposer.decomposeIndex(Address->getOperand(Address->getNumOperands() - 1), Length);
    First = First ? First : List;
    if (List->size() < 2 || List->size() != First->size() ||
        !all_of(zip(*List, *First), [](const auto &Pair) {
          const auto &[A, B] = Pair;
          return A.Extent == B.Extent && A.Coefficient == B.Coefficient;
        }))
      return false;
    Terms[Address] = List;
  }
  return First;
}

/// What one invocation accesses in a row comes first, then what its neighbours do.
bool TransposeCandidate::chooseDimensionOrder(const TransposeFacts &Facts) {
  Optional<unsigned> Lane, Row;
  for (const AccessGroup &Group : Groups) {
    if (Group.empty() || (Lane && Row))
      continue;
    const TermList &First = *getTerms(Group[0]);
    const TermList *Second = Group.size() > 1 ? getTerms(Group[1]) : nullptr;
    for (unsigned K = 0; K != First.size(); ++K) {
      if (!First[K].Extent)
        continue;
      if (!Lane && IndexDecomposer::mentions(First[K].Index, Facts.LocalId))
        Lane = K;
      if (!Row && Second && First[K].Index != (*Second)[K].Index &&
          isa<SCEVConstant>(Facts.Evolution.getMinusSCEV((*Second)[K].Index, First[K].Index)))
        Row = K;
    }
  }
  if (Lane == Row || (!Row && *Lane == 0))
    return false;
  const unsigned Dimensions = Terms.begin()->second->size();
  Order.clear();
  for (unsigned K = 0; K != Dimensions; ++K)
    Order.push_back(K);
  if (!Row) {
    std::swap(Order[0], Order[*Lane]);
    return true;
  }
  if (Lane && *Lane != 1)
    std::swap(Order[1], Order[*Lane]);
  std::swap(Order[0], *find(Order, *Row));
  return true;
}

//===----------------------------------------------------------------------===//
// Costs
//===----------------------------------------------------------------------===//

/// Each run of neighbouring elements is one access of up to four. It takes the transactions that
/// its lanes need, and a cycle for each element.
Optional<unsigned> TransposeCandidate::getGroupCost(const TransposeFacts &Facts,
                                                    ArrayRef<const TermList *> Accesses) const {
  const GpuCapabilities &Chip = getTargetFeatures();
  const unsigned MaxElements = Chip.getUnsignedValue(ChipValue::LocalAccessMaxElements);
  const unsigned Lanes = Chip.getUnsignedValue(ChipValue::LocalAccessLanes);
  unsigned AtOnce = Chip.getUnsignedValue(ChipValue::LocalLanesPerTransaction);
  const unsigned Width = Chip.getUnsignedValue(ChipValue::LocalBytesPerTransaction);

  auto *Distance =
      dyn_cast<SCEVConstant>(Facts.Decomposer.coefficientOf(*Accesses.front(), Facts.LocalId));
  if (!Distance)
    return None;
  const unsigned Bytes = std::max(Element->getScalarSizeInBits(), 16u) / 8;
  if (const uint64_t Stride = Bytes * Distance->getAPInt().getZExtValue())
    AtOnce = std::min<uint64_t>(AtOnce, (Width - Bytes) / Stride + 1);
  const unsigned Transactions = AtOnce ? (Lanes - 1) / AtOnce + 1 : 1;

  unsigned Cost = 0, Run = 1;
  for (unsigned I = 1; I != Accesses.size(); ++I) {
    const bool Continues =
        Run < MaxElements && Facts.Decomposer.difference(*Accesses[I], *Accesses[I - 1])->isOne();
    if (!Continues)
      Cost += std::max(Transactions, Run + 1);
    Run = Continues ? Run + 1 : 1;
  }
  return Cost + std::max(Transactions, Run + 1);
}

bool TransposeCandidate::computeCosts(const TransposeFacts &Facts) {
  ScalarEvolution &Evolution = Facts.Evolution;
  Costs.clear();
  for (const AccessGroup &Group : Groups) {
    if (Group.empty())
      continue;
    SmallVector<const TermList *, 8> Before, After;
    for (const Instruction *Access : Group) {
      Before.push_back(getTerms(Access));
      After.push_back(Facts.Decomposer.permute(*Before.back(), Order));
      if (!After.back())
        return false;
    }
    const Optional<unsigned> Old = getGroupCost(Facts, Before), New = getGroupCost(Facts, After);
    if (!Old || !New)
      return false;
    const SCEV *Rounds = Evolution.getOne(Type::getInt32Ty(Evolution.getContext()));
    for (const DimensionTerm &Term : *Before.front())
      if (Term.IsLoop)
        Rounds = Evolution.getMulExpr(Rounds, Term.Extent);
    Costs.push_back({*Old, *New, Rounds});
  }
  return !Costs.empty();
}

/// Where nothing gets dearer, the rounds don't matter.
bool TransposeCandidate::isWorthwhile() const {
  if (none_of(Costs, [](const GroupCost &Cost) { return Cost.After > Cost.Before; }))
    return any_of(Costs, [](const GroupCost &Cost) { return Cost.After < Cost.Before; });
  int64_t Sum = 0;
  for (const GroupCost &Cost : Costs) {
    if (Cost.After == Cost.Before)
      continue;
    auto *Rounds = dyn_cast<SCEVConstant>(Cost.Rounds);
    if (!Rounds)
      return false;
    Sum += (int64_t(Cost.After) - Cost.Before) * Rounds->getAPInt().getZExtValue();
  }
  return Sum <= 0;
}

//===----------------------------------------------------------------------===//
// The new layout
//===----------------------------------------------------------------------===//

bool TransposeCandidate::rewriteIndices(const TransposeFacts &Facts) {
  SmallVector<std::pair<GetElementPtrInst *, const SCEV *>, 8> Indices;
  for (GetElementPtrInst *Address : Addresses) {
    const TermList *New = Facts.Decomposer.permute(*Terms[Address], Order);
    const SCEV *Index = New ? Facts.Decomposer.linearize(*New) : nullptr;
    // All that it is made of stands in front of the old index.
    if (!Index || !isSafeToExpand(Index, Facts.Evolution))
      return false;
    Indices.push_back({Address, Index});
    Terms[Address] = New;
  }
  const DataLayout &DL = Addresses.front()->getModule()->getDataLayout();
  SCEVExpander Expander(Facts.Evolution, DL, "transposed");
  for (auto [Address, Index] : Indices)
    Address->setOperand(Address->getNumOperands() - 1,
                        Expander.expandCodeFor(Index, Index->getType(), Address));
  return true;
}

/// Replaces accesses of neighbouring elements by one: loads by the first, stores by the last.
void TransposeCandidate::mergeAccesses(ArrayRef<Instruction *> Run) {
  auto *First = cast<GetElementPtrInst>(getLoadStorePointerOperand(Run.front()));
  auto *Vector = FixedVectorType::get(Element, Run.size());
  const bool IsLoad = isa<LoadInst>(Run.front());
  const Align Alignment = getLoadStoreAlignment(Run.front()); // that of one element
  IRBuilder<> Builder(IsLoad ? Run.front() : Run.back());
  Value *Address =
      Builder.CreateBitCast(First, Vector->getPointerTo(First->getPointerAddressSpace()));
  if (IsLoad) {
    Value *Whole = Builder.CreateAlignedLoad(Vector, Address, Alignment);
    for (unsigned I = 0; I != Run.size(); ++I)
      Run[I]->replaceAllUsesWith(Builder.CreateExtractElement(Whole, I));
  } else {
    Value *Whole = UndefValue::get(Vector);
    for (unsigned I = 0; I != Run.size(); ++I)
      Whole = Builder.CreateInsertElement(Whole, cast<StoreInst>(Run[I])->getValueOperand(), I);
    Builder.CreateAlignedStore(Whole, Address, Alignment);
  }
  for (Instruction *Access : Run)
    Access->eraseFromParent();
}

/// Accesses that follow one another in the code and in the array become vectors.
void TransposeCandidate::vectorizeGroup(const TransposeFacts &Facts, const AccessGroup &Group) {
  const unsigned MaxElements = getChipValue(ChipValue::LocalAccessMaxElements);
  SmallVector<Instruction *, 4> Run;
  const TermList *Last = nullptr;
  auto Close = [&] {
    if (Run.size() > 1)
      mergeAccesses(Run);
    Run.clear();
  };
  for (Instruction *Access : Group) {
    const TermList *Next = getTerms(Access);
    if (Run.size() == MaxElements || (Last && !Facts.Decomposer.difference(*Next, *Last)->isOne()))
      Close();
    Run.push_back(Access);
    Last = Next;
  }
  Close();
}

bool TransposeCandidate::attempt(const TransposeFacts &Facts) {
  if (!IsEligible || Addresses.empty() || !isStoredBeforeLoaded(Facts) ||
      !decomposeIndices(Facts) || !chooseDimensionOrder(Facts) || !computeCosts(Facts) ||
      !isWorthwhile() || !rewriteIndices(Facts))
    return false;
  for (const AccessGroup &Group : Groups)
    vectorizeGroup(Facts, Group);
  return true;
}

} // namespace zgpu
