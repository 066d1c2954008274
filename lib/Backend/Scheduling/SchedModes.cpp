//===- SchedModes.cpp - By which policy is a region scheduled? ------------===//
//
// What is known about the shader and the region becomes the switches of ZGPUSchedMode. Before the
// graph is built, these are about the shader; then about what the region consists of.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Scheduling/ZGPUScheduleDAG.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;

namespace zgpu {

/// Budgets are in quads, the footprint counts components.
constexpr unsigned ComponentsOfQuad = 4, LargestBudget = 48;

//===----------------------------------------------------------------------===//
// Before the graph is built
//===----------------------------------------------------------------------===//

void ZGPUScheduleDAG::initRegionMode() {
  const CompileOptions &Opts = TM.getCompileOptions();
  const unsigned Stage = Opts.ShaderLangElement0, Kind = Opts.ShaderKind;
  const bool IsKernel = isShaderLangPair7Values(Stage, Kind),
             IsMask = isShaderLangValueInMask(Kind);

  // The switch is off after register allocation even for these shaders, so chooseBudget then
  // neither clears the footprint nor takes three quarters of it.
  Mode.Stage7Kind7 = IsKernel && !IsPostRA;
  Mode.TexGrouping = IsMask || Kind == 1 || isShaderLangValue15(Kind);
  // Giving the option on the command line decides, even when it is given as false; otherwise the
  // direction does. While the switch is on, isTexturePressured answers no at once.
  Mode.ScenarioEnabled = SchedulerOption::ZgpuSchedScenario.getNumOccurrences()
                             ? SchedulerOption::ZgpuSchedScenario
                             : Mode.BottomUp;
  Mode.MaskKindStage1or7 =
      IsMask && (Stage == ShaderType::Fragment || Stage == ShaderType::Compute);
  const bool WantsMoreWaves =
      getTargetFeatures().getUnsignedValue(ChipValue::MaxWaves) > Queue.PerFiberLimit;
  const bool IsGeometry = Stage == ShaderType::Vertex || Stage == ShaderType::Geometry ||
                          Stage == ShaderType::TessellationControl ||
                          Stage == ShaderType::TessellationEvaluation;
  // Both switches start out equal, but refineRegionMode adds to TightRegisters alone.
  Mode.TightRegisters = Mode.SplitLongSync =
      IsPostRA || (IsGeometry && Mode.Unified && WantsMoreWaves);
  Mode.GlobalLoadsLongSync = IsPostRA || Mode.BottomUp;
  // Holds only until refineRegionMode, which sets it anew from the counted stores.
  Mode.LimitedStores = !Mode.BottomUp;

  // Bottom-up, and behind allocation, textures and registers are weighed by their components.
  const bool HasUnified = getTargetFeatureFlag(ChipFlag::ZF_ENABLE_UNIFIED_SCHEDULER);
  Mode.PackHalfRegs = Mode.Unified || (HasUnified && !IsKernel && Mode.BottomUp);
  // Besides the weights, this decides whether selectScenario multiplies the texture group size by
  // four.
  Mode.ComponentWeights = Mode.PackHalfRegs || IsPostRA;
  Mode.WeightTopDown = HasUnified && !Mode.BottomUp;
  Mode.EnableGrouping = SchedulerOption::RunGroupingPass && !IsKernel &&
                        (IsMask || getTargetFeatureFlag(ChipFlag::ZF_ENABLE_SCHEDULER_GROUPING));
}

//===----------------------------------------------------------------------===//
// By what the region consists of
//===----------------------------------------------------------------------===//

/// In loops, long waits that nothing fills are worth more registers only when they are many.
static bool hasFewWaits(const RegionStats &Stats, unsigned Stage, unsigned NumBlocks) {
  // From 32 long-latency predecessors on, the answer is no, as it is with a single load or store.
  constexpr unsigned LongRow = 32;
  const bool KnowsLoops = SchedulerOption::SchedEnableMli;
  if (Stats.NumLoadStores || (KnowsLoops && Stats.MaxLongLatencyPreds >= LongRow))
    return false;
  const unsigned Waits = Stats.NumLongSync + Stats.NumEFU;
  // Classified instructions per wait, rounded down; the 1 keeps a region without waits from
  // dividing by zero. In a fragment shader, 40 instructions with 1 long sync and 6 EFU give 40 / 7
  // = 5, which passes the first pair of limits.
  const unsigned Ratio = Stats.NumClassified / std::max(Waits, 1u);
  if (Stage == ShaderType::Fragment)
    return ((Ratio < 6 && Stats.NumLongSync < 2 && Stats.NumEFU > 5) ||
            (Ratio < 10 && Stats.NumLongSync < 6 && Stats.NumEFU > 19)) &&
           (!KnowsLoops || Stats.MaxLongLatencyPreds > 3 || NumBlocks < 15);
  return Stage == ShaderType::Compute && Ratio < 12 && Stats.NumLongSync < 5 && Stats.NumEFU >= 6 &&
         !(KnowsLoops && !Stats.NumLongSync && NumBlocks > 10 && NumBlocks < 100);
}

// Needs the finished Stats and what initRegionMode has set, since it builds on Unified,
// Stage7Kind7 and TightRegisters.
void ZGPUScheduleDAG::refineRegionMode() {
  constexpr unsigned LargeRegion = 256;
  const unsigned Stage = TM.getCompileOptions().ShaderLangElement0;
  Mode.LargeRegion = Stats.NumClassified > LargeRegion;
  Mode.SyncGroupBySize = SchedulerOption::ForceSsGroupSize &&
                         getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_EFU_LOCAL_REGISTER) &&
                         !Queue.InPreamble && !Queue.MarkedBlock;
  // Only adds: what initRegionMode has found tight stays tight, whatever the region consists of.
  Mode.TightRegisters |= Mode.Unified && InLoop && hasFewWaits(Stats, Stage, Queue.NumBlocks);
  // Reads TightRegisters, so it has to come after the line above. Before allocation it takes tight
  // registers and at least two stores.
  Mode.LimitedStores = IsPostRA || (Mode.TightRegisters && Stats.NumStores > 1);
  // The division rounds down. With 60 classified instructions, 60 / 6 = 10 must be less than twice
  // the local accesses: 6 of them with 6 stores pass, 5 with 5 don't.
  Mode.LocalMemBalanced = Stats.NumLocalLoadStores && Stats.NumLocalLoadStores == Stats.NumStores &&
                          Stats.NumClassified / 6 < 2 * Stats.NumLocalLoadStores &&
                          !Stats.NumLongSync;
  Mode.Stage7Kind7Unified = Mode.Unified && Mode.Stage7Kind7;
  Mode.GroupLongSyncChains = Mode.Unified && TM.getCompileOptions().GroupLongSync;

