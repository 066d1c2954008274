//===- ArrayCopies.cpp - Shared arrays are read where they are ------------===//
//
// A temporary copy of an array that the work group shares takes a register for each element, or
// private memory:
//
//   float t[64] = s;          =>
//   r = t[i] + t[3];              r = s[i] + s[3];
//
// A temporary array goes when
//   1. one block, outside of loops, writes each of its elements once, with elements of one shared
//      array that are equally far apart;
//   2. nothing else writes to it, and all reads come behind the copy;
//   3. nothing changes the shared array on any way from the copy to a read.
//
// Where elements of a temporary array are constants in part, ConstantComponents.cpp can shorten it.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Scalar/ArrayCopies.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

// Each array in the entry block goes through findCopy, which gathers its users in an ArrayCopy and
// solves for the element of the shared array that each of its elements comes from. What passes is
// then held against dominators, loops and alias analysis, and only after that does elideArrayCopy
// redirect the reads and drop the writes. The checks build on each other: findValues puts loads
// and stores in one block, isBehindCopy orders them there, and keepsSource searches back from the
// reads to that block. findTemporaryArray, getElement, getVariableIndex and eraseWrites are not
// static, so a change to them reaches beyond this pass.
static cl::opt<bool> Enable("array-copy-elision", cl::Hidden, cl::init(true),
                            cl::desc("Enable array copy elision optimizer"));
// Counts elements, not bytes: with 32, an array of 31 scalars stays as it is.
static cl::opt<unsigned>
    FewestElements("min-elision-temp-array-size-local-src", cl::Hidden, cl::init(32),
                   cl::desc("Min temp array size for which local-src array copy elision is "
                            "profitable"));
// Counts casts and address computations in a row from the variable. An address at this depth makes
// the whole array unsuitable, even if it is merely loaded from.
static cl::opt<unsigned> DeepestUser("max-def-use-traversal-depth", cl::Hidden, cl::init(10),
                                     cl::desc("Maximum depth limit for DefUse tree traversal."));
// Counts rounds of the backward search in keepsSource, not blocks; one round may add many blocks.
// When it runs out, the copy stays.
static cl::opt<unsigned> LongestWay("max-region-search-depth", cl::Hidden, cl::init(20),
                                    cl::desc("Maximum depth limit for region search traversal."));

namespace zgpu {

namespace {

/// How a temporary array gets its elements.
struct ArrayCopy : TemporaryArray {
  SmallVector<LoadInst *, 64> Values; ///< by element
  Value *Source = nullptr;
  // For t[i] = s[4 + 2 * i], First is 4 and Distance is 2. Distance may be negative for a reversed
  // copy, or 0 when one element fills the whole array.
  int64_t First = 0, Distance = 1; ///< element I is First + I * Distance of the source
};

class ArrayCopies : public FunctionPass {
public:
  static char ID;
  ArrayCopies() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Array Copy Elision Optimization"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<AAResultsWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool isBehindCopy(const ArrayCopy &C) const;
  bool keepsSource(const ArrayCopy &C) const;

