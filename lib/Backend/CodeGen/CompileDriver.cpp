//===- CompileDriver.cpp - One module from IR to a shader object ----------===//
//
// The road of a compile:
//
//   the target for the module's triple, its target machine and options
//   IR passes that need the target          GpuPassManager
//   machine code for each function          ZGPUPassConfig
//   the shader object                       module encoder
//
// Small shaders take the simple pipeline instead.
//
//===----------------------------------------------------------------------===//

#include "Backend/CodeGen/CompileDriver.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Backend/CodeGen/CompileOptionsSetup.h"
#include "Backend/CodeGen/MetadataCheck.h"
#include "Backend/CodeGen/ModuleCheck.h"
#include "Backend/CodeGen/ZGPUSimplePipeline.h"
#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Machine/PreRAVerifier.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/KeptWork.h"
#include "Foundation/LLVMSwitches.h"
#include "Foundation/Meetings.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassTimers.h"
#include "Foundation/Recovery.h"
#include "Foundation/Verifier.h"
#include "Optimizer/Generic/PassPlan.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/IPO.h"
#include "llvm/Transforms/IPO/AlwaysInliner.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace zgpu {

StringRef getDefaultCPU(StringRef TripleText) {
  TargetTriple Triple(TripleText);
  if (Triple.isGPU())
    return Triple.is64Bit() ? "zgpu_64" : "zgpu";
  return Triple.isARM() ? "brume2" : "";
}

namespace {

/// Measures the driver's own work, without the passes.
class OverheadTimer {
public:
  OverheadTimer() : T(getPassTimer("veduri overhead")) { start(); }
  ~OverheadTimer() { stop(); }
  void start() {
    if (T && !T->isRunning())
      T->startTimer();
  }
  void stop() {
    if (T && T->isRunning())
      T->stopTimer();
  }

private:
  Timer *T;
};

/// Frees the live intervals when a failed check leaves the allocator: nobody else would.
class CodeGenScope {
public:
  explicit CodeGenScope(ZGPUTargetMachine &TM) : TM(TM) {}
  ~CodeGenScope() {
    if (std::uncaught_exceptions() > Before && TM.LIS)
      TM.LIS->releaseMemory();
    TM.LIS = nullptr;
    TM.MMI = nullptr;
  }

private:
  ZGPUTargetMachine &TM;
  int Before = std::uncaught_exceptions();
};

} // namespace

//===----------------------------------------------------------------------===//
// Full pipeline
//===----------------------------------------------------------------------===//

/// Level 1 is already the default mode.
static CodeGenOpt::Level getCodeGenLevel(unsigned OptLevel) {
  return OptLevel == 0   ? CodeGenOpt::None
         : OptLevel == 3 ? CodeGenOpt::Aggressive
                         : CodeGenOpt::Default;
}

/// Also when its image or sampler still lies in a variable, where getSamplerOperand can't see it.
static bool usesKernelResource(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_accl_conv_f:
  case Intrinsic::zgpu_accl_conv_h:
  case Intrinsic::zgpu_accl_mm_f:
  case Intrinsic::zgpu_accl_mm_h:
  case Intrinsic::zgpu_conv:
  case Intrinsic::zgpu_gather4x:
  case Intrinsic::zgpu_get_pipe_info:
  case Intrinsic::zgpu_img:
  case Intrinsic::zgpu_opencl_image_load:
    return true;
  default:
    return false;
  }
}

using FunctionSet = SmallPtrSet<const Function *, 8>;

/// Functions that use samplers or pipes, and those that call them. A pipe is known by the kernel's
/// argument that it is, and a sampler by its slot, which the kernel tells the driver.
static FunctionSet findResourceUsers(Module &M) {
  FunctionSet Users;
  if (isKernelModule(&M))
    visitCalleesFirst(M, [&](const Function &F, auto Callees) {
      if (any_of(Callees, [&](const Function *Callee) { return Users.count(Callee); }) ||
          any_of(instructions(F), usesKernelResource))
        Users.insert(&F);
    });
  return Users;
}

