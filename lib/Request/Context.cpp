//===- Context.cpp - What a driver keeps between its requests -------------===//

#include "Request/Context.h"
#include "Request/CompilerContext.h"
#include "Request/InputStructures.h"
#include "llvm/ADT/SmallString.h"

using namespace zcc;

static thread_local ZGPUCompiler::Context *CurrentContext = nullptr;

ZGPUCompiler::Context *zcc::getCurrentContext() { return CurrentContext; }
void zcc::setCurrentContext(ZGPUCompiler::Context *Context) {
  CurrentContext = Context;
  zgpu::setKeptWork(Context ? &Context->kept : nullptr);
}

ZGPUCompiler::Context::Context() = default;
ZGPUCompiler::Context::~Context() = default;

void ZGPUCompiler::Context::print(const llvm::Twine &Text) const {
  if (!DebugStringCallback)
    return;
  llvm::SmallString<256> Memory;
  DebugStringCallback(CallbackHandle, Text.toNullTerminatedStringRef(Memory).data());
}
