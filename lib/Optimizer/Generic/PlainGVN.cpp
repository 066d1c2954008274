//===- PlainGVN.cpp - What is known already isn't computed again ----------===//
//
//   %a = mul i32 %x, %y                %a = mul i32 %x, %y
//   ...                                ...
//   %b = mul i32 %y, %x           =>   use of %a
//   use of %b
//
// In the place of LLVM's `gvn`, which takes a sixth of the time of a long shader with loops to look
// for the writes in front of each load. That one still serves functions that keep variables in
// memory, until the last loop passes have run.
// An instruction goes when one of these holds:
//
//   1. An equal one runs before it on every way. Loads are equal when nothing may have written
//      there in between, and a load is equal to what was stored; see MemoryStates.h.
//   2. It is a PHI of one value only.
//   3. It got another operand here, and is a constant or another value with that. Calls on
//      constants always go: unrolled loops are full of them. Behind passes that write more than is
//      needed, all instructions are looked at.
//
// Behind a branch its condition is known, and so is what that compares with a constant. Nothing is
// computed earlier than before, so no value lives longer in registers.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "Optimizer/Generic/LLVMNumbering.h"
#include "Optimizer/Generic/MemoryStates.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/Local.h"
#include <algorithm>
#include <functional>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Conditions and numbers with more readers than this are rare, and each branch looks at all.
static constexpr unsigned MostReaders = 64;
/// Longer functions go without LLVM's numbering, which would take a fifth of their time. Large
/// shaders of games have ten thousand instructions.
static constexpr size_t ManyInstructions = 50'000;
/// Behind a known condition LLVM's looks at all blocks that follow.
static constexpr size_t ManyBlocks = 1000;
/// LLVM follows all that a signed shift is computed from. Behind divisions that takes milliseconds.
static constexpr unsigned MostSignedShifts = 64;
/// How many known places a store is compared with, in functions that aren't so long.
static constexpr unsigned MostNeighbours = 16;

/// How many bits at V's end are zeros for sure, as far as that is easy to see.
static unsigned countZerosAtEnd(const Value &V) {
  const APInt *Number;
  if (match(&V, m_Shl(m_Value(), m_APInt(Number))))
    return Number->getLimitedValue(V.getType()->getScalarSizeInBits());
  return match(&V, m_Mul(m_Value(), m_APInt(Number))) ? Number->countTrailingZeros() : 0;
}

namespace {
/// A place at a fixed distance from an address, as the elements of an array have.
struct FixedPlace {
  int64_t Offset = 0;
  const Value *Base;
  uint64_t Size;
  unsigned Space;

  FixedPlace(const Value &Pointer, Type *Contents, const DataLayout &DL)
      : Base(GetPointerBaseWithConstantOffset(&Pointer, Offset, DL)),
        Size(DL.getTypeStoreSize(Contents).getFixedSize()),
        Space(Pointer.getType()->getPointerAddressSpace()) {
    // Buffers have numbers for addresses. A sum of fewer bits than an address may wrap.
    const Value *Sum, *Start;
    const APInt *Number;
    if (!match(Base, m_IntToPtr(m_Value(Sum))))
      return;
    const bool IsSum = (match(Sum, m_Add(m_Value(Start), m_APInt(Number))) &&
                        Number->getBitWidth() == DL.getPointerSizeInBits(Space)) ||
                       (match(Sum, m_Or(m_Value(Start), m_APInt(Number))) &&
                        Number->getActiveBits() <= countZerosAtEnd(*Start));
    Base = IsSum ? Start : Sum;
    Offset += IsSum ? Number->getSExtValue() : 0;
  }
  bool hasBaseOf(const FixedPlace &Other) const {
    return Base == Other.Base && Space == Other.Space;
  }
  /// LLVM's alias analysis knows that, too, but takes twenty times as long.
  bool isBeside(const FixedPlace &Other) const {
    return hasBaseOf(Other) &&
           (Offset < Other.Offset ? Other.Offset - Offset >= int64_t(Size)
                                  : Offset - Other.Offset >= int64_t(Other.Size));
  }
};

/// What an instruction computes, so that equal ones are found.
struct Computation {
  const Instruction *I;
  const Value *First = nullptr, *Second = nullptr; ///< operands in an order of their own
  unsigned Predicate = 0;                          ///< of a comparison
  unsigned State = 0;                              ///< of the memory that it reads
  Type *Contents = nullptr;                        ///< of the memory at First: a load or a store
  unsigned Hash = 0;
  mutable Optional<FixedPlace> Place = None; ///< of these contents, once somebody has asked

