//===- ZGPUPeepholeOptimizer.cpp - Runs the transformations ---------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/MIROptimizer.h"
#include "Backend/Peephole/Passes.h"
#include "Backend/Scheduling/A1Grouping.h"
#include "Backend/Target/Description/ZGPUSubtarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

MIROptimizer::MIROptimizer(MachineFunction &MF)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), ZII(getInstrInfo(MF)) {}

/// The header of a loop that begins with an inner loop may hold nothing. Without it the two would
/// be one loop with two ways back, and fibers would begin the outer one's next round while others
/// still go round the inner one.
static void keepOuterHeaders(MachineFunction &MF) {
  if (none_of(MF, [](const MachineBasicBlock &MBB) { return any_of(MBB, asksActiveFibers); }))
    return;
  MachineDominatorTree Dominators(MF);
  MachineLoopInfo Loops(Dominators);
  for (const MachineLoop *Loop : Loops.getBase().getLoopsInPreorder())
    if (MachineBasicBlock *Header = Loop->getHeader();
        !Loop->isInnermost() && Header->succ_size() == 1)
      Header->setHasAddressTaken();
}

namespace {

class ZGPUPeepholeOptimizer : public MachineFunctionPass {
public:
  static char ID;
  ZGPUPeepholeOptimizer() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Post-sched Peephole Optimizer"; }
  bool runOnMachineFunction(MachineFunction &MF) override {
    keepOuterHeaders(MF);
    bool IsChanged = MIROptimizer(MF).lowerSubgroupArithmetic();
    for (MachineBasicBlock &MBB : MF)
      IsChanged |= rewriteA1Block(MBB);
    return IsChanged;
  }
};

} // namespace

char ZGPUPeepholeOptimizer::ID = 0;

static PassEntry<ZGPUPeepholeOptimizer> Entry("zgpu-post-sched-peephole",
                                              "ZGPU Post-sched Peephole Optimizer");

FunctionPass *createZGPUPostSchedPeephole() { return new ZGPUPeepholeOptimizer; }

} // namespace zgpu
