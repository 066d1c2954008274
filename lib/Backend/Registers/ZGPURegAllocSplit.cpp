//===- ZGPURegAllocSplit.cpp - Values in several places -------------------===//
//
// A value that finds no register is cut before it goes to the stack, so that it only
// waits there while nobody reads it:
//
//   around a region the blocks where a register is free get a part of their own
//   around loops    then the loops that use it, from the outermost ones inwards
//   around blocks   then every block with several accesses gets one
//
// LLVM's edge bundles say which ends of blocks must agree on a part. Copies stand in the
// blocks whose own part is another one, never on edges.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/GreedyAllocatorOptions.h"
#include "Backend/Registers/RangeEditor.h"
#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/CodeGen/EdgeBundles.h"
#include "llvm/CodeGen/MachineBlockFrequencyInfo.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

/// Returns false when there is nothing to cut.
bool ZGPURegAlloc::trySplit(Register Reg, ArrayRef<MCPhysReg> Order,
                            SmallVectorImpl<Register> &New) {
  if (VecWriteRegs.count(Reg) ||
      any_of(MRI->def_instructions(Reg), [](const MachineInstr &MI) { return MI.isTerminator(); }))
    return false;
  if (LIS->intervalIsInOneMBB(interval(Reg))) {
    RegAllocTimer Timer("local_split", "Local Splitting");
    return splitWithinBlock(Reg, Order, New);
  }
  if (info(Reg).Stage > RS_Split2)
    return false;
  RegAllocTimer Timer("global_split", "Global Splitting");
  if (info(Reg).Stage <= RS_Split &&
      (splitAroundRegion(Reg, Order, New) || splitAroundLoops(Reg, New))) {
    verify("After splitting live range around region");
    return true;
  }
  if (splitAroundBlocks(Reg, New)) {
    verify("After splitting live range around basic blocks");
    return true;
  }
  return false;
}

bool ZGPURegAlloc::copiesBackAtWrites(ArrayRef<MachineInstr *> Writes,
                                      ArrayRef<MachineBasicBlock *> Exits) {
  if (SplitSpillMode == SplitMode::Partition)
    return false;
  if (SplitSpillMode == SplitMode::Size)
    return Writes.size() <= Exits.size();
  auto &Frequencies = getAnalysis<MachineBlockFrequencyInfo>();
  BlockFrequency AtWrites, AtExits;
  for (MachineInstr *MI : Writes)
    AtWrites += Frequencies.getBlockFreq(MI->getParent());
  for (MachineBasicBlock *MBB : Exits)
    AtExits += Frequencies.getBlockFreq(MBB);
  return AtWrites <= AtExits;
}

/// Values are split for the loops of so many levels: each costs a look at all accesses.
static constexpr unsigned MaxLoopDepth = 16;

/// With hundreds of loops in one another, it would take too long to ask each for the one around it.
void ZGPURegAlloc::collectSplitLoops() {
  auto &Loops = getAnalysis<MachineLoopInfo>();
  SplitLoops.clear();
  for (const MachineLoop *Loop : Loops.getBase().getLoopsInPreorder())
    SplitLoops[Loop] =
        Loop->getLoopDepth() <= MaxLoopDepth ? Loop : SplitLoops.lookup(Loop->getParentLoop());
}

bool ZGPURegAlloc::splitAroundLoops(Register Reg, SmallVectorImpl<Register> &New) {
  auto &Loops = getAnalysis<MachineLoopInfo>();
  auto &Bundles = getAnalysis<EdgeBundles>();
  const unsigned Depth = info(Reg).LoopDepth + 1;
  if (Depth > MaxLoopDepth)
    return false;
  SmallPtrSet<const MachineLoop *, 8> Chosen;
  auto GetLoop = [&](const MachineBasicBlock *MBB) {
    const MachineLoop *Loop = SplitLoops.lookup(Loops.getLoopFor(MBB));
    while (Loop && Loop->getLoopDepth() > Depth)
      Loop = Loop->getParentLoop();
    return Loop && Loop->getLoopDepth() == Depth ? Loop : nullptr;
  };
  bool HasOutside = false;
  for (const MachineInstr &MI : MRI->reg_nodbg_instructions(Reg))
    if (const MachineLoop *Loop = GetLoop(MI.getParent()))
      Chosen.insert(Loop);
    else
      HasOutside = true;
  if (Chosen.empty())
    return false;
  if (!HasOutside && Chosen.size() == 1) { // all of it is there already
    info(Reg).LoopDepth = Depth;
    return splitAroundLoops(Reg, New);
  }

  Region Inner;
  auto Blocks = getLiveBlocks(interval(Reg));
  for (const MachineBasicBlock *MBB : Blocks)
    if (Chosen.count(GetLoop(MBB))) {
      Inner.Blocks.insert(MBB);
      for (bool Out : {false, true}) // both, so that no copy stands in a loop
        Inner.Bundles.insert(Bundles.getBundle(MBB->getNumber(), Out));
    }
  for (const MachineBasicBlock *MBB : Blocks)
    if (all_of(ArrayRef<bool>{false, true}, [&](bool Out) {
          return Inner.Bundles.count(Bundles.getBundle(MBB->getNumber(), Out));
        }))
      Inner.Blocks.insert(MBB);
  cutOut(Reg, Inner, {RS_New, Depth - 1}, {RS_New, Depth}, New);
  return true;
}

