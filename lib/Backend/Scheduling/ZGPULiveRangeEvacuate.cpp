//===- ZGPULiveRangeEvacuate.cpp - Live ranges make room ------------------===//
//
//   x = a * 2                  ...
//   ... (65 registers)   =>    ... (64 registers: one wave more)
//   store x + a                x = a * 2
//                              store x + a
//
// The function's busiest block is its hotspot. Values that live through it without being read there
// are computed below it, where
//
//   1. the instruction is plain arithmetic, and everybody reads it below or moves as well;
//   2. fewer registers live through the hotspot then, counting those that the instruction reads;
//   3. loops hardly get longer.
//
// Then the next block is the busiest, until the whole function does with the registers of its
// target. If it can't, all instructions go back.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/ZGPULiveRangeEvacuate.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/ZGPUMIRInterface.h"
#include "Backend/Scheduling/EvacuationMoves.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/Speculation.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

/// Few functions win a wave by it, so it runs only when it is asked for.
static cl::opt<bool> LiveRangeEvac("live-range-evac", cl::desc("run live range evac"),
                                   cl::init(false), cl::Hidden);
static cl::opt<float> AntiLICMRatio(
    "anti-licm-ratio",
    cl::desc("Only allow anti LICM code motion if ratio of sunk MIRs to loop size falls below this "
             "ratio threshold"),
    cl::init(0.045f), cl::Hidden);
static cl::opt<unsigned>
    EvacuateBy("live-range-evac-by",
               cl::desc("evacuate so many registers, whether that wins a wave or not"), cl::init(0),
               cl::Hidden);

/// The registers that the function should do with, or 0 when it is well as it is.
static unsigned chooseTarget(const MachineFunction &MF, unsigned Pressure) {
  if (EvacuateBy)
    return Pressure > EvacuateBy ? Pressure - EvacuateBy : 0;
  constexpr unsigned MostEvacuated = 20, FewEnough = 29;
  const unsigned Waves = getWavesForPressure(MF, Pressure);
  for (unsigned Target = Pressure; Target > FewEnough && Target + MostEvacuated > Pressure;)
    if (getWavesForPressure(MF, --Target) > Waves)
      return Target;
  return 0;
}

namespace {

class ZGPULiveRangeEvacuate {
public:
  ZGPULiveRangeEvacuate(MachineFunction &MF, const MachineLoopInfo &Loops, unsigned FPTarget);
  bool run();

private:
  /// Instructions that only make sense together: they read the same values, or each other.
  struct Cluster {
    SmallVector<MachineInstr *, 4> Instrs; ///< readers before what they read
    int Saving = 0;                        ///< in half registers
  };

  unsigned findHotspot();
  void computeReachableMBBs();
  bool evacuateHotspot(unsigned Pressure);

  bool isGPR(Register Reg) const {
    return Reg.isVirtual() &&
           ZGPURegisterInfo::isGeneralPurposeRegisterClass(MRI.getRegClass(Reg)) &&
           !ZGPURegisterInfo::isUGPRRegisterClass(MRI.getRegClass(Reg));
  }
  int getWeight(Register Reg) const {
    return ZGPURegisterInfo::isFullPrecisionRegisterClass(MRI.getRegClass(Reg)) ? 2 : 1;
  }
  bool isLive(Register Reg) const { return Live.test(Register::virtReg2Index(Reg)); }
  bool isTarget(const MachineBasicBlock &MBB) const;
  bool isBelow(const MachineOperand &Use) const;
  bool canMove(const MachineInstr &MI) const;
  unsigned countReadersAbove(Register Reg) const;
  unsigned countNewValues(const MachineInstr &MI) const;
  void collectInstrs(SetVector<MachineInstr *> &Instrs) const;
  std::vector<Cluster> clusterize(const SetVector<MachineInstr *> &Instrs) const;

  using TargetMap = MapVector<MachineBasicBlock *, SmallVector<MachineOperand *, 4>>;
  MachineBasicBlock *findTargetMBB(ArrayRef<MachineOperand *> Uses, const MachineBasicBlock &From);
  bool buildTargetMBBs(const MachineInstr &MI, TargetMap &Targets);
  bool checkAntiLICM(const MachineBasicBlock &From, const MachineBasicBlock &To);
  bool sink(MachineInstr &MI);

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const MachineLoopInfo &Loops;
  const unsigned FPTarget;
  MachineDominatorTree DomTree;
  EvacuationMoves Moves;
  SmallPtrSet<const MachineBasicBlock *, 8> Preamble;
  struct LoopLoad {
    unsigned NumInstrs = 0, NumSunk = 0;
  };
  DenseMap<const MachineLoop *, LoopLoad> LoopLoads;

