/*
 * Finds instructions behind a hotspot of register pressure that leave fewer registers alive there
 * when they run above it, and moves them up. The constructor collects the candidates, then the
 * values that they read and define. From these, clusterize chooses what should rise, joins what
 * depends on each other and sums up the registers saved, and raise looks for the place of one
 * cluster. Numbers, Dependences, Values and RisingStores all refer to positions in Instrs, so its
 * order must not change once it is filled.
 */
#include "Backend/Scheduling/UpwardMotion.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Scheduling/Speculation.h"
#include "Backend/Scheduling/ZGPUScheduleDAG.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

enum CodeMotionStrategy { GreedyNoCostBenefit, ClusterCostBenefit };
// For clusterize, the greedy strategy means one single cluster of all stores that can rise and
// what they need. ClusterPrune isn't asked then.
static cl::opt<CodeMotionStrategy> GlobalCodeMotion(
    "global-code-motion", cl::desc("choose code motion strategy"), cl::init(ClusterCostBenefit),
    cl::values(clEnumVal(GreedyNoCostBenefit,
                         "Code motion for every root instruction without benefit analysis"),
               clEnumVal(ClusterCostBenefit,
                         "Code motion in instruction cluster granularity if beneficial")),
    cl::Hidden);

enum ClusterizeStrategy { Greedy, Congruent };
static cl::opt<ClusterizeStrategy>
    Clusterize("clusterize", cl::desc("choose clusterize strategy"), cl::init(Congruent),
               cl::values(clEnumVal(Greedy, "Treat each root as a separate cluster"),
                          clEnumVal(Congruent, "Try to group multiple related/congruent roots into "
                                               "one cluster")),
               cl::Hidden);

enum ClusterPruneStrategy { RPSavingOnly, RPSavingWithBackouts };
static cl::opt<ClusterPruneStrategy> ClusterPrune(
    "cluster-prune", cl::desc("choose cluster pruning strategy"), cl::init(RPSavingWithBackouts),
    cl::values(clEnumVal(RPSavingOnly, "Keep or reject whole cluster based on its RP saving only"),
               clEnumVal(RPSavingWithBackouts,
                         "Attempt backing out congruent root(s) from cluster for RP saving")),
    cl::Hidden);

namespace {

/// Parts nodes in two sides, so that as little as possible leads from one to the other.
class FlowNetwork {
public:
  enum : unsigned { Above, Below, FirstFree };
  // Marks edges that no best cut may go through. That holds as long as the limited edges of some
  // cut sum up to less.
  static constexpr unsigned Unlimited = 1u << 30;

  // NumNodes has to include Above and Below; the caller's own nodes begin at FirstFree.
  explicit FlowNetwork(unsigned NumNodes) : FirstEdge(NumNodes, NoEdge) {}
  void addEdge(unsigned From, unsigned To, unsigned Capacity) {
    // The two halves are added in a row, so an edge and its way back differ only in the lowest bit
    // of their index: 6 and 7, for example. The way back has no capacity until something flows.
    addHalf(From, To, Capacity);
    addHalf(To, From, 0);
  }

  /// Returns the nodes on Above's side: the fewest, if there are several best cuts.
  BitVector cut() {
    // Looks for the shortest way with capacity left, fills it, and starts over until Below can't
    // be reached. Via holds the edge over which a node was reached.
    std::vector<unsigned> Via(FirstEdge.size()), Queue;
    for (;;) {
      BitVector Reached(FirstEdge.size());
      Reached.set(Above);
      Queue = {Above};
      for (unsigned I = 0; I != Queue.size() && !Reached.test(Below); ++I)
        for (unsigned E = FirstEdge[Queue[I]]; E != NoEdge; E = Edges[E].Next)
          if (Edges[E].Capacity && !Reached.test(Edges[E].To)) {
            Reached.set(Edges[E].To);
            Via[Edges[E].To] = E;
            Queue.push_back(Edges[E].To);
          }
      // No way is left, so the edges that lead out of Reached are full, and they are the cut.
      if (!Reached.test(Below))
        return Reached;
      unsigned Narrowest = Unlimited;
      // The way is followed from its end; the partner of an edge leads to the node that the edge
      // comes from.
      for (unsigned Node = Below; Node != Above; Node = Edges[Via[Node] ^ 1].To)
        Narrowest = std::min(Narrowest, Edges[Via[Node]].Capacity);
      // A way with capacities 4 and 2 lets 2 through, which leaves 2 and 0. The partners gain 2
      // each, so a later way can take back what this one chose.
      for (unsigned Node = Below; Node != Above; Node = Edges[Via[Node] ^ 1].To) {
        Edges[Via[Node]].Capacity -= Narrowest;
        Edges[Via[Node] ^ 1].Capacity += Narrowest;
      }
    }
  }

private:
  static constexpr unsigned NoEdge = ~0u;
  struct Edge {
    // Next links the edges that leave the same node, ending with NoEdge.
    unsigned To, Next, Capacity;
  };
  void addHalf(unsigned From, unsigned To, unsigned Capacity) {
    Edges.push_back({To, FirstEdge[From], Capacity});
    FirstEdge[From] = Edges.size() - 1;
  }
  std::vector<unsigned> FirstEdge;
  std::vector<Edge> Edges; ///< each is followed by the one back
};

} // namespace

