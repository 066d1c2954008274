//===- MADSplits.h - Multiply-adds on the scalar ALU ----------------------===//
//
// It has none, but can multiply and then add:
//
//   %0 = FMAD32rri %1, %2, 1.0    =>    %3 = FMULrr %1, %2
//                                       %0 = FADDri %3, 1.0
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_MADSPLITS_H
#define ZGPU_BACKEND_MACHINE_MADSPLITS_H

namespace llvm {
class MachineInstr;
class TargetRegisterClass;
} // namespace llvm

namespace zgpu {

bool canSplitMAD(unsigned Opcode);

/// Replaces MAD. The product gets a new register of one of the classes.
void splitMAD(llvm::MachineInstr &MAD, const llvm::TargetRegisterClass &Full,
              const llvm::TargetRegisterClass &Half);

} // namespace zgpu

#endif
