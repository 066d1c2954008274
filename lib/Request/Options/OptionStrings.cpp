//===- OptionStrings.cpp - Options that an engineer adds to a request -----===//
//
// A driver can attach a text to each stage, from a profile of an application for example:
//
//   LoopUnrollFactor=4; crc=0x1234&0x5678, EnableFastMath=True; cid=10-20, stg=FS, OptLevel=0
//
// Each segment sets options of all stages, or of those that its head selects. A text never makes a
// request fail: what it can't use is passed over, and what it changes is reported.
//
//===----------------------------------------------------------------------===//

#include "Request/Options/LLVMOptions.h"
#include "Request/Options/OptionValues.h"
#include "Request/Options/ValueNames.h"
#include "Request/TagList.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/FormatVariadic.h"
#include <atomic>

using namespace llvm;
using namespace zcc;

static constexpr char Blanks[] = " \t\n\r";

static constexpr const char *StageNames[NumStages] = {"VS", "TCS", "TES", "GS", "FS",
                                                      "CS", "AS",  "MS",  "MFS"};

using StageList = SmallVector<uint32_t, NumStages>;

//===----------------------------------------------------------------------===//
// The listing
//===----------------------------------------------------------------------===//

/// The name under which option strings list an option.
static StringRef getListedName(const OptionRow &Option) {
  switch (Option.tag) {
#define ALIAS_Listed(Tag, Name)                                                                    \
  case Tag:                                                                                        \
    return #Name;
#define ALIAS_Read(Tag, Name)
#define OPTION_ALIAS(Tag, Name, Use) ALIAS_##Use(Tag, Name)
#include "zcc/Options.def"
  }
  return Option.name;
}

static void printMutableOptions(const ZGPUCompiler::Context &Context) {
  if (!Context.CallbackHandle)
    return;
  static constexpr std::pair<OptionSection, const char *> Sections[] = {
      {OptionSection::Experimental, "Exposed Mutable Experimental Options:"},
      {OptionSection::Driver, "Exposed Mutable Driver Options:"},
      {OptionSection::Unexposed, "Unexposed Mutable Options:"}};

  std::string Text = "\n";
  raw_string_ostream OS(Text);
  unsigned Index = 0;
  for (const auto &[Section, Title] : Sections) {
    const std::string Line(strlen(Title), '-');
    OS << Line << '\n' << Title << '\n' << Line << '\n';
    for (const OptionRow &Option : getOptionTable())
      if (Option.section == Section)
        OS << left_justify(std::to_string(Index++), 3) << "  "
           << left_justify(getListedName(Option), 40) << "   "
           << (Option.kind == OptionKind::Flag ? "Bool" : "UInt") << "  \"" << Option.help
           << "\"\n";
  }
  OS << '\n';
  Context.print(OS.str());
}

//===----------------------------------------------------------------------===//
// Setting options
//===----------------------------------------------------------------------===//

static void reportOptionOverwrite(const CompileData &Data, unsigned Stage, StringRef Option,
                                  const std::string &OldValue, const std::string &NewValue) {
  if (!Data.context->CallbackHandle || !Data.context->DebugStringCallback)
    return;
  Data.context->print(
      formatv("Option value overwritten   Client ID: {0,-16}   CRC: 0x{1:x-}   Stage: {2,-3}   "
              "Option: {3,-40}   Old Value: {4,-6}   New Value: {5}",
              getValueName(NameSet::Client, Data.ClientID), Data.stages[Stage].ShaderCRC,
              StageNames[Stage], Option, OldValue, NewValue)
          .str());
}

static void setFlag(CompileData &Data, const OptionRow &Option, StringRef Value,
                    ArrayRef<uint32_t> Stages) {
  const bool IsTrue = Value.equals_insensitive("True");
  if (!IsTrue && !Value.equals_insensitive("False"))
    return;
  for (uint32_t Stage : Stages)
    if (auto *Field = static_cast<bool *>(getOptionField(Data, Option, Stage))) {
      reportOptionOverwrite(Data, Stage, getListedName(Option), *Field ? "True" : "False",
                            IsTrue ? "True" : "False");
      *Field = IsTrue;
    }
}

