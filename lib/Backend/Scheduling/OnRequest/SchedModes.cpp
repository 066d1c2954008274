//===- SchedModes.cpp - By which policy is a region scheduled? ------------===//
//
// What is known about the shader and the region becomes the switches of ZGPUSchedMode. Before the
// graph is built, these are about the shader; then about what the region consists of.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

/// Budgets are in quads, the footprint counts components.
constexpr unsigned ComponentsOfQuad = 4, LargestBudget = 48;

//===----------------------------------------------------------------------===//
// Before the graph is built
//===----------------------------------------------------------------------===//

bool SelectorScheduleDAG::isGeometryStage(unsigned Stage) {
  return Stage == ShaderType::Vertex || Stage == ShaderType::Geometry ||
         Stage == ShaderType::TessellationControl || Stage == ShaderType::TessellationEvaluation;
}

/// Does something else than registers keep the function from having all waves?
bool SelectorScheduleDAG::wantsMoreWaves() const {
  return getChipValue(ChipValue::MaxWaves) > Queue.PerFiberLimit;
}

/// Are long-latency units grouped before they are ordered?
bool SelectorScheduleDAG::groupsLongSync() const {
  const CompileOptions &Opts = TM.getCompileOptions();
  // Comes first, so neither the option nor the chip can turn grouping on for kernels.
  if (isKernelModule(Opts.ShaderLangElement0, Opts.ShaderKind))
    return false;
  if (SchedulerOption::RunGroupingPass &&
      (isForeignModule(Opts.ShaderKind) ||
       getTargetFeatureFlag(ChipFlag::ZF_ENABLE_SCHEDULER_GROUPING)))
    return true;
  // One shader is known to need it.
  return Opts.ShaderLangElement0 == ShaderType::Fragment && MF.size() == 9 &&
         BB->getNumber() == 6 && NumBlockInstrs >= 451 && NumBlockInstrs <= 469;
}

// Mode.BottomUp and Mode.Unified must be set before, since much is derived from them. Part of the
// result is a starting value: refineRegionMode adds to TightRegisters and SplitLongSync and
// replaces LimitedStores, and selectScenario can replace TexGrouping.
void SelectorScheduleDAG::initRegionMode() {
  const CompileOptions &Opts = TM.getCompileOptions();
  const unsigned Stage = Opts.ShaderLangElement0, Kind = Opts.ShaderKind;
  const bool IsKernel = isKernelModule(Stage, Kind), IsMask = isForeignModule(Kind);

  Mode.Stage7Kind7 = IsKernel && !IsPostRA;
  Mode.TexGrouping = IsMask || Kind == 1 || isOwnGraphicsModule(Kind);
  // Counting the occurrences tells "not given" from "given as false", so an explicit false wins
  // over the default.
  Mode.ScenarioEnabled = SchedulerOption::ZgpuSchedScenario.getNumOccurrences()
                             ? SchedulerOption::ZgpuSchedScenario
                             : Mode.BottomUp;
  Mode.MaskKindStage1or7 =
      IsMask && (Stage == ShaderType::Fragment || Stage == ShaderType::Compute);
  // Both start with the same value. Later steps only turn them on, so what is set here stays.
  Mode.TightRegisters = Mode.SplitLongSync =
      IsPostRA || (isGeometryStage(Stage) && Mode.Unified && wantsMoreWaves());
  Mode.GlobalLoadsLongSync = IsPostRA || Mode.BottomUp;
  Mode.LimitedStores = !Mode.BottomUp;

  // Bottom-up, and behind allocation, textures and registers are weighed by their components.
  const bool HasUnified = getTargetFeatureFlag(ChipFlag::ZF_ENABLE_UNIFIED_SCHEDULER);
  // With this, two half registers count as one full register in the footprint. ComponentWeights
  // follows from it and makes selectScenario count group sizes in components.
  Mode.PackHalfRegs = Mode.Unified || (HasUnified && !IsKernel && Mode.BottomUp);
  Mode.ComponentWeights = Mode.PackHalfRegs || IsPostRA;
  Mode.WeightTopDown = HasUnified && !Mode.BottomUp;
  Mode.EnableGrouping = groupsLongSync();
  // Any budget but 0 turns it on. Only then does startRegNeeds compute what each unit needs.
  Mode.BudgetMode = !IsPostRA && getBlockBudget();
}

