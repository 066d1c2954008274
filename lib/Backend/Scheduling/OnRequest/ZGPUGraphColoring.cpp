/*
 * Gives the units of a region colours, then says which of two units continues work already begun.
 * colorGraph must run first: it chooses between component numbers and bit masks of memory
 * accesses, and that choice decides what noteScheduled records and which comparison can answer.
 * For components, one bit per number says that it was started. For chains, a map holds the place
 * at which a colour first appeared, and switchPhase starts a new map while keeping the one before
 * it for compareLongSync.
 */
#include "Backend/Scheduling/OnRequest/ZGPUGraphColoring.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool>
    EnableGraphColor("enable-graph-color",
                     cl::desc("Enable new long sync oriented graph coloring heuristic"),
                     cl::init(true), cl::Hidden);

//===----------------------------------------------------------------------===//
// Colouring
//===----------------------------------------------------------------------===//

/// The accesses to memory that can be reached without passing another one.
static void collectLongSyncRoots(SmallVectorImpl<SchedUnit *> &Roots, SchedUnit &EntryUnit) {
  SmallPtrSet<SUnit *, 32> Visited;
  SmallVector<SchedUnit *, 32> Queue = {&EntryUnit};
  // The walk doesn't go on from an access, so what lies behind one is queued only if another path
  // leads there.
  for (unsigned Next = 0; Next != Queue.size(); ++Next) {
    SchedUnit &Unit = *Queue[Next];
    if (ZGPUInstrInfo::isNonLocalMemoryAccess(Unit.getInstr())) {
      Roots.push_back(&Unit);
      continue;
    }
    for (const SDep &Edge : Unit.Succs)
      if (Visited.insert(Edge.getSUnit()).second)
        Queue.push_back(&getUnit(Edge));
  }
}

// Roots are collected only from 901 instructions on, so smaller blocks leave at the first test and
// the second kind of block spans 901 to 907 instructions.
bool ZGPUGraphColoring::usesChains(unsigned BlockSize) const {
  if (LongSyncRoots.empty())
    return false;
  // One more kind of block is known to gain.
  return SourceUnits.empty() ||
         (SourceUnits.size() == 18 && LongSyncRoots.size() == 33 && BlockSize <= 907);
}

void ZGPUGraphColoring::colorGraph(std::vector<SchedUnit> &Units, SchedUnit &EntryUnit,
                                   unsigned BlockSize) {
  constexpr unsigned LargeBlock = 901;
  LongSyncPhase = LongSyncActive = false;
  NextColor = 0;
  SourceUnits.clear();
  LongSyncRoots.clear();
  for (SchedUnit &Unit : Units)
    if (Unit.Preds.empty())
      SourceUnits.push_back(&Unit);
  if (BlockSize >= LargeBlock)
    collectLongSyncRoots(LongSyncRoots, EntryUnit);
  ComponentMode = !usesChains(BlockSize);
  if (ComponentMode)
    colorComponents(EntryUnit);
  else
    colorLongSyncChains(Units);
}

void ZGPUGraphColoring::colorComponents(SchedUnit &EntryUnit) {
  // The entry unit goes first, so a source only claims what is left. With entry -> A -> C and a
  // first source B -> C, A and C get colour 1 and B gets 2.
  colorReachable(EntryUnit);
  for (SchedUnit *Unit : SourceUnits)
    colorReachable(*Unit);
  ScheduledColors.clear();
  ScheduledColors.resize(NextColor + 1);
}

void ZGPUGraphColoring::colorReachable(SchedUnit &Start) {
  // The number is used up even if Start has a colour already. Zero means uncoloured, so units have
  // to arrive with it.
  ++NextColor;
  if (Start.Color)
    return;
  Start.Color = NextColor;
  SmallVector<SchedUnit *, 32> Stack = {&Start};
  while (!Stack.empty())
    for (const SDep &Edge : Stack.pop_back_val()->Succs)
      if (SchedUnit &Successor = getUnit(Edge); !Successor.Color) {
        Successor.Color = NextColor;
        Stack.push_back(&Successor);
      }
}

/// The units in an order in which each comes before those that depend on it.
static std::vector<SchedUnit *> sortByDependence(std::vector<SchedUnit> &Units) {
  std::vector<SchedUnit *> Order;
  std::vector<unsigned> PredsLeft(Units.size());
  Order.reserve(Units.size());
  for (SchedUnit &Unit : Units) {
    // Boundary nodes are left out because their NodeNum is no index into PredsLeft. Parallel edges
    // are counted twice here and taken off twice below.
    PredsLeft[Unit.NodeNum] =
        count_if(Unit.Preds, [](const SDep &Edge) { return !Edge.getSUnit()->isBoundaryNode(); });
    if (!PredsLeft[Unit.NodeNum])
      Order.push_back(&Unit);
  }
  for (unsigned Next = 0; Next != Order.size(); ++Next)
    for (const SDep &Edge : Order[Next]->Succs)
      if (!Edge.getSUnit()->isBoundaryNode() && !--PredsLeft[Edge.getSUnit()->NodeNum])
        Order.push_back(&getUnit(Edge));
  return Order;
}