static void setNumber(CompileData &Data, const OptionRow &Option, StringRef Value,
                      ArrayRef<uint32_t> Stages) {
  uint64_t Number;
  if (!parseUnsigned(Value, Number) || Number > UINT32_MAX)
    return;
  for (uint32_t Stage : Stages)
    if (auto *Field = static_cast<uint32_t *>(getOptionField(Data, Option, Stage))) {
      reportOptionOverwrite(Data, Stage, getListedName(Option), std::to_string(*Field),
                            std::to_string(Number));
      *Field = Number;
    }
}

/// Cuts Text at the next Separator, of which any number may stand in front.
static StringRef takeElement(StringRef &Text, char Separator) {
  const auto [Element, Rest] = Text.ltrim(Separator).split(Separator);
  Text = Rest;
  return Element;
}

static std::pair<StringRef, StringRef> splitAssignment(StringRef Element) {
  const auto [Name, Value] = Element.ltrim('=').split('=');
  return {Name.trim(Blanks), Value.trim(Blanks)};
}

static void applyOptionList(CompileData &Data, StringRef Text, ArrayRef<uint32_t> Stages) {
  // The listing comes once in the life of the process, whichever thread asks for it. No lock is
  // held while the driver prints: it may use the compiler.
  static std::atomic<bool> HasListedOptions = false;
  while (!Text.empty()) {
    const auto [Name, Value] = splitAssignment(takeElement(Text, ','));
    const OptionRow *Option = findOption(Name);
    if (!Option || !Option->isMutable()) {
      if (Name == "PrintMutableOptions" && Value.equals_insensitive("True") &&
          !HasListedOptions.exchange(true))
        printMutableOptions(*Data.context);
      continue;
    }
    if (Option->kind == OptionKind::Flag)
      setFlag(Data, *Option, Value, Stages);
    else
      setNumber(Data, *Option, Value, Stages);
  }
}

//===----------------------------------------------------------------------===//
// Selecting stages
//===----------------------------------------------------------------------===//

static bool parseWord(StringRef Text, uint32_t &Word) {
  uint64_t Number;
  if (!parseUnsigned(Text.trim(Blanks), Number) || Number > UINT32_MAX)
    return false;
  Word = Number;
  return true;
}

/// `crc=1&2`: the stages whose shaders have these checksums.
static StageList selectStagesByCRC(StringRef &Segment, const CompileData &Data,
                                   ArrayRef<uint32_t> Stages) {
  StageList Selected;
  const auto [Key, Value] = splitAssignment(takeElement(Segment, ','));
  if (!Key.equals_insensitive("crc"))
    return Selected;
  SmallVector<StringRef, 8> Items;
  Value.split(Items, Value.contains('&') ? '&' : ':', -1, /*KeepEmpty=*/false);
  for (StringRef Item : Items) {
    uint32_t Checksum;
    if (!parseWord(Item, Checksum) || !Checksum)
      continue;
    // Of two stages with one checksum, the later one counts.
    const auto Found = find_if(
        reverse(Stages), [&](uint32_t Stage) { return Data.stages[Stage].ShaderCRC == Checksum; });
    if (Found != Stages.rend())
      Selected.push_back(*Found);
  }
  return Selected;
}

/// `1-5&7`. The first item that isn't a number ends the list.
static bool isInRanges(StringRef Ranges, uint32_t Number) {
  SmallVector<StringRef, 8> Items;
  Ranges.split(Items, '&', -1, /*KeepEmpty=*/false);
  for (StringRef Item : Items) {
    const auto [LowText, HighText] = Item.split('-');
    uint32_t Low, High;
    if (!parseWord(LowText, Low) || !parseWord(Item.contains('-') ? HighText : LowText, High))
      return false;
    if (Low <= Number && Number <= High)
      return true;
  }
  return false;
}

