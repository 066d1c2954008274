//===- LoadZCC.cpp - The door through which a driver comes ----------------===//
//
// The entry table, and the contexts that drivers make and delete.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/LLVMSwitches.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "Interface/CompileLog.h"
#include "Interface/Interface.h"
#include "Metadata/Dump/DumpRequests.h"
#include "Request/CompilerContext.h"
#include "Request/InputStructures.h"
#include "Request/TagList.h"
#include "Symbols/PoolAllocator.h"
#include <cstring>

using namespace llvm;
using namespace zcc;
using ZGPUCompiler::Context;

//===----------------------------------------------------------------------===//
// Binding
//===----------------------------------------------------------------------===//

/// A stored module lists all kinds of metadata that its LLVM context has ever heard of. So that a
/// shader's container doesn't depend on the shaders before it, a context knows them from the start.
static std::unique_ptr<LLVMContext> makeLLVMContext() {
  static constexpr const char *Kinds[] = {
#define INSTRUCTION_MARK(Id, Name, ...) Name,
#include "Foundation/ModuleNames.def"
      "alignment", "range_info", "relaxed",        "uniform.value",
      "reassoc",   "medium",     "SROA_IsConstant"};
  auto Made = std::make_unique<LLVMContext>();
  for (const char *Kind : Kinds)
    Made->getMDKindID(Kind);
  return Made;
}

uint32_t zcc::bindThreadToContext(Context *C) {
  if (!C)
    return Result::Missing;
  if (C->bound.exchange(true)) {
    C->print("Multiple threads entering the same context simultaneously.\n");
    return Result::InvalidRequest; // the log belongs to the other thread
  }

  setCurrentContext(C);
  if (!C->destroying && !C->llvmContext)
    C->llvmContext = makeLLVMContext();
  zgpu::setReplacementGlobalContext(C->llvmContext.get());
  if (C->llvmContext)
    zgpu::setContextSlot(*C->llvmContext, zgpu::ContextSlot::CompilerContext, C);
  logBindThread(Result::Success, *C);
  return Result::Success;
}

uint32_t zcc::unbindThreadFromContext(Context *C) {
  if (!C)
    return Result::Missing;
  if (getCurrentContext() != C) {
    C->print("Compiler context conflict, leaving a context that is not bound\n");
    return Result::InvalidRequest;
  }
  setCurrentContext(nullptr);
  if (C->llvmContext)
    zgpu::setContextSlot(*C->llvmContext, zgpu::ContextSlot::CompilerContext, nullptr);
  zgpu::setReplacementGlobalContext(nullptr);
  C->givenBlocks.clear(); // what is left belongs to the driver
  C->bound = false;
  return Result::Success;
}

InterruptedRequest::~InterruptedRequest() {
  if (!Context)
    return;
  setCurrentContext(Context);
  zgpu::setReplacementGlobalContext(Context->llvmContext.get());
  if (const CompilerContext *Graphics = Context->compilerContext.get())
    setThreadPoolAllocator(Graphics->compile ? Graphics->pool.get() : nullptr);
}

void zcc::deleteLLVMContext(Context &C) {
  if (zgpu::getReplacementGlobalContext() == C.llvmContext.get())
    zgpu::setReplacementGlobalContext(nullptr);
  C.llvmContext.reset();
}

void zcc::abandonWork(Context &C) {
  (void)C.llvmContext.release();
  C.openOptions.clear();
  C.log.bytes.clear();
  if (C.compilerContext)
    C.compilerContext->abandonCompile();
  setThreadPoolAllocator(nullptr);
  zgpu::setReplacementGlobalContext(nullptr);
  setCurrentContext(nullptr);
  C.compile = nullptr;
  C.bound = false;
}

//===----------------------------------------------------------------------===//
// Creation
//===----------------------------------------------------------------------===//

/// Answers what could only be answered with the chip.
static uint32_t answerDeferredQueries(Context &C) {
  if (C.deferredQueries.empty())
    return Result::Success;
  if (!C.compilerContext) {
    C.print("Expected ZGLC context to support deferred queries.\n");
    return Result::NoDeferredQueries;
  }
  for (const VersionQuery *Query : C.deferredQueries)
    if (Query->answer)
      *Query->answer = zgpu::getTargetFeatures().getValue(zgpu::ChipValue::ZV_STAGE_COUNT);
  C.deferredQueries.clear();
  return Result::Success;
}

static uint32_t attachCompilerContext(Context &C) {
  if (C.EnableRODezaSupport) {
    C.compilerContext = std::make_unique<CompilerContext>(&C);
    if (C.ShaderCapabilityBuffer)
      C.compilerContext->addShaderCapabilityWords(*C.ShaderCapabilityBuffer);
    C.ShaderCapabilityBuffer = nullptr;
  }
  return answerDeferredQueries(C);
}

