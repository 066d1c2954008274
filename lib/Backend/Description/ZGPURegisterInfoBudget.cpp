//===- ZGPURegisterInfoBudget.cpp - Registers that a work group leaves ----===//

#include "Backend/CodeGen/ZGPUTargetMachine.h"
#include "Backend/Description/ZGPURegisterInfo.h"
#include "Foundation/Chips.h"

namespace zgpu {

// A divisor of 0 gives 0, so a chip value or wave size of 0 ends in a budget of 0 instead of a
// trap.
static unsigned divide(unsigned A, unsigned B) { return B ? A / B : 0; }
static unsigned divideUp(unsigned A, unsigned B) { return B ? (A + B - 1) / B : 0; }

unsigned ZGPURegisterInfo::getRegisterBudget(const ZGPUTargetMachine &TM, unsigned WorkGroupSize,
                                             bool LowBudget) {
  constexpr unsigned MaxRegisters = 48;
  const GpuCapabilities &Chip = getTargetFeatures();
  unsigned Units = Chip.getUnsignedValue(ChipValue::ProcessorCount);
  unsigned Registers = divide(Chip.getUnsignedValue(ChipValue::ZV_REGISTER_FILE_SIZE), Units);
  unsigned Single = TM.getWaveSize(Wavesize_Single), Double = TM.getWaveSize(Wavesize_Double);
  bool FitsSingleWaves = Chip.getUnsignedValue(ChipValue::MaxWaves) * Single >= WorkGroupSize;

  if (LowBudget && TM.hasLowRegBudgetForWorkGroup(WorkGroupSize)) {
    // The low budget depends on the wave size and the unit count, and on the work group only
    // through the choice of wave size.
    unsigned WavesPerUnit = Units < 2 ? 4 : 2;
    return std::min(divide(Registers, (FitsSingleWaves ? Single : Double) * WavesPerUnit),
                    MaxRegisters);
  }
  auto BudgetIn = [&](unsigned WaveSize) {
    // Waves are rounded up twice: 256 items in waves of 64 are 4 waves, or 2 on each of 2 units.
    // With 3072 registers per unit that leaves 3072 / 128 = 24.
    return divide(Registers, divideUp(divideUp(WorkGroupSize, WaveSize), Units) * WaveSize);
  };
  unsigned Budget = BudgetIn(Double);
  // Single waves count only if MaxWaves of them hold the whole group; then the larger budget wins.
  if (FitsSingleWaves)
    Budget = std::max(Budget, BudgetIn(Single));
  return std::min(Budget, MaxRegisters);
}

} // namespace zgpu
