//===- Passes.h - The machine passes around register allocation -----------===//

#ifndef ZGPU_BACKEND_MACHINE_PASSES_H
#define ZGPU_BACKEND_MACHINE_PASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

// Before selection.

/// Records which functions the kernels of a module reach and what these use.
llvm::ModulePass *createZGPUCallGraphSCCPass(const ZGPUTargetMachine *TM);

// Between selection and register allocation.

/// Lays out local memory, once for the module.
llvm::FunctionPass *createZGPULocalAddrAlloc();
/// Deletes instructions whose results nobody reads; see DeadMI.cpp.
llvm::FunctionPass *createDeadMI();
/// Computes before a loop what doesn't change in it; see LoopInvariants.cpp.
llvm::FunctionPass *createLoopInvariants();
/// Computes before a branch what all its ways compute; see CodeHoisting.cpp.
llvm::FunctionPass *createMachineGCHPass();
/// Computes equal values once; see CommonInstructions.cpp.
enum class CommonScope {
  Everything,
  CopiesOfUniforms, ///< which can't cost many registers
  NearInBlock       ///< behind the scheduler: where no register lives longer for it
};
/// Most: how many instructions of a function go at most.
llvm::FunctionPass *createCommonInstructions(CommonScope Scope, unsigned Most);
/// Computes values where they are read, and kills fibers early; see ZGPUMachineSink.cpp.
llvm::FunctionPass *createZGPUMachineSink();
/// Moves numbers and constants next to their readers; see CheapMoves.cpp.
llvm::FunctionPass *createCheapMoves();
/// Writes a0 again where something has spoilt it; see AddressWrites.cpp.
llvm::FunctionPass *createZGPUPostSchedFixups();
/// Lets the scalar pipe run the preamble before the shader starts; see ZGPUEarlyPreamble.h.
llvm::FunctionPass *createZGPUEarlyPreamble();
/// Places symbols in constant registers, once for the module, and names these in the operands.
llvm::FunctionPass *createZGPUConstRegAlloc();
/// Lets the hardware interpolate and fetch before the shader starts; see FirstInstructions.h.
llvm::FunctionPass *createZGPUPixelInterpolatorOptimizer();
/// Marks where arithmetic reads a register for the last time; see FastKillFlags.cpp.
llvm::FunctionPass *createFastKillFlags();
/// Before LLVM's elimination of PHIs.
llvm::FunctionPass *createVirtualPHIInputs();
/// Copies values that inline assembly and matrix products overwrite; see OverwrittenValues.cpp.
llvm::FunctionPass *createOverwrittenValues();

// Behind register allocation.

/// Gives the sources of an operation registers from different lanes; see RegRenamer.cpp.
llvm::FunctionPass *createZGPURegRenamer();
/// Finds out how many groups of fibers wait at a time; see ZGPUResumeCount.cpp.
llvm::FunctionPass *createZGPUResumeCount();
/// Saves registers around barriers when a work group doesn't fit into the register file.
llvm::FunctionPass *createZGPUPostRAFixups();
/// Turns allocated code into code that the encoder knows; see ZGPURegRewriter.h.
llvm::FunctionPass *createZGPURegRewriterPass();

/// Around LLVM's merging of equal block ends.
llvm::FunctionPass *createTailMergeMarks();
llvm::FunctionPass *createMergedResources();
/// Puts blocks where ways meet behind all these ways; see JoinsLast.cpp.
llvm::FunctionPass *createJoinsLast();
/// Moves the block that ends the function to the end of the layout.
llvm::FunctionPass *createExitBlockLast();

// On finished code.

/// Removes what is left of the compiler's own instructions and registers.
llvm::FunctionPass *createZGPUPreEmit();
/// Adds counters for the driver's profile.
llvm::FunctionPass *createProfilingInstrumentation();
/// Says from where on a wave needs no inputs, helper lanes or memory.
llvm::FunctionPass *createZGPUAttrInserter();
/// Lets every instruction wait for everything before it, in place of the latency handler.
llvm::FunctionPass *createZGPUSafeModeNopInserter();
/// Counts what the choice between single and double waves depends on.
llvm::FunctionPass *createCollectWaveSizeStats();
/// Counts waiting groups of fibers again, now by the final layout.
llvm::FunctionPass *createZGPUFinalResumeCount();
/// Notes which registers a called function touches; see RegisterUsage.cpp.
llvm::FunctionPass *createRegisterUsage();

} // namespace zgpu

#endif
