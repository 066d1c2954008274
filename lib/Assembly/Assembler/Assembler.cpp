//===- Assembler.cpp - GPU programs written by hand -----------------------===//

#include "Assembly/Assembler/Assembler.h"
#include "Assembly/Assembler/AsmParser.h"

using namespace llvm;

namespace zgpu::assembly {

// Passes the parser's statements on to the semantic analyzer, whose finish() then gives the
// program and its findings. The program is kept only when there are no errors, and print() writes
// the findings out against the source text.
AssemblyResult parseAssembly(StringRef Source, const AssemblerOptions &Options) {
  AssemblyResult Result = {Options.sourceName, Source, {}, std::nullopt};
  SemanticAnalyzer Analyzer(Options.analyzer);
  if (MaybeError Error = parseAsmSource(
          Source, [&](const AsmStatement &Statement) { Analyzer.analyzeStatement(Statement); })) {
    // What the analyzer found before the parser's error is dropped, since finish() is not called.
    Result.diagnostics.push_back(std::move(*Error));
    return Result;
  }
  AnalysisResult Analysis = Analyzer.finish();
  if (Analysis.errors.empty())
    Result.program = std::move(Analysis.program);
  Result.diagnostics = std::move(Analysis.errors);
  std::move(Analysis.warnings.begin(), Analysis.warnings.end(),
            std::back_inserter(Result.diagnostics));
  return Result;
}

void AssemblyResult::print(raw_ostream &OS) const {
  for (const Diagnostic &Finding : diagnostics)
    printDiagnostic(Finding, OS, source, sourceName);
}

} // namespace zgpu::assembly
