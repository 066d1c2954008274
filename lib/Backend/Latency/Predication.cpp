//===- Predication.cpp - Short branches become predicated code ------------===//
//
// A jump costs more than a few instructions that do nothing. So both arms of a short branch run,
// each only for the fibers that it is for:
//
//     BRANCH p0.x, T                         PREDF p0.x
//   F: r0 = ...                            F: r0 = ...
//     JUMP J                          ->      PREDT p0.x
//   T: r0 = ...                            T: r0 = ...
//   J: ...                                    PREDE p0.x
//                                          J: ...
//
// A region qualifies when
//
// 1. the branch tests p0.x and isn't alone in its block,
// 2. its arms follow it in the layout, have no other way in and meet right behind,
// 3. they hold no branch, barrier, or write of a predicate, and are short,
// 4. fibers can disagree: a branch that all of them take together is better than two arms.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Target/BackendSwitches.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/LiveRegUnits.h"

#define DEBUG_TYPE "zgpu-post-latency"

using namespace llvm;

namespace zgpu {

/// The hardware instructions that a block will have.
static unsigned getBlockInstrCount(const MachineBasicBlock &MBB) {
  unsigned Count = 0;
  for (const MachineInstr &MI : MBB)
    Count += ZGPUInstrInfo::getNumISAInstrs(MI);
  return Count;
}

STATISTIC(NumPredicated, "Number of instruction-level predication performed");

/// In a branch: it is taken where the predicate is false.
static bool testsInvertedPredicate(const MachineInstr &Branch) {
  return Mod::source(0).get(ZGPUInstrInfo::getInstrModifiers(Branch)) & Negate;
}

//===----------------------------------------------------------------------===//
// Which branches?
//===----------------------------------------------------------------------===//

bool ZGPUPostLatencyPass::isPredicableBlock(const MachineBasicBlock *MBB,
                                            bool AllowTextures) const {
  if (!MBB)
    return true;
  if (MBB->pred_size() != 1)
    return false;
  return all_of(*MBB, [&](const MachineInstr &MI) {
    if (!AllowTextures && ZGPUInstrInfo::hasUniformRegPrecision(MI))
      return false;
    if (ZGPUInstrInfo::getInstrClass(MI) == ZGPU::ZIC_FLOW)
      return FLOWInstrInfo::isJump(MI) || MI.getOpcode() == ZGPU::NOP;
    return !ZGPUInstrInfo::definesPredicateRegister(MI) && !isFamily(MI, ZGPU::Family::BAR);
  });
}

/// Samples for some fibers have a branch of their own, which may be wanted.
static bool mustStayBranch(const MachineBasicBlock &Arm) {
  return BackendSwitch::UseBranchForPred && !Arm.empty() &&
         all_of(Arm, ZGPUInstrInfo::isTextureInstruction);
}

bool ZGPUPostLatencyPass::areArmsShortEnough(const MachineBasicBlock *A,
                                             const MachineBasicBlock *B) const {
  if (TM->getCompileOptions().EnableEnhancedPrediction) {
    constexpr unsigned MaxTotal = 2047;
    return (A ? getBlockInstrCount(*A) : 0) + (B ? getBlockInstrCount(*B) : 0) <= MaxTotal;
  }
  constexpr unsigned MaxInstrs = 16;
  return (!A || A->size() <= MaxInstrs) && (!B || B->size() <= MaxInstrs);
}

/// The nearest instruction before MI, in its block, that writes Reg.
static const MachineInstr *findPrecedingDef(const MachineInstr &MI, Register Reg) {
  for (auto It = std::next(MI.getReverseIterator()), End = MI.getParent()->instr_rend(); It != End;
       ++It)
    if (It->definesRegister(Reg))
      return &*It;
  return nullptr;
}

static bool isUniformSourceOperand(const MachineOperand &Op) {
  return Op.isImm() || Op.isCImm() || Op.isFPImm() ||
         (Op.isReg() && ZGPURegisterInfo::isConstantRegister(Op.getReg()));
}

/// Does the branch depend only on constants, so that all fibers go the same way?
static bool isUniformPredicateCompare(const MachineInstr &Branch) {
  const MachineInstr *Compare = findPrecedingDef(Branch, ZGPU::P0_a);
  if (!Compare || !ZGPUInstrInfo::isCompareInstruction(*Compare))
    return false;
  const MachineOperand &A = Compare->getOperand(1), &B = Compare->getOperand(2);
  const bool IsAUniform = isUniformSourceOperand(A), IsBUniform = isUniformSourceOperand(B);
  if (IsAUniform == IsBUniform)
    return IsAUniform;

  const MachineOperand &Other = IsAUniform ? B : A;
  const MachineInstr *Def = Other.isReg() ? findPrecedingDef(*Compare, Other.getReg()) : nullptr;
  if (!Def)
    return false;
  switch (Def->getOpcode()) {
  case ZGPU::FMOVri:
  case ZGPU::FMOVrr:
  case ZGPU::HFMOVri:
  case ZGPU::HFMOVrr:
  case ZGPU::HIMOVri:
  case ZGPU::HIMOVrr:
  case ZGPU::IMOVri:
  case ZGPU::IMOVrr:
    return isUniformSourceOperand(Def->getOperand(1));
  default:
    return isClass(*Def, ZGPU::ZIC_ALU2) && isUniformSourceOperand(Def->getOperand(1)) &&
           isUniformSourceOperand(Def->getOperand(2));
  }
}

std::optional<ZGPUPostLatencyPass::Region>
ZGPUPostLatencyPass::canPredicateRegion(MachineBasicBlock &MBB) const {
  if (MBB.size() < 2 || MBB.hasAddressTaken())
    return {};
  const MachineInstr &Branch = MBB.back();
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Branch);
  const unsigned Mode = Mod::BranchMode.get(Mods);
  if (Branch.getOpcode() != ZGPU::BRANCH || Branch.getOperand(0).getReg() != ZGPU::P0_a ||
      (getTargetFeatureFlag(ChipFlag::ZF_HAS_FIXED_SUBGROUP_SIZE) && (Mode == 1 || Mode == 2)))
    return {};

