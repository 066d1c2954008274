/*
 * Turns the words of the command line into jobs, options and an action, and prints the texts and
 * lists that need no job. The words are read once, from left to right, and that order decides
 * which shaders make one program and which files an `-o` belongs to. Only then do the checks look
 * at the whole, because an option may stand behind the files that it concerns. Tables that macros
 * make from the .def files say which options there are; the parser, its messages and the printed
 * list read them. The first mistake ends the parse and comes back as an error with its text.
 */
#include "CommandLine.h"
#include "Backend/CodeGen/LlcOptions.h"
#include "Foundation/TargetTriple.h"
#include "Programs.h"
#include "RayPrograms.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"
#include <set>

using namespace llvm;

namespace zgpu {

// A raw string: line breaks and blanks are printed as they stand here, so the columns have to be
// aligned by hand.
void printHelp(raw_ostream &OS) {
  OS << R"(zcc compiles shaders to programs of the GPU.

    zcc FILE                    print the program, to be read
    zcc FILE -o NAME.asm        write it as assembly source
    zcc FILE -o NAME.zgo        write the shader object (any other name does, too)
    zcc FILE --records          print what a driver learns about the program
    zcc FILE FILE --compare     print what differs between two programs

A FILE is a GLSL ES shader (.vert .tesc .tese .geom .frag .comp), SPIR-V (.spv .rgen.spv ...),
LLVM IR (.ll .bc), assembly (.asm) or a shader object (.zgo). Shaders that follow one another make
one program, until an -o or a stage that is there already; then -o writes its binary.

    --chip NAME                 compile for this chip of --list-chips; else the module's, or q100v1
    -O0 -O1 -O2 -O3             how much to optimise; -O2 is usual
    --entry NAME                compile this entry point of a SPIR-V module
    --locality                  tell how textures and buffers are read, and what would be better
    --option NAME=VALUE         set an option of the driver, or for IR of the code generator
    --list-options              print all of them
    --steps FOLDER              write there what the shader is behind each step
    --log FILE                  write what the compiler was asked for, with the shaders
    --replay FILE               compile as this log says: the shaders that follow, or else its own
    --version, --help           print which compiler this is, or this text

Exit code: 0 all is done, 1 a file is wrong, 2 the command line is wrong.
)";
}

// The top byte of an id is its family: 0x51010000 >> 24 is 0x51.
static StringRef getFamilyName(uint32_t ChipId) {
  switch (ChipFamily(ChipId >> 24)) {
  case ChipFamily::Kite:
    return "Kite";
  case ChipFamily::Loon:
    return "Loon";
  case ChipFamily::Merlin:
    return "Merlin";
  case ChipFamily::Nightjar:
    return "Nightjar";
  case ChipFamily::Oriole:
    return "Oriole";
  case ChipFamily::Quail:
    return "Quail";
  }
  // Reached by an id whose top byte is none of the families. The switch has no default, so that a
  // compiler can warn when a new family has no case.
  return "";
}

// The widths of the columns are those of the heading: 9, 10, and 12 for an id, which is "0x",
// eight digits and two blanks. left_justify only pads, so a longer name would shift its row.
void listChips(raw_ostream &OS) {
  OS << "name     family    id          fibers per wave\n";
  for (const GpuCapabilities &Chip : getAllChips())
    OS << left_justify(formatChipName(Chip.getChipId(), /*Pointers64=*/false), 9)
       << left_justify(getFamilyName(Chip.getChipId()), 10) << format("0x%08X  ", Chip.getChipId())
       << Chip.getValue(ChipValue::FibersPerWave) << '\n';
}

// The text is copied into the error, so Text may be built from temporaries. It isn't a format: a %
// that the user typed stays one. The error code carries no meaning; only the text does.
static Error makeError(const Twine &Text) {
  return createStringError(inconvertibleErrorCode(), Text);
}

//===----------------------------------------------------------------------===//
// Options of the code generator
//===----------------------------------------------------------------------===//

