//===- EvacuationHotspot.h - Where a function needs the most registers ----===//
//
// The busiest stretch of a function's busiest block. What moves across it has to get past all of
// it: above its first instruction, or behind its last.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_EVACUATIONHOTSPOT_H
#define ZGPU_BACKEND_SCHEDULING_EVACUATIONHOTSPOT_H

#include "Backend/Machine/ZGPUMIRInterface.h"
#include "Backend/Scheduling/EvacuationMoves.h"
#include "Backend/Target/Preamble.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachinePostDominators.h"

namespace zgpu {

/// Instructions that only make sense together: they read the same values, or each other. They stand
/// in the order in which they move.
struct EvacuationCluster {
  llvm::SmallVector<llvm::MachineInstr *, 4> Instrs;
  int Saving = 0; ///< in half registers
};

/// The clusters that save something. The fewest instructions for a register come first.
std::vector<EvacuationCluster>
takeWorthwhile(llvm::MapVector<unsigned, EvacuationCluster> &&Clusters);

class EvacuationHotspot {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Register = llvm::Register;

  EvacuationHotspot(llvm::MachineFunction &MF, const llvm::MachineLoopInfo &Loops,
                    EvacuationMoves &Moves);
  /// Returns the highest pressure of the function. The hotspot is where it is above FPTarget.
  unsigned find(unsigned FPTarget);

  MachineBasicBlock &getMBB() const { return *HotMBB; }
  bool isInPreamble(const MachineBasicBlock &MBB) const { return Preamble.count(&MBB); }
  /// The first instruction that needs too many registers.
  MachineInstr &getFirst() const { return *First; }
  const LiveRegSet &getLive() const { return Live; }
  bool isLive(Register Reg) const { return Live.test(Register::virtReg2Index(Reg)); }
  bool isReachable(const MachineBasicBlock &MBB) const { return ReachableMBBs.count(&MBB); }

  bool isAbove(const MachineInstr &MI) const;
  /// May instructions move down to this block?
  bool isTarget(const MachineBasicBlock &MBB) const;
  bool isBelow(const MachineOperand &Use) const;
  /// Does the value have to live through the hotspot for this reader?
  bool isNeededFor(const MachineOperand &Use) const;

  bool isGPR(Register Reg) const;
  int getWeight(Register Reg) const; ///< in half registers

  /// A PHI reads at the end of the block that the value comes from.
  static MachineBasicBlock *getUseMBB(const MachineOperand &Use);

  llvm::MachineRegisterInfo &MRI;
  const llvm::MachineLoopInfo &Loops;
  llvm::MachineDominatorTree DomTree;
  llvm::MachinePostDominatorTree PostDomTree;

private:
  void computeReachableMBBs();

  llvm::MachineFunction &MF;
  EvacuationMoves &Moves;
  llvm::SmallPtrSet<const MachineBasicBlock *, 8> Preamble;
  MachineBasicBlock *HotMBB = nullptr;
  MachineInstr *First = nullptr;
  unsigned FirstHot = 0, LastHot = 0; ///< places in the block
  bool IsHotToEnd = false;
  LiveRegSet Live; ///< where it needs the most registers
  llvm::SmallPtrSet<const MachineBasicBlock *, 32> ReachableMBBs; ///< without going round a loop
};

} // namespace zgpu

#endif
