#include "Optimizer/Pipeline/ImageReadMarker.h"
#include "Analysis/GpuPredicates.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool readsImageThroughTexturePath(const CallInst &Sample) {
  constexpr unsigned DimensionShift = 4, OneDimension = 1;
  uint64_t Attributes = cast<ConstantInt>(Sample.getArgOperand(0))->getZExtValue();
  return readsImageAsTexture(&Sample) && (Attributes >> DimensionShift & 7) != OneDimension;
}

void markTexturePathImageReads(Module &M) {
  for (const Function &F : M) {
    if (!F.isDeclaration() || getIntrinsicID(F) != Intrinsic::zgpu_isample)
      continue;
    for (const User *U : F.users())
      if (readsImageThroughTexturePath(*cast<CallInst>(U))) {
        M.getOrInsertNamedMetadata(ModuleName::ReadImage2d3dFromTp);
        return;
      }
  }
}

} // namespace zgpu
