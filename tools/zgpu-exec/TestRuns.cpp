//===- TestRuns.cpp - Which programs a folder has, and how each runs ------===//
//
// A test says in its comment how it runs, a line for each time:
//
//   // run --all --option EnableAliasRT=1
//
// Each line is a process of its own. Programs without such a line share one, eight at a time,
// because a new process takes longer than most shaders.
//
//===----------------------------------------------------------------------===//

#include "TestRuns.h"
#include "../executor/ShaderTest.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/Program.h"
#include "llvm/Support/raw_ostream.h"
#include <csignal>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <sys/wait.h>
#include <unistd.h>

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// What there is to run
//===----------------------------------------------------------------------===//

/// Where a stage stands in its program, by the last part of its file's name.
static int getPlace(StringRef Stage) {
  static constexpr StringLiteral InOrder[] = {"vert", "tesc", "tese", "geom",
                                              "task", "mesh", "frag"};
  const auto *At = find(InOrder, Stage);
  return At == std::end(InOrder) ? -1 : At - InOrder;
}

static Words findRayShaders(const std::string &First) {
  Words Files = {First};
  auto Lines = MemoryBuffer::getFile(First + ".test");
  if (!Lines)
    return Files;
  const execution::ShaderTest Test = execution::readShaderTest((*Lines)->getBuffer());
  for (auto *Table : {&Test.MissRecords, &Test.HitRecords, &Test.CallableRecords})
    for (const execution::ShaderTest::RayRecord &Record : *Table)
      for (const std::string &Shader : Record.Shaders) {
        const std::string File = (sys::path::parent_path(First) + "/" + Shader + ".spv").str();
        if (Shader != "-" && !is_contained(Files, File))
          Files.push_back(File);
      }
  return Files;
}

Expected<std::vector<Words>> findPrograms(StringRef Folder) {
  // By what the files' names have in common. GLSL and SPIR-V never meet in a program, and compute
  // shaders stand alone.
  std::map<std::string, std::map<int, std::string>> Stages;
  std::vector<Words> Programs;
  std::error_code Problem;
  std::set<sys::fs::UniqueID> Folders; // a link can lead back
  sys::fs::UniqueID Id;
  if (!sys::fs::getUniqueID(Folder, Id))
    Folders.insert(Id);
  for (sys::fs::recursive_directory_iterator At(Folder, Problem), End; At != End && !Problem;
       At.increment(Problem)) {
    if (sys::fs::is_directory(At->path())) {
      if (sys::fs::getUniqueID(At->path(), Id) || !Folders.insert(Id).second)
        At.no_push();
      continue;
    }
    StringRef Name = At->path();
    const StringRef Kind = Name.consume_back(".spv") ? ".spv" : "";
    const auto [Stem, Stage] = Name.rsplit('.');
    if (Stage == "comp")
      Programs.push_back({At->path()});
    else if (const int Place = getPlace(Stage); Place >= 0)
      Stages[(Stem + Kind).str()][Place] = At->path();
    else if (Stage == "rgen" && !Kind.empty())
      Programs.push_back(findRayShaders(At->path()));
    else if (Stage == "ll")
      Programs.push_back({At->path()});
  }
  if (Problem)
    return createStringError(Problem, "%s can't be read whole: %s", Folder.str().c_str(),
                             Problem.message().c_str());
  for (auto &[Stem, Files] : Stages) {
    Words &Program = Programs.emplace_back();
    for (auto &[Place, File] : Files)
      Program.push_back(File);
  }
  llvm::sort(Programs);
  return Programs;
}

std::vector<Words> readRunLines(const Words &Files) {
  std::vector<Words> Runs;
  for (const std::string &File : Files) {
    auto Lines = MemoryBuffer::getFile(File + ".test");
    const bool IsBeside = bool(Lines); // only lines of the test, with or without slashes
    if (!Lines && !StringRef(File).endswith(".spv"))
      Lines = MemoryBuffer::getFile(File);
    if (!Lines)
      continue;
    StringRef Text = (*Lines)->getBuffer();
    while (!Text.empty()) {
      StringRef Line;
      std::tie(Line, Text) = Text.split('\n');
      Line = Line.trim();
      if (Line.empty() || Line.startswith("#"))
        continue;
      if (!Line.consume_front("//") && !Line.consume_front(";") && !IsBeside)
        break; // the comment is over
      SmallVector<StringRef, 8> Parts;
      SplitString(Line, Parts, " \t");
      if (!Parts.empty() && Parts[0] == "run" && (Parts.size() == 1 || Parts[1].startswith("-")))
        Runs.push_back({Parts.begin() + 1, Parts.end()});
    }
  }
  return Runs;
}

std::string printCall(const Words &Options, const Words &Files) {
  std::string Call;
  raw_string_ostream OS(Call);
  OS << "zgpu-exec";
  for (const Words *Part : {&Options, &Files})
    for (const std::string &Word : *Part)
      sys::printArg(OS << ' ', Word, /*Quote=*/false);
  return OS.str();
}

