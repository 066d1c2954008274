//===- ProfilingRegisters.h - Registers that profiled shaders keep --------===//

#ifndef ZGPU_BACKEND_MACHINE_PROFILINGREGISTERS_H
#define ZGPU_BACKEND_MACHINE_PROFILINGREGISTERS_H

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"

namespace zgpu {

/// The uniform registers in which profiling code keeps a number of cycles and an address; none for
/// other shaders.
inline llvm::ArrayRef<llvm::MCPhysReg> getProfilingRegisters(const ZGPUTargetMachine &TM) {
  static constexpr llvm::MCPhysReg Registers[] = {llvm::ZGPU::UR1_a, llvm::ZGPU::UR1_b,
                                                  llvm::ZGPU::UR1_c};
  return TM.getCompileOptions().ShaderProfileFlags ? llvm::makeArrayRef(Registers) : llvm::None;
}

/// Some chips can't read the counters' address in place.
inline bool copiesProfileAddress(const ZGPUTargetMachine &TM, const llvm::Module &M) {
  constexpr unsigned CountsCyclesOfRegions = 2; // a bit of ShaderProfileFlags
  const CompileOptions &Options = TM.getCompileOptions();
  const Workarounds Faults = getTargetFeatures().getWorkarounds();
  return (Faults.has(Workaround::ReserveQuadDerivativeReg) &&
          usesQuadDerivativesOutsidePreamble(TM, M)) ||
         (Faults.has(Workaround::SamLockRegionWorkaroundB) && Options.FineGrainedCycleCount &&
          Options.ShaderProfileFlags & CountsCyclesOfRegions);
}

} // namespace zgpu

#endif
