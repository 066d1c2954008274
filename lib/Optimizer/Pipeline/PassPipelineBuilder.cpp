#include "Optimizer/Pipeline/PassPipelineBuilder.h"
#include "Analysis/AccessPatterns/MemoryAccessPatternAnalysis.h"
#include "Foundation/PassTuning.h"
#include "Foundation/Verifier.h"
#include "Optimizer/Generic/AllocaPromotion.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Pipeline/OpenGLWorkarounds.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Scalar/SplitArrayOfStruct.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/TypeBasedAliasAnalysis.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/IPO.h"
#include "llvm/Transforms/IPO/AlwaysInliner.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Scalar/GVN.h"
#include "llvm/Transforms/Scalar/Scalarizer.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/SimplifyCFGOptions.h"
#include "llvm/Transforms/Utils/UnifyFunctionExitNodes.h"

using namespace llvm;

static cl::opt<bool> DisableFastOptMode("disable-fast-opt-mode", cl::init(false),
                                        cl::desc("Disable fast opt mode for RODeza"));
static cl::opt<bool> DisableExtraPasses("disable-extra-passes", cl::init(false),
                                        cl::desc("Aggressively disable extra passes"));
static cl::opt<unsigned> DefaultIfConvertThreshold("if-convert-threshold", cl::init(30),
                                                   cl::desc("max fold cost for if conversion"));
static cl::opt<bool> EnableGVNBeforeLoop("enable-gvn-before-loop", cl::init(true));
static cl::opt<bool> VerifyFirst("verify-gl-prebc", cl::init(false));
static cl::opt<bool> VerifyOptimizer("verify-gl-postinitial-xform-bc", cl::init(false));
static cl::opt<bool> EnableAccessPatterns("enable-me-mapa", cl::init(false), cl::Hidden,
                                          cl::desc("Run locality analysis pass at IR level"));

// Accepted for the sake of callers that still send them.
static cl::opt<std::string> TimerFile("zglc-timer-file", cl::init(""),
                                      cl::desc("CSV Filename with path to store zglc timer data"));
static cl::opt<bool> BB36Vectorizer("bb36-vectorizer", cl::init(false),
                                    cl::desc("Use the BB vectorization pass from 3.6"));
static cl::opt<bool>
    NoBBVectorizer("no-bb-vectorizer", cl::init(false),
                   cl::desc("Do not run BB vectorization pass as part of vectorization"));
static cl::opt<bool> SLPVectorize("slp-vectorize", cl::init(true),
                                  cl::desc("Run SLP vectorization pass as part of vectorization"));
static cl::opt<bool> EnableLoopInterchange("enable-loop-interchange", cl::init(false));
static cl::opt<bool> EarlyScalarization("enable-early-scalarization", cl::init(false),
                                        cl::desc("Enable early scalarization"));
static cl::opt<bool> UnifyLdcTypes("enable-ldc-return-type-unification", cl::init(true));

