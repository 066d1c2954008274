//===- Inspection.h - What the compiler tells of its programs -------------===//

#ifndef ZCC_TOOL_INSPECTION_H
#define ZCC_TOOL_INSPECTION_H

#include "CommandLine.h"
#include "Metadata/Containers/StoredProgram.h"
#include "zcc/Metadata/Records.h"
#include <map>

namespace zgpu {

/// Prints all stages of a program's binary. Returns false when one is damaged; it has been printed.
bool printBinary(const std::string &File, const zcc::Container &Binary);

/// Prints what a driver learns about a program. Returns false when something was wrong; it has been
/// printed.
bool printRecords(const Job &Program, const CommandLine &Command);
/// The same for an answer that the compiler has given to a request with this tree.
bool printAnswer(const std::string &File, const zcc::MetadataDescriptor *Tree, const void *Answer);

/// Prints what differs: first what it means for the GPU, then the details.
bool comparePrograms(const Job &First, const Job &Second, const CommandLine &Command);

/// For tests: a program's records can be printed, and don't differ from themselves. Objects are by
/// stage. Returns what is wrong, or nothing.
std::string checkRecords(const std::map<uint32_t, std::string> &Objects);

} // namespace zgpu

#endif