  // The hotspot.
  MachineBasicBlock *HotMBB = nullptr;
  unsigned FirstHot = 0, LastHot = 0; ///< places in the block
  bool IsHotToEnd = false;
  LiveRegSet Live;                                          ///< where it needs the most registers
  SmallPtrSet<const MachineBasicBlock *, 32> ReachableMBBs; ///< without going round a loop
};

} // namespace

ZGPULiveRangeEvacuate::ZGPULiveRangeEvacuate(MachineFunction &MF, const MachineLoopInfo &Loops,
                                             unsigned FPTarget)
    : MF(MF), MRI(MF.getRegInfo()), Loops(Loops), FPTarget(FPTarget), DomTree(MF), Moves(MF) {
  if (MachineBasicBlock *End = getTargetMachine(MF).getPreamble(MF))
    Preamble.insert(idf_begin(End), idf_end(End));
}

bool ZGPULiveRangeEvacuate::run() {
  constexpr unsigned MostHotspots = 8;
  unsigned Pressure = findHotspot();
  for (unsigned I = 0; Pressure > FPTarget; ++I) {
    if (I == MostHotspots || !evacuateHotspot(Pressure)) {
      Moves.undo(0);
      return false;
    }
    Pressure = findHotspot();
  }
  const bool Changed = Moves.size();
  Moves.commit();
  return Changed;
}

//===----------------------------------------------------------------------===//
// The hotspot
//===----------------------------------------------------------------------===//

/// Returns the highest pressure of the function.
unsigned ZGPULiveRangeEvacuate::findHotspot() {
  DenseMap<const MachineInstr *, unsigned> Pressures;
  LivenessMap Blocks;
  const unsigned Highest = ZGPUMIRInterface::computeRegPressure(MF, Pressures, Blocks);
  if (Highest <= FPTarget)
    return Highest;
  HotMBB = nullptr;
  for (MachineBasicBlock &MBB : MF)
    if (!HotMBB || Blocks[MBB.getNumber()].PeakPressure > Blocks[HotMBB->getNumber()].PeakPressure)
      HotMBB = &MBB;
  const LivenessSummary &Summary = Blocks[HotMBB->getNumber()];
  Live = Summary.PeakFull;
  Live |= Summary.PeakHalf;
  IsHotToEnd = ZGPUMIRInterface::getPressure(Summary.LiveOutFull.count(),
                                             Summary.LiveOutHalf.count()) > FPTarget;
  FirstHot = LastHot = 0;
  for (const MachineInstr &MI : *HotMBB)
    if (Pressures.lookup(&MI) > FPTarget) {
      LastHot = Moves.getPlace(MI);
      if (!FirstHot)
        FirstHot = LastHot;
    }
  computeReachableMBBs();
  return Highest;
}

void ZGPULiveRangeEvacuate::computeReachableMBBs() {
  ReachableMBBs.clear();
  SmallVector<MachineBasicBlock *, 16> Work = {HotMBB};
  while (!Work.empty()) {
    MachineBasicBlock *MBB = Work.pop_back_val();
    if (!ReachableMBBs.insert(MBB).second)
      continue;
    for (MachineBasicBlock *Successor : MBB->successors())
      if (!DomTree.dominates(Successor, MBB))
        Work.push_back(Successor);
  }
}

/// May instructions move to this block?
bool ZGPULiveRangeEvacuate::isTarget(const MachineBasicBlock &MBB) const {
  return ReachableMBBs.count(&MBB) && (&MBB != HotMBB || !IsHotToEnd) && !Preamble.count(&MBB) &&
         !MBB.isEHPad() && !MBB.hasAddressTaken();
}

/// A PHI reads at the end of the block that the value comes from.
static MachineBasicBlock *getUseMBB(const MachineOperand &Use) {
  const MachineInstr &Reader = *Use.getParent();
  return Reader.isPHI() ? Reader.getOperand(Reader.getOperandNo(&Use) + 1).getMBB()
                        : const_cast<MachineBasicBlock *>(Reader.getParent());
}

bool ZGPULiveRangeEvacuate::isBelow(const MachineOperand &Use) const {
  const MachineBasicBlock *MBB = getUseMBB(Use);
  return isTarget(*MBB) &&
         (MBB != HotMBB || Use.getParent()->isPHI() || Moves.getPlace(*Use.getParent()) > LastHot);
}

//===----------------------------------------------------------------------===//
// What can move
//===----------------------------------------------------------------------===//

