//===- OptionTable.h - All options of requests and contexts ---------------===//
//
// The rows of zcc/Options.def and zcc/ContextOptions.def, for those who read options by number or
// by name.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_OPTIONS_OPTIONTABLE_H
#define ZCC_REQUEST_OPTIONS_OPTIONTABLE_H

#include "Request/Context.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"

namespace zcc {

/// How a text gives the value of an option.
enum class OptionKind : uint8_t {
  Flag,
  Number,
  WideNumber,
  Float,
  String,
  Buffer,
  BufferReference,
  Limits,
  InstrumentationPair,
  TokenStream,
  Client,
  Family,
  Model,
  Chip,
  Element,     ///< as an element with children
  Ignored,     ///< addresses: a text that gives one is passed over
  Skipped,     ///< the same, for contexts
  Unsupported, ///< a text that gives one is read no further
  Refused      ///< the same, for contexts
};

enum class OptionScope : uint8_t { NoField, Global, Stage };
enum class OptionHandling : uint8_t { Unknown, Stored, Special };
enum class OptionSection : uint8_t { Fixed, Experimental, Driver, Unexposed };

/// How the log writes a value.
enum class LogForm : uint8_t {
  None,
  Boolean,
  Number,
  Hexadecimal,
  Checksum,
  Float,
  Family,
  Client,
  Text,
  Texts, ///< several, without the option's name
  Buffer,
  BufferReference,
  StageWords,
  Masks,
  TokenStream,
  Structure,
  Structures,
  Address ///< not in logs that are to be compared
};

struct OptionRow {
  uint32_t tag;
  llvm::StringLiteral name;
  OptionKind kind;
  OptionScope scope;
  OptionHandling handling;
  OptionSection section;
  LogForm log;
  uint8_t size;    ///< of the field in bytes
  uint16_t offset; ///< in GlobalOptions or StageOptions
  llvm::StringLiteral defaultText;
  llvm::StringLiteral help;

  bool isListed() const { return !defaultText.empty(); }
  /// Can an option string set it?
  bool isMutable() const { return section != OptionSection::Fixed; }
};

/// In the order in which they are listed.
llvm::ArrayRef<OptionRow> getOptionTable();

/// Null when no option has this tag or name.
const OptionRow *findOption(uint32_t Tag);
const OptionRow *findOption(llvm::StringRef Name);

/// The name of a tag, or an empty text.
llvm::StringRef getCompileOptionName(uint32_t Tag);

/// The option's field for a stage, or null when it has none. All stages share a global one.
void *getOptionField(CompileData &Data, const OptionRow &Option, unsigned Stage);
inline const void *getOptionField(const CompileData &Data, const OptionRow &Option,
                                  unsigned Stage) {
  return getOptionField(const_cast<CompileData &>(Data), Option, Stage);
}

struct ContextOptionRow {
  uint32_t tag;
  llvm::StringLiteral name;
  OptionKind kind;
  OptionHandling handling;
  uint8_t size;
  uint16_t offset; ///< in ContextOptions
  llvm::StringLiteral defaultText;
  llvm::StringLiteral help;

  bool isListed() const { return !help.empty(); }
};

llvm::ArrayRef<ContextOptionRow> getContextOptionTable();
const ContextOptionRow *findContextOption(uint32_t Tag);
const ContextOptionRow *findContextOption(llvm::StringRef Name);

/// Puts the value of a list's entry into a field.
void storeOptionValue(void *Field, unsigned Size, uint64_t Value);

/// Lists and texts that are being read, one in the other. A list that contains itself ends nowhere.
class NestedOptions {
public:
  NestedOptions(llvm::SmallVectorImpl<const void *> &Open, const void *List)
      : Open(Open), IsAllowed(Open.size() < MaxDepth && !llvm::is_contained(Open, List)) {
    Open.push_back(List);
  }
  ~NestedOptions() { Open.pop_back(); }
  NestedOptions(const NestedOptions &) = delete;
  NestedOptions &operator=(const NestedOptions &) = delete;

  bool isAllowed() const { return IsAllowed; }

private:
  static constexpr size_t MaxDepth = 32;
  llvm::SmallVectorImpl<const void *> &Open;
  const bool IsAllowed;
};

} // namespace zcc

#endif
