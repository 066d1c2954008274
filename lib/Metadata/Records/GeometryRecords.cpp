//===- GeometryRecords.cpp - Stages between vertices and the rasterizer ---===//
//
// Tessellation, geometry and mesh shaders, and the pairs of stages that the hardware runs as one.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/InterfaceSymbols.h"
#include "Metadata/Records/SystemValues.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

constexpr uint32_t Unknown = ~0u;

/// The object counts domains the other way round.
uint32_t getDomainType(uint32_t Stored) { return 3 - Stored; }

} // namespace

//===----------------------------------------------------------------------===//
// Geometry shaders
//===----------------------------------------------------------------------===//

uint32_t fillGsDesc(Filling &F, metadata::PAVONA_GS_DESC &Record) {
  GeometryStageRecord Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_GEOMETRY_STAGE, Stage))
    return Failure;
  Record.instanceCount = Stage.instances;
  Record.inputPrimitive = Stage.inputPrimitive - 1;
  Record.outputPrimitive = Stage.outputPrimitive - 1;
  return MetadataResult::Success;
}

uint32_t fillGsMergedShaderDesc(Filling &F, metadata::IBIS_GS_MERGED_SHADER_DESC &Record) {
  GeometryStageRecord Stage;
  uint32_t Result = F.Context.getRecord(SECT_GEOMETRY_STAGE, Stage);
  Record.inputVertexCount = Stage.inputVertices;
  Record.maxOutputVertices = Stage.maxOutputVertices;
  Record.extraLocalMemorySize = Stage.extraLocalBytes;
  return Result;
}

uint32_t fillGsOutputs(Filling &F, metadata::PAVONA_GS_OUTPUTS &Record) {
  GeometryStageRecord Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_GEOMETRY_STAGE, Stage))
    return Failure;
  SystemValues Values(F.Context);
  if (auto Flags = Values.find(Semantic::GeometryFlags, {SECT_OUTPUT_SYMBOLS})) {
    Record.outputsMiscFlags = 1;
    Record.miscFlagsRegID = Values.getFullRegister(*Flags);
  }
  auto Layer = Values.find(Semantic::Layer, {SECT_OUTPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS});
  Record.outputsRTArrayIndex = Layer || Stage.writesLayer;
  if (Layer) {
    Record.rtArrayIndexVirtualRegAndComp = getVirtualRegisterAndComponent(*Layer);
    Record.rtArrayIndexVPCIndex = getVPCIndex(*Layer);
  }
  auto Viewport =
      Values.find(Semantic::Viewport, {SECT_OUTPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS});
  Record.outputsViewportArrayIndex = Viewport || Stage.writesViewport;
  if (Viewport) {
    Record.viewportArrayIndexVirtualRegAndComp = getVirtualRegisterAndComponent(*Viewport);
    Record.viewportArrayIndexVPCIndex = getVPCIndex(*Viewport);
  }
  return Values.getResult();
}

uint32_t fillGsPerStreamOutputs(Filling &F, metadata::PAVONA_GS_PER_STREAM_OUTPUTS &Record) {
  ObjectSection Outputs;
  if (uint32_t Failure = F.Context.getSection(SECT_OUTPUT_SYMBOLS, Outputs))
    return Failure;
  constexpr uint32_t MaxStreams = 4;
  for (uint32_t I = 0; I != Outputs.size(); ++I) {
    uint32_t Stream = Outputs.get<ZGPUObjSymbol>(I).arraySize;
    Record.numStreams = std::max(Record.numStreams, std::min(Stream + 1, MaxStreams));
  }
  auto ofStream = [](auto Fill) {
    return [Fill](auto &Element, uint64_t I, Filling &Inner) {
      Inner.Index = I | IndexIsStream;
      return Fill(Inner, Element);
    };
  };
  return F.fillArray(Record.numStreams, Record.vsdsgsOutputs, ofStream(fillVsdsgsOutputs)) |
         F.fillArray(Record.numStreams, Record.gsOutputs, ofStream(fillGsOutputs)) |
         F.fillArray(Record.numStreams, Record.outputSymbols, ofStream(fillOutputSymbols));
}

//===----------------------------------------------------------------------===//
// Tessellation
//===----------------------------------------------------------------------===//

