//===- DeadStores.cpp - Stores that nobody reads --------------------------===//
//
//   store a, p
//   store b, p    =>    store b, p
//
// In the place of LLVM's `dse`, which takes account of all memory before it looks for the first
// store. Most shaders have none that could go, and see that here by counting.
//
// A store goes when one of these holds:
//   1. It writes to a variable of the function, and nothing behind it reads that one.
//   2. Each way from it writes all of its bytes again, and nothing may read them before.
//   3. It writes back what was loaded from there, and nothing wrote there in between.
//   4. Its value is undefined. LLVM's combiner leaves such a store at address 0 for each read that
//      must never run, but here something lies at address 0.
//
//===----------------------------------------------------------------------===//

#include "Foundation/KeptWork.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

/// How many accesses are looked at for one store. What overwrites it stands near it.
constexpr unsigned MostSteps = 40;
/// How many blocks are looked at for all variables of a function. Thousands of variables in
/// thousands of blocks would take seconds.
constexpr size_t MostVisits = 1 << 16;
/// A store's bytes are the bits of a word.
constexpr uint64_t MostBytes = 64;

/// Where a store writes: so many bytes behind a base, which is null for a constant address.
struct Place {
  const Value *Base = nullptr;
  unsigned Space = 0;
  int64_t Offset = 0;
  uint64_t Size = 0; ///< 0: this store stays as it is
  int64_t getEnd() const { return Offset + int64_t(Size); }
  /// Calls Use with the number of each word of memory in which bytes of the place lie, until one
  /// call returns false.
  template <typename Function> bool forEachWord(Function Use) const {
    for (int64_t Word = Offset >> 2; Word * 4 < getEnd(); ++Word)
      if (!Use(Word))
        return false;
    return true;
  }
};

class DeadStores : public FunctionPass {
public:
  static char ID;
  DeadStores() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Remove stores that nobody reads"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<AAResultsWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  Place getPlace(const StoreInst &Store) const;
  void collectStores(Function &F);
  bool isWrittenTwice(const Place &Written) const;
  bool isOverwritten(StoreInst &Store, const Place &Written) const;
  bool writesBack(StoreInst &Store) const;
  void removeUnreadStores(AllocaInst &Variable);
  void remove(Instruction &Write);

  const DataLayout *DL = nullptr;
  AAResults *AA = nullptr;
  std::vector<std::pair<StoreInst *, Place>> Stores;
  /// How many stores write to a word of memory.
  DenseMap<std::tuple<const Value *, unsigned, int64_t>, unsigned> WritesOfWord;
  /// Variables whose address nobody knows.
  SmallPtrSet<const Value *, 8> Private;
  SmallVector<WeakTrackingVH, 16> Unread;
  size_t VisitsLeft = 0;
  bool HasChanged = false;
};

} // namespace

Place DeadStores::getPlace(const StoreInst &Store) const {
  const Value *Pointer = Store.getPointerOperand();
  const uint64_t Bits = DL->getTypeSizeInBits(Store.getValueOperand()->getType());
  if (!Store.isSimple() || Bits % 8 || Bits / 8 > MostBytes)
    return {};
  APInt Offset(DL->getIndexTypeSizeInBits(Pointer->getType()), 0);
  const Value *Base =
      Pointer->stripAndAccumulateConstantOffsets(*DL, Offset, /*AllowNonInbounds=*/true);
  Place Found = {Base, Store.getPointerAddressSpace(), Offset.getSExtValue(), Bits / 8};
  if (Operator::getOpcode(Base) == Instruction::IntToPtr)
    if (auto *Address = dyn_cast<ConstantInt>(cast<Operator>(Base)->getOperand(0));
        Address && Address->getValue().getActiveBits() <= 32) {
      Found.Base = nullptr;
      Found.Offset += Address->getZExtValue();
    }
  if (isa<ConstantPointerNull>(Base))
    Found.Base = nullptr;
  return Found;
}

