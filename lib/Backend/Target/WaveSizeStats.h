//===- WaveSizeStats.h - What a wave of a shader costs --------------------===//
//
// Fragment and compute shaders run in waves of single or double size. A pass
// counts the instructions that matter for the choice, per block, loop and
// function; the cost model turns the counts into an estimated time per fiber.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_WAVESIZESTATS_H
#define ZGPU_BACKEND_TARGET_WAVESIZESTATS_H

#include <array>
#include <cstdint>

namespace llvm::ZGPU {
/// A double wave has twice the fibers, and each fiber half the registers.
enum WaveSizeMode : unsigned { Wavesize_Unknown = 0, Wavesize_Single = 1, Wavesize_Double = 2 };
} // namespace llvm::ZGPU

namespace zgpu {

using llvm::ZGPU::Wavesize_Double;
using llvm::ZGPU::Wavesize_Single;
using llvm::ZGPU::Wavesize_Unknown;

struct WaveSizeStats {
  enum Counter : unsigned {
    FullSingles, ///< full-precision ALU executions that found no partner to pair with
    HalfSingles, ///< the same in half precision, and half-precision elementary functions
    HalfPairs,
    FullPairs,
    EFUs,         ///< elementary functions
    HalfRateEFUs, ///< never counted
    Samples,
    RepeatedSamples, ///< from the same texture as the sample before
    Unused8,
    InitialFetches,
    GlobalReads,
    LongSyncs,
    ShortSyncs,
    NopCycles,
    BaryExtent, ///< the highest repeat count plus immediate of an interpolation
    Branches,
    Instructions,
    LastEndOfInput, ///< position of the last instruction that ends the input, -1 when there is none
    Unused18,
    NumCounters
  };

  std::array<uint32_t, NumCounters> Counters = {};

  WaveSizeStats() { Counters[LastEndOfInput] = ~0u; }
  uint32_t &operator[](Counter C) { return Counters[C]; }
  uint32_t operator[](Counter C) const { return Counters[C]; }
};

/// The counts of First and then Second.
WaveSizeStats addWaveSizeStats(const WaveSizeStats &First, const WaveSizeStats &Second);

/// What the cost model says about one wave size.
struct WaveSizeCost {
  float TimePerFiber;
  float ALU;
  float MemoryLatency;
  float ALUToMemory;
  float RepeatedSampleShare; ///< not a number without samples
  bool OneTexture;
};

/// The cost with Waves waves in flight. WaveMode is a WaveSizeMode.
WaveSizeCost estimateWaveSizeCost(const WaveSizeStats &Stats, unsigned Waves, unsigned WaveMode);

/// A simpler estimate of the same. FrontEndSetsWaveSize: the module's front end chooses wave sizes.
double estimateWaveSizeTime(const WaveSizeStats &Stats, unsigned Waves, unsigned WaveMode,
                            bool FrontEndSetsWaveSize);

} // namespace zgpu

#endif
