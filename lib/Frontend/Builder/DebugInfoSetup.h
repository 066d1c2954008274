//===- DebugInfoSetup.h - Source lines of a shader --------------------------===//
//
// A shader has no files and no variables that a debugger would show: one unit, one
// file without a name, and a scope for each function, so that lines have a home.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_DEBUGINFOSETUP_H
#define ZCC_FRONTEND_BUILDER_DEBUGINFOSETUP_H

#include "llvm/IR/DIBuilder.h"

namespace zcc {

class DebugInfoSetup {
public:
  explicit DebugInfoSetup(llvm::Module &M);
  /// Gives F its scope.
  llvm::DISubprogram *createFunction(llvm::Function &F);
  /// Before the module is handed on. LLVM calls it broken otherwise.
  void finish() { Builder.finalize(); }

private:
  llvm::DIBuilder Builder;
  llvm::DIFile *File;
};

} // namespace zcc

#endif
