//===- RequestDumps.h - What the graphics compiler was given --------------===//
//
// Prints sources, limits and options to the driver, for engineers who look for a fault. The option
// ShaderDumpFlags asks for it.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_STAGES_REQUESTDUMPS_H
#define ZCC_PROGRAM_STAGES_REQUESTDUMPS_H

#include "Request/CompilerContext.h"

namespace zcc {

/// Collects the texts of a dump while it lives.
class DumpBuffer {
public:
  explicit DumpBuffer(CompilerContext &Context) : Context(Context) { Context.setDumpBuffer(&Text); }
  ~DumpBuffer() { Context.setDumpBuffer(nullptr); }
  DumpBuffer(const DumpBuffer &) = delete;
  DumpBuffer &operator=(const DumpBuffer &) = delete;

private:
  CompilerContext &Context;
  std::string Text;
};

/// One line each, `    name = value`. Flags that are off have none.
void dumpDecimalLine(CompilerContext &Context, llvm::StringRef Name, uint64_t Value);
void dumpFlagLine(CompilerContext &Context, bool Flag, llvm::StringRef Name);
void dumpHexLine(CompilerContext &Context, uint64_t Value, llvm::StringRef Name);
void dumpTextLine(CompilerContext &Context, llvm::StringRef Text, llvm::StringRef Name);
void dumpBufferRefLine(CompilerContext &Context, const BufferRef *Reference, llvm::StringRef Name);

/// The source of the attached shader, as text or as the words of its SPIR-V.
void dumpShaderSource(CompilerContext &Context, bool IsSpirv);
/// The driver's limits.
void dumpShaderConstants(CompilerContext &Context);
/// Chip, limits and the options that the compile has set for a stage.
void dumpCompileOptions(CompilerContext &Context, uint32_t Stage);
/// The options and lists that a link has got.
void dumpLinkConfiguration(CompilerContext &Context);
/// What a link has made. Complete: all bytes of its binaries.
void dumpLinkResult(CompilerContext &Context, bool Complete);

} // namespace zcc

#endif
