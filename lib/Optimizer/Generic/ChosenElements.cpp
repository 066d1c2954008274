//===- ChosenElements.cpp - One of a few elements, without an index -------===//
//
// A register at an index is reached through a0, which takes about sixteen cycles, and its vector
// must lie in neighbouring registers. Selects find one of a few elements faster:
//
//   %i = select i1 %c, i32 2, i32 %j
//   %x = extractelement <3 x float> %v, i32 %i     =>   %x = select i1 %c, float %v2, float %vj
//
// 1. An element is selected when few conditions choose its index, from constants and from indices
//    that were read just before.
// 2. Otherwise the index itself is asked. That pays only when it is done for all vectors that
//    become one another, and for all that are reached by the same indices.
// 3. Where all these indices are known on each way to their PHIs, elements are read and written
//    there, and need neither. Not when several are only read at one index: selects or a0 find them
//    once, each way would copy them all.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Instructions that selects may take more than the way over a0, and what it saves besides when
/// elements are also written at an index: copies of vectors.
static constexpr unsigned MostExtraWork = 2, WorkOfCopies = 4;
/// Ways to a block on which an element is reached, instead of in the block.
static constexpr unsigned MostWays = 32;
/// To set a0.
static constexpr unsigned WorkOfIndex = 2;

namespace {

class ChosenElements : public FunctionPass {
public:
  static char ID;
  ChosenElements() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Elements by conditions"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  void collectAccesses(Function &F);
  void relateVectors(Function &F);
  void compareWork();
  bool areSelectsCheap(const Value *Index) const {
    const Family All = Families.lookup(Related.getLeaderValue(Index));
    return All.WithSelects <= All.WithIndex + (All.IsWritten ? WorkOfCopies : 0);
  }
  unsigned countConditions(Value *Vector, Value *Index, unsigned Limit) const;
  Value *chooseByConditions(IRBuilder<> &Builder, Value *Vector, Value *Index) const;
  Value *replaceExtract(ExtractElementInst &Extract, const Value *FirstIndex) const;

  /// Extracts and inserts with run-time indices. An index can be read from another vector, and
  /// change with it; here it is what it was at first.
  SmallVector<std::pair<Instruction *, const Value *>, 16> Accesses;
  struct Uses {
    unsigned Accesses = 0, Inserts = 0;
  };
  DenseMap<const Value *, Uses> ByIndex;
  /// Vectors and indices for which it is decided together, and the work that they take.
  EquivalenceClasses<const Value *> Related;
  struct Family {
    unsigned WithIndex = MostExtraWork, WithSelects = 0;
    bool IsWritten = false;
    bool IsKnownBefore = true; ///< all its indices are
  };
  DenseMap<const Value *, Family> Families;
  /// What has been read from a vector at an index, in the block that is looked at.
  DenseMap<std::pair<Value *, Value *>, WeakTrackingVH> Known;
};

} // namespace

static unsigned getCount(const Value *Vector) {
  return cast<FixedVectorType>(Vector->getType())->getNumElements();
}
static unsigned getCount(const Instruction &Access) { return getCount(Access.getOperand(0)); }

/// The index without the limit from IndicesInRange.cpp: the selects end with the last element.
static Value *getIndex(const Instruction &Access) {
  Value *Index = Access.getOperand(Access.getNumOperands() - 1), *Unlimited;
  return match(Index, m_Intrinsic<Intrinsic::umin>(m_Value(Unlimited),
                                                   m_SpecificInt(getCount(Access) - 1)))
             ? Unlimited
             : Index;
}

//===----------------------------------------------------------------------===//
// On the ways here
//===----------------------------------------------------------------------===//

/// Is the index a constant on each way to its PHI, and is all else there as early? Access stands in
/// the PHI's block, or right behind it.
static bool isKnownBefore(const Instruction &Access) {
  auto *Index = dyn_cast<PHINode>(getIndex(Access));
  if (!Index || Index->getNumIncomingValues() > MostWays)
    return false;
  const BasicBlock *Block = Index->getParent(), *Here = Access.getParent();
  return (Here == Block || Here->getSinglePredecessor() == Block) &&
         all_of(Index->incoming_values(), [](const Value *V) { return isa<ConstantInt>(V); }) &&
         all_of(drop_begin(reverse(Access.operands())), [&](const Value *V) {
           auto *I = dyn_cast<Instruction>(V);
           return !I || (I->getParent() == Block ? isa<PHINode>(I) : I->getParent() != Here);
         });
}

