//===- AggregateCopies.h - Copies of long arrays ----------------------------===//
//
// A copy of a short array is a load and a store for each element. A long one is a loop,
// so that the passes behind the front ends don't see thousands of instructions.
//
//===----------------------------------------------------------------------===//

#pragma once

#include "llvm/ADT/STLFunctionalExtras.h"
#include <cstdint>

namespace llvm {
class Value;
}

namespace zcc {
class CodeGenHelper;

/// Arrays with more elements are copied in loops.
constexpr uint64_t LongestUnrolledCopy = 1024;

/// Copies elements some at a time, so that their loads don't wait for one another. Returns how many
/// are done; the few behind them are the caller's.
uint64_t copyInLoop(CodeGenHelper &Builder, uint64_t Count,
                    llvm::function_ref<void(llvm::Value *)> CopyElement);

} // namespace zcc
