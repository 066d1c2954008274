//===- ReachedRegs.h - Registers that an instruction touches ------------===//
//
// Behind register allocation an instruction names one register of an array that a0 indexes. It can
// touch any of them:
//
//   r4.x = IMOVra r0.x, a0, 0      =>      r4.x = IMOVra r0.x, a0, 0, implicit r0.y, implicit r0.z
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_REACHEDREGS_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_REACHEDREGS_H

namespace llvm {
class MachineInstr;
} // namespace llvm

namespace zgpu {

/// The last physical register that an operand reaches: with an index in a0 the end of its array.
unsigned getLastReached(const llvm::MachineInstr &MI, unsigned OpNum);

/// Names the whole array, so that whoever looks at operands sees all that is touched. A write
/// leaves most of it as it was, so it reads the array, too.
void nameReachedRegs(llvm::MachineInstr &MI);

} // namespace zgpu

#endif
