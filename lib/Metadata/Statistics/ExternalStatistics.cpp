//===- ExternalStatistics.cpp - The few figures that people outside see ---===//

#include "Metadata/Statistics/ExternalStatistics.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zcc {

namespace {

// One figure of the report. Columns holds names separated by spaces, so several columns can feed
// one figure.
struct Row {
  const char *Label;
  bool IsCounted;
  const char *Columns[2]; ///< of the shader and of its preamble
};
// The macro drops Number, so a row is known by its position. The entries of the .def file must
// stay in the order that the constants below expect.
constexpr Row Rows[] = {
#define EXTERNAL_STATISTIC(Number, Label, IsCounted, Columns, PreambleColumns)                     \
  {Label, IsCounted, {Columns, PreambleColumns}},
#include "Metadata/Statistics/ExternalStatistics.def"
};

/// Figures that aren't simply a column.
enum : unsigned { Total = 0, MemoryReads = 10, MemoryWrites = 11, Others = 13, Registers = 14 };

// Turns the table round, from a column's name to its row. A name listed in two rows would belong
// to the later one.
StringMap<unsigned> mapColumns(bool OfPreamble) {
  StringMap<unsigned> Map;
  for (unsigned Number = 0; Number != std::size(Rows); ++Number) {
    SmallVector<StringRef, 20> Names;
    StringRef(Rows[Number].Columns[OfPreamble]).split(Names, ' ', -1, /*KeepEmpty=*/false);
    for (StringRef Name : Names)
      Map[Name] = Number;
  }
  return Map;
}

/// The number that a field begins with. The radix follows from its prefix.
uint32_t parseField(StringRef Field) {
  uint64_t Number = 0;
  // consumeInteger returns true when it fails, so text without a leading number counts as 0. "12
  // x" gives 12 and "0x10" gives 16.
  return Field.consumeInteger(0, Number) ? 0 : uint32_t(Number);
}

} // namespace

/// Adds up one section.
class ExternalStatistics::Counter {
public:
  Counter(Figures &Section, bool IsPreamble)
      : Section(Section), Columns(mapColumns(IsPreamble)), IsPreamble(IsPreamble) {}

  // Must get the columns in the order of the text: the total has to be known before the registers,
  // where the remainder is worked out.
  void add(StringRef Column, StringRef Value) {
    auto Found = Columns.find(Column);
    if (Found == Columns.end())
      return;
    const unsigned Number = Found->second;
    if (Number == Total)
      All = parseField(Value);
    // Collects what has a row of its own. With a total of 100 and 90 counted, Others becomes 10.
    if (Rows[Number].IsCounted)
      Counted += parseField(Value);
    // All columns that count are in front of those of registers.
    if (Number == Registers)
      addOthers();
    // Several columns can make up the reads or the writes. Later ones are added to the figure
    // already there, so "3" and "4" become a single "7".
    if (Number == MemoryReads || Number == MemoryWrites) {
      auto Known = find_if(Section, [&](const Figure &F) { return F.Number == Number; });
      if (Known != Section.end()) {
        Known->Value = utostr(parseField(Known->Value) + parseField(Value));
        return;
      }
    }
    Section.push_back({Number, Value.str()});
  }

  // The main shader got its Others in front of the registers. The preamble gets it at the end, and
  // a total of 0 means no preamble, whose emptied section printReport leaves out.
  void finish() {
    if (!IsPreamble)
      return;
    if (All)
      addOthers();
    else
      Section.clear();
  }

private:
  void addOthers() { Section.push_back({Others, utostr(All - Counted)}); }

  Figures &Section;
  const StringMap<unsigned> Columns;
  const bool IsPreamble;
  uint32_t All = 0, Counted = 0;
};

std::optional<ExternalStatistics> ExternalStatistics::read(StringRef Text) {
  Text = Text.split('\0').first;
  // The first value is a mark, which nothing in the line of names looks like.
  size_t Mark = Text.find("N / A");
  if (Mark == StringRef::npos)
    Mark = Text.find("N/A");
  if (Mark == StringRef::npos)
    return std::nullopt;
  SmallVector<StringRef, 0> Names, Values;
  // The names are the first line, and the values begin at the mark itself, which belongs to the
  // first name. Empty fields are kept, because names and values are matched by position alone.
  Text.take_front(Mark).split('\n').first.split(Names, ',');
  Text.drop_front(Mark).split('\n').first.split(Values, ',');

  ExternalStatistics Result;
  Counter Main(Result.Main, false), Preamble(Result.Preamble, true);
  // zip ends with the shorter list, so a name without a value is ignored.
  for (auto [Name, Value] : zip(Names, Values))
    (Name.contains("preamble") ? Preamble : Main).add(Name, Value);
  Main.finish();
  Preamble.finish();
  return Result;
}

void ExternalStatistics::printSection(raw_ostream &OS, StringRef Title, const Figures &Section) {
  OS << "\n         " << Title << '\n';
  // Goes by the rows and not by the section, so the report keeps the order of the table whatever
  // the order of the text. Rows without a figure are left out.
  for (unsigned Number = 0; Number != std::size(Rows); ++Number) {
    auto Found = find_if(Section, [&](const Figure &F) { return F.Number == Number; });
    if (Found != Section.end())
      OS << left_justify(Rows[Number].Label, 60) << ":   " << Found->Value << '\n';
  }
}

void ExternalStatistics::printReport(raw_ostream &OS) const {
  if (!Preamble.empty())
    printSection(OS, "Shader Preamble Stats", Preamble);
  printSection(OS, "Main Shader Stats", Main);
}

void ExternalStatistics::printCsv(raw_ostream &OS) const {
  // Both lines walk Main in the same order, which keeps each value under its label. No line break
  // follows the second.
  interleave(
      Main, OS, [&](const Figure &F) { OS << Rows[F.Number].Label; }, ",");
  OS << '\n';
  interleave(
      Main, OS, [&](const Figure &F) { OS << F.Value; }, ",");
}

} // namespace zcc