  const FixedPlace &getPlace(const DataLayout &DL) const {
    if (!Place)
      Place.emplace(*First, Contents, DL);
    return *Place;
  }
  bool operator==(const Computation &Other) const;
};

/// The computations that run before the current place on every way, and their results.
class KnownComputations {
public:
  explicit KnownComputations(size_t Most) : Newest(PowerOf2Ceil(Most + 1), None) {}
  /// The result of the last equal one, or null.
  Value *find(const Computation &Wanted) const {
    for (unsigned Place = getNewest(Wanted); Place != None; Place = Entries[Place].Before)
      if (Entries[Place].Known == Wanted)
        return Entries[Place].Result;
    return nullptr;
  }
  void add(const Computation &Known, Value *Result) {
    unsigned &Place = getNewest(Known);
    Entries.push_back({Known, Result, Place, NewestContents});
    Place = Entries.size() - 1;
    if (Known.Contents)
      NewestContents = Place;
  }
  /// What memory holds, the last known first, but no more than Most.
  SmallVector<std::pair<Computation, Value *>, 16> getContents(unsigned Most) const {
    SmallVector<std::pair<Computation, Value *>, 16> Found;
    for (unsigned Place = NewestContents; Place != None && Found.size() != Most;
         Place = Entries[Place].ContentsBefore)
      Found.push_back({Entries[Place].Known, Entries[Place].Result});
    return Found;
  }
  size_t size() const { return Entries.size(); }
  /// Forgets what was added since there were Count.
  void shrink(size_t Count) {
    for (; Entries.size() != Count; Entries.pop_back()) {
      getNewest(Entries.back().Known) = Entries.back().Before;
      NewestContents = Entries.back().ContentsBefore;
    }
  }

private:
  static constexpr unsigned None = ~0u;
  struct Entry {
    Computation Known;
    Value *Result;
    unsigned Before;         ///< the place of one whose hash ends alike
    unsigned ContentsBefore; ///< the place of one that is known of memory
  };
  unsigned &getNewest(const Computation &C) { return Newest[C.Hash & (Newest.size() - 1)]; }
  unsigned getNewest(const Computation &C) const { return Newest[C.Hash & (Newest.size() - 1)]; }