/// A function returns a row of registers of one kind. What returns a structure takes the place of
/// its calls. So do those that only a kernel can tell what they use, and all functions where
/// invocations wait for one another: who has a lock must be seen to give it back.
static bool markForInlining(Module &M, bool Waits) {
  const FunctionSet ResourceUsers = findResourceUsers(M);
  bool HasMarked = false;
  for (Function &F : M)
    if (!F.isDeclaration() && (F.getReturnType()->isAggregateType() ||
                               (!isKernel(F) && (Waits || ResourceUsers.count(&F))))) {
      F.removeFnAttr(Attribute::NoInline);
      F.removeFnAttr(Attribute::OptimizeNone);
      F.addFnAttr(Attribute::AlwaysInline);
      F.setLinkage(GlobalValue::InternalLinkage); // goes when nobody calls it
      HasMarked = true;
    }
  return HasMarked;
}

/// Each call of a marked function becomes a copy of it, and of all that this one has taken in. With
/// twenty functions of which each calls the one before it twice, that makes a million. Refuses what
/// becomes too large. Says whether LLVM's inliner, which begins with the functions that call
/// nobody, would copy others too often.
static bool hasManyCopies(Module &M) {
  /// From here on it matters how often functions are copied again.
  constexpr uint64_t ManyCopies = 30'000;
  DenseMap<const Function *, uint64_t> TakenIn;
  uint64_t Copies = 0;
  const bool HasCycle = visitCalleesFirst(M, [&](const Function &F, auto Callees) {
    uint64_t Size = 0;
    for (const Function *Callee : Callees)
      Size += TakenIn.lookup(Callee);
    Copies += Size;
    // The first block joins that of the call.
    Size += getGeneratedSize(F) - InstructionsOfBlock;
    if (Size > MostGeneratedInstructions)
      refuseInlinedFunctions();
    if (F.hasFnAttribute(Attribute::AlwaysInline))
      TakenIn[&F] = Size;
  });
  return Copies > ManyCopies && !HasCycle; // a later pass refuses functions that call themselves
}

/// Only few chips gain by it; the pass itself asks for them.
static bool isBalanced(const CompileJob &Job) {
  return (Job.Options.IsVulkan || isForeignModule(&Job.M)) &&
         Job.M.getNamedMetadata(ModuleName::HasBalanceCandidate);
}

/// LLVM's vectorisers write accesses that leave out some elements.
static bool hasMaskedAccesses(const Module &M) {
  return any_of(M, [](const Function &F) { return F.getName().startswith("llvm.masked."); });
}

static void runIRPasses(CompileJob &Job, ZGPUTargetMachine *TM) {
  PassPlan Plan;
  if (isKernelModule(&Job.M))
    Plan.add(createKernelCallsPass);
  const bool Waits = isKernelModule(&Job.M) && mayWait(Job.M);
  const bool TakesTurns = isForeignModule(&Job.M) && isCalled(Job.M, {Intrinsic::zgpu_getone});
  if (markForInlining(Job.M, Waits)) {
    Plan.add(createGlobalDCEPass); // inliners leave functions that only unused ones call
    if (hasManyCopies(Job.M))
      Plan.add(createInlineFromAbovePass);
    else
      Plan.add([] { return createAlwaysInlinerLegacyPass(/*InsertLifetime=*/false); });
    // LLVM would run the next passes on each function before it takes that one's copies.
    Plan.add(createGlobalDCEPass);
  }
  if (isKernelModule(&Job.M)) { // graphics modules are lowered when they are linked
    Plan.add(createKernelMathPass);
    Plan.add(createImageChoicesPass);
    Plan.add(createLowerHighLevelIntrinsicsPass);
    Plan.add(createZGPUSortFunctionsPass);
    Plan.add(createScalarSizeReductionPass);
  }
  // Where nothing is reached, an instruction may be its own operand, which no later pass expects.
  Plan.add(createUnreachableBlockEliminationPass);
  if (Waits || TakesTurns || isCalled(Job.M, {Intrinsic::zgpu_get_pipe_info}))
    Plan.add(createVariablesToValuesPass);
  if (Waits || TakesTurns)
    Plan.add(createHeldLocksPass);
  if (hasMaskedAccesses(Job.M))
    Plan.add(createScalarizeMaskedMemIntrinLegacyPass);
  Plan.add(createOutputsLast);
  Plan.add(createCopyStructArguments);
  Plan.add(createReplaceIDIVPass);
  Plan.add(createExpandAtomics);
  Plan.add(createSplitTableLoads);
  const bool HasCasts = hasPrivateTables(Job.M) || hasStructArguments(Job.M);
  Plan.add(createMoveTables);
  if (HasCasts)
    Plan.add([] { return createInferAddressSpacesPass(AddressSpace::Private); });
  Plan.add(createMemoryCopies);
  Plan.add([] { return createIndicesInRangePass(IndexLimits::Early); });
  Plan.add(createUnrollLoops);
  Plan.add(createLooseElements);
  if (isKernelModule(&Job.M)) { // neighbours are found by the address that they share
    Plan.add([] { return createSeparateConstOffsetFromGEPPass(); });
    Plan.add([] { return createEarlyCSEPass(); });
  }
  Plan.add(createLocalAddresses);
  if (!isOwnGraphicsModule(&Job.M) || Job.Options.ForceRayTracing ||
      Job.M.getModuleFlag(ModuleName::HasI64Capability))
    Plan.add(createZGPUScalarizationPass);
  if (isKernelModule(&Job.M) || isForeignModule(&Job.M)) {
    Plan.add(createGlobalDCEPass); // nobody may call a function any more whose result isn't used
    Plan.add([TM] { return createZGPUCallGraphSCCPass(TM); });
  }
  Plan.add(createZGPUOptimizePass);
  Plan.add([TM] { return createZGPUPreamblePreload(TM); });
  if (isBalanced(Job))
    Plan.add([] { return createIntrinsicBalancing(/*Standalone=*/false); });
  Plan.add([TM] { return createZGPULiteralLoweringPass(TM); });
  if (Job.Options.ReplaceUndefs)
    Plan.add(createZGPUUndefInitialization);
  runPasses(Plan, Job.M);
}

