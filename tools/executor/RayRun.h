//===- RayRun.h - Launches of ray pipelines --------------------------------===//
//
// Does what a driver does for a launch: fills the tables of shaders, the constant registers and the
// memory of the rays, and starts waves until no ray waits any more.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TOOLS_EXECUTOR_RAYRUN_H
#define ZGPU_TOOLS_EXECUTOR_RAYRUN_H

#include "../zcc/RayPrograms.h"
#include "ShaderTest.h"

namespace zgpu::execution {

/// Runs a pipeline and compares what comes out. Returns what is wrong. Numbers are those of the
/// resources, as the compiler got them. With Drawn nothing is compared: it gets the first result.
std::vector<std::string> runRayPipeline(const BuiltRayPipeline &Pipeline,
                                        const PipelineLayout::Numbers &Numbers,
                                        const ShaderTest &Test, llvm::raw_ostream *Trace,
                                        TestValues *Drawn = nullptr);

} // namespace zgpu::execution

#endif
