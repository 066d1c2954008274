/*
 * Translates SPIR-V's numbers into the compiler's own. Built-ins go through a table that
 * BuiltInVariables.def fills at compile time; findBuiltIn picks a row by number and by a role,
 * which mapBuiltInToQualifier derives from storage class and stage. Only when no row fits does the
 * storage class decide the qualifier. The other mappings are switches whose default covers what
 * they don't list, and nothing here changes any state.
 */
#include "Frontend/SPIRV/Enumerants.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuilderState.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/GlslType.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

namespace {

/// SPIR-V has one variable where we may have three.
enum class BuiltInRole : uint8_t { Any, Output, InRays };

struct BuiltInRow {
  uint32_t Qualifier;
  uint32_t Number = NoId;
  BuiltInRole Role = BuiltInRole::Any;
  const char *Symbol = nullptr;
};

// BUILT_IN opens a row with the qualifier, and the SPIRV macros in Languages continue the same
// initializer, hence their leading commas. Where Languages is empty, Number stays NoId and
// findBuiltIn doesn't return the row.
constexpr BuiltInRow BuiltInTable[] = {
#define BUILT_IN(Number, Name, Place, Width, Semantic, Index, Languages) {Evq##Name Languages},
#define SPIRV(Number, Name, Symbol) , Number, BuiltInRole::Any, Symbol
#define SPIRV_OUTPUT(Name) , BuiltIn##Name, BuiltInRole::Output
#define SPIRV_IN_RAYS(Name) , BuiltIn##Name, BuiltInRole::InRays
#define SPIRV_UNSUPPORTED(Number, Name, Symbol) {EvqUnsupported, Number, BuiltInRole::Any, Symbol},
#include "Symbols/BuiltInVariables.def"
};

/// The row for the role, or else the one for all. Null for the shader's own variables.
const BuiltInRow *findBuiltIn(uint32_t Number, BuiltInRole Role) {
  // A row with the exact role beats one for Any, whichever comes first in the table. The test
  // against NoId is needed because rows without a SPIR-V number hold that very value and would
  // match a variable that is no built-in.
  const BuiltInRow *Found = nullptr;
  for (const BuiltInRow &Row : BuiltInTable)
    if (Row.Number == Number && Number != NoId &&
        (Row.Role == Role || Row.Role == BuiltInRole::Any))
      if (!Found || Row.Role == Role)
        Found = &Row;
  return Found;
}

} // namespace

uint32_t mapBuiltInToQualifier(uint32_t builtIn, uint32_t storageClass, uint32_t executionModel,
                               bool perPrimitive) {
  const BuiltInRole Role = storageClass == StorageClassOutput ? BuiltInRole::Output
                           : isRayStage(executionModel)       ? BuiltInRole::InRays
                                                              : BuiltInRole::Any;
  if (const BuiltInRow *Row = findBuiltIn(builtIn, Role))
    return Row->Qualifier;

  switch (storageClass) {
  case StorageClassUniformConstant:
  case StorageClassTileAttachmentTESSALY:
    return EvqUniform;
  case StorageClassInput:
    if (executionModel == ModelVertex)
      return EvqAttribute;
    if (executionModel == ModelFragment)
      return perPrimitive ? unsigned(EvqPrimitiveInput) : EvqVaryingIn;
    return EvqInput;
  case StorageClassUniform:
  case StorageClassPushConstant:
    return EvqUniformBuffer;
  case StorageClassOutput:
    if (executionModel == ModelVertex)
      return EvqVaryingOut;
    if (executionModel == ModelFragment)
      return EvqFragOut;
    return executionModel == ModelMeshEXT && perPrimitive ? unsigned(EvqPrimitiveOutput)
                                                          : EvqOutput;
  case StorageClassWorkgroup:
    return EvqShared;
  default:
    return EvqTemporary;
  }
}

uint32_t mapStorageClassToStorageKind(uint32_t storageClass, uint32_t executionModel) {
  switch (storageClass) {
  case StorageClassInput:
    if (isRayStage(executionModel))
      return zgpu::LGT_BUILTIN_INPUT;
    // Relies on the order of the numbers: vertex, both tessellation stages and geometry are 0 to
    // 3.
    if (executionModel <= ModelGeometry)
      return zgpu::LGT_ATTRIBUTE;
    return executionModel == ModelFragment ? zgpu::LGT_INTERPOLATED_VARYING : zgpu::LGT_VARYING;
  case StorageClassUniform:
  case StorageClassPushConstant:
    return zgpu::LGT_UNIFORM;
  case StorageClassOutput:
    return executionModel <= ModelGeometry ? zgpu::LGT_VARYING : zgpu::LGT_BUILTIN_OUTPUT;
  case StorageClassPrivate:
    return zgpu::LGT_INPUT_8;
  case StorageClassFunction:
    return FunctionCategory;
  default:
    return zgpu::LGT_BUILTIN_OUTPUT;
  }
}

// The codes run without gaps: 1 to 5 for floats, 6 to 9 for signed formats (21 - 15 = 6), 10 to 13
// for unsigned ones (30 - 20 = 10), then 14 to 16 for Rg32f, Rg32i and Rg32ui.
uint32_t mapImageFormat(uint32_t imageFormat) {
  switch (imageFormat) {
  case 1: // Rgba32f, Rgba16f, R32f, Rgba8, Rgba8Snorm
  case 2:
  case 3:
  case 4:
  case 5:
    return imageFormat;
  case 6: // Rg32f
    return 14;
  case 21: // Rgba32i, Rgba16i, Rgba8i, R32i
  case 22:
  case 23:
  case 24:
    return imageFormat - 15;
  case 25: // Rg32i
  case 41: // R64i has the same 8 bytes
    return 15;
  case 30: // Rgba32ui, Rgba16ui, Rgba8ui, R32ui
  case 31:
  case 32:
  case 33:
    return imageFormat - 20;
  case 35: // Rg32ui
  case 40: // R64ui
    return 16;
  default:
    return 0;
  }
}

uint32_t mapExecutionModelToStage(uint32_t executionModel) {
  switch (executionModel) {
  case ModelVertex:
  case ModelTessellationControl:
  case ModelTessellationEvaluation:
  case ModelGeometry:
  case ModelFragment:
  case ModelGLCompute:
    return executionModel;
  case ModelTaskEXT:
    return 6;
  case ModelMeshEXT:
    return 7;
  // The ray stages have another order here than in SPIR-V, so no fixed offset would do: ray
  // generation, 5313, becomes 8, but intersection, 5314, becomes 12.
  case ModelRayGenerationKHR:
    return 8;
  case ModelAnyHitKHR:
    return 9;
  case ModelClosestHitKHR:
    return 10;
  case ModelMissKHR:
    return 11;
  case ModelIntersectionKHR:
    return 12;
  case ModelCallableKHR:
    return 13;
  default:
    return 0;
  }
}

// Asks with the role Any, so a built-in that has rows only for outputs or ray stages gives null.
// Those rows carry no symbol anyway.
const char *getBuiltInName(uint32_t builtIn) {
  const BuiltInRow *Row = findBuiltIn(builtIn, BuiltInRole::Any);
  return Row ? Row->Symbol : nullptr;
}

} // namespace zcc
