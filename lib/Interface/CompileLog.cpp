//===- CompileLog.cpp - What the log says about contexts and requests -----===//
//
// The log is a text of elements. Those of a context surround those of its requests:
//
//   <CreateContext id="..."/>
//   <Context id="...">
//   <Compile id="0" start="...">
//   <CompilerOptions> ... </CompilerOptions>
//   <FinalOBJ name=VertexShader HWCodeCRC=0x...> ... </FinalOBJ>
//   </Compile id="0" end="...">
//   </Context id="...">
//
//===----------------------------------------------------------------------===//

#include "Interface/CompileLog.h"
#include "Foundation/RayStages.h"
#include "Foundation/Recovery.h"
#include "Foundation/StageRecords.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "Request/Capture/OptionLog.h"
#include "Request/CompilerContext.h"
#include "Request/CompilerVersion.h"
#include "Request/ElementLog.h"
#include "Request/Instrumentation.h"
#include "ShaderObject/Records.h"
#include "llvm/ADT/StringExtras.h"
#include <chrono>
#include <errno.h>
#include <random>

using namespace llvm;
using namespace zcc;
using ZGPUCompiler::Context;

/// Failures are of interest to more readers.
static uint32_t withFailure(uint32_t Result, uint32_t Categories) {
  // The category is added and not put in place of the others, so whoever gets a text on success
  // still gets it on failure.
  return Result::failed(Result) ? Categories | 4 : Categories;
}

// In a log meant for comparison the id is 0, which is written as "0".
static std::string getId(const Context &C) { return utohexstr(C.id, /*LowerCase=*/true); }

//===----------------------------------------------------------------------===//
// Contexts
//===----------------------------------------------------------------------===//

/// Differs between all contexts whose logs may lie side by side: the time, and a random number.
static uint64_t makeContextId() {
  using namespace std::chrono;
  constexpr auto Year2000 = seconds(946684800);
  const auto Now = system_clock::now().time_since_epoch() - Year2000;
  // The upper half holds the low 32 bits of the time in microseconds, which start over after about
  // 71 minutes. The lower half is random, so contexts created in the same microsecond, or exactly
  // one such period apart, still differ with high probability.
  return uint64_t(uint32_t(duration_cast<microseconds>(Now).count())) << 32 |
         std::random_device()();
}

static void logContextOptionList(Instrumentation &Log, uint32_t Result, const Context &C,
                                 const TagList *Options) {
  // Both tags and the options between them use the same categories, so a reader never gets a tag
  // without its partner.
  const uint32_t Categories = withFailure(Result, LogCategories::Results);
  Log.logText(Categories, LogRecord::Start, "<ContextOptions>\n");
  logContextOptions(Log, Categories, C, Options);
  Log.logText(Categories, LogRecord::End, "</ContextOptions>\n");
}

// Besides writing the log this gives the context its id, which the other functions only read. It
// therefore has to run before them. If the creation has failed, the id stays as it was.
void zcc::logCreateContext(uint32_t Result, Context &C, const TagList *Options) {
  Instrumentation Log(C);
  if (!Result::failed(Result)) {
    // Id and program name would differ from run to run or between programs, so comparable logs get
    // 0 and an empty name instead.
    C.id = C.EnableComparableLog ? 0 : makeContextId();
    const char *Name = C.EnableComparableLog ? "" : program_invocation_short_name;
    Log.logText(LogCategories::Contexts, LogRecord::Start,
                "<CreateContext id=\"" + getId(C) + "\"/>\n");
    Log.logText(LogCategories::Contexts, LogRecord::Information,
                "<Application name=\"" + Twine(Name) + "\"/>\n");
    for (const char *Line : {"<CompilerVersion>" ZCC_COMPILER_VERSION "</CompilerVersion>\n",
                             "<CompilerBuildWdkVersion></CompilerBuildWdkVersion>\n",
                             "<CompilerBuildLocation></CompilerBuildLocation>\n",
                             "<CompilerBuildChangelist></CompilerBuildChangelist>\n",
                             "<CompilerBuildPerforceLocation></CompilerBuildPerforceLocation>\n",
                             "<ZGLCVersion>50.0</ZGLCVersion>\n"})
      Log.logText(LogCategories::Contexts, LogRecord::Information, Line);
  } else {
    Log.logText(LogCategories::FailedContexts, LogRecord::Failure, "Create context failed\n");
  }
  // Written in both cases, since the options may well explain why a creation has failed.
  logContextOptionList(Log, Result, C, Options);
  Log.flush();
}

