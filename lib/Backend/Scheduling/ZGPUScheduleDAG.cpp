#include "Backend/Scheduling/ZGPUScheduleDAG.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DepthFirstIterator.h"

using namespace llvm;

namespace zgpu {

ZGPUScheduleDAG::ZGPUScheduleDAG(MachineFunction &MF, unsigned WaveSizeMode, bool NoGroupSize,
                                 unsigned GroupSize, bool IsPostRA)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), TII(*TM.getInstrInfo()),
      IsPostRA(IsPostRA), GroupSize(GroupSize),
      Queue(MF, WaveSizeMode, IsPostRA, NoGroupSize, GroupSize) {
  const Module &M = *MF.getFunction().getParent();
  const CompileOptions &Opts = TM.getCompileOptions();
  IsUnified = getTargetFeatureFlag(ChipFlag::ZF_ENABLE_UNIFIED_SCHEDULER) &&
              !isShaderLangPair7(&M) && !SchedulerOption::DisableUnified;
  IsUnified |= Opts.EnableUnifiedScheduler || Opts.LlcOption132 == UnifiedScenario;
  IsUnified &= !IsPostRA;
  Mode.Unified = IsUnified;
  Mode.EarlyPreamble = Opts.EnableEarlyPreamble;
  if (IsPostRA)
    Mode.BottomUp = false;
  else if (SchedulerOption::DirSched.getNumOccurrences())
    Mode.BottomUp = SchedulerOption::DirSched == SchedulerOption::Bwd;
  else
    Mode.BottomUp = IsUnified || isShaderLangElement1InMask(&M);
  const bool IsAsked = SchedulerOption::DirSched.getNumOccurrences() ||
                       SchedulerOption::ZgpuSchedScenario || Opts.LlcOption132 ||
                       !Opts.SchedulingHint.empty();
  if (!IsAsked) {
    Mode.BottomUp = false;
    Clock = std::make_unique<ClockedOrder>(MF, Queue.Live, IsPostRA);
  }
  Mode.PhiEdgeLiveness = tracksRegs();
  Queue.Mode = &Mode;
  Queue.Selector = IsPostRA        ? createPostRASelector(Queue)
                   : Mode.BottomUp ? createBottomUpSelector(Queue, Coloring)
                                   : createTopDownSelector(Queue);
  KeepsLockRegions = SchedulerOption::AvoidSamInLockRegion &&
                     getTargetFeatures().getWorkarounds().PostSchedA0Workaround();
  if (MachineBasicBlock *End = TM.getPreamble(MF))
    PreambleBlocks.insert(idf_begin(End), idf_end(End));
  Builder = std::make_unique<SchedGraphBuilder>(*this);
}

ZGPUScheduleDAG::~ZGPUScheduleDAG() = default;

//===----------------------------------------------------------------------===//
// Units and edges
//===----------------------------------------------------------------------===//

SchedUnit &ZGPUScheduleDAG::newSUnit(MachineInstr *MI) {
  assert(SUnits.size() < SUnits.capacity() && "a new unit would move the others");
  SUnits.emplace_back(MI, SUnits.size());
  return SUnits.back();
}

/// LLVM's addPred looks through all edges of the unit, which takes too long for a store behind
/// thousands of loads. The edges between two units are added one after the other, so the last ones
/// are enough.
void ZGPUScheduleDAG::addEdge(SchedUnit &Before, SchedUnit &After, SDep Edge) {
  for (SDep &Known : reverse(After.Preds)) {
    if (Known.getSUnit() != &Before)
      break;
    if (!Known.overlaps(Edge) && Edge.getKind() != SDep::Order)
      continue;
    if (Known.getLatency() < Edge.getLatency()) {
      SDep Forward = Known;
      Forward.setSUnit(&After);
      *find(Before.Succs, Forward) = [&] {
        Forward.setLatency(Edge.getLatency());
        return Forward;
      }();
      Known.setLatency(Edge.getLatency());
    }
    return;
  }
  After.Preds.push_back(Edge);
  Edge.setSUnit(&After);
  Before.Succs.push_back(Edge);
  if (Edge.getKind() == SDep::Data) {
    ++After.NumPreds;
    ++Before.NumSuccs;
  }
  ++After.NumPredsLeft;
  ++Before.NumSuccsLeft;
}

void ZGPUScheduleDAG::addOrderDep(SchedUnit &Before, SchedUnit &After) {
  if (&Before != &After)
    addEdge(Before, After, SDep(&Before, SDep::Barrier));
}

