//===- BranchGaps.cpp - Nobody waits idly for a condition -----------------===//
//
//   cmps p0.x, r0.x, 0               cmps p0.x, r0.x, 0
//   (rpt5) nop;                      add r1.x, r0.y, 1;
//   br p0.x, L1                =>    (rpt4) nop;
//   add r1.x, r0.y, 1;               br p0.x, L1
//   mul r1.x, r1.x, r1.x;            mul r1.x, r1.x, r1.x;
//
// A block that waits for something before it branches has time for arithmetic of the blocks behind
// the branch. What doesn't fit into the gaps, or would cost a wave by its registers, stays.
//
// A loop that has little else to do counts while it waits. Two numbers are equal also when the same
// is taken from both:
//
//   add.s r0.x, r0.x, 1;             cmps.s.eq p0.x, r0.x, r0.z;    // r0.z = r0.y - 1
//   (rpt2) nop;                =>    add.s r0.x, r0.x, 1;
//   cmps.s.eq p0.x, r0.x, r0.y;      (rpt4) nop;
//   (rpt5) nop;                      br !p0.x, L1
//   br !p0.x, L1
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/KillFlags.h"
#include "Backend/Machine/ZGPUMIRInterface.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/Passes.h"
#include "Backend/Scheduling/Speculation.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class BranchGaps : public MachineFunctionPass {
public:
  static char ID;
  BranchGaps() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Work while branches wait"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  unsigned getStart(const MachineBasicBlock &MBB, const MachineInstr &MI) const;
  void noteStart(const MachineBasicBlock &MBB, const MachineInstr &MI, unsigned Start);
  unsigned countIdleCycles(const MachineBasicBlock &MBB, const MachineInstr &Branch);
  bool compareOldCounter(const MachineInstr &Branch, const MachineLoop &Loop);
  bool isLastReader(const MachineInstr &MI, Register Source) const;
  bool readsCarried(const MachineInstr &MI, const MachineLoop &Loop) const;
  bool canMove(const MachineInstr &MI, unsigned Slots) const;
  bool hasRoom(ArrayRef<const MachineBasicBlock *> Blocks, bool IsInLoop);
  unsigned fill(MachineInstr &Branch, MachineBasicBlock &From,
                ArrayRef<const MachineBasicBlock *> Way, unsigned Slots, const MachineLoop *Left);

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  Optional<KillFlagCleaner> Kills;
  struct Value {
    const MachineBasicBlock *Block = nullptr;
    unsigned Start = 0;
  };
  std::vector<Value> Values; ///< when a block begins to compute them, by the register's index
  /// By block number. Filled when it is asked.
  std::vector<unsigned> Pressure;
  unsigned MaxPressure = 0; ///< that doesn't cost a wave
};

} // namespace

using BlockList = SmallVector<const MachineBasicBlock *, 8>;

/// From a sum to the comparison that reads it.
static constexpr unsigned CounterLatency = 4;

/// The cycle of the block in which all that MI reads is there.
unsigned BranchGaps::getStart(const MachineBasicBlock &MBB, const MachineInstr &MI) const {
  unsigned Start = 0;
  for (const MachineOperand &Op : MI.uses()) {
    if (!Op.isReg() || !Op.getReg().isVirtual())
      continue;
    const Value &Source = Values[Register::virtReg2Index(Op.getReg())];
    if (Source.Block == &MBB)
      Start = std::max(Start, Source.Start + ZGPUInstrInfo::getOperandLatency(
                                                 MRI->getVRegDef(Op.getReg()), &MI, Op.getReg()));
  }
  return Start;
}

void BranchGaps::noteStart(const MachineBasicBlock &MBB, const MachineInstr &MI, unsigned Start) {
  for (const MachineOperand &Op : MI.defs())
    if (Op.getReg().isVirtual())
      Values[Register::virtReg2Index(Op.getReg())] = {&MBB, Start};
}

/// The cycles in which a block has nothing to do before it can branch.
unsigned BranchGaps::countIdleCycles(const MachineBasicBlock &MBB, const MachineInstr &Branch) {
  unsigned NumInstrs = 0;
  for (const MachineInstr &MI : MBB) {
    if (MI.isPHI() || MI.isDebugInstr())
      continue;
    const unsigned Start = getStart(MBB, MI);
    if (&MI == &Branch)
      return Start > NumInstrs ? Start - NumInstrs : 0;
    NumInstrs += !ZGPUInstrInfo::isPseudoInstruction(MI);
    noteStart(MBB, MI, Start);
  }
  return 0;
}

