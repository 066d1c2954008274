#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

unsigned getExpectedWaveMode(const MachineFunction &MF) {
  constexpr unsigned LargeGroup = 256;
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  const unsigned Mode =
      TM.isPerFiberModeApplied() ? TM.getWaveMode() : unsigned(TM.WSizeModePerFiberMode);
  if (Mode != Wavesize_Unknown)
    return Mode;
  auto [X, Y, Z] = TM.getWorkGroupSize(MF.getFunction());
  const bool IsWide = TM.getCompileOptions().ShaderLangElement0 == ShaderType::Fragment ||
                      uint64_t(X) * Y * Z > LargeGroup;
  return IsWide ? Wavesize_Double : Wavesize_Single;
}

unsigned getWavesForPressure(const MachineFunction &MF, unsigned Pressure) {
  return getTargetMachine(MF).getNumWaves((Pressure + 3) / 4, getExpectedWaveMode(MF));
}

} // namespace zgpu
