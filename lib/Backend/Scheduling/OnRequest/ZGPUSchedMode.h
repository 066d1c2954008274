//===- ZGPUSchedMode.h - How a region is scheduled ------------------------===//
//
// Decided for each region before its first instruction is chosen (SchedModes.cpp). A field that no
// rule writes keeps the value of the region before.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUSCHEDMODE_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUSCHEDMODE_H

namespace zgpu {

/// Callers know the numbers.
enum SchedScenario : unsigned {
  Default = 0,
  MinNops = 1,
  MinRegs = 2,
  PreserveMinRegs = 3,
  WindowMinRegs = 4,
  Balanced = 5,
  LimitRegs = 6,
  ForceGroup = 8,
  UnifiedScenario = 9,
};

struct ZGPUSchedMode {
  unsigned Scenario = Default;
  bool Stage7Kind7 = false; ///< an OpenCL kernel, before allocation
  bool LocalMemBalanced = false;
  bool GlobalLoadsLongSync = false; ///< loads from memory count as textures
  bool LimitedStores = false;
  bool TightRegisters = false;
  bool SyncGroupBySize = false;
  bool GroupLongSyncChains = false; ///< chains of long-latency units have group numbers
  bool Stage7Kind7Unified = false;  ///< the same, with the policy for all kinds of shaders
  bool ShapeHint = false;
  bool TexGrouping = false;
  bool PendingInterpolation = false; ///< until an interpolation is scheduled
  bool InterpolationOrder = false;
  bool PackHalfRegs = false;     ///< two half registers count as a full one
  bool ComponentWeights = false; ///< weights, groups and budgets count components
  bool WeightTopDown = false;
  bool HeavyTexRegion = false;
  bool SplitLongSync = false;
  bool BudgetMode = false;   ///< the block has a register budget of its own
  unsigned TexGroupSize = 0; ///< textures that are issued together
  bool LargeTexGroups = false;
  unsigned LongSyncCount = 0;
  bool TexIdGrouping = false;
  unsigned RegBudget = 0; ///< in components
  unsigned SsGroupSize = 0;
  bool StoreHeavy = false;
  bool HasIMGhof = false;
  bool BottomUp = false;
  bool ScenarioEnabled = false;
  bool HasSuccessors = false;
  bool HasLongSync = false;
  bool MaskKindStage1or7 = false; ///< a fragment or compute shader of a foreign module
  bool LargeRegion = false;
  bool FootprintHint = false;
  bool PhiEdgeLiveness = false; ///< what a PHI reads is live at the end of the block it comes from
  bool Unified = false;         ///< one policy for all kinds of shaders
  bool PressureGuard = false;
  bool EarlyPreamble = false;
  bool MixedA1Values = false;
  bool EnableGrouping = false;
  bool HighPressureBlock = false;
};

} // namespace zgpu

#endif
