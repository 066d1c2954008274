/*
 * Fills the CompileOptions record of a target machine in stages, from process-wide switches,
 * module metadata, chip capabilities and the caller's LlcOptions. The stages share that one record
 * and mostly use plain assignment, so their order decides which source wins. The first stage wipes
 * the record and stores the shader kind and language element that later code reads back. Some
 * stages also write to the caller-supplied LlcOptions, and those changes are then seen by the
 * stages that follow.
 */
#include "Backend/CodeGen/CompileOptionsSetup.h"
#include "Backend/CodeGen/LlcOptions.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/PassDisableFlags.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// 1. The process and the module
//===----------------------------------------------------------------------===//

void fillCompileOptionsFromCommandLine(ZGPUTargetMachine &TM, const Module &M, unsigned ChipID) {
  // This is a reference into the machine, so the assignment below discards whatever an earlier
  // compile or caller left there. ShaderKind and ShaderLangElement0 have to be set before the
  // expressions further down that test them.
  CompileOptions &Opts = TM.getCompileOptions();
  Opts = CompileOptions();
  Opts.ShaderKind = getShaderKind(&M);
  Opts.ShaderLangElement0 = getShaderLangFirstElement(&M);
  Opts.ChipID = ChipID;
  TM.Initial.InitialInstrsOutOfStream =
      Opts.ShaderKind == 8 ||
      (isOwnGraphicsModule(Opts.ShaderKind) && Opts.ShaderLangElement0 == ShaderType::Fragment);

  const GpuCapabilities &Chip = getTargetFeatures();
  Opts.EnableUGPRPromote =
      BackendSwitch::UPPFEnable && Chip.getFlag(ChipFlag::ZF_ENABLE_UGPR_PROMOTE);
  // Builds on the promotion result, so turning off UPPFEnable also turns off the encoding, even on
  // a chip with the scalar ALU flag.
  Opts.EnableUGPREncoding =
      Opts.EnableUGPRPromote && Chip.getFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU);

  Opts.DisablePreRACombiner = BackendSwitch::DisablePreRACombiner;
  Opts.DisablePostRACombiner = BackendSwitch::DisablePostRACombiner;
  Opts.DisablePostISelOptimizations = BackendSwitch::DisablePostIselOptimizations;
  Opts.EnableReadOnlyLoadVectorization = BackendSwitch::EnableReadonlyLoadVec;
  Opts.EnableMadOpt = BackendSwitch::CLMadEnable;
  Opts.NoRegSpill = BackendSwitch::NoRegSpill;
  Opts.NoInstrValidation = BackendSwitch::NoInstrValidation;
  Opts.NoNopInsertion = BackendSwitch::NoNopInsertion;
  Opts.EnableCBCaching = BackendSwitch::EnableCBCaching;
  Opts.EnableSGPROpt = BackendSwitch::EnableSGPROpt;
  Opts.EnableInitialTexture = BackendSwitch::EnableITex;
  // The whole || expression is the condition of the ?:. Kind 7 with EnableZGPUGRA off gets
  // GreedyAllocator; kind 8 gets GlobalAllocator whatever the switch says.
  Opts.RegAllocKind =
      BackendSwitch::EnableZGPUGRA || (Opts.ShaderKind != 7 && Opts.ShaderKind != 14)
          ? GlobalAllocator
          : GreedyAllocator;
}

//===----------------------------------------------------------------------===//
// 2. Either pipeline
//===----------------------------------------------------------------------===//

