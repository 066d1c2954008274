//===- OpenGLWorkarounds.h - What a shader's numbers have to look like ----===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_OPENGLWORKAROUNDS_H
#define ZGPU_OPTIMIZER_PIPELINE_OPENGLWORKAROUNDS_H

namespace llvm {
class FunctionPass;
class Function;
} // namespace llvm

namespace zgpu {

struct WorkaroundSwitches {
  bool CalculateBlockInfo = false; ///< image processing gets its blocks without an instruction
  bool ForceHighpTexCoord = false; ///< texture coordinates don't pass through half precision
  bool TexturePromote = false;     ///< half samples that only get widened are read as floats
  bool FlushHalfDenorms = false;   ///< variables in memory: a denormal half reads as 0
  bool FlushFloatDenorms = false;  ///< the same for floats
  bool AllowFPConvFolding = false; ///< narrowed inputs: only if all their uses are narrow

  bool any() const {
    return CalculateBlockInfo || ForceHighpTexCoord || TexturePromote || FlushHalfDenorms ||
           FlushFloatDenorms || AllowFPConvFolding;
  }
};

/// The pass finds its switches in ContextSlot::Workarounds, since they differ from shader to
/// shader. Where there are none it does nothing.
llvm::FunctionPass *createOpenGLWorkaroundsPass();

/// Takes the calls of `calculateBlockInfo` out of F. Returns true when there were any.
bool removeBlockInfoCalls(llvm::Function &F);

} // namespace zgpu

#endif