/// May an immediate be added to the register? Some chips read only one constant at a time.
static bool canAddNumber(Register Reg, const MachineFunction &MF) {
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE) ||
         (MF.getRegInfo().getRegClass(Reg) == &ZGPU::FullRCRegClass &&
          ZGPURI::getRegAllocationHint(MF, Reg).first != ZGPURI::RegConst);
}

/// Lets the condition of a loop's branch read the counter of this round, not the next one's.
bool BranchGaps::compareOldCounter(const MachineInstr &Branch, const MachineLoop &Loop) {
  MachineBasicBlock *Before = Loop.getLoopPredecessor();
  const MachineOperand &Condition = Branch.getOperand(0); // a number where nobody has folded it
  MachineInstr *Compare = Condition.isReg() ? MRI->getVRegDef(Condition.getReg()) : nullptr;
  if (!Before || !Compare || Compare->getParent() != Branch.getParent() ||
      (Compare->getOpcode() != ZGPU::ICMP32rr && Compare->getOpcode() != ZGPU::ICMP32ri) ||
      ZGPUInstrInfo::getInstrModifiers(*Compare) != (Mod::ComponentX | Mod::PredicateResult) ||
      (Compare->getOperand(3).getImm() != Comparison::Equal &&
       Compare->getOperand(3).getImm() != Comparison::NotEqual))
    return false;
  // Where other work takes longer, nobody waits for the counter.
  const MachineBasicBlock &MBB = *Branch.getParent();
  const unsigned NewEnd = getStart(MBB, Branch) - CounterLatency;
  if (any_of(MBB, [&](const MachineInstr &MI) {
        return !MI.isPHI() && &MI != &Branch && getStart(MBB, MI) > NewEnd;
      }))
    return false;
  auto GetDefinition = [&](const MachineOperand &Op) {
    return Op.isReg() && Op.getReg().isVirtual() ? MRI->getVRegDef(Op.getReg()) : nullptr;
  };
  for (unsigned Side : {1, 2}) {
    MachineOperand &Next = Compare->getOperand(Side), &Limit = Compare->getOperand(3 - Side);
    MachineInstr *Step = GetDefinition(Next);
    if (!Step || Step->getOpcode() != ZGPU::IADDri || Step->getParent() != &MBB ||
        ZGPUInstrInfo::getInstrModifiers(*Step) != Mod::ComponentX)
      continue;
    const MachineInstr *Counter = GetDefinition(Step->getOperand(1));
    const int64_t Distance = Step->getOperand(2).isImm() ? Step->getOperand(2).getImm() : 0;
    if (!Counter || !Counter->isPHI() || Counter->getParent() != Loop.getHeader() ||
        MRI->getRegClass(Next.getReg()) != &ZGPU::FullRCRegClass || std::abs(Distance) != 1)
      continue;
    if (Limit.isImm()) {
      if (Limit.getImm() < 1 || Distance < 0)
        continue;
      Limit.setImm(Limit.getImm() - Distance);
    } else {
      const MachineInstr *Source = GetDefinition(Limit);
      if (!Source || Loop.contains(Source) || !canAddNumber(Limit.getReg(), *MF) ||
          ZGPURegisterInfo::isUGPRRegisterClass(MRI->getRegClass(Limit.getReg())) ||
          (!MRI->hasOneNonDBGUse(Limit.getReg()) &&
           !hasRoom(BlockList(Loop.block_begin(), Loop.block_end()), /*IsInLoop=*/true)))
        continue;
      const Register Last = MRI->createVirtualRegister(&ZGPU::FullRCRegClass);
      BuildMI(*Before, Before->getFirstTerminator(), Compare->getDebugLoc(),
              getTargetMachine(*MF).getInstrInfo()->get(ZGPU::IADDri), Last)
          .addReg(Limit.getReg())
          .addImm(-Distance)
          .addImm(Mod::ComponentX);
      MRI->clearKillFlags(Limit.getReg());
      Limit.setReg(Last);
      Values.resize(MRI->getNumVirtRegs());
    }
    Next.setReg(Counter->getOperand(0).getReg());
    MRI->clearKillFlags(Next.getReg());
    Compare->getParent()->splice(Step->getIterator(), Compare->getParent(), Compare->getIterator());
    return true;
  }
  return false;
}

/// Does nobody else need this value, so that the result can take its register?
bool BranchGaps::isLastReader(const MachineInstr &MI, Register Source) const {
  return MI.readsRegister(Source) && MRI->hasOneNonDBGUse(Source);
}

