//===- Findings.h - What the assembler says, for a terminal ---------------===//

#ifndef ZCC_TOOL_FINDINGS_H
#define ZCC_TOOL_FINDINGS_H

#include "Assembly/Assembler/Diagnostic.h"

namespace zgpu {

/// Prints `file:line: error: text`, the line in question and a mark below the place.
void printFinding(llvm::StringRef File, llvm::StringRef Source,
                  const assembly::Diagnostic &Finding);

} // namespace zgpu

#endif
