//===- DeepStack.h - More stack than a driver's thread has ----------------===//
//
// LLVM's passes follow values by calling themselves, once for each computation on the way. Ten
// thousand that depend on one another fill the 1 MB that a driver's thread may have, and a pass
// that unrolls a loop makes them of ten. So passes get a stack of their own, on the same thread.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_DEEPSTACK_H
#define ZGPU_FOUNDATION_DEEPSTACK_H

#include "llvm/ADT/STLFunctionalExtras.h"
#include <csetjmp>

namespace zgpu {

/// Exceptions and jumps lead out of Work as ever. Without memory for the stack it runs on the
/// thread's.
void runOnDeepStack(llvm::function_ref<void()> Work);

/// longjmp, also from there to the thread's stack. With _FORTIFY_SOURCE, the C library's header
/// has one that takes this for an attack and ends the process.
[[noreturn]] void jumpAcrossStacks(jmp_buf Point, int Answer) asm("longjmp");

} // namespace zgpu

#endif
