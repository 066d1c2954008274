//===- CompilerEntries.cpp - How a request enters the graphics compiler ---===//
//
// Runs the steps of a single shader or of a program, each behind a recovery point of its own: a
// failed check ends the step, and the request still hands over its log and gives back its memory.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Context.h"
#include "Foundation/PassTimers.h"
#include "Foundation/Recovery.h"
#include "Foundation/ShaderStages.h"
#include "Metadata/Containers/ProgramContainer.h"
#include "Metadata/Containers/ShaderContainer.h"
#include "Metadata/DeviceMemory.h"
#include "Metadata/ModuleCache.h"
#include "Program/GLES/RidgeCompiler.h"
#include "Program/GLES/RidgeLinker.h"
#include "Program/Stages/BlendShader.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/RequestDumps.h"
#include "Program/Vulkan/ZGLCompiler.h"
#include "Program/Vulkan/ZGLLinker.h"
#include "Request/CompilerContext.h"
#include "Request/CompilerVersion.h"
#include "Request/InfoSink.h"
#include "Symbols/PoolAllocator.h"
#include "llvm/Support/SaveAndRestore.h"
#include "llvm/Support/SwapByteOrder.h"
#include "llvm/Support/Timer.h"

using namespace llvm;
using namespace zcc;

/// Why a request has no result. Steps have reasons of their own.
namespace StepResult {
enum : uint32_t { Success = 0, ExportFailed = 1, CheckFailed = 2, LinkFailed = 4, Stopped = 16 };
}

//===----------------------------------------------------------------------===//
// What surrounds a step
//===----------------------------------------------------------------------===//

namespace {

/// Times the passes of a request whose driver wants the report.
class PassTimingScope {
public:
  explicit PassTimingScope(CompileData &Data)
      : Data(Data), IsEnabled(Data.OutputPassTimers != nullptr),
        Slot(*Data.context->llvmContext, zgpu::ContextSlot::TimingRecord, &IsEnabled) {}
  ~PassTimingScope() {
    if (IsEnabled)
      handOverReport();
  }

private:
  void handOverReport() const {
    ZGPUCompiler::Context &Driver = *Data.context;
    std::string Report;
    raw_string_ostream OS(Report);
    zgpu::printPassTimers(*Driver.llvmContext, OS);
    OS.flush();
    uint64_t Allocation = 0;
    void *Memory = Driver.allocate(Report.size() + 1, AllocateMetadata, nullptr, Allocation);
    if (!Memory)
      return;
    std::memcpy(Memory, Report.c_str(), Report.size() + 1);
    *Data.OutputPassTimers = reinterpret_cast<uint64_t>(Memory);
  }

  CompileData &Data;
  uint8_t IsEnabled; ///< read through the context's slot
  const zgpu::ContextSlotScope Slot;
};

/// The front end's memory. It goes after the compiler, whose symbols lie in it.
class PoolMark {
public:
  explicit PoolMark(PoolAllocator &Pool) : Pool(Pool) { Pool.push(); }
  ~PoolMark() {
    Pool.pop();
    Pool.releaseFreePages();
  }

private:
  PoolAllocator &Pool;
};

} // namespace

uint32_t CompilerContext::runSteps(uint32_t FailureCode, function_ref<uint32_t()> Steps) {
  uint32_t Code = StepResult::Success;
  const std::optional<std::string> Failure = zgpu::runProtected([&] { Code = Steps(); });
  if (!Failure)
    return Code;
  compile->checkFailed = true;
  InfoSink(compile->infoLog)
      .message(InfoSink::InternalError, zgpu::getWordsOfCheck(*Failure).c_str());
  return FailureCode;
}

void CompilerContext::handOverLog(uint32_t Code) {
  if (Code && Code != StepResult::Stopped && compile->infoLog.empty()) {
    InfoSink Log(compile->infoLog);
    if (problem.empty())
      Log.message(InfoSink::InternalError, "A step has failed and doesn't say why");
    else
      Log.message(InfoSink::Error, StringRef(problem).rtrim('\n').str().c_str());
  }
  problem.clear();
  exportMetadata();
}

