//===- StructuredOptions.cpp - Options that are whole structures ----------===//

#include "Request/StructuredOptions.h"
#include "Request/Context.h"
#include "Request/InputStructures.h"
#include "Request/Options/OptionValues.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// What all have in common
//===----------------------------------------------------------------------===//

/// Reads an option from its text, else from the driver's structure. The record stays as it is when
/// the request has neither.
template <typename T>
static uint32_t readStructuredOption(
    CompileData &Data, StringRef Name, const StructuredOptionRef *Reference, T &Record,
    bool *NotPresent, function_ref<uint32_t(const XmlElement &, std::string &, T &)> readText,
    function_ref<uint32_t(const InputStructureBindings &, const void *, T &)> readStructure) {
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
    const uint32_t Code = readText(Element, Errors, Record);
    return Errors.empty() ? Code : Code | TextResult::NoElement;
  }
  if (Reference && Reference->data)
    return readStructure(*Bindings, Reference->data, Record);
  if (NotPresent)
    *NotPresent = true;
  return Result::Success;
}

static uint32_t readNumber(StringRef Attributes, StringRef Name, uint32_t &Value) {
  return readXmlNumber(getXmlAttribute(Attributes, Name), Value);
}

/// Calls Read for each child of this name.
static uint32_t readChildren(StringRef Content, StringRef Name, std::string &Errors,
                             function_ref<uint32_t(const XmlElement &)> Read) {
  uint32_t Code = Result::Success;
  for (XmlElement Child; readXmlElement(Content, Child, Errors); Content = Child.rest)
    if (Child.name == Name)
      Code |= Read(Child);
  return Code;
}

/// Reads the length and the address of an array.
template <typename T>
static uint32_t readArray(const DriverStructure &Structure, uint32_t Id, const T *&First,
                          uint32_t &Count) {
  if (Structure.readCount(Id, Count))
    return TextResult::NoElement;
  return Structure.read(Id, First, /*IsRequired=*/true);
}

//===----------------------------------------------------------------------===//
// Buffers
//===----------------------------------------------------------------------===//

namespace {

struct BufferField {
  StringLiteral Name;
  uint32_t HardwareBufferRecord::*Member;
  bool IsRequired;
  uint32_t Default;
};
/// In the order of the driver's fields.
constexpr BufferField BufferFields[] = {
    {"bufferType", &HardwareBufferRecord::bufferType, true, 0},
    {"bufferLocation", &HardwareBufferRecord::bufferLocation, true, 0},
    {"resourceIndex", &HardwareBufferRecord::resourceIndex, false, 0},
    {"bindlessBase", &HardwareBufferRecord::bindlessBase, false, NotGiven},
    {"bindlessOffset", &HardwareBufferRecord::bindlessOffset, false, 0},
    {"bufferOffset", &HardwareBufferRecord::bufferOffset, true, 0},
    {"pointerOffset", &HardwareBufferRecord::pointerOffset, false, 0},
    {"bufferSize", &HardwareBufferRecord::bufferSize, true, 0},
    {"shaderVisibility", &HardwareBufferRecord::shaderVisibility, false, 0},
};

} // namespace

static uint32_t readHardwareBufferXml(const XmlElement &Element, HardwareBufferRecord &Buffer) {
  uint32_t Code = 0;
  for (const BufferField &Field : BufferFields) {
    Buffer.*Field.Member = Field.Default;
    Code |= readNumber(Element.attributes, Field.Name, Buffer.*Field.Member);
  }
  return Code;
}

static uint32_t readHardwareBufferDesc(const DriverStructure &Structure,
                                       HardwareBufferRecord &Buffer) {
  uint32_t Code = 0;
  for (const BufferField &Field : BufferFields) {
    Buffer.*Field.Member = Field.Default;
    Code |= Structure.read(&Field - BufferFields, Buffer.*Field.Member, Field.IsRequired);
  }
  return Code;
}

