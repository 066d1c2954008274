//===- VertexRecords.cpp - System values of vertices ----------------------===//
//
// What the stages in front of the rasterizer read and write besides their own variables.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/InterfaceSymbols.h"
#include "Metadata/Records/SystemValues.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

using metadata::PAVONA_STEREO_RENDERING_PRE_RAS_BUILTIN_INFO;

/// Stands for a varying that passes through without a register.
constexpr uint32_t PassedThrough = 255;
/// Stands for a register whose value the shader loads from a constant.
constexpr uint32_t FromConstant = 252;

constexpr const char *WrongVPCIndex =
    "Invalid VPC Index, should match virtual register, error in compiler-generated metadata.\n";

/// The outputs that have a value for each view of a multiview pass.
template <typename Count>
void fillViewOutputs(Filling &F, SystemValues &Values, uint32_t Semantic, Count &Number,
                     const PAVONA_STEREO_RENDERING_PRE_RAS_BUILTIN_INFO *&Field,
                     uint64_t OffsetOfNumber) {
  // Each entry keeps the full register, the VPC index and the virtual register with its component,
  // in that order, because the braces initialize by position.
  std::vector<PAVONA_STEREO_RENDERING_PRE_RAS_BUILTIN_INFO> Outputs;
  for (const ZGPUObjSymbol &Symbol : Values.findAll({Semantic}, SECT_OUTPUT_SYMBOLS))
    Outputs.push_back({Values.getFullRegister(Symbol), getVPCIndex(Symbol),
                       getVirtualRegisterAndComponent(Symbol)});
  // A failed lookup leaves Number and Field as they were, so the record never gets a count from a
  // partly read symbol list. The caller sees the failure through the shared Values.
  if (Values.failed())
    return;
  // The array is ordered by virtual register and component, not by symbol order. Stability keeps
  // symbols with equal keys in the order they were found.
  stable_sort(Outputs, [](auto &A, auto &B) { return A.virtualRegAndComp < B.virtualRegAndComp; });
  // The count is stored whatever the size of the caller's record; the array follows only if that
  // size reaches past the count's offset. With the count at offset 40, for instance, a record of
  // 40 bytes gets no array.
  Number = Outputs.size();
  // Drivers that don't know the field don't describe its elements either.
  if (F.Entry.m_ElementSize > OffsetOfNumber)
    Values.add(F.copyRecords(makeArrayRef(Outputs), Field));
}

} // namespace

// Fills the record of one stream. Lookups and checks collect their failures in Values, and the
// last line returns the outcome, so most steps here don't return early.
uint32_t fillVsdsgsOutputs(Filling &F, metadata::PAVONA_VSDSGS_OUTPUTS &Record) {
  SystemValues Values(F.Context);
  // The index of the array element picks the stream. It has to be set before the first lookup,
  // since all of them go through Values.
  Values.Stream = getStreamOfIndex(F.Index);
  // A mismatch counts only if the context asks for both strict metadata and this check. It is
  // recorded in Values instead of being returned, and the fields already written stay.
  auto checkVPCIndex = [&](uint32_t Index, uint32_t VirtualRegister) {
    if (F.Context.strictMetadata && F.Context.checksVPCIndices && Index != VirtualRegister)
      Values.fail(WrongVPCIndex);
  };
  // Tells two cases apart: an object without a header has no data, while a context without an
  // object reports that the object itself is absent.
  if (!F.Context.getObjectHeader())
    return F.Context.getObject() ? MetadataResult::NoData : MetadataResult::NoObject;

  if (auto Position = Values.find(Semantic::Position, {SECT_OUTPUT_SYMBOLS})) {
    Record.outputsPosition = 1;
    Record.positionRegID = Values.getFullRegister(*Position);
    Record.positionVirtualRegAndComp = getVirtualRegisterAndComponent(*Position);
    Record.positionVPCIndex = getVPCIndex(*Position);
    checkVPCIndex(Record.positionVPCIndex, Record.positionVirtualRegAndComp);
  }
  if (auto Size = Values.find(Semantic::PointSize, {SECT_OUTPUT_SYMBOLS})) {
    Record.outputsPointSize = 1;
    Record.pointSizeRegID = Values.getFullRegister(*Size);
    Record.pointSizeVirtualRegAndComp = getVirtualRegisterAndComponent(*Size);
    Record.pointSizeVPCIndex = getVPCIndex(*Size);
    checkVPCIndex(Record.pointSizeVPCIndex, Record.pointSizeVirtualRegAndComp);
  }
  // The rate may also be a special input, which is why two sections are searched. No register is
  // recorded for it, only its VPC index.
  if (auto Rate =
          Values.find(Semantic::ShadingRate, {SECT_OUTPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS})) {
    Record.outputsShadingRate = 1;
    Record.shadingRateVPCIndex = getVPCIndex(*Rate);
  } else if (!Values.failed()) {
    // The lookup also comes back empty when it fails, so the passed attributes are consulted only
    // if nothing has failed yet.
    ObjectSection Passed;
    Values.add(F.Context.getSection(SECT_MESH_PRIMITIVE_ATTRIBUTES_ENABLED, Passed));
    if (!Passed.empty()) {
      // The flag comes from the section's record and may be 0, while the index becomes 255
      // whenever the section has content. With an empty section neither field is touched.
      Record.outputsShadingRate = Passed.get<PassedOutputRecord>().shadingRate;
      Record.shadingRateVPCIndex = PassedThrough;
    }
  }

  using S = metadata::PAVONA_VSDSGS_OUTPUTS;
  // In each of these calls the semantic, the count, the array and the offset belong together. The
  // offset must be that of the same count, as it decides whether the caller's record has room for
  // the array.
  fillViewOutputs(F, Values, Semantic::ViewViewport, Record.numVPISymbols, Record.multiviewVPI,
                  offsetof(S, numVPISymbols));
  fillViewOutputs(F, Values, Semantic::ViewLayer, Record.numRTAISymbols, Record.multiviewRTAI,
                  offsetof(S, numRTAISymbols));
  fillViewOutputs(F, Values, Semantic::ViewShadingRate, Record.numVRSSymbols, Record.multiviewVRS,
                  offsetof(S, numVRSSymbols));
  fillViewOutputs(F, Values, Semantic::ViewPointSize, Record.numPointSizeSymbols,
                  Record.multiviewPointSize, offsetof(S, numPointSizeSymbols));
  fillViewOutputs(F, Values, Semantic::ViewClipCullVector0, Record.numCCDIST0Symbols,
                  Record.multiviewCCDIST0, offsetof(S, numCCDIST0Symbols));
  fillViewOutputs(F, Values, Semantic::ViewClipCullVector1, Record.numCCDIST1Symbols,
                  Record.multiviewCCDIST1, offsetof(S, numCCDIST1Symbols));
  return Values.getResult();
}

