//===- ZGPURematerializer.h - Values are computed again behind barriers ---===//

#ifndef ZGPU_BACKEND_PREPARATION_ARITHMETIC_ZGPUREMATERIALIZER_H
#define ZGPU_BACKEND_PREPARATION_ARITHMETIC_ZGPUREMATERIALIZER_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Instruction.h"

namespace llvm {
class DominatorTree;
class Function;
} // namespace llvm

namespace zgpu {

/// For one function.
class ZGPURematerializer {
public:
  /// Returns whether the function has changed.
  bool run(llvm::Function &F);

private:
  /// Values, and what takes their places in a region.
  using CopyMap = llvm::SmallMapVector<llvm::Instruction *, llvm::Instruction *, 16>;

  static bool getRequiredWorkGroupSize(const llvm::Function &F, uint32_t &Size);
  bool findRegionStarts(llvm::Function &F, const llvm::DominatorTree &DT);
  bool buildBarrierRegions(llvm::Function &F);
  unsigned getRegion(const llvm::Instruction &I) const { return RegionOf.lookup(I.getParent()); }
  void computeRegionPressure(llvm::Function &F);
  bool canRematerialize(llvm::Instruction &V, unsigned Depth, unsigned Region, unsigned &Count,
                        const CopyMap &Copies);
  llvm::Instruction *rematerialize(llvm::Instruction &V, llvm::Instruction &InsertPoint,
                                   CopyMap &Copies, unsigned Region);
  void updateAfterRegion(const CopyMap &Copies);
  bool processRegion(unsigned Region, unsigned Peak);

  llvm::SmallVector<llvm::Instruction *, 8> RegionStarts; ///< the function's first, then barriers
  llvm::SmallVector<llvm::SmallVector<llvm::BasicBlock *, 6>, 8> RegionBlocks;
  llvm::DenseMap<const llvm::BasicBlock *, unsigned> RegionOf;
  llvm::DenseMap<const llvm::Value *, bool> RematVerdict;
  llvm::SmallVector<unsigned, 8> LiveCount; ///< registers that live in each region
};

} // namespace zgpu

#endif
