//===- ZGPULatencyHandler.h - Puts waits into finished code ---------------===//
//
// The hardware doesn't wait for the operands of an instruction; the compiler has to say it.
//
//   r0 = FADDrr r4, r8                 r0 = FADDrr r4, r8
//   r1 = FMULrr r0, r0          ->     NOP 2
//   r2 = FRCPr r1                      r1 = FMULrr r0, r0
//   r3 = FADDrr r2, r2                 NOP 5
//                                      r2 = FRCPr r1
//                                      r3 = FADDrr r2, r2 (ss)
//
// 1. Every block is walked with what its predecessors leave pending (LatencyState). Each
//    instruction is compared with that and leaves a record of what it needs. Blocks are walked
//    again until nothing changes; the code doesn't.
//    What only the way into a loop needs is waited for in front of it, and not in each round.
// 2. The records become NOPs, longer NOPs, or bits of instructions that are there anyway.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_LATENCY_ZGPULATENCYHANDLER_H
#define ZGPU_BACKEND_LATENCY_ZGPULATENCYHANDLER_H

#include "Backend/Latency/LatencyInstr.h"
#include "Backend/Latency/LatencyState.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

namespace zgpu {

class ZGPUTargetMachine;

/// What must have happened at a slot: the even one before an instruction or the odd one behind it.
struct LatencyDep {
  uint32_t useSlot;
  LatencyDepRequirements reqs;

  unsigned getInstrIndex() const { return useSlot / 2; }
};
using LatencyDeps = std::vector<LatencyDep>;

class ZGPULatencyHandler : public llvm::MachineFunctionPass {
public:
  static char ID;
  ZGPULatencyHandler() : MachineFunctionPass(ID) {}
  llvm::StringRef getPassName() const override { return "ZGPU Latency Handler"; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  bool runOnMachineFunction(llvm::MachineFunction &MF) override;

private:
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using MachineInstr = llvm::MachineInstr;

  // Blocks: ZGPULatencyHandler.cpp.

  void setUp(llvm::MachineFunction &MF);
  void findPreamble();
  void findRunOnceBlocks();
  void processBlocks();
  void processBlock(LatencyDeps &Deps, LatencyState &State, MachineBasicBlock &MBB,
                    unsigned MaxInstrs = ~0u);
  using ExitStateList = std::vector<std::optional<BlockExitState>>;
  /// Lets the blocks in front of a loop take so long that the loop can start at once.
  void waitBeforeLoop(const MachineBasicBlock &Header, LatencyState &State, ExitStateList &Exits);
  void addWaitAtEnd(const MachineBasicBlock &MBB, LatencyDeps &Deps) const;
  /// What the function must wait for before it starts, if anything.
  LatencyDepRequirements getEntryRequirements() const;

  // One instruction: LatencyStep.cpp.

  /// Appends what MI needs to Deps and adds to State what others will have to wait for.
  void processInstr(LatencyState &State, LatencyDeps &Deps, const MachineInstr &MI,
                    bool InEarlyPreamble);
  /// Checks one access of the register Succ against what is pending for Pred, which is Succ itself
  /// or shares Lanes with it. Extra: cycles between the start of the instruction and the access.
  void checkRegister(LatencyState &State, LatencyDeps &Deps, LatencyReg Pred, LatencyReg Succ,
                     unsigned Lanes, LatencyDepType Type, unsigned Extra);
  LatencyDepRequirements getFixedRequirements(const LatencyInstr &Instr,
                                              bool InEarlyPreamble) const;
  bool isLeftToItsAuthor(const MachineInstr &MI) const;
  bool needsNopForSyncs(const MachineInstr &MI, LatencyDepRequirements Reqs) const;

  // Changes of the code: LatencyPlacing.cpp.

  void applyDeps(MachineBasicBlock &MBB, const LatencyDeps &Deps);
  void insertNopsAndSyncs(MachineBasicBlock &MBB, MachineBasicBlock::iterator Consumer,
                          const llvm::DebugLoc &Loc, LatencyDepRequirements Reqs);
  /// The syncs that MI itself may carry.
  unsigned getPossibleSyncs(const MachineInstr &MI) const;

  llvm::MachineFunction *MF = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  bool isSpecialMain = false, isKernel = false, isEntryFunction = false;

  // Of the running function, by block number.
  llvm::BitVector PreambleBlocks;
  llvm::BitVector runOnceBlocks;          ///< each instruction runs once, in the order of the code
  std::vector<unsigned> OrderNumbers;     ///< reverse post-order, loops before what follows them
  std::vector<MachineBasicBlock *> Order; ///< the blocks by that number
  std::vector<LatencyDeps> BlockDeps;
  std::vector<uint8_t> CyclesAtEnd; ///< in which a block waits for the loop behind it
};

} // namespace zgpu

#endif
