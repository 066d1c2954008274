//===- CompileLog.h - What the log says about contexts and requests -------===//

#ifndef ZCC_INTERFACE_COMPILELOG_H
#define ZCC_INTERFACE_COMPILELOG_H

#include "Request/Context.h"

namespace zcc {

/// Each takes the result of what it writes about.
void logCreateContext(uint32_t Result, ZGPUCompiler::Context &Context, const TagList *Options);
void logDestroyContext(uint32_t Result, ZGPUCompiler::Context &Context, const TagList *Options);
void logBindThread(uint32_t Result, ZGPUCompiler::Context &Context);
void logUnbindThread(uint32_t Result, ZGPUCompiler::Context &Context);
void logCompileStart(uint32_t Result, CompileData &Data, const TagList *Request);
void logCompileEnd(uint32_t Result, CompileData &Data, const TagList *Request);

} // namespace zcc

#endif