/// Makes what the front ends keep between requests.
static void ensureCompileState(CompilerContext &Context) {
  if (Context.moduleCache)
    return;
  Context.moduleCache = new ModuleCache();
  Context.cleanups.push_back([](CompilerContext &Context) {
    delete Context.moduleCache;
    Context.moduleCache = nullptr;
  });
}

/// The application can change these limits.
static void refreshDrawBuffers(CompilerContext &Context) {
  Context.refreshMaxDrawBuffers();
  Context.refreshLimit(ShaderLimit::MAX_DUAL_SOURCE_DRAW_BUFFERS_EXT, 1);
}

static std::unique_ptr<Compiler> createCompiler(CompilerContext &Context, bool IsVulkan) {
  CompileData &Data = *Context.compile;
  refreshDrawBuffers(Context);
  if (IsVulkan)
    return std::make_unique<ZGLCompiler>(Data.GLShaderType, Data.GLShaderStage, Data);
  return std::make_unique<RidgeCompiler>(Data.GLShaderType, Data.GLShaderStage, Data);
}

constexpr uint32_t SpirvMagic = 0x07230203;

static bool isSpirv(const CSizedBuf &Source) {
  const auto *First = static_cast<const uint32_t *>(Source.data);
  return reinterpret_cast<uintptr_t>(First) % sizeof *First == 0 && Source.size >= sizeof *First &&
         *First == SpirvMagic;
}

/// SPIR-V in a request for GLSL: of the other byte order, at an odd address, or by mistake.
static bool looksLikeSpirv(StringRef Text) {
  uint32_t First = 0;
  std::memcpy(&First, Text.data(), std::min(Text.size(), sizeof First));
  return First == SpirvMagic || First == sys::getSwappedBytes(SpirvMagic);
}

//===----------------------------------------------------------------------===//
// A single shader
//===----------------------------------------------------------------------===//

/// The driver gets the source back, for a link that knows what is missing.
static uint32_t exportSource(CompilerContext &Context, const ShaderData &Info) {
  const CompileData &Data = *Context.compile;
  const std::unique_ptr<Compiler> Exporter = createCompiler(Context, /*IsVulkan=*/true);
  Exporter->sourceText = {static_cast<const char *>(Data.GLSLShader->data),
                          size_t(Data.GLSLShader->size)};
  Exporter->shaderData = Info;
  Exporter->entryPointName = Data.EntryPointName ? Data.EntryPointName : "main";
  return Exporter->exportIR(/*FromSource=*/true, /*Quiet=*/false);
}

/// Shows the driver's engineers what came, as far as they ask for it.
static void dumpShaderRequest(CompilerContext &Context, bool IsSpirv) {
  const CompileData &Data = *Context.compile;
  const uint32_t Flags = Data.ShaderDumpFlags;
  if (!Flags)
    return;
  const DumpBuffer Buffer(Context);
  if (Flags & DumpFlag::AnyText)
    Context.dumpString("====<CompilerVersion>" ZCC_COMPILER_VERSION "</CompilerVersion>====");
  if (Flags & DumpFlag::Options)
    dumpCompileOptions(Context, Data.GLShaderStage);
  if (Flags & DumpFlag::Source)
    dumpShaderSource(Context, IsSpirv);
}

/// The driver has asked for no more. There is no result, and nobody must look for a fault.
static uint32_t stopFor(const char *Option, const CompileData &Data) {
  Data.context->print(Twine(Option) + " has ended the compile.\n");
  return StepResult::Stopped;
}

