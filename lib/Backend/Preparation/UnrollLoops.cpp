//===- UnrollLoops.cpp - Short loops become a row of copies ---------------===//
//
//   for (k = 0; k < 4; ++k)               a = p[0]; b = p[1]; c = p[2]; d = p[3];
//     sum += p[k];                   =>   sum = sum + a + b + c + d;
//
// The copies wait for memory together, and nobody counts or branches. The optimiser has done this
// for shaders that came through it; kernels and modules that others have made get it here.
//
// A loop is unrolled when
//
// 1. it counts its rounds up to a constant; it may end earlier,
// 2. all copies together are short, so that they cost no registers,
// 3. its fibers exchange no values: a copy would exchange them between fewer. When they tell each
//    other something, as by atomic operations, all run all rounds: a copy that only leads out would
//    be in none of the loops around, where others wait for it,
// 4. it has no loops inside. Those come first, and may have gone by then,
// 5. the driver hasn't said how many copies it wants: the optimiser has made them.
//
// A loop that is longer becomes a loop of a few copies when it asks memory in each round, or
// computes several elementary functions, and the rounds don't need each other's answers for that:
// they wait once for all copies. When the rounds can't be counted, a second loop runs those that
// are left over.
//
// A march through a texture ends where it meets something, so nobody knows which round is the last
// one, and fibers with numbers of their own end in different ones. But the places of the next
// samples are known, and these are read together, some of them in vain:
//
//   for (;; p += ray)                   for (;; p = r + ray) {
//     if (depth(p) < p.z)                 q = p + ray; r = q + ray; a = depth(p); b = depth(q); ...
//       break;                    =>      if (a < p.z) break;
//                                         if (b < q.z) break; ...
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/LoopRounds.h"
#include "Analysis/UniformityAnalysis.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Meetings.h"
#include "Foundation/PassEntry.h"
#include "Foundation/PassTuning.h"
#include "Foundation/UnaliasedBuffers.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/LoopIterator.h"
#include "llvm/Analysis/OptimizationRemarkEmitter.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopSimplify.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/UnrollLoop.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Instructions of all copies together.
static constexpr unsigned MostInstructions = 100;

namespace {

class UnrollLoops : public FunctionPass {
public:
  static char ID;
  UnrollLoops() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Unroll short loops"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LazyUniformityAnalysis>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionOnDemand>();
  }
  bool runOnFunction(Function &F) override;

private:
  /// What becomes of a loop; no copies for one that stays.
  struct Plan {
    unsigned Copies = 0;
    bool IsWhole = false;    ///< nothing of the loop is left
    bool ReadsAhead = false; ///< it may end with any of them
  };

  unsigned countRounds(const Loop &L) const;
  Plan planCopies(const Loop &L) const;
  bool hasUniformRounds(const Loop &L) const;
  void compareOldCounter(const Loop &L) const;
  void countInFloats(const Loop &L) const;

  ScalarEvolutionOnDemand *Evolution = nullptr;
  LazyUniformityAnalysis *Uniformity = nullptr;
};

} // namespace

/// What is left of an instruction when its loop is gone: addresses and steps become numbers.
static unsigned getSize(const Instruction &I) {
  return !(isa<PHINode, GetElementPtrInst, CastInst, CmpInst, BranchInst>(I) ||
           I.isDebugOrPseudoInst() || I.isLifetimeStartOrEnd());
}

/// Returns 0 for a loop that stays.
unsigned UnrollLoops::countRounds(const Loop &L) const {
  if (!L.isInnermost() || !L.getLoopLatch())
    return 0;
  unsigned Size = 0;
  bool HasMeeting = false;
  for (const BasicBlock *BB : L.blocks())
    for (const Instruction &I : *BB) {
      Size += getSize(I);
      // Before anybody looks at the exits: with thousands of them that takes seconds.
      if (Size > MostInstructions || isSubgroupIntrinsicCall(&I) || isa<IndirectBrInst>(I))
        return 0;
      HasMeeting |= isMeeting(I);
    }
  if (HasMeeting && !L.getExitingBlock())
    return 0;
  SmallVector<BasicBlock *, 4> Exits;
  L.getExitingBlocks(Exits);
  if (none_of(Exits, [&](const BasicBlock *Exit) { return mayHaveConstantRounds(L, *Exit); }))
    return 0;
  ScalarEvolution &SE = Evolution->get();
  const unsigned Rounds = SE.getSmallConstantMaxTripCount(&L);
  const bool IsCounted =
      Rounds && Rounds <= MostInstructions && any_of(Exits, [&](const BasicBlock *Exit) {
        return SE.getSmallConstantTripCount(&L, Exit) == Rounds;
      });
  return IsCounted && Size * Rounds <= MostInstructions ? Rounds : 0;
}