uint32_t fillDsDesc(Filling &F, metadata::PAVONA_DS_DESC &Record) {
  DomainStageRecord Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_DOMAIN_STAGE, Stage))
    return Failure;
  Record.domainType = getDomainType(Stage.domain);
  if (!isGraphicsMode(F.Context)) {
    Record.inputControlPointCount = Stage.inputPoints;
    Record.outPrimType = Record.partitionType = Record.orientationType = Unknown;
    return MetadataResult::Success;
  }
  assert(Stage.outputPrimitive != DomainStageRecord::UnknownTriangles &&
         "The winding of tessellated triangles isn't known");
  Record.inputControlPointCount = Unknown;
  Record.outPrimType = Stage.outputPrimitive - 1;
  Record.partitionType = Stage.partitioning - 1;
  Record.orientationType = 1 - Stage.orientation;
  return MetadataResult::Success;
}

uint32_t fillDsInputs(Filling &F, metadata::PAVONA_DS_INPUTS &Record) {
  SystemValues Values(F.Context);
  if (auto Location = Values.find(Semantic::DomainLocation, {SECT_INPUT_SYMBOLS})) {
    Record.needsDomainU = Location->componentMask;
    Record.needsDomainV = Location->componentMask >> 1;
    Record.domainURegID = Values.getFullRegister(*Location);
    Record.domainVRegID = Record.domainURegID + 1;
  }
  if (auto Patch = Values.find(Semantic::RelativePatchId, {SECT_INPUT_SYMBOLS})) {
    Record.needsRelPatchID = 1;
    Record.relPatchIDRegID = Values.getFullRegister(*Patch);
  }
  return Values.getResult();
}

uint32_t fillHsDesc(Filling &F, metadata::PAVONA_HS_DESC &Record) {
  HullStageRecord Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_HULL_STAGE, Stage))
    return Failure;
  if (isGraphicsMode(F.Context)) { // the evaluation stage says it
    Record = {getDomainType(0), Unknown, Unknown, Unknown};
    return MetadataResult::Success;
  }
  Record = {getDomainType(Stage.domain), Stage.outputPrimitive - 1, Stage.partitioning - 1,
            1 - Stage.orientation};
  return MetadataResult::Success;
}

uint32_t fillHsInputs(Filling &F, metadata::PAVONA_HS_INPUTS &Record) {
  SystemValues Values(F.Context);
  if (auto Patch = Values.find(Semantic::RelativePatchId, {SECT_INPUT_SYMBOLS})) {
    Record.needsRelPatchID = 1;
    Record.relpatchIDRegID = Values.getFullRegister(*Patch);
  }
  return Values.getResult();
}

//===----------------------------------------------------------------------===//
// Merged stages
//===----------------------------------------------------------------------===//

uint32_t fillMergedShaderInputs(Filling &F, metadata::IBIS_MERGED_SHADER_INPUTS &Record) {
  SystemValues Values(F.Context);
  if (auto Info = Values.find(Semantic::MergedShaderInfo, {SECT_INPUT_SYMBOLS})) {
    Record.needsMergedShaderInfo = 1;
    Record.mergedShaderInfoRegID = Values.getFullRegister(*Info);
  }
  if (auto Id = Values.find(Semantic::PrimitiveId, {SECT_INPUT_SYMBOLS})) {
    StageSummary Stage;
    Values.add(F.Context.getRecord(SECT_STAGE_META_INFO, Stage));
    Record.needsPrimitiveID = bool(Stage.flags & StageFlag::NeedsPrimitiveId);
    Record.primitiveIDRegID = Values.getFullRegister(*Id);
  }
  return Values.getResult();
}

uint32_t fillVsdsMergedShaderDesc(Filling &F, metadata::IBIS_VSDS_MERGED_SHADER_DESC &Record) {
  StageSummary Stage;
  uint32_t Result = F.Context.getRecord(SECT_STAGE_META_INFO, Stage);
  Record.vertexSize = Stage.outputBytes;
  return Result;
}

uint32_t fillHsMergedShaderDesc(Filling &F, metadata::IBIS_HS_MERGED_SHADER_DESC &Record) {
  HullStageRecord Hull;
  StageSummary Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_HULL_STAGE, Hull))
    return Failure;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  Record.isControlPointBypass = Hull.bypassesPoints != 0;
  Record.inputControlPointCount = Hull.inputPoints;
  Record.outputControlPointCount = Hull.outputPoints;
  Record.patchConstSizeInBytes = Hull.patchBytes;
  Record.patchConstTessFactorSize = Hull.tessFactorBytes;
  Record.extraLocalMemorySize = Hull.extraLocalBytes;
  Record.vertexSize = Stage.outputBytes;
  return MetadataResult::Success;
}

