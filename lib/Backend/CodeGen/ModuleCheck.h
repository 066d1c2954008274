//===- ModuleCheck.h - Can the module be a shader? ------------------------===//

#ifndef ZGPU_BACKEND_CODEGEN_MODULECHECK_H
#define ZGPU_BACKEND_CODEGEN_MODULECHECK_H

#include <string>

namespace llvm {
class Module;
}

namespace zgpu {

/// The first instruction that asks for what no chip has, as a sentence; empty when there is none.
std::string findImpossibleUse(const llvm::Module &M);

/// What a module by another front end may lack, as a sentence; empty when it lacks nothing.
std::string findModuleProblem(const llvm::Module &M);

} // namespace zgpu

#endif
