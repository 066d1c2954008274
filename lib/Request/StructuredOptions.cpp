//===- StructuredOptions.cpp - Options that are whole structures ----------===//

#include "Request/StructuredOptions.h"
#include "Request/Capture/StructureReader.h"

using namespace llvm;
using namespace zcc;

/// Tells once what is wrong with an option's text.
static void reportText(CompileData &Data, StringRef Name, StringRef Where, StringRef Errors) {
  const char *&Document = Data.structuredOptionDocuments[Name];
  if (!Document)
    return;
  const StringRef Before(Document, Where.data() - Document);
  constexpr size_t MostShown = 60;
  Data.context->print("Unable to read '" + Where.trim().take_front(MostShown) + "' in " + Name +
                      ". " + Errors.trim() + "\n(line " + Twine(1 + Before.count('\n')) +
                      " of the option text)\n");
  Document = nullptr;
}

/// Reads an option from its text, else from the driver's structure. The record stays as it is when
/// the request has neither.
static uint32_t
readOption(CompileData &Data, StringRef Name, const StructuredOptionRef *Reference,
           bool *NotPresent,
           function_ref<uint32_t(const XmlElement &, const ValueReader &, std::string &)> readText,
           function_ref<uint32_t(const InputStructureBindings &)> readReference) {
  if (NotPresent)
    *NotPresent = false;
  const InputStructureBindings *Bindings = Data.context->structureBindings.get();
  if (!Bindings)
    return Result::Missing;

  const StringRef Text = Data.structuredOptionTexts.lookup(Name);
  if (!Text.empty()) {
    std::string Errors;
    XmlElement Element;
    if (!readXmlElement(Text, Element, Errors))
      return TextResult::NoElement;
    StringRef Unreadable;
    uint32_t Code = readText(Element, {*Data.context, Data.arena, false, &Unreadable}, Errors);
    if (!Errors.empty())
      Code |= TextResult::NoElement;
    if (Code)
      reportText(Data, Name, Unreadable.empty() ? Text : Unreadable, Errors);
    return Code;
  }
  if (Reference)
    return readReference(*Bindings);
  if (NotPresent)
    *NotPresent = true;
  return Result::Success;
}

static uint32_t readStructureOption(CompileData &Data, StringRef Name,
                                    const StructuredOptionRef *Reference, uint32_t Kind,
                                    void *Record, bool *NotPresent) {
  if (Reference && !Reference->data)
    Reference = nullptr;
  return readOption(
      Data, Name, Reference, NotPresent,
      [&](const XmlElement &Element, const ValueReader &Reader, std::string &Errors) {
        return readXmlStructure(Element, Kind, Record, Reader, Errors);
      },
      [&](const InputStructureBindings &Bindings) {
        return readStructure(Bindings, Kind, Reference->data, Record, Data.arena);
      });
}

#define STRUCTURE_OPTION(Name, Kind, Type)                                                         \
  uint32_t CompileData::get##Name(Type &Record, bool *NotPresent) {                                \
    return readStructureOption(*this, #Name, Name, StructureKind::Kind, &Record, NotPresent);      \
  }
#include "Request/StructuredOptions.def"

/// The text says how many elements count, whatever their names are.
static uint32_t readXmlList(const XmlElement &Element, uint32_t Kind, void *&Records,
                            uint64_t &Count, const ValueReader &Reader, std::string &Errors) {
  uint32_t Stated = 0;
  if (!getXmlAttributeUInt(Element.attributes, "count", Stated))
    return TextResult::NoElement;
  SmallVector<XmlElement, 8> Children;
  StringRef Content = Element.content;
  for (XmlElement Child; Children.size() != Stated; Content = Child.rest) {
    if (!readXmlElement(Content, Child, Errors))
      return TextResult::NoElement;
    Children.push_back(Child);
  }
  Count = Stated;
  return readXmlStructures(Children, Kind, Records, Reader, Errors);
}

static uint32_t readListOption(CompileData &Data, StringRef Name,
                               const StructuredOptionRef *Reference, uint32_t Kind, void *&Records,
                               uint64_t &Count, bool *NotPresent) {
  return readOption(
      Data, Name, Reference, NotPresent,
      [&](const XmlElement &Element, const ValueReader &Reader, std::string &Errors) {
        return readXmlList(Element, Kind, Records, Count, Reader, Errors);
      },
      [&](const InputStructureBindings &Bindings) -> uint32_t {
        Count = Reference->count;
        if (Count && !Reference->data)
          return TextResult::NoElement;
        return readStructures(Bindings, Kind, Reference->data, Count, Records, Data.arena);
      });
}

#define STRUCTURE_LIST_OPTION(Name, Kind, Type)                                                    \
  uint32_t CompileData::get##Name(ArrayRef<Type> &List, bool *NotPresent) {                        \
    void *Records = nullptr;                                                                       \
    uint64_t Count = 0;                                                                            \
    const uint32_t Code =                                                                          \
        readListOption(*this, #Name, Name, StructureKind::Kind, Records, Count, NotPresent);       \
    List = {static_cast<const Type *>(Records), Records ? Count : 0};                              \
    return Code;                                                                                   \
  }
#include "Request/StructuredOptions.def"
