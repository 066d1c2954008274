//===- Passes.h - What a front end could say becomes what the GPU can do --===//

#ifndef ZGPU_OPTIMIZER_LOWERING_PASSES_H
#define ZGPU_OPTIMIZER_LOWERING_PASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;
} // namespace llvm

namespace zgpu {

/// Loads, stores, PHIs and selects of whole structures and arrays are split by element.
llvm::FunctionPass *createLowerAggregatesPass();

/// Accesses to images and queries, which front ends write by name, get slots.
llvm::FunctionPass *createLowerHighLevelIntrinsicsPass();

/// Some calls that kernels make have a short form; see KernelCalls.cpp. Goes before the images.
llvm::FunctionPass *createKernelCallsPass();

/// exp, pow, fmod and others that clang makes intrinsics of; see KernelMath.cpp. Goes behind
/// inlining.
llvm::ModulePass *createKernelMathPass();

/// Kernels access each of their images by its own call; see ImageChoices.cpp. Goes before the
/// images.
llvm::FunctionPass *createImageChoicesPass();

/// Cooperative matrices become plain values of each lane. Runs while memory is still accessed by
/// pointers. The vectors of the front ends are longer than what a lane holds: scalarise them
/// afterwards.
llvm::FunctionPass *createLowerCooperativeMatricesPass();

/// Resources and other fibers move 64-bit integers by words. Goes before unified expansion.
llvm::FunctionPass *createLowerInt64IntrinsicsPass();

} // namespace zgpu

#endif
