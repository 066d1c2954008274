//===- Cycles.h - What a wave does with its time --------------------------===//
//
// The machine runs a word at a time. This adds up how long a wave would take if it were alone: its
// own words, the gaps between words that need each other, and the waits for results that aren't
// there yet. Latencies are those that the compiler assumes.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TOOLS_EXECUTOR_CYCLES_H
#define ZGPU_TOOLS_EXECUTOR_CYCLES_H

#include "Assembly/Disassembler/ISAInstruction.h"
#include "llvm/Support/raw_ostream.h"
#include <cstdint>
#include <map>
#include <string>

namespace zgpu::execution {

struct Program;
struct Wave;

/// The mean of a shader's waves.
class WaveCycles {
public:
  /// Begins a work-group, or other waves that run together.
  void begin(const Program &P, size_t Waves);
  /// Adds a word that has kept the wave busy for this many cycles, Gap of them only to wait.
  void add(const Wave &W, const ISAInstruction &I, uint32_t Number, uint64_t Busy, uint64_t Gap);

  /// One line with the sums, and below it the costliest words, or all in the program's order.
  void print(llvm::raw_ostream &OS, llvm::StringRef Name, bool AllWords = false) const;
  /// The same as a row: name, cycles, work, gaps, short waits, long waits, full and half registers,
  /// waves at a time, fibers of a wave.
  void printRow(llvm::raw_ostream &OS, llvm::StringRef Name) const;

private:
  struct Times {
    uint64_t Work = 0, Gaps = 0, ShortWaits = 0, LongWaits = 0;

    uint64_t sum() const { return Work + Gaps + ShortWaits + LongWaits; }
    void operator+=(const Times &Other);
  };
  struct Word {
    std::string Text;
    uint64_t NumRuns = 0;
    Times Spent;
  };
  struct Clock {
    uint64_t Now = 0, ShortIsDone = 0, LongIsDone = 0;
  };

  Times getSum() const;

  std::map<uint32_t, Word> Words;
  std::map<const Wave *, Clock> Clocks; ///< of the waves that run now
  uint64_t NumWaves = 0;
  unsigned FullRegisters = 0, HalfRegisters = 0, MaxWaves = ~0u, Fibers = 0;
};

/// A program's stages, by the driver's numbers.
using StageCycles = std::map<uint32_t, WaveCycles>;

} // namespace zgpu::execution

#endif
