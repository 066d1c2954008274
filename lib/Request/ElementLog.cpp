//===- ElementLog.cpp - Lists of records in the compile log ---------------===//

#include "Request/ElementLog.h"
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
  ElementWriter(StringRef Name, unsigned Indent) : Indent(Indent), OS(Text) {
    OS << "  <" << Name << ' ';
  }

  ElementWriter &add(StringRef Name, StringRef Value) {
    if (HasAttribute)
      OS << '\n' << std::string(Indent, ' ');
    HasAttribute = true;
    OS << Name << "=\"" << Value << '"';
    return *this;
  }
  ElementWriter &add(StringRef Name, uint64_t Number) { return add(Name, std::to_string(Number)); }
  ElementWriter &addFlag(StringRef Name, bool Flag) { return add(Name, Flag ? "true" : "false"); }
  ElementWriter &addNamed(StringRef Name, uint32_t Number, NameSet Set) {
    return add(Name, (getValueName(Set, Number) + ":" + Twine(Number)).str());
  }
  ElementWriter &addData(StringRef Name, const void *Data, uint64_t Size) {
    std::string Value;
    raw_string_ostream Stream(Value);
    if (Data)
      writeDataText({static_cast<const char *>(Data), size_t(Size)}, Stream, ",", "",
                    /*AllowBase64=*/true);
    return add(Name, Stream.str());
  }

  std::string finish() {
    OS << "/>\n";
    return std::move(OS.str());
  }

private:
  const unsigned Indent;
  bool HasAttribute = false;
  std::string Text;
  raw_string_ostream OS;
};

} // namespace

static std::string writeElement(const CompileData &Data, const BindGroupElement &E) {
  constexpr int32_t StorageBuffer = 4;
  const bool IsStorageBuffer = E.elementType == StorageBuffer;
  const bool IsBindless = isBindlessSlot(Data, E.slotType);
  ElementWriter Writer("bindlessElement", 19);
  Writer.add("shaderStageMask", E.shaderStageMask).add("bindlessIndex", E.bindlessIndex);
  Writer.addNamed("elementType", E.elementType, NameSet::ElementType)
      .add("elementCount", E.elementCount)
      .add("elementOffset", E.elementOffset)
      .addNamed("slotType", E.slotType, NameSet::SlotType)
      .addFlag("subsampled", E.subsampled)
      .addFlag("subsampledCB", E.subsampledCB);
  if (IsStorageBuffer)
    Writer.add("unsizedArraySizeIndex", E.unsizedArraySizeIndex);
  if (IsBindless)
    Writer.add("descriptorSetOffset", E.descriptorSetOffset);
  else
    Writer.add("hwSlot", E.hwSlot);
  Writer.add("strideInBytes", E.strideInBytes)
      .addFlag("packedImage", E.packedImage)
      .addFlag("isSSBO", IsStorageBuffer)
      .addFlag("isBindless", IsBindless)
      .addFlag("isDynamic", E.isDynamic)
      .addFlag("isPartiallyBound", E.isPartiallyBound)
      .add("dynamicOffsetArrayIndex", E.dynamicOffsetArrayIndex)
      .addData("colorSpaceTransform", E.colorSpaceTransform,
               sizeof(*E.colorSpaceTransform) * uint64_t(E.elementCount));
  // What a shader doesn't need is in the answers to the driver all the same.
  if (IsBindless)
    Writer.add("hwSlot", E.hwSlot);
  else
    Writer.add("descriptorSetOffset", E.descriptorSetOffset);
  return Writer.finish();
}

static std::string writeElement(const CompileData &, const AuxBindGroupElement &E) {
  return ElementWriter("auxBindGroupEntry", 23)
      .addNamed("auxDescType", E.auxDescType, NameSet::AuxDescriptorType)
      .add("bindlessIndex", E.bindlessIndex)
      .add("elementOffset", E.elementOffset)
      .add("auxBindlessIndex", E.auxBindlessIndex)
      .add("auxDescSetOffset", E.auxDescSetOffset)
      .add("auxDescStrideInBytes", E.auxDescStrideInBytes)
      .finish();
}

