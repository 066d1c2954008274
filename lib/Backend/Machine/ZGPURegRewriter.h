//===- ZGPURegRewriter.h - From allocated to encodable code ---------------===//
//
// After register allocation every operand names a physical register, but the code
// still has copies and pseudo instructions of the allocator and the selector. This
// pass turns them into real instructions:
//
//   RegRewriter.cpp        the order of the work; a temporary for spilled predicates
//   RegRewriterBlocks.cpp  which instruction is rewritten how; legal sources
//   RegRewriterCopies.cpp  copies of several registers at once
//   RegRewriterOutputs.cpp moves into output registers that can be left out
//   RegRewriterPredicates.cpp  predicates, which only branches can read
//   RegRewriterPseudos.cpp the other pseudo instructions
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_ZGPUREGREWRITER_H
#define ZGPU_BACKEND_MACHINE_ZGPUREGREWRITER_H

#include "Backend/Machine/KeptLoops.h"
#include "Backend/Machine/ZGPUXfrGraph.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/RegisterScavenging.h"

namespace zgpu {

class ZGPURegRewriter : public llvm::MachineFunctionPass {
public:
  static char ID;
  ZGPURegRewriter() : MachineFunctionPass(ID) {}
  llvm::StringRef getPassName() const override { return "Register Rewrite for ZGPU "; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override {
    KeptLoops::preserve(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(llvm::MachineFunction &MF) override;

private:
  using MachineInstr = llvm::MachineInstr;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Register = llvm::Register;
  using RegClass = llvm::TargetRegisterClass;

  /// What a rewrite has made of an instruction.
  enum Outcome {
    Keep,
    Erase, ///< others stand for it now
    Split  ///< it is gone, and what followed it is in another block
  };

  void start(llvm::MachineFunction &Function);
  void reserveTemporary();
  void lowerRegisterNumbers();
  void initializeTemporary();
  void removeUnreadAddresses();
  void endInfiniteLoop();

  //===--- Blocks ---------------------------------------------------------===//

  void rewriteBlock(MachineBasicBlock &MBB);
  Outcome rewrite(MachineInstr &MI);
  Outcome rewriteMove(MachineInstr &MI);
  Outcome rewriteFixedMove(MachineInstr &MI);
  void checkVectors(const MachineInstr &MI) const;
  void legalizeUniformSources(MachineInstr &MI);
  void convertInterpolations(MachineBasicBlock &MBB);
  void delayInterpolations(MachineBasicBlock &Entry);
  void interpolateAt(MachineBasicBlock &MBB, MachineBasicBlock::iterator At, MachineInstr &MI);

  //===--- Copies ---------------------------------------------------------===//

  void lowerMultiCopy(MachineInstr &MI);
  void lowerRelativeMultiCopy(MachineInstr &MI);
  bool buildGatherOrSwizzle(MachineInstr &MI);
  Outcome lowerInsert(MachineInstr &MI);
  /// Emits the copies of Graph before MI. IsMultiCopy: without half registers as temporaries, where
  /// these aren't reserved.
  void emitTransferCopies(ZGPUXfrGraph &Graph, MachineInstr &MI, unsigned MoveOpcode,
                          bool IsMultiCopy);

  //===--- Outputs --------------------------------------------------------===//

  void handleMovsToOregs();
  void releaseFixedOutputs();

  //===--- Predicates -----------------------------------------------------===//

  Outcome lowerPredicateMove(MachineInstr &MI, Register Dst, Register Src);
  Outcome lowerPredicateMultiMove(MachineInstr &MI);
  Outcome lowerPredicateSpill(MachineInstr &MI);

  //===--- Other pseudo instructions --------------------------------------===//

  Outcome lowerPseudo(MachineInstr &MI);
  void dumpAllGPRs(MachineInstr &MI);
  void lowerYieldReturn(MachineInstr &MI);
  void lowerFakeMoveToA1(MachineInstr &MI);
  Outcome lowerBroadcast(MachineInstr &MI);
  void buildShuffleDefault(MachineInstr &MI);
  void initializeEarlyResults(MachineInstr &MI);

  //===--- Building instructions ------------------------------------------===//

  /// Before I, with its debug location.
  llvm::MachineInstrBuilder build(MachineInstr &I, unsigned Opcode, Register Dst) const {
    return BuildMI(*I.getParent(), I, I.getDebugLoc(), TII->get(Opcode), Dst);
  }
  void buildMoveImm(MachineInstr &I, Register Dst, int64_t Value, uint64_t Modifiers = 1) const {
    bool IsHalf = ZGPURegisterInfo::isHalfPrecisionRegisterClass(TRI->getPhysRegClass(Dst));
    build(I, IsHalf || Dst == llvm::ZGPU::HW_TREG16 ? llvm::ZGPU::HIMOVri : llvm::ZGPU::IMOVri, Dst)
        .addImm(Value)
        .addImm(Modifiers);
  }

  const ZGPUTargetMachine *TM = nullptr;
  const ZGPURegisterInfo *TRI = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  llvm::MachineRegisterInfo *MRI = nullptr;
  llvm::MachineFunction *MF = nullptr;
  const CompileOptions *Opts = nullptr;
  const RegClass *FGPRC = nullptr, *HGPRC = nullptr; ///< the general registers of the module

  std::unique_ptr<llvm::RegScavenger> Scavenger;
  const MachineBasicBlock *ScavengedBlock = nullptr;
  llvm::MapVector<const llvm::GlobalValue *, MachineInstr *> SymbolStores;
  llvm::SetVector<MachineInstr *> OutputMoves;
  MachineBasicBlock *ExitBlock = nullptr;
  llvm::BumpPtrAllocator Nodes;

  /// Spilled predicates are bits of this register, 0 when none is free.
  Register ReservedTemp;
  bool TempUsed = false, TempIsFull = false;
  bool AddressLostReader = false; ///< of a0, which is locked until the last one has read it
  bool NeedsHalfTemp = false;     ///< HW_TREG16 gets a register anyway
  std::map<int, unsigned> PredSpillSlotMap; ///< bits by frame index

  bool HasStackSlots = false;
  bool IsFixedMode = false; ///< graphics languages whose outputs keep their registers
  bool IsForeign = false;   ///< the module's front end is one of those that lay out registers
};

/// Removes moves that write what the register already holds.
void removeRedundantMoves(llvm::MachineFunction &MF);
/// Brings accesses to private memory of the same kind together, so that they can become one.
void clusterPrivateAccesses(llvm::MachineFunction &MF);

} // namespace zgpu

#endif
