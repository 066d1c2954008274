//===- ZGPUPeepholeOptimizer.cpp - Runs the transformations ---------------===//

#include "Backend/Peephole/MIROptimizer.h"
#include "Backend/Peephole/Passes.h"
#include "Backend/Target/Description/ZGPUSubtarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

using namespace llvm;

namespace zgpu {

MIROptimizer::MIROptimizer(MachineFunction &MF)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), ZII(getInstrInfo(MF)) {}

namespace {

class ZGPUPeepholeOptimizer : public MachineFunctionPass {
public:
  static char ID;
  ZGPUPeepholeOptimizer() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Post-sched Peephole Optimizer"; }
  bool runOnMachineFunction(MachineFunction &MF) override {
    return MIROptimizer(MF).lowerSubgroupArithmetic();
  }
};

} // namespace

char ZGPUPeepholeOptimizer::ID = 0;

static PassEntry<ZGPUPeepholeOptimizer> Entry("zgpu-post-sched-peephole",
                                              "ZGPU Post-sched Peephole Optimizer");

FunctionPass *createZGPUPostSchedPeephole() { return new ZGPUPeepholeOptimizer; }

} // namespace zgpu
