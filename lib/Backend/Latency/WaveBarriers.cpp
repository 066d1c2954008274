//===- WaveBarriers.cpp - A wave doesn't wait for itself ------------------===//
//
// A small work group is one wave, which may be a doubled one. Its fibers get to a barrier together,
// and local memory answers a wave in order:
//
//   STL a; FENCEl; FENCEg; BARl; b = LDL       =>      STL a; FENCEg; b = LDL
//
// Up to here the barriers have kept the accesses of different fibers in order, so this comes behind
// everybody who moves instructions. Fences of global memory stay: other groups read it, too.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Two waves together are as fast as two alone, and need no barriers. Unless registers let fewer
/// fibers run at a time then, each work group of MF gets a doubled one: the size is decided here,
/// as if the front end had asked for it. Returns whether it is.
static bool runsAsDoubledWave(const MachineFunction &MF, const ZGPUTargetMachine &TM,
                              uint64_t Items) {
  const Module &M = *MF.getFunction().getParent();
  CompileOptions &Opts = TM.getCompileOptions();
  if (Items > getWaveSize(Wavesize_Double) || !isOwnGraphicsModule(&M) ||
      getShaderLangFirstElement(&M) != ShaderType::Compute || Opts.WaveSizeHint ||
      Opts.EnableDynamicWaveSize || MF.getFrameInfo().hasCalls())
    return false;
  const unsigned Registers = std::max(
      1u, ZGPURegisterInfo::getRegFootprint(MF, TM.Waves.getRegFileMode() == RegFile_Merged));
  if (getForcedWaveSize(ShaderType::Compute, Registers, Items, TM.Facts.HasBarrier,
                        TM.Waves.ShareMode) == Wavesize_Single ||
      2 * getNumWaves(Registers, Wavesize_Double) < getNumWaves(Registers, Wavesize_Single))
    return false;
  Opts.WaveSizeHint = TM.Waves.WSizeModePerFiberMode = Wavesize_Double;
  TM.Waves.setWaveMode(Wavesize_Double);
  return true;
}

static bool isOneWave(const MachineFunction &MF, const ZGPUTargetMachine &TM) {
  const auto [X, Y, Z] = MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
  const uint64_t Items = uint64_t(X) * Y * Z;
  return Items && (Items <= getWaveSize(Wavesize_Single) || runsAsDoubledWave(MF, TM, Items));
}

namespace {

class WaveBarriers : public MachineFunctionPass {
public:
  static char ID;
  WaveBarriers() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Leave out barriers inside a wave"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const ZGPUTargetMachine &TM = getTargetMachine(MF);
    const Function &F = MF.getFunction();
    if (!TM.Facts.HasBarrier || !isOneWave(MF, TM))
      return false;
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : make_early_inc_range(MBB))
        if (isFamily(MI, ZGPU::Family::BAR) ||
            (ZGPUInstrInfo::isLocalFence(MI) && !ZGPUInstrInfo::isGlobalFence(MI)))
          MI.eraseFromParent();
    // Functions that are called don't know their group.
    if (count_if(*F.getParent(), [](const Function &G) { return !G.isDeclaration(); }) == 1)
      TM.Facts.HasBarrier = false;
    return true;
  }
};

} // namespace

char WaveBarriers::ID = 0;

static PassEntry<WaveBarriers> Entry("zgpu-wave-barriers", "Leave out barriers inside a wave");

FunctionPass *createWaveBarriers() { return new WaveBarriers; }

} // namespace zgpu
