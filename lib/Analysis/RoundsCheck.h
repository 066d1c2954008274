//===- RoundsCheck.h - Do passes leave each loop its own work? ------------===//
//
// Foundation/Meetings.h says how invocations meet in loops and behind them. This check compares
// each function behind a pass with what it was before, and ends the compile when the pass has
//
// - put something behind a loop that was in the loop, and that others wait for;
// - made one loop of two, so that nobody waits behind the inner one any more;
// - left a use of a value where some ways don't come by the value.
//
// A loop that was unrolled whole is no fault, nor is a copy of a round in front of its loop.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ROUNDSCHECK_H
#define ZGPU_ANALYSIS_ROUNDSCHECK_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class Function;
class FunctionPass;
class MDNode;
} // namespace llvm

namespace zgpu {

/// Set by `-verify-rounds`.
extern bool VerifyRounds;

/// A function as the check sees it. Each loop has a mark that names the mark of the loop around it.
/// Instructions carry the mark of the loop that they were in; null outside of loops.
struct LoopPicture {
  static constexpr unsigned None = ~0u;
  struct Meeting {
    llvm::MDNode *Mark; ///< the loop's
    llvm::MDNode *Own;  ///< only the instruction and its copies have it
    /// It only needs its neighbours in the quad. These leave a loop together, or they have no
    /// result, so it may do its work behind the loop.
    bool IsDerivative;
  };
  struct Block {
    llvm::SmallVector<unsigned, 2> Next;        ///< successors
    unsigned Loop = None;                       ///< the innermost one
    llvm::SmallVector<llvm::MDNode *, 8> Marks; ///< of the instructions
    llvm::MDNode *BranchMark = nullptr;         ///< of the one that decides where to go
    /// Those that need others, or that others need.
    llvm::SmallVector<Meeting, 2> Meetings;
  };
  struct Loop {
    unsigned Parent = None, First = 0;
  };
  std::vector<Block> Blocks;
  std::vector<Loop> Loops; ///< outer ones in front of those that they hold
  bool KeepsFirst = false; ///< each loop still begins with the block that it began with

  /// What has gone wrong since the marks were set; empty when nothing has.
  llvm::StringRef findFault() const;

private:
  bool isInside(unsigned Block, unsigned Loop) const;
  llvm::MDNode *findFormerLoop(unsigned Loop) const;
  std::vector<bool> findWaysToEnd() const;
  bool hasLostWork(unsigned Loop, const std::vector<bool> &LeadsToEnd) const;
  bool hasSwallowed(unsigned Loop) const;
};

/// To be added behind a pass, whose name it reports. The first one in a module only sets the marks.
llvm::FunctionPass *createRoundsCheck(llvm::StringRef PassName);
/// For a pass that may change what a loop holds: the next check only sets the marks again.
void forgetRounds(llvm::Function &F);

} // namespace zgpu

#endif
