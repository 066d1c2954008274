//===- PixelRecords.cpp - System values of fragments ----------------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/InterfaceSymbols.h"
#include "Metadata/Records/SystemValues.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

// Fills the driver's records about fragment shaders: their system values as inputs, their outputs,
// their flags and the formats of their colours. The functions with system values look them up by
// semantic through a SystemValues object, in the sections named here, and set a "needs" or
// "outputs" field together with the register or varying index. Failures of these lookups gather in
// that object, so a function can go through its values and return the result at the end.
// runsPerSample is shared by fillPsGeneratedInputs and fillPsDesc, so both judge the frequency of
// the shader by one rule.
constexpr SectionType Inputs = SECT_INPUT_SYMBOLS, Outputs = SECT_OUTPUT_SYMBOLS,
                      Constants = SECT_UNIFORM_SYMBOLS, Special = SECT_SPECIAL_INPUT_SYMBOLS;

/// Where in the pixel an interpolated value is taken.
enum SamplePosition : uint32_t { Center = 0, Centroid = 1, Sample = 3, Unknown = ~0u };

// The modes come in pairs that share a position. Anything outside 2 to 7 is Unknown, which
// setSamplePosition reports in strict mode.
SamplePosition getSamplePosition(const ZGPUObjSymbol &Symbol) {
  switch (Symbol.interpolation) {
  case 2:
  case 4:
    return Center;
  case 3:
  case 5:
    return Centroid;
  case 6:
  case 7:
    return Sample;
  default:
    return Unknown;
  }
}

/// Returns whether each fiber is a sample, and not a whole fragment.
bool runsPerSample(Filling &F, SystemValues &Values) {
  // The last two kinds of barycentrics are those for single samples. Finding either settles the
  // question before the mode of the object matters.
  constexpr uint32_t FirstPerSample = Semantic::LastBarycentrics - 1;
  if (!Values.findAll({FirstPerSample, Semantic::LastBarycentrics}, Special).empty())
    return true;
  // Outside graphics mode, reading the sample id is what makes a shader run per sample. In
  // graphics mode the flag of the stage decides, and a record that can't be read counts as no.
  if (!isGraphicsMode(F.Context))
    return Values.find(Semantic::SampleId, {Inputs, Special}).has_value();
  StageSummary Stage;
  return !F.Context.getRecord(SECT_STAGE_META_INFO, Stage) &&
         Stage.flags & StageFlag::RunsPerSample;
}

/// The component that a mask begins with; all ones for none.
uint32_t getFirstComponent(const ZGPUObjSymbol &Symbol) {
  // Mask 12 gives component 2. An empty mask has no first bit, so it is handled apart.
  return Symbol.componentMask ? countTrailingZeros(Symbol.componentMask) : ~0u;
}

} // namespace

