//===- StageRecords.h - What travels with a stage -------------------------===//
//
// Records of 32-bit words that each module carries from its front end to the shader object, where
// the driver's tables are made of them. A record is the value of a global variable or the operand
// of a node in a named list; readMetaRecord and getMetaWords (MetaWords.h) convert both.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_STAGERECORDS_H
#define ZGPU_FOUNDATION_STAGERECORDS_H

#include <cstdint>

namespace zgpu {

/// Memory that was made for an object before the driver asked for it.
struct DeviceMemoryRecord {
  uint32_t handleLow, handleHigh;
  uint32_t size;
  uint64_t getHandle() const { return uint64_t(handleHigh) << 32 | handleLow; }
};

/// `__tessaly_DXMetaInfo`, SECT_STAGE_META_INFO. Masks have a bit for each slot. The front end
/// writes it, the linker adds what it has bound where, and the back end what only the code shows.
struct StageSummary {
  uint32_t reserved0;
  uint32_t outputBytes; ///< of a vertex or a control point; all ones until the linker knows it
  uint32_t codeBytes;   ///< from the back end, as doubleWaves and codeChecksum
  uint32_t doubleWaves;
  DeviceMemoryRecord immediateConstants;
  uint32_t uniformBlocks;
  uint32_t samplers;
  uint32_t textures[4];
  uint32_t fetchedTextures[4]; ///< textures of which the shader reads single texels
  uint32_t buffers[2];         ///< images too
  uint32_t imagesRead[2];
  uint32_t imagesWritten[2];
  uint32_t buffersRead[2];
  uint32_t buffersWritten[2];
  uint32_t imagesWithoutFormat[2];
  uint32_t flags; ///< StageFlag
  DeviceMemoryRecord defaultConstants;
  uint32_t reserved33;
  uint32_t numViews;
  uint32_t reserved35;
  uint32_t clipMask; ///< which of the eight distances these are
  uint32_t cullMask;
  uint32_t yuvStandard;
  uint32_t externalSampler;
  uint32_t primitiveBytes;
  uint32_t sourceChecksum;
  uint32_t numUsedSamplers; ///< the driver knows them as textures
  uint32_t codeChecksum;
  uint32_t moreFlags;        ///< MoreStageFlag
  uint32_t firstViewVarying; ///< component where those of view 0 are
  uint32_t viewStride;       ///< components from one view to the next
  uint32_t reserved47;
};
static_assert(sizeof(StageSummary) == 192);

/// Bits of StageSummary::flags.
namespace StageFlag {
enum : uint32_t {
  IndexesConstantBuffers = 1u << 0,
  IndexesSamplers = 1u << 1,
  IndexesTextures = 1u << 2,
  NeedsPrimitiveId = 1u << 3,
  WritesImages = 1u << 4,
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

/// Bits of StageSummary::moreFlags.
namespace MoreStageFlag {
enum : uint32_t {
  HasBlockMacros = 1u << 2,
  ReplicatesViews = 1u << 3, ///< for the outputs whose bits follow
  ExportsAllOutputs = 1u << 3,
  FirstViewOutput = 4,
  PassesVerticesThrough = 1u << 10
};
} // namespace MoreStageFlag

/// `__tessaly_GSMetaInfo`, SECT_GEOMETRY_STAGE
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

/// `__tessaly_HSMetaInfo`, SECT_HULL_STAGE
struct HullStageRecord {
  uint32_t reserved0;
  uint32_t inputPoints;
  uint32_t outputPoints;
  uint32_t pointBytes; ///< of all output points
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

/// `__tessaly_DSMetaInfo`, SECT_DOMAIN_STAGE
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

/// `__tessaly_PSMetaInfo`, SECT_PIXEL_STAGE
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

/// `!zgpu.ms.metadata`, SECT_MESH_STAGE
struct MeshStageRecord {
  uint32_t maxVertices, maxPrimitives;
  uint32_t topology; ///< Topology
  uint32_t writesVisibility;
  /// Of a work group: all of its outputs, then the parts.
  uint32_t outputBytes, vertexBytes, primitiveBytes, indexBytes, visibilityBytes;
  uint32_t vertexStride, primitiveStride;
  /// From one view to the next; 0 when all views have the same.
  uint32_t vertexViewStride, primitiveViewStride, indexViewStride, visibilityViewStride;
  uint32_t payloadBytes; ///< from the task shader
  uint32_t reserved[2];

  enum Topology : uint32_t { Lines = 1, Triangles = 2, Points = 3 };
  /// Indices of 16 bits, and a word for the primitive behind them.
  uint32_t getEntryBytes() const { return topology == Lines ? 6 : 8; }
};
static_assert(sizeof(MeshStageRecord) == 72);

/// `!zgpu.ms.prim.attr.enabled`, SECT_MESH_PRIMITIVE_ATTRIBUTES_ENABLED: what passes through
/// without a variable. Bit 0 counts.
struct PassedOutputRecord {
  uint32_t viewport, layer, shadingRate;
};

/// `!zgpu.as.metadata`, SECT_AMPLIFICATION_STAGE
struct TaskStageRecord {
  uint32_t payloadBytes;
  uint32_t reserved[2];
};
static_assert(sizeof(TaskStageRecord) == 12);

/// SECT_SUBSTATES: a function that the driver starts by itself.
struct SubstateRecord {
  uint32_t firstWord, numWords;
  uint32_t orderingFlags;
  uint32_t afterCount, afterMask; ///< of the functions that must run before
  uint32_t localBytes;
  uint32_t constRegs;
  uint32_t flags;                        ///< SubstateFlags
  uint32_t fullRegisters, halfRegisters; ///< in components
  uint32_t constantLevels;
};
static_assert(sizeof(SubstateRecord) == 44);

enum SubstateFlags : uint32_t {
  SubstateUsesSharedConstants = 1u << 1,
  SubstateConstRamMode = 1u << 2, ///< the lowest bit of three
  SubstateHasEarlyPreamble = 1u << 5,
  SubstateHasDefaultBuffer = 1u << 6,
  SubstateHasSinglePool = 1u << 7,
  SubstatePrivateMemoryIsPerFiber = 1u << 8,
  SubstateBroadcastsLocalMemory = 1u << 20
};

} // namespace zgpu

#endif
