//===- IfConversion.cpp - Short ways become selects -----------------------===//
//
// A branch costs a wave about ten cycles, and both ways when its fibers don't agree. LLVM's own
// simplifycfg is made for processors that predict branches, and leaves most of them:
//
//     br %c, %then, %end                      %a = fadd %x, 1.0
//   then:                               =>    %r = select %c, %a, %x
//     %a = fadd %x, 1.0
//     br %end
//   end:
//     %r = phi [%a, %then], [%x, ...]
//
// Acts when all of these hold:
//   1. both ways meet at once, and neither has another way in;
//   2. everything on them may run for all fibers;
//   3. it costs no more than the module's thresholds say, which are lower for a branch that all
//      fibers take the same way, and no more than the branch where they happen to agree. It may
//      cost more where a sample then starts early, or a read of shared memory needn't wait alone.
// Branches that follow one another and may all lead to the same place go together, since each of
// them alone has all others on its way.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/PassEntry.h"
#include "Foundation/PassTuning.h"
#include "Foundation/Traces.h"
#include "Foundation/VectorLength.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Generic/ReadableVariables.h"
#include "Optimizer/Generic/SharedReads.h"
#include "Optimizer/Generic/WorkInVain.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

static cl::opt<unsigned>
    SpeculationThreshold("bb-spec-threshold", cl::init(3), cl::Hidden,
                         cl::desc("Threshold for the cost of speculating a basic block"));
static cl::opt<bool>
    EnableUniformity("enableUAInSimplifyCFG", cl::init(true), cl::Hidden,
                     cl::desc("enable unified analysis pass usaged in simplifyCFG"));
static cl::opt<bool>
    EnableSelects("new-gen-sel", cl::init(true), cl::Hidden,
                  cl::desc("New code to generate select instructions more aggressively"));
static cl::opt<bool>
    DuplicateReturns("simplifycfg-dup-ret", cl::init(false), cl::Hidden,
                     cl::desc("Duplicate return instructions into unconditional branches"));

namespace zgpu {

/// For modules without thresholds of their own. In words of the program.
static constexpr unsigned DefaultUniformThreshold = 1;
/// What a wave whose fibers agree may do in vain when shared memory is read on the way. The wave
/// waits for it once for all such ways.
static constexpr unsigned WorthOfRead = 16;
/// The same, when a sample behind the branch needn't wait any more.
static constexpr unsigned WorthOfSample = 32;

static constexpr unsigned MostBlocksOfRow = 32;

namespace {

/// Blocks that follow one another, each of which may lead to where the last one does:
///
///     if (a) { x = 1; if (b) { x = 2; if (c) x = 3; } }
///
/// A loop that ends when it has found something is such a row once it is unrolled.
struct Row {
  SmallVector<BasicBlock *, 8> Blocks;
  BasicBlock *Meeting;
};

class IfConversion : public FunctionPass {
public:
  static char ID;
  IfConversion() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "If-conversion for waves"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool convertBranches(Function &F);
  bool mayRunAlways(const Instruction &I) const;
  unsigned getCost(const BasicBlock &Way, unsigned Limit) const;
  bool isUniformBranch(const BranchInst &Branch);
  BasicBlock *findMeetingPoint(BranchInst &Branch);

  void convert(BranchInst &Branch, BasicBlock *Meeting);

  bool isWorthwhile(const Row &R);
  bool convertRow(BasicBlock &Head);
  void convert(const Row &R);
  void moveIntoHead(BasicBlock &Way, BasicBlock &Head, Value *Condition, bool IsNeeded);