/// Is this arithmetic above the hotspot that can as well be done below it?
bool ZGPULiveRangeEvacuate::canMove(const MachineInstr &MI) const {
  const MachineBasicBlock *MBB = MI.getParent();
  if (MBB == HotMBB ? Moves.getPlace(MI) >= FirstHot : ReachableMBBs.count(MBB))
    return false;
  if (Preamble.count(MBB) || Moves.hasMoved(MI) || MI.isBundled() || MI.getNumDefs() != 1 ||
      !isSpeculatable(MI, MRI) || isInitialOrSymbolMove(MI) || !isGPR(MI.getOperand(0).getReg()))
    return false;
  // Predicates and uniform registers are few, they can't wait.
  return all_of(MI.uses(), [&](const MachineOperand &Op) {
    return !Op.isReg() || !Op.getReg().isVirtual() || isGPR(Op.getReg()) ||
           ZGPURegisterInfo::isConstRegisterClass(MRI.getRegClass(Op.getReg()));
  });
}

unsigned ZGPULiveRangeEvacuate::countReadersAbove(Register Reg) const {
  constexpr unsigned Never = 1u << 31;
  unsigned Count = 0;
  for (const MachineOperand &Use : MRI.use_nodbg_operands(Reg)) {
    if (ZGPUInstrInfo::isExtendRegUseInstruction(*Use.getParent()))
      return Never; // the register is reached by an address, too
    Count += !isBelow(Use);
  }
  return Count;
}

/// How many values would have to live through the hotspot for MI to be below it?
unsigned ZGPULiveRangeEvacuate::countNewValues(const MachineInstr &MI) const {
  return count_if(MI.uses(), [&](const MachineOperand &Op) {
    return Op.isReg() && isGPR(Op.getReg()) && !isLive(Op.getReg());
  });
}

/// Finds the instructions that nobody needs above the hotspot; readers come before what they read.
void ZGPULiveRangeEvacuate::collectInstrs(SetVector<MachineInstr *> &Instrs) const {
  DenseMap<Register, unsigned> ReadersAbove;
  for (unsigned Index : Live) {
    const Register Reg = Register::index2VirtReg(Index);
    MachineInstr *Def = MRI.getVRegDef(Reg);
    if (Def && canMove(*Def) && !(ReadersAbove[Reg] = countReadersAbove(Reg)))
      Instrs.insert(Def);
  }
  for (unsigned I = 0; I != Instrs.size(); ++I)
    for (const MachineOperand &Op : Instrs[I]->uses()) {
      if (!Op.isReg() || !isGPR(Op.getReg()))
        continue;
      MachineInstr *Def = MRI.getVRegDef(Op.getReg());
      if (!Def || !canMove(*Def))
        continue;
      auto [Readers, IsNew] = ReadersAbove.insert({Op.getReg(), 0});
      if (IsNew)
        Readers->second = countReadersAbove(Op.getReg());
      if (!--Readers->second && countNewValues(*Def) <= 1)
        Instrs.insert(Def);
    }
}

std::vector<ZGPULiveRangeEvacuate::Cluster>
ZGPULiveRangeEvacuate::clusterize(const SetVector<MachineInstr *> &Instrs) const {
  EquivalenceClasses<unsigned> Related; // registers
  SmallSetVector<Register, 16> Lengthened;
  for (MachineInstr *MI : Instrs) {
    const Register Result = MI->getOperand(0).getReg();
    Related.insert(Result);
    for (const MachineOperand &Op : MI->uses()) {
      if (!Op.isReg() || !isGPR(Op.getReg()))
        continue;
      const bool IsMoved = Instrs.count(MRI.getVRegDef(Op.getReg()));
      if (!IsMoved && isLive(Op.getReg()))
        continue;
      Related.unionSets(Result, Op.getReg());
      if (!IsMoved)
        Lengthened.insert(Op.getReg());
    }
  }
  MapVector<unsigned, Cluster> Clusters;
  for (MachineInstr *MI : Instrs) {
    const Register Result = MI->getOperand(0).getReg();
    Cluster &C = Clusters[Related.getLeaderValue(Result)];
    C.Instrs.push_back(MI);
    C.Saving += isLive(Result) ? getWeight(Result) : 0;
  }
  for (Register Reg : Lengthened)
    Clusters[Related.getLeaderValue(Reg)].Saving -= getWeight(Reg);
  std::vector<Cluster> Result;
  for (auto &Entry : Clusters)
    if (Entry.second.Saving > 0)
      Result.push_back(std::move(Entry.second));
  // The fewest instructions for a register come first.
  stable_sort(Result, [](const Cluster &A, const Cluster &B) {
    return A.Instrs.size() * B.Saving < B.Instrs.size() * A.Saving;
  });
  return Result;
}

//===----------------------------------------------------------------------===//
// Where it moves
//===----------------------------------------------------------------------===//