namespace {

// listOptions uses the values as indices of its names, so a new kind needs a name at the same
// place, and Pointer has to stay behind those that have one.
enum class OptionKind { Flag, Number, Text, Pointer };
// A type without a specialisation below counts as a pointer, and a text can't set such an option.
// A new type that users may set needs its own line here and a way through parseValue.
template <typename T> constexpr OptionKind KindOf = OptionKind::Pointer;
template <> constexpr OptionKind KindOf<bool> = OptionKind::Flag;
template <> constexpr OptionKind KindOf<unsigned> = OptionKind::Number;
template <> constexpr OptionKind KindOf<std::string> = OptionKind::Text;

// What --option may name for the code generator: Number is what goes into the parsed option, while
// Name serves the search, the messages and the list.
struct OptionRow {
  uint32_t Number;
  OptionKind Kind;
  const char *Name;
};

} // namespace

// A search takes the first row that fits, so the direct options win over those of the second
// table.
static constexpr OptionRow OptionRows[] = {
#define OPTION(Number, Type, Name, Default) {Number, KindOf<Type>, #Name},
#include "zcc/DirectOptions.def"
#include "zcc/LlcOptions.def"
};

// Takes the name of an option or its decimal number, as --list-options shows both. For a name
// Number stays 0, so the search relies on no row having that number.
static const OptionRow *findOption(StringRef Name) {
  uint32_t Number = 0;
  Name.getAsInteger(10, Number);
  const OptionRow *Row = find_if(
      OptionRows, [&](const OptionRow &Row) { return Row.Number == Number || Row.Name == Name; });
  // The end is tested first, since there is no row to read there. Options of pointers look like
  // unknown ones to the caller; parseOption has a message of its own for them.
  return Row == std::end(OptionRows) || Row->Kind == OptionKind::Pointer ? nullptr : Row;
}

/// Text is the whole, for the message.
static Expected<CodeGenOption> parseValue(const OptionRow &Row, StringRef Value, StringRef Text) {
  // The text of the value is kept for every kind; the number stays 0 until the next step reads it,
  // and for a text it remains 0.
  CodeGenOption Option = {Row.Number, Row.Kind == OptionKind::Text, 0, Value.str()};
  // getAsInteger returns true when it fails, which includes an empty value and one that is too
  // large. Base 0 lets the prefix decide: 0x10 is 16, and 010 is 8. A text skips all this, so
  // digits are fine as its value.
  if (!Option.IsText &&
      (Value.getAsInteger(0, Option.Value) || (Row.Kind == OptionKind::Flag && Option.Value > 1)))
    return makeError("--option " + Text + ": " + Row.Name + " takes " +
                     (Row.Kind == OptionKind::Flag ? "0 or 1" : "a number"));
  return Option;
}

//===----------------------------------------------------------------------===//
// Options of the driver
//===----------------------------------------------------------------------===//

namespace {

// Kind is the word of the table, not an OptionKind: parseOption compares it with "Flag" and
// "Number", and takes the value of any other kind without a check.
struct DriverOptionRow {
  StringRef Name, Kind, Help;
  bool IsForPeople; ///< neither an address nor a value that only a driver has
};

} // namespace

