//===- Optimize.cpp - The optimiser's share of a compile ------------------===//
//
// Runs on a module as it comes from the front end, before it goes into its container.
// Most of this file tells the pipeline what it needn't look for.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/GroupRegisters.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassTimers.h"
#include "Foundation/PassTuning.h"
#include "Foundation/Recovery.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Metadata/MetadataContext.h"
#include "Optimizer/Generic/PassPlan.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Pipeline/OpenGLWorkarounds.h"
#include "Optimizer/Pipeline/PassPipelineBuilder.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Program/Passes/Passes.h"
#include "Program/Stages/ArrayRegisters.h"
#include "Program/Stages/Compiler.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/StepTimer.h"
#include "Request/CompilerContext.h"
#include "Request/Trust.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/IPO.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {
/// From here on a shader is so large that it gets fewer passes.
constexpr unsigned MostBlocks = 2000;
/// From here on it only gets passes whose time grows with its size. Many of the others look at all
/// of a thousand equal statements once for each of them. Large shaders of games have ten thousand
/// instructions.
constexpr size_t HugeShader = 40'000, HugeShaderBlocks = 5000;
/// Up to here a shader without control flow is so small that little can be gained.
constexpr unsigned SmallShader = 250;
} // namespace

bool mergeTrailingReturnBlock(Module &M, int &InstructionCount) {
  InstructionCount = -1;
  BasicBlock *First = nullptr, *Second = nullptr;
  for (Function &F : M)
    for (BasicBlock &Block : F) {
      if (Second || (First && Block.size() != 1)) {
        InstructionCount = -1;
        return false;
      }
      if (First) {
        Second = &Block;
        continue;
      }
      First = &Block;
      InstructionCount = Block.size();
    }
  if (!First)
    return false;
  auto *Branch = dyn_cast<BranchInst>(First->getTerminator());
  if (!Second || !Branch || !Branch->isUnconditional() || Branch->getSuccessor(0) != Second ||
      !isa<ReturnInst>(Second->getTerminator()))
    return true;
  Branch->eraseFromParent();
  First->getInstList().splice(First->end(), Second->getInstList());
  Second->eraseFromParent();
  return true;
}

namespace {
/// What inlining makes of a module.
struct InlinedSize {
  // Of the largest function.
  uint64_t Blocks = 0, Cost = 0;
  /// LLVM's inliner would copy functions with all that they have taken in already.
  bool HasManyCopies = false;
};
} // namespace

static uint64_t countArrays(const Function &F) {
  return count_if(F.getEntryBlock(), [](const Instruction &I) {
    auto *Variable = dyn_cast<AllocaInst>(&I);
    return Variable && Variable->getAllocatedType()->isAggregateType();
  });
}

namespace {
struct FunctionCost {
  /// What later passes do for copies and elements comes on top.
  uint64_t Instructions = 0, Memory = 0;
  uint64_t MovedWords = 0; ///< of structures and arrays that are copied whole
  void add(const FunctionCost &Other) {
    Instructions += Other.Instructions;
    Memory += Other.Memory;
    MovedWords += Other.MovedWords;
  }
  void check() const {
    if (Instructions + Memory > MostShaderCost)
      refuseLargeShader();
    if (MovedWords > Most::MovedWords)
      refuseLargeShader("its copies of structures and arrays have more than " +
                        Twine(Most::MovedWords) + " numbers");
  }
};
} // namespace

/// A number that is read only to be written somewhere else.
static bool isCopied(const Instruction &I) {
  return isa<LoadInst>(I) && I.hasOneUse() && isa<StoreInst>(I.user_back());
}

static FunctionCost getCost(const Function &F) {
  FunctionCost Sum;
  for (const Instruction &I : instructions(F)) {
    Sum.Instructions += zgpu::getCost(I);
    if (isa<InsertValueInst, ExtractValueInst>(I) || isCopied(I))
      Sum.Memory += CostOfCopiedNumber;
    if (isa_and_nonnull<GetElementPtrInst>(getLoadStorePointerOperand(&I)))
      Sum.Memory += CostOfElementAccess;
    if (auto *Copy = dyn_cast<MemTransferInst>(&I))
      if (auto *Bytes = dyn_cast<ConstantInt>(Copy->getLength()))
        Sum.MovedWords += Bytes->getZExtValue() / 4;
  }
  return Sum;
}

