#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/OnRequest/A1Grouping.h"
#include "Backend/Scheduling/OnRequest/ZGPUFenceInsertion.h"
#include "Backend/Scheduling/OnRequest/ZGPUGrouping.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Scheduling/UnrollMarkers.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

bool isSelectorAsked(const CompileOptions &Opts) {
  return SchedulerOption::DirSched.getNumOccurrences() || SchedulerOption::ZgpuSchedScenario ||
         Opts.LlcOption132 || !Opts.SchedulingHint.empty() || Opts.SampleGroupSize ||
         Opts.EnableUnifiedScheduler;
}

void prepareForSelectors(MachineFunction &MF, const MachineLoopInfo &Loops) {
  ZGPUFenceInsertion::PressureMap Pressures;
  LivenessMap Blocks;
  const unsigned Highest = ZGPUMIRInterface::computeRegPressure(MF, Pressures, Blocks);
  groupA1Samples(MF, &Loops, Blocks, Highest);
  ZGPUFenceInsertion Fences;
  Fences.init(Highest, std::move(Pressures));
  for (MachineBasicBlock &MBB : MF)
    if (hasUnrollMarkers(MBB))
      thinUnrollMarkers(MBB);
    else if (SchedulerOption::InsertFence)
      Fences.run(MBB);
}

/// Functions can ask for the unified policy themselves. Without a value the attribute means 1.
/// Like the option, this is about the selectors; the clock treats all kinds of shaders alike.
static bool hasUnifiedHint(const Function &F) {
  const Attribute Hint = F.getFnAttribute("SchedulerHint");
  return Hint.isStringAttribute() &&
         (Hint.getValueAsString().empty() || Hint.getValueAsString() == "1");
}

SelectorScheduleDAG::SelectorScheduleDAG(MachineFunction &MF, unsigned WaveSizeMode,
                                         bool NoGroupSize, unsigned GroupSize, bool IsPostRA)
    : ZGPUScheduleDAG(MF, IsPostRA), GroupSize(GroupSize),
      Queue(MF, Live, WaveSizeMode, IsPostRA, NoGroupSize, GroupSize) {
  const Function &F = MF.getFunction();
  const Module &M = *F.getParent();
  const CompileOptions &Opts = TM.getCompileOptions();
  IsUnified = getTargetFeatureFlag(ChipFlag::ZF_ENABLE_UNIFIED_SCHEDULER) && !isKernelModule(&M) &&
              !SchedulerOption::DisableUnified;
  IsUnified |=
      Opts.EnableUnifiedScheduler || Opts.LlcOption132 == UnifiedScenario || hasUnifiedHint(F);
  IsUnified &= !IsPostRA;
  Mode.Unified = IsUnified;
  Mode.EarlyPreamble = Opts.EnableEarlyPreamble;
  if (IsPostRA)
    Mode.BottomUp = false;
  else if (SchedulerOption::DirSched.getNumOccurrences())
    Mode.BottomUp = SchedulerOption::DirSched == SchedulerOption::Bwd;
  else
    Mode.BottomUp = IsUnified || isForeignModule(&M);
  TracksRegs = Mode.PhiEdgeLiveness = Mode.BottomUp;
  PassesBarriers = false; // the selectors expect none
  Queue.Mode = &Mode;
  Queue.Selector = IsPostRA        ? createPostRASelector(Queue)
                   : Mode.BottomUp ? createBottomUpSelector(Queue, Coloring)
                                   : createTopDownSelector(Queue);
  if (MachineBasicBlock *End = getPreamble(MF))
    PreambleBlocks.insert(idf_begin(End), idf_end(End));
  Grouping = std::make_unique<ZGPUGrouping>(*this);
}

SelectorScheduleDAG::~SelectorScheduleDAG() = default;

void SelectorScheduleDAG::findLoops(ArrayRef<MachineBasicBlock *> Order,
                                    const MachineLoopInfo *Loops) {
  SmallPtrSet<const MachineBasicBlock *, 16> Visited;
  const MachineBasicBlock *Header = nullptr;
  for (const MachineBasicBlock *MBB : Order) {
    if (Loops) {
      if (Loops->getLoopFor(MBB))
        LoopBlocks.insert(MBB);
      continue;
    }
    for (const MachineBasicBlock *Successor : MBB->successors())
      if (!Header && !Visited.count(Successor))
        Header = Successor;
    Visited.insert(MBB);
    if (Header)
      LoopBlocks.insert(MBB);
    if (MBB == Header)
      Header = nullptr;
  }
}