/// Does MI read a register that others write in place? The blocks in between may do so.
static bool readsChanging(const MachineInstr &MI, const MachineRegisterInfo &MRI) {
  return any_of(MI.uses(), [&](const MachineOperand &Op) {
    const MachineInstr *Source =
        Op.isReg() && Op.getReg().isVirtual() ? MRI.getVRegDef(Op.getReg()) : nullptr;
    return Source &&
           (Source->getOpcode() == ZGPU::CREATE_REGi || Source->getOpcode() == ZGPU::CREATE_REGr);
  });
}

bool BranchGaps::canMove(const MachineInstr &MI, unsigned Slots) const {
  constexpr unsigned CounterSlots = 7; // to count, and to compare the result
  if (MI.isCopy() || MI.getNumDefs() != 1 || !isSpeculatable(MI, *MRI) || readsChanging(MI, *MRI))
    return false;
  const Register Result = MI.getOperand(0).getReg();
  // The other side of the branch runs first, and may write to the same shared register.
  if (Result.isVirtual() && ZGPURegisterInfo::isUGPRRegisterClass(MRI->getRegClass(Result)))
    return false;
  // Registers that go together, or through a loop, have their places. A counter keeps its own.
  return Result.isVirtual() && ZGPURI::getRegAllocationHint(*MF, Result).first == ZGPURI::RegNone &&
         none_of(MRI->use_instructions(Result), [&](const MachineInstr &User) {
           return (User.isPHI() &&
                   (Slots < CounterSlots || !isLastReader(MI, User.getOperand(0).getReg()))) ||
                  ZGPUInstrInfo::isCombineInstruction(User);
         });
}

/// Does MI read what a loop takes along to its next round? One more reader inside could part a
/// counter from its register.
bool BranchGaps::readsCarried(const MachineInstr &MI, const MachineLoop &Loop) const {
  return any_of(Loop.getHeader()->phis(), [&](const MachineInstr &Phi) {
    return any_of(MI.uses(), [&](const MachineOperand &Op) {
      return Op.isReg() && Op.getReg().isVirtual() && Phi.readsRegister(Op.getReg());
    });
  });
}

/// May one more register live through all these blocks? What is needed behind a loop only, and then
/// lives through all of it, leaves more of them free.
bool BranchGaps::hasRoom(ArrayRef<const MachineBasicBlock *> Blocks, bool IsInLoop) {
  constexpr unsigned KeptInLoops = 4;
  if (Pressure.empty()) {
    Pressure = ZGPUMIRInterface::computeBlockPressures(*MF);
    MaxPressure = *std::max_element(Pressure.begin(), Pressure.end());
    constexpr unsigned NumRegs = 192;
    const auto &Loops = getAnalysis<MachineLoopInfo>();
    const unsigned Waves = getUsefulWaves(*MF, Loops, MaxPressure);
    while (MaxPressure < NumRegs && getUsefulWaves(*MF, Loops, MaxPressure + 1) == Waves)
      ++MaxPressure;
  }
  return all_of(Blocks, [&](const MachineBasicBlock *MBB) {
    return Pressure[MBB->getNumber()] + (IsInLoop ? 0 : KeptInLoops) < MaxPressure;
  });
}

/// Moves up to Slots instructions in front of the branch; Way: the blocks that their results cross.
/// One whose operands come later than the branch's condition would only delay it. Left: the loop
/// that the branch leaves on its way to From, or null.
unsigned BranchGaps::fill(MachineInstr &Branch, MachineBasicBlock &From,
                          ArrayRef<const MachineBasicBlock *> Way, unsigned Slots,
                          const MachineLoop *Left) {
  constexpr unsigned MostLookedAt = 24;
  unsigned NumLookedAt = 0;
  const MachineBasicBlock &To = *Branch.getParent();
  const unsigned End = getStart(To, Branch);
  for (MachineInstr &MI : make_early_inc_range(From)) {
    if (!Slots || ++NumLookedAt > MostLookedAt)
      break;
    const bool NeedsOthers = any_of(MI.uses(), [&](const MachineOperand &Op) {
      const MachineInstr *Source =
          Op.isReg() && Op.getReg().isVirtual() ? MRI->getVRegDef(Op.getReg()) : nullptr;
      return Source && Source->getParent() == &From;
    });
    if (MI.isPHI() || NeedsOthers || !canMove(MI, Slots))
      continue;
    const unsigned Start = getStart(To, MI);
    if (Start >= End || (Left && readsCarried(MI, *Left)))
      continue;
    if (!hasRoom(Way, /*IsInLoop=*/!Left))
      break;
    Kills->clearUses(MI);
    Branch.getParent()->splice(Branch.getIterator(), &From, MI.getIterator());
    noteStart(To, MI, Start);
    for (const MachineBasicBlock *MBB : Way)
      ++Pressure[MBB->getNumber()];
    --Slots;
  }
  return Slots;
}

