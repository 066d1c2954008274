//===- ComputeRecords.cpp - How compute shaders are dispatched ------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/ShaderRegisters.h"
#include "Metadata/Records/SystemValues.h"
#include "ShaderObject/StageRecords.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Stands for a register where there is none.
constexpr uint32_t NotDelivered = 252;

// This record has no flags for what is needed, so a local id that is not delivered is told by the
// register number itself.
uint32_t fillCsInputs(Filling &F, metadata::PAVONA_CS_INPUTS &Record) {
  ComputeStageRecord Stage;
  ZGPUShaderInfo Info;
  // Both sections are read before the first field is written, so a failure leaves the record all
  // zero. fillStructure places it in the answer even then.
  if (uint32_t Failure = F.Context.getRecord(SECT_COMPUTE_STAGE, Stage))
    return Failure;
  if (uint32_t Failure = F.Context.getRecord(SECT_SHADER_INFO, Info))
    return Failure;
  RegisterCounts Counts = getRegisterCounts(Info);
  // With neither full nor half registers there is no place for the local id, whatever the stage
  // section says.
  Record.localIdRegID = Counts.Full + Counts.Half ? Stage.localId : NotDelivered;
  Record.scratchVec4ConstID = Stage.emptyVec4;
  Record.wgIdConstID = Stage.groupId;
  Record.workgroupSizeConstID = Stage.localSize;
  Record.globalOffsetConstID = Stage.groupOffset;
  Record.localLinearIdRegID = Stage.localLinearId;
  return MetadataResult::Success;
}

// Writes a register or index for the optional values just when they are used, so the caller has to
// pass a zeroed record.
static uint32_t readCsInputsV2(MetadataContext &Context, metadata::PAVONA_CS_INPUTS_V2 &Record) {
  ComputeStageRecord Stage;
  ComputeBuiltinRecord Uniform;
  if (uint32_t Failure = Context.getRecord(SECT_COMPUTE_STAGE, Stage))
    return Failure;
  if (uint32_t Failure = Context.getRecord(SECT_COMPUTE_BUILTINS, Uniform))
    return Failure;
  Record.needsLocalId = Stage.readsLocalId;
  Record.localIdRegID = Stage.localId;
  // The linear id has no flag in the section. Its absence is told by the register number.
  if (Stage.localLinearId != NotDelivered) {
    Record.needsLocalLinearId = 1;
    Record.localLinearIdRegID = Stage.localLinearId;
  }
  // The bits in Uniform.used decide. An index whose bit is clear is not copied, so it can't make
  // two shaders look different in fillCsInputsV2.
  if (Uniform.used & ComputeNeedsGroupId) {
    Record.needsWGID = 1;
    Record.wgIDUGPRIndex = Uniform.groupId;
  }
  if (Uniform.used & ComputeNeedsGroupOffset) {
    Record.needsWGOffset = 1;
    Record.wgOffsetUGPRIndex = Uniform.groupOffset;
  }
  if (Uniform.used & ComputeNeedsGroupSize) {
    Record.needsWGSize = 1;
    Record.wgSizeUGPRIndex = Uniform.groupSize;
  }
  return MetadataResult::Success;
}

/// The driver starts all shaders of a collection alike.
uint32_t fillCsInputsV2(Filling &F, metadata::PAVONA_CS_INPUTS_V2 &Record) {
  if (!F.Context.isAboutCollection())
    return readCsInputsV2(F.Context, Record);
  bool IsFirst = true;
  return forEachShaderOfCollection(F.Context, [&]() -> uint32_t {
    // Zeroed anew for each shader: readCsInputsV2 leaves unused fields alone, and the comparison
    // below looks at the bytes of the whole record.
    metadata::PAVONA_CS_INPUTS_V2 Inputs = {};
    if (uint32_t Failure = readCsInputsV2(F.Context, Inputs))
      return Failure;
    // The first shader becomes the measure for those that follow, and passes the comparison with
    // its own copy.
    if (IsFirst)
      Record = Inputs;
    IsFirst = false;
    return std::memcmp(&Record, &Inputs, sizeof(Record)) ? MetadataResult::OtherProgram
                                                         : MetadataResult::Success;
  });
}

uint32_t fillCsDesc(Filling &F, metadata::PAVONA_CS_DESC &Record) {
  ComputeStageRecord Stage;
  ZGPUShaderInfo Info;
  ObjectSection Code;
  if (uint32_t Failure = F.Context.getRecord(SECT_COMPUTE_STAGE, Stage))
    return Failure;
  if (uint32_t Failure = F.Context.getRecord(SECT_SHADER_INFO, Info))
    return Failure;
  if (uint32_t Failure = F.Context.getSection(SECT_SHADER_CODE, Code))
    return Failure;

  Record.localSizeX = Stage.workGroupSize[0];
  Record.localSizeY = Stage.workGroupSize[1];
  Record.localSizeZ = Stage.workGroupSize[2];
  // The highest dimension with more than one item counts: 8x8x1 gives 2, 8x1x4 gives 3 although Y
  // is 1, and 1x1x1 gives 1.
  Record.kernelDim = Record.localSizeZ > 1 ? 3 : Record.localSizeY > 1 ? 2 : 1;
  Record.localMemoryUsedBytes = Stage.localMemoryBytes;
  Record.packFactorX = Stage.packFactor[0];
  Record.packFactorY = Stage.packFactor[1];
  Record.packFactorZ = Stage.packFactor[2];
  Record.localSizeDimensionNum = Stage.packingMode;
  Record.shadingRateX = Stage.shadingRate[0];
  Record.shadingRateY = Stage.shadingRate[1];
  Record.shadingRateZ = Stage.shadingRate[2];

  constexpr uint32_t ManyInstructions = 1024;
  // The conversion to bool makes 1 of whichever bit the mask leaves. The bare result would be the
  // value of the bit, such as 8.
  Record.reuseGPRMode = bool(Stage.flags & ComputeSavesRegistersAtBarriers);
  Record.hasBarrier = bool(Stage.flags & ComputeHasBarrier);
  Record.preferredWaveSize = bool(Info.flags & ShaderRunsDoubleWaves);
  Record.disableTiledWIRasterization = bool(Stage.flags & ComputeHasNoTiledRasterization);
  // Exactly 1024 elements of code do not count as too slow yet, 1025 do.
  Record.lpacTooSlow = Code.size() > ManyInstructions;
  Record.enableWGPacking = bool(Stage.flags & ComputePacksWorkGroups);
  Record.csWaveSize = Stage.csWaveSize;
  return MetadataResult::Success;
}

uint32_t fillInputs(Filling &F, metadata::PAVONA_INPUTS &Record) {
  SystemValues Values(F.Context);
  if (auto Time = Values.find(Semantic::FramebufferTime, {SECT_UNIFORM_SYMBOLS})) {
    Record.needsFramebufferTime = 1;
    // The location counts vec4 registers, four components each: component 42 lies in location 10.
    Record.framebufferTimeConstRamLocation = Values.getFullRegister(*Time) / 4;
  }
  // Asked after the lookup. A shader that doesn't use the time leaves both fields 0.
  return Values.getResult();
}

} // namespace zcc