static uint32_t fillContext(Context &C, const TagList *Options) {
  // Messages about the options already go to the driver.
  setCurrentContext(&C);
  uint32_t Code = Result::Success;
  const std::optional<std::string> Failure = zgpu::runProtected([&] {
    Code = readContextOptionList(C, Options);
    logCreateContext(Code, C, Options);
    if (Result::failed(Code))
      return;
    if (C.InputStructureLayouts) {
      C.structureBindings = std::make_unique<InputStructureBindings>();
      Code |= C.structureBindings->bind(C.InputStructureLayouts);
    }
    Code |= attachCompilerContext(C);
  });
  if (Failure) {
    C.print(*Failure + "\n");
    Code |= Result::Failed;
  }
  return Code;
}

uint32_t zcc::createContext(const TagList *Options, void **Created) {
  if (!Created)
    return Result::Missing;
  *Created = nullptr;
  const InterruptedRequest Interrupted;
  const zgpu::ChipSelectionScope Chip;
  uint32_t Code = Result::Failed;
  const zgpu::Ending End = zgpu::runEntry([&] {
    auto C = std::make_unique<Context>();
    Code = fillContext(*C, Options);
    if (!Result::failed(Code))
      *Created = C.release();
  });
  setCurrentContext(nullptr);
  return getResult(End, Code);
}

//===----------------------------------------------------------------------===//
// Destruction
//===----------------------------------------------------------------------===//

/// The last messages. After a failure the context goes on living.
static uint32_t beginDestruction(Context &C, const TagList *Options) {
  // A callback of its own request may ask for it.
  if (C.compile || C.destroying) {
    C.print("Context already in use!\n");
    return Result::InUse;
  }
  C.destroying = true;
  uint32_t Code = bindThreadToContext(&C);
  if (Result::failed(Code)) {
    C.destroying = false;
    return Code;
  }
  Code |= readContextOptionList(C, Options);
  logDestroyContext(Code, C, Options);
  if (Result::failed(Code)) {
    C.destroying = false;
    logUnbindThread(Result::Success, C);
    unbindThreadFromContext(&C);
  }
  return Code;
}

uint32_t zcc::destroyContext(void *Handle, const TagList *Options) {
  auto *C = static_cast<Context *>(Handle);
  if (!C)
    return Result::Missing;
  const InterruptedRequest Interrupted;
  uint32_t Code = Result::Failed;
  zgpu::Ending End = zgpu::runEntry([&] { Code = beginDestruction(*C, Options); });
  if (End.Kind != zgpu::Ending::Done && getCurrentContext() != C)
    return getResult(End, Code);
  if (End.Kind == zgpu::Ending::Done && Result::failed(Code))
    return Code;

  // Nothing needs memory any more but the messages.
  End = zgpu::runEntry([&] {
    // The modules that the front ends keep lie in the LLVM context.
    C->compilerContext.reset();
    deleteLLVMContext(*C);
    logUnbindThread(Result::Success, *C);
    Code |= unbindThreadFromContext(C);
  });
  if (End.Kind != zgpu::Ending::Done)
    abandonWork(*C);
  delete C;
  return Code;
}

//===----------------------------------------------------------------------===//
// The table
//===----------------------------------------------------------------------===//

static uint32_t answerDumpRequest(const TagList *Request) {
  uint32_t Code = Result::Failed;
  const zgpu::Ending End = zgpu::runEntry([&] { Code = processDumpRequest(Request); });
  return getResult(End, Code);
}

/// LLVM fills its registries in steps that can't be left half-way, and under locks that we can't
/// open. So that is done before the first request. A process that hasn't even the memory for this
/// gets no compiler. Behind it one lock can stay: that of the registry of passes, for readers. Only
/// who registers further passes would wait for it.
static bool prepareProcess() {
  static const bool IsReady = zgpu::hasMemoryToBegin() && zgpu::runEntry([] {
                                                            zgpu::registerPasses();
                                                            const zgpu::WorkingSwitches Switches;
                                                            LLVMContext().getOptPassGate();
                                                          }).Kind == zgpu::Ending::Done;
  return IsReady;
}

uint32_t LoadZCC(ZccInterface *Interface) {
  if (!Interface)
    return Result::Missing;
  const bool IsSound = !Interface->reserved && Interface->size >= sizeof(ZccInterface);
  if (!IsSound || !prepareProcess()) {
    constexpr size_t Head = offsetof(ZccInterface, createContext);
    if (Interface->size > Head)
      std::memset(reinterpret_cast<char *>(Interface) + Head, 0, Interface->size - Head);
    return IsSound ? Result::Failed : Result::BadInterfaceRecord;
  }
  Interface->createContext = createContext;
  Interface->destroyContext = destroyContext;
  Interface->compile = compileRequest;
  Interface->processDumpRequest = answerDumpRequest;
  return Interface->interfaceVersion == InterfaceVersion ? Result::Success
                                                         : Result::OtherInterfaceVersion;
}
