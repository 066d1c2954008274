//===- JoinsLast.cpp - Ways meet behind all that lead there ---------------===//
//
// Fibers that go different ways run one after the other, those at the lowest address
// first. Where ways meet, they wait for each other only if the block stands behind all
// ways. LLVM lays out blocks by how often they run and doesn't care, so they are put into
// reverse post-order again, with each loop in one piece.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Foundation/PassEntry.h"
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
  static std::vector<MachineBasicBlock *> getOrder(MachineFunction &MF);
};

} // namespace

/// What leaves a loop is visited first, and so comes last.
std::vector<MachineBasicBlock *> JoinsLast::getOrder(MachineFunction &MF) {
  MachineDominatorTree Dominators(MF);
  const MachineLoopInfo Loops(Dominators);
  std::vector<MachineBasicBlock *> PostOrder;
  std::vector<std::pair<MachineBasicBlock *, SmallVector<MachineBasicBlock *, 4>>> Stack;
  BitVector Seen(MF.getNumBlockIDs());
  auto Push = [&](MachineBasicBlock *MBB) {
    if (Seen.test(MBB->getNumber()))
      return;
    Seen.set(MBB->getNumber());
    SmallVector<MachineBasicBlock *, 4> Successors(MBB->successors());
    stable_sort(Successors, [&](const MachineBasicBlock *A, const MachineBasicBlock *B) {
      return Loops.getLoopDepth(A) > Loops.getLoopDepth(B);
    });
    Stack.emplace_back(MBB, std::move(Successors));
  };
  Push(&MF.front());
  while (!Stack.empty()) {
    auto &[MBB, Successors] = Stack.back();
    if (!Successors.empty()) {
      Push(Successors.pop_back_val());
      continue;
    }
    PostOrder.push_back(MBB);
    Stack.pop_back();
  }
  return {PostOrder.rbegin(), PostOrder.rend()};
}

bool JoinsLast::runOnMachineFunction(MachineFunction &MF) {
  MF.RenumberBlocks();
  const bool JumpsBack = any_of(MF, [](const MachineBasicBlock &MBB) {
    return any_of(MBB.successors(), [&](const MachineBasicBlock *Next) {
      return MBB.getNumber() >= Next->getNumber();
    });
  });
  if (!JumpsBack)
    return false;
  const std::vector<MachineBasicBlock *> Order = getOrder(MF);
  if (Order.size() != MF.size())
    return false;

  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  std::vector<MachineBasicBlock *> FormerNext(MF.size());
  BitVector IsKnown(MF.size());
  for (MachineBasicBlock &MBB : MF) {
    MachineBasicBlock *True = nullptr, *False = nullptr;
    SmallVector<MachineOperand, 4> Condition;
    FormerNext[MBB.getNumber()] = MBB.getNextNode();
    IsKnown[MBB.getNumber()] = !TII.analyzeBranch(MBB, True, False, Condition);
  }
  // Branches that LLVM doesn't know must go on falling through to the same block.
  for (size_t I = 0; I != Order.size(); ++I)
    if (!IsKnown[Order[I]->getNumber()] && Order[I]->canFallThrough() &&
        (I + 1 == Order.size() || Order[I + 1] != FormerNext[Order[I]->getNumber()]))
      return false;

  for (MachineBasicBlock *MBB : drop_begin(Order))
    if (MBB != &MF.back())
      MBB->moveAfter(&MF.back());
  for (MachineBasicBlock *MBB : Order)
    if (IsKnown[MBB->getNumber()])
      MBB->updateTerminator(FormerNext[MBB->getNumber()]);
  return true;
}

char JoinsLast::ID = 0;

static PassEntry<JoinsLast> Entry("zgpu-joins-last", "Joins last");

FunctionPass *createJoinsLast() { return new JoinsLast; }

} // namespace zgpu
