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

#include <memory>

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
} // namespace llvm

namespace zgpu {

class PhysRegLiveness;

/// What the blocks of a function need from those before them. The lists stay as they are.
class LiveInSets {
public:
  explicit LiveInSets(llvm::MachineFunction &MF);
  ~LiveInSets();
  /// Is the register alive at the start of MBB, or one that shares storage with it?
  bool isAnyLiveIn(const llvm::MachineBasicBlock &MBB, unsigned Reg) const;

private:
  std::unique_ptr<PhysRegLiveness> Liveness;
};

/// Finds live-in lists, kill and dead flags anew.
void recomputeLiveIns(llvm::MachineFunction &MF);

} // namespace zgpu

#endif
