//===- FullPipelineSetup.cpp - Choices of the full pipeline ---------------===//
//
// Which selector, which register allocator and how many register pools a module
// gets. It depends on the language that the module comes from.
//
//===----------------------------------------------------------------------===//

#include "Backend/CodeGen/CompileOptionsSetup.h"
#include "Backend/CodeGen/LlcOptions.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Register pools
//===----------------------------------------------------------------------===//

namespace {
/// Results of a kernel's instructions, in scalars.
struct ValueCounts {
  unsigned Wide = 0; ///< 32 bits
  unsigned Narrow = 0;

  // Only one layer is unwrapped: <4 x half> adds 4 to Narrow, while an array of vectors has a
  // vector as its element and adds nothing. Pointers, void and 64-bit numbers have no counter
  // either, and i1 counts as narrow.
  void add(Type *T) {
    unsigned Count = 1;
    if (auto *Array = dyn_cast<ArrayType>(T)) {
      Count = Array->getNumElements();
      T = Array->getElementType();
    } else if (auto *Vector = dyn_cast<FixedVectorType>(T)) {
      Count = Vector->getNumElements();
      T = Vector->getElementType();
    }
    unsigned Bits = T->isIntegerTy() || T->isFloatingPointTy() ? T->getScalarSizeInBits() : 0;
    Wide += Bits == 32 ? Count : 0;
    Narrow += Bits >= 1 && Bits <= 16 ? Count : 0;
  }
};
} // namespace

/// Kernels with many half registers share one pool with the full ones.
static bool preferOpenCLSinglePool(const LlcOptions &Options, const Module &M) {
  enum : unsigned { Force = 1, Forbid = 2 };
  bool Prefer = false;
  for (const Function &F : M) {
    if (F.isDeclaration())
      continue;
    // One defined function besides kernels and PreallocRegisterFunc ends the search with false
    // before the mode is looked at, so Force has no effect on such a module.
    if (!isKernel(F)) {
      if (F.getName() != ModuleName::PreallocRegisterFunc)
        return false;
      continue;
    }
    ValueCounts Counts;
    // These rearrange or merge values that other instructions have produced, so counting them
    // would count the same scalars again.
    for (const Instruction &I : instructions(F))
      if (!isa<PHINode, ExtractElementInst, InsertElementInst, ShuffleVectorInst>(I))
        Counts.add(I.getType());
    // One kernel is enough, as the results are joined with or. 20 wide and 31 narrow scalars pass
    // (51 in all, and 31 >= 20); with 10 wide ones a kernel fails, however many narrow ones it
    // has.
    Prefer |= Counts.Wide > 10 && Counts.Wide + Counts.Narrow > 50 && Counts.Narrow >= Counts.Wide;
  }
  return Options.OpenCLSinglePoolMode == Force ||
         (Options.OpenCLSinglePoolMode != Forbid && Prefer);
}

static void setSinglePool(LlcOptions &Options, bool Single) {
  Options.EnableSingleRegisterPoolSingleBB = Options.EnableSingleRegisterPoolMultipleBB = Single;
}

static void chooseKernelPool(LlcOptions &Options, const Module &M) {
  constexpr unsigned ForceAndMark = 3;
  if (!isKernelModule(&M) || !BackendSwitch::EnableOpenCLSinglePool)
    return;
  // Mode 3 skips both the count and the look at helper functions, and sets
  // ForceSingleRegisterPool; a pool that preferOpenCLSinglePool chose clears it.
  bool Marked = Options.OpenCLSinglePoolMode == ForceAndMark;
  if (!Marked && !preferOpenCLSinglePool(Options, M))
    return;
  setSinglePool(Options, true);
  Options.ForceSingleRegisterPool = Marked;
}

//===----------------------------------------------------------------------===//
// By shader kind
//===----------------------------------------------------------------------===//

/// What only the GPU's own selector can select.
static bool moduleNeedsZGPUISel(const Module &M) {
  bool IsKernelModule = isKernelModule(&M);
  return any_of(M, [&](const Function &F) {
    return any_of(instructions(F), [&](const Instruction &I) {
      unsigned ID = getIntrinsicID(&I);
      // Vector phis count only outside kernel modules; the two intrinsics count in both kinds.
      return (!IsKernelModule && isa<PHINode>(I) && I.getType()->isVectorTy()) ||
             ID == Intrinsic::zgpu_ball || ID == Intrinsic::zgpu_bany;
    });
  });
}

static void setupGraphicsKind(LlcOptions &Options, const Module &M, CompileOptions &Opts) {
  Opts.RegAllocKind = GlobalAllocator;
  // With this list the greedy allocator and a single pool replace the global allocator. The caller
  // drops the pool for several functions before it comes here, so this step can bring it back.
  if (M.getNamedMetadata(ModuleName::HasCoopMat)) {
    Opts.RegAllocKind = GreedyAllocator;
    setSinglePool(Options, true);
    // The or lets the chip's support turn this on even when the caller's option was off.
    Opts.EnablePriorityReset |= getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIORITY_RESET);
  }
  Opts.EnableZGPUISel =
      countDefinedFunctions(M) == 1 || Opts.ShaderLangElement0 == ShaderType::RayTracing;
}

