//===- PlainGVN.cpp - Value numbering without partial redundancies --------===//
//
// The pass for LLVM's old pass manager has no switch for partial redundancies, the
// one for the new manager has. So this is an old pass that holds the new one, with
// the analyses that it asks for.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Generic/GpuTTI.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/MemoryDependenceAnalysis.h"
#include "llvm/Analysis/OptimizationRemarkEmitter.h"
#include "llvm/Analysis/PhiValues.h"
#include "llvm/Analysis/ScopedNoAliasAA.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TypeBasedAliasAnalysis.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PassInstrumentation.h"
#include "llvm/Transforms/Scalar/GVN.h"

using namespace llvm;

namespace zgpu {

namespace {

/// GpuAA in the form that the new pass manager wants.
struct GpuAAAnalysis : AnalysisInfoMixin<GpuAAAnalysis> {
  using Result = GpuAA;
  static AnalysisKey Key;
  Result run(Function &F, FunctionAnalysisManager &) { return GpuAA(*F.getParent()); }
};
AnalysisKey GpuAAAnalysis::Key;

class PlainGVN : public FunctionPass {
public:
  static char ID;
  PlainGVN() : FunctionPass(ID) {
    Analyses.registerPass([] {
      AAManager AA;
      AA.registerFunctionAnalysis<BasicAA>();
      AA.registerFunctionAnalysis<ScopedNoAliasAA>();
      AA.registerFunctionAnalysis<TypeBasedAA>();
      AA.registerFunctionAnalysis<GpuAAAnalysis>();
      return AA;
    });
    Analyses.registerPass([] {
      TargetLibraryInfoImpl NoLibrary;
      NoLibrary.disableAllFunctions();
      return TargetLibraryAnalysis(NoLibrary);
    });
    Analyses.registerPass([] {
      return TargetIRAnalysis([](const Function &F) {
        return TargetTransformInfo(GpuTTI(F.getParent()->getDataLayout()));
      });
    });
    Analyses.registerPass([] { return PassInstrumentationAnalysis(); });
    Analyses.registerPass([] { return AssumptionAnalysis(); });
    Analyses.registerPass([] { return BasicAA(); });
    Analyses.registerPass([] { return DominatorTreeAnalysis(); });
    Analyses.registerPass([] { return GpuAAAnalysis(); });
    Analyses.registerPass([] { return LoopAnalysis(); });
    Analyses.registerPass([] { return MemoryDependenceAnalysis(); });
    Analyses.registerPass([] { return OptimizationRemarkEmitterAnalysis(); });
    Analyses.registerPass([] { return PhiValuesAnalysis(); });
    Analyses.registerPass([] { return ScopedNoAliasAA(); });
    Analyses.registerPass([] { return TypeBasedAA(); });
  }

  bool runOnFunction(Function &F) override {
    GVNPass Numbering(GVNOptions().setPRE(false).setLoadPRE(false));
    bool Changed = !Numbering.run(F, Analyses).areAllPreserved();
    Analyses.clear(); // other passes will change the function before the next run
    return Changed;
  }

private:
  FunctionAnalysisManager Analyses;
};

} // namespace

char PlainGVN::ID = 0;

static PassEntry<PlainGVN> Entry("plain-gvn", "Value numbering without partial redundancies");

FunctionPass *createPlainGVNPass() { return new PlainGVN(); }

} // namespace zgpu
