//===- PhysRegLiveness.h - Which physical registers are alive -------------===//
//
// Once a function has only physical registers, this writes down what later passes
// rely on: the live-in lists of its blocks, and the kill and dead flags of its
// operands. It knows operands that stand for several registers, and those that a0
// indexes.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_PHYSREGLIVENESS_H
#define ZGPU_BACKEND_MACHINE_PHYSREGLIVENESS_H

#include "llvm/ADT/BitVector.h"
#include "llvm/CodeGen/MachineBasicBlock.h"
#include <vector>

namespace llvm {
class MachineFunction;
class Module;
} // namespace llvm

namespace zgpu {

class ZGPURegisterInfo;
class ZGPUTargetMachine;

class PhysRegLiveness {
public:
  /// With Iterate, finds the live-in lists anew and sets the kill flags. Without it, takes the
  /// lists as they are and sets kill and dead flags.
  PhysRegLiveness(llvm::MachineFunction &MF, bool Iterate, bool AlsoDead = false);

private:
  /// Goes through a block from its end. Returns whether the blocks before it have to follow.
  bool updateBlock(llvm::MachineBasicBlock &MBB, bool Iterate);
  void markSymbolRegsLive(llvm::Module &M, llvm::BitVector &Live, bool CHSHSeen) const;
  void visitDefinition(llvm::MachineInstr &MI, unsigned OpIdx, llvm::BitVector &Live,
                       bool SetDead) const;
  void visitUse(llvm::MachineInstr &MI, unsigned OpIdx, llvm::BitVector &Live) const;
  bool isTracked(unsigned Reg) const;
  /// Is the register alive, or one that shares storage with it?
  bool isAnyLive(unsigned Reg, const llvm::BitVector &Live) const;

  struct BlockState {
    llvm::BitVector LiveIns;
    bool WasVisited = false;
  };

  const ZGPUTargetMachine &ZTM;
  const ZGPURegisterInfo &ZRI;
  bool SetsDead;
  const llvm::MachineBasicBlock *ExitBlock = nullptr; ///< the last one with an END
  std::vector<BlockState> Blocks;                     ///< by number
};

/// Finds live-in lists, kill and dead flags anew.
void recomputeLiveIns(llvm::MachineFunction &MF);

} // namespace zgpu

#endif
