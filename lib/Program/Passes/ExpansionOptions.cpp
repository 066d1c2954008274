//===- ExpansionOptions.cpp - What the last expansion knows of a request ----===//

#include "Foundation/ModuleQueries.h"
#include "Optimizer/Unified/Passes.h"
#include "Program/Passes/Passes.h"
#include "Request/CompileData.h"
#include "Request/Context.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Gathers in one structure what the expansion has to know of a request: whether the shader runs
// per sample comes from the module's own record, the switches from the compile data, some of them
// for the given stage, and the clock's address from the driver's context.
UnifiedExpansionOptions getExpansionOptions(const Module &M, const CompileData &Data,
                                            uint32_t Stage, const ZGPUCompiler::Context &Driver) {
  UnifiedExpansionOptions Options;
  if (const GlobalVariable *metaGV = findDXMetaInfo(M))
    Options.RunsPerSample = readDXMetaInfoGlobal(metaGV).flags & StageFlag::RunsPerSample;
  Options.IsVulkan = Data.isVulkan();
  Options.PackSmallWorkGroups = Data.EnablePackSmallWorkGroup;
  Options.SignedDotProductWeights = Data.stages[Stage].EnableDP4ACCWithSignedWeights;
  Options.ReadDescriptorsAsConstants = Data.stages[Stage].EnableLDGK;
  Options.AggregateAtomics32 = Data.Convert32BitAtomicAddByOneToAggregatedAtomicInc;
  Options.AggregateAtomics64 = Data.Convert64BitAtomicAddByOneToAggregatedAtomicInc;
  Options.LargeBuffersAsTextures = Data.EmulateTypedBufAsTexture;
  Options.Uses16BitStorage = Data.Enable16BitStorage;
  // The cast comes first, as the shift needs 64 bits: high part 1 and low part 0x2000 give
  // 0x100002000.
  Options.ClockAddress = uint64_t(Driver.UCHETrapBaseHi) << 32 | Driver.UCHETrapBaseLo;
  return Options;
}

} // namespace zcc