// Takes the id and the counters from the context, so it must be called while the context still
// exists. Counters that are zero get no element.
void zcc::logDestroyContext(uint32_t Result, Context &C, const TagList *Options) {
  Instrumentation Log(C);
  const uint32_t Categories = withFailure(Result, LogCategories::Results);
  if (Result::failed(Result))
    Log.logText(LogCategories::FailedContexts, LogRecord::Failure, "Destroy context failed\n");
  // Unlike the elements of logBinding, this one is written on failure too, with the additional
  // category.
  Log.logText(withFailure(Result, LogCategories::Contexts), LogRecord::Start,
              "<DestroyContext id=\"" + getId(C) + "\"/>\n");
  logContextOptionList(Log, Result, C, Options);
  if (C.compileCount)
    Log.logText(Categories, LogRecord::Information,
                "<CompileCount count=\"" + Twine(C.compileCount) + "\"/>\n");
  if (C.log.flushCount)
    Log.logText(Categories, LogRecord::Information,
                "<Instrumentation callbackCount=\"" + Twine(C.log.flushCount) + "\"/>\n");
  // The context may have no compiler context yet or any more, so the pointer is tested before its
  // counter is read.
  if (C.compilerContext)
    Log.logText(Categories, LogRecord::Information,
                "<GLDebugString callbackCount=\"" + Twine(C.compilerContext->getSentCount()) +
                    "\"/>\n");
  Log.flush();
}

// Serves both ends of a context element. Tag lacks the closing bracket because the id follows,
// also in the end tag: id 0x1f gives </Context id="1f">. On failure only the message is written
// and no tag.
static void logBinding(uint32_t Result, Context &C, const char *Verb, LogRecord Record,
                       const char *Tag) {
  Instrumentation Log(C);
  if (Result::failed(Result))
    Log.logText(LogCategories::FailedContexts, LogRecord::Failure,
                Twine(Verb) + " context failed (id=" + getId(C) + ")\n");
  else
    Log.logText(LogCategories::Contexts, Record, Twine(Tag) + " id=\"" + getId(C) + "\">\n");
  Log.flush();
}

void zcc::logBindThread(uint32_t Result, Context &C) {
  logBinding(Result, C, "Enter", LogRecord::Start, "<Context");
}

void zcc::logUnbindThread(uint32_t Result, Context &C) {
  logBinding(Result, C, "Leave", LogRecord::End, "</Context");
}

//===----------------------------------------------------------------------===//
// Requests
//===----------------------------------------------------------------------===//

/// An attribute with the time. Logs that are to be compared have none.
static std::string getTime(const Context &C, const char *Name) {
  if (C.EnableComparableLog)
    return "";
  // Starts with a space, because callers append it directly to the attribute before it. The
  // conversion to a string has to happen within this expression, as the pieces a Twine refers to
  // are gone after it.
  return (" " + Twine(Name) + "=\"" + Twine(zgpu::getSteadyClockMicros()) + "\"").str();
}

/// Returns whether somebody wants to see them.
static bool logRequest(Instrumentation &Log, uint32_t Result, CompileData &Data,
                       const TagList *Request, bool WithLists) {
  const uint32_t Categories = withFailure(Result, LogCategories::Results);
  // Leaves before any option is turned into text. The caller keeps the answer, and logCompileEnd
  // tries again if it was false.
  if (!Log.isEnabled(Categories))
    return false;
  Log.logText(Categories, LogRecord::Start, "<CompilerOptions>\n");
  logCompilerOptions(Log, Categories, *Data.context, Request);
  if (WithLists)
    logElementLists(Log, Categories, Data);
  Log.logText(Categories, LogRecord::End, "</CompilerOptions>\n");
  return true;
}

