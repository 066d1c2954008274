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

} // namespace zcc

#endif
