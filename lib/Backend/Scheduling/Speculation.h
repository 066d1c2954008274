//===- Speculation.h - What may run before it is known to be needed -------===//

#ifndef ZGPU_BACKEND_SCHEDULING_SPECULATION_H
#define ZGPU_BACKEND_SCHEDULING_SPECULATION_H

namespace llvm {
class MachineBasicBlock;
class MachineInstr;
class MachineRegisterInfo;
} // namespace llvm

namespace zgpu {

/// Does MI do the same, and no harm, when more fibers run it? Elementary functions do, but take so
/// long that most callers leave them where they are.
bool isSpeculatable(const llvm::MachineInstr &MI, const llvm::MachineRegisterInfo &MRI,
                    bool AllowsFunctions = false);

/// The conditional branch that ends a block, maybe with a jump behind it; or null.
llvm::MachineInstr *findConditionalBranch(llvm::MachineBasicBlock &MBB);

} // namespace zgpu

#endif