// Opens the element of a request and notes in Data what has been written. logCompileEnd reads both
// notes and adds what is lacking.
void zcc::logCompileStart(uint32_t Result, CompileData &Data, const TagList *Request) {
  Context &C = *Data.context;
  Instrumentation Log(C, Data.instrumentation);
  // The count serves as the id of the request. It must not change before logCompileEnd, or the two
  // tags would carry different numbers.
  const std::string Number = std::to_string(C.compileCount);
  if (Result::failed(Result))
    Log.logText(LogCategories::FailedCompiles, LogRecord::Failure,
                "Compilation failed to start (id=" + Number + ")\n");
  Log.logText(withFailure(Result, LogCategories::Compiles), LogRecord::Start,
              "<Compile id=\"" + Number + "\"" + getTime(C, "start") + ">\n");
  // Has to ask for the same categories as the start tag above, failure included, because it stands
  // for whether that tag went out.
  Data.isCompileLogged = Log.isEnabled(withFailure(Result, LogCategories::Compiles));
  Data.areOptionsLogged = logRequest(Log, Result, Data, Request, /*WithLists=*/true);
  Log.flush();
}

/// An attribute, when the object has a checksum.
static std::string getChecksum(StringRef Object) {
  MetadataContext Metadata(Object);
  ObjectSection Section;
  // An object whose section can't be read, or is empty, is still logged. Its element merely lacks
  // the attribute.
  if (MetadataResult::failed(Metadata.getSection(zgpu::SECT_STAGE_META_INFO, Section)) ||
      Section.empty())
    return "";
  return " HWCodeCRC=0x" +
         utohexstr(Section.get<zgpu::StageSummary>().codeChecksum, /*LowerCase=*/true);
}

static void logCollectionObject(Instrumentation &Log, uint32_t Categories, unsigned Index,
                                const char *Stage, uint32_t ShaderId, StringRef Object) {
  // An inlined shader may have no object, and then there is nothing to look for a checksum in. An
  // id of 0 means that no id is written.
  std::string Attributes = Object.empty() ? "" : getChecksum(Object);
  if (ShaderId)
    Attributes += " FixedSubstateID=0x" + utohexstr(ShaderId, /*LowerCase=*/true);
  Log.logText(Categories, LogRecord::Start,
              "<CollectionOBJ index=" + Twine(Index) + " stage=" + Stage + Attributes + ">\n");
  Log.logData(Categories, LogRecord::Object, Object);
  Log.logText(Categories, LogRecord::End, "\n</CollectionOBJ>\n");
}

/// The shaders of a ray pipeline.
static void logCollection(Instrumentation &Log, uint32_t Categories, const CompileData &Data) {
  // The index is the position in rayShaders, so shaders that are left out leave gaps in the
  // numbering. A shader with an uber object as well appears twice under the same index, told apart
  // by the stage.
  for (unsigned I = 0; I != Data.rayShaders.size(); ++I) {
    const RayPipelineShaderRecord &Shader = Data.rayShaders[I];
    // An inlined shader is listed even when its own object is empty, so that the log accounts for
    // it.
    if (Shader.isInlined() || !Shader.object.empty())
      logCollectionObject(Log, Categories, I, zgpu::getRayStageName(Shader.stageKind),
                          Shader.shaderId, Shader.getObject());
    if (!Shader.uberObject.empty())
      logCollectionObject(Log, Categories, I, "uber", Shader.shaderId, Shader.getUberObject());
  }
}

static void logObject(Instrumentation &Log, uint32_t Categories, unsigned Slot, StringRef Object) {
  // getChecksum brings its own leading space or is empty, so the tag is well spaced either way.
  Log.logText(Categories, LogRecord::Start,
              "<FinalOBJ name=" + StageSlot::getName(Slot) + getChecksum(Object) + ">\n");
  Log.logData(Categories, LogRecord::Object, Object);
  Log.logText(Categories, LogRecord::End, "\n</FinalOBJ>\n");
}

