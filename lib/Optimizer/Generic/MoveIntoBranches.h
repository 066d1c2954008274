//===- MoveIntoBranches.h - Work that only some fibers need ---------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_MOVEINTOBRANCHES_H
#define ZGPU_OPTIMIZER_GENERIC_MOVEINTOBRANCHES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

llvm::FunctionPass *createMoveIntoBranchesPass();

} // namespace zgpu

#endif