/// Replaces Access by what it gives on each way to the PHI of its index.
static void accessBefore(Instruction &Access) {
  auto *Index = cast<PHINode>(getIndex(Access));
  auto *Result = PHINode::Create(Access.getType(), Index->getNumIncomingValues(), "", Index);
  SmallDenseMap<BasicBlock *, Instruction *, 8> Copies; // several cases of a switch are one way
  for (BasicBlock *Way : Index->blocks()) {
    Instruction *&Copy = Copies[Way];
    if (!Copy) {
      Copy = Access.clone();
      for (Use &Operand : Copy->operands())
        Operand = Operand->DoPHITranslation(Index->getParent(), Way);
      const auto *Place = cast<ConstantInt>(Index->getIncomingValueForBlock(Way));
      *std::prev(Copy->op_end()) =
          ConstantInt::get(Place->getType(), Place->getLimitedValue(getCount(Access) - 1));
      Copy->insertBefore(Way->getTerminator());
    }
    Result->addIncoming(Copy, Way);
  }
  Access.replaceAllUsesWith(Result);
}

//===----------------------------------------------------------------------===//
// What is it worth?
//===----------------------------------------------------------------------===//

void ChosenElements::collectAccesses(Function &F) {
  for (Instruction &I : instructions(F)) {
    if (!isa<ExtractElementInst, InsertElementInst>(I))
      continue;
    if (isa<Constant>(I.getOperand(I.getNumOperands() - 1)) ||
        !isa<FixedVectorType>(I.getOperand(0)->getType()))
      continue;
    const Value *Index = getIndex(I);
    Accesses.push_back({&I, Index});
    ++ByIndex[Index].Accesses;
    ByIndex[Index].Inserts += isa<InsertElementInst>(I);
  }
}

void ChosenElements::relateVectors(Function &F) {
  for (Instruction &I : instructions(F))
    if (isa<FixedVectorType>(I.getType()) && isa<PHINode, SelectInst, InsertElementInst>(I))
      for (const Value *Op : I.operands())
        if (Op->getType() == I.getType() && !isa<Constant>(Op))
          Related.unionSets(&I, Op);
  for (auto [I, Index] : Accesses)
    Related.unionSets(I->getOperand(0), Index);
}

void ChosenElements::compareWork() {
  SmallPtrSet<const Value *, 16> Counted;
  for (auto [I, Index] : Accesses) {
    Family &All = Families[Related.getLeaderValue(Index)];
    const unsigned Count = getCount(*I);
    const bool Inserts = isa<InsertElementInst>(I);
    if (Counted.insert(Index).second) {
      All.WithIndex += WorkOfIndex;
      if (Count > 2)
        All.WithSelects += ByIndex[Index].Inserts ? Count : Log2_32_Ceil(Count);
    }
    ++All.WithIndex;
    All.WithSelects += Inserts ? Count : Count - 1;
    All.IsWritten |= Inserts;
    const bool CopiesMany = ByIndex[Index].Accesses > 1 && !ByIndex[Index].Inserts;
    All.IsKnownBefore &= !CopiesMany && isKnownBefore(*I);
  }
}

//===----------------------------------------------------------------------===//
// Selects
//===----------------------------------------------------------------------===//

/// How many conditions choose the element? More than Limit when it takes the index itself.
unsigned ChosenElements::countConditions(Value *Vector, Value *Index, unsigned Limit) const {
  Value *Condition, *IfTrue, *IfFalse;
  if (isa<ConstantInt>(Index) || Known.count({Vector, Index}))
    return 0;
  if (match(Index, m_ZExt(m_Value(Condition))) && Condition->getType()->isIntegerTy(1))
    return 1;
  if (!Limit || !match(Index, m_Select(m_Value(), m_Value(IfTrue), m_Value(IfFalse))))
    return Limit + 1;
  const unsigned Rest = Limit - 1, OfTrue = countConditions(Vector, IfTrue, Rest);
  return OfTrue > Rest ? Limit + 1 : 1 + OfTrue + countConditions(Vector, IfFalse, Rest - OfTrue);
}

Value *ChosenElements::chooseByConditions(IRBuilder<> &Builder, Value *Vector, Value *Index) const {
  auto ExtractElement = [&](uint64_t Number) {
    return Builder.CreateExtractElement(Vector, std::min<uint64_t>(Number, getCount(Vector) - 1));
  };
  if (auto *Fixed = dyn_cast<ConstantInt>(Index))
    return ExtractElement(Fixed->getLimitedValue());
  if (Value *Element = Known.lookup({Vector, Index}))
    return Element;
  auto *I = cast<Instruction>(Index);
  if (isa<ZExtInst>(I))
    return Builder.CreateSelect(I->getOperand(0), ExtractElement(1), ExtractElement(0));
  Value *IfTrue = chooseByConditions(Builder, Vector, I->getOperand(1));
  return Builder.CreateSelect(I->getOperand(0), IfTrue,
                              chooseByConditions(Builder, Vector, I->getOperand(2)));
}