void setupCommonOptions(LlcOptions &Options, const Module &M, CompileOptions &Opts,
                        PassDisableFlags &Disable) {
  Opts.GroupAllLatencyRegs = Options.OptLevel != 0;
  Opts.DisableGlobalTexScheduling = Opts.DisableCrossCFGHoist = Options.OptLevel == 0;
  Disable.TailDuplicate = Disable.StackSlotColoring = 1;
  // getNamedMetadata returns null when the name is absent, so for these three the mere presence of
  // the node counts, not its operands.
  Opts.DisableOptForLargeShader = M.getNamedMetadata(ModuleName::DisableOptForLargeShader);
  Opts.IsRayTracingKernel = M.getNamedMetadata(ModuleName::IsRayTracingKernel);
  Opts.EnableRegRenamer = M.getNamedMetadata(ModuleName::EnableRegRenamer);
  // Written to Options rather than Opts because copyCompileOptionsFromLlcOptions derives both
  // single-register-pool settings from it. This must therefore run before that copy. The |= keeps
  // a request the caller already made.
  Options.ForceKiteRegFileLayout |= BackendSwitch::KiteRegfileLayout;
  // PerFiberMode matters only when ForceMemLayout is set; otherwise the choice stays open.
  Opts.PrivateMemLayout = !Options.ForceMemLayout ? CompilersChoice
                          : Options.PerFiberMode  ? ForcedPerFiber
                                                  : ForcedPerWave;
}

void setupPrivateRegisterFiles(const LlcOptions &Options, const Module &M, CompileOptions &Opts,
                               unsigned MaxSamples, unsigned MaxInstructions) {
  // On such chips EnableBGPR and EnableVGPR keep the values they already had; they are not cleared
  // here.
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIVATE_GPRS))
    return;
  unsigned Samples = 0, Instructions = 0;
  // Without a call to either intrinsic the walk is skipped. Both counts stay 0, and 0 samples
  // already fails the minimum below.
  if (isCalled(M, {Intrinsic::zgpu_fsample, Intrinsic::zgpu_fsample16_packed}))
    for (const Function &F : M)
      for (const Instruction &I : instructions(F)) {
        ++Instructions;
        unsigned ID = getIntrinsicID(&I);
        // A packed sample weighs as two. Three plain and three packed samples give 3 + 6 = 9,
        // which reaches the minimum of 8, though a MaxSamples of 8 would still reject the shader.
        Samples += ID == Intrinsic::zgpu_fsample            ? 1
                   : ID == Intrinsic::zgpu_fsample16_packed ? 2
                                                            : 0;
      }
  constexpr unsigned MinSamples = 8;
  Opts.EnableBGPR = Options.EnableBGPR && Samples >= MinSamples && Samples <= MaxSamples &&
                    Instructions <= MaxInstructions;
  // Does not depend on the counts above, only on the caller's option and the absence of both ray
  // tracing nodes.
  Opts.EnableVGPR = Options.EnableVGPR && !M.getNamedMetadata(ModuleName::IsRayTracingKernel) &&
                    !M.getNamedMetadata(ModuleName::ForceRayTracing);
}

//===----------------------------------------------------------------------===//
// 3. The caller's options
//===----------------------------------------------------------------------===//

