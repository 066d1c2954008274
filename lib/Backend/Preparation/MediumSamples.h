//===- MediumSamples.h - Texture units give floats or halves --------------===//

#ifndef ZGPU_BACKEND_PREPARATION_MEDIUMSAMPLES_H
#define ZGPU_BACKEND_PREPARATION_MEDIUMSAMPLES_H

#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// The sample whose component V is, when its texture unit may give halves. Else null.
llvm::CallInst *getMediumSample(llvm::Value *V);

/// Samples whose texture units give halves from now on.
class ShortSamples {
public:
  /// The half in place of Component.
  llvm::Value *createHalf(llvm::ExtractElementInst &Component);
  /// What still reads components of the old samples gets them converted.
  void finish();

private:
  llvm::MapVector<llvm::CallInst *, llvm::CallInst *> Samples; ///< and those that give halves
};

} // namespace zgpu

#endif
