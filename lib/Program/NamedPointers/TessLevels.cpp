//===- TessLevels.cpp - Tessellation levels of a control shader -------------===//

#include "Program/NamedPointers/TessLevels.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "Program/NamedPointers/BlockIndices.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zcc {

/// Without one of these a patch of any shape is discarded. Inner levels of 0 don't do that.
constexpr unsigned DiscardingLevels = 3;

static Type *getValueType(const Instruction &Access) {
  auto *Store = dyn_cast<StoreInst>(&Access);
  return Store ? Store->getValueOperand()->getType() : Access.getType();
}

// Positive and negative zero of a float both count; a vector counts only when all its components
// are zero. A load, or a value known only at run time, gives false.
static bool storesZero(const Instruction &Access) {
  auto *Store = dyn_cast<StoreInst>(&Access);
  auto *Value = Store ? dyn_cast<Constant>(Store->getValueOperand()) : nullptr;
  return Value && Value->isZeroValue();
}

// When the levels stay in memory, Locals remains null, and that is what areInRegisters() reports.
TessLevels::TessLevels(LoweringState &State, const Variables &Names) : State(State), Names(Names) {
  Function *Main = State.M.getFunction(zgpu::ModuleName::Main);
  if (!State.IsTCS || !Main || Main->isDeclaration() || (!Names.Outer && !Names.Inner))
    return;
  // This comes before the decision about registers because getWritten() must also answer for
  // levels in memory, and NeedsFlag must be known before the flag is made.
  findPatchesWithoutLevels(*Main);
  if (!canStayInRegisters(*Main))
    return;
  IRBuilder<> Builder(&Main->getEntryBlock().front());
  for (AllocaInst *&Local : Locals)
    Local = Builder.CreateAlloca(Builder.getFloatTy());
  if (NeedsFlag)
    NonZero = Builder.CreateAlloca(Builder.getInt1Ty());
}

//===----------------------------------------------------------------------===//
// Decisions
//===----------------------------------------------------------------------===//

bool TessLevels::isLevel(const Instruction &I) const {
  const Value *Pointer = getAccessedPointer(&I);
  const GlobalVariable *Base = Pointer ? State.getBase(Pointer) : nullptr;
  return Base && (Base == Names.Outer || Base == Names.Inner);
}

/// Which levels an access means; nothing when only the running shader knows.
Optional<TessLevels::Range> TessLevels::getTessFactorIndex(const Instruction &Access) const {
  Value *Pointer = getAccessedPointer(&Access);
  const zgpu::AddressTerms Place = zgpu::decomposeAddressTerms(Pointer, State.DL);
  Type *T = getValueType(Access);
  constexpr unsigned LevelBytes = 4;
  // An offset inside a level, or components that aren't 32 bits wide, can't be mapped to whole
  // levels.
  if (!Place.isConstant() || Place.Offset % LevelBytes || T->getScalarSizeInBits() != 32)
    return None;
  const bool IsInner = State.getBase(Pointer) == Names.Inner;
  const unsigned Existing = IsInner ? Count - FirstInner : FirstInner;
  const unsigned First = Place.Offset / LevelBytes, Length = getVectorLength(T);
  // First is compared before the subtraction, which would wrap otherwise. Three floats at byte 4
  // of the outer levels give First = 1 and Length = 3, which just fits into 4: the mask is 0b1110.
  // One float at byte 4 of the inner levels becomes level 5.
  if (First >= Existing || Length > Existing - First)
    return None;
  return Range{First + (IsInner ? FirstInner : 0), Length};
}

