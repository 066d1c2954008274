//===- SchedUnits.cpp - What the selectors know of a region ---------------===//
//
// The order by the clock needs only the graph. The selectors compare units, which know much more:
// what they are, who waits for them, and what stands around them.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

void SelectorScheduleDAG::makeUnits() {
  constexpr unsigned RoomForGroups = 70; // units must not move while there are edges to them
  SUnits.clear();
  SUnits.reserve(Graph.size() + RoomForGroups);
  EntrySU = ExitSU = SchedUnit();
  Stats = RegionStats();
  for (unsigned Number = 0; Number != Graph.size(); ++Number) {
    SUnits.emplace_back(Graph.Nodes[Number].MI, Number);
    SchedUnit &Unit = SUnits.back();
    describe(Unit, Graph.Nodes[Number]);
    Graph.forEachFollower(Number, [&](MachineInstr &MI) { Unit.GroupedInstrs.push_back(&MI); });
  }
  // An edge may lead upwards: what stands behind a kill can have to come before it.
  for (SchedUnit &Unit : SUnits) {
    Graph.forEachEdge(Unit.NodeNum,
                      [&](const SchedEdge &Edge) { addEdge(Unit, SUnits[Edge.To], Edge); });
    count(Unit);
  }
  if (IsPostRA) {
    colourWindows();
  } else {
    addLiveIns();
    findConsumers();
    if (Mode.Stage7Kind7)
      measureLiveRegs();
  }
}

void SelectorScheduleDAG::addEdge(SchedUnit &Unit, SchedUnit &Below, const SchedEdge &Edge) {
  const auto Kind = SDep::Kind(Edge.Kind);
  SDep Dep = Kind == SDep::Order ? SDep(&Unit, SDep::Barrier) : SDep(&Unit, Kind, Edge.Reg);
  Dep.setLatency(Edge.Latency);
  Below.addPred(Dep);
  if (IsPostRA && Edge.Latency == SyHazardLatency)
    Unit.SyProducer = Below.SyConsumer = true;
  if (IsPostRA && Edge.Latency == SsHazardLatency)
    Unit.SsProducer = Below.SsConsumer = true;
  if (Kind != SDep::Data)
    return;
  Unit.isScheduleHigh |= Below.isScheduleHigh;
  Unit.FirstUserNum = Unit.FirstUserNum == Unit.NodeNum
                          ? Below.NodeNum
                          : std::max(Unit.FirstUserNum, Below.NodeNum);
  Below.HasRegInput = true;
}

/// The registers that come from above the region.
void SelectorScheduleDAG::addLiveIns() {
  DenseSet<Register> Defined;
  for (const SchedUnit &Unit : SUnits)
    for (const MachineOperand &Op : Unit.getInstr()->defs())
      Defined.insert(Op.getReg());
  for (SchedUnit &Unit : SUnits)
    for (const MachineOperand &Op : Unit.getInstr()->uses())
      if (Op.isReg() && Queue.Live.isCounted(Op.getReg()) && !Defined.count(Op.getReg())) {
        SDep Edge(&EntrySU, SDep::Data, Op.getReg());
        Edge.setLatency(0);
        Unit.addPred(Edge);
        Unit.HasRegInput = true;
      }
}

/// Counts what the region reads and defines itself, in the program's own order.
void SelectorScheduleDAG::measureLiveRegs() {
  SmallDenseSet<Register, 64> Alive;
  for (const SchedUnit &Unit : SUnits)
    for (const MachineOperand &Op : Unit.getInstr()->operands()) { // definitions come first
      if (!Op.isReg() || !Queue.Live.isCounted(Op.getReg()))
        continue;
      if (Op.isDef())
        Alive.erase(Op.getReg());
      else if (Alive.insert(Op.getReg()).second)
        Stats.MaxLiveRegs = std::max(Stats.MaxLiveRegs, Alive.size());
    }
}

//===----------------------------------------------------------------------===//
// What is it?
//===----------------------------------------------------------------------===//