uint32_t fillPsGeneratedInputs(Filling &F, metadata::PAVONA_PS_GENERATED_INPUTS &Record) {
  SystemValues Values(F.Context);
  if (auto Facing = Values.find(Semantic::FrontFacing, {Inputs, Special})) {
    Record.needsFaceness = 1;
    Record.facenessRegID = Values.getHalfRegister(*Facing);
  }
  // With and without perspective they are two variables in one place.
  for (SectionType Section : {Inputs, Special})
    for (const ZGPUObjSymbol &Bary : Values.findAll({Semantic::BarycentricCoordinate}, Section)) {
      Record.needsBaryCentricCoord = 1;
      Record.baryCentricCoordVPCIndex = getVPCIndex(Bary);
    }

  // The position's halves can be variables of their own, in registers or packed.
  auto Position = Values.find(Semantic::Position, {Inputs});
  auto XY = Values.find(Semantic::FragmentXY, {Special});
  auto ZW = Values.find(Semantic::FragmentZW, {Special});
  auto Packed = Values.find(Semantic::PackedFragmentXY, {Inputs, Special});
  auto setSamplePosition = [&](const ZGPUObjSymbol &Symbol) {
    Record.fragCoordSamplePosition = getSamplePosition(Symbol);
    // A shader that runs per sample has its position taken at the sample, even if the variable
    // itself says center.
    if (Record.fragCoordSamplePosition == Center && runsPerSample(F, Values))
      Record.fragCoordSamplePosition = Sample;
    if (Record.fragCoordSamplePosition == Unknown && F.Context.strictMetadata)
      Values.fail("Unknown PS Sample position type!\n", MetadataResult::Failure);
  };
  // The sources of x and y are tried in this order, and only the first one found is used. A
  // separate zw variable comes last and gives just the sample position, as its registers are
  // handled below.
  if (Position && Position->componentMask & 3) {
    setSamplePosition(*Position);
    Record.needsFragCoord = 1;
    Record.fragCoordRegID = Values.getFullRegister(*Position);
    Record.fragCoordEnableMask = Position->componentMask;
  } else if (XY) {
    setSamplePosition(*XY);
    Record.needsFragCoord = 1;
    Record.fragCoordRegID = Values.getFullRegister(*XY, /*OfX=*/false);
    Record.fragCoordEnableMask = XY->componentMask;
  } else if (Packed) {
    setSamplePosition(*Packed);
    Record.needsPackedFragcoordXY = 1;
    // A pair of half registers fills one full register, so half register 6 is reported as 3.
    Record.packedFragcoordXYRegID = Values.getHalfRegister(*Packed, /*OfX=*/false) / 2;
    Record.fragCoordEnableMask = Packed->componentMask;
  } else if (ZW) {
    setSamplePosition(*ZW);
  }
  // z and w lie two registers behind x, and their mask moves down to begin at bit 0. With x in
  // register 8 and mask 15, zrhWRegID is 10 and zrhWEnableMask is 3.
  if (Position && Position->componentMask & 12) {
    Record.needsZrhW = 1;
    Record.zrhWRegID = Values.getFullRegister(*Position) + 2;
    Record.zrhWEnableMask = Position->componentMask >> 2;
  } else if (ZW) {
    Record.needsZrhW = 1;
    Record.zrhWRegID = Values.getFullRegister(*ZW, /*OfX=*/false);
    Record.zrhWEnableMask = ZW->componentMask;
  }

  auto PrimitiveId = Values.find(Semantic::PrimitiveId, {Inputs});
  // The variant for mesh shaders is looked up only if the plain input is missing.
  if (!PrimitiveId)
    PrimitiveId = Values.find(Semantic::MeshPrimitiveId, {Special, Inputs});
  if (PrimitiveId) {
    Record.needsPrimitiveID = 1;
    Record.primitiveIDVirtualComp = getFirstComponent(*PrimitiveId);
    Record.primitiveIDVirtualRegID = getVirtualRegister(*PrimitiveId);
    Record.primitiveIDVPCIndex = getVPCIndex(*PrimitiveId);
  }
  if (auto Point = Values.find(Semantic::PointCoordinate, {Inputs})) {
    Record.needsPointSpriteUV = 1;
    Record.pointSpriteUVEnableMask = Point->componentMask;
    Record.pointSpriteUVVirtualRegID = getVirtualRegister(*Point);
    // The combined number counts four components to a register, so the remainder is the component:
    // 14 is component 2 of register 3.
    Record.pointSpriteUVVirtualComp = getVirtualRegisterAndComponent(*Point) % 4;
    Record.pointSpriteUVVPCIndex = getVPCIndex(*Point);
  }
  if (auto View = Values.find(Semantic::ViewId, {Inputs, Special})) {
    Record.needsViewID = 1;
    Record.viewIDVirtualComp = getFirstComponent(*View);
    Record.viewIDVirtualRegID = getVirtualRegister(*View);
    Record.viewIDVPCIndex = getVPCIndex(*View);
    // The view id comes either as a varying or from constants. All ones mark the fields of the way
    // that isn't used, since zero would be a valid place.
    Record.viewIDConstRamLocation = ~0u;
  } else if (auto View = Values.find(Semantic::ViewId, {Constants})) {
    Record.needsViewID = 1;
    // Constants are located in vectors of four, so register 20 becomes location 5.
    Record.viewIDConstRamLocation = Values.getFullRegister(*View) / 4;
    Record.viewIDVirtualRegID = Record.viewIDVirtualComp = Record.viewIDVPCIndex = ~0u;
  }
  // The shading rate comes as the hardware's quality of foveation.
  auto Quality = Values.find(Semantic::FoveationQuality, {Inputs, Special});
  // The user's shading rate stands in only when there is no foveation quality.
  if (!Quality)
    Quality = Values.find(Semantic::ShadingRate, {Inputs});
  if (Quality) {
    Record.needsFoveationQuality = 1;
    Record.foveationQualityRegID = Values.getFullRegister(*Quality);
  }
  Record.needsPrimitiveAttributeBuffer =
      Values.find(Semantic::PrimitiveBuffer, {Inputs, Constants}).has_value();
  // Failures gathered by the lookups above take precedence over the result of reading the pixel
  // record.
  if (Values.failed())
    return Values.getResult();

  PixelStageRecord Pixel;
  uint32_t Result = F.Context.getRecord(SECT_PIXEL_STAGE, Pixel);
  Record.needsSampleIDIfMSAA = bool(Pixel.flags & PixelNeedsSampleId);
  return Result;
}

