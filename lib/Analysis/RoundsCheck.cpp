/*
 * Finds out whether a pass has moved work between loops, by comparing where instructions stand now
 * with marks that they carry as metadata. Each run builds fresh loop information, turns the
 * function into a LoopPicture of numbered blocks and loops, and lets findFault compare the old
 * marks with the present loops. It also tests that definitions dominate their uses. A fault ends
 * the compile; otherwise setMarks replaces the marks, so that the next run compares with this
 * state. A function without marks has nothing to compare, and gets its first ones.
 */
#include "Analysis/RoundsCheck.h"
#include "Analysis/GpuPredicates.h"
#include "Foundation/Meetings.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

bool VerifyRounds = false;
static cl::opt<bool, true>
    VerifyOption("verify-rounds", cl::location(VerifyRounds),
                 cl::desc("Check behind each pass that loops keep what invocations do together"));

//===----------------------------------------------------------------------===//
// What can go wrong
//===----------------------------------------------------------------------===//

static MDNode *getAround(const MDNode *Mark) {
  // Null for a loop that no other one holds, which ends the climb in wasInside.
  return cast_or_null<MDNode>(Mark->getOperand(0).get());
}

/// Was something with this mark in the loop with that one?
static bool wasInside(const MDNode *Mark, const MDNode *Loop) {
  // A mark counts as inside itself. When either of the two is null, the answer is no.
  while (Mark && Mark != Loop)
    Mark = getAround(Mark);
  return Mark;
}

bool LoopPicture::isInside(unsigned Block, unsigned Loop) const {
  // Climbs through the present loops, where wasInside climbs through the former ones. Loop must be
  // a real number: with None, the answer would be yes for each block.
  unsigned Own = Blocks[Block].Loop;
  while (Own != None && Own != Loop)
    Own = Loops[Own].Parent;
  return Own == Loop;
}

/// The loop that all of its branches were in. Other instructions move from loop to loop: without a
/// marked branch it is the one that most of them come from.
MDNode *LoopPicture::findFormerLoop(unsigned Loop) const {
  // The result is the innermost former loop that holds the marks of all branches: with one branch
  // from an inner loop and one from the loop around it, the outer one. Blocks of nested loops
  // don't count. With KeepsFirst, branches are passed over and only the first block votes.
  MDNode *Former = nullptr;
  bool HasBranch = false;
  for (const Block &B : Blocks)
    if (B.Loop == Loop && B.BranchMark && !KeepsFirst) {
      if (!std::exchange(HasBranch, true))
        Former = B.BranchMark;
      while (Former && !wasInside(B.BranchMark, Former))
        Former = getAround(Former);
    }
  if (HasBranch)
    return Former;
  // Keeps the order of insertion, so that of marks with equally many votes the one seen first
  // wins, whatever the addresses are.
  MapVector<MDNode *, unsigned> Votes;
  for (const Block &B : Blocks)
    if (B.Loop == Loop && (!KeepsFirst || &B == &Blocks[Loops[Loop].First]))
      for (MDNode *Mark : B.Marks)
        ++Votes[Mark];
  auto Most = std::max_element(Votes.begin(), Votes.end(),
                               [](auto &A, auto &B) { return A.second < B.second; });
  return Most == Votes.end() ? nullptr : Most->first;
}

/// What leads to no end only looks alive: a condition that never holds stands in front of it.
std::vector<bool> LoopPicture::findWaysToEnd() const {
  std::vector<bool> LeadsToEnd(Blocks.size());
  // Goes from the last block to the first, as successors mostly stand behind, and repeats until a
  // sweep changes nothing. Blocks only turn from false to true, so this ends.
  for (bool Changed = true; std::exchange(Changed, false);)
    for (unsigned N = Blocks.size(); N-- != 0;)
      if (!LeadsToEnd[N] && (Blocks[N].Next.empty() || any_of(Blocks[N].Next, [&](unsigned Next) {
                               return LeadsToEnd[Next];
                             })))
        LeadsToEnd[N] = Changed = true;
  return LeadsToEnd;
}

