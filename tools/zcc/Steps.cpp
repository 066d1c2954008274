/*
 * Points the process's error output at an unnamed file while the compiler works, cuts the captured
 * text at its title lines into one text per stage and step, and writes these as files. A caller
 * runs open once, puts each compile between begin or beginRequest and end, and calls write last.
 * The texts gather in Steps meanwhile, and Stage carries the current stage from one title to the
 * next. The redirection and beginRequest's change of folder hold for the whole process, not just
 * for the compiler.
 */
#include "Steps.h"
#include "Foundation/ShaderStages.h"
#include "Results.h"
#include "Sources.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/raw_ostream.h"
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

using namespace llvm;

namespace zgpu {

/// Where the compiler stands while it works, as it also writes files that nobody wants.
static constexpr StringLiteral WorkFolder = "steps.tmp";

bool StepRecorder::open() {
  const std::string Work = Folder + "/" + WorkFolder.str();
  std::error_code Problem = sys::fs::create_directories(Work);
  if (!Problem) {
    WorkDirectory = ::open(Work.c_str(), O_RDONLY | O_DIRECTORY);
    Problem = WorkDirectory < 0 ? std::error_code(errno, std::generic_category()) : Problem;
  }
  if (Problem) {
    printError(Folder, 0, "can't make the folder: " + Problem.message());
    return false;
  }
  // Sets two switches of LLVM as if they stood on the command line; for a flag the empty value
  // means true. They stay on for the rest of the process.
  for (StringRef Switch : {"print-isel-input", "print-after-isel"})
    cl::getRegisteredOptions()[Switch]->addOccurrence(0, Switch, "");
  return true;
}

StepRecorder::~StepRecorder() {
  // Without a successful open there is nothing to remove, and with an empty Folder the path below
  // would be a steps.tmp in the current folder.
  if (WorkDirectory < 0)
    return;
  close(WorkDirectory);
  std::error_code Problem;
  std::filesystem::remove_all(std::filesystem::path(Folder) / WorkFolder.str(), Problem);
}

static std::string getNameOfStage(uint32_t Stage) {
  const ShaderStageRow *Row = findShaderStage(&ShaderStageRow::Stage, Stage);
  return Row ? StringRef(Row->Name).lower() : "";
}

void StepRecorder::begin() {
  // A file without a name, which nobody has to remove.
  FILE *File = std::tmpfile();
  // ErrorOutput stays -1 here, so messages go straight out and end finds no report to sort.
  if (!File)
    return;
  // The duplicate keeps the file alive when fclose closes the stream's own descriptor.
  Report = dup(fileno(File));
  std::fclose(File);
  ErrorOutput = dup(STDERR_FILENO);
  dup2(Report, STDERR_FILENO);
}

void StepRecorder::beginRequest(uint32_t ForStage) {
  Stage = getNameOfStage(ForStage);
  Directory = ::open(".", O_RDONLY | O_DIRECTORY);
  // Going on in the wrong folder would cost the user's files, as end deletes what it finds in the
  // current one.
  if (fchdir(WorkDirectory))
    report_fatal_error("the folder for the steps has gone");
  begin();
}

void StepRecorder::end() {
  if (ErrorOutput >= 0) {
    // Comes before the text that sortOut leaves is printed, which would otherwise land in the
    // report again.
    dup2(ErrorOutput, STDERR_FILENO);
    close(std::exchange(ErrorOutput, -1));
    lseek(Report, 0, SEEK_SET);
    if (auto Text = MemoryBuffer::getOpenFile(Report, "report", /*FileSize=*/-1))
      errs() << sortOut((*Text)->getBuffer());
    close(std::exchange(Report, -1));
  }
  // Without beginRequest the process never changed its folder. The loop below must not run then,
  // since it would empty the folder of the command.
  if (Directory < 0)
    return;
  std::error_code Problem;
  for (const auto &File : std::filesystem::directory_iterator(".", Problem)) {
    if (File.path().extension() == ".ast")
      if (auto Tree = MemoryBuffer::getFile(File.path().string()))
        Steps[Stage]["1-tree.txt"] = (*Tree)->getBuffer().str();
    std::filesystem::remove_all(File.path(), Problem);
  }
  if (fchdir(Directory))
    report_fatal_error("can't go back to the folder of the command");
  close(std::exchange(Directory, -1));
}

std::string StepRecorder::sortOut(StringRef Text) {
  constexpr StringLiteral NoStep = "", Unwanted = "-";
  StringRef Step = NoStep;
  std::string Rest;
  // All stages are linked before the last of them gets its code first. A function that comes again
  // belongs to the next one.
  std::vector<std::string> Linked;
  StringSet<> Functions;
  // It stands behind a module, which other tools can only read when it is a comment.
  bool IsSymbolList = false;
  while (!Text.empty()) {
    StringRef Line;
    std::tie(Line, Text) = Text.split('\n');
    StringRef Title = Line;
    if (Title.startswith("============ ") || Title.startswith("# After ") ||
        Title.startswith("*** "))
      IsSymbolList = false;
    // The first line of a text can stand right behind its title: "============ OPT BC
    // ============; x" gives the step 3-optimised.ll and the line "; x". A title such as "Vertex
    // Shader" sets Stage to "vertex" but matches no case, so what follows is dropped until the
    // next title.
    if (Title.consume_front("============ ")) {
      const size_t End = Title.find(" ============");
      Line = End == StringRef::npos ? "" : Title.substr(End).ltrim(" =");
      Title = Title.take_front(End);
      if (Title.consume_back(" Shader"))
        Stage = Title.lower();
      if (Title == "Pre BE Codegen")
        Linked.push_back(Stage);
      Step = StringSwitch<StringRef>(Title)
                 .Case("PRE BC", "2-frontend.ll")
                 .Case("OPT BC", "3-optimised.ll")
                 .Case("Pre BE Codegen", "4-linked.ll")
                 .Default(Unwanted);
    } else if (Title.consume_front("# After ")) {
      Step = StringSwitch<StringRef>(Title)
                 .Case("Instruction Selection:", "6-selected.mir")
                 .Case("Two Address Instruction:", "7-scheduled.mir")
                 .Case("PrologEpilogCodeInserter:", "8-allocated.mir")
                 .Default(Unwanted);
      continue;
    } else if (Title == "*** Final LLVM Code input to ISel ***") {
      Step = "5-backend.ll";
      StringRef Function = Text.substr(Text.find("define ")).split('@').second;
      Function = Function.take_until([](char C) { return C == '('; });
      // The first function, or one seen before, starts another stage, taken from the end of
      // Linked. A binning variant lets the stage before it go first: vertex, vertex binning,
      // fragment are taken as fragment, vertex, vertex binning.
      if (!Linked.empty() && (Functions.empty() || Functions.count(Function))) {
        auto Next = std::prev(Linked.end());
        if (StringRef(*Next).endswith(" binning") && Next != Linked.begin() &&
            StringRef(*Next).startswith(*std::prev(Next)))
          --Next;
        Stage = *Next;
        Linked.erase(Next);
        Functions.clear();
      }
      Functions.insert(Function);
      continue;
    }
    if (Line == "glslSymbols:")
      IsSymbolList = true;
    if (Step == NoStep)
      Rest += Line.empty() ? "" : (Line + "\n").str();
    else if (Step != Unwanted)
      Steps[Stage][Step.str()] += ((IsSymbolList ? "; " : "") + Line + "\n").str();
    // Machine code and functions say where they end; modules go on to the next title.
    if (Line.startswith("# End machine code") || (Line == "}" && Step == "5-backend.ll"))
      Step = NoStep;
  }
  return Rest;
}

bool StepRecorder::write(const std::map<uint32_t, std::string> &Objects) {
  const std::filesystem::path To(Folder);
  const bool HasSeveral = Steps.size() > 1;
  auto GetName = [&](const std::string &OfStage, const std::string &Step) {
    std::string Prefix = HasSeveral && !OfStage.empty() ? OfStage + "-" : "";
    std::replace(Prefix.begin(), Prefix.end(), ' ', '-');
    return (To / (Prefix + Step)).string();
  };
  for (const auto &[OfStage, Texts] : Steps)
    for (const auto &[Step, Text] : Texts) {
      std::error_code Problem;
      raw_fd_ostream File(GetName(OfStage, Step), Problem);
      if (!Problem) {
        File << StringRef(Text).ltrim('\n');
        // Buffered text may fail only when it is flushed, so the file is closed before its error
        // is read. An error left set would make the stream's destructor end the program.
        File.close();
        Problem = File.error();
        File.clear_error();
      }
      if (Problem) {
        printError(GetName(OfStage, Step), 0, "can't write it: " + Problem.message());
        return false;
      }
    }
  return all_of(Objects, [&](const auto &Object) {
    return writeResult(Folder, Object.second,
                       GetName(getNameOfStage(Object.first), "9-program.asm"));
  });
}

} // namespace zgpu
