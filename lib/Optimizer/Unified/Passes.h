//===- Passes.h - Operations that the GPU does in several steps -----------===//

#ifndef ZGPU_OPTIMIZER_UNIFIED_PASSES_H
#define ZGPU_OPTIMIZER_UNIFIED_PASSES_H

#include <cstdint>

namespace llvm {
class ModulePass;
} // namespace llvm

namespace zgpu {

/// What a driver has asked for and the module doesn't say.
struct UnifiedExpansionOptions {
  bool IsVulkan = false;
  bool PackSmallWorkGroups = false;     ///< several small work groups may share a wave
  bool SignedDotProductWeights = false; ///< dot products of bytes take signed second factors
  bool ReadDescriptorsAsConstants = false;
  bool AggregateAtomics32 = false, AggregateAtomics64 = false; ///< one lane counts for all
  bool RunsPerSample = false;          ///< a fragment shader, for each sample of a pixel
  bool LargeBuffersAsTextures = false; ///< those with more texels than the GPU counts
  bool Uses16BitStorage = false;       ///< rows of buffers that are textures are shorter
  uint64_t ClockAddress = 0;           ///< where memory has the device's clock
};

/// Replaces what the GPU has no instruction for. Runs late: what it makes is no longer optimised.
llvm::ModulePass *createUnifiedExpansionPass(const UnifiedExpansionOptions &Options = {});

} // namespace zgpu

#endif
