//===- ZGPUSimplePipeline.h - The fast road for small shaders -------------===//
//
// Half of all shaders are one block of a few dozen instructions. They need neither
// the scheduling nor the optimisations of the full pipeline, and the global allocator
// takes them in SSA form.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_CODEGEN_ZGPUSIMPLEPIPELINE_H
#define ZGPU_BACKEND_CODEGEN_ZGPUSIMPLEPIPELINE_H

#include "Backend/CodeGen/ZGPUPassConfig.h"

namespace zgpu {

struct CompileOptions;

/// Whether the simple pipeline can compile M. Sets CompileOptions::KnownShaderPattern for the one
/// small shader that is better off in the full one.
bool isSimplePipelineCandidate(const llvm::Module &M, CompileOptions &Opts);

class ZGPUSimplePipeline final : public ZGPUPassConfig {
public:
  using ZGPUPassConfig::ZGPUPassConfig;
  void addAllPasses() override;
};

} // namespace zgpu

#endif
