//===- LoopCounters.h - What a loop computes from its counter -------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_LOOPCOUNTERS_H
#define ZGPU_OPTIMIZER_GENERIC_LOOPCOUNTERS_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Costly expressions of a loop's counter become tables.
llvm::FunctionPass *createPrecomputeLoopPass();

/// Addresses that follow a loop's counter become pointers that move.
llvm::FunctionPass *createPostIncrementPass();

} // namespace zgpu

#endif
