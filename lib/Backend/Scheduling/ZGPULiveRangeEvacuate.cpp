//===- ZGPULiveRangeEvacuate.cpp - Live ranges make room ------------------===//
//
//   x = a * 2                  ...
//   ... (65 registers)   =>    ... (64 registers: one wave more)
//   store x + a                x = a * 2
//                              store x + a
//
// The function's busiest block is its hotspot. What can be computed above it so that fewer values
// wait, is (UpwardMotion). Otherwise values that live through it without being read there are
// computed below it, where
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
#include "Backend/Scheduling/EvacuationHotspot.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/Speculation.h"
#include "Backend/Scheduling/UpwardMotion.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> LiveRangeEvac("live-range-evac", cl::desc("run live range evac"),
                                   cl::init(true), cl::Hidden);
static cl::opt<bool>
    DownwardOnly("downward-code-motion-only",
                 cl::desc("Skip upward code motion and do only downward code motion"),
                 cl::init(false), cl::Hidden);
static cl::opt<bool>
    UpwardOnly("upward-code-motion-only",
               cl::desc("Skip downward code motion if upward code motion was successful"),
               cl::init(false), cl::Hidden);
static cl::opt<bool>
    NoCrossLoopCodeMotion("no-cross-loop-code-motion",
                          cl::desc("Allow downward code motion to cross loop boundary"),
                          cl::init(false), cl::Hidden);
static cl::opt<bool> NoEFUMotion("no-efu-motion",
                                 cl::desc("Do not include EFU instr for code motion"),
                                 cl::init(true), cl::Hidden);
static cl::opt<bool> NoBaryMotion("no-bary-code-motion",
                                  cl::desc("Do not include interpolation instr for code motion"),
                                  cl::init(false), cl::Hidden);
static cl::opt<unsigned> ClusterCount("cluster-count", cl::desc("number of clusters to hoist"),
                                      cl::init(77), cl::Hidden);
static cl::opt<unsigned>
    EvacuateBy("live-range-evac-by",
               cl::desc("evacuate up to so many registers, whether that wins a wave or not"),
               cl::init(0), cl::Hidden);

/// The registers that the function should do with, or 0 when it is well as it is.
static unsigned chooseTarget(const MachineFunction &MF, const MachineLoopInfo &Loops,
                             unsigned Pressure) {
  if (EvacuateBy)
    return Pressure > EvacuateBy ? Pressure - EvacuateBy : 1;
  constexpr unsigned MostEvacuated = 20, FewEnough = 29;
  const unsigned Waves = getUsefulWaves(MF, Loops, Pressure);
  for (unsigned Target = Pressure; Target > FewEnough && Target + MostEvacuated > Pressure;)
    if (getUsefulWaves(MF, Loops, --Target) > Waves)
      return Target;
  return 0;
}

namespace {

class ZGPULiveRangeEvacuate {
public:
  ZGPULiveRangeEvacuate(MachineFunction &MF, const MachineLoopInfo &Loops, unsigned FPTarget)
      : MF(MF), MRI(MF.getRegInfo()), FPTarget(FPTarget), Moves(MF, Loops),
        Hotspot(MF, Loops, Moves) {}
  bool run();

private:
  bool evacuateHotspot(int Missing);
  bool moveClusters(ArrayRef<EvacuationCluster> Clusters, int Missing,
                    function_ref<bool(const EvacuationCluster &)> Move);

  bool isLive(Register Reg) const { return Hotspot.isLive(Reg); }
  bool canMove(const MachineInstr &MI) const;
  bool isInForeignLoop(const MachineOperand &Use) const;
  unsigned countReadersAbove(Register Reg) const;
  unsigned countNewValues(const MachineInstr &MI) const;
  void collectInstrs(SetVector<MachineInstr *> &Instrs) const;
  std::vector<EvacuationCluster> clusterize(const SetVector<MachineInstr *> &Instrs) const;

  using TargetMap = MapVector<MachineBasicBlock *, SmallVector<MachineOperand *, 4>>;
  MachineBasicBlock *findTargetMBB(ArrayRef<MachineOperand *> Uses, const MachineBasicBlock &From);
  bool buildTargetMBBs(const MachineInstr &MI, TargetMap &Targets);
  bool sink(MachineInstr &MI);

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const unsigned FPTarget;
  EvacuationMoves Moves;
  EvacuationHotspot Hotspot;
  bool HasRisen = false;
};

} // namespace