  int A1Value = Unknown;
  Mode.MixedA1Values = any_of(SUnits, [&](const SchedUnit &Unit) {
    if (Unit.A1Value == Unknown)
      return false;
    return std::exchange(A1Value, Unit.A1Value) != Unit.A1Value && A1Value != Unknown;
  });
  Queue.Feature218Active = getTargetFeatureFlag(ChipFlag::ZF_MERGES_SCHEDULER_GROUPS) &&
                           !isShaderLangValueInMask(TM.getCompileOptions().ShaderKind);
}

// Many textures are enough by themselves. Fewer count only in a region of at least 33 classified
// instructions, and only when they are more than a sixteenth of it, rounded down: of 64
// instructions, 5 must be textures.
bool ZGPUScheduleDAG::isTexturePressured() const {
  constexpr unsigned ManyTextures = 10, FewInstrs = 33;
  if (Mode.ScenarioEnabled)
    return false;
  if (Stats.NumTexNodes > ManyTextures)
    return true;
  if (Stats.NumClassified < FewInstrs || Stats.NumTexNodes <= Stats.NumClassified / 16)
    return false;
  // With a merged register file, the slow instructions must also make up a tenth. Of 64
  // instructions, 5 textures and 1 EFU give 60 and fail; a second EFU gives 70 and passes.
  return TM.getRegFileMode() != RegFile_Merged ||
         (Stats.NumEFU + Stats.NumTexNodes + Stats.NumLoadStores) * 10 >= Stats.NumClassified;
}

//===----------------------------------------------------------------------===//
// The scenario
//===----------------------------------------------------------------------===//

