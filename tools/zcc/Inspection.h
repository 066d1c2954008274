//===- Inspection.h - What the compiler tells of its programs -------------===//

#ifndef ZCC_TOOL_INSPECTION_H
#define ZCC_TOOL_INSPECTION_H

#include "CommandLine.h"

namespace zgpu {

/// Prints what a driver learns about a program. Returns false when something was wrong; it has been
/// printed.
bool printRecords(const Job &Program, const CommandLine &Command);

/// Prints what differs: first what it means for the GPU, then the details.
bool comparePrograms(const Job &First, const Job &Second, const CommandLine &Command);

} // namespace zgpu

#endif