/// Each comparison halves the number of elements that are left, from First to Last.
static Value *chooseByOrder(IRBuilder<> &Builder, Value *Vector, Value *Index, uint64_t First,
                            uint64_t Last) {
  if (First == Last)
    return Builder.CreateExtractElement(Vector, First);
  const uint64_t Middle = (First + Last + 1) / 2;
  Value *IsBefore = Builder.CreateICmpULT(Index, ConstantInt::get(Index->getType(), Middle));
  Value *Before = chooseByOrder(Builder, Vector, Index, First, Middle - 1);
  return Builder.CreateSelect(IsBefore, Before,
                              chooseByOrder(Builder, Vector, Index, Middle, Last));
}

Value *ChosenElements::replaceExtract(ExtractElementInst &Extract, const Value *FirstIndex) const {
  Value *Vector = Extract.getVectorOperand(), *Index = getIndex(Extract);
  const unsigned NumAccesses = ByIndex.lookup(FirstIndex).Accesses;
  const unsigned MostConditions = (WorkOfIndex + NumAccesses + MostExtraWork) / NumAccesses;
  IRBuilder<> Builder(&Extract);
  if (countConditions(Vector, Index, MostConditions) <= MostConditions)
    return chooseByConditions(Builder, Vector, Index);
  return areSelectsCheap(FirstIndex)
             ? chooseByOrder(Builder, Vector, Index, 0, getCount(Extract) - 1)
             : nullptr;
}

/// All elements are written, but only the one at the index changes.
static Value *replaceInsert(InsertElementInst &Insert) {
  Value *Vector = Insert.getOperand(0), *New = Insert.getOperand(1), *Index = getIndex(Insert);
  const unsigned Count = getCount(Insert);
  IRBuilder<> Builder(&Insert);
  Value *IsSecond = Count == 2 ? Builder.CreateIsNotNull(Index) : nullptr;
  Value *Result = Vector;
  for (uint64_t I = 0; I != Count; ++I) {
    Value *Old = Builder.CreateExtractElement(Vector, I);
    Value *Element =
        !IsSecond ? Builder.CreateSelect(
                        Builder.CreateICmp(I + 1 == Count ? CmpInst::ICMP_UGE : CmpInst::ICMP_EQ,
                                           Index, ConstantInt::get(Index->getType(), I)),
                        New, Old)
        : I ? Builder.CreateSelect(IsSecond, New, Old)
            : Builder.CreateSelect(IsSecond, Old, New);
    Result = Builder.CreateInsertElement(Result, Element, I);
  }
  return Result;
}

bool ChosenElements::runOnFunction(Function &F) {
  collectAccesses(F);
  if (Accesses.empty())
    return false;
  relateVectors(F);
  compareWork();
  SmallVector<Instruction *, 16> Dead; // they stay as keys
  const BasicBlock *Block = nullptr;
  for (auto [I, Index] : Accesses) {
    if (Families[Related.getLeaderValue(Index)].IsKnownBefore) {
      accessBefore(*I);
      Dead.push_back(I);
      continue;
    }
    if (I->getParent() != Block)
      Known.clear();
    Block = I->getParent();
    Value *New = nullptr;
    if (auto *Extract = dyn_cast<ExtractElementInst>(I)) {
      New = replaceExtract(*Extract, Index);
      Value *Vector = Extract->getVectorOperand();
      if (New || !isa<Constant>(Vector)) // tables are also read beyond their last element
        Known[{Vector, getIndex(*Extract)}] = New ? New : I;
    } else if (areSelectsCheap(Index)) {
      New = replaceInsert(cast<InsertElementInst>(*I));
    }
    if (!New)
      continue;
    I->replaceAllUsesWith(New);
    Dead.push_back(I);
  }
  for (Instruction *I : Dead)
    I->eraseFromParent();
  Accesses.clear();
  ByIndex.clear();
  Related = {};
  Families.clear();
  Known.clear();
  return !Dead.empty();
}

char ChosenElements::ID = 0;
static PassEntry<ChosenElements> Entry("gpu-choose-elements", "Elements by conditions");

FunctionPass *createChosenElementsPass() { return new ChosenElements(); }

} // namespace zgpu
