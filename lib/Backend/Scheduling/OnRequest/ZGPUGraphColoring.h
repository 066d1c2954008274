//===- ZGPUGraphColoring.h - Which units belong together? -----------------===//
//
// Finishing one chain of dependent units before the next one is opened keeps few registers live. So
// every unit has a colour, and a unit whose colour has been started is preferred:
//
// - Usually the colour is the number of the part of the graph that the unit is in.
// - In large blocks with many accesses to memory it is a set: the accesses that the unit depends on
//   or feeds.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUGRAPHCOLORING_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUGRAPHCOLORING_H

#include "Backend/Scheduling/OnRequest/ListSchedulingSelector.h"
#include "Backend/Scheduling/OnRequest/SchedUnit.h"
#include "llvm/ADT/BitVector.h"
#include <unordered_map>

namespace zgpu {

class ZGPUGraphColoring {
public:
  /// Colours the graph of a region. BlockSize: the instructions of its block.
  void colorGraph(std::vector<SchedUnit> &Units, SchedUnit &EntryUnit, unsigned BlockSize);
  void noteScheduled(const SchedUnit &Unit);

  /// Says whether a group of long-latency units is being issued. A new group begins with the
  /// colours of the last one.
  void switchPhase(bool On);
  /// LikeOnly: only two textures, or two units that have nothing to do with any.
  Path compareLongSync(const SchedUnit &First, const SchedUnit &Second, bool LikeOnly) const;
  Path compareComponents(const SchedUnit &First, const SchedUnit &Second) const;

private:
  using ColorPlaces = std::unordered_map<uint64_t, unsigned>;

  bool usesChains(unsigned BlockSize) const;
  void colorComponents(SchedUnit &EntryUnit);
  void colorReachable(SchedUnit &Start);
  void colorLongSyncChains(std::vector<SchedUnit> &Units);

  bool ComponentMode = true;
  bool LongSyncActive = false; ///< the chains of accesses are interleaved enough to be kept apart
  bool LongSyncPhase = false;
  unsigned NextColor = 0;
  llvm::SmallVector<SchedUnit *, 16> SourceUnits;   ///< depend on nothing
  llvm::SmallVector<SchedUnit *, 16> LongSyncRoots; ///< accesses that depend on no other one
  llvm::BitVector ScheduledColors;
  ColorPlaces ColorOrder, PrevColorOrder; ///< who was first, in this group and in the last one
};

} // namespace zgpu

#endif