/// Does something stand behind the loop, in the same round of the one around it, that was inside?
bool LoopPicture::hasLostWork(unsigned Loop, const std::vector<bool> &LeadsToEnd) const {
  const MDNode *Former = findFormerLoop(Loop);
  if (!Former)
    return false;
  const unsigned Around = Loops[Loop].Parent;
  // Grows while it is walked below. Edges to the first block of the loop around are left out,
  // because they begin its next round.
  SmallSetVector<unsigned, 32> Behind;
  auto Add = [&](const Block &B) {
    for (unsigned Next : B.Next)
      if (LeadsToEnd[Next] && !isInside(Next, Loop) &&
          (Around == None || Next != Loops[Around].First))
        Behind.insert(Next);
  };
  SmallPtrSet<const MDNode *, 8> Inside; // of copies behind each other, each loop has its own
  for (unsigned N = 0; N != Blocks.size(); ++N)
    if (isInside(N, Loop)) {
      Add(Blocks[N]);
      // Collected before the blocks behind are looked at: when the loop still holds a copy of a
      // meeting, the copy behind it is no loss.
      for (const Meeting &M : Blocks[N].Meetings)
        Inside.insert(M.Own);
    }
  for (unsigned N = 0; N != Behind.size(); ++N) {
    for (const Meeting &M : Blocks[Behind[N]].Meetings)
      if (!M.IsDerivative && wasInside(M.Mark, Former) && !Inside.count(M.Own))
        return true;
    Add(Blocks[Behind[N]]);
  }
  return false;
}

/// Does a round that only does what an inner loop did lead to the next one, past what stood behind
/// the inner loop? When both were unrolled whole, a round also does what the loop around them did.
bool LoopPicture::hasSwallowed(unsigned Loop) const {
  SmallSetVector<MDNode *, 4> Inner;
  for (const Block &B : Blocks)
    if (B.Loop == Loop)
      for (MDNode *Mark : B.Marks)
        if (Mark && getAround(Mark))
          Inner.insert(Mark);
  // Say an inner loop does work and a meeting of the outer loop stands behind it. If both are now
  // one loop, and its first block does the inner work and jumps back to itself, a round gets past
  // the meeting. The walk finds this by leaving out blocks that have marks of the outer loop or of
  // those around it. If the first block has such a mark, there is nothing to walk.
  for (MDNode *Mark : Inner) {
    const MDNode *Outer = getAround(Mark);
    // Without a meeting of the outer loop in this one, a round has nothing to get past.
    if (none_of(Blocks, [&](const Block &B) {
          return B.Loop == Loop &&
                 any_of(B.Meetings, [&](const Meeting &M) { return M.Mark == Outer; });
        }))
      continue;
    SmallSetVector<unsigned, 16> Round;
    auto Add = [&](unsigned N) {
      if (Blocks[N].Loop == Loop &&
          none_of(Blocks[N].Marks, [&](MDNode *Own) { return wasInside(Outer, Own); }))
        Round.insert(N);
    };
    Add(Loops[Loop].First);
    bool HasWork = false;
    for (unsigned N = 0; N != Round.size(); ++N) {
      HasWork |= is_contained(Blocks[Round[N]].Marks, Mark);
      if (HasWork && is_contained(Blocks[Round[N]].Next, Loops[Loop].First))
        return true;
      for (unsigned Next : Blocks[Round[N]].Next)
        Add(Next);
    }
  }
  return false;
}

StringRef LoopPicture::findFault() const {
  const std::vector<bool> LeadsToEnd = findWaysToEnd();
  // Outer loops come first, and the first fault found is the one reported.
  for (unsigned Loop = 0; Loop != Loops.size(); ++Loop) {
    if (hasLostWork(Loop, LeadsToEnd))
      return "what a round does has left its loop";
    if (hasSwallowed(Loop))
      return "a loop has swallowed another one";
  }
  return "";
}

//===----------------------------------------------------------------------===//
// IR
//===----------------------------------------------------------------------===//

static constexpr StringLiteral MarkName = "zgpu.round", OwnMarkName = "zgpu.meeting";

static bool needsOthers(const Instruction &I) {
  return isMeeting(I) || isDerivativeIntrinsicCall(&I);
}

