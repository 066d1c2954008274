//===- LoopEnding.h - Does a loop end? ------------------------------------===//
//
// Many loops have several ways out: `i < steps && light > 0.1`. Who can't take the others, such as
// a pixel that was dropped, stays until something that counts ends the loop. It surely does, within
// 65,536 rounds, when
//
//   1. LLVM knows how many rounds there are at most;
//   2. an integer goes to a steady limit, both the same for all invocations, and can't step over it
//      and begin anew at the other end of its type: `for (uint i = n; i > 1u; i -= 4u)` can;
//   3. a float goes there by sums: that takes (limit - start) / step rounds, unless a step is too
//      small for the largest float on the way;
//   4. or by products: that takes log(limit / start) / log(factor) rounds, unless they end among
//      the smallest floats;
//   5. a float does either from a start, to a limit or by steps that only run time knows, but that
//      are the same for all. The steps that are known mustn't lead away from the limit.
//
// Numbers that only run time knows are taken for small ones in 2 and 5. So those that are known
// there must be within 65,536 steps of them.
//
// But steps that only run time knows may be 0, or lead away from the limit. When others are 0, no
// product of a start reaches its limit, `n - 1u` is the largest number, and `1.0 / n` is endless.
// Such loops only count where nothing else ends them: then they end for everybody, or for nobody.
//
// What counts is compared in each round, and its answer alone must end the loop. A loop may not end
// when nothing changes by itself there. Of all others nobody knows: each invocation may have a
// counter of its own, that goes away from its limit or stays where its steps are too small.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_LOOPENDING_H
#define ZGPU_ANALYSIS_LOOPENDING_H

namespace llvm {
class DominatorTree;
class Loop;
class ScalarEvolution;
} // namespace llvm

namespace zgpu {

class LazyUniformityAnalysis;

enum class LoopEnding { Ends, EndsForAllOrNobody, Unknown, MayNotEnd };

/// Where there are many loops (LoopRounds.h), those that go on with the numbers of others only end
/// when they show it by themselves: to know more would take seconds.
LoopEnding getEnding(const llvm::Loop &L, llvm::ScalarEvolution &SE,
                     const llvm::DominatorTree &Tree, LazyUniformityAnalysis &Known,
                     bool AreMany = false);

} // namespace zgpu

#endif