/// Takes the time of a texture, or of memory that all groups share.
static bool waitsForMemory(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_fsample16_packed:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_gather4x:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_load_readonly_memory:
    return true;
  default:
    break;
  }
  auto *Load = dyn_cast<LoadInst>(&I);
  return Load && (Load->getPointerAddressSpace() == AddressSpace::Global ||
                  Load->getPointerAddressSpace() == AddressSpace::Constant);
}

static bool isSample(const Instruction &I) {
  const unsigned ID = getIntrinsicID(&I);
  return ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_fsample16_packed;
}

/// A sample that any fiber can take at any time. Others find their level by a look at their
/// neighbours, and what reads a single texel may name one that isn't there. So may the number of a
/// texture, unless each round begins with the same one.
static bool isSampleOfAnyTime(const Loop &L, const Instruction &I) {
  constexpr unsigned Numbers = 3;
  if (!isSample(I) || isDerivativeIntrinsicCall(&I))
    return false;
  const Value *Texture = I.getOperand(Numbers);
  return isa<Constant>(Texture) ||
         (L.isLoopInvariant(Texture) && any_of(*L.getHeader(), [&](const Instruction &First) {
            return isSample(First) && First.getOperand(Numbers) == Texture;
          }));
}

/// Takes the time of an elementary function, or of a uniform that is found by the round's number.
static bool waitsForFunction(const Loop &L, const Instruction &I) {
  constexpr unsigned Index = 3;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_ldc:
    return !L.isLoopInvariant(I.getOperand(Index));
  case Intrinsic::zgpu_rsq:
  case Intrinsic::zgpu_rcp:
  case Intrinsic::sqrt:
  case Intrinsic::exp2:
  case Intrinsic::log2:
    return true;
  default:
    return I.getOpcode() == Instruction::FDiv;
  }
}

/// Each round reads another place of a uniform buffer, so there are no more of them than places.
static unsigned getMostRounds(ArrayRef<const Instruction *> Reads) {
  constexpr unsigned Bytes = 5, BytesOfPlace = 16;
  uint64_t Most = ~0u;
  for (const Instruction *Read : Reads)
    if (getIntrinsicID(Read) == Intrinsic::zgpu_ldc)
      if (auto *Size = dyn_cast<ConstantInt>(Read->getOperand(Bytes)))
        Most = std::min(Most, Size->getZExtValue() / BytesOfPlace);
  return Most;
}

/// Accesses to other buffers pass a store, unless both may be the same memory.
static bool mayPass(const Instruction &Access, const Instruction &Store) {
  constexpr unsigned Slot = 2;
  if (getIntrinsicID(&Store) != Intrinsic::zgpu_store_uav)
    return false;
  if (getIntrinsicID(&Access) != Intrinsic::zgpu_load_uav)
    return true;
  const Value *Slots[] = {Access.getOperand(Slot), Store.getOperand(Slot)};
  return Slots[0] != Slots[1] &&
         any_of(getUnaliasedBuffers(*Store.getModule()), [&](const BufferPlace &Buffer) {
           return any_of(Slots, [&](const Value *Number) {
             return match(Number, m_SpecificInt(Buffer.Number));
           });
         });
}

/// Does an access of this round need the answer of one before it?
static bool isChained(const Loop &L, ArrayRef<const Instruction *> Accesses) {
  SmallPtrSet<const Value *, 32> Seen;
  SmallVector<const Value *, 32> Work(Accesses.begin(), Accesses.end());
  SmallVector<const PHINode *, 8> Carried; // to the next round
  auto Follow = [&](bool IsNextRound) {
    while (!Work.empty())
      for (const User *U : Work.pop_back_val()->users()) {
        auto *I = cast<Instruction>(U);
        if (!L.contains(I))
          continue;
        auto *PHI = dyn_cast<PHINode>(I);
        if (PHI && PHI->getParent() == L.getHeader() && !IsNextRound)
          Carried.push_back(PHI);
        else if (Seen.insert(I).second)
          Work.push_back(I);
      }
  };
  Follow(/*IsNextRound=*/false);
  Seen.clear();
  Work.assign(Carried.begin(), Carried.end());
  Follow(/*IsNextRound=*/true);
  return any_of(Accesses, [&](const Instruction *I) { return Seen.count(I); });
}

