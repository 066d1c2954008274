//===- ExternalStatistics.h - The few figures that people outside see -----===//
//
// Makes some twenty figures of the hundreds in a shader's statistics text, for the shader and for
// its preamble:
//
//   ALU instruction count - 32 bit                              :   12
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_STATISTICS_EXTERNALSTATISTICS_H
#define ZCC_METADATA_STATISTICS_EXTERNALSTATISTICS_H

#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <optional>
#include <string>
#include <vector>

namespace zcc {

class ExternalStatistics {
public:
  /// Takes what writeShaderStatsCsvHeader and writeShaderStatsCsvRow write. Nothing when the text
  /// has no line of values.
  static std::optional<ExternalStatistics> read(llvm::StringRef Text);

  /// A line for each figure.
  void printReport(llvm::raw_ostream &OS) const;
  /// Two lines with commas, without the preamble.
  void printCsv(llvm::raw_ostream &OS) const;

private:
  struct Figure {
    unsigned Number;
    std::string Value;
  };
  using Figures = std::vector<Figure>; ///< in the order of the text

  class Counter;
  static void printSection(llvm::raw_ostream &OS, llvm::StringRef Title, const Figures &Section);

  Figures Main, Preamble;
};

} // namespace zcc

#endif