/// The blocks in which a value is alive.
SmallSetVector<MachineBasicBlock *, 32> ZGPURegAlloc::getLiveBlocks(const LiveInterval &LI) const {
  SmallSetVector<MachineBasicBlock *, 32> Blocks;
  for (const LiveRange::Segment &S : LI)
    for (auto MBB = Indexes->getMBBFromIndex(S.start)->getIterator();
         MBB != MF->end() && Indexes->getMBBStartIdx(&*MBB) < S.end; ++MBB)
      Blocks.insert(&*MBB);
  return Blocks;
}

/// Makes two parts of a value, with copies where a block and an edge belong to different ones.
void ZGPURegAlloc::cutOut(Register Reg, const Region &Inner, PartInfo OuterInfo, PartInfo InnerInfo,
                          SmallVectorImpl<Register> &New) {
  auto &Bundles = getAnalysis<EdgeBundles>();
  const LiveInterval &LI = interval(Reg);
  struct BlockPlan {
    MachineBasicBlock *MBB;
    bool IsInner, CopiesIn, CopiesOut;
  };
  SmallVector<BlockPlan, 32> Plans;
  SmallPtrSet<const MachineBasicBlock *, 32> InnerBlocks;
  SmallVector<MachineBasicBlock *, 8> Exits;
  for (MachineBasicBlock *MBB : getLiveBlocks(LI)) {
    const bool EntersInner = Inner.Bundles.count(Bundles.getBundle(MBB->getNumber(), false));
    const bool LeavesInner = Inner.Bundles.count(Bundles.getBundle(MBB->getNumber(), true));
    const bool IsInner = Inner.Blocks.count(MBB);
    Plans.push_back({MBB, IsInner, LIS->isLiveInToMBB(LI, MBB) && EntersInner != IsInner,
                     LIS->isLiveOutOfMBB(LI, MBB) && LeavesInner != IsInner});
    if (IsInner)
      InnerBlocks.insert(MBB);
    if (IsInner ? Plans.back().CopiesOut : Plans.back().CopiesIn)
      Exits.push_back(MBB);
  }
  SmallVector<MachineInstr *, 8> InnerWrites;
  for (MachineInstr &MI : MRI->def_instructions(Reg))
    if (InnerBlocks.count(MI.getParent()))
      InnerWrites.push_back(&MI);
  const bool AtWrites = copiesBackAtWrites(InnerWrites, Exits);

  const unsigned First = New.size();
  {
    RangeEditor Editor(interval(Reg), New, *MF, *LIS, *VRM, this);
    const Register Parts[] = {Editor.open(), Editor.open()};
    for (bool Part : {false, true}) {
      info(Parts[Part]).Stage = (Part ? InnerInfo : OuterInfo).Stage;
      info(Parts[Part]).LoopDepth = (Part ? InnerInfo : OuterInfo).LoopDepth;
    }
    for (MachineOperand &MO : make_early_inc_range(MRI->reg_operands(Reg)))
      MO.setReg(Parts[InnerBlocks.count(MO.getParent()->getParent())]);
    if (AtWrites) {
      info(Parts[0]).Stage = RS_Spill; // it would be cut in the same way again
      for (MachineInstr *MI : InnerWrites)
        Editor.copy(*MI->getParent(), std::next(MI->getIterator()), Parts[0], Parts[1]);
    }
    for (const BlockPlan &Plan : Plans) {
      Register Own = Parts[Plan.IsInner], Other = Parts[!Plan.IsInner];
      MachineBasicBlock &MBB = *Plan.MBB;
      if (Plan.CopiesIn && (Plan.IsInner || !AtWrites))
        Editor.copy(MBB, MBB.SkipPHIsLabelsAndDebug(MBB.begin()), Own, Other);
      if (Plan.CopiesOut && (!Plan.IsInner || !AtWrites))
        Editor.copy(MBB, MBB.getFirstTerminator(), Other, Own);
    }
    Editor.finish(*Weights);
  }
  separateParts(New, First);
}