void SelectorScheduleDAG::scheduleBlock(MachineBasicBlock &MBB) {
  Queue.FreeRegs = FreeRegs;
  InLoop = LoopBlocks.count(&MBB);
  NumBlockAccesses = count_if(
      MBB, [](const MachineInstr &MI) { return ZGPUInstrInfo::isNonLocalMemoryAccess(&MI); });
  Queue.InPreamble = PreambleBlocks.count(&MBB);
  Queue.MarkedBlock = MF.getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.count(&MBB);
  ZGPUScheduleDAG::scheduleBlock(MBB);
}

void SelectorScheduleDAG::passBelow(const MachineInstr &MI) { Queue.applyBottomUp(MI); }

void SelectorScheduleDAG::orderRegion() {
  Sequence.clear();
  HighFootprintAlarm = false;
  initRegionMode();
  makeUnits();
  refineRegionMode();
  if (IsUnified)
    numberChains();
  prepareQueue();
  selectScenario();
  if (Mode.BudgetMode)
    Mode.RegBudget = Queue.CurFootprint + 4 * getBlockBudget();
  constexpr unsigned TooManyToWait = 300; // for accesses that nothing groups
  if (IsPostRA)
    Grouping->bundleNotedRuns();
  else
    Queue.GroupedLongSync = (!Mode.HighPressureBlock || NumBlockAccesses > TooManyToWait) &&
                            Grouping->run(BlockPressure[BB->getNumber()], FunctionPeakPressure);
  startGroups();
  Coloring.colorGraph(SUnits, EntrySU, NumBlockInstrs);
  Queue.startRegion(SUnits);
  if (Mode.BottomUp)
    runBottomUp();
  else
    runTopDown();
  Queue.SUnits = nullptr;
  emitSchedule();
}

void SelectorScheduleDAG::prepareQueue() {
  Queue.HasTreeTraversal = Stats.HasTreeTraversal;
  Queue.RemainingLatency = Stats.SumLatency;
  Queue.RemainingRegDefs = Stats.SumRegDefs;
  Queue.NumInterp = Stats.NumInterp;
  Queue.ReadyLatency = Queue.TexRun = Queue.RunWeight = Queue.StoreRun = 0;
  Queue.ReadyLongSyncWeight = Queue.ReadySsProducers = Queue.ReadyLongSyncSlots = 0;
  Queue.ReadyFLOADl = Queue.ReadyHILOADg64 = 0;
  Queue.FLOADlPending = Queue.HILOADg64Pending = Queue.AfterMemoryReady = false;
  Queue.CriticalUnit = nullptr;
  Queue.LastTexId = Queue.LastTexA1 = Queue.LastOffsetBase = Unknown;
  Queue.SsCountdown = 0;
  Queue.LiveRegs = Queue.LiveSpecialRegs = Queue.MaxLiveRegs = 0;
  Queue.PendingA0Kinds = Queue.PendingA0Readers = Queue.A0Colour = 0;
  Queue.TexGroupCountdown = GroupSize;
  if (Mode.BottomUp) {
    Queue.PeakFootprint = std::max(Queue.PeakFootprint, Queue.MaxFootprint);
    if (!Mode.Unified)
      Queue.MaxFootprint = 0;
    Queue.updateFootprint();
  }
}

/// Puts the instructions into the order of the units.
void SelectorScheduleDAG::emitSchedule() {
  if (Mode.BottomUp)
    std::reverse(Sequence.begin(), Sequence.end());
  for (SchedUnit *Unit : Sequence) {
    if (!Unit->isCloned) // a group names all its instructions
      place(*Unit->getInstr());
    for (MachineInstr *MI : Unit->GroupedInstrs)
      place(*MI);
  }
  if (HighFootprintAlarm)
    for (MachineInstr *MI : FakeInstrs)
      MI->eraseFromParent();
  FakeInstrs.clear();
}

} // namespace zgpu
