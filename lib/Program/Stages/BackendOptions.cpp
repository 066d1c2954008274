//===- BackendOptions.cpp - What the code generator must know of a request ===//
//
// The one place where the driver's options become those of the code generator. An option that both
// know by one name is handed on. An option takes effect only where the chip can do it.
//
//===----------------------------------------------------------------------===//

#include "Program/Stages/BackendOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/MadeOnce.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Request/Options/OptionTable.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Callers of the code generator's first version send it; nobody reads it any more.
static constexpr uint32_t IgnoredOption = 0;

static bool hasFlag(ChipFlag F) { return getTargetFeatureFlag(F); }
// True means that the chip has the fault, so callers negate it to keep an option off.
static bool hasFault(Workaround W) { return getTargetFeatures().getWorkarounds().has(W); }

// The stage's own limit wins over the chip's default. The default isn't used for direct stage
// settings, where 0 is passed on as it is.
static uint32_t getGprLimit(const CompileData &Data, const StageOptions &Own,
                            const BackendStageInfo &Info) {
  uint32_t Limit = Own.StageAvailableGprLimits;
  if (!Limit && !Info.directStageSettings)
    Limit = getChipValue(ChipValue::ZV_DEFAULT_GPR_LIMIT);
  // Two registers stay free for what a later link adds to the fragment stage of a library.
  bool IsLibrary = Data.ClientID == RequestKind::ZGLCCreateLib;
  // The test for at least 2 keeps the unsigned subtraction from wrapping around: a limit of 48
  // becomes 46, while 0 and 1 stay.
  if (IsLibrary && Info.apiFlag && !Data.RetainLTO && Info.stage == Stage::Fragment && Limit >= 2)
    return Limit - 2;
  return Limit;
}

/// 0 when the stage doesn't say it.
static uint32_t getWorkgroupSize(const BackendStageInfo &Info) {
  // A stage may come without a module, and a module without the list. Both end in 0, as does a
  // list that doesn't have exactly one entry.
  const NamedMDNode *List =
      Info.module ? Info.module->getNamedMetadata(ModuleName::WorkgroupSize) : nullptr;
  return List && List->getNumOperands() == 1 ? getIntOperand(List->getOperand(0), 0).value_or(0)
                                             : 0;
}

namespace {

/// An option of the driver that the code generator has under the same name.
struct HandedOnOption {
  uint32_t Number;
  // The list of these is made once and then kept, so the row must live as long as the list.
  const OptionRow *Row;
};

// Each line of the two .def files becomes one call of add, which looks the name up among the
// driver's options. An option is left out if the driver doesn't know the name, if its row has no
// field, or if its type is neither bool nor unsigned.
std::vector<HandedOnOption> findHandedOnOptions() {
  std::vector<HandedOnOption> Options;
  auto add = [&](uint32_t Number, StringRef Name, bool IsNumber) {
    if (const OptionRow *Row = findOption(Name);
        Row && IsNumber && Row->scope != OptionScope::NoField)
      Options.push_back({Number, Row});
  };
// The type check matters because the caller passes on the address of the driver's field: the code
// generator reads the bytes there as its own type.
#define OPTION(Number, Type, Name, Default)                                                        \
  add(Number, #Name, std::is_same_v<Type, bool> || std::is_same_v<Type, unsigned>);
#include "zcc/DirectOptions.def"
#include "zcc/LlcOptions.def"
  return Options;
}

} // namespace

/// What the GPU can do for a wave before its first instruction.
static void setInitialInstructionOptions(function_ref<void(uint32_t, bool)> flag,
                                         const CompileData &Data, const StageOptions &Own) {
  // A precondition for all options in this function, whatever the driver asks for.
  const bool HasInitials = hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS);
  flag(LlcOption::EnableInitialBary,
       HasInitials && hasFlag(ChipFlag::SupportInitialBary) && !Data.DisableInitialBary);
  flag(LlcOption::EnableInitialTexture,
       HasInitials && hasFlag(ChipFlag::SupportInitialTexture) && Data.EnableInitialTexture);
  flag(LlcOption::EnableConstColorBypass, Data.EnableConstColorBypass && HasInitials &&
                                              hasFlag(ChipFlag::ZF_SUPPORTS_CONST_COLOR_BYPASS));
  flag(LlcOption::EnableFastColorBypass,
       Data.EnableFastColorBypass && HasInitials && hasFlag(ChipFlag::SupportFastColorBypass));
  flag(LlcOption::EnableConstMulTexture, Data.EnableConstMulTexture && HasInitials &&
                                             hasFlag(ChipFlag::ZF_SUPPORTS_CONST_MUL_TEXTURE));
  // This one comes from the stage's own options, unlike its neighbours. Like the next, it has no
  // chip flag besides the common one.
  flag(LlcOption::Enable3rdCoordForInitTex, Own.Enable3rdCoordForInitTex && HasInitials);
  flag(LlcOption::EnableConstTSForInitTex, Data.EnableConstTSForInitTex && HasInitials);
}

