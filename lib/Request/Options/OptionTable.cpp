//===- OptionTable.cpp - All options of requests and contexts -------------===//

#include "Request/Options/OptionTable.h"
#include "Foundation/MadeOnce.h"
#include "llvm/ADT/StringMap.h"
#include <array>
#include <cstddef>
#include <cstring>

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// The rows
//===----------------------------------------------------------------------===//

namespace {

#define FIELD_Global(Type, Name) sizeof(GlobalOptions::Name), offsetof(GlobalOptions, Name)
#define FIELD_Stage(Type, Name) sizeof(StageOptions::Name), offsetof(StageOptions, Name)
#define FIELD_NoField(Type, Name) 0, 0

/// The places of the options in StageOptions::directOptions.
namespace DirectPlace {
enum : size_t {
#define DIRECT_OPTION(Tag, Number, Type, Name, Help) Name,
#include "zcc/DirectOptions.def"
  Count
};
} // namespace DirectPlace
static_assert(DirectPlace::Count <= std::extent_v<decltype(StageOptions::directOptions)>,
              "StageOptions::directOptions needs more places");

template <typename T>
constexpr OptionRow makeDirectRow(uint32_t Tag, StringLiteral Name, size_t Place,
                                  StringLiteral Help) {
  constexpr bool IsFlag = std::is_same_v<T, bool>;
  static_assert(IsFlag || std::is_same_v<T, unsigned>, "Drivers set flags and numbers");
  return {Tag,
          Name,
          IsFlag ? OptionKind::Flag : OptionKind::Number,
          OptionScope::Stage,
          OptionHandling::Stored,
          OptionSection::Driver,
          IsFlag ? LogForm::Boolean : LogForm::Number,
          sizeof(T),
          uint16_t(offsetof(StageOptions, directOptions) + Place * sizeof(uint32_t)),
          IsFlag ? StringLiteral("false") : StringLiteral("0"),
          Help};
}

constexpr OptionRow Options[] = {
#define OPTION(Tag, Name, Kind, Scope, Type, Handling, Section, Log, Default, Help)                \
  {Tag,                                                                                            \
   #Name,                                                                                          \
   OptionKind::Kind,                                                                               \
   OptionScope::Scope,                                                                             \
   OptionHandling::Handling,                                                                       \
   OptionSection::Section,                                                                         \
   LogForm::Log,                                                                                   \
   FIELD_##Scope(Type, Name),                                                                      \
   Default,                                                                                        \
   Help},
#include "zcc/Options.def"
#define DIRECT_OPTION(Tag, Number, Type, Name, Help)                                               \
  makeDirectRow<Type>(Tag, #Name, DirectPlace::Name, Help),
#include "zcc/DirectOptions.def"
};

#define CONTEXT_FIELD_Stored(Name) sizeof(ContextOptions::Name), offsetof(ContextOptions, Name)
#define CONTEXT_FIELD_Special(Name) 0, 0
#define CONTEXT_FIELD_Unknown(Name) 0, 0

constexpr ContextOptionRow ContextRows[] = {
#define CONTEXT_OPTION(Tag, Name, Kind, Type, Handling, Default, Help)                             \
  {Tag,     #Name, OptionKind::Kind, OptionHandling::Handling, CONTEXT_FIELD_##Handling(Name),     \
   Default, Help},
#include "zcc/ContextOptions.def"
};

template <typename Row, size_t N> constexpr uint32_t findLastTag(const Row (&Rows)[N]) {
  uint32_t Last = 0;
  for (const Row &R : Rows)
    Last = std::max(Last, R.tag);
  return Last;
}
constexpr uint32_t LastTag = std::max(findLastTag(Options), findLastTag(ContextRows));

/// The row of each tag, counted from 1.
using TagIndex = std::array<uint16_t, LastTag + 1>;

template <typename Row, size_t N> constexpr TagIndex makeTagIndex(const Row (&Rows)[N]) {
  TagIndex Index = {};
  for (size_t I = 0; I != N; ++I)
    Index[Rows[I].tag] = I + 1;
  return Index;
}
constexpr TagIndex OptionIndex = makeTagIndex(Options);
constexpr TagIndex ContextIndex = makeTagIndex(ContextRows);

template <typename Row> const Row *findRow(const Row *Rows, const TagIndex &Index, uint32_t Tag) {
  return Tag <= LastTag && Index[Tag] ? &Rows[Index[Tag] - 1] : nullptr;
}

StringMap<const OptionRow *> makeNameIndex() {
  StringMap<const OptionRow *> Index(1024);
  for (const OptionRow &Option : Options)
    Index[Option.name] = &Option;
#define OPTION_ALIAS(Tag, Name, Use) Index[#Name] = findOption(Tag);
#include "zcc/Options.def"
  return Index;
}

} // namespace

//===----------------------------------------------------------------------===//
// Questions
//===----------------------------------------------------------------------===//

ArrayRef<OptionRow> zcc::getOptionTable() { return Options; }

const OptionRow *zcc::findOption(uint32_t Tag) { return findRow(Options, OptionIndex, Tag); }

const OptionRow *zcc::findOption(StringRef Name) {
  return zgpu::madeOnce([] { return makeNameIndex(); }).lookup(Name);
}

StringRef zcc::getCompileOptionName(uint32_t Tag) {
  const OptionRow *Option = findOption(Tag);
  return Option ? StringRef(Option->name) : StringRef();
}

void *zcc::getOptionField(CompileData &Data, const OptionRow &Option, unsigned Stage) {
  switch (Option.scope) {
  case OptionScope::NoField:
    return nullptr;
  case OptionScope::Global:
    return reinterpret_cast<char *>(static_cast<GlobalOptions *>(&Data)) + Option.offset;
  case OptionScope::Stage:
    assert(Stage < NumStages && "No such stage");
    return reinterpret_cast<char *>(&Data.stages[Stage]) + Option.offset;
  }
  llvm_unreachable("An option's scope is unknown");
}

ArrayRef<ContextOptionRow> zcc::getContextOptionTable() { return ContextRows; }

const ContextOptionRow *zcc::findContextOption(uint32_t Tag) {
  return findRow(ContextRows, ContextIndex, Tag);
}

const ContextOptionRow *zcc::findContextOption(StringRef Name) {
  const auto *Found = find_if(ContextRows, [&](const auto &Row) { return Row.name == Name; });
  return Found == std::end(ContextRows) ? nullptr : Found;
}

void zcc::storeOptionValue(void *Field, unsigned Size, uint64_t Value) {
  if (Size == 1)
    Value = (Value & 0xFF) != 0;
  std::memcpy(Field, &Value, Size);
}
