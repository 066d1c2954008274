//===- WaveModes.h - Register file and wave size of a module --------------===//
//
// Full and half registers come from one pool or from two. The mode is decided once for a module,
// since callers and callees must agree.
//
// A wave has the chip's size or twice that. Double waves hide more of the time that memory takes,
// but leave each fiber half the registers. What decides, in this order: the hardware's limits, the
// wish of the front end, then, once the number of registers is known, an estimate of the time per
// fiber, or a rule of thumb.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_WAVEMODES_H
#define ZGPU_BACKEND_TARGET_WAVEMODES_H

#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/WaveSizeStats.h"
#include <array>
#include <optional>

namespace llvm {
class Function;
class MachineBasicBlock;
class MachineFunction;
class Module;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

/// Fibers per wave.
unsigned getWaveSize(unsigned WaveMode);

class WaveModes {
public:
  unsigned getRegFileMode() const { return RegFileMode; }
  /// RegFile_NotDecided resets the mode; another one must agree with the mode that is set.
  void setRegFileMode(unsigned M);

  unsigned getWaveMode() const { return WaveMode; }
  void setWaveMode(unsigned Mode) { WaveMode = Mode; }
  unsigned getCurrentWaveSize() const { return getWaveSize(WaveMode); }

  /// Adds a function to those that decide the wave size.
  void recordFunctionWaveStats(const WaveSizeStats &S) { Stats = addWaveSizeStats(Stats, S); }
  const WaveSizeStats &getWaveStats() const { return Stats; }

  /// What decideRegFileModeForFunction said about the first function. It holds for all.
  std::optional<bool> SinglePoolVerdict;
  std::array<unsigned, 3> CurrentWorkGroup = {};
  bool ShareMode = false;  ///< registers are saved around barriers to make room for the work group
  bool IsPerFiber = false; ///< private memory is laid out by fiber
  unsigned WSizeModePerFiberMode = Wavesize_Unknown; ///< saved while the mode is held at double

private:
  unsigned RegFileMode = RegFile_NotDecided;
  unsigned WaveMode = Wavesize_Unknown;
  WaveSizeStats Stats;
};

/// Decides for the whole module, once. Returns whether there is a single pool.
bool decideRegFileMode(const ZGPUTargetMachine &TM, const llvm::Module &M);
/// Whether the global allocator finds one register pool for a function.
bool decideRegFileModeForFunction(const llvm::MachineFunction &MF);

/// The wave size that the hardware asks for, or Wavesize_Unknown. Registers is 0 while unknown.
unsigned getForcedWaveSize(unsigned Stage, unsigned Registers, unsigned Items, bool HasBarrier,
                           bool LowBudget);
/// The wave size depends on the work group of the function that is loaded.
void loadWorkGroupSize(const llvm::MachineFunction &MF);
/// Decides the wave size for a register count, 0 while that isn't known, and returns it.
unsigned finalizeWaveSizeMode(const ZGPUTargetMachine &TM, unsigned Registers,
                              const llvm::Module &M);
unsigned getNumWavesForWorkGroup(unsigned Registers, unsigned Items, unsigned LocalMemBytes,
                                 bool HasBarrier, unsigned Mode, bool SharesRegisters);

void markPerFiberMode(const ZGPUTargetMachine &TM, const llvm::Function &F);
/// The same, and the first time the wave size becomes the one kept for per-fiber memory.
void applyPerFiberWaveSize(const ZGPUTargetMachine &TM, const llvm::Function &F);

} // namespace zgpu

#endif
