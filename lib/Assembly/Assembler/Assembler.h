//===- Assembler.h - GPU programs written by hand -------------------------===//
//
//   AssemblyResult Result = parseAssembly(Text, Options);
//   Result.print(errs());
//   if (Result.program)
//     writeShaderObject(OS, encodeProgram(*Result.program));
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ASSEMBLER_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ASSEMBLER_H

#include "Assembly/Assembler/Encoder/ProgramEncoder.h"
#include "Assembly/Assembler/SemanticAnalyzer.h"

namespace zgpu::assembly {

struct AssemblerOptions {
  std::string sourceName; ///< stands before each diagnostic
  AnalyzerOptions analyzer;
};

struct AssemblyResult {
  std::string sourceName;
  llvm::StringRef source;     ///< the caller's text, which must still be there to print diagnostics
  DiagnosticList diagnostics; ///< errors first
  std::optional<AsmProgram> program; ///< absent after an error

  void print(llvm::raw_ostream &OS) const;
};

/// Parses and checks a text. Whatever is wrong with it is a diagnostic.
AssemblyResult parseAssembly(llvm::StringRef Source, const AssemblerOptions &Options);

} // namespace zgpu::assembly

#endif
