//===- StructuredOptions.h - Options that are whole structures ------------===//
//
// They come in the driver's own layout, or as an element of a logged request. CompileData has a
// function for each, which gives the records below.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_STRUCTUREDOPTIONS_H
#define ZCC_REQUEST_STRUCTUREDOPTIONS_H

#include <cstdint>
#include <optional>
#include <vector>

namespace zcc {

struct CompileData;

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

/// numBuffers is what the request says. The list is as long as it is.
struct BufferListRecord {
  uint32_t numBuffers = 0;
  std::vector<HardwareBufferRecord> buffers;
};

/// Where buffers lie: codes of HardwareBufferRecord::bufferLocation.
namespace BufferLocation {
enum : uint32_t { InRegisters = 21 }; ///< offset and size count registers
}

/// The buffer of this type in all lists of the request, or nothing.
std::optional<HardwareBufferRecord> findHardwareBuffer(CompileData &Data, uint32_t Type);

/// Data that takes the place of a shader.
struct ReplacementShader {
  uint32_t shaderType = 0;
  uint64_t dataSize = 0; ///< as the request says
  const void *data = nullptr;
  uint64_t length = 0;
};

struct ReplacementShaderList {
  uint32_t numReplacementShaders = 0;
  std::vector<ReplacementShader> shaders;
};

struct ColorAttachmentLocationList {
  uint32_t numColorAttachmentCount = 0;
  const uint32_t *locations = nullptr;
  uint64_t count = 0;
};

} // namespace zcc

#endif
