//===- VectorReplacement.cpp - Arrays that live in registers --------------===//
//
// LLVM's SROA makes values of arrays whose indices are all known. An array with a run-time
// index stays in memory, which is slow on the GPU; but the GPU can also index its registers.
// For that the array becomes a vector, with a lane for each element:
//
//   %p = getelementptr [6 x float], [6 x float]* %a, i32 0, i32 %i
//   store float %x, float* %p         =>   %a.1 = insertelement <6 x float> %a.0, float %x, i32 %i
//
// An array of vectors becomes a vector for each of their components. A table, of which only
// constants are ever stored, takes no registers at all.
//
// An array qualifies when
//   1. all of its elements, however deep, are numbers or vectors of one type
//   2. it is only loaded from and stored to, by elements or their components
//   3. a run-time index chooses an element, and none a component
//   4. it is a table, or it fits into the registers with all others that live with it
//   5. no loop that is still to be unrolled counts its elements
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/AllocaPromotion.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Support/CountedIndices.h"
#include "Optimizer/Support/StoredConstants.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> Disable("disable-arraytovectorrepl", cl::init(false), cl::Hidden,
                             cl::desc("Disable Vector Replacement of Array Aggregates."));
static cl::opt<bool>
    KeepLarge("disable-scalarrepl", cl::init(false), cl::Hidden,
              cl::desc("Disable Scalar Replacement of Aggregates for large structures."));
static cl::opt<unsigned>
    MostFreeElements("vroa-aggressive-cutoff", cl::init(32), cl::Hidden,
                     cl::desc("Always promote constant allocas smaller than this size"));

namespace {

/// What an array consists of.
struct Leaves {
  Type *T = nullptr; ///< null when they aren't alike
  uint64_t Count = 0;

  unsigned getComponents() const {
    auto *Vector = dyn_cast<FixedVectorType>(T);
    return Vector ? Vector->getNumElements() : 1;
  }
};

/// How far an address leads into its array: elements, then a component.
struct Path {
  struct Step {
    Value *Index;
    uint64_t Stride; ///< in elements
  };
  SmallVector<Step, 4> Steps; ///< with run-time indices
  uint64_t Offset = 0;        ///< in elements
  unsigned Component = 0;
  bool IsComponent = false;
};

} // namespace

/// An integer of 64 bits takes two registers, as a vector of two does.
static Leaves getLeaves(Type *T) {
  if (T->isIntegerTy(64))
    return {FixedVectorType::get(Type::getInt32Ty(T->getContext()), 2), 1};
  if (T->isIntegerTy() || T->isFloatingPointTy())
    return {T, 1};
  if (auto *Vector = dyn_cast<FixedVectorType>(T))
    return Vector->getElementType()->isPointerTy() ? Leaves() : Leaves{T, 1};
  if (auto *Array = dyn_cast<ArrayType>(T)) {
    Leaves Element = getLeaves(Array->getElementType());
    return {Element.T, Element.Count * Array->getNumElements()};
  }
  Leaves Sum;
  if (auto *Struct = dyn_cast<StructType>(T))
    for (Type *Member : Struct->elements()) {
      const Leaves Next = getLeaves(Member);
      if (!Next.T || (Sum.T && Sum.T != Next.T))
        return {};
      Sum = {Next.T, Sum.Count + Next.Count};
    }
  return Sum;
}

/// Returns false when a run-time index chooses a component.
static bool findPath(const GetElementPtrInst &Address, Path &To) {
  Type *T = Address.getSourceElementType();
  for (unsigned I = 0; I != Address.getNumIndices(); ++I) {
    Value *Index = Address.getOperand(1 + I);
    auto *Fixed = dyn_cast<ConstantInt>(Index);
    if (auto *Vector = dyn_cast<FixedVectorType>(T); Vector && I) {
      if (!Fixed || Fixed->getValue().uge(Vector->getNumElements()))
        return false;
      To.Component = Fixed->getZExtValue();
      To.IsComponent = true;
      T = Vector->getElementType();
      continue;
    }
    if (auto *Struct = dyn_cast<StructType>(T); Struct && I) {
      const unsigned Member = Fixed->getZExtValue();
      for (unsigned Before = 0; Before != Member; ++Before)
        To.Offset += getLeaves(Struct->getElementType(Before)).Count;
      T = Struct->getElementType(Member);
      continue;
    }
    if (I)
      T = cast<ArrayType>(T)->getElementType();
    const uint64_t Stride = getLeaves(T).Count;
    if (Fixed)
      To.Offset += Stride * Fixed->getSExtValue();
    else
      To.Steps.push_back({Index, Stride});
  }
  return true;
}

