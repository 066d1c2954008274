//===- ZGPUCrossCFGHoist.cpp - Short arms of branches lose the branch -----===//
//
//   a:  if (c) goto t;               a:  x = 1; y = x + 2; z = c ? y : x
//   f:  x = 1; goto j;          =>
//   t:  y = x + 2;
//   j:  z = phi x, y
//
// Where neighbours take different ways, both arms are run anyway, and the branch costs more than
// they do. An arm moves into the block that branches when it is short, has nothing but arithmetic
// in it, and when its registers cost no wave. First, whole branches go, as often as that makes new
// ones short enough. Then single arms go whose other side must stay; that one is still jumped over.
//
// Branches that all fibers take alike stay.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/KeptLoops.h"
#include "Backend/Machine/KillFlags.h"
#include "Backend/Machine/ZGPUMIRInterface.h"
#include "Backend/Scheduling/Passes.h"
#include "Backend/Scheduling/Speculation.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/Support/CommandLine.h"

// Each round collects candidates in post order and only then changes the graph, so matching never
// walks blocks that are being erased. convertBranches repeats until a round converts nothing, then
// convertArms runs once on what is left, and mergeBlocks joins the straight chains that remain.
// The rounds share one liveness map: isProfitableToHoist adds an accepted arm's registers to the
// block that takes it, so later questions see the higher pressure without a new computation. Moved
// code lands in front of the conditional branch of the single predecessor. There, selects replace
// the PHIs of a whole branch, while a single arm only hands its PHI entries to the predecessor.
#define DEBUG_TYPE "zgpu-cc-hoist"

using namespace llvm;