bool ZGPULiveRangeEvacuate::run() {
  constexpr unsigned MostRounds = 8;
  constexpr unsigned Gaps = 2; // that the allocator leaves
  const unsigned Aim = std::max(FPTarget, Gaps + 1) - Gaps;
  unsigned Pressure = Hotspot.find(Aim);
  if (Pressure <= FPTarget)
    return false;
  for (unsigned Round = 0; Pressure > Aim && Round != MostRounds; ++Round) {
    if (!evacuateHotspot(2 * (Pressure - Aim)))
      break;
    Pressure = Hotspot.find(Aim);
  }
  if (Pressure > FPTarget && !EvacuateBy)
    Moves.undo(0);
  const bool Changed = Moves.size();
  Moves.commit();
  return Changed;
}

/// Moves as little as saves so many half registers, or as much as there is. Returns false if there
/// is nothing.
bool ZGPULiveRangeEvacuate::evacuateHotspot(int Missing) {
  if (Hotspot.isInPreamble(Hotspot.getMBB()))
    return false;
  if (!DownwardOnly) {
    UpwardMotion Upward(Hotspot, Moves);
    if (moveClusters(Upward.clusterize(), Missing,
                     [&](const EvacuationCluster &C) { return Upward.raise(C); }))
      return HasRisen = true;
  }
  if (UpwardOnly && HasRisen)
    return false;
  SetVector<MachineInstr *> Instrs;
  collectInstrs(Instrs);
  return moveClusters(clusterize(Instrs), Missing, [&](const EvacuationCluster &C) {
    return all_of(C.Instrs, [&](MachineInstr *MI) { return sink(*MI); });
  });
}

bool ZGPULiveRangeEvacuate::moveClusters(ArrayRef<EvacuationCluster> Clusters, int Missing,
                                         function_ref<bool(const EvacuationCluster &)> Move) {
  const unsigned NumMovesBefore = Moves.size();
  unsigned NumMoved = 0;
  for (const EvacuationCluster &C : Clusters) {
    if (Missing <= 0)
      break;
    const unsigned NumMoves = Moves.size();
    if (!Move(C)) {
      Moves.undo(NumMoves);
      continue;
    }
    Missing -= C.Saving;
    if (++NumMoved >= ClusterCount)
      break;
  }
  return Moves.size() != NumMovesBefore;
}

//===----------------------------------------------------------------------===//
// What can move
//===----------------------------------------------------------------------===//

/// Is this arithmetic above the hotspot that can as well be done below it?
bool ZGPULiveRangeEvacuate::canMove(const MachineInstr &MI) const {
  if (!Hotspot.isAbove(MI) || Moves.hasMoved(MI) || MI.isBundled() || MI.getNumDefs() != 1 ||
      !isSpeculatable(MI, MRI, !NoEFUMotion) || isInitialOrSymbolMove(MI) ||
      !Hotspot.isGPR(MI.getOperand(0).getReg()) ||
      (NoBaryMotion && ZGPUInstrInfo::isInterpolationInstr(MI)))
    return false;
  // Predicates and uniform registers are few, they can't wait.
  return all_of(MI.uses(), [&](const MachineOperand &Op) {
    return !Op.isReg() || !Op.getReg().isVirtual() || Hotspot.isGPR(Op.getReg()) ||
           ZGPURegisterInfo::isConstRegisterClass(MRI.getRegClass(Op.getReg()));
  });
}

/// Is the reader outside loops that the hotspot is in, or deep in others?
bool ZGPULiveRangeEvacuate::isInForeignLoop(const MachineOperand &Use) const {
  const MachineLoop *HotspotL = Hotspot.Loops.getLoopFor(&Hotspot.getMBB());
  const MachineLoop *Loop = Hotspot.Loops.getLoopFor(Hotspot.getUseMBB(Use));
  return HotspotL && Loop != HotspotL && (!Loop || Loop->getParentLoop() != HotspotL);
}

unsigned ZGPULiveRangeEvacuate::countReadersAbove(Register Reg) const {
  constexpr unsigned Never = 1u << 31;
  unsigned Count = 0;
  for (const MachineOperand &Use : MRI.use_nodbg_operands(Reg)) {
    if (ZGPUInstrInfo::isExtendRegUseInstruction(*Use.getParent()))
      return Never; // the register is reached by an address, too
    if (NoCrossLoopCodeMotion && isInForeignLoop(Use))
      return Never;
    Count += !Hotspot.isBelow(Use);
  }
  return Count;
}

/// How many values would have to live through the hotspot for MI to be below it?
unsigned ZGPULiveRangeEvacuate::countNewValues(const MachineInstr &MI) const {
  return count_if(MI.uses(), [&](const MachineOperand &Op) {
    return Op.isReg() && Hotspot.isGPR(Op.getReg()) && !isLive(Op.getReg());
  });
}

