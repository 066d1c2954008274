//===- LoopCounters.h - Does something count the rounds of a loop? --------===//
//
// Most loops end when a number that changes by the same in each round gets to its limit. They may
// have other ways out, too: `i < steps && light > 0.1`. Who can't take these stays until the
// counter ends the loop, if it does: it may be another one for each invocation, go away from its
// limit, or stay where its steps are too small for a float.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_LOOPCOUNTERS_H
#define ZGPU_ANALYSIS_LOOPCOUNTERS_H

namespace llvm {
class DominatorTree;
class Loop;
class ScalarEvolution;
} // namespace llvm

namespace zgpu {

class LazyUniformityAnalysis;

/// Does a counter end the loop for who has sensible numbers, if nothing else does?
bool hasCounter(const llvm::Loop &L, llvm::ScalarEvolution &SE, const llvm::DominatorTree &Tree);

/// Does the loop end soon whatever an invocation has in its own variables? Its counter is the same
/// for all.
bool endsForAll(const llvm::Loop &L, llvm::ScalarEvolution &SE, const llvm::DominatorTree &Tree,
                LazyUniformityAnalysis &Known);

} // namespace zgpu

#endif
