//===- CompileStages.cpp - The steps of a request -------------------------===//
//
// Graphics requests do all their work in the first step: the graphics compiler parses, optimises,
// generates code and hands over its results.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassTimers.h"
#include "Foundation/TargetTriple.h"
#include "Interface/Interface.h"
#include "Metadata/Containers/ObjectBinary.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/ModuleCache.h"
#include "RayPipeline/RayPipeline.h"
#include "Request/CompilerContext.h"
#include "llvm/Support/Timer.h"

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// Parsing
//===----------------------------------------------------------------------===//

void zcc::clearOutputs(const CompileData &Data) {
  for (OutputRecord *Output : {Data.ProgramBinaryResult, Data.DriverDataResult})
    Data.context->takeBack(Output);
}

/// A step of the graphics compiler.
using GraphicsStep = uint32_t (CompilerContext::*)();

// Attaches the request, runs one member function and turns its reason into a result. Nothing is
// detached here, since cleanupStage does that for successes and failures alike.
static uint32_t runGraphicsStep(CompileData &Data, GraphicsStep Step) {
  CompilerContext *Graphics = Data.context->compilerContext.get();
  if (!Graphics)
    return Result::NoGraphicsSupport;
  if (const uint32_t Code = Graphics->attachCompile(&Data); Result::failed(Code))
    return Code;

  constexpr uint32_t RefusedByBackend = 128;
  const uint32_t Reason = (Graphics->*Step)();
  if (Reason)
    clearOutputs(Data);
  // The driver gets the unchanged reason here, before it is reduced to a result below.
  if (Data.ZGLCReturnCode)
    *Data.ZGLCReturnCode = Reason;
  // Only a link tells this reason apart: 128 from linkProgram becomes LinkFailed, while 128 from
  // compileShader becomes Failed like other reasons.
  if (Step == &CompilerContext::linkProgram && Reason == RefusedByBackend)
    return Result::LinkFailed;
  return Reason ? Result::Failed : Result::Success;
}

/// Pipeline libraries hold modules or finished shaders. A link takes one kind.
static uint32_t linkLibraries(CompileData &Data) {
  constexpr uint32_t ModulesMagic = 0xDABCDAB0;
  // The order of these tests decides: a finished program binary comes before link-time
  // optimisation, and both come before a look at the libraries.
  if (Data.ProgramBinary)
    return runGraphicsStep(Data, &CompilerContext::loadProgramBinary);
  if (Data.PerformLTO)
    return runGraphicsStep(Data, &CompilerContext::linkProgram);

  const CSizedBuf *const Libraries[] = {Data.PPL1, Data.PPL2, Data.PPL3};
  // An index past the third library, an absent library, one without data and one shorter than the
  // four bytes of the magic all count as holding no modules. The size is tested before the word is
  // read.
  auto holdsModules = [&](uint32_t Library) {
    if (Library >= std::size(Libraries) || !Libraries[Library])
      return false;
    const auto *Magic = static_cast<const uint32_t *>(Libraries[Library]->data);
    return Magic && Libraries[Library]->size >= sizeof *Magic && *Magic == ModulesMagic;
  };
  const uint32_t Count = Data.NumPipelineLibs;
  // The first library decides for all. With a Count of 0 the choice falls on linkProgramLibraries.
  // With a Count of 7 the loop below looks at indices 1, 2 and 3, and index 3 is already past the
  // array.
  const bool HoldModules = Count && holdsModules(0);
  // Those beyond the third are never there, so looking at one of them is enough.
  for (uint32_t Library = 1; Library < std::min<uint32_t>(Count, 4); ++Library)
    assert(holdsModules(Library) == HoldModules && "partial piplines are incompatible");
  return runGraphicsStep(Data, HoldModules ? &CompilerContext::linkProgram
                                           : &CompilerContext::linkProgramLibraries);
}

static uint32_t compileRayPipeline(CompileData &Data) {
  constexpr uint32_t Library = 4; // of objects, which nobody asks for
  if (Data.StateObjectType == Library)
    return Result::InvalidRequest;
  RayPipeline Pipeline(Data);
  // The pipeline exports its objects only when compile hasn't failed. runObjectStep then goes on
  // to hand over what Data holds.
  const uint32_t Code = Pipeline.compile();
  if (!Result::failed(Code))
    Pipeline.exportObjects();
  return Code;
}

/// Hands over what a step has left in Data.
static uint32_t exportObjects(CompileData &Data, CompilerContext &Graphics) {
  const TimeRegion Timing(zgpu::getPassTimer("ZCC shader export"));
  // Program objects go out first, and only if the driver gave a place for them. A failure here
  // ends the export before any metadata is loaded.
  if (Data.ProgramBinaryResult)
    if (const uint32_t Code = exportProgramObjects(Data); Result::failed(Code))
      return Code;
  MetadataContext Metadata;
  Metadata.attach(*Data.context);
  // exportResults answers from these objects, so they have to be loaded before it is called.
  if (const uint32_t Code = Metadata.loadObjects(); Result::failed(Code))
    return Code;
  return Graphics.exportResults(Metadata);
}