UpwardMotion::UpwardMotion(const EvacuationHotspot &Hotspot, EvacuationMoves &Moves)
    : Hotspot(Hotspot), Moves(Moves),
      UnaliasedBuffers(
          getUnaliasedBuffers(*Hotspot.getMBB().getParent()->getFunction().getParent())) {
  // The values are looked up by the numbers of the instructions, so these have to be collected
  // first.
  collectInstrs();
  collectValues();
}

//===----------------------------------------------------------------------===//
// What can rise
//===----------------------------------------------------------------------===//

void UpwardMotion::collectInstrs() {
  constexpr unsigned MostInstrs = 1000;
  // The rest of the function in its order, without going round a loop.
  ReversePostOrderTraversal<MachineFunction *> Order(Hotspot.getMBB().getParent());
  for (MachineBasicBlock *MBB : Order) {
    if (!Hotspot.isReachable(*MBB))
      continue;
    const bool IsHot = MBB == &Hotspot.getMBB();
    for (MachineInstr &MI :
         make_range(IsHot ? Hotspot.getFirst().getIterator() : MBB->begin(), MBB->end())) {
      // Whatever lies behind the limit has no number, and collectValues treats it as a reader that
      // stays below.
      if (Instrs.size() == MostInstrs)
        return;
      if (canRise(MI)) {
        // For a store, canRise has already entered dependences under Instrs.size(), so the
        // instruction must get exactly this number.
        Numbers[&MI] = Instrs.size();
        Instrs.push_back(&MI);
      } else if (IsHot) {
        // Only what stays in place can stand in the way. Stores that rise are compared with each
        // other in canRise.
        noteAccess(MI);
      }
    }
    IsBlocked = true; // memory is written where the program says so
  }
}

/// Remembers what stores can't pass.
void UpwardMotion::noteAccess(MachineInstr &MI) {
  constexpr unsigned MostCompared = 16;
  const auto Class = ZGPUInstrInfo::getInstrClass(MI);
  const bool IsMemory =
      Class == ZGPU::ZIC_LDST && (ZGPUInstrInfo::getAddressSpace(MI) == GlobalAddress ||
                                  ZGPUInstrInfo::getAddressSpace(MI) == GenericAddress);
  if (IsMemory || TEXInstrInfo::isISAMInst(MI))
    Accesses.push_back(&MI);
  // Once set, this stays set: no later store rises past a branch, a sync, a call or the
  // seventeenth access.
  IsBlocked |= Class == ZGPU::ZIC_FLOW || Class == ZGPU::ZIC_SYNC || MI.isCall() ||
               Accesses.size() > MostCompared;
}

// Besides stores, only speculatable instructions with a single result in a general register can
// rise. Each virtual source must come from above the hotspot or from an instruction already
// numbered, so whole chains can rise, and a definition has a lower number than its readers.
bool UpwardMotion::canRise(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = Hotspot.MRI;
  if (Moves.hasMoved(MI) || MI.isPHI() || MI.isBundled() || MI.isTerminator())
    return false;
  const bool IsStore = LDSTInstrInfo::isSTIB(MI);
  if (IsStore ? !canStoreRise(MI)
              : MI.getNumDefs() != 1 || !isSpeculatable(MI, MRI) || isInitialOrSymbolMove(MI) ||
                    !Hotspot.isGPR(MI.getOperand(0).getReg()))
    return false;
  const bool HasSources = all_of(MI.uses(), [&](const MachineOperand &Op) {
    if (!Op.isReg() || !Op.getReg().isVirtual())
      return true;
    const MachineInstr *Def = MRI.getVRegDef(Op.getReg());
    return Def && (Numbers.count(Def) || Hotspot.isAbove(*Def));
  });
  if (HasSources && IsStore) {
    // Two stores that may reach the same place keep their order: the later one can't rise without
    // the earlier.
    for (unsigned Store : RisingStores)
      if (!isElsewhere(*Instrs[Store], MI))
        Dependences.push_back({Instrs.size(), Store});
    RisingStores.push_back(Instrs.size());
  }
  return HasSources;
}