static void setupMaskKind(LlcOptions &Options, const Module &M, CompileOptions &Opts) {
  unsigned Functions = countDefinedFunctions(M);
  unsigned Type = Opts.ShaderLangElement0;
  Opts.RegAllocKind = GreedyAllocator;
  // Replaces the value taken from Options; below, only a compute shader with fewer than two
  // functions gets it back, and only with EnableUnifiedRA.
  Opts.EnableLMSpilling = false;
  Opts.EnableZGPUISel = BackendSwitch::EnableZGPUISel == 1;
  if (BackendSwitch::EnableUnifiedRA) {
    // A switch of 0 leaves the choice to the module's contents, though only with EnableUnifiedRA;
    // without that, 0 means off.
    if (BackendSwitch::EnableZGPUISel == 0)
      Opts.EnableZGPUISel = moduleNeedsZGPUISel(M);
    Opts.RegAllocKind = Functions < 2 ? GlobalAllocator : GreedyAllocator;
    Opts.EnableLMSpilling = Functions < 2 && Type == ShaderType::Compute;
  }
  bool MayHaveSinglePool =
      Type == ShaderType::Fragment || Type == ShaderType::Compute || Type == ShaderType::RayTracing;
  // A single pool outlives this only for the three types above with the global allocator, thus
  // with at most one defined function.
  if (!MayHaveSinglePool || !BackendSwitch::EnableUnifiedRA || Opts.RegAllocKind != GlobalAllocator)
    setSinglePool(Options, false);
  Opts.LlcPair = {7, 1};
}

void setupFullPipelineOptions(LlcOptions &Options, const Module &M, CompileOptions &Opts,
                              PassDisableFlags &Disable) {
  setupCommonOptions(Options, M, Opts, Disable);
  Opts.EnableLMSpilling = Options.EnableLMSpilling;
  Opts.ValidateInstructions = Options.ValidateInstructions;
  Opts.EnablePriorityReset =
      Options.EnablePriorityReset && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIORITY_RESET);
  Opts.DisableReserveHalfRegister = Options.DisableReserveHalfRegister &&
                                    getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING);
  Opts.EnableSingleCommandStreamBinning = Options.EnableSingleCommandStreamBinning;

  // Must come before the next line, which copies the ForceSingleRegisterPool that this may write.
  chooseKernelPool(Options, M);
  Opts.ForceSingleRegisterPool = Options.ForceSingleRegisterPool;
  constexpr unsigned MaxSamples = 34, MaxInstructions = 1600;
  setupPrivateRegisterFiles(Options, M, Opts, MaxSamples, MaxInstructions);
  if (M.getNamedMetadata(ModuleName::HasCoopMat))
    Opts.EnableBGPR = Opts.EnableVGPR = false;
  Opts.PreRASSADestruction = decidePreRASSADestruction(M);

  unsigned Type = Opts.ShaderLangElement0, Kind = Opts.ShaderKind;
  bool IsKernelModule = isKernelModule(&M);
  // Kernel modules are exempt, so the pool that chooseKernelPool picked stays.
  if (countDefinedFunctions(M) >= 2 && !IsKernelModule && Type != ShaderType::RayTracing &&
      Options.EnableSingleRegisterPoolSingleBB)
    setSinglePool(Options, false);

  if (isOwnGraphicsModule(Kind)) {
    setupGraphicsKind(Options, M, Opts);
  } else if (isForeignModule(Kind)) {
    setupMaskKind(Options, M, Opts);
  } else if (Kind < 4) {
    Opts.GraphicsKindShader = true;
    Opts.EnableZGPUISel = Kind != 1 && BackendSwitch::EnableZGPUISel == 1;
  }
  // Selection without our pass is for experiments with kernels only.
  constexpr unsigned NeverOurs = 2;
  // Overrides what the branches above chose: any switch value but 2 gives true at once, and 2
  // gives true only when the module has ball or bany, since vector phis don't count in kernel
  // modules.
  if (IsKernelModule)
    Opts.EnableZGPUISel = BackendSwitch::EnableZGPUISel != NeverOurs || moduleNeedsZGPUISel(M);
  Opts.RayTracingComputeFlag = Type == ShaderType::Compute &&
                               M.getNamedMetadata(ModuleName::ForceRayTracing) && Options.IsVulkan;
  // Comes last because the steps above still change the pool flags in Options.
  copyCompileOptionsFromLlcOptions(Options, M, Opts);
}

} // namespace zgpu
