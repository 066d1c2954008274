//===- JoinsLast.cpp - Ways meet behind all that lead there ---------------===//
//
// Fibers that go different ways run one after the other, those at the lowest address
// first. Where ways meet, they wait for each other only if the block stands behind all
// ways. Branch folding moves blocks and doesn't care, so they are put into reverse
// post-order again, with each loop in one piece.
//
// That keeps each side of a branch in one piece, too. With the other side in between, its
// fibers would run before this one is through, and overwrite the registers that all share.
//
// A side in which fibers wait for memory comes last: who goes the other way may write what they
// wait for, as when one of them makes something that all need.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Machine/WaitingSides.h"
#include "Backend/Machine/WaysOut.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/TargetInstrInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class JoinsLast : public MachineFunctionPass {
public:
  static char ID;
  JoinsLast() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Joins last"; }

  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  MachineBasicBlock *getFallThrough(MachineBasicBlock &MBB) const;
  std::vector<MachineBasicBlock *> getJoinsBehindSides(MachineFunction &MF) const;
  std::vector<MachineBasicBlock *> getOrder(MachineFunction &MF,
                                            const MachineLoopInfo &Loops) const;
  bool joinBackEdges(MachineLoop &Loop, MachineLoopInfo &Loops,
                     ArrayRef<MachineBasicBlock *> Order);
  void keepNeighbours(std::vector<MachineBasicBlock *> &Order);
  MachineBasicBlock *insertJump(MachineBasicBlock &MBB, MachineBasicBlock &Next);

  const TargetInstrInfo *TII;
  WaitingSides Waiting;
  /// What stood behind a block, and where it goes on when no branch says otherwise.
  DenseMap<MachineBasicBlock *, MachineBasicBlock *> FormerNext;
};

} // namespace

static bool isKnown(const TargetInstrInfo &TII, MachineBasicBlock &MBB) {
  MachineBasicBlock *True = nullptr, *False = nullptr;
  SmallVector<MachineOperand, 4> Condition;
  return !TII.analyzeBranch(MBB, True, False, Condition);
}

/// The next block, when the branch in front of it is one that LLVM doesn't know.
MachineBasicBlock *JoinsLast::getFallThrough(MachineBasicBlock &MBB) const {
  MachineBasicBlock *Next = FormerNext.lookup(&MBB);
  return !isKnown(*TII, MBB) && MBB.canFallThrough() && MBB.isSuccessor(Next) ? Next : nullptr;
}

static bool endsInWayOut(MachineBasicBlock *MBB) { return any_of(MBB->terminators(), isWayOut); }

/// Does a fiber that `getone` has let through come by alone, while others wait for their turn?
static bool isTurnOfOne(const MachineBasicBlock &Latch) {
  const MachineBasicBlock *MBB = &Latch;
  for (unsigned Blocks = 0; MBB->pred_size() == 1 && Blocks != 16; ++Blocks) {
    MBB = *MBB->pred_begin();
    if (ZGPUInstrInfo::blockEndsWithGetOneOrLast(*MBB))
      return true;
  }
  return false;
}

/// A fiber that goes back to the header from the middle of the loop would begin the next round
/// alone. So would one that comes from an inner loop in which others stay. Who is on his way out
/// is still in the middle.
bool JoinsLast::joinBackEdges(MachineLoop &Loop, MachineLoopInfo &Loops,
                              ArrayRef<MachineBasicBlock *> Order) {
  MachineBasicBlock *Header = Loop.getHeader();
  SmallVector<MachineBasicBlock *, 4> Latches, Taken;
  Loop.getLoopLatches(Latches);
  copy_if(Latches, std::back_inserter(Taken),
          [&](MachineBasicBlock *Latch) { return !comesFromWayOut(*Latch, *Header); });
  const bool IsLast =
      Taken.size() == Latches.size() || Taken.empty() ||
      none_of(make_range(find(Order, Taken.front()), Order.end()),
              [&](MachineBasicBlock *MBB) { return Loop.contains(MBB) && endsInWayOut(MBB); });
  if (Taken.size() <= 1 && IsLast &&
      (Taken.empty() || (Loops.getLoopFor(Taken[0]) == &Loop && !isTurnOfOne(*Taken[0]))))
    return false;
  MachineFunction &MF = *Header->getParent();
  MachineBasicBlock *Turn = MF.CreateMachineBasicBlock(Header->getBasicBlock());
  MF.push_back(Turn);
  for (const MachineBasicBlock::RegisterMaskPair &LiveIn : Header->liveins())
    Turn->addLiveIn(LiveIn);
  for (MachineBasicBlock *Latch : Latches) {
    Latch->ReplaceUsesOfBlockWith(Header, Turn);
    if (FormerNext[Latch] == Header)
      FormerNext[Latch] = Turn;
  }
  Turn->addSuccessor(Header);
  TII->insertUnconditionalBranch(*Turn, Header, DebugLoc());
  Loop.addBasicBlockToLoop(Turn, Loops.getBase());
  return true;
}

