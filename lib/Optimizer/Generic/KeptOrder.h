//===- KeptOrder.h - Arithmetic that stays as the shader has it -----------===//
//
// Shaders allow regrouping, but halves have no room for it. Medium precision is usual in fragment
// shaders, and their author has seen the results of his own order. Of floats, extreme numbers and
// blends keep it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_KEPTORDER_H
#define ZGPU_OPTIMIZER_GENERIC_KEPTORDER_H

#include "llvm/IR/Instruction.h"

namespace zgpu {

/// Takes `reassoc` from I when I could become infinite, 0 or inexact in another order. What I reads
/// comes first.
void keepOrder(llvm::Instruction &I);

} // namespace zgpu

#endif
