//===- SharedAccesses.h - What others write is read anew ------------------===//
//
// Shaders use variables for locks and flags that nobody has called coherent or volatile, above all
// in shared memory, which needs no such word:
//
//   while (atomicExchange(lock, 1u) != 0u);   work;   lock = 0u;        while (flag == 0u);
//
// The store tells others something, and the read asks them. Both become volatile.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_SHAREDACCESSES_H
#define ZCC_FRONTEND_BUILDER_SHAREDACCESSES_H

#include "Frontend/Builder/Rounds.h"

namespace zcc {

void shareAccesses(llvm::Module &M, llvm::ArrayRef<SourceLoop> Loops);

} // namespace zcc

#endif