namespace zgpu {

STATISTIC(NumConverted, "Number of MIR if conversion performed.");
STATISTIC(NumPartlyConverted, "Number of MIR partial if conversion performed.");

static cl::opt<bool> PreRACCHoist("pre-ra-cc-hoist",
                                  cl::desc("Perform pre-RA cross cfg hoist optimization"),
                                  cl::init(true));
// Callers still pass this one; nothing reads it.
static cl::opt<bool> PrintCFG("print-cc-hoist-cfg",
                              cl::desc("Print CFG graphical view using viewCFGOnly API"),
                              cl::init(false));

// Each use defines a hidden command line option. For the three block sizes it is only the
// fallback: runOnMachineFunction prefers a nonzero value from CompileOptions.
#define LIMIT(Name, Option, Type, Default, Help)                                                   \
  static cl::opt<Type> Name(Option, cl::desc(Help), cl::init(Default), cl::Hidden);
LIMIT(IfConvMaxMBBSize, "if-conv-max-mbb-size", unsigned, 6,
      "Maximum MBB size to be considered for if conversion.")
LIMIT(NormalPICMaxMBBSize, "normal-pic-max-mbb-size", unsigned, 5,
      "Maximum MBB size to be considered for normal diamond cfg partial if conversion.")
LIMIT(ImbalancedPICMaxMBBSize, "imbalanced-pic-max-mbb-size", unsigned, 4,
      "Maximum MBB size to be considered for imbalanced cfg partial if conversion.")
LIMIT(IfConvMaxFPRatio, "if-conv-max-fp-ratio", double, 1.0,
      "Maximum foot print ratio to be considered for if conversion.")
LIMIT(PartialIfConvMaxFPRatio, "partial-if-conv-max-fp-ratio", double, 0.85,
      "Maximum foot print ratio to be considered for partial if conversion.")
LIMIT(IfConvMaxProfitScore, "if-conv-max-profit-score", unsigned, 44,
      "Maximum profit score to be considered for if conversion.")
LIMIT(PartialIfConvMaxProfitScore, "partial-if-conv-max-profit-score", unsigned, 24,
      "Maximum profit score to be considered for partial if conversion.")
LIMIT(IfConvMaxLoopBlockNums, "if-conv-max-loop-block-nums", unsigned, 18,
      "Maximum loop block numbers to be considered for if conversion.")
LIMIT(PartialIfConvMaxLoopBlockNums, "partial-if-conv-max-loop-block-nums", unsigned, 4,
      "Maximum loop block numbers to be considered for partial if conversion.")
LIMIT(MaxOtherPartMBBNums, "max-other-part-mbb-nums", unsigned, 6,
      "Maximum other part MBB numbers for generalized partial if conversion to control cfg "
      "complexity.")
#undef LIMIT

namespace {

// The values index MaxSize, so a new mode needs a larger array and a limit set in
// runOnMachineFunction.
enum HoistMode { FullConversion, DiamondArm, ImbalancedArm };

/// A branch and the arms that can go; the second one is null when the branch has only one.
struct Candidate {
  MachineBasicBlock *Arm, *Other;
};

class ZGPUCrossCFGHoist : public MachineFunctionPass {
public:
  static char ID;
  ZGPUCrossCFGHoist() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "PreRA ZGPU Cross CFG Hoist"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineLoopInfo>();
    KeptLoops::preserve(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  // Shapes.
  bool hasTwoWayBranch(MachineBasicBlock &Arm) const;
  bool matchDiamond(MachineBasicBlock &MBB, MachineBasicBlock *&Other);
  bool matchTriangle(MachineBasicBlock &MBB) const;
  bool matchImbalanced(MachineBasicBlock &MBB);
  bool hasFewBlocksBetween(MachineBasicBlock &Start, const MachineBasicBlock &Stop) const;

  // What may go, and what pays.
  bool isHoistableBlock(const MachineBasicBlock &MBB) const;
  bool isProfitableToHoist(MachineBasicBlock &MBB, HoistMode Mode);
  // The order matters: isProfitableToHoist changes the liveness of the predecessor when it says
  // yes, so it should only be asked about a block that may legally move.
  bool canHoist(MachineBasicBlock &MBB, HoistMode Mode) {
    return isHoistableBlock(MBB) && isProfitableToHoist(MBB, Mode);
  }
  MachineInstr *getBranchCompare(const MachineInstr &Branch) const;
  bool isUniformBranch(const MachineInstr &Branch) const;

  // Changes.
  bool convertBranches();
  bool convertArms();
  bool convertBranch(Candidate Branch);
  bool convertArm(MachineBasicBlock &Arm);
  void moveIntoPredecessor(MachineBasicBlock &Arm, MachineInstr &Branch);
  bool mergeBlocks();
  void removeBlock(MachineBasicBlock &MBB);

  MachineFunction *MF = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  Optional<KillFlagCleaner> Kills;
  MachineLoopInfo *Loops = nullptr;
  // convertArms is the first to ask for it, after the last whole branch is gone, and it finishes
  // matching before it moves anything. So the tree never has to follow a change.
  std::unique_ptr<MachinePostDominatorTree> PostDomTree; ///< made when it is asked
  LivenessMap Liveness;                                  ///< likewise
  unsigned MaxFootprint = 0;
  unsigned MaxSize[3];                             ///< of an arm, by HoistMode
  SmallPtrSet<const MachineBasicBlock *, 16> Seen; ///< belong to a shape of this round
  // Blocks that convertBranch moved arms into. When such a block is itself an arm in a later
  // round, it gets twice the size and score limits.
  SmallPtrSet<const MachineBasicBlock *, 16> HoistTargets;
};

} // namespace

// A block with two explicit ways ends in a conditional branch and a JUMP, so one trailing JUMP is
// stepped over. Returns null when what stands there isn't a conditional branch.
MachineInstr *findConditionalBranch(MachineBasicBlock &MBB) {
  auto Last = MBB.getLastNonDebugInstr();
  if (Last != MBB.end() && Last->getOpcode() == ZGPU::JUMP && Last != MBB.begin())
    --Last;
  return Last != MBB.end() && FLOWInstrInfo::isConditionalBranch(*Last) ? &*Last : nullptr;
}

static Register getIncoming(const MachineInstr &PHI, const MachineBasicBlock &From) {
  // Operand 0 is the result; value and block pairs follow from 1. The empty register stands for
  // both a missing block and a value that isn't a register, and callers that ask isVirtual()
  // refuse either.
  for (unsigned I = 1; I + 1 < PHI.getNumOperands(); I += 2)
    if (PHI.getOperand(I + 1).getMBB() == &From)
      return PHI.getOperand(I).isReg() ? PHI.getOperand(I).getReg() : Register();
  return Register();
}

//===----------------------------------------------------------------------===//
// Shapes
//===----------------------------------------------------------------------===//

/// Is the block run on one way of a branch only, and is the branch in the same loop?
bool ZGPUCrossCFGHoist::hasTwoWayBranch(MachineBasicBlock &Arm) const {
  // The single predecessor and successor are what lets later code dereference pred_begin() and
  // succ_begin() of an arm without asking again.
  if (Arm.pred_size() != 1 || Arm.succ_size() != 1)
    return false;
  MachineBasicBlock &From = **Arm.pred_begin(), &Join = **Arm.succ_begin();
  MachineBasicBlock *Taken = nullptr, *NotTaken = nullptr;
  SmallVector<MachineOperand, 4> Condition;
  // analyzeBranch returns false when it understands the terminators, hence the negation. The last
  // argument forbids it to change them.
  return &From != &Join && From.succ_size() == 2 &&
         !TII->analyzeBranch(From, Taken, NotTaken, Condition, false) && Taken &&
         ZGPUMIRInterface::isTwoWayBranchInSameLoop(&Arm, &From, &Join, Loops);
}

bool ZGPUCrossCFGHoist::matchDiamond(MachineBasicBlock &MBB, MachineBasicBlock *&Other) {
  if (!hasTwoWayBranch(MBB))
    return false;
  Other = ZGPUMIRInterface::getOtherSuccessor(&MBB, *MBB.pred_begin());
  if (!Other || Other == &MBB || Other->pred_size() != 1 || Other->succ_size() != 1)
    return false;
  // Both blocks are marked before it is known whether they meet, so the walk doesn't look at the
  // same pair again from the other side. The marks last until the round ends.
  Seen.insert(&MBB);
  Seen.insert(Other);
  return *Other->succ_begin() == *MBB.succ_begin();
}

// The join may have no third way in here: its two predecessors are the arm and the branching block
// itself.
bool ZGPUCrossCFGHoist::matchTriangle(MachineBasicBlock &MBB) const {
  return hasTwoWayBranch(MBB) && (*MBB.succ_begin())->pred_size() == 2 &&
         ZGPUMIRInterface::getOtherSuccessor(&MBB, *MBB.pred_begin()) == *MBB.succ_begin();
}

/// Does the other way have branches of its own, but not many?
bool ZGPUCrossCFGHoist::matchImbalanced(MachineBasicBlock &MBB) {
  if (!hasTwoWayBranch(MBB))
    return false;
  MachineBasicBlock &From = **MBB.pred_begin(), &Join = **MBB.succ_begin();
  MachineBasicBlock *Other = ZGPUMIRInterface::getOtherSuccessor(&MBB, &From);
  if (!Other || Other->pred_size() != 1 || Other->succ_size() != 2)
    return false;
  if (!PostDomTree) {
    PostDomTree = std::make_unique<MachinePostDominatorTree>();
    PostDomTree->runOnMachineFunction(*MF);
  }
  // Post-dominance makes sure that every way out of the branch comes back to the join. Otherwise
  // the other side could leave for good, and the arm would be run for fibers that never reach its
  // results.
  if (!PostDomTree->dominates(&Join, &From) || !hasFewBlocksBetween(*Other, Join))
    return false;
  Seen.insert(&MBB);
  Seen.insert(Other);
  return true;
}

bool ZGPUCrossCFGHoist::hasFewBlocksBetween(MachineBasicBlock &Start,
                                            const MachineBasicBlock &Stop) const {
  // A worklist that is also the set of what was found: blocks are appended while Next walks over
  // them, and a block found twice is kept once, so cycles end. Start counts too. With the limit of
  // 6, Start and five more blocks pass, and a seventh block stops the search.
  SmallSetVector<MachineBasicBlock *, 8> Found;
  Found.insert(&Start);
  for (unsigned Next = 0; Next != Found.size(); ++Next) {
    if (Found.size() > MaxOtherPartMBBNums)
      return false;
    for (MachineBasicBlock *Successor : Found[Next]->successors())
      if (Successor != &Stop)
        Found.insert(Successor);
  }
  return Found.size() <= MaxOtherPartMBBNums;
}

//===----------------------------------------------------------------------===//
// What may go, and what pays
//===----------------------------------------------------------------------===//

bool isSpeculatable(const MachineInstr &MI, const MachineRegisterInfo &MRI, bool AllowsFunctions) {
  // A list of what is allowed, not of what is forbidden: an instruction of a class that isn't
  // named here stays where it is. ZIC_EFU passes only when the caller asks for it.
  const auto Class = ZGPUInstrInfo::getInstrClass(MI);
  if (!MI.isCopy() && Class != ZGPU::ZIC_MOV && Class != ZGPU::ZIC_ALU2 &&
      Class != ZGPU::ZIC_ALU3 && !(AllowsFunctions && Class == ZGPU::ZIC_EFU))
    return false;
  // Functions only claim side effects, so that LLVM leaves them alone.
  if (MI.getOpcode() == ZGPU::WRITE_REG ||
      (MI.hasUnmodeledSideEffects() && Class != ZGPU::ZIC_EFU) || MI.mayLoadOrStore() ||
      MI.isConvergent() || ZGPUInstrInfo::isMOVS(MI) || ZGPUInstrInfo::isGetCycle(MI) ||
      ZGPUInstrInfo::isRelativeAddressing(MI) || ZGPUInstrInfo::hasLocalMemoryOperand(MI))
    return false;
  bool WritesUniform = false, ReadsGeneral = false;
  for (const MachineOperand &Op : MI.operands()) {
    if (!Op.isReg() || !Op.getReg())
      continue;
    // Constant registers and the null register are the only physical ones that pass. Moving a read
    // or write of another one could cross code that uses the same register, which virtual
    // registers in SSA form rule out.
    if (Op.getReg().isPhysical()) {
      if (!ZGPU::isConstReg(Op.getReg()) && !ZGPURegisterInfo::isNullRegister(Op.getReg()))
        return false;
      continue;
    }
    const TargetRegisterClass *RC = MRI.getRegClass(Op.getReg());
    WritesUniform |= Op.isDef() && ZGPURegisterInfo::isUGPRRegisterClass(RC);
    ReadsGeneral |= Op.isUse() && ZGPURegisterInfo::isAnyGPRRegisterClass(RC);
  }
  // Only the combination is refused: an instruction that writes a uniform register from a general
  // one. Uniform from uniform, or general from anything, may move.
  return !WritesUniform || !ReadsGeneral;
}

bool ZGPUCrossCFGHoist::isHoistableBlock(const MachineBasicBlock &MBB) const {
  // Needs a block whose shape was matched, since it reads the first predecessor and successor
  // unasked. If an address is taken, the block could be reached by ways that the graph doesn't
  // show. JUMP is let through because it isn't moved: moveIntoPredecessor stops at the first
  // terminator.
  return !(*MBB.pred_begin())->hasAddressTaken() && !MBB.hasAddressTaken() &&
         !(*MBB.succ_begin())->hasAddressTaken() && all_of(MBB, [&](const MachineInstr &MI) {
           return MI.getOpcode() == ZGPU::JUMP || isSpeculatable(MI, *MRI);
         });
}

static unsigned getFootprint(const LiveRegSet &Full, const LiveRegSet &Half) {
  return ZGPUMIRInterface::getPressure(Full.count(), Half.count());
}

// Answers for one arm, and on yes books its registers in the predecessor. For a diamond it is
// called once per arm, so the second arm is measured on top of the first.
bool ZGPUCrossCFGHoist::isProfitableToHoist(MachineBasicBlock &MBB, HoistMode Mode) {
  const bool IsFull = Mode == FullConversion;
  // Code that came from elsewhere has saved branches already.
  const unsigned Bonus = IsFull && HoistTargets.count(&MBB) ? 2 : 1;
  // The size counts all instructions of the block, its JUMP included. With the default of 6, an
  // arm of five operations and a JUMP just fits; a block that has taken in arms before may have
  // 12.
  if (MBB.size() > MaxSize[Mode] * Bonus)
    return false;
  const MachineLoop *Loop = Loops->getLoopFor(&MBB);
  const unsigned LoopSize = Loop ? Loop->getNumBlocks() : 1;
  // The score is blocks in the loop times instructions in the arm. For a whole branch with the
  // limit of 44, an arm of 6 passes in a loop of 7 blocks (42) but not in one of 8 (48). Outside
  // of loops the factor is 1.
  if ((Loop && LoopSize > (IsFull ? IfConvMaxLoopBlockNums : PartialIfConvMaxLoopBlockNums)) ||
      LoopSize * MBB.size() > (IsFull ? IfConvMaxProfitScore * Bonus : PartialIfConvMaxProfitScore))
    return false;

  if (Liveness.empty())
    ZGPUMIRInterface::computeLiveness(*MF, Liveness, MaxFootprint);
  const LivenessSummary &Arm = Liveness[MBB.getNumber()];
  LivenessSummary &From = Liveness[(*MBB.pred_begin())->getNumber()];
  const unsigned PeakBefore = getFootprint(From.PeakFull, From.PeakHalf);
  // While the arm runs in its new place, everything that leaves the predecessor is still alive, so
  // the arm's peak is joined to the live-out set. As sets, shared registers count once: live-out
  // {a, b, c} and a peak of {c, d} make 4, not 5.
  LiveRegSet Full = From.LiveOutFull, Half = From.LiveOutHalf;
  Full |= Arm.PeakFull;
  Half |= Arm.PeakHalf;
  const unsigned Merged = getFootprint(Full, Half);
  // A predecessor that is over the limit by itself refuses the arm too. If MaxFootprint is 40, a
  // single arm passes with 33 and fails with 35, while a whole branch may go up to 40.
  if ((IsFull ? IfConvMaxFPRatio : PartialIfConvMaxFPRatio) * MaxFootprint <
      std::max(Merged, PeakBefore))
    return false;
  if (Merged > PeakBefore) {
    From.PeakFull = std::move(Full);
    From.PeakHalf = std::move(Half);
  }
  // The arm's results now leave the predecessor as well. The next arm that moves there starts from
  // this larger set.
  From.LiveOutFull |= Arm.LiveOutFull;
  From.LiveOutHalf |= Arm.LiveOutHalf;
  return true;
}

/// The comparison that only this branch reads, or null.
MachineInstr *ZGPUCrossCFGHoist::getBranchCompare(const MachineInstr &Branch) const {
  // Null also stands for a predicate that is physical, of another class or made by something other
  // than a comparison. Whether others read the predicate isn't asked here; convertBranch does that
  // with hasOneUse before it changes the register's class.
  if (Branch.getOpcode() != ZGPU::BRANCH || !Branch.getOperand(0).getReg().isVirtual())
    return nullptr;
  const Register Predicate = Branch.getOperand(0).getReg();
  if (MRI->getRegClass(Predicate) != &ZGPU::PredRCRegClass)
    return nullptr;
  MachineInstr *Compare = MRI->getVRegDef(Predicate);
  return Compare && isCmpMI(*Compare) ? Compare : nullptr;
}

// False means only that uniformity wasn't recognized. What is recognized is a comparison of an
// immediate, on either side, with a constant or uniform register, or with a register that one MOV
// fills from such a register or from an immediate. Longer chains aren't followed.
bool ZGPUCrossCFGHoist::isUniformBranch(const MachineInstr &Branch) const {
  const MachineInstr *Compare = getBranchCompare(Branch);
  if (!Compare)
    return false;
  auto IsUniformReg = [&](const MachineOperand &Op) {
    if (!Op.isReg() || !Op.getReg().isVirtual())
      return false;
    const TargetRegisterClass *RC = MRI->getRegClass(Op.getReg());
    return ZGPURegisterInfo::isConstRegisterClass(RC) || ZGPURegisterInfo::isUGPRRegisterClass(RC);
  };
  auto IsUniform = [&](const MachineOperand &A, const MachineOperand &B) {
    if (!(B.isImm() || B.isFPImm() || B.isCImm()) || !A.isReg() || !A.getReg().isVirtual())
      return false;
    if (IsUniformReg(A))
      return true;
    const MachineInstr *Source = MRI->getVRegDef(A.getReg());
    return Source && ZGPUInstrInfo::getInstrClass(*Source) == ZGPU::ZIC_MOV &&
           (!Source->getOperand(1).isReg() || IsUniformReg(Source->getOperand(1)));
  };
  const MachineOperand &A = Compare->getOperand(1), &B = Compare->getOperand(2);
  return IsUniform(A, B) || IsUniform(B, A);
}

//===----------------------------------------------------------------------===//
// Changes
//===----------------------------------------------------------------------===//

void ZGPUCrossCFGHoist::moveIntoPredecessor(MachineBasicBlock &Arm, MachineInstr &Branch) {
  // A kill flag was true on the arm's way only. In the predecessor, the other arm, a select or the
  // code behind the branch may read the register later, and a stale flag would end its life too
  // early.
  for (const MachineInstr &MI : Arm)
    Kills->clearUses(MI);
  auto End = Arm.getFirstTerminator();
  Branch.getParent()->splice(Branch.getIterator(), &Arm, Arm.begin(), End);
}

// Callers must have cut the edges that lead to the block before. Its own outgoing edges go here,
// or the successors would keep a dead predecessor. The loop info follows, because its block counts
// are read again in the next round.
void ZGPUCrossCFGHoist::removeBlock(MachineBasicBlock &MBB) {
  while (!MBB.succ_empty())
    MBB.removeSuccessor(MBB.succ_begin());
  Loops->getBase().removeBlock(&MBB);
  MBB.eraseFromParent();
}

// All tests come before the first change, so false leaves the function as it was.
bool ZGPUCrossCFGHoist::convertBranch(Candidate Found) {
  MachineBasicBlock &From = **Found.Arm->pred_begin(), &Join = **Found.Arm->succ_begin();
  MachineInstr *Branch = findConditionalBranch(From);
  if (!Branch || isUniformBranch(*Branch))
    return false;
  MachineInstr *Compare = getBranchCompare(*Branch);
  if (!Compare || !MRI->hasOneUse(Branch->getOperand(0).getReg()))
    return false;
  const MachineBasicBlock *Taken = FLOWInstrInfo::getBranchTargetMBB(*Branch);
  // In a triangle the other way leads straight to the join, so its PHI entries name the branching
  // block itself. With NotArm set to that block, one lookup serves both shapes.
  MachineBasicBlock &NotArm = Found.Other ? *Found.Other : From;
  MachineBasicBlock &TrueSide = Taken == Found.Arm ? *Found.Arm : NotArm;
  MachineBasicBlock &FalseSide = Taken == Found.Arm ? NotArm : *Found.Arm;

  // The result of a comparison has the precision of what it compares.
  const bool IsFull = !ZGPUInstrInfo::isHalfPrecisionOpcode(Compare->getOpcode());
  const TargetRegisterClass *RC = IsFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass;
  // One result and three pairs of value and block make 7. In a diamond this leaves room for one
  // more predecessor of the join besides the two arms.
  constexpr unsigned MostOperands = 7; // three ways in
  for (const MachineInstr &PHI : Join.phis()) {
    const Register Result = PHI.getOperand(0).getReg();
    if (PHI.getNumOperands() > MostOperands || MRI->getRegClass(Result) != RC ||
        ZGPURI::getRegAllocationHint(*MF, Result).first == ZGPURI::RegMustVec)
      return false;
    // The select reads its condition and both values in one class, so both must match RC exactly.
    // A missing entry gives an empty register, which isn't virtual and so is refused here too.
    for (const MachineBasicBlock *Side : {&TrueSide, &FalseSide})
      if (Register Reg = getIncoming(PHI, *Side); !Reg.isVirtual() || MRI->getRegClass(Reg) != RC)
        return false;
  }

  moveIntoPredecessor(*Found.Arm, *Branch);
  if (Found.Other)
    moveIntoPredecessor(*Found.Other, *Branch);
  const Register Condition = Branch->getOperand(0).getReg();
  const uint64_t CompareMods = ZGPUInstrInfo::getInstrModifiers(*Compare);
  constexpr uint64_t Inverted = Mod::Saturate; // what the bit means in a comparison
  // The comparison and the branch can each turn the condition around. If just one does, the values
  // change places; if both do, they cancel out and the order stays.
  const bool Swap =
      bool(CompareMods & Inverted) != (ZGPUInstrInfo::getSrcModifier(*Branch, 0) == Negate);
  // The predicate becomes an ordinary register that the selects can read. This is allowed because
  // the branch was its only reader and is about to go. The inversion is dropped from the
  // comparison since Swap already accounts for it; keeping both would choose the wrong side.
  if (!Join.phis().empty()) {
    MRI->setRegClass(Condition, RC);
    ZGPUInstrInfo::setInstrModifiers(*Compare, CompareMods & ~(Inverted | Mod::PredicateResult));
  }
  for (MachineInstr &PHI : make_early_inc_range(Join.phis())) {
    const Register Result = PHI.getOperand(0).getReg();
    // Both values must be read before the loop below removes their operands.
    const Register IfTrue = getIncoming(PHI, TrueSide), IfFalse = getIncoming(PHI, FalseSide);
    const bool HasOtherWays = PHI.getNumOperands() == MostOperands;
    // With a third way in, the PHI has to stay and define Result, so the select needs a register
    // of its own. Otherwise the select takes over Result and the readers needn't change.
    const Register Selected = HasOtherWays ? MRI->createVirtualRegister(RC) : Result;
    for (unsigned I = PHI.getNumOperands() - 2; I < PHI.getNumOperands(); I -= 2)
      if (const MachineBasicBlock *Way = PHI.getOperand(I + 1).getMBB();
          Way == &TrueSide || Way == &FalseSide) {
        PHI.RemoveOperand(I + 1);
        PHI.RemoveOperand(I);
      }
    if (HasOtherWays)
      MachineInstrBuilder(*MF, PHI).addReg(Selected).addMBB(&From);
    else
      PHI.eraseFromParent();
    // Placed at the branch, behind both moved arms, so the values that it chooses from are already
    // defined.
    BuildMI(From, *Branch, Branch->getDebugLoc(),
            TII->get(IsFull ? ZGPU::BSELECTrrr : ZGPU::HBSELECTrrr), Selected)
        .addReg(Swap ? IfFalse : IfTrue)
        .addReg(Condition)
        .addReg(Swap ? IfTrue : IfFalse)
        .addImm(Mod::ComponentX);
  }
  // Kept aside because removeBranch erases the instruction that it comes from.
  const DebugLoc Place = Branch->getDebugLoc();
  TII->removeBranch(From, nullptr);
  while (!From.succ_empty())
    From.removeSuccessor(From.succ_begin());
  From.addSuccessor(&Join);
  removeBlock(*Found.Arm);
  if (Found.Other)
    removeBlock(*Found.Other);
  // Asked only after the arms are gone, since erasing them may have made the join the next block
  // in the layout.
  if (!From.isLayoutSuccessor(&Join))
    BuildMI(&From, Place, TII->get(ZGPU::JUMP)).addMBB(&Join).addImm(Mod::ComponentX);
  HoistTargets.insert(&From);
  ++NumConverted;
  return true;
}

bool ZGPUCrossCFGHoist::convertBranches() {
  std::vector<Candidate> Candidates;
  for (MachineBasicBlock *MBB : post_order(MF)) {
    MachineBasicBlock *Other = nullptr;
    if (Seen.count(MBB))
      continue;
    if (matchDiamond(*MBB, Other)) {
      // Both arms are checked for legality before either is asked for profit, because a yes there
      // already raises the predecessor's pressure.
      if (isHoistableBlock(*MBB) && canHoist(*Other, FullConversion) &&
          isProfitableToHoist(*MBB, FullConversion))
        Candidates.push_back({MBB, Other});
    } else if (matchTriangle(*MBB) && canHoist(*MBB, FullConversion)) {
      Candidates.push_back({MBB, nullptr});
    }
  }
  bool Changed = false;
  for (Candidate Found : Candidates)
    Changed |= convertBranch(Found);
  Seen.clear();
  return Changed;
}

/// The arm runs always; the branch only skips what is left.
bool ZGPUCrossCFGHoist::convertArm(MachineBasicBlock &Arm) {
  MachineBasicBlock &From = **Arm.pred_begin(), &Join = **Arm.succ_begin();
  MachineInstr *Branch = findConditionalBranch(From);
  // If the other way already leads to the join, both edges would end up the same, and a PHI there
  // couldn't tell which value belongs to which.
  if (!Branch || isUniformBranch(*Branch) || From.isSuccessor(&Join))
    return false;
  moveIntoPredecessor(Arm, *Branch);
  // Must be asked while the arm is still the neighbour in the layout. The branch doesn't name a
  // block that it falls into, so replacing block operands alone wouldn't lead to the join.
  const bool FellThrough = ZGPUMIRInterface::getFallThroughSuccessor(&From) == &Arm;
  From.ReplaceUsesOfBlockWith(&Arm, &Join);
  Join.replacePhiUsesWith(&Arm, &From);
  const DebugLoc Place = Branch->getDebugLoc();
  removeBlock(Arm);
  if (FellThrough && !From.isLayoutSuccessor(&Join))
    BuildMI(&From, Place, TII->get(ZGPU::JUMP)).addMBB(&Join).addImm(Mod::ComponentX);
  // A constant isn't a value that the allocator could place for a PHI.
  for (MachineInstr &PHI : Join.phis())
    for (unsigned I = 1; I + 1 < PHI.getNumOperands(); I += 2) {
      MachineOperand &Op = PHI.getOperand(I);
      // Only the entries that came from the arm have changed their block. The copy goes in front
      // of the branch, which is still there: unlike in convertBranch, it only lost or changed a
      // target.
      if (PHI.getOperand(I + 1).getMBB() != &From || !Op.isReg() || !Op.getReg().isVirtual())
        continue;
      const TargetRegisterClass *RC = MRI->getRegClass(Op.getReg());
      if (!ZGPURegisterInfo::isConstRegisterClass(RC) ||
          !ZGPURegisterInfo::isFullPrecisionRegisterClass(RC))
        continue;
      const Register Copy = MRI->createVirtualRegister(&ZGPU::FullRCRegClass);
      BuildMI(From, *Branch, PHI.getDebugLoc(), TII->get(ZGPU::FMOVrr), Copy)
          .addReg(Op.getReg())
          .addImm(Mod::ComponentX);
      Op.setReg(Copy);
    }
  ++NumPartlyConverted;
  return true;
}

bool ZGPUCrossCFGHoist::convertArms() {
  std::vector<MachineBasicBlock *> Arms;
  for (MachineBasicBlock *MBB : post_order(MF)) {
    MachineBasicBlock *Other = nullptr;
    if (Seen.count(MBB))
      continue;
    if (matchDiamond(*MBB, Other)) {
      // Only one side may move, as the branch must still have something to skip. The smaller one
      // costs the fibers that don't need it the least; at equal size it is the block that was
      // reached first.
      MachineBasicBlock *Smaller = MBB->size() > Other->size() ? Other : MBB;
      if (canHoist(*Smaller, DiamondArm))
        Arms.push_back(Smaller);
    } else if (matchImbalanced(*MBB) && canHoist(*MBB, ImbalancedArm)) {
      Arms.push_back(MBB);
    }
  }
  bool Changed = false;
  for (MachineBasicBlock *Arm : Arms)
    Changed |= convertArm(*Arm);
  Seen.clear();
  return Changed;
}

/// Is MBB always and only run behind From?
static bool isContinued(const MachineBasicBlock &From, const MachineBasicBlock &MBB) {
  return &From != &MBB && MBB.pred_size() == 1 && !From.hasAddressTaken() &&
         !MBB.hasAddressTaken() && all_of(From.terminators(), [](const MachineInstr &MI) {
           // A block without terminators falls through and passes as well.
           return MI.getOpcode() == ZGPU::JUMP;
         });
}

/// What follows without a choice becomes one block, so that it is scheduled as one.
bool ZGPUCrossCFGHoist::mergeBlocks() {
  // Others know the blocks of a preamble.
  const auto &Fake = MF->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs;
  // The preamble's blocks are all those from which its last block can be reached, found by walking
  // the predecessors backwards. Neither side of a merge may be one of them.
  SmallPtrSet<const MachineBasicBlock *, 8> Known(Fake.begin(), Fake.end());
  if (MachineBasicBlock *End = getPreamble(*MF))
    Known.insert(idf_begin(End), idf_end(End));

  bool Changed = false;
  // The inner loop lets one block swallow a whole chain: in a, b, c it takes b, then c. The outer
  // loop stands on From, so erasing the block behind it doesn't disturb the iteration.
  for (MachineBasicBlock &From : *MF)
    while (From.succ_size() == 1 && !Known.count(&From) && !Known.count(*From.succ_begin()) &&
           isContinued(From, **From.succ_begin())) {
      MachineBasicBlock &MBB = **From.succ_begin();
      // Falling through depends on the place in the layout, so the target is noted before the code
      // moves away from it.
      MachineBasicBlock *Next = ZGPUMIRInterface::getFallThroughSuccessor(&MBB);
      // With a single predecessor a PHI has only one value to choose, so a copy does the same. It
      // has to go before the splice, or it would stand in the middle of a block.
      for (MachineInstr &PHI : make_early_inc_range(MBB.phis())) {
        const Register Value = PHI.getOperand(1).getReg(), Result = PHI.getOperand(0).getReg();
        BuildMI(MBB, MBB.getFirstNonPHI(), PHI.getDebugLoc(), TII->get(TargetOpcode::COPY), Result)
            .addReg(Value);
        PHI.eraseFromParent();
      }
      From.erase(From.getFirstTerminator(), From.end());
      From.splice(From.end(), &MBB, MBB.begin(), MBB.end());
      // The old edge goes first, so that From ends up with just the successors of the merged
      // block. The transfer also renames the block in their PHIs, which would otherwise name one
      // that is erased.
      From.removeSuccessor(&MBB);
      From.transferSuccessorsAndUpdatePHIs(&MBB);
      removeBlock(MBB);
      if (Next && !From.isLayoutSuccessor(Next))
        BuildMI(&From, DebugLoc(), TII->get(ZGPU::JUMP)).addMBB(Next).addImm(Mod::ComponentX);
      Changed = true;
    }
  return Changed;
}

bool ZGPUCrossCFGHoist::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  const CompileOptions &Opts = getTargetMachine(*MF).getCompileOptions();
  if (!PreRACCHoist || MF->size() < 2 || Opts.DisableOptForLargeShader ||
      MF->getName() == ModuleName::PreallocRegisterFunc)
    return false;
  TII = MF->getSubtarget<ZGPUSubtarget>().getInstrInfo();
  MRI = &MF->getRegInfo();
  Kills.emplace(*MRI);
  Loops = &getAnalysis<MachineLoopInfo>();
  // Zero in the compile options means that no limit was given.
  auto GetLimit = [](unsigned Wanted, unsigned Default) { return Wanted ? Wanted : Default; };
  MaxSize[FullConversion] = GetLimit(Opts.IfConvMaxMBBSize, IfConvMaxMBBSize);
  MaxSize[DiamondArm] = GetLimit(Opts.NormalPICMaxMBBSize, NormalPICMaxMBBSize);
  MaxSize[ImbalancedArm] = GetLimit(Opts.ImbalancedPICMaxMBBSize, ImbalancedPICMaxMBBSize);
  HoistTargets.clear();

  const KeptLoops Kept(*this, Function);
  bool Changed = false;
  // A converted branch leaves straight code that may itself be an arm of an outer branch, so
  // nested branches go from the inside out. Each conversion erases at least one block, so the
  // rounds end.
  while (convertBranches())
    Changed = true;
  Changed |= convertArms();
  // Comes last because it keeps neither the liveness map nor the post-dominators up to date;
  // nothing asks for them afterwards.
  Changed |= mergeBlocks();
  // The pass object serves one function after another. The liveness map is found by block number
  // and is only computed when empty, so leftovers would be taken for the next function's.
  PostDomTree.reset();
  Liveness.clear();
  Kills.reset();
  Kept.update();
  return Changed;
}

char ZGPUCrossCFGHoist::ID = 0;
static PassEntry<ZGPUCrossCFGHoist> Entry("zgpu-cc-hoist", "PreRA ZGPU Cross CFG Hoist");

FunctionPass *createZGPUCrossCFGHoist() { return new ZGPUCrossCFGHoist(); }

} // namespace zgpu
