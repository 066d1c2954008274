#include "Backend/Scheduling/ZGPUScheduleDAG.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Scheduling/ZGPUGrouping.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineFrameInfo.h"

using namespace llvm;

namespace zgpu {

/// Functions can ask for the unified policy themselves. Without a value the attribute means 1.
/// Like the option, this is about the selectors; the clock treats all kinds of shaders alike.
static bool hasUnifiedHint(const Function &F) {
  const Attribute Hint = F.getFnAttribute("SchedulerHint");
  return Hint.isStringAttribute() &&
         (Hint.getValueAsString().empty() || Hint.getValueAsString() == "1");
}

ZGPUScheduleDAG::ZGPUScheduleDAG(MachineFunction &MF, unsigned WaveSizeMode, bool NoGroupSize,
                                 unsigned GroupSize, bool IsPostRA)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), TII(*TM.getInstrInfo()),
      IsPostRA(IsPostRA), GroupSize(GroupSize),
      Queue(MF, WaveSizeMode, IsPostRA, NoGroupSize, GroupSize) {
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
  if (!isSelectorAsked(Opts)) {
    Mode.BottomUp = false;
    Clock = std::make_unique<ClockedOrder>(MF, Queue.Live, IsPostRA);
    // Where waves give up their registers at a barrier, nothing is computed early.
    const auto *Info = MF.getInfo<ZGPUMachineFunctionInfo>();
    PassesBarriers = !Info->HasBarrierSaves;
  }
  Mode.PhiEdgeLiveness = tracksRegs();
  Queue.Mode = &Mode;
  if (!Clock)
    Queue.Selector = IsPostRA        ? createPostRASelector(Queue)
                     : Mode.BottomUp ? createBottomUpSelector(Queue, Coloring)
                                     : createTopDownSelector(Queue);
  KeepsLockRegions = SchedulerOption::AvoidSamInLockRegion &&
                     getTargetFeatures().getWorkarounds().PostSchedA0Workaround();
  if (MachineBasicBlock *End = Clock ? nullptr : getPreamble(MF))
    PreambleBlocks.insert(idf_begin(End), idf_end(End));
  Builder = std::make_unique<SchedGraphBuilder>(MF, IsPostRA);
  if (!Clock)
    Grouping = std::make_unique<ZGPUGrouping>(*this);
}

ZGPUScheduleDAG::~ZGPUScheduleDAG() = default;

bool ZGPUScheduleDAG::isSelectorAsked(const CompileOptions &Opts) {
  return SchedulerOption::DirSched.getNumOccurrences() || SchedulerOption::ZgpuSchedScenario ||
         Opts.LlcOption132 || !Opts.SchedulingHint.empty() || Opts.SampleGroupSize ||
         Opts.EnableUnifiedScheduler;
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

/// Does the instruction end a region?
bool ZGPUScheduleDAG::keepsPlace(const MachineInstr &MI) const {
  using namespace ZGPU;
  if (KeepsLockRegions && ZGPUInstrInfo::isRelativeAddressing(MI))
    return true;
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZIC_ALU2:
  case ZIC_ALU3:
  case ZIC_EFU:
  case ZIC_TEX:
    return false;
  case ZIC_MOV:
    return ZGPUInstrInfo::isGetCycle(MI) || (!IsPostRA && ZGPUInstrInfo::isMOVS(MI));
  case ZIC_LDST:
    // A packet of a pipe is written before it is committed, and read before it is given back.
    if (MI.getOpcode() == PIPCr || MI.getOpcode() == PIPCw)
      return true;
    // Others fill constant registers, which can be reached through a0.
    return LDSTInstrInfo::isNonGPRDestTransfer(MI) || LDSTInstrInfo::isSTOREsc(MI) ||
           LDSTInstrInfo::isSTOREc(MI);
  case ZIC_FLOW:
    return !ZGPUInstrInfo::isKill(MI);
  case ZIC_SYNC:
    return !PassesBarriers || !(SchedGraphBuilder::isFence(MI) || SchedGraphBuilder::isBarrier(MI));
  case ZIC_FAKE:
    return IsPostRA ||
           !(MI.isCopy() || MI.isImplicitDef() || ZGPUInstrInfo::isInsert(MI) ||
             ZGPUInstrInfo::isSubgroupArithPseudo(MI) || MI.getOpcode() == EXTRACT_HALFREG);
  default:
    return true;
  }
}