/// Each call becomes a copy of its function, and of what that one has taken in. With twenty
/// functions of which each calls the one before it twice, that makes a million.
static InlinedSize measureInlining(Module &M) {
  /// From here on it matters how often functions are copied again.
  constexpr uint64_t ManyCopies = 500'000;
  /// LLVM's inliner looks at all arrays for each that it takes in, so that they can share memory.
  constexpr uint64_t ManyArrays = 4'000;
  struct Size {
    uint64_t Instructions = 0, Blocks = 0, Arrays = 0;
    FunctionCost Cost;
  };
  DenseMap<const Function *, Size> Sizes;
  uint64_t Copies = 0, ArrayCopies = 0;
  Size Largest;
  const bool HasCycle = visitCalleesFirst(M, [&](const Function &F, auto Callees) {
    Size Sum = {countInstructions(F), F.size(), countArrays(F), getCost(F)};
    for (const Function *Callee : Callees) {
      const Size TakenIn = Sizes.lookup(Callee);
      Sum.Instructions += TakenIn.Instructions;
      Sum.Cost.add(TakenIn.Cost);
      Sum.Blocks += TakenIn.Blocks;
      Sum.Arrays += TakenIn.Arrays;
    }
    Sizes[&F] = Sum;
    Copies += Sum.Instructions;
    ArrayCopies += Sum.Arrays;
    Largest.Instructions = std::max(Largest.Instructions, Sum.Instructions);
    Largest.Cost.Instructions = std::max(Largest.Cost.Instructions, Sum.Cost.Instructions);
    Largest.Blocks = std::max(Largest.Blocks, Sum.Blocks);
    Sum.Cost.check();
  });
  const bool HasManyCopies =
      !HasCycle && (ArrayCopies ? ArrayCopies > ManyArrays : Copies > ManyCopies);
  if (!HasManyCopies && Copies > Most::InlinedInstructions)
    refuseLargeShader("its functions call one another too often");
  return {Largest.Blocks, Largest.Cost.Instructions, HasManyCopies};
}

/// From here on nothing is moved out of loops: LLVM walks back over all loops in front of each load
/// that it moves.
constexpr size_t ManyLoopExits = 200;
/// With hundreds of loops, or thousands of breaks, the other loop passes would take many seconds,
/// too. They walk the loops in a row again for each of them, and give each value a PHI at each
/// exit.
constexpr size_t MostLoopExits = 300;
/// With more variables that loops change, counted for each loop, they would take seconds as well:
/// for each whose last value is known, LLVM forgets what it knows of all that comes of it.
constexpr size_t MostLastValues = 3000;
/// From here on loops stay loops: for each that it unrolls, LLVM forgets what it knows of all
/// behind it.
constexpr size_t MostUnrolledExits = 150;
/// In deeper nests loops stay loops, too. For each block that it copies, LLVM visits all that it
/// dominates, and then again for the loop around it.
constexpr unsigned MostNestedLoops = 12;
/// From here on nothing is moved out of loops either: for each value that LLVM's pass moves it also
/// visits all that depends on it there. With hundreds of samples in a loop that takes seconds, and
/// the moved values would fill all registers.
constexpr uint64_t MostVisits = 2'000'000;
/// Fewer never need so many.
constexpr size_t LeastInstructions = 1415;

static size_t countExits(const LoopInfo &Loops) {
  size_t Exits = 0;
  for (const Loop *L : Loops.getLoopsInPreorder()) {
    SmallVector<BasicBlock *, 8> Exiting;
    L->getExitingBlocks(Exiting);
    Exits += Exiting.size();
  }
  return Exits;
}

static size_t countLastValues(const LoopInfo &Loops) {
  size_t Count = 0;
  for (const Loop *L : Loops.getLoopsInPreorder()) {
    SmallPtrSet<const Value *, 16> Changed;
    for (const BasicBlock *BB : L->blocks())
      for (const Instruction &I : *BB)
        if (auto *Store = dyn_cast<StoreInst>(&I); Store && isa<AllocaInst>(Store->getOperand(1)))
          Changed.insert(Store->getPointerOperand());
    Count += Changed.size();
  }
  return Count;
}

