/*
 * Records which blocks a function has and where each leads, so that a pass which promises to
 * preserve dominators, post-dominators and loops can keep that promise cheaply. The constructor
 * takes the record, and update() takes another and rebuilds the analyses that are at hand only if
 * the two differ. The check pass at the end builds the same analyses from scratch and asserts that
 * those at hand agree.
 */
#include "Backend/Machine/KeptLoops.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"

using namespace llvm;

namespace zgpu {

// The null keeps apart what would look alike: with blocks A and B, an edge from A to B gives A B
// null B null, one from B to itself A null B B null. Order counts too, so blocks that only move
// also lead to a rebuild.
static SmallVector<const MachineBasicBlock *, 32> collectWays(const MachineFunction &MF) {
  SmallVector<const MachineBasicBlock *, 32> Ways;
  for (const MachineBasicBlock &MBB : MF) {
    Ways.push_back(&MBB);
    Ways.append(MBB.succ_begin(), MBB.succ_end());
    Ways.push_back(nullptr);
  }
  return Ways;
}

KeptLoops::KeptLoops(const Pass &P, MachineFunction &MF) : P(P), MF(MF), Ways(collectWays(MF)) {}

// This only tells the pass manager to leave the analyses in place; they are stale after a change
// until update() has run.
void KeptLoops::preserve(AnalysisUsage &AU) {
  AU.addPreserved<MachineDominatorTree>();
  AU.addPreserved<MachinePostDominatorTree>();
  AU.addPreserved<MachineLoopInfo>();
}

void KeptLoops::update() const {
  if (!P.getResolver() || collectWays(MF) == Ways) // who runs a pass by itself has no analyses
    return;
  auto *Dominators = P.getAnalysisIfAvailable<MachineDominatorTree>();
  if (Dominators)
    Dominators->calculate(MF);
  if (auto *PostDominators = P.getAnalysisIfAvailable<MachinePostDominatorTree>())
    PostDominators->runOnMachineFunction(MF);
  // Loops come after the dominators because they are computed from them.
  auto *Loops = P.getAnalysisIfAvailable<MachineLoopInfo>();
  if (!Loops)
    return;
  if (Dominators) {
    Loops->calculate(*Dominators);
  } else {
    // Serves only this one calculation.
    MachineDominatorTree Own(MF);
    Loops->calculate(Own);
  }
}

namespace {

class KeptLoopsCheck : public MachineFunctionPass {
public:
  static char ID;
  KeptLoopsCheck() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Check of dominators and loops"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    MachineDominatorTree Dominators(MF);
    // Asks only for what is there: a required analysis could be built anew, and then the
    // comparison would show nothing.
    if (auto *Known = getAnalysisIfAvailable<MachineDominatorTree>())
      assert(!Known->getBase().compare(Dominators.getBase()) && "a pass has lost dominators");
    if (auto *Known = getAnalysisIfAvailable<MachinePostDominatorTree>()) {
      PostDomTreeBase<MachineBasicBlock> PostDominators;
      PostDominators.recalculate(MF);
      assert(!Known->getBase().compare(PostDominators) && "a pass has lost post-dominators");
    }
    if (auto *Known = getAnalysisIfAvailable<MachineLoopInfo>()) {
      const MachineLoopInfo Loops(Dominators);
      // Each analysis has loop objects of its own, so headers and depths are compared instead of
      // pointers.
      for (const MachineBasicBlock &MBB : MF)
        assert(getHeader(*Known, MBB) == getHeader(Loops, MBB) &&
               Known->getLoopDepth(&MBB) == Loops.getLoopDepth(&MBB) && "a pass has lost loops");
    }
    return false;
  }

private:
  static const MachineBasicBlock *getHeader(const MachineLoopInfo &Loops,
                                            const MachineBasicBlock &MBB) {
    const MachineLoop *Loop = Loops.getLoopFor(&MBB);
    return Loop ? Loop->getHeader() : nullptr;
  }
};

} // namespace

char KeptLoopsCheck::ID = 0;

FunctionPass *createKeptLoopsCheck() { return new KeptLoopsCheck; }

} // namespace zgpu