/// How much work the object is, for people.
static void logStatistics(Instrumentation &Log, unsigned Slot, StringRef Object) {
  MetadataContext Metadata(Object);
  ShaderStatistics Statistics;
  // Any result other than zero means there are no statistics, and then no element is written at
  // all.
  if (collectShaderStatistics(Metadata, &Statistics))
    return;
  std::string Report;
  raw_string_ostream OS(Report);
  printShaderStatisticsReport(Statistics, OS);
  Log.logText(LogCategories::Statistics, LogRecord::Start,
              "<OBJStats name=" + StageSlot::getName(Slot) + ">\n");
  Log.logText(LogCategories::Statistics, LogRecord::Object, OS.str());
  Log.logText(LogCategories::Statistics, LogRecord::End, "\n</OBJStats>\n");
}

/// Something that lies in the driver's memory.
static void logResult(Instrumentation &Log, uint32_t Categories, StringRef Name, LogRecord Type,
                      const void *Address, uint64_t Size) {
  // Results that a request didn't produce leave no empty element behind. Callers rely on this and
  // pass addresses and sizes unchecked.
  if (!Address || !Size)
    return;
  Log.logText(Categories, LogRecord::Start, "<" + Name + ">\n");
  // Passed with its length, because binary data may contain zero bytes that would end a plain C
  // string.
  Log.logData(Categories, Type, {static_cast<const char *>(Address), size_t(Size)});
  Log.logText(Categories, LogRecord::End, "\n</" + Name + ">\n");
}

// Writes what the request has produced and closes its element. It works whether or not
// logCompileStart has written anything, since the flags in Data tell what has to be made up for.
void zcc::logCompileEnd(uint32_t Result, CompileData &Data, const TagList *Request) {
  Context &C = *Data.context;
  Instrumentation Log(C, Data.instrumentation);
  const std::string Number = std::to_string(C.compileCount);
  const uint32_t Compiles = withFailure(Result, LogCategories::Compiles);
  const uint32_t Results = withFailure(Result, LogCategories::Results);
  if (Result::failed(Result))
    Log.logText(LogCategories::FailedCompiles, LogRecord::Failure,
                "Compilation failed to complete (id=" + Number + ")\n");
  // Without this the end tag below would have no partner. It has no start time, since the start
  // went by unrecorded.
  if (!Data.isCompileLogged)
    Log.logText(Compiles, LogRecord::Start, "<Compile id=\"" + Number + "\">\n");

  // The lists may be what the request has failed on.
  if (!Data.areOptionsLogged)
    logRequest(Log, Result, Data, Request, /*WithLists=*/false);
  // Asked once in advance, so that no slot is visited and no checksum read when nobody wants the
  // objects. Objects are logged after a failure as well, as far as they exist.
  if (Log.isEnabled(Results)) {
    for (unsigned Slot = 0; Slot != NumSlots; ++Slot)
      if (const StringRef Object = Data.slots[Slot].getObject(); !Object.empty())
        logObject(Log, Results, Slot, Object);
    logCollection(Log, Results, Data);
  }
  // The results handed back to the caller are logged only on success; after a failure their
  // records are not looked at.
  if (!Result::failed(Result)) {
    if (const OutputRecord *Binary = Data.ProgramBinaryResult)
      logResult(Log, Results, "ProgramBinaryResult", LogRecord::ProgramBinary, Binary->address,
                Binary->size);
    // Only this kind of request has its IR container logged. The library below needs no such test,
    // because logResult skips an empty one.
    if (Data.ClientID == RequestKind::ZGLCCompile)
      logResult(Log, Results, "GLIRResult", LogRecord::Library, Data.irShader.container.address,
                Data.irShader.container.size);
    logResult(Log, Results, "CreateLibResult", LogRecord::Library, Data.library.bytes.data(),
              Data.library.bytes.size());
  }
  // A loop of its own, since statistics have their own category: a reader may want them without
  // the objects, or the objects without them.
  if (Log.isEnabled(LogCategories::Statistics))
    for (unsigned Slot = 0; Slot != NumSlots; ++Slot)
      if (const StringRef Object = Data.slots[Slot].getObject(); !Object.empty())
        logStatistics(Log, Slot, Object);
  // Has to be the last element, because everything written above belongs inside the request.
  Log.logText(Compiles, LogRecord::Start,
              "</Compile id=\"" + Number + "\"" + getTime(C, "end") + ">\n");
  Log.flush();
}