  // Both are set by runOnFunction once it has found a candidate, so isBehindCopy and keepsSource
  // must not be called earlier.
  AAResults *AA = nullptr;
  DominatorTree *DT = nullptr;
};

} // namespace

//===----------------------------------------------------------------------===//
// What happens to the temporary
//===----------------------------------------------------------------------===//

Optional<TemporaryArray> findTemporaryArray(AllocaInst &Array) {
  auto *Type = dyn_cast<ArrayType>(Array.getAllocatedType());
  if (!Type || !Array.isStaticAlloca() || !Type->getElementType()->isSingleValueType())
    return None;
  TemporaryArray T;
  T.Array = &Array;
  T.Element = Type->getElementType();
  T.Count = Type->getNumElements();
  // A list of work instead of recursion: each cast or address computation is queued, and its own
  // users are sorted in turn.
  SmallVector<std::pair<Value *, unsigned>, 64> Addresses = {{&Array, 0}}; // how far from the array
  while (!Addresses.empty()) {
    auto [Address, Depth] = Addresses.pop_back_val();
    if (Depth == DeepestUser)
      return None;
    for (User *U : Address->users()) {
      auto *Load = dyn_cast<LoadInst>(U);
      auto *Store = dyn_cast<StoreInst>(U);
      auto *Call = dyn_cast<IntrinsicInst>(U);
      // The type has to be that of a whole element, as later steps count in elements. Volatile and
      // atomic accesses, and users of another kind such as a phi or an ordinary call, end in None,
      // because the array could then be used in ways that the lists do not show.
      if (Load && Load->isSimple() && Load->getType() == T.Element)
        T.Reads.push_back(Load);
      else if (Store && Store->isSimple() && Store->getValueOperand()->getType() == T.Element)
        T.Writes.push_back(Store);
      else if (isa<GetElementPtrInst>(U) || isa<BitCastInst>(U))
        Addresses.push_back({U, Depth + 1});
      else if (Call && Call->isLifetimeStartOrEnd())
        T.Others.push_back(Call);
      else
        return None;
    }
  }
  if (T.Reads.empty())
    return None;
  return T;
}

Optional<int64_t> getElement(Value *Address, Value *&Base, Type *Element, const DataLayout &DL) {
  // Strips constant offsets down to Base and returns the distance in elements, which may be
  // negative. An index that is not constant ends the walk, so Base is then that address
  // computation and not the variable; callers have to compare Base.
  APInt Offset(DL.getIndexTypeSizeInBits(Address->getType()), 0);
  Base = Address->stripAndAccumulateConstantOffsets(DL, Offset, /*AllowNonInbounds=*/true);
  const int64_t Size = DL.getTypeAllocSize(Element);
  int64_t Bytes = Offset.getSExtValue();
  const APInt *Number;
  // A constant address becomes part of the offset, and a null pointer stands in as base. All such
  // addresses in one address space thus get the same Base and can be compared. For floats, element
  // 3 behind address 64 gives (12 + 64) / 4 = 19.
  if (match(Base, m_IntToPtr(m_APInt(Number)))) // a variable with an address space of its own
    Bytes += Number->getSExtValue();
  if (isa<ConstantPointerNull>(Base) || match(Base, m_IntToPtr(m_APInt(Number))))
    Base = ConstantPointerNull::get(
        Type::getInt8PtrTy(Base->getContext(), Address->getType()->getPointerAddressSpace()));
  // An offset within an element has no index: 10 bytes into an array of floats is None.
  if (Bytes % Size)
    return None;
  return Bytes / Size;
}

static bool isInSharedMemory(const LoadInst &Value) {
  return Value.getPointerAddressSpace() == AddressSpace::Local ||
         isSharedSymbol(*Value.getModule(), Value.getPointerOperandType());
}

/// Do the elements come from one shared array, each as far from the one before?
static bool findValues(ArrayCopy &C, const DataLayout &DL) {
  // Relies on findCopy having checked that there are as many writes as elements. As no element may
  // be written twice or lie outside, each one then has its value.
  C.Values.assign(C.Writes.size(), nullptr);
  SmallVector<int64_t, 64> Origins(C.Writes.size());
  for (StoreInst *Write : C.Writes) {
    auto *Value = dyn_cast<LoadInst>(Write->getValueOperand());
    // Loads and stores must share one block because comesBefore, used later to find the first load
    // and the last store, compares only within a block.
    if (!Value || !Value->isSimple() || !isInSharedMemory(*Value) ||
        Value->getParent() != Write->getParent() ||
        Write->getParent() != C.Writes.front()->getParent())
      return false;
    llvm::Value *To, *From;
    Optional<int64_t> Target = getElement(Write->getPointerOperand(), To, C.Element, DL);
    Optional<int64_t> Origin = getElement(Value->getPointerOperand(), From, C.Element, DL);
    // The cast to unsigned turns a negative index into a huge one, so one comparison covers both
    // ends.
    if (!Target || !Origin || To != C.Array || uint64_t(*Target) >= C.Values.size() ||
        C.Values[*Target] || (C.Source && From != C.Source))
      return false;
    C.Source = From;
    C.Values[*Target] = Value;
    Origins[*Target] = *Origin;
  }
  // The first two origins fix the line and the rest must lie on it: 4, 6, 8 give First 4 and
  // Distance 2, and element 2 fits as 4 + 2 * 2 = 8. With 4, 6, 9 the copy is refused.
  C.First = Origins[0];
  C.Distance = Origins.size() > 1 ? Origins[1] - Origins[0] : 1;
  return all_of(enumerate(Origins), [&](const auto &Origin) {
    return Origin.value() == C.First + int64_t(Origin.index()) * C.Distance;
  });
}

Value *getVariableIndex(const TemporaryArray &T, const LoadInst &Read) {
  auto *Address = dyn_cast<GetElementPtrInst>(Read.getPointerOperand());
  // Only an address taken directly from the array, with a leading zero, has an index that counts
  // elements. The index may also be a constant; null means another form.
  const bool IsPlain = Address && Address->getPointerOperand() == T.Array &&
                       Address->getNumIndices() == 2 && match(Address->getOperand(1), m_Zero());
  return IsPlain ? Address->getOperand(2) : nullptr;
}

static Optional<ArrayCopy> findCopy(AllocaInst &Array, const DataLayout &DL) {
  auto *Type = dyn_cast<ArrayType>(Array.getAllocatedType());
  if (!Type || Type->getElementType()->isVectorTy() || Type->getNumElements() < FewestElements)
    return None;
  Optional<TemporaryArray> T = findTemporaryArray(Array);
  if (!T || T->Writes.size() != T->Count)
    return None;
  ArrayCopy C;
  // Moves into the base part alone; findValues fills in the fields that ArrayCopy adds.
  static_cast<TemporaryArray &>(C) = std::move(*T);
  if (!findValues(C, DL))
    return None;
  Value *Base;
  // A read needs either a plain index or a constant place in the array, since readSource has to
  // translate it into an element of the source.
  for (LoadInst *Read : C.Reads)
    if (!getVariableIndex(C, *Read) &&
        (!getElement(Read->getPointerOperand(), Base, C.Element, DL) || Base != C.Array))
      return None;
  return C;
}

//===----------------------------------------------------------------------===//
// Between the copy and the reads
//===----------------------------------------------------------------------===//

bool ArrayCopies::isBehindCopy(const ArrayCopy &C) const {
  const BasicBlock *Copy = C.Writes.front()->getParent();
  const StoreInst *Last = C.Writes.front();
  // Writes are listed in the order of the search through users, not of execution, so the last one
  // has to be looked for.
  for (const StoreInst *Write : C.Writes)
    if (Last->comesBefore(Write))
      Last = Write;
  return all_of(C.Reads, [&](const LoadInst *Read) {
    return Read->getParent() == Copy ? Last->comesBefore(Read)
                                     : DT->dominates(Copy, Read->getParent());
  });
}

/// Stores to private and global memory do.
static bool leavesSharedMemory(const Instruction &I) {
  auto *Store = dyn_cast<StoreInst>(&I);
  // Spares the alias query, and relies on no address space numbered up to Global reaching shared
  // memory.
  return Store && Store->getPointerAddressSpace() <= AddressSpace::Global;
}

/// Looks at every way from the copy to a read, backwards.
bool ArrayCopies::keepsSource(const ArrayCopy &C) const {
  const BasicBlock *Copy = C.Writes.front()->getParent();
  // The source is a base without its offset, so the location covers everything before and behind
  // it: a change to any element counts, even one that was not copied.
  const MemoryLocation Source = MemoryLocation::getBeforeOrAfter(C.Source);
  auto Writes = [&](const Instruction &I) {
    // The lifetime marks of the temporary count as writing to memory, but say nothing about the
    // source.
    return I.mayWriteToMemory() && !leavesSharedMemory(I) && !is_contained(C.Others, &I) &&
           isModSet(AA->getModRefInfo(&I, Source));
  };
  const SmallPtrSet<const Instruction *, 16> Reads(C.Reads.begin(), C.Reads.end());
  SmallMapVector<const BasicBlock *, unsigned, 16> Reading;
  for (const LoadInst *Read : C.Reads)
    ++Reading[Read->getParent()];
  // Blocks from whose end a read can be reached.
  SmallSetVector<const BasicBlock *, 16> Before;
  // The search ends at the block of the copy, which dominates the other blocks with reads.
  // Unreachable predecessors are left out, as dominance does not bound them and they never run.
  auto AddPredecessors = [&](const BasicBlock *BB) {
    if (BB != Copy)
      for (const BasicBlock *Predecessor : predecessors(BB))
        if (DT->isReachableFromEntry(Predecessor))
          Before.insert(Predecessor);
  };
  for (const auto &[BB, Count] : Reading)
    AddPredecessors(BB);
  unsigned Steps = 0;
  for (unsigned Next = 0; Next != Before.size(); ++Steps) {
    if (Steps == LongestWay)
      return false;
    // End is fixed before the round, so blocks added meanwhile wait for the next one and Steps
    // measures distance from the reads.
    for (const unsigned End = Before.size(); Next != End; ++Next)
      AddPredecessors(Before[Next]);
  }

  // The scan starts at the first load, not at the last store. If s[0] is loaded, then changed, and
  // only then stored to t[0], a later read of s[0] would already differ from t[0].
  const LoadInst *First = C.Values.front();
  for (const LoadInst *Value : C.Values)
    if (Value->comesBefore(First))
      First = Value;
  for (const auto &[BB, Count] : Reading)
    Before.insert(BB);
  for (const BasicBlock *BB : Before) {
    // When a read can follow beyond the end of this block, all of it matters. Otherwise the scan
    // stops after the block's last read, so a store to the source behind that does no harm.
    const bool IsLeftForRead = any_of(
        successors(BB), [&](const BasicBlock *Next) { return Before.count(Next) && Next != Copy; });
    unsigned ReadsLeft = Reading.lookup(BB);
    auto I = BB == Copy ? First->getIterator() : BB->begin();
    for (; I != BB->end() && (IsLeftForRead || ReadsLeft); ++I) {
      if (Writes(*I))
        return false;
      ReadsLeft -= Reads.count(&*I);
    }
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

/// Reads the shared array, or takes what the copy has read.
static Value *readSource(const ArrayCopy &C, LoadInst &Read, const DataLayout &DL) {
  Value *Base;
  // A constant index needs no new load: the value loaded for the copy dominates the read, because
  // all reads come behind the copy.
  if (Optional<int64_t> Known = getElement(Read.getPointerOperand(), Base, C.Element, DL);
      Known && Base == C.Array && uint64_t(*Known) < C.Values.size())
    return C.Values[*Known];
  IRBuilder<> B(&Read);
  Value *Place = getVariableIndex(C, Read);
  // Index i becomes i * Distance + First, so with First 4 and Distance 2, t[3] is read from s[10].
  if (C.Distance != 1)
    Place = B.CreateMul(Place, ConstantInt::getSigned(Place->getType(), C.Distance));
  if (C.First)
    Place = B.CreateAdd(Place, ConstantInt::getSigned(Place->getType(), C.First));
  // The base may have another pointer type, such as the null pointer from getElement, while Place
  // counts elements.
  Value *Source = B.CreateBitCast(
      C.Source, C.Element->getPointerTo(C.Source->getType()->getPointerAddressSpace()));
  return B.CreateLoad(C.Element, B.CreateGEP(C.Element, Source, Place), "src.array.load");
}

void eraseWrites(TemporaryArray &T) {
  // Operands are noted before their user is erased. The handles become null when a value goes in
  // the meantime, and the permissive deletion passes over what still has users, such as a loaded
  // value that replaced a read.
  SmallVector<WeakTrackingVH, 64> Unused;
  for (Instruction *Mark : T.Others) {
    Unused.push_back(Mark->getOperand(1));
    Mark->eraseFromParent();
  }
  for (StoreInst *Write : T.Writes) {
    Unused.push_back(Write->getPointerOperand());
    Unused.push_back(Write->getValueOperand());
    Write->eraseFromParent();
  }
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
}

static void elideArrayCopy(ArrayCopy &C, const DataLayout &DL) {
  SmallVector<WeakTrackingVH, 8> Unused;
  for (LoadInst *Read : C.Reads) {
    Read->replaceAllUsesWith(readSource(C, *Read, DL));
    // Reads are deleted after the writes; with the last address gone, the variable itself can go
    // as well.
    Unused.push_back(Read);
  }
  eraseWrites(C);
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
}

bool ArrayCopies::runOnFunction(Function &F) {
  if (!Enable)
    return false;
  bool Changed = shortenConstantArrays(F);
  const DataLayout &DL = F.getParent()->getDataLayout();
  // Candidates are collected first because eliding erases instructions, which would upset a walk
  // through the entry block.
  SmallVector<ArrayCopy, 2> Copies;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Temporary = dyn_cast<AllocaInst>(&I))
      if (Optional<ArrayCopy> C = findCopy(*Temporary, DL))
        Copies.push_back(std::move(*C));
  if (Copies.empty())
    return Changed;
  AA = &getAnalysis<AAResultsWrapperPass>().getAAResults();
  DT = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  for (ArrayCopy &C : Copies) {
    // The order matters: keepsSource finds its way back to the copy only if isBehindCopy holds. In
    // a loop the copy would run again, and a search that stops at its block would miss changes
    // made on the way round.
    if (Loops.getLoopFor(C.Writes.front()->getParent()) || !isBehindCopy(C) || !keepsSource(C))
      continue;
    elideArrayCopy(C, DL);
    Changed = true;
  }
  return Changed;
}

char ArrayCopies::ID = 0;

static PassEntry<ArrayCopies> Entry("arraycopyelision", "Array Copy Elision Optimization");

FunctionPass *createArrayCopyElisionPass() { return new ArrayCopies; }

} // namespace zgpu
