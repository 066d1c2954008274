//===- ProgramRecords.cpp - What holds for a whole shader or program ------===//

#include "Assembly/Disassembler/ObjectListing.h"
#include "Foundation/Chips.h"
#include "Metadata/Records/Filling.h"
#include "Metadata/Records/InterfaceSymbols.h"
#include "Metadata/Records/SystemValues.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "Request/CompileData.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

uint32_t fillGluecodeDesc(Filling &F, metadata::IBIS_GLUECODE_DESC &Record) {
  // For binning the size is a fixed 8 bytes and the stage summary isn't read at all, so this path
  // can't fail.
  if (F.Context.isBinning()) {
    Record.hwShaderSizeWithoutGlueCode = sizeof(uint64_t);
    return MetadataResult::Success;
  }
  StageSummary Stage;
  uint32_t Result = F.Context.getRecord(SECT_STAGE_META_INFO, Stage);
  Record.hwShaderSizeWithoutGlueCode = Stage.codeBytes;
  return Result;
}

uint32_t fillShaderDebugInfo(Filling &F, metadata::PAVONA_SHADER_DEBUG_INFO &Record) {
  StageSummary Stage;
  // The checksum is stored even if reading the summary fails; the returned result is what tells
  // the caller whether the field counts.
  uint32_t Result = F.Context.getRecord(SECT_STAGE_META_INFO, Stage);
  Record.HWCodeCRC = Stage.codeChecksum;
  return Result;
}

uint32_t fillUavDescriptorFormat(Filling &F, metadata::PAVONA_UAV_DESCRIPTOR_FORMAT &Record) {
  std::optional<ShaderObjectHeader> Header = F.Context.getObjectHeader();
  if (!Header) {
    F.Context.report("Unable to read object header, compilation failed?\n");
    return MetadataResult::Reported;
  }
  // The conversion to bool makes the masked bit 0 or 1, wherever the flag lies in the header's
  // word.
  Record.useTexelCounts = bool(Header->flags & ObjectUavSizesInElements);
  return MetadataResult::Success;
}

// Two sources are joined here: the object header gives the type of shader, and the shader info
// gives a flag for isBinning. The info is read first, and if that fails the record is left
// untouched.
uint32_t fillShaderType(Filling &F, metadata::SHADER_TYPE &Record) {
  ZGPUShaderInfo Info;
  if (uint32_t Failure = F.Context.getRecord(SECT_SHADER_INFO, Info))
    return Failure;
  // The record's numbering, which goes by the order here: a hull shader becomes TessControl, 1,
  // and a compute shader 5. Reordering these names would change what the driver reads.
  enum : uint32_t { Vertex, TessControl, TessEval, Geometry, Fragment, Compute };
  std::optional<ShaderObjectHeader> Header = F.Context.getObjectHeader();
  // A missing header is treated as the type Other, which no case names, so it ends in the default
  // branch like an unknown type.
  switch (Header ? ObjectShaderType(Header->shaderType) : ObjectShaderType::Other) {
  case ObjectShaderType::Vertex:
    Record.shaderType = Vertex;
    break;
  case ObjectShaderType::Fragment:
    Record.shaderType = Fragment;
    break;
  case ObjectShaderType::Compute: // a mesh shader stands in for a vertex shader, too
    Record.shaderType = F.Context.isBinning() ? Vertex : Compute;
    break;
  case ObjectShaderType::Geometry:
    Record.shaderType = Geometry;
    break;
  case ObjectShaderType::Hull:
    Record.shaderType = TessControl;
    break;
  case ObjectShaderType::Domain:
    Record.shaderType = TessEval;
    break;
  default:
    return MetadataResult::Reported;
  }
  uint32_t Slot = F.Context.getStage();
  // Only odd slots from 3 up count as binning slots: 3 and 5 do, while 1, 2 and 4 don't. In the
  // next line & binds tighter than ||, so the shader's own flag sets the field in the other slots
  // too.
  bool IsBinningSlot = Slot > 2 && Slot < StageSlot::NumSlots && Slot % 2;
  Record.isBinning = IsBinningSlot || Info.flags & ShaderSupportsBinning;
  return MetadataResult::Success;
}