/// Nobody calls a program's entry, so passes would remove one that isn't visible elsewhere.
static void showEntries(Module &M) {
  for (Function &F : M)
    if (F.hasLocalLinkage() && F.use_empty() && (F.getName() == ModuleName::Main || isKernel(F)))
      F.setLinkage(GlobalValue::ExternalLinkage);
}

/// Functions that nobody can call. They come from inlining, and the call graph doesn't know them.
static void eraseUnusedFunctions(Module &M) {
  auto IsLocal = [](const Function &F) { return !F.isDeclaration() && F.hasLocalLinkage(); };
  if (any_of(M, IsLocal)) // a call that is never reached doesn't count
    for (Function &F : M)
      if (!F.isDeclaration())
        EliminateUnreachableBlocks(F);
  auto IsUnused = [](const Function &F) {
    return F.hasLocalLinkage() && F.use_empty() && !F.getName().startswith("__tessaly_");
  };
  bool Changed;
  do {
    Changed = false;
    for (Function &F : make_early_inc_range(reverse(M.getFunctionList()))) // callers stand behind
      if (IsUnused(F)) {
        F.eraseFromParent();
        Changed = true;
      }
  } while (Changed);
}

/// The driver finds kernels by their place in the object: the numbers that the front end gave them.
static void reorderKernelsByIndex(Module &M) {
  const NamedMDNode *Kernels = M.getNamedMetadata(ModuleName::OpenclKernels);
  std::vector<std::pair<int32_t, Function *>> Order;
  for (Function &F : M) {
    if (!isKernel(F) || F.getName().startswith("__tessaly_internal_yield_"))
      continue;
    if (!Kernels) {
      Order.push_back({Order.size(), &F});
      continue;
    }
    for (const MDNode *Node : Kernels->operands()) {
      if (getConstantOperand(Node, 0) != &F)
        continue;
      for (const MDOperand &Operand : drop_begin(Node->operands())) {
        auto *Entry = dyn_cast_or_null<MDNode>(Operand);
        auto *Name = Entry && Entry->getNumOperands()
                         ? dyn_cast_or_null<MDString>(Entry->getOperand(0))
                         : nullptr;
        if (std::optional<uint32_t> Index = getIntOperand(Entry, 1);
            Index && Name && Name->getString() == "kernel_index")
          Order.push_back({*Index, &F});
      }
    }
  }
  llvm::stable_sort(Order, less_first());
  for (auto [Index, F] : Order) {
    F->removeFromParent();
    M.getFunctionList().push_back(F);
  }
}