/// Do two accesses reach different buffers? Two numbers can stand for the same memory, unless the
/// program says otherwise.
bool UpwardMotion::isElsewhere(const MachineInstr &A, const MachineInstr &B) const {
  auto IsUnaliased = [this](const MachineInstr &MI) {
    const Optional<BufferPlace> Buffer = SchedGraphBuilder::getBuffer(MI);
    return Buffer && is_contained(UnaliasedBuffers, *Buffer);
  };
  // One unaliased buffer is enough, since nothing else shares its memory, but the accesses must
  // also be independent by themselves.
  return ZGPUInstrInfo::getLocalMemoryDependence(A, B) == ZGPUInstrInfo::Independent &&
         (IsUnaliased(A) || IsUnaliased(B));
}

/// A store may pass what can't touch the same place, in its own block.
bool UpwardMotion::canStoreRise(const MachineInstr &MI) {
  constexpr unsigned MostStores = 64; // each is compared with all others
  if (IsBlocked || RisingStores.size() == MostStores || MI.getNumDefs())
    return false;
  // Another physical register might be written between the hotspot and the store, so only
  // constants and the null register are allowed.
  auto IsFree = [](const MachineOperand &Op) {
    return !Op.isReg() || !Op.getReg().isPhysical() || ZGPU::isConstReg(Op.getReg()) ||
           ZGPURegisterInfo::isNullRegister(Op.getReg());
  };
  return all_of(MI.operands(), IsFree) &&
         all_of(Accesses, [&](const MachineInstr *Access) { return isElsewhere(*Access, MI); });
}

void UpwardMotion::collectValues() {
  const MachineRegisterInfo &MRI = Hotspot.MRI;
  // Def is None for a value that comes from above the hotspot.
  auto Add = [&](Register Reg, unsigned Def) {
    Value V;
    V.Reg = Reg;
    V.Def = Def;
    for (const MachineOperand &Use : MRI.use_nodbg_operands(Reg)) {
      const auto Reader = Numbers.find(Use.getParent());
      // A reader without a number stays where it is. For a result of a candidate this means that
      // it is needed below; for a value from above, the hotspot decides whether the use matters.
      if (Reader == Numbers.end())
        V.IsNeeded |= Def != None || Hotspot.isNeededFor(Use);
      else if (!is_contained(V.Readers, Reader->second))
        V.Readers.push_back(Reader->second);
    }
    // A value that nobody reads below costs the same whatever rises, so it is left out.
    if (!V.Readers.empty() || V.IsNeeded)
      Values.push_back(std::move(V));
  };
  for (unsigned Index : Hotspot.getLive()) {
    const Register Reg = Register::index2VirtReg(Index);
    const MachineInstr *Def = MRI.getVRegDef(Reg);
    if (Hotspot.isGPR(Reg) && Def && Hotspot.isAbove(*Def))
      Add(Reg, None);
  }
  for (unsigned I = 0; I != Instrs.size(); ++I) {
    if (Instrs[I]->getNumDefs())
      Add(Instrs[I]->getOperand(0).getReg(), I);
    for (const MachineOperand &Op : Instrs[I]->uses())
      if (Op.isReg() && Op.getReg().isVirtual())
        if (const auto Def = Numbers.find(MRI.getVRegDef(Op.getReg())); Def != Numbers.end())
          Dependences.push_back({I, Def->second});
  }
}

//===----------------------------------------------------------------------===//
// What should rise
//===----------------------------------------------------------------------===//

