//===- ContextLists.cpp - Settings of a context ---------------------------===//
//
// They come as a list of tags. One of the tags brings texts, in which each word is such an entry.
//
//===----------------------------------------------------------------------===//

#include "Request/Options/OptionValues.h"
#include "Request/TagList.h"

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// Version queries
//===----------------------------------------------------------------------===//

namespace {

struct QueryRow {
  uint32_t Id;
  StringLiteral Name;
  enum { Answered, Deferred, Unknown } How;
  uint32_t Answer;
};
constexpr QueryRow Queries[] = {
    {0, "ZNGC_MajorVersionID", QueryRow::Unknown, 0},
    {1, "ZNGC_MinorVersionID", QueryRow::Unknown, 0},
    {2, "ZGLC_MajorVersionID", QueryRow::Answered, 50},
    {3, "ZGLC_MinorVersionID", QueryRow::Answered, 0},
    {MaxShaderCountQuery, "ZGLC_MaxShaderCount", QueryRow::Deferred, 0},
    {11, "ReleaseIdentifier", QueryRow::Answered, 0x321A0000},
    {12, "ZGLC_ShaderIntrinsicMajorVersion", QueryRow::Answered, 1},
    {13, "ZGLC_ShaderIntrinsicMinorVersion", QueryRow::Answered, 1},
};

} // namespace

static uint32_t answerVersionQuery(ZGPUCompiler::Context &Context, const VersionQuery *Query) {
  if (!Query)
    return Result::Success;
  const auto *Row = find_if(Queries, [&](const QueryRow &R) { return R.Id == Query->id; });
  const bool HasName = Row != std::end(Queries);
  uint32_t Code = Result::Success;
  if (!HasName || Row->How == QueryRow::Unknown) {
    Context.print("Unrecognized version query '" + Twine(Query->id) +
                  (HasName ? " (" + Row->Name.str() + ")" : "") + "' ignored.\n");
    Code = Result::Ignored;
  } else if (Row->How == QueryRow::Deferred) {
    Context.deferredQueries.push_back(Query);
  }
  if (Query->answer)
    *Query->answer = HasName ? Row->Answer : 0;
  return Code;
}

//===----------------------------------------------------------------------===//
// Texts
//===----------------------------------------------------------------------===//

static void printAvailableContextOptions(ZGPUCompiler::Context &Context) {
  Context.optionsListed = true;
  Context.print("Currently available options are: \n");
  for (const ContextOptionRow &Option : getContextOptionTable())
    if (Option.isListed())
      Context.print("\t" + Option.name + " (" + Option.defaultText + "):\t" + Option.help + "\n");
}

static uint32_t readContextOptionString(ZGPUCompiler::Context &Context, StringRef Text) {
  uint32_t Code = Result::Success;
  while (!Text.empty()) {
    const StringRef Word = Text.take_front(Text.find_first_of(" \t\n\r"));
    Text = Text.drop_front(std::min(Text.size(), Word.size() + 1));
    if (Word.empty())
      continue;

    const auto [Name, ValueText] = Word.split('=');
    const ContextOptionRow *Option = findContextOption(Name);
    if (!Option) {
      Context.print("Unrecognized ZCC Context option '" + Name + "' ignored.\n");
      if (!Context.optionsListed)
        printAvailableContextOptions(Context);
      Code |= Result::Ignored;
      continue;
    }
    if (Option->kind == OptionKind::Skipped)
      continue;
    if (Option->kind == OptionKind::Refused) {
      Context.print("OptionList parsing is unsupported\n");
      return Result::Failed;
    }

    OptionTag Entry = {Option->tag, 0, 0};
    if (ValueReader{Context, Context.arena}.parse(Option->kind, ValueText, Entry.value)) {
      Context.print("Unable to parse " + Name + " value '" + ValueText + "', option ignored.\n");
      continue;
    }
    const TagList List = {&Entry, 1, 0};
    Code |= readContextOptionList(Context, &List);
  }
  return Code;
}

static uint32_t readContextOptionStrings(ZGPUCompiler::Context &Context, const OptionTexts *Texts) {
  uint32_t Code = Result::Success;
  if (Texts && Texts->texts)
    for (const char *Text : makeArrayRef(Texts->texts, Texts->count)) {
      if (Text) {
        Code |= readContextOptionString(Context, Text);
        continue;
      }
      Context.print("Context option string without a text ignored.\n");
      Code |= Result::Ignored;
    }
  return Code;
}

//===----------------------------------------------------------------------===//
// Lists
//===----------------------------------------------------------------------===//

static uint32_t readInstrumentation(ZGPUCompiler::Context &Context, uint32_t Tag,
                                    const InstrumentationSetting *Setting) {
  if (!Setting) {
    Context.print("Instrumentation setting without a value ignored.\n");
    return Result::Ignored;
  }
  if (Tag == ContextOption::SetInstrumentation)
    setInstrumentationWords(Context.instrumentation, *Setting);
  else
    addInstrumentationWords(Context.instrumentation, *Setting);
  return Result::Success;
}

static uint32_t readContextOption(ZGPUCompiler::Context &Context, const OptionTag &Entry) {
  const void *const Reference = reinterpret_cast<const void *>(Entry.value);
  switch (Entry.tag) {
  case ContextOption::OptionList:
    return readContextOptionList(Context, static_cast<const TagList *>(Reference));
  case ContextOption::ZCCOptionStringList:
    return readContextOptionStrings(Context, static_cast<const OptionTexts *>(Reference));
  case ContextOption::SetInstrumentation:
  case ContextOption::AddInstrumentation:
    return readInstrumentation(Context, Entry.tag,
                               static_cast<const InstrumentationSetting *>(Reference));
  case ContextOption::GetVersionInfo:
    return answerVersionQuery(Context, static_cast<const VersionQuery *>(Reference));
  }

  const ContextOptionRow *Option = findContextOption(Entry.tag);
  if (Option && Option->handling == OptionHandling::Stored) {
    auto *Options = static_cast<ContextOptions *>(&Context);
    storeOptionValue(reinterpret_cast<char *>(Options) + Option->offset, Option->size, Entry.value);
    return Result::Success;
  }
  Context.print("Unrecognized context option '" + Twine(Entry.tag) +
                (Option ? " (" + Option->name.str() + ")" : "") + "' ignored.\n");
  return Result::Ignored;
}

uint32_t zcc::readContextOptionList(ZGPUCompiler::Context &Context, const TagList *List) {
  const NestedOptions Nested(Context.openOptions, List);
  if (!Nested.isAllowed()) {
    Context.print("Option list nested too deeply, or in itself\n");
    return Result::InvalidRequest;
  }
  uint32_t Code = Result::Success;
  for (const OptionTag &Entry : getEntries(List))
    Code |= readContextOption(Context, Entry);
  return Code;
}
