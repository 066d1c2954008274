/*
 * Sends logged requests to the compiler again. A ReplayContext sets up the compiler as the log
 * describes it and gives its own address as the handle, by which the static callbacks find the
 * object again and pass calls on to the caller's functions or answer from the logged limits. Its
 * run method turns the texts of a request into a list of tags and puts the caller's behind them.
 * SelectedOptions picks such tags out of another request, for example those that isForResults
 * accepts. Tags carry addresses and not copies, so what they point to has to outlive the call that
 * uses them.
 */
#include "Replay.h"
#include "Request/Options/OptionTable.h"
#include "Request/TagList.h"

using namespace llvm;

namespace zgpu {

using namespace zcc;

// Functions go through here as well as data; in both cases only the address is kept.
template <typename T> static OptionTag makeEntry(uint32_t Tag, T *Value) {
  return {Tag, 0, reinterpret_cast<uint64_t>(Value)};
}

//===----------------------------------------------------------------------===//
// The context
//===----------------------------------------------------------------------===//

ReplayContext::ReplayContext(const LoggedContext &Logged, const DriverCallbacks &Driver)
    : Compiler{sizeof Compiler, 0, InterfaceVersion, 0, {}, {}, {}, {}}, Logged(Logged),
      Driver(Driver) {
  // This has to come first, since createContext and the later calls go through the functions in
  // Compiler.
  LoadZCC(&Compiler);
  // Structures come as texts, which need no layouts. But without any list they aren't read.
  const InputStructureLayoutList NoLayouts = {};
  // The member and not the parameter of the same name: this copy lives as long as the context.
  const char *const Text = this->Logged.Options.c_str();
  const OptionTexts Texts = {1, 0, &Text};
  const OptionTag Entries[] = {
      makeEntry(ContextOption::DebugStringCallback, print),
      makeEntry(ContextOption::CallbackHandle, this),
      makeEntry(ContextOption::AllocateShaderMemoryCallback, allocate),
      makeEntry(ContextOption::FreeShaderMemoryCallback, free),
      makeEntry(ContextOption::GetGLShaderLimits, answerLimit),
      makeEntry(ContextOption::InputStructureLayouts, &NoLayouts),
      makeEntry(ContextOption::ZCCOptionStringList, &Texts),
  };
  const TagList List = {Entries, std::size(Entries), 0};
  Compiler.createContext(&List, &Context);
}

// The members still exist while this body runs, so messages and releases that come during the
// destruction reach Driver.
ReplayContext::~ReplayContext() {
  if (Context)
    Compiler.destroyContext(Context, nullptr);
}

void ReplayContext::print(uint64_t Handle, const char *Text) {
  const DriverCallbacks &To = reinterpret_cast<const ReplayContext *>(Handle)->Driver;
  To.Print(To.Handle, Text);
}

void *ReplayContext::allocate(uint64_t Handle, uint64_t Size, uint32_t Kind, const void *Source,
                              uint64_t *Allocation) {
  const DriverCallbacks &From = reinterpret_cast<const ReplayContext *>(Handle)->Driver;
  return From.Allocate(From.Handle, Size, Kind, Source, Allocation);
}

void ReplayContext::free(uint64_t Handle, uint32_t Kind, uint64_t Allocation) {
  const DriverCallbacks &To = reinterpret_cast<const ReplayContext *>(Handle)->Driver;
  To.Free(To.Handle, Kind, Allocation);
}

// A limit that isn't in the log leaves the query as the compiler has filled it.
void ReplayContext::answerLimit(uint64_t Handle, uint32_t Id, ShaderLimitQuery *Query) {
  const auto &Limits = reinterpret_cast<const ReplayContext *>(Handle)->Logged.Limits;
  const auto Found = Limits.find(Id);
  if (Found == Limits.end())
    return;
  StringRef Text = Found->second;
  if (Query->type == ShaderLimitQuery::Flag) {
    Query->flag = Text == "true";
    return;
  }
  // "(128,64,32)" fills three numbers for Signed3, and "31" fills only the first for the other
  // types. A number that is missing becomes 0. Reading 64 bits lets large unsigned values through:
  // 4294967295 ends up as -1.
  Text.consume_front("(");
  for (int32_t &Number : Query->size) {
    int64_t Value = 0;
    Text.consumeInteger(10, Value);
    Text.consume_front(",");
    Number = Value;
    if (Query->type != ShaderLimitQuery::Signed3)
      break;
  }
}

//===----------------------------------------------------------------------===//
// Requests
//===----------------------------------------------------------------------===//

uint32_t ReplayContext::run(const LoggedRequest &Request, ArrayRef<OptionTag> Others) {
  std::vector<OptionTag> Options;
  std::vector<OptionText> Texts;
  std::vector<OptionTag> StageOptions;
  std::vector<TagList> StageLists;
  // The tags point to elements of these vectors. A list adds at most one element to each, so this
  // room is enough and nothing moves.
  const size_t NumLists = Request.Lists.size(); // none of the records may move
  Texts.reserve(NumLists);
  StageOptions.reserve(NumLists);
  StageLists.reserve(NumLists);
  for (const LoggedRequest::List &List : Request.Lists) {
    Texts.push_back({List.Text.data(), List.Text.size()});
    const OptionTag Entry = makeEntry(List.Tag, &Texts.back());
    if (List.Stage == LoggedRequest::NoStage) {
      Options.push_back(Entry);
      continue;
    }
    StageOptions.push_back(Entry);
    // Each list of a stage gets a tag list of its own with one entry, even when several belong to
    // the same stage.
    StageLists.push_back({&StageOptions.back(), 1, List.Stage});
    Options.push_back(makeEntry(CompileOption::CompilerStageOptionList, &StageLists.back()));
  }
  std::vector<const char *> Arguments;
  for (const std::string &Argument : Request.Arguments)
    Arguments.push_back(Argument.c_str());
  // Stands outside the condition because the tag keeps its address until the compiler is called.
  const OptionTexts ArgumentList = {uint32_t(Arguments.size()), 0, Arguments.data()};
  if (!Arguments.empty())
    Options.push_back(makeEntry(CompileOption::LLVMOptionStrings, &ArgumentList));
  Options.push_back(makeEntry(CompileOption::ZCCOptionString, Request.Options.c_str()));
  append_range(Options, Others);
  const TagList List = {Options.data(), uint32_t(Options.size()), 0};
  return Compiler.compile(Context, &List);
}

// Three tags are decided by name. For the others the table must say both that the log shows an
// address and that the option is handled specially; a tag that the table doesn't know is none.
bool isForResults(uint32_t Tag) {
  switch (Tag) {
  case CompileOption::ProgramBinaryResult:
  case CompileOption::DriverDataResult:
  case CompileOption::ZGLCReturnCode:
    return true;
  }
  const OptionRow *Option = findOption(Tag);
  return Option && Option->log == LogForm::Address && Option->handling == OptionHandling::Special;
}

// Values are taken over as they are, so what they point to must outlive this object. isSelected
// shouldn't accept CompilerStageOptionList itself, or the whole list would stand beside the
// selected one. A stage from which nothing is selected keeps an empty list.
SelectedOptions::SelectedOptions(ArrayRef<OptionTag> Request, bool isSelected(uint32_t Tag)) {
  for (const OptionTag &Entry : Request) {
    if (isSelected(Entry.tag))
      Options.push_back(Entry);
    if (Entry.tag != CompileOption::CompilerStageOptionList)
      continue;
    const auto &Given = *reinterpret_cast<const TagList *>(Entry.value);
    // Allocated one by one, because Options keeps the address of each List while Stages grows.
    Stages.push_back(std::make_unique<StageList>());
    StageList &Stage = *Stages.back();
    copy_if(getEntries(&Given), std::back_inserter(Stage.Options),
            [&](const OptionTag &Inner) { return isSelected(Inner.tag); });
    // Only now, as the vector may have moved while it was filled.
    Stage.List = {Stage.Options.data(), uint32_t(Stage.Options.size()), Given.stage};
    Options.push_back(makeEntry(CompileOption::CompilerStageOptionList, &Stage.List));
  }
}

} // namespace zgpu
