//===- StatisticsReport.cpp - Statistics for people -----------------------===//

#include "Metadata/Statistics/ShaderStatistics.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zcc {

// Prints the counters of a shader as labelled lines for people, leaving out those that are 0. The
// list in the .def file is expanded twice under different macros: first over the preamble_ fields,
// then over the main ones, so both sections keep the same order.
static void printValue(raw_ostream &OS, const char *Label, uint32_t Count) {
  if (Count)
    OS << Label << format(": %8d\n", int32_t(Count));
}

static void printRatio(raw_ostream &OS, const char *Label, uint32_t Count, uint32_t WithRepeats) {
  // This check also keeps the division below away from 0. Count 4 with 10 repeats gives ratio
  // 2.50.
  if (Count)
    OS << Label
       << format(": %8d,%8d (rpt), ratio %5.2f\n", int32_t(Count), int32_t(WithRepeats),
                 double(float(WithRepeats) / float(Count)));
}

void printShaderStatisticsReport(const ShaderStatistics &S, raw_ostream &OS) {
  OS << "\n- Instruction stats\n";
  if (!S.all) {
    OS << "    - None\n";
    return;
  }
  if (S.preamble_all) {
    OS << "\n  - Preamble stats\n";
#define VALUE(Prefix, Name, Label, PreambleLabel)                                                  \
  printValue(OS, PreambleLabel, S.Prefix##preamble_##Name);
#define RATIO(Prefix, Name, Label, PreambleLabel)                                                  \
  printRatio(OS, PreambleLabel, S.Prefix##preamble_##Name, S.Prefix##preamble_##Name##_rpt);
// Entries for the main body alone expand to nothing in this pass, so no preamble_ field is needed
// for them.
#define MAIN_VALUE(Field, Label)
#define MAIN_RATIO(Field, Label)
#include "Metadata/Statistics/StatisticsReport.def"
  }
  OS << "\n  - Main Body stats\n";
#define VALUE(Prefix, Name, Label, PreambleLabel) printValue(OS, Label, S.Prefix##Name);
#define RATIO(Prefix, Name, Label, PreambleLabel)                                                  \
  printRatio(OS, Label, S.Prefix##Name, S.Prefix##Name##_rpt);
#define MAIN_VALUE(Field, Label) printValue(OS, Label, S.Field);
#define MAIN_RATIO(Field, Label) printRatio(OS, Label, S.Field, S.Field##_rpt);
#include "Metadata/Statistics/StatisticsReport.def"
  // printValue() drops zeros, so a footprint of 0 gets its line here, padded like %8d.
  if (!S.reg_footprint)
    OS << "    - Full Registers  :        0\n";
}

} // namespace zcc
