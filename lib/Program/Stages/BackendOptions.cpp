//===- BackendOptions.cpp - What the code generator must know of a request ===//
//
// The one place where the driver's options become those of the code generator. An
// option takes effect only where the chip can do it.
//
//===----------------------------------------------------------------------===//

#include "Program/Stages/BackendOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Callers of the code generator's first version send it; nobody reads it any more.
static constexpr uint32_t IgnoredOption = 0;

static bool hasFlag(ChipFlag F) { return getTargetFeatureFlag(F); }
static bool hasFault(Workaround W) { return getTargetFeatures().getWorkarounds().has(W); }

static uint32_t getGprLimit(const CompileData &Data, const StageOptions &Own,
                            const BackendStageInfo &Info) {
  uint32_t Limit = Own.StageAvailableGprLimits;
  if (!Limit && !Info.directStageSettings)
    Limit = getTargetFeatures().getUnsignedValue(ChipValue::ZV_DEFAULT_GPR_LIMIT);
  // Two registers stay free for what a later link adds to the fragment stage of a library.
  bool IsLibrary = Data.ClientID == RequestKind::ZGLCCreateLib;
  if (IsLibrary && Info.apiFlag && !Data.RetainLTO && Info.stage == Stage::Fragment && Limit >= 2)
    return Limit - 2;
  return Limit;
}

/// 0 when the stage doesn't say it.
static uint32_t getWorkgroupSize(const BackendStageInfo &Info) {
  const NamedMDNode *List =
      Info.module ? Info.module->getNamedMetadata("zgpu.workgroup.size") : nullptr;
  return List && List->getNumOperands() == 1 ? getIntOperand(List->getOperand(0), 0).value_or(0)
                                             : 0;
}

