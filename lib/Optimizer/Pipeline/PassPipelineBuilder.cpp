#include "Optimizer/Pipeline/PassPipelineBuilder.h"
#include "Analysis/AccessPatterns/MemoryAccessPatternAnalysis.h"
#include "Foundation/PassTuning.h"
#include "Foundation/Verifier.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Scalar/SplitArrayOfStruct.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/TypeBasedAliasAnalysis.h"
#include "llvm/IR/LegacyPassManager.h"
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

void PassPipelineBuilder::addPass(legacy::PassManagerBase &PM, Pass *P) const { PM.add(P); }

void PassPipelineBuilder::addOwned(legacy::PassManagerBase &PM, std::unique_ptr<Pass> &P) const {
  if (P)
    addPass(PM, P.release());
}

void PassPipelineBuilder::applyTuningOptions(Module &M, unsigned IfConvertThreshold,
                                             unsigned UniformThreshold) const {
  setSimplifyCFGFlags(M, IfConvertThreshold ? IfConvertThreshold : DefaultIfConvertThreshold,
                      /*ExtraInstructions=*/1,
                      UniformThreshold ? UniformThreshold : DefaultUniformThreshold);
  setInstCombineFlags(M, InstCombineMaxIterations, /*DisableFortifiedCalls=*/1);
  setLoopUnrollFactor(M, LoopUnrollFactor);
}

/// LLVM's combiner folds constants as the host computes them, so ours go first. It looks at the
/// whole shader again and again until it finds nothing, at most MostRounds times; 0: no limit.
void PassPipelineBuilder::addInstCombine(legacy::PassManagerBase &PM, unsigned MostRounds) const {
  addPass(PM, createGpuConstantPropagationPass());
  if (EarlyScalarization)
    addPass(PM, createScalarizerPass());
  addPass(PM, MostRounds ? createInstructionCombiningPass(MostRounds)
                         : createInstructionCombiningPass());
}

void PassPipelineBuilder::addCFGSimplification(legacy::PassManagerBase &PM) const {
  addPass(PM, createKillFoldingPass());
  addPass(PM, createCFGSimplificationPass(SimplifyCFGOptions()));
}

void PassPipelineBuilder::populateInitialPipeline(legacy::PassManagerBase &PM) {
  if (VerifyFirst)
    addPass(PM, createVerifierPass(/*IsFatal=*/false));
  if (HasInt64Capability) {
    addPass(PM, createReplaceIDIVPass());
    HasInt64Capability = false;
  }
  addOwned(PM, PrecisePass);
  if (InvariantPass)
    addPass(PM, createFuseProductsPass());
  if (Inliner) {
    if (AliasAnalysisBeforeInliner) {
      addPass(PM, createTypeBasedAAWrapperPass());
      addPass(PM, createBasicAAWrapperPass());
      addPass(PM, createPromoteMemoryToRegisterPass());
    }
    addPass(PM, std::exchange(Inliner, nullptr));
  }
  addPass(PM, createGlobalDCEPass());
  if (LowerDemoteAndTerminate) {
    addPass(PM, createLowerToKillPass());
    addPass(PM, createUnifyFunctionExitNodesPass());
  }
  addOwned(PM, GeometryLoweringPass);
  addPass(PM, createReplaceGlobalLoadStorePass());
}

void PassPipelineBuilder::addLoopPasses(legacy::PassManagerBase &PM) const {
  addPass(PM, createRotateLoopsPass());
  addPass(PM, createPrecomputeLoopPass()); // while counters are compared with `<`
  addPass(PM, createUniformsToValuesPass());
  if (!ReducedOptimization) // it walks back to the function's start for each load that it moves
    addPass(PM, createLICMPass());
  addPass(PM, createIndVarSimplifyPass());
  addPass(PM, createLoopDeletionPass());
  addPass(PM, createPlainGVNPass());
  addPass(PM, createValuesToUniformsPass());
  if (!DisableUnrollLoops && !SkipLoopUnroll) {
    // Before anybody asks for ScalarEvolution: it would have to forget each value that gets a PHI
    // here, one by one.
    addPass(PM, createLCSSAPass());
    addPass(PM, createLoopInterchangePass());
    addPass(PM, createLoopUnrollPass());
    // Arrays that loops fill or copy have known indices now.
    if (!DisableScalarRepl) {
      addPass(PM, createArrayCopyElisionPass());
      addPass(PM, createVROAPass());
    }
  }
  if (!ReducedOptimization)
    addPass(PM, createJumpThreadingPass());
}

