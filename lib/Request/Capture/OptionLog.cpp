//===- OptionLog.cpp - The options of contexts and requests in the log ----===//

#include "Request/Capture/OptionLog.h"
#include "Request/Capture/StructureWriter.h"
#include "Request/Options/DataText.h"
#include "Request/Options/OptionValues.h"
#include "Request/Options/ValueNames.h"
#include "Request/TagList.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;
using namespace zcc;
using ZGPUCompiler::Context;

// An option keeps its pointer as a 64-bit number. Nothing is tested here; null stays null, and
// callers must look for it.
template <typename T> static const T *getPointer(uint64_t Value) {
  return reinterpret_cast<const T *>(Value);
}

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

static std::string toHex(uint64_t Value) { return "0x" + utohexstr(Value, /*LowerCase=*/true); }

// Without data the size counts as zero, whatever the caller says, so nothing is read.
static void writeData(raw_ostream &OS, const void *Data, uint64_t Size) {
  writeDataText({static_cast<const char *>(Data), Data ? size_t(Size) : 0}, OS, ",", "",
                /*AllowBase64=*/true);
}

/// A value must be one word.
static void writeText(raw_ostream &OS, const char *Text) {
  // A null text is written as NULL. Blanks would end the word, so "a b" becomes "a{space}b".
  for (StringRef Rest = Text ? Text : "NULL"; !Rest.empty(); Rest = Rest.drop_front())
    switch (Rest.front()) {
    case ' ':
      OS << "{space}";
      break;
    case '\t':
      OS << "{tab}";
      break;
    case '\n':
      OS << "{newline}";
      break;
    case '\r':
      OS << "{return}";
      break;
    case '{':
      // A brace is replaced only where the text would otherwise read like one of the escapes
      // written here. Any other brace stays as it is.
      OS << (isTextEscape(Rest) ? "{brace}" : "{");
      break;
    default:
      OS << Rest.front();
    }
}

// The number follows even a known name, so a value that has no name can still be told from others.
// Only the low 32 bits of an option get here.
static void writeNamed(raw_ostream &OS, NameSet Set, const char *Unknown, uint32_t Value) {
  const StringRef Name = getValueName(Set, Value);
  OS << (Name.empty() ? Unknown : Name) << ':' << Value;
}

// The words must be in the order of these names, and there must be at least six of them.
static void writeStageWords(raw_ostream &OS, const ConstLimits &Words) {
  static constexpr const char *Names[] = {"VS", "HS", "DS", "GS", "PS", "CS"};
  for (size_t I = 0; I != std::size(Names); ++I)
    OS << (I ? "," : "") << Names[I] << ':' << toHex(Words.limits[I]);
}

/// Writes a value behind its name. Returns false for a null record, which has no line.
static bool writeValue(raw_ostream &OS, LogForm Form, const uint64_t &Value) {
  // Forms in this first switch take the value as it is, so zero has a line of its own. Forms that
  // follow a pointer belong in the second switch, behind the test for null. Text is the exception,
  // as writeText takes null.
  switch (Form) {
  case LogForm::Boolean:
    // Only the lowest byte counts: 0x100 is false.
    OS << (Value & 0xFF ? "true" : "false");
    return true;
  case LogForm::Number:
    // The bytes are taken from the value's own place in memory. On a little-endian machine the
    // first four are its low half, and the upper half isn't logged.
    writeData(OS, &Value, 4);
    return true;
  case LogForm::Address:
    writeData(OS, &Value, 8);
    return true;
  case LogForm::Text:
    writeText(OS, getPointer<char>(Value));
    return true;
  case LogForm::Hexadecimal:
    // The colon comes on top of the equals sign that writeLine has put there: 31 gives
    // "name=:0x1f".
    OS << ':' << toHex(Value);
    return true;
  case LogForm::Checksum:
    OS << toHex(uint32_t(Value));
    return true;
  case LogForm::Float:
    // The low 32 bits are the float's pattern: 0x3f800000 gives 1.000000e+00:0x3f800000. The
    // pattern keeps what the decimal digits round away.
    OS << format("%e", BitsToFloat(Value)) << ':' << toHex(uint32_t(Value));
    return true;
  case LogForm::Family:
    writeNamed(OS, NameSet::Family, "ASICFamilyUnknown", Value);
    return true;
  case LogForm::Client:
    writeNamed(OS, NameSet::Client, "ClientIDUnknown", Value);
    return true;
  default:
    break;
  }

  // Everything below reads through the pointer.
  if (!Value)
    return false;
  switch (Form) {
  case LogForm::Buffer: {
    const auto &Buffer = *getPointer<CSizedBuf>(Value);
    // A size without data is logged as zero, so that the number agrees with the bytes behind it.
    const uint64_t Size = Buffer.data ? Buffer.size : 0;
    OS << "Size:" << toHex(Size) << ',';
    writeData(OS, Buffer.data, Size);
    return true;
  }
  case LogForm::BufferReference: {
    const auto &Reference = *getPointer<BufferRef>(Value);
    OS << "Offset:" << Reference.offset << ",Size:" << Reference.size;
    return true;
  }
  case LogForm::StageWords:
    writeStageWords(OS, *getPointer<ConstLimits>(Value));
    return true;
  case LogForm::Masks: {
    const auto &Setting = *getPointer<InstrumentationSetting>(Value);
    OS << "ProfileMask:" << toHex(Setting.mask) << ",OutputMask:" << toHex(Setting.value);
    return true;
  }
  case LogForm::TokenStream: {
    const auto *Tokens = getPointer<uint32_t>(Value);
    // The second word is the length in words and counts the first two as well. A smaller length
    // would wrap around in the subtraction below.
    if (Tokens[1] < 2)
      return false;
    OS << "VerTok:" << toHex(Tokens[0]) << ",Len:" << toHex(Tokens[1]) << ',';
    // Length 5 leaves 4 * (5 - 2) = 12 bytes. The length is widened first, as four times a large
    // one doesn't fit into 32 bits.
    writeData(OS, Tokens + 2, 4 * (uint64_t(Tokens[1]) - 2));
    return true;
  }
  default:
    // Forms such as Texts and Structures are handled by writeOption and must not come to
    // writeLine.
    llvm_unreachable("An option without a value has no line");
  }
}

