//===- ScreenPositions.h - Texels at the place of the pixel ---------------===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_SCREENPOSITIONS_H
#define ZGPU_OPTIMIZER_PIPELINE_SCREENPOSITIONS_H

namespace llvm {
class CallInst;
}

namespace zgpu {

/// Does Call bear the mark of a fetch at the place of the pixel?
bool isScreenPositionFetch(const llvm::CallInst &Call);

/// Lets the load unit do such a fetch where the texture unit has more to do. When it reads another
/// place, the driver is no longer told of it. Returns whether the module has changed.
bool checkScreenPositionFetch(llvm::CallInst &Call);

} // namespace zgpu

#endif
