#include "Backend/CodeGen/ZGPUPassConfig.h"
#include "Analysis/OwnerCheck.h"
#include "Analysis/RoundsCheck.h"
#include "Backend/Encoding/Validator/InstructionValidator.h"
#include "Backend/Int64/Passes.h"
#include "Backend/Latency/Passes.h"
#include "Backend/Machine/KeptLoops.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Machine/PreRAVerifier.h"
#include "Backend/Machine/WaysOut.h"
#include "Backend/Peephole/Passes.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Scheduling/Passes.h"
#include "Backend/Selection/Passes.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/PassDisableFlags.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Backend/Uniform/Passes.h"
#include "Backend/Vectors/Passes.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/IR/IRPrintingPasses.h"
#include "llvm/Support/Debug.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/UnifyFunctionExitNodes.h"

using namespace llvm;

namespace zgpu {

/// The switches of the running compile; all off when there is none.
static PassDisableFlags getDisableFlags() {
  LLVMContext *Context = getReplacementGlobalContext();
  void *Flags = Context ? getContextSlot(*Context, ContextSlot::PassSwitches) : nullptr;
  return Flags ? *static_cast<PassDisableFlags *>(Flags) : PassDisableFlags();
}

ZGPUPassConfig::ZGPUPassConfig(ZGPUTargetMachine &TM, legacy::PassManagerBase &PM)
    : TargetPassConfig(TM, PM), ZTM(TM) {
  PassDisableFlags Disable = getDisableFlags();
  const std::pair<bool, AnalysisID> Dropped[] = {
      {Disable.TailDuplicate, &TailDuplicateID},
      {Disable.StackSlotColoring, &StackSlotColoringID},
  };
  for (auto [IsDropped, Pass] : Dropped)
    if (IsDropped)
      disablePass(Pass);
}

AnalysisID ZGPUPassConfig::addPass(AnalysisID ID) {
  AnalysisID Added = TargetPassConfig::addPass(ID);
  if (const PassInfo *Info = Added ? Pass::lookupPassInfo(Added) : nullptr)
    addChecks(Info->getPassName());
  return Added;
}

void ZGPUPassConfig::addPass(Pass *P) {
  const std::string Name = P->getPassName().str(); // the pass manager may delete the pass
  TargetPassConfig::addPass(P);
  addChecks(Name);
}

void ZGPUPassConfig::addChecks(StringRef PassName) {
  if (VerifyRounds && IsIR) {
    TargetPassConfig::addPass(createRoundsCheck(PassName));
  } else if (VerifyRounds) {
    TargetPassConfig::addPass(createMachineRoundsCheck(PassName, HasLoopsBy));
    if (HasLoopsBy == LoopsBy::Selection)
      HasLoopsBy = LoopsBy::Branches;
  }
  if (!IsVerifiable)
    return;
  addVerifyPass(("After " + PassName).str());
  if (VerifyMIR)
    TargetPassConfig::addPass(createKeptLoopsCheck());
}

bool ZGPUPassConfig::isVerifiableInSSA() const {
  const CompileOptions &Opts = ZTM.getCompileOptions();
  return !Opts.EnablePreamble && !Opts.EnableLegacyCBPreloadViaPreamble &&
         !Opts.EnableBindlessCBPreloadViaPreamble && !Opts.EnableLiteralPreloadViaPreamble;
}

void ZGPUPassConfig::addAllPasses() {
  addIRPasses();
  addISelPrepare();
  addInstSelector();
  addMachinePasses();
  setInitialized();
}

//===----------------------------------------------------------------------===//
// IR
//===----------------------------------------------------------------------===//

void ZGPUPassConfig::addIndexLimits() {
  addPass(createIndicesInRangePass());
  if (VerifyOwners && ZTM.getCompileOptions().EnableRobustBufferAccess)
    TargetPassConfig::addPass(createOwnerCheck());
}

void ZGPUPassConfig::addIRPasses() {
  const bool StepsLoops = isOptimizing() && !ZTM.getCompileOptions().DisableLoopStrengthReduce &&
                          !getDisableFlags().LoopStrengthReduce;
  addIndexLimits(); // while loops still count as the shader does
  if (isOptimizing())
    addPass(createWrittenElements());
  if (StepsLoops) {
    addPass(createStepLoops());
    if (isFlagSet("print-lsr-output"))
      addPass(createPrintFunctionPass(dbgs(), "\n\n*** Code after LSR ***\n"));
  }
}

void ZGPUPassConfig::addISelPrepare() {
  const bool JoinsBlocks = isOptimizing() && !isFlagSet("disable-cgp");
  addPass(createTidyBlocks(JoinsBlocks));
  if (JoinsBlocks) {
    addPass(createStepsLast());
    addPass(createSplitPreamble());
  }
  addPass(createSamplerFeedback());
  addPass(createSharedCases());
  addPass(createUnifyFunctionExitNodesPass()); // a shader ends in one place
  if (isOptimizing()) {
    addPass(createNeighbouringAccesses());
    addPass(createSideBySide());
  }
  if (ZTM.is64Bit())
    addPass(createZGPUBreakComplexExpr(ZTM.getCompileOptions().EnableLoonplusLDGASTGA));
  addPass(createSelectableTypes());
  addPass(createZGPUEmulatePass());
  addPreISel();
  addPrintOfInput();
}

void ZGPUPassConfig::addPrintOfInput() {
  if (isFlagSet("print-isel-input"))
    addPass(createPrintFunctionPass(dbgs(), "\n\n*** Final LLVM Code input to ISel ***\n"));
}

bool ZGPUPassConfig::addPreISel() {
  if (isOptimizing())
    addPass(createWaitingHalves(ZTM));
  addPass(createZGPUISelPreparePass(ZTM, /*SplitsAtBarriers=*/true));
  if (isOptimizing())
    addPass(createPairedHalves());
  return false;
}

bool ZGPUPassConfig::addInstSelector() {
  constexpr unsigned WithLLVMsPass = 2;
  const bool IsByLLVM =
      BackendSwitch::EnableZGPUISel == WithLLVMsPass && !ZTM.getCompileOptions().EnableZGPUISel;
  if (IsByLLVM)
    addPass(createLowerSwitchPass()); // LLVM expects one machine block for each block
  // Selection asks whether the chip has room for the local memory of a kernel.
  addPass(createZGPULocalAddrAlloc());
  IsIR = false;
  if (IsByLLVM) {
    ZTM.setFastISel(true);
    addPass(createZGPUISelDag(ZTM));
    addPass(&FinalizeISelID);
  } else {
    addPass(createZGPUISel());
  }
  IsVerifiable = isVerifiableInSSA();
  return false;
}

//===----------------------------------------------------------------------===//
// Machine code
//===----------------------------------------------------------------------===//

void ZGPUPassConfig::addMachinePasses() {
  addPrintPass("After Instruction Selection");
  if (!ZTM.getCompileOptions().DisablePostISelOptimizations)
    addPass(createZGPUPeephole());
  if (isOptimizing())
    addMachineSSAOptimization();
  addPreRegAlloc();
  if (BackendSwitch::EnableAutoVecHint)
    addPass(createZGPUVectorHintSetting());
  addOptimizedRegAlloc();
  addPostRegAlloc();
  addPass(&PrologEpilogCodeInserterID);
  addPrintPass("After PrologEpilogCodeInserter");
  if (isOptimizing())
    addMachineLateOptimization();
  addBlockPlacement();
  if (!ZTM.getCompileOptions().DisablePostScheduler)
    addPass(createZGPUPostListScheduler());
  addPreEmitPass();
  addPrintPass("After PreEmit passes");
}

/// LLVM's early tail duplication, PHI optimizer and peephole optimizer replace registers without
/// regard to the groups that these belong to, so they aren't here. Nor are those for the stack: no
/// instruction says how long a slot is in use, and a frame needs no base register.
void ZGPUPassConfig::addMachineSSAOptimization() {
  if (!getDisableFlags().DeadMI)
    addPass(createDeadMI());
  addPass(createLoopInvariants());
  if (!BackendSwitch::DisableMachineGCH)
    addPass(createMachineGCHPass());
  if (!getDisableFlags().MachineCSE)
    addPass(createCommonInstructions(CommonScope::Everything, PeepholeOption::MaxCseNum));
  if (BackendSwitch::EnableMachineSink)
    addPass(createZGPUMachineSink());
}

unsigned ZGPUTargetMachine::getRegAllocKind() const {
  return BackendSwitch::ForceRA != BackendSwitch::NoAllocatorForced
             ? unsigned(BackendSwitch::ForceRA.getValue())
             : Opts->RegAllocKind;
}

/// Kernels get the greedy allocator. Other shaders that ask for it are as well off with the global
/// one, which takes the code that the greedy one needs, too.
static bool usesGreedyAllocator(const ZGPUTargetMachine &ZTM) {
  const CompileOptions &Opts = ZTM.getCompileOptions();
  return BackendSwitch::ForceRA == GreedyAllocator || getDisableFlags().GlobalAllocator ||
         (ZTM.getRegAllocKind() == GreedyAllocator &&
          isKernelModule(Opts.ShaderLangElement0, Opts.ShaderKind));
}

static bool combinesLanes(const ZGPUTargetMachine &ZTM) {
  return BackendSwitch::CombineLanes && !ZTM.getCompileOptions().DisablePreRACombiner;
}

void ZGPUPassConfig::addPreRegAlloc() {
  if (!usesGreedyAllocator(ZTM) && isOptimizing())
    addPass(createCheapMoves());
  if (!ZTM.getCompileOptions().DisableGlobalTexScheduling)
    addPass(createZGPUGlobalTexHoistPass());
  if (!ZTM.getCompileOptions().DisableCrossCFGHoist)
    addPass(createZGPUCrossCFGHoist());
  addPass(createZGPUPreSchedPeephole());
  if (!ZTM.getCompileOptions().DisableScheduler)
    addPass(createBranchGaps());
  addPass(createZGPUListScheduler(ZTM.getCompileOptions().DisableScheduler));
  if (isOptimizing() && !getDisableFlags().MachineCSE)
    addPass(createCommonInstructions(CommonScope::NearInBlock, PeepholeOption::MaxCseNum));
  addPass(createZGPUPostSchedPeephole());
  addPass(createZGPUPostSchedFixups());
  if (ZTM.getCompileOptions().EnableEarlyPreamble)
    addPass(createZGPUEarlyPreamble());
  IsVerifiable = true;
  addPass(createZGPUConstRegAlloc());
  if (ZTM.getCompileOptions().EnableUGPR && ZTM.getCompileOptions().EnableUGPRPromote &&
      ZTM.getRegAllocKind() == GlobalAllocator)
    addPass(createZGPUUGPRPromotePass());
  if (isOptimizing())
    addPass(createZGPUMemoryVectorizerPass());
  addPass(createZGPUPixelInterpolatorOptimizer());
  if (combinesLanes(ZTM)) {
    addPass(createFastKillFlags());
    addPass(createZGPUCombinerPass());
  }
  if (BackendSwitch::EnableBEMAPA)
    addPass(createZGPULocalityAnalysis());
}

FunctionPass *ZGPUPassConfig::createTargetRegisterAllocator(bool) {
  unsigned Kind = ZTM.getRegAllocKind();
  if (Kind != GlobalAllocator && Kind != GreedyAllocator)
    assert(false && "Bad RA config!");
  if (usesGreedyAllocator(ZTM))
    return createZGPURegAlloc();
  return createZGPUGlobalRegAlloc();
}

void ZGPUPassConfig::addOptimizedRegAlloc() {
  CompileOptions &Opts = ZTM.getCompileOptions();
  if (ZTM.getRegAllocKind() == GreedyAllocator)
    Opts.PreRASSADestruction = true; // it never takes code in SSA form
  const bool IsGreedy = usesGreedyAllocator(ZTM);
  if (Opts.PreRASSADestruction) {
    addPass(createVirtualPHIInputs());
    if (IsGreedy)
      addPass(createZGPUIndexedUses());
    addPass(&LiveVariablesID);
    addPass(&PHIEliminationID);
    addPass(&TwoAddressInstructionPassID);
  }
  addPass(createOverwrittenValues());
  if (Opts.PreRASSADestruction)
    addPass(&RegisterCoalescerID);
  addPrintPass("After Two Address Instruction");
  if (IsGreedy) {
    // Registers that share a place have longer live ranges than LLVM's verifier takes, until the
    // last of these passes.
    IsVerifiable = false;
    addPass(createTargetRegisterAllocator(true));
    addPass(&VirtRegRewriterID);
    IsVerifiable = true;
    addPass(createZGPURegAllocFinish());
  } else {
    addPass(createTargetRegisterAllocator(true));
  }
  addPrintPass("After Register Allocation");
  if (Opts.PreRASSADestruction)
    addPass(&StackSlotColoringID);
  if (!Opts.EnableSingleRegisterPoolSingleBB)
    addPass(&MachineLICMID);
  addPrintPass("After StackSlotColoring and postra Machine LICM");
}

void ZGPUPassConfig::addPostRegAlloc() {
  if (ZTM.getCompileOptions().EnableRegRenamer)
    addPass(createZGPURegRenamer());
  if (!ZTM.getCompileOptions().SimplePipelineActive) // its shaders have a fixed level
    addPass(createZGPUResumeCount());
  addPass(createZGPUPostRAFixups());
  addPass(createZGPURegRewriterPass());
  if (!ZTM.getCompileOptions().DisablePostRACombiner || combinesLanes(ZTM))
    addPass(BackendSwitch::EnableNewVectorize ? createZGPUPostRAVectorizePass()
                                              : createZGPUPostRACombinerPass());
  if (ZTM.getCompileOptions().EnableLMSpilling)
    addPass(createZGPULMSpillerPass());
}

/// There are no copies left for LLVM's copy propagation: the rewriter has made moves of them.
void ZGPUPassConfig::addMachineLateOptimization() {
  addPass(createTailMergeMarks());
  addPass(&BranchFolderPassID);
  addPass(&TailDuplicateID);
  addPass(createMergedResources());
}

/// LLVM's placement goes by how often blocks run. Here the layout says where fibers wait for each
/// other, and what falls through matters less.
void ZGPUPassConfig::addBlockPlacement() {
  HasLoopsBy = LoopsBy::Places;
  addPass(createJoinsLast());
  addPass(createExitBlockLast());
  if (isFlagSet("enable-block-placement-stats"))
    addPass(&MachineBlockPlacementStatsID);
  addPrintPass("After machine block placement.");
}

void ZGPUPassConfig::addPreEmitPass() {
  const CompileOptions &Opts = ZTM.getCompileOptions();
  addPass(createZGPUPreEmit());
  if (Opts.ShaderProfileFlags)
    addPass(createProfilingInstrumentation());
  addPass(createZGPUAttrInserter());
  addPass(createWaysOut());
  if (!getDisableFlags().WaveBarriers)
    addPass(createWaveBarriers());
  addPass(createZGPUPreLatencyPass());
  if (Opts.EnableSafeModeNop)
    addPass(createZGPUSafeModeNopInserter());
  else if (!Opts.NoNopInsertion)
    addPass(createZGPULatencyHandler());
  addPass(createZGPUPostLatencyPass());
  if (Opts.EnableWaveSizeStats)
    addPass(createCollectWaveSizeStats());
  if (!Opts.SimplePipelineActive)
    addPass(createZGPUFinalResumeCount());
  if (Opts.EnableFunctionCallMode)
    addPass(createRegisterUsage());
  if (!Opts.NoInstrValidation)
    addPass(createZGPUInstructionValidator());
}

} // namespace zgpu