/// A value costs its registers where it leads from above the hotspot to below it. So the smallest
/// cut says which instructions belong above.
BitVector UpwardMotion::chooseFewestRegisters() const {
  // The instructions come behind the two fixed nodes, then the values: with 3 instructions, the
  // first value is node 5.
  const unsigned FirstValue = FlowNetwork::FirstFree + Instrs.size();
  FlowNetwork Network(FirstValue + Values.size());
  auto NodeOf = [](unsigned Instr) { return FlowNetwork::FirstFree + Instr; };
  // Leads from the reader to what it needs, so a cut can't put the reader above and its source
  // below.
  for (auto [Instr, Other] : Dependences)
    Network.addEdge(NodeOf(Instr), NodeOf(Other), FlowNetwork::Unlimited);
  for (unsigned I = 0; I != Values.size(); ++I) {
    const Value &V = Values[I];
    // Such a value is alive at the hotspot in any case, and no cut could save it.
    if (V.IsNeeded && V.Def == None)
      continue;
    const unsigned Def = V.Def == None ? unsigned(FlowNetwork::Above) : NodeOf(V.Def);
    const unsigned Node = V.IsNeeded ? unsigned(FlowNetwork::Below) : FirstValue + I;
    // The weight is paid once, however many readers stay below. If an instruction reads two values
    // of weight 2 and its result of weight 2 is needed, the cut costs 4 while it stays and 2 when
    // it rises. At equal cost it stays, because the smallest side is taken.
    Network.addEdge(Def, Node, Hotspot.getWeight(V.Reg));
    if (!V.IsNeeded)
      for (unsigned Reader : V.Readers)
        Network.addEdge(Node, NodeOf(Reader), FlowNetwork::Unlimited);
  }
  const BitVector AllAbove = Network.cut();
  BitVector Chosen(Instrs.size());
  for (unsigned I = 0; I != Instrs.size(); ++I)
    if (AllAbove.test(NodeOf(I)))
      Chosen.set(I);
  return Chosen;
}

/// All image stores, with what they need.
BitVector UpwardMotion::chooseImageStores() const {
  BitVector Chosen(Instrs.size());
  for (unsigned Store : RisingStores)
    Chosen.set(Store);
  std::vector<SmallVector<unsigned, 4>> Needed(Instrs.size());
  for (auto [Instr, Other] : Dependences)
    Needed[Instr].push_back(Other);
  // Dependences lead from higher numbers to lower ones, so one pass downwards finds everything
  // that is needed, however long the chain.
  for (unsigned I = Instrs.size(); I--;)
    if (Chosen.test(I))
      for (unsigned Other : Needed[I])
        Chosen.set(Other);
  return Chosen;
}

std::vector<EvacuationCluster> UpwardMotion::clusterize() const {
  const bool IsGreedy = GlobalCodeMotion == GreedyNoCostBenefit;
  const BitVector Chosen = IsGreedy                       ? chooseImageStores()
                           : ClusterPrune == RPSavingOnly ? BitVector(Instrs.size(), true)
                                                          : chooseFewestRegisters();
  if (Chosen.none())
    return {};
  EquivalenceClasses<unsigned> Related;
  // Joined with itself, an instruction starts as a cluster of its own; the greedy strategy joins
  // it to the first one chosen.
  for (unsigned I : Chosen.set_bits())
    Related.unionSets(IsGreedy ? Chosen.find_first() : I, I);
  for (auto [Instr, Other] : Dependences)
    if (Chosen.test(Instr))
      Related.unionSets(Instr, Other);

  // What each instruction saves by itself doesn't matter, only the sum over its cluster.
  std::vector<std::pair<unsigned, int>> Savings;
  for (const Value &V : Values) {
    // Does anyone below the hotspot still read the value after the chosen instructions have risen?
    const bool LivesOn =
        V.IsNeeded || any_of(V.Readers, [&](unsigned Reader) { return !Chosen.test(Reader); });
    // A result that now crosses the hotspot costs registers. A cluster that ends two values of
    // weight 2 and leaves one such result saves 4 - 2 = 2.
    if (V.Def != None && Chosen.test(V.Def) && LivesOn)
      Savings.push_back({V.Def, -Hotspot.getWeight(V.Reg)});
    // A value from above is saved only when all its readers rise.
    if (V.Def != None || LivesOn)
      continue;
    if (Clusterize == Greedy && any_of(V.Readers, [&](unsigned Reader) {
          return !Related.isEquivalent(V.Readers.front(), Reader);
        }))
      continue; // none of the clusters saves it alone
    // The value ends only if all its readers rise together, so they become one cluster. There is
    // at least one, because collectValues drops values that are neither read nor needed.
    for (unsigned Reader : V.Readers)
      Related.unionSets(V.Readers.front(), Reader);
    Savings.push_back({V.Readers.front(), Hotspot.getWeight(V.Reg)});
  }
  MapVector<unsigned, EvacuationCluster> Clusters;
  // Instructions are added by rising number, so within a cluster definitions come before their
  // readers.
  for (unsigned I : Chosen.set_bits())
    Clusters[Related.getLeaderValue(I)].Instrs.push_back(Instrs[I]);
  // Each union may change the leader, so the sums are made only after the last one.
  for (auto [Instr, Saving] : Savings)
    Clusters[Related.getLeaderValue(Instr)].Saving += Saving;
  return takeWorthwhile(std::move(Clusters));
}