namespace {

/// One list, with those inside it.
class OptionWriter {
public:
  // The writer keeps references to the log and the context, so both must outlive it.
  OptionWriter(Instrumentation &Log, uint32_t Categories, const Context &C)
      : Log(Log), Categories(Categories), C(C) {}

  void writeLine(const Twine &Name, LogForm Form, uint64_t Value) {
    // The line is put together before any of it is logged. A null record thus leaves no trace, not
    // even its name.
    std::string Line;
    raw_string_ostream OS(Line);
    OS << Name << '=';
    if (writeValue(OS, Form, Value))
      write(OS.str() + "\n");
  }

  /// Texts stand for themselves, without the name of the option.
  void writeTexts(const OptionTexts *Texts) {
    // Null is allowed for the record, for its array and for single texts. The texts go out as they
    // are, without the escapes of writeText.
    if (Texts && Texts->texts)
      for (const char *Text : makeArrayRef(Texts->texts, Texts->count))
        if (Text) {
          write(Text);
          write("\n");
        }
  }

  void writeRequest(const TagList *List) { writeList(List, &OptionWriter::writeOption); }
  void writeContext(const TagList *List) { writeList(List, &OptionWriter::writeContextOption); }

private:
  // Requests and contexts are walked in the same way and differ only in the method that takes an
  // entry.
  void writeList(const TagList *List, void (OptionWriter::*writeEntry)(const OptionTag &)) {
    // A request that is refused for a list in itself is logged, too.
    const NestedOptions Nested(Open, List);
    // Without this test a list that contains itself would be followed without end.
    if (Nested.isAllowed())
      for (const OptionTag &Entry : getEntries(List))
        (this->*writeEntry)(Entry);
  }
  void writeOption(const OptionTag &Entry);
  void writeContextOption(const OptionTag &Entry);
  void write(const Twine &Text) { Log.logText(Categories, LogRecord::Option, Text); }
  void writeStageList(const TagList *List);
  void writeStructureOption(const OptionRow &Option, const StructuredOptionRef *Reference);
  void writeLayouts(const InputStructureLayoutList &List);

  Instrumentation &Log;
  const uint32_t Categories;
  const Context &C;
  // The lists being written at the moment. Inner lists go through the same writer, so a list is
  // recognized even when a stage's list leads back to it.
  SmallVector<const void *, 8> Open;
};

} // namespace

//===----------------------------------------------------------------------===//
// Structures
//===----------------------------------------------------------------------===//

