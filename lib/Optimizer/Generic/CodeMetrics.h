//===- CodeMetrics.h - How much work is in a function or a loop? ----------===//
//
// What LLVM's counters of instructions don't tell: samples, fetches and arithmetic of the GPU. For
// engineers who look for the reason why a loop is unrolled or not:
//
//   zgpu-run -analyse=code-metrics file.ll
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_CODEMETRICS_H
#define ZGPU_OPTIMIZER_GENERIC_CODEMETRICS_H

#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Instructions.h"

namespace llvm {
class Loop;
}

namespace zgpu {

/// Values that are constants when the loops around them are unrolled.
using KnownValues = llvm::SmallSetVector<const llvm::Value *, 16>;

/// Can V be computed from constants, through at most Depth operands? Notes what can in Known.
bool isComputableFromConstants(const llvm::Value *V, KnownValues &Known, unsigned Depth);

/// The components of a call's result that somebody reads.
unsigned countUsedResultLanes(const llvm::CallInst &Call);

struct CodeMetrics {
  uint32_t NumInsts = 0, NumBlocks = 0, NumCalls = 0, NumRets = 0, NumVectorInsts = 0;
  uint32_t NumSamples = 0, NumFetchedComponents = 0, NumMemoryFetches = 0;
  /// Of samples whose texture and sampler have different numbers.
  uint32_t NumSampleComponentsDistinctOperands = 0;
  uint32_t NumGlobalLoads = 0, NumOpenCLImageLoads = 0; ///< on chips that count them
  uint32_t NumLongLatencyOps = 0, HalfALUCost = 0, FullALUCost = 0;
  llvm::SmallPtrSet<const llvm::Value *, 8> SampledResources;

  bool HasBarrier = false, HasBallot = false, HasCoopMatMulAdd = false;
  bool HasPointerVectorElementAccess = false;
  bool HasIndexedPrivateWrite = false;
  bool HasMemoryWriteHazard = false; ///< a write that later reads may see
  bool HasImageOrBufferStore = false;
  bool HasPrivateAccess = false;
  bool PrivateAddressesKnown = true;

  /// Adds a block as it is.
  void analyzeBasicBlock(const llvm::BasicBlock &Block);
  /// Adds a block of L as it costs when L is unrolled: what Known makes a constant is free.
  void analyzeLoopBodyBlock(const llvm::BasicBlock &Block, const llvm::Loop &L, KnownValues &Known);

private:
  void countCall(const llvm::CallInst &Call, bool IsLoopBody, bool &HasFetched);
  void countSample(const llvm::CallInst &Call);
  void countArithmetic(const llvm::Instruction &I, uint32_t Cost = 1);
};

} // namespace zgpu

#endif
