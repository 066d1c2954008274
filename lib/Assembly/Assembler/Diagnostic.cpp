//===- Diagnostic.cpp - What the assembler says about a text --------------===//
//
// A diagnostic is printed with its line and a mark below the place:
//
//   shader.asm:3 error BadMnemonic: 'mvo' is not a valid mnemonic
//     mvo r0.x, r1.x;
//     ^--
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Diagnostic.h"
#include <cassert>

using namespace llvm;

namespace zgpu::assembly {

void mergeLocations(SourceLocation &Location, const SourceLocation &Other) {
  uint64_t End = std::max(Location.offset + Location.length, Other.offset + Other.length);
  Location.offset = std::min(Location.offset, Other.offset);
  Location.length = End - Location.offset;
  if (Location.line == Other.line)
    Location.column = std::min(Location.column, Other.column);
  else if (Other.line < Location.line)
    Location.column = Other.column;
  Location.line = std::min(Location.line, Other.line);
}

const char *getDiagnosticName(DiagnosticKind Kind) {
  static constexpr const char *Names[] = {
#define DIAGNOSTIC(Name, IsWarning) #Name,
#include "Assembly/Assembler/Diagnostics.def"
  };
  static_assert(std::size(Names) == NumDiagnosticKinds);
  assert(unsigned(Kind) < NumDiagnosticKinds && "Unhandled diagnostic enum");
  return Names[unsigned(Kind)];
}

/// Prints the line in which Location begins, a mark below it, and Label behind the mark. The offset
/// leads to the line at once, however long the text is.
static void printMarkedLine(raw_ostream &OS, StringRef Source, const SourceLocation &Location,
                            StringRef Label) {
  StringRef Before = Source.take_front(Location.offset);
  size_t LineStart = Before.rfind('\n') + 1; // npos + 1 is 0
  StringRef Line = Source.substr(LineStart).take_until([](char C) { return C == '\n'; });
  OS << Line << '\n';

  OS.indent(Location.column - 1) << '^';
  uint64_t Cursor = Location.column;
  for (; Cursor + 1 < Location.column + Location.length; ++Cursor)
    OS << '-';
  if (Line.size() > Cursor)
    OS.indent(Line.size() - Cursor);
  OS << Label << '\n';
}

void printDiagnostic(const Diagnostic &Finding, raw_ostream &OS, StringRef Source,
                     StringRef SourceName) {
  OS << SourceName << ':' << Finding.location.line << ' ' << Finding.message << '\n';
  printMarkedLine(OS, Source, Finding.location, "");
  for (const DiagnosticNote &Note : Finding.notes) {
    if (Note.location)
      printMarkedLine(OS, Source, *Note.location, Note.text);
    else
      OS << "  note: " << Note.text << '\n';
  }
}

} // namespace zgpu::assembly
