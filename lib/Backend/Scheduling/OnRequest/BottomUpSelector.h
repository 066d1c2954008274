//===- BottomUpSelector.h - The choice from below, before allocation ------===//
//
// A unit that is chosen comes behind all that are chosen later. So a unit wins when it frees
// registers, and a texture or a load wins when others like it are ready, too: together they wait
// only once. The rules are asked in the order of the table in pick(), and the first that has an
// opinion decides. What they have in common:
//
// - Gain counts registers that become free, in halves. A unit that makes registers live has a
//   negative one.
// - A wave is lost when the largest number of live registers passes a limit of the register file.
//   Up to there registers cost nothing.
// - A stall is how many cycles too early the unit would stand where it is placed now.
//
//   BottomUpSelector.cpp    what the rules look at; registers, and latency against registers
//   BottomUpGroups.cpp      groups of textures and loads, which wait together
//   BottomUpPairs.cpp       stores, interpolations, short latencies, the address register
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_BOTTOMUPSELECTOR_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_BOTTOMUPSELECTOR_H

#include "Backend/Scheduling/OnRequest/ZGPUGraphColoring.h"
#include "Backend/Scheduling/OnRequest/ZGPUReadyQueue.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"

namespace zgpu {

class BottomUpSelector : public ZGPUListSchedulingSelector {
public:
  BottomUpSelector(ZGPUReadyQueue &Queue, ZGPUGraphColoring &Coloring)
      : ZGPUListSchedulingSelector(Queue), Coloring(Coloring) {}

private:
  /// Full registers from which on pressure counts more than anything that a group could save.
  static constexpr unsigned ManyRegs = 161, SeveralRegs = 85;

  struct Candidate {
    SchedUnit *Unit = nullptr;
    int Gain = 0;
    int GroupGain = 0;    ///< with the ready textures that read the same texture
    int OthersGain = 0;   ///< of these alone, for a texture
    unsigned Quads = 0;   ///< live registers behind it, in fours
    unsigned After = 0;   ///< the same in registers
    unsigned RegNeed = 0; ///< an estimate, if there is one
    unsigned Stall = 0;
    unsigned Score = 0;
    bool CostsWave = false;
    bool IsLongSync = false;
    bool IsAccess = false; ///< reads memory or a texture
    bool IsKill = false;
  };
  using C = const Candidate &;
  using Rule = Path (BottomUpSelector::*)(C L, C R);

  void startStep() override;
  bool pick(SchedUnit &LHS, SchedUnit &RHS) override;
  void describe(Candidate &X, SchedUnit &Unit);
  void weighLatency(Candidate &L, Candidate &R);

  // The rules, in their order.
  Path compareWaveLimit(C L, C R);
  Path compareEstimates(C L, C R);
  Path comparePeakInterpolations(C L, C R);
  Path compareFreedFirst(C L, C R);
  Path compareLadderAndGroups(C L, C R);
  Path compareStoreStalls(C L, C R);
  Path compareInterpolationPairs(C L, C R);
  Path compareShortSyncGroups(C L, C R);
  Path compareTightPressure(C L, C R);
  Path compareShortSyncPairs(C L, C R);
  Path compareAddressRegister(C L, C R);
  Path compareLadderOrder(C L, C R);
  Path compareComponents(C L, C R);
  Path compareLatency(C L, C R);
  Path compareFreedSuccessors(C L, C R);
  Path compareRest(C L, C R);

  Path compareLadderRules(C L, C R, bool &UnderPressure);
  Path compareGroups(C L, C R);
  Path compareBottomUpPressure(C L, C R);
  Path compareFreshGroup(C L, C R);
  Path compareHeldBack(C L, C R, bool &Skip);
  Path compareTexturesHeldBack(C L, C R);
  Path compareOpenGroup(C L, C R);
  Path compareGroupMember(C L, C R, int SchedUnit::*Mark, int Current);
  Path comparePressureWithPreds(C L, C R);

  bool isPressureLadderOK(int Gain) const;
  bool isLongLatencyDue(C L, C R) const;
  bool isHeld() const;
  unsigned countFreedSuccessors(const SchedUnit &Unit, bool Extended, unsigned Depth = 0) const;
  static bool hasShortSyncProducerReady(const SchedUnit &Unit);

  int toFullRegs(int Gain) const {
    return Queue.TargetMachine.getCompileOptions().HalfRegsCountHalf
               ? Gain
               : Gain / 2 + Gain % 2; // away from zero
  }
  int getSmallerGain(C L, C R) const { return std::min(toFullRegs(L.Gain), toFullRegs(R.Gain)); }
  /// Does the region have registers left for everything that is still to be defined?
  bool hasRegsForAll() const {
    return getMode().ScenarioEnabled &&
           Queue.CurFootprint + Queue.RemainingRegDefs <= Queue.MaxFootprint;
  }

  ZGPUGraphColoring &Coloring;

  // The same for all comparisons of a step.
  unsigned QuadsNow = ~0u;                      ///< the two values below are for this number
  unsigned FreeQuads = 0;                       ///< that cost no wave
  unsigned Waves = 0;                           ///< 0 when nobody asks
  bool IsFresh = false;                         ///< no group of long-latency units has been begun
  bool AboveTarget = false, AboveFloor = false; ///< there are more waves than needed
  unsigned ReadyLongSync = 0;
  unsigned MostHeld = 0; ///< long-latency units that wait for others to come

  Candidate Known[2]; ///< the last ones: the better one is compared again
  // For the current comparison.
  bool UnderPressure = false, InterpolationPending = false, PressureTieSeen = false;
};

} // namespace zgpu

#endif