/// Does a condition with this outcome leave the first invocation only?
bool TessLevels::isFirstInvocation(const Value *Condition, bool Outcome) const {
  const Value *A = nullptr, *B = nullptr;
  if (match(Condition, m_Not(m_Value(A))))
    return isFirstInvocation(A, !Outcome);
  // An "and" that is true makes both sides true, and an "or" that is false makes both false, so
  // one side that tests for the first invocation is enough.
  if (Outcome ? match(Condition, m_LogicalAnd(m_Value(A), m_Value(B)))
              : match(Condition, m_LogicalOr(m_Value(A), m_Value(B))))
    return isFirstInvocation(A, Outcome) || isFirstInvocation(B, Outcome);
  ICmpInst::Predicate Predicate;
  if (!match(Condition, m_ICmp(Predicate, m_Value(A), m_Zero())))
    return false;
  auto *Id = dyn_cast<LoadInst>(A);
  // "Id == 0" must have come out true or "Id != 0" false; other comparisons prove nothing here.
  return Id && Names.InvocationId && State.getBase(Id->getPointerOperand()) == Names.InvocationId &&
         Predicate == (Outcome ? ICmpInst::ICMP_EQ : ICmpInst::ICMP_NE);
}

bool TessLevels::canStayInRegisters(Function &Main) const {
  if (!State.Updater.hasConstantTcsIoAddresses())
    return false;
  SmallVector<const Instruction *, 8> Stores;
  bool IsRead = false;
  for (const Function &F : State.M)
    for (const Instruction &I : instructions(F)) {
      if (!isLevel(I))
        continue;
      // The locals belong to Main, so an access in another function can't reach them.
      if (&F != &Main || !getTessFactorIndex(I))
        return false;
      if (isa<StoreInst>(I))
        Stores.push_back(&I);
      else
        IsRead = true;
    }

  DominatorTree DT(Main);
  PostDominatorTree PDT(Main);
  // Climbs the dominator tree from the block and looks for a conditional branch with one way that
  // only the first invocation takes. The edge has to dominate the block, not just its target,
  // which could be reached from elsewhere too.
  auto IsForFirstOnly = [&](const BasicBlock *Block) {
    for (const auto *Node = DT.getNode(Block); Node; Node = Node->getIDom()) {
      auto *Branch = dyn_cast<BranchInst>(Node->getBlock()->getTerminator());
      if (!Branch || !Branch->isConditional())
        continue;
      for (unsigned Way : {0, 1})
        if (isFirstInvocation(Branch->getCondition(), Way == 0) &&
            DT.dominates(BasicBlockEdge(Node->getBlock(), Branch->getSuccessor(Way)), Block))
          return true;
    }
    return false;
  };
  return all_of(Stores, [&](const Instruction *Store) {
    const BasicBlock *Block = Store->getParent();
    // A block that post-dominates the entry is run by all invocations. A store by the first one
    // only is invisible in the registers of the others, so it is accepted only if no level is
    // read.
    return PDT.dominates(Block, &Main.getEntryBlock()) || (!IsRead && IsForFirstOnly(Block));
  });
}

/// Does the block write levels other than 0? Zeros gets a bit for each 0 before that.
bool TessLevels::scanTessFactorStores(const BasicBlock &Block, unsigned &Zeros) const {
  for (const Instruction &I : Block) {
    if (!isa<StoreInst>(I) || !isLevel(I))
      continue;
    const Optional<Range> Levels = getTessFactorIndex(I);
    // A store to an unknown place, or of a value not known to be 0, ends the search; Zeros is then
    // incomplete.
    if (!Levels || !storesZero(I))
      return true;
    Zeros |= Levels->getMask();
  }
  return false;
}

/// Buffers and images show what a shader has written there, and all invocations meet at a barrier.
bool TessLevels::isOnlyForVertices(const BasicBlock &Block) const {
  return all_of(Block, [&](const Instruction &I) {
    auto *Store = dyn_cast<StoreInst>(&I);
    if (!Store)
      return !I.mayHaveSideEffects();
    // Outputs and the shader's own variables may be written. Without a known base, only a stack
    // variable is accepted.
    const GlobalVariable *Base = State.getBase(Store->getPointerOperand());
    return Base ? !State.isBuffer(Base) && !State.isShared(Base)
                : isa<AllocaInst>(getUnderlyingObject(Store->getPointerOperand()));
  });
}