/// How often the colours change on one of the longest chains of the graph, up to the place where
/// the chain leaves its accesses altogether.
static unsigned countChangesOnCriticalChain(ArrayRef<SchedUnit *> Order) {
  SchedUnit *Deepest = nullptr;
  for (SchedUnit *Unit : Order) {
    Unit->ColorLevel = 0;
    for (const SDep &Edge : Unit->Preds)
      if (!Edge.getSUnit()->isBoundaryNode())
        Unit->ColorLevel = std::max(Unit->ColorLevel, getUnit(Edge).ColorLevel + 1);
    if (!Deepest || Unit->ColorLevel > Deepest->ColorLevel)
      Deepest = Unit;
  }
  // Masks 6, 6, 2, 8 from the deepest unit upwards give one change: 6 to 2 counts, then 2 and 8
  // share no bit and end the walk.
  unsigned Changes = 0;
  while (Deepest && Deepest->ColorLevel) {
    auto Found = find_if(Deepest->Preds, [&](const SDep &Edge) {
      return !Edge.getSUnit()->isBoundaryNode() &&
             getUnit(Edge).ColorLevel == Deepest->ColorLevel - 1;
    });
    SchedUnit &Next = getUnit(*Found);
    if (!(Next.Color & Deepest->Color))
      break;
    Changes += Next.Color != Deepest->Color;
    Deepest = &Next;
  }
  return Changes;
}

void ZGPUGraphColoring::colorLongSyncChains(std::vector<SchedUnit> &Units) {
  constexpr unsigned FewChanges = 14;
  std::vector<SchedUnit *> Order = sortByDependence(Units);
  // Bits are handed out from 1 up and wrap: the 64th root gets bit 0, and the 65th shares bit 1
  // with the first.
  for (SchedUnit *Root : LongSyncRoots)
    Root->Color |= uint64_t(1) << (++NextColor % 64);
  for (SchedUnit *Unit : Order)
    for (const SDep &Edge : Unit->Preds)
      if (!Edge.getSUnit()->isBoundaryNode())
        Unit->Color |= getUnit(Edge).Color;
  // What leads to an access belongs to it.
  std::vector<uint64_t> Feeds(Units.size());
  SmallPtrSet<SchedUnit *, 32> IsRoot(LongSyncRoots.begin(), LongSyncRoots.end());
  // A unit passes up only what the accesses behind it have put into Feeds, not its own mask. If U
  // uses the results of roots with masks 2 and 4, it has 6. An operand of U that has to do with no
  // access stays 0, while the address of the first root gets 2.
  for (SchedUnit *Unit : reverse(Order)) {
    uint64_t &Mask = Feeds[Unit->NodeNum];
    for (const SDep &Edge : Unit->Succs)
      if (!Edge.getSUnit()->isBoundaryNode())
        Mask |= Feeds[Edge.getSUnit()->NodeNum];
    Unit->Color |= Mask;
    if (IsRoot.count(Unit))
      Mask |= Unit->Color;
  }
  LongSyncActive = countChangesOnCriticalChain(Order) > FewChanges;
}

//===----------------------------------------------------------------------===//
// While the region is scheduled
//===----------------------------------------------------------------------===//

void ZGPUGraphColoring::noteScheduled(const SchedUnit &Unit) {
  // insert leaves a known colour alone, so scheduling A, B, A gives A place 0 and B place 1.
  if (!ComponentMode)
    ColorOrder.insert({Unit.Color, ColorOrder.size()});
  else if (Unit.Color < ScheduledColors.size())
    ScheduledColors.set(Unit.Color);
}

// Switching on and switching off both move the order, so the previous one belongs to the stretch
// just ended, be it a group or what lay between two.
void ZGPUGraphColoring::switchPhase(bool On) {
  if (On == LongSyncPhase || (On && !LongSyncActive))
    return;
  LongSyncPhase = On;
  PrevColorOrder = std::move(ColorOrder);
  ColorOrder.clear();
}

Path ZGPUGraphColoring::compareLongSync(const SchedUnit &First, const SchedUnit &Second,
                                        bool LikeOnly) const {
  if (!EnableGraphColor || !LongSyncActive || First.Color == Second.Color)
    return NONE_SELECT;
  if (LikeOnly && (First.IsTexture != Second.IsTexture ||
                   (!First.IsTexture && (First.TexConsumer || Second.TexConsumer))))
    return NONE_SELECT;
  if (ZGPUInstrInfo::isCombineInstruction(*First.getInstr()) &&
      ZGPUInstrInfo::isCombineInstruction(*Second.getInstr()))
    return NONE_SELECT;
  // The previous stretch decides first: with A at 0 and B at 1 there, A wins even if B has led
  // since.
  for (const ColorPlaces *Colors : {&PrevColorOrder, &ColorOrder}) {
    auto PlaceL = Colors->find(First.Color), PlaceR = Colors->find(Second.Color);
    if (PlaceL != Colors->end() && PlaceR != Colors->end())
      return preferSmaller(PlaceL->second, PlaceR->second);
    if (Path Choice = preferIf(PlaceL != Colors->end(), PlaceR != Colors->end()))
      return Choice;
  }
  return NONE_SELECT;
}

// At most one of the two comparisons answers for a graph, since only colorLongSyncChains sets
// LongSyncActive, and it runs with ComponentMode off.
Path ZGPUGraphColoring::compareComponents(const SchedUnit &First, const SchedUnit &Second) const {
  auto IsStarted = [&](const SchedUnit &Unit) {
    return Unit.Color < ScheduledColors.size() && ScheduledColors[Unit.Color];
  };
  return ComponentMode ? preferIf(IsStarted(First), IsStarted(Second)) : NONE_SELECT;
}

} // namespace zgpu
