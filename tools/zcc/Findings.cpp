//===- Findings.cpp - What the assembler says, for a terminal -------------===//
//
//   shader.asm:3: error: 'mvo' is not a valid mnemonic; did you mean mov?
//   mvo.f32f32 r0.x, r1.x;
//   ^
//
// The source can be anything: it is shown without control characters, and of a long
// line only what stands around the mistake.
//
//===----------------------------------------------------------------------===//

#include "Findings.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/ConvertUTF.h"
#include <algorithm>
#include <optional>

using namespace llvm;

namespace zgpu {

using assembly::DiagnosticKind;

//===----------------------------------------------------------------------===//
// Words that were probably meant
//===----------------------------------------------------------------------===//

static constexpr StringLiteral StatementWords[] = {
#define MNEMONIC_WORD(Name, Word, Opcode) Word,
#define DIRECTIVE_WORD(Name, Word) Word,
#include "Assembly/Vocabulary/Words.def"
};
static constexpr StringLiteral Prefixes[] = {
#define PREFIX(Name, Text, Nops, Repeats) Text,
#include "Assembly/Vocabulary/Prefixes.def"
};
static constexpr StringLiteral Suffixes[] = {
#define SUFFIX(Name, Text, Kind, Value, Second, WmmaDatatype) Text,
#include "Assembly/Vocabulary/Suffixes.def"
};
static constexpr StringLiteral OperandFlags[] = {
#define OPERAND_FLAG(Name, Text, Kind, Value) Text,
#include "Assembly/Vocabulary/OperandFlags.def"
};

/// As much of Written as has the dots of Name: of mvo.f32f32 it is mvo for mov, and of add.x all
/// for add.f.
static StringRef takeSameParts(StringRef Written, StringRef Name) {
  size_t End = 0;
  for (size_t Dots = Name.count('.') + 1; Dots != 0 && End != StringRef::npos; --Dots)
    End = Written.find('.', End == 0 ? 0 : End + 1);
  return Written.substr(0, End);
}

/// How many mistakes make Written of Name. Two letters in the wrong order are one.
static unsigned countMistakes(std::string Written, StringRef Name) {
  const unsigned Distance = StringRef(Written).edit_distance(Name);
  if (Distance != 2 || Written.size() != Name.size())
    return Distance;
  const size_t At =
      std::mismatch(Written.begin(), Written.end(), Name.begin()).first - Written.begin();
  if (At + 1 < Written.size())
    std::swap(Written[At], Written[At + 1]);
  return Written == Name ? 1 : Distance;
}

/// Of equally good names the longest was meant: it's easier to forget a letter than to invent one.
std::string suggestWord(StringRef Written, ArrayRef<StringLiteral> Names) {
  unsigned Fewest = ~0u;
  StringRef Best;
  for (StringRef Name : Names) {
    const std::string Word = takeSameParts(Written, Name).lower();
    if (Name.contains('<') || Name.size() > 2 * Word.size())
      continue;
    const unsigned Mistakes = countMistakes(Word, Name);
    if (Mistakes > (Word.size() + 1) / 3 || Mistakes > Fewest ||
        (Mistakes == Fewest && Name.size() <= Best.size()))
      continue;
    Fewest = Mistakes;
    Best = Name;
  }
  return Best.empty() || Fewest == 0 ? "" : ("; did you mean " + Best + "?").str();
}

static std::string suggestFor(const assembly::Diagnostic &Finding, StringRef Source) {
  const size_t Offset = Finding.location.offset;
  const StringRef Written =
      Source.substr(Offset).take_while([](char C) { return isAlnum(C) || C == '_' || C == '.'; });
  const StringRef Word = Written.split('.').first;
  const bool InBrackets = Offset > 0 && Source[Offset - 1] == '(';
  constexpr size_t LongestWord = 50;
  if (Word.empty() || Word.size() > LongestWord)
    return "";
  if (Finding.kind == DiagnosticKind::BadMnemonic)
    return suggestWord(Written, StatementWords);
  if (Finding.kind == DiagnosticKind::UnknownModifier)
    return suggestWord(Word, Suffixes);
  if (Finding.kind == DiagnosticKind::BadPrefix && InBrackets)
    return suggestWord(Word, Prefixes);
  if (Finding.kind == DiagnosticKind::BadOperand && InBrackets)
    return suggestWord(Word, OperandFlags);
  return "";
}

//===----------------------------------------------------------------------===//
// The place in the source
//===----------------------------------------------------------------------===//

static bool continuesCharacter(char C) { return (C & 0xC0) == 0x80; }

/// Text with a question mark for each byte that a terminal would take for a command, or can't show.
static std::string makeVisible(StringRef Text) {
  const auto *Begin = reinterpret_cast<const UTF8 *>(Text.begin());
  const bool IsUnicode = isLegalUTF8String(&Begin, reinterpret_cast<const UTF8 *>(Text.end()));
  std::string Visible = Text.str();
  for (char &C : Visible)
    if (isASCII(C) ? !isPrint(C) && C != '\t' && C != '\n' : !IsUnicode)
      C = '?';
  return Visible;
}

/// The line of the finding, and below it a mark. Tabs stand in both lines, so that the mark is in
/// its place whatever they are worth.
static void printPlace(raw_ostream &OS, StringRef Source,
                       const assembly::SourceLocation &Location) {
  constexpr size_t MaxBefore = 100, MaxBehind = 60;
  const size_t Offset = std::min<size_t>(Location.offset, Source.size());
  size_t Start = Offset - std::min<size_t>(Offset, Location.column - 1);
  const bool IsCut = Offset - Start > MaxBefore;
  if (IsCut)
    Start = Offset - MaxBefore;
  while (Start < Offset && continuesCharacter(Source[Start]))
    ++Start;
  size_t End = std::min(Offset + MaxBehind, Source.size());
  while (End < Source.size() && continuesCharacter(Source[End]))
    ++End;

  const StringRef Before = Source.slice(Start, Offset);
  const StringRef Behind = Source.slice(Offset, End).split('\n').first.rtrim('\r');
  OS << (IsCut ? "..." : "") << makeVisible((Before + Behind).str()) << '\n'
     << (IsCut ? "   " : "");
  for (char C : Before)
    if (!continuesCharacter(C))
      OS << (C == '\t' ? '\t' : ' ');
  OS << "^\n";
}

/// A message quotes what is written, which can be of any length.
static std::string shorten(std::string Text) {
  constexpr size_t MaxLength = 400, Kept = 150;
  if (Text.size() > MaxLength)
    Text.replace(Kept, Text.size() - 2 * Kept, "...");
  return Text;
}

void printFinding(StringRef File, StringRef Source, const assembly::Diagnostic &Finding) {
  std::string Output; // written at once: there can be many findings, and errs() has no buffer
  raw_string_ostream OS(Output);
  const bool IsWarning = Finding.severity == assembly::DiagnosticSeverity::Warning;
  // The message begins with its own severity and the name of its kind.
  const StringRef Text = StringRef(Finding.message).split(": ").second;
  OS << File << ':' << Finding.location.line << (IsWarning ? ": warning: " : ": error: ")
     << makeVisible(shorten(Text.str())) << suggestFor(Finding, Source) << '\n';
  printPlace(OS, Source, Finding.location);
  for (const assembly::DiagnosticNote &Note : Finding.notes)
    OS << File << ": note: " << makeVisible(shorten(Note.text)) << '\n';
  errs() << OS.str();
}

/// The number that a `#line` gives to the next line; nothing when macros or a condition decide.
static std::optional<unsigned> readLineDirective(StringRef Text, bool IsConditional) {
  unsigned Number;
  if (IsConditional || Text.ltrim().consumeInteger(10, Number))
    return std::nullopt;
  return Number;
}

size_t findLine(StringRef Source, unsigned Line) {
  constexpr size_t Unknown = StringRef::npos;
  size_t Found = Unknown;
  unsigned Number = 1, Conditions = 0;
  for (size_t Start = 0; Start < Source.size(); ++Number) {
    const size_t End = std::min(Source.find('\n', Start), Source.size());
    if (Number == Line && std::exchange(Found, Start) != Unknown)
      return Source.size(); // it can be either
    StringRef Text = Source.slice(Start, End).trim();
    Start = End + 1;
    if (!Text.consume_front("#"))
      continue;
    Text = Text.ltrim();
    Conditions += Text.startswith("if");
    Conditions -= Conditions && Text.startswith("endif");
    if (!Text.consume_front("line"))
      continue;
    const std::optional<unsigned> Next = readLineDirective(Text, Conditions);
    if (!Next)
      return Source.size();
    Number = *Next - 1;
  }
  return std::min(Found, Source.size());
}

static bool isInWord(char C) { return isAlnum(C) || C == '_'; }

std::vector<size_t> findWords(StringRef Line, StringRef Word) {
  std::vector<size_t> Places;
  size_t Found = Word.empty() ? StringRef::npos : Line.find(Word);
  for (; Found != StringRef::npos; Found = Line.find(Word, Found + 1)) {
    const size_t End = Found + Word.size();
    const bool GoesOn = isInWord(Word.back()) && End < Line.size() && isInWord(Line[End]);
    if (!GoesOn && !(isInWord(Word.front()) && Found && isInWord(Line[Found - 1])))
      Places.push_back(Found);
  }
  return Places;
}

StringRef getQuotedWord(StringRef Text) {
  return Text.consume_front("'") ? Text.split('\'').first : "";
}

void printShaderFinding(StringRef File, StringRef Source, unsigned Line, StringRef Severity,
                        StringRef Text, unsigned Skipped) {
  std::string Output;
  raw_string_ostream OS(Output);
  OS << File;
  if (Line)
    OS << ':' << Line;
  OS << ": " << Severity << ": " << makeVisible(shorten(Text.str())) << '\n';
  if (const size_t Start = Line ? findLine(Source, Line) : Source.size(); Start < Source.size()) {
    // The compiler knows the line. The word that it quotes says where in it.
    const StringRef Written = Source.substr(Start).split('\n').first;
    const std::vector<size_t> Words = findWords(Written, getQuotedWord(Text));
    const size_t Column =
        Skipped < Words.size() ? Words[Skipped] : Written.size() - Written.ltrim().size();
    assembly::SourceLocation Location = {};
    Location.offset = Start + Column;
    Location.line = Line;
    Location.column = Column + 1;
    printPlace(OS, Source, Location);
  }
  errs() << OS.str();
}

} // namespace zgpu
