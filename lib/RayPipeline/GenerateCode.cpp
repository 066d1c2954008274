//===- GenerateCode.cpp - The objects of a ray pipeline --------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/TargetTriple.h"
#include "Program/Stages/BackendOptions.h"
#include "RayPipeline/RayPipeline.h"
#include "Request/CompilerContext.h"
#include "llvm/IR/Constants.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

// Runs the code generator on the modules of a ray pipeline and stores each object in its shader's
// record. generateCode() loads the backend's interface once. For each module, Compile then adds
// metadata, creates and sets fresh options, runs the backend and translates its answer into a
// request's result. OptionsOwner destroys the options on every way out of Compile, and as it only
// refers to the interface, that has to outlive it.
struct OptionsOwner {
  const LlcInterface &LLC;
  LlcOptions *Options;
  ~OptionsOwner() { LLC.destroyCompiler(Options); }
};

/// What the code generator's answers mean for a request.
uint32_t translateBackendResult(uint32_t Code) {
  switch (Code) {
  case 0:
    return Result::Success;
  case 3:
    return Result::AlreadyRegistered;
  case LlcInvalidInstructions:
    return Result::LinkFailed;
  case 5:
    return 0xC0000001;
  // Every answer without a case of its own counts as an invalid request.
  default:
    return Result::InvalidRequest;
  }
}

} // namespace

uint32_t RayPipeline::generateCode() {
  LlcInterface LLC = {};
  LoadLLC(&LLC);
  const std::string Chip = formatChipName(getTargetFeatures().getChipId(), Data.Use64BitAddr);

  auto Compile = [&](Module &M, std::vector<char> &Object) -> uint32_t {
    // Metadata has to be in the module before runBackend() gets it.
    addNamedInt(M, ModuleName::ConstantStoreLimits, 256);
    // What the chip's constant limit leaves once the reserved part is taken off.
    addNamedInt(M, ModuleName::ConstantStoreRegIndexLimits,
                getChipValue(ChipValue::ZV_CONST_LIMIT) -
                    getChipValue(ChipValue::ZV_CONST_RESERVE));
    if (Data.EnableRayPipelineDCB)
      M.addModuleFlag(Module::Error, ModuleName::RayPipelineEnableDcb, 1);
    // The node has no operands; that it exists is the whole message.
    if (Data.EnableRegRenamer)
      M.getOrInsertNamedMetadata(ModuleName::EnableRegRenamer);
    OptionsOwner Options{LLC, LLC.createCompiler(Chip.c_str())};
    BackendStageInfo Info;
    Info.stage = Stage::Compute;
    Info.optionStage = CodeGenOptionStage;
    Info.chipId = getTargetFeatures().getChipId();
    Info.module = &M;
    Info.apiFlag = Data.isVulkan();
    Info.directStageSettings = !Info.apiFlag;
    Info.allResourcesBound = true;
    Info.forceRayTracing = M.getNamedMetadata(ModuleName::ForceRayTracing);
    Info.forcePreamble = true;
    Info.overridePreloads = Info.preloadOverrideValue = true;
    // These codes go back as they are, since only runBackend()'s answers need translating.
    if (const uint32_t Code = setBackendCompileOptions(LLC, Options.Options, Info, Data))
      return Code;
    return translateBackendResult(runBackend(LLC, Options.Options, M, Data, Object));
  };

  zgpu::ThreadContextScope Thread(*Data.context->llvmContext);
  uint32_t Code = Result::Success;
  // Shader records and modules share an index. A failure stops the loop before the next shader,
  // but the uber module of the current one is still compiled.
  for (unsigned I = 0; I != modules.size() && !Result::failed(Code); ++I) {
    RayPipelineShaderRecord &Shader = Data.rayShaders[I];
    if (Module *M = modules[I].module.get()) {
      Code |= Compile(*M, Shader.object);
      // Dumped after the compile, even a failed one, so the text includes the metadata added
      // above.
      dump(*M, Shader.stageKind, "final", modules[I].subState);
    }
    if (Module *M = modules[I].uberModule.get()) {
      Code |= Compile(*M, Shader.uberObject);
      dump(*M, Shader.stageKind, "uber", modules[I].subState);
    }
  }
  return Code;
}

} // namespace zcc
