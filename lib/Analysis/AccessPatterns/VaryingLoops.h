//===- VaryingLoops.h - Which loop moves a value? -------------------------===//
//
//   for (y ...)
//     for (x ...)
//       a[y][x]        the outer loop moves y, the inner one x
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ACCESSPATTERNS_VARYINGLOOPS_H
#define ZGPU_ANALYSIS_ACCESSPATTERNS_VARYINGLOOPS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"

namespace llvm {
class Loop;
class LoopInfo;
class ScalarEvolution;
class Value;
} // namespace llvm

namespace zgpu {

class VaryingLoops {
public:
  VaryingLoops(const llvm::LoopInfo &LI, llvm::ScalarEvolution &SE) : LI(LI), SE(SE) {}

  /// The outermost loop whose counter V is computed from, else the innermost one that V is carried
  /// around; null when there is none.
  const llvm::Loop *findVaryingLoop(const llvm::Value *V);

private:
  using ValueSet = llvm::DenseSet<const llvm::Value *>;
  const ValueSet &getMovedValues(const llvm::Loop &L);

  const llvm::LoopInfo &LI;
  llvm::ScalarEvolution &SE;
  llvm::DenseMap<const llvm::Loop *, ValueSet> Moved; ///< inside the loop, by its counter
};

} // namespace zgpu

#endif