// Works in two layers. First the options with a common name are copied from the driver's fields,
// then those that depend on the chip, the stage or several settings are set over them. The order
// matters: the other way round, the raw values would replace the checked ones.
uint32_t setBackendCompileOptions(const LlcInterface &LLC, LlcOptions *Options,
                                  const BackendStageInfo &Info, const CompileData &Data) {
  assert(Info.stage < NumShaderStages && "unknown shader stage");
  // Settings can be taken from another stage's options, but tests for the kind of shader below
  // still use Info.stage.
  const uint32_t OptionStage = Info.optionStage.value_or(Info.stage);
  const StageOptions &Own = Data.stages[OptionStage];
  const bool Direct = Info.directStageSettings;
  const bool IsLibrary = Data.ClientID == RequestKind::ZGLCCreateLib;
  // A vertex stage counts only if the fragment stage follows it directly.
  const bool HasOnePool = Info.stage == Stage::Fragment || Info.stage == Stage::Compute ||
                          (Info.stage == Stage::Vertex && Info.nextStage == Stage::Fragment);
  const bool HasPreamble = hasFlag(ChipFlag::ZF_SUPPORTS_PREAMBLE);
  // Instrumented code needs both.
  const bool IsProfiled = Own.ShaderProfileFlags && hasFlag(ChipFlag::ZF_SUPPORTS_SHADER_PROFILING);
  // Options are passed by address without a size, so the width must fit the option: one byte for a
  // flag, four for a count.
  auto flag = [&](uint32_t Number, bool Value) {
    uint8_t Byte = Value;
    LLC.setCompilerOption(Options, Number, &Byte);
  };
  auto count = [&](uint32_t Number, uint32_t Value) {
    LLC.setCompilerOption(Options, Number, &Value);
  };

  // What the chip can't do, the code generator leaves out itself.
  for (const HandedOnOption &Option : zgpu::madeOnce([] { return findHandedOnOptions(); }))
    LLC.setCompilerOption(Options, Option.Number, getOptionField(Data, *Option.Row, OptionStage));

  // What follows from several things is set on all ways through here, or the driver's value stays.
  flag(LlcOption::SkipMachineCode, false);
  flag(LlcOption::ValidateInstructions, false);
  count(LlcOption::MinRegisterFootprint, getGprLimit(Data, Own, Info));
  flag(LlcOption::EnablePreamble, (Info.forcePreamble || Own.EnablePreamble) && HasPreamble);
  // A large shader never gets it, not even with forcePreamble. The plain preamble above has no
  // such exception.
  flag(LlcOption::EnableEarlyPreamble, !Info.largeShader &&
                                           (Info.forcePreamble || Own.EnableEarlyPreamble) &&
                                           hasFlag(ChipFlag::ZF_SUPPORTS_EARLY_PREAMBLE));
  flag(LlcOption::IsSeparable, Info.linkFlag);
  flag(LlcOption::EnableCBCaching, !Data.DisableCBCaching);
  flag(LlcOption::EnableDynamicCBCaching, !Data.DisableDynamicCBCaching);
  // On chips with this fault only a work group size of exactly 32 turns it off. An unknown size is
  // 0 and leaves the stage's choice in place.
  flag(LlcOption::EnableLastGPRUse,
       Own.EnableLastGPRUse &&
           !(hasFault(Workaround::NoLastGPRUseInSmallGroups) && getWorkgroupSize(Info) == 32));
  // The driver has two options for this one, and either is enough.
  flag(LlcOption::EnableEnhancedPrediction,
       Own.EnableEnhancedPredication || Own.EnableEnhancedPrediction);
  flag(LlcOption::EnableRobustBufferAccess,
       Own.EnableRobustBufferAccess || Own.EnableRobustBufferAccess2);
  // A library gets it only if it retains its code for link time optimization.
  flag(LlcOption::EnableAliasRT,
       Info.stage == Stage::Fragment && Own.EnableAliasRT && (!IsLibrary || Data.RetainLTO));
  flag(LlcOption::EnableFakePreamble, !Own.DisableFakePreamble);
  // Without a chip the option isn't touched, and the result at the end tells the caller.
  if (Info.chipId != GpuCapabilities::NoChip)
    count(LlcOption::ChipID, Info.chipId);

  setInitialInstructionOptions(flag, Data, Own);
  flag(LlcOption::AllowGroupPacking, true);
  flag(LlcOption::EnablePredication, Data.EnablePredication &&
                                         hasFlag(ChipFlag::SupportPredication) &&
                                         !hasFault(Workaround::NoPredication));
  flag(LlcOption::AllResourcesBound, Info.allResourcesBound);
  count(LlcOption::WaveSizeHint, Info.waveSizeMode);
  flag(LlcOption::EnableSingleCommandStreamBinning,
       Data.EnableSingleCommandStreamBinning &&
           hasFlag(ChipFlag::ZF_SUPPORTS_SINGLE_STREAM_BINNING) && !Info.isBinningVariant);
  flag(LlcOption::EnableMultiView, Data.NumViews > 1);
  // Profiling turns on this option and the next even if the driver didn't ask for them.
  flag(LlcOption::EnableLoonplusAlias, Own.EnableLoonplusAlias || IsProfiled);
  flag(LlcOption::EnableAliasForLDST, Data.EnableAliasForLDST || IsProfiled);
  // The code generator looks at what multiply-adds can do, which is another ability.
  flag(LlcOption::EnableMixedPrecALU3,
       Data.EnableMixedPrecALU3 && hasFlag(ChipFlag::ZF_SUPPORTS_MIXED_PRECISION_ALU3));
  count(LlcOption::SampleGroupSize, Info.sampleGroupSize);
  count(LlcOption::SampleGroupSizeInSameTexture, Info.sampleGroupSizeInSameTexture);
  flag(LlcOption::ForceRayTracing, Info.forceRayTracing);
  flag(IgnoredOption, Info.forceWaveSize);
  flag(LlcOption::IsVulkan, Info.apiFlag);

  // With direct settings the option is on unless disabled, and the chip's preamble flag isn't
  // asked. Otherwise it has to be requested and supported.
  flag(LlcOption::EnableBindlessCBPreloadViaPreamble,
       Direct ? !Own.DisableBindlessCBPreamble
              : Own.EnableBindlessCBPreloadViaPreamble && HasPreamble);
  if (Direct)
    flag(LlcOption::EnableReadOnlyLoadVectorization, true);
  else {
    // A request for several blocks includes the single one. If the chip can't do several, the
    // request still turns on this option, and only the next one stays off.
    flag(LlcOption::EnableSingleRegisterPoolSingleBB,
         HasOnePool &&
             (Own.EnableSingleRegisterPoolSingleBB || Own.EnableSingleRegisterPoolMultipleBB));
    flag(LlcOption::EnableSingleRegisterPoolMultipleBB,
         HasOnePool && Own.EnableSingleRegisterPoolMultipleBB &&
             hasFlag(ChipFlag::ZF_SUPPORTS_SINGLE_POOL_MULTI_BLOCK));
  }
  // Without an override, both options keep what the common names gave them above.
  if (Info.overridePreloads) {
    flag(LlcOption::EnableLegacyCBPreloadViaPreamble, Info.preloadOverrideValue);
    flag(LlcOption::EnableLiteralPreloadViaPreamble, Info.preloadOverrideValue);
  }
  if (Direct) {
    assert(!(Own.ForcePerFiberPvtMemLayout && Own.ForcePerWavePvtMemLayout) &&
           "Can't force per fiber and per wave at the same time");
    // The first flag says that a layout is forced, the second which one. Per wave gives true and
    // false, per fiber gives true twice, and no request gives false twice.
    flag(LlcOption::ForceMemLayout, Own.ForcePerFiberPvtMemLayout || Own.ForcePerWavePvtMemLayout);
    flag(LlcOption::PerFiberMode, Own.ForcePerFiberPvtMemLayout);
  }
  // 1 if no chip was named, otherwise 0. All other options are set in either case.
  return Info.chipId == GpuCapabilities::NoChip;
}

} // namespace zcc