uint32_t fillVsInputs(Filling &F, metadata::PAVONA_VS_INPUTS &Record) {
  StageSummary Stage;
  // Without the stage summary nothing else is filled, and its failure is returned as it is.
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  uint32_t Flags = Stage.flags;
  // The conversion to bool turns a mask result into 0 or 1, so a flag of 0x100 isn't stored as 256
  // or cut to 0. The symbol lookups below can still switch these three on, but never off.
  Record.needsDrawID = bool(Flags & StageFlag::NeedsDrawId);
  Record.needsBaseVertex = bool(Flags & StageFlag::NeedsBaseVertex);
  Record.needsBaseInstance = bool(Flags & StageFlag::NeedsBaseInstance);
  Record.isPassThruVS =
      F.Context.isBinning() || Stage.moreFlags & MoreStageFlag::PassesVerticesThrough;

  SystemValues Values(F.Context);
  // Without a symbol this register field isn't written, unlike the draw and base registers below,
  // which get a default first.
  if (auto Id = Values.find(Semantic::InstanceId, {SECT_INPUT_SYMBOLS})) {
    Record.needsInstanceID = 1;
    Record.instanceIDRegID = Values.getFullRegister(*Id);
  }
  if (auto Id = Values.find(Semantic::VertexId, {SECT_INPUT_SYMBOLS})) {
    Record.needsVertexID = 1;
    Record.vertexIDRegID = Values.getFullRegister(*Id);
  }
  if (auto Count = Values.find(Semantic::VertexCount, {SECT_INPUT_SYMBOLS})) {
    Record.needsVertexCount = 1;
    Record.vertexCountRegID = Values.getFullRegister(*Count);
  }
  // Integer division by 4 drops the component: register 10 gives location 2. Without the symbol
  // the location is all ones.
  auto Parameters = Values.find(Semantic::DrawParameters, {SECT_UNIFORM_SYMBOLS});
  Record.drawParametersRamLocation = Parameters ? Values.getFullRegister(*Parameters) / 4 : ~0u;

  // These defaults come before the lookups. A need that the stage flags report without an input
  // symbol therefore keeps 252 as its register.
  Record.DrawIDRegID = Record.BaseVertexRegID = Record.BaseInstanceRegID = FromConstant;
  // A sub-draw id takes precedence over a plain draw id, and it is given by its virtual register,
  // where the draw id uses the full register.
  if (auto Id = Values.find(Semantic::SubDrawId, {SECT_INPUT_SYMBOLS})) {
    Record.needsDrawID = 1;
    Record.DrawIDRegID = getVirtualRegisterAndComponent(*Id);
  } else if (auto Id = Values.find(Semantic::DrawId, {SECT_INPUT_SYMBOLS})) {
    Record.needsDrawID = 1;
    Record.DrawIDRegID = Values.getFullRegister(*Id);
  }
  if (auto Base = Values.find(Semantic::BaseVertex, {SECT_INPUT_SYMBOLS})) {
    Record.needsBaseVertex = 1;
    Record.BaseVertexRegID = Values.getFullRegister(*Base);
  }
  if (auto Base = Values.find(Semantic::BaseInstance, {SECT_INPUT_SYMBOLS})) {
    Record.needsBaseInstance = 1;
    Record.BaseInstanceRegID = Values.getFullRegister(*Base);
  }
  Record.PABufferBaseLoRegID = Record.PABufferBaseHiRegID = FromConstant;
  if (auto Buffer = Values.find(Semantic::PrimitiveBuffer, {SECT_INPUT_SYMBOLS})) {
    Record.needsPABufferBase = 1;
    Record.PABufferBaseLoRegID = getVirtualRegisterAndComponent(*Buffer);
    // The high half sits in the component after the low half: 8 for the low one means 9 for the
    // high one.
    Record.PABufferBaseHiRegID = Record.PABufferBaseLoRegID + 1;
  }
  return Values.getResult();
}

