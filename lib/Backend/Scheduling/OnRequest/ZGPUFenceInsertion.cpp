/*
 * Cuts a block with UNROLL_FENCE instructions, either in valleys of its register pressure or
 * behind runs of samples. Candidate blocks get a pressure curve smoothed into steps, whose peaks
 * and valleys decide the places; without a complete pair, a block under low pressure is cut
 * evenly. Other blocks are judged by the registers that their samples define. The first way reads
 * InstrPressure and FunctionPressure, so both must be filled in before run(); an empty
 * InstrPressure means no fences there.
 */
#include "Backend/Scheduling/OnRequest/ZGPUFenceInsertion.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

/// The pressure curve is looked at in this many steps.
constexpr unsigned NumSegments = 25;
constexpr unsigned LargestFootprint = 48; // in quads
/// Results of samples in a block from which on they crowd the registers.
constexpr unsigned ManySampleRegs = 95;

void ZGPUFenceInsertion::run(MachineBasicBlock &MBB) const {
  if (isFenceCandidateBlock(MBB))
    insertFences(MBB);
  else
    insertTextureFences(MBB);
}

static unsigned countSampleRegs(const MachineInstr &MI) {
  return count_if(MI.defs(), [](const MachineOperand &Op) {
    return !ZGPURegisterInfo::isNullRegister(Op.getReg());
  });
}

static void insertFence(MachineInstr &Before) {
  const TargetInstrInfo &TII = *Before.getMF()->getSubtarget().getInstrInfo();
  BuildMI(*Before.getParent(), Before, Before.getDebugLoc(), TII.get(ZGPU::UNROLL_FENCE)).addImm(0);
}

bool ZGPUFenceInsertion::isFenceCandidateBlock(const MachineBasicBlock &MBB) {
  if (isForeignModule(MBB.getParent()->getFunction().getParent()))
    return true;
  constexpr unsigned LongBlock = 2401, NumSamples = 4, NumStores = 24;
  if (MBB.size() < LongBlock)
    return false;
  unsigned Samples = 0, Stores = 0;
  for (const MachineInstr &MI : MBB)
    if (TEXInstrInfo::isSampleInst(MI))
      ++Samples;
    else
      Stores += LDSTInstrInfo::isSTIB(MI);
  return Samples == NumSamples && Stores == NumStores;
}

// Notes each turn from rising to falling and back. A plateau counts as one point, its middle, and
// BeforeFlat remembers the direction that led to it: 1, 3, 3, 3, 2, 4 gives the pair {2, 4}. A
// last peak with no valley behind it gets valley 0, which must not be used as a place.
std::vector<ZGPUFenceInsertion::PeakAndValley>
ZGPUFenceInsertion::findPressurePeaks(ArrayRef<unsigned> Curve) {
  enum { Falls = -1, Flat = 0, Rises = 1 };
  std::vector<PeakAndValley> Pairs;
  int Direction = Rises, BeforeFlat = Rises;
  unsigned Peak = 0, FlatStart = 0;
  // A curve that falls from the start has its peak at 0, which Peak alone can't tell from having
  // none.
  bool PeakSeen = false;
  for (unsigned Point = 0; Point + 1 < Curve.size(); ++Point) {
    const unsigned Here = Curve[Point], Next = Curve[Point + 1];
    const unsigned Middle = FlatStart + (Point - FlatStart) / 2;
    if (Here == Next) {
      if (Direction != Flat) {
        FlatStart = Point;
        BeforeFlat = Direction;
      }
      Direction = Flat;
      continue;
    }
    const bool WasFlat = Direction == Flat;
    const int Before = WasFlat ? BeforeFlat : Direction;
    if (Here > Next && Before == Rises) {
      Peak = WasFlat ? Middle : Point;
      PeakSeen = true;
    } else if (Here < Next && Before == Falls && PeakSeen) {
      Pairs.push_back({Peak, WasFlat ? Middle : Point});
      Peak = 0;
    }
    Direction = Here > Next ? Falls : Rises;
  }
  if (Peak)
    Pairs.push_back({Peak, 0});
  return Pairs;
}

