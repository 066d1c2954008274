//===- SemanticAnalyzer.h - Does a parsed text make sense? ----------------===//
//
// Every statement is checked against what its instruction accepts on the declared
// architecture. A mistake ends the check of its statement, not the analysis: the next
// line is still checked.
//
// A check is a function that gets the analyzer and returns false once it has reported
// an error, so that checks can be strung together:
//
//   return checkFlags(A, ...) && checkDestination(A, ...) && checkSource(A, ...);
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_SEMANTICANALYZER_H
#define ZGPU_ASSEMBLY_ASSEMBLER_SEMANTICANALYZER_H

#include "Assembly/Assembler/AsmProgram.h"
#include "Assembly/Assembler/AsmStatement.h"
#include <bitset>

namespace zgpu::assembly {

struct AnalyzerOptions {
  AnalyzerOptions();

  /// The kinds of findings that are warnings. Some checks let the caller decide; all others always
  /// report errors.
  std::bitset<NumDiagnosticKinds> warningKinds;
  /// When given, declarations of the architecture change nothing.
  std::optional<uint32_t> architecture;
  bool allowRawInstructions = false;

  void setWarning(DiagnosticKind Kind, bool IsWarning) { warningKinds[unsigned(Kind)] = IsWarning; }
};

struct AnalysisResult {
  AsmProgram program; ///< of use only without errors
  DiagnosticList warnings;
  DiagnosticList errors;
};

/// The highest components used so far, plus one.
struct RegisterFootprint {
  uint32_t gprFull = 0;
  uint32_t gprHalf = 0;
  uint32_t constFull = 0;
  uint32_t constHalf = 0;
};

class SemanticAnalyzer {
public:
  explicit SemanticAnalyzer(const AnalyzerOptions &Options);

  /// To be called for each statement, in their order, and then finish once.
  void analyzeStatement(const AsmStatement &Statement);
  AnalysisResult finish();

  //===--------------------------------------------------------------------===//
  // For the checks: reporting. The texts are written one after another.
  //===--------------------------------------------------------------------===//

  /// Always returns false.
  template <typename... Pieces>
  bool error(DiagnosticKind Kind, const SourceLocation &Location, const Pieces &...Texts) {
    errors.push_back(makeError(Kind, Location, Texts...));
    return false;
  }

  /// An error or a warning, as the caller of the assembler wants it. Returns true for a warning.
  template <typename... Pieces>
  bool report(DiagnosticKind Kind, const SourceLocation &Location, const Pieces &...Texts) {
    bool IsWarning = options.warningKinds[unsigned(Kind)];
    add(Diagnostic(Location, IsWarning ? DiagnosticSeverity::Warning : DiagnosticSeverity::Error,
                   Kind, Texts...));
    return IsWarning;
  }

  /// Is something there on the declared architecture? If not, an error whose notes say where it is.
  template <typename... Pieces>
  bool errorUnlessSupported(llvm::ArrayRef<ArchitectureRange> Architectures, DiagnosticKind Kind,
                            const SourceLocation &Location, const Pieces &...Texts) {
    if (isSupported(Architectures))
      return true;
    error(Kind, Location, Texts...);
    addArchitectureNotes(Architectures, errors.back());
    return false;
  }

  /// The same, as a warning if the caller of the assembler wants it.
  template <typename... Pieces>
  bool reportUnlessSupported(llvm::ArrayRef<ArchitectureRange> Architectures, DiagnosticKind Kind,
                             const SourceLocation &Location, const Pieces &...Texts) {
    if (isSupported(Architectures))
      return true;
    bool IsWarning = report(Kind, Location, Texts...);
    addArchitectureNotes(Architectures, (IsWarning ? warnings : errors).back());
    return IsWarning;
  }

  /// Runs a check whose errors nobody shall see: another one follows if it fails.
  bool attempt(llvm::function_ref<bool()> Check) {
    size_t NumErrors = errors.size();
    bool IsFine = Check();
    errors.erase(errors.begin() + NumErrors, errors.end());
    return IsFine;
  }

  void add(Diagnostic Finding) {
    bool IsWarning = Finding.severity == DiagnosticSeverity::Warning;
    (IsWarning ? warnings : errors).push_back(std::move(Finding));
  }

  //===--------------------------------------------------------------------===//
  // For the checks: what is known so far
  //===--------------------------------------------------------------------===//

  bool isSupported(llvm::ArrayRef<ArchitectureRange> Architectures) const {
    return isArchitectureSupported(Architectures, architecture);
  }
  bool isSince(Architecture First) const { return zgpu::isSince(architecture, First); }

  /// Remembers that the text names a label, which may be defined further down.
  void useLabel(llvm::StringRef Name, const SourceLocation &Location) {
    labelUses.push_back({Name, Location});
  }

  const AnalyzerOptions options;
  AsmProgram program;
  uint32_t architecture; ///< of the statements that follow
  RegisterFootprint footprint;
  /// Components of half and full GPRs that the instruction doesn't need: aliases in front of it
  /// give their values.
  std::bitset<256> halfAliases, fullAliases;
  /// Where its first operand begins. A register there is often written, which takes a real one.
  uint64_t firstOperand = 0;
  SourceLocation lastInitialTexture; ///< the last declaration of a whole one
  /// The output symbols that no declaration has added, by their place in the program's records.
  llvm::SmallVector<size_t, 8> impliedOutputs;

private:
  struct LabelUse {
    llvm::StringRef name;
    SourceLocation location;
  };

  void defineLabel(const AsmLabel &Label);
  void checkInstruction(const AsmInstruction &Instruction);
  void checkUndefinedLabels();
  void checkInitialTextures();
  void checkEnd();
  void checkDeclaredRegisters();
  void withdrawImpliedOutputs();
  void completeProgram();
  void addArchitectureNotes(llvm::ArrayRef<ArchitectureRange> Architectures,
                            Diagnostic &Finding) const;

  DiagnosticList warnings;
  DiagnosticList errors;
  std::vector<LabelUse> labelUses;
  SourceLocation lastInstruction;
};

} // namespace zgpu::assembly

#endif
