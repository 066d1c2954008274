//===- ZGPUMIRInterface.cpp - Questions about machine code in SSA form ----===//

#include "Backend/Machine/ZGPUMIRInterface.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace zgpu;

namespace {

enum RegKind : uint8_t { Full, Half, Predicate, Untracked };
constexpr unsigned NumKinds = Untracked;

/// A set that knows its size.
class CountedSet {
public:
  void set(unsigned Index) { Count += Regs.test_and_set(Index); }
  /// Returns whether the register was in the set.
  bool reset(unsigned Index) {
    if (!Regs.test(Index))
      return false;
    Regs.reset(Index);
    --Count;
    return true;
  }
  bool test(unsigned Index) const { return Regs.test(Index); }
  void add(const CountedSet &Other) {
    if ((Regs |= Other.Regs))
      Count = Regs.count();
  }
  unsigned size() const { return Count; }
  const LiveRegSet &regs() const { return Regs; }

private:
  LiveRegSet Regs;
  unsigned Count = 0;
};

/// The registers alive at a point, by kind.
struct LiveSets {
  CountedSet Kinds[NumKinds];

  unsigned getPressure() const {
    return ZGPUMIRInterface::getPressure(Kinds[Full].size(), Kinds[Half].size());
  }
};

/// The sets at the highest point of a block. Copying them at each new height would take time
/// that grows with the square of the block, so the changes since the last one are kept.
class PeakSets {
public:
  PeakSets(const LiveSets &LiveOut)
      : Sets{LiveOut.Kinds[Full].regs(), LiveOut.Kinds[Half].regs()} {}
  void noteChange(RegKind Kind, unsigned Index) {
    if (Kind != Predicate)
      Changes.push_back({Kind, Index});
  }
  void moveHere() {
    for (auto [Kind, Index] : Changes)
      if (!Sets[Kind].test_and_set(Index))
        Sets[Kind].reset(Index);
    Changes.clear();
  }
  LiveRegSet Sets[2];

private:
  SmallVector<std::pair<RegKind, unsigned>, 32> Changes;
};

/// One pass over a function, from its last block to the first.
class LivenessWalk {
public:
  LivenessWalk(MachineFunction &MF, bool TracksPredicates) : MF(MF) {
    MF.RenumberBlocks();
    States.resize(MF.getNumBlockIDs());
    const MachineRegisterInfo &MRI = MF.getRegInfo();
    for (unsigned I = 0, E = MRI.getNumVirtRegs(); I != E; ++I)
      KindOf.push_back(
          classify(MRI.getRegClassOrNull(Register::index2VirtReg(I)), TracksPredicates));
    // What a PHI reads is alive at the end of the block that it comes from.
    for (MachineBasicBlock &MBB : MF)
      for (const MachineInstr &PHI : MBB.phis())
        for (unsigned I = 1, E = PHI.getNumOperands(); I < E; I += 2)
          if (Register Reg = PHI.getOperand(I).getReg(); Reg.isVirtual())
            if (unsigned Index = Register::virtReg2Index(Reg); KindOf[Index] != Untracked)
              States[PHI.getOperand(I + 1).getMBB()->getNumber()].Kinds[KindOf[Index]].set(Index);
  }

