//===- OptionDocument.cpp - Options of a request as text ------------------===//

#include "Request/Options/OptionDocument.h"
#include "Request/Options/OptionValues.h"
#include "Request/TagList.h"
#include "llvm/ADT/StringMap.h"

using namespace llvm;
using namespace zcc;

static constexpr char Blanks[] = " \t\n\r";

namespace {

/// A text, with answers to what would otherwise be searched for again at each of its words.
class Document {
public:
  explicit Document(StringRef Text) : Text(Text) {
    for (size_t At = Text.find("</"); At != StringRef::npos; At = Text.find("</", At + 2)) {
      const StringRef Name = Text.drop_front(At + 2);
      LastEndTags[Name.take_front(Name.find_first_of("> \r\n\t/"))] = At;
    }
    LastCommentEnd = Text.rfind("-->");
  }

  size_t getOffset(StringRef Rest) const { return Rest.data() - Text.data(); }
  unsigned getLine(StringRef Rest) {
    if (getOffset(Rest) < Counted)
      Line = 1, Counted = 0;
    Line += Text.slice(Counted, getOffset(Rest)).count('\n');
    Counted = getOffset(Rest);
    return Line;
  }
  StringRef getText() const { return Text; }

  /// Can the comment end with which Rest begins?
  bool isCommentClosed(StringRef Rest) const {
    return LastCommentEnd != StringRef::npos && LastCommentEnd >= getOffset(Rest) + 4;
  }
  /// Can the element end with which Rest begins?
  bool isElementClosed(StringRef Rest) {
    const size_t Start = getOffset(Rest);
    if (TagEnd < Start || !HasTagEnd) {
      TagEnd = findXmlTagEnd(Text, Start);
      HasTagEnd = true;
    }
    if (TagEnd == StringRef::npos)
      return false;
    const StringRef Name = Rest.drop_front();
    const auto End = LastEndTags.find(Name.take_front(Name.find_first_of("> \r\n\t/")));
    return Text[TagEnd - 1] == '/' || (End != LastEndTags.end() && End->second > TagEnd);
  }

private:
  const StringRef Text;
  StringMap<size_t> LastEndTags;
  size_t LastCommentEnd;
  size_t TagEnd = 0; ///< of the next start tag
  bool HasTagEnd = false;
  size_t Counted = 0; ///< the place up to which the lines are counted
  unsigned Line = 1;
};

} // namespace

static uint32_t readDocument(CompileData &Data, Document &Outer, StringRef Text);

/// Behind a message about a piece of the text.
static void reportLine(const CompileData &Data, Document &Outer, StringRef Where) {
  Data.context->print("(line " + Twine(Outer.getLine(Where)) + " of the option text)\n");
}

//===----------------------------------------------------------------------===//
// Names that no option has
//===----------------------------------------------------------------------===//

static void printAvailableCompileOptions(ZGPUCompiler::Context &Context) {
  Context.optionsListed = true;
  Context.print("Currently available options are: \n");
  for (const OptionRow &Option : getOptionTable())
    if (Option.isListed())
      Context.print("\t" + Option.name + " (" + Option.defaultText + "):\t" + Option.help + "\n");
}

static void reportUnrecognizedCompileOption(CompileData &Data, Document &Outer, StringRef Name) {
  Data.context->print("Unrecognized ZCC Compile option '" + Name + "' ignored.\n");
  reportLine(Data, Outer, Name);
  if (!Data.context->optionsListed)
    printAvailableCompileOptions(*Data.context);
}

//===----------------------------------------------------------------------===//
// Words
//===----------------------------------------------------------------------===//

/// Reads `name=value`. Returns false when the text must not be read further.
static bool readWord(CompileData &Data, Document &Outer, StringRef Word, uint32_t &Code) {
  const auto [Name, Text] = Word.split('=');
  const OptionRow *Option = findOption(Name);
  if (!Option) {
    reportUnrecognizedCompileOption(Data, Outer, Name);
    Code |= Result::Ignored;
    return true;
  }
  if (Option->kind == OptionKind::Ignored || Option->kind == OptionKind::Element)
    return true;
  if (Option->kind == OptionKind::Unsupported) {
    const char *What = Option->tag == CompileOption::OptionList          ? "OptionList"
                       : Option->tag == CompileOption::LLVMOptionStrings ? "OptStrings"
                                                                         : "SROptStrings";
    Data.context->print(Twine(What) + " parsing is unsupported\n");
    reportLine(Data, Outer, Name);
    Code = Result::Failed;
    return false;
  }

  OptionTag Entry = {Option->tag, 0, 0};
  const ValueReader Reader = {*Data.context, Data.arena, Data.ValidateASICIDOption};
  const uint32_t Parsed = Reader.parse(Option->kind, Text, Entry.value);
  if (Result::failed(Parsed)) {
    Code = Parsed;
    return false;
  }
  if (Parsed) {
    Data.context->print("Unable to parse " + Name + " value '" + Text + "', option ignored.\n");
    reportLine(Data, Outer, Name);
    return true;
  }
  const TagList List = {&Entry, 1, 0};
  Code |= processOptionTagList(Data, &List);
  return true;
}

