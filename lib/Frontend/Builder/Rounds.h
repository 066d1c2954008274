//===- Rounds.h - What a round does stays in its loop ---------------------===//
//
// Both front ends tell the loops of their source, and get ways out that no pass can move work
// behind. Foundation/Meetings.h has the rule.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_ROUNDS_H
#define ZCC_FRONTEND_BUILDER_ROUNDS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/IR/ValueHandle.h"

namespace zcc {

struct SourceLoop {
  llvm::WeakVH First;  ///< where each round begins
  llvm::WeakVH Behind; ///< where `break` leads
  llvm::WeakVH End;    ///< where `return` leads
};

/// To be called when all functions are there. Outer loops stand in front of those that they hold.
void keepRoundsInside(llvm::Module &M, llvm::ArrayRef<SourceLoop> Loops);

} // namespace zcc

#endif
