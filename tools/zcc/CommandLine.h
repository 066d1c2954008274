//===- CommandLine.h - What the user wants of zcc -------------------------===//

#ifndef ZCC_TOOL_COMMANDLINE_H
#define ZCC_TOOL_COMMANDLINE_H

#include "Foundation/Chips.h"
#include "llvm/Support/Error.h"
#include <string>
#include <vector>

namespace zgpu {

/// One file, or the shaders of one program; and where the result goes.
struct Job {
  std::vector<std::string> Inputs;
  std::string Output;      ///< empty: to the terminal
  bool IsComplete = false; ///< its -o came behind the files
};

/// An option of the code generator. Its value is a number or, for a few, a text.
struct CodeGenOption {
  uint32_t Number;
  bool IsText;
  uint32_t Value;
  std::string Text;
};

/// An option of a request, as the driver's texts give it.
struct DriverOption {
  std::string Name;
  std::string Value;
};

struct CommandLine {
  enum { Compile, PrintRecords, Compare, Help, Version, ListChips, ListOptions } Action = Compile;
  std::vector<Job> Jobs;
  const GpuCapabilities *Chip = nullptr; ///< null: the one that the module names
  uint32_t OptLevel = 2;
  bool HasOptLevel = false;                ///< it was given; a log has its own
  std::vector<CodeGenOption> Options;      ///< for IR
  std::vector<DriverOption> DriverOptions; ///< for shaders
  bool DescribesAccesses = false;          ///< how reads and writes of memory lie
  std::string EntryPoint;                  ///< of a SPIR-V module; empty: its first one
  std::string LogFile;                     ///< gets the log of all requests
  std::string StepsFolder;                 ///< gets what the shader is behind each step
  std::string ReplayFile;                  ///< a log that says how to compile
};

/// The error says in one sentence what is wrong and what would be right.
llvm::Expected<CommandLine> parseCommandLine(llvm::ArrayRef<const char *> Arguments);

/// Says which of Files has no entry points to choose from, when a Name is given.
llvm::Error checkEntryPoint(llvm::StringRef Name, llvm::ArrayRef<std::string> Files);

/// Adds the option that NAME=VALUE means.
llvm::Error parseOption(llvm::StringRef Text, CommandLine &Result);

void printHelp(llvm::raw_ostream &OS);
void listChips(llvm::raw_ostream &OS);
void listOptions(llvm::raw_ostream &OS);

} // namespace zgpu

#endif