/// for (i = 1; i <= n; ++i) ends when ++i > n. LLVM can't count its rounds: when n is the largest
/// number, the counter goes around and the loop never ends. With i >= n it does.
void UnrollLoops::compareOldCounter(const Loop &L) const {
  auto *Branch = dyn_cast<BranchInst>(L.getLoopLatch()->getTerminator());
  auto *End =
      Branch && Branch->isConditional() ? dyn_cast<ICmpInst>(Branch->getCondition()) : nullptr;
  if (!End || !End->hasOneUse() || !End->isRelational())
    return;
  const unsigned Side = L.isLoopInvariant(End->getOperand(0));
  Value *const Next = End->getOperand(Side), *const Limit = End->getOperand(1 - Side);
  auto Stays = Side ? End->getSwappedPredicate() : End->getPredicate(); // Next <= Limit
  if (!L.contains(Branch->getSuccessor(0)))
    Stays = CmpInst::getInversePredicate(Stays);
  Value *Counter = nullptr;
  const bool IsStep = ICmpInst::isLE(Stays)   ? match(Next, m_Add(m_Value(Counter), m_One()))
                      : ICmpInst::isGE(Stays) ? match(Next, m_Add(m_Value(Counter), m_AllOnes()))
                                              : false;
  if (!IsStep || !L.isLoopInvariant(Limit) || Uniformity->isNotUniform(Limit))
    return;
  ScalarEvolution &SE = Evolution->get();
  auto *Count = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(Counter));
  if (!Count || Count->getLoop() != &L ||
      !SE.isLoopEntryGuardedByCond(&L, Stays, Count->getStart(), SE.getSCEV(Limit)))
    return;
  End->setPredicate(CmpInst::getFlippedStrictnessPredicate(End->getPredicate()));
  End->setOperand(Side, Counter);
  SE.forgetLoop(&L);
}

/// Do all fibers run the loop equally often, whatever the number is? Those that begin at their own
/// places, and share the last one, as a rule do.
bool UnrollLoops::hasUniformRounds(const Loop &L) const {
  const SCEV *Count = Evolution->get().getBackedgeTakenCount(&L);
  if (isa<SCEVCouldNotCompute>(Count))
    return false;
  auto *Branch = dyn_cast<BranchInst>(L.getLoopLatch()->getTerminator());
  if (auto *End = Branch ? dyn_cast<ICmpInst>(Branch->getCondition()) : nullptr;
      End && End->isRelational() && any_of(End->operands(), [&](const Value *Last) {
        return L.isLoopInvariant(Last) && !Uniformity->isNotUniform(Last);
      }))
    return true;
  return !SCEVExprContains(Count, [&](const SCEV *Part) {
    auto *Leaf = dyn_cast<SCEVUnknown>(Part);
    return isa<SCEVAddRecExpr>(Part) || (Leaf && Uniformity->isNotUniform(Leaf->getValue()));
  });
}

