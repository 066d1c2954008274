//===- Interface.h - The steps behind the entries -------------------------===//
//
// LoadZCC.cpp lets drivers in and keeps their contexts. CompileRequest.cpp takes a request through
// its stages, which are in CompileStages.cpp. CompilerContext.cpp and Exports.cpp connect the
// request with the graphics compiler and hand over what it made.
//
// All return a set of Result bits.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_INTERFACE_INTERFACE_H
#define ZCC_INTERFACE_INTERFACE_H

#include "Foundation/Entry.h"
#include "Request/Context.h"

namespace zcc {

/// What an entry returns whose work ended like this, with Code when it was done.
inline uint32_t getResult(zgpu::Ending End, uint32_t Code) {
  switch (End.Kind) {
  case zgpu::Ending::Done:
    return Code;
  case zgpu::Ending::FailedCheck:
    return Result::Failed;
  case zgpu::Ending::OutOfMemory:
    return Result::OutOfMemory;
  }
}

/// A context works for one thread at a time, and a thread for one context. A context without an
/// LLVM context gets one. No lock is held while the driver is called: it may have locks of its own.
/// The log has the binding; its end is for the caller to log.
uint32_t bindThreadToContext(ZGPUCompiler::Context *Context);
uint32_t unbindThreadFromContext(ZGPUCompiler::Context *Context);

/// A driver's callback may come back with another context. Behind it the thread goes on with the
/// request that it has interrupted.
class InterruptedRequest {
public:
  InterruptedRequest() : Context(getCurrentContext()) { setCurrentContext(nullptr); }
  ~InterruptedRequest();
  InterruptedRequest(const InterruptedRequest &) = delete;
  InterruptedRequest &operator=(const InterruptedRequest &) = delete;

private:
  ZGPUCompiler::Context *const Context;
};

/// Deletes the context's LLVM context. The next binding makes another one.
void deleteLLVMContext(ZGPUCompiler::Context &Context);

/// Frees a context whose work ended without memory. What was being made can't be used, nor
/// destroyed.
void abandonWork(ZGPUCompiler::Context &Context);

uint32_t createContext(const TagList *Options, void **Created);
uint32_t destroyContext(void *Context, const TagList *Options);
uint32_t compileRequest(void *Context, const TagList *Request);

/// Describes the dispatch of rays that a request has caught, in one message to the driver.
void printRayState(CompileData &Data);

/// Parses, optimises, compiles and exports.
uint32_t parseStage(CompileData &Data);
/// Runs whatever has happened before. After a failed check nothing of the request is kept.
uint32_t cleanupStage(CompileData &Data, bool CheckFailed);
/// A failed request has no results. The driver gets their memory back.
void clearOutputs(const CompileData &Data);

} // namespace zcc

#endif
