//===- TailDuplication.cpp - A copy of the rest for each constant ---------===//
//
// Functions that are called with a constant, which only depends on the way that led here, can be
// specialised once each way has a copy of all that follows:
//
//   join:                                      join.taildup.0:
//     %mode = phi [ 1, %a ], [ 2, %b ]   =>      (the body of f, for mode 1)
//     call f(%mode) ...                        join:
//     ret                                        (the body of f, for mode 2)
//
// Acts on the first block for which all of these hold:
//   1. several ways lead to it, and a PHI of constants there is an operand of many calls;
//   2. a return post-dominates it, and it lies on no cycle.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/ValueMapper.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> Enable("enable-ir-taildup", cl::Hidden, cl::init(true));
static cl::opt<unsigned> MinNumCalls("ir-taildup-heur-min-num-calls", cl::Hidden, cl::init(5));

using CallSet = SmallSetVector<CallInst *, 16>;

static bool isOnCycle(BasicBlock &Block) {
  return any_of(successors(&Block), [&](BasicBlock *Next) {
    return is_contained(depth_first(Next), &Block);
  });
}

/// Adds the calls that use a PHI of constants in Block. Returns false when no PHI has enough.
static bool collectCalls(BasicBlock &Block, CallSet &Calls) {
  for (PHINode &PHI : Block.phis()) {
    if (!all_of(PHI.incoming_values(), [](const Use &U) { return isa<ConstantInt>(U); }) ||
        count_if(PHI.users(), [](const User *U) { return isa<CallInst>(U); }) <= MinNumCalls)
      continue;
    for (User *U : PHI.users())
      if (auto *Call = dyn_cast<CallInst>(U))
        Calls.insert(Call);
    return true;
  }
  return false;
}

/// The block whose rest gets copies, or null.
static BasicBlock *findMergePoint(Function &F, const PostDominatorTree &PostDominators,
                                  CallSet &Calls) {
  for (BasicBlock *Block : depth_first(&F)) {
    if (Block->getSinglePredecessor() || !collectCalls(*Block, Calls))
      continue;
    const bool HasReturn = any_of(F, [&](const BasicBlock &Return) {
      return isa<ReturnInst>(Return.getTerminator()) && PostDominators.dominates(&Return, Block);
    });
    if (HasReturn && !isOnCycle(*Block))
      return Block;
  }
  return nullptr;
}

static void inlineCalls(const Function &Caller, const CallSet &Calls) {
  for (CallInst *Call : Calls) {
    const Function *func = Call->getCalledFunction();
    assert(func);
    if (func == &Caller)
      continue;
    InlineFunctionInfo Info;
    InlineFunction(*Call, Info); // refuses what has no body
  }
}

/// Block's PHIs forget the ways from blocks that Keeps denies.
static void filterIncoming(BasicBlock &Block, function_ref<bool(BasicBlock *)> Keeps) {
  for (PHINode &PHI : make_early_inc_range(Block.phis()))
    for (unsigned I = PHI.getNumIncomingValues(); I--;)
      if (!Keeps(PHI.getIncomingBlock(I)))
        PHI.removeIncomingValue(I, /*DeletePHIIfEmpty=*/false);
}

/// Way gets its own copy of Merge and of all that can follow.
static void duplicateTail(BasicBlock &Merge, BasicBlock &Way, unsigned Number) {
  const SmallVector<BasicBlock *, 16> Tail(depth_first(&Merge));
  ValueToValueMapTy Map;
  SmallVector<BasicBlock *, 16> Clones;
  for (BasicBlock *Block : Tail) {
    BasicBlock *Clone = CloneBasicBlock(Block, Map, ".taildup." + Twine(Number));
    Clone->insertInto(Merge.getParent(), &Merge);
    Map[Block] = Clone;
    Clones.push_back(Clone);
  }
  // Way may also lead to later blocks of the tail. Those edges stay with the original.
  for (BasicBlock *Clone : Clones)
    filterIncoming(*Clone, [&](BasicBlock *From) {
      return Map.count(From) || (From == &Way && Clone == Clones.front());
    });
  remapInstructionsInBlocks(Clones, Map);

  auto *Br = dyn_cast<BranchInst>(Way.getTerminator());
  assert(Br && "Need a branch instruction");
  Br->replaceSuccessorWith(&Merge, Clones.front());
  filterIncoming(Merge, [&](BasicBlock *From) { return From != &Way; });
}

namespace {

class TailDuplication : public FunctionPass {
public:
  static char ID;
  TailDuplication() : FunctionPass(ID) {}

  StringRef getPassName() const override { return "IR Tail Duplication"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<PostDominatorTreeWrapperPass>();
  }

  bool runOnFunction(Function &F) override {
    if (!Enable)
      return false;
    CallSet Calls;
    BasicBlock *Merge = findMergePoint(
        F, getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree(), Calls);
    if (!Merge)
      return false;
    inlineCalls(F, Calls);

    // In the order of the PHIs. The last way keeps the original.
    const PHINode &PHI = *Merge->phis().begin();
    SmallSetVector<BasicBlock *, 4> Ways(PHI.block_begin(), PHI.block_end());
    for (unsigned I = 0; I + 1 < Ways.size(); ++I)
      duplicateTail(*Merge, *Ways[I], I);
    return true;
  }
};

} // namespace

char TailDuplication::ID = 0;
static PassEntry<TailDuplication> Entry("ir-taildup", "IR Tail Duplication");

} // namespace zgpu