//===----------------------------------------------------------------------===//
// Where it goes
//===----------------------------------------------------------------------===//

/// The latest of the instructions above the hotspot that the cluster reads from. All of them come
/// before the hotspot on every way, so they have an order.
MachineInstr *UpwardMotion::findTraceDef(const EvacuationCluster &Cluster) const {
  MachineInstr *Latest = nullptr;
  for (const MachineInstr *MI : Cluster.Instrs)
    for (const MachineOperand &Op : MI->uses()) {
      if (!Op.isReg() || !Op.getReg().isVirtual())
        continue;
      MachineInstr *Def = Hotspot.MRI.getVRegDef(Op.getReg());
      // A source with a number rises within the same cluster, so it doesn't limit the place.
      if (Numbers.count(Def))
        continue;
      // Within a block the place decides; between blocks, the later one is the one that the other
      // dominates.
      if (!Latest || (Def->getParent() == Latest->getParent()
                          ? Moves.getPlace(*Def) > Moves.getPlace(*Latest)
                          : Hotspot.DomTree.dominates(Latest->getParent(), Def->getParent())))
        Latest = Def;
    }
  return Latest;
}

bool UpwardMotion::raise(const EvacuationCluster &Cluster) {
  const bool HasStore =
      any_of(Cluster.Instrs, [](const MachineInstr *MI) { return LDSTInstrInfo::isSTIB(*MI); });
  MachineInstr *TraceDef = findTraceDef(Cluster);
  // Without a source from above there is nothing to go by, and behind a terminator nothing can be
  // placed.
  if (!TraceDef || TraceDef->isTerminator())
    return false;
  // A cluster with a store goes only up to the hotspot, the others to right behind their latest
  // source, maybe in an earlier block.
  MachineBasicBlock &MBB = HasStore ? Hotspot.getMBB() : *TraceDef->getParent();
  if (MBB.isEHPad() || MBB.hasAddressTaken())
    return false;
  // What one of them reads may be computed on a way that others aren't reached by alone.
  if (any_of(Cluster.Instrs, [&](const MachineInstr *MI) {
        return !Hotspot.DomTree.dominates(&MBB, MI->getParent());
      }))
    return false;
  // Stores pass only what has been looked at.
  auto Where = HasStore ? Hotspot.getFirst().getIterator() : std::next(TraceDef->getIterator());
  const MachineInstr *Prologue = ZGPUScheduleDAG::findLastOfPrologue(MBB);
  // If the place is already behind the prologue, there is nothing of it to step over. At the
  // block's end there is no instruction whose place could be asked.
  if (Prologue && Where != MBB.end() && Moves.getPlace(*Where) > Moves.getPlace(*Prologue))
    Prologue = nullptr;
  // The first ones may stand there already, with what follows them.
  auto Rising = Cluster.Instrs.begin();
  for (; Where != MBB.end(); ++Where) {
    // Steps over the rest of the prologue, over members of the cluster that stand here in order,
    // and over instructions that must stay behind the one before them.
    const bool Stays = Rising != Cluster.Instrs.end() && *Rising == &*Where;
    if (!Prologue && !Stays && !SchedGraphBuilder::followsAnother(*Where))
      break;
    Rising += Stays;
    if (&*Where == Prologue)
      Prologue = nullptr;
  }
  // All of them stand there already, so nothing would change.
  if (Rising == Cluster.Instrs.end())
    return false;
  for (MachineInstr *MI : make_range(Rising, Cluster.Instrs.end())) {
    const MachineBasicBlock &From = *MI->getParent();
    // The last argument is true when the program can go from MBB to its end without passing From.
    if (!Moves.checkAntiLICM(From, MBB, !Hotspot.PostDomTree.dominates(&From, &MBB)))
      return false;
    Moves.raise(*MI, MBB, Where);
  }
  return true;
}

} // namespace zgpu