uint32_t fillVsdsOutputs(Filling &F, metadata::PAVONA_VSDS_OUTPUTS &Record) {
  SystemValues Values(F.Context);
  ObjectSection Passed;
  Values.add(F.Context.getSection(SECT_MESH_PRIMITIVE_ATTRIBUTES_ENABLED, Passed));
  // The default record stands in for an empty section, so that nothing is read out of one.
  auto PassedOutputs = Passed.empty() ? PassedOutputRecord() : Passed.get<PassedOutputRecord>();

  // The shader's own symbol wins. Only without it does the mesh's list of passed attributes
  // decide, and then both indices become 255 even if the flag is 0.
  if (auto Layer =
          Values.find(Semantic::Layer, {SECT_OUTPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS})) {
    Record.outputsRTArrayIndex = 1;
    Record.rtArrayIndexVirtualRegAndComp = getVirtualRegisterAndComponent(*Layer);
    Record.rtArrayIndexVPCIndex = getVPCIndex(*Layer);
  } else if (!Passed.empty()) {
    Record.outputsRTArrayIndex = PassedOutputs.layer;
    Record.rtArrayIndexVirtualRegAndComp = Record.rtArrayIndexVPCIndex = PassedThrough;
  }
  if (auto Viewport =
          Values.find(Semantic::Viewport, {SECT_OUTPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS})) {
    Record.outputsViewportArrayIndex = 1;
    Record.viewportArrayIndexVirtualRegAndComp = getVirtualRegisterAndComponent(*Viewport);
    Record.viewportArrayIndexVPCIndex = getVPCIndex(*Viewport);
  } else if (!Passed.empty()) {
    Record.outputsViewportArrayIndex = PassedOutputs.viewport;
    Record.viewportArrayIndexVirtualRegAndComp = Record.viewportArrayIndexVPCIndex = PassedThrough;
  }
  return Values.getResult();
}

uint32_t fillVsPassThrough(Filling &F, metadata::PAVONA_MS_VSPASSTHRU_LIST &Record) {
  SystemValues Values(F.Context);
  // Only the presence of the symbol matters; its register isn't recorded.
  Record.needsMeshPrimitiveID =
      Values.find(Semantic::MeshPrimitiveId, {SECT_SPECIAL_INPUT_SYMBOLS}).has_value();
  ObjectSection Vertices, Primitives;
  Values.add(F.Context.getSection(SECT_MESH_VERTEX_ATTRIBUTES, Vertices));
  // The second section is read only after the first one succeeded.
  if (!Values.failed())
    Values.add(F.Context.getSection(SECT_MESH_PRIMITIVE_ATTRIBUTES, Primitives));
  // Leaves before any count or array is written from sections that couldn't be read.
  if (Values.failed())
    return Values.getResult();

  Record.numVertexAttrs = Vertices.size();
  uint32_t Result = F.fillArray(
      Vertices.size(), Record.vertexAttrs,
      [&](metadata::PAVONA_MS_VSPASSTHRU &Element, uint64_t I, Filling &) {
        auto A = Vertices.get<MeshVertexAttributeRecord>(I);
        // Sums components while the elements are filled: attributes of 3 and 2 components add 5.
        // The sum builds on what the record already holds, so it relies on a zeroed field.
        Record.numTotalVAVar += A.numComponents;
        // The values are matched to the element's fields by position, so their order has to follow
        // the struct.
        Element = {A.offset, A.numComponents, A.format, A.registerId, {A.writeMask}, A.varying};
        return uint32_t(MetadataResult::Success);
      });
  if (MetadataResult::failed(Result))
    return Result;
  return F.fillArray(Primitives.size(), Record.primitiveAttrs,
                     [&](metadata::PAVONA_MS_VPCPASSTHRU &Element, uint64_t I, Filling &) {
                       auto A = Primitives.get<MeshPrimitiveAttributeRecord>(I);
                       // The number of varyings comes before the first varying here; the order is
                       // that of the element's fields.
                       Element = {A.numVaryings, A.firstVarying, A.offset};
                       return uint32_t(MetadataResult::Success);
                     });
}

} // namespace zcc
