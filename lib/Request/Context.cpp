//===- Context.cpp - What a driver keeps between its requests -------------===//

#include "Request/Context.h"

using namespace zcc;

static thread_local ZGPUCompiler::Context *CurrentContext = nullptr;

ZGPUCompiler::Context *zcc::getCurrentContext() { return CurrentContext; }
void zcc::setCurrentContext(ZGPUCompiler::Context *Context) { CurrentContext = Context; }

void ZGPUCompiler::Context::print(const llvm::Twine &Text) const {
  if (DebugStringCallback)
    DebugStringCallback(CallbackHandle, Text.str().c_str());
}
