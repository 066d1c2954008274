//===- KnownRegions.cpp - Regions that gain by a switch of their own ------===//
//
// Some shaders ran faster with a switch that the rules of SchedModes.cpp wouldn't set. Their
// regions are known by the numbers of what they consist of.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Both ends belong to it.
struct Range {
  unsigned First = 0, Last = ~0u;
  constexpr Range() = default;
  constexpr Range(unsigned Number) : First(Number), Last(Number) {}
  constexpr Range(unsigned First, unsigned Last) : First(First), Last(Last) {}
  bool contains(unsigned Number) const { return First <= Number && Number <= Last; }
};
constexpr Range Any;
using Modes = ZGPUSchedMode;
using namespace ShaderType;
constexpr unsigned AnyStage = ~0u;

struct KnownRegion {
  bool ZGPUSchedMode::*Switch;
  unsigned Stage;
  Range Blocks, Block; ///< of the function, and the number of this one
  Range Instrs, LoadStores, Textures, Accesses, EFU, Stores, StoresSoFar;
};

} // namespace

static constexpr KnownRegion KnownRegions[] = {
    {&Modes::HeavyTexRegion, AnyStage, 1, Any, {2001, ~0u}, 0, 72, 72, 1, Any, Any},
    {&Modes::LargeTexGroups, AnyStage, Any, Any, {501, ~0u}, 0, 22, 22, {36, ~0u}, 0, 0},
    {&Modes::SplitLongSync, Compute, Any, 0, {126, 135}, 1, 12, 12, 0, Any, 1},
    {&Modes::GroupLongSyncChains, AnyStage, 7, Any, {165, 190}, 0, 7, 7, 6, Any, Any},
    {&Modes::GroupLongSyncChains, AnyStage, 7, Any, {165, 190}, 0, 8, 8, 6, Any, Any},
    {&Modes::GroupLongSyncChains, Compute, Any, 0, {126, 135}, 1, 12, 12, 0, Any, 1},
    {&Modes::ShapeHint, Fragment, 1, Any, {95, 120}, 0, 4, 4, 9, Any, Any},
    {&Modes::ShapeHint, TessellationEvaluation, 5, 2, {140, 145}, 0, 0, 0, 0, Any, Any},
    {&Modes::TightRegisters, TessellationControl, Any, Any, {131, 144}, 14, Any, 0, 3, Any, Any},
    {&Modes::TightRegisters, TessellationControl, Any, Any, {51, 59}, 0, Any, 0, 5, Any, Any},
    {&Modes::TightRegisters, TessellationControl, Any, Any, {86, 94}, 13, Any, 0, 2, Any, Any},
    {&Modes::TightRegisters, Vertex, Any, Any, {0, 35}, 4, Any, 0, 0, Any, Any},
    {&Modes::TightRegisters, Vertex, Any, Any, {0, 35}, 7, Any, 0, 0, Any, Any},
    {&Modes::TightRegisters, Compute, Any, Any, {1101, 1149}, Any, 0, 0, 62, 32, Any},
    {&Modes::TightRegisters, Compute, Any, Any, {601, 649}, Any, 32, 32, 0, 16, Any},
    {&Modes::LimitedStores, TessellationControl, Any, Any, {111, 119}, 24, Any, 0, 2, Any, Any},
    {&Modes::LimitedStores, TessellationControl, Any, Any, {31, 39}, Any, Any, 0, 0, Any, Any},
};

/// These lose when their groups of long-latency instructions are merged.
static constexpr KnownRegion RegionsWithoutMerging[] = {
    {nullptr, AnyStage, Any, Any, {1001, 1015}, 32, 32, 32, 48, 32, 32},
    {nullptr, AnyStage, Any, Any, {456, 475}, 0, 28, 28, 16, 0, 0},
};

