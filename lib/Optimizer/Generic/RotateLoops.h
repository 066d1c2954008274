//===- RotateLoops.h - Loops with their condition at the end --------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_ROTATELOOPS_H
#define ZGPU_OPTIMIZER_GENERIC_ROTATELOOPS_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// LLVM's `loop-rotate` for all loops of a function at once. Nothing asks for ScalarEvolution in
/// front of it, which would spend more time on forgetting values than the rotation takes.
llvm::FunctionPass *createRotateLoopsPass();

} // namespace zgpu

#endif
