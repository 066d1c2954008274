//===- ZGPUListScheduler.cpp - Orders the instructions of a function ------===//

#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/Passes.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Scheduling/SparingOrder.h"
#include "Backend/Scheduling/UnrollMarkers.h"
#include "Backend/Scheduling/ZGPULiveRangeEvacuate.h"
#include "Backend/Scheduling/ZGPUScheduleDAG.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class ZGPUListScheduler : public MachineFunctionPass {
public:
  static char ID;
  explicit ZGPUListScheduler(bool DisableScheduling = false)
      : ZGPUListScheduler(ID, DisableScheduling, /*IsPostRA=*/false) {}
  StringRef getPassName() const override { return "ZGPU List Scheduler"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    if (!IsPostRA)
      AU.addRequired<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const ZGPUTargetMachine &TM = getTargetMachine(MF);
    if (MF.getName() == ModuleName::PreallocRegisterFunc)
      return false;
    const Function &F = MF.getFunction();
    if (!IsPostRA)
      forgetOtherKernels(TM, F);
    // A work group that waits at barriers needs all its waves at once, so they must fit into the
    // registers together.
    const bool IsWaitingGroup = !IsPostRA && (isKernel(F) || isOwnGraphicsModule(F.getParent())) &&
                                TM.Functions.getFunctionAttribute(&F, FuncHasBarrier);
    if (DisableScheduling || IsWaitingGroup)
      updateRegisterBudget(MF);
    if (DisableScheduling)
      return false;
    if (TM.getCompileOptions().DisableOptForLargeShader)
      return false;

    // Where the parts of a vector have readers of their own, they would be read one by one.
    if (IsPostRA && !TM.getCompileOptions().DisableRepeatMerging)
      joinAccesses(MF);
    MF.RenumberBlocks();
    const unsigned GivenSize = TM.getCompileOptions().SampleGroupSize
                                   ? TM.getCompileOptions().SampleGroupSize
                                   : SchedulerOption::GroupSize;
    constexpr unsigned UsualSize = 4;
    const bool HasSelector = isSelectorAsked(TM.getCompileOptions());
    // Behind register allocation only selectors ask for loops.
    std::unique_ptr<MachineLoopInfo> OwnLoops;
    if (IsPostRA && HasSelector) {
      MachineDominatorTree Dominators(MF);
      OwnLoops = std::make_unique<MachineLoopInfo>(Dominators);
    }
    const MachineLoopInfo *Loops = IsPostRA ? OwnLoops.get() : &getAnalysis<MachineLoopInfo>();
    if (!IsPostRA && HasSelector)
      prepareForSelectors(MF, *Loops);
    else if (mayHaveUnrollMarkers(*MF.getFunction().getParent()))
      eraseUnrollMarkers(MF);
    SmallVector<MachineBasicBlock *, 32> Order(po_begin(&MF), po_end(&MF));
    auto MakeDAG = [&]() -> std::unique_ptr<ZGPUScheduleDAG> {
      std::unique_ptr<ZGPUScheduleDAG> DAG;
      if (HasSelector) {
        auto Selectors = std::make_unique<SelectorScheduleDAG>(
            MF, getExpectedWaveMode(MF), !GivenSize, GivenSize ? GivenSize : UsualSize, IsPostRA);
        Selectors->findLoops(Order, SchedulerOption::SchedEnableMli ? Loops : nullptr);
        DAG = std::move(Selectors);
      } else {
        DAG = std::make_unique<ZGPUScheduleDAG>(MF, IsPostRA);
      }
      if (!IsPostRA)
        DAG->measurePressure(Order, *Loops);
      return DAG;
    };
    auto DAG = MakeDAG();
    if (!IsPostRA && DAG->needsTooManyRegs() && runSparingOrder(MF, Order, *Loops))
      DAG = MakeDAG();
    // The order may fill the registers up to the next limit. So a wave is won before, or never.
    if (!IsPostRA && runLiveRangeEvacuation(MF, *Loops, DAG->FunctionPeakPressure))
      DAG = MakeDAG();
    for (MachineBasicBlock *MBB : Order)
      DAG->scheduleBlock(*MBB);
    if (HasSelector)
      eraseUnrollMarkers(MF);
    return true;
  }

protected:
  ZGPUListScheduler(char &ID, bool DisableScheduling, bool IsPostRA)
      : MachineFunctionPass(ID), DisableScheduling(DisableScheduling), IsPostRA(IsPostRA) {}

private:
  /// What the work group of one kernel leaves to a work item is no limit for the next kernel.
  void forgetOtherKernels(const ZGPUTargetMachine &TM, const Function &F) {
    unsigned &Footprint = TM.getCompileOptions().MinRegisterFootprint;
    if (!GivenFootprint)
      GivenFootprint = Footprint;
    if (isKernel(F) && TM.Functions.isLeafFunction(F))
      Footprint = *GivenFootprint;
  }

  const bool DisableScheduling, IsPostRA;
  Optional<unsigned> GivenFootprint; ///< the driver's limit for all functions
};

class ZGPUPostListScheduler : public ZGPUListScheduler {
public:
  static char ID;
  ZGPUPostListScheduler() : ZGPUListScheduler(ID, /*DisableScheduling=*/false, /*IsPostRA=*/true) {}
  StringRef getPassName() const override { return "ZGPU Post List Scheduler"; }
};

} // namespace

char ZGPUListScheduler::ID = 0;
char ZGPUPostListScheduler::ID = 0;

static PassEntry<ZGPUListScheduler> Entry("zgpu-list-scheduler", "ZGPU List Scheduler");
static PassEntry<ZGPUPostListScheduler> PostEntry("zgpu-post-list-scheduler",
                                                  "ZGPU Post List Scheduler");

FunctionPass *createZGPUListScheduler(bool DisableScheduling) {
  return new ZGPUListScheduler(DisableScheduling);
}

FunctionPass *createZGPUPostListScheduler() { return new ZGPUPostListScheduler; }

} // namespace zgpu
