//===- Expansion.h - A module behind the unified expansion ----------------===//

#ifndef ZGPU_TESTS_OPTIMIZER_EXPANSION_H
#define ZGPU_TESTS_OPTIMIZER_EXPANSION_H

#include "Foundation/Context.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Unified/Passes.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"

namespace zgpu {

/// Hands the expanded module to Look. Returns why there is none.
inline std::optional<std::string> expandModule(const std::string &Text,
                                               const UnifiedExpansionOptions &Options,
                                               llvm::function_ref<void(llvm::Module &)> Look) {
  llvm::LLVMContext Context;
  ThreadContextScope Thread(Context);
  return runProtected([&] {
    llvm::SMDiagnostic Problem;
    auto M = parseAssemblyString(Text, Problem, Context);
    assert(M && "the test's module has a fault");
    setTargetTriple(Context, M->getTargetTriple());
    GpuPassManager PM;
    PM.add(createUnifiedExpansionPass(Options));
    runPasses(PM, *M);
    Look(*M);
  });
}

} // namespace zgpu

#endif