// The position in the array is the kind, so the array may have holes. If kinds 0 and 2 are found
// in registers 0 and 4, it is {0, 0, 4} with mask 5 and count 3. Only the mask tells a hole from
// register 0.
uint32_t fillPsBaryInputs(Filling &F, metadata::PAVONA_PS_BARY_INPUTS &Record) {
  constexpr uint32_t NumKinds = Semantic::LastBarycentrics - Semantic::FirstBarycentrics + 1;
  SystemValues Values(F.Context);
  uint32_t Registers[NumKinds] = {}, Mask = 0, Count = 0;
  for (uint32_t Kind = 0; Kind != NumKinds; ++Kind)
    if (auto IJ = Values.find(Semantic::FirstBarycentrics + Kind, {Special})) {
      Registers[Kind] = Values.getFullRegister(*IJ);
      Mask |= 1u << Kind;
      // The count runs to the last kind found and isn't the number of kinds. Otherwise the copy
      // would cut off the kinds behind a hole.
      Count = Kind + 1;
    }
  if (Values.failed())
    return Values.getResult();
  Record.ijUsageMask.word = Mask;
  Record.numIjRegIDs = Count;
  return F.copyArray(makeArrayRef(Registers, Count), Record.ijRegIDs);
}

uint32_t fillPsOutputs(Filling &F, metadata::PAVONA_PS_OUTPUTS &Record) {
  SystemValues Values(F.Context);
  auto Depths = Values.findAll(
      {Semantic::Depth, Semantic::DepthGreaterEqual, Semantic::DepthLessEqual}, Outputs);
  // With several depth outputs none is chosen: the failure is noted, the depth fields stay unset,
  // and the other outputs are still looked up.
  if (Depths.size() > 1)
    Values.fail("Too many PS depth outputs found, expected just one.\n");
  if (Depths.size() == 1) {
    // The order matters, as these numbers (0, 1 and 2) are stored in the record. A plain depth
    // output gives Disabled.
    enum : uint32_t { Disabled, GreaterEqual, LessEqual };
    Record.outputsZ = 1;
    Record.zOutputRegID = Values.getFullRegister(Depths.front());
    Record.conservativeZMode = Depths.front().type == Semantic::DepthGreaterEqual ? GreaterEqual
                               : Depths.front().type == Semantic::DepthLessEqual  ? LessEqual
                                                                                  : Disabled;
  }
  if (auto Coverage = Values.find(Semantic::CoverageMaskOutput, {Outputs})) {
    Record.outputsCoverageMask = 1;
    Record.outputCoverageMaskRegID = Values.getFullRegister(*Coverage);
  }
  if (auto Stencil = Values.find(Semantic::Stencil, {Outputs})) {
    Record.outputsStencil = 1;
    Record.stencilOutputRegID = Values.getFullRegister(*Stencil);
  }
  return Values.getResult();
}