uint32_t fillGlShaderData(Filling &F, metadata::GL_SHADER_DATA &Record) {
  const CompileData *Compile = F.Context.Compile;
  // Without compile data there is nothing to tell, which is no failure: the record stays as the
  // caller handed it over.
  if (!Compile)
    return MetadataResult::Success;
  // The version belongs to a slot and is skipped when the stage has none; the value after it
  // belongs to the whole program and is filled in either case.
  if (uint32_t Slot = F.Context.getStage(); Slot < StageSlot::NumSlots)
    Record.shaderVersion = Compile->slots[Slot].shaderVersion;
  Record.castUniformsToFloat = Compile->program.castUniformsToFloat;
  return MetadataResult::Success;
}

uint32_t fillGlProgramData(Filling &F, metadata::GL_PROGRAM_DATA &Record) {
  const CompileData *Compile = F.Context.Compile;
  if (!Compile)
    return MetadataResult::Success;
  Record.numViews = Compile->program.numViews;
  Record.isAdvancedBlendingEnabled = Compile->program.isAdvancedBlendingEnabled;
  Record.enableVectorizeImage2DViaGather4x = Compile->program.vectorizesImagesViaGather4x;
  return MetadataResult::Success;
}

//===----------------------------------------------------------------------===//
// Several views
//===----------------------------------------------------------------------===//

uint32_t fillStereoRenderingInfo(Filling &F, metadata::PAVONA_STEREO_RENDERING_INFO &Record) {
  // Three sources make up this record: the flags of a stage summary, the symbols that carry the
  // view's number, and the output symbols for the positions of the views. The symbol lookups
  // gather their errors in Values, which is asked once near the end.
  MetadataContext &Context = F.Context;
  if (!Context.getObject())
    return MetadataResult::NoObject;
  // The mesh shader knows what the view that stands in for it doesn't.
  uint32_t Slot = Context.getStage();
  // Keeps the parity of the slot: an even one leads to Mesh, an odd one to Mesh + 1. Only the
  // binning branch below uses the changed slot; the other one reads the current stage's section.
  if (Context.isBinning())
    Slot = StageSlot::Mesh + Slot % 2;
  ObjectSection Section;
  uint32_t Failure =
      Context.isBinning()
          ? Context.getSectionOfObject(SECT_STAGE_META_INFO, Context.getKey(), Slot, Section)
          : Context.getSection(SECT_STAGE_META_INFO, Section);
  if (Failure)
    return Failure;
  // An object may have an empty section here. The fields then come from a default summary instead
  // of a failure.
  auto Stage = Section.empty() ? StageSummary() : Section.get<StageSummary>();

  uint32_t Flags = Stage.flags, More = Stage.moreFlags;
  Record.useHWStereoRendering = bool(Flags & StageFlag::HasStereoRendering);
  Record.useMultiPositionOutput = bool(Flags & StageFlag::HasManyPositions);
  Record.renderTargetIndexIncr = bool(Flags & StageFlag::IncrementsLayer);
  Record.viewportIndexIncr = bool(Flags & StageFlag::IncrementsViewport);
  Record.numViews = Stage.numViews;
  if (More & MoreStageFlag::ReplicatesViews) {
    // Each field below takes the next higher bit of this word. With Outputs = 5, binary 101, the
    // lowest bits handed to VPI, RTAI and VRS are 1, 0 and 1. Nothing is masked here, so dropping
    // the higher bits is left to the width of the fields.
    uint32_t Outputs = More >> MoreStageFlag::FirstViewOutput;
    Record.mode1ForNonPositionAttributesEn = 1;
    Record.viewDependentVPI = Outputs;
    Record.viewDependentRTAI = Outputs >> 1;
    Record.viewDependentVRS = Outputs >> 2;
    Record.viewDependentPointSize = Outputs >> 3;
    Record.viewDependentCCDIST0 = Outputs >> 4;
    Record.viewDependentCCDIST1 = Outputs >> 5;
    Record.viewDependentVaryIdStart = Stage.firstViewVarying;
    Record.perViewStride = Stage.viewStride;
  }

  SystemValues Values(Context);
  // The view's number reaches the shader in a register or as a uniform, and inputs are tried
  // first. The place that isn't used is set to all ones, so that it can't be taken for register or
  // location 0. If neither lookup finds the symbol, all three fields stay as they were.
  if (auto View = Values.find(Semantic::ViewId, {SECT_INPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS})) {
    Record.needsViewID = 1;
    Record.viewIDRegID = Values.getFullRegister(*View);
    Record.viewIDConstRamLocation = ~0u;
  } else if (auto View = Values.find(Semantic::ViewId, {SECT_UNIFORM_SYMBOLS})) {
    Record.needsViewID = 1;
    Record.viewIDRegID = ~0u;
    // Four registers share one location, so register 13 gives location 3.
    Record.viewIDConstRamLocation = Values.getFullRegister(*View) / 4;
  }
  std::vector<metadata::PAVONA_GENERIC_SYMBOL> Positions;
  // Positions are collected only if the stage summary says that there are several; otherwise the
  // list stays empty and the function ends at the next test.
  if (Record.useMultiPositionOutput)
    for (const ZGPUObjSymbol &Symbol :
         Values.findAll({Semantic::ViewPosition}, SECT_OUTPUT_SYMBOLS)) {
      Positions.push_back(makeGenericSymbol(Symbol));
      // Replaces the index that makeGenericSymbol has set, so it has to come after the push.
      Positions.back().vpcIndex = getVPCIndexOfX(Symbol);
    }
  // Errors of any lookup above surface here, because the lookups themselves return only what they
  // found. Having no positions also ends the function, with the same accumulated result.
  if (Values.failed() || Positions.empty())
    return Values.getResult();
  // The positions go out in ascending order of their registers. The sort is stable, so symbols
  // with equal registers keep the order in which they were found.
  stable_sort(Positions,
              [](auto &A, auto &B) { return A.virtualRegisterIndex < B.virtualRegisterIndex; });
  Record.numPositionOutputs = Positions.size();
  return F.copyRecords(makeArrayRef(Positions), Record.positionSymbols);
}

