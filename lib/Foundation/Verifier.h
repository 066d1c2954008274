//===- Verifier.h - Is this module well formed? ---------------------------===//
//
// LLVM's checks, and those that only we can make: each declaration of a GPU
// intrinsic must have a type that fits, the name that belongs to it, and the
// attributes of the catalogue. Use this instead of LLVM's own verifyModule, which
// can't bear the IDs that we write into functions.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_VERIFIER_H
#define ZGPU_FOUNDATION_VERIFIER_H

#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

namespace zgpu {

/// Returns true when M is broken, like LLVM's function, and writes what is wrong to OS.
bool verifyModule(llvm::Module &M, llvm::raw_ostream *OS = nullptr);

/// The same as a pass, "verify". It reports to the standard error stream; a broken module ends the
/// compile when IsFatal is set.
llvm::ModulePass *createVerifierPass(bool IsFatal = true);

} // namespace zgpu

#endif