void copyCompileOptionsFromLlcOptions(const LlcOptions &Options, const Module &M,
                                      CompileOptions &CplOpts) {
  const GpuCapabilities &Chip = getTargetFeatures();
// LlcOptions.def expands once per option through these macros: OPTION entries produce no code,
// PASS_OPTION entries are copied as they are, and CHIP_OPTION entries are copied only if the chip
// has the named flag. Without the flag the field becomes Type(), that is zero or false, not the
// option's listed default.
#define OPTION(Number, Type, Name, Default)
#define PASS_OPTION(Number, Type, Name, Default) CplOpts.Name = Options.Name;
#define CHIP_OPTION(Number, Type, Name, Default, Flag)                                             \
  CplOpts.Name = Chip.getFlag(ChipFlag::Flag) ? Options.Name : Type();
#include "zcc/LlcOptions.def"

  // These have names of their own here.
  CplOpts.EnableAliasTP =
      Options.EnableLoonplusAlias && Chip.getFlag(ChipFlag::ZF_SUPPORTS_ALIAS_TP);
  CplOpts.EnableLDSTAlias =
      Options.EnableAliasForLDST && Chip.getFlag(ChipFlag::ZF_SUPPORTS_LDST_ALIAS);
  CplOpts.Enable3rdCoordForInitialTexture =
      Options.Enable3rdCoordForInitTex &&
      Chip.getFlag(ChipFlag::ZF_SUPPORTS_INITIAL_THIRD_COORDINATE);

  CplOpts.EnableSingleRegisterPoolSingleBB =
      Options.EnableSingleRegisterPoolSingleBB || Options.ForceKiteRegFileLayout;
  CplOpts.EnableSingleRegisterPoolMultipleBB =
      Options.EnableSingleRegisterPoolMultipleBB || Options.ForceKiteRegFileLayout;
  // Presence of the module flag is what counts; even one holding the value 0 turns UGPR off.
  CplOpts.EnableUGPR = Options.EnableUGPR && !M.getModuleFlag(ModuleName::UseLibCalls);
  CplOpts.EnableInstructionCoverage =
      Options.EnableInstructionCoverage || BackendSwitch::InstCoverage;
  CplOpts.EnableBindlessCBPreloadViaPreamble = Options.EnableBindlessCBPreloadViaPreamble;
  // The chip test is inverted here: the option takes effect only on chips that lack this
  // capability.
  CplOpts.EnableMultiView =
      Options.EnableMultiView && !Chip.getFlag(ChipFlag::ZF_SUPPORTS_ONE_COORDINATE_FETCH);
  // Replaces the value taken from the command-line switch instead of combining with it.
  CplOpts.EnableCBCaching = Options.EnableCBCaching;
  CplOpts.LlcOption125 = Options.LlcOption125;
  CplOpts.ChipFlag203 = Chip.getFlag(ChipFlag::ChipFlag203);
  // Read from the record, so fillCompileOptionsFromCommandLine must have run before this.
  unsigned Type = CplOpts.ShaderLangElement0;
  CplOpts.EnableWaveSizeStats = (isOwnGraphicsModule(&M) || isForeignModule(&M)) &&
                                (Type == ShaderType::Fragment || Type == ShaderType::Compute);

  if (CplOpts.ShaderProfileFlags != 0)
    assert(CplOpts.EnableAliasTP && CplOpts.EnableLDSTAlias &&
           "alias.mem instructions must be enabled for shader profiling to work");
}

//===----------------------------------------------------------------------===//
// 4. Right before code generation
//===----------------------------------------------------------------------===//

void applyLastOptionChanges(LlcOptions &Options, CompileOptions &Opts, PassDisableFlags &Disable) {
  Opts.EnableSafeModeNop = Options.EnableSafeModeNop || BackendSwitch::SafeModeNop;
  Opts.DisableScheduler = Options.DisableScheduler || BackendSwitch::NoSched;
  Opts.DisablePostScheduler = Options.DisablePostScheduler;
  // The caller can only re-enable the pass. With the option off, the flag keeps its earlier value.
  if (Options.EnableMachineCSE)
    Disable.MachineCSE = 0;
  // Barriers of small groups are needed where the driver asks for waves of 32.
  Disable.WaveBarriers =
      !Options.OptLevel || (Options.Enable32WaveModeInCS &&
                            getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_WAVE32_IN_COMPUTE));
  // Works in one direction, as does the post-RA case: a set option overrides a disabling
  // command-line switch, while an unset one leaves that switch in force.
  if (Options.EnablePreRACombiner)
    Opts.DisablePreRACombiner = false;
  if (Options.EnablePostRACombiner)
    Opts.DisablePostRACombiner = false;
  if (!Options.ValidateInstructions)
    Opts.NoInstrValidation = true;

  constexpr unsigned SmallestFootprint = 8;
  // Zero means no request and passes silently. A value of 5 prints the warning and becomes 0,
  // while 8 is kept. MessageStream has to be valid whenever the request lies between 1 and 7.
  if (Options.MinRegisterFootprint && Options.MinRegisterFootprint < SmallestFootprint) {
    *Options.MessageStream << "veduri: Warning: Minimum Register footprint expected is "
                           << SmallestFootprint << " got " << Options.MinRegisterFootprint
                           << " - compiling with default footprint!\n";
    // Reset in Options too, so later readers of the caller's options see the same value as the
    // record.
    Options.MinRegisterFootprint = 0;
  }
  Opts.MinRegisterFootprint = Options.MinRegisterFootprint;
}

} // namespace zgpu
