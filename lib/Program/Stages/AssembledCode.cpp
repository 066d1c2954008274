//===- AssembledCode.cpp - Stages that come as assembly -------------------===//
//
// Engineers of the driver put a program of their own in the place of a stage, to see what another
// code would give.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Assembler.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "Foundation/Messages.h"
#include "Program/Stages/Compiler.h"
#include "Request/CompileData.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

uint32_t Compiler::assembleCode(StringRef Text) {
  constexpr uint32_t AssemblyFailed = 512, GraphicsMode = 6, UnknownFamily = ~0u;
  if (mCompileData.ASICFamily == UnknownFamily) {
    messages() << "Nobody can assemble code for this family of chips\n";
    return AssemblyFailed;
  }
  assembly::AssemblerOptions Options;
  Options.analyzer.architecture = getArchitecture(getTargetFeatures());
  Options.analyzer.allowRawInstructions = mCompileData.AllowRawAssemblyInstructions;
  assembly::AssemblyResult Result = assembly::parseAssembly(Text, Options);
  Result.print(messages());
  if (!Result.program)
    return AssemblyFailed;
  if (!Result.program->chipId)
    Result.program->chipId = getTargetFeatures().getChipId();

  ShaderObject Assembled = assembly::encodeProgram(*Result.program);
  Assembled.header.mode = GraphicsMode;
  std::string Bytes;
  raw_string_ostream OS(Bytes);
  if (!writeShaderObject(OS, Assembled))
    return AssemblyFailed;
  OS.flush();
  object.assign(Bytes.begin(), Bytes.end());
  return 0;
}

} // namespace zcc
