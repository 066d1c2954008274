/*
 * Finds the long-latency units of a region that don't depend on each other and turns them into
 * groups that are issued as one unit. run drives it: findIndependentNodes fills Nodes, formGroups
 * splits them by kills and then by texture and cuts the sequence into fours, and applyGroups
 * merges groups where the register pressure allows and changes the graph. Groups hold pointers
 * into Nodes, so Nodes must not grow once groups are formed. The pressures handed to run are kept
 * as members, because the decisions on merging read them.
 */
#include "Backend/Scheduling/OnRequest/ZGPUGrouping.h"
#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Scheduling/UnrollMarkers.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool>
    DisableDelayTexture("disable-delay-texture",
                        cl::desc("Disable delaying textures when grouping is done"),
                        cl::init(false), cl::Hidden);
// Switched off, this also rules out the two kinds of merge below, since mergeGroups returns before
// it looks at them.
static cl::opt<bool>
    GroupMerging("group-merging",
                 cl::desc("Enable merging texture groups together to increase group size"),
                 cl::init(true), cl::Hidden);
static cl::opt<bool> MergeLastGroup(
    "merge-last-group",
    cl::desc("Merge last two groups, if last group is smaller than default group size"),
    cl::init(true), cl::Hidden);
static cl::opt<bool> AggressiveGrouping(
    "aggressive-grouping",
    cl::desc("Aggressively merge all groups in Basic Blocks if register pressure allows"),
    cl::init(true), cl::Hidden);
static cl::opt<bool> EnableLocalityOrdering("enable-locality-ordering",
                                            cl::desc("Order SUs in a group based on locality"),
                                            cl::init(true), cl::Hidden);
static cl::opt<bool> DotLSyncDAG("dot-lsync-dag", cl::desc("dump dot file for LSync DAG"),
                                 cl::init(false), cl::Hidden);

/// Function pressure from which on a small last group is worth a merge.
constexpr unsigned SomePressure = 20;

ZGPUGrouping::ZGPUGrouping(SelectorScheduleDAG &DAG)
    : DAG(DAG), IsForeign(isForeignModule(DAG.MF.getFunction().getParent())) {
  constexpr unsigned ManyBlocks = 60;
  if (DAG.IsPostRA)
    Notes.read(*DAG.MF.getFunction().getParent());
  if (DAG.IsPostRA || IsForeign || DAG.MF.size() < ManyBlocks)
    return;
  NoGroupingForRayShader = any_of(DAG.MF, [](const MachineBasicBlock &MBB) {
    return any_of(MBB, [](const MachineInstr &MI) { return LDSTInstrInfo::isRTUInstruction(MI); });
  });
}

bool ZGPUGrouping::isTextureDelayDisabled(bool IsGrouped) {
  return IsGrouped && DisableDelayTexture;
}

//===----------------------------------------------------------------------===//
// Who can join a group
//===----------------------------------------------------------------------===//

bool ZGPUGrouping::run(unsigned BlockPressure, unsigned FunctionPressure) {
  Nodes.clear();
  Groups.clear();
  // The block is searched for markers only when it differs from that of the previous call, so
  // further regions of it reuse the answer.
  if (std::exchange(Block, DAG.BB) != DAG.BB)
    BlockHasMarkers = hasUnrollMarkers(*DAG.BB);
  BlockMaxPressure = BlockPressure;
  FunctionMaxPressure = FunctionPressure;
  // stapleSamples stands first, so it is tried even where the mode forbids groups. If it succeeds,
  // no ordinary groups are formed in the region.
  if (stapleSamples() || !DAG.Mode.EnableGrouping || !DAG.Mode.TexGrouping || DAG.Queue.InPreamble)
    return false;
  if (DotLSyncDAG)
    writePicture();
  if (NoGroupingForRayShader || DAG.losesByGroups() || !findIndependentNodes())
    return false;
  OrdersByPressure = DAG.gainsByOrderOfPressure();
  if (OrdersByPressure)
    for (LSNode &Node : Nodes)
      Node.PressureDelta = getPressureDelta(*Node.Unit);
  formGroups();
  applyGroups();
  return !Groups.empty();
}