/// Those that a text can set.
static std::vector<DriverOptionRow> getDriverOptions() {
  std::vector<DriverOptionRow> Rows;
// An option whose default is empty gets no row, so --option doesn't know it as one for shaders.
// One of the section Fixed gets a row but isn't listed: it can still be set, and be suggested for
// a misspelt name.
#define OPTION(Tag, Name, Kind, Scope, Type, Handling, Section, Log, Default, Help)                \
  if (*Default)                                                                                    \
    Rows.push_back({#Name, #Kind, Help, StringRef(#Section) != "Fixed"});
#include "zcc/Options.def"
// Whatever isn't a flag is called a number here, and parseOption then insists on one.
#define DIRECT_OPTION(Tag, Number, Type, Name, Help)                                               \
  Rows.push_back({#Name, KindOf<Type> == OptionKind::Flag ? "Flag" : "Number", Help, true});
#include "zcc/DirectOptions.def"
  return Rows;
}

/// Options that a driver may set, though they change nothing yet.
static bool isUnread(StringRef Name) {
  // This only adds a note to the list; parseOption accepts these options like the others.
  static constexpr StringLiteral Names[] = {
#define UNREAD_OPTION(Name) #Name,
#include "UnreadOptions.def"
  };
  return is_contained(Names, Name);
}

// The first list has the options that go to CommandLine::DriverOptions, the second those for
// CommandLine::Options. The number at the end of a row in the second can stand in place of the
// name.
void listOptions(raw_ostream &OS) {
  OS << "For shaders:\n\n";
  for (const DriverOptionRow &Row : getDriverOptions())
    if (Row.IsForPeople)
      OS << "  " << left_justify(Row.Name, 42) << ' ' << left_justify(Row.Kind.lower(), 10) << ' '
         << Row.Help << (isUnread(Row.Name) ? " (does nothing yet)" : "") << '\n';
  OS << "\nFor IR:\n\n";
  // In the order of OptionKind. Pointer has no entry, so the loop must skip those rows before it
  // looks up a name.
  constexpr const char *KindNames[] = {"flag", "number", "text"};
  // Rows left out for their name can still be set with --option, by name or number; only pointers
  // can't.
  for (const OptionRow &Row : OptionRows)
    if (Row.Kind != OptionKind::Pointer &&
        !StringRef(Row.Name).startswith("LlcOption")) // nobody reads these
      OS << "  " << left_justify(Row.Name, 42) << ' ' << left_justify(KindNames[int(Row.Kind)], 10)
         << ' ' << Row.Number << '\n';
}

//===----------------------------------------------------------------------===//
// The command line
//===----------------------------------------------------------------------===//

/// The one of Names that was probably meant, as the end of a sentence; or nothing.
static std::string suggest(StringRef Word, ArrayRef<std::string> Names) {
  // Short words may differ less, or they would resemble anything: one letter allows no change, two
  // or three allow one, and longer words two. So `--chp` leads to `--chip`, which is one letter
  // away.
  const unsigned MaxDistance = std::min<unsigned>(2, Word.size() / 2);
  const std::string *Best = nullptr;
  unsigned BestDistance = MaxDistance + 1;
  for (const std::string &Name : Names) {
    // Beyond the limit this returns MaxDistance + 1, which is never below BestDistance. A limit of
    // 0 means none to edit_distance, but then only a distance of 0 passes the test below. Of
    // equally near names the first one stays.
    unsigned Distance = Word.edit_distance(Name, /*AllowReplacements=*/true, MaxDistance);
    if (Distance < BestDistance) {
      Best = &Name;
      BestDistance = Distance;
    }
  }
  return Best ? "; did you mean " + *Best + "?" : "";
}

// The pointer is to a chip of the library's own list, and is never null on success.
static Expected<const GpuCapabilities *> parseChip(StringRef Name) {
  if (const GpuCapabilities *Chip = findChip(Name))
    return Chip;
  std::vector<std::string> Names;
  uint32_t ChipId = 0;
  Name.getAsInteger(0, ChipId); // programs and --list-chips show the ids, too
  std::string Suggestion;
  // An id that findChip didn't take is still refused, but the message then tells the name that
  // belongs to it. This goes before any guess by spelling.
  for (const GpuCapabilities &Chip : getAllChips()) {
    Names.push_back(formatChipName(Chip.getChipId(), /*Pointers64=*/false));
    if (Chip.getChipId() == ChipId)
      Suggestion = "; did you mean " + Names.back() + "?";
  }
  // edit_distance tells capitals from small letters, so the word is lowered before it is compared.
  if (Suggestion.empty())
    Suggestion = suggest(Name.lower(), Names);
  return makeError("there is no chip " + Name +
                   (Suggestion.empty() ? "; --list-chips prints their names" : Suggestion));
}

/// Some names mean an option of the driver and one of the code generator.
Error parseOption(StringRef Text, CommandLine &Result) {
  // Splits at the first '=', so a value may contain more of them: `A=B=C` sets A to `B=C`. Without
  // any, Name is the whole text, which the comparison of sizes detects. `A=` passes here with an
  // empty value, which numbers and flags refuse later.
  const auto [Name, Value] = Text.split('=');
  if (Name.empty() || Name.size() == Text.size())
    return makeError("--option " + Text +
                     ": write a name and a value, such as --option OptLevel=1");
  const OptionRow *Row = findOption(Name);
  // Names begins with the driver's options in the order of DriverRows, because the index of a name
  // is used for its row further down. More names are added only on the way to an error.
  std::vector<std::string> Names;
  const std::vector<DriverOptionRow> DriverRows = getDriverOptions();
  for (const DriverOptionRow &Row : DriverRows)
    Names.push_back(Row.Name.str());
  const bool IsForShaders = is_contained(Names, Name);
  if (!Row && !IsForShaders) {
    // Nobody knows the name. The remaining options join the candidates for a suggestion, unless
    // the name is exactly that of a pointer, which exists but can't be written as text.
    for (const OptionRow &Other : OptionRows) {
      if (Other.Kind != OptionKind::Pointer)
        Names.push_back(Other.Name);
      else if (Name == Other.Name)
        return makeError("--option " + Text + ": only a driver can set " + Name);
    }
    const std::string Suggestion = suggest(Name, Names);
    return makeError("--option " + Text + ": there is no option " + Name +
                     (Suggestion.empty() ? "; zcc --list-options prints them" : Suggestion));
  }
  if (Row) {
    Expected<CodeGenOption> Option = parseValue(*Row, Value, Text);
    // A value that the code generator can't take is an error only if the name means nothing to the
    // driver. For a flag that both have, `true` is no number here, yet the driver's side accepts
    // it; then only that side gets the option.
    if (!Option && !IsForShaders)
      return Option.takeError();
    if (Option)
      Result.Options.push_back(std::move(*Option));
    else
      consumeError(Option.takeError());
  }
  if (!IsForShaders)
    return Error::success();
  // Options that only the code generator has never get here, so their texts may contain blanks.
  if (Value.find_first_of(" \t\r\n") != StringRef::npos)
    return makeError("--option " + Text + ": a value has no blanks; write {space}");
  const DriverOptionRow &Driver = DriverRows[find(Names, Name) - Names.begin()];
  // Number only serves the check: the driver gets the value as it was written.
  int64_t Number;
  const bool IsFlag = Driver.Kind == "Flag";
  const bool IsWord =
      IsFlag && (Value.equals_insensitive("true") || Value.equals_insensitive("false"));
  if ((IsFlag || Driver.Kind == "Number") && !IsWord && Value.getAsInteger(0, Number))
    return makeError("--option " + Text + ": " + Name + " takes " +
                     (IsFlag ? "0 or 1" : "a number"));
  Result.DriverOptions.push_back({Name.str(), Value.str()});
  return Error::success();
}

/// A shader joins the program in front of it when that has no such stage yet. Compute shaders stand
/// alone.
static bool joinsProgram(const std::string &File, const CommandLine &Command) {
  // The order of the tests matters: without a job there is no back(). While words are read, each
  // job has at least one input, so front() exists; the job without inputs for --replay is made
  // only after the loop.
  if (Command.Jobs.empty() || Command.Jobs.back().IsComplete || !isShaderFile(File) ||
      !isShaderFile(Command.Jobs.back().Inputs.front()))
    return false;
  const bool IsRay = isRayShaderFile(File); // a ray pipeline has any number of each kind
  if (IsRay || isRayShaderFile(Command.Jobs.back().Inputs.front()))
    return IsRay && isRayShaderFile(Command.Jobs.back().Inputs.front());
  // Uses the --entry read so far, so one that stands behind the file has no influence on this
  // choice. With `a.vert a.frag b.vert`, a.frag joins a.vert, and b.vert begins a second program
  // because the first has a vertex stage.
  const uint32_t Stage = getShaderStage(File, Command.EntryPoint);
  return Stage != ShaderStage::None && Stage != ShaderStage::Compute &&
         none_of(Command.Jobs.back().Inputs, [&](const std::string &Other) {
           const uint32_t OtherStage = getShaderStage(Other, Command.EntryPoint);
           return OtherStage == Stage || OtherStage == ShaderStage::Compute;
         });
}

/// Each -o belongs to the files in front of it, or to the next ones when it comes first.
static Error assignOutput(CommandLine &Result, std::string &Early, StringRef Output) {
  // Marking the job complete makes the next shader begin a new one, even if its stage is still
  // free. An output that came first doesn't do so: in `-o x a.vert a.frag` both shaders belong to
  // x.
  if (!Result.Jobs.empty() && Result.Jobs.back().Output.empty()) {
    Result.Jobs.back().Output = Output.str();
    Result.Jobs.back().IsComplete = true;
  } else if (Early.empty())
    Early = Output.str();
  else
    return makeError("-o " + Output + ": there is no file for it");
  return Error::success();
}

/// No result may replace a file that is read, or another result.
static Error checkOutputs(const CommandLine &Command) {
  // Names and file ids complement each other: an id also recognises a source by another path or a
  // link, while a name works for a file that can't be looked up.
  StringSet<> SourceNames, Results;
  std::set<sys::fs::UniqueID> Sources;
  const auto addSource = [&](const std::string &Input) {
    SourceNames.insert(Input);
    if (sys::fs::UniqueID File; !sys::fs::getUniqueID(Input, File))
      Sources.insert(File);
  };
  const auto check = [&](const Twine &Option, const std::string &Output) -> Error {
    // No output, standard output and /dev/null replace nothing, so they may also occur more than
    // once.
    if (Output.empty() || Output == "-" || Output == "/dev/null")
      return Error::success();
    sys::fs::UniqueID File;
    if (SourceNames.count(Output) || (!sys::fs::getUniqueID(Output, File) && Sources.count(File)))
      return makeError(Option + Output + " would overwrite a source file");
    if (!Results.insert(Output).second)
      return makeError(Option + Output + " stands there twice");
    return Error::success();
  };
  // All sources are collected before the first output is checked, since an output may also hit an
  // input of a later job.
  for (const Job &Current : Command.Jobs)
    for (const std::string &Input : Current.Inputs)
      addSource(Input);
  if (!Command.ReplayFile.empty())
    addSource(Command.ReplayFile);
  for (const Job &Current : Command.Jobs)
    if (Error E = check("-o ", Current.Output))
      return E;
  // Comes last, when Results has the outputs of all jobs, so a log can't have the name of one of
  // them either.
  return check("--log ", Command.LogFile);
}

/// Logs are about the requests for shaders.
static Error checkLogs(const CommandLine &Command) {
  if (Command.LogFile.empty() && Command.ReplayFile.empty())
    return Error::success();
  if (!Command.LogFile.empty() && !Command.ReplayFile.empty())
    return makeError("--log and --replay don't go together");
  // Just one of the two files is set from here on, so its name tells which option to blame.
  const std::string Option =
      Command.LogFile.empty() ? "--replay " + Command.ReplayFile : "--log " + Command.LogFile;
  if (Command.Action != CommandLine::Compile)
    return makeError(Option + ": --records and --compare read no log and write none; write the "
                              "program with -o NAME.zgo, and look at that");
  // A replay that names no shaders has a job without inputs, and passes.
  for (const Job &Current : Command.Jobs)
    for (const std::string &Input : Current.Inputs)
      if (!isShaderFile(Input) && !isRayShaderFile(Input))
        return makeError(Option + ": " + Input + " isn't a shader");
  return Error::success();
}

// An empty name means that no entry point was chosen, and fits all files. The ending alone
// decides, so `.rgen.spv` counts as SPIR-V, too.
Error checkEntryPoint(StringRef Name, ArrayRef<std::string> Files) {
  for (const std::string &File : Files)
    if (!Name.empty() && !StringRef(File).endswith(".spv"))
      return makeError("--entry " + Name + ": only SPIR-V has entry points to choose from, not " +
                       File);
  return Error::success();
}

/// Steps are those of one program.
static Error checkSteps(const CommandLine &Command) {
  if (Command.StepsFolder.empty())
    return Error::success();
  const std::string Option = "--steps " + Command.StepsFolder;
  // Refusing --replay here also guarantees an input for front() below, as only a replay has a job
  // without one.
  if (Command.Jobs.size() != 1 || Command.Action != CommandLine::Compile ||
      !Command.ReplayFile.empty())
    return makeError(Option + ": it is for the compile of one program");
  // The first input speaks for the whole job: only shaders are joined, and ray shaders only with
  // ray shaders.
  const StringRef Input = Command.Jobs.front().Inputs.front();
  if (isRayShaderFile(Input.str()))
    return makeError(Option + ": ray shaders are compiled without steps");
  if (!isShaderFile(Input) && !Input.endswith(".ll") && !Input.endswith(".bc"))
    return makeError(Option + ": " + Input + " is neither a shader nor LLVM IR");
  return Error::success();
}

/// Some actions only print.
static Error checkAction(const CommandLine &Command) {
  // Holds for every action, so it stands in front of the return for Compile. The job of a replay
  // may have no inputs, hence the test before front().
  for (const Job &Current : Command.Jobs)
    if (!Current.Output.empty() && !Current.Inputs.empty() &&
        isRayShaderFile(Current.Inputs.front()))
      return makeError("-o " + Current.Output +
                       ": a ray pipeline has several objects, and they are only printed");
  if (Command.Action == CommandLine::Compile)
    return Error::success();
  for (const Job &Current : Command.Jobs)
    if (!Current.Output.empty())
      return makeError("-o " + Current.Output + ": --records and --compare write no file");
  // Programs are counted, not files: `a.vert a.frag --compare` is one program, and `a.vert b.vert
  // --compare` two.
  if (Command.Action == CommandLine::Compare && Command.Jobs.size() != 2)
    return makeError(
        "--compare needs two programs, and here " +
        (Command.Jobs.size() == 1 ? Twine("is one") : "are " + Twine(Command.Jobs.size())));
  // front() needs no test here: checkLogs has already refused --replay for the actions that get
  // this far.
  for (const Job &Current : Command.Jobs)
    if (Command.Action == CommandLine::Compare && isRayShaderFile(Current.Inputs.front()))
      return makeError("--compare: " + Current.Inputs.front() +
                       " belongs to a ray pipeline, and only programs and IR can be compared");
  return Error::success();
}

Expected<CommandLine> parseCommandLine(ArrayRef<const char *> Arguments) {
  CommandLine Result;
  // An -o that waits for the file behind it. It has to be empty at the end, or the output would be
  // lost without a message.
  std::string EarlyOutput;

  for (size_t I = 0; I < Arguments.size(); ++I) {
    StringRef Word = Arguments[I];
    // The value of an option: behind a "=", or the next word.
    StringRef Value;
    auto TakesValue = [&](StringRef Name) {
      if (Word.startswith((Name + "=").str())) {
        Value = Word.drop_front(Name.size() + 1);
        return true;
      }
      if (Word != Name || I + 1 == Arguments.size())
        return false;
      Value = Arguments[++I];
      return true;
    };

    // This and the next three end the parse at once: what follows isn't read, and no file is
    // needed. A mistake in front of them is still reported.
    if (Word == "--help" || Word == "-h") {
      Result.Action = CommandLine::Help;
      return Result;
    }
    if (Word == "--version") {
      Result.Action = CommandLine::Version;
      return Result;
    }
    if (Word == "--list-chips") {
      Result.Action = CommandLine::ListChips;
      return Result;
    }
    if (Word == "--list-options") {
      Result.Action = CommandLine::ListOptions;
      return Result;
    }
    // If both are given, the last one counts.
    if (Word == "--records" || Word == "--compare") {
      Result.Action = Word == "--compare" ? CommandLine::Compare : CommandLine::PrintRecords;
      continue;
    }
    if (Word == "--locality") {
      Result.DescribesAccesses = true;
      continue;
    }
    if (Word == "-")
      return makeError("it reads files, not its input: the name says what is in them");
    if (!Word.startswith("-")) {
      // A waiting -o always begins a new program, even if the shader would fit into the one
      // before.
      if (EarlyOutput.empty() && joinsProgram(Word.str(), Result)) {
        Result.Jobs.back().Inputs.push_back(Word.str());
        continue;
      }
      Result.Jobs.push_back({{Word.str()}, std::move(EarlyOutput), false});
      // A string that was moved from may hold anything, and a leftover would count as another
      // waiting -o.
      EarlyOutput.clear();
    } else if (Word.size() == 3 && Word.startswith("-O") && Word[2] >= '0' && Word[2] <= '3') {
      Result.OptLevel = Word[2] - '0';
      // Keeps an -O that was written apart from the default level.
      Result.HasOptLevel = true;
    } else if (TakesValue("-o")) {
      if (Value.empty())
        return makeError("-o needs the name of a file");
      if (Error E = assignOutput(Result, EarlyOutput, Value))
        return std::move(E);
    } else if (TakesValue("--chip")) {
      if (Value.empty())
        return makeError("--chip needs the name of a chip");
      Expected<const GpuCapabilities *> Chip = parseChip(Value);
      if (!Chip)
        return Chip.takeError();
      Result.Chip = *Chip;
    } else if (TakesValue("--option")) {
      if (Error E = parseOption(Value, Result))
        return std::move(E);
    } else if (TakesValue("--entry")) {
      Result.EntryPoint = Value.str();
    } else if (TakesValue("--log") || TakesValue("--replay")) {
      if (Value.empty())
        return makeError(Word + " needs the name of a file");
      (Word.startswith("--log") ? Result.LogFile : Result.ReplayFile) = Value.str();
    } else if (TakesValue("--steps")) {
      if (Value.empty())
        return makeError("--steps needs the name of a folder");
      Result.StepsFolder = Value.str();
    } else if (Word == "-o" || Word == "--steps" || Word == "--chip" || Word == "--option" ||
               Word == "--entry" || Word == "--log" || Word == "--replay") {
      // Only an option at the very end gets here, since TakesValue found no word behind it.
      return makeError(Word + " needs a value behind it");
    } else {
      // `-O4` ends here, too: with three characters one change is allowed, so the message suggests
      // `-O2`.
      std::string Suggestion =
          suggest(Word, {"--records", "--compare", "--chip", "--list-chips", "--option",
                         "--list-options", "--locality", "--entry", "--steps", "--log", "--replay",
                         "--version", "--help", "-O2"});
      return makeError("unknown option " + Word +
                       (Suggestion.empty() ? "; --help lists them" : Suggestion));
    }
  }

  // A log can bring its own shaders, so --replay alone makes a job without inputs, which takes
  // over the waiting output. The exchange empties that, or the next test would complain about it.
  if (Result.Jobs.empty() && !Result.ReplayFile.empty())
    Result.Jobs.push_back({{}, std::exchange(EarlyOutput, {}), true});
  if (!EarlyOutput.empty())
    return makeError("-o " + EarlyOutput + ": there is no file for it");
  if (Result.Jobs.empty())
    return makeError("no file to compile; --help says more");
  if (Error E = checkOutputs(Result))
    return std::move(E);
  for (const Job &Current : Result.Jobs)
    if (Error E = checkEntryPoint(Result.EntryPoint, Current.Inputs))
      return std::move(E);
  // Has to run before checkAction, which reads the first input of each job for --compare and
  // relies on there being no replay.
  if (Error E = checkLogs(Result))
    return std::move(E);
  if (Error E = checkSteps(Result))
    return std::move(E);
  if (Error E = checkAction(Result))
    return std::move(E);
  return Result;
}

} // namespace zgpu
