//===- RegisterBudget.h - Registers against waves -------------------------===//
//
// The GPU runs as many waves as its register file holds. So before registers are allocated, each
// function gets a budget: as many as it seems to need, but no more than its work group leaves to
// every work item.
//
// A quad is a full register of four components.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_REGISTERBUDGET_H
#define ZGPU_BACKEND_TARGET_REGISTERBUDGET_H

#include "llvm/ADT/StringRef.h"
#include <array>

namespace llvm {
class Function;
class MachineFunction;
class Module;
class TargetRegisterClass;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

/// The registers that a function needs, by register class; see measureRegisterFootprint.
struct RegisterUsageRecord {
  static constexpr unsigned NumClasses = 13;
  /// The place of a register class in Classes; NumClasses for one that costs nothing. Full and half
  /// general registers are 0 and 1, those of separate files 2 and 3.
  static unsigned getClassNumber(const llvm::TargetRegisterClass *RC);

  struct ClassUsage {
    unsigned HintedAgg = 0, HintedInput = 0, HintedOutput = 0; ///< virtual registers by hint
    unsigned maxRead = 0;                                      ///< read by one instruction
    unsigned maxLiveOut = 0; ///< defined in a block and read in another
    unsigned weight = 0;
    unsigned extra = 0; ///< pressure that the caller knows of
  };
  std::array<ClassUsage, NumClasses> Classes;
};

unsigned computeRegisterFootprint(const llvm::MachineFunction &MF);
unsigned measureRegisterFootprint(const llvm::MachineFunction &MF, RegisterUsageRecord &Record);
/// Decides CompileOptions::MinRegisterFootprint. Returns whether it differs from the default.
bool decideRegisterBudget(const ZGPUTargetMachine &TM, const llvm::Function &F, unsigned Footprint,
                          unsigned Extra);
/// The same from the registers that the function seems to need.
bool updateRegisterBudget(const llvm::MachineFunction &MF);
/// What the greedy allocator calls it.
inline bool updateRegisterBudgetFor(const llvm::MachineFunction &MF) {
  return updateRegisterBudget(MF);
}

bool hasLowRegBudgetForWorkGroup(unsigned Items);
unsigned getMaxGPRComponents();
/// Quads that a function may have, whether the driver, the chip or the wave mode limits them.
unsigned getAvailableQuads(const ZGPUTargetMachine &TM, const llvm::Module &M);
/// The size that the waves will have. Until the function is finished, the target machine says
/// something else: the layout of private memory must fit both.
unsigned getExpectedWaveMode(const llvm::MachineFunction &MF);
/// Before there is a machine function.
unsigned getExpectedWaveMode(const ZGPUTargetMachine &TM, uint64_t GroupItems);
unsigned getNumWaves(unsigned Footprint, unsigned WaveMode);
/// So many fill each other's waits in each function; see Scheduling/ExpectedWaves.h.
constexpr unsigned FewestNeededWaves = 8;
/// How often does code in so many loops run? Nobody knows, but more often than what is around it.
unsigned estimateRuns(unsigned LoopDepth);
/// A function has this attribute when values wait in half registers, and each group of readers
/// converts them again.
constexpr llvm::StringLiteral WaitingHalvesAttribute = "waiting-halves";
/// How many more quads fit before a wave less does. WaveMode 0 is the module's.
unsigned getFreeQuads(const ZGPUTargetMachine &TM, unsigned Quads, unsigned WaveMode);

} // namespace zgpu

#endif