//===----------------------------------------------------------------------===//
// One array
//===----------------------------------------------------------------------===//

namespace {

class ArrayRewriter {
public:
  explicit ArrayRewriter(AllocaInst &Array)
      : Array(Array), Elements(getLeaves(Array.getAllocatedType())) {}

  /// Can all that uses the array do with a vector? Finds the accesses.
  bool canReplace() { return Elements.T && canReplaceUsers(Array, Place{}) && HasRunTimeIndex; }
  /// Are only constants ever stored, each at its place in one block?
  bool isTable();
  /// Will the array have fewer run-time indices when loops are unrolled?
  bool hasCountedIndex() const { return HasCountedIndex; }
  /// Does somebody read elements of several components as they are?
  bool readsWholeVectors() const;
  /// How many stores find their element only at run time?
  uint64_t countIndexedStores() const;
  /// May each round of a loop copy the whole array, to write one of its elements?
  bool isCopiedIn(const LoopInfo &Loops) const;
  SmallVector<Instruction *, 16> getAccesses() const;

  void replaceTable();
  /// Adds the vectors that stand for the array now. They are still in memory.
  void replace(SmallVectorImpl<AllocaInst *> &Vectors);

  AllocaInst &Array;
  const Leaves Elements;

private:
  /// Where a pointer leads.
  struct Place {
    std::optional<uint64_t> Lane = 0; ///< the element, when it is known
    unsigned Component = 0;
    bool IsInElement = false; ///< no index may go on from here
  };
  struct Access : Place {
    Instruction *I;
  };
  /// The same when the array goes. An index may be loaded from the array itself.
  struct Replacement {
    Instruction *I;
    unsigned Component;
    WeakTrackingVH Lane;
  };

  bool isWhole(const Type *T) const;
  bool canAccess(Type *T, const Place &At) const;
  bool canReplaceUsers(Value &Pointer, Place At);
  SmallVector<const Access *, 16> getStoresInOrder() const;
  void findReplacements(Value &Pointer, unsigned Component, Value *Lane);
  Value *createLane(GetElementPtrInst &Address, const Path &To, Value *Lane) const;
  void replaceLoad(const Replacement &R,
                   function_ref<Value *(IRBuilder<> &, unsigned)> GetVector) const;
  void finish();

  bool HasRunTimeIndex = false, HasCountedIndex = false;
  bool IsWrittenOnce = false; ///< each place that has a value gets it from one store
  std::vector<Access> Accesses;
  std::vector<Replacement> Replacements;
  std::vector<Instruction *> Dead; ///< users in front of what they use
};

} // namespace

bool ArrayRewriter::isWhole(const Type *T) const {
  return T == Elements.T || (T->isIntegerTy(64) && Elements.getComponents() > 1 &&
                             Elements.T->getPrimitiveSizeInBits() == T->getPrimitiveSizeInBits());
}

/// A whole element, or as many bits as one of its components has.
bool ArrayRewriter::canAccess(Type *T, const Place &At) const {
  return (isWhole(T) && At.Component == 0) ||
         ((T->isIntegerTy() || T->isFloatingPointTy()) &&
          T->getPrimitiveSizeInBits() == Elements.T->getScalarType()->getPrimitiveSizeInBits());
}