static LoopPicture takePicture(const Function &F, const LoopInfo &LI) {
  LoopPicture Picture;
  DenseMap<const Loop *, unsigned> Loops;
  for (const Loop *L : const_cast<LoopInfo &>(LI).getLoopsInPreorder()) {
    // The size is read before the insertion, so numbers begin at 0 and have no gaps.
    const unsigned Number = Loops.size();
    Loops[L] = Number;
  }
  DenseMap<const BasicBlock *, unsigned> Blocks;
  // All blocks need their numbers before the edges are written down, since successors may stand
  // further behind. The second walk has the same order, so a number is also the index in
  // Picture.Blocks.
  for (const BasicBlock &BB : F) {
    const unsigned Number = Blocks.size();
    Blocks[&BB] = Number;
  }
  Picture.Loops.resize(Loops.size());
  // Each parent is in the map already, so the lookups insert nothing while the map is walked.
  for (auto [L, Number] : Loops)
    Picture.Loops[Number] = {L->getParentLoop() ? Loops[L->getParentLoop()] : LoopPicture::None,
                             Blocks[L->getHeader()]};
  const unsigned Kind = F.getContext().getMDKindID(MarkName);
  for (const BasicBlock &BB : F) {
    LoopPicture::Block &B = Picture.Blocks.emplace_back();
    for (const BasicBlock *Next : successors(&BB))
      B.Next.push_back(Blocks[Next]);
    // The edge to itself keeps findWaysToEnd from taking the block for an end, as it would without
    // successors.
    if (isa<UnreachableInst>(BB.getTerminator())) // nobody comes here, which is no end
      B.Next.push_back(Blocks[&BB]);
    if (const Loop *L = LI.getLoopFor(&BB))
      B.Loop = Loops[L];
    for (const Instruction &I : BB) {
      MDNode *Mark = I.getMetadata(Kind);
      auto *Jump = dyn_cast<BranchInst>(&I);
      // setMarks gives PHIs and plain jumps marks as well, but here they don't count as work, and
      // a plain jump decides nothing. What a pass has newly made has no mark and is passed over
      // too.
      if (isa<PHINode>(I) || (Jump && Jump->isUnconditional()) || !Mark)
        continue;
      B.Marks.push_back(Mark);
      if (I.isTerminator())
        B.BranchMark = Mark;
      if (MDNode *Own = I.getMetadata(OwnMarkName))
        B.Meetings.push_back({Mark, Own, isDerivativeIntrinsicCall(&I)});
    }
  }
  return Picture;
}

static void setMarks(Function &F, const LoopInfo &LI) {
  const unsigned Kind = F.getContext().getMDKindID(MarkName);
  const unsigned OwnKind = F.getContext().getMDKindID(OwnMarkName);
  DenseMap<const Loop *, MDNode *> Marks;
  // The preorder gives a parent its mark before its children ask for it. The nodes must be
  // distinct: equal ones would be merged, and two loops side by side would have the same mark.
  for (const Loop *L : const_cast<LoopInfo &>(LI).getLoopsInPreorder())
    Marks[L] = MDNode::getDistinct(F.getContext(),
                                   static_cast<Metadata *>(Marks.lookup(L->getParentLoop())));
  for (Instruction &I : instructions(F)) {
    MDNode *Mark = Marks.lookup(LI.getLoopFor(I.getParent()));
    if (!Mark && !I.hasMetadataOtherThanDebugLoc())
      continue;
    // A null mark removes the old one from an instruction that is no longer in a loop.
    I.setMetadata(Kind, Mark);
    // A new node at each run, so copies that the last pass made are told apart from now on.
    I.setMetadata(OwnKind,
                  Mark && needsOthers(I) ? MDNode::getDistinct(F.getContext(), {}) : nullptr);
  }
}

void forgetRounds(Function &F) {
  for (Instruction &I : instructions(F))
    if (I.hasMetadataOtherThanDebugLoc())
      for (StringRef Name : {MarkName, OwnMarkName})
        I.setMetadata(Name, nullptr);
}

namespace {

class RoundsCheck : public FunctionPass {
public:
  static char ID;
  explicit RoundsCheck(StringRef PassName) : FunctionPass(ID), PassName(PassName) {}
  StringRef getPassName() const override { return "Check of rounds"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesAll(); }

  bool runOnFunction(Function &F) override {
    // An entry block has no predecessors, so a single block can't be a loop. Marks from loops that
    // are gone must be removed here, as setMarks isn't reached.
    if (F.size() == 1) { // the usual one, and without a loop
      forgetRounds(F);
      return false;
    }
    const DominatorTree Tree(F);
    const LoopInfo Loops(Tree);
    const StringRef Fault = takePicture(F, Loops).findFault();
    if (!Fault.empty())
      report_fatal_error(Twine(PassName) + ": " + Fault, /*gen_crash_diag=*/false);
    // For an operand of a PHI, the value must be known at the end of the incoming block, not at
    // the PHI.
    for (const Instruction &I : instructions(F))
      for (const Use &U : I.operands())
        if (isa<Instruction>(U) && !Tree.dominates(cast<Instruction>(U), U))
          report_fatal_error(Twine(PassName) + ": a value is used where it may not be known",
                             /*gen_crash_diag=*/false);
    // Comes last, because it overwrites the marks that findFault has just compared.
    setMarks(F, Loops);
    return false;
  }

private:
  // A copy, so the pass doesn't depend on how long the caller's string lives.
  const std::string PassName;
};

} // namespace

char RoundsCheck::ID = 0;

FunctionPass *createRoundsCheck(StringRef PassName) { return new RoundsCheck(PassName); }

} // namespace zgpu
