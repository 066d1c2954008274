//===- ReorderBlocks.cpp - The blocks of a loop stand together ------------===//
//
// Front ends and LLVM's passes put blocks where they please. Here they come in the order in which
// they run: what follows stands behind, and a loop's blocks aren't torn apart by others.
//
//   entry, exit, loop, body   =>   entry, loop, body, exit
//
// Functions whose branches ask all fibers of a wave keep their order: the back end knows these
// forms by it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

static cl::opt<bool> Reorders("reorder-function-in-scc-order", cl::Hidden, cl::init(true),
                              cl::desc("Enable function basic block reordering"));

namespace zgpu {

using BlockList = SmallVector<BasicBlock *, 32>;

//===----------------------------------------------------------------------===//
// Which order
//===----------------------------------------------------------------------===//

namespace {

/// Finds the parts of a graph whose blocks all reach one another. A part comes after all parts that
/// it leads to, its first block last.
class ComponentWalk {
public:
  /// Ways that leave Region or lead back to Start don't count.
  ComponentWalk(const DenseMap<BasicBlock *, unsigned> &Region, unsigned Part, BasicBlock *Start)
      : Region(Region), Part(Part), Start(Start) {}

  void run(function_ref<void(ArrayRef<BasicBlock *>)> Visit) {
    enter(Start);
    while (!Path.empty()) {
      Step &Last = Path.back();
      if (Last.Next != succ_end(Last.Block)) {
        BasicBlock *Successor = *Last.Next++;
        auto Known = Numbers.find(Successor);
        if (Successor == Start || Region.lookup(Successor) != Part)
          continue;
        if (Known == Numbers.end())
          enter(Successor);
        else
          Last.Lowest = std::min(Last.Lowest, Known->second);
        continue;
      }
      const Step Done = Last;
      Path.pop_back();
      if (!Path.empty())
        Path.back().Lowest = std::min(Path.back().Lowest, Done.Lowest);
      if (Done.Lowest != Numbers[Done.Block])
        continue;
      auto First = std::prev(std::find(Open.rbegin(), Open.rend(), Done.Block).base());
      BlockList Component(First, Open.end());
      Open.erase(First, Open.end());
      for (BasicBlock *Block : Component)
        Numbers[Block] = ~0u; // nobody comes back to it
      std::reverse(Component.begin(), Component.end());
      Visit(Component);
    }
  }

private:
  struct Step {
    BasicBlock *Block;
    succ_iterator Next;
    unsigned Lowest;
  };
  void enter(BasicBlock *Block) {
    const unsigned Number = Numbers.size();
    Numbers[Block] = Number;
    Open.push_back(Block);
    Path.push_back({Block, succ_begin(Block), Number});
  }

  const DenseMap<BasicBlock *, unsigned> &Region;
  unsigned Part;
  BasicBlock *Start;
  DenseMap<BasicBlock *, unsigned> Numbers;
  BlockList Open;
  SmallVector<Step, 32> Path;
};

/// The order of a function's blocks, from the last to the first.
class BlockOrder {
public:
  BlockList Order;

  explicit BlockOrder(Function &F) {
    for (BasicBlock &Block : F) {
      Places[&Block] = Places.size();
      Parts[&Block] = NumParts;
    }
    walk(NumParts, &F.getEntryBlock(), /*Depth=*/0);
  }

private:
  static constexpr unsigned DeepestLoop = 64;

  void walk(unsigned Part, BasicBlock *Start, unsigned Depth) {
    ComponentWalk(Parts, Part, Start).run([&](ArrayRef<BasicBlock *> Component) {
      if (Component.size() == 1)
        Order.push_back(Component.front());
      else
        placeLoop(Component, Depth + 1);
    });
  }

  void placeLoop(ArrayRef<BasicBlock *> Blocks, unsigned Depth) {
    BasicBlock *Header = Blocks.back();
    assert(Header->getTerminator() && "firstBB->getTerminator() cannot be null");
    if (Depth > DeepestLoop || Header->getTerminator()->getMetadata(ModuleName::PreserveCfg)) {
      BlockList Kept(Blocks.begin(), Blocks.end());
      llvm::sort(Kept, [&](BasicBlock *A, BasicBlock *B) { return Places[A] > Places[B]; });
      append_range(Order, Kept);
      return;
    }
    const unsigned Part = ++NumParts;
    for (BasicBlock *Block : Blocks)
      Parts[Block] = Part;
    walk(Part, Header, Depth);
  }

  DenseMap<BasicBlock *, unsigned> Places; ///< in the function
  DenseMap<BasicBlock *, unsigned> Parts;  ///< the innermost loop that was found yet
  unsigned NumParts = 1;
};

} // namespace

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

static bool asksWave(const BasicBlock &Block) {
  auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  if (!Branch || !Branch->isConditional())
    return false;
  switch (getIntrinsicID(Branch->getCondition())) {
  case Intrinsic::zgpu_ball:
  case Intrinsic::zgpu_bany:
  case Intrinsic::zgpu_getone:
    return true;
  }
  return false;
}

static bool isCFGPinned(const BasicBlock &Block) {
  return asksWave(Block) || Block.getTerminator()->getMetadata(ModuleName::PreserveCfg);
}

namespace {

class ReorderBlocks : public FunctionPass {
public:
  static char ID;
  ReorderBlocks() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Reorder function basic block in SCC order"; }

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }

  bool runOnFunction(Function &F) override {
    if (!Reorders || F.size() < 3)
      return false;
    bool Changed = removeUnreachableBlocks(F);
    if (Changed)
      recalculateLoops(*this, F);
    if (any_of(F, isCFGPinned))
      return Changed;
    const BlockOrder FromBehind(F);
    BasicBlock *Before = nullptr;
    for (BasicBlock *Block : reverse(FromBehind.Order)) {
      if (Before && Before->getNextNode() != Block) {
        Block->moveAfter(Before);
        Changed = true;
      }
      Before = Block;
    }
    return Changed;
  }
};

} // namespace

char ReorderBlocks::ID = 0;
static PassEntry<ReorderBlocks> Entry("ReorderFunctionInSCCOrderPass",
                                      "Reorder function basic block in SCC order");

FunctionPass *createReorderFunctionInSCCOrderPass() { return new ReorderBlocks(); }

} // namespace zgpu
