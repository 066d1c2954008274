//===- CompileOptionsSetup.h - How CompileOptions gets its values ---------===//
//
// Where several sources say something about a switch, the later one counts:
//
//   1. the command-line options of the process and the kind of the module
//   2. the set-up of the pipeline that runs
//   3. the caller's options, as far as the chip can do what they ask for
//   4. the last changes, right before machine code is generated
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_CODEGEN_COMPILEOPTIONSSETUP_H
#define ZGPU_BACKEND_CODEGEN_COMPILEOPTIONSSETUP_H

namespace llvm {
class Module;
}

namespace zgpu {

struct CompileOptions;
struct LlcOptions;
struct PassDisableFlags;
class ZGPUTargetMachine;

/// Step 1. Resets the record first.
void fillCompileOptionsFromCommandLine(ZGPUTargetMachine &TM, const llvm::Module &M,
                                       unsigned ChipID);

/// Steps 2 and 3 for the full pipeline. Changes single options of the compile's copy, too.
void setupFullPipelineOptions(LlcOptions &Options, const llvm::Module &M, CompileOptions &Opts,
                              PassDisableFlags &Disable);
/// The same for the simple pipeline, with step 4.
void setupSimplePipelineOptions(LlcOptions &Options, const llvm::Module &M, CompileOptions &Opts,
                                PassDisableFlags &Disable);

/// What both pipelines begin with.
void setupCommonOptions(LlcOptions &Options, const llvm::Module &M, CompileOptions &Opts,
                        PassDisableFlags &Disable);
/// Step 3.
void copyCompileOptionsFromLlcOptions(const LlcOptions &Options, const llvm::Module &M,
                                      CompileOptions &Opts);
/// The part of step 4 that both pipelines share: scheduler, combiners, validation, budget.
void applyLastOptionChanges(LlcOptions &Options, CompileOptions &Opts, PassDisableFlags &Disable);

/// Whether a shader asks for the further register files. The window of texture samples and the
/// number of instructions limit where they pay.
void setupPrivateRegisterFiles(const LlcOptions &Options, const llvm::Module &M,
                               CompileOptions &Opts, unsigned MaxSamples, unsigned MaxInstructions);

/// Whether machine code should leave SSA form before the global allocator runs.
bool decidePreRASSADestruction(const llvm::Module &M);

} // namespace zgpu

#endif