/// How many rounds wait together?
UnrollLoops::Plan UnrollLoops::planCopies(const Loop &L) const {
  // Results of all copies are alive together, and more registers would cost waves that are needed.
  constexpr unsigned MostCopies = 8, MostAccesses = 16;
  constexpr unsigned MostCopiesOfUnknown = 4; // the rounds that are left over are slow ones
  constexpr unsigned MostReadAhead = 4;       // a march may end with the first of them
  constexpr unsigned MostInParts = 480;       // instructions
  if (!L.isInnermost() || !L.getLoopLatch() || hasUnrollTransformation(&L) == TM_Disable)
    return {};
  bool MayEndEarly = L.getExitingBlock() != L.getLoopLatch();
  unsigned Size = 0;
  SmallVector<const Instruction *, 8> Accesses, SharedReads, Functions, Stores;
  for (const BasicBlock *BB : L.blocks())
    for (const Instruction &I : *BB) {
      Size += getSize(I) && !isa<ExtractElementInst, InsertElementInst>(I);
      if (Size > MostInParts / 2 || isSubgroupIntrinsicCall(&I) || isa<IndirectBrInst>(I) ||
          isAtomicIntrinsicCall(&I))
        return {};
      if (writesGlobalMemory(&I) || isa<StoreInst>(I))
        Stores.push_back(&I);
      if (waitsForMemory(I))
        Accesses.push_back(&I);
      if (isa<LoadInst>(I) &&
          I.getOperand(0)->getType()->getPointerAddressSpace() == AddressSpace::Local)
        SharedReads.push_back(&I);
      if (waitsForFunction(L, I))
        Functions.push_back(&I);
    }
  const bool MayReadAhead = Stores.empty() && all_of(Accesses, [&](const Instruction *Access) {
                              return isSampleOfAnyTime(L, *Access);
                            });
  if (MayEndEarly && !MayReadAhead)
    return {};
  // Others wait for the memory that a work group shares, or for elementary functions. These take
  // less time: some instructions fill it.
  const bool WaitsForOthers = Accesses.empty() && !MayEndEarly;
  const bool WaitsForShared = WaitsForOthers && !SharedReads.empty();
  const bool WaitsForFunctions = WaitsForOthers && !WaitsForShared && !Functions.empty();
  if (WaitsForShared || WaitsForFunctions)
    Accesses = std::move(WaitsForShared ? SharedReads : Functions);
  if (Accesses.empty() || Accesses.size() > MostAccesses / 2 || isChained(L, Accesses) ||
      any_of(Stores, [&](const Instruction *Store) {
        return any_of(Accesses,
                      [&](const Instruction *Access) { return !mayPass(*Access, *Store); });
      }))
    return {};
  constexpr unsigned FillsFunction = 96, FewestRuns = 4; // of all copies
  const unsigned MostThatWait =
      WaitsForFunctions
          ? std::min(std::clamp(FillsFunction / Size, 2u, 4u), getMostRounds(Accesses) / FewestRuns)
          : MostCopies;
  unsigned Copies =
      std::min({MostThatWait, MostInParts / Size, MostAccesses / unsigned(Accesses.size())});
  ScalarEvolution &SE = Evolution->get();
  const unsigned Rounds = SE.getSmallConstantTripCount(&L, L.getLoopLatch());
  if (!Rounds && !MayEndEarly) {
    if (isa<SCEVCouldNotCompute>(SE.getBackedgeTakenCount(&L)))
      compareOldCounter(L);
    if (WaitsForShared || !hasUniformRounds(L)) { // a sample decides, or each fiber has its number
      if (!MayReadAhead || WaitsForOthers)
        return {};
      MayEndEarly = true;
    }
  }
  if (MayEndEarly)
    Copies = std::min(Copies, MostReadAhead);
  else if (!Rounds)
    Copies = PowerOf2Floor(std::min(MostCopiesOfUnknown, Copies));
  // Where too few copies would divide the rounds, the loop also ends behind one in the middle.
  unsigned Fitting = Copies;
  while (Rounds % std::max(Fitting, 1u))
    --Fitting;
  if (2 * Fitting >= Copies || MayEndEarly)
    Copies = Fitting;
  return Copies > 1 ? Plan{Copies, /*IsWhole=*/false, MayEndEarly} : Plan();
}

/// float(i + 1) is float(i) + 1.0, as long as floats know all numbers up to there and i doesn't go
/// around: a byte comes to 0 behind 255. It takes one step from the first copy, not one from copy
/// to copy and a conversion.
void UnrollLoops::countInFloats(const Loop &L) const {
  constexpr unsigned ExactBits = 24;
  ScalarEvolution &SE = Evolution->get();
  SmallVector<Instruction *, 4> First;
  for (Instruction &I : make_early_inc_range(*L.getHeader())) {
    if (!isa<SIToFPInst, UIToFPInst>(I) || !I.getType()->isFloatTy())
      continue;
    const SCEV *Count = SE.getSCEV(I.getOperand(0));
    // In half of the type's range, two numbers are as far apart as their difference says.
    if (!isa<SCEVAddRecExpr>(Count) ||
        SE.getUnsignedRange(Count).getUnsignedMax().getActiveBits() >
            std::min(ExactBits, Count->getType()->getIntegerBitWidth() - 1))
      continue;
    const SCEVConstant *Step = nullptr;
    auto Known = find_if(First, [&](Instruction *Other) {
      Step = Other->getOperand(0)->getType() == I.getOperand(0)->getType()
                 ? dyn_cast<SCEVConstant>(SE.getMinusSCEV(Count, SE.getSCEV(Other->getOperand(0))))
                 : nullptr;
      return Step;
    });
    if (Known == First.end()) {
      First.push_back(&I);
      continue;
    }
    Instruction *Next = BinaryOperator::CreateFAdd(
        *Known, ConstantFP::get(I.getType(), double(Step->getAPInt().getSExtValue())), "", &I);
    I.replaceAllUsesWith(Next);
    RecursivelyDeleteTriviallyDeadInstructions(&I);
  }
}

