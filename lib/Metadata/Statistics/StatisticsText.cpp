//===- StatisticsText.cpp - Statistics as two lines with commas -----------===//

#include "Metadata/Statistics/ShaderStatistics.h"
#include <array>

using namespace llvm;

namespace zcc {
namespace {

// Writes statistics as a header line and a row with commas. Both walk one table, filled at compile
// time from the .def file, so names and numbers can't get out of step.
struct Column {
  const char *Text = nullptr;
  uint32_t (*Get)(const ShaderStatistics &) = nullptr;
};
// Each place from 1 to this number needs an entry: a gap would leave Get null, and the row calls
// it.
constexpr unsigned NumColumns = 347;

struct ColumnTable {
  std::array<Column, NumColumns> Columns;

  constexpr ColumnTable() : Columns() {
// Place counts from 1, so 3 fills Columns[2], and 0 means no column. The inner choice keeps the
// index valid even then. Two-byte fields give their low byte: 0x0102 becomes 2.
#define STATISTIC(Name, Text, Type, Initial, Place)                                                \
  if (Place)                                                                                       \
    Columns[Place ? Place - 1 : 0] = {Text, [](const ShaderStatistics &S) -> uint32_t {            \
                                        return sizeof(Type) == 2 ? S.Name & 0xFF : S.Name;         \
                                      }};
#include "Metadata/Statistics/ShaderStatistics.def"
  }
};
constexpr ColumnTable Table;

void endLine(raw_ostream &OS, uint32_t Flags) {
  if (Flags & 1)
    OS << '\n';
}

} // namespace

void writeShaderStatsCsvHeader(raw_ostream &OS, uint32_t Flags) {
  OS << "name";
  for (const Column &C : Table.Columns)
    OS << ',' << C.Text;
  endLine(OS, Flags);
}

void writeShaderStatsCsvRow(const ShaderStatistics &Statistics, raw_ostream &OS, StringRef Name,
                            uint32_t Flags) {
  OS << Name;
  for (const Column &C : Table.Columns)
    OS << ',' << C.Get(Statistics);
  endLine(OS, Flags);
}

} // namespace zcc