//===----------------------------------------------------------------------===//
// By what the region consists of
//===----------------------------------------------------------------------===//

/// In loops, long waits that nothing fills are worth more registers only when they are many.
static bool hasFewWaits(const RegionStats &Stats, unsigned Stage, unsigned NumBlocks) {
  // Any load or store rules the region out, and so does a long row of waits when loops are known.
  constexpr unsigned LongRow = 32;
  const bool KnowsLoops = SchedulerOption::SchedEnableMli;
  if (Stats.NumLoadStores || (KnowsLoops && Stats.MaxLongLatencyPreds >= LongRow))
    return false;
  const unsigned Waits = Stats.NumLongSync + Stats.NumEFU;
  // Instructions for each wait, rounded down; the max avoids a division by zero. A fragment region
  // with 40 instructions, 1 long sync and 7 EFU has a ratio of 5 and meets the first condition. A
  // compute region with 70 instructions and 6 EFU has 11, which is just below its limit.
  const unsigned Ratio = Stats.NumClassified / std::max(Waits, 1u);
  if (Stage == ShaderType::Fragment)
    return ((Ratio < 6 && Stats.NumLongSync < 2 && Stats.NumEFU > 5) ||
            (Ratio < 10 && Stats.NumLongSync < 6 && Stats.NumEFU > 19)) &&
           (!KnowsLoops || Stats.MaxLongLatencyPreds > 3 || NumBlocks < 15);
  return Stage == ShaderType::Compute && Ratio < 12 && Stats.NumLongSync < 5 && Stats.NumEFU >= 6 &&
         !(KnowsLoops && !Stats.NumLongSync && NumBlocks > 10 && NumBlocks < 100);
}

// Needs the statistics and the units of the region, so it runs after the graph is built. The order
// inside counts as well: LimitedStores reads the final TightRegisters.
void SelectorScheduleDAG::refineRegionMode() {
  constexpr unsigned LargeRegion = 256;
  const unsigned Stage = TM.getCompileOptions().ShaderLangElement0;
  Mode.LargeRegion = Stats.NumClassified > LargeRegion;
  Mode.HeavyTexRegion = !IsPostRA && Mode.WeightTopDown && gainsBy(&ZGPUSchedMode::HeavyTexRegion);
  Mode.SplitLongSync |=
      wantsSeveralGroups() || (Mode.Unified && gainsBy(&ZGPUSchedMode::SplitLongSync));
  Mode.LargeTexGroups = gainsBy(&ZGPUSchedMode::LargeTexGroups);
  Mode.SyncGroupBySize = SchedulerOption::ForceSsGroupSize &&
                         getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_EFU_LOCAL_REGISTER) &&
                         !Queue.InPreamble && !Queue.MarkedBlock;
  // Which stages the options and the unified scheduler are about.
  const bool IsTightHere = Stage == ShaderType::Compute ? SchedulerOption::ForceAggrSsGroup
                           : Stage == ShaderType::TessellationControl ? Mode.Unified
                                                                      : true;
  // The second way in doesn't look at IsTightHere: in a unified loop with few waits, registers are
  // kept tight whatever the options say about the stage.
  Mode.TightRegisters |= (IsTightHere && gainsBy(&ZGPUSchedMode::TightRegisters)) ||
                         (Mode.Unified && InLoop && hasFewWaits(Stats, Stage, Queue.NumBlocks));
  Mode.LimitedStores = IsPostRA || (Mode.TightRegisters && Stats.NumStores > 1) ||
                       (Mode.Unified && wantsMoreWaves() && gainsBy(&ZGPUSchedMode::LimitedStores));
  // All stores are matched in number by local accesses, and these make up a good part of the
  // region. With 4 of each, up to 47 instructions qualify: 47 / 6 is 7, below 8, while 48 / 6 is
  // not.
  Mode.LocalMemBalanced = Stats.NumLocalLoadStores && Stats.NumLocalLoadStores == Stats.NumStores &&
                          Stats.NumClassified / 6 < 2 * Stats.NumLocalLoadStores &&
                          !Stats.NumLongSync;
  Mode.Stage7Kind7Unified = Mode.Unified && Mode.Stage7Kind7;
  Mode.GroupLongSyncChains = Mode.Unified && (TM.getCompileOptions().GroupLongSync ||
                                              gainsBy(&ZGPUSchedMode::GroupLongSyncChains));
  // In fragment shaders the chip decides; in the other stages it takes a loop.
  Mode.ShapeHint =
      Mode.Unified && gainsBy(&ZGPUSchedMode::ShapeHint) &&
      (Stage == ShaderType::Fragment ? getTargetFeatureFlag(ChipFlag::ZF_USES_SHAPE_HINT) : InLoop);
  Mode.HighPressureBlock = isHighPressureBlock();

  int A1Value = Unknown;
  Mode.MixedA1Values = any_of(SUnits, [&](const SchedUnit &Unit) {
    if (Unit.A1Value == Unknown)
      return false;
    return std::exchange(A1Value, Unit.A1Value) != Unit.A1Value && A1Value != Unknown;
  });
  Queue.Feature218Active = getTargetFeatureFlag(ChipFlag::ZF_MERGES_SCHEDULER_GROUPS) &&
                           !isForeignModule(TM.getCompileOptions().ShaderKind) &&
                           !losesByMergedGroups();
}