static bool isTarget(MachineBasicBlock &MBB, const MachineBasicBlock &Next) {
  return any_of(MBB.terminators(), [&](const MachineInstr &MI) {
    return !MI.isBarrier() && any_of(MI.operands(), [&](const MachineOperand &MO) {
      return MO.isMBB() && MO.getMBB() == &Next;
    });
  });
}

/// First and the blocks behind it that are parts of the same work: a spilled predicate cuts a block
/// in pieces. The work ends where fibers meet, which is in a block that nobody may merge.
static SmallVector<MachineBasicBlock *, 4> getPieces(MachineBasicBlock &First) {
  SmallVector<MachineBasicBlock *, 4> Pieces = {&First};
  for (size_t I = 0; I != Pieces.size(); ++I)
    for (MachineBasicBlock *Next : Pieces[I]->successors())
      if (Next->getBasicBlock() == First.getBasicBlock() && !Next->hasAddressTaken() &&
          !is_contained(Pieces, Next) &&
          all_of(Next->predecessors(),
                 [&](MachineBasicBlock *Before) { return is_contained(Pieces, Before); }))
        Pieces.push_back(Next);
  return Pieces;
}

/// Some blocks need another one right behind them:
///
/// - The fiber that `getone` lets through does its work before the others come back to ask again.
///   It stands in their loop, where HeldLocks.cpp has brought it if it led out.
/// - Branches that LLVM doesn't know go on with the next block. Where that has other ways in, a
///   jump will do.
void JoinsLast::keepNeighbours(std::vector<MachineBasicBlock *> &Order) {
  for (size_t I = 0; I != Order.size(); ++I) {
    MachineBasicBlock *MBB = Order[I], *FallThrough = getFallThrough(*MBB), *Next = FallThrough;
    if (!Next && ZGPUInstrInfo::blockEndsWithGetOneOrLast(*MBB))
      for (MachineBasicBlock *Successor : MBB->successors())
        if (!isTarget(*MBB, *Successor))
          Next = Successor;
    if (!Next || (I + 1 != Order.size() && Order[I + 1] == Next))
      continue;
    if (Next->pred_size() == 1) {
      SmallVector<MachineBasicBlock *, 4> Pieces = {Next};
      if (ZGPUInstrInfo::blockEndsWithGetOneOrLast(*MBB))
        Pieces = getPieces(*Next);
      std::stable_partition(Order.begin() + I + 1, Order.end(),
                            [&](MachineBasicBlock *Block) { return is_contained(Pieces, Block); });
    } else if (FallThrough) {
      Order.insert(Order.begin() + I + 1, insertJump(*MBB, *Next));
    }
  }
}

/// A new block with a jump from MBB to Next, where it goes without saying so.
MachineBasicBlock *JoinsLast::insertJump(MachineBasicBlock &MBB, MachineBasicBlock &Next) {
  MachineFunction &MF = *MBB.getParent();
  MachineBasicBlock *Jump = MF.CreateMachineBasicBlock(Next.getBasicBlock());
  MF.push_back(Jump);
  for (const MachineBasicBlock::RegisterMaskPair &LiveIn : Next.liveins())
    Jump->addLiveIn(LiveIn);
  if (isTarget(MBB, Next))
    MBB.addSuccessor(Jump);
  else
    MBB.replaceSuccessor(&Next, Jump);
  Jump->addSuccessor(&Next);
  TII->insertUnconditionalBranch(*Jump, &Next, DebugLoc());
  return Jump;
}

