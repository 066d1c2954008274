//===- ZGPUPreamblePreload.cpp - Uniform data into constant registers -----===//
//
// Instructions read constant registers as they read general ones, but all fibers share them,
// and they are full before the shader starts. So each constant there saves a load, its wait
// and a register of every fiber:
//
//   %v = ldc(buffer 2, row 1)      =>   the same, marked as a read of @cb2_0_15,
//                                       which the driver fills from buffer 2
//
// What the driver can't copy, and what is computed from such data only, goes into a preamble:
// code that one wave runs for all.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/Preload/ConstantBuffers.h"
#include "Backend/Preparation/Preload/Steps.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/MC/TargetRegistry.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Gives a module pass all analyses of a function at once: each request runs them anew.
class PreloadAnalyses : public FunctionPass {
public:
  static char ID;
  PreloadAnalyses() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    AU.addRequiredTransitive<LoopInfoWrapperPass>();
    AU.addRequiredTransitive<PostDominatorTreeWrapperPass>();
    AU.addRequiredTransitive<ScalarEvolutionWrapperPass>();
    AU.addRequiredTransitive<UniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override {
    Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    PostDominators = &getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree();
    Evolution = &getAnalysis<ScalarEvolutionWrapperPass>().getSE();
    Uniformity = &getAnalysis<UniformityAnalysis>();
    return false;
  }

  void handOver(PreloadState &State) const {
    State.Loops = Loops;
    State.PostDominators = PostDominators;
    State.Evolution = Evolution;
    State.Uniformity = Uniformity;
  }

private:
  const LoopInfo *Loops = nullptr;
  const PostDominatorTree *PostDominators = nullptr;
  ScalarEvolution *Evolution = nullptr;
  UniformityAnalysis *Uniformity = nullptr;
};

class ZGPUPreamblePreload : public ModulePass {
public:
  static char ID;
  explicit ZGPUPreamblePreload(const ZGPUTargetMachine *TM = nullptr) : ModulePass(ID), TM(TM) {}

  StringRef getPassName() const override { return "Preamble preload"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.addRequired<PreloadAnalyses>(); }

  bool runOnModule(Module &M) override {
    createTargetMachine(M);
    PreloadState State(M, *TM);
    bool HasPreamble = false;
    unsigned PreambleComponents = 0;
    for (Function &F : M) {
      if (F.isDeclaration())
        continue;
      State.beginFunction(F);
      bool Changed = false; // some analyses report findings as changes
      if (needsAnalyses(State))
        getAnalysis<PreloadAnalyses>(F, &Changed).handOver(State);
      PerDrawOffsets PerDraw(State);
      promoteLoads(State, PerDraw);
      const unsigned Before = State.Cursor.next;
      HasPreamble |= buildPreamble(State, PerDraw);
      PreambleComponents += State.Cursor.next - Before;
    }
    if (State.IsKernelModule) // literal lowering places these, behind the arguments
      State.Cursor.next -= PreambleComponents;
    if (State.IsKernelModule || State.preloadsBuffers())
      State.Cursor.alignTo(State.Unit);
    return HasPreamble;
  }

private:
  /// The pass can run alone.
  void createTargetMachine(const Module &M) {
    if (TM)
      return;
    const Target *T = findZGPUTarget(M.getTargetTriple());
    assert(T && "uniforms are preloaded for the GPU only");
    OwnTargetMachine.reset(static_cast<ZGPUTargetMachine *>(
        T->createTargetMachine(M.getTargetTriple(), "", "", TargetOptions(), None)));
    TM = OwnTargetMachine.get();
    CompileOptions &Options = TM->getCompileOptions();
    Options.EnableCBCaching = Options.EnableDynamicCBCaching = Options.EnablePreamble = true;
  }

  /// Most functions have no preamble, and nobody asks whether their loads are uniform.
  static bool needsAnalyses(const PreloadState &State) {
    return State.AllowsPreamble || State.MarksUniformLoads || State.usesPreambleLoads() ||
           State.IsComputeKind || !State.SharedConstantReads.empty() ||
           !State.ReadOnlyLoads.empty();
  }

  static void promoteLoads(PreloadState &State, PerDrawOffsets &PerDraw) {
    constexpr unsigned FirstLanguage = 7;
    if (!State.preloadsBuffers() || State.Language < FirstLanguage)
      return;
    State.Cursor.alignTo(State.Unit);
    if (State.SharesDrawConstants)
      readDrawConstants(State);
    if (State.IsComputeKind)
      checkBoundResources(State);

    ConstantBuffers Buffers(State, PerDraw);
    if (State.M.getNamedMetadata(ModuleName::NoBasePointers) ||
        State.M.getNamedValue("cb_addresses")) {
      PerDraw.split(State.ConstantLoads);
      for (CallInst *Load : State.ConstantLoads)
        if (!Load->getMetadata(ModuleName::PromoteLdcScs) && !State.NonPromotableLoads.count(Load))
          Buffers.add(*Load);
    }
    loadSharedConstants(State);
    Buffers.select();
    Buffers.publish();
    PerDraw.finish();
    loadReadOnlyMemory(State);
    markUniformLoads(State);
  }

  std::unique_ptr<ZGPUTargetMachine> OwnTargetMachine;
  const ZGPUTargetMachine *TM;
};

} // namespace

char PreloadAnalyses::ID = 0;
char ZGPUPreamblePreload::ID = 0;

static PassEntry<PreloadAnalyses> AnalysesEntry("preload-analyses", "Analyses for the preload",
                                                /*CFGOnly=*/false, /*IsAnalysis=*/true);
static PassEntry<ZGPUPreamblePreload> Entry("preamble-preload", "Preamble preload");

ModulePass *createZGPUPreamblePreload(const ZGPUTargetMachine *TM) {
  return new ZGPUPreamblePreload(TM);
}

} // namespace zgpu