uint32_t fillColorSpaceConversionInfo(Filling &F,
                                      metadata::PAVONA_COLOR_SPACE_CONVERSION_INFO &Record) {
  StageSummary Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  uint32_t Flags = Stage.flags;
  Record.enableRGB2YUV = bool(Flags & StageFlag::ConvertsToYuv);
  Record.enableYUV2RGB = bool(Flags & StageFlag::ConvertsFromYuv);
  Record.enableExternalSamplerYUV2RGB = bool(Flags & StageFlag::ConvertsExternalSampler);
  Record.yuvCSCStandard = Stage.yuvStandard;
  // Depends on the field set two lines before. Slot 0 is a valid number, so all ones stands for
  // having no external sampler.
  Record.samplerSlotID = Record.enableExternalSamplerYUV2RGB ? Stage.externalSampler : ~0u;
  return MetadataResult::Success;
}

//===----------------------------------------------------------------------===//
// Direct3D
//===----------------------------------------------------------------------===//

uint32_t fillDxShaderModelVersion(Filling &, metadata::DX_SHADER_MODEL_VERSION &Record) {
  Record.maxShaderModelVersionSupported = getChipValue(ChipValue::ZV_MAX_SHADER_MODEL);
  return MetadataResult::Success;
}

// Fields set to 1 hold for every chip as far as this record is concerned; the others are looked up
// in the capabilities of the current target.
uint32_t fillOptionalDxFeatures(Filling &,
                                metadata::COMPILER_SUPPORTED_OPTIONAL_DX_FEATURES &Record) {
  constexpr uint32_t LastWithoutExtendedCommands = 0x43;
  const GpuCapabilities &Chip = getTargetFeatures();
  Record.meshShaderTier = Chip.getUnsignedValue(ChipValue::ZV_MESH_SHADER_TIER);
  Record.limitedDoubleSupport = 1;
  Record.advancedTextureOpsSupported = Chip.getFlag(ChipFlag::ZF_SUPPORTS_ADVANCED_TEXTURE_OPS);
  Record.writeableMSAATexturesSupported =
      Chip.getFlag(ChipFlag::ZF_SUPPORTS_WRITEABLE_MSAA_TEXTURES);
  Record.int64Ops = 1;
  // Either capability is enough: 16-bit arithmetic or 16-bit memory access.
  Record.native16BitOps = Chip.getFlag(ChipFlag::ZF_SUPPORTS_NATIVE_16BIT_OPS) ||
                          Chip.getFlag(ChipFlag::ZF_SUPPORTS_NATIVE_16BIT_MEMORY);
  Record.atomicInt64OnTypeResource = 1;
  Record.atomicInt64OnGroupShared = Chip.getFlag(ChipFlag::SupportRowanAtomic64);
  Record.atomicInt64OnDescriptorHeapResource = 1;
  Record.sampleCmpGradientAndBiasSupported = 1;
  // The comparison is strict: a chip whose maximum is 0x43 reports no support, one with 0x44 does.
  Record.extendedCommandInfoSupport =
      Chip.getUnsignedValue(ChipValue::ZV_MAX_SHADER_MODEL) > LastWithoutExtendedCommands;
  return MetadataResult::Success;
}