// Registers written minus registers read, in halves and without constants. One half register
// sampled from two full coordinates gives 1 - 4 = -3. A read counts as freed even if the register
// lives on, so this is an estimate by operands and not by liveness.
int ZGPUGrouping::getPressureDelta(const SchedUnit &Unit) const {
  int Delta = 0;
  auto Add = [&](const MachineInstr &MI) {
    for (const MachineOperand &Op : MI.operands()) {
      if (!Op.isReg() || !Op.getReg().isVirtual())
        continue;
      const TargetRegisterClass *RC = DAG.MRI.getRegClass(Op.getReg());
      if (!ZGPURegisterInfo::isConstRegisterClass(RC))
        Delta +=
            (Op.isDef() ? 1 : -1) * (ZGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? 2 : 1);
    }
  };
  if (!ZGPUInstrInfo::isCombineInstruction(*Unit.getInstr()))
    Add(*Unit.getInstr());
  else
    for (const MachineInstr *MI : Unit.GroupedInstrs)
      Add(*MI);
  return Delta;
}

/// Fails when a long-latency unit depends on another one, in whatever way. Otherwise no path leads
/// from one group to another, and back.
bool ZGPUGrouping::findIndependentNodes() {
  constexpr unsigned MostKills = 64;
  struct Below {
    bool IsLongSync = false;
    uint64_t Kills = 0;
  };
  // Units are visited from the region's end upwards, so the entry of a successor is normally
  // complete when it is read. A successor with a higher number still has a blank entry;
  // HasEdgesUpwards records this, and applyGroups then checks the paths itself.
  std::vector<Below> Known(DAG.SUnits.size()); // what depends on a unit
  unsigned NumKills = 0;
  HasEdgesUpwards = false;
  for (SchedUnit &Unit : DAG.SUnits) {
    Below &B = Known[Unit.NodeNum];
    for (const SDep &Edge : Unit.Succs) {
      if (Edge.getSUnit()->isBoundaryNode())
        continue;
      HasEdgesUpwards |= Edge.getSUnit()->NodeNum > Unit.NodeNum;
      const Below &Successor = Known[Edge.getSUnit()->NodeNum];
      B.IsLongSync |= Successor.IsLongSync;
      // Any kind of edge makes one long-latency unit depend on another, but only data leads to a
      // kill.
      if (Edge.getKind() == SDep::Data)
        B.Kills |= Successor.Kills;
    }
    if (Unit.getInstr()->getOpcode() == ZGPU::KILLFIBER)
      B.Kills |= uint64_t(1) << (NumKills++ % MostKills);
    if (!Unit.isLongSync(DAG.Mode.GlobalLoadsLongSync))
      continue;
    if (B.IsLongSync)
      return false;
    B.IsLongSync = true;
    Nodes.push_back({&Unit, B.Kills});
  }
  // A single unit has nothing to join. Beyond 64 kills the bits wrap and two kills would share
  // one, so equal masks would no longer prove equal kills.
  return Nodes.size() > 1 && NumKills <= MostKills;
}

//===----------------------------------------------------------------------===//
// Who comes next to whom
//===----------------------------------------------------------------------===//

void ZGPUGrouping::formGroups() {
  MapVector<uint64_t, SmallVector<LSNode *, 8>> ByKills;
  // The test is true for the two highest masks, ~0 and ~0 - 1, which DenseMap reserves as keys for
  // empty and erased entries. They are filed under 0, while the node keeps its real mask for
  // haveSameKills.
  for (LSNode &Node : Nodes)
    ByKills[~Node.Kills >> 1 == 0 ? 0 : Node.Kills].push_back(&Node); // DenseMap has its own ~0
  for (auto &Entry : ByKills)
    formGroupsOfSet(Entry.second);
}