namespace zgpu {

/// What a uniform branch may cost before it stays one.
static constexpr unsigned DefaultUniformThreshold = 7;

bool isFastOptModeDisabled() { return DisableFastOptMode; }

static void addOnce(PassPlan &Plan, PassPipelineBuilder::Maker &Make) {
  if (Make)
    Plan.add(std::exchange(Make, nullptr));
}

void PassPipelineBuilder::applyTuningOptions(Module &M, unsigned IfConvertThreshold,
                                             unsigned UniformThreshold) const {
  setSimplifyCFGFlags(M, IfConvertThreshold ? IfConvertThreshold : DefaultIfConvertThreshold,
                      /*ExtraInstructions=*/1,
                      UniformThreshold ? UniformThreshold : DefaultUniformThreshold);
  setInstCombineFlags(M, InstCombineMaxIterations, /*DisableFortifiedCalls=*/1);
  setLoopUnrollFactor(M, LoopUnrollFactor);
}

/// LLVM's combiner folds constants as the host computes them, so ours go first. It would look at
/// the whole shader again and again until it finds nothing, but hardly ever finds much behind the
/// first round.
void PassPipelineBuilder::addInstCombine(PassPlan &Plan) const {
  // LLVM's combiner asks for the dominator of each reader of what it changes, and blocks that
  // nobody enters have none.
  Plan.add(createUnreachedBlocksPass);
  Plan.add(createGpuConstantPropagationPass);
  if (EarlyScalarization)
    Plan.add(createScalarizerPass);
  Plan.add([] { return createInstructionCombiningPass(/*MaxIterations=*/1); });
}

void PassPipelineBuilder::addWideArithmetic(PassPlan &Plan, bool IsFirst) const {
  Plan.add([Medium = Medium, IsFirst] { return createWideArithmeticPass(Medium, IsFirst); });
}

void PassPipelineBuilder::addArrayReplacement(PassPlan &Plan) const {
  Plan.add([Budget = ArrayRegisters] {
    return createVROAPass(/*SizeLimit=*/65536, /*TablesOnly=*/false, Budget);
  });
  // Elements that nobody has written are undefined now.
  Plan.add(createDefinedOperandsPass);
  addWideArithmetic(Plan, /*IsFirst=*/false);
}

void PassPipelineBuilder::addIndexLimits(PassPlan &Plan) const {
  Plan.add([Which = IsUntrusted ? IndexLimits::EarlyAndInMemory : IndexLimits::Early] {
    return createIndicesInRangePass(Which);
  });
}

void PassPipelineBuilder::addCFGSimplification(PassPlan &Plan) const {
  Plan.add(createKillFoldingPass);
  Plan.add([] { return createCFGSimplificationPass(SimplifyCFGOptions()); });
}

/// if (mode == 0) return a; if (mode == 1) return b; ...
static bool hasManyCases(const Function &F) {
  constexpr unsigned ManyCases = 8;
  return any_of(F.args(), [](const Argument &A) {
    return count_if(A.users(), [](const User *U) {
             const auto *Compare = dyn_cast<ICmpInst>(U);
             return Compare && Compare->isEquality() && isa<ConstantInt>(Compare->getOperand(1));
           }) >= ManyCases;
  });
}

void PassPipelineBuilder::populateInitialPipeline(PassPlan &Plan) {
  if (VerifyFirst)
    Plan.add([] { return createVerifierPass(/*IsFatal=*/false); });
  if (HasInt64Capability) {
    Plan.add(createReplaceIDIVPass);
    HasInt64Capability = false;
  }
  addOnce(Plan, PrecisePass);
  if (HasInvariant)
    Plan.add(createFuseProductsPass);
  if (MakeInliner) {
    if (AliasAnalysisBeforeInliner) {
      Plan.add(createTypeBasedAAWrapperPass);
      Plan.add(createBasicAAWrapperPass);
    }
    Plan.add(createVariablesToValuesPass);
    Plan.add(createDefinedResultsPass);
    Plan.add([] { return createMergeBlocksPass(/*KeepsMain=*/true); });
    // LLVM makes a switch of many cases only where few blocks lead to it. Behind a call with many
    // returns it would make two.
    if (!ReducedOptimization)
      Plan.add([] { return createCFGSimplificationPass(SimplifyCFGOptions(), hasManyCases); });
    Plan.add(std::exchange(MakeInliner, nullptr));
  }
  Plan.add(createGlobalDCEPass);
  if (LowerDemoteAndTerminate) { // dropped pixels depend on what loops count, and up to where
    if (!GeometryLoweringPass)   // it finds outputs by their globals
      Plan.add([] { return createReplaceGlobalLoadStorePass(/*KeepsHelperFlag=*/true); });
    Plan.add(createVariablesToValuesPass);
    addWideArithmetic(Plan, /*IsFirst=*/true);
    Plan.add(createDroppedPixelsPass);
    Plan.add(createLowerToKillPass);
    Plan.add(createUnifyFunctionExitNodesPass);
  }
  if (GeometryLoweringPass) { // it wants one address for each place in memory
    Plan.add(createVariablesToValuesPass);
    Plan.add(createDefinedResultsPass);
    Plan.add(createGpuConstantPropagationPass); // or LLVM folds them as the host would
    Plan.add([] { return createEarlyCSEPass(); });
  }
  addOnce(Plan, GeometryLoweringPass);
  Plan.add([] { return createReplaceGlobalLoadStorePass(); });
  Plan.add(createKnownIndicesPass);
}

void PassPipelineBuilder::populateUnrolling(PassPlan &Plan) const {
  // To forget all that is known of counters takes less time than to find what reads them.
  const auto MakeUnroller = [] {
    return createLoopUnrollPass(/*OptLevel=*/2, /*OnlyWhenForced=*/false, /*ForgetAllSCEV=*/true);
  };
  Plan.add(MakeUnroller);
  // Some loops inside have fixed bounds only now: for (j = 0; j < i; ++j).
  Plan.add(createUnreachedBlocksPass);
  Plan.add(MakeUnroller);
  Plan.add(createPossibleCasesPass);
  if (DisableScalarRepl)
    return;
  // Arrays that loops counted through have known indices now.
  Plan.add(createGpuConstantPropagationPass);
  Plan.add(createKnownIndicesPass);
  Plan.add(createArrayCopyElisionPass);
  Plan.add(createSplitArrayOfStructPass);
  Plan.add(createSROAPass);
  addArrayReplacement(Plan);
  Plan.add(createElementsOfChainsPass); // all rounds of a short loop write to the same array
  addIndexLimits(Plan);
  if (!IsForRays) // what is in registers while a ray is on its way must be saved
    Plan.add(createCarriedElementsPass);
}

void PassPipelineBuilder::addLoopPasses(PassPlan &Plan) const {
  Plan.add(createCountedWaysPass);
  if (!LeavesArrays && !DisableUnrollLoops && !SkipLoopUnroll &&
      !UnrollFactor::limitsCopies(LoopUnrollFactor))
    Plan.add(createRoundsOfArraysPass);
  Plan.add(createFreezeValuesPass);
  Plan.add(createRotateLoopsPass);
  Plan.add(createPrecomputeLoopPass); // while counters are compared with `<`
  Plan.add(createCountersThatMeetPass);
  Plan.add(createUniformsToValuesPass);
  Plan.add(createLoopsInOrderPass);
  // It walks back to the function's start for each load that it moves.
  if (!ReducedOptimization && !SkipHoisting) {
    Plan.add(createHoistInvariantsPass);
    Plan.add([] { return createLICMPass(); });
  }
  Plan.add(createIndVarSimplifyPass);
  Plan.add(createLoopDeletionPass);
  Plan.add([] { return createPlainGVNPass(); });
  Plan.add(createValuesToUniformsPass);
  if (unrollsLoops()) {
    if (!UnrollFactor::limitsCopies(LoopUnrollFactor))
      Plan.add([] { return createUniformChoicesPass(/*LeavesLoops=*/false); });
    // Before anybody asks for ScalarEvolution: it would have to forget each value that gets a PHI
    // here, one by one.
    Plan.add(createLCSSAPass);
    Plan.add(createLoopsInOrderPass);
    Plan.add(createLoopInterchangePass);
    populateUnrolling(Plan);
  }
  if (!ReducedOptimization) {
    // Jump threading moves all that it has merged so far for each further block of a row. Rows of
    // rounds have known branches between them.
    Plan.add(createUnreachedBlocksPass);
    Plan.add([] { return createMergeBlocksPass(/*KeepsMain=*/false); });
    Plan.add(createThreadJumpsPass);
    Plan.add(createPossibleCasesPass);
  }
  Plan.add(createInstructionsInOrderPass);
}

void PassPipelineBuilder::populateOptimizationPipeline(PassPlan &Plan) {
  Plan.add(createDefinedResultsPass);
  if (AlwaysInlineFirst) {
    Plan.add([] { return createAlwaysInlinerLegacyPass(); });
    Plan.add(createVariablesToValuesPass);
    AlwaysInlineFirst = false;
  }
  if (VerifyOptimizer)
    Plan.add([] { return createVerifierPass(/*IsFatal=*/false); });
  Plan.add(createLowerAggregatesPass);
  Plan.add(createSimplifyVectorAllocaPass);
  Plan.add(createTypeBasedAAWrapperPass);
  Plan.add(createLoopRerollPass);
  Plan.add(createVariablesToValuesPass);
  Plan.add(createHeldLocksPass);
  if (MayHaveLongChains)
    Plan.add(createElementsOfChainsPass);
  addOnce(Plan, InvariantPass);
  Plan.add([Medium = Medium] { return createWideArraysPass(Medium); });
  addWideArithmetic(Plan, /*IsFirst=*/true);

  const bool SimplifiesEarly = !ReducedOptimization && !LateCFGSimplification;
  if (SimplifiesEarly) {
    addCFGSimplification(Plan);
    // Jumps from one switch into the next would tie them together.
    Plan.add([] { return createSwitchedValuesPass(/*IsEarly=*/true); });
    Plan.add(createThreadJumpsPass);
  }
  Plan.add(createEarlySimplifyInstructionsPass);
  Plan.add([] { return createThawValuesPass(/*ForCombiner=*/true); });
  addIndexLimits(Plan);
  // Without loops and arrays the last combiner finds all that this one would.
  if (DisableLoopPasses && DisableScalarRepl)
    Plan.add(createGpuConstantPropagationPass);
  else
    addInstCombine(Plan);
  Plan.add(createOpenGLWorkaroundsPass);
  if (EarlyMemCpyOpt)
    Plan.add(createMemCpyOptPass);
  if (!DisableScalarRepl) {
    Plan.add(createKnownIndicesPass);
    Plan.add(createPrivateCopiesPass);
    Plan.add(createArrayCopyElisionPass);
    Plan.add(createSplitArrayOfStructPass);
    if (MayHaveLongChains)
      Plan.add(createVariablesToValuesPass);
    Plan.add(createSROAPass);
    if (IsForRays) { // what a shader keeps while it waits for a ray is better off in memory
      Plan.add([] { return createVROAPass(/*SizeLimit=*/16, /*TablesOnly=*/true); });
      Plan.add(createDefinedOperandsPass);
    } else if (unrollsLoops()) {
      Plan.add([Budget = ArrayRegisters] {
        return createVROABeforeUnrolling(/*SizeLimit=*/65536, Budget);
      });
      Plan.add(createDefinedOperandsPass);
    } else {
      addArrayReplacement(Plan);
    }
    if (MayHaveLongChains)
      Plan.add(createElementsOfChainsPass);
  }
  addIndexLimits(Plan);
  if (!HasPreamble) // it multiplies the matrices for all vertices
    Plan.add(createMatrixChainsPass);
  if (!DisableExtraPasses)
    Plan.add(createArithmeticChoicesPass);
  addGeneralPasses(Plan);
  addFinalPasses(Plan);
}

/// Control flow, sums and loops, now that arrays have become values.
void PassPipelineBuilder::addGeneralPasses(PassPlan &Plan) {
  if (!ReducedOptimization && LateCFGSimplification) {
    addCFGSimplification(Plan);
    Plan.add(createThreadJumpsPass);
  }
  if (!DisableExtraPasses && !DisableLoopPasses) // it mostly finds out how far counters get
    Plan.add(createCorrelatedValuePropagationPass);
  if (!ReducedOptimization)
    addCFGSimplification(Plan);
  if (!DisableExtraPasses)
    Plan.add([] { return createScalarVectorReassociatePass(/*LeavesLoops=*/true); });
  Plan.add(createDeadCodePass);
  if (!DisableLoopPasses)
    addLoopPasses(Plan);

  Plan.add(createChosenElementsPass);
  if (UseEarlyCSE) {
    Plan.add([] { return createEarlyCSEPass(); });
  } else {
    Plan.add([] { return createPlainGVNPass(); });
  }
  if (!ReducedOptimization) { // a row of branches asks for the same value now
    if (DisableLoopPasses)
      Plan.add(createThreadJumpsPass);
    Plan.add([] { return createUniformChoicesPass(/*LeavesLoops=*/true); });
  }
  if (!ReducedOptimization)
    Plan.add(createCallsOfBothArmsPass);
  Plan.add(createDerivativeMergingPass);
  if (!DisableLateMemCpyOpt && EarlyMemCpyOpt)
    Plan.add(createMemCpyOptPass);
  Plan.add([] { return createThawValuesPass(); });
  Plan.add(createPartialDelinearizationPass);
}

/// What the back end wants to find.
void PassPipelineBuilder::addFinalPasses(PassPlan &Plan) {
  if (!ReducedOptimization) {
    addCFGSimplification(Plan);
    Plan.add([] { return createSwitchedValuesPass(/*IsEarly=*/false); });
    Plan.add(createIfConversionPass);
    Plan.add(createMoveIntoBranchesPass);
  }
  if (ConvertFSOutputsToHalf)
    Plan.add(createFSOutFullpToHalfpPass);
  Plan.add(createConversionFoldingPass);
  Plan.add(createFreezeForCombinerPass);
  addInstCombine(Plan);
  Plan.add([] { return createThawValuesPass(); });
  if (!DisableLoopPasses || !DisableScalarRepl) // arrays may lie in memory
    Plan.add(createKnownIndicesPass);
  Plan.add(createReorderFunctionInSCCOrderPass);
  if (!DisableExtraPasses) {
    Plan.add(createShortChoicesPass);
    Plan.add(createSquaredLengthsPass);
    Plan.add(createSharedFactorsPass);
  }
  if (!DisableExtraPasses && !DisableLoopPasses) // unrolled loops have new sums
    Plan.add([] { return createScalarVectorReassociatePass(/*LeavesLoops=*/false); });
  Plan.add(createInstPatternMatchPass);
  if (BranchOnSwitches) {
    Plan.add(createUnIfConversionPass);
    Plan.add(createLoopSimplifyPass); // what only a loop needs gets a place in front of it
    Plan.add(createAdvSinkPass);
  }
  Plan.add(createVariablesToValuesPass);
  if (IsUntrusted)
    Plan.add(createClearedArraysPass);
  Plan.add(createDeadStoresPass);
  Plan.add(createScalarSizeReductionPass);
  if (!DisableMergeReturn)
    Plan.add(createUnifyFunctionExitNodesPass);
  if (FinalMemCpyOpt)
    Plan.add(createMemCpyOptPass);
  Plan.add(createWideSwitchesPass);
  // The back end compares with one case after the other. A tree needs three compares for eight.
  Plan.add(createLowerSwitchPass);
  if (EnableAccessPatterns)
    Plan.add([] { return new MemoryAccessPatternAnalysis; });
}

void PassPipelineBuilder::populateLatePipeline(PassPlan &Plan) {
  Plan.add(createDefinedResultsPass);
  addOnce(Plan, InvariantPass);
  Plan.add(createTypeBasedAAWrapperPass);
  Plan.add(createLowerAggregatesPass);
  Plan.add(createVariablesToValuesPass);
  Plan.add(createHeldLocksPass);
  Plan.add([Medium = Medium] { return createWideArraysPass(Medium); });
  addWideArithmetic(Plan, /*IsFirst=*/true);
  Plan.add(createEarlySimplifyInstructionsPass);
  addIndexLimits(Plan); // of vectors
  Plan.add(createGpuConstantPropagationPass);
  if (!ReducedOptimization)
    addCFGSimplification(Plan);
  // It compares each load of a structure with all that may have written to it. Where there are
  // thousands, SROA makes them values first.
  if (!MayHaveLongChains)
    Plan.add([] { return createEarlyCSEPass(); });
  Plan.add(createDeadCodePass);
  Plan.add(createSplitArrayOfStructPass);
  Plan.add(createSROAPass);
  addArrayReplacement(Plan);
  addIndexLimits(Plan); // of arrays
  Plan.add(createDeadCodePass);
  if (!ReducedOptimization)
    addCFGSimplification(Plan);
  Plan.add(createVariablesToValuesPass);
  if (EnableGVNBeforeLoop) {
    Plan.add(createGpuConstantPropagationPass);
    Plan.add([] { return createPlainGVNPass(); });
  }
  Plan.add(createGpuConstantPropagationPass);
  Plan.add(createSCCPPass);
  addInstCombine(Plan);
  if (!ReducedOptimization)
    Plan.add(createThreadJumpsPass);
  Plan.add([] { return createThawValuesPass(); });
  if (IsUntrusted)
    Plan.add(createClearedArraysPass);
  Plan.add(createDeadStoresPass);
  if (EnableAccessPatterns)
    Plan.add([] { return new MemoryAccessPatternAnalysis; });
}

} // namespace zgpu
