//===- Results.h - What zcc makes of a shader object ----------------------===//

#ifndef ZCC_TOOL_RESULTS_H
#define ZCC_TOOL_RESULTS_H

#include "llvm/ADT/StringRef.h"
#include <string>
#include <vector>

namespace zgpu {

/// What a program costs: "registers", "4 full, 0 half, of four components each".
struct SummaryLine {
  llvm::StringRef Label;
  std::string Text;
};
std::vector<SummaryLine> summarize(llvm::StringRef Object);

/// Prints the program and, behind it, what it costs. Returns false, with a message, when Object is
/// damaged.
bool printProgram(llvm::StringRef File, llvm::StringRef Object);

/// Writes the object, or its source when Output ends in .asm. When something goes wrong, prints
/// what and leaves no file.
bool writeResult(llvm::StringRef File, llvm::StringRef Object, llvm::StringRef Output);

/// Writes what the command has printed and not written yet. When something got lost, says so in
/// the name of the command and returns false.
bool finishOutput(llvm::StringRef Command);

/// Removes the file that writeResult would replace.
void removeResult(llvm::StringRef Output);

} // namespace zgpu

#endif
