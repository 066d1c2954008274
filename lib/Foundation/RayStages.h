//===- RayStages.h - Which shader of a ray pipeline a module is ------------===//

#ifndef ZGPU_FOUNDATION_RAYSTAGES_H
#define ZGPU_FOUNDATION_RAYSTAGES_H

#include <cstdint>

namespace llvm {
class Module;
}

namespace zgpu {

namespace RayStage {
enum Kind : uint32_t {
#define RAY_STAGE(Id, Kind, ShaderType, ModuleFlag, Name) Id = Kind,
#include "Foundation/RayStages.def"
  None = 15 ///< a shader outside of ray pipelines
};
} // namespace RayStage

/// Calls that give the address of a payload or callable data begin so, until the pipeline is known.
constexpr char RayStackPointer[] = "getRayStackPointer",
               RayPipelinePointer[] = "getRayPipelinePointer";

/// Ends the compile when the module is no ray shader.
uint32_t getRayStageKind(const llvm::Module &M);
/// "Unknown" for numbers that are no kind.
const char *getRayStageName(uint32_t Kind);
/// None for the types of other shaders.
uint32_t getRayStageOfShaderType(uint32_t ShaderType);
/// 14, which no shader has, for kinds without a front end.
uint32_t getShaderTypeOfRayStage(uint32_t Kind);

} // namespace zgpu

#endif