  /// Calls BeforeInstr(MI, Live) before and AfterInstr(MI, Summary, Pressure) behind the step over
  /// each instruction. Returns the highest pressure.
  template <typename BeforeFn, typename AfterFn>
  unsigned run(LivenessMap &Blocks, BeforeFn BeforeInstr, AfterFn AfterInstr) {
    Blocks.clear();
    unsigned MaxPressure = 0;
    for (MachineBasicBlock *MBB : post_order(&MF)) {
      LiveSets &Live = enterFromBelow(*MBB);
      LivenessSummary &Summary = Blocks[MBB->getNumber()];
      Summary.LiveOutFull = Live.Kinds[Full].regs();
      Summary.LiveOutHalf = Live.Kinds[Half].regs();
      Summary.PeakPredicates = Live.Kinds[Predicate].size();

      PeakSets Peak(Live);
      unsigned PeakPressure = 0;
      for (const MachineInstr &MI : reverse(*MBB)) {
        BeforeInstr(MI, Live);
        stepOver(MI, Live, [&](RegKind Kind, unsigned Index) { Peak.noteChange(Kind, Index); });
        Summary.PeakPredicates = std::max(Summary.PeakPredicates, Live.Kinds[Predicate].size());
        unsigned Pressure = Live.getPressure();
        if (Pressure >= PeakPressure) {
          PeakPressure = Pressure;
          Peak.moveHere();
        }
        AfterInstr(MI, Summary, Pressure);
      }
      Summary.PeakFull = std::move(Peak.Sets[Full]);
      Summary.PeakHalf = std::move(Peak.Sets[Half]);
      MaxPressure = std::max(MaxPressure, PeakPressure);
    }
    return MaxPressure;
  }

  /// The highest pressure of each block.
  std::vector<unsigned> measure() {
    std::vector<unsigned> Highest(States.size());
    for (MachineBasicBlock *MBB : post_order(&MF)) {
      LiveSets &Live = enterFromBelow(*MBB);
      unsigned &Peak = Highest[MBB->getNumber()];
      if (MBB->empty())
        Peak = Live.getPressure();
      for (const MachineInstr &MI : reverse(*MBB)) {
        stepOver(MI, Live, [](RegKind, unsigned) {});
        Peak = std::max(Peak, Live.getPressure());
      }
    }
    return Highest;
  }

private:
  /// What is alive at the end of a block.
  LiveSets &enterFromBelow(const MachineBasicBlock &MBB) {
    LiveSets &Live = States[MBB.getNumber()];
    for (const MachineBasicBlock *Succ : MBB.successors())
      if (Succ != &MBB)
        for (unsigned Kind = 0; Kind != NumKinds; ++Kind)
          Live.Kinds[Kind].add(States[Succ->getNumber()].Kinds[Kind]);
    return Live;
  }

  static RegKind classify(const TargetRegisterClass *RC, bool TracksPredicates) {
    if (!RC || ZGPURegisterInfo::isConstRegisterClass(RC))
      return Untracked;
    if (ZGPURegisterInfo::isFullPrecisionRegisterClass(RC))
      return Full;
    return TracksPredicates && ZGPURegisterInfo::isPredRegisterClass(RC) ? Predicate : Half;
  }

  /// Goes from below MI to above it.
  template <typename Function>
  void stepOver(const MachineInstr &MI, LiveSets &Live, Function NoteChange) {
    if (MI.isDebugInstr())
      return;
    for (const MachineOperand &Op : MI.operands()) {
      if (!Op.isReg() || !Op.getReg().isVirtual())
        continue;
      unsigned Index = Register::virtReg2Index(Op.getReg());
      RegKind Kind = KindOf[Index];
      if (Kind == Untracked)
        continue;
      if (Op.isDef()) {
        if (Live.Kinds[Kind].reset(Index))
          NoteChange(Kind, Index);
      } else if (!MI.isPHI() && !Live.Kinds[Kind].test(Index)) {
        Live.Kinds[Kind].set(Index);
        NoteChange(Kind, Index);
      }
    }
  }

  MachineFunction &MF;
  std::vector<RegKind> KindOf; ///< by the register's index
  /// By the block's number: what PHIs read at its end, then what is alive where the walk is,
  /// and behind the walk what is alive at its top.
  std::vector<LiveSets> States;
};

} // namespace

//===----------------------------------------------------------------------===//
// Control flow
//===----------------------------------------------------------------------===//

MachineBasicBlock *ZGPUMIRInterface::getOtherSuccessor(const MachineBasicBlock *MBB,
                                                       const MachineBasicBlock *Predecessor) {
  assert(MBB && "Unexpected nullptr!");
  assert(Predecessor && "Unexpected nullptr!");
  auto Succ = Predecessor->succ_begin();
  return *Succ == MBB ? *std::next(Succ) : *Succ;
}