/// Arithmetic: it gives the same in front of a branch.
static bool isComputedAnywhere(const Instruction &I) {
  if (isa<CallInst>(I))
    return getIntrinsicID(&I) && cast<CallInst>(I).doesNotAccessMemory() &&
           !isDerivativeIntrinsicCall(&I) && !isSubgroupIntrinsicCall(&I);
  return isa<FreezeInst>(I) || (!isa<PHINode>(I) && isSafeToSpeculativelyExecute(&I));
}

/// Does the number of rounds need a division? A shift and a comparison cost little.
static bool countsByQuotient(const SCEV *Count) {
  return isa<SCEVCouldNotCompute>(Count) || SCEVExprContains(Count, [](const SCEV *Part) {
           auto *Quotient = dyn_cast<SCEVUDivExpr>(Part);
           auto *Divisor = Quotient ? dyn_cast<SCEVConstant>(Quotient->getRHS()) : nullptr;
           return Quotient && !(Divisor && Divisor->getAPInt().isPowerOf2());
         });
}

/// LLVM makes a loop of its own of rounds that change nothing, such as those of fibers that try in
/// vain to get a lock. Who has the lock would wait behind it. With one way back it doesn't.
static void joinWaysBack(Loop &L, LoopInfo &LI, DominatorTree &DT) {
  SmallVector<BasicBlock *, 4> Latches;
  L.getLoopLatches(Latches);
  if (Latches.size() < 2 ||
      none_of(L.blocks(), [](const BasicBlock *BB) { return any_of(*BB, mayMeet); }))
    return;
  MDNode *Hints = L.getLoopID();
  SplitBlockPredecessors(L.getHeader(), Latches, ".back", &DT, &LI);
  if (Hints)
    L.setLoopID(Hints);
}

/// Moves the samples of all copies in front of the first exit, with what computes their places.
static void readAhead(Loop &L, LoopInfo &LI) {
  LoopBlocksRPO Blocks(&L);
  Blocks.perform(&LI);
  SmallPtrSet<const Instruction *, 32> Moving;
  for (BasicBlock *BB : Blocks)
    for (Instruction &I : *BB) {
      if (BB == L.getHeader() || !isSampleOfAnyTime(L, I))
        continue;
      SmallSetVector<const Instruction *, 32> Chain;
      Chain.insert(&I);
      for (unsigned Next = 0; Next != Chain.size(); ++Next)
        for (const Value *Operand : Chain[Next]->operands())
          if (auto *Source = dyn_cast<Instruction>(Operand);
              Source && L.contains(Source) && Source->getParent() != L.getHeader())
            Chain.insert(Source);
      if (all_of(Chain, [&](const Instruction *Source) {
            return isSampleOfAnyTime(L, *Source) || isComputedAnywhere(*Source);
          }))
        Moving.insert(Chain.begin(), Chain.end());
    }
  for (BasicBlock *BB : Blocks)
    for (Instruction &I : make_early_inc_range(*BB))
      if (Moving.count(&I))
        I.moveBefore(L.getHeader()->getTerminator());
}

/// For an element that a vector may not have, LLVM's combiner freezes all of the vector, which then
/// has to lie in neighbouring registers. What is undefined of it becomes 0 soon.
static bool thawVector(FreezeInst &Frozen) {
  if (!Frozen.getType()->isVectorTy() || isa<Constant>(Frozen.getOperand(0)))
    return false;
  Frozen.replaceAllUsesWith(Frozen.getOperand(0));
  Frozen.eraseFromParent();
  return true;
}

/// Too few rounds for all copies go to a second loop, past the first one. LLVM leaves its results
/// undefined there, as nobody reads them, and someone would clear registers for them. With what the
/// loop begins with they are the same values as those that the second loop takes over.
static void defineSkippedResults(const Loop &L, const DominatorTree &DT, ScalarEvolution &SE) {
  const BasicBlock *Before = L.getLoopPreheader(), *Latch = L.getLoopLatch();
  BasicBlock *Exit = L.getUniqueExitBlock(), *Join = Exit ? Exit->getSingleSuccessor() : nullptr;
  if (!Before || !Latch || !Join || !Exit->getSinglePredecessor())
    return;
  EliminateDuplicatePHINodes(Exit);
  auto GetStart = [&](Value *Result) -> Value * {
    if (auto *AtExit = dyn_cast<PHINode>(Result); AtExit && AtExit->getParent() == Exit)
      Result = AtExit->getIncomingValue(0);
    for (const PHINode &Carried : L.getHeader()->phis())
      if (Carried.getIncomingValueForBlock(Latch) == Result)
        return Carried.getIncomingValueForBlock(Before);
    return nullptr;
  };
  for (PHINode &Result : Join->phis())
    for (Use &Skipped : Result.incoming_values()) {
      if (!isa<UndefValue>(Skipped) || Result.getBasicBlockIndex(Exit) < 0)
        continue;
      Value *Start = GetStart(Result.getIncomingValueForBlock(Exit));
      if (!Start || !DT.dominates(Start, Result.getIncomingBlock(Skipped)->getTerminator()))
        continue;
      SE.forgetValue(&Result);
      Skipped.set(Start);
    }
  EliminateDuplicatePHINodes(Join);
}