static uint32_t compileStage(CompilerContext &Context, Compiler &Shader) {
  const CompileData &Data = *Context.compile;
  if (Data.SkipParse)
    return stopFor("SkipParse", Data);
  {
    const TimeRegion Timing(zgpu::getPassTimer("ZCC Parse Shader"));
    if (const uint32_t Code = Shader.parse())
      return Code;
    if (Shader.exportFromSource)
      return exportSource(Context, Shader.shaderData);
  }
  if (Data.ShaderDumpFlags & DumpFlag::Modules) {
    Context.dumpString("============ PRE BC ============\n");
    dumpModuleText(*Shader.getModule(), Context);
  }
  if (Data.SkipCodeGen)
    return stopFor("SkipCodeGen", Data);
  if (const uint32_t Code = Shader.optimize())
    return Code;
  return Shader.exportIR(/*FromSource=*/false, /*Quiet=*/false) ? StepResult::ExportFailed
                                                                : StepResult::Success;
}

/// A request names its stage twice: by the shader's type, and by its place in the program.
static bool agreesOnStage(const CompileData &Data) {
  constexpr unsigned NoPlace = 9;
  return any_of(zgpu::ShaderStageRows, [&](const zgpu::ShaderStageRow &Row) {
    return Row.Type == Data.GLShaderType &&
           (Row.Stage == Data.GLShaderStage || Row.Stage == NoPlace);
  });
}

/// For the language a zero byte ends the text, so a stray one hides what stands behind it.
static void warnOfHiddenText(StringRef Text, std::string &Log) {
  const auto [Shader, Rest] = Text.split('\0');
  if (Rest.trim(StringRef("\0 \t\r\n", 5)).empty())
    return;
  const std::string Line = std::to_string(Shader.count('\n') + 1);
  InfoSink(Log).message(
      InfoSink::Warning,
      ("0:" + Line + ": a zero byte ends the shader; there is text behind it").c_str());
}

uint32_t CompilerContext::compileShader() {
  ensureCompileState(*this);
  CompileData &Data = *compile;
  Data.currentStage = Data.GLShaderStage;
  if (!agreesOnStage(Data)) {
    InfoSink(Data.infoLog)
        .message(InfoSink::Error,
                 ("GLShaderType " + Twine(Data.GLShaderType) + " and GLShaderStage " +
                  Twine(Data.GLShaderStage) + " aren't the same stage")
                     .str()
                     .c_str());
    exportMetadata();
    return StepResult::CheckFailed;
  }
  if (!Data.GLSLShader || !Data.GLSLShader->data) {
    InfoSink(Data.infoLog).message(InfoSink::Error, "The request has no shader");
    exportMetadata();
    return StepResult::CheckFailed;
  }

  // The parser wants a 0 behind the text, which the driver doesn't count or doesn't have.
  const bool IsVulkan = Data.GLAPIType == 1 && isSpirv(*Data.GLSLShader);
  std::string Text;
  if (!IsVulkan)
    Text.assign(static_cast<const char *>(Data.GLSLShader->data), Data.GLSLShader->size);
  if (looksLikeSpirv(Text)) {
    InfoSink(Data.infoLog)
        .message(InfoSink::Error, "SPIR-V needs GLAPIType 1, a 4-byte aligned address and "
                                  "little-endian words");
    exportMetadata();
    return StepResult::CheckFailed;
  }
  warnOfHiddenText(Text, Data.infoLog);
  const CSizedBuf Copy = {Text.c_str(), Text.size()};
  const SaveAndRestore<const CSizedBuf *> Source(Data.GLSLShader,
                                                 IsVulkan ? Data.GLSLShader : &Copy);

  const PassTimingScope Timing(Data);
  const PoolMark Memory(*pool);
  std::unique_ptr<Compiler> Shader;
  const uint32_t Code = runSteps(StepResult::CheckFailed, [&] {
    dumpShaderRequest(*this, IsVulkan);
    Shader = createCompiler(*this, IsVulkan);
    return compileStage(*this, *Shader);
  });
  handOverLog(Code);
  Data.currentStage = NoStage;
  return Code;
}

//===----------------------------------------------------------------------===//
// A shader's source in the middle of a link
//===----------------------------------------------------------------------===//

