//===- ZGPUPostLatencyPass.h - The last changes to the code ---------------===//
//
// After the waits are placed, short branches become predicated code, and what single chips get
// wrong is worked around. The steps only ever add time between two instructions, so the waits stay
// right.
//
//   ZGPUPostLatencyPass.cpp   the order of the steps; the choice of the wave size
//   Predication.cpp           short branches
//   ChipRepairs.cpp           faults of chips
//   TextureRewrites.cpp       texture instructions that stand for several, or read through aliases
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_LATENCY_ZGPUPOSTLATENCYPASS_H
#define ZGPU_BACKEND_LATENCY_ZGPUPOSTLATENCYPASS_H

#include "Backend/Machine/KeptLoops.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

namespace zgpu {

class ZGPUPostLatencyPass : public llvm::MachineFunctionPass {
public:
  static char ID;
  ZGPUPostLatencyPass() : MachineFunctionPass(ID) {}
  llvm::StringRef getPassName() const override { return "ZGPU Post Latency Pass"; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override {
    KeptLoops::preserve(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(llvm::MachineFunction &MF) override;

private:
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using MachineInstr = llvm::MachineInstr;
  using Iterator = MachineBasicBlock::iterator;

  static bool hasFault(Workaround W) { return getTargetFeatures().getWorkarounds().has(W); }
  /// A NOP of Repeat + 1 cycles.
  MachineInstr *insertNop(MachineBasicBlock &MBB, Iterator Where, const llvm::DebugLoc &Loc,
                          unsigned Repeat, uint64_t Mods) {
    return BuildMI(MBB, Where, Loc, TII->get(llvm::ZGPU::NOP)).addImm(Repeat).addImm(Mods);
  }
  MachineInstr *insertNopBefore(MachineInstr &MI, unsigned Repeat, uint64_t Mods) {
    return insertNop(*MI.getParent(), MI, MI.getDebugLoc(), Repeat, Mods);
  }
  MachineInstr *insertNopAfter(MachineInstr &MI, unsigned Repeat, uint64_t Mods) {
    return insertNop(*MI.getParent(), std::next(Iterator(MI)), MI.getDebugLoc(), Repeat, Mods);
  }

  void mergeRepeats(); ///< RepeatMerging.cpp
  void checkInitialOutputs();
  void decideWaveSizeMode();

  // Short branches.

  /// A branch with its arms, of which one may be missing.
  struct Region {
    MachineBasicBlock *Branch;
    MachineBasicBlock *IfTrue, *IfFalse;
    MachineBasicBlock *Join;
  };
  void predicateShortBranches();
  std::optional<Region> canPredicateRegion(MachineBasicBlock &MBB) const;
  bool isPredicableBlock(const MachineBasicBlock *MBB, bool AllowTextures) const;
  bool areArmsShortEnough(const MachineBasicBlock *A, const MachineBasicBlock *B) const;
  void predicate(Region R);
  void separateJoin(Region &R, MachineBasicBlock &Last);
  void runIntoSecondArm(const Region &R);
  MachineInstr *openArm(MachineBasicBlock &Arm, unsigned Opcode, const llvm::DebugLoc &Loc);
  void padJoinAfterPredication(MachineBasicBlock &Join, const llvm::DebugLoc &Loc);
  void padSecondArm(MachineBasicBlock &Arm, const llvm::DebugLoc &Loc);

  // Textures.

  void rewriteTextureInstructions();
  void resetPriorityBefore(MachineInstr &MI);
  MachineInstr &repeatWith(MachineInstr &MI, unsigned OpNum, int64_t First, int64_t Last);
  void aliasTextureSources(MachineInstr &MI);

  // Faults of chips.

  void insertShareModeEndBarrier();
  void insertBinningStoreFence();
  void padRelativeAluAfterMova();
  void padShortShader();
  void limitOutstandingMemoryAccesses();
  void padPredicationEnd();
  void syncAfterGenericStores();
  void syncLocalVaryingLoads();
  void repeatLastPreambleStoreSc();
  void syncPreambleEndForLargeConstStore();
  void syncLDCAUBeforeSHPE();
  void padTrivialShaderEnd();
  void padAddrRegMoveBeforeBranch();
  void checkNoBack2BackAVGS();
  void insertDummySampleAfterPreamble();

  llvm::MachineFunction *MF = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  const llvm::Module *M = nullptr;
};

} // namespace zgpu

#endif
