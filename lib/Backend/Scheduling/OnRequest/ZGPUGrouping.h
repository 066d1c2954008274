//===- ZGPUGrouping.h - Long-latency units that are issued together -------===//
//
//   x = sample t, p          { x = sample t, p
//   y = x * 2                  z = sample t, q }
//   z = sample t, q          y = x * 2
//
// Samples and loads whose latencies overlap are waited for once. Before register allocation, when
// no long-latency unit of a region needs the result of another one, groups of up to four become one
// unit each. The units of a group that
//
// - lead to the same kills, and
// - read the same texture
//
// stay next to each other, in the order of their addresses.
//
// A group is the first of its members, in the order of the program, which takes over the
// instructions and edges of the others (GroupUnits.cpp). Those are marked isCommutable, have no
// edges and must not be scheduled.
//
//   ZGPUGrouping.cpp     which units form a group, and when groups are merged
//   GroupLocality.cpp    the order of their addresses
//   SampleStapling.cpp   long runs of samples between brackets, when asked for
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUGROUPING_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUGROUPING_H

#include "Backend/Scheduling/OnRequest/LongSyncNotes.h"
#include "Backend/Scheduling/OnRequest/SchedUnit.h"
#include "llvm/ADT/ArrayRef.h"

namespace zgpu {

class SelectorScheduleDAG;

/// A long-latency unit that can join a group.
struct LSNode {
  SchedUnit *Unit;
  uint64_t Kills;               ///< a bit for each KILLFIBER that depends on it
  int PressureDelta = 0;        ///< half registers that it adds, in regions where that decides
  unsigned LocalityOrder = ~0u; ///< by its address
  bool IsOrdered = false;       ///< belongs to a set whose addresses were compared
};

class ZGPUGrouping {
public:
  using Group = llvm::SmallVector<LSNode *, 4>;

  /// One serves all regions of the function.
  explicit ZGPUGrouping(SelectorScheduleDAG &DAG);

  /// Groups the units of a region whose graph is finished. Pressures are in full registers, 0 when
  /// they aren't known. Returns whether there are groups.
  bool run(unsigned BlockPressure, unsigned FunctionPressure);

  /// Behind register allocation, keeps runs together that the first scheduler has noted.
  void bundleNotedRuns();

  /// Are textures no longer held back, since their groups are there?
  static bool isTextureDelayDisabled(bool IsGrouped);

private:
  static constexpr unsigned GroupingSize = 4;

  bool findIndependentNodes();
  int getPressureDelta(const SchedUnit &Unit) const;
  void writePicture() const;
  void formGroups();
  void formGroupsOfSet(llvm::ArrayRef<LSNode *> Set);
  bool orderByCoordinates(llvm::ArrayRef<LSNode *> Members);
  void orderByLocality(llvm::MutableArrayRef<LSNode *> Members, int TexId);
  void mergeGroups();
  bool staysTogether(unsigned Size) const;
  bool haveSameKills(const Group &A, const Group &B) const;
  bool isGroupMergeProfitable() const;
  bool isLastGroupMergeProfitable() const;
  void applyGroups();

  bool stapleSamples();
  void stapleByCoordinate(llvm::ArrayRef<SchedUnit *> Units);
  void stapleByTexture(llvm::ArrayRef<SchedUnit *> Units, bool Filtered);
  bool canStaple(llvm::ArrayRef<SchedUnit *> Units, bool CopiesAllowed, unsigned MostRegs) const;

  /// Members in the order in which they are issued.
  void createGroupUnit(llvm::ArrayRef<SchedUnit *> Members);
  void createStapledUnit(llvm::ArrayRef<SchedUnit *> Members);
  /// A unit for each run of neighbours that have the same key.
  template <typename Function> void bundleRuns(Function GetKey);
  void bundleLongSyncRuns();
  void bundleSameTextureRuns(unsigned Opcode);

  SelectorScheduleDAG &DAG;
  const bool IsForeign;
  bool NoGroupingForRayShader = false;
  LongSyncNotes Notes; ///< behind register allocation
  /// The region is known to gain when single samples come in the order of their pressure.
  bool OrdersByPressure = false;
  /// A unit must come before one that stands above it. Then groups may depend on each other.
  bool HasEdgesUpwards = false;
  const llvm::MachineBasicBlock *Block = nullptr;
  bool BlockHasMarkers = false; ///< of unrolled loops, whose copies keep their order
  unsigned BlockMaxPressure = 0, FunctionMaxPressure = 0;
  std::vector<LSNode> Nodes; ///< from the region's end upwards
  std::vector<Group> Groups;
};

/// The member that Others join, with everything that hangs on them.
void mergeUnits(SchedUnit &First, llvm::ArrayRef<SchedUnit *> Others);
/// Does a path lead from one of the units to another one, by way of units that aren't among them?
bool dependOnEachOther(llvm::ArrayRef<SchedUnit *> Units);

} // namespace zgpu

#endif
