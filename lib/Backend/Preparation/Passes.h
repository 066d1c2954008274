//===- Passes.h - IR passes between the optimiser and selection -----------===//

#ifndef ZGPU_BACKEND_PREPARATION_PASSES_H
#define ZGPU_BACKEND_PREPARATION_PASSES_H

#include <cstdint>

namespace llvm {
class AtomicRMWInst;
class FunctionPass;
class LoadInst;
class MDNode;
class MemIntrinsic;
class Module;
class ModulePass;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

/// For outputs that are written more than once; see OutputsLast.cpp.
llvm::ModulePass *createOutputsLast();

/// Loops for atomics that the GPU has no instruction for; see ExpandAtomics.cpp.
llvm::FunctionPass *createExpandAtomics();
/// Does the atomic become such a loop?
bool needsExchangeLoop(const llvm::AtomicRMWInst &I);

/// Gives each load from constant tables a table of its own; see SplitTableLoads.cpp.
llvm::FunctionPass *createSplitTableLoads();

/// Moves tables of constants out of private memory, see MoveTables.cpp. LLVM's inference of address
/// spaces must follow it.
llvm::ModulePass *createMoveTables();
/// Does the module need it?
bool hasPrivateTables(const llvm::Module &M);
/// Does a kernel get a structure by value? Reading it leaves casts as well.
bool hasStructArguments(const llvm::Module &M);

/// Gives callees a copy of what is passed by value; see CopyStructArguments.cpp.
llvm::FunctionPass *createCopyStructArguments();

/// Brings each kernel together with what it calls, in programs that a driver splits; see
/// SortFunctions.cpp.
llvm::ModulePass *createZGPUSortFunctionsPass();

/// For switches of which many cases lead to one block; see SharedCases.cpp.
llvm::FunctionPass *createSharedCases();

/// Branches on constants become jumps. JoinsBlocks: no block is left that isn't needed. See
/// TidyBlocks.cpp.
llvm::FunctionPass *createTidyBlocks(bool JoinsBlocks);

/// Arrays in registers are written in place also under a condition; see WrittenElements.cpp.
llvm::FunctionPass *createWrittenElements();

/// Loops step what they compute of their counters; see StepLoops.cpp.
llvm::FunctionPass *createStepLoops();

/// Carries vectors as one value for each element.
llvm::ModulePass *createZGPUScalarizationPass();

/// Copies and fills of memory become loads and stores of 16 bytes; see MemoryCopies.cpp.
llvm::FunctionPass *createMemoryCopies();
/// Longer ones are loops, and so are loads and stores of longer arrays, structures and vectors that
/// only fill or copy.
constexpr unsigned MostBytesInRows = 256;
/// Does the next write store all that is loaded, and nobody else read it?
bool isStoredWhole(const llvm::LoadInst &Load);

/// Accesses to shared memory add constants themselves; see LocalAddresses.cpp.
llvm::FunctionPass *createLocalAddresses();

/// Cheap arithmetic in place of dear one; see Arithmetic/ZGPUOptimize.h.
llvm::FunctionPass *createZGPUOptimizePass();

/// Moves uniform data into constant registers; see Preload/ZGPUPreamblePreload.cpp.
llvm::ModulePass *createZGPUPreamblePreload(const ZGPUTargetMachine *TM);

/// What the mark of a call says that texture unit and load unit can both do.
struct BalanceCandidate {
  uint32_t Kind;
  bool Flag; ///< it goes to the other unit in any case
};
BalanceCandidate getBalanceCandidateInfo(const llvm::MDNode *Mark);
/// Gives such calls to the unit with less to do; see Balancing.cpp. Standalone: for functions of
/// one block.
llvm::FunctionPass *createIntrinsicBalancing(bool Standalone);

/// Puts constants that instructions can't carry into constant registers.
llvm::ModulePass *createZGPULiteralLoweringPass(const ZGPUTargetMachine *TM);

/// Undefined operands become zero.
llvm::ModulePass *createZGPUUndefInitialization();

/// Merges accesses to neighbours in memory; see NeighbouringAccesses.cpp.
llvm::FunctionPass *createNeighbouringAccesses();

/// For addresses of 64 bits; see Addresses/BreakComplexExpr.h. The argument is an option: accesses
/// to global memory add a distance to their address themselves.
llvm::FunctionPass *createZGPUBreakComplexExpr(bool UseIntegerAddressIntrinsics);

/// Samples that only note which texels they would read; see SamplerFeedback.cpp.
llvm::FunctionPass *createSamplerFeedback();

/// Brings all values into types that have registers.
llvm::FunctionPass *createSelectableTypes();
/// Does the copy become a loop? Others are unrolled in selection.
bool needsCopyLoop(const llvm::MemIntrinsic &I);

/// Short loops become a row of copies; see UnrollLoops.cpp.
llvm::FunctionPass *createUnrollLoops();

/// Arrays in registers become single values where all indices are known; see LooseElements.cpp.
llvm::FunctionPass *createLooseElements();

/// Lets long rows of integer operations wait less; see SideBySide.cpp.
llvm::FunctionPass *createSideBySide();

/// Lets loops step behind the last use of the old value; see StepsLast.cpp.
llvm::FunctionPass *createStepsLast();

/// Computes medium precision two halves at a time; see PairedHalves.cpp. For code that is ready for
/// selection.
llvm::FunctionPass *createPairedHalves();

/// Where registers cost waves, values of medium precision wait in 16 bits; see WaitingHalves.cpp.
llvm::FunctionPass *createWaitingHalves(const ZGPUTargetMachine &TM);

/// Vectors made of scalars, and other forms that selection likes best; see ZGPUISelPrepare.h. The
/// simple pipeline keeps a shader with barriers in one block.
llvm::FunctionPass *createZGPUISelPreparePass(const ZGPUTargetMachine &TM, bool SplitsAtBarriers);

/// Gives the shader behind a preamble a block of its own again; see SplitPreamble.cpp.
llvm::FunctionPass *createSplitPreamble();

} // namespace zgpu

#endif