void PassPipelineBuilder::populateOptimizationPipeline(legacy::PassManagerBase &PM) {
  if (AlwaysInlineFirst) {
    addPass(PM, createAlwaysInlinerLegacyPass());
    addPass(PM, createPromoteMemoryToRegisterPass());
    AlwaysInlineFirst = false;
  }
  if (VerifyOptimizer)
    addPass(PM, createVerifierPass(/*IsFatal=*/false));
  addPass(PM, createLowerAggregatesPass());
  addPass(PM, createSimplifyVectorAllocaPass());
  addPass(PM, createTypeBasedAAWrapperPass());
  addPass(PM, createBasicAAWrapperPass());
  addPass(PM, createPromoteMemoryToRegisterPass());
  addOwned(PM, InvariantPass);

  const bool SimplifiesEarly = !ReducedOptimization && !LateCFGSimplification;
  if (SimplifiesEarly) {
    addCFGSimplification(PM);
    addPass(PM, createJumpThreadingPass());
  }
  addPass(PM, createEarlySimplifyInstructionsPass());
  addInstCombine(PM, /*MostRounds=*/1); // what one round leaves is for the next combiner
  if (Workarounds.any())
    addPass(PM, createOpenGLWorkaroundsPass(Workarounds));
  if (EarlyMemCpyOpt)
    addPass(PM, createMemCpyOptPass());
  if (!DisableScalarRepl) {
    addPass(PM, createArrayCopyElisionPass());
    addPass(PM, createSplitArrayOfStructPass());
    addPass(PM, createSROAPass());
    addPass(PM, createVROAPass());
  }
  if (!ReducedOptimization && LateCFGSimplification) {
    addCFGSimplification(PM);
    addPass(PM, createJumpThreadingPass());
  }
  if (!DisableExtraPasses)
    addPass(PM, createCorrelatedValuePropagationPass());
  if (!ReducedOptimization)
    addCFGSimplification(PM);
  if (!DisableExtraPasses) {
    addPass(PM, createReassociatePass());
    addPass(PM, createScalarVectorReassociatePass(/*LeavesLoops=*/true));
  }
  addPass(PM, createDeadCodePass());
  if (!DisableLoopPasses)
    addLoopPasses(PM);

  addPass(PM, createChosenElementsPass());
  if (UseEarlyCSE) {
    addPass(PM, createEarlyCSEPass());
  } else {
    addPass(PM, createUniformsToValuesPass());
    addPass(PM, createPlainGVNPass());
    addPass(PM, createValuesToUniformsPass());
  }
  addPass(PM, createDerivativeMergingPass());
  if (!DisableLateMemCpyOpt)
    addPass(PM, createMemCpyOptPass());
  addPass(PM, createPartialDelinearizationPass());
  if (!ReducedOptimization) {
    addCFGSimplification(PM);
    addPass(PM, createIfConversionPass());
    addPass(PM, createMoveIntoBranchesPass());
  }
  if (ConvertFSOutputsToHalf)
    addPass(PM, createFSOutFullpToHalfpPass());
  addPass(PM, createConversionFoldingPass());
  addInstCombine(PM, InstCombineMaxIterations);
  addPass(PM, createReorderFunctionInSCCOrderPass());
  if (!DisableExtraPasses) // unrolled loops have new sums
    addPass(PM, createScalarVectorReassociatePass(/*LeavesLoops=*/false));
  addPass(PM, createInstPatternMatchPass());
  if (BranchOnSwitches) {
    addPass(PM, createUnIfConversionPass());
    addPass(PM, createLoopSimplifyPass()); // what only a loop needs gets a place in front of it
    addPass(PM, createAdvSinkPass());
  }
  addPass(PM, createPromoteMemoryToRegisterPass());
  addPass(PM, createDeadStoreEliminationPass());
  if (!DisableMergeReturn)
    addPass(PM, createUnifyFunctionExitNodesPass());
  if (FinalMemCpyOpt)
    addPass(PM, createMemCpyOptPass());
  // The back end compares with one case after the other. A tree needs three compares for eight.
  addPass(PM, createLowerSwitchPass());
  if (EnableAccessPatterns)
    addPass(PM, new MemoryAccessPatternAnalysis);
}

void PassPipelineBuilder::populateLatePipeline(legacy::PassManagerBase &PM) {
  addOwned(PM, InvariantPass);
  addPass(PM, createTypeBasedAAWrapperPass());
  addPass(PM, createBasicAAWrapperPass());
  addPass(PM, createLowerAggregatesPass());
  addPass(PM, createEarlySimplifyInstructionsPass());
  addCFGSimplification(PM);
  addPass(PM, createEarlyCSEPass());
  addPass(PM, createDeadCodePass());
  addPass(PM, createSplitArrayOfStructPass());
  addPass(PM, createSROAPass());
  addPass(PM, createVROAPass());
  addPass(PM, createDeadCodePass());
  addCFGSimplification(PM);
  addPass(PM, createPromoteMemoryToRegisterPass());
  if (EnableGVNBeforeLoop)
    addPass(PM, createPlainGVNPass());
  addPass(PM, createGpuConstantPropagationPass());
  addPass(PM, createSCCPPass());
  addInstCombine(PM, InstCombineMaxIterations);
  addPass(PM, createJumpThreadingPass());
  addPass(PM, createDeadStoreEliminationPass());
  if (EnableAccessPatterns)
    addPass(PM, new MemoryAccessPatternAnalysis);
}

} // namespace zgpu
