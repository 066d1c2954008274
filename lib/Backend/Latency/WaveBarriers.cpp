//===- WaveBarriers.cpp - A wave doesn't wait for itself ------------------===//
//
// A small work group is one wave. Its fibers get to a barrier together, and local memory answers a
// wave in order:
//
//   STL a; FENCEl; FENCEg; BARl; b = LDL       =>      STL a; FENCEg; b = LDL
//
// Up to here the barriers have kept the accesses of different fibers in order, so this comes behind
// everybody who moves instructions. Fences of global memory stay: other groups read it, too.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/Passes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isOneWave(const ZGPUTargetMachine &TM, const Function &F) {
  const auto [X, Y, Z] = TM.getWorkGroupSize(F);
  const uint64_t Items = uint64_t(X) * Y * Z;
  return Items && Items <= TM.getWaveSize(Wavesize_Single);
}

namespace {

class WaveBarriers : public MachineFunctionPass {
public:
  static char ID;
  WaveBarriers() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Leave out barriers inside a wave"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    ZGPUTargetMachine &TM = getTargetMachine(MF);
    const Function &F = MF.getFunction();
    if (!TM.HasBarrier || !isOneWave(TM, F))
      return false;
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : make_early_inc_range(MBB))
        if (isFamily(MI, ZGPU::Family::BAR) ||
            (ZGPUInstrInfo::isLocalFence(MI) && !ZGPUInstrInfo::isGlobalFence(MI)))
          MI.eraseFromParent();
    // Functions that are called don't know their group.
    if (count_if(*F.getParent(), [](const Function &G) { return !G.isDeclaration(); }) == 1)
      TM.HasBarrier = false;
    return true;
  }
};

} // namespace

char WaveBarriers::ID = 0;

static PassEntry<WaveBarriers> Entry("zgpu-wave-barriers", "Leave out barriers inside a wave");

FunctionPass *createWaveBarriers() { return new WaveBarriers; }

} // namespace zgpu
