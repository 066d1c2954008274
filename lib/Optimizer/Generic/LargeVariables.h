//===- LargeVariables.h - Variables that thousands of accesses name -------===//
//
// Each time when LLVM's combiner has removed an access to a local variable, it walks through all
// accesses that are left, to see whether the variable can go as a whole. With thousands of them
// that takes seconds. So it finds the result of a call there, which it doesn't ask this about:
//
//   %v = alloca %S     =>   %v = call noalias align 4 dereferenceable(80) %S* @large-variable()
//
// To alias analysis both are the same: memory that nobody else knows.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_LARGEVARIABLES_H
#define ZGPU_OPTIMIZER_GENERIC_LARGEVARIABLES_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/ValueHandle.h"

namespace llvm {
class Function;
}

namespace zgpu {

/// The calls that stand for variables.
using HiddenVariables = llvm::SmallVector<llvm::WeakVH, 4>;

HiddenVariables hideLargeVariables(llvm::Function &F);
void showLargeVariables(HiddenVariables &Hidden);

} // namespace zgpu

#endif
