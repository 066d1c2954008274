//===- MediumValues.h - What may be a half behind the optimiser -----------===//
//
// Arithmetic of medium precision has a mark: isMedium in Optimizer/Support/FastMath.h. Here is what
// else may be a half: texture units give floats or halves, and who chooses between halves has one.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_MEDIUMVALUES_H
#define ZGPU_BACKEND_PREPARATION_MEDIUMVALUES_H

#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// The floats that a PHI or a select chooses and that are of medium precision, since all that it
/// chooses from is. Later passes have made some of them, without a mark.
llvm::SmallPtrSet<const llvm::Value *, 16> findMediumChoices(const llvm::Function &F);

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
