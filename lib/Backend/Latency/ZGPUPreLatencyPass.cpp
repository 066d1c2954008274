//===- ZGPUPreLatencyPass.cpp - Marks where fibers meet again -------------===//
//
// Fibers that a branch has separated run one group after the other. They can only go on together at
// an instruction with a jump mark, so every place that a branch leads to gets one:
//
//     BRANCH p, L                            BRANCH p, L
//     r0 = ...                               r0 = ...
//   L:                               ->    L:
//     r1 = FADDrr r0, r2                     r1 = FADDrr r0, r2 (jp)
//
// Behind a jump back, the instruction after the loop is marked: there the fibers that have left
// wait for the others.
//
// The pass also gives the code the shape that the latency passes expect: a branch is the last
// instruction of its block.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/Passes.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> JoinBeforeSHPE("preamble-join-before-shpe", cl::init(true),
                                    cl::desc("Make joint point before shpe"));

namespace {

class ZGPUPreLatencyPass : public MachineFunctionPass {
public:
  static char ID;
  ZGPUPreLatencyPass() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Pre Latency Pass"; }

  bool runOnMachineFunction(MachineFunction &Function) override {
    MF = &Function;
    TM = &getTargetMachine(*MF);
    TII = TM->getInstrInfo();
    if (JoinBeforeSHPE)
      makeJoinPointBeforeSHPE();
    for (MachineBasicBlock &MBB : *MF)
      padSelfLoopBranch(MBB);
    markJoinPoints();
    markAddrRegLastUses();
    splitBranchJumpPairs();
    return true;
  }

private:
  using Iterator = MachineBasicBlock::iterator;

  void makeJoinPointBeforeSHPE();
  void padSelfLoopBranch(MachineBasicBlock &MBB);
  void markJoinPoints();
  void markBehindLoop(MachineInstr &Branch);
  void markAddrRegLastUses();
  void splitBranchJumpPairs();
  MachineInstr *insertNop(MachineBasicBlock &MBB, Iterator Where, const DebugLoc &Loc,
                          uint64_t Mods) {
    return BuildMI(MBB, Where, Loc, TII->get(ZGPU::NOP)).addImm(0).addImm(Mods);
  }

  MachineFunction *MF = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
};

/// Lets the fibers that don't run the preamble meet the one that does before its end:
///
///   GETONE E; ...; SHPE; E:      ->     GETONE J; ...; J: NOP; SHPE; E:
void ZGPUPreLatencyPass::makeJoinPointBeforeSHPE() {
  MachineBasicBlock *Body = getPreamble(*MF);
  if (!Body)
    return;
  assert(!Body->empty() && Body->back().getOpcode() == ZGPU::SHPE && "Last inst must be SHPE");
  Iterator End = std::prev(Body->end());
  Iterator Nop = insertNop(*Body, End, End->getDebugLoc(), Mod::ComponentX);

  assert(Body->pred_size() == 1 && "PreambleBody->pred_size() == 1");
  MachineBasicBlock *Start = *Body->pred_begin();
  MachineBasicBlock *Join = Body;
  if (Nop != Body->begin()) {
    Join = MF->CreateMachineBasicBlock(Body->getBasicBlock());
    MF->insert(std::next(Body->getIterator()), Join);
    Join->splice(Join->end(), Body, Nop, Body->end());
    Join->transferSuccessors(Body);
    Body->addSuccessorWithoutProb(Join);
    setPreamble(*MF, Join);
  }

  // A jump stands behind it when the way around the preamble has a block of its own.
  auto GetOne = find_if(Start->terminators(),
                        [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::GETONE; });
  assert(GetOne != Start->end() && "Last inst must be GETONE");
  MachineOperand &Target = GetOne->getOperand(0);
  assert(Target.isMBB() && "Operands must be MBB");
  Target.setMBB(Join);
  if (!Start->isSuccessor(Join))
    Start->addSuccessorWithoutProb(Join);
}

/// A block that only branches to itself gets a NOP, so that the branch isn't its own target.
void ZGPUPreLatencyPass::padSelfLoopBranch(MachineBasicBlock &MBB) {
  if (MBB.empty())
    return;
  MachineInstr &Branch = MBB.front();
  const Iterator Second = std::next(MBB.begin());
  if ((Second != MBB.end() && !FLOWInstrInfo::isJump(*Second)) ||
      FLOWInstrInfo::getBranchTargetMBB(Branch) != &MBB || FLOWInstrInfo::isGETLAST(Branch))
    return;
  const uint64_t Mark = ZGPUInstrInfo::getInstrModifiers(Branch) & Mod::Jump;
  ZGPUInstrInfo::clearJumpFlag(Branch);
  insertNop(MBB, Branch, Branch.getDebugLoc(), Mod::ComponentX | Mark);
}

//===----------------------------------------------------------------------===//
// Jump marks
//===----------------------------------------------------------------------===//

/// The next block in the layout that has an instruction, or null.
static MachineBasicBlock *getNextNonEmptyBlock(MachineBasicBlock &MBB) {
  for (auto It = std::next(MBB.getIterator()), End = MBB.getParent()->end(); It != End; ++It)
    if (!It->empty())
      return &*It;
  return nullptr;
}

/// Marks the first instruction that a jump to Target reaches, on every way when it is empty.
static void markTarget(MachineBasicBlock *Target) {
  while (Target->empty() && Target->succ_size() == 1)
    Target = *Target->succ_begin();
  if (!Target->empty()) {
    ZGPUInstrInfo::setJumpFlag(Target->front());
    return;
  }
  for (MachineBasicBlock *Next : Target->successors()) {
    if (!Next->empty()) {
      ZGPUInstrInfo::setJumpFlag(Next->front());
      continue;
    }
    for (MachineBasicBlock *Last : Next->successors()) {
      assert(!Last->empty() && " Jump to an empty block is not expected ");
      ZGPUInstrInfo::setJumpFlag(Last->front());
    }
  }
}

void ZGPUPreLatencyPass::markBehindLoop(MachineInstr &Branch) {
  MachineBasicBlock &MBB = *Branch.getParent();
  if (&Branch != &MBB.back())
    ZGPUInstrInfo::setJumpFlag(*std::next(Branch.getIterator()));
  else if (MachineBasicBlock *Next = getNextNonEmptyBlock(MBB))
    ZGPUInstrInfo::setJumpFlag(Next->front());
  else
    insertNop(MBB, MBB.end(), DebugLoc(), Mod::Jump);
}

void ZGPUPreLatencyPass::markJoinPoints() {
  const Function &F = MF->getFunction();
  const bool MayYield = isKernel(F) && TM->Functions.getFunctionAttribute(&F, FuncHasYield);
  SmallPtrSet<const MachineBasicBlock *, 16> Seen;
  for (MachineBasicBlock &MBB : *MF) {
    Seen.insert(&MBB);
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (MI.getOpcode() == ZGPU::END && MayYield)
        ZGPUInstrInfo::setJumpFlag(MI);
      if (!FLOWInstrInfo::isBranch(MI) || (MI.getOpcode() == ZGPU::SHPS && JoinBeforeSHPE))
        continue;
      MachineBasicBlock *Target = FLOWInstrInfo::getBranchTargetMBB(MI);
      if (Seen.count(Target))
        markBehindLoop(MI);
      else
        markTarget(Target);
    }
  }
}

