//===- LLVMOptions.h - Switches of LLVM's own -----------------------------===//
//
// They belong to the process and outlive the request that sets them. They are for engineers who
// look for a fault.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_OPTIONS_LLVMOPTIONS_H
#define ZCC_REQUEST_OPTIONS_LLVMOPTIONS_H

#include "llvm/ADT/ArrayRef.h"
#include <mutex>

namespace zcc {

/// Held while option strings are read: what they set belongs to the process.
std::recursive_mutex &getOptionStringLock();

/// Sets `-name` or `-name=value`. Everything else is passed over.
void applyLLVMOptions(llvm::ArrayRef<const char *> Arguments);

} // namespace zcc

#endif
