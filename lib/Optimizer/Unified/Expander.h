//===- Expander.h - Operations that the GPU does in several steps ---------===//
//
// One object works on one function. Each file of this folder has a family of expansions;
// each of them puts the steps in front of a call, which goes.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_UNIFIED_EXPANDER_H
#define ZGPU_OPTIMIZER_UNIFIED_EXPANDER_H

#include "Optimizer/Unified/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

class UniformityAnalysis;

/// Where a shuffle's value comes from.
enum ShuffleMode : uint64_t { Up = 0, Down = 1, UpAround = 2, Rotate = 3, Xor = 4, Indexed = 5 };

/// May several work groups share a wave? Then fixes the size of subgroups. Needs the list of the
/// work group's sizes.
bool decideWorkGroupPacking(llvm::Module &M, const UnifiedExpansionOptions &Options);

/// Moves derivatives, or the gradients of texture samples, out of branches that not all pixels of a
/// quad take. Uniformity must know the function as it is now.
bool hoistDerivatives(llvm::Function &F, llvm::ArrayRef<llvm::CallInst *> Candidates,
                      const UniformityAnalysis &Uniformity);

/// In a compute shader that asks for it, the ids of four lanes in a row make a square.
bool remapLocalIds(llvm::Function &F);
/// For shaders that compute a lane's number from its local id.
void disableTiledRasterization(llvm::Module &M);

class Expander {
public:
  Expander(llvm::Function &F, const UnifiedExpansionOptions &Options, bool PacksWorkGroups,
           UniformityAnalysis *Uniformity);

  /// Expands Call when the GPU can't do it in one instruction. Returns false when it stays.
  bool expand(llvm::CallInst &Call);
  bool expand(llvm::AtomicRMWInst &Atomic);

  static bool isReductionOrScan(unsigned ID);
  /// Expands the reductions and scans at places that all lanes of a subgroup reach, and takes them
  /// out of the list.
  bool expandWholeSubgroups(llvm::SmallVectorImpl<llvm::CallInst *> &Calls);

private:
  // Trigonometry.cpp
  llvm::Value *expandHyperbolic(llvm::CallInst &Call);
  llvm::Value *expandAsin(llvm::CallInst &Call);
  llvm::Value *expandAcos(llvm::CallInst &Call);
  llvm::Value *expandAtan(llvm::CallInst &Call);

  // Bits.cpp
  llvm::Value *expandBitfieldInsert64(llvm::CallInst &Call);
  llvm::Value *expandBitfieldExtract64(llvm::CallInst &Call, bool IsUnsigned);
  llvm::Value *expandBitfieldReverse64(llvm::CallInst &Call);
  llvm::Value *expandFlushDenorm(llvm::CallInst &Call);
  llvm::Value *expandMaskedSad(llvm::CallInst &Call);
  llvm::Value *expandPack4x8(llvm::CallInst &Call);
  llvm::Value *expandUnpack4x8(llvm::CallInst &Call);

  // Ballots.cpp: questions to a ballot, and masks of lanes
  llvm::Value *expandBallotLsbMsb(llvm::CallInst &Call, bool IsLowest);
  llvm::Value *expandBallotBitCount(llvm::CallInst &Call);
  llvm::Value *expandBallotBitTest(llvm::CallInst &Call);
  llvm::Value *expandSubgroupEqMask(llvm::CallInst &Call);
  llvm::Value *expandSubgroupRelativeMask(llvm::CallInst &Call, bool IsGreater, bool IsIncluded);

  // Votes.cpp: what all lanes say together
  llvm::Value *expandSubgroupVote(llvm::Value *Predicate, unsigned ID, llvm::Instruction &Before);
  llvm::Value *expandSubgroupGetOne(llvm::CallInst &Call);
  llvm::Value *expandSubgroupAllEqual(llvm::CallInst &Call);
  llvm::Value *expandSubgroupBallot(llvm::CallInst &Call);

  // Atomics.cpp
  bool canAggregate(const llvm::Instruction &I) const;
  llvm::Value *isCovered();
  llvm::Value *aggregate(llvm::Instruction &Atomic);
  llvm::Value *aggregateAtomic(llvm::Instruction &Atomic, bool IsUsed);
  llvm::Value *aggregateByAddress(llvm::AtomicRMWInst &Atomic); // WaveLoops.cpp
  llvm::Value *expandBufferAtomic64(llvm::CallInst &Call);

  // WaveLoops.cpp: groups of lanes with the same value
  llvm::Value *expandWaveMatch(llvm::CallInst &Call);
  llvm::Value *expandWaveMultiPrefix(llvm::CallInst &Call);

  // DotProducts.cpp
  llvm::Value *expandDotProductAccumulate(llvm::CallInst &Call);
  llvm::Value *widenByteSubgroupScan(llvm::CallInst &Call);

  // ShaderClock.cpp
  llvm::Value *expandReadShaderClock(llvm::CallInst &Call);
  llvm::Value *readDeviceClock(llvm::CallInst &Call);

  // PackedWorkGroups.cpp
  llvm::Value *expandPackedGroupId(llvm::CallInst &Call);
  llvm::Value *expandPackedLocalId(llvm::CallInst &Call);
  llvm::Value *expandPackedRelativeGroupId(llvm::CallInst &Call);

  // PhysicalResources.cpp
  llvm::Value *expandPhysicalResourceAddr(llvm::CallInst &Call);
  llvm::Value *expandPhysicalResourceNumElements(llvm::CallInst &Call);

  // Shuffles.cpp
  llvm::Value *expandSubgroupShuffle(llvm::CallInst &Call);
  llvm::Value *expandShuffleLoop(llvm::CallInst &Call);
  llvm::Value *expandShuffleThroughLocalMemory(llvm::CallInst &Call);
  llvm::Value *expandQuadShuffle(llvm::CallInst &Call);
  bool isUniform(const llvm::Value *V) const;

  // LargeBuffers.cpp
  bool isOversizedAccess(const llvm::CallInst &Call) const;
  void emulateOversizedAsTexture(llvm::CallInst &Call);

  // RowLoads.cpp
  llvm::Value *expandIsamExt(llvm::CallInst &Call);

  // SubgroupValues.cpp: sizes and ids of subgroups
  /// The size of a subgroup, less 1.
  llvm::Value *createWaveMask(llvm::IRBuilder<> &Builder);
  llvm::Value *createFiberIndex(llvm::IRBuilder<> &Builder);
  llvm::Value *createWorkGroupSize(llvm::IRBuilder<> &Builder, unsigned ID);
  llvm::Value *expandSubgroupValue(llvm::CallInst &Call, unsigned ID);

  llvm::Value *expandCall(llvm::CallInst &Call, unsigned ID);
  llvm::Value *expandSubgroupCall(llvm::CallInst &Call, unsigned ID);

  llvm::Function &F;
  llvm::Module &M;
  const UnifiedExpansionOptions &Options;
  bool PacksWorkGroups;
  UniformityAnalysis *Uniformity;
  bool IsCompute;
  llvm::Value *Covered = nullptr; ///< see isCovered
};

} // namespace zgpu

#endif
