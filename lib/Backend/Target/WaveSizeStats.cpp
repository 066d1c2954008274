//===- WaveSizeStats.cpp - What a wave of a shader costs ------------------===//
//
// The time of a wave is its own ALU work plus what it waits for memory, textures and
// elementary functions. Other waves fill part of the waiting, but all waves of a
// processor queue up at the shared units.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/WaveSizeStats.h"
#include "Backend/Target/WaveModes.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

using Stats = WaveSizeStats;

WaveSizeStats addWaveSizeStats(const WaveSizeStats &First, const WaveSizeStats &Second) {
  WaveSizeStats Sum;
  for (unsigned I = 0; I < Stats::NumCounters; ++I)
    Sum.Counters[I] = First.Counters[I] + Second.Counters[I];
  Sum[Stats::HalfRateEFUs] = Sum[Stats::Unused8] = Sum[Stats::Unused18] = 0;
  Sum[Stats::BaryExtent] = std::max(First[Stats::BaryExtent], Second[Stats::BaryExtent]);
  Sum[Stats::LastEndOfInput] = int(Second[Stats::LastEndOfInput]) > 0
                                   ? Second[Stats::LastEndOfInput] + First[Stats::Instructions]
                                   : First[Stats::LastEndOfInput];
  return Sum;
}

static unsigned divide(unsigned A, unsigned B) { return B ? A / B : 0; }

namespace {

/// The units that waves share, and the cycles that one wave of single size spends there.
struct SharedUnits {
  SharedUnits(const WaveSizeStats &S) {
    const GpuCapabilities &Chip = getTargetFeatures();
    Processors = Chip.getUnsignedValue(ChipValue::ProcessorCount);
    OwnEFU = Chip.getFlag(ChipFlag::ZF_EFU_RATE_OF_ALL_UNITS);
    OwnSampler = Chip.getFlag(ChipFlag::ZF_SAMPLE_RATE_OF_ALL_UNITS);
    unsigned EFURate = divide(Chip.getUnsignedValue(ChipValue::EFURate), OwnEFU ? Processors : 1);
    SampleRate = divide(Chip.getUnsignedValue(ChipValue::SampleRate), OwnSampler ? Processors : 1);

    unsigned Fibers = Chip.getUnsignedValue(ChipValue::FibersPerWave);
    unsigned CyclesPerSample = divide(Fibers, SampleRate);
    SampleCycles = CyclesPerSample * S[Stats::Samples];
    EFUCycles = divide(S[Stats::EFUs] * Fibers + S[Stats::HalfRateEFUs] * (Fibers / 2), EFURate);
    FetchCycles = 2 * CyclesPerSample * S[Stats::InitialFetches] + 8;
  }

  /// How many other waves stand in the queue of a unit that each processor has, or all share.
  double queue(bool Own, unsigned Waves) const {
    return (Own ? 1.0 : double(Processors)) * Waves - 1;
  }

  /// The time per fiber: the wave's own time and what it loses in the queues.
  double perFiber(double OwnTime, unsigned Waves, unsigned Fibers) const {
    double EFU = EFUCycles * EFUCycles / OwnTime * queue(OwnEFU, Waves);
    double Sampler = SampleCycles * SampleCycles / OwnTime * queue(OwnSampler, Waves);
    return (OwnTime + EFU + Sampler) / (double(Fibers) * Waves);
  }

  void doubleCycles() {
    SampleCycles *= 2;
    EFUCycles *= 2;
    FetchCycles *= 2;
  }

  unsigned Processors, SampleRate;
  bool OwnEFU, OwnSampler;
  unsigned SampleCycles, EFUCycles, FetchCycles;
};

} // namespace

/// Cycles until memory answers, once for each access and each wait.
static unsigned getAnswerTime(const WaveSizeStats &S) { return S[Stats::LongSyncs] ? 50 : 100; }