static uint32_t readBufferList(CompileData &Data, StringRef Name,
                               const StructuredOptionRef *Reference, BufferListRecord &Record,
                               bool *NotPresent) {
  auto readText = [](const XmlElement &Element, std::string &Errors, BufferListRecord &List) {
    List.buffers.clear();
    const uint32_t Code = readNumber(Element.attributes, "numBuffers", List.numBuffers);
    return Code | readChildren(Element.content, "Buffer", Errors, [&](const XmlElement &Child) {
             return readHardwareBufferXml(Child, List.buffers.emplace_back());
           });
  };
  auto readStructure = [](const InputStructureBindings &Bindings, const void *Address,
                          BufferListRecord &List) -> uint32_t {
    const DriverStructure Structure(Bindings, StructureKind::HARDWARE_BUFFER_LIST, Address);
    const char *First = nullptr;
    uint32_t Count = 0;
    if (Structure.read(0, List.numBuffers, /*IsRequired=*/true) ||
        readArray(Structure, 1, First, Count))
      return TextResult::NoElement;
    if (!First)
      return 0;
    const uint32_t Size = Bindings.getSize(StructureKind::HARDWARE_BUFFER_DESC);
    if (Count && !Size)
      return TextResult::NoElement;
    uint32_t Code = 0;
    List.buffers.assign(Count, {});
    for (uint64_t I = 0; I != Count; ++I)
      Code |= readHardwareBufferDesc(
          {Bindings, StructureKind::HARDWARE_BUFFER_DESC, First + I * Size}, List.buffers[I]);
    return Code;
  };
  return readStructuredOption<BufferListRecord>(Data, Name, Reference, Record, NotPresent, readText,
                                                readStructure);
}

uint32_t CompileData::getDriverManagedResources(BufferListRecord &List, bool *NotPresent) {
  return readBufferList(*this, "DriverManagedResources", DriverManagedResources, List, NotPresent);
}

uint32_t CompileData::getDefaultHardwareBufferList(BufferListRecord &List, bool *NotPresent) {
  return readBufferList(*this, "DefaultHardwareBufferList", DefaultHardwareBufferList, List,
                        NotPresent);
}

uint32_t CompileData::getHardwareBufferList(BufferListRecord &List, bool *NotPresent) {
  return readBufferList(*this, "HardwareBufferList", HardwareBufferList, List, NotPresent);
}

//===----------------------------------------------------------------------===//
// Replacement shaders
//===----------------------------------------------------------------------===//

/// Reads words into memory of the request. `0` stands for an empty block.
static uint32_t readWords(CompileData &Data, StringRef Text, uint64_t Count,
                          const uint32_t *&Words) {
  auto *Memory = static_cast<uint32_t *>(allocateForText(Data.arena, 4 * Count, 8));
  if (Count > UINT32_MAX || !Memory)
    return TextResult::NoMemoryForString;
  Words = Memory;
  if (!Count && Text.trim() == "0")
    return 0;
  return parseNumberList(Text, {Memory, size_t(Count)});
}

static uint32_t readReplacementShader(CompileData &Data, const XmlElement &Element,
                                      std::string &Errors, ReplacementShader &Shader) {
  uint32_t Code = readNumber(Element.attributes, "shaderType", Shader.shaderType);
  Code |= readXmlUInt64(getXmlAttribute(Element.attributes, "dataSize"), Shader.dataSize);

  const CSizedBuf *File;
  const ValueReader Reader = {*Data.context, Data.arena};
  if (Reader.readBufferFile(getXmlAttribute(Element.attributes, "data"), "readFile", File)) {
    Shader.data = File->data;
    Shader.length = File->size;
  }
  return Code | readChildren(Element.content, "data", Errors, [&](const XmlElement &Child) {
           const uint32_t *Words = nullptr;
           const uint32_t Result =
               readWords(Data, Child.content, divideCeil(Shader.dataSize, 4), Words);
           Shader.data = Words;
           Shader.length = Words ? Shader.dataSize : 0;
           return Result;
         });
}

