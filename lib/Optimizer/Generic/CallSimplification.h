//===- CallSimplification.h - Calls that a shorter operation can replace --===//

#ifndef ZGPU_OPTIMIZER_GENERIC_CALLSIMPLIFICATION_H
#define ZGPU_OPTIMIZER_GENERIC_CALLSIMPLIFICATION_H

#include "llvm/IR/InstrTypes.h"

namespace zgpu {

/// An existing value that a call of one of our intrinsics equals, or a new instruction without a
/// place that computes the same. Null when the call is as short as can be.
llvm::Value *simplifyGpuCall(llvm::CallInst &Call);
/// Those of integers; see IntegerCalls.cpp.
llvm::Value *simplifyIntegerCall(llvm::CallInst &Call);

} // namespace zgpu

#endif