bool ArrayRewriter::canReplaceUsers(Value &Pointer, Place At) {
  for (User *U : Pointer.users()) {
    auto *I = cast<Instruction>(U);
    if (I->isLifetimeStartOrEnd())
      continue;
    if (auto *Load = dyn_cast<LoadInst>(I)) {
      if (!Load->isSimple() || !canAccess(Load->getType(), At))
        return false;
      Accesses.push_back({At, Load});
    } else if (auto *Store = dyn_cast<StoreInst>(I)) {
      if (!Store->isSimple() || Store->getValueOperand() == &Pointer ||
          !canAccess(Store->getValueOperand()->getType(), At))
        return false;
      Accesses.push_back({At, Store});
    } else if (auto *Address = dyn_cast<GetElementPtrInst>(I)) {
      Path To;
      if (Address->getType()->isVectorTy() || !findPath(*Address, To) ||
          (At.IsInElement && !Address->hasAllZeroIndices()))
        return false;
      HasRunTimeIndex |= !To.Steps.empty();
      HasCountedIndex |= any_of(To.Steps, [](const Path::Step &S) { return isCounted(S.Index); });
      Place Next = At;
      if (!To.Steps.empty() || !At.Lane)
        Next.Lane = std::nullopt;
      else
        Next.Lane = *At.Lane + To.Offset;
      if (To.IsComponent) {
        Next.Component = To.Component;
        Next.IsInElement = true;
      }
      if (!canReplaceUsers(*Address, Next))
        return false;
    } else if (auto *Cast = dyn_cast<BitCastInst>(I)) {
      // Marks of a lifetime, or another type for the same bits.
      if (!all_of(Cast->users(), [](const User *A) {
            return isa<LoadInst, StoreInst>(A) || cast<Instruction>(A)->isLifetimeStartOrEnd();
          }))
        return false;
      Place Next = At;
      Next.IsInElement = true;
      if (!canReplaceUsers(*Cast, Next))
        return false;
    } else {
      return false;
    }
  }
  return true;
}

SmallVector<Instruction *, 16> ArrayRewriter::getAccesses() const {
  return to_vector<16>(map_range(Accesses, [](const Access &A) { return A.I; }));
}

bool ArrayRewriter::readsWholeVectors() const {
  return any_of(Accesses, [](const Access &A) {
    return isa<LoadInst>(A.I) && A.I->getType()->isVectorTy() &&
           !all_of(A.I->users(), [](const User *U) { return isa<ExtractElementInst>(U); });
  });
}

uint64_t ArrayRewriter::countIndexedStores() const {
  return count_if(Accesses, [](const Access &A) { return isa<StoreInst>(A.I) && !A.Lane; });
}

bool ArrayRewriter::isCopiedIn(const LoopInfo &Loops) const {
  return any_of(Accesses, [&](const Access &A) {
    return isa<StoreInst>(A.I) && !A.Lane && Loops.getLoopFor(A.I->getParent());
  });
}

/// Their order matters only while a place gets two values. LLVM counts a block's instructions again
/// for each array that has changed it, which takes minutes for thousands of calls with a table.
SmallVector<const ArrayRewriter::Access *, 16> ArrayRewriter::getStoresInOrder() const {
  SmallVector<const Access *, 16> Stores;
  for (const Access &A : Accesses)
    if (isa<StoreInst>(A.I))
      Stores.push_back(&A);
  if (!IsWrittenOnce)
    sort(Stores, [](const Access *A, const Access *B) { return A->I->comesBefore(B->I); });
  return Stores;
}

/// In another block a load finds either the whole table, or nothing at all. Between the stores it
/// may find half of it; that doesn't matter either while no place gets two values.
bool ArrayRewriter::isTable() {
  const BasicBlock *Writer = nullptr;
  SmallDenseSet<std::pair<uint64_t, unsigned>, 16> Written;
  bool ReadsToWrite = false;
  IsWrittenOnce = true;
  for (const Access &A : Accesses) {
    auto *Store = dyn_cast<StoreInst>(A.I);
    if (!Store)
      continue;
    if (!A.Lane || *A.Lane >= Elements.Count || (Writer && Writer != Store->getParent()))
      return false;
    const auto Constants = getStoredConstants(*Store, Elements.T, A.Component);
    if (!Constants)
      return false;
    for (unsigned I = 0; I != Constants->size(); ++I)
      if ((*Constants)[I])
        IsWrittenOnce &= Written.insert({*A.Lane, I}).second;
    ReadsToWrite |= !isa<Constant>(Store->getValueOperand());
    Writer = Store->getParent();
  }
  if (!Writer || IsWrittenOnce)
    return Writer;
  const Instruction *Last = getStoresInOrder().back()->I;
  return !ReadsToWrite && none_of(Accesses, [&](const Access &A) {
    return isa<LoadInst>(A.I) && A.I->getParent() == Writer && A.I->comesBefore(Last);
  });
}

//===----------------------------------------------------------------------===//
// The new accesses
//===----------------------------------------------------------------------===//

