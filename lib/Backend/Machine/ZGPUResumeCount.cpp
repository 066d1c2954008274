//===- ZGPUResumeCount.cpp - How many groups of fibers wait at a time -----===//
//
// When the fibers of a wave part at a branch, one group runs and the hardware keeps a record of
// where the others go on. This pass finds out how many records a function needs at once, its level:
// one more behind each branch, one less where the ways meet, and one for each loop around.
//
//     if (a)              0
//       if (b) x();       1, in the arm 2
//     y();                0
//
// It runs twice. The first count is an estimate that other passes use to divide the registers. The
// second one follows the final layout and only ever raises it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include <deque>

using namespace llvm;

namespace zgpu {

constexpr unsigned RCLIMIT_MAX = 64;

namespace {

class ZGPUResumeCount : public MachineFunctionPass {
public:
  static char ID;
  ZGPUResumeCount() : ZGPUResumeCount(ID, /*IsFinal=*/false) {}
  StringRef getPassName() const override { return "ZGPU Resume Count"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachinePostDominatorTree>();
    AU.addRequired<MachineLoopInfo>();
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

protected:
  ZGPUResumeCount(char &PassID, bool IsFinal) : MachineFunctionPass(PassID), IsFinal(IsFinal) {}

private:
  /// How many fibers of a wave run the function, at most?
  unsigned countFibers() const;
  void countWork();
  unsigned computeStructuralLevel() const;
  unsigned computeSimtRC(bool CountsBlocks = false) const;
  /// Does the edge lead to code that hasn't run yet, and not back to the head of a loop?
  bool isForward(const MachineBasicBlock *From, const MachineBasicBlock *To) const {
    const MachineLoop *Loop = Loops->getLoopFor(To);
    return !Loop || Loop->getHeader() != To || !Loop->contains(From);
  }
  void setLevel(unsigned Level) {
    TM->Functions.setFunctionAttribute(&MF->getFunction(), MaxRCLevel, Level);
    TM->Facts.ModuleMaxRCLevel = std::max(TM->Facts.ModuleMaxRCLevel, Level);
  }

  const bool IsFinal;
  MachineFunction *MF = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  MachinePostDominatorTree *PostDominators = nullptr;
  MachineLoopInfo *Loops = nullptr;
};

class ZGPUFinalResumeCount : public ZGPUResumeCount {
public:
  static char ID;
  ZGPUFinalResumeCount() : ZGPUResumeCount(ID, /*IsFinal=*/true) {}
};

} // namespace

bool ZGPUResumeCount::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  TM = &getTargetMachine(*MF);
  PostDominators = &getAnalysis<MachinePostDominatorTree>();
  Loops = &getAnalysis<MachineLoopInfo>();

  if (hasComputeRegisters(MF->getFunction().getParent()) && countFibers() == 1) {
    TM->Facts.ModuleMaxRCLevel = 0;
    TM->Functions.setFunctionAttribute(&MF->getFunction(), MaxRCLevel, 0);
    return true;
  }
  if (IsFinal) {
    if (TM->Waves.ShareMode)
      return false;
    unsigned SimtRC = computeSimtRC();
    if (SimtRC > RCLIMIT_MAX) {
      // That counts each branch to a block, but those who wait for one block wait together, and a
      // wave has no more groups than fibers.
      SimtRC = std::min({SimtRC, countFibers(), computeSimtRC(/*CountsBlocks=*/true)});
      if (SimtRC > RCLIMIT_MAX)
        jumpToRecoveryPoint(("the branches of '" + MF->getName() +
                             "' lie too deep in one another: " + Twine(SimtRC) +
                             " groups of fibers would wait, and the GPU keeps " +
                             Twine(RCLIMIT_MAX))
                                .str()
                                .c_str());
      SimtRC = RCLIMIT_MAX;
    }
    if (SimtRC <= TM->Facts.ModuleMaxRCLevel)
      return false;
    setLevel(SimtRC);
    return true;
  }

