//===- Diagnostic.h - What the assembler says about a text ----------------===//
//
// Lexer, parser and checks report what they find as a Diagnostic: where, how bad,
// which kind, and what would be right. An operation that can fail returns a
// MaybeError; the first one that holds an error ends the work on the statement:
//
//   if (MaybeError Error = checkRegister(...))
//     return Error;
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_DIAGNOSTIC_H
#define ZGPU_ASSEMBLY_ASSEMBLER_DIAGNOSTIC_H

#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zgpu::assembly {

/// A piece of the source text. Columns count bytes, a tab is one.
struct SourceLocation {
  uint64_t offset = 0;
  uint64_t length = 0;
  uint64_t line = 1;
  uint64_t column = 1;
};

/// Widens Location so that it covers Other too.
void mergeLocations(SourceLocation &Location, const SourceLocation &Other);

enum class DiagnosticKind : uint32_t {
#define DIAGNOSTIC(Name, IsWarning) Name,
#include "Assembly/Assembler/Diagnostics.def"
};

constexpr unsigned NumDiagnosticKinds = 198;

const char *getDiagnosticName(DiagnosticKind Kind);

enum class DiagnosticSeverity : uint32_t { Error, Warning };

/// A remark to a diagnostic, with or without a place of its own.
struct DiagnosticNote {
  std::optional<SourceLocation> location;
  std::string text;
};

/// The pieces one after another: texts, characters and decimal numbers.
template <typename... Pieces> std::string formatMessage(const Pieces &...Texts) {
  std::string Message;
  llvm::raw_string_ostream OS(Message);
  (OS << ... << Texts);
  return OS.str();
}

struct Diagnostic {
  SourceLocation location;
  DiagnosticSeverity severity;
  DiagnosticKind kind;
  std::string message; ///< "error MissingSemicolon: Expecting semicolon (;) after instruction"
  std::vector<DiagnosticNote> notes;

  template <typename... Pieces>
  Diagnostic(const SourceLocation &Location, DiagnosticSeverity Severity, DiagnosticKind Kind,
             const Pieces &...Texts)
      : location(Location), severity(Severity), kind(Kind),
        message(formatMessage(Severity == DiagnosticSeverity::Warning ? "warning " : "error ",
                              getDiagnosticName(Kind), ": ", Texts...)) {}

  template <typename... Pieces> void addNote(const Pieces &...Texts) {
    notes.push_back({std::nullopt, formatMessage(Texts...)});
  }
};

using DiagnosticList = std::vector<Diagnostic>;

/// Empty: all is well.
using MaybeError = std::optional<Diagnostic>;

template <typename... Pieces>
Diagnostic makeError(DiagnosticKind Kind, const SourceLocation &Location, const Pieces &...Texts) {
  return Diagnostic(Location, DiagnosticSeverity::Error, Kind, Texts...);
}

/// Prints the diagnostic with the line of Source that it is about and a mark below that place.
void printDiagnostic(const Diagnostic &Finding, llvm::raw_ostream &OS, llvm::StringRef Source,
                     llvm::StringRef SourceName);

} // namespace zgpu::assembly

#endif