/// Finds the instructions that nobody needs above the hotspot; readers come before what they read.
void ZGPULiveRangeEvacuate::collectInstrs(SetVector<MachineInstr *> &Instrs) const {
  DenseMap<Register, unsigned> ReadersAbove;
  for (unsigned Index : Hotspot.getLive()) {
    const Register Reg = Register::index2VirtReg(Index);
    MachineInstr *Def = MRI.getVRegDef(Reg);
    if (Def && canMove(*Def) && !(ReadersAbove[Reg] = countReadersAbove(Reg)))
      Instrs.insert(Def);
  }
  for (unsigned I = 0; I != Instrs.size(); ++I)
    for (const MachineOperand &Op : Instrs[I]->uses()) {
      if (!Op.isReg() || !Hotspot.isGPR(Op.getReg()))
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

std::vector<EvacuationCluster>
ZGPULiveRangeEvacuate::clusterize(const SetVector<MachineInstr *> &Instrs) const {
  EquivalenceClasses<unsigned> Related; // registers
  SmallSetVector<Register, 16> Lengthened;
  for (MachineInstr *MI : Instrs) {
    const Register Result = MI->getOperand(0).getReg();
    Related.insert(Result);
    for (const MachineOperand &Op : MI->uses()) {
      if (!Op.isReg() || !Hotspot.isGPR(Op.getReg()))
        continue;
      const bool IsMoved = Instrs.count(MRI.getVRegDef(Op.getReg()));
      if (!IsMoved && isLive(Op.getReg()))
        continue;
      Related.unionSets(Result, Op.getReg());
      if (!IsMoved)
        Lengthened.insert(Op.getReg());
    }
  }
  MapVector<unsigned, EvacuationCluster> Clusters;
  for (MachineInstr *MI : Instrs) {
    const Register Result = MI->getOperand(0).getReg();
    EvacuationCluster &C = Clusters[Related.getLeaderValue(Result)];
    C.Instrs.push_back(MI);
    C.Saving += isLive(Result) ? Hotspot.getWeight(Result) : 0;
  }
  for (Register Reg : Lengthened)
    Clusters[Related.getLeaderValue(Reg)].Saving -= Hotspot.getWeight(Reg);
  return takeWorthwhile(std::move(Clusters));
}

//===----------------------------------------------------------------------===//
// Where it moves
//===----------------------------------------------------------------------===//

/// A block below the hotspot from which all these readers are reached, or null.
MachineBasicBlock *ZGPULiveRangeEvacuate::findTargetMBB(ArrayRef<MachineOperand *> Uses,
                                                        const MachineBasicBlock &From) {
  MachineBasicBlock *Target = Hotspot.getUseMBB(*Uses.front());
  for (const MachineOperand *Use : Uses.drop_front())
    Target = Hotspot.DomTree.findNearestCommonDominator(Target, Hotspot.getUseMBB(*Use));
  if (!Target || !Hotspot.isTarget(*Target))
    return nullptr;
  // Better before a loop than in it.
  for (const MachineLoop *Loop = Hotspot.Loops.getLoopFor(Target); Loop && !Loop->contains(&From);
       Loop = Hotspot.Loops.getLoopFor(Target)) {
    auto *Above = Hotspot.DomTree.getNode(Loop->getHeader())->getIDom();
    if (!Above || !Hotspot.isTarget(*Above->getBlock()))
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
    ByLoop[Hotspot.Loops.getLoopFor(Hotspot.getUseMBB(*Use))].push_back(Use);
  for (auto &[Loop, LoopUses] : ByLoop) {
    if (MachineBasicBlock *Target = findTargetMBB(LoopUses, *MI.getParent())) {
      Targets[Target].append(LoopUses.begin(), LoopUses.end());
      continue;
    }
    for (MachineOperand *Use : LoopUses) {
      if (!Hotspot.isTarget(*Hotspot.getUseMBB(*Use)))
        return false;
      Targets[Hotspot.getUseMBB(*Use)].push_back(Use);
    }
  }
  return true;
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
    if (!Moves.checkAntiLICM(*MI.getParent(), *Target.first))
      return false;
  for (const auto &[Target, Readers] : drop_begin(Targets))
    Moves.rematerialize(MI, *Target, Readers);
  Moves.sink(MI, *Targets.front().first);
  return true;
}

bool runLiveRangeEvacuation(MachineFunction &MF, const MachineLoopInfo &Loops, unsigned Pressure) {
  if (!LiveRangeEvac || !getTargetFeatureFlag(ChipFlag::ZF_ENABLE_LIVE_RANGE_EVACUATION))
    return false;
  const unsigned FPTarget = chooseTarget(MF, Loops, Pressure);
  return FPTarget && ZGPULiveRangeEvacuate(MF, Loops, FPTarget).run();
}

} // namespace zgpu
