//===- ProfilingRegisters.h - Registers that profiled shaders keep --------===//

#ifndef ZGPU_BACKEND_MACHINE_PROFILINGREGISTERS_H
#define ZGPU_BACKEND_MACHINE_PROFILINGREGISTERS_H

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"

namespace zgpu {

/// The uniform registers in which profiling code keeps its addresses; none for other shaders.
inline llvm::SmallVector<unsigned, 3> getProfilingRegisters(const ZGPUTargetMachine &TM,
                                                            const llvm::Module &M) {
  constexpr unsigned ProfilesVariableLatency = 2; // a bit of ShaderProfileFlags
  const CompileOptions &Options = TM.getCompileOptions();
  if (!Options.ShaderProfileFlags)
    return {};
  Workarounds Faults = getTargetFeatures().getWorkarounds();
  if ((Faults.has(Workaround::ReserveQuadDerivativeReg) &&
       usesQuadDerivativesOutsidePreamble(TM, M)) ||
      (Faults.has(Workaround::SamLockRegionWorkaroundB) && Options.FineGrainedCycleCount &&
       (Options.ShaderProfileFlags & ProfilesVariableLatency)))
    return {llvm::ZGPU::UR1_a, llvm::ZGPU::UR1_b, llvm::ZGPU::UR1_c};
  return {llvm::ZGPU::UR1_a, llvm::ZGPU::UR1_b};
}

} // namespace zgpu

#endif
