//===- RayBuiltIns.cpp - Built-in variables of ray shaders ------------------===//

#include "Foundation/RayStages.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Rays/StageCalls.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

Instruction *CodeGenHelper::storeRayBuiltIn(unsigned Qualifier, GlobalVariable &GV,
                                            Instruction *Before) {
  IRBuilder<> Builder(Before);
  Value *V = createRayBuiltIn(Builder, Qualifier, zgpu::getRayStageOfShaderType(mShaderType),
                              GV.getValueType());
  assert(V && "Ray pipeline builtin input call cannot be null");
  // A variable of medium precision has 16 bits.
  if (V->getType()->isIntOrIntVectorTy())
    V = Builder.CreateZExtOrTrunc(V, GV.getValueType());
  else if (V->getType()->isFPOrFPVectorTy())
    V = Builder.CreateFPCast(V, GV.getValueType());
  mShaderFlags |= ShaderFlag::HasCall;
  return Builder.CreateStore(V, &GV);
}

} // namespace zcc