void SelectorScheduleDAG::describe(SchedUnit &Unit, const SchedNode &Node) const {
  const MachineInstr &MI = *Node.MI;
  Unit.IsTexture = Node.IsTexture;
  Unit.IsLoadStore = Node.IsLoadStore;
  Unit.IsStore = Node.IsStore;
  Unit.IsGlobalLoad = Node.IsGlobalLoad;
  Unit.IsEFU = Node.IsEFU;
  Unit.IsMovOrALU = Node.IsMovOrALU;
  Unit.WritesPredicate = Node.WritesPredicate;
  Unit.isScheduleHigh = Unit.BeforeKill = Node.IsKill;
  Unit.SyProducer = Node.IsTexture || Node.IsGlobalLoad ||
                    (Node.IsStore && !Mode.Unified && ZGPUInstrInfo::isNonLocalMemoryAccess(&MI));
  // Units that run beside the ALUs take no time of the wave.
  const bool RunsBeside = Node.IsTexture || Node.IsLoadStore || Node.IsEFU;
  Unit.Latency = RunsBeside && (IsPostRA || Mode.ScenarioEnabled) ? 0 : Node.Latency;
  Unit.IsMove = MI.isCopy() || ZGPUInstrInfo::isMovInstruction(MI);
  Unit.IsInterpolation = ZGPUInstrInfo::isInterpolationInstr(MI);
  Unit.IsSubgroupArith = ZGPUInstrInfo::isSubgroupArithPseudo(MI);
  Unit.IsTreeTraversal = LDSTInstrInfo::isTTUInstruction(MI);
  Unit.WritesA0 = ZGPUInstrInfo::isMoveToAddrReg(MI);
  Unit.ReadsA0 = !Unit.WritesA0 && !ZGPUInstrInfo::isMoveToA1(MI) &&
                 (ZGPUInstrInfo::isRelativeAddressing(MI) || ZGPUInstrInfo::isMOVS(MI) ||
                  ZGPUInstrInfo::isInsert(MI));
  Unit.NumDefRegs = Unit.NumRegDefsLeft = countDefRegs(MI);
  if (Mode.ComponentWeights)
    Unit.RegWeight = Unit.IsTexture || Unit.NumDefRegs != 1 ? 4 : 2;
  if (!Unit.IsTexture)
    return;

  const MachineOperand *Texture = ZGPUInstrInfo::getTexIDOperand(MI);
  if (Texture && Texture->isImm())
    Unit.TexId = Texture->getImm();
  else if (Texture && Texture->isReg())
    Unit.TexId = Texture->getReg() & INT_MAX;
  if (TEXInstrInfo::isA1Form(MI)) {
    const unsigned FromEnd = TEXInstrInfo::isPredicated(MI) ? 3 : 2;
    const MachineOperand &A1 = MI.getOperand(MI.getNumExplicitOperands() - FromEnd);
    Unit.A1Value = A1.isImm() ? A1.getImm() : Unknown;
  }
  const int Offset = ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode())
                         ? TEXInstrInfo::getISamImmOffsetOpIdx(MI.getOpcode())
                         : -1;
  if (Offset >= 0 && MI.getOperand(Offset).isImm()) {
    Unit.ImmOffset = MI.getOperand(Offset).getImm();
    ZGPUOpdSet Coordinates;
    ZGPUInstrInfo::getSrcOpdSet(Coordinates, MI, 0);
    if (Coordinates.isRegisters())
      Unit.OffsetBaseReg = Coordinates.getRegister(0) & INT_MAX;
  }
}

unsigned SelectorScheduleDAG::countDefRegs(const MachineInstr &MI) const {
  return count_if(MI.defs(), [&](const MachineOperand &Op) {
    return Op.getReg().isVirtual() &&
           !ZGPURegisterInfo::isConstRegisterClass(MRI.getRegClass(Op.getReg()));
  });
}