void OptionWriter::writeStructureOption(const OptionRow &Option,
                                        const StructuredOptionRef *Reference) {
  // Without the driver's bindings no structure can be read. This is tested before the reference,
  // so the note appears even for an option whose pointer is null.
  const InputStructureBindings *Bindings = C.structureBindings.get();
  if (!Bindings)
    return write("<!-- Loader is not initialized. Unable to dump structure -->\n");
  if (!Reference || !Reference->data)
    return;
  // A kind that belongs to the option itself goes first. The one in the reference counts only if
  // the option leaves it open.
  uint32_t Kind = getOptionStructure(Option.tag);
  if (!Kind)
    Kind = Reference->kind;
  std::string Text;
  raw_string_ostream OS(Text);
  if (Option.log == LogForm::Structures) {
    const auto *First = static_cast<const char *>(Reference->data);
    // The distance between elements is the size that the bindings give for this kind. With 48
    // bytes, element 2 starts at byte 96. Size zero means that there is no layout to go by.
    if (const uint64_t Stride = Bindings->getSize(Kind)) {
      OS << '<' << Option.name << " count=\"" << Reference->count << "\">\n";
      for (uint64_t I = 0; I != Reference->count; ++I)
        writeStructure(OS, *Bindings, Kind, First + I * Stride, Option.name, "  ");
      OS << "</" << Option.name << ">\n";
    } else {
      OS << "<!-- Unable to find structure layout for " << Option.name << "-->\n";
    }
  } else if (getBuiltinStructureDescription(Kind).fields.empty()) {
    // A single structure needs no distance, so here the built-in description decides whether the
    // kind is known.
    OS << "<!-- Unknown structured pointer \"" << Option.name << "\" -->\n";
  } else {
    writeStructure(OS, *Bindings, Kind, Reference->data, Option.name);
  }
  write(OS.str());
}

//===----------------------------------------------------------------------===//
// Requests
//===----------------------------------------------------------------------===//

StringRef zcc::getSlotName(unsigned Slot) {
  // The order is that of the slots, with each binning shader right behind its ordinary one: 10 is
  // FragmentShader and 11 BinningFragmentShader. A new slot needs its name here, since the
  // compiler would fill the gap with a null pointer and the assertion wouldn't notice.
  static constexpr const char *Names[NumSlots] = {"DefaultShader",
                                                  "BinningShader",
                                                  "VertexShader",
                                                  "BinningVertexShader",
                                                  "TessControlShader",
                                                  "BinningTessControlShader",
                                                  "TessEvalShader",
                                                  "BinningTessEvalShader",
                                                  "GeometryShader",
                                                  "BinningGeometryShader",
                                                  "FragmentShader",
                                                  "BinningFragmentShader",
                                                  "ComputeShader",
                                                  "BinningComputeShader",
                                                  "MeshAmplificationShader",
                                                  "BinningMeshAmplificationShader",
                                                  "MeshShader",
                                                  "BinningMeshShader",
                                                  "MeshFragmentShader",
                                                  "BinningMeshFragmentShader"};
  assert(Slot < std::size(Names) && "A program has no such slot");
  return Names[Slot];
}

void OptionWriter::writeStageList(const TagList *List) {
  if (!List)
    return;
  // stageSlot is asked only about stages in range. The number is logged in either case, so an
  // unknown stage can still be identified.
  const StringRef Name =
      List->stage < NumStages ? getSlotName(stageSlot(List->stage)) : "ShaderStageUnknown";
  // The frame has its own kinds of records, while the entries between are logged as options. It is
  // written before the list is examined, so a refused list shows as an empty frame.
  Log.logText(Categories, LogRecord::Start,
              "<CompilerStageOptionList stage=" + Name + ":" + Twine(List->stage) + ">\n");
  writeRequest(List);
  Log.logText(Categories, LogRecord::End, "</CompilerStageOptionList>\n");
}

void OptionWriter::writeOption(const OptionTag &Entry) {
  const OptionRow *Option = findOption(Entry.tag);
  // A tag that isn't in the table is logged with its number as a signed one and all eight bytes of
  // its value. This holds for comparable logs, too.
  if (!Option)
    return writeLine("unknown_compiler_input_" + Twine(int32_t(Entry.tag)), LogForm::Address,
                     Entry.value);
  // Lists within lists are followed here, whatever form the table gives them. Their tags must be
  // in the table all the same, because the search above comes first.
  switch (Entry.tag) {
  case CompileOption::OptionList:
    return writeRequest(getPointer<TagList>(Entry.value));
  case CompileOption::CompilerStageOptionList:
    return writeStageList(getPointer<TagList>(Entry.value));
  }
  switch (Option->log) {
  case LogForm::None:
    return;
  case LogForm::Texts:
    return writeTexts(getPointer<OptionTexts>(Entry.value));
  case LogForm::Structure:
  case LogForm::Structures:
    return writeStructureOption(*Option, getPointer<StructuredOptionRef>(Entry.value));
  case LogForm::Address:
    // Addresses change from run to run and would make equal requests look different.
    if (C.EnableComparableLog)
      return;
    break;
  default:
    break;
  }
  writeLine(Option->name, Option->log, Entry.value);
}

void zcc::logCompilerOptions(Instrumentation &Log, uint32_t Categories, const Context &C,
                             const TagList *List) {
  // When nobody listens, neither the list nor anything it points to is read.
  if (Log.isEnabled(Categories))
    OptionWriter(Log, Categories, C).writeRequest(List);
}