uint32_t setBackendCompileOptions(const LlcInterface &LLC, LlcOptions *Options,
                                  const BackendStageInfo &Info, const CompileData &Data) {
  assert(Info.stage < NumShaderStages && "unknown shader stage");
  const StageOptions &Own = Data.stages[Info.stage];
  const bool Direct = Info.directStageSettings;
  const bool IsLibrary = Data.ClientID == RequestKind::ZGLCCreateLib;
  const bool HasOnePool = Info.stage == Stage::Fragment || Info.stage == Stage::Compute ||
                          (Info.stage == Stage::Vertex && Info.nextStage == Stage::Fragment);
  // Instrumented code needs both.
  const bool IsProfiled = Own.ShaderProfileFlags && hasFlag(ChipFlag::ZF_SUPPORTS_SHADER_PROFILING);
  auto flag = [&](uint32_t Number, bool Value) {
    uint8_t Byte = Value;
    LLC.setCompilerOption(Options, Number, &Byte);
  };
  auto count = [&](uint32_t Number, uint32_t Value) {
    LLC.setCompilerOption(Options, Number, &Value);
  };

  flag(LlcOption::SkipMachineCode, false);
  flag(LlcOption::ValidateInstructions, false);
  flag(LlcOption::VerifyAsm, Own.VerifyAsm);
  flag(LlcOption::Quiet, Own.Quiet);
  count(LlcOption::MinRegisterFootprint, getGprLimit(Data, Own, Info));
  count(LlcOption::OptLevel, Data.OptLevel);
  flag(LlcOption::DisableScheduler, Data.DisableScheduler);
  flag(LlcOption::DisablePostScheduler, Data.DisablePostScheduler);
  flag(LlcOption::EnableLMSpilling, Data.EnableLMSpilling);
  flag(LlcOption::EnableSafeModeNop, Data.EnableSafeModeNop);
  flag(LlcOption::EnablePreamble,
       (Info.forcePreamble || Own.EnablePreamble) && hasFlag(ChipFlag::ZF_SUPPORTS_PREAMBLE));
  if (!Info.largeShader)
    flag(LlcOption::EnableEarlyPreamble, (Info.forcePreamble || Own.EnableEarlyPreamble) &&
                                             hasFlag(ChipFlag::ZF_SUPPORTS_EARLY_PREAMBLE));
  flag(LlcOption::EnableUGPR, Own.EnableUGPR);
  flag(LlcOption::IsSeparable, Info.linkFlag);
  flag(LlcOption::EnableCBCaching, !Data.DisableCBCaching);
  flag(LlcOption::EnableDynamicCBCaching, !Data.DisableDynamicCBCaching);
  flag(LlcOption::EnableLastGPRUse,
       Own.EnableLastGPRUse &&
           !(hasFault(Workaround::NoLastGPRUseInSmallGroups) && getWorkgroupSize(Info) == 32));
  flag(LlcOption::EnableMul2Div2FloatDestMod, Own.EnableMul2Div2FloatDestMod);
  flag(LlcOption::EnableEnhancedPrediction,
       Own.EnableEnhancedPredication || Own.EnableEnhancedPrediction);
  flag(LlcOption::EnableAliasRT,
       Info.stage == Stage::Fragment && Own.EnableAliasRT && (!IsLibrary || Data.RetainLTO));
  flag(LlcOption::EnableDP4ACCWithSignedWeights, Own.EnableDP4ACCWithSignedWeights);
  flag(LlcOption::EnableMinMaxDestConversion, Own.EnableMinMaxDestConversion);
  flag(LlcOption::EnableFakePreamble, !Own.DisableFakePreamble);
  if (Info.chipId == GpuCapabilities::NoChip)
    return 1;

  count(LlcOption::ChipID, Info.chipId);
  flag(LlcOption::EnableInitialBary, hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
                                         hasFlag(ChipFlag::SupportInitialBary) &&
                                         !Data.DisableInitialBary);
  flag(LlcOption::EnableInitialTexture, hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
                                            hasFlag(ChipFlag::SupportInitialTexture) &&
                                            Data.EnableInitialTexture);
  count(LlcOption::InitialTextureThreshold, Data.InitialTextureThreshold);
  flag(LlcOption::AllowGroupPacking, true);
  flag(LlcOption::EnablePredication, Data.EnablePredication &&
                                         hasFlag(ChipFlag::SupportPredication) &&
                                         !hasFault(Workaround::NoPredication));
  flag(LlcOption::AllResourcesBound, Info.allResourcesBound);
  flag(LlcOption::EnableConstColorBypass, Data.EnableConstColorBypass &&
                                              hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
                                              hasFlag(ChipFlag::ZF_SUPPORTS_CONST_COLOR_BYPASS));
  flag(LlcOption::EnableFastColorBypass, Data.EnableFastColorBypass &&
                                             hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
                                             hasFlag(ChipFlag::SupportFastColorBypass));
  flag(LlcOption::EnableConstMulTexture, Data.EnableConstMulTexture &&
                                             hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
                                             hasFlag(ChipFlag::ZF_SUPPORTS_CONST_MUL_TEXTURE));
  count(LlcOption::WaveSizeHint, Info.waveSizeMode);
  flag(LlcOption::EnableSingleCommandStreamBinning,
       Data.EnableSingleCommandStreamBinning &&
           hasFlag(ChipFlag::ZF_SUPPORTS_SINGLE_STREAM_BINNING) && !Info.isBinningVariant);
  flag(LlcOption::EnableMultiView, Data.NumViews > 1);
  flag(LlcOption::Enable3rdCoordForInitTex,
       Own.Enable3rdCoordForInitTex && hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
           hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_THIRD_COORDINATE));
  flag(LlcOption::EnablePackedSampleInst, Own.EnablePackedSampleInst);
  flag(LlcOption::EnableStateCacheWarmInPreamble, Own.EnableStateCacheWarmInPreamble);
  flag(LlcOption::EnableLoonplusLDGASTGA, Own.EnableLoonplusLDGASTGA);
  flag(LlcOption::EnableLoonplusAlias, Own.EnableLoonplusAlias || IsProfiled);
  flag(LlcOption::EnableEndOfLocalMem, Own.EnableEndOfLocalMem);
  flag(LlcOption::EnableEndOfGlobalMem, Own.EnableEndOfGlobalMem);
  flag(LlcOption::EnableVGPR, Own.EnableVGPR && hasFlag(ChipFlag::ZF_SUPPORTS_PRIVATE_GPRS));
  flag(LlcOption::EnableBGPR, Own.EnableBGPR && hasFlag(ChipFlag::ZF_SUPPORTS_PRIVATE_GPRS));
  flag(LlcOption::EnableUnifiedScheduler, Own.EnableUnifiedScheduler);
  flag(LlcOption::EnableKiteInstancePacking, Data.EnableKiteInstancePacking);
  flag(LlcOption::UseLocalDimNum, Data.UseLocalDimNum);
  flag(LlcOption::EnableSPMLMode,
       Data.EnableSPMLMode && hasFlag(ChipFlag::ZF_SUPPORTS_LOCAL_MEMORY_OPERANDS));
  flag(LlcOption::EnableAliasForLDST,
       (Data.EnableAliasForLDST || IsProfiled) && hasFlag(ChipFlag::ZF_SUPPORTS_LDST_ALIAS));
  flag(LlcOption::EnableDynamicWaveSize,
       Data.EnableDynamicWaveSize && hasFlag(ChipFlag::ZF_HAS_FIXED_SUBGROUP_SIZE));
  flag(LlcOption::EnableSignedImmInALU3,
       Data.EnableSignedImmInALU3 && hasFlag(ChipFlag::ZF_SUPPORTS_ALU3_SIGNED_IMMEDIATE));
  flag(LlcOption::EnableSignedExtensionInLDST,
       Data.EnableSignedExtensionInLDST && hasFlag(ChipFlag::ZF_SUPPORTS_16BIT_COORDINATES));
  flag(LlcOption::EnableMixedPrecALU3,
       Data.EnableMixedPrecALU3 && hasFlag(ChipFlag::ZF_SUPPORTS_MIXED_PRECISION_ALU3));
  flag(LlcOption::EnableOOBCheckForRelConstMem,
       Data.EnableOOBCheckForRelConstMem && hasFlag(ChipFlag::ZF_SUPPORTS_CONST_BOUNDS));
  flag(LlcOption::EnableConstTSForInitTex,
       Data.EnableConstTSForInitTex && hasFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
           hasFlag(ChipFlag::ZF_SUPPORTS_CONST_TS_INITIAL_TEXTURE));
  flag(LlcOption::EnableEOSTSC, Data.EnableEOSTSC && hasFlag(ChipFlag::ZF_SUPPORTS_END_OF_STSC));
  flag(LlcOption::EnableSrc1ImmSAM,
       Data.EnableSrc1ImmSAM && hasFlag(ChipFlag::ZF_SUPPORTS_SAMPLE_IMMEDIATES));
  flag(LlcOption::EnableTTU, Data.EnableTTU && hasFlag(ChipFlag::ZF_SUPPORTS_RAY_TRAVERSAL));
  flag(LlcOption::EnableGetlastMulti,
       Data.EnableGetlastMulti && hasFlag(ChipFlag::ZF_SUPPORTS_GETLAST_MULTI));
  flag(LlcOption::EnableWaveLevelBroadcastActive,
       Data.EnableWaveLevelBroadcastActive &&
           hasFlag(ChipFlag::ZF_SUPPORTS_WAVELEVEL_BROADCASTACTIVE));
  flag(LlcOption::EnablePriorityReset,
       Data.EnablePriorityReset && hasFlag(ChipFlag::ZF_SUPPORTS_PRIORITY_RESET));
  flag(LlcOption::Enable64bAtomic,
       Data.Enable64bAtomic && hasFlag(ChipFlag::ZF_SUPPORTS_64BIT_ATOMICS));
  flag(LlcOption::EnableFoldedInstrsPetrel,
       Data.EnableFoldedInstrsPetrel && hasFlag(ChipFlag::ZF_SUPPORTS_FOLDED_MAD));
  flag(LlcOption::EnableLDGU,
       Data.EnableLDGU && hasFlag(ChipFlag::ZF_SUPPORTS_GLOBAL_LOAD_TO_UGPR));
  flag(LlcOption::EnableLDIBU,
       Data.EnableLDIBU && hasFlag(ChipFlag::ZF_SUPPORTS_IMAGE_LOAD_TO_UGPR));
  flag(LlcOption::EnableMultiAlias,
       Data.EnableMultiAlias && hasFlag(ChipFlag::ZF_SUPPORTS_MULTI_ALIAS));
  flag(LlcOption::EnableNative8bSSBO,
       Data.EnableNative8bSSBO && hasFlag(ChipFlag::ZF_SUPPORTS_NATIVE_BYTE_BUFFERS));
  flag(LlcOption::EnableGatherV2H2D,
       Data.EnableGatherV2H2D && hasFlag(ChipFlag::ZF_SUPPORTS_GATHER_V2H2D));
  flag(LlcOption::EnableALU3DualRelConst,
       Data.EnableALU3DualRelConst && hasFlag(ChipFlag::ZF_SUPPORTS_ALU3_DUAL_RELATIVE_CONST));
  flag(LlcOption::EnableMatrixALU,
       Data.EnableMatrixALU && hasFlag(ChipFlag::ZF_SUPPORTS_MATRIX_ALU));
  flag(LlcOption::EnablePartialSyncQueues,
       Data.EnablePartialSyncQueues && hasFlag(ChipFlag::ZF_SUPPORTS_PARTIAL_SYNC_QUEUES));
  flag(LlcOption::EnableEFUWriteThruELR,
       Data.EnableEFUWriteThruELR && hasFlag(ChipFlag::ZF_SUPPORTS_EFU_LOCAL_REGISTER));
  flag(LlcOption::EnableMinMax3, Data.EnableMinMax3 && hasFlag(ChipFlag::ZF_SUPPORTS_MINMAX3));
  flag(LlcOption::EnableUnsignedMad32,
       Data.EnableUnsignedMad32 && hasFlag(ChipFlag::ZF_SUPPORTS_UNSIGNED_MAD32));
  flag(LlcOption::EnableVecISAMCoordWraparoundFix,
       Data.EnableVecISAMCoordWraparoundFix && hasFlag(ChipFlag::ZF_SUPPORTS_COORDINATE_WRAP_FIX));
  flag(LlcOption::EnableUVGSImm,
       Data.EnableUVGSImm && hasFlag(ChipFlag::ZF_SUPPORTS_UVGS_IMMEDIATE));
  flag(LlcOption::EnableAQEUCHEAccess,
       Data.EnableAQEUCHEAccess && hasFlag(ChipFlag::ZF_SUPPORTS_AQE_UCHE_ACCESS));
  flag(LlcOption::EnableDualPreamble,
       Data.EnableDualPreamble && hasFlag(ChipFlag::ZF_SUPPORTS_DUAL_PREAMBLE));
  flag(LlcOption::Enable32WaveModeInCS,
       Data.Enable32WaveModeInCS && hasFlag(ChipFlag::ZF_SUPPORTS_WAVE32_IN_COMPUTE));
  flag(LlcOption::SingleTriangleMode, Data.SingleTriangleMode);
  flag(LlcOption::EnablePSAALinesAlphaCheck, Data.EnablePSAALinesAlphaCheck);
  count(LlcOption::SampleGroupSize, Info.sampleGroupSize);
  count(LlcOption::SampleGroupSizeInSameTexture, Info.sampleGroupSizeInSameTexture);
  flag(LlcOption::ForceRayTracing, Info.forceRayTracing);
  flag(IgnoredOption, Info.forceWaveSize);
  flag(LlcOption::IsVulkan, Info.apiFlag);

  flag(LlcOption::EnableBindlessCBPreloadViaPreamble,
       Direct ? !Own.DisableBindlessCBPreamble
              : Own.EnableBindlessCBPreloadViaPreamble && hasFlag(ChipFlag::ZF_SUPPORTS_PREAMBLE));
  if (Direct)
    flag(LlcOption::EnableReadOnlyLoadVectorization, true);
  flag(LlcOption::EnableSingleRegisterPoolSingleBB,
       Direct ? Own.EnableSingleRegisterPoolSingleBB
              : HasOnePool && (Own.EnableSingleRegisterPoolSingleBB ||
                               Own.EnableSingleRegisterPoolMultipleBB));
  flag(LlcOption::EnableSingleRegisterPoolMultipleBB,
       Direct ? Own.EnableSingleRegisterPoolMultipleBB
              : HasOnePool && Own.EnableSingleRegisterPoolMultipleBB &&
                    hasFlag(ChipFlag::ZF_SUPPORTS_SINGLE_POOL_MULTI_BLOCK));
  flag(LlcOption::EnableLegacyCBPreloadViaPreamble,
       Info.overridePreloads ? Info.preloadOverrideValue : Own.EnableLegacyCBPreloadViaPreamble);
  flag(LlcOption::EnableLiteralPreloadViaPreamble,
       Info.overridePreloads ? Info.preloadOverrideValue : Own.EnableLiteralPreloadViaPreamble);
  flag(LlcOption::EnableNamedConstBrac, Own.EnableNamedConstBrac);
  flag(LlcOption::EnableDefaultUBOBrac, Own.EnableDefaultUBOBrac);
  flag(LlcOption::EnableUserUBOBrac, Own.EnableUserUBOBrac);
  flag(LlcOption::EnableCBUAVWriteSWA, Own.EnableCBUAVWriteSWA);
  flag(LlcOption::DisablePreambleForMRT, Own.DisablePreambleForMRT);
  flag(LlcOption::ForceMemLayout, Own.ForceMemLayout);
  flag(LlcOption::PerFiberMode, Own.PerFiberMode);
  flag(LlcOption::EnableRobustBufferAccess, Own.EnableRobustBufferAccess);
  if (!Direct)
    return 0;
  assert(!(Own.ForcePerFiberPvtMemLayout && Own.ForcePerWavePvtMemLayout) &&
         "Can't force per fiber and per wave at the same time");
  flag(LlcOption::ForceMemLayout, Own.ForcePerFiberPvtMemLayout || Own.ForcePerWavePvtMemLayout);
  flag(LlcOption::PerFiberMode, Own.ForcePerFiberPvtMemLayout);
  return 0;
}

} // namespace zcc
