//===- LoggedPrograms.h - Programs that are compiled as a log says --------===//

#ifndef ZCC_TOOL_LOGGEDPROGRAMS_H
#define ZCC_TOOL_LOGGEDPROGRAMS_H

#include "CommandLine.h"

namespace zgpu {

/// Compiles the shaders of a job like the program in the log that has the same stages. Without
/// shaders, all programs of the log with their own. Returns false when that wasn't possible; the
/// reason has been printed.
bool replayPrograms(const Job &Job, const CommandLine &Command);

} // namespace zgpu

#endif
