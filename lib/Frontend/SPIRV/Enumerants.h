//===- Enumerants.h - SPIR-V's numbers and what they are to us -------------===//
//
// The enumerations hold the values that the front end asks for. The functions
// translate a value into our own numbering.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_ENUMERANTS_H
#define ZCC_FRONTEND_SPIRV_ENUMERANTS_H

#include <cstdint>

namespace zcc {

struct DecorationInfo;

/// What an id or a decoration is when the module doesn't give it.
constexpr uint32_t NoId = ~0u;

enum StorageClass : uint32_t {
  StorageClassUniformConstant = 0,
  StorageClassInput = 1,
  StorageClassUniform = 2,
  StorageClassOutput = 3,
  StorageClassWorkgroup = 4,
  StorageClassPrivate = 6,
  StorageClassFunction = 7,
  StorageClassPushConstant = 9,
  StorageClassStorageBuffer = 12,
  StorageClassTileAttachmentTESSALY = 4491,
  StorageClassCallableDataKHR = 5328,
  StorageClassIncomingCallableDataKHR = 5329,
  StorageClassRayPayloadKHR = 5338,
  StorageClassHitAttributeKHR = 5339,
  StorageClassIncomingRayPayloadKHR = 5342,
  StorageClassShaderRecordBufferKHR = 5343,
  StorageClassPhysicalStorageBuffer = 5349,
  StorageClassTaskPayloadWorkgroupEXT = 5402,
};

/// What no other invocation sees can't change while nobody looks.
constexpr bool isOwnMemory(uint32_t StorageClass) {
  return StorageClass == StorageClassInput || StorageClass == StorageClassPrivate ||
         StorageClass == StorageClassFunction;
}

enum ExecutionModel : uint32_t {
  ModelVertex = 0,
  ModelTessellationControl = 1,
  ModelTessellationEvaluation = 2,
  ModelGeometry = 3,
  ModelFragment = 4,
  ModelGLCompute = 5,
  ModelKernel = 6,
  ModelRayGenerationKHR = 5313,
  ModelIntersectionKHR = 5314,
  ModelAnyHitKHR = 5315,
  ModelClosestHitKHR = 5316,
  ModelMissKHR = 5317,
  ModelCallableKHR = 5318,
  ModelTaskEXT = 5364,
  ModelMeshEXT = 5365,
};

enum BuiltIn : uint32_t {
#define SPIRV(Number, Name, Symbol) BuiltIn##Name = Number,
#define SPIRV_UNSUPPORTED SPIRV
#include "Symbols/BuiltInVariables.def"
  BuiltInPrimitivePointIndicesEXT = 5294,
  BuiltInPrimitiveLineIndicesEXT = 5295,
  BuiltInPrimitiveTriangleIndicesEXT = 5296,
};

/// The dimension of an image type.
enum ImageDim : uint32_t { Dim1D, Dim2D, Dim3D, DimCube, DimRect, DimBuffer, DimSubpassData };

/// A variable or member with this qualifier is passed over.
constexpr uint32_t UnsupportedBuiltInQualifier = 203;

inline bool isRayStage(uint32_t ExecutionModel) {
  return ExecutionModel >= ModelRayGenerationKHR && ExecutionModel <= ModelCallableKHR;
}

/// From the fragment stage on RelaxedPrecision means 16 bits.
inline bool honoursRelaxedPrecision(uint32_t ExecutionModel) {
  return ExecutionModel >= ModelFragment;
}

/// The storage qualifier of a symbol. `builtIn` is NoId for a variable that is none.
uint32_t mapBuiltInToQualifier(uint32_t builtIn, uint32_t storageClass, uint32_t executionModel,
                               bool perPrimitive);

/// The category of a symbol.
uint32_t mapStorageClassToStorageKind(uint32_t storageClass, uint32_t executionModel);

/// The type manager's code of an image format, 0 for those that have none.
uint32_t mapImageFormat(uint32_t imageFormat);

/// The IR builder's number of a stage.
uint32_t mapExecutionModelToStage(uint32_t executionModel);

/// Null for a built-in that GLSL doesn't have.
const char *getBuiltInName(uint32_t builtIn);

} // namespace zcc

#endif
