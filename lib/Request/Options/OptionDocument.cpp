//===- OptionDocument.cpp - Options of a request as text ------------------===//

#include "Request/Options/OptionDocument.h"
#include "Request/Options/OptionValues.h"
#include "Request/TagList.h"

using namespace llvm;
using namespace zcc;

static constexpr char Blanks[] = " \t\n\r";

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

static void reportUnrecognizedCompileOption(CompileData &Data, StringRef Name) {
  Data.context->print("Unrecognized ZCC Compile option '" + Name + "' ignored.\n");
  if (!Data.context->optionsListed)
    printAvailableCompileOptions(*Data.context);
}

//===----------------------------------------------------------------------===//
// Words
//===----------------------------------------------------------------------===//

/// Reads `name=value`. Returns false when the text must not be read further.
static bool readWord(CompileData &Data, StringRef Word, uint32_t &Code) {
  const auto [Name, Text] = Word.split('=');
  const OptionRow *Option = findOption(Name);
  if (!Option) {
    reportUnrecognizedCompileOption(Data, Name);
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
static bool readStageList(CompileData &Data, StringRef &Text, uint32_t &Code) {
  std::string Errors;
  XmlElement List;
  if (!findXmlElement(Text, "CompilerStageOptionList", List, Errors))
    return false;
  uint32_t Stage;
  Data.currentStage = getXmlAttributeUInt(List.attributes, "stage", Stage) ? Stage : NoStage;
  Code |= readOptionDocument(Data, List.content);
  Data.currentStage = NoStage;
  Text = List.rest;
  return true;
}

/// Reads an element. When it isn't closed, its start tag is passed over, and the words inside
/// count.
static bool readElement(CompileData &Data, StringRef &Text) {
  std::string Errors;
  const StringRef Start = skipXmlSpaceAndComments(Text, Errors);
  if (!Start.startswith("<"))
    return false;
  XmlElement Element;
  if (readXmlElement(Start, Element, Errors)) {
    storeStructuredOptionText(Data, Element.name, Start.drop_back(Element.rest.size()));
    Text = Element.rest;
    return true;
  }
  static constexpr char NameEnds[] = "/> \r\n\t";
  const StringRef Rest = Start.drop_front().ltrim(NameEnds);
  const size_t NameEnd = Rest.find_first_of(NameEnds);
  Text = NameEnd == StringRef::npos ? StringRef() : Rest.drop_front(NameEnd + 1);
  return false;
}

//===----------------------------------------------------------------------===//
// Documents
//===----------------------------------------------------------------------===//

uint32_t zcc::readOptionDocument(CompileData &Data, StringRef Text) {
  const NestedOptions Nested(Data.openOptions, Text.data());
  if (!Nested.isAllowed()) {
    Data.context->print("Option text nested too deeply, or in itself\n");
    return Result::InvalidRequest;
  }
  uint32_t Code = Result::Success;
  while (!Text.empty()) {
    if (readStageList(Data, Text, Code) || readElement(Data, Text))
      continue;
    const StringRef Word = Text.take_front(Text.find_first_of(Blanks));
    Text = Text.drop_front(std::min(Text.size(), Word.size() + 1));
    if (!Word.empty() && !readWord(Data, Word, Code))
      return Code;
  }
  return Code;
}

uint32_t zcc::readCompileOptionStringList(CompileData &Data, ArrayRef<const char *> Texts) {
  uint32_t Code = Result::Success;
  for (const char *Text : Texts) {
    assert(Text && "StringRef cannot be built from a NULL argument");
    Code |= readOptionDocument(Data, Text);
  }
  return Code;
}
