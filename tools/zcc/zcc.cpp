//===- zcc.cpp - The compiler on the command line -------------------------===//
//
// Plays the part of the graphics driver: it hands a module to the library through
// the same table of functions, and shows what comes back. `zcc --help` says how to
// use it.
//
//===----------------------------------------------------------------------===//

#include "CommandLine.h"
#include "Results.h"
#include "Sources.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace zgpu;

enum ExitCode { Done = 0, WrongInput = 1, WrongCommandLine = 2 };

/// Compiles one file. Returns false when that wasn't possible; the reason has been printed.
static bool run(const Job &Job, const CommandLine &Command) {
  std::optional<std::string> Object = makeObject(Job.Input, Command);
  bool IsDone = false;
  if (Object)
    runForFile(Job.Input, [&] {
      IsDone = Job.Output.empty() ? printProgram(Job.Input, *Object)
                                  : writeResult(Job.Input, *Object, Job.Output);
    });

  // Nobody shall take the result of an earlier run for that of this one.
  if (!IsDone && sys::fs::is_regular_file(Job.Output))
    sys::fs::remove(Job.Output);
  return IsDone;
}

int main(int ArgCount, char **Args) {
  Expected<CommandLine> Command = parseCommandLine(makeArrayRef(Args, ArgCount).drop_front());
  if (!Command) {
    errs() << "zcc: " << toString(Command.takeError()) << '\n';
    return WrongCommandLine;
  }
  switch (Command->Action) {
  case CommandLine::Help:
    printHelp(outs());
    return Done;
  case CommandLine::ListChips:
    listChips(outs());
    return Done;
  case CommandLine::Compile:
    break;
  }

  const bool HasSeveral = Command->Jobs.size() > 1;
  int Result = Done;
  for (const Job &Job : Command->Jobs) {
    if (HasSeveral && Job.Output.empty())
      outs() << "// " << Job.Input << '\n';
    if (!run(Job, *Command))
      Result = WrongInput;
    outs().flush(); // the messages of the next file shall come behind
  }
  if (outs().has_error()) {
    errs() << "zcc: can't write the output: " << outs().error().message() << '\n';
    outs().clear_error(); // or its destructor would end the process
    return WrongInput;
  }
  return Result;
}
