//===- FetchUnits.h - Texels through the other unit -----------------------===//
//
// The texture unit and the load unit can both fetch an element of an image or a buffer:
//
//   isample(attributes, set, 0, <slot, 0>, mode, at, sample)  <=>  load.uav(attributes, set, slot,
//   at)
//
// The new call stands in front of the old one, which the caller replaces and erases.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_FETCHUNITS_H
#define ZGPU_OPTIMIZER_SUPPORT_FETCHUNITS_H

#include "llvm/IR/IRBuilder.h"

namespace zgpu {

/// For calls of `isample` and `isam.t`; these become `load.uav` and `ldib.t`.
llvm::CallInst *convertSampleToLoad(llvm::CallInst *Sample);

/// For calls of `load.uav`.
llvm::CallInst *convertLoadToSample(llvm::CallInst *Load);

/// The coordinate with the number of the sample as one more component, as loads want it.
llvm::Value *appendSampleIndex(llvm::Value *SampleID, llvm::Value *Coordinate,
                               llvm::IRBuilder<> &Builder);

} // namespace zgpu

#endif