Value *ArrayRewriter::createLane(GetElementPtrInst &Address, const Path &To, Value *Lane) const {
  IRBuilder<> Builder(&Address);
  for (const Path::Step &Step : To.Steps) {
    Value *Index = Builder.CreateSExtOrTrunc(Step.Index, Builder.getInt32Ty());
    if (Step.Stride != 1)
      Index = Builder.CreateMul(Index, Builder.getInt32(Step.Stride));
    Lane = match(Lane, PatternMatch::m_Zero()) ? Index : Builder.CreateAdd(Lane, Index);
  }
  return To.Offset ? Builder.CreateAdd(Lane, Builder.getInt32(To.Offset)) : Lane;
}

/// Registers are indexed with 16 bits, so an index of that width needn't grow first.
static Value *getShortIndex(Value *Lane) {
  Value *Short;
  return match(Lane, PatternMatch::m_ZExtOrSExt(PatternMatch::m_Value(Short))) &&
                 Short->getType()->isIntegerTy(16)
             ? Short
             : Lane;
}

void ArrayRewriter::findReplacements(Value &Pointer, unsigned Component, Value *Lane) {
  for (User *U : Pointer.users()) {
    auto *I = cast<Instruction>(U);
    if (isa<LoadInst, StoreInst>(I)) {
      Replacements.push_back({I, Component, Lane});
    } else if (auto *Address = dyn_cast<GetElementPtrInst>(I)) {
      Path To;
      findPath(*Address, To);
      findReplacements(*Address, To.IsComponent ? To.Component : Component,
                       createLane(*Address, To, Lane));
    } else if (isa<BitCastInst>(I)) {
      findReplacements(*I, Component, Lane);
    }
    Dead.push_back(I);
  }
}

void ArrayRewriter::replaceLoad(const Replacement &R,
                                function_ref<Value *(IRBuilder<> &, unsigned)> GetVector) const {
  IRBuilder<> Builder(R.I);
  Type *T = R.I->getType();
  const bool HasParts = Elements.getComponents() > 1 && isWhole(T);
  auto GetPart = [&](unsigned Component) {
    return Builder.CreateBitCast(
        Builder.CreateExtractElement(GetVector(Builder, Component), getShortIndex(R.Lane)),
        HasParts ? Elements.T->getScalarType() : T);
  };
  if (!HasParts)
    return R.I->replaceAllUsesWith(GetPart(R.Component));
  Value *Whole = UndefValue::get(Elements.T);
  for (unsigned I = 0; I != Elements.getComponents(); ++I)
    Whole = Builder.CreateInsertElement(Whole, GetPart(I), I);
  R.I->replaceAllUsesWith(Builder.CreateBitCast(Whole, T));
}

void ArrayRewriter::finish() {
  for (Instruction *I : Dead)
    I->eraseFromParent();
  Array.eraseFromParent();
}

void ArrayRewriter::replaceTable() {
  Type *Scalar = Elements.T->getScalarType();
  std::vector<std::vector<Constant *>> Parts(
      Elements.getComponents(), std::vector<Constant *>(Elements.Count, UndefValue::get(Scalar)));
  for (const Access *A : getStoresInOrder()) {
    const SmallVector<Constant *, 4> Constants =
        *getStoredConstants(*cast<StoreInst>(A->I), Elements.T, A->Component);
    for (unsigned I = 0; I != Constants.size(); ++I)
      if (Constants[I])
        Parts[I][*A->Lane] = ConstantExpr::getBitCast(Constants[I], Scalar);
  }
  SmallVector<Constant *, 4> Vectors;
  for (const std::vector<Constant *> &Values : Parts)
    Vectors.push_back(ConstantVector::get(Values));

  findReplacements(Array, 0, ConstantInt::get(Type::getInt32Ty(Array.getContext()), 0));
  for (const Replacement &R : Replacements)
    if (isa<LoadInst>(R.I))
      replaceLoad(R, [&](IRBuilder<> &, unsigned Component) { return Vectors[Component]; });
  finish();
}