void DeadStores::collectStores(Function &F) {
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    auto *Store = dyn_cast<StoreInst>(&I);
    if (!Store)
      continue;
    if (Store->isSimple() && isa<UndefValue>(Store->getValueOperand())) {
      remove(*Store);
      continue;
    }
    const Place Written = getPlace(*Store);
    if (!Written.Size)
      continue;
    Stores.push_back({Store, Written});
    Written.forEachWord([&](int64_t Word) {
      return ++WritesOfWord[{Written.Base, Written.Space, Word}];
    });
  }
}

bool DeadStores::isWrittenTwice(const Place &Written) const {
  return Written.forEachWord([&](int64_t Word) {
    return WritesOfWord.lookup({Written.Base, Written.Space, Word}) > 1;
  });
}

/// The bytes of Written that Other leaves alone, of those in Bytes.
static uint64_t getBytesLeft(uint64_t Bytes, const Place &Written, const Place &Other) {
  if (Other.Base != Written.Base || Other.Space != Written.Space)
    return Bytes;
  const int64_t First = std::max<int64_t>(Other.Offset - Written.Offset, 0);
  const int64_t End = std::min(Other.getEnd(), Written.getEnd()) - Written.Offset;
  if (First >= End)
    return Bytes;
  return Bytes & ~(maskTrailingOnes<uint64_t>(End - First) << First);
}

bool DeadStores::isOverwritten(StoreInst &Store, const Place &Written) const {
  const MemoryLocation Location = MemoryLocation::get(&Store);
  auto *Base = dyn_cast_or_null<Instruction>(Written.Base);
  const bool IsPrivate = Private.count(getUnderlyingObject(Store.getPointerOperand()));
  unsigned Steps = 0;
  // The bytes that nothing has written yet on the way to a block.
  SmallDenseMap<BasicBlock *, uint64_t, 8> BytesAt;
  SmallVector<std::pair<BasicBlock::iterator, uint64_t>, 8> Ways = {
      {std::next(Store.getIterator()), maskTrailingOnes<uint64_t>(Written.Size)}};
  while (!Ways.empty()) {
    auto [It, Bytes] = Ways.pop_back_val();
    BasicBlock *Block = It->getParent();
    for (; It != Block->end() && Bytes; ++It) {
      if (!It->mayReadOrWriteMemory())
        continue;
      if (++Steps > MostSteps)
        return false;
      auto *Other = dyn_cast<StoreInst>(&*It);
      if (Other && Other->isSimple())
        Bytes = getBytesLeft(Bytes, Written, getPlace(*Other));
      else if (isRefSet(AA->getModRefInfo(&*It, Location)))
        return false;
    }
    if (!Bytes)
      continue;
    if (succ_empty(Block) && !IsPrivate)
      return false;
    for (BasicBlock *Next : successors(Block)) {
      if (Base && Base->getParent() == Next)
        return false; // there the base becomes another one
      const auto [Former, IsNew] = BytesAt.insert({Next, Bytes});
      if (!IsNew && (Bytes & ~Former->second) == 0)
        continue;
      Former->second |= Bytes;
      Ways.push_back({Next->begin(), Former->second});
    }
  }
  return true;
}

bool DeadStores::writesBack(StoreInst &Store) const {
  auto *Load = dyn_cast<LoadInst>(Store.getValueOperand());
  if (!Load || !Load->isSimple() || Load->getParent() != Store.getParent() ||
      Load->getPointerOperand() != Store.getPointerOperand())
    return false;
  const MemoryLocation Location = MemoryLocation::get(&Store);
  unsigned Steps = 0;
  for (auto It = std::next(Load->getIterator()); &*It != &Store; ++It)
    if (It->mayWriteToMemory() &&
        (++Steps > MostSteps || isModSet(AA->getModRefInfo(&*It, Location))))
      return false;
  return true;
}

