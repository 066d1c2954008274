//===- zcc.cpp - The compiler on the command line -------------------------===//
//
// Plays the part of the graphics driver: it hands a module to the library through
// the same table of functions, and shows what comes back. `zcc --help` says how to
// use it.
//
//===----------------------------------------------------------------------===//

#include "CommandLine.h"
#include "Foundation/ModuleReader.h"
#include "Inspection.h"
#include "LoggedPrograms.h"
#include "Programs.h"
#include "RayPrograms.h"
#include "Request/CompilerVersion.h"
#include "Results.h"
#include "Sources.h"
#include "Steps.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Config/llvm-config.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/raw_ostream.h"
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

using namespace llvm;
using namespace zgpu;

enum ExitCode { Done = 0, WrongInput = 1, WrongCommandLine = 2 };

/// Compiles a file that isn't a shader.
static bool runFile(const Job &Job, const CommandLine &Command) {
  const std::string &File = Job.Inputs.front();
  StepRecorder Steps(Command.StepsFolder);
  const bool WantsSteps = !Command.StepsFolder.empty();
  if (WantsSteps && !Steps.open())
    return false;
  if (WantsSteps)
    Steps.begin();
  std::optional<std::string> Object = makeObject(File, Command);
  Steps.end();
  if (!Object || (WantsSteps && !Steps.write({{~0u, *Object}})))
    return false;
  if (!Job.Output.empty())
    return writeResult(File, *Object, Job.Output);
  const auto Binary = zcc::readProgram(*Object);
  return Binary ? printBinary(File, *Binary) : printProgram(File, *Object);
}

/// Returns false when something was wrong; it has been printed.
static bool run(const Job &Job, const CommandLine &Command) {
  bool IsDone = false;
  const std::string &File = Job.Inputs.empty() ? Command.ReplayFile : Job.Inputs.front();
  runForFile(File, [&] {
    IsDone = !Command.ReplayFile.empty()                   ? replayPrograms(Job, Command)
             : isRayShaderFile(File)                       ? makeRayPipeline(Job, Command)
             : Command.Action == CommandLine::PrintRecords ? printRecords(Job, Command)
             : isShaderFile(File)                          ? makeProgram(Job, Command)
                                                           : runFile(Job, Command);
  });

  // Nobody shall take the result of an earlier run for that of this one.
  if (!IsDone && !Job.Output.empty())
    removeResult(Job.Output);
  return IsDone;
}

/// A compile touches much new memory once. That takes a third less time when the kernel hands it
/// out in large pages.
static void useLargePages() {
#if defined(__GLIBC__) && defined(MADV_HUGEPAGE)
  constexpr size_t LargePage = 2 << 20, Heap = 256 << 20;
  mallopt(M_MMAP_THRESHOLD, 32 << 20); // large arrays, too, shall come from the heap
  mallopt(M_TRIM_THRESHOLD, Heap);
  mallopt(M_TOP_PAD, Heap); // reserves addresses, not memory
  void *Trigger = malloc(LargePage);
  uintptr_t Begin = alignTo(reinterpret_cast<uintptr_t>(Trigger), LargePage);
  uintptr_t End = reinterpret_cast<uintptr_t>(sbrk(0));
  if (Trigger && Begin < End && End - Begin <= 2 * Heap)
    madvise(reinterpret_cast<void *>(Begin), End - Begin, MADV_HUGEPAGE);
  free(Trigger);
#endif
}

/// Ends with Result, unless the output couldn't be written.
static int finish(int Result) { return finishOutput("zcc") ? Result : WrongInput; }

int main(int ArgCount, char **Args) {
  zgpu::handleBadAccessesOfReader();
  Expected<CommandLine> Command = parseCommandLine(makeArrayRef(Args, ArgCount).drop_front());
  if (!Command) {
    errs() << "zcc: " << toString(Command.takeError()) << '\n';
    return WrongCommandLine;
  }
  switch (Command->Action) {
  case CommandLine::Help:
    printHelp(outs());
    return finish(Done);
  case CommandLine::Version:
    outs() << "zcc " << zcc::CompilerVersion << ", built with LLVM " LLVM_VERSION_STRING "\n";
    return finish(Done);
  case CommandLine::ListChips:
    listChips(outs());
    return finish(Done);
  case CommandLine::ListOptions:
    listOptions(outs());
    return finish(Done);
  case CommandLine::Compare: {
    const Job &First = Command->Jobs[0], &Second = Command->Jobs[1];
    bool IsDone = false;
    runForFile(First.Inputs.front(), [&] { IsDone = comparePrograms(First, Second, *Command); });
    return finish(IsDone ? Done : WrongInput);
  }
  case CommandLine::Compile:
  case CommandLine::PrintRecords:
    break;
  }

  if (!Command->LogFile.empty())
    removeResult(Command->LogFile);
  useLargePages();
  const bool HasSeveral = Command->Jobs.size() > 1;
  int Result = Done;
  for (const Job &Job : Command->Jobs) {
    if (HasSeveral && Job.Output.empty())
      outs() << "// " << join(Job.Inputs, " ") << '\n';
    if (!run(Job, *Command))
      Result = WrongInput;
    outs().flush(); // the messages of the next file shall come behind
  }
  return finish(Result);
}