/// Where registers are short all over, or around many accesses, the program's own order is best.
bool SelectorScheduleDAG::isHighPressureBlock() const {
  constexpr unsigned ManyBlocks = 100, ManyPercent = 35, ManyAccesses = 69;
  constexpr unsigned HighPressure = 165, HighestPressure = 480;
  constexpr unsigned ManyInstrs = 901, FewForEachVector = 7;
  if (IsPostRA)
    return false;
  const unsigned Pressure = BlockPressure[BB->getNumber()];
  // Three separate reasons. The quotients are rounded down: 901 instructions with 129 combines
  // give 6 and qualify, with 128 they give 7 and don't. For the share of blocks, 101 of 280 is 36
  // percent and enough, 101 of 281 is 35 and not. The product is taken in 64 bits so that it can't
  // overflow, and NumCombine34 is tested before it divides.
  return (Pressure >= HighPressure && Pressure <= HighestPressure &&
          NumBlockAccesses > ManyAccesses) ||
         (Stats.NumCombine34 && Stats.NumClassified >= ManyInstrs &&
          Stats.NumClassified / Stats.NumCombine34 < FewForEachVector) ||
         (NumHighPressureBlocks > ManyBlocks &&
          100 * uint64_t(NumHighPressureBlocks) / MF.size() > ManyPercent);
}

bool SelectorScheduleDAG::isTexturePressured() const {
  constexpr unsigned ManyTextures = 10, FewInstrs = 33;
  if (Mode.ScenarioEnabled)
    return false;
  if (Stats.NumTexNodes > ManyTextures)
    return true;
  // Smaller numbers of textures count by their share: of 64 instructions, at least 5 must be
  // textures.
  if (Stats.NumClassified < FewInstrs || Stats.NumTexNodes <= Stats.NumClassified / 16)
    return false;
  // With a merged register file, a tenth of the instructions must also be waits. For 64
  // instructions that means 7, textures included.
  return TM.Waves.getRegFileMode() != RegFile_Merged ||
         (Stats.NumEFU + Stats.NumTexNodes + Stats.NumLoadStores) * 10 >= Stats.NumClassified;
}

//===----------------------------------------------------------------------===//
// The scenario
//===----------------------------------------------------------------------===//

/// The quads that the module grants to a block, 0 when it doesn't say.
unsigned SelectorScheduleDAG::getBlockBudget() const {
  // A machine block need not have an IR block, and each further link can be missing too. All of
  // these end as 0, as does a budget that is given as 0.
  const BasicBlock *Block = BB->getBasicBlock();
  const Instruction *Terminator = Block ? Block->getTerminator() : nullptr;
  const MDNode *Node =
      Terminator ? Terminator->getMetadata(ModuleName::RegFootprintBudgetForBB) : nullptr;
  if (!Node || !Node->getNumOperands())
    return 0;
  const auto *Budget = mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(0));
  // Larger values are cut to LargestBudget, so 60 becomes 48.
  return Budget ? Budget->getLimitedValue(LargestBudget) : 0;
}