  std::optional<ReadableVariables> Readable;
  std::optional<SharedReads> Shared;
  unsigned Threshold = 0, UniformThreshold = 0;
  unsigned ShuffleCost = 0; ///< registers are renamed for them, unless the module knows better
};

} // namespace

//===----------------------------------------------------------------------===//
// What may run for all fibers, and what it costs
//===----------------------------------------------------------------------===//

bool IfConversion::mayRunAlways(const Instruction &I) const {
  return mayComputeAlways(I) || Readable->getReadBy(I) || Shared->isQuiet(I);
}

/// TooExpensive when it is more than Limit, or Way holds something that mustn't run always.
unsigned IfConversion::getCost(const BasicBlock &Way, unsigned Limit) const {
  unsigned Sum = 0;
  for (const Instruction &I : Way) {
    if (I.isTerminator() || I.isDebugOrPseudoInst())
      continue;
    if (raw_ostream *OS = isSubgroupIntrinsicCall(&I) ? getTraces() : nullptr)
      *OS << " >>> Compute Speculation Cost\n" << I << '\n';
    const unsigned Cost = Readable->isUniform(Readable->getReadBy(I)) ? 0 : getWork(I, ShuffleCost);
    if (Cost > Limit - Sum || !mayRunAlways(I))
      return TooExpensive;
    Sum += Cost;
  }
  return Sum;
}

//===----------------------------------------------------------------------===//
// The conversion
//===----------------------------------------------------------------------===//

/// Is there a sample in Block whose coordinates wait neither for the branch in front of it nor for
/// another sample? Without the branch it can start early.
static bool hasIndependentTextureSample(const BasicBlock &Block) {
  SmallPtrSet<const Value *, 16> Late;
  for (const Instruction &I : Block) {
    const unsigned ID = getIntrinsicID(&I);
    const bool IsSample = ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_isample;
    const bool IsLate = isa<PHINode>(I) || any_of(I.operands(), [&](const Value *Operand) {
                          return Late.count(Operand);
                        });
    if (IsSample && !IsLate)
      return true;
    if (IsSample || IsLate)
      Late.insert(&I);
  }
  return false;
}

static const Value *skipCast(const Value *V) {
  auto *Cast = dyn_cast<CastInst>(V);
  return Cast ? Cast->getOperand(0) : V;
}

/// Do all fibers take Branch the same way? Without the analysis only bits that the driver sets for
/// a resource are known to be uniform.
bool IfConversion::isUniformBranch(const BranchInst &Branch) {
  if (EnableUniformity)
    return !getAnalysis<LazyUniformityAnalysis>().isNotUniform(Branch.getCondition());
  auto *Bit = dyn_cast<CallInst>(Branch.getCondition());
  if (!Bit || getIntrinsicID(Bit) != Intrinsic::zgpu_getbit)
    return false;
  if (Bit->getMetadata("uniform.value"))
    return true;
  auto *Word = dyn_cast<LoadInst>(skipCast(Bit->getArgOperand(0)));
  return Word && ZGPUNamedPointer::IsNamedPointer(Word->getPointerOperand()) &&
         Readable->isUniform(Readable->getVariable(Word->getPointerOperandType())) &&
         getIntrinsicID(skipCast(Bit->getArgOperand(1))) == Intrinsic::zgpu_get_sym_loc_by_enum;
}

/// The block where both ways of Branch meet, when it is worth while to go without it; else null.
BasicBlock *IfConversion::findMeetingPoint(BranchInst &Branch) {
  BasicBlock *Head = Branch.getParent();
  // A branch on something undefined goes one way, but a select would make everything undefined.
  if (!Branch.isConditional() || isa<Constant>(Branch.getCondition()) ||
      Branch.getMetadata(ModuleName::PreserveCfg) ||
      Branch.getSuccessor(0) == Branch.getSuccessor(1))
    return nullptr;
  // A way is a block between, or nothing.
  BasicBlock *Meeting = nullptr;
  SmallVector<BasicBlock *, 2> Ways;
  for (BasicBlock *Next : successors(Head))
    if (Next->getSinglePredecessor() && Next->getSingleSuccessor() &&
        !Next->getSingleSuccessor()->getSinglePredecessor()) {
      Ways.push_back(Next);
      Next = Next->getSingleSuccessor();
      if (Meeting && Meeting != Next)
        return nullptr;
      Meeting = Next;
    }
  if (!Meeting || Meeting == Head)
    return nullptr;
  if (Ways.size() == 1 && !is_contained(successors(Head), Meeting))
    return nullptr;

  const bool ReadsShared = any_of(Ways, [&](const BasicBlock *Way) {
    return any_of(*Way, [&](const Instruction &I) { return Shared->isQuiet(I); });
  });
  BasicBlock *Then = Ways[0], *Else = Ways.size() == 2 ? Ways[1] : Head;
  unsigned Selects = 0;
  for (const PHINode &Phi : Meeting->phis())
    Selects +=
        findDifferences(Phi.getIncomingValueForBlock(Then), Phi.getIncomingValueForBlock(Else))
            .count();
  if (Selects > Threshold)
    return nullptr;
  unsigned Larger = 0, Sum = 0;
  for (const BasicBlock *Way : Ways) {
    const unsigned Cost = getCost(*Way, Threshold);
    if (Cost == TooExpensive)
      return nullptr;
    Larger = std::max(Larger, Cost);
    Sum += Cost;
  }
  const unsigned InVain = Selects + (Ways.size() == 1 ? Sum : Sum - Larger);
  if (Sum + Selects > Threshold)
    return nullptr;
  if (InVain <= (ReadsShared ? WorthOfRead : WorthOfBranch) &&
      (Sum + Selects <= UniformThreshold || !isUniformBranch(Branch)))
    return Meeting;
  return InVain <= WorthOfSample && hasIndependentTextureSample(*Meeting) ? Meeting : nullptr;
}

/// From now on all fibers run Way. Only those need it for which Condition is IsNeeded.
void IfConversion::moveIntoHead(BasicBlock &Way, BasicBlock &Head, Value *Condition,
                                bool IsNeeded) {
  for (Instruction &I : make_early_inc_range(Way))
    if (Shared->isQuiet(I))
      SharedReads::guard(cast<LoadInst>(I), Condition, IsNeeded);
  Head.getInstList().splice(Head.getTerminator()->getIterator(), Way.getInstList(), Way.begin(),
                            Way.getTerminator()->getIterator());
}

void IfConversion::convert(BranchInst &Branch, BasicBlock *Meeting) {
  BasicBlock *Head = Branch.getParent();
  BasicBlock *Sources[2]; // where the values for true and for false come from
  for (unsigned Side = 0; Side < 2; ++Side) {
    BasicBlock *Way = Branch.getSuccessor(Side);
    Sources[Side] = Way == Meeting ? Head : Way;
    if (Way != Meeting)
      moveIntoHead(*Way, *Head, Branch.getCondition(), /*IsNeeded=*/!Side);
  }
  IRBuilder<> Builder(&Branch);
  for (PHINode &Phi : Meeting->phis()) {
    Value *True = Phi.getIncomingValueForBlock(Sources[0]);
    Value *False = Phi.getIncomingValueForBlock(Sources[1]);
    Value *Chosen =
        True == False ? True : chooseFor(Phi, Builder, Branch.getCondition(), True, False);
    for (BasicBlock *Source : Sources)
      if (Source != Head)
        Phi.removeIncomingValue(Source, /*DeletePHIIfEmpty=*/false);
    if (Phi.getBasicBlockIndex(Head) >= 0)
      Phi.setIncomingValueForBlock(Head, Chosen);
    else
      Phi.addIncoming(Chosen, Head);
  }
  Builder.CreateBr(Meeting);
  Branch.eraseFromParent();
  for (BasicBlock *Source : Sources)
    if (Source != Head)
      Source->eraseFromParent();
  // Now the head itself can be a way between two others.
  MergeBlockIntoPredecessor(Meeting);
}

//===----------------------------------------------------------------------===//
// Rows
//===----------------------------------------------------------------------===//

/// Does a condition wait for what a block before it computes? Then a row takes as long as with its
/// branches, as when a ray moves on until it hits something. Elements that move aren't computed.
static bool hasLateCondition(const Row &R) {
  SmallPtrSet<const Value *, 32> Late;
  const auto Needs = [](const Instruction &I, const SmallPtrSetImpl<const Value *> &Values) {
    return any_of(I.operands(), [&](const Value *V) { return Values.count(V); });
  };
  for (const BasicBlock *Block : drop_begin(R.Blocks)) {
    SmallPtrSet<const Value *, 16> Computed;
    for (const Instruction &I : *Block) {
      if (Needs(I, Late))
        Late.insert(&I);
      if (getWork(I) || Needs(I, Computed))
        Computed.insert(&I);
    }
    if (Needs(*Block->getTerminator(), Late))
      return true;
    Late.insert(Computed.begin(), Computed.end());
  }
  return false;
}

/// Is there less to do in each block than its branch costs? A wave whose fibers agree may leave the
/// row by any branch. On average it does as much in vain as it saves.
bool IfConversion::isWorthwhile(const Row &R) {
  for (size_t I = 1; I != R.Blocks.size(); ++I) {
    const unsigned Cost = getCost(*R.Blocks[I], WorthOfBranch);
    unsigned Work = 1; // to join the conditions
    for (const PHINode &Phi : R.Meeting->phis())
      Work += findDifferences(Phi.getIncomingValueForBlock(R.Blocks[I]),
                              Phi.getIncomingValueForBlock(R.Blocks[I - 1]))
                  .count();
    if (Cost == TooExpensive || Cost + Work > std::min(WorthOfBranch, Threshold) ||
        isUniformBranch(*cast<BranchInst>(R.Blocks[I - 1]->getTerminator())))
      return false;
  }
  return !hasLateCondition(R);
}

/// Converts the row that begins in Head, when there is one that is worth it.
bool IfConversion::convertRow(BasicBlock &Head) {
  for (BasicBlock *Meeting : successors(&Head)) {
    if (Meeting == &Head)
      continue;
    Row R{{&Head}, Meeting};
    for (BasicBlock *Last = &Head; R.Blocks.size() <= MostBlocksOfRow; R.Blocks.push_back(Last)) {
      auto *Branch = dyn_cast<BranchInst>(Last->getTerminator());
      if (!Branch || !is_contained(successors(Last), Meeting))
        break;
      if (Branch->isUnconditional()) {
        if (R.Blocks.size() < 3 || !isWorthwhile(R))
          break;
        convert(R);
        return true;
      }
      Last = Branch->getSuccessor(Branch->getSuccessor(0) == Meeting);
      if (Last == Meeting || !Last->getSinglePredecessor() ||
          isa<Constant>(Branch->getCondition()) || Branch->getMetadata(ModuleName::PreserveCfg))
        break;
    }
  }
  return false;
}

/// What is true for NaN takes three instructions.
static void askForNumbers(BranchInst &Branch) {
  auto *Compare = dyn_cast<FCmpInst>(Branch.getCondition());
  if (!Compare || !Compare->hasOneUse() || !CmpInst::isUnordered(Compare->getPredicate()))
    return;
  Compare->setPredicate(Compare->getInversePredicate());
  Branch.swapSuccessors();
}

void IfConversion::convert(const Row &R) {
  BasicBlock &Head = *R.Blocks[0];
  IRBuilder<> Builder(Head.getTerminator());
  // For each block: does its condition let a fiber go there, and do those before it, too? Or else,
  // is it kept away from there?
  struct Conditions {
    Value *Own, *All;
  };
  SmallVector<Conditions, 8> Ways(1);
  bool AreNeeded = true;
  for (size_t I = 1; I != R.Blocks.size(); ++I) {
    auto &Branch = *cast<BranchInst>(R.Blocks[I - 1]->getTerminator());
    askForNumbers(Branch);
    Value *Own = Branch.getCondition(), *Before = Ways.back().All;
    const bool IsNeeded = Branch.getSuccessor(0) == R.Blocks[I];
    if (!Before)
      AreNeeded = IsNeeded;
    else if (IsNeeded != AreNeeded)
      Own = Builder.CreateNot(Own);
    Ways.push_back({Own, !Before     ? Own
                         : AreNeeded ? Builder.CreateLogicalAnd(Before, Own)
                                     : Builder.CreateLogicalOr(Before, Own)});
    moveIntoHead(*R.Blocks[I], Head, Ways.back().All, AreNeeded);
  }
  for (PHINode &Phi : R.Meeting->phis()) {
    const auto GetValue = [&](size_t I) { return Phi.getIncomingValueForBlock(R.Blocks[I]); };
    const auto GetElement = [&](Value *V, unsigned Place) {
      return V->getType()->isVectorTy() ? Builder.CreateExtractElement(V, Place) : V;
    };
    size_t I = R.Blocks.size() - 1;
    Value *Result = GetValue(I);
    SmallBitVector Before = findDifferences(Result, GetValue(I - 1));
    for (; I; --I) {
      const SmallBitVector Here =
          std::exchange(Before, I == 1 ? SmallBitVector(Before.size(), true)
                                       : findDifferences(GetValue(I - 1), GetValue(I - 2)));
      for (unsigned Place : Here.set_bits()) {
        // Where the block before changes the element, too, the next select asks for the rest.
        Value *Condition = Before[Place] ? Ways[I].Own : Ways[I].All;
        Value *New = GetElement(Result, Place), *Old = GetElement(GetValue(I - 1), Place);
        Value *Chosen =
            chooseFor(Phi, Builder, Condition, AreNeeded ? New : Old, AreNeeded ? Old : New);
        Result = Result->getType()->isVectorTy()
                     ? Builder.CreateInsertElement(Result, Chosen, Place)
                     : Chosen;
      }
    }
    Phi.setIncomingValueForBlock(&Head, Result);
  }
  Builder.CreateBr(R.Meeting);
  Head.getTerminator()->eraseFromParent();
  for (BasicBlock *Block : drop_begin(R.Blocks)) {
    R.Meeting->removePredecessor(Block, /*KeepOneInputPHIs=*/true);
    Block->dropAllReferences();
  }
  for (BasicBlock *Block : drop_begin(R.Blocks))
    Block->eraseFromParent();
  MergeBlockIntoPredecessor(R.Meeting);
}

bool IfConversion::convertBranches(Function &F) {
  const Module &M = *F.getParent();
  Threshold = getTuningFlag(M, PassTuning::IfConvertThreshold).getValueOr(SpeculationThreshold);
  UniformThreshold =
      getTuningFlag(M, PassTuning::IfConvertThresholdUniform).getValueOr(DefaultUniformThreshold);
  ShuffleCost = getTuningFlag(M, PassTuning::IfConvertShuffleCost).getValueOr(0);
  Readable.emplace(M);
  Shared.emplace(F);

  // Inner branches first. A block that has gone into its predecessor takes its handle along.
  SmallVector<WeakVH, 32> Heads;
  for (BasicBlock *Block : post_order(&F))
    if (Block->getTerminator()->getNumSuccessors() == 2)
      Heads.push_back(Block);
  bool Changed = false;
  for (WeakVH &Handle : reverse(Heads)) // a row has its first block's handle
    while (Handle && convertRow(*cast<BasicBlock>(Handle)))
      Changed = true;
  for (WeakVH &Handle : Heads)
    while (auto *Head = cast_or_null<BasicBlock>(Handle)) {
      auto *Branch = dyn_cast<BranchInst>(Head->getTerminator());
      BasicBlock *Meeting = Branch ? findMeetingPoint(*Branch) : nullptr;
      if (!Meeting)
        break;
      convert(*Branch, Meeting);
      Changed = true;
    }
  return Changed;
}

/// A block that does nothing but return does so where it is jumped to.
static bool duplicateReturns(Function &F) {
  SmallVector<std::pair<BranchInst *, ReturnInst *>, 4> Jumps;
  for (BasicBlock &Block : F) {
    auto *Return = dyn_cast<ReturnInst>(Block.getFirstNonPHIOrDbg());
    for (BasicBlock *Before : predecessors(&Block))
      if (auto *Jump = dyn_cast<BranchInst>(Before->getTerminator());
          Return && Jump && Jump->isUnconditional())
        Jumps.push_back({Jump, Return});
  }
  for (auto [Jump, Return] : Jumps)
    FoldReturnIntoUncondBranch(Return, Return->getParent(), Jump->getParent());
  return EliminateUnreachableBlocks(F) || !Jumps.empty();
}

bool IfConversion::runOnFunction(Function &F) {
  if (F.size() < 3)
    return false;
  bool Changed = EnableSelects && convertBranches(F);
  if (DuplicateReturns)
    Changed |= duplicateReturns(F);
  return Changed;
}

char IfConversion::ID = 0;
static PassEntry<IfConversion> Entry("gpu-if-convert", "If-conversion for waves");

FunctionPass *createIfConversionPass() { return new IfConversion(); }

} // namespace zgpu
