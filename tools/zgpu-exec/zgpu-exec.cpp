//===- zgpu-exec.cpp - Compiles shaders, runs them, compares results ------===//
//
// The test of a shader stands in the first comment of its file. Exit code 0: every
// result is right. 1: one isn't, or a file can't be compiled. 2: the command line.
//
//===----------------------------------------------------------------------===//

#include "../../tests/execution/Launch.h"
#include "Foundation/Chips.h"
#include "llvm/Support/MemoryBuffer.h"

using namespace llvm;
using namespace zgpu;

static constexpr char Help[] =
    "zgpu-exec FILE.ll...   compiles each module, runs it and compares the results\n"
    "\n"
    "  --chip NAME   for this chip, not the module's (zcc --list-chips)\n"
    "  -O0 to -O3    how much to optimise; 2 without it\n"
    "  --option N=V  set option N of the code generator\n"
    "  --switch S=V  set one of its switches, such as gra-stress-test=1\n"
    "  --all         for a chip of each generation, at all levels\n"
    "  --verify      check the machine code behind each pass\n"
    "  --interpret   print the results that the module's IR gives, and compile nothing\n"
    "  -v            print each instruction with the values that it writes\n"
    "\n"
    "The first comment of a file says what its buffers and inputs hold and what comes out:\n"
    "\n"
    "  ; groups 1 1 1\n"
    "  ; buffer 0 f32  1 2 3 4\n"
    "  ; result 1 f32  2 4 6 8\n"
    "\n"
    "With `?` for the values of a result, they are computed by interpreting the module.\n";

/// Prints result lines as they stand in a test.
static bool interpretFile(StringRef File) {
  auto Buffer = MemoryBuffer::getFile(File);
  if (!Buffer) {
    errs() << File << ": can't be read: " << Buffer.getError().message() << '\n';
    return false;
  }
  execution::TestCase Test = execution::readTestCase((*Buffer)->getBuffer());
  const std::string Problem =
      execution::computeResults((*Buffer)->getBuffer(), File, Test, /*IsAll=*/true);
  if (!Problem.empty()) {
    errs() << File << ": can't be interpreted: " << Problem << '\n';
    return false;
  }
  for (auto &[Place, Values] : Test.Results) {
    const bool IsFloat = any_of(Values, [](const execution::TestValue &V) { return V.IsFloat; });
    outs() << "; result " << Place << (IsFloat ? " f32 " : " i32 ");
    for (const execution::TestValue &Value : Values)
      outs() << ' ' << execution::printValue(Value);
    outs() << '\n';
  }
  return true;
}

static bool runFile(StringRef File, ArrayRef<execution::CompileRequest> Requests, bool IsVerbose) {
  auto Report = [&](const Twine &Text) {
    errs() << File << ": " << Text << '\n';
    return false;
  };
  auto Buffer = MemoryBuffer::getFile(File);
  if (!Buffer)
    return Report("can't be read: " + Buffer.getError().message());
  const StringRef Source = (*Buffer)->getBuffer();
  execution::TestCase Test = execution::readTestCase(Source);
  std::string Problem = execution::computeResults(Source, File, Test);
  if (!Problem.empty())
    return Report("has open results, but can't be interpreted: " + Problem);
  bool IsRight = true;
  for (const execution::CompileRequest &Request : Requests) {
    const std::string Where =
        Requests.size() == 1 ? "" : Request.Chip + " -O" + std::to_string(Request.OptLevel) + ": ";
    Problem.clear();
    const std::string Object = execution::compileForTest(Source, File, Request, Problem);
    if (Object.empty()) {
      IsRight = Report(Where + "doesn't compile: " + StringRef(Problem).rtrim());
      continue;
    }
    for (const std::string &Text :
         execution::runTest(Object, Test, IsVerbose ? &outs() : nullptr).Problems)
      IsRight = Report(Where + Text);
  }
  return IsRight;
}

int main(int NumWords, char **Words) {
  execution::CompileRequest Request;
  SmallVector<StringRef, 8> Files;
  bool IsVerbose = false, IsForAll = false, IsInterpreted = false;
  for (int I = 1; I < NumWords; ++I) {
    const StringRef Word = Words[I];
    if (Word == "--help" || Word == "-h") {
      outs() << Help;
      return 0;
    }
    if (Word == "--chip" && I + 1 < NumWords) {
      Request.Chip = Words[++I];
    } else if (Word == "--option" && I + 1 < NumWords) {
      auto [Number, Value] = StringRef(Words[++I]).split('=');
      uint32_t N, V;
      if (Number.getAsInteger(10, N) || Value.getAsInteger(0, V)) {
        errs() << "zgpu-exec: --option " << Words[I] << ": write two numbers, such as 35=1\n";
        return 2;
      }
      Request.Options[N] = V;
    } else if (Word == "--switch" && I + 1 < NumWords) {
      if (!execution::setSwitch(Words[++I])) {
        errs() << "zgpu-exec: --switch " << Words[I] << ": there is none, or it can't have this value\n";
        return 2;
      }
    } else if (Word == "--all") {
      IsForAll = true;
    } else if (Word == "--verify") {
      execution::verifyMachineCode();
    } else if (Word == "--interpret") {
      IsInterpreted = true;
    } else if (Word == "-v") {
      IsVerbose = true;
    } else if (Word.size() == 3 && Word.startswith("-O") && Word[2] >= '0' && Word[2] <= '3') {
      Request.OptLevel = Word[2] - '0';
    } else if (Word.startswith("-")) {
      errs() << "zgpu-exec: " << Word << " isn't known here; see --help\n";
      return 2;
    } else {
      Files.push_back(Word);
    }
  }
  if (Files.empty() || (!Request.Chip.empty() && !findChip(Request.Chip))) {
    errs() << "zgpu-exec: " << (Files.empty() ? "which files?" : "there is no chip " + Request.Chip)
           << " See --help\n";
    return 2;
  }
  SmallVector<execution::CompileRequest, 16> Requests = {Request};
  if (IsForAll) {
    Requests.clear();
    for (const char *Chip : {"p1100v1", "p240v1", "o100v1", "q100v1"})
      for (unsigned Level = 0; Level <= 3; ++Level)
        Requests.push_back({Chip, Level, Request.Options});
  }
  bool IsRight = true;
  for (StringRef File : Files)
    IsRight &= IsInterpreted ? interpretFile(File) : runFile(File, Requests, IsVerbose);
  return IsRight ? 0 : 1;
}