/// Finds the registers that the function needs in the order that it has. Those up to the number
/// that costs a wave are free, too, and all that only cost waves that aren't needed.
void ZGPUScheduleDAG::measurePressure(ArrayRef<MachineBasicBlock *> Order,
                                      const MachineLoopInfo &Loops) {
  constexpr unsigned HighPressure = 193;
  ClockedOrder::RegCount Peak;
  BlockPressure.assign(MF.getNumBlockIDs(), 0);
  for (MachineBasicBlock *MBB : Order) {
    unsigned &Highest = BlockPressure[MBB->getNumber()];
    Queue.Live.enterBlock(*MBB);
    for (MachineInstr &MI : reverse(*MBB)) {
      Queue.applyBottomUp(MI);
      const unsigned Full = Queue.Live.getNumFull(), Half = Queue.Live.getNumHalf();
      Highest = std::max(Highest, Full + (Half + 1) / 2);
      Peak.Full = std::max(Peak.Full, int(Full));
      Peak.Half = std::max(Peak.Half, int(Half));
    }
    Queue.Live.leaveBlock(*MBB);
    NumHighPressureBlocks += Highest >= HighPressure;
  }
  // Private registers don't pay where many values are alive.
  constexpr unsigned ManyVirtRegs = 400;
  constexpr int ManyAlive = 64;
  if (MRI.getNumVirtRegs() > ManyVirtRegs && std::max(Peak.Full, Peak.Half) > ManyAlive)
    TM.getCompileOptions().EnableBGPR = false;
  // Halves take a file of their own, with room for eight in each quad. The allocator doesn't fill
  // every gap, and the stack pointer needs a register, too.
  const unsigned MostQuads = getAvailableQuads(TM, *MF.getFunction().getParent());
  int Gaps = MF.getFrameInfo().getObjectIndexEnd() > 0 ? 3 : 2;
  const unsigned Full = (Peak.Full + 3) / 4, Half = (Peak.Half + 7) / 8;
  const unsigned Quads = std::min(Full + Half, MostQuads);
  const unsigned Mode = getExpectedWaveMode(MF);
  unsigned Free = std::min(getFreeQuads(TM, Quads, Mode), MostQuads - Quads);
  // Waves that nobody needs are given away.
  while (Quads + Free < MostQuads &&
         getNumWaves(Quads + Free + 1, Mode) >= getNeededWaves(MF, Loops))
    ++Free;
  // At the limit a gap becomes a spill, and vectors leave gaps of a whole quad. Kernels have mostly
  // scalars.
  if (Quads + Free == MostQuads && !isKernel(MF.getFunction()))
    Gaps += 8;
  constexpr int ManyHalves = 4;
  const int FreeHalf = Peak.Half >= ManyHalves ? Free / 2 : 0;
  RegBudget = {int(4 * (Full + Free - FreeHalf)) - Gaps, int(8 * (Half + FreeHalf)) - Gaps};
  FunctionPeakPressure = Peak.Full + (Peak.Half + 1) / 2;
  // What is computed early lives through the barrier. Calls want registers of their own, and large
  // functions spill around barriers.
  constexpr unsigned ManyRegs = 64;
  PassesBarriers &= !MF.getFrameInfo().hasCalls() && FunctionPeakPressure <= ManyRegs;
  Queue.FreeRegs = 4 * (Quads + Free);
}

void ZGPUScheduleDAG::scheduleBlock(MachineBasicBlock &MBB, bool IsInLoop) {
  BB = &MBB;
  InLoop = IsInLoop;
  NumBlockInstrs = MBB.size();
  Graph.reserve(NumBlockInstrs);
  if (!Clock) {
    NumBlockAccesses = count_if(
        MBB, [](const MachineInstr &MI) { return ZGPUInstrInfo::isNonLocalMemoryAccess(&MI); });
    Queue.InPreamble = PreambleBlocks.count(BB);
    Queue.MarkedBlock = MF.getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.count(BB);
  }
  scheduleFromBelow();
}

