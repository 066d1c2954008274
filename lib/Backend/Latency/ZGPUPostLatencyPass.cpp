#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Latency/Passes.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"

using namespace llvm;

namespace zgpu {

bool ZGPUPostLatencyPass::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  TM = &getTargetMachine(*MF);
  TII = TM->getInstrInfo();
  M = MF->getFunction().getParent();

  const KeptLoops Kept(*this, Function);
  insertShareModeEndBarrier();
  checkInitialOutputs();
  predicateShortBranches();
  mergeRepeats();
  insertBinningStoreFence();
  padRelativeAluAfterMova();
  padShortShader();
  limitOutstandingMemoryAccesses();
  padPredicationEnd();
  syncAfterGenericStores();
  syncLocalVaryingLoads();
  repeatLastPreambleStoreSc();
  syncPreambleEndForLargeConstStore();
  syncLDCAUBeforeSHPE();
  padTrivialShaderEnd();
  padAddrRegMoveBeforeBranch();
  checkNoBack2BackAVGS();
  rewriteTextureInstructions();
  insertDummySampleAfterPreamble();
  decideWaveSizeMode();
  Kept.update();
  return true;
}

/// With a single initial fetch, some outputs force it into the shader's own instructions.
void ZGPUPostLatencyPass::checkInitialOutputs() {
  if (!TM->Initial.InitialInstrsOutOfStream || TM->Initial.ITexCount != 1)
    return;
  for (const ZGPUSymbolRegInfo &Symbol :
       make_range(TM->Symbols.symbolRegs_begin(), TM->Symbols.symbolRegs_end())) {
    const unsigned ID = Symbol.SymbolID.get(Symbol.componentMask);
    if (ID == 132 || ID == 133 || ID == 155 || ID == 156) {
      TM->Initial.InitialInstrsOutOfStream = false;
      return;
    }
  }
}

/// Private memory of halves, and kernels without any, is laid out for each fiber by itself, which
/// brings its own wave size.
void ZGPUPostLatencyPass::decideWaveSizeMode() {
  const Function &F = MF->getFunction();
  bool UsesPrivateMemory = false, UsesHalves = false;
  for (const MachineBasicBlock &MBB : *MF)
    for (const MachineInstr &MI : MBB) {
      UsesPrivateMemory |= LDSTInstrInfo::isPrivateAccess(MI);
      UsesHalves |= LDSTInstrInfo::isHalfPrivateAccess(MI);
    }
  if (UsesHalves)
    applyPerFiberWaveSize(*TM, F);

  if (!isKernelModule(M)) {
    if (UsesPrivateMemory || TM->Waves.IsPerFiber)
      return;
    assert(TM->Waves.WSizeModePerFiberMode <= Wavesize_Double && "no such wave size");
    TM->Waves.setWaveMode(TM->Waves.WSizeModePerFiberMode);
  } else if (!isKernel(F)) {
    if (UsesPrivateMemory)
      TM->Functions.setFunctionAttribute(&F, FuncAccessesPrivateMem, 1);
  } else if (!UsesPrivateMemory &&
             !TM->Functions.getFunctionAttribute(&F, FuncAccessesPrivateMem)) {
    applyPerFiberWaveSize(*TM, F);
  }
}

char ZGPUPostLatencyPass::ID = 0;

static PassEntry<ZGPUPostLatencyPass> Entry("ZGPUPostLatencyPass", "ZGPU Post Latency Pass");

FunctionPass *createZGPUPostLatencyPass() { return new ZGPUPostLatencyPass; }

} // namespace zgpu
