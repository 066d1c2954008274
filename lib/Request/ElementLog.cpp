//===- ElementLog.cpp - Lists of records in the compile log ---------------===//

#include "Request/ElementLog.h"
#include "Request/ElementFields.h"
#include "Request/Options/DataText.h"
#include "Request/Options/ValueNames.h"

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// One element
//===----------------------------------------------------------------------===//

namespace {

/// Writes an element with an attribute a line.
class ElementWriter {
public:
  // Has the same value as in TextFields, which reads what this class writes.
  static constexpr bool IsText = true;

  // Indent is the column for every attribute after the first, which stays on the line of the tag.
  // OS writes into Text, so Text must be declared before it.
  ElementWriter(StringRef Name, unsigned Indent) : Indent(Indent), OS(Text) {
    OS << "  <" << Name << ' ';
  }

  void add(StringRef Name, StringRef Value) {
    if (HasAttribute)
      OS << '\n' << std::string(Indent, ' ');
    HasAttribute = true;
    OS << Name << "=\"" << Value << '"';
  }
  void addData(StringRef Name, const void *Data, uint64_t Size) {
    std::string Value;
    raw_string_ostream Stream(Value);
    // Null data still gives an attribute, but an empty one. The readers in ElementLists.cpp take
    // that as no data.
    if (Data)
      writeDataText({static_cast<const char *>(Data), size_t(Size)}, Stream, ",", "",
                    /*AllowBase64=*/true);
    add(Name, Stream.str());
  }

  // Visits the fields of a record.
  void number(StringRef Name, uint32_t Value, const uint64_t *, uint32_t = 0,
              std::optional<NameSet> Names = {}) {
    // With a set of names the value is written as name:number, else as the number alone. Value is
    // unsigned, so an elementType of -1 appears as 4294967295.
    if (!Name.empty())
      add(Name, ((Names ? getValueName(*Names, Value) + ":" : "") + Twine(Value)).str());
  }
  void flag(StringRef Name, bool Value, const uint64_t *) {
    if (!Name.empty())
      add(Name, Value ? "true" : "false");
  }
  // A null name makes an empty StringRef and is written as an empty attribute, which
  // TextFields::text reads back as null.
  void text(StringRef Name, const char *Value, const uint64_t *) { add(Name, Value); }
  template <typename Question> void answer(StringRef Name, Question Ask) {
    flag(Name, Ask(), nullptr);
  }

  std::string finish() {
    OS << "/>\n";
    // Moves the text out, so the writer can't be used afterwards.
    return std::move(OS.str());
  }

private:
  const unsigned Indent;
  bool HasAttribute = false;
  std::string Text;
  raw_string_ostream OS;
};

} // namespace

static void addData(ElementWriter &Writer, const BindGroupElement &E) {
  // 12 bytes for each element, the 3 words that readBindGroupElementXml expects. sizeof doesn't
  // evaluate its operand, so a null pointer does no harm here.
  Writer.addData("colorSpaceTransform", E.colorSpaceTransform,
                 sizeof(*E.colorSpaceTransform) * uint64_t(E.elementCount));
}
static void addData(ElementWriter &Writer, const SpecializationElement &E) {
  Writer.addData("resourceValue", E.resourceValue, E.resourceValueSize);
  // The reader needs the size in bytes, as it can't be told from the number of words.
  Writer.number("resourceValueSize", E.resourceValueSize, nullptr);
}
// Chosen for records that have nothing but fields; the overloads above win for their own types.
template <typename T> static void addData(ElementWriter &, const T &) {}

// 19 is the width of the two spaces, '<', the 15 letters of the name and a space, so that
// attributes line up below the first. The braces build the writer in place, which is needed
// because its stream can't be copied.
static ElementWriter startElement(const BindGroupElement &) { return {"bindlessElement", 19}; }
static ElementWriter startElement(const AuxBindGroupElement &) { return {"auxBindGroupEntry", 23}; }
static ElementWriter startElement(const SpecializationElement &) {
  return {"specializationEntry", 23};
}
static ElementWriter startElement(const ReservedLocation &) {
  return {"reservedLocationEntry", 23};
}
static ElementWriter startElement(const FragDataBinding &) { return {"fragDataEntry", 17}; }
static ElementWriter startElement(const InputAttachment &) { return {"inputAttachmentEntry", 24}; }

// Takes a copy, so visitFields can't change the record in the list. The overloads of startElement
// and addData must be declared above, since they aren't in the namespace of the records.
template <typename T> static std::string writeElement(const CompileData &Data, T E) {
  ElementWriter Writer = startElement(E);
  visitFields(Writer, Data, E);
  addData(Writer, E);
  return Writer.finish();
}

static std::string writeElement(const CompileData &, const TFDataVarying &E) {
  ElementWriter Writer("tfDataEntry", 0);
  // Passes the length, because a name that came from a text need not end with a null byte.
  Writer.add("name", {E.name, size_t(E.nameLength)});
  return Writer.finish();
}

//===----------------------------------------------------------------------===//
// Lists
//===----------------------------------------------------------------------===//

void zcc::logElementLists(Instrumentation &Log, uint32_t Categories, CompileData &Data) {
  // Returns before any list is read, so a disabled log costs nothing and prints no messages about
  // damaged lists.
  if (!Log.isEnabled(Categories))
    return;
  auto logList = [&](StringRef Section, const Twine &Attributes, const auto &List) {
    // An empty list leaves no section at all.
    if (List.empty())
      return;
    Log.logText(Categories, LogRecord::Start, "<" + Section + Attributes + ">\n");
    for (const auto &Element : List)
      Log.logText(Categories, LogRecord::Option, writeElement(Data, Element));
    Log.logText(Categories, LogRecord::End, "</" + Section + ">\n");
  };

  // Reads the lists anew into its own vectors and doesn't touch Data.lists. Results are ignored:
  // what could be read is logged, and a failure doesn't stop the log.
  LinkInput Input;
  readBindGroupElements(Input.bindGroupElements, Data);
  logList("bindlessData", "", Input.bindGroupElements);
  // Other requests log their bind groups only.
  if (Data.ClientID != RequestKind::ZGLCLink && Data.ClientID != RequestKind::ZGLCCreateLib &&
      Data.ClientID != RequestKind::ZGLCLinkLib)
    return;

  // Must come before the line is written, since reading a text can set TFDataIsInterleaved.
  readTFDataVaryings(Input.tfDataVaryings, Data);
  logList("tfData", " isInterleaved=" + Twine(int(Data.TFDataIsInterleaved)), Input.tfDataVaryings);
  readFragDataBindings(Input.fragDataBindings, Data);
  logList("fragData", "", Input.fragDataBindings);
  readInputAttachments(Input.inputAttachments, Data);
  logList("inputAttachments", "", Input.inputAttachments);
  readSpecializationElements(Input.specializationElements, Data);
  logList("specializationElements", "", Input.specializationElements);
  // Each stage that has reserved locations gets a section of its own, marked with the number of
  // the stage.
  for (unsigned Stage = 0; Stage != NumStages; ++Stage) {
    readReservedLocations(Input.reservedLocations[Stage], Data, Stage);
    logList("reservedLocations", " stage=" + Twine(Stage), Input.reservedLocations[Stage]);
  }
  readAuxBindGroupElements(Input.auxBindGroupElements, Data);
  logList("auxBindGroupElements", "", Input.auxBindGroupElements);
}