/// The registers that the region may use, in components.
void ZGPUScheduleDAG::chooseBudget() {
  // A reference, not a copy: clearing the footprint below changes the options that the target
  // machine holds.
  CompileOptions &Opts = TM.getCompileOptions();
  // Decided once and kept for the regions that follow. The footprint is read after
  // updateRegisterBudget has run, so where it was cleared first, there is a limit only if it is
  // nonzero again by then.
  if (!IsFootprintDecided) {
    IsFootprintDecided = true;
    if (Mode.Stage7Kind7)
      Opts.MinRegisterFootprint = 0;
    HasFootprintLimit = TM.updateRegisterBudget(MF) && Opts.MinRegisterFootprint;
  }
  // The footprint is capped, LlcOption105 is not. A footprint of 10 gives 40 and one of 60 gives
  // 192; without a footprint, an LlcOption105 of 64 gives 256, and 0 gives 192.
  if (Opts.MinRegisterFootprint)
    Mode.RegBudget = std::min(Opts.MinRegisterFootprint, LargestBudget) * ComponentsOfQuad;
  else
    Mode.RegBudget = (Opts.LlcOption105 ? Opts.LlcOption105 : LargestBudget) * ComponentsOfQuad;
  if (!HasFootprintLimit)
    return;
  Mode.FootprintHint = Opts.FootprintHint;
  // Replaces the budget from above, without the factor of four and rounded down: 17 gives 12, 18
  // gives 13. That is the border at which selectScenario stops grouping the textures of kernels.
  if (Mode.Stage7Kind7)
    Mode.RegBudget = Opts.MinRegisterFootprint * 3 / 4;
}

/// Returns false when the text names no scenario.
static bool findScenario(StringRef Name, unsigned Stage, unsigned &Scenario) {
  if (Name == "VsFs")
    Scenario = Stage == ShaderType::Fragment ? Balanced
               : Stage == ShaderType::Vertex ? MinRegs
                                             : Default;
  else
    Scenario = StringSwitch<unsigned>(Name)
                   .Case("Default", Default)
                   .Case("MinNops", MinNops)
                   .Case("MinRegs", MinRegs)
                   .Case("PreserveMinRegs", PreserveMinRegs)
                   .Case("WindowMinRegs", WindowMinRegs)
                   .Case("Balanced", Balanced)
                   .Case("LimitRegs", LimitRegs)
                   .Case("ForceGroup", ForceGroup)
                   .Case("Unified", UnifiedScenario)
                   .Default(Scenario);
  // Only an empty name yields false. A name that isn't in the list leaves Scenario as it was
  // passed in, and selectScenario ends with that.
  return !Name.empty();
}

