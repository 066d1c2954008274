//===- StageRecords.h - What each stage tells of itself -------------------===//
//
// More records of a shader object's sections. Only those who describe a shader to the driver read
// these.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_SHADEROBJECT_STAGERECORDS_H
#define ZGPU_SHADEROBJECT_STAGERECORDS_H

#include "Foundation/Semantics.h"
#include "Foundation/StageRecords.h"
#include "ShaderObject/Records.h"

namespace zgpu {

/// More bits of ZGPUShaderInfo::flags.
enum MoreShaderFlags : uint32_t {
  ShaderWritesA0InBranch = 1u << 14,
  ShaderHasTwoPreambles = 1u << 28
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

} // namespace zgpu

#endif