static unsigned countAnswers(const WaveSizeStats &S) {
  return S[Stats::GlobalReads] + S[Stats::Samples] + S[Stats::LongSyncs];
}

static float getALUCost(const WaveSizeStats &S, unsigned Fibers) {
  const GpuCapabilities &Chip = getTargetFeatures();
  unsigned Width = Chip.getUnsignedValue(ChipValue::ALUWidth);
  unsigned CyclesPerInstruction = Fibers < Width ? 1 : divide(Fibers, Width);
  float HalfPair = Chip.getFlag(ChipFlag::ZF_PACKS_HALF_REPEATS) ? 0.5f : 1;
  return float(CyclesPerInstruction * (S[Stats::FullPairs] + S[Stats::FullSingles])) +
         HalfPair * S[Stats::HalfPairs] + S[Stats::HalfSingles];
}

/// ALU work of the other waves that can't be hidden behind the waiting time.
static double getExposedWork(double ALU, double Latency, unsigned Waves) {
  double AllWork = ALU * Waves;
  return AllWork + Latency ? ALU * (Waves - 1.0) * AllWork / (AllWork + Latency) : 0;
}

WaveSizeCost estimateWaveSizeCost(const WaveSizeStats &S, unsigned Waves, unsigned WaveMode) {
  bool Double = WaveMode == Wavesize_Double;
  SharedUnits Units(S);
  if (Double)
    Units.doubleCycles();

  unsigned Samples = S[Stats::Samples], Repeated = S[Stats::RepeatedSamples];
  bool OneTexture = Samples - Repeated == 1;
  unsigned Answers =
      countAnswers(S) * (Double && !OneTexture && Samples > Units.SampleRate ? 2 : 1);
  unsigned ShortWaits =
      Units.SampleCycles + (Double ? 20 : 10) * S[Stats::ShortSyncs] + Units.EFUCycles;
  float Latency =
      S[Stats::NopCycles] + Units.FetchCycles + 0.5 * ShortWaits + getAnswerTime(S) * Answers;

  unsigned Fibers = getWaveSize(WaveMode);
  float ALU = getALUCost(S, Fibers);
  float Exposed = getExposedWork(ALU, Latency, Waves);

  WaveSizeCost Cost;
  Cost.TimePerFiber = Units.perFiber(ALU + Latency + Exposed, Waves, Fibers);
  Cost.ALU = ALU;
  Cost.MemoryLatency = Latency;
  Cost.ALUToMemory = ALU / Latency; // the latency is never 0: fetches take 8 cycles
  Cost.RepeatedSampleShare = double(Repeated) / Samples;
  Cost.OneTexture = OneTexture;
  return Cost;
}

double estimateWaveSizeTime(const WaveSizeStats &S, unsigned Waves, unsigned WaveMode,
                            bool FrontEndSetsWaveSize) {
  bool Double = WaveMode == Wavesize_Double;
  bool PacksHalves = getTargetFeatureFlag(ChipFlag::ZF_PACKS_HALF_REPEATS);
  SharedUnits Units(S);
  double ShortWaits = 0.5 * (Units.SampleCycles + Units.EFUCycles + 10 * S[Stats::ShortSyncs]);
  unsigned Answers = countAnswers(S);
  if (Double) {
    Units.doubleCycles();
    ShortWaits *= 2;
    if (FrontEndSetsWaveSize)
      Answers *= 2;
  }
  double Latency =
      getAnswerTime(S) * Answers + ShortWaits + S[Stats::NopCycles] + Units.FetchCycles;

  unsigned Full = S[Stats::FullSingles] + 2 * S[Stats::FullPairs];
  double ALU = S[Stats::HalfPairs] * (PacksHalves ? 1 : 2) + S[Stats::HalfSingles] +
               (Full << (Double && !PacksHalves));
  double OwnTime = Latency + ALU + getExposedWork(ALU, Latency, Waves);
  return Units.perFiber(OwnTime, Waves, getWaveSize(WaveMode));
}

} // namespace zgpu
