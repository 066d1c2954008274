//===- RayStages.cpp - Which shader of a ray pipeline a module is ----------===//

#include "Foundation/RayStages.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {
struct Row {
  uint32_t Kind, ShaderType;
  StringLiteral ModuleFlag; ///< empty when no module has one
  const char *Name;
};
constexpr Row Rows[] = {
#define RAY_STAGE(Id, Kind, ShaderType, ModuleFlag, Name) {Kind, ShaderType, ModuleFlag, Name},
#include "Foundation/RayStages.def"
};
constexpr uint32_t NoShaderType = 14;
} // namespace

// The presence of a flag decides, not its value, and the first match in table order wins. Rows
// with an empty flag name are passed over.
uint32_t getRayStageKind(const Module &M) {
  for (const Row &Row : Rows)
    if (!Row.ModuleFlag.empty() && M.getModuleFlag(Row.ModuleFlag))
      return Row.Kind;
  assert(false && "Unknown ray pipeline stage");
  return RayStage::None;
}

const char *getRayStageName(uint32_t Kind) {
  for (const Row &Row : Rows)
    if (Row.Kind == Kind)
      return Row.Name;
  return "Unknown";
}

uint32_t getRayStageOfShaderType(uint32_t ShaderType) {
  // 14 stands for "no shader type", so it must not match a row that holds it. The 14 that
  // getShaderTypeOfRayStage gives for an unknown kind thus comes back as None, not as the first
  // such row.
  for (const Row &Row : Rows)
    if (Row.ShaderType == ShaderType && ShaderType != NoShaderType)
      return Row.Kind;
  return RayStage::None;
}

uint32_t getShaderTypeOfRayStage(uint32_t Kind) {
  for (const Row &Row : Rows)
    if (Row.Kind == Kind)
      return Row.ShaderType;
  return NoShaderType;
}

} // namespace zgpu