//===----------------------------------------------------------------------===//
// Shape
//===----------------------------------------------------------------------===//

/// The hardware locks an address register until its last reader says that it is free.
void ZGPUPreLatencyPass::markAddrRegLastUses() {
  if (MF->getRegInfo().use_empty(ZGPU::HW_A0))
    return;
  MachineInstr *LastUse = nullptr;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      if (LastUse && ZGPUInstrInfo::isMoveToAddrReg(MI)) {
        ZGPUInstrInfo::setModFlag20(*LastUse);
        LastUse = nullptr;
      } else if (MI.readsRegister(ZGPU::HW_A0)) {
        LastUse = &MI;
      }
    }
  if (LastUse)
    ZGPUInstrInfo::setModFlag20(*LastUse);
}

/// The blocks that the branches of MBB name.
static SmallPtrSet<MachineBasicBlock *, 4> getBranchTargets(const MachineBasicBlock &MBB) {
  SmallPtrSet<MachineBasicBlock *, 4> Targets;
  for (const MachineInstr &MI : MBB)
    if (MachineBasicBlock *Target = FLOWInstrInfo::getBranchTargetMBB(MI))
      Targets.insert(Target);
  return Targets;
}

/// Cuts every block behind its first branch. The branch around the preamble doesn't count: the code
/// behind it belongs to the same block.
void ZGPUPreLatencyPass::splitBranchJumpPairs() {
  for (MachineBasicBlock &MBB : *MF) {
    auto Branch = find_if(MBB, [](const MachineInstr &MI) {
      return FLOWInstrInfo::isBranch(MI) && MI.getOpcode() != ZGPU::SHPS;
    });
    if (Branch == MBB.end() || &*Branch == &MBB.back())
      continue;

    MachineBasicBlock *Rest = MF->CreateMachineBasicBlock(MBB.getBasicBlock());
    MF->insert(std::next(MBB.getIterator()), Rest);
    Rest->splice(Rest->end(), &MBB, std::next(Branch), MBB.end());
    const auto Targets = getBranchTargets(MBB), RestTargets = getBranchTargets(*Rest);
    const SmallVector<MachineBasicBlock *, 4> Successors(MBB.successors());
    for (MachineBasicBlock *Successor : Successors) {
      const bool IsNext = Rest->isLayoutSuccessor(Successor) && !Rest->back().isBarrier();
      if (RestTargets.count(Successor) || IsNext)
        Rest->addSuccessorWithoutProb(Successor);
      if (!Targets.count(Successor))
        MBB.removeSuccessor(Successor);
    }
    if (!FLOWInstrInfo::isJump(*Branch))
      MBB.addSuccessorWithoutProb(Rest);
  }
}

} // namespace

char ZGPUPreLatencyPass::ID = 0;

static PassEntry<ZGPUPreLatencyPass> Entry("ZGPUPreLatencyPass", "ZGPU Pre Latency Pass");

FunctionPass *createZGPUPreLatencyPass() { return new ZGPUPreLatencyPass; }

} // namespace zgpu
