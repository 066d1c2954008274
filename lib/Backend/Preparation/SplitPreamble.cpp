//===- SplitPreamble.cpp - The shader begins in a block of its own --------===//
//
// All fibers but one jump around the preamble, to the block behind the one that ends
// it. TidyBlocks joins the two, so they are split again:
//
//   call preamble.end             call preamble.end
//   %x = fadd ...          =>     br %shader
//                               shader:
//                                 %x = fadd ...
//
// A loop can't be that block: what it starts with is set once, behind the preamble.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

namespace {

class SplitPreamble : public FunctionPass {
public:
  static char ID;
  SplitPreamble() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    if (!isCalled(*F.getParent(),
                  {Intrinsic::zgpu_preamble_end, Intrinsic::zgpu_fake_preamble_end}))
      return false;
    SmallVector<Instruction *, 2> Ends;
    for (BasicBlock &BB : F)
      for (Instruction &I : BB)
        if (Instruction *End = getPreambleEnd(I))
          Ends.push_back(End);

    bool Changed = false;
    for (Instruction *End : Ends) {
      Instruction *Next = End->getNextNode();
      auto *Branch = dyn_cast<BranchInst>(Next);
      if (Branch && Branch->isUnconditional() && Branch->getSuccessor(0)->getSinglePredecessor())
        continue;
      End->getParent()->splitBasicBlock(Next, "shader");
      Changed = true;
    }
    return Changed;
  }

private:
  /// The last call of a preamble's end that begins with I; null for other instructions.
  static Instruction *getPreambleEnd(Instruction &I) {
    unsigned ID = getIntrinsicID(&I);
    if (ID == Intrinsic::zgpu_preamble_end)
      return &I;
    if (ID != Intrinsic::zgpu_fake_preamble_end)
      return nullptr;
    Instruction *Next = I.getNextNode();
    return getIntrinsicID(Next) == Intrinsic::zgpu_fake_preamble_rejoin ? Next : &I;
  }
};

} // namespace

char SplitPreamble::ID = 0;

static PassEntry<SplitPreamble> Entry("zgpu-split-preamble",
                                      "Give the shader behind a preamble its own block");

FunctionPass *createSplitPreamble() { return new SplitPreamble; }

} // namespace zgpu