/// `cid=1-5, stg=VS&FS`: these stages of requests with such a number; all stages without `stg`.
static StageList selectStagesByCompileID(StringRef &Segment, const CompileData &Data,
                                         ArrayRef<uint32_t> Stages) {
  StageList Selected;
  const auto [Key, Ranges] = splitAssignment(takeElement(Segment, ','));
  if (!Key.equals_insensitive("cid"))
    return Selected;

  StringRef Rest = Segment;
  const auto [NextKey, Names] = splitAssignment(takeElement(Rest, ','));
  const bool NamesStages = NextKey.equals_insensitive("stg");
  if (NamesStages)
    Segment = Rest;
  if (!isInRanges(Ranges, Data.CompileID))
    return Selected;

  // Names that nobody knows don't count.
  StageList Named;
  SmallVector<StringRef, 8> Items;
  if (NamesStages)
    Names.split(Items, '&', -1, /*KeepEmpty=*/false);
  for (StringRef Item : Items)
    for (uint32_t Stage = 0; Stage != NumStages; ++Stage)
      if (Item.trim(Blanks).equals_insensitive(StageNames[Stage]))
        Named.push_back(Stage);
  if (Named.empty())
    return {Stages.begin(), Stages.end()};
  copy_if(Named, std::back_inserter(Selected), [&](uint32_t S) { return is_contained(Stages, S); });
  return Selected;
}

//===----------------------------------------------------------------------===//
// Whole texts
//===----------------------------------------------------------------------===//

static void applyLLVMOptionSegment(CompileData &Data, StringRef Segment) {
  SmallVector<std::string, 4> Words;
  for (StringRef Text = Segment.drop_front(strlen("-llvm")).ltrim(Blanks); !Text.empty();
       Text = Text.ltrim(Blanks)) {
    Words.push_back(Text.take_front(Text.find_first_of(Blanks)).str());
    Text = Text.drop_front(Words.back().size());
  }
  SmallVector<const char *, 4> Arguments;
  for (const std::string &Word : Words)
    Arguments.push_back(Word.c_str());
  applyLLVMOptions(Arguments, Data);
}

static void parseOptionString(CompileData &Data, StringRef Text, ArrayRef<uint32_t> Stages) {
  const bool HasChecksums = any_of(Stages, [&](uint32_t S) { return Data.stages[S].ShaderCRC; });
  while (!Text.empty()) {
    Text = Text.trim(Blanks);
    StringRef Segment = takeElement(Text, ';').trim(Blanks);
    if (Segment.startswith("-llvm")) {
      applyLLVMOptionSegment(Data, Segment);
      continue;
    }
    StageList Selected(Stages.begin(), Stages.end());
    if (HasChecksums && Segment.startswith("crc"))
      Selected = selectStagesByCRC(Segment, Data, Stages);
    else if (Segment.startswith("cid"))
      Selected = selectStagesByCompileID(Segment, Data, Stages);
    if (!Selected.empty())
      applyOptionList(Data, Segment.trim(Blanks), Selected);
  }
}

/// The stages that a request compiles. Those of a program are known by their checksums.
static StageList getCompiledStages(const CompileData &Data) {
  StageList Stages;
  switch (Data.ClientID) {
  case RequestKind::ZGLCCompile:
    if (Data.GLShaderStage < NumStages)
      Stages.push_back(Data.GLShaderStage);
    break;
  case RequestKind::ZGLCLink:
  case RequestKind::ShaderCollection:
  case RequestKind::ZGLCCreateLib:
  case RequestKind::ZGLCLinkLib:
    for (uint32_t Stage = 0; Stage != NumStages; ++Stage)
      if (Data.stages[Stage].ShaderCRC)
        Stages.push_back(Stage);
    break;
  }
  return Stages;
}

uint32_t zcc::processCompileOptions(CompileData &Data, const TagList *List) {
  const uint32_t Code = processOptionTagList(Data, List);
  if (Result::failed(Code))
    return Code;

  const StageList Stages = getCompiledStages(Data);
  SmallVector<StringRef, 4> Texts;
  for (uint32_t Stage : Stages) {
    const char *Text = Data.stages[Stage].CompilerOptionStr;
    if (Text && *Text && !is_contained(Texts, StringRef(Text)))
      Texts.push_back(Text);
  }
  for (StringRef Text : Texts)
    parseOptionString(Data, Text, Stages);
  return Code;
}