  if (isKernel(MF->getFunction()))
    countWork();
  unsigned Level = std::max(computeSimtRC(), computeStructuralLevel());
  const bool HasJump = any_of(*MF, [](MachineBasicBlock &MBB) {
    auto Last = MBB.getLastNonDebugInstr();
    return Last != MBB.end() && FLOWInstrInfo::isJump(*Last);
  });
  Level += Level && HasJump;
  setLevel(std::min(Level, RCLIMIT_MAX));
  return true;
}

unsigned ZGPUResumeCount::countFibers() const {
  const Module &M = *MF->getFunction().getParent();
  const uint64_t Wave = uint64_t(getChipValue(ChipValue::FibersPerWave))
                        << (TM->Waves.getWaveMode() == Wavesize_Double);
  if (!hasComputeRegisters(&M) && !isKernelModule(&M))
    return Wave;
  auto [X, Y, Z] = MF->getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
  uint64_t Fibers = uint64_t(X) * Y * Z;
  if (!Fibers) // only the driver knows
    return Wave;
  // Several small work groups can share a wave.
  const NamedMDNode *Factor = M.getNamedMetadata(ModuleName::SmallWorkgroupuPackfactor);
  if (Factor && Factor->getNumOperands())
    for (const MDOperand &Op : Factor->getOperand(0)->operands())
      Fibers *= mdconst::extract<ConstantInt>(Op)->getZExtValue();
  return std::min(Fibers, Wave);
}

/// What a kernel does, for the driver's statistics. A loop counts as ten turns.
void ZGPUResumeCount::countWork() {
  unsigned ALU = 0, FlowControl = 0, LoadStore = 0;
  for (const MachineBasicBlock &MBB : *MF) {
    unsigned Weight = 1;
    for (unsigned Depth = Loops->getLoopDepth(&MBB); Depth; --Depth)
      Weight *= 10;
    for (const MachineInstr &MI : MBB) {
      constexpr unsigned Nop = 0, End = 6;
      const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
      if (ZGPUInstrInfo::isMovOrALUInstruction(MI))
        ALU += Weight;
      else if (ZGPUInstrInfo::isLoadStoreInstruction(MI))
        LoadStore += Weight;
      else if (ZGPUInstrInfo::getInstrClass(MI) == ZGPU::ZIC_FLOW && ISAOpcode != Nop &&
               ISAOpcode != End)
        FlowControl += Weight;
    }
  }
  const Function *F = &MF->getFunction();
  TM->Functions.setFunctionAttribute(F, FuncALUWork, ALU);
  TM->Functions.setFunctionAttribute(F, FuncFlowWork, FlowControl);
  TM->Functions.setFunctionAttribute(F, FuncLoadStoreWork, LoadStore);
}

/// Carries levels along the edges that don't close a loop. A block comes after all that lead to it.
unsigned ZGPUResumeCount::computeStructuralLevel() const {
  constexpr unsigned NotSet = ~0u;
  std::vector<unsigned> Levels(MF->getNumBlockIDs(), NotSet), Waiting(MF->getNumBlockIDs());
  for (const MachineBasicBlock &MBB : *MF)
    for (const MachineBasicBlock *Successor : MBB.successors())
      Waiting[Successor->getNumber()] += isForward(&MBB, Successor);
  const std::vector<unsigned> NumForwardPreds = Waiting;

  unsigned Highest = 0;
  std::deque<const MachineBasicBlock *> Worklist{&MF->front()};
  Levels[MF->front().getNumber()] = 0;
  for (; !Worklist.empty(); Worklist.pop_front()) {
    const MachineBasicBlock *MBB = Worklist.front();
    unsigned &Level = Levels[MBB->getNumber()];
    if (NumForwardPreds[MBB->getNumber()] >= 2)
      for (const MachineBasicBlock *Pred : MBB->predecessors())
        if (isForward(Pred, MBB))
          Level = std::min(Level, std::max(Levels[Pred->getNumber()], 1u) - 1);

    const bool Parts = MBB->succ_size() >= 2;
    for (const MachineBasicBlock *Successor : MBB->successors())
      if (isForward(MBB, Successor)) {
        unsigned &Next = Levels[Successor->getNumber()];
        Next = std::min(Next, Level + Parts);
        if (!--Waiting[Successor->getNumber()])
          Worklist.push_back(Successor);
      }
    Highest = std::max(Highest, Level + Loops->getLoopDepth(MBB) + Parts);
  }
  return Highest;
}

/// Walks the layout as the hardware does: it runs the nearer group of fibers and keeps a record of
/// each other one until it arrives where that one waits. Counts the groups, or the blocks where
/// they wait.
unsigned ZGPUResumeCount::computeSimtRC(bool CountsBlocks) const {
  std::vector<unsigned> Pending(MF->getNumBlockIDs());
  BitVector Visited(MF->getNumBlockIDs());
  unsigned Size = 0, Largest = 0;
  for (MachineBasicBlock &MBB : *MF) {
    Visited.set(MBB.getNumber());
    Size -= std::exchange(Pending[MBB.getNumber()], 0);
    if (MBB.succ_size() < 2)
      continue;
    SmallPtrSet<const MachineBasicBlock *, 4> Seen;
    for (MachineBasicBlock *Successor : MBB.successors()) {
      if (!Seen.insert(PostDominators->findNearestCommonDominator(&MBB, Successor)).second)
        continue;
      if (Visited[Successor->getNumber()] || !isForward(&MBB, Successor) ||
          (CountsBlocks && Pending[Successor->getNumber()]))
        continue;
      ++Pending[Successor->getNumber()];
      Largest = std::max(Largest, ++Size);
    }
  }
  return Largest + 1;
}

char ZGPUResumeCount::ID = 0;
char ZGPUFinalResumeCount::ID = 0;

static PassEntry<ZGPUResumeCount> Entry("ZGPUResumeCount", "ZGPU Resume Count");
static PassEntry<ZGPUFinalResumeCount> FinalEntry("ZGPUFinalResumeCount", "ZGPU Resume Count");

FunctionPass *createZGPUResumeCount() { return new ZGPUResumeCount; }
FunctionPass *createZGPUFinalResumeCount() { return new ZGPUFinalResumeCount; }

} // namespace zgpu