  MachineBasicBlock *Taken = nullptr, *Other = nullptr;
  SmallVector<MachineOperand, 4> Condition;
  if (TII->analyzeBranch(MBB, Taken, Other, Condition) || !Taken || Condition.empty())
    return {};
  if (!Other) {
    auto It = find_if(MBB.successors(), [&](MachineBasicBlock *S) { return S != Taken; });
    if (It == MBB.succ_end())
      return {};
    Other = *It;
  }

  // The taken arm may be missing: then the branch leads to the end of the function.
  if (Taken->succ_size() > 1)
    return {};
  MachineBasicBlock *Join = Taken->succ_empty() ? Taken : *Taken->succ_begin();
  if (Taken == Join)
    Taken = nullptr;
  if (Other != Join && (Other->succ_size() != 1 || *Other->succ_begin() != Join))
    return {};
  if (Taken && !Other->isLayoutSuccessor(Taken))
    return {};
  MachineBasicBlock *First = Other == Join ? Taken : Other;
  if (!First || !MBB.isLayoutSuccessor(First) || mustStayBranch(*First))
    return {};

  const bool AllowTextures = !getTargetFeatures().getWorkarounds().EnhancedPredicationAllowed() ||
                             TM->getCompileOptions().EnableEnhancedPrediction;
  if (!isPredicableBlock(Taken, AllowTextures) ||
      (Other != Join && !isPredicableBlock(Other, AllowTextures)) ||
      !areArmsShortEnough(Taken, Other) || isUniformPredicateCompare(Branch) ||
      (Taken && Taken->hasAddressTaken()) || Other->hasAddressTaken())
    return {};
  if (testsInvertedPredicate(Branch))
    std::swap(Taken, Other);
  return Region{&MBB, Taken == Join ? nullptr : Taken, Other == Join ? nullptr : Other, Join};
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// The arms must run into a block that nothing else leads to, right behind them.
void ZGPUPostLatencyPass::separateJoin(Region &R, MachineBasicBlock &Last) {
  const bool IsNext = Last.isLayoutSuccessor(R.Join);
  if (IsNext && R.Join->pred_size() < 3)
    return;
  MachineBasicBlock *New = MF->CreateMachineBasicBlock();
  MF->insert(std::next(Last.getIterator()), New);
  if (!IsNext)
    New->splice(New->end(), &Last, Last.getFirstTerminator());
  if (!R.IfTrue || !R.IfFalse)
    R.Branch->ReplaceUsesOfBlockWith(R.Join, New);
  for (MachineBasicBlock *Arm : {R.IfTrue, R.IfFalse})
    if (Arm)
      Arm->ReplaceUsesOfBlockWith(R.Join, New);
  for (const auto &LiveIn : R.Join->liveins())
    New->addLiveIn(LiveIn);
  New->addSuccessorWithoutProb(R.Join);
  R.Join = New;
}

void ZGPUPostLatencyPass::runIntoSecondArm(const Region &R) {
  MachineBasicBlock *First = R.IfTrue, *Second = R.IfFalse;
  if (!First->isLayoutSuccessor(Second))
    std::swap(First, Second);
  const unsigned NumRemoved = TII->removeBranch(*First);
  assert(First->isLayoutSuccessor(Second) && NumRemoved == 1 && "Inconsistent CFG");
  First->ReplaceUsesOfBlockWith(R.Join, Second);
}

/// Puts the instruction that opens an arm at the end of the block before it. It names the block
/// behind the arm, for the case that no fiber is left.
MachineInstr *ZGPUPostLatencyPass::openArm(MachineBasicBlock &Arm, unsigned Opcode,
                                           const DebugLoc &Loc) {
  MachineBasicBlock &Before = *std::prev(Arm.getIterator());
  return BuildMI(&Before, Loc, TII->get(Opcode))
      .addReg(ZGPU::P0_a)
      .addMBB(&*std::next(Arm.getIterator()))
      .addImm(Mod::ComponentX);
}

void ZGPUPostLatencyPass::padJoinAfterPredication(MachineBasicBlock &Join, const DebugLoc &Loc) {
  if (getTargetFeatureFlag(ChipFlag::ZF_NOP_AFTER_PREDICATION))
    insertNop(Join, Join.begin(), Loc, 6, Mod::ComponentX);
}

void ZGPUPostLatencyPass::padSecondArm(MachineBasicBlock &Arm, const DebugLoc &Loc) {
  if (getTargetFeatureFlag(ChipFlag::ZF_NOP_IN_SECOND_ARM))
    insertNop(Arm, Arm.begin(), Loc, 4, Mod::ComponentX);
}

static MachineInstr *getFirstInstr(MachineBasicBlock *MBB) {
  return MBB && !MBB->empty() ? &MBB->front() : nullptr;
}

/// From the branch to the join, all arms are one way now, each for a part of the fibers. So the
/// predicate lives up to the end, and what a block needs lives through the blocks before it, even
/// where they write it: they do so for other fibers.
static void extendLiveRanges(MachineBasicBlock &Branch, MachineBasicBlock &Last,
                             const MachineBasicBlock &Join) {
  LiveRegUnits Needed(*Branch.getParent()->getSubtarget().getRegisterInfo());
  Needed.addReg(ZGPU::P0_a);
  Needed.addLiveIns(Join);
  SmallVector<MachineBasicBlock::RegisterMaskPair, 16> LiveIns(Join.liveins());
  LiveIns.emplace_back(ZGPU::P0_a, LaneBitmask::getAll());
  for (MachineBasicBlock *MBB = &Last; MBB != &Branch; MBB = &*std::prev(MBB->getIterator())) {
    for (MachineInstr &MI : *MBB)
      for (MachineOperand &Op : MI.operands())
        if (Op.isReg() && Op.isUse() && Op.isKill() && !Needed.available(Op.getReg()))
          Op.setIsKill(false);
    Needed.addLiveIns(*MBB);
    for (const auto &LiveIn : LiveIns)
      MBB->addLiveIn(LiveIn);
    MBB->sortUniqueLiveIns();
    LiveIns.assign(MBB->livein_begin(), MBB->livein_end());
  }
}

void ZGPUPostLatencyPass::predicate(Region R) {
  assert((R.IfTrue || R.IfFalse) && "GenPredT || GenPredF");
  const bool HasBoth = R.IfTrue && R.IfFalse;
  MachineBasicBlock *Last = R.IfTrue ? R.IfTrue : R.IfFalse;
  if (HasBoth && R.IfTrue->isLayoutSuccessor(R.IfFalse))
    Last = R.IfFalse;
  separateJoin(R, *Last);

  MachineInstr &Branch = R.Branch->back();
  const DebugLoc Loc = Branch.getDebugLoc();
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Branch);
  if (HasBoth)
    runIntoSecondArm(R);