void SelectorScheduleDAG::count(const SchedUnit &Unit) {
  const MachineInstr &MI = *Unit.getInstr();
  ++Stats.NumClassified;
  Stats.SumLatency += Unit.Latency;
  Stats.SumRegDefs += Unit.NumRegDefsLeft;
  Stats.NumLongSync += Unit.SyProducer;
  Mode.HasLongSync |= Unit.SyProducer;
  if (Unit.isLongSync(Mode.GlobalLoadsLongSync)) {
    Stats.TexWeight += Unit.RegWeight;
    ++Stats.NumTexNodes;
    ++Stats.TexNodesSeen;
    Stats.NumLoadStores += Mode.Unified && Unit.IsGlobalLoad;
  } else if (Unit.IsLoadStore) {
    ++Stats.NumLoadStores;
    Stats.NumLocalLoadStores += !Unit.IsStore && !Unit.IsGlobalLoad;
  } else {
    Stats.NumEFU += Unit.IsEFU;
  }
  Stats.NumStores += Unit.IsStore;
  Stats.NumCombine34 += FakeInstrInfo::getCOMBINESize(MI) >= 3;
  StoresSeen += Unit.IsStore;
  Stats.NumInterp += Unit.IsInterpolation;
  Stats.HasTreeTraversal |= Unit.IsTreeTraversal;
  Stats.HasIMGhof |= MI.getOpcode() == ZGPU::IMGhof;
  HasRelAddr |= Unit.WritesA0 || Unit.ReadsA0;
}

//===----------------------------------------------------------------------===//
// Who waits for whom?
//===----------------------------------------------------------------------===//

/// Before register allocation: marks the units that read what comes late, and finds out how much of
/// it stands in a row.
void SelectorScheduleDAG::findConsumers() {
  std::vector<unsigned> Level(SUnits.size()); // transcendental operations from here down
  std::vector<unsigned> AtLevel(1);
  unsigned NumConsumers = 0;
  for (SchedUnit &Unit : SUnits) {
    const bool ProducesSy = Unit.isLongSync(Mode.GlobalLoadsLongSync);
    const bool ProducesSs =
        !ProducesSy && (Unit.IsEFU || (Mode.TightRegisters && Unit.IsLoadStore && !Unit.IsStore));
    if (ProducesSs) {
      const unsigned Own = ++Level[Unit.NodeNum];
      AtLevel.resize(std::max<size_t>(AtLevel.size(), Own + 1));
      ++AtLevel[Own];
    }
    if (const unsigned Own = Level[Unit.NodeNum])
      for (const SDep &Edge : Unit.Preds)
        if (!Edge.getSUnit()->isBoundaryNode())
          Level[Edge.getSUnit()->NodeNum] = std::max(Level[Edge.getSUnit()->NodeNum], Own);
    if (!ProducesSy && !ProducesSs)
      continue;
    for (const SDep &Edge : Unit.Succs) {
      if (Edge.getKind() != SDep::Data)
        continue;
      SchedUnit &Reader = getUnit(Edge);
      if (ProducesSy) {
        NumConsumers += !Reader.SyConsumer && !Reader.isBoundaryNode();
        Reader.SyConsumer = true;
        Reader.TexConsumer |= Unit.IsTexture;
      } else {
        Reader.SsConsumer = Unit.SsProducer = true;
      }
    }
  }
  Queue.PendingSyConsumers = NumConsumers;
  Stats.MaxLongLatencyPreds = *std::max_element(AtLevel.begin(), AtLevel.end());
}

//===----------------------------------------------------------------------===//
// Long-latency units that need one another
//===----------------------------------------------------------------------===//

/// Each is in the group behind that of the nearest one below that needs it. So the groups can be
/// issued one after the other, from the region's end.
void SelectorScheduleDAG::numberChains() {
  constexpr int None = -1;
  struct Nearest {
    int Access = None, Texture = None;
  };
  std::vector<Nearest> Below(SUnits.size());
  Mode.LongSyncCount = 0;
  for (SchedUnit &Unit : SUnits) {
    Nearest &Next = Below[Unit.NodeNum];
    for (const SDep &Edge : Unit.Succs) {
      if (Edge.getSUnit()->isBoundaryNode())
        continue;
      const SchedUnit &Successor = getUnit(Edge);
      const int Number = Successor.NodeNum;
      Next.Access =
          std::max(Next.Access, Successor.isLongSync(true) ? Number : Below[Number].Access);
      Next.Texture = std::max(Next.Texture, Successor.IsTexture ? Number : Below[Number].Texture);
    }
    if (!Unit.isLongSync(true))
      continue;
    ++Mode.LongSyncCount;
    Stats.NumGroups = std::max(Stats.NumGroups, 1u);
    if (Unit.isScheduleHigh && Unit.isLongSync(Mode.GlobalLoadsLongSync)) {
      ++Stats.NumHighLongSync;
      Stats.HighLongSyncWeight += Unit.RegWeight;
    }
    if (Unit.IsTexture && Next.Texture != None) {
      SchedUnit &Reader = SUnits[Next.Texture];
      Reader.TexChainLevel = std::max(Reader.TexChainLevel, 0);
      Unit.TexChainLevel = Reader.TexChainLevel + 1;
    }
    if (Next.Access == None)
      continue;
    if (!Mode.GroupLongSyncChains) {
      Stats.NumGroups = 2;
      continue;
    }
    SchedUnit &Reader = SUnits[Next.Access];
    if (!Reader.GroupMember)
      Reader.NodeQueueId = 0;
    Reader.GroupRoot = Unit.GroupMember = true;
    Unit.NodeQueueId = Reader.NodeQueueId + 1;
    Stats.NumGroups = std::max(Stats.NumGroups, Unit.NodeQueueId + 1);
  }
}