//===----------------------------------------------------------------------===//
// Elements
//===----------------------------------------------------------------------===//

void zcc::storeStructuredOptionText(CompileData &Data, StringRef Name, StringRef Element) {
  const OptionRow *Option = findOption(Name);
  if (Option && Option->kind == OptionKind::Element)
    Data.structuredOptionTexts[Option->name] = Element;
}

/// Options of one stage, behind a start tag that names it.
static bool readStageList(CompileData &Data, Document &Outer, StringRef &Text, uint32_t &Code) {
  std::string Errors;
  XmlElement List;
  if (!findXmlElement(Text, "CompilerStageOptionList", List, Errors))
    return false;
  uint32_t Stage;
  Data.currentStage = getXmlAttributeUInt(List.attributes, "stage", Stage) ? Stage : NoStage;
  Code |= readDocument(Data, Outer, List.content);
  Data.currentStage = NoStage;
  Text = List.rest;
  return true;
}

/// Reads an element. When it isn't closed, its start tag is passed over, and the words inside
/// count.
static bool readElement(CompileData &Data, Document &Outer, StringRef &Text, uint32_t &Code) {
  std::string Errors;
  XmlElement Element;
  if (Outer.isElementClosed(Text)) {
    if (readStageList(Data, Outer, Text, Code))
      return true;
    if (readXmlElement(Text, Element, Errors)) {
      storeStructuredOptionText(Data, Element.name, Text.drop_back(Element.rest.size()));
      Data.structuredOptionDocuments[Element.name] = Outer.getText().data();
      Text = Element.rest;
      return true;
    }
  }
  static constexpr char NameEnds[] = "/> \r\n\t";
  const StringRef Name = Text.drop_front().ltrim(NameEnds);
  const size_t NameEnd = Name.find_first_of(NameEnds);
  Data.context->print("Element '" + Name.take_front(NameEnd) + "' without an end ignored.\n");
  reportLine(Data, Outer, Text);
  Text = NameEnd == StringRef::npos ? StringRef() : Name.drop_front(NameEnd + 1);
  return false;
}

//===----------------------------------------------------------------------===//
// Documents
//===----------------------------------------------------------------------===//

static uint32_t readDocument(CompileData &Data, Document &Outer, StringRef Text) {
  const NestedOptions Nested(Data.openOptions, Text.data());
  if (!Nested.isAllowed()) {
    Data.context->print("Option text nested too deeply, or in itself\n");
    return Result::InvalidRequest;
  }
  uint32_t Code = Result::Success;
  for (Text = Text.ltrim(Blanks); !Text.empty(); Text = Text.ltrim(Blanks)) {
    if (Text.startswith("<!--") && Outer.isCommentClosed(Text)) {
      Text = Text.drop_front(std::min(Text.size(), Text.find("-->", 4) + 3));
      continue;
    }
    if (Text.startswith("<") && readElement(Data, Outer, Text, Code))
      continue;
    const StringRef Word = Text.take_front(Text.find_first_of(Blanks));
    Text = Text.drop_front(Word.size());
    if (!Word.empty() && !readWord(Data, Outer, Word, Code))
      return Code;
  }
  return Code;
}

uint32_t zcc::readOptionDocument(CompileData &Data, StringRef Text) {
  Document Outer(Text);
  return readDocument(Data, Outer, Text);
}

uint32_t zcc::readCompileOptionStringList(CompileData &Data, ArrayRef<const char *> Texts) {
  uint32_t Code = Result::Success;
  for (const char *Text : Texts) {
    assert(Text && "StringRef cannot be built from a NULL argument");
    Code |= readOptionDocument(Data, Text);
  }
  return Code;
}