//===----------------------------------------------------------------------===//
// Several at a time
//===----------------------------------------------------------------------===//

namespace {

/// The programs of a process that ended badly. Each runs once more by itself, to find out which of
/// them it was.
struct Suspects {
  TestRun Run;
  int Status;
  std::string Messages;
  size_t NumLeft;
  bool IsFound = false;
};

struct Task {
  TestRun Run;
  std::shared_ptr<Suspects> Among; ///< null: it runs for the first time
};

struct Child {
  Task Started;
  std::FILE *Output, *Messages;
};

class Processes {
public:
  explicit Processes(function_ref<bool(const TestRun &)> Work) : Work(Work) {}

  bool run(std::vector<TestRun> Runs, unsigned Most);

private:
  void start(Task New);
  void finish(const Task &Done, int Status, StringRef Output, StringRef Messages);
  void noteAlone(Suspects &Among, bool IsWrong);
  void reportWrong(const TestRun &Run, int Status, StringRef Messages);

  function_ref<bool(const TestRun &)> Work;
  std::vector<Task> Tasks; ///< the next one is the last
  std::map<pid_t, Child> Children;
  unsigned NumRuns = 0, NumWrong = 0;
};

} // namespace

void Processes::start(Task New) {
  outs().flush(); // or the child would print it again
  std::FILE *Output = std::tmpfile(), *Messages = std::tmpfile();
  const pid_t Id = Output && Messages ? fork() : -1;
  if (Id < 0)
    report_fatal_error("no process can be started");
  if (Id) {
    Children.emplace(Id, Child{std::move(New), Output, Messages});
    return;
  }
  dup2(fileno(Output), STDOUT_FILENO);
  dup2(fileno(Messages), STDERR_FILENO);
  const bool IsRight = Work(New.Run);
  outs().flush();
  std::exit(!IsRight);
}

static std::string readAll(std::FILE *File) {
  std::string Text;
  char Part[4096];
  std::rewind(File);
  while (const size_t Size = std::fread(Part, 1, sizeof Part, File))
    Text.append(Part, Size);
  std::fclose(File);
  return Text;
}

void Processes::reportWrong(const TestRun &Run, int Status, StringRef Messages) {
  ++NumWrong;
  Words Files;
  for (const Words &Program : Run.Programs)
    append_range(Files, Program);
  errs() << "wrong: " << printCall(Run.Options, Files) << '\n';
  if (Run.Programs.size() > 1)
    errs() << "each of these programs is right in a process of its own\n";
  if (WIFSIGNALED(Status))
    errs() << "it ends by signal " << WTERMSIG(Status) << ": " << strsignal(WTERMSIG(Status))
           << '\n';
  errs() << Messages;
}

/// One of them has run by itself. When none of them is wrong, only all together are.
void Processes::noteAlone(Suspects &Among, bool IsWrong) {
  Among.IsFound |= IsWrong;
  const bool HadTooLittleTime = WIFSIGNALED(Among.Status) && WTERMSIG(Among.Status) == SIGXCPU;
  if (!--Among.NumLeft && !Among.IsFound && !HadTooLittleTime)
    reportWrong(Among.Run, Among.Status, Among.Messages);
}

void Processes::finish(const Task &Done, int Status, StringRef Output, StringRef Messages) {
  const TestRun &Run = Done.Run;
  if (Status && Run.Programs.size() > 1) {
    const auto Among =
        std::make_shared<Suspects>(Suspects{Run, Status, Messages.str(), Run.Programs.size()});
    for (const Words &Program : Run.Programs)
      Tasks.push_back({{Run.Options, {Program}}, Among});
    return;
  }
  NumRuns += Run.Programs.size();
  if (Status)
    reportWrong(Run, Status, Messages);
  outs() << Output;
  outs().flush();
  if (Done.Among)
    noteAlone(*Done.Among, Status != 0);
}

bool Processes::run(std::vector<TestRun> Runs, unsigned Most) {
  for (TestRun &Run : reverse(Runs))
    Tasks.push_back({std::move(Run), nullptr});
  while (!Tasks.empty() || !Children.empty()) {
    if (!Tasks.empty() && Children.size() < Most) {
      Task Next = std::move(Tasks.back());
      Tasks.pop_back();
      start(std::move(Next));
      continue;
    }
    int Status;
    const auto At = Children.find(wait(&Status));
    if (At == Children.end())
      continue;
    const Child Done = std::move(At->second);
    Children.erase(At);
    finish(Done.Started, Status, readAll(Done.Output), readAll(Done.Messages));
  }
  outs() << NumRuns << " runs, " << NumWrong << " wrong\n";
  return !NumWrong;
}

bool runAll(std::vector<TestRun> Runs, unsigned NumProcesses,
            function_ref<bool(const TestRun &)> Run) {
  return Processes(Run).run(std::move(Runs), NumProcesses);
}

} // namespace zgpu