static std::string writeElement(const CompileData &, const SpecializationElement &E) {
  ElementWriter Writer("specializationEntry", 23);
  Writer.add("shaderStageMask", E.shaderStageMask)
      .addNamed("resourceCategory", E.resourceCategory, NameSet::ResourceCategory)
      .addNamed("resourceIdentityType", E.resourceIdentityType, NameSet::IdentityType);
  if (E.resourceIdentityType == SpecializationElement::ByName)
    Writer.add("resourceIdentity.resourceName", StringRef(E.resourceName));
  else
    Writer.add("resourceIdentity.resourceConstantId", E.resourceConstantId);
  return Writer.addData("resourceValue", E.resourceValue, E.resourceValueSize)
      .add("resourceValueSize", E.resourceValueSize)
      .finish();
}

static std::string writeElement(const CompileData &, const ReservedLocation &E) {
  return ElementWriter("reservedLocationEntry", 23)
      .add("name", StringRef(E.name))
      .add("location", E.location)
      .add("component", E.component)
      .finish();
}

static std::string writeElement(const CompileData &, const FragDataBinding &E) {
  return ElementWriter("fragDataEntry", 17)
      .add("name", StringRef(E.name))
      .add("location", E.location)
      .add("index", E.index)
      .finish();
}

static std::string writeElement(const CompileData &, const InputAttachment &E) {
  return ElementWriter("inputAttachmentEntry", 24)
      .add("option", E.option)
      .add("format", E.format)
      .finish();
}

static std::string writeElement(const CompileData &, const TFDataVarying &E) {
  return ElementWriter("tfDataEntry", 0).add("name", {E.name, size_t(E.nameLength)}).finish();
}

//===----------------------------------------------------------------------===//
// Lists
//===----------------------------------------------------------------------===//

void zcc::logElementLists(Instrumentation &Log, uint32_t Categories, CompileData &Data) {
  if (!Log.isEnabled(Categories))
    return;
  auto logList = [&](StringRef Section, const Twine &Attributes, const auto &List) {
    if (List.empty())
      return;
    Log.logText(Categories, LogRecord::Start, "<" + Section + Attributes + ">\n");
    for (const auto &Element : List)
      Log.logText(Categories, LogRecord::Option, writeElement(Data, Element));
    Log.logText(Categories, LogRecord::End, "</" + Section + ">\n");
  };

  LinkInput Input;
  readBindGroupElements(Input.bindGroupElements, Data);
  logList("bindlessData", "", Input.bindGroupElements);
  if (Data.ClientID != RequestKind::ZGLCLink && Data.ClientID != RequestKind::ZGLCCreateLib &&
      Data.ClientID != RequestKind::ZGLCLinkLib)
    return;

  readTFDataVaryings(Input.tfDataVaryings, Data);
  logList("tfData", " isInterleaved=" + Twine(int(Data.TFDataIsInterleaved)), Input.tfDataVaryings);
  readFragDataBindings(Input.fragDataBindings, Data);
  logList("fragData", "", Input.fragDataBindings);
  readInputAttachments(Input.inputAttachments, Data);
  logList("inputAttachments", "", Input.inputAttachments);
  readSpecializationElements(Input.specializationElements, Data);
  logList("specializationElements", "", Input.specializationElements);
  for (unsigned Stage = 0; Stage != NumStages; ++Stage) {
    readReservedLocations(Input.reservedLocations[Stage], Data, Stage);
    logList("reservedLocations", " stage=" + Twine(Stage), Input.reservedLocations[Stage]);
  }
  readAuxBindGroupElements(Input.auxBindGroupElements, Data);
  logList("auxBindGroupElements", "", Input.auxBindGroupElements);
}
