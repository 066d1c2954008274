//===- MeshLaunch.h - What task and mesh shaders find, and what they leave -===//
//
// Both run as compute shaders, in chunks of work-groups that the driver chooses: chunkSize by 1 by
// 1, from which the shader finds its gl_WorkGroupID. The first constant registers say where
// everything is: TaskConstants for a task shader, MeshConstants for a mesh shader, and for a
// fragment shader with needsPrimitiveAttributeBuffer (PAVONA_PS_GENERATED_INPUTS) the address of
// the primitives of the draw. Sizes are in PAVONA_MESH_PAYLOAD_DESC and in PAVONA_MS_OUTPUT_DESC,
// here Out:
//
//   vertices     Out.vertexAttrSizePerWorkgroup for each work-group, views Out.vertexAttrViewStride
//                apart in it, and PAVONA_MS_OUTPUT_ATTR_STRIDES::vertexStride for each vertex
//   primitives   the same with Out.primitiveAttr... and primStride
//   indices      Out.indexBufferSizePerWorkgroup and Out.indexBufferViewStride; then for each
//                primitive 16 bits for each corner, 3 or with lines 2, and PrimitiveWord
//   counts       32 bits for each work-group of the chunk with its primitives, and behind all
//                these as many with its vertices
//   visibility   with Out.writesVisibilityStream: for each view of the chunk and each work-group
//                Out.visibilityStreamSizePerWorkgroup, with a bit for each primitive that is drawn
//
// Then the GPU draws the primitives of each work-group, whose indices count its own vertices. What
// of this goes to the fragments, PAVONA_MS_VSPASSTHRU_LIST of the stage SelectMeshVertexStage says:
// offsets in a vertex, and the components (vpcId) that the hardware interpolates.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_MESHLAUNCH_H
#define ZCC_MESHLAUNCH_H

#include <cstddef>
#include <cstdint>

namespace zcc {

struct TaskConstants {
  uint32_t chunk;        ///< its number in the draw
  uint32_t chunkSize;    ///< in work-groups
  uint64_t started;      ///< address of a StartedMeshes for each work-group of the chunk
  uint64_t payloads;     ///< address of a payload for each
  uint32_t numGroups[3]; ///< of the draw
};

/// What a task shader wants.
struct StartedMeshes {
  uint32_t count; ///< of mesh shaders; 0: nothing else counts
  uint32_t xAndY; ///< width - 1, and from bit 16 on height - 1
  uint32_t z;     ///< depth - 1
  uint32_t task[3];
};

struct MeshConstants {
  uint32_t chunk;     ///< its number among those of the task, or of the draw
  uint32_t chunkSize; ///< in work-groups
  // Addresses, of this chunk's part.
  uint64_t payloads; ///< as the task shaders have left them
  uint64_t vertices;
  uint64_t primitives;
  uint64_t indices;
  uint64_t counts;
  uint64_t visibility;
  uint32_t task;         ///< place of its payload
  uint32_t numGroups[3]; ///< that the task has started, or of the draw
};
static_assert(sizeof(StartedMeshes) == 24 && offsetof(TaskConstants, numGroups) == 24 &&
              offsetof(MeshConstants, numGroups) == 60);

/// What stands behind the corners of a primitive: viewport, shading rate and layer.
struct PrimitiveWord {
  uint16_t viewport : 4, shadingRate : 4, layer : 8;
};

} // namespace zcc

#endif