uint32_t fillHsPsoMergedShaderDesc(Filling &F, metadata::PAVONA_HS_PSO_MERGED_SHADER_DESC &Record) {
  HullStageRecord Hull;
  StageSummary Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_HULL_STAGE, Hull))
    return Failure;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  Record.inputControlPointCount = Hull.inputPoints;
  Record.outputControlPointCount = Hull.outputPoints;
  Record.patchConstTessFactorSize = Hull.tessFactorBytes;
  Record.patchConstantSize = Hull.patchBytes;
  Record.primSizePerVertex = Stage.outputBytes;
  Record.primSize = Stage.primitiveBytes;
  if (!Record.primSize)
    Record.primSize =
        Record.primSizePerVertex * Hull.outputPoints + Hull.tessFactorBytes + Hull.patchBytes;
  return MetadataResult::Success;
}

uint32_t fillVsdsPsoPrimitiveSize(Filling &F, metadata::PAVONA_VSDS_PSO_PRIMITIVE_SIZE &Record) {
  StageSummary Stage;
  uint32_t Result = F.Context.getRecord(SECT_STAGE_META_INFO, Stage);
  Record.primSize = Stage.primitiveBytes;
  Record.primSizePerVertex = Stage.outputBytes;
  Record.hasUnknownVertexCount = Record.primSizePerVertex != 0;
  return Result;
}

//===----------------------------------------------------------------------===//
// Clip and cull distances
//===----------------------------------------------------------------------===//

namespace {

/// At most two vectors hold the distances.
struct DistanceVectors {
  uint32_t Count = 0;
  uint32_t Registers[2] = {}, VirtualRegisters[2] = {}, Masks[2] = {}, VPCIndices[2] = {};
};

DistanceVectors findVectors(SystemValues &Values) {
  DistanceVectors Vectors;
  constexpr uint32_t Plain[] = {Semantic::ClipCullVector0, Semantic::ClipCullVector1};
  constexpr uint32_t OfViews[] = {Semantic::ViewClipCullVector0, Semantic::ViewClipCullVector1};
  std::optional<ZGPUObjSymbol> Found[2];
  for (unsigned I = 0; I != 2; ++I) {
    Found[I] = Values.find(Plain[I], {SECT_OUTPUT_SYMBOLS});
    auto Views = Values.findAll({OfViews[I]}, SECT_OUTPUT_SYMBOLS);
    assert((!Found[I] || Views.empty()) &&
           "Multiview semantics and non multiview semantics cant coexist");
    if (!Views.empty())
      Found[I] = *std::min_element(Views.begin(), Views.end(), [](auto &A, auto &B) {
        return getVirtualRegister(A) < getVirtualRegister(B);
      });
  }
  Vectors.Count = Found[0] ? Found[1] ? 2 : 1 : 0;
  for (unsigned I = 0; I != Vectors.Count; ++I) {
    Vectors.Registers[I] = getPhysicalRegister(*Found[I], /*OfX=*/true);
    Vectors.VirtualRegisters[I] = getVirtualRegister(*Found[I]);
    Vectors.Masks[I] = Found[I]->componentMask;
    Vectors.VPCIndices[I] = getVPCIndex(*Found[I]);
  }
  return Vectors;
}

/// Single distances, which share vectors.
DistanceVectors groupDistances(SystemValues &Values, bool Strict,
                               metadata::IBIS_CLIPCULL_INFO &Record) {
  DistanceVectors Vectors;
  for (const ZGPUObjSymbol &Symbol :
       Values.findAll({Semantic::ClipDistance, Semantic::CullDistance}, SECT_OUTPUT_SYMBOLS)) {
    uint32_t Place = getVirtualRegister(Symbol);
    uint32_t VPCIndex = getVPCIndex(Symbol) - getVirtualRegisterAndComponent(Symbol) % 4;
    uint32_t Register = Values.getFullRegister(Symbol);
    unsigned I = 0;
    while (I != Vectors.Count && Vectors.VirtualRegisters[I] != Place)
      ++I;
    const char *Problem = nullptr;
    if (I == 2)
      Problem = "Too many virtual registers with clip/cull distances.\n";
    else if (I != Vectors.Count && Vectors.Registers[I] != Register)
      Problem =
          "Physical register mismatch for clip/cull distances with same virtual register id.\n";
    else if (I != Vectors.Count && Vectors.VPCIndices[I] != VPCIndex)
      Problem = "VPC Index mismatch for clip/cull distances with same virtual register id.\n";
    if (Problem && Strict)
      Values.fail(Problem);
    if (Values.failed())
      return Vectors;
    if (Problem)
      continue;
    if (I == Vectors.Count) {
      ++Vectors.Count;
      Vectors.VirtualRegisters[I] = Place;
      Vectors.VPCIndices[I] = VPCIndex;
      Vectors.Registers[I] = Register;
    }
    uint32_t Mask = Symbol.componentMask & 15;
    Vectors.Masks[I] |= Mask;
    auto &Usage =
        Symbol.type == Semantic::ClipDistance ? Record.clipUsageMask : Record.cullUsageMask;
    Usage |= Mask << (4 * I);
  }
  return Vectors;
}

} // namespace

