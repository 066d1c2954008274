//===- StageRecords.h - What each stage tells of itself -------------------===//
//
// More records of a shader object's sections. Only those who describe a shader to the driver read
// these.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_SHADEROBJECT_STAGERECORDS_H
#define ZGPU_SHADEROBJECT_STAGERECORDS_H

#include "ShaderObject/Records.h"

namespace zgpu {

/// More bits of ZGPUShaderInfo::flags.
enum MoreShaderFlags : uint32_t {
  ShaderWritesA0InBranch = 1u << 14,
  ShaderHasTwoPreambles = 1u << 28
};

/// Codes of ZGPUObjSymbol::type: variables that the hardware gives or takes.
namespace Semantic {
enum : uint32_t {
  User = 0,
  FirstBarycentrics = 9, ///< six kinds: center, centroid, sample, each with and without perspective
  LastBarycentrics = 14,
  BarycentricCoordinate = 15,
  PointSize = 130,
  PointCoordinate = 131,
  Depth = 132,
  CoverageMaskOutput = 133,
  VertexId = 139,
  PrimitiveId = 140,
  InstanceId = 141,
  CoverageMaskInput = 142,
  FrontFacing = 143,
  SampleId = 144,
  DomainLocation = 145,
  ClipDistance = 150,
  CullDistance = 151,
  Position = 152, ///< also the fragment's
  Layer = 153,
  Viewport = 154,
  DepthGreaterEqual = 155,
  DepthLessEqual = 156,
  RelativePatchId = 162,
  MergedShaderInfo = 166,
  GeometryFlags = 167,
  VertexCount = 177,
  CenterW = 181,
  InnerCoverage = 204,
  Stencil = 205,
  ViewId = 206,
  ViewPosition = 207,
  ClipCullVector0 = 208,
  ClipCullVector1 = 209,
  FragmentXY = 210,
  FragmentZW = 211,
  DrawParameters = 212,
  FramebufferTime = 213,
  FoveationQuality = 214,
  PackedFragmentXY = 216,
  ShadingRate = 217,
  PrimitiveBuffer = 230,
  MeshPrimitiveId = 235,
  DrawId = 242,
  BaseVertex = 243,
  BaseInstance = 244,
  ViewViewport = 245, ///< these have a value for each view
  ViewLayer = 246,
  ViewShadingRate = 247,
  ViewPointSize = 248,
  ViewClipCullVector0 = 249,
  ViewClipCullVector1 = 250,
  SubDrawId = 251
};
} // namespace Semantic

/// More words of StageMetaInfo. Masks have a bit for each slot.
namespace stage_info {
enum : unsigned {
  OutputBytes = 1,        ///< of a vertex or a control point
  ImmediateConstants = 4, ///< DeviceMemoryRecord
  UniformBlocks = 7,
  Samplers = 8,
  Textures = 9,         ///< four words
  FetchedTextures = 13, ///< likewise
  Buffers = 17,         ///< two words; images too
  ImagesRead = 19,
  ImagesWritten = 21,
  BuffersRead = 23,
  BuffersWritten = 25,
  ImagesWithoutFormat = 27,
  DefaultConstants = 30, ///< DeviceMemoryRecord
  NumViews = 34,
  ClipMask = 36,
  CullMask = 37,
  YuvStandard = 38,
  ExternalSampler = 39,
  PrimitiveBytes = 40,
  NumUsedTextures = 42,
  MoreFlags = 44,
  FirstViewVarying = 45,
  ViewStride = 46
};
} // namespace stage_info

/// Bits of the word stage_info::Flags.
namespace StageFlag {
enum : uint32_t {
  IndexesConstantBuffers = 1u << 0,
  IndexesSamplers = 1u << 1,
  IndexesTextures = 1u << 2,
  NeedsPrimitiveId = 1u << 3,
  HasPushConstants = 1u << 6,
  RunsPerSample = 1u << 7,
  HasOrderedBuffers = 1u << 8,
  HasStereoRendering = 1u << 9,
  HasManyPositions = 1u << 10,
  ConvertsToYuv = 1u << 11,
  ConvertsFromYuv = 1u << 12,
  ConvertsExternalSampler = 1u << 13,
  SharesConstants = 1u << 14,
  HasBindlessTextures = 1u << 15,
  HasBindlessSamplers = 1u << 16,
  HasBindlessConstantBuffers = 1u << 17,
  HasBindlessBuffers = 1u << 18,
  NeedsDrawId = 1u << 19,
  NeedsBaseVertex = 1u << 20,
  NeedsBaseInstance = 1u << 21,
  HasBuffers = 1u << 22,
  HasConstantBuffers = 1u << 23,
  ReadsBindlessImages = 1u << 24,
  WritesBindlessImages = 1u << 25,
  MatchesBlocks = 1u << 27,
  FetchesFramebuffer = 1u << 28,
  WritesBindlessBuffers = 1u << 29,
  IncrementsLayer = 1u << 30,
  IncrementsViewport = 1u << 31
};
} // namespace StageFlag

/// Bits of the word stage_info::MoreFlags.
namespace MoreStageFlag {
enum : uint32_t {
  HasBlockMacros = 1u << 2,
  ReplicatesViews = 1u << 3, ///< for the outputs whose bits follow
  ExportsAllOutputs = 1u << 3,
  FirstViewOutput = 4,
  PassesVerticesThrough = 1u << 10
};
} // namespace MoreStageFlag

/// Memory that was made for an object before the driver asked for it.
struct DeviceMemoryRecord {
  uint32_t handleLow, handleHigh;
  uint32_t size;
  uint64_t getHandle() const { return uint64_t(handleHigh) << 32 | handleLow; }
};

/// SECT_STATISTICS
struct InstructionCountRecord {
  uint32_t fullAlu;
  uint32_t halfAlu;
  uint32_t reserved2;
  uint32_t efu;
  uint32_t flow;
  uint32_t textures;
  uint32_t texturesInLoops;
  uint32_t loadsAndStores;
  uint32_t vectorAlu;
  uint32_t scalarAlu;
};
static_assert(sizeof(InstructionCountRecord) == 40);

/// SECT_GEOMETRY_STAGE
struct GeometryStageRecord {
  uint32_t instances;
  uint32_t inputVertices;
  uint32_t inputPrimitive;  ///< 1 is the first kind
  uint32_t outputPrimitive; ///< likewise
  uint32_t extraLocalBytes;
  uint32_t maxOutputVertices;
  uint32_t writesViewport;
  uint32_t writesLayer;
  uint32_t reserved[3];
};
static_assert(sizeof(GeometryStageRecord) == 44);

/// SECT_HULL_STAGE
struct HullStageRecord {
  uint32_t reserved0;
  uint32_t inputPoints;
  uint32_t outputPoints;
  uint32_t reserved3;
  uint32_t patchBytes;
  uint32_t tessFactorBytes;
  uint32_t outputPrimitive;
  uint32_t domain;
  uint32_t partitioning;
  uint32_t bypassesPoints;
  uint32_t extraLocalBytes;
  uint32_t orientation;
  uint32_t reserved12[2];
};
static_assert(sizeof(HullStageRecord) == 56);

/// SECT_DOMAIN_STAGE
struct DomainStageRecord {
  uint32_t inputPoints;
  uint32_t domain;
  uint32_t outputPrimitive;
  uint32_t partitioning;
  uint32_t orientation;
  uint32_t reserved[2];
  static constexpr uint32_t UnknownTriangles = 5; ///< a triangle whose winding nobody has set
};
static_assert(sizeof(DomainStageRecord) == 28);

/// SECT_PIXEL_STAGE
struct PixelStageRecord {
  uint32_t flags; ///< PixelFlags
  uint32_t numInputComponents;
  uint32_t reserved[10];
};
static_assert(sizeof(PixelStageRecord) == 48);

enum PixelFlags : uint32_t {
  PixelReadsVaryings = 1u << 0,
  PixelTestsDepthEarly = 1u << 1,
  PixelNeedsFineDerivatives = 1u << 2,
  PixelHasPostDepthCoverage = 1u << 3,
  PixelBlendsTwoSources = 1u << 4,
  PixelRunsPerFragment = 1u << 5,
  PixelNeedsSampleId = 1u << 6,
  PixelReadsDepthAttachment = 1u << 7
};

/// SECT_COMPUTE_BUILTINS: uniform registers.
struct ComputeBuiltinRecord {
  uint32_t used; ///< ComputeBuiltins
  uint32_t groupId;
  uint32_t groupSize;
  uint32_t groupOffset;
};
static_assert(sizeof(ComputeBuiltinRecord) == 16);

enum ComputeBuiltins : uint32_t {
  ComputeNeedsGroupId = 1,
  ComputeNeedsGroupSize = 2,
  ComputeNeedsGroupOffset = 4
};

/// SECT_CONST_BUF_USAGE
struct ConstBufferUsageRecord {
  uint32_t fullyMappedSlots;
  uint32_t neededRegisters;
};

/// SECT_MESH_STAGE
struct MeshStageRecord {
  uint32_t maxVertices, maxPrimitives;
  uint32_t topology;
  uint32_t writesVisibility;
  uint32_t workgroupBytes[5]; ///< payload, vertices, primitives, indices, visibility
  uint32_t vertexStride, primitiveStride;
  uint32_t viewStrides[4]; ///< vertices, primitives, indices, visibility
  uint32_t payloadBytes;
  uint32_t reserved[2];
};
static_assert(sizeof(MeshStageRecord) == 72);

/// SECT_MESH_VERTEX_ATTRIBUTES
struct MeshVertexAttributeRecord {
  uint32_t offset, reserved1, numComponents, format, registerId, writeMask, varying, semantic;
};

/// SECT_MESH_PRIMITIVE_ATTRIBUTES
struct MeshPrimitiveAttributeRecord {
  uint32_t offset, reserved1, numVaryings, firstVarying;
};

/// SECT_STREAM_OUTPUT_ELEMENTS
struct CapturedOutputRecord {
  uint32_t stream, virtualRegister, component, numComponents, byteOffset, buffer;

  uint32_t getFirstComponent() const { return (virtualRegister & 0xFFFFF) * 4 + (component & 3); }
};

/// SECT_MESH_PRIMITIVE_ATTRIBUTES_ENABLED: what passes through without a variable. Bit 0 counts.
struct PassedOutputRecord {
  uint32_t viewport, layer, shadingRate;
};

} // namespace zgpu

#endif
