//===- RayBuiltIns.cpp - Built-in variables of ray shaders ------------------===//

#include "Foundation/RayStages.h"
#include "Frontend/Builder/RayQueries.h"
#include "Frontend/Rays/StageCalls.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"

using namespace llvm;

namespace zcc {

// Fills the global of a ray built-in variable with the result of a call that depends on the
// shader's stage, once before the given instruction and, for EvqRayTmax in intersection shaders,
// also at each place that findResumptions gives.
static Instruction *storeNow(CodeGenHelper &Builder, unsigned Qualifier, GlobalVariable &GV,
                             Instruction *Before) {
  IRBuilder<> Code(Before);
  Value *V = createRayBuiltIn(Code, Qualifier, zgpu::getRayStageOfShaderType(Builder.mShaderType),
                              GV.getValueType());
  assert(V && "Ray pipeline builtin input call cannot be null");
  Builder.mShaderFlags |= ShaderFlag::HasCall;
  return Code.CreateStore(V, &GV);
}

Instruction *storeRayBuiltIn(CodeGenHelper &Builder, unsigned Qualifier, GlobalVariable &GV,
                             Instruction *Before) {
  // A hit that is accepted ends the ray for those behind it.
  if (Qualifier == EvqRayTmax && Builder.mShaderType == ZGLC_SHADERTYPE_Intersection)
    for (Instruction *Place : findResumptions(*Builder.getModule()))
      storeNow(Builder, Qualifier, GV, Place);
  // The caller only gets this store. Those at the resumptions were made before it and are not
  // reported.
  return storeNow(Builder, Qualifier, GV, Before);
}

} // namespace zcc