/// What only machine code needs to know.
static void finishOptions(CompileJob &Job, ZGPUTargetMachine &TM) {
  CompileOptions &Opts = TM.getCompileOptions();
  bool IsGraphics = isGraphicsModule(&Job.M);
  if (Job.Options.OptLevel == 0) {
    Job.Disable.MachineCSE = Job.Disable.DeadMI = 1;
    if (IsGraphics)
      Opts.DisablePreRACombiner = Opts.DisablePostRACombiner = Opts.DisablePostISelOptimizations =
          true;
  }
  if (isForeignModule(&Job.M)) {
    Job.Disable.LoopStrengthReduce = 1;
    Opts.EnableMadOpt = true;
  }
  Opts.NoRegSpill = IsGraphics;
  Opts.EnableReadOnlyLoadVectorization = Job.Options.EnableReadOnlyLoadVectorization;
  applyLastOptionChanges(Job.Options, Opts, Job.Disable);
}

/// Callees come first when functions call each other: a call must know which registers it leaves
/// alone.
static std::vector<Function *> getFunctionOrder(Module &M, ZGPUTargetMachine &TM) {
  if (TM.getCompileOptions().EnableFunctionCallMode &&
      (isKernelModule(&M) || M.getModuleFlag(ModuleName::UseLibCalls)))
    return TM.Functions.getCallGraphOrder();
  std::vector<Function *> Order;
  for (Function &F : M)
    if (!F.isDeclaration())
      Order.push_back(&F);
  return Order;
}

/// Hands the shader object, or the program as text, to the caller.
static void writeResult(CompileJob &Job, ZGPUTargetMachine &TM) {
  ObjectRequest Request;
  Request.WithSourcePositions =
      uintptr_t(Job.EmissionState) & 1 ||
      (isOwnGraphicsModule(&Job.M) && TM.getCompileOptions().EncoderKind15Flag);
  std::string Bytes = ZGPUMachineObjWriter(TM, Job.M, Request).write();
  if (Bytes.empty())
    jumpToRecoveryPoint("a function of the module has no machine code");
  if (Job.Options.OutputFileType == 0) {
    std::string Text;
    raw_string_ostream OS(Text);
    printShaderObjectAsAssembly(OS, ShaderObjectReader(Bytes));
    Bytes = OS.str();
    LlcAllocate allocator = Job.Allocate;
    assert(allocator != NULL && "Cannot call null function pointer");
    *Job.Object = static_cast<char *>(allocator(Bytes.size()));
    if (!*Job.Object)
      jumpToRecoveryPoint("the caller has no memory for the program's text");
  } else {
    *Job.Object = new char[Bytes.size()];
  }
  std::memcpy(*Job.Object, Bytes.data(), Bytes.size());
  *Job.ObjectSize = Bytes.size();
}

/// ConfigT lists the passes. The machine functions that they make belong to PM.
template <typename ConfigT>
static MachineModuleInfo *addMachinePasses(ZGPUTargetMachine &TM, legacy::PassManagerBase &PM) {
  addGpuAnalyses(PM);
  auto *Functions = new MachineModuleInfoWrapperPass(&TM);
  auto *Config = new ConfigT(TM, PM);
  PM.add(Config);
  PM.add(Functions);
  TM.MMI = &Functions->getMMI();
  Config->addAllPasses();
  return TM.MMI;
}

static void useMachineCode(CompileJob &Job, ZGPUTargetMachine &TM) {
  if (Job.Inspect)
    Job.Inspect(TM);
  else if (!Job.MachineCode && Job.Status == NoFailure)
    writeResult(Job, TM);
}