unsigned ZGPUScheduleDAG::countDefRegs(const MachineInstr &MI) const {
  return count_if(MI.defs(), [&](const MachineOperand &Op) {
    return Op.getReg().isVirtual() &&
           !ZGPURegisterInfo::isConstRegisterClass(MRI.getRegClass(Op.getReg()));
  });
}

//===----------------------------------------------------------------------===//
// Cycles
//===----------------------------------------------------------------------===//

/// The cycles until the next instruction can be issued.
unsigned ZGPUScheduleDAG::getUnitLatency(const MachineInstr &MI) const {
  const unsigned Class = ZGPUInstrInfo::getInstrClass(MI);
  if (IsPostRA && !Clock && SchedulerOption::PostSchedAdjustLatency &&
      (Class >= ZGPU::ZIC_EFU || !isTargetSpecificOpcode(MI.getOpcode())))
    return 0;
  if (ZGPUInstrInfo::isVectorR(MI))
    return MI.getOperand(MI.getNumExplicitOperands() - 4).getImm();
  if (ZGPUInstrInfo::isPseudoInstruction(MI))
    return 0;
  if (Class == ZGPU::ZIC_MOV && !TM.getCompileOptions().UnitMovLatency)
    return ZGPUInstrInfo::getNumDstRegs(MI);
  if (unsigned Repeats = ZGPUInstrInfo::getDestRptVal(MI))
    return Repeats + 1;
  return !(Mode.ScenarioEnabled && ZGPUInstrInfo::isTexEFUOrLoadStore(MI));
}

