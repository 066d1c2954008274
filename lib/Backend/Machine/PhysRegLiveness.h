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

namespace llvm {
class MachineFunction;
}

namespace zgpu {

/// Finds the live-in lists anew, and leaves the flags as they are.
void findLiveIns(llvm::MachineFunction &MF);

/// Finds live-in lists, kill and dead flags anew.
void recomputeLiveIns(llvm::MachineFunction &MF);

} // namespace zgpu

#endif