void TessLevels::findPatchesWithoutLevels(Function &Main) {
  // Written must be complete before the blocks below are compared with it.
  for (const Instruction &I : instructions(Main))
    if (isa<StoreInst>(I) && isLevel(I))
      if (const Optional<Range> Levels = getTessFactorIndex(I))
        Written |= Levels->getMask();

  Last = getReturnBlock(Main);
  unsigned Unused = 0;
  const bool CanSkipLast = !scanTessFactorStores(*Last, Unused) && isOnlyForVertices(*Last);
  for (BasicBlock &Block : Main) {
    unsigned Zeros = 0;
    if (scanTessFactorStores(Block, Zeros) || !(Zeros & DiscardingLevels))
      continue;
    // The flag is needed only if a block zeroes all levels written anywhere. If the shader writes
    // levels 0, 1, 2 and 4, Written is 23; a block that zeroes just the first three has 7 and
    // needs none.
    NeedsFlag |= Zeros == Written;
    auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
    if (CanSkipLast && Branch && is_contained(Branch->successors(), Last))
      WaysToLast.push_back(Branch);
  }
}

//===----------------------------------------------------------------------===//
// Changes
//===----------------------------------------------------------------------===//

void TessLevels::lowerAccess(Instruction *Access) {
  // canStayInRegisters() has made sure that each access has a range, so this is called only for
  // levels in registers.
  const Range Levels = *getTessFactorIndex(*Access);
  IRBuilder<> Builder(Access);
  // Optimizations also copy levels as integers.
  Type *T = getValueType(*Access), *Float = Builder.getFloatTy();
  Type *Floats = T->isVectorTy() ? FixedVectorType::get(Float, Levels.Length) : Float;
  if (auto *Store = dyn_cast<StoreInst>(Access)) {
    Value *New = Builder.CreateBitCast(Store->getValueOperand(), Floats);
    for (unsigned I = 0; I != Levels.Length; ++I)
      Builder.CreateStore(T->isVectorTy() ? Builder.CreateExtractElement(New, I) : New,
                          Locals[Levels.First + I]);
    // A value that turns out to be 0 only at run time sets the flag too. Nothing resets it later.
    if (NonZero && !storesZero(*Access))
      Builder.CreateStore(Builder.getTrue(), NonZero);
    return State.replace(Access, nullptr);
  }
  Value *Known = UndefValue::get(Floats);
  for (unsigned I = 0; I != Levels.Length; ++I) {
    Value *Level = get(Levels.First + I, Builder);
    Known = T->isVectorTy() ? Builder.CreateInsertElement(Known, Level, I) : Level;
  }
  State.replace(Access, Builder.CreateBitCast(Known, T));
}

Value *TessLevels::get(unsigned Level, IRBuilder<> &Builder) const {
  return Builder.CreateLoad(Builder.getFloatTy(), Locals[Level]);
}

Value *TessLevels::getNonZeroTessFactorFlag(IRBuilder<> &Builder) const {
  return NonZero ? Builder.CreateLoad(Builder.getInt1Ty(), NonZero) : nullptr;
}

void TessLevels::skipLastBlock(BasicBlock *End) {
  for (BranchInst *Branch : WaysToLast)
    for (unsigned I = 0; I != Branch->getNumSuccessors(); ++I)
      if (Branch->getSuccessor(I) == Last) {
        // Phis in the last block must lose their entry for this edge before it is turned away. A
        // branch with both ways to that block comes here twice, once for each edge.
        Last->removePredecessor(Branch->getParent());
        Branch->setSuccessor(I, End);
      }
}

void TessLevels::finish() {
  if (!areInRegisters())
    return;
  SmallVector<AllocaInst *, Count + 1> All(std::begin(Locals), std::end(Locals));
  if (NonZero) {
    // The flag was made behind the other locals, at the head of the entry block, so this store
    // runs before the shader's own code. Without it the flag would be undefined where no level but
    // 0 is written.
    IRBuilder<> Builder(NonZero->getNextNode());
    Builder.CreateStore(Builder.getFalse(), NonZero);
    All.push_back(NonZero);
  }
  // The tree is built only now, since skipLastBlock() changes edges.
  DominatorTree DT(*Locals[0]->getFunction());
  // The locals are gone after this, so get(), lowerAccess() and getNonZeroTessFactorFlag() must
  // not be called any more.
  PromoteMemToReg(All, DT);
}

} // namespace zcc