static uint32_t readReplacementShader(const DriverStructure &Structure, ReplacementShader &Shader) {
  uint32_t Code = Structure.read(0, Shader.shaderType) | Structure.read(1, Shader.dataSize);
  uint64_t Length = 0;
  Code |= Structure.readCount(2, Length);
  if (!Code)
    Code |= Structure.read(2, Shader.data, /*IsRequired=*/true);
  if (!Code)
    Shader.length = Length;
  return Code;
}

uint32_t CompileData::getReplacementShadersInfo(ReplacementShaderList &Record, bool *NotPresent) {
  auto readText = [&](const XmlElement &Element, std::string &Errors, ReplacementShaderList &List) {
    List.shaders.clear();
    const uint32_t Code =
        readNumber(Element.attributes, "numReplacementShaders", List.numReplacementShaders);
    return Code |
           readChildren(Element.content, "replacementShader", Errors, [&](const XmlElement &Child) {
             return readReplacementShader(*this, Child, Errors, List.shaders.emplace_back());
           });
  };
  auto readStructure = [](const InputStructureBindings &Bindings, const void *Address,
                          ReplacementShaderList &List) -> uint32_t {
    const DriverStructure Structure(Bindings, StructureKind::REPLACEMENT_SHADER_INFO, Address);
    const char *First = nullptr;
    uint32_t Count = 0;
    if (Structure.read(0, List.numReplacementShaders, /*IsRequired=*/true) ||
        readArray(Structure, 1, First, Count))
      return TextResult::NoElement;
    if (!First)
      return 0;
    const uint32_t Size = Bindings.getSize(StructureKind::REPLACEMENT_SHADER);
    if (Count && !Size)
      return TextResult::NoElement;
    uint32_t Code = 0;
    List.shaders.assign(Count, {});
    for (uint64_t I = 0; I != Count; ++I)
      Code |= readReplacementShader({Bindings, StructureKind::REPLACEMENT_SHADER, First + I * Size},
                                    List.shaders[I]);
    return Code;
  };
  return readStructuredOption<ReplacementShaderList>(*this, "ReplacementShadersInfo",
                                                     ReplacementShadersInfo, Record, NotPresent,
                                                     readText, readStructure);
}

//===----------------------------------------------------------------------===//
// Colour attachments
//===----------------------------------------------------------------------===//

uint32_t CompileData::getColorAttachmentLocations(ColorAttachmentLocationList &Record,
                                                  bool *NotPresent) {
  auto readText = [&](const XmlElement &Element, std::string &Errors,
                      ColorAttachmentLocationList &List) {
    uint32_t Code =
        readNumber(Element.attributes, "numColorAttachmentCount", List.numColorAttachmentCount);
    const CSizedBuf *File;
    const ValueReader Reader = {*context, arena};
    if (Reader.readBufferFile(getXmlAttribute(Element.attributes, "pColorAttachmentLocations"),
                              "readFile", File)) {
      List.locations = static_cast<const uint32_t *>(File->data);
      List.count = File->size / sizeof(uint32_t);
    }
    return Code | readChildren(Element.content, "colorAttachmentLocations", Errors,
                               [&](const XmlElement &Child) {
                                 const uint32_t Result =
                                     readWords(*this, Child.content, List.numColorAttachmentCount,
                                               List.locations);
                                 List.count = List.locations ? List.numColorAttachmentCount : 0;
                                 return Result;
                               });
  };
  auto readStructure = [](const InputStructureBindings &Bindings, const void *Address,
                          ColorAttachmentLocationList &List) -> uint32_t {
    const DriverStructure Structure(Bindings, StructureKind::COLOR_ATTACHMENT_LOCATIONS_INFO,
                                    Address);
    uint32_t Count = 0;
    if (Structure.read(0, List.numColorAttachmentCount, /*IsRequired=*/true) ||
        readArray(Structure, 1, List.locations, Count))
      return TextResult::NoElement;
    List.count = List.locations ? Count : 0;
    return 0;
  };
  return readStructuredOption<ColorAttachmentLocationList>(*this, "ColorAttachmentLocations",
                                                           ColorAttachmentLocations, Record,
                                                           NotPresent, readText, readStructure);
}
