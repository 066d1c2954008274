//===- Passes.h - The passes that the pipeline adds -----------------------===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_PASSES_H
#define ZGPU_OPTIMIZER_PIPELINE_PASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;
} // namespace llvm

namespace zgpu {

/// Globals that the shader reads and writes like locals become locals.
llvm::ModulePass *createReplaceGlobalLoadStorePass(bool KeepsHelperFlag = false);

/// What an `invariant` or `precise` value depends on is computed as it is written.
/// \p KeepMultiplyByOne lets a multiplication by 1.0 be folded all the same.
llvm::FunctionPass *createPropagateInvariantPass(bool KeepMultiplyByOne);
llvm::ModulePass *createPropagatePrecisePass();

/// Sums of products take a multiply-add where their text says so; see FuseProducts.cpp.
llvm::FunctionPass *createFuseProductsPass();

/// Who gets a lock works before the others try again; see HeldLocks.cpp.
llvm::FunctionPass *createHeldLocksPass();

/// Vector variables with equal elements become scalar ones.
llvm::FunctionPass *createSimplifyVectorAllocaPass();

/// Conditions of switches in registers that can be compared.
llvm::FunctionPass *createWideSwitchesPass();

/// Pixels that were dropped can't stay in a loop for ever. Variables must be values already, or the
/// counters of loops aren't known.
llvm::FunctionPass *createDroppedPixelsPass();

/// Discarded and ended invocations: `kill`, and a return where nothing may follow.
llvm::FunctionPass *createLowerToKillPass();

/// A geometry shader runs once for each vertex, and leaves where it emits its own.
llvm::FunctionPass *createOpenGLGSLoweringPass();

/// Population counts that a shader spells out become one instruction.
llvm::FunctionPass *createEarlySimplifyInstructionsPass();

/// `if (condition) discard;` becomes a kill with a condition.
llvm::FunctionPass *createKillFoldingPass();

/// Clamps, kills, shuffles and texture gradients in the forms that cost least.
llvm::FunctionPass *createInstPatternMatchPass();

/// Which types of 16 bits are always of medium precision, since the shader has no others. The
/// module doesn't say it, so only who has the front end's word knows.
struct MediumTypes {
  bool Integers = false, Halves = false;
};
/// Arrays of medium precision hold 32 bits.
llvm::FunctionPass *createWideArraysPass(MediumTypes Medium);
/// Medium precision that would swing between both widths is computed in 32 bits. \p IsFirst: LLVM's
/// combiner comes later.
llvm::FunctionPass *createWideArithmeticPass(MediumTypes Medium, bool IsFirst);

/// Fragment shaders compute in half precision what ends in a colour.
llvm::FunctionPass *createFSOutFullpToHalfpPass();

/// Texture samples and derivatives that an earlier call has answered already.
llvm::FunctionPass *createDerivativeMergingPass();

/// What is multiplied with a shadow is only computed in the light.
llvm::FunctionPass *createPartialDelinearizationPass();

/// Blocks in the order in which they run, those of a loop together.
llvm::FunctionPass *createReorderFunctionInSCCOrderPass();

/// Weighted sums of texture samples take two at once. \p AllowsHalfCoordinates: coordinates that
/// were computed in half precision may be computed again as floats.
llvm::FunctionPass *createSamplePackingPass(bool AllowsHalfCoordinates);

/// Fences and barriers don't wait for global memory where no access could disturb another one.
llvm::ModulePass *createMemoryFenceOptimizationPass();

} // namespace zgpu

#endif