/// The values that the application gives to the stage's constants. The first one of an id counts.
static SpecializationMap collectStageSpecializations(const CompileData &Data) {
  constexpr uint32_t FirstRayStage = 8; // these take all values
  SpecializationMap Values;
  for (const SpecializationElement &Element : Data.lists.specializationElements)
    if (Element.resourceCategory == 0 &&
        (Data.GLShaderType >= FirstRayStage || Element.shaderStageMask >> Data.GLShaderType & 1))
      Values.emplace(Element.resourceConstantId, &Element);
  return Values;
}

uint32_t CompilerContext::compileSourceToModule(bool IsSpirv) {
  CompileData &Data = *compile;
  const PassTimingScope Timing(Data);
  const PoolMark Memory(*pool);
  std::unique_ptr<Compiler> Shader;
  return runSteps(StepResult::CheckFailed, [&]() -> uint32_t {
    assert(Data.GLSLShader && isSpirv(*Data.GLSLShader) == IsSpirv && "unexpected input type");
    Shader = createCompiler(*this, IsSpirv);
    Shader->specializations = collectStageSpecializations(Data);
    Shader->knowsConstants = true;
    if (Data.SkipParse)
      return stopFor("SkipParse", Data);
    if (const uint32_t Code = Shader->parse(/*IsPipelineCompile=*/true))
      return Code;
    assert(!Shader->exportFromSource && "a link knows all that a shader waits for");
    if (Data.SkipCodeGen)
      return stopFor("SkipCodeGen", Data);
    if (const uint32_t Code = Shader->optimize())
      return Code;
    return Shader->exportIR(/*FromSource=*/false, /*Quiet=*/false);
  });
}

uint32_t CompilerContext::loadShaderBinary() {
  ensureCompileState(*this);
  const uint32_t Code =
      runSteps(StepResult::CheckFailed, [&] { return validateShaderBinary(*compile); });
  if (Code)
    compile->infoLog += "Load shader binary failed";
  handOverLog(Code);
  return Code;
}

//===----------------------------------------------------------------------===//
// A program
//===----------------------------------------------------------------------===//

uint32_t CompilerContext::linkProgram() {
  ensureCompileState(*this);
  CompileData &Data = *compile;
  zgpu::setTargetTriple(*driverContext->llvmContext, getTriple(Data.Use64BitAddr));

  const PassTimingScope Timing(Data);
  LinkInput Input;
  std::unique_ptr<Linker> Program;
  const uint32_t Code = runSteps(StepResult::LinkFailed, [&]() -> uint32_t {
    if (!fillLinkInput(Data, Input)) {
      Data.infoLog += "Error: a list of the request can't be read\n";
      return 1;
    }
    if (Data.ShaderDumpFlags & DumpFlag::Options)
      dumpLinkConfiguration(*this);
    if (Data.isVulkan())
      Program = std::make_unique<ZGLLinker>(Data);
    else
      Program = std::make_unique<RidgeLinker>(Data);
    return Program->link();
  });
  handOverLog(Code);
  Data.lists = {};
  return Code;
}

//===----------------------------------------------------------------------===//
// A program that the driver has kept
//===----------------------------------------------------------------------===//

static uint32_t load(CompilerContext &Context, uint32_t (*Loader)(CompileData &)) {
  constexpr uint32_t LoadFailed = 1;
  CompileData &Data = *Context.compile;
  const uint32_t Code = Context.runSteps(LoadFailed, [&] { return Loader(Data); });
  if (Code) {
    Data.infoLog += "Load program binary failed";
    if (!Context.problem.empty())
      Data.infoLog += ": " + Context.problem;
  }
  Context.handOverLog(Code);
  return Code;
}

uint32_t CompilerContext::loadProgramBinary() { return load(*this, zcc::loadProgramBinary); }
uint32_t CompilerContext::loadProgramLibrary() { return load(*this, zcc::loadProgramLibrary); }
uint32_t CompilerContext::linkProgramLibraries() {
  return load(*this,
              [](CompileData &Data) { return zcc::linkProgramLibraries(Data, makeBlendShader); });
}