/// A block below the hotspot from which all these readers are reached, or null.
MachineBasicBlock *ZGPULiveRangeEvacuate::findTargetMBB(ArrayRef<MachineOperand *> Uses,
                                                        const MachineBasicBlock &From) {
  MachineBasicBlock *Target = getUseMBB(*Uses.front());
  for (const MachineOperand *Use : Uses.drop_front())
    Target = DomTree.findNearestCommonDominator(Target, getUseMBB(*Use));
  if (!Target || !isTarget(*Target))
    return nullptr;
  // Better before a loop than in it.
  for (const MachineLoop *Loop = Loops.getLoopFor(Target); Loop && !Loop->contains(&From);
       Loop = Loops.getLoopFor(Target)) {
    auto *Above = DomTree.getNode(Loop->getHeader())->getIDom();
    if (!Above || !isTarget(*Above->getBlock()))
      break;
    Target = Above->getBlock();
  }
  return Target;
}

/// Finds out in which blocks MI must be, and who reads it there.
bool ZGPULiveRangeEvacuate::buildTargetMBBs(const MachineInstr &MI, TargetMap &Targets) {
  SmallVector<MachineOperand *, 8> Uses;
  for (MachineOperand &Use : MRI.use_nodbg_operands(MI.getOperand(0).getReg()))
    Uses.push_back(&Use);
  if (Uses.empty())
    return false;
  if (MachineBasicBlock *Target = findTargetMBB(Uses, *MI.getParent())) {
    Targets[Target] = {Uses.begin(), Uses.end()};
    return true;
  }
  MapVector<const MachineLoop *, SmallVector<MachineOperand *, 4>> ByLoop;
  for (MachineOperand *Use : Uses)
    ByLoop[Loops.getLoopFor(getUseMBB(*Use))].push_back(Use);
  for (auto &[Loop, LoopUses] : ByLoop) {
    if (MachineBasicBlock *Target = findTargetMBB(LoopUses, *MI.getParent())) {
      Targets[Target].append(LoopUses.begin(), LoopUses.end());
      continue;
    }
    for (MachineOperand *Use : LoopUses) {
      if (!isTarget(*getUseMBB(*Use)))
        return false;
      Targets[getUseMBB(*Use)].push_back(Use);
    }
  }
  return true;
}

/// Notes that a loop gets one instruction more, if it can bear it.
bool ZGPULiveRangeEvacuate::checkAntiLICM(const MachineBasicBlock &From,
                                          const MachineBasicBlock &To) {
  const MachineLoop *Loop = Loops.getLoopFor(&To);
  if (!Loop || Loop->contains(&From))
    return true;
  LoopLoad &Load = LoopLoads[Loop];
  if (!Load.NumInstrs)
    for (const MachineBasicBlock *MBB : Loop->blocks())
      Load.NumInstrs += MBB->size();
  return float(++Load.NumSunk) / Load.NumInstrs < AntiLICMRatio;
}

bool ZGPULiveRangeEvacuate::sink(MachineInstr &MI) {
  constexpr unsigned MostCopies = 4;
  TargetMap Targets;
  if (!buildTargetMBBs(MI, Targets) || Targets.size() > MostCopies)
    return false;
  // Registers that go together have their places.
  if (Targets.size() > 1 &&
      ZGPURI::getRegAllocationHint(MF, MI.getOperand(0).getReg()).first != ZGPURI::RegNone)
    return false;
  for (const auto &Target : Targets)
    if (!checkAntiLICM(*MI.getParent(), *Target.first))
      return false;
  for (const auto &[Target, Readers] : drop_begin(Targets))
    Moves.rematerialize(MI, *Target, Readers);
  Moves.sink(MI, *Targets.front().first);
  return true;
}

/// Moves as little as brings the block down to the target. Returns false if there isn't enough.
bool ZGPULiveRangeEvacuate::evacuateHotspot(unsigned Pressure) {
  if (Preamble.count(HotMBB))
    return false;
  SetVector<MachineInstr *> Instrs;
  collectInstrs(Instrs);
  int Missing = 2 * (Pressure - FPTarget);
  for (const Cluster &C : clusterize(Instrs)) {
    const unsigned NumMoves = Moves.size();
    if (all_of(C.Instrs, [&](MachineInstr *MI) { return sink(*MI); }))
      Missing -= C.Saving;
    else
      Moves.undo(NumMoves);
    if (Missing <= 0)
      return true;
  }
  return false;
}

bool runLiveRangeEvacuation(MachineFunction &MF, const MachineLoopInfo &Loops, unsigned Pressure) {
  if (!LiveRangeEvac || !getTargetFeatureFlag(ChipFlag::ZF_ENABLE_LIVE_RANGE_EVACUATION))
    return false;
  const unsigned FPTarget = chooseTarget(MF, Pressure);
  return FPTarget && ZGPULiveRangeEvacuate(MF, Loops, FPTarget).run();
}

} // namespace zgpu