static bool hasTooManyInvariants(const LoopInfo &Loops) {
  uint64_t Visits = 0;
  for (const Loop *L : Loops.getLoopsInPreorder()) {
    uint64_t Size = 0;
    DenseSet<const Value *> Invariants, Written;
    for (const BasicBlock *BB : L->blocks())
      for (const Instruction &I : *BB)
        if (auto *Store = dyn_cast<StoreInst>(&I))
          Written.insert(getUnderlyingObject(Store->getPointerOperand()));
    for (const BasicBlock *BB : L->blocks())
      for (const Instruction &I : *BB) {
        ++Size;
        auto *Load = dyn_cast<LoadInst>(&I); // variables aren't values yet
        const bool IsPure = Load ? !Written.contains(getUnderlyingObject(Load->getPointerOperand()))
                                 : !I.mayReadOrWriteMemory();
        if (!isa<PHINode>(I) && !I.isTerminator() && IsPure &&
            all_of(I.operands(), [&](const Value *Operand) {
              auto *Source = dyn_cast<Instruction>(Operand);
              return !Source || !L->contains(Source) || Invariants.contains(Source);
            }))
          Invariants.insert(&I);
      }
    Visits += Size * Invariants.size();
  }
  return Visits > MostVisits;
}

/// For each copy LLVM looks for those in front of it that could have come straight from its source,
/// and for each number that is copied alone it walks back over a hundred writes.
static bool hasManyCopies(const Module &M) {
  constexpr size_t ManyCopies = 1000, ManyNumbers = 10'000;
  size_t Copies = 0, Numbers = 0;
  for (const Function &F : M) {
    if (F.getIntrinsicID() == llvm::Intrinsic::memcpy)
      Copies += F.getNumUses();
    Numbers += count_if(instructions(F), isCopied);
  }
  return Copies > ManyCopies || Numbers > ManyNumbers;
}

static bool hasDeepNest(const LoopInfo &Loops) {
  return any_of(Loops.getLoopsInPreorder(),
                [](const Loop *L) { return L->getLoopDepth() > MostNestedLoops; });
}

static void limitLoopPasses(PassPipelineBuilder &Builder, Module &M) {
  for (Function &F : M) {
    const bool HasManyBlocks = F.size() > ManyLoopExits;
    const bool IsLarge = !hasFewerInstructions(F, LeastInstructions);
    if (!IsLarge && F.size() <= 3 * MostNestedLoops) // head, rounds and the way back
      continue;
    const LoopInfo Loops{DominatorTree(F)};
    const size_t Exits = HasManyBlocks ? countExits(Loops) : 0;
    Builder.DisableLoopPasses |=
        Exits > MostLoopExits || (HasManyBlocks && countLastValues(Loops) > MostLastValues);
    Builder.SkipLoopUnroll |= Exits > MostUnrolledExits || hasDeepNest(Loops);
    Builder.SkipHoisting |= Exits > ManyLoopExits || (IsLarge && hasTooManyInvariants(Loops));
  }
}

unsigned getArrayRegisters(const StageOptions &Options, const Module &M) {
  constexpr uint32_t LeastRegisters = 8, FewRegisters = 33, OwnRegisters = 2, WordsInRegister = 4;
  auto GetWords = [](uint32_t Limit) {
    return Limit < LeastRegisters || Limit > FewRegisters
               ? 0
               : (Limit - OwnRegisters) * WordsInRegister;
  };
  const unsigned FromDriver = GetWords(Options.StageAvailableGprLimits) / 2;
  return FromDriver ? FromDriver : GetWords(getRegistersPerItem(M));
}

