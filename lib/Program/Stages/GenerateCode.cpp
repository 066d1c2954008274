//===- GenerateCode.cpp - From a linked module to its shader object -------===//

#include "Analysis/KnownBits.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Messages.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassTimers.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Program/Stages/BackendOptions.h"
#include "Program/Stages/Compiler.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/StepTimer.h"
#include "Request/CompilerContext.h"
#include "Request/InfoSink.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace zgpu;

static cl::opt<bool> CountInstructions("rodeza-count-bc-instr-for-be", cl::init(false),
                                       cl::desc("Count the instructions that the code generator "
                                                "gets"));

namespace zcc {

namespace {

/// What generateCode returns.
enum GenerateResult : uint32_t { Generated = 0, NoSuchStage = 1, Failed = 2, Refused = 128 };

/// The code generator's options for one module. A failed check leaves them behind, too.
struct OptionsOwner {
  const LlcInterface &LLC;
  LlcOptions *Options;
  ~OptionsOwner() { LLC.destroyCompiler(Options); }
};

/// What the code generator says. It goes where all messages go, and if it fails, to the log as
/// well.
class BackendMessages : public raw_ostream {
public:
  BackendMessages() : raw_ostream(/*Unbuffered=*/true) {}
  std::string Text;

private:
  void write_impl(const char *Bytes, size_t Size) override {
    messages().write(Bytes, Size);
    Text.append(Bytes, Size);
  }
  uint64_t current_pos() const override { return Text.size(); }
};

/// 0 when the compiler may choose, 1 for waves of the usual size, 2 for those of twice the size.
uint32_t getWaveSizeMode(const Module &M, const StageOptions &Options) {
  if (M.getNamedMetadata(ModuleName::HasSubgroup)) {
    unsigned SubgroupSize;
    if (!getSubgroupSize(M, SubgroupSize))
      return 1;
    uint32_t ChipSize = getChipValue(ChipValue::ZV_FULL_PRECISION_WAVE_SIZE);
    uint32_t waveSize = ChipSize ? SubgroupSize / ChipSize : 0;
    assert(((waveSize == 1) || (waveSize == 2)) && "incorrect waveSizeMode picked up");
    return waveSize;
  }
  if (!Options.ForceWaveSize)
    return 0;
  return Options.DoubleWaveSize ? 2 : 1;
}

} // namespace

static BackendStageInfo describeStage(const Compiler &Shader, const Module &M) {
  const CompileData &Data = Shader.getCompileData();
  const StageOptions &Options = Data.stages[Shader.getStage()];
  BackendStageInfo Info;
  Info.stage = Shader.getStage();
  Info.nextStage = Shader.nextStage;
  Info.chipId = getTargetFeatures().getChipId();
  Info.module = &M;
  Info.apiFlag = Data.isVulkan();
  Info.isBinningVariant = Shader.isBinning;
  Info.linkFlag = Shader.getShaderType() == Stage::Fragment && Shader.fragmentSeparable;
  Info.allResourcesBound = Data.EnableAllResourcesBound;
  Info.largeShader = M.getNamedMetadata(ModuleName::DisableOptForLargeShader);
  Info.forceWaveSize = Options.ForceWaveSize;
  Info.forcePreamble = M.getNamedMetadata(ModuleName::ForcePreamble);
  Info.forceRayTracing = M.getNamedMetadata(ModuleName::ForceRayTracing);
  Info.sampleGroupSize = Options.SampleGroupSize;
  Info.sampleGroupSizeInSameTexture = Options.SampleGroupSizeInSameTexture;
  Info.waveSizeMode = getWaveSizeMode(M, Options);
  return Info;
}

/// Hands the module over as bitcode. What the code generator reports comes back as lists of the
/// module with a number each.
static uint32_t compileWithBackend(const LlcInterface &LLC, LlcOptions *Options, Module &M,
                                   char **Object, uint32_t *ObjectSize) {
  SmallVector<char, 0> Bitcode;
  raw_svector_ostream Stream(Bitcode);
  WriteBitcodeToFile(M, Stream);
  std::map<std::string, uint64_t> Values;
  uint32_t Result =
      LLC.compileIRBuffer(Options, Bitcode.data(), Bitcode.size(), Object, ObjectSize, &Values, 0);
  for (const auto &[Name, Value] : Values) {
    Constant *Number = ConstantInt::get(Type::getInt32Ty(M.getContext()), Value);
    M.getOrInsertNamedMetadata(Name)->addOperand(
        MDNode::get(M.getContext(), ConstantAsMetadata::get(Number)));
  }
  return Result;
}

uint32_t runBackend(const LlcInterface &LLC, LlcOptions *Options, Module &M,
                    const CompileData &Data, std::vector<char> &Object) {
  char *Bytes = nullptr;
  uint32_t Size = 0, Result;
  BackendMessages Messages;
  LLC.setCompilerOption(Options, LlcOption::MessageStream, &Messages);
  const bool TakesModules = LLC.getInterfaceVersion() & 1;
  if (TakesModules && !Data.EnableCodegenSerializedModule) {
    Result = LLC.compileModule(Options, &M, nullptr, &Bytes, &Size, nullptr, 0);
  } else {
    if (Data.LLVMOptionStrings)
      LLC.setCompilerOption(Options, LlcOption::LLVMOptionStrings, Data.LLVMOptionStrings);
    Result = compileWithBackend(LLC, Options, M, &Bytes, &Size);
  }
  Object.assign(Bytes, Bytes + Size);
  delete[] Bytes;
  if (Result && Data.compilerContext)
    Data.compilerContext->problem = std::move(Messages.Text);
  return Result;
}

/// Whether the chip has subgroups of the size that the driver wants.
static bool checkSubgroupSize(const Module &M, std::string &Log) {
  const uint32_t ChipSize = getChipValue(ChipValue::ZV_FULL_PRECISION_WAVE_SIZE);
  unsigned Size;
  if (!M.getNamedMetadata(ModuleName::HasSubgroup) || !zgpu::getSubgroupSize(M, Size) ||
      Size == ChipSize || Size == 2 * ChipSize)
    return true;
  InfoSink(Log).message(InfoSink::Error,
                        ("This chip has subgroups of " + Twine(ChipSize) + " or " +
                         Twine(2 * ChipSize) + " invocations, not of " + Twine(Size))
                            .str()
                            .c_str());
  return false;
}

uint32_t Compiler::generateCode() {
  LlcInterface LLC = {};
  LoadLLC(&LLC);
  if (mStage >= NumShaderStages)
    return NoSuchStage;
  Module &M = *module;
  zgpu::ThreadContextScope Thread(M.getContext());
  if (!checkSubgroupSize(M, mCompileData.infoLog))
    return Failed;

  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_INSTANCE_PACKING) &&
      mCompileData.EnableKiteInstancePacking)
    M.addModuleFlag(Module::Error, ModuleName::EnableFsinstancePacking, 1);
  if (mCompileData.EnablePreambleForGLWhenHLSQPreloadOn && !mCompileData.isVulkan())
    M.getOrInsertNamedMetadata(ModuleName::ForcePreamble);
  if (mCompileData.EnableRegRenamer)
    M.getOrInsertNamedMetadata(ModuleName::EnableRegRenamer);
  if (CountInstructions) {
    GpuPassManager PM;
    PM.add(PassRegistry::getPassRegistry()->getPassInfo(StringRef("instcount"))->createPass());
    runPasses(PM, M);
  }
  if (mCompileData.ShaderDumpFlags & DumpFlag::Modules)
    dumpModuleBitcode(M, getDumpSuffix(mCompileData, isBinning ? "-bin" : ""));

  std::string Chip = formatChipName(getTargetFeatures().getChipId(), hasWideAddresses(M));
  OptionsOwner Options{LLC, LLC.createCompiler(Chip.c_str())};
  setBackendCompileOptions(LLC, Options.Options, describeStage(*this, M), mCompileData);
  const uint8_t On = 1; // we have made the module, or verified it when we read it
  LLC.setCompilerOption(Options.Options, LlcOption::DisableVerify, &On);
  uint32_t Result;
  {
    StepTimer Timing(mCompileData.slots[getResultSlot()].compileStatistics);
    Result = runBackend(LLC, Options.Options, M, mCompileData, object);
  }
  if (Result)
    return Result == LlcInvalidInstructions ? Refused : Failed;

  if (mCompileData.ShaderDumpFlags & DumpFlag::Objects) {
    std::string Name = getStageShaderName(mCompileData, mStage) + (isBinning ? "-bin" : "");
    if (mCompileData.RepeatIndex)
      Name += "-repeat" + std::to_string(mCompileData.RepeatIndex);
    dumpObject(Name);
  }
  return Generated;
}

void Compiler::dumpObject(StringRef FileName) const {
  std::error_code Problem;
  raw_fd_ostream File((FileName + ".o").str(), Problem);
  if (Problem)
    return;
  File.write(object.data(), object.size());
  File.close();
  File.clear_error();
}

} // namespace zcc
