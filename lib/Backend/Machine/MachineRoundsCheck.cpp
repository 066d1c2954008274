#include "Backend/Machine/MachineRoundsCheck.h"
#include "Analysis/RoundsCheck.h"
#include "Backend/Machine/WaysOut.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/IR/Dominators.h"

using namespace llvm;

namespace zgpu {

/// Has `getone` let a fiber through, which is alone here?
static bool isTurnOfOne(const MachineBasicBlock &MBB) {
  if (MBB.pred_size() != 1 || !ZGPUInstrInfo::blockEndsWithGetOneOrLast(**MBB.pred_begin()))
    return false;
  return none_of((*MBB.pred_begin())->terminators(), [&](const MachineInstr &MI) {
    return any_of(MI.operands(),
                  [&](const MachineOperand &MO) { return MO.isMBB() && MO.getMBB() == &MBB; });
  });
}

static bool needsOthers(const MachineInstr &MI) {
  if (isWayOut(MI) || MI.getOpcode() == ZGPU::KILLFIBER ||
      (MI.getOpcode() == ZGPU::MOVMSK && isTurnOfOne(*MI.getParent())))
    return false;
  return MI.isConvergent() || ZGPUInstrInfo::isAtomicInstruction(MI) ||
         any_of(MI.memoperands(), [](const MachineMemOperand *Op) { return Op->isVolatile(); });
}

static bool isDerivative(const MachineInstr &MI) {
  return TEXInstrInfo::isSampleInst(MI) || TEXInstrInfo::isDerivativeInst(MI);
}

//===----------------------------------------------------------------------===//
// Marks
//===----------------------------------------------------------------------===//

// LLVM copies this marker with an instruction, and nothing here has another use for it. It is the
// loop's mark, or a pair for what needs others: the loop's mark, and one that only copies share.

static void setMark(MachineInstr &MI, MDNode *Loop) {
  MachineFunction &MF = *MI.getMF();
  if (Loop && needsOthers(MI))
    Loop = MDNode::getDistinct(MF.getFunction().getContext(), {Loop, Loop});
  if (Loop || MI.getHeapAllocMarker())
    MI.setHeapAllocMarker(MF, Loop);
}

static MDNode *getMark(const MachineInstr &MI) {
  MDNode *Mark = MI.getHeapAllocMarker();
  return Mark && Mark->getNumOperands() == 2 ? cast<MDNode>(Mark->getOperand(0)) : Mark;
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

namespace {

/// The innermost loop of each block by its number, and the loops, outer ones first.
struct FoundLoops {
  std::vector<LoopPicture::Loop> Loops;
  std::vector<unsigned> OfBlock;
};

} // namespace

/// GetBlock gives what Info knows a block of MF by.
template <typename LoopInfoT, typename Function>
static FoundLoops collectLoops(const LoopInfoT &Info, const MachineFunction &MF,
                               Function GetBlock) {
  FoundLoops Found;
  DenseMap<const void *, unsigned> Numbers;
  for (const auto *L : const_cast<LoopInfoT &>(Info).getLoopsInPreorder()) {
    const auto *Around = L->getParentLoop();
    Found.Loops.push_back({Around ? Numbers.lookup(Around) : LoopPicture::None});
    Numbers[L] = Found.Loops.size() - 1;
  }
  Found.OfBlock.assign(MF.getNumBlockIDs(), LoopPicture::None);
  for (const MachineBasicBlock &MBB : MF)
    if (const auto *Block = GetBlock(MBB))
      if (const auto *L = Info.getLoopFor(Block)) {
        Found.OfBlock[MBB.getNumber()] = Numbers.lookup(L);
        if (L->getHeader() == Block)
          Found.Loops[Numbers.lookup(L)].First = MBB.getNumber();
      }
  return Found;
}

/// As the IR has them from which the blocks were selected.
static FoundLoops findLoopsBySelection(MachineFunction &MF) {
  const DominatorTree Dominators(MF.getFunction());
  const LoopInfo Info(Dominators);
  return collectLoops(Info, MF, [](const MachineBasicBlock &MBB) { return MBB.getBasicBlock(); });
}

static FoundLoops findLoopsByBranches(MachineFunction &MF) {
  MachineDominatorTree Dominators(MF);
  MachineLoopInfo Info(Dominators);
  return collectLoops(Info.getBase(), MF, [](const MachineBasicBlock &MBB) { return &MBB; });
}

static bool isTaken(const MachineBasicBlock &From, const MachineBasicBlock &To) {
  auto WayOut = find_if(From.terminators(), isWayOut);
  return WayOut == From.end() || FLOWInstrInfo::getBranchTargetMBB(*WayOut) == &To;
}

/// By their numbers. A way back that nobody takes can lead through a block with a jump.
static BitVector findReachedBlocks(const MachineFunction &MF) {
  BitVector Reached(MF.getNumBlockIDs());
  SmallVector<const MachineBasicBlock *, 16> Open = {&MF.front()};
  while (!Open.empty()) {
    const MachineBasicBlock *MBB = Open.pop_back_val();
    if (Reached.test(MBB->getNumber()))
      continue;
    Reached.set(MBB->getNumber());
    copy_if(MBB->successors(), std::back_inserter(Open),
            [&](const MachineBasicBlock *Next) { return isTaken(*MBB, *Next); });
  }
  return Reached;
}

/// Ways back that cross are one loop.
static FoundLoops findLoopsByPlaces(MachineFunction &MF) {
  std::vector<const MachineBasicBlock *> Order;
  std::vector<unsigned> Place(MF.getNumBlockIDs());
  for (const MachineBasicBlock &MBB : MF) {
    Place[MBB.getNumber()] = Order.size();
    Order.push_back(&MBB);
  }
  const BitVector Reached = findReachedBlocks(MF);
  std::vector<unsigned> Last(Order.size(), LoopPicture::None);
  for (unsigned N = 0; N != Order.size(); ++N)
    for (const MachineBasicBlock *Next : Order[N]->successors())
      if (Place[Next->getNumber()] <= N && Reached.test(Order[N]->getNumber()) &&
          isTaken(*Order[N], *Next))
        Last[Place[Next->getNumber()]] = N;

  FoundLoops Found;
  Found.OfBlock.assign(MF.getNumBlockIDs(), LoopPicture::None);
  SmallVector<std::pair<unsigned, unsigned>, 8> Open; // number and last place
  for (unsigned N = 0; N != Order.size(); ++N) {
    while (!Open.empty() && Open.back().second < N)
      Open.pop_back();
    if (Last[N] != LoopPicture::None) {
      Found.Loops.push_back(
          {Open.empty() ? LoopPicture::None : Open.back().first, unsigned(Order[N]->getNumber())});
      for (auto &Around : Open)
        Around.second = std::max(Around.second, Last[N]);
      Open.push_back({unsigned(Found.Loops.size() - 1), Last[N]});
    }
    if (!Open.empty())
      Found.OfBlock[Order[N]->getNumber()] = Open.back().first;
  }
  return Found;
}

//===----------------------------------------------------------------------===//
// The check
//===----------------------------------------------------------------------===//

static LoopPicture takePicture(const MachineFunction &MF, const FoundLoops &Found) {
  LoopPicture Picture;
  Picture.Loops = Found.Loops;
  Picture.Blocks.resize(MF.getNumBlockIDs());
  for (const MachineBasicBlock &MBB : MF) {
    LoopPicture::Block &B = Picture.Blocks[MBB.getNumber()];
    for (const MachineBasicBlock *Next : MBB.successors())
      B.Next.push_back(Next->getNumber());
    B.Loop = Found.OfBlock[MBB.getNumber()];
    for (const MachineInstr &MI : MBB) {
      MDNode *Mark = getMark(MI);
      if (!Mark || MI.isPHI() || MI.isUnconditionalBranch())
        continue;
      B.Marks.push_back(Mark);
      if (MI.isConditionalBranch())
        B.BranchMark = Mark;
      if (MI.getHeapAllocMarker() != Mark)
        B.Meetings.push_back({Mark, MI.getHeapAllocMarker(), isDerivative(MI)});
    }
  }
  return Picture;
}

static void setMarks(MachineFunction &MF, const FoundLoops &Found) {
  LLVMContext &Context = MF.getFunction().getContext();
  SmallVector<MDNode *, 8> Marks;
  for (const LoopPicture::Loop &L : Found.Loops)
    Marks.push_back(MDNode::getDistinct(
        Context,
        {L.Parent == LoopPicture::None ? nullptr : static_cast<Metadata *>(Marks[L.Parent])}));
  for (MachineBasicBlock &MBB : MF) {
    const unsigned Loop = Found.OfBlock[MBB.getNumber()];
    for (MachineInstr &MI : MBB)
      setMark(MI, Loop == LoopPicture::None ? nullptr : Marks[Loop]);
  }
}

namespace {

class MachineRoundsCheck : public MachineFunctionPass {
public:
  static char ID;
  MachineRoundsCheck() : MachineRoundsCheck("a pass", LoopsBy::Branches) {}
  MachineRoundsCheck(StringRef PassName, LoopsBy By)
      : MachineFunctionPass(ID), PassName(PassName), By(By) {}
  StringRef getPassName() const override { return "Check of rounds in machine code"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    if (By == LoopsBy::Selection)
      setMarks(MF, findLoopsBySelection(MF));
    const FoundLoops Found =
        By == LoopsBy::Places ? findLoopsByPlaces(MF) : findLoopsByBranches(MF);
    LoopPicture Picture = takePicture(MF, Found);
    Picture.KeepsFirst = By == LoopsBy::Places;
    const StringRef Fault = Picture.findFault();
    if (!Fault.empty())
      report_fatal_error(Twine(PassName) + ": " + Fault, /*gen_crash_diag=*/false);
    setMarks(MF, Found);
    return false;
  }

private:
  const std::string PassName;
  const LoopsBy By;
};

} // namespace

char MachineRoundsCheck::ID = 0;

static PassEntry<MachineRoundsCheck> Entry("zgpu-rounds", "Check of rounds in machine code");

FunctionPass *createMachineRoundsCheck(StringRef PassName, LoopsBy By) {
  return new MachineRoundsCheck(PassName, By);
}

} // namespace zgpu