namespace {
/// The machine passes, for the next shader with the same options.
template <typename ConfigT> struct MachinePasses : Keepable {
  legacy::PassManager PM;
  AssumptionCacheTracker *const Assumptions = new AssumptionCacheTracker;
  MachineModuleInfo *Functions;
  // Some passes ask for these when they are added.
  bool LeavesSSA, IsFastISel;

  explicit MachinePasses(ZGPUTargetMachine &TM) {
    PM.add(Assumptions);
    Functions = addMachinePasses<ConfigT>(TM, PM);
    LeavesSSA = TM.getCompileOptions().PreRASSADestruction;
    IsFastISel = TM.Options.EnableFastISel;
  }
  size_t getKilobytes() const override { return 200; }
  void prepare(ZGPUTargetMachine &TM) const {
    TM.MMI = Functions;
    TM.getCompileOptions().PreRASSADestruction = LeavesSSA;
    TM.setFastISel(IsFastISel);
  }
};
} // namespace

/// Everything by which a list of machine passes may differ from others of the target machine. The
/// other options are for running passes, and hardly two shaders have the same.
template <typename ConfigT>
static std::string describePasses(const CompileJob &Job, ZGPUTargetMachine &TM) {
  static const char Kind = 0; // of ConfigT
  CompileOptions Opts = TM.getCompileOptions();
  Opts.ShaderLangElement0 = isKernelModule(Opts.ShaderLangElement0, Opts.ShaderKind);
  Opts.IsVulkan = Opts.IsSeparable = Opts.NoRegSpill = Opts.DisableReserveHalfRegister =
      Opts.ForceRayTracing = Opts.RayTracingComputeFlag = false;
  std::string Text;
  auto Add = [&](const auto &Value) {
    if constexpr (std::is_same_v<decltype(Value), const std::string &>)
      Text.append(Value.c_str(), Value.size() + 1);
    else
      Text.append(reinterpret_cast<const char *>(&Value), sizeof(Value));
  };
  Add(&Kind);
  Add(Job.Disable);
#define FIELD(Type, Name, Default) Add(Opts.Name);
#include "Backend/Target/CompileOptions.def"
#define DIRECT_OPTION(Tag, Number, Type, Name, Help) Add(TM.getDirectOptions().Name);
#include "zcc/DirectOptions.def"
  return Text;
}

template <typename ConfigT>
static void generateMachineCode(CompileJob &Job, ZGPUTargetMachine &TM) {
  releaseFirstBlocks(Job.M);
  const WorkingSwitches Switches; // by them a pass that is added asks for analyses
  CodeGenScope Scope(TM);
  const std::vector<Function *> Order = getFunctionOrder(Job.M, TM);
  KeptWork *const Kept = getKeptWork();
  if (!Kept || Job.MachineCode || Order.size() != 1) {
    legacy::FunctionPassManager PM(&Job.M);
    addMachinePasses<ConfigT>(TM, PM);
    if (Job.MachineCode)
      PM.add(createPrintMIRPass(*Job.MachineCode));
    runPasses(PM, Job.M, Order);
    useMachineCode(Job, TM); // before the manager goes
    return;
  }

  std::string Key = describePasses<ConfigT>(Job, TM);
  std::unique_ptr<Keepable> Object = Kept->take(Key);
  if (!Object)
    Object = std::make_unique<MachinePasses<ConfigT>>(TM);
  auto &Passes = static_cast<MachinePasses<ConfigT> &>(*Object);
  Passes.prepare(TM);
  runPasses(Passes.PM, Job.M);
  useMachineCode(Job, TM);
  Passes.Functions->deleteMachineFunctionFor(*Order.front());
  Passes.Assumptions->releaseMemory();
  if (!Passes.LeavesSSA) // few shaders do, and live ranges take as much memory as all else
    Kept->keep(std::move(Key), std::move(Object), Job.M);
}

static void runFullPipeline(CompileJob &Job, ZGPUTargetMachine &TM, OverheadTimer &Overhead) {
  LlcOptions &Options = Job.Options;
  if (!Options.SkipMachineCode || Options.RunIRPassesOnly) {
    Options.SkipMachineCode = Options.RunIRPassesOnly;
    Overhead.stop();
    runIRPasses(Job, &TM);
    Overhead.start();
  }
  if (Options.SkipMachineCode)
    return;
  finishOptions(Job, TM);
  Overhead.stop();
  generateMachineCode<ZGPUPassConfig>(Job, TM);
}

//===----------------------------------------------------------------------===//
// Simple pipeline
//===----------------------------------------------------------------------===//