void ArrayRewriter::replace(SmallVectorImpl<AllocaInst *> &Vectors) {
  Type *Scalar = Elements.T->getScalarType();
  Type *T = FixedVectorType::get(Scalar, Elements.Count);
  const size_t First = Vectors.size();
  for (unsigned I = 0; I != Elements.getComponents(); ++I)
    Vectors.push_back(
        IRBuilder<>(&Array).CreateAlloca(T, nullptr, Array.getName() + "." + Twine(I)));

  findReplacements(Array, 0, ConstantInt::get(Type::getInt32Ty(Array.getContext()), 0));
  for (const Replacement &R : Replacements) {
    if (isa<LoadInst>(R.I)) {
      replaceLoad(R, [&](IRBuilder<> &Builder, unsigned Component) {
        return Builder.CreateLoad(T, Vectors[First + Component]);
      });
      continue;
    }
    IRBuilder<> Builder(R.I);
    Value *V = cast<StoreInst>(R.I)->getValueOperand();
    if (isWhole(V->getType()))
      V = Builder.CreateBitCast(V, Elements.T);
    const bool IsWhole = V->getType()->isVectorTy();
    for (unsigned I = 0, E = IsWhole ? Elements.getComponents() : 1; I != E; ++I) {
      AllocaInst *Vector = Vectors[First + R.Component + I];
      Value *Part = IsWhole ? Builder.CreateExtractElement(V, I) : V;
      Builder.CreateStore(
          Builder.CreateInsertElement(Builder.CreateLoad(T, Vector),
                                      Builder.CreateBitCast(Part, Scalar, "veccast"), R.Lane),
          Vector);
    }
  }
  finish();
}

//===----------------------------------------------------------------------===//
// All of them
//===----------------------------------------------------------------------===//

namespace {

class VectorReplacement : public FunctionPass {
public:
  static char ID;
  explicit VectorReplacement(unsigned SizeLimit = 65536, bool TablesOnly = false,
                             unsigned Budget = 0, bool LeavesCounted = false)
      : FunctionPass(ID), SizeLimit(SizeLimit), TablesOnly(TablesOnly), Budget(Budget),
        LeavesCounted(LeavesCounted) {}
  StringRef getPassName() const override { return "Vector Replacement of Aggregates"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool isWorthRegisters(const ArrayRewriter &Array);

  unsigned SizeLimit;
  bool TablesOnly;
  unsigned Budget;
  bool LeavesCounted;
};

} // namespace

bool VectorReplacement::isWorthRegisters(const ArrayRewriter &Array) {
  constexpr uint64_t MostElements = 64;       // that a register index reaches
  constexpr uint64_t MostWithWholeReads = 72; // registers, when reads copy all components
  constexpr uint64_t MostInLoop = 32;         // registers
  constexpr uint64_t MostCopied = 8192;       // registers, when each indexed store copies the array
  const Type *Scalar = Array.Elements.T->getScalarType();
  const uint64_t Registers = Array.Elements.Count * Array.Elements.getComponents();
  if (Array.Elements.Count > MostElements || Scalar->getPrimitiveSizeInBits() > 32)
    return false;
  if (Registers > MostWithWholeReads && Array.Elements.getComponents() > 2 &&
      Array.readsWholeVectors())
    return false;
  if (Array.countIndexedStores() * Registers > MostCopied)
    return false;
  return Registers <= MostInLoop || Array.Elements.getComponents() == 1 ||
         !Array.isCopiedIn(getAnalysis<LoopInfoWrapperPass>().getLoopInfo());
}

/// Only constants were ever stored to it, though not at once. It takes its registers whatever the
/// others need.
static bool isSmallTable(const ArrayRewriter &Array) {
  return Array.Elements.Count <= MostFreeElements && Array.Array.getMetadata("SROA_IsConstant");
}

/// Registers of 32 bits that all arrays together may take. Small arrays are indexed so often that
/// they may take more.
static AllocaPromotionSelector createSelector(uint64_t LargestCount) {
  constexpr unsigned Registers = 128, HalfRegisters = 64;
  constexpr uint64_t SmallCount = 21, MediumCount = 48;
  if (LargestCount <= SmallCount)
    return {176, HalfRegisters};
  return {Registers, LargestCount <= MediumCount ? 72 : HalfRegisters};
}

/// All that may run more than once in a call.
static SmallPtrSet<const BasicBlock *, 16> getRepeatedBlocks(const Function &F) {
  SmallPtrSet<const BasicBlock *, 16> Repeated;
  for (auto Cycle = scc_begin(&F); !Cycle.isAtEnd(); ++Cycle)
    if (Cycle.hasCycle())
      Repeated.insert(Cycle->begin(), Cycle->end());
  return Repeated;
}

/// The vector begins without a value, and the first insertion reads it. When one block has all
/// accesses and runs once, that is said there: else LLVM walks the block for each vector, which
/// takes seconds for hundreds of calls with an array.
static void startInItsBlock(AllocaInst &Vector,
                            const SmallPtrSetImpl<const BasicBlock *> &RepeatedBlocks) {
  BasicBlock *Block = nullptr;
  for (const User *U : Vector.users()) {
    BasicBlock *Next = const_cast<BasicBlock *>(cast<Instruction>(U)->getParent());
    if (Block && Next != Block)
      return;
    Block = Next;
  }
  if (!Block || RepeatedBlocks.count(Block))
    return;
  Instruction *First =
      Block == Vector.getParent() ? Vector.getNextNode() : &*Block->getFirstInsertionPt();
  new StoreInst(UndefValue::get(Vector.getAllocatedType()), &Vector, First);
}

bool VectorReplacement::runOnFunction(Function &F) {
  if (Disable || skipFunction(F))
    return false;
  const DataLayout &DL = F.getParent()->getDataLayout();
  const unsigned MostBytes =
      KeepLarge ? std::min(SizeLimit, DL.getLargestLegalIntTypeSizeInBits() / 8) : SizeLimit;
  SmallVector<std::unique_ptr<ArrayRewriter>, 4> Arrays; // that need registers
  bool Changed = false;
  SmallVector<AllocaInst *, 8> Allocas;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Array = dyn_cast<AllocaInst>(&I))
      Allocas.push_back(Array);
  for (AllocaInst *Array : Allocas) {
    if (Array->isArrayAllocation() || !Array->getAllocatedType()->isAggregateType() ||
        DL.getTypeAllocSize(Array->getAllocatedType()) > MostBytes)
      continue;
    auto Rewriter = std::make_unique<ArrayRewriter>(*Array);
    if (!Rewriter->canReplace())
      continue;
    if (Rewriter->isTable()) {
      Rewriter->replaceTable();
      Changed = true;
      continue;
    }
    if (!TablesOnly && !(LeavesCounted && Rewriter->hasCountedIndex()) &&
        isWorthRegisters(*Rewriter))
      Arrays.push_back(std::move(Rewriter));
  }
  if (Arrays.empty())
    return Changed;

