//===- RayPipelineRecord.h - What a module says of its ray pipeline --------===//

#ifndef ZGPU_FOUNDATION_RAYPIPELINERECORD_H
#define ZGPU_FOUNDATION_RAYPIPELINERECORD_H

#include <cstdint>

namespace llvm {
class Module;
}

namespace zgpu {

/// `zgpu.raypipeline.data`: the words of the object's SECT_RAY_PIPELINE.
struct RayPipelineRecord {
  uint32_t stackBytes; ///< of a shader's frames, in the ray's stack
  uint32_t rayBytes;   ///< of a ray's record; 0 when no shader needs one
  uint32_t stageKind;
  uint32_t subState; ///< of a traversal module
  uint32_t maxAttributeBytes, maxPayloadBytes, maxRecursionDepth;
  uint32_t skippedGeometry; ///< 0x100 no triangles, 0x200 no boxes

  static constexpr uint32_t LargeRay = 264, SmallRay = 216;
  /// Without boxes attributes are two floats.
  uint32_t getRayBytes() const { return skippedGeometry & 0x200 ? SmallRay : LargeRay; }
};

/// All 0 when the module has none.
RayPipelineRecord readRayPipelineRecord(const llvm::Module &M);
void writeRayPipelineRecord(llvm::Module &M, const RayPipelineRecord &Record);

} // namespace zgpu

#endif