/// The registers that the region may use, in components.
void SelectorScheduleDAG::chooseBudget() {
  CompileOptions &Opts = TM.getCompileOptions();
  // Decided with the first region that gets here and kept for those that follow. The old minimum
  // is cleared before updateRegisterBudget runs, and the result is read after it, so for
  // Stage7Kind7 only a minimum that this call leaves behind makes a limit.
  if (!IsFootprintDecided) {
    IsFootprintDecided = true;
    if (Mode.Stage7Kind7)
      Opts.MinRegisterFootprint = 0;
    HasFootprintLimit = updateRegisterBudget(MF) && Opts.MinRegisterFootprint;
  }
  // A minimum of 20 quads gives 80 components, and 60 is cut to 48, which gives 192. Without a
  // minimum, LlcOption105 is taken as it is, and 192 is the default.
  if (Opts.MinRegisterFootprint)
    Mode.RegBudget = std::min(Opts.MinRegisterFootprint, LargestBudget) * ComponentsOfQuad;
  else
    Mode.RegBudget = (Opts.LlcOption105 ? Opts.LlcOption105 : LargestBudget) * ComponentsOfQuad;
  if (HasFootprintLimit) {
    Mode.FootprintHint = Opts.FootprintHint;
    // Replaces the budget from above. The product comes first because 3 / 4 alone would be 0: a
    // minimum of 10 gives 7.
    if (Mode.Stage7Kind7)
      Mode.RegBudget = Opts.MinRegisterFootprint * 3 / 4;
  }
}

/// Returns false when the text names no scenario.
static bool findScenario(StringRef Name, unsigned Stage, unsigned &Scenario) {
  // Depends on the stage: balanced for fragment shaders, fewest registers for vertex shaders, the
  // default for the rest.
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
  // A text that matches no case leaves Scenario as it was but still counts as an answer, so
  // selectScenario stops there. Only an empty text lets it go on.
  return !Name.empty();
}

