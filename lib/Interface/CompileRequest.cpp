//===- CompileRequest.cpp - One request, from its list to its results -----===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/PassTimers.h"
#include "Foundation/Recovery.h"
#include "Interface/CompileLog.h"
#include "Interface/Interface.h"
#include "Metadata/DeviceMemory.h"
#include "Metadata/Statistics/ExternalStatistics.h"
#include "Request/Options/LLVMOptions.h"
#include "Request/TagList.h"
#include "zcc/StatisticsRequest.h"
#include "llvm/IR/PrintPasses.h"

using namespace llvm;
using namespace zcc;
using ZGPUCompiler::Context;

namespace {

/// Sends the texts of failed checks to the driver.
struct CheckMessages : zgpu::AssertionSink {
  // The context's address travels as an integer handle, which forwardMessageToDebugString casts
  // back. The context must therefore outlive the sink.
  explicit CheckMessages(const Context &C)
      : AssertionSink{reinterpret_cast<uint64_t>(&C), forwardMessageToDebugString, 0} {}

  static void forwardMessageToDebugString(uint64_t Handle, const char *Message) {
    reinterpret_cast<const Context *>(Handle)->print(Twine(Message) + "\n");
  }
};

} // namespace

/// A step of a request. The driver hears why it has ended early.
static std::optional<std::string> runStep(const Context &C, function_ref<void()> Step) {
  // Messages is declared before Sink, so the slot lets go of the pointer before the object behind
  // it is destroyed. A returned text means that Step was left in the middle, and nothing after
  // that point in Step has run.
  CheckMessages Messages(C);
  const zgpu::ContextSlotScope Sink(*C.llvmContext, zgpu::ContextSlot::AssertionSink, &Messages);
  return zgpu::runProtected(Step);
}

// An id of zero passes and leaves the current selection alone. parseStage refuses it later, for
// the requests that need a chip.
static bool selectChip(const CompileData &Data) {
  if (!Data.ASICCHIPID || zgpu::selectChip(Data.ASICCHIPID))
    return true;
  Data.context->print("Unable to initialize target features, unexpected target or already "
                      "initialized with other target\n");
  Data.context->print("No chip has the id 0x" + utohexstr(Data.ASICCHIPID) + "\n");
  return false;
}

/// What the simplifier of control flow may spend, by the request's level.
struct TuningRecord {
  uint32_t words[4];

  // Levels 0, 1 and 2 change only the second word: level 2 gives 17, 160, 257, 7. From level 3 on
  // the first three words are 513 and the last stays 7.
  explicit TuningRecord(const CompileData &Data) : words{17, 1, 257, 7} {
    static constexpr uint32_t Levels[] = {1, 9, 160};
    if (Data.OptLevel < std::size(Levels))
      words[1] = Levels[Data.OptLevel];
    else
      words[0] = words[1] = words[2] = 513;
  }
};

/// Only then do instructions need names.
static bool isShownToPeople(const CompileData &Data) {
  return Data.ShaderDumpFlags || Data.hasSetLLVMOptions || shouldPrintBeforeSomePass() ||
         shouldPrintAfterSomePass();
}

static uint32_t runStages(CompileData &Data) {
  Context &C = *Data.context;
  // FloatControl and Tuning are locals whose addresses go into slots of the LLVM context. Each
  // scope is declared after its local and so ends before it, which leaves no slot pointing into a
  // dead frame.
  uint32_t FloatControl = zgpu::GraphicsFloatControl;
  const zgpu::ContextSlotScope Statistics(*C.llvmContext, zgpu::ContextSlot::StepStatistics,
                                          Data.slots[0].compileStatistics);
  const zgpu::ContextSlotScope Control(*C.llvmContext, zgpu::ContextSlot::FloatControl,
                                       &FloatControl);
  TuningRecord Tuning(Data);
  const zgpu::ContextSlotScope TuningScope(*C.llvmContext, zgpu::ContextSlot::TuningRecord,
                                           &Tuning);
  // This has to come before parseStage, as a name that is dropped when its value is made can't be
  // brought back.
  C.llvmContext->setDiscardValueNames(!isShownToPeople(Data));
  return parseStage(Data);
}

