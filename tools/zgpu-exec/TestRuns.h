//===- TestRuns.h - Which programs a folder has, and how each runs --------===//

#ifndef ZGPU_TOOL_EXEC_TESTRUNS_H
#define ZGPU_TOOL_EXEC_TESTRUNS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/Error.h"
#include <string>
#include <vector>

namespace zgpu {

using Words = std::vector<std::string>;

/// The files of each program in a folder and below. Those that differ only in their stage are one
/// program. A pipeline of rays is a ray-generation shader with those that its test names.
llvm::Expected<std::vector<Words>> findPrograms(llvm::StringRef Folder);

/// The options behind each `run` in the tests of a program's files.
std::vector<Words> readRunLines(const Words &Files);

/// Programs that run with the same options.
struct TestRun {
  Words Options;
  std::vector<Words> Programs;
};

/// What somebody types to repeat the run of a program.
std::string printCall(const Words &Options, const Words &Files);

/// Calls Run for each, in so many processes at a time, since some options hold for a whole process.
/// Prints what they print, and for what went wrong the call that repeats it. Programs that are
/// wrong only together are wrong, too: what was compiled before made the difference.
bool runAll(std::vector<TestRun> Runs, unsigned NumProcesses,
            llvm::function_ref<bool(const TestRun &)> Run);

} // namespace zgpu

#endif
