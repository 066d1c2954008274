//===- Passes.h - Passes in place of LLVM's own, or beside them -----------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_PASSES_H
#define ZGPU_OPTIMIZER_GENERIC_PASSES_H

namespace llvm {
class Constant;
class FunctionPass;
class Instruction;
} // namespace llvm

namespace zgpu {

/// `gpu-constprop`: it has to run before any pass of LLVM's that folds constants itself.
llvm::FunctionPass *createGpuConstantPropagationPass();

/// Turns local arrays with run-time indices into vectors. Arrays of more than SizeLimit bytes stay
/// as they are, and with TablesOnly all but tables of constants. Those that live together take at
/// most Budget registers of 32 bits; 0: what is usual.
llvm::FunctionPass *createVROAPass(unsigned SizeLimit = 65536, bool TablesOnly = false,
                                   unsigned Budget = 0);
/// Selects one of a few elements without an index; see ChosenElements.cpp.
llvm::FunctionPass *createChosenElementsPass();
llvm::FunctionPass *createElementsOfChainsPass();
/// In the place of LLVM's `mem2reg`; see VariablesToValues.cpp.
llvm::FunctionPass *createVariablesToValuesPass();
/// In the place of LLVM's `adce`; see DeadCode.cpp.
llvm::FunctionPass *createDeadCodePass();
/// In the place of LLVM's `dse`; see DeadStores.cpp.
llvm::FunctionPass *createDeadStoresPass();
/// In the place of LLVM's `gvn`; see PlainGVN.cpp. With SimplifiesAll it does the work of
/// `early-cse`, too, behind passes that write more than is needed.
llvm::FunctionPass *createPlainGVNPass(bool SimplifiesAll = false);
/// Between these two, passes see a uniform as a value that nothing changes, not as memory; see
/// UniformReads.h.
llvm::FunctionPass *createUniformsToValuesPass();
llvm::FunctionPass *createValuesToUniformsPass();
/// Rounds and clamps while it converts. In modules that allow it, detours through half precision
/// go.
llvm::FunctionPass *createConversionFoldingPass();
/// PHIs of vectors become one for each component.
llvm::FunctionPass *createSplitPhisPass();
/// Samples and loads give halves, or numbers of 16 bits, when their readers want nothing else.
llvm::FunctionPass *createNarrowFetchesPass();

/// Elements that a vector doesn't have; see IndicesInRange.cpp. Limits are Early while optimisers
/// may still find out the index, and All in the end. EarlyAndInMemory is for shaders that nobody
/// trusts.
enum class IndexLimits { Early, EarlyAndInMemory, All };
llvm::FunctionPass *createIndicesInRangePass(IndexLimits Which = IndexLimits::All);
/// Arrays that are left in memory begin with zeros; see ClearedArrays.cpp.
llvm::FunctionPass *createClearedArraysPass();
/// Behind the inliner, and again when more indices are known; see KnownIndices.cpp.
llvm::FunctionPass *createKnownIndicesPass();
/// In front of passes that count loops; see LoopsInOrder.cpp.
llvm::FunctionPass *createLoopsInOrderPass();
/// Makes the passes behind it faster; see InstructionsInOrder.cpp.
llvm::FunctionPass *createInstructionsInOrderPass();
llvm::FunctionPass *createUnreachedBlocksPass();
/// Behind the unrolling of loops; see PossibleCases.cpp.
llvm::FunctionPass *createPossibleCasesPass();

// Branches.

/// In front of the inliner and in the beginning; see DefinedResults.cpp.
llvm::FunctionPass *createDefinedResultsPass();
llvm::FunctionPass *createDefinedOperandsPass();
/// Around loop passes; see FrozenValues.cpp.
llvm::FunctionPass *createFreezeValuesPass();
/// Must run before a pass that asks ScalarEvolution, which would follow long rounds of a loop again
/// and again. GpuPassManager adds it itself.
llvm::FunctionPass *createCarriedValuesPass();
/// Around LLVM's combiner, only what it may find out to be undefined stays frozen.
llvm::FunctionPass *createFreezeForCombinerPass();
llvm::FunctionPass *createThawValuesPass(bool ForCombiner = false);
// What these passes do with each instruction, for others that unroll loops.
bool limitShiftDistance(llvm::Instruction &I);
/// Known with Number in the place of what is undefined; for vectors that of an element.
llvm::Constant *fillUndefined(llvm::Constant &Known, llvm::Constant &Number);
/// Undefined operands of I become numbers when it computes something of them, branches or chooses
/// an element.
bool defineOperands(llvm::Instruction &I);
/// PHIs that get nothing on any way, such as an array that no round of a loop writes, are 0. Others
/// that bring only one value go, too.
bool defineMissingValues(llvm::Function &F);
/// Simple, which LLVM has found to be the same as I or null. What it calls undefined is 0.
llvm::Value *defineResult(const llvm::Instruction &I, llvm::Value *Simple);
/// Elements of vectors that only run time chooses are frozen while functions are inlined: loops
/// would get slower.
bool freezeValue(llvm::Instruction &I, bool WithElements = false);
bool thawValue(llvm::Instruction &I, bool ForCombiner = false);
/// Makes functions short before they are inlined; see MergeBlocks.cpp.
llvm::FunctionPass *createMergeBlocksPass(bool KeepsMain);
/// For functions that call one another in long rows; see InlineFromAbove.cpp.
llvm::ModulePass *createInlineFromAbovePass();
/// LLVM's `jump-threading`, where a driver's thread has enough stack for it.
llvm::FunctionPass *createThreadJumpsPass();
/// Switches that only choose values; see SwitchedValues.cpp.
llvm::FunctionPass *createSwitchedValuesPass(bool IsEarly);
/// Short ways of a branch become selects.
llvm::FunctionPass *createIfConversionPass();
/// Loads and arithmetic that only some fibers need; see MoveIntoBranches.cpp.
llvm::FunctionPass *createMoveIntoBranchesPass();
/// Samples and functions that both sides of a branch need; see CallsOfBothArms.cpp.
llvm::FunctionPass *createCallsOfBothArmsPass();

// Loops.

/// LLVM's `loop-rotate` for all loops of a function at once. Nothing asks for ScalarEvolution in
/// front of it, which would spend more time on forgetting values than the rotation takes.
llvm::FunctionPass *createRotateLoopsPass();
/// In front of all passes that count loops; see CountedWays.cpp.
llvm::FunctionPass *createCountedWaysPass();
/// The same; see CountersThatMeet.cpp.
llvm::FunctionPass *createCountersThatMeetPass();
/// Costly expressions of a loop's counter become tables.
llvm::FunctionPass *createPrecomputeLoopPass();

/// What is the same in all rounds is computed in front of the loop; see HoistInvariants.cpp.
llvm::FunctionPass *createHoistInvariantsPass();

/// What uniforms decide in each round or again and again is decided once; see UniformChoices.cpp.
llvm::FunctionPass *createUniformChoicesPass(bool LeavesLoops);

} // namespace zgpu

#endif