// The first that decides wins: the preamble or a marked block, then the hint by name, then
// LlcOption132, then chooseScenario. StoreHeavy and the budget have to be set before, because
// chooseScenario and the texture threshold read them.
void ZGPUScheduleDAG::selectScenario() {
  constexpr unsigned ManyStores = 32, ManyPreambleStores = 40, ManyTextures = 17;
  const CompileOptions &Opts = TM.getCompileOptions();
  const unsigned Stage = Opts.ShaderLangElement0, Kind = Opts.ShaderKind;
  const bool IsKernel = isShaderLangPair7Values(Stage, Kind);

  Queue.ForceGrouping = SchedulerOption::ForceGrouping;
  // These blocks leave early, so no budget is chosen and the grouping switches keep the values
  // they have.
  if (Queue.InPreamble || Queue.MarkedBlock) {
    if (Mode.EarlyPreamble)
      Mode.StoreHeavy = Stats.NumStores > ManyPreambleStores;
    Mode.TightRegisters |= Queue.MarkedBlock && Stats.NumTexNodes >= ManyTextures;
    Mode.Scenario = MinRegs;
    return;
  }

  Mode.NotStage7Kind7 = !IsKernel && !IsPostRA;
  Mode.PressureGuard = Opts.EnableBGPR;
  Queue.ForceGrouping |= Opts.LlcOption132 == ForceGroup || Opts.SchedulingHint == "ForceGroup";
  Mode.HasSuccessors = BB != &MF.front() && !BB->succ_empty();
  // Kernels are judged by the stores of this region, all others by StoresSeen. 33 are needed.
  Mode.StoreHeavy = (IsKernel ? Stats.NumStores : StoresSeen) > ManyStores;
  chooseBudget();

  // Textures are grouped where their results fit into the registers.
  if (IsKernel) {
    const bool IsEager = Opts.EagerTexGrouping || Opts.EagerTexGroupingAlt || Mode.Unified;
    // Forcing is asked before eagerness, so it can also raise the threshold: an eager kernel
    // groups from 3 textures on, but from 5 on when grouping is forced.
    const unsigned Threshold = Queue.ForceGrouping || Stats.HasIMGhof ? 4 : IsEager ? 2 : 12;
    Mode.TexGrouping = Stats.NumTexNodes > Threshold && !(HasFootprintLimit && Mode.RegBudget < 13);
  }
  // From here on the later decision replaces the earlier: this one the kernel's threshold, and the
  // command-line option below replaces both.
  if (Mode.BottomUp && Mode.Unified)
    Mode.TexGrouping = Stats.NumTexNodes > 1;
  Mode.TexIdGrouping = Stats.NumTexNodes > 3 && (Mode.ComponentWeights || Mode.Unified) &&
                       (Kind == 1 || isShaderLangValue15(Kind));
  if (SchedulerOption::EnableGroup.getNumOccurrences())
    Mode.TexGrouping = SchedulerOption::EnableGroup;
  Mode.TexGroupSize = Queue.GroupSize * (Mode.ComponentWeights ? ComponentsOfQuad : 1);
  GroupSize = Mode.TexGroupSize;
  Mode.PendingInterpolation = getTargetFeatureFlag(ChipFlag::ZF_LOADS_PASS_KILLS);
  Mode.InterpolationOrder = Mode.PendingInterpolation && Opts.OrderInterpolation;
  Mode.SsGroupSize = SchedulerOption::SsGroupSize;

  if (findScenario(Opts.SchedulingHint, Stage, Mode.Scenario))
    return;
  // ForceGroup has already been noted in Queue.ForceGrouping, so like 0 it leaves the scenario
  // open here.
  Mode.Scenario = Opts.LlcOption132;
  if (Mode.Scenario && Mode.Scenario != ForceGroup)
    return;
  Mode.Scenario = chooseScenario();
}

// Goes from the strongest reason to the weakest, and the order matters: in a kernel, many stores
// ask for MinRegs even when a footprint limit would lead to LimitRegs.
unsigned ZGPUScheduleDAG::chooseScenario() const {
  constexpr unsigned ManyImages = 31, ManyUnits = 2001;
  const CompileOptions &Opts = TM.getCompileOptions();
  const unsigned Stage = Opts.ShaderLangElement0, Kind = Opts.ShaderKind;
  if (isShaderLangValueInMask(Kind))
    return MinNops;
  if (!isShaderLangPair7Values(Stage, Kind)) {
    if (TM.NumIMGInstructions >= ManyImages)
      return Balanced;
    if (!isShaderLangValue15(Kind))
      return MinNops;
    const bool IsBig = Stats.NumLoadStores > 15 &&
                       ((Stage == ShaderType::TessellationControl && Stats.NumClassified > 235) ||
                        (Stage == ShaderType::Compute && Stats.NumClassified > 256));
    // The number of units is asked first, so from 2001 on a region gets WindowMinRegs even when it
    // is big by its instructions.
    return SUnits.size() >= ManyUnits ? WindowMinRegs : IsBig ? MinRegs : MinNops;
  }
  if (Mode.StoreHeavy)
    return MinRegs;
  if (Opts.LlcOption105 || HasFootprintLimit)
    return LimitRegs;
  if (Stats.NumTexNodes > 11 || isTexturePressured())
    return MinRegs;
  const unsigned Waits = Stats.NumLoadStores + Stats.NumTexNodes + Stats.NumEFU;
  // Below 32 classified instructions the quotient is 0, and without the first test a region with
  // no waits would count as balanced. Of 96 instructions, 3 must be waits.
  return Waits && Waits >= Stats.NumClassified / 32 ? Balanced : MinNops;
}

} // namespace zgpu