//===----------------------------------------------------------------------===//
// Texts
//===----------------------------------------------------------------------===//

uint32_t fillDisassembledShaders(Filling &F, metadata::DISASSEMBLED_SHADERS_COLLECTIONS &Record) {
  // Goes through all slots under the current key, not just the current stage. Slots without an
  // object are left out, so an entry's place in the array says nothing of its stage; each entry
  // carries its slot number for that.
  uint32_t Result = MetadataResult::Success;
  std::vector<metadata::DISASSEMBLED_SHADER> Shaders;
  for (uint32_t Slot = 0; Slot != StageSlot::NumSlots; ++Slot) {
    MetadataObject *Object = F.Context.findObject(F.Context.getKey(), Slot);
    if (!Object)
      continue;
    std::string Text;
    raw_string_ostream Stream(Text);
    printShaderObjectAsAssembly(Stream, ShaderObjectReader(Object->bytes));
    DeviceAllocation Allocation;
    void *Memory = nullptr;
    // Stream.str() also brings Text up to date, so Text.size() below is the full length of the
    // listing.
    uint32_t Failure =
        allocateAndRecord(F.Context, Stream.str(), AllocateMetadata, Allocation, &Memory);
    // A failed allocation drops only this one shader. The loop goes on with the others, and the
    // failure stays in the result.
    Result |= Failure;
    if (!Failure)
      Shaders.push_back({Memory, Text.size(), Slot});
  }
  static_assert(sizeof(Record.metadataHandle) == sizeof(uint64_t));
  // The handle isn't written here. The entry notes the address of the field and what belongs
  // there, and the assertion above makes sure that the field has 64 bits.
  F.Fixups.push_back({&Record.metadataHandle, MetadataFixup::AllocationHandle, 0});
  Record.numOfShaders = Shaders.size();
  return Result | F.copyRecords(makeArrayRef(Shaders), Record.shaders);
}

// One slot that asks for instruction statistics is enough, even if neither of the program-wide
// switches is on.
bool wantsStatistics(const CompileData &Data) {
  return Data.EnableProfiler || Data.EnableProfiling ||
         any_of(Data.slots, [](const CompileSlot &Slot) { return Slot.instructionStatistics; });
}

/// The statistics as text, for drivers that asked for statistics at all.
uint32_t fillShaderStats(Filling &F, metadata::SHADER_STATS &Record) {
  const CompileData *Data = F.Context.Compile;
  // Compile data, an object and a wish for statistics are all needed. If one is lacking, the
  // record stays untouched and the answer is still a success.
  if (!Data || !F.Context.getObject() || !wantsStatistics(*Data))
    return MetadataResult::Success;

  ShaderStatistics Statistics;
  if (uint32_t Result = collectShaderStatistics(F.Context, &Statistics))
    return Result;
  // The 8192 bytes are only what fits without a heap allocation; a longer text makes the buffer
  // grow and isn't cut.
  SmallString<8192> Text;
  raw_svector_ostream OS(Text);
  writeShaderStatsCsvHeader(OS, 1);
  writeShaderStatsCsvRow(Statistics, OS, "N/A", 1);
  // The length is that of the header and the single row together, without a terminating null.
  Record.csvStats.length = Text.size();
  return F.copyText(Text, Record.csvStats.string);
}

} // namespace zcc
