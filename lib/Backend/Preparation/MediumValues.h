//===- MediumValues.h - What may be a half behind the optimiser -----------===//
//
// Arithmetic of medium precision has a mark: isMedium in Optimizer/Support/FastMath.h. Here is what
// else may be a half: texture units give floats or halves, and a choice between halves is one.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_MEDIUMVALUES_H
#define ZGPU_BACKEND_PREPARATION_MEDIUMVALUES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// Arithmetic reads such values where they are: uniforms and numbers.
bool isInConstantFile(const llvm::Value &V);

/// Who may have a float as a half.
enum class Precision {
  Medium, ///< everybody
  Given,  ///< arithmetic of medium precision, since it is as the driver gave it
  High    ///< nobody: it may be a term of a sum in another order, which needs all its bits
};

/// Knows the precision of a function's values. PHIs and selects have that of what they choose from:
/// later passes have made some of them, without a mark.
class Precisions {
public:
  explicit Precisions(const llvm::Function &F);
  Precision get(const llvm::Value &V) const;

private:
  llvm::DenseMap<const llvm::Value *, Precision> Choices;
};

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