uint32_t fillPsDesc(Filling &F, metadata::PAVONA_PS_DESC &Record) {
  PixelStageRecord Pixel;
  ZGPUShaderInfo Info;
  // Both records are read before the loop starts, and the first failure in this order is returned.
  // Nothing is written to the result until both are there.
  for (uint32_t Failure :
       {F.Context.getRecord(SECT_PIXEL_STAGE, Pixel), F.Context.getRecord(SECT_SHADER_INFO, Info)})
    if (Failure)
      return Failure;
  // The conversion to bool stores 1 for a set flag, whichever bit it occupies. Without it the
  // value of the bit itself would go into the field.
  Record.useEarlyDepthStencil = bool(Pixel.flags & PixelTestsDepthEarly);
  Record.lodPixMask = bool(Pixel.flags & PixelNeedsFineDerivatives);
  Record.needsPixLODEnable = bool(Info.flags & ShaderNeedsHelperPixels);
  Record.preferredWaveSize = bool(Info.flags & ShaderRunsDoubleWaves);
  Record.enablePostDepthCoverage = bool(Pixel.flags & PixelHasPostDepthCoverage);
  Record.enableDualSrcBlending = bool(Pixel.flags & PixelBlendsTwoSources);
  Record.forceFragmentFrequency = bool(Pixel.flags & PixelRunsPerFragment);
  Record.depthStencilInputAttachmentRead = bool(Pixel.flags & PixelReadsDepthAttachment);
  Record.numOfAttr = Pixel.numInputComponents;

  SystemValues Values(F.Context);
  Record.useSampleFrequency = runsPerSample(F, Values);
  return Values.getResult();
}

uint32_t fillIbisPsInputs(Filling &F, metadata::IBIS_PS_INPUTS &Record) {
  SystemValues Values(F.Context);
  if (auto Id = Values.find(Semantic::SampleId, {Inputs, Special})) {
    StageSummary Stage;
    if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
      return Failure;
    // In graphics mode a sample id in the object isn't enough: the stage must also run per sample.
    // The register is stored in either case.
    Record.needsSampleID = !isGraphicsMode(F.Context) || Stage.flags & StageFlag::RunsPerSample;
    Record.sampleIDRegID = Values.getHalfRegister(*Id);
  }
  if (auto W = Values.find(Semantic::CenterW, {Inputs, Special})) {
    Record.needsCenterW = 1;
    Record.centerWRegID = Values.getFullRegister(*W);
  }
  if (auto Mask = Values.find(Semantic::CoverageMaskInput, {Inputs, Special})) {
    Record.needsCoverageMask = 1;
    Record.coverageMaskRegID = Values.getFullRegister(*Mask);
  }
  return Values.getResult();
}

uint32_t fillKitePsInputs(Filling &F, metadata::KITE_PS_INPUTS &Record) {
  SystemValues Values(F.Context);
  if (auto Coverage = Values.find(Semantic::InnerCoverage, {Inputs, Special})) {
    Record.needsInnerCoverage = 1;
    Record.innerCoverageRegID = Values.getFullRegister(*Coverage);
  }
  return Values.getResult();
}

/// The formats in which the shader writes its colours.
uint32_t fillRtDesc(Filling &F, metadata::PAVONA_RT_DESC &Record) {
  // The numbers of the formats are stored as they are, so the order of the enumerators is part of
  // the record. Formats translates dataFormat to them: 0 gives Float16, which is 1, and 1 gives
  // Float32, which is 0.
  enum : uint32_t { Float32, Float16, Int32, Int16, Uint32, Uint16, None = ~0u };
  static constexpr uint32_t Formats[] = {Float16, Float32, Uint16, Uint32,
                                         Int16,   Int32,   Int16,  Int32};
  constexpr uint32_t NoLocation = 0x3FFFF, MaxTargets = 1024;
  const std::optional<ShaderObjectHeader> Header = F.Context.getObjectHeader();
  if (Header && Header->shaderType != uint32_t(ObjectShaderType::Fragment))
    return MetadataResult::Success; // what other stages write are no colours
  SystemValues Values(F.Context);
  std::vector<uint32_t> Targets;
  for (const ZGPUObjSymbol &Symbol : Values.findAll({Semantic::User}, Outputs)) {
    uint32_t Target = getVirtualRegister(Symbol);
    // The limit keeps a stray location from growing the vector without bound.
    if (Target == NoLocation || Target >= MaxTargets)
      continue;
    // Targets that are skipped get None. A shader that writes only 0 and 2 reports three targets,
    // the middle one without a format.
    if (Targets.size() <= Target)
      Targets.resize(Target + 1, None);
    // A dataFormat past the end of the table gives None as well. If two symbols name one target,
    // the later one counts.
    Targets[Target] =
        Symbol.dataFormat < std::size(Formats) ? Formats[Symbol.dataFormat] : uint32_t(None);
  }
  if (Values.failed())
    return Values.getResult();
  Record.numRenderTargets = Targets.size();
  return F.copyArray(makeArrayRef(Targets), Record.formats);
}

} // namespace zcc
