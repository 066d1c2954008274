//===- PassPipelineBuilder.h - Which passes run on a shader, and in which order -===//
//
// Every graphics shader goes through two pipelines before it is linked:
//
//   initial        inlining, kill and demote, globals become locals
//   optimisation   scalars, control flow, loops, common values; at level 0 and for huge
//                  shaders the shorter late pipeline takes its place
//
// The caller sets the switches by what the front end has met, so that a shader without
// loops, for example, runs no loop pass.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_PASSPIPELINEBUILDER_H
#define ZGPU_OPTIMIZER_PIPELINE_PASSPIPELINEBUILDER_H

#include "Optimizer/Generic/PassPlan.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/IPO/PassManagerBuilder.h"

namespace zgpu {

class PassPipelineBuilder : public llvm::PassManagerBuilder {
public:
  // Added once, by the first pipeline that has a place for them.
  using Maker = llvm::Pass *(*)();
  Maker MakeInliner = nullptr;
  Maker InvariantPass = nullptr;
  Maker PrecisePass = nullptr;
  Maker GeometryLoweringPass = nullptr;

  bool DisableLateMemCpyOpt = false;
  bool ReducedOptimization = false; ///< without simplifycfg and jump-threading
  bool UseEarlyCSE = false;         ///< in place of gvn behind the loop passes
  bool DisableScalarRepl = false;
  unsigned InstCombineMaxIterations = 0; ///< what the module says; see addInstCombine
  bool DisableLoopPasses = false;
  bool SkipHoisting = false; ///< out of loops
  bool AliasAnalysisBeforeInliner = false;
  unsigned LoopUnrollFactor = 0;
  unsigned ArrayRegisters = 0; ///< words that arrays in registers may take; 0: what is usual
  bool EarlyMemCpyOpt = false;
  bool SkipLoopUnroll = false;
  bool MayHaveLongChains = false; ///< of writes to the same vector
  bool LowerDemoteAndTerminate = false;
  bool LateCFGSimplification = false; ///< the first simplifycfg runs behind scalar replacement
  bool HasInt64Capability = false;
  MediumTypes Medium;
  bool HasInvariant = false; ///< values that other shaders must get, too
  bool DisableMergeReturn = false;
  bool FinalMemCpyOpt = false;
  bool AlwaysInlineFirst = false;
  bool IsForRays = false;
  bool ConvertFSOutputsToHalf = false;
  bool LeavesArrays = false;     ///< the driver allows indices behind the end
  bool IsUntrusted = false;      ///< the shader mustn't see or change what others have in memory
  bool HasPreamble = false;      ///< what all fibers share is computed once
  bool BranchOnSwitches = false; ///< samples that a uniform multiplies with 0 aren't taken

  /// Writes the settings that LLVM's passes find in the module. A threshold of 0 stands for the
  /// default.
  void applyTuningOptions(llvm::Module &M, unsigned IfConvertThreshold,
                          unsigned UniformThreshold) const;

  // Each adds its passes to Plan; running it is the caller's business.
  void populateInitialPipeline(PassPlan &Plan);
  void populateOptimizationPipeline(PassPlan &Plan);
  void populateLatePipeline(PassPlan &Plan);
  /// Unrolls loops, and finds registers for the arrays that they counted through. A link does it
  /// again when it gives the bounds their values.
  void populateUnrolling(PassPlan &Plan) const;

private:
  bool unrollsLoops() const { return !DisableLoopPasses && !DisableUnrollLoops && !SkipLoopUnroll; }
  void addInstCombine(PassPlan &Plan) const;
  void addWideArithmetic(PassPlan &Plan, bool IsFirst) const;
  void addArrayReplacement(PassPlan &Plan) const;
  void addIndexLimits(PassPlan &Plan) const;
  void addGeneralPasses(PassPlan &Plan);
  void addFinalPasses(PassPlan &Plan);
  void addCFGSimplification(PassPlan &Plan) const;
  void addLoopPasses(PassPlan &Plan) const;
};

/// Is the option `disable-fast-opt-mode` set? Then short shaders get the whole pipeline, too.
bool isFastOptModeDisabled();

} // namespace zgpu

#endif