//===----------------------------------------------------------------------===//
// Contexts
//===----------------------------------------------------------------------===//

static LogForm getLogForm(const ContextOptionRow &Option) {
  // A kind that isn't named here is logged as an address: eight bytes, and no line in a comparable
  // log. A new kind whose values are the same in each run needs a case of its own.
  switch (Option.kind) {
  case OptionKind::Flag:
    return LogForm::Boolean;
  case OptionKind::Number:
    return LogForm::Number;
  case OptionKind::Family:
    return LogForm::Family;
  case OptionKind::Buffer:
    return LogForm::Buffer;
  case OptionKind::InstrumentationPair:
    return LogForm::Masks;
  default:
    return LogForm::Address;
  }
}

/// Names for what a driver has laid out, with its own numbers beside them.
void OptionWriter::writeLayouts(const InputStructureLayoutList &List) {
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "<InputStructureLayouts count=\"" << List.count << "\">\n";
  // A count without an array is treated as no layouts, though the line above still shows the
  // driver's count. The elements below are handled alike.
  for (const InputStructureLayout &Layout :
       makeArrayRef(List.layouts, List.layouts ? List.count : 0)) {
    const BuiltinStructure Structure = getBuiltinStructureDescription(Layout.kind);
    OS << "  <InputStructureLayout structureName=\"" << Layout.kind << "\" name=\""
       << (Structure.name.empty() ? "UNKNOWN-STRUCTURE" : Structure.name) << "\" numElements=\""
       << Layout.elementCount << "\" structureSize=\"" << Layout.size << "\">\n";
    for (const InputStructureElement &Element :
         makeArrayRef(Layout.elements, Layout.elements ? Layout.elementCount : 0)) {
      // Elements are matched by their number, not by their place in the list. The offset, width
      // and variable name are the driver's; only the type's name comes from the built-in
      // description.
      const auto *Field =
          find_if(Structure.fields, [&](const auto &Field) { return Field.id == Element.id; });
      OS << "    <InputStructureElement elementName=\"" << Element.id << "\" size=\""
         << Element.width << "\" offset=\"" << Element.offset << "\" varName=\""
         << (Element.name ? Element.name : "NULL") << "\" type=\""
         << (Field == Structure.fields.end() ? "UNKNOWN-ELEMENT" : StringRef(Field->typeName))
         << '"';
      if (const InputStructureElementType *Type = Element.type) {
        // The shape holds a flag and a count: 69 is 64 + 5, an array with the number 5. Without
        // the flag the low bits aren't logged.
        constexpr uint32_t ArrayBit = 64, CountMask = 63;
        const bool IsArray = Type->shape & ArrayBit;
        OS << " isArray=\"" << (IsArray ? "true" : "false") << '"';
        if (IsArray)
          OS << " arraySizeName=\"" << (Type->shape & CountMask) << '"';
        // Kind zero means that the element isn't itself a structure.
        if (Type->kind) {
          const StringRef Child = getBuiltinStructureDescription(Type->kind).name;
          OS << " structureName=\"" << Type->kind << "\" childName=\""
             << (Child.empty() ? "UNKNOWN-CHILD" : Child) << '"';
        }
      }
      OS << "/>\n";
    }
    OS << "  </InputStructureLayout>\n";
  }
  OS << "</InputStructureLayouts>\n";
  write(OS.str());
}

void OptionWriter::writeContextOption(const OptionTag &Entry) {
  // These tags are dealt with before the table is searched, so they needn't be in it. In
  // writeOption the search comes first.
  switch (Entry.tag) {
  case ContextOption::OptionList:
    return writeContext(getPointer<TagList>(Entry.value));
  case ContextOption::ZCCOptionStringList:
    return writeTexts(getPointer<OptionTexts>(Entry.value));
  case ContextOption::InputStructureLayouts:
    if (Entry.value)
      writeLayouts(*getPointer<InputStructureLayoutList>(Entry.value));
    return;
  }
  const ContextOptionRow *Option = findContextOption(Entry.tag);
  if (!Option)
    return writeLine("unknown_context_input_" + Twine(int32_t(Entry.tag)), LogForm::Address,
                     Entry.value);
  const LogForm Form = getLogForm(*Option);
  // As with requests, a comparable log leaves out addresses. Unknown tags have been written above
  // and don't come to this test.
  if (Form != LogForm::Address || !C.EnableComparableLog)
    writeLine(Option->name, Form, Entry.value);
}

void zcc::logContextOptions(Instrumentation &Log, uint32_t Categories, const Context &C,
                            const TagList *List) {
  // Contexts have their own tags and table, so a context's list must come here and not to
  // logCompilerOptions.
  if (Log.isEnabled(Categories))
    OptionWriter(Log, Categories, C).writeContext(List);
}