static uint32_t runRequest(CompileData &Data, const TagList *Request) {
  uint32_t Code;
  {
    // The braces end the timer here, so the chip selection and the stages aren't counted as
    // options.
    const TimeRegion Timing(zgpu::getPassTimer("ZCC options"));
    // The options come first because the chip and the kind of request are read from Data right
    // after them.
    Code = processCompileOptions(Data, Request);
  }
  if (Result::failed(Code))
    return Code;
  if (!selectChip(Data))
    return Result::Failed;
  logCompileStart(Code, Data, Request);
  // Such a request ends once its options are processed. handleRequest still logs its end and
  // cleans up after it.
  if (Data.ClientID == RequestKind::CommandLineOpts)
    return Code;
  return Code | runStages(Data);
}

/// Answers a request for the figures of a shader that is compiled already.
static uint32_t filterStatistics(const Context &C, ArrayRef<OptionTag> Entries) {
  // The first entry is the tag that brought the request here, the second holds the address of the
  // text to read and the third the address of the answer.
  if (Entries.size() < 3)
    return Result::Failed;
  auto *Source = reinterpret_cast<const StatisticsText *>(Entries[1].value);
  auto *Answer = reinterpret_cast<StatisticsText *>(Entries[2].value);
  if (!Source || !Source->text || !Answer || !C.AllocateShaderMemoryCallback)
    return Result::Failed;
  const std::optional<ExternalStatistics> Figures =
      ExternalStatistics::read({Source->text, size_t(Source->size)});
  if (!Figures)
    return Result::Failed;
  std::string Text;
  raw_string_ostream OS(Text);
  Figures->printCsv(OS);
  // The size includes the terminating null, in the allocation and in the answer alike: a text of
  // 10 characters gives 11.
  const size_t Size = OS.str().size() + 1;
  uint64_t Allocation = 0;
  // The driver's own callback provides the memory, so the text outlives this function. Answer is
  // written only after the copy, and a failure leaves it as it was.
  void *Memory = C.AllocateShaderMemoryCallback(C.CallbackHandle, Size, AllocateMetadata, nullptr,
                                                &Allocation);
  if (!Memory)
    return Result::Failed;
  std::memcpy(Memory, Text.c_str(), Size);
  *Answer = {Size, static_cast<char *>(Memory)};
  return Result::Success;
}

/// All that the request has given to the driver is taken back.
static void withdrawRequest(Context &C, CompileData &Data) {
  // This serves a request that was cancelled after it had succeeded and one that was left in the
  // middle. Data must still exist, since the places to reset are found through it.
  clearOutputs(Data);
  for (CompileSlot &Slot : Data.slots) {
    C.takeBack(Slot.objectResult);
    for (const MetadataRequest &Wanted : Slot.metadataRequests)
      if (Wanted.destination)
        *Wanted.destination = nullptr;
  }
  if (Data.OutputPassTimers)
    *Data.OutputPassTimers = 0;
  C.releaseAll();
}