/// The cycles from a unit that writes a register to one that reads it.
unsigned ZGPUScheduleDAG::getDataLatency(const SchedUnit &Writer, const SchedUnit &Reader,
                                         Register Reg) const {
  return ZGPUInstrInfo::getOperandLatency(Writer.getInstr(), Reader.getInstr(), Reg);
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

/// Keeps registers alive up to the instruction above it, or says something about that.
bool ZGPUScheduleDAG::followsAnother(const MachineInstr &MI) {
  return ZGPUInstrInfo::isExtendRegUseInstruction(MI) || MI.isDebugInstr();
}

/// Does the instruction end a region?
bool ZGPUScheduleDAG::keepsPlace(const MachineInstr &MI) const {
  using namespace ZGPU;
  if (followsAnother(MI)) {
    const MachineInstr *Before = &MI;
    while (Before && followsAnother(*Before))
      Before = Before->getPrevNode();
    return !Before || keepsPlace(*Before);
  }
  if (MI.isPHI() || MI.isPosition() || MI.isCall() || MI.isInlineAsm() ||
      ZGPUInstrInfo::isSyncInstruction(MI) || ZGPUInstrInfo::isGetCycle(MI) ||
      isOutputInstruction(MI.getOpcode()))
    return true;
  if (!IsPostRA && ZGPUInstrInfo::isMOVS(MI))
    return true;
  if (KeepsLockRegions && ZGPUInstrInfo::isRelativeAddressing(MI))
    return true;
  const bool IsPseudo = ZGPUInstrInfo::isPseudoInstruction(MI);
  if (isClass(MI, ZIC_FLOW) && isTargetSpecificOpcode(MI.getOpcode()))
    return !ZGPUInstrInfo::isKill(MI);
  if (!IsPseudo) // fills constant registers, which others may reach through a0
    return LDSTInstrInfo::isNonGPRDestTransfer(MI) || LDSTInstrInfo::isSTOREsc(MI) ||
           LDSTInstrInfo::isSTOREc(MI);
  if (IsPostRA)
    return true;
  return !(ZGPUInstrInfo::isInsert(MI) || ZGPUInstrInfo::isSubgroupArithPseudo(MI) ||
           !isClass(MI, ZIC_FAKE) || MI.getOpcode() == EXTRACT_HALFREG);
}

/// Finds the registers that the function needs in the order that it has. A wave fewer isn't worth a
/// shorter wait, but registers are free up to the number that costs one.
void ZGPUScheduleDAG::measurePressure(ArrayRef<MachineBasicBlock *> Order) {
  if (!tracksRegs())
    return;
  ClockedOrder::RegCount Peak;
  for (MachineBasicBlock *MBB : Order) {
    Queue.Live.enterBlock(*MBB);
    for (MachineInstr &MI : reverse(*MBB)) {
      Queue.applyBottomUp(MI);
      Peak.Full = std::max(Peak.Full, int(Queue.Live.getNumFull()));
      Peak.Half = std::max(Peak.Half, int(Queue.Live.getNumHalf()));
    }
    Queue.Live.leaveBlock(*MBB);
  }
  // Halves take a file of their own, with room for eight in each quad. The allocator doesn't fill
  // every gap.
  constexpr unsigned MostQuads = 48;
  constexpr int Gaps = 2;
  const unsigned Full = (Peak.Full + 3) / 4, Half = (Peak.Half + 7) / 8;
  const unsigned Quads = std::min(Full + Half, MostQuads);
  const unsigned Free = TM.getFreeQuads(Quads, getExpectedWaveMode(MF));
  RegBudget = {std::max(Peak.Full, int(4 * (Full + Free)) - Gaps),
               std::max(Peak.Half, int(8 * Half) - Gaps)};
  FunctionPeakPressure = Peak.Full + (Peak.Half + 1) / 2;
  Queue.FreeRegs = 4 * (Quads + Free);
}

void ZGPUScheduleDAG::scheduleBlock(MachineBasicBlock &MBB, bool IsInLoop) {
  BB = &MBB;
  InLoop = IsInLoop;
  NumBlockInstrs = MBB.size();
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
  const MachineInstr *Prologue = findLastOfPrologue();
  auto IsTop = [&](Iterator I) {
    return I == BB->begin() || (Prologue && &*std::prev(I) == Prologue);
  };
  Iterator End = BB->end();
  while (!IsTop(End)) {
    if (const MachineInstr &Last = *std::prev(End); keepsPlace(Last) || movesToOutput(Last)) {
      --End;
      KeepLiveSets(Last);
      continue;
    }
    RegionEnd = RegionBegin = End;
    for (NumRegionInstrs = 0;
         NumRegionInstrs != Longest && !IsTop(RegionBegin) && !keepsPlace(*std::prev(RegionBegin));
         ++NumRegionInstrs)
      --RegionBegin;
    scheduleRegion();
    End = RegionBegin;
  }
  while (End != BB->begin())
    KeepLiveSets(*--End);
  if (tracksRegs())
    Queue.Live.leaveBlock(*BB);
}

/// What comes in at the start of a function stays at its start.
const MachineInstr *ZGPUScheduleDAG::findLastOfPrologue() const {
  const MachineInstr *Last = nullptr;
  for (const MachineInstr &MI : *BB)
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
  SUnits.clear();
  Sequence.clear();
  EntrySU = ExitSU = SchedUnit();
  Stats = RegionStats();
  HighFootprintAlarm = false;
  initRegionMode();
  Builder->build();
  if (Clock) {
    Clock->order(SUnits, Sequence, RegBudget);
    emitSchedule();
    return;
  }
  refineRegionMode();
  prepareQueue();
  selectScenario();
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
  Queue.CriticalUnit = Queue.LastSsProducer = nullptr;
  Queue.SsCountdown = 0;
  Queue.PendingA0Kinds = Queue.PendingA0Readers = Queue.A0Colour = 0;
  Queue.InPreamble = PreambleBlocks.count(BB);
  Queue.MarkedBlock = TM.FakePreambleMBBs.count(BB);
  Queue.TexGroupCountdown = GroupSize;
  if (Mode.BottomUp) {
    Queue.PeakFootprint = std::max(Queue.PeakFootprint, Queue.MaxFootprint);
    Queue.updateFootprint();
  }
}

/// Puts the instructions into the order of the units.
void ZGPUScheduleDAG::emitSchedule() {
  const bool IsAtStart = RegionBegin == BB->begin();
  const Iterator Before = IsAtStart ? BB->end() : std::prev(RegionBegin);
  auto Place = [&](MachineInstr *MI) {
    if (IsPostRA) // the last reader may be another one now
      for (MachineOperand &Op : MI->operands())
        if (Op.isReg() && Op.isUse())
          Op.setIsKill(false);
    if (MI->getParent())
      BB->splice(RegionEnd, BB, MI);
    else
      BB->insert(RegionEnd, MI);
  };
  auto Emit = [&](SchedUnit &Unit) {
    if (!Unit.isCloned) // a group names all its instructions
      Place(Unit.getInstr());
    for (MachineInstr *MI : Unit.GroupedInstrs)
      Place(MI);
  };
  if (Mode.BottomUp)
    for (SchedUnit *Unit : reverse(Sequence))
      Emit(*Unit);
  else
    for (SchedUnit *Unit : Sequence)
      Emit(*Unit);
  RegionBegin = IsAtStart ? BB->begin() : std::next(Before);
  if (HighFootprintAlarm)
    for (MachineInstr *MI : FakeInstrs)
      MI->eraseFromParent();
  FakeInstrs.clear();
}

} // namespace zgpu
