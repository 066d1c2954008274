//===- DecidedBranches.h - Branches that always go the same way -----------===//
//
// They become jumps. Such a branch may be all that led back from what some rounds of a loop do
// last:
//
//   if (got the lock) {                              if (got the lock) {
//     release it                                       release it
//     if (true) break;                      =>         way out
//   }                                                }
//
// The work must stay in the loop (Foundation/Meetings.h): the others wait for the lock.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_DECIDEDBRANCHES_H
#define ZGPU_OPTIMIZER_SUPPORT_DECIDEDBRANCHES_H

namespace llvm {
class Function;
} // namespace llvm

namespace zgpu {

/// Blocks that nobody reaches any more stay. Returns whether there were such branches.
bool foldDecidedBranches(llvm::Function &F);

} // namespace zgpu

#endif