/// The footprint at which the number of waves changes, going up or down from First; 0 without one.
static unsigned findWaveLimit(const ZGPUTargetMachine &TM, unsigned First, int Step) {
  if (!First || First >= LargestFootprint)
    return 0;
  auto GetWaves = [&](unsigned Quads) {
    return std::pair(getNumWaves(Quads, 1), getNumWaves(Quads, 2));
  };
  for (unsigned Quads = First + Step; Quads && Quads != LargestFootprint; Quads += Step)
    if (GetWaves(Quads) != GetWaves(Quads - Step))
      return Quads;
  return 0;
}

/// The first valleys behind the given points.
static std::vector<unsigned> findValleysBehind(ArrayRef<ZGPUFenceInsertion::PeakAndValley> Pairs,
                                               std::initializer_list<unsigned> Points) {
  std::vector<unsigned> Valleys;
  // Each valley must lie beyond the last one taken, so none serves two points and the result
  // ascends, as insertFences() needs.
  for (unsigned Point : Points)
    for (auto [Peak, Valley] : Pairs)
      if (Valley > Point && (Valleys.empty() || Valley > Valleys.back())) {
        Valleys.push_back(Valley);
        break;
      }
  return Valleys;
}

std::vector<unsigned> ZGPUFenceInsertion::choosePlaces(const ZGPUTargetMachine &TM,
                                                       ArrayRef<unsigned> Pressure) const {
  // Size must be at least NumSegments, or Segment would be 0 and divide below; insertFences()
  // checks that. Averages are repeated across their segment so that an index into Curve also fits
  // Pressure. A remainder is left out: of 2010 instructions, 25 segments of 80 cover 2000.
  const unsigned Size = Pressure.size(), Segment = Size / NumSegments;
  std::vector<unsigned> Curve;
  for (unsigned Number = 0; Number != NumSegments; ++Number) {
    ArrayRef<unsigned> Part = Pressure.slice(Number * Segment, Segment);
    Curve.insert(Curve.end(), Segment, std::accumulate(Part.begin(), Part.end(), 0u) / Segment);
  }
  const std::vector<PeakAndValley> Pairs = findPressurePeaks(Curve);
  const ArrayRef<PeakAndValley> Complete =
      makeArrayRef(Pairs).drop_back(!Pairs.empty() && !Pairs.back().second);
  if (Complete.empty())
    return getEvenPlaces(Size);

  auto IsPeriodic = [&] {
    return all_of(Pairs, [&](PeakAndValley Pair) {
      return Curve[Pair.first] == Curve[Pairs[0].first] &&
             (!Pair.second || Curve[Pair.second] == Curve[Pairs[0].second]);
    });
  };
  auto IsRising = [&] {
    for (unsigned Number = 1; Number < Pairs.size(); ++Number)
      if (Curve[Pairs[Number - 1].first] >= Curve[Pairs[Number].first] + 2 ||
          (Number < Complete.size() &&
           Curve[Complete[Number - 1].second] >= Curve[Complete[Number].second] + 2))
        return false;
    return Curve.back() + FunctionPressure / 10 > Curve[Complete.back().second] &&
           Curve[0] < Curve[Complete[0].second];
  };
  if (Complete.size() > 1 && IsPeriodic())
    return findValleysBehind(Complete, {Size / 3, 2 * Size / 3});
  if (Complete.size() > 1 && IsRising()) {
    std::vector<unsigned> Places = findValleysBehind(Complete, {Size / 2, 3 * Size / 4});
    if (Places.size() == 1 && Places[0] != Complete.back().second)
      Places.push_back(Complete.back().second);
    return Places;
  }

  std::vector<unsigned> Places;
  const unsigned Footprint = (FunctionPressure + 3) / 4;
  if (unsigned Above = findWaveLimit(TM, Footprint, 1)) {
    // Two peaks that one schedule could lay on top of each other would cost a wave.
    const int Limit = 4 * (Above - 1);
    // Above is the first footprint with other wave counts, so Above - 1 quads still fit. If it
    // were 14, the limit would be 52 registers: peaks of 30 and 34 around a valley of 8 make 56
    // and get a fence.
    for (unsigned Number = 0; Number + 1 < Pairs.size(); ++Number) {
      auto [Peak, Valley] = Pairs[Number];
      if (int(Pressure[Pairs[Number + 1].first] + Pressure[Peak] - Pressure[Valley]) > Limit)
        Places.push_back(Valley);
    }
    return Places;
  }
  // With no change above, valleys must lie well below the next change downwards: 20 quads are 80
  // registers, and 93 percent of that is 74. Without such a change Low is 0, and only valleys
  // averaging 0 remain.
  const unsigned Low = 4 * findWaveLimit(TM, Footprint, -1) * 93 / 100;
  for (auto [Peak, Valley] : Complete)
    if (Curve[Valley] <= Low)
      Places.push_back(Valley);
  return Places;
}