/// Reverse post-order that leaves the sides of a branch in the order in which they stand: some of
/// them must fall through to the join. A side that the branch falls through to is the first one,
/// or only its first block would come to stand there. Of the others, those that wait are last.
std::vector<MachineBasicBlock *> JoinsLast::getJoinsBehindSides(MachineFunction &MF) const {
  struct Visit {
    MachineBasicBlock *Block;
    SmallVector<MachineBasicBlock *, 2> Next;
  };
  std::vector<Visit> Stack;
  std::vector<MachineBasicBlock *> Order;
  BitVector Seen(MF.getNumBlockIDs());
  auto Enter = [&](MachineBasicBlock *Block) {
    if (Seen.test(Block->getNumber()))
      return;
    Seen.set(Block->getNumber());
    Stack.push_back({Block, {Block->succ_begin(), Block->succ_end()}});
    auto GetPlace = [&, First = getFallThrough(*Block)](const MachineBasicBlock *Side) {
      return std::tuple(Side != First, Waiting.count({Block, Side}), Side->getNumber());
    };
    llvm::sort(Stack.back().Next, [&](auto *A, auto *B) { return GetPlace(A) < GetPlace(B); });
  };
  Enter(&MF.front());
  while (!Stack.empty()) {
    if (!Stack.back().Next.empty()) {
      Enter(Stack.back().Next.pop_back_val());
      continue;
    }
    Order.push_back(Stack.back().Block);
    Stack.pop_back();
  }
  std::reverse(Order.begin(), Order.end());
  return Order;
}

/// What belongs to a loop stands together from its header on.
std::vector<MachineBasicBlock *> JoinsLast::getOrder(MachineFunction &MF,
                                                     const MachineLoopInfo &Loops) const {
  using Item = PointerUnion<MachineBasicBlock *, MachineLoop *>;
  DenseMap<MachineLoop *, std::vector<Item>> Parts; // of a loop; of the function for null
  for (MachineBasicBlock *MBB : getJoinsBehindSides(MF)) {
    MachineLoop *Loop = Loops.getLoopFor(MBB);
    if (Loop && Loop->getHeader() == MBB)
      Parts[Loop->getParentLoop()].push_back(Loop);
    Parts[Loop].push_back(MBB);
  }

  std::vector<MachineBasicBlock *> Order;
  std::vector<Item> Stack(Parts[nullptr].rbegin(), Parts[nullptr].rend());
  while (!Stack.empty()) {
    const Item Next = Stack.back();
    Stack.pop_back();
    if (auto *MBB = Next.dyn_cast<MachineBasicBlock *>()) {
      Order.push_back(MBB);
      continue;
    }
    const std::vector<Item> &Inner = Parts[Next.get<MachineLoop *>()];
    Stack.insert(Stack.end(), Inner.rbegin(), Inner.rend());
  }
  return Order;
}

bool JoinsLast::runOnMachineFunction(MachineFunction &MF) {
  MF.RenumberBlocks();
  TII = MF.getSubtarget().getInstrInfo();
  FormerNext.clear();
  for (MachineBasicBlock &MBB : MF)
    FormerNext[&MBB] = MBB.getNextNode();
  MachineDominatorTree Dominators(MF);
  MachineLoopInfo Loops(Dominators);
  Waiting = findWaitingSides(Loops);
  std::vector<MachineBasicBlock *> Order = getOrder(MF, Loops);
  bool HasNewBlocks = false;
  for (MachineLoop *Loop : Loops.getBase().getLoopsInPreorder())
    HasNewBlocks |= joinBackEdges(*Loop, Loops, Order);
  if (HasNewBlocks)
    Order = getOrder(MF, Loops);
  keepNeighbours(Order);

  for (MachineBasicBlock *MBB : drop_begin(Order))
    if (MBB != &MF.back())
      MBB->moveAfter(&MF.back());
  for (MachineBasicBlock *MBB : Order)
    if (isKnown(*TII, *MBB))
      MBB->updateTerminator(FormerNext[MBB]);
  return true;
}

char JoinsLast::ID = 0;

static PassEntry<JoinsLast> Entry("zgpu-joins-last", "Joins last");

FunctionPass *createJoinsLast() { return new JoinsLast; }

} // namespace zgpu
