//===- ZGPUListScheduler.cpp - Orders the instructions of a function ------===//

#include "Backend/Scheduling/Passes.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Scheduling/ZGPUScheduleDAG.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class ZGPUListScheduler : public MachineFunctionPass {
public:
  static char ID;
  explicit ZGPUListScheduler(bool DisableScheduling = false, bool IsPostRA = false)
      : MachineFunctionPass(ID), DisableScheduling(DisableScheduling), IsPostRA(IsPostRA) {}
  StringRef getPassName() const override {
    return IsPostRA ? "ZGPU Post List Scheduler" : "ZGPU List Scheduler";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    ZGPUTargetMachine &TM = getTargetMachine(MF);
    if (MF.getName() == "__tessaly_preallocRegisterFunc")
      return false;
    if (DisableScheduling) {
      TM.updateRegisterBudget(MF);
      return false;
    }
    if (TM.getCompileOptions().DisableOptForLargeShader)
      return false;

    MF.RenumberBlocks();
    const unsigned GivenSize = TM.getCompileOptions().LlcOption113
                                   ? TM.getCompileOptions().LlcOption113
                                   : SchedulerOption::GroupSize;
    constexpr unsigned UsualSize = 4;
    ZGPUScheduleDAG DAG(MF, TM.getWaveMode(), !GivenSize, GivenSize ? GivenSize : UsualSize,
                        IsPostRA);
    const auto &Loops = getAnalysis<MachineLoopInfo>();
    SmallVector<MachineBasicBlock *, 32> Order(po_begin(&MF), po_end(&MF));
    DAG.measurePressure(Order);
    for (MachineBasicBlock *MBB : Order)
      DAG.scheduleBlock(*MBB, Loops.getLoopFor(MBB));
    return true;
  }

private:
  const bool DisableScheduling, IsPostRA;
};

} // namespace

char ZGPUListScheduler::ID = 0;

static PassEntry<ZGPUListScheduler> Entry("zgpu-list-scheduler", "ZGPU List Scheduler");

FunctionPass *createZGPUListScheduler(bool DisableScheduling, bool IsPostRA) {
  return new ZGPUListScheduler(DisableScheduling, IsPostRA);
}

} // namespace zgpu