/// What the front end has met decides which passes can find something.
static void setUpPipeline(PassPipelineBuilder &Builder, const Compiler &Shader, Module &M) {
  const CompileData &Data = Shader.getCompileData();
  const StageOptions &Options = Data.stages[Shader.getStage()];
  const CodeGenHelper &FrontEnd = *Shader.getCodeGenHelper();
  const uint32_t Met = FrontEnd.mShaderFlags;

  Builder.OptLevel = Data.OptLevel;
  Builder.SizeLevel = 1;
  Builder.HasInt64Capability = M.getModuleFlag(ModuleName::HasI64Capability);
  if (Met & ShaderFlag::HasCall)
    Builder.MakeInliner = [] { return createFunctionInliningPass(); };
  if (Shader.isFastMathAllowed() || Options.EnableUnSafeMath || Options.EnableFastMath) {
    Builder.HasInvariant = Met & ShaderFlag::HasInvariant;
    Builder.InvariantPass = []() -> Pass * { return createPropagateInvariantPass(false); };
    if (Met & ShaderFlag::HasPrecise)
      Builder.PrecisePass = []() -> Pass * { return createPropagatePrecisePass(); };
  }
  if (Met & ShaderFlag::EmitsInFunctions || FrontEnd.mBoundedEmit)
    Builder.GeometryLoweringPass = []() -> Pass * { return createOpenGLGSLoweringPass(); };
  Builder.Medium.Integers = !(Met & ShaderFlag::HasShortIntegers);
  Builder.Medium.Halves = !(Met & ShaderFlag::HasHalves) && !Data.ForceMediumpPrecision;
  Builder.DisableUnrollLoops = M.getNamedMetadata(ModuleName::HasCoopMat);
  Builder.LoopUnrollFactor = Options.LoopUnrollFactor;
  Builder.ArrayRegisters = getArrayRegisters(Options, M);
  Builder.IsUntrusted = isUntrusted(Data, Options);
  Builder.HasPreamble = Options.EnablePreamble;
  Builder.LeavesArrays = Builder.IsUntrusted || Data.EnableOOBCheckForRelConstMem;
  Builder.LateCFGSimplification = getTargetFeatureFlag(ChipFlag::ZF_LATE_CFG_SIMPLIFICATION);
  Builder.DisableLoopPasses = !(Met & ShaderFlag::HasLoop);
  Builder.EarlyMemCpyOpt = Met & ShaderFlag::HasMemcpy;

  const bool DropsPixels = M.getFunction("llvm.zgpu.kill");
  Builder.LowerDemoteAndTerminate =
      (Shader.isVulkanShader() && (FrontEnd.mHasDemote || FrontEnd.mHasTerminate)) ||
      ((DropsPixels || M.getNamedGlobal(ModuleName::IsHelperInvocation)) &&
       Met & ShaderFlag::HasLoop);
  if (Shader.isLargeVulkanShader(M)) {
    Builder.AliasAnalysisBeforeInliner = true;
    Builder.InstCombineMaxIterations = 2;
  }
}

/// What drivers promise, and what shaders rely on without a right to it.
static void setUpWorkarounds(WorkaroundSwitches &Workarounds, const Compiler &Shader, Module &M) {
  const CompileData &Data = Shader.getCompileData();
  const uint32_t Met = Shader.getCodeGenHelper()->mShaderFlags;
  Workarounds.FlushHalfDenorms = Met & ShaderFlag::FlushHalfDenormals;
  Workarounds.FlushFloatDenorms = Met & ShaderFlag::FlushSingleDenormals;
  Workarounds.CalculateBlockInfo =
      Met & ShaderFlag::UsesBlockInfo &&
      getTargetFeatures().getWorkarounds().has(Workaround::WACalculateBlockInfo);
  Workarounds.AllowFPConvFolding =
      !Shader.isVulkanShader() && M.getNamedMetadata(ModuleName::AllowFpConvFolding);
  if (Shader.getShaderType() == Stage::Fragment) {
    Workarounds.ForceHighpTexCoord = Data.ForceHighpTexCoord || Shader.isVulkanShader();
    Workarounds.TexturePromote = Data.EnableTexturePromoteWA;
  }
}

/// Very large and very small shaders get fewer passes.
static void adaptToSize(PassPipelineBuilder &Builder, const Compiler &Shader, Module &M) {
  /// A thousand writes cost more.
  constexpr uint64_t CostOfChains = 10'000;
  uint64_t Blocks = 0, Cost = Shader.getCodeGenHelper()->mIREmitter.Cost;
  if (Builder.MakeInliner) {
    const InlinedSize Inlined = measureInlining(M);
    Blocks = Inlined.Blocks;
    Cost = Inlined.Cost;
    if (Inlined.HasManyCopies)
      Builder.MakeInliner = []() -> Pass * { return createInlineFromAbovePass(); };
  } else {
    // Small shaders needn't be counted again.
    const bool MayBeLarge = Cost > MostShaderCost / CostOfCopiedNumber || Builder.EarlyMemCpyOpt;
    for (const Function &F : M) {
      Blocks += F.size();
      if (MayBeLarge)
        getCost(F).check();
    }
  }
  Builder.MayHaveLongChains = Cost > CostOfChains;
  if (Blocks > MostBlocks) {
    Builder.ReducedOptimization = true;
    M.getOrInsertNamedMetadata(ModuleName::DisableOptForLargeShader);
  }
  int Instructions;
  if (isFastOptModeDisabled() || !mergeTrailingReturnBlock(M, Instructions))
    return;
  Builder.ReducedOptimization = Builder.DisableMergeReturn = true;
  if (Instructions >= 1 && Instructions <= int(SmallShader)) {
    Builder.UseEarlyCSE = true;
    Builder.InstCombineMaxIterations = Shader.getShaderType() == Stage::Fragment ? 2 : 1;
  }
}