void ZGPUGrouping::formGroupsOfSet(ArrayRef<LSNode *> Set) {
  struct SameTexture {
    SmallVector<LSNode *, 8> Members;
    unsigned ProgramOrder = ~0u;
  };
  MapVector<int, SameTexture> ByTexture;
  for (LSNode *Node : Set) {
    SameTexture &Entry = ByTexture[Node->Unit->TexId];
    Entry.Members.push_back(Node);
    Entry.ProgramOrder = std::min(Entry.ProgramOrder, Node->Unit->NodeNum);
  }
  std::vector<std::pair<int, SameTexture>> Entries = ByTexture.takeVector();
  for (auto &[TexId, Entry] : Entries) {
    if (Entry.Members.size() < 2)
      continue;
    if (EnableLocalityOrdering)
      orderByLocality(Entry.Members, TexId);
    // Textures come before other units with the same TexId. Where no addresses were compared,
    // LocalityOrder is equal and the stable sort keeps the order of Nodes.
    stable_sort(Entry.Members, [](const LSNode *A, const LSNode *B) {
      if (A->Unit->IsTexture != B->Unit->IsTexture)
        return A->Unit->IsTexture;
      return A->LocalityOrder < B->LocalityOrder;
    });
  }
  // Textures with several members go first, so that single ones fill up the groups instead of
  // splitting a set. With A read three times, B twice, and C and D once, the groups are A A A B
  // and B C D. PressureDelta is 0 unless OrdersByPressure is set; then ProgramOrder decides
  // between single ones.
  stable_sort(Entries, [](const auto &A, const auto &B) {
    bool IsSingleA = A.second.Members.size() == 1, IsSingleB = B.second.Members.size() == 1;
    if (IsSingleA != IsSingleB)
      return IsSingleB;
    if (IsSingleA && A.second.Members[0]->PressureDelta != B.second.Members[0]->PressureDelta)
      return A.second.Members[0]->PressureDelta < B.second.Members[0]->PressureDelta;
    return A.second.ProgramOrder < B.second.ProgramOrder;
  });
  Group Current;
  for (auto &[TexId, Entry] : Entries)
    for (LSNode *Node : Entry.Members) {
      Current.push_back(Node);
      if (Current.size() == GroupingSize)
        Groups.push_back(std::exchange(Current, Group()));
    }
  if (!Current.empty())
    Groups.push_back(std::move(Current));
}

//===----------------------------------------------------------------------===//
// Larger groups
//===----------------------------------------------------------------------===//

/// Do so many samples of a texture end up in one group, or nearly? Otherwise their order is lost.
bool ZGPUGrouping::staysTogether(unsigned Size) const {
  // With groups of four, 5 or 9 samples pass because just one is left over. 6 or 7 need a function
  // pressure above 20 and MergeLastGroup, or a profitable merge of all groups; 8 depends on the
  // latter alone.
  if (!GroupMerging || !getTargetFeatureFlag(ChipFlag::ZF_MERGES_SCHEDULER_GROUPS))
    return false;
  return Size <= GroupingSize || Size % GroupingSize == 1 ||
         (AggressiveGrouping && isGroupMergeProfitable()) ||
         (Size < 2 * GroupingSize && FunctionMaxPressure > SomePressure && MergeLastGroup);
}

bool ZGPUGrouping::haveSameKills(const Group &A, const Group &B) const {
  // Groups are formed from one set of kills at a time, so the first member is asked for all of
  // them. A group must not be empty.
  return A.front()->Kills == B.front()->Kills;
}

bool ZGPUGrouping::isGroupMergeProfitable() const {
  constexpr unsigned HighPressure = 31;
  const double Block = BlockMaxPressure, Function = FunctionMaxPressure;
  if (!BlockMaxPressure || !FunctionMaxPressure)
    return false;
  // At a function pressure of 40, a block at 29 passes, as 30 > 29. At 30, a block at 25 is
  // refused, as 27 >= 25, while one at 28 gets past both tests and leaves it to the number of
  // blocks.
  if (0.75 * Function > Block)
    return true;
  if (FunctionMaxPressure > HighPressure || 0.9 * Function >= Block)
    return false;
  return DAG.MF.size() > (getPreamble(DAG.MF) ? 3 : 1);
}