/// Data is made when the context is free for it.
static uint32_t handleRequest(Context &C, const TagList *Request,
                              std::unique_ptr<CompileData> &Data) {
  const uint64_t Start = zgpu::getSteadyClockMicros();
  // A context runs one request at a time, and C.compile is the mark of it. This test precedes
  // every change to the context, so a refused request doesn't disturb the running one.
  if (C.compile) {
    C.print("Context already in use!\n");
    return Result::InUse;
  }
  const ArrayRef<OptionTag> Entries = getEntries(Request);
  // Only the first entry is looked at. The answer needs neither a bound thread nor a CompileData,
  // so this returns before either is set up.
  if (!Entries.empty() && Entries.front().tag == CompileOption::FilterStats)
    return filterStatistics(C, Entries);
  // Both flags may be left from the former request. They are reset before the thread is bound, so
  // that the test below sees a cancellation that came during the binding.
  C.log.isCancelled = C.lacksMemory = false;
  uint32_t Code = bindThreadToContext(&C);
  if (Result::failed(Code))
    return Code;
  if (C.log.isCancelled) {
    logUnbindThread(Result::Success, C);
    return Result::Failed | unbindThreadFromContext(&C);
  }
  if (C.ASICCHIPID)
    zgpu::selectChip(C.ASICCHIPID);

  // Data refers to the member of RunningRequest, whose destructor can then still reach it if this
  // function never returns.
  Data = std::make_unique<CompileData>(&C);
  Data->instrumentation = C.instrumentation;
  Data->canBeCancelled = true;
  C.compile = Data.get();
  // If the step ends early, the assignment to Code inside it never happens. The text in Failure is
  // then the only sign, and Failed is added below.
  const std::optional<std::string> Failure =
      runStep(C, [&] { Code |= runRequest(*Data, Request); });
  if (Failure)
    Code |= Result::Failed;
  // Logging is a step of its own, so that its early end can't skip the cleanup. Its outcome
  // doesn't change the code.
  runStep(C, [&] { logCompileEnd(Code, *Data, Request); });
  Data->canBeCancelled = false; // no step is left that could end
  ++C.compileCount;
  Code |= cleanupStage(*Data, Failure || Data->checkFailed);
  logUnbindThread(Result::Success, C);
  if (C.log.isCancelled) { // perhaps when the driver had the results already
    if (!Result::failed(Code))
      withdrawRequest(C, *Data);
    Code |= Result::Failed;
  }
  // A shortage of memory is reported only with a failure. A request that got by in spite of it
  // keeps its result.
  if (Result::failed(Code) && C.lacksMemory)
    Code |= Result::OutOfMemory;
  C.compile = nullptr;
  Code |= unbindThreadFromContext(&C);

  // The time is added to what the record already holds, and it covers the cleanup too. Data is
  // still alive here, though the context has let go of it.
  if (CompileStatistics *Statistics = Data->slots[0].compileStatistics)
    Statistics->compileMicroseconds += zgpu::getSteadyClockMicros() - Start;
  return Code;
}

namespace {

/// Ends a request, however that goes: it can be done, without memory, or on a thread that has ended
/// in one of the driver's functions.
struct RunningRequest {
  Context &C;
  std::unique_ptr<CompileData> Data;
  bool IsDone = false;

  ~RunningRequest() {
    // The options are released after a normal end as well. This has an entry of its own because it
    // runs outside the one that compileRequest opened.
    if (Data)
      zgpu::runEntry([&] { releaseLLVMOptions(*Data); });
    if (IsDone || getCurrentContext() != &C) // or it hadn't begun
      return;
    if (Data)
      withdrawRequest(C, *Data);
    (void)Data.release(); // half-made
    abandonWork(C);
  }
};

} // namespace

uint32_t zcc::compileRequest(void *Handle, const TagList *Request) {
  auto *C = static_cast<Context *>(Handle);
  if (!C)
    return Result::Missing;
  if (!zgpu::hasMemoryToBegin())
    return Result::OutOfMemory;
  const InterruptedRequest Interrupted;
  const zgpu::ChipSelectionScope Chip; // the thread gets its former one back
  // Locals end in reverse order, so Running cleans up before Chip restores the thread's former
  // selection.
  RunningRequest Running = {*C, nullptr};
  // Code stays Failed unless handleRequest returns. IsDone then tells the destructor of Running
  // whether there is unfinished work to abandon.
  uint32_t Code = Result::Failed;
  const zgpu::Ending End = zgpu::runEntry([&] { Code = handleRequest(*C, Request, Running.Data); });
  Running.IsDone = End.Kind == zgpu::Ending::Done;
  return getResult(End, Code);
}
