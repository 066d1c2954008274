//===- LongValues.h - Values that ScalarEvolution can't follow ------------===//
//
//   loop: %a = phi i32 [ 1, %entry ], [ %next, %loop ]   =>   ... [ %f, %loop ]
//         ...                                                 ...
//         %next = add i32 %x, %y                              %next = add i32 %x, %y
//                                                             %f = freeze i32 %next
//
// ScalarEvolution follows a PHI back through a whole round to the next PHI, and from there through
// the round again, and on into the loop before. Forty integers that depend on one another in 200
// lines overflow the stack so, and so do four loops in a row with a few of them, or a thousand
// lines without a loop. It doesn't look behind a `freeze`. What it could know of such values is
// nothing; counters keep their way.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_LONGVALUES_H
#define ZGPU_ANALYSIS_LONGVALUES_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/ValueHandle.h"

namespace zgpu {

/// Freezes values of F so that ScalarEvolution can follow all others on a driver's stack.
llvm::SmallVector<llvm::WeakVH, 0> freezeLongValues(llvm::Function &F, const llvm::LoopInfo &Loops);

} // namespace zgpu

#endif
