//===- GenerateCode.cpp - The objects of a ray pipeline, and dumps ---------===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayStages.h"
#include "Foundation/TargetTriple.h"
#include "Program/Stages/BackendOptions.h"
#include "Program/Stages/ModuleDumps.h"
#include "RayPipeline/RayPipeline.h"
#include "Request/CompilerContext.h"
#include "llvm/IR/Constants.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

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
    constexpr uint32_t ConstantRegisters = 256;
    M.getOrInsertNamedMetadata(ModuleName::ConstantStoreLimits)
        ->addOperand(
            MDNode::get(M.getContext(), ConstantAsMetadata::get(ConstantInt::get(
                                            Type::getInt32Ty(M.getContext()), ConstantRegisters))));
    OptionsOwner Options{LLC, LLC.createCompiler(Chip.c_str())};
    BackendStageInfo Info;
    Info.stage = Stage::Compute;
    Info.chipId = getTargetFeatures().getChipId();
    Info.module = &M;
    Info.apiFlag = Data.isVulkan();
    Info.allResourcesBound = Data.EnableAllResourcesBound;
    Info.forceRayTracing = M.getNamedMetadata(ModuleName::ForceRayTracing);
    Info.forcePreamble = true;
    if (const uint32_t Code = setBackendCompileOptions(LLC, Options.Options, Info, Data))
      return Code;
    char *Bytes = nullptr;
    uint32_t Size = 0;
    const uint32_t Code =
        LLC.compileModule(Options.Options, &M, nullptr, &Bytes, &Size, nullptr, 0);
    Object.assign(Bytes, Bytes + Size);
    delete[] Bytes;
    return translateBackendResult(Code);
  };

  zgpu::ThreadContextScope Thread(*Data.context->llvmContext);
  uint32_t Code = Result::Success;
  for (unsigned I = 0; I != modules.size() && !Result::failed(Code); ++I) {
    RayPipelineShaderRecord &Shader = Data.rayShaders[I];
    if (Module *M = modules[I].module.get()) {
      Code |= Compile(*M, Shader.object);
      dump(*M, Shader.stageKind, "final", modules[I].subState);
    }
    if (Module *M = modules[I].uberModule.get()) {
      Code |= Compile(*M, Shader.uberObject);
      dump(*M, Shader.stageKind, "uber", modules[I].subState);
    }
  }
  return Code;
}

//===----------------------------------------------------------------------===//
// For those who look for a fault
//===----------------------------------------------------------------------===//

void RayPipeline::dump(const Module &M, uint32_t Kind, StringRef Tag, uint32_t SubState) const {
  if (Data.DumpBCFile)
    dumpModuleBitcode(M, (Data.RepeatIndex ? "-repeat-" + std::to_string(Data.RepeatIndex) : "") +
                             "-" + Tag.str() + ".bc");
  if (!Data.stages[Stage::Compute].DumpBCToDebug)
    return;
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "\n<" << Tag << "-bc stage=\"" << getRayStageName(Kind) << '"';
  if (SubState)
    OS << " ss=\"" << SubState << '"';
  OS << ">\n" << M << "</" << Tag << "-bc>\n";
  Data.context->print(OS.str());
}

static void writeObject(const std::string &Name, const std::vector<char> &Object) {
  if (Object.empty())
    return;
  std::error_code Problem;
  raw_fd_ostream File(Name, Problem);
  if (Problem)
    return;
  File.write(Object.data(), Object.size());
  File.close();
  File.clear_error();
}

void RayPipeline::exportObjects() {
  if (!Data.DumpObjFile)
    return;
  for (unsigned I = 0; I != Data.rayShaders.size(); ++I) {
    const RayPipelineShaderRecord &Shader = Data.rayShaders[I];
    const std::string Name = Shader.name.empty() && modules[I].module
                                 ? modules[I].module->getModuleIdentifier()
                                 : Shader.name;
    writeObject(Name + ".o", Shader.object);
    writeObject(Name + ".uber.o", Shader.uberObject);
  }
}

} // namespace zcc