  uint64_t LargestCount = 0;
  for (const auto &Array : Arrays)
    if (!isSmallTable(*Array))
      LargestCount = std::max(LargestCount, Array->Elements.Count);
  AllocaPromotionSelector Selector =
      Budget ? AllocaPromotionSelector(Budget, 2 * Budget) : createSelector(LargestCount);
  for (const auto &Array : Arrays) {
    const bool IsHalf = Array->Elements.T->getScalarSizeInBits() <= 16;
    const unsigned Registers = !Budget && isSmallTable(*Array)
                                   ? 0
                                   : Array->Elements.Count * Array->Elements.getComponents();
    Selector.addAllocaCandidate(Array->Array, Array->getAccesses(),
                                IsHalf && !Budget ? Registers / 2 : Registers, IsHalf);
  }
  SmallPtrSet<AllocaInst *, 8> Selected;
  for (AllocaInst *Array : Selector.selectAllocasForPromotion(F))
    Selected.insert(Array);
  SmallVector<AllocaInst *, 16> Vectors;
  for (const auto &Array : Arrays)
    if (Selected.count(&Array->Array))
      Array->replace(Vectors);
  if (Vectors.empty())
    return Changed;
  const auto RepeatedBlocks = getRepeatedBlocks(F);
  for (AllocaInst *Vector : Vectors)
    startInItsBlock(*Vector, RepeatedBlocks);
  PromoteMemToReg(Vectors, getAnalysis<DominatorTreeWrapperPass>().getDomTree());
  return true;
}

char VectorReplacement::ID = 0;
static PassEntry<VectorReplacement> Entry("VROA", "Vector Replacement of Aggregates");

FunctionPass *createVROAPass(unsigned SizeLimit, bool TablesOnly, unsigned Budget) {
  return new VectorReplacement(SizeLimit, TablesOnly, Budget);
}

FunctionPass *createVROABeforeUnrolling(unsigned SizeLimit, unsigned Budget) {
  return new VectorReplacement(SizeLimit, /*TablesOnly=*/false, Budget, /*LeavesCounted=*/true);
}

} // namespace zgpu