/// Functions have taken the places of their calls, and loops aren't unrolled yet.
static bool isHuge(const Module &M) {
  size_t Instructions = 0, Blocks = 0;
  for (const Function &F : M) {
    Instructions += countInstructions(F);
    Blocks += F.size();
  }
  if (Instructions > MostGeneratedInstructions)
    refuseInlinedFunctions();
  return Instructions > HugeShader || Blocks > HugeShaderBlocks;
}

static void checkRest(const Module &M) {
  uint64_t Size = 0;
  for (const Function &F : M) {
    Size += getGeneratedSize(F);
    for (const Instruction &I : instructions(F))
      Size += getExpandedSize(I);
  }
  if (Size > MostGeneratedInstructions)
    refuseLargeShader("the optimiser has left more instructions and branches than the limit of " +
                      Twine(MostGeneratedInstructions));
}

uint32_t Compiler::optimize() {
  Module &M = *module;
  CompileStatistics *Statistics = mCompileData.slots[getResultSlot()].compileStatistics;
  StepTimer Step(Statistics);
  ContextSlotScope Scope(M.getContext(), ContextSlot::StepStatistics, Statistics);
  bool IsDumped = mCompileData.ShaderDumpFlags & DumpFlag::Modules;
  if (IsDumped)
    dumpModuleBitcode(M, getDumpSuffix(mCompileData, "-pre"));

  const bool WideAddresses = hasWideAddresses(M);
  M.setTargetTriple(context.getTriple(WideAddresses));
  if (const char *Layout = context.getDataLayoutString(WideAddresses, isVulkanShader());
      Layout && M.getDataLayoutStr() != Layout)
    M.setDataLayout(Layout);
  // Loads then stay behind the conditions that guard them.
  if (!mCompileData.EnableAllResourcesBound)
    M.addModuleFlag(Module::Error, ModuleName::NotAllResourcesBound, 1);

  // Loops that they count can only be unrolled when they are numbers.
  if (knowsConstants && M.getNamedMetadata(ModuleName::HasSpecConst)) {
    GpuPassManager PM;
    addConstantSpecialization(PM, mCompileData.lists.specializationElements, isVulkanShader());
    runPasses(PM, M);
  }
  PassPipelineBuilder Builder;
  WorkaroundSwitches Workarounds;
  {
    TimeRegion Timing(getPassTimer("ZGLC optimize setup"));
    setUpPipeline(Builder, *this, M);
    setUpWorkarounds(Workarounds, *this, M);
    adaptToSize(Builder, *this, M);
    const StageOptions &Options = mCompileData.stages[mStage];
    Builder.applyTuningOptions(M, Options.IfCvtThreshold, Options.IfCvtThresholdWithUniformBranch);
  }
  PassPlan Initial;
  Builder.populateInitialPipeline(Initial);
  runPasses(Initial, M);
  if (!Builder.DisableLoopPasses)
    limitLoopPasses(Builder, M);

  const uint32_t Met = codeGenHelper->mShaderFlags;
  if (!isFastOptModeDisabled() && !(Met & ShaderFlag::HasAggregateAlloca) && !hasAggregateAlloca(M))
    Builder.DisableScalarRepl = Builder.DisableLateMemCpyOpt = true;
  Builder.ConvertFSOutputsToHalf =
      getShaderType() == Stage::Fragment && mCompileData.ConvertFullpToHalfp;
  Builder.BranchOnSwitches = mCompileData.EnableUnIfConversion;
  Builder.FinalMemCpyOpt = Met & ShaderFlag::HasCall && Met & ShaderFlag::HasLargeArgument;
  if ((Builder.EarlyMemCpyOpt || Builder.FinalMemCpyOpt) && hasManyCopies(M))
    Builder.EarlyMemCpyOpt = Builder.FinalMemCpyOpt = false;
  ContextSlotScope WorkaroundsScope(M.getContext(), ContextSlot::Workarounds, &Workarounds);
  if (isHuge(M))
    Builder.OptLevel = 0;
  PassPlan Main;
  if (Builder.OptLevel) {
    Builder.populateOptimizationPipeline(Main);
  } else {
    if (Workarounds.CalculateBlockInfo) // no instruction does that
      Main.add(createOpenGLWorkaroundsPass);
    Builder.populateLatePipeline(Main);
  }
  runPasses(Main, M);
  checkRest(M);
  if (IsDumped)
    dumpModuleBitcode(M, getDumpSuffix(mCompileData, "-opt"));
  return 0;
}

} // namespace zcc