  // The marks for fibers that jumped here aren't needed any more.
  MachineInstr *const Unmarked[] = {getFirstInstr(R.IfTrue), getFirstInstr(R.IfFalse)};
  MachineInstr *JoinStart = getFirstInstr(R.Join);
  MachineInstr *First = nullptr;
  for (auto [Arm, Opcode] : {std::make_pair(R.IfTrue, unsigned(ZGPU::PREDT)),
                             std::make_pair(R.IfFalse, unsigned(ZGPU::PREDF))})
    if (Arm) {
      MachineInstr *Opening = openArm(*Arm, Opcode, Loc);
      if (R.Branch->isLayoutSuccessor(Arm))
        First = Opening;
    }
  BuildMI(Last, Loc, TII->get(ZGPU::PREDE)).addReg(ZGPU::P0_a).addImm(Mod::ComponentX);
  extendLiveRanges(*R.Branch, *Last, *R.Join);
  padJoinAfterPredication(*R.Join, Loc);

  // What the branch waited for, the opening waits for now.
  constexpr uint64_t Syncs = Mod::LongSync | Mod::ShortSync;
  assert(First && "the branch runs into one of its arms");
  if (Mods & Syncs)
    First = insertNop(*R.Branch, First, Loc, 0, (Mods & Syncs) | Mod::ComponentX);
  if (Mods & Mod::Jump)
    ZGPUInstrInfo::setJumpFlag(*First);
  R.Branch->removeSuccessor(Branch.getOperand(1).getMBB());
  Branch.eraseFromParent();
  if (HasBoth)
    padSecondArm(*Last, Loc);

  for (MachineInstr *MI : Unmarked)
    if (MI)
      ZGPUInstrInfo::clearJumpFlag(*MI);
  if (JoinStart && R.Join->pred_size() == 1 && *R.Join->pred_begin() == Last)
    ZGPUInstrInfo::clearJumpFlag(*JoinStart);
  ++NumPredicated;
}

void ZGPUPostLatencyPass::predicateShortBranches() {
  if (!getTargetFeatureFlag(ChipFlag::SupportPredication) ||
      !TM->getCompileOptions().EnablePredication)
    return;
  for (MachineBasicBlock &MBB : *MF)
    if (std::optional<Region> R = canPredicateRegion(MBB))
      predicate(*R);
}

} // namespace zgpu