static bool takesSimplePipeline(const CompileJob &Job, ZGPUTargetMachine &TM) {
  const Module &M = Job.M;
  if (Job.Options.SkipMachineCode || Job.TakesOtherAllocator ||
      (!isOwnGraphicsModule(&M) && !isForeignModule(&M)))
    return false;
  // The test also finds the shader that the scheduler knows, so it always runs.
  return isSimplePipelineCandidate(M, TM.getCompileOptions()) &&
         !BackendSwitch::DisableSimplePipeline &&
         !M.getNamedMetadata(ModuleName::DisableSimplifiedPipeline);
}

static void runSimplePipeline(CompileJob &Job, ZGPUTargetMachine *TM, OverheadTimer &Overhead) {
  fillCompileOptionsFromCommandLine(*TM, Job.M, Job.Options.ChipID);
  setupSimplePipelineOptions(Job.Options, Job.M, TM->getCompileOptions(), Job.Disable);
  Overhead.stop();
  PassPlan Plan;
  Plan.add(createOutputsLast);
  Plan.add(createZGPUOptimizePass);
  Plan.add([TM] { return createZGPUPreamblePreload(TM); });
  if (isBalanced(Job))
    Plan.add([] { return createIntrinsicBalancing(/*Standalone=*/true); });
  Plan.add(createReplaceIDIVPass);
  Plan.add(createSplitTableLoads);
  if (TM->is64Bit() && Job.M.getModuleFlag(ModuleName::HasI64Capability))
    Plan.add(createZGPUScalarizationPass);
  Plan.add([TM] { return createZGPULiteralLoweringPass(TM); });
  Plan.add(createZGPUUndefInitialization);
  runPasses(Plan, Job.M);
  generateMachineCode<ZGPUSimplePipeline>(Job, *TM);
}

//===----------------------------------------------------------------------===//
// The compile
//===----------------------------------------------------------------------===//

static uint32_t report(const CompileJob &Job, LlcResult Result, const Twine &Message) {
  *Job.Options.MessageStream << Message;
  Job.Options.MessageStream->flush();
  return Result;
}

static uint32_t reportResult(const CompileJob &Job) {
  if (Job.Status == UnsupportedInstructions)
    return report(Job, LlcUnsupportedInstructions, "veduri: error: unsupported instructions.\n");
  if (Job.Status == OutOfRegisters)
    return report(Job, LlcOutOfRegisters, "veduri: error: run out of registers.\n");
  if (!Job.Options.ValidateInstructions || Job.Options.Quiet)
    return LlcSuccess;
  unsigned Kernels = count_if(Job.M, [](const Function &F) { return isKernel(F); });
  return report(Job, LlcSuccess,
                Kernels < 2 ? "PASSED\n" : "PASSED (" + Twine(Kernels) + " entry points)\n");
}

/// Null when LLVM can't make one.
static std::unique_ptr<ZGPUTargetMachine> createTargetMachine(const CompileJob &Job,
                                                              const Target &T, StringRef Triple) {
  TargetOptions Options;
  Options.NoSignedZerosFPMath = Job.Options.TargetOptionsFlag;
  StringRef Layout = Job.M.getDataLayoutStr();
  Layout.consume_front("X-");
  Options.MCOptions.ABIName = Layout.str();
  return std::unique_ptr<ZGPUTargetMachine>(static_cast<ZGPUTargetMachine *>(T.createTargetMachine(
      Triple, getDefaultCPU(Triple), Job.Options.TargetFeatures, Options,
      Reloc::Model(Job.Options.RelocationModel), None, getCodeGenLevel(Job.Options.OptLevel))));
}

/// The module brings its own layout, and LLVM's passes crash on sizes that the GPU doesn't have.
static void checkDataLayout(const DataLayout &DL) {
  for (unsigned Space = AddressSpace::Private; Space <= AddressSpace::SRV; ++Space)
    if (unsigned Bits = DL.getPointerSizeInBits(Space); Bits != 32 && Bits != 64)
      jumpToRecoveryPoint(("the module's data layout has pointers of " + Twine(Bits) +
                           " bits; they must have 32 or 64")
                              .str()
                              .c_str());
  if (DL.isBigEndian())
    jumpToRecoveryPoint("the module's data layout is big-endian; the GPU is little-endian");
}

