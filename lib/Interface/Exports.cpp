//===- Exports.cpp - What a request hands over to the driver --------------===//

#include "Metadata/Dump/Listings.h"
#include "Metadata/Dump/RecordWalk.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "Program/Stages/ModuleDumps.h"
#include "Request/CompilerContext.h"
#include <cstring>

using namespace llvm;
using namespace zcc;

// Answers the question for the info log alone, for a request that exportResults hasn't answered.
// Metadata may be null, and a context is then made here once there is a text to hand over.
void CompilerContext::exportMetadata(MetadataContext *Metadata) {
  if (metadataExported)
    return;
  // It lives until the function returns, because Metadata may come to point into it.
  std::optional<MetadataContext> Own;
  for (const CompileSlot &Slot : compile->slots)
    for (const MetadataRequest &Request : Slot.metadataRequests) {
      if (!asksForInfoLog(Request))
        continue;
      if (compile->infoLog.empty()) {
        // An empty log is answered with null, so the driver doesn't read an old pointer. The
        // search goes on, as nothing has been filled yet.
        if (Request.destination)
          *Request.destination = nullptr;
        continue;
      }
      if (!Metadata) {
        Metadata = &Own.emplace();
        Metadata->attach(*driverContext);
        Metadata->loadObjects();
      }
      Metadata->fillMetadataRequest(Request.descriptor, Request.destination);
      Metadata->handOverAllocations();
      // The first question that gets the text ends the search.
      return;
    }
}

/// Copies an object for tools that want to look at it.
static bool exportObject(const MetadataContext &Metadata, ZGPUCompiler::Context &Driver,
                         CompileSlot &Slot) {
  uint64_t Allocation = 0;
  // The memory comes from the driver, and the slot keeps its own object. The result is written
  // only after the copy, so a failed allocation leaves it unchanged.
  void *Memory = Driver.allocate(Slot.objectSize, AllocateMetadata, Slot.object, Allocation);
  if (!Memory) {
    Metadata.report("Unable to allocate object pointer via callback.\n");
    return false;
  }
  std::memcpy(Memory, Slot.object, Slot.objectSize);
  *Slot.objectResult = {Memory, Slot.objectSize, Allocation};
  return true;
}

/// Measures the objects that the driver wants to know the instructions of.
static uint32_t exportStatistics(ZGPUCompiler::Context &Driver, CompileData &Data) {
  // Outside pipelines the default slot borrows the vertex stage's destination when it has none.
  // This must happen before the loop, which skips slots without a destination.
  CompileSlot &Only = Data.slots[StageSlot::Default];
  if (!Only.instructionStatistics && !Data.CompilePipeline)
    Only.instructionStatistics = Data.slots[StageSlot::Vertex].instructionStatistics;

  for (uint32_t Slot = 0; Slot != NumSlots; ++Slot) {
    if (!Data.slots[Slot].instructionStatistics || !Data.slots[Slot].objectSize)
      continue;
    // Each slot gets a fresh context, so the stage selected for one can't carry over to the next.
    MetadataContext Metadata;
    Metadata.attach(Driver);
    if (uint32_t Failure = Metadata.loadObjects())
      return Failure;
    Metadata.selectStage(Slot);
    if (uint32_t Failure = collectShaderStatistics(
            Metadata, static_cast<ShaderStatistics *>(Data.slots[Slot].instructionStatistics)))
      return Failure;
  }
  return Result::Success;
}

/// The stages of a request are behind the two slots of requests without stages.
static const StageOptions &getOptions(const CompileData &Data, uint32_t Slot) {
  // Two slots share one stage: slots 2 and 3 give index 0, slots 4 and 5 give index 1. Slots
  // before the vertex stage are caught first, since 0 / 2 - 1 would wrap around in unsigned
  // arithmetic.
  return Data.stages[Slot < StageSlot::Vertex ? 0 : Slot / 2 - 1];
}

static void printObjects(CompilerContext &Context) {
  const CompileData &Data = *Context.compile;
  for (uint32_t Slot = 0; Slot != NumSlots; ++Slot) {
    // An empty slot has nothing to print, and each of the others follows the options of its own
    // stage.
    if (!Data.slots[Slot].objectSize || !getOptions(Data, Slot).DumpObjToDebug)
      continue;
    std::string Text;
    raw_string_ostream OS(Text);
    writeShaderDumpRecords(OS, Data.slots[Slot].getObject());
    Context.dumpString(OS.str().c_str());
  }
}

/// Prints what the driver has just learned.
static void printAnswer(CompilerContext &Context, const MetadataRequest &Request, uint64_t Size) {
  const CompileData &Data = *Context.compile;
  // One stage that asks is enough to print the answers of all slots.
  const bool IsWanted =
      Data.ShaderDumpFlags & DumpFlag::Records ||
      any_of(Data.stages, [](const StageOptions &Options) { return Options.DumpMetadataToDebug; });
  if (!IsWanted || !Request.destination || !*Request.destination)
    return;
  std::string Text;
  raw_string_ostream OS(Text);
  printMetadataStructure(OS, DumpRequest(), Request.descriptor,
                         {static_cast<const char *>(*Request.destination), Size}, "", 0);
  Context.dumpString(OS.str().c_str());
}

uint32_t CompilerContext::exportResults(MetadataContext &Metadata) {
  // Objects are copied only where there is both a place for them and something to copy. The first
  // failure ends the export before any question is answered.
  for (CompileSlot &Slot : compile->slots)
    if (Slot.objectResult && Slot.objectSize && !exportObject(Metadata, *driverContext, Slot))
      return Result::Failed;
  if (Result::failed(exportStatistics(*driverContext, *compile)))
    return Result::Failed;

  printObjects(*this);
  // The selection is saved before the loop narrows it, so that a slot without an object can return
  // to the whole after a slot with one.
  const MetadataContext::Selection All = Metadata.getSelection();
  for (uint32_t Slot = 0; Slot != NumSlots; ++Slot) {
    // A question to a stage is about its object, if it has one.
    if (Slot && compile->slots[Slot].objectSize)
      Metadata.selectStage(Slot);
    else
      Metadata.select(All);
    for (const MetadataRequest &Request : compile->slots[Slot].metadataRequests) {
      if (asksForInfoLog(Request) && compile->infoLog.empty()) {
        if (Request.destination)
          *Request.destination = nullptr;
        continue;
      }
      // A failure returns before handOverAllocations, so the answers filled so far aren't handed
      // over.
      if (Result::failed(Metadata.fillMetadataRequest(Request.descriptor, Request.destination)))
        return Result::Failed;
      // answerSize belongs to the latest answer, so printing has to follow the filling directly.
      printAnswer(*this, Request, Metadata.answerSize);
    }
  }
  Metadata.handOverAllocations();
  // exportMetadata looks at this flag and doesn't answer a second time. attachCompile resets it
  // for the next request.
  metadataExported |= isInfoLogWanted();
  return Result::Success;
}