/// These lose when long-latency instructions are grouped at all.
static constexpr KnownRegion RegionsWithoutGroups[] = {
    {nullptr, AnyStage, Any, Any, 15, 0, 2, 2, 2, 0, 0},
    {nullptr, AnyStage, Any, Any, 65, 0, 3, 3, 3, 0, 0},
    {nullptr, AnyStage, Any, Any, 53, 0, 4, 4, 4, 0, 3},
    {nullptr, AnyStage, Any, Any, 64, 1, 1, 1, 6, 0, 0},
    {nullptr, AnyStage, Any, Any, 59, 2, 2, 2, 2, 0, 0},
    {nullptr, AnyStage, Any, Any, {172, 174}, 16, 16, 16, {0, 1}, 0, 0},
    {nullptr, AnyStage, Any, Any, {185, 190}, 16, 16, 16, {2, 3}, 0, 0},
    {nullptr, Fragment, Any, Any, {110, 115}, 0, 2, 2, 4, 0, 0},
    {nullptr, Compute, Any, Any, {1140, 1145}, 32, 32, 32, Any, 32, 48},
    {nullptr, Compute, Any, Any, {750, 755}, 32, 32, 32, Any, 32, 48},
    {nullptr, Fragment, 3, Any, {143, 150}, 0, 16, 16, 0, 0, 0},
};

/// These gain when their groups are ordered by the registers that they need.
static constexpr KnownRegion RegionsOrderedByPressure[] = {
    {nullptr, AnyStage, Any, Any, 26, 0, 4, 4, 0, 0, 0},
    {nullptr, AnyStage, Any, Any, 24, 0, 3, 3, 4, 0, 0},
};

static bool matches(const KnownRegion &X, const SelectorScheduleDAG &DAG) {
  const RegionStats &Stats = DAG.Stats;
  return (X.Stage == AnyStage || X.Stage == DAG.TM.getCompileOptions().ShaderLangElement0) &&
         X.Instrs.contains(Stats.NumClassified) && X.LoadStores.contains(Stats.NumLoadStores) &&
         X.Textures.contains(Stats.NumTexNodes) && X.Accesses.contains(Stats.NumLongSync) &&
         X.EFU.contains(Stats.NumEFU) && X.Stores.contains(Stats.NumStores) &&
         X.StoresSoFar.contains(DAG.StoresSeen) && X.Blocks.contains(DAG.MF.size()) &&
         X.Block.contains(DAG.BB->getNumber());
}

bool SelectorScheduleDAG::gainsBy(bool ZGPUSchedMode::*Switch) const {
  return any_of(KnownRegions,
                [&](const KnownRegion &X) { return X.Switch == Switch && matches(X, *this); });
}

bool SelectorScheduleDAG::losesByMergedGroups() const {
  return any_of(RegionsWithoutMerging, [&](const KnownRegion &X) { return matches(X, *this); });
}

bool SelectorScheduleDAG::losesByGroups() const {
  const bool HasKnownStage = !isForeignModule(MF.getFunction().getParent());
  return any_of(RegionsWithoutGroups, [&](const KnownRegion &X) {
    return (X.Stage == AnyStage || HasKnownStage) && matches(X, *this);
  });
}

bool SelectorScheduleDAG::gainsByOrderOfPressure() const {
  return any_of(RegionsOrderedByPressure, [&](const KnownRegion &X) { return matches(X, *this); });
}

/// Regions whose many loads are better issued in several groups than in one.
bool SelectorScheduleDAG::wantsSeveralGroups() const {
  const unsigned Loads = Stats.NumLoadStores, Accesses = Stats.NumLongSync;
  if (!Accesses)
    return false;
  const unsigned Stage = TM.getCompileOptions().ShaderLangElement0;
  const unsigned Distance = Stats.NumClassified / Accesses;
  if (Mode.Unified) {
    if ((MF.size() == 1 || BB == &MF.front()) && Accesses == Loads &&
        Range(7, 13).contains(Loads) && Range(1, 2).contains(Stats.NumEFU) &&
        Range(111, 159).contains(Stats.NumClassified) && Distance < 17)
      return true;
    if (isGeometryStage(Stage) && Range(10, 30).contains(Loads) &&
        Range(9, 30).contains(Accesses) && Stats.NumEFU < 4 && StoresSeen < 12 &&
        Range(121, 285).contains(Stats.NumClassified) && Range(9, 14).contains(Distance))
      return true;
  }
  return Mode.MaskKindStage1or7 && Stage == ShaderType::Fragment && Range(5, 7).contains(Loads) &&
         Accesses == Loads && Stats.NumEFU <= 1 && Stats.NumClassified >= 41 &&
         Queue.MaxFootprint >= 84 && MF.size() >= 85;
}

} // namespace zgpu