namespace {
/// A target machine, with the pass managers that are made for it.
struct KeptTarget : Keepable {
  std::unique_ptr<ZGPUTargetMachine> TM;
  KeptWork Managers;
  size_t getKilobytes() const override { return 190 + Managers.getKilobytes(); }
};
} // namespace

/// All that shapes a target machine.
static std::string describeTarget(const CompileJob &Job, const Target &T, StringRef Triple) {
  const LlcOptions &Options = Job.Options;
  std::string Text;
  raw_string_ostream(Text) << &T << ' ' << Triple << ' ' << Options.TargetFeatures << ' '
                           << Job.M.getDataLayoutStr() << ' ' << unsigned(Options.RelocationModel)
                           << ' ' << unsigned(Options.OptLevel) << ' '
                           << unsigned(Options.TargetOptionsFlag) << ' ' << Options.ChipID << ' '
                           << getSwitchesState();
  return Text;
}

static uint32_t compile(CompileJob &Job, ZGPUTargetMachine &TM, OverheadTimer &Overhead);

uint32_t compile(CompileJob &Job) {
  OverheadTimer Overhead;
  Module &M = Job.M;
  LLVMContext &Context = M.getContext();
  std::string Triple = getTargetTriple(Context).str();
  if (Triple.empty())
    Triple = completeTriple(Job.Options.TargetTriple);
  // A module for another machine may have come into a context for the GPU.
  if (!M.getTargetTriple().empty() && !TargetTriple(M.getTargetTriple()).isGPU())
    Triple = M.getTargetTriple();
  StringRef Architecture = StringRef(Triple).split('-').first;
  const Target *T = findZGPUTarget(Triple);
  if (!T)
    return report(Job, LlcNoTarget, "veduri: error: invalid target '" + Architecture + "'.\n");
  if (Job.Options.OptLevel > 3)
    return report(Job, LlcBadOptLevel, "veduri: invalid optimization level.\n");
  ChipSelectionScope Chip;
  if (!selectChip(Job.Options.ChipID))
    return report(Job, LlcNoTarget,
                  "veduri: error: there is no chip 0x" + Twine::utohexstr(Job.Options.ChipID) +
                      ".\n");

  KeptWork *const Kept = GpuPassManager::isLasting() ? getKeptWork() : nullptr;
  std::string Key = Kept ? describeTarget(Job, *T, Triple) : "";
  std::unique_ptr<Keepable> Object = Kept ? Kept->take(Key) : nullptr;
  if (!Object)
    Object = std::make_unique<KeptTarget>();
  auto &Target = static_cast<KeptTarget &>(*Object);
  if (!Target.TM)
    Target.TM = createTargetMachine(Job, *T, Triple);
  if (!Target.TM)
    return report(Job, LlcNoTarget,
                  "veduri: error: could not find triple for target '" + Architecture + "'.\n");
  uint32_t Result;
  {
    const KeptWorkScope Scope(Kept ? &Target.Managers : nullptr);
    Result = compile(Job, *Target.TM, Overhead);
  }
  if (Kept) {
    Target.TM->reset();
    Kept->keep(std::move(Key), std::move(Object), Job.M);
  }
  return Result;
}

static void takeOtherAllocator(CompileJob &Job, CompileOptions &Opts) {
  const bool WasGreedy = Opts.RegAllocKind == GreedyAllocator && isKernelModule(&Job.M);
  Opts.RegAllocKind = WasGreedy ? GlobalAllocator : GreedyAllocator;
  Opts.PreRASSADestruction = Job.Disable.GlobalAllocator = !WasGreedy;
}

