#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// A wave takes the cycles of its instructions, and waits for each memory access that needs the
/// result of another one. Those that don't wait together.
static unsigned computeNeededWaves(const MachineFunction &MF, const MachineLoopInfo &Loops) {
  constexpr uint64_t SlowAccess = 400;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  struct Region {
    uint64_t Work = 0, Accesses = 0; ///< Accesses: one behind the other
  };
  DenseMap<const MachineLoop *, Region> Regions;
  struct Value {
    const MachineLoop *Loop = nullptr; ///< in which it is computed
    unsigned Accesses = 0;             ///< that it waits for
  };
  std::vector<Value> Values(MRI.getNumVirtRegs()); ///< by the register's index
  for (const MachineBasicBlock &MBB : MF) {
    const MachineLoop *Loop = Loops.getLoopFor(&MBB);
    Region &Here = Regions[Loop];
    for (const MachineInstr &MI : MBB) {
      unsigned Accesses = 0;
      for (const MachineOperand &Source : MI.uses())
        if (Source.isReg() && Source.getReg().isVirtual())
          if (const Value &Known = Values[Register::virtReg2Index(Source.getReg())];
              Known.Loop == Loop)
            Accesses = std::max(Accesses, Known.Accesses);
      Here.Work += !ZGPUInstrInfo::isPseudoInstruction(MI);
      Accesses += MI.getNumDefs() && ZGPUInstrInfo::isNonLocalMemoryAccess(&MI);
      if (Accesses)
        for (const MachineOperand &Result : MI.operands())
          if (Result.isReg() && Result.isDef() && Result.getReg().isVirtual())
            Values[Register::virtReg2Index(Result.getReg())] = {Loop, Accesses};
      Here.Accesses = std::max<uint64_t>(Here.Accesses, Accesses);
    }
  }
  uint64_t Work = 0, Waits = 0;
  for (const auto &[Loop, Here] : Regions) {
    const uint64_t Runs = estimateRuns(Loop ? Loop->getLoopDepth() : 0);
    Work += Runs * Here.Work;
    Waits += Runs * Here.Accesses * SlowAccess;
  }
  return std::max<uint64_t>(FewestNeededWaves, Work ? divideCeil(Work + Waits, Work) : 1);
}

unsigned getNeededWaves(const MachineFunction &MF, const MachineLoopInfo &Loops) {
  auto &Info = *const_cast<MachineFunction &>(MF).getInfo<ZGPUMachineFunctionInfo>();
  if (!Info.NeededWaves)
    Info.NeededWaves = computeNeededWaves(MF, Loops);
  return Info.NeededWaves;
}

unsigned getWavesForPressure(const MachineFunction &MF, unsigned Pressure) {
  return getNumWaves((Pressure + 3) / 4, getExpectedWaveMode(MF));
}

unsigned getUsefulWaves(const MachineFunction &MF, const MachineLoopInfo &Loops,
                        unsigned Pressure) {
  return std::min(getWavesForPressure(MF, Pressure), getNeededWaves(MF, Loops));
}

} // namespace zgpu