  std::vector<Entry> Entries;
  std::vector<unsigned> Newest; ///< by the end of the hash
  unsigned NewestContents = None;
};

class PlainGVN : public FunctionPass {
public:
  static char ID;
  explicit PlainGVN(bool SimplifiesAll = false) : FunctionPass(ID), SimplifiesAll(SimplifiesAll) {}
  StringRef getPassName() const override { return "Value numbering without partial redundancies"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
    AU.addPreservedID(LoopSimplifyID);
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<AAResultsWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool numberWithVariables(Function &F);
  void walk(ArrayRef<BasicBlock *> Blocks);
  void learn(Value &V, Constant &C, const BasicBlockEdge &Way);
  void learnFromBranch(BasicBlock &Block);
  void learnFromSwitch(SwitchInst &Switch);
  Value *getOnlyValue(const PHINode &PHI) const;
  bool isDeadWay(const BasicBlock &Before, const BasicBlock &Block) const;
  void visit(BasicBlock &Block);
  void visitStore(StoreInst &Store);
  Value *findElement(const Computation &Read) const;
  Value *simplify(Instruction &I);
  void visit(Instruction &I);
  void replaceReaders(Instruction &I, Value &Same);
  void noteReaders(const Value &V);
  Optional<Computation> getComputation(Instruction &I) const;

  const bool SimplifiesAll; ///< also what it gives no new operand
  DominatorTree *DT = nullptr;
  AAResults *AA = nullptr;
  MemoryStates *Memory = nullptr;
  KnownComputations *Known = nullptr;
  bool IsLong = false;       ///< the function
  unsigned SignedShifts = 0; ///< so far
  std::vector<bool> IsAlive; ///< blocks; a known condition can keep the others from running
  /// Instructions that got another operand.
  SmallPtrSet<const User *, 32> Touched;
  /// Vectors that are still known though one of their elements was written.
  SmallVector<WeakTrackingVH, 8> MadeOfParts;
  bool HasChanged = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// Equal computations
//===----------------------------------------------------------------------===//

static unsigned mix(unsigned Hash, uint64_t Value) {
  Value = (Value ^ Hash) * 0x9E3779B97F4A7C15;
  return Value >> 32 ^ Value;
}

static unsigned mix(unsigned Hash, const void *Pointer) {
  return mix(Hash, reinterpret_cast<uintptr_t>(Pointer));
}

bool Computation::operator==(const Computation &Other) const {
  if (Hash != Other.Hash || First != Other.First || Second != Other.Second ||
      Predicate != Other.Predicate || State != Other.State || Contents != Other.Contents)
    return false;
  if (Contents)
    return true;
  return First ? I->getOpcode() == Other.I->getOpcode() : I->isIdenticalToWhenDefined(Other.I);
}

static unsigned getContentsHash(const Computation &C) {
  return mix(mix(C.State, C.First), C.Contents);
}

/// Of an instruction with two operands.
static unsigned getOperandsHash(const Computation &C) {
  return mix(mix(C.I->getOpcode() << 8 | C.Predicate, C.First), C.Second);
}

/// The comparison that is true when C is false.
static Computation getOpposite(Computation C) {
  C.Predicate = CmpInst::getInversePredicate(CmpInst::Predicate(C.Predicate));
  C.Hash = getOperandsHash(C);
  return C;
}

/// None for what has to run each time.
Optional<Computation> PlainGVN::getComputation(Instruction &I) const {
  Computation C = {&I};
  if (const Value *Pointer = getLoadStorePointerOperand(&I)) {
    auto *Store = dyn_cast<StoreInst>(&I);
    if (Store ? !Store->isSimple() : !cast<LoadInst>(I).isSimple())
      return None;
    C.First = Pointer;
    C.State = Memory->getState(*Pointer);
    C.Contents = getLoadStoreType(&I);
    C.Hash = getContentsHash(C);
    return C;
  }
  if (I.getType()->isVoidTy() || I.mayWriteToMemory() || I.isTerminator() || isa<AllocaInst>(I))
    return None;
  if (isa<BinaryOperator, CmpInst>(I)) {
    C.First = I.getOperand(0);
    C.Second = I.getOperand(1);
    auto *Comparison = dyn_cast<CmpInst>(&I);
    if ((Comparison || I.isCommutative()) && std::less<>()(C.Second, C.First)) {
      std::swap(C.First, C.Second);
      C.Predicate = Comparison ? Comparison->getSwappedPredicate() : 0;
    } else if (Comparison) {
      C.Predicate = Comparison->getPredicate();
    }
    C.Hash = getOperandsHash(C);
    return C;
  }
  if (I.mayReadFromMemory())
    C.State = Memory->getStateOfAll();
  C.Hash = mix(mix(I.getOpcode(), C.State), I.getType());
  for (const Value *Operand : I.operands())
    C.Hash = mix(C.Hash, Operand);
  return C;
}

//===----------------------------------------------------------------------===//
// The walk
//===----------------------------------------------------------------------===//

void PlainGVN::noteReaders(const Value &V) {
  for (const User *Reader : V.users())
    Touched.insert(Reader);
}

/// Keep then stands for I, too, so it promises only what both did. Its marks of ours stay.
static void weaken(Instruction &Kept, const Instruction &I) {
  if (!isa<LoadInst>(I))
    Kept.andIRFlags(&I);
  if (!Kept.hasMetadataOtherThanDebugLoc())
    return;
  for (unsigned Kind :
       {LLVMContext::MD_range, LLVMContext::MD_tbaa, LLVMContext::MD_fpmath,
        LLVMContext::MD_nonnull, LLVMContext::MD_noalias, LLVMContext::MD_alias_scope,
        LLVMContext::MD_noundef, LLVMContext::MD_invariant_load})
    if (Kept.getMetadata(Kind) != I.getMetadata(Kind))
      Kept.setMetadata(Kind, nullptr);
}

void PlainGVN::replaceReaders(Instruction &I, Value &Same) {
  noteReaders(I);
  I.replaceAllUsesWith(&Same);
  HasChanged = true;
}

/// The only block that can follow, or null.
static const BasicBlock *getOnlySuccessor(const BasicBlock &Block) {
  auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  if (!Branch || !Branch->isConditional())
    return Block.getSingleSuccessor();
  auto *Condition = dyn_cast<ConstantInt>(Branch->getCondition());
  return Condition ? Branch->getSuccessor(Condition->isZero()) : nullptr;
}

/// Does nothing ever go from Before to Block?
bool PlainGVN::isDeadWay(const BasicBlock &Before, const BasicBlock &Block) const {
  const unsigned Number = Memory->getNumber(Before);
  if (Number >= Memory->getNumber(Block))
    return false; // it isn't visited yet
  const BasicBlock *Only = getOnlySuccessor(Before);
  return !IsAlive[Number] || (Only && Only != &Block);
}

/// Loop passes leave PHIs whose ways all bring one value. Ways that bring none don't count.
Value *PlainGVN::getOnlyValue(const PHINode &PHI) const {
  Value *Only = nullptr;
  bool IsAnyMissing = false;
  for (const Use &Use : PHI.incoming_values()) {
    Value *Incoming = Use;
    if (isa<UndefValue>(Incoming) || isDeadWay(*PHI.getIncomingBlock(Use), *PHI.getParent())) {
      IsAnyMissing = true;
      continue;
    }
    if (Incoming == &PHI)
      continue;
    if (Only && Incoming != Only)
      return nullptr;
    Only = Incoming;
  }
  return IsAnyMissing && Only && !DT->dominates(Only, &PHI) ? nullptr : Only;
}

/// The number of the element of a vector that Part is, if it is one.
static Optional<unsigned> getElement(const Computation &Part, const Computation &Whole,
                                     const DataLayout &DL) {
  auto *Vector = dyn_cast<FixedVectorType>(Whole.Contents);
  if (!Vector || Vector->getElementType() != Part.Contents ||
      !DL.typeSizeEqualsStoreSize(Part.Contents) ||
      Part.First->getType()->getPointerAddressSpace() !=
          Whole.First->getType()->getPointerAddressSpace())
    return None;
  const FixedPlace &A = Part.getPlace(DL), &B = Whole.getPlace(DL);
  const int64_t Distance = A.Offset - B.Offset;
  if (!A.hasBaseOf(B) || Distance < 0 || Distance >= int64_t(B.Size) || Distance % A.Size)
    return None;
  return Distance / A.Size;
}

/// What is known of other places stays so.
void PlainGVN::visitStore(StoreInst &Store) {
  // Places of several groups can have had the same number, so each is asked for its own.
  auto Neighbours = Known->getContents(IsLong ? 0 : MostNeighbours);
  erase_if(Neighbours, [&](const std::pair<Computation, Value *> &Place) {
    return Place.first.State != Memory->getState(*Place.first.First);
  });
  Memory->pass(Store);
  const Optional<Computation> Written = getComputation(Store);
  if (!Written)
    return;
  const DataLayout &DL = Store.getModule()->getDataLayout();
  for (auto &[Contents, Value] : reverse(Neighbours)) {
    const unsigned State = Memory->getState(*Contents.First);
    if (Contents.State == State)
      continue;
    if (Optional<unsigned> Element = getElement(*Written, Contents, DL)) {
      IRBuilder<> Builder(Store.getNextNode());
      Value = Builder.CreateInsertElement(Value, Store.getValueOperand(), *Element);
      MadeOfParts.push_back(Value);
    } else if (!Written->getPlace(DL).isBeside(Contents.getPlace(DL)) &&
               !AA->isNoAlias(MemoryLocation::get(&Store), MemoryLocation::get(Contents.I))) {
      continue;
    }
    Contents.State = State;
    Contents.Hash = getContentsHash(Contents);
    Known->add(Contents, Value);
  }
  Known->add(*Written, Store.getValueOperand());
}

/// An element of a vector that is known, or null.
Value *PlainGVN::findElement(const Computation &Read) const {
  auto *Load = dyn_cast<LoadInst>(Read.I);
  if (!Load || Read.Contents->isVectorTy() || IsLong)
    return nullptr;
  const DataLayout &DL = Load->getModule()->getDataLayout();
  for (const auto &[Contents, Value] : Known->getContents(MostNeighbours))
    if (Contents.State == Read.State)
      if (Optional<unsigned> Element = getElement(Read, Contents, DL))
        return IRBuilder<>(const_cast<LoadInst *>(Load)).CreateExtractElement(Value, *Element);
  return nullptr;
}

/// What was written at the index that Read reads. LLVM looks for constant indices only.
static Value *findWritten(const ExtractElementInst &Read) {
  auto *Write = dyn_cast<InsertElementInst>(Read.getVectorOperand());
  return Write && Write->getOperand(2) == Read.getIndexOperand() ? Write->getOperand(1) : nullptr;
}

/// The value of I when that needs no instruction, or null.
Value *PlainGVN::simplify(Instruction &I) {
  const bool HasChangedOperand = Touched.erase(&I);
  if (auto *Call = dyn_cast<CallInst>(&I))
    if (Constant *Folded = foldGpuCall(*Call))
      return Folded;
  if (auto *Read = dyn_cast<ExtractElementInst>(&I))
    if (Value *Written = findWritten(*Read))
      return Written;
  if (I.getOpcode() == Instruction::AShr && ++SignedShifts > MostSignedShifts)
    return nullptr;
  return HasChangedOperand || SimplifiesAll || isa<ExtractElementInst>(I)
             ? defineResult(I, SimplifyInstruction(&I, {I.getModule()->getDataLayout(), &I}))
             : nullptr;
}

void PlainGVN::visit(Instruction &I) {
  if (defineOperands(I)) {
    Touched.insert(&I);
    HasChanged = true;
  }
  if (auto *PHI = dyn_cast<PHINode>(&I)) {
    if (Value *Only = getOnlyValue(*PHI)) {
      replaceReaders(I, *Only);
      I.eraseFromParent();
      return;
    }
  }
  if (Value *Simple = simplify(I)) {
    replaceReaders(I, *Simple);
    if (isInstructionTriviallyDead(&I)) {
      I.eraseFromParent();
      return;
    }
  }
  if (auto *Store = dyn_cast<StoreInst>(&I)) {
    visitStore(*Store);
    return;
  }
  Memory->pass(I);
  const Optional<Computation> C = getComputation(I);
  if (!C)
    return;
  Value *Same = Known->find(*C);
  if (!Same)
    Same = findElement(*C);
  if (!Same) {
    Known->add(*C, &I);
    return;
  }
  if (auto *Kept = dyn_cast<Instruction>(Same); Kept && Kept->getOpcode() == I.getOpcode())
    weaken(*Kept, I);
  replaceReaders(I, *Same);
  I.eraseFromParent();
}

/// In the blocks behind this way, V is C.
void PlainGVN::learn(Value &V, Constant &C, const BasicBlockEdge &Way) {
  if (isa<Constant>(V) || V.hasNUsesOrMore(MostReaders))
    return;
  noteReaders(V);
  HasChanged |= replaceDominatedUsesWith(&V, &C, *DT, Way);
}

/// Block runs only when a condition is true, or only when it isn't.
void PlainGVN::learnFromBranch(BasicBlock &Block) {
  BasicBlock *Before = Block.getSinglePredecessor();
  auto *Branch = Before ? dyn_cast<BranchInst>(Before->getTerminator()) : nullptr;
  if (!Branch || !Branch->isConditional() || Branch->getSuccessor(0) == Branch->getSuccessor(1))
    return;
  const BasicBlockEdge Way(Before, &Block);
  const bool IsTrue = Branch->getSuccessor(0) == &Block;
  Value *Condition = Branch->getCondition();
  Constant *Result = ConstantInt::getBool(Condition->getContext(), IsTrue);
  if (!Condition->hasOneUse())
    learn(*Condition, *Result, Way);
  auto *Comparison = dyn_cast<CmpInst>(Condition);
  if (!Comparison)
    return;
  const Computation C = *getComputation(*Comparison), Opposite = getOpposite(C);
  Constant *OppositeResult = ConstantInt::getBool(Condition->getContext(), !IsTrue);
  if (Value *Other = Known->find(Opposite))
    learn(*Other, *OppositeResult, Way);
  Known->add(C, Result);
  Known->add(Opposite, OppositeResult);
  if (auto *Same = dyn_cast<ConstantInt>(Comparison->getOperand(1));
      Same && Comparison->getPredicate() == (IsTrue ? CmpInst::ICMP_EQ : CmpInst::ICMP_NE))
    learn(*Comparison->getOperand(0), *Same, Way);
}

void PlainGVN::learnFromSwitch(SwitchInst &Switch) {
  if (Switch.getCondition()->hasOneUse())
    return;
  SmallDenseMap<const BasicBlock *, unsigned, 16> Ways;
  for (BasicBlock *Next : successors(&Switch))
    ++Ways[Next];
  for (const auto &Case : Switch.cases())
    if (Ways[Case.getCaseSuccessor()] == 1)
      learn(*Switch.getCondition(), *Case.getCaseValue(),
            {Switch.getParent(), Case.getCaseSuccessor()});
}

void PlainGVN::visit(BasicBlock &Block) {
  learnFromBranch(Block);
  for (Instruction &I : make_early_inc_range(Block))
    visit(I);
  if (auto *Switch = dyn_cast<SwitchInst>(Block.getTerminator()))
    learnFromSwitch(*Switch);
}

/// Visits a block, then all that it dominates, before what only runs beside these. So each block
/// comes behind those that lead to it, and what it adds is known to the blocks that it dominates.
void PlainGVN::walk(ArrayRef<BasicBlock *> Blocks) {
  SmallVector<std::pair<unsigned, size_t>, 32> Waiting = {{0, 0}};
  while (!Waiting.empty()) {
    const auto [Number, KnownBefore] = Waiting.pop_back_val();
    BasicBlock &Block = *Blocks[Number];
    Known->shrink(KnownBefore);
    Memory->enter(Number);
    IsAlive[Number] = !Number || any_of(predecessors(&Block), [&](const BasicBlock *Before) {
      return !isDeadWay(*Before, Block);
    });
    if (IsAlive[Number])
      visit(Block);
    Memory->leave(Number);

    const size_t First = Waiting.size();
    for (const DomTreeNode *Below : DT->getNode(&Block)->children())
      Waiting.push_back({Memory->getNumber(*Below->getBlock()), Known->size()});
    std::sort(Waiting.begin() + First, Waiting.end(), std::greater<>());
  }
}

bool PlainGVN::numberWithVariables(Function &F) {
  if (!LLVMNumbering().run(F))
    return false;
  defineMissingValues(F);
  recalculateLoops(*this, F); // it has merged blocks
  return true;
}

bool PlainGVN::runOnFunction(Function &F) {
  DT = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  AA = &getAnalysis<AAResultsWrapperPass>().getAAResults();
  // Behind the last loop passes LLVM's finds little that is worth its time.
  if (!SimplifiesAll &&
      any_of(F.getEntryBlock(), [](const Instruction &I) { return isa<AllocaInst>(I); }) &&
      F.size() < ManyBlocks && hasFewerInstructions(F, ManyInstructions))
    return numberWithVariables(F);
  HasChanged = false;
  SignedShifts = 0;
  const ReversePostOrderTraversal<Function *> Order(&F);
  const std::vector<BasicBlock *> Blocks(Order.begin(), Order.end());
  MemoryStates States(*DT, Blocks);
  KnownComputations Computations(States.getInstructionCount());
  IsLong = States.getInstructionCount() > ManyInstructions;
  Memory = &States;
  Known = &Computations;
  IsAlive.assign(Blocks.size(), false);
  walk(Blocks);
  Touched.clear();
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(MadeOfParts);
  MadeOfParts.clear();
  return defineMissingValues(F) || HasChanged;
}

char PlainGVN::ID = 0;

static PassEntry<PlainGVN> Entry("plain-gvn", "Value numbering without partial redundancies");

FunctionPass *createPlainGVNPass(bool SimplifiesAll) { return new PlainGVN(SimplifiesAll); }

} // namespace zgpu
