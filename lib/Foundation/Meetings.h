//===- Meetings.h - When invocations meet ---------------------------------===//
//
// The invocations of a wave, its fibers, run in step until a branch divides them. Then one side
// runs after the other, and they go on together where the sides meet. For loops that means:
//
// 1. What a round does stays in the loop as the source has it, the last round's work included. Who
//    has a lock gives it back before the others try again.
// 2. Who leaves a loop waits behind it for those who stay. A barrier, a derivative or a vote behind
//    a loop has all that came into it, also where another round of an outer loop begins.
// 3. What is the same for all in a round differs behind the loop, since they leave it in different
//    rounds. It may be computed in front of the loop when it is the same in all rounds.
// 4. Who waits for memory in a loop that at most stores something elsewhere goes on at once, up to
//    where he changes that memory himself: he has a lock, and the others wait for him. They meet
//    behind that place, if nothing in front of it needs them all
//    (Optimizer/Pipeline/HeldLocks.cpp).
// 5. Nobody else may wait for a fiber of his own wave, unless that one is on the other side of a
//    branch: who waits for memory comes last, on however many ways he gets there
//    (Backend/Machine/WaitingSides.h). In a scan where each fiber looks back for what its neighbour
//    tells behind the same `if` or the same outer loop, the neighbour stands there by rule 2, and
//    neither goes on. The same happens when a fiber gets a lock in front of the loop in which the
//    others try. No language promises more: barriers and derivatives would have to do without those
//    who went on. Other waves do go on, so one fiber may wait for them, or all fibers for the same
//    thing.
//
// For LLVM only blocks that lead back belong to a loop, and passes take out what doesn't. So each
// way out of a loop in which invocations meet asks whether anybody is there, and leads back if not:
//
//   if (atomicCompSwap(lock, 0u, 1u) == 0u) {    ...     release the lock
//     ...                                        %here = call i1 @llvm.zgpu.subgroup.bany(i1 true)
//     break;                                     br i1 %here, label %behind, label %first
//   }
//
// The answer is always yes, which no pass knows. The front ends write it
// (Frontend/Builder/Rounds.h), HeldLocks.cpp behind locks, and the back end makes a jump of it when
// all blocks have their places (Backend/Machine/WaysOut.cpp).
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_MEETINGS_H
#define ZGPU_FOUNDATION_MEETINGS_H

#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// Does I exchange something with other invocations, or tell them something? A vote, a barrier, an
/// atomic operation, a volatile access. False for calls of functions that do so.
bool isMeeting(const llvm::Instruction &I);
/// Does I call one of the shader's functions, not one of our own or LLVM's?
bool callsFunction(const llvm::Instruction &I);
/// The same as isMeeting, but true for calls of functions, which may do so.
bool mayMeet(const llvm::Instruction &I);

/// Is this an access to memory that others change, whose answer somebody needs?
bool asksMemory(const llvm::Instruction &I);

/// Such accesses that loops repeat, also in functions that they call.
llvm::SmallSetVector<llvm::Instruction *, 8> findRepeatedQuestions(llvm::Module &M);
/// May invocations wait for one another in a loop?
inline bool mayWait(llvm::Module &M) { return !findRepeatedQuestions(M).empty(); }

/// Does this call read or write an image that others may change at any time?
bool isVolatileCall(const llvm::Instruction &I);
/// Puts such a call in Access's place.
llvm::CallInst *makeVolatile(llvm::CallInst &Access);

/// Does the block end in a way out of a loop?
bool isWayOut(const llvm::BasicBlock &Block);
/// Is this the question or the branch of such a block?
bool isWayOut(const llvm::Instruction &I);
/// Ends Block that way. Nobody comes to First from there, so its PHIs get no value.
llvm::BranchInst *createWayOut(llvm::BasicBlock &Block, llvm::BasicBlock &Behind,
                               llvm::BasicBlock &First);

/// LLVM doesn't copy Block while this call is there.
llvm::CallInst *keepWhole(llvm::BasicBlock &Block);
/// LLVM would copy the tests that a round begins with behind each round's end. Then the loop begins
/// twice, and its ways out lead back to the first of both places, around the rounds that wait. This
/// keeps the block as it is.
void keepFirstBlock(llvm::BasicBlock &First);
/// Behind the last pass that copies blocks.
void releaseFirstBlocks(llvm::Module &M);

/// For LLVM a way out leads back into its loop, which hides what counts the rounds. While this
/// lives, it only leads out, twice: with the values of who leaves there, and with the 0 that
/// dropped pixels may have instead.
class OpenedWays {
public:
  explicit OpenedWays(llvm::Function &F);
  ~OpenedWays();
  OpenedWays(const OpenedWays &) = delete;
  OpenedWays &operator=(const OpenedWays &) = delete;
  bool empty() const { return Branches.empty(); }

private:
  /// The branches, and where they lead back to.
  llvm::SmallVector<std::pair<llvm::BranchInst *, llvm::BasicBlock *>, 8> Branches;
  llvm::SmallVector<llvm::Value *, 16> Values; ///< that PHIs had from there
};

} // namespace zgpu

#endif