bool ZGPURegAlloc::splitAroundBlocks(Register Reg, SmallVectorImpl<Register> &New) {
  MapVector<MachineBasicBlock *, SmallSetVector<MachineInstr *, 8>> Accesses;
  for (MachineInstr &MI : MRI->reg_nodbg_instructions(Reg))
    Accesses[MI.getParent()].insert(&MI);
  const unsigned NumBlocks = Accesses.size();
  Accesses.remove_if([](auto &Block) { return Block.second.size() < 2; });
  if (Accesses.empty() || NumBlocks < 2)
    return false;

  const LiveInterval &LI = interval(Reg);
  struct BlockPlan {
    MachineInstr *First, *Last;
    bool CopiesIn, CopiesOut;
  };
  SmallVector<BlockPlan, 16> Plans;
  for (auto &[MBB, Instructions] : Accesses) {
    auto IsBefore = [this](const MachineInstr *A, const MachineInstr *B) {
      return Indexes->getInstructionIndex(*A) < Indexes->getInstructionIndex(*B);
    };
    auto [First, Last] = std::minmax_element(Instructions.begin(), Instructions.end(), IsBefore);
    bool Writes = any_of(Instructions, [&](MachineInstr *MI) { return MI->modifiesRegister(Reg); });
    Plans.push_back(
        {*First, *Last, LI.liveAt(Indexes->getInstructionIndex(**First)),
         (Writes || SplitSpillMode == SplitMode::Partition) && LIS->isLiveOutOfMBB(LI, MBB)});
  }

  const unsigned First = New.size();
  {
    RangeEditor Editor(interval(Reg), New, *MF, *LIS, *VRM, this);
    const Register Rest = Editor.open();
    info(Rest).Stage = RS_Spill;
    for (const BlockPlan &Plan : Plans) {
      MachineBasicBlock &MBB = *Plan.First->getParent();
      Register Part = Editor.open();
      for (MachineInstr *MI : Accesses[&MBB])
        MI->substituteRegister(Reg, Part, 0, *ZRI);
      if (Plan.CopiesIn)
        Editor.copy(MBB, Plan.First, Part, Rest);
      if (Plan.CopiesOut)
        Editor.copy(MBB,
                    Plan.Last->isTerminator() ? MBB.getFirstTerminator()
                                              : std::next(Plan.Last->getIterator()),
                    Rest, Part);
      info(Part).Stage = RS_Split2;
    }
    for (MachineOperand &MO : make_early_inc_range(MRI->reg_operands(Reg)))
      MO.setReg(Rest);
    Editor.finish(*Weights);
  }
  separateParts(New, First);
  return true;
}

/// Stretches that have nothing to do with each other become values of their own.
void ZGPURegAlloc::separateParts(SmallVectorImpl<Register> &New, unsigned First) {
  restoreShrunkMembers();
  for (unsigned I = First, N = New.size(); I < N; ++I) {
    Register Part = New[I];
    if (!LIS->hasInterval(Part) || interval(Part).empty())
      continue;
    SmallVector<LiveInterval *, 4> More;
    LIS->splitSeparateComponents(interval(Part), More);
    if (More.empty())
      continue;
    VRM->grow();
    for (LiveInterval *LI : More) {
      VRM->setIsSplitFromReg(LI->reg(), VRM->getOriginal(Part));
      info(LI->reg());
      info(LI->reg()).Stage = info(Part).Stage;
      info(LI->reg()).LoopDepth = info(Part).LoopDepth;
      Weights->calculateSpillWeightAndHint(*LI);
      New.push_back(LI->reg());
    }
    Weights->calculateSpillWeightAndHint(interval(Part));
  }
}

} // namespace zgpu