uint32_t fillClipCullInfo(Filling &F, metadata::IBIS_CLIPCULL_INFO &Record) {
  SystemValues Values(F.Context);
  DistanceVectors Vectors;
  if (isGraphicsMode(F.Context)) {
    StageSummary Stage;
    if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
      return Failure;
    Record.clipUsageMask = Stage.clipMask;
    Record.cullUsageMask = Stage.cullMask;
    Vectors = findVectors(Values);
  } else {
    Vectors = groupDistances(Values, F.Context.strictMetadata, Record);
  }
  if (Values.failed())
    return Values.getResult();

  Record.numRegs = Vectors.Count;
  for (unsigned I = 0; I != Vectors.Count; ++I) {
    Vectors.VirtualRegisters[I] *= 4;
    if (F.Context.strictMetadata && F.Context.checksVPCIndices &&
        Vectors.VirtualRegisters[I] != Vectors.VPCIndices[I])
      Values.fail("Invalid VPC Index, should match virtual register, error in compiler-generated "
                  "metadata.\n");
  }
  auto copy = [&](const uint32_t(&Words)[2], const uint32_t *&Field) {
    Values.add(F.copyArray(makeArrayRef(Words, Vectors.Count), Field));
  };
  copy(Vectors.Registers, Record.regIDs);
  copy(Vectors.VirtualRegisters, Record.virtualRegAndComps);
  copy(Vectors.Masks, Record.compMasks);
  copy(Vectors.VPCIndices, Record.vpcIndexes);
  return Values.getResult();
}

//===----------------------------------------------------------------------===//
// Mesh shaders
//===----------------------------------------------------------------------===//

uint32_t fillMeshPayloadDesc(Filling &F, metadata::PAVONA_MESH_PAYLOAD_DESC &Record) {
  if (F.Context.getStage() == StageSlot::Mesh) {
    MeshStageRecord Stage;
    uint32_t Result = F.Context.getRecord(SECT_MESH_STAGE, Stage);
    Record.payloadSize = Stage.payloadBytes;
    return Result;
  }
  if (F.Context.getStage() == StageSlot::Task) {
    std::array<uint32_t, 3> Stage;
    uint32_t Result = F.Context.getRecord(SECT_AMPLIFICATION_STAGE, Stage);
    Record.payloadSize = Stage[0];
    return Result;
  }
  F.Context.report("Mesh payload desc is only for AS and MS.\n");
  return MetadataResult::Reported;
}

uint32_t fillMsOutputDesc(Filling &F, metadata::PAVONA_MS_OUTPUT_DESC &Record) {
  MeshStageRecord Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_MESH_STAGE, Stage))
    return Failure;
  Record.maxVertexCount = Stage.maxVertices;
  Record.maxPrimitiveCount = Stage.maxPrimitives;
  static constexpr uint32_t Topologies[] = {~0u, 1, 0, 2}; // lines, triangles, undefined
  if (!Stage.topology || Stage.topology >= std::size(Topologies)) {
    F.Context.report("Incorrect outputTopology data found.\n");
    return MetadataResult::Failure;
  }
  Record.outputTopology = Topologies[Stage.topology];
  Record.writesVisibilityStream = Stage.writesVisibility;
  Record.viewDependentVisibilityStream = Stage.visibilityViewStride != 0;
  Record.vertexPayloadSizePerWorkgroup = Stage.outputBytes;
  Record.vertexAttrSizePerWorkgroup = Stage.vertexBytes;
  Record.primitiveAttrSizePerWorkgroup = Stage.primitiveBytes;
  Record.indexBufferSizePerWorkgroup = Stage.indexBytes;
  Record.visibilityStreamSizePerWorkgroup = Stage.visibilityBytes;
  Record.vertexAttrViewStride = Stage.vertexViewStride;
  Record.primitiveAttrViewStride = Stage.primitiveViewStride;
  Record.indexBufferViewStride = Stage.indexViewStride;
  Record.reservedVisibilityStreamViewStride = Stage.visibilityViewStride;
  return MetadataResult::Success;
}

uint32_t fillMsOutputAttrStrides(Filling &F, metadata::PAVONA_MS_OUTPUT_ATTR_STRIDES &Record) {
  MeshStageRecord Stage;
  uint32_t Result = F.Context.getRecord(SECT_MESH_STAGE, Stage);
  Record.vertexStride = Stage.vertexStride;
  Record.primStride = Stage.primitiveStride;
  return Result;
}

} // namespace zcc
