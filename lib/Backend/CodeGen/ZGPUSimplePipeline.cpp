/*
 * Prepares the options for shaders that take the short pass sequence, and builds that sequence.
 * The option setup settles LlcOptions step by step and ends by copying them into CompileOptions,
 * which the pass list reads through the target machine to pick its optional passes. The list goes
 * from IR passes through instruction selection, peephole work and register allocation to the
 * passes before emission. A check of the block count closes it, so that it sees the blocks of
 * every pass before it.
 */
#include "Backend/CodeGen/ZGPUSimplePipeline.h"
#include "Backend/CodeGen/CompileOptionsSetup.h"
#include "Backend/CodeGen/LlcOptions.h"
#include "Backend/Int64/Passes.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Peephole/Passes.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Scheduling/Passes.h"
#include "Backend/Selection/Passes.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

void setupSimplePipelineOptions(LlcOptions &Options, const Module &M, CompileOptions &Opts,
                                PassDisableFlags &Disable) {
  // Has to come first: the assignments below replace some of the values that it may set.
  setupCommonOptions(Options, M, Opts, Disable);
  // Only the assertion reads the count, hence the attribute for builds without assertions. A
  // module without any defined function fails it too.
  [[maybe_unused]] unsigned NumFn = countDefinedFunctions(M);
  assert(NumFn == 1 && "Multi-function GLEX shader?");

  unsigned Type = Opts.ShaderLangElement0;
  bool MayHaveSinglePool =
      Type == ShaderType::Fragment || Type == ShaderType::Compute || Type == ShaderType::RayTracing;
  // A foreign module of another type, say a vertex shader, loses both single-pool options. The
  // three types above keep what the common setup chose.
  if (isForeignModule(&M) && !MayHaveSinglePool)
    Options.EnableSingleRegisterPoolSingleBB = Options.EnableSingleRegisterPoolMultipleBB = false;
  Opts.SimplePipelineActive = true;
  Opts.EnableZGPUISel = true;
  Opts.NoRegSpill = false;
  constexpr unsigned MaxSamples = 32, MaxInstructions = 1000;
  setupPrivateRegisterFiles(Options, M, Opts, MaxSamples, MaxInstructions);
  applyLastOptionChanges(Options, Opts, Disable);
  // Stays last, so that Opts receives the values of Options after the register files and the last
  // changes are settled.
  copyCompileOptionsFromLlcOptions(Options, M, Opts);
}

namespace {

/// The passes may add blocks for a preamble and for predicates that have no register, and no
/// others.
class BlockLimit : public MachineFunctionPass {
public:
  static char ID;
  BlockLimit() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Block limit of the simple pipeline"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    size_t BBSize = MF.size();
    // One block is within every limit, and such a function also leaves ModuleMaxRCLevel as it was.
    if (BBSize < 2)
      return false;
    const ZGPUTargetMachine &TM = getTargetMachine(MF);
    // The dummy sample behind the preamble has two blocks of its own.
    size_t SimplePipelineBBLimit =
        getTargetFeatures().getWorkarounds().has(Workaround::DummySampleAfterPreamble) ? 5 : 3;
    // With the base of 3, a preamble under this flag makes the limit 4, and two predicate blocks
    // raise it to 6. With the dummy sample the same function may have 8.
    if (isFlagSet("preamble-join-before-shpe") && getPreamble(MF))
      ++SimplePipelineBBLimit;
    SimplePipelineBBLimit += MF.getInfo<ZGPUMachineFunctionInfo>()->PredicateBlocks;
    assert((BBSize <= SimplePipelineBBLimit) &&
           "Simple Pipeline can only have multi-BB for preamble");
    TM.Facts.ModuleMaxRCLevel = 2;
    // The machine code is unchanged; only a fact of the target machine was written.
    return false;
  }
};

} // namespace

// LLVM identifies a pass by the address of its ID, so the value doesn't matter.
char BlockLimit::ID = 0;

void ZGPUSimplePipeline::addAllPasses() {
  addIndexLimits();
  addPass(createNeighbouringAccesses());
  addPass(createSideBySide());
  addPass(createSelectableTypes());
  addPass(createZGPUEmulatePass());
  addPass(createWaitingHalves(ZTM));
  addPass(createZGPUISelPreparePass(ZTM, /*SplitsAtBarriers=*/false));
  addPass(createPairedHalves());
  addPrintOfInput();
  // Both flags change before the selector is added, because from there on the passes work on
  // machine code.
  IsIR = false;
  IsVerifiable = isVerifiableInSSA();
  addPass(createZGPUISel());
  addPrintPass("After Instruction Selection");
  if (isForeignModule(ZTM.getCompileOptions().ShaderKind))
    addPass(createZGPULocalAddrAlloc());
  addPass(createZGPUPeephole());
  addPass(createDeadMI());
  // An operation on two uniforms copies one of them.
  addPass(createCommonInstructions(CommonScope::CopiesOfUniforms, PeepholeOption::MaxCseNum));
  addPreRegAlloc();
  if (BackendSwitch::EnableAutoVecHint)
    addPass(createZGPUVectorHintSetting());
  addPrintPass("After Two Address Instruction");
  addPass(createZGPUGlobalRegAlloc());
  addPostRegAlloc();
  addPass(&PrologEpilogCodeInserterID);
  addPrintPass("After PrologEpilogCodeInserter");
  if (!ZTM.getCompileOptions().DisablePostScheduler)
    addPass(createZGPUPostListScheduler());
  addPreEmitPass();
  addPass(new BlockLimit);
  // TargetPassConfig accepts no pass after this call, so additions belong above it.
  setInitialized();
}

} // namespace zgpu
