//===- LLVMOptions.h - Switches of LLVM's own -----------------------------===//
//
// They are for engineers who look for a fault. They belong to the process: other requests that run
// at the same time see them, too. When the last request that has set some ends, they are as before,
// but for those of the command line, which are for all that follow.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_OPTIONS_LLVMOPTIONS_H
#define ZCC_REQUEST_OPTIONS_LLVMOPTIONS_H

#include "llvm/ADT/ArrayRef.h"

namespace zcc {

struct CompileData;

/// Sets `-name` or `-name=value`. Everything else is passed over.
void applyLLVMOptions(llvm::ArrayRef<const char *> Arguments, CompileData &Data);

/// Ends what the request has set. Needs no memory.
void releaseLLVMOptions(CompileData &Data);

} // namespace zcc

#endif
