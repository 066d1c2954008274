//===- StructuredOptions.h - Options that are whole structures ------------===//
//
// They come in the driver's own layout, or as an element of a logged request. CompileData has a
// function for each, which gives the records below. What they point to lives as long as the
// request.
//
// Numbers like numBuffers are what the request says. Lists are as long as they are.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_STRUCTUREDOPTIONS_H
#define ZCC_REQUEST_STRUCTUREDOPTIONS_H

#include "llvm/ADT/ArrayRef.h"
#include <cstdint>
#include <optional>

namespace zcc {

struct CompileData;

//===----------------------------------------------------------------------===//
// Buffers
//===----------------------------------------------------------------------===//

/// A buffer that the driver binds for a shader.
struct HardwareBufferRecord {
  uint32_t bufferType = 0;
  uint32_t bufferLocation = 0;
  uint32_t resourceIndex = 0;
  uint32_t bindlessBase = 0; ///< all ones: none
  uint32_t bindlessOffset = 0;
  uint32_t bufferOffset = 0;
  uint32_t pointerOffset = 0;
  uint32_t bufferSize = 0;
  uint32_t shaderVisibility = 0;
};

struct BufferListRecord {
  uint32_t numBuffers = 0;
  llvm::ArrayRef<HardwareBufferRecord> buffers;
};

/// Where buffers lie: codes of HardwareBufferRecord::bufferLocation.
namespace BufferLocation {
enum : uint32_t { InRegisters = 21 }; ///< offset and size count registers
}

/// The buffer of this type in all lists of the request, or nothing.
std::optional<HardwareBufferRecord> findHardwareBuffer(CompileData &Data, uint32_t Type);

//===----------------------------------------------------------------------===//
// Rays
//===----------------------------------------------------------------------===//

/// The value of a specialization constant, or of another resource.
struct SpecializationValues {
  uint32_t shaderStageMask = 0;
  uint32_t resourceCategory = 0;     ///< 0: a specialization constant
  uint32_t resourceIdentityType = 0; ///< 0: it has a name, 1: a number
  const char *resourceName = nullptr;
  uint32_t resourceConstantId = 0;
  llvm::ArrayRef<char> resourceValue;
  uint64_t resourceValueSize = 0;
};

/// A file with code that takes the place of a stage's own.
struct CompilerInternalStage {
  const char *fileName = nullptr;
};

struct RayShaderStage {
  uint32_t flags = 0;
  uint32_t stage = 0; ///< ray generation 0, miss 2, closest hit 9 ...
  llvm::ArrayRef<char> shaderSource;
  uint64_t shaderSize = 0;
  const char *pName = nullptr; ///< of the entry point; null: main
  uint32_t specializationCount = 0;
  llvm::ArrayRef<SpecializationValues> specializationValues;
  const CompilerInternalStage *CIStage = nullptr;
  uint32_t shaderCRC = 0;
};

/// The shaders of a ray pipeline.
struct RayShaderStageList {
  uint32_t numStages = 0;
  llvm::ArrayRef<RayShaderStage> pStages;
};

/// Ray shaders from other requests. Only how many there are.
struct RayLibraryList {
  uint32_t numLibraries = 0;
  uint32_t numCollections = 0;
};

/// What each trace of a ray gets in place of the shader's own arguments.
struct TraceRayOverride {
  uint32_t rayFlags = 0;
  uint32_t cullMask = 0;
  uint32_t SBTOffset = 0;
  uint32_t SBTStride = 0;
  uint32_t missIndex = 0;
  float tMin = 0;
  float tMax = 0;
  float originX = 0;
  float originY = 0;
  float originZ = 0;
  float directionX = 0;
  float directionY = 0;
  float directionZ = 0;
  uint32_t overrideMask = 0; ///< which of them count
};

//===----------------------------------------------------------------------===//
// Links
//===----------------------------------------------------------------------===//

/// Data that takes the place of a shader.
struct ReplacementShader {
  uint32_t shaderType = 0;
  uint64_t dataSize = 0;
  llvm::ArrayRef<char> data;
};

struct ReplacementShaderList {
  uint32_t numReplacementShaders = 0;
  llvm::ArrayRef<ReplacementShader> pReplacementShaders;
};

struct ColorAttachmentLocationList {
  uint32_t numColorAttachmentCount = 0;
  llvm::ArrayRef<uint32_t> pColorAttachmentLocations;
};

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

namespace capture {

/// How a video texture's colours are coded.
struct ColorSpaceTransform {
  uint32_t model = 0;
  uint32_t encoding = 0;
  uint32_t bitdepth = 0;
};

/// A resource in the layout of a ray pipeline. Links have a record of their own (ElementLists.h).
struct BindGroupElement {
  uint32_t shaderStageMask = 0;
  uint32_t bindlessIndex = 0; ///< the descriptor set
  uint32_t elementType = 0;
  uint32_t elementCount = 0;
  uint32_t elementOffset = 0; ///< the binding
  uint32_t slotType = 0;
  uint32_t descriptorSetOffset = 0;
  uint32_t hwSlot = 0;
  uint32_t unsizedArraySizeIndex = 0;
  uint32_t baseShaderRegister = 0;
  uint32_t registerSpace = 0;
  uint8_t subsampled = 0;
  uint8_t subsampledCB = 0;
  uint8_t packedImage = 0;
  llvm::ArrayRef<ColorSpaceTransform> colorSpaceTransform;
  uint32_t strideInBytes = 0;
  uint32_t dynamicOffsetArrayIndex = 0;
  uint8_t isDynamic = 0;
  uint8_t isPartiallyBound = 0;
};

} // namespace capture

//===----------------------------------------------------------------------===//
// Dumps of a ray dispatch
//===----------------------------------------------------------------------===//

struct DispatchInfo {
  uint32_t uDispatchFlags = 0;
  uint32_t uDispatchRaysIndex = 0;
  uint32_t uTopLevelPipelineCRC = 0;
};

/// Addresses and sizes of what the scheduler of rays works with.
struct DispatchAllocations {
  uint64_t schedulerContext = 0;
  uint64_t substateToMailbox = 0;
  uint64_t mailboxToSubstate = 0;
  uint64_t mailboxCounts = 0;
  uint64_t mailboxBuffer = 0;
  uint64_t rayData = 0;
  uint64_t rayStack = 0;
  uint64_t traversalStackBuffer = 0;
  uint32_t schedulerContextSize = 0;
  uint32_t substateToMailboxSize = 0;
  uint32_t mailboxToSubstateSize = 0;
  uint32_t mailboxCountsSize = 0;
  uint32_t mailboxBufferSize = 0;
  uint32_t rayDataAllocSize = 0;
  uint32_t rayStackAllocSize = 0;
  uint32_t traversalStackBufferSize = 0;
};

/// A hit group.
struct StateObjectExport {
  uint32_t uBaseSubstate = 0;
  uint32_t uAnyHitSubstate = 0;
  uint32_t uIntersectionSubstate = 0;
  uint32_t uExportType = 0;
  uint64_t uWideStringLength = 0;
  const char *pName = nullptr;
  llvm::ArrayRef<uint32_t> pWideName;
};

struct StateObjectShader {
  uint32_t uBaseSubstate = 0;
  uint32_t uSubstateCount = 0;
  uint32_t uShaderCRC = 0;
  uint32_t uExportType = 0;
  uint64_t uWideStringLength = 0;
  const char *pName = nullptr;
  llvm::ArrayRef<uint32_t> pWideName;
};

struct StateObject {
  uint32_t uNumExports = 0;
  uint32_t uNumShaders = 0;
  uint32_t uPipelineCRC = 0;
  uint64_t uWideStringLength = 0;
  uint64_t pHandle = 0;
  const char *pName = nullptr;
  llvm::ArrayRef<uint32_t> pWideName;
  llvm::ArrayRef<StateObjectExport> pExports;
  llvm::ArrayRef<StateObjectShader> pShaders;
};

/// A state object, and the places in the list of those that it is made of.
struct StateObjectTree {
  const StateObject *pStateObject = nullptr;
  uint32_t uNumParents = 0;
  llvm::ArrayRef<uint32_t> puParents;
};

struct StateObjectList {
  uint32_t uNumStateObjects = 0;
  uint32_t uTopLevelIndex = 0;
  llvm::ArrayRef<StateObjectTree> pStateObjects;
};

} // namespace zcc

#endif