static uint32_t compile(CompileJob &Job, ZGPUTargetMachine &TM, OverheadTimer &Overhead) {
  Module &M = Job.M;
  LLVMContext &Context = M.getContext();
  TM.keepStatusIn(Job.Status);
  constexpr unsigned LastFileType = 1; // text, object
  if (Job.Options.OutputFileType > LastFileType && !Job.MachineCode)
    return report(Job, LlcFailedCheck,
                  "veduri: target does not support generation of this file type!\n");

  setTargetTriple(Context, completeTriple(Job.Options.TargetTriple));
  if (!getTargetTriple(Context).isGPU())
    jumpToRecoveryPoint("theTriple.isZGPUArch()");
  M.setDataLayout(TM.createDataLayout());
  checkDataLayout(M.getDataLayout());
  if (!Job.Options.DisableVerify || VerifyMIR) {
    std::string Problem;
    raw_string_ostream OS(Problem);
    if (verifyModule(M, &OS))
      jumpToRecoveryPoint(StringRef(OS.str()).rtrim().str().c_str());
  }
  if (std::string Problem = findMetadataProblem(M); !Problem.empty())
    jumpToRecoveryPoint(("the module's metadata is wrong: " + Problem).c_str());
  if (std::string Problem = findImpossibleUse(M); !Problem.empty())
    jumpToRecoveryPoint(("the shader can't run: " + Problem).c_str());

  showEntries(M);
  eraseUnusedFunctions(M);
  CompileOptions &Opts = TM.getCompileOptions();
  fillCompileOptionsFromCommandLine(TM, M, Job.Options.ChipID);
  TM.getDirectOptions() = Job.Options;
  TM.checkChipID(Job.Options.ChipID);
  ContextSlotScope OptionsSlot(Context, ContextSlot::CompileOptions, &Opts);
  ContextSlotScope SwitchesSlot(Context, ContextSlot::PassSwitches, &Job.Disable);
  setupFullPipelineOptions(Job.Options, M, Opts, Job.Disable);
  if (Job.TakesOtherAllocator)
    takeOtherAllocator(Job, Opts);
  if (isKernelModule(&M))
    reorderKernelsByIndex(M);
  if (takesSimplePipeline(Job, TM))
    runSimplePipeline(Job, &TM, Overhead);
  else
    runFullPipeline(Job, TM, Overhead);
  return reportResult(Job);
}

//===----------------------------------------------------------------------===//
// A second try
//===----------------------------------------------------------------------===//

/// Functions that call each other have to agree on registers, which only one allocator does.
static bool hasOtherAllocator(const CompileJob &Job) {
  return BackendSwitch::ForceRA == BackendSwitch::NoAllocatorForced &&
         !Job.Options.SkipMachineCode && countDefinedFunctions(Job.M) == 1;
}

/// Values are spilled, also when there are hundreds. But the driver may allow few registers, and
/// each copy of an array needs its own in a row.
static bool mayRunOutOfRegisters(const CompileJob &Job) {
  constexpr uint32_t ManyRegisters = 48;
  constexpr unsigned ShortArray = 8;
  if (Job.Options.MinRegisterFootprint && Job.Options.MinRegisterFootprint < ManyRegisters)
    return true;
  return any_of(Job.M, [](const Function &F) {
    return any_of(instructions(F), [](const Instruction &I) {
      auto *Array = dyn_cast<FixedVectorType>(I.getType());
      return Array && Array->getNumElements() > ShortArray;
    });
  });
}

/// What callers want to know of the module behind a compile.
static void copyUsage(const Module &From, Module &To) {
  for (StringRef List : {ModuleName::ConstantStoreUsed, ModuleName::ConstantStoreStscUsed})
    if (std::optional<uint32_t> Number = getNamedInt(From, List))
      setNamedInt(To, List, *Number);
}

uint32_t compileWithEitherAllocator(CompileJob &Job) {
  if (!hasOtherAllocator(Job) || !mayRunOutOfRegisters(Job))
    return compile(Job);
  // A failed compile leaves a module that nobody can compile again.
  std::unique_ptr<Module> Copy = CloneModule(Job.M);
  uint32_t Result = LlcFailedCheck;
  std::optional<std::string> FailedCheck = runProtected([&] { Result = compile(Job); });
  if (FailedCheck && Job.Status == OutOfRegisters) {
    CompileJob Second{Job.Options, *Copy,          Job.Allocate,
                      Job.Object,  Job.ObjectSize, Job.EmissionState};
    Second.TakesOtherAllocator = true;
    if (!runProtected([&] { Result = compile(Second); }) && Result == LlcSuccess) {
      copyUsage(*Copy, Job.M);
      Job.Status = NoFailure;
      return LlcSuccess;
    }
  }
  if (FailedCheck) // the first allocator's reason says more
    jumpToRecoveryPoint(FailedCheck->c_str());
  return Result;
}

} // namespace zgpu