void ZGPUScheduleDAG::scheduleFromBelow() {
  // A long block is cut into pieces: what is far apart doesn't wait for each other anyway.
  constexpr unsigned LongBlock = 6000, LongestPiece = 1000;
  const unsigned Longest = NumBlockInstrs > LongBlock ? LongestPiece : LongBlock;
  auto KeepLiveSets = [&](const MachineInstr &MI) {
    if (tracksRegs())
      Queue.applyBottomUp(MI);
  };

  if (tracksRegs())
    Queue.Live.enterBlock(*BB);
  const MachineInstr *Prologue = findLastOfPrologue(*BB);
  auto IsTop = [&](Iterator I) {
    return I == BB->begin() || (Prologue && &*std::prev(I) == Prologue);
  };
  // The instruction before I, with what follows it.
  auto GetPrevious = [&](Iterator I) {
    do
      --I;
    while (SchedGraphBuilder::followsAnother(*I) && !IsTop(I));
    return I;
  };
  auto IsMovable = [&](const MachineInstr &MI) {
    return !SchedGraphBuilder::followsAnother(MI) && !keepsPlace(MI);
  };
  Iterator End = BB->end();
  while (!IsTop(End)) {
    const Iterator Last = GetPrevious(End);
    if (!IsMovable(*Last) || movesToOutput(*Last)) {
      while (End != Last)
        KeepLiveSets(*--End);
      continue;
    }
    RegionEnd = End;
    RegionBegin = Last;
    for (unsigned Length = 1; Length != Longest && !IsTop(RegionBegin); ++Length) {
      const Iterator Next = GetPrevious(RegionBegin);
      if (!IsMovable(*Next))
        break;
      RegionBegin = Next;
    }
    const bool IsAtStart = RegionBegin == BB->begin();
    const Iterator Before = IsAtStart ? BB->end() : std::prev(RegionBegin);
    scheduleRegion();
    End = IsAtStart ? BB->begin() : std::next(Before);
  }
  while (End != BB->begin())
    KeepLiveSets(*--End);
  if (tracksRegs())
    Queue.Live.leaveBlock(*BB);
}

/// What comes in at the start of a function stays at its start.
const MachineInstr *ZGPUScheduleDAG::findLastOfPrologue(const MachineBasicBlock &MBB) {
  const MachineInstr *Last = nullptr;
  for (const MachineInstr &MI : MBB)
    if (MI.isPHI() || ZGPUInstrInfo::isExtendRegUseInstruction(MI) || isInitialOrSymbolMove(MI))
      Last = &MI;
    else if (!MI.isCopy() && !MI.isDebugInstr())
      break;
  return Last;
}

/// Is the instruction one of the moves that stand right before the output that reads them?
bool ZGPUScheduleDAG::movesToOutput(const MachineInstr &MI) const {
  if (IsPostRA || !ZGPUInstrInfo::isMovInstruction(MI) || !MI.getOperand(0).isReg() ||
      !MI.getOperand(0).getReg().isVirtual())
    return false;
  return any_of(MRI.use_nodbg_instructions(MI.getOperand(0).getReg()),
                [](const MachineInstr &User) { return isOutputInstruction(User.getOpcode()); });
}

//===----------------------------------------------------------------------===//
// Regions
//===----------------------------------------------------------------------===//

void ZGPUScheduleDAG::scheduleRegion() {
  Builder->build(Graph, RegionBegin, RegionEnd);
  if (SchedulerOption::DotSched)
    Graph.writePicture(*BB);
  if (Clock) {
    Clock->order(Graph, Order, RegBudget);
    std::sort(find_if(Order, [](unsigned) { return !mayMove(); }), Order.end(), std::greater<>());
    for (unsigned Node : Order) {
      place(*Graph.Nodes[Node].MI);
      Graph.forEachFollower(Node, [&](MachineInstr &MI) { place(MI); });
    }
    return;
  }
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

void ZGPUScheduleDAG::prepareQueue() {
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

/// Makes an instruction the last one of the region.
void ZGPUScheduleDAG::place(MachineInstr &MI) {
  if (IsPostRA) // the last reader may be another one now
    for (MachineOperand &Op : MI.operands())
      if (Op.isReg() && Op.isUse())
        Op.setIsKill(false);
  if (MI.getParent())
    BB->splice(RegionEnd, BB, &MI);
  else
    BB->insert(RegionEnd, &MI);
}

/// Puts the instructions into the order of the units.
void ZGPUScheduleDAG::emitSchedule() {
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