bool ZGPUMIRInterface::isTwoWayBranchInSameLoop(const MachineBasicBlock *MBB,
                                                const MachineBasicBlock *Predecessor,
                                                const MachineBasicBlock *Join,
                                                const MachineLoopInfo *MLI) {
  assert(MBB && "Unexpected nullptr!");
  assert(Predecessor && "Unexpected nullptr!");
  if (Predecessor->succ_size() != 2 || !MLI)
    return false;
  if (MLI->empty())
    return true;
  const MachineLoop *Loop = MLI->getLoopFor(Predecessor);
  return Loop == MLI->getLoopFor(MBB) && Loop == MLI->getLoopFor(Join) &&
         Loop == MLI->getLoopFor(getOtherSuccessor(MBB, Predecessor));
}

MachineBasicBlock *ZGPUMIRInterface::getFallThroughSuccessor(const MachineBasicBlock *MBB) {
  if (!MBB->empty() && MBB->back().getOpcode() == ZGPU::JUMP)
    return nullptr;
  auto Next = std::next(MBB->getIterator());
  if (Next == MBB->getParent()->end() || !MBB->isSuccessor(&*Next))
    return nullptr;
  return const_cast<MachineBasicBlock *>(&*Next);
}

//===----------------------------------------------------------------------===//
// Liveness
//===----------------------------------------------------------------------===//

void ZGPUMIRInterface::computeLiveness(MachineFunction &MF, LivenessMap &Blocks,
                                       unsigned &MaxPressure, const MarkerSet *Markers,
                                       MarkerLiveVars *MarkerLists, bool TracksPredicates) {
  assert((!Markers || MarkerLists) && "MarkerLiveVarsMap");
  auto RecordMarker = [&](const MachineInstr &MI, const LiveSets &Live) {
    if (!Markers || !Markers->count(&MI))
      return;
    auto [List, IsNew] = MarkerLists->try_emplace(&MI);
    assert(IsNew && "MarkerLiveVarsMap->find(Marker) == MarkerLiveVarsMap->end()");
    for (RegKind Kind : {Full, Half})
      for (unsigned Index : Live.Kinds[Kind].regs())
        List->second.push_back(Register::index2VirtReg(Index));
  };
  MaxPressure =
      LivenessWalk(MF, TracksPredicates)
          .run(Blocks, RecordMarker, [](const MachineInstr &, LivenessSummary &, unsigned) {});
}

unsigned ZGPUMIRInterface::computeRegPressure(MachineFunction &MF,
                                              DenseMap<const MachineInstr *, unsigned> &Pressures,
                                              LivenessMap &Blocks) {
  auto Record = [&](const MachineInstr &MI, LivenessSummary &Summary, unsigned Pressure) {
    Pressures[&MI] = Pressure;
    Summary.PeakPressure = std::max(Summary.PeakPressure, Pressure);
  };
  return LivenessWalk(MF, /*TracksPredicates=*/false)
      .run(
          Blocks, [](const MachineInstr &, const LiveSets &) {}, Record);
}

std::vector<unsigned> ZGPUMIRInterface::computeBlockPressures(MachineFunction &MF) {
  return LivenessWalk(MF, /*TracksPredicates=*/false).measure();
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

bool zgpu::isCmpMI(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
#define INTEGER_COMPARISONS(NAME)                                                                  \
  case ZGPU::NAME##16ir:                                                                           \
  case ZGPU::NAME##16ri:                                                                           \
  case ZGPU::NAME##16rr:                                                                           \
  case ZGPU::NAME##32ir:                                                                           \
  case ZGPU::NAME##32ri:                                                                           \
  case ZGPU::NAME##32rr:
    INTEGER_COMPARISONS(ICMP)
    INTEGER_COMPARISONS(ICMPv)
    INTEGER_COMPARISONS(UCMP)
    INTEGER_COMPARISONS(UCMPv)
#undef INTEGER_COMPARISONS
  case ZGPU::FCMP16ri:
  case ZGPU::FCMP16rr:
  case ZGPU::FCMP32ri:
  case ZGPU::FCMP32rr:
    return true;
  }
  return false;
}