// The first that has an answer decides: a preamble or marked block, then the hint, then
// LlcOption132, and chooseScenario at last. The switches for grouping are set on the way, before
// the hint is looked at, so they hold for a hinted scenario too.
void SelectorScheduleDAG::selectScenario() {
  constexpr unsigned ManyStores = 32, ManyPreambleStores = 40, ManyTextures = 17;
  constexpr unsigned SmallestLimit = 17;
  const CompileOptions &Opts = TM.getCompileOptions();
  const unsigned Stage = Opts.ShaderLangElement0, Kind = Opts.ShaderKind;
  const bool IsKernel = isKernelModule(Stage, Kind);

  Queue.ForceGrouping = SchedulerOption::ForceGrouping;
  // These blocks leave early, so their budget and group sizes aren't set here.
  if (Queue.InPreamble || Queue.MarkedBlock) {
    if (Mode.EarlyPreamble)
      Mode.StoreHeavy = Stats.NumStores > ManyPreambleStores;
    Mode.TightRegisters |= Queue.MarkedBlock && Stats.NumTexNodes >= ManyTextures;
    Mode.Scenario = MinRegs;
    return;
  }

  Mode.PressureGuard = Opts.EnableBGPR;
  Queue.ForceGrouping |= Opts.LlcOption132 == ForceGroup || Opts.SchedulingHint == "ForceGroup";
  Mode.HasSuccessors = BB != &MF.front() && !BB->succ_empty();
  // Kernels go by the stores of this region, other shaders by StoresSeen. 33 are enough.
  Mode.StoreHeavy = (IsKernel ? Stats.NumStores : StoresSeen) > ManyStores;
  // Has to come before the kernel rule below and before chooseScenario, as both read
  // HasFootprintLimit.
  chooseBudget();

  // Textures are grouped where their results fit into the registers.
  if (IsKernel) {
    const bool IsEager = Opts.EagerTexGrouping || Opts.EagerTexGroupingAlt || Mode.Unified;
    // Together with the next line, a kernel needs 4 textures when it has IMGhof, 5 when grouping
    // is forced, 3 when it is eager and 13 otherwise.
    const unsigned Threshold = Queue.ForceGrouping || Stats.HasIMGhof ? 4 : IsEager ? 2 : 12;
    const bool HasEnough = Stats.NumTexNodes >= Threshold + !Stats.HasIMGhof;
    // Groups cost registers: there are some left, or it doesn't matter any more.
    const bool HasRoom =
        Stats.MaxLiveRegs > 128 || (Stats.MaxLiveRegs > 6 && Stats.MaxLiveRegs < 50);
    // From 50 to 128 live registers there is no room, and a footprint limit below 17 forbids
    // groups however many textures there are.
    Mode.TexGrouping =
        HasEnough && HasRoom && !(HasFootprintLimit && Opts.MinRegisterFootprint < SmallestLimit);
  }
  // Overrides the rule for kernels: in this mode two textures are enough.
  if (Mode.BottomUp && Mode.Unified)
    Mode.TexGrouping = Stats.NumTexNodes > 1;
  Mode.TexIdGrouping = Stats.NumTexNodes > 3 && (Mode.ComponentWeights || Mode.Unified) &&
                       (Kind == 1 || isOwnGraphicsModule(Kind));
  // Comes after all the rules, so an option that was given has the last word, also when it is
  // false.
  if (SchedulerOption::EnableGroup.getNumOccurrences())
    Mode.TexGrouping = SchedulerOption::EnableGroup;
  // A group of 4 becomes 16 when weights are in components. The member GroupSize gets the same
  // value, because both loops restart the countdown from it.
  Mode.TexGroupSize = Queue.GroupSize * (Mode.ComponentWeights ? ComponentsOfQuad : 1);
  GroupSize = Mode.TexGroupSize;
  Mode.PendingInterpolation = getTargetFeatureFlag(ChipFlag::ZF_LOADS_PASS_KILLS);
  // Read here while PendingInterpolation is fresh; countScheduled clears that one at the first
  // interpolation.
  Mode.InterpolationOrder = Mode.PendingInterpolation && Opts.OrderInterpolation;
  Mode.SsGroupSize = SchedulerOption::SsGroupSize;

  if (findScenario(Opts.SchedulingHint, Stage, Mode.Scenario))
    return;
  Mode.Scenario = Opts.LlcOption132;
  // ForceGroup from this option has already set ForceGrouping above and is not taken as the
  // scenario, so one is still chosen. As a hint it would be the scenario itself.
  if (Mode.Scenario && Mode.Scenario != ForceGroup)
    return;
  Mode.Scenario = chooseScenario();
}

unsigned SelectorScheduleDAG::chooseScenario() const {
  constexpr unsigned ManyImages = 31, ManyUnits = 2001;
  const CompileOptions &Opts = TM.getCompileOptions();
  const unsigned Stage = Opts.ShaderLangElement0, Kind = Opts.ShaderKind;
  if (isForeignModule(Kind))
    return MinNops;
  if (!isKernelModule(Stage, Kind)) {
    if (TM.Facts.NumIMGInstructions >= ManyImages)
      return Balanced;
    if (!isOwnGraphicsModule(Kind))
      return MinNops;
    const bool IsBig = Stats.NumLoadStores > 15 &&
                       ((Stage == ShaderType::TessellationControl && Stats.NumClassified > 235) ||
                        (Stage == ShaderType::Compute && Stats.NumClassified > 256));
    // The number of units is asked first, so a very large region gets the window even when it is
    // also big by its loads and stores.
    return SUnits.size() >= ManyUnits ? WindowMinRegs : IsBig ? MinRegs : MinNops;
  }
  // The order is a ranking: many stores outweigh a register limit, and a limit outweighs the
  // textures.
  if (Mode.StoreHeavy)
    return MinRegs;
  if (Opts.LlcOption105 || HasFootprintLimit)
    return LimitRegs;
  if (Stats.NumTexNodes > 11 || isTexturePressured())
    return MinRegs;
  const unsigned Waits = Stats.NumLoadStores + Stats.NumTexNodes + Stats.NumEFU;
  // Below 32 instructions the quotient is 0 and would be met without any wait, hence the first
  // test. With 320 instructions it takes 10 waits to be balanced.
  return Waits && Waits >= Stats.NumClassified / 32 ? Balanced : MinNops;
}

} // namespace zgpu