/// Counts what the groups wait for, and says how much is issued at once.
void SelectorScheduleDAG::startGroups() {
  constexpr unsigned MostAtOnce = 15, ComponentsOfUnit = 4;
  Queue.GroupWaiting.clear();
  Queue.GroupPending.clear();
  Queue.UngroupedLongSyncWeight = 0;
  Queue.NumGroups = Stats.NumGroups;
  Queue.LongSyncSplitSize = MostAtOnce;
  if (!Mode.GroupLongSyncChains)
    return;
  if (Stats.NumGroups >= 2) {
    Queue.GroupPending.resize(Stats.NumGroups);
    for (const SchedUnit &Unit : SUnits)
      if (Unit.isCommutable)
        continue;
      else if (Unit.GroupRoot || Unit.GroupMember)
        ++Queue.GroupPending[Unit.NodeQueueId];
      else if (Unit.isLongSync(Mode.GlobalLoadsLongSync))
        Queue.UngroupedLongSyncWeight += Unit.RegWeight;
    Queue.GroupWaiting = Queue.GroupPending;
  }
  const unsigned Accesses = Stats.NumLongSync;
  Queue.NumGroups = std::max(Queue.NumGroups, 1u);
  if (!Mode.SplitLongSync && Queue.NumGroups == 1 && Accesses > MostAtOnce)
    Queue.NumGroups = (Accesses + MostAtOnce - 1) / MostAtOnce;
  Queue.LongSyncSplitSize = (Accesses + Queue.NumGroups - 1) / Queue.NumGroups;
  if (Mode.ComponentWeights)
    Queue.LongSyncSplitSize *= ComponentsOfUnit;
}

/// Behind register allocation: a unit's colour in a window names the next unit of that kind that it
/// leads to.
void SelectorScheduleDAG::colourWindows() {
  Queue.SyConsumerSet.clear();
  Queue.SsConsumerSet.clear();
  Queue.ReachMemo.clear();
  for (unsigned Window = 0; Window != NumSyncWindows; ++Window) {
    Queue.SyncColourCounts[Window].clear();
    Queue.SyncColours[Window].assign(SUnits.size(), 0);
  }
  unsigned LastA0Reader = 0; // of the value of a0 that is read here
  for (SchedUnit &Unit : SUnits) {
    const bool BelongsTo[] = {Unit.SyProducer, Unit.SsProducer,
                              ZGPUInstrInfo::isKill(*Unit.getInstr()), Unit.IsInterpolation,
                              Unit.WritesA0 || Unit.ReadsA0};
    for (unsigned Window = 0; Window != NumSyncWindows; ++Window) {
      std::vector<unsigned> &Colours = Queue.SyncColours[Window];
      unsigned &Colour = Colours[Unit.NodeNum];
      if (BelongsTo[Window])
        Colour = Unit.NodeNum + 1;
      else
        for (const SDep &Edge : Unit.Succs)
          if (!Edge.getSUnit()->isBoundaryNode())
            Colour = std::max(Colour, Colours[Edge.getSUnit()->NodeNum]);
    }
    if (Unit.WritesA0)
      Queue.SyncColours[A0Window][Unit.NodeNum] = std::exchange(LastA0Reader, 0);
    else if (Unit.ReadsA0 && !LastA0Reader)
      LastA0Reader = Unit.NodeNum + 1;
  }
}

} // namespace zgpu