bool UnrollLoops::runOnFunction(Function &F) {
  LoopInfo &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  if (LI.empty() || UnrollFactor::limitsCopies(getLoopUnrollFactor(*F.getParent())))
    return false;
  if (hasManyLoops(LI))
    return false;
  SmallVector<Loop *, 4> Loops = LI.getLoopsInPreorder();
  // A counter that goes around by steps of 2, 4, 8... never ends its loop. Shaders do end.
  const bool IsMarked = F.hasFnAttribute(Attribute::WillReturn);
  F.addFnAttr(Attribute::WillReturn);
  Evolution = &getAnalysis<ScalarEvolutionOnDemand>();
  Uniformity = &getAnalysis<LazyUniformityAnalysis>();
  auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  auto &AC = getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F);
  const TargetTransformInfo TTI(F.getParent()->getDataLayout());
  OptimizationRemarkEmitter Remarks(&F);
  bool Changed = false;
  // LLVM finds the dominators of all blocks again for each block that it copies.
  constexpr uint64_t MostVisits = 2'000'000;
  uint64_t Visits = 0;             // of blocks
  for (Loop *L : reverse(Loops)) { // inner ones first
    const unsigned Rounds = countRounds(*L);
    const Plan Next = Rounds ? Plan{Rounds, /*IsWhole=*/true} : planCopies(*L);
    if (!Next.Copies)
      continue;
    Visits += uint64_t(F.size()) * L->getNumBlocks() * Next.Copies;
    if (Visits > MostVisits)
      break;
    if (!std::exchange(Changed, true))
      for (Loop *Any : Loops)
        joinWaysBack(*Any, LI, DT);
    // With known counters LLVM would take some values for undefined, and drop what depends on them.
    for (BasicBlock *BB : L->blocks())
      for (Instruction &I : make_early_inc_range(*BB))
        if (!limitShiftDistance(I))
          freezeValue(I);
    ScalarEvolution *const SE = &Evolution->get();
    simplifyLoop(L, &DT, &LI, SE, &AC, nullptr, /*PreserveLCSSA=*/false);
    formLCSSARecursively(*L, DT, &LI, SE);
    UnrollLoopOptions Options{
        /*Count=*/Next.Copies,
        /*Force=*/true,
        /*Runtime=*/!Next.IsWhole && !Next.ReadsAhead && !SE->getSmallConstantTripCount(L),
        /*AllowExpensiveTripCount=*/!countsByQuotient(SE->getBackedgeTakenCount(L)),
        /*UnrollRemainder=*/false,
        /*ForgetAllSCEV=*/false};
    if (UnrollLoop(L, Options, &LI, SE, &DT, &AC, &TTI, &Remarks,
                   /*PreserveLCSSA=*/!Next.IsWhole) == LoopUnrollResult::PartiallyUnrolled) {
      countInFloats(*L);
      defineSkippedResults(*L, DT, *SE);
      if (Next.ReadsAhead)
        readAhead(*L, LI);
    }
  }
  if (!IsMarked)
    F.removeFnAttr(Attribute::WillReturn);
  for (Instruction &I : make_early_inc_range(instructions(F)))
    Changed |= isa<FreezeInst>(I) && (thawValue(I) || thawVector(cast<FreezeInst>(I)));
  // Rounds that follow one another mostly read what lies next to each other.
  if (Changed)
    vectorizeResources(F);
  return Changed;
}

char UnrollLoops::ID = 0;

static PassEntry<UnrollLoops> Entry("zgpu-unroll-loops", "Unroll short loops");

FunctionPass *createUnrollLoops() { return new UnrollLoops; }

} // namespace zgpu
