//===- LoadZCC.cpp - The door through which a driver comes ----------------===//
//
// The entry table, and the contexts that drivers make and delete.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Recovery.h"
#include "Interface/CompileLog.h"
#include "Interface/Interface.h"
#include "Metadata/Dump/DumpRequests.h"
#include "Request/CompilerContext.h"
#include "Request/InputStructures.h"
#include "Request/TagList.h"
#include "Symbols/PoolAllocator.h"
#include <cstring>
#include <mutex>

using namespace llvm;
using namespace zcc;
using ZGPUCompiler::Context;

/// Who needs both takes them in this order.
static std::recursive_mutex contextLifetimeLock;
static std::recursive_mutex threadBindingLock;

//===----------------------------------------------------------------------===//
// Binding
//===----------------------------------------------------------------------===//

/// A stored module lists all kinds of metadata that its LLVM context has ever heard of. So that a
/// shader's container doesn't depend on the shaders before it, a context knows them from the start.
static std::unique_ptr<LLVMContext> makeLLVMContext() {
  static constexpr const char *Kinds[] = {
#define INSTRUCTION_MARK(Id, Name, ...) Name,
#include "Foundation/ModuleNames.def"
      "alignment", "range_info", "relaxed", "uniform.value", "reassoc", "SROA_IsConstant"};
  auto Made = std::make_unique<LLVMContext>();
  for (const char *Kind : Kinds)
    Made->getMDKindID(Kind);
  return Made;
}

uint32_t zcc::bindThreadToContext(Context *C) {
  if (!C)
    return Result::Missing;
  const std::lock_guard<std::recursive_mutex> Guard(threadBindingLock);
  if (C->bound && getCurrentContext() == C) {
    C->print("Warning: thread re-entering the compiler without exiting it.\n");
    C->bound = false;
  } else if (getCurrentContext()) {
    C->print("Warning: thread was already assigned a context.\n");
  }
  if (C->bound) {
    C->print("Multiple threads entering the same context simultaneously.\n");
    return Result::InvalidRequest; // the log belongs to the other thread
  }

  C->bound = true;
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
  const std::lock_guard<std::recursive_mutex> Guard(threadBindingLock);
  if (getCurrentContext() != C) {
    C->print("Compiler context conflict, leaving a context that is not bound\n");
    return Result::InvalidRequest;
  }
  logUnbindThread(Result::Success, *C);
  C->bound = false;
  setCurrentContext(nullptr);
  if (C->llvmContext)
    zgpu::setContextSlot(*C->llvmContext, zgpu::ContextSlot::CompilerContext, nullptr);
  zgpu::setReplacementGlobalContext(nullptr);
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

uint32_t zcc::createContext(const TagList *Options, void **Created) {
  if (!Created)
    return Result::Missing;
  const std::lock_guard<std::recursive_mutex> Guard(contextLifetimeLock);
  *Created = nullptr;
  const InterruptedRequest Interrupted;

  // Messages about the options already go to the driver.
  auto C = std::make_unique<Context>();
  const zgpu::ChipSelectionScope Chip;
  setCurrentContext(C.get());
  uint32_t Code = Result::Success;
  const std::optional<std::string> Failure = zgpu::runProtected([&] {
    Code = readContextOptionList(*C, Options);
    logCreateContext(Code, *C, Options);
    if (Result::failed(Code))
      return;
    if (C->InputStructureLayouts) {
      C->structureBindings = std::make_unique<InputStructureBindings>();
      Code |= C->structureBindings->bind(C->InputStructureLayouts);
    }
    Code |= attachCompilerContext(*C);
  });
  if (Failure) {
    C->print(*Failure + "\n");
    Code |= Result::Failed;
  }
  setCurrentContext(nullptr);
  if (!Result::failed(Code))
    *Created = C.release();
  return Code;
}

//===----------------------------------------------------------------------===//
// Destruction
//===----------------------------------------------------------------------===//

uint32_t zcc::destroyContext(void *Handle, const TagList *Options) {
  auto *C = static_cast<Context *>(Handle);
  if (!C)
    return Result::Missing;
  const std::lock_guard<std::recursive_mutex> Guard(contextLifetimeLock);
  // A callback of its own request may ask for it.
  if (C->compile || C->destroying) {
    C->print("Context already in use!\n");
    return Result::InUse;
  }

  const InterruptedRequest Interrupted;
  C->destroying = true;
  uint32_t Code = bindThreadToContext(C);
  if (!Result::failed(Code))
    Code |= readContextOptionList(*C, Options);
  if (Result::failed(Code)) {
    // The context goes on living.
    C->destroying = false;
    return Code;
  }
  logDestroyContext(Code, *C, Options);
  // The modules that the front ends keep lie in the LLVM context.
  C->compilerContext.reset();
  deleteLLVMContext(*C);
  Code |= unbindThreadFromContext(C);
  if (!Result::failed(Code))
    delete C;
  return Code;
}

//===----------------------------------------------------------------------===//
// The table
//===----------------------------------------------------------------------===//

uint32_t LoadZCC(ZccInterface *Interface) {
  if (!Interface)
    return Result::Missing;
  if (Interface->reserved) {
    constexpr size_t Head = offsetof(ZccInterface, createContext);
    if (Interface->size > Head)
      std::memset(reinterpret_cast<char *>(Interface) + Head, 0, Interface->size - Head);
    return Result::BadInterfaceRecord;
  }
  Interface->createContext = createContext;
  Interface->destroyContext = destroyContext;
  Interface->compile = compileRequest;
  Interface->processDumpRequest = processDumpRequest;
  return Interface->interfaceVersion == InterfaceVersion ? Result::Success
                                                         : Result::OtherInterfaceVersion;
}