/// A curve without shape: where few registers are alive anyway, the block is cut evenly.
std::vector<unsigned> ZGPUFenceInsertion::getEvenPlaces(unsigned Size) const {
  constexpr unsigned LowPressure = 10, Distance = 200;
  std::vector<unsigned> Places;
  const unsigned NumPlaces =
      FunctionPressure && FunctionPressure <= LowPressure ? Size / Distance : 0;
  // A block of 1000 instructions gets five places: 166, 333, 500, 666 and 833.
  for (unsigned Number = 1; Number <= NumPlaces; ++Number)
    Places.push_back(uint64_t(Size) * Number / (NumPlaces + 1));
  return Places;
}

void ZGPUFenceInsertion::insertFences(MachineBasicBlock &MBB) const {
  constexpr unsigned LongBlock = 2000;
  if (MBB.size() < NumSegments || InstrPressure.empty())
    return;
  std::vector<unsigned> Pressure;
  unsigned SampleRegs = 0;
  for (const MachineInstr &MI : MBB) {
    Pressure.push_back(InstrPressure.lookup(&MI));
    if (TEXInstrInfo::isSampleInst(MI))
      SampleRegs += countSampleRegs(MI);
  }
  if (SampleRegs < ManySampleRegs && Pressure.size() < LongBlock)
    return;

  std::vector<unsigned> Places = choosePlaces(getTargetMachine(*MBB.getParent()), Pressure);
  auto Next = Places.begin();
  unsigned Place = 0;
  for (MachineInstr &MI : MBB) {
    if (Next == Places.end())
      return;
    // The fence goes behind the valley: for place 100, before index 101 or the first instruction
    // after it that isn't a pseudo. New fences land in front of MI, so they don't disturb the
    // count.
    if (Place++ <= *Next || ZGPUInstrInfo::isPseudoInstruction(MI))
      continue;
    insertFence(MI);
    while (Next != Places.end() && *Next < Place)
      ++Next;
  }
}

void ZGPUFenceInsertion::insertTextureFences(MachineBasicBlock &MBB) {
  constexpr unsigned RegsOfRun = 25, LongGap = 13, FewSamples = 3;
  SmallVector<MachineInstr *, 8> LastOfRuns;
  MachineInstr *Last = nullptr;
  unsigned SampleRegs = 0, Gap = 0; // instructions since the last sample
  unsigned RunRegs = 0, RunSamples = 0;
  for (MachineInstr &MI : MBB) {
    // Before the first sample Gap stays 0, which keeps a null Last out of LastOfRuns. A sample
    // that ends a gap is itself counted, so 12 instructions in between reach LongGap.
    Gap += Last && ZGPUInstrInfo::getInstrClass(MI) != ZGPU::ZIC_MOV;
    if (!TEXInstrInfo::isSampleInst(MI))
      continue;
    const unsigned Regs = countSampleRegs(MI);
    SampleRegs += Regs;
    RunRegs += Regs;
    ++RunSamples;
    // The sample behind the gap helps to reach the limit but isn't counted in the new run: six
    // samples of 4 registers make 24, a seventh makes 28, and the fence goes behind the sixth.
    if (RunRegs >= RegsOfRun && Gap >= LongGap) {
      LastOfRuns.push_back(Last);
      RunRegs = RunSamples = 0;
    }
    Gap = 0;
    Last = &MI;
  }
  if (SampleRegs < ManySampleRegs)
    return;
  // The last cut is dropped when too few samples follow the one that caused it.
  if (!LastOfRuns.empty() && RunSamples < FewSamples)
    LastOfRuns.pop_back();
  for (MachineInstr *Sample : LastOfRuns) {
    MachineInstr *Behind = Sample->getNextNode();
    while (Behind && ZGPUInstrInfo::isPseudoInstruction(*Behind))
      Behind = Behind->getNextNode();
    if (Behind)
      insertFence(*Behind);
  }
}

} // namespace zgpu