/// Does U write to the variable with this address, and nothing else with the address?
static bool writesTo(const Value &Address, User *U) {
  if (auto *Store = dyn_cast<StoreInst>(U))
    return Store->isSimple() && Store->getValueOperand() != &Address;
  auto *Fill = dyn_cast<MemIntrinsic>(U);
  return Fill && !Fill->isVolatile() && Fill->getRawDest() == &Address;
}

static bool readsFrom(const Value &Address, User *U) {
  auto *Copy = dyn_cast<MemTransferInst>(U);
  return isa<LoadInst>(U) || (Copy && Copy->getRawSource() == &Address);
}

void DeadStores::removeUnreadStores(AllocaInst &Variable) {
  SmallVector<Instruction *, 16> Writes, Reads, Addresses = {&Variable};
  while (!Addresses.empty()) {
    Instruction *Address = Addresses.pop_back_val();
    for (User *U : Address->users()) {
      auto *I = cast<Instruction>(U);
      if (isa<GetElementPtrInst, BitCastInst>(I)) {
        Addresses.push_back(I);
        continue;
      }
      if (readsFrom(*Address, I))
        Reads.push_back(I);
      else if (writesTo(*Address, I))
        Writes.push_back(I);
      else if (!I->isLifetimeStartOrEnd())
        return; // somebody else may know the address
    }
  }
  Private.insert(&Variable);
  if (Writes.empty())
    return;

  DenseMap<BasicBlock *, Instruction *> LastReads;
  SmallPtrSet<BasicBlock *, 16> Leading; // these lead to a block with a read, or have one
  SmallVector<BasicBlock *, 16> Worklist;
  for (Instruction *Read : Reads) {
    Instruction *&Last = LastReads[Read->getParent()];
    if (!Last || Last->comesBefore(Read))
      Last = Read;
    if (Leading.insert(Read->getParent()).second)
      Worklist.push_back(Read->getParent());
  }
  SmallPtrSet<BasicBlock *, 16> NotRead; // nobody is known to read what these write last
  erase_if(Writes, [&](Instruction *Write) {
    Instruction *Last = LastReads.lookup(Write->getParent());
    const bool IsRead = Last && Write->comesBefore(Last);
    if (!IsRead)
      NotRead.insert(Write->getParent());
    return IsRead;
  });
  // Most writes stand near a read, also in functions with thousands of blocks and variables.
  for (size_t I = 0; I != Worklist.size() && !NotRead.empty(); ++I) {
    if (!VisitsLeft)
      return;
    --VisitsLeft;
    for (BasicBlock *Before : predecessors(Worklist[I])) {
      NotRead.erase(Before);
      if (Leading.insert(Before).second)
        Worklist.push_back(Before);
    }
  }
  for (Instruction *Write : Writes)
    if (NotRead.count(Write->getParent()))
      remove(*Write);
}

/// Values and addresses that it leaves unread go at the end: some are bases of other places.
void DeadStores::remove(Instruction &Write) {
  for (Value *Operand : Write.operands())
    if (isa<Instruction>(Operand))
      Unread.push_back(Operand);
  Write.eraseFromParent();
  HasChanged = true;
}

bool DeadStores::runOnFunction(Function &F) {
  DL = &F.getParent()->getDataLayout();
  AA = &getAnalysis<AAResultsWrapperPass>().getAAResults();
  HasChanged = false;
  VisitsLeft = MostVisits;
  SmallVector<AllocaInst *, 16> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I))
      Variables.push_back(Variable);
  for (AllocaInst *Variable : Variables)
    removeUnreadStores(*Variable);
  collectStores(F);
  for (const auto &[Store, Written] : Stores)
    if ((isWrittenTwice(Written) && isOverwritten(*Store, Written)) || writesBack(*Store))
      remove(*Store);

  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unread);
  Stores.clear();
  release(WritesOfWord);
  Private.clear();
  Unread.clear();
  return HasChanged;
}

char DeadStores::ID = 0;
static PassEntry<DeadStores> Entry("dead-stores", "Remove stores that nobody reads");

FunctionPass *createDeadStoresPass() { return new DeadStores(); }

} // namespace zgpu