/// Is the last group cheap to add to the one before it?
bool ZGPUGrouping::isLastGroupMergeProfitable() const {
  constexpr unsigned LowBlockPressure = 15;
  if (IsForeign || DAG.BB != getFirstBlockAfterPreamble(DAG.MF) ||
      FunctionMaxPressure > SomePressure || BlockMaxPressure > LowBlockPressure)
    return false;
  auto ForEachReg = [](const Group &G, auto Visit) {
    for (const LSNode *Node : G)
      for (const MachineOperand &Op : Node->Unit->getInstr()->operands())
        if (Op.isReg() && Op.getReg().isVirtual())
          Visit(Op);
  };
  SmallDenseSet<unsigned> Known, Defined, Added;
  ForEachReg(Groups[Groups.size() - 2], [&](const MachineOperand &Op) {
    if (Op.isDef())
      return;
    // The source of a copy or move counts as read too, so a last group that uses the value under
    // its other name adds nothing.
    Known.insert(Op.getReg());
    const MachineInstr *Def = DAG.MRI.getVRegDef(Op.getReg());
    if (Def && (Def->isCopy() || ZGPUInstrInfo::isMovInstruction(*Def)) &&
        Def->getOperand(1).isReg() && Def->getOperand(1).getReg().isVirtual())
      Known.insert(Def->getOperand(1).getReg());
  });
  ForEachReg(Groups.back(), [&](const MachineOperand &Op) {
    if (Op.isDef())
      Defined.insert(Op.getReg());
    else if (!Known.count(Op.getReg()))
      Added.insert(Op.getReg());
  });
  // The division drops the remainder, so at least four registers must be defined for each added
  // one: 8 to 2 passes, 7 to 2 gives 3 and fails.
  return Added.empty() || Defined.size() / Added.size() > 3;
}

void ZGPUGrouping::mergeGroups() {
  if (!GroupMerging || IsForeign || Groups.size() < 2 ||
      !getTargetFeatureFlag(ChipFlag::ZF_MERGES_SCHEDULER_GROUPS))
    return;
  Group &Last = Groups.back(), &Before = Groups[Groups.size() - 2];
  // The two reasons to merge exclude each other: this one needs a function pressure above 20,
  // isLastGroupMergeProfitable one of at most 20.
  bool IsSmall = Last.size() < GroupingSize && FunctionMaxPressure > SomePressure && MergeLastGroup;
  if ((IsSmall || isLastGroupMergeProfitable()) && haveSameKills(Last, Before)) {
    Before.append(Last.begin(), Last.end());
    Groups.pop_back();
  }
  const bool HasCoopMat =
      DAG.MF.getFunction().getParent()->getNamedMetadata(ModuleName::HasCoopMat);
  if (!AggressiveGrouping || !(HasCoopMat || isGroupMergeProfitable()))
    return;
  // formGroups goes through one set of kills after another, so the groups that match the first one
  // stand directly behind it and the loop can end at the first difference.
  unsigned Merged = 1;
  for (; Merged != Groups.size() && haveSameKills(Groups[Merged], Groups[0]); ++Merged)
    Groups[0].append(Groups[Merged].begin(), Groups[Merged].end());
  Groups.resize(1);
  if (HasCoopMat)
    LongSyncNotes::noteKeptOrder(*DAG.BB);
}

void ZGPUGrouping::applyGroups() {
  constexpr unsigned MostGroups = 69;
  // Counted before any merge. With 70 groups none is applied, and run reports that there are none.
  if (Groups.size() > MostGroups)
    return Groups.clear();
  mergeGroups();
  for (const Group &G : Groups) {
    SmallVector<SchedUnit *, 8> Members;
    for (const LSNode *Node : G)
      Members.push_back(Node->Unit);
    if (!SchedulerOption::AllowMultiInstrSU &&
        any_of(Members, [](const SchedUnit *Unit) { return !Unit->GroupedInstrs.empty(); }))
      continue;
    // Members joined across such a path would put a cycle into the graph. The check comes right
    // before each group is created, so it sees the edges that earlier groups have taken over.
    if (HasEdgesUpwards && dependOnEachOther(Members))
      continue;
    // Numbers grow towards the region's start, so 3, 9, 5 become 9, 5, 3, which is program order.
    // One member with compared addresses is enough to keep the order from formGroupsOfSet for the
    // whole group.
    if (!OrdersByPressure && none_of(G, [](const LSNode *Node) { return Node->IsOrdered; }))
      sort(Members, [](const SchedUnit *A, const SchedUnit *B) { return A->NodeNum > B->NodeNum; });
    createGroupUnit(Members);
  }
}

} // namespace zgpu