/// All blocks from Head to Join, both included, when whoever goes to Side comes to Join, and nobody
/// else does. Else nothing.
static BlockList findWay(MachineBasicBlock &Head, MachineBasicBlock &Side,
                         MachineBasicBlock &Join) {
  constexpr unsigned MostBlocks = 16;
  if (&Side == &Join || &Join == &Head || &Side == &Head)
    return {};
  BlockList Way = {&Head, &Join, &Side};
  for (unsigned I = 2; I != Way.size(); ++I) {
    if (Way[I]->succ_empty())
      return {};
    for (const MachineBasicBlock *Next : Way[I]->successors())
      if (Next == &Head || Way.size() > MostBlocks)
        return {};
      else if (!is_contained(Way, Next))
        Way.push_back(Next);
  }
  const bool IsClosed = all_of(drop_begin(Way), [&](const MachineBasicBlock *Block) {
    return all_of(Block->predecessors(),
                  [&](const MachineBasicBlock *Before) { return is_contained(Way, Before); });
  });
  return IsClosed ? Way : BlockList();
}

bool BranchGaps::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  const ZGPUTargetMachine &TM = getTargetMachine(*MF);
  if (MF->size() < 2 || TM.getCompileOptions().DisableOptForLargeShader ||
      MF->getName() == ModuleName::PreallocRegisterFunc)
    return false;
  MRI = &MF->getRegInfo();
  Kills.emplace(*MRI);
  Values.assign(MRI->getNumVirtRegs(), Value());
  const auto &Fake = MF->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs;
  SmallPtrSet<const MachineBasicBlock *, 8> Preamble(Fake.begin(), Fake.end());
  if (MachineBasicBlock *End = getPreamble(*MF))
    Preamble.insert(idf_begin(End), idf_end(End));

  const auto &Loops = getAnalysis<MachineLoopInfo>();
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF) {
    MachineInstr *Branch = findConditionalBranch(MBB);
    if (!Branch || MBB.succ_size() != 2 || Preamble.count(&MBB))
      continue;
    const MachineLoop *Loop = Loops.getLoopFor(&MBB);
    unsigned Idle = countIdleCycles(MBB, *Branch);
    if (Loop && Idle >= CounterLatency && !Preamble.count(Loop->getLoopPredecessor()) &&
        compareOldCounter(*Branch, *Loop)) {
      Changed = true;
      Idle = countIdleCycles(MBB, *Branch);
    }
    unsigned Left = Idle;
    if (!Left)
      continue;
    auto GetLeftLoop = [&](const MachineBasicBlock &From) {
      return Loop && !Loop->contains(&From) ? Loop : nullptr;
    };
    MachineBasicBlock *Sides[] = {*MBB.succ_begin(), *std::next(MBB.succ_begin())};
    // What runs in any case comes first: the block in which both ways meet.
    for (unsigned I : {0, 1}) {
      MachineBasicBlock *Join = Sides[1 - I];
      const BlockList Way = findWay(MBB, *Sides[I], *Join);
      const MachineLoop *Passed = nullptr;
      for (const MachineBasicBlock *Block : Way)
        if (const MachineLoop *Around = Loops.getLoopFor(Block); Around != Loops.getLoopFor(Join))
          Passed = Around;
      if (!Way.empty())
        Left = fill(*Branch, *Join, Way, Left, Passed);
    }
    for (MachineBasicBlock *Side : Sides)
      if (Side->pred_size() == 1 && Side != &MBB)
        Left = fill(*Branch, *Side, {&MBB, Side}, Left, GetLeftLoop(*Side));
    Changed |= Left != Idle;
  }
  Pressure.clear();
  Values = decltype(Values)(); // the pass may stay, and this grows with the shader
  Kills.reset();
  return Changed;
}

char BranchGaps::ID = 0;

static PassEntry<BranchGaps> Entry("zgpu-branch-gaps", "Work while branches wait");

FunctionPass *createBranchGaps() { return new BranchGaps; }

} // namespace zgpu