/// A step whose results nobody has handed over.
static uint32_t runObjectStep(CompileData &Data, uint32_t (*Step)(CompileData &)) {
  CompilerContext *Graphics = Data.context->compilerContext.get();
  if (!Graphics)
    return Result::NoGraphicsSupport;
  if (const uint32_t Code = Graphics->attachCompile(&Data); Result::failed(Code))
    return Code;
  const uint32_t Code = Graphics->runSteps(Result::Failed, [&] {
    // This Code belongs to the lambda and hides the one outside, which receives what runSteps
    // returns.
    uint32_t Code;
    {
      // The braces end this timer before exportObjects starts its own, so the export isn't counted
      // as code generation.
      const TimeRegion Timing(zgpu::getPassTimer("ZCC initial codegen"));
      Code = Step(Data);
    }
    // Nothing is exported after a failed step. Otherwise the bits of both codes are kept.
    return Result::failed(Code) ? Code : Code | exportObjects(Data, *Graphics);
  });
  if (Result::failed(Code))
    clearOutputs(Data);
  // A request may ask to stop before parsing or code generation. The log is then handed over as if
  // for a success, while the caller still gets the real code.
  const bool WasToEnd = Data.SkipParse || Data.SkipCodeGen; // which has been said
  Graphics->handOverLog(Result::failed(Code) && !WasToEnd ? Code : uint32_t(Result::Success));
  return Code;
}

static uint32_t loadObjects(CompileData &Data) {
  const uint32_t Code = importProgramObjects(Data);
  // The text is appended, so whatever the log already holds stays in front of it.
  if (Result::failed(Code))
    Data.infoLog += "Load program binary failed";
  return Code;
}

/// Prints what a driver has caught, and hands it over as text when it asks for that.
static uint32_t describeRayState(CompileData &Data) {
  // This path neither attaches the graphics compiler nor loads objects. The first question that
  // fails ends it before the allocations are handed over.
  printRayState(Data);
  MetadataContext Metadata;
  Metadata.attach(*Data.context);
  for (const CompileSlot &Slot : Data.slots)
    for (const MetadataRequest &Request : Slot.metadataRequests)
      if (Result::failed(Metadata.fillMetadataRequest(Request.descriptor, Request.destination)))
        return Result::Failed;
  Metadata.handOverAllocations();
  return Result::Success;
}

uint32_t zcc::parseStage(CompileData &Data) {
  // This kind is answered before the chip is tested, as it compiles nothing.
  if (Data.ClientID == RequestKind::DumpRayPipeline)
    return describeRayState(Data);
  // selectChip lets an id of zero pass, so this is where a request that needs a chip is refused.
  if (!Data.ASICCHIPID) {
    Data.context->print("chip id not specified!\n");
    return Result::InvalidRequest;
  }
  if (!zgpu::TargetTriple(zgpu::makeTargetTriple(Data.ASICCHIPID, Data.Use64BitAddr)).isGPU()) {
    Data.context->print("Unrecognized ASIC Family\n");
    return Result::InvalidRequest;
  }

  uint32_t Code;
  // In most kinds a binary in the request means loading, and its absence means compiling or
  // linking.
  switch (Data.ClientID) {
  case RequestKind::ZGLCCompile:
    Code = runGraphicsStep(Data, Data.ShaderBinary ? &CompilerContext::loadShaderBinary
                                                   : &CompilerContext::compileShader);
    break;
  case RequestKind::ZGLCLink:
    Code = runGraphicsStep(Data, Data.ProgramBinary ? &CompilerContext::loadProgramBinary
                                                    : &CompilerContext::linkProgram);
    break;
  case RequestKind::ZGLCCreateLib:
    Code = runGraphicsStep(Data, Data.PInlibBinary ? &CompilerContext::loadProgramLibrary
                                                   : &CompilerContext::linkProgram);
    break;
  case RequestKind::ZGLCLinkLib:
    Code = linkLibraries(Data);
    break;
  case RequestKind::ShaderCollection:
    Code = runObjectStep(Data, Data.ProgramBinary ? loadObjects : compileRayPipeline);
    break;
  default:
    // A request of another kind is still served if it brings a program binary: its objects are
    // loaded and exported, and nothing is compiled.
    if (Data.ProgramBinary) {
      Code = runObjectStep(Data, loadObjects);
      break;
    }
    Data.context->print("Nothing to parse!\n");
    Code = Result::InvalidRequest;
    break;
  }
  // The switch gets here whether its step failed or not. The early returns above leave
  // currentStage as it was.
  Data.currentStage = NoStage;
  return Code;
}

//===----------------------------------------------------------------------===//
// Cleaning up
//===----------------------------------------------------------------------===//

static uint32_t detachGraphics(CompileData &Data) {
  const TimeRegion Timing(zgpu::getPassTimer("ZCC cleanup"));
  // The pointer is set by attachCompile alone. It is null for requests that ended before that,
  // such as those with options only, and there is nothing to detach.
  if (!Data.compilerContext)
    return Result::Success;
  // After the compilation of a single shader the slots keep their objects. The other kinds empty
  // the slots first.
  return Data.ClientID == RequestKind::ZGLCCompile
             ? Data.compilerContext->detachCompile(&Data)
             : Data.compilerContext->detachCompileAndReleaseObjects(&Data);
}

uint32_t zcc::cleanupStage(CompileData &Data, bool CheckFailed) {
  // Detaching comes first and happens on every path, whatever becomes of the modules below.
  const uint32_t Code = detachGraphics(Data);

  // A link may follow that wants the modules of single shaders. They live in the LLVM context, and
  // a step that was left in the middle may have damaged it.
  ZGPUCompiler::Context &Context = *Data.context;
  if (Context.compilerContext && Context.compilerContext->moduleCache) {
    ModuleCache &Cache = *Context.compilerContext->moduleCache;
    // The early return keeps the cache and the LLVM context together. It takes all three: a single
    // shader, no failed check and at least one cached module.
    if (Data.ClientID == RequestKind::ZGLCCompile && !CheckFailed && !Cache.empty())
      return Code;
    // The modules have to go before the LLVM context that they live in, so this can't move below
    // deleteLLVMContext.
    Cache.clear();
  }
  deleteLLVMContext(Context);
  return Code;
}
