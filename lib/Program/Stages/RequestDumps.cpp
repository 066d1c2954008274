//===- RequestDumps.cpp - What the graphics compiler was given ------------===//

#include "Program/Stages/RequestDumps.h"
#include "Foundation/MadeOnce.h"
#include "Program/Stages/ModuleDumps.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/FormatVariadic.h"

using namespace llvm;
using namespace zcc;

static void dump(CompilerContext &Context, const Twine &Text) {
  Context.dumpString(Text.str().c_str());
}

//===----------------------------------------------------------------------===//
// Lines
//===----------------------------------------------------------------------===//

void zcc::dumpDecimalLine(CompilerContext &Context, StringRef Name, uint64_t Value) {
  dump(Context, "    " + Name + " = " + Twine(Value));
}

void zcc::dumpFlagLine(CompilerContext &Context, bool Flag, StringRef Name) {
  if (Flag)
    dump(Context, "    " + Name + " = True");
}

void zcc::dumpHexLine(CompilerContext &Context, uint64_t Value, StringRef Name) {
  dump(Context, "    " + Name + " = 0x" + utohexstr(Value, /*LowerCase=*/true));
}

void zcc::dumpTextLine(CompilerContext &Context, StringRef Text, StringRef Name) {
  dump(Context, "    " + Name + " = " + Text);
}

void zcc::dumpBufferRefLine(CompilerContext &Context, const BufferRef *Reference, StringRef Name) {
  if (!Reference)
    return dumpTextLine(Context, "NULL", Name);
  dump(Context,
       "    " + Name + " = [" + Twine(Reference->offset) + ":" + Twine(Reference->size) + "]");
}

//===----------------------------------------------------------------------===//
// A shader
//===----------------------------------------------------------------------===//

/// Rows of sixteen bytes in pairs.
static void dumpSpirvWords(CompilerContext &Context, StringRef Module) {
  dump(Context, "numBytes: " + Twine(Module.size()));
  for (size_t Row = 0; Row < Module.size(); Row += 16) {
    std::string Line;
    raw_string_ostream OS(Line);
    OS << format("%08x: ", unsigned(Row));
    const StringRef Bytes = Module.substr(Row, 16);
    for (size_t I = 0; I + 1 < Bytes.size(); I += 2)
      OS << format("%02x%02x ", uint8_t(Bytes[I]), uint8_t(Bytes[I + 1]));
    dump(Context, OS.str());
  }
  dump(Context, "End of Spirv");
}

void zcc::dumpShaderSource(CompilerContext &Context, bool IsSpirv) {
  const CompileData &Data = *Context.compile;
  const StringRef Source(static_cast<const char *>(Data.GLSLShader->data), Data.GLSLShader->size);
  const std::string Stage = getShaderStageName(Data.GLShaderType);
  dump(Context, "============ " + Stage + " Shader Metadata ============\n");
  dumpDecimalLine(Context, "shaderByteSize", Source.size());
  if (Data.EntryPointName)
    dumpTextLine(Context, Data.EntryPointName, "shaderEntryPoint");
  dump(Context, "============ " + Stage + " Shader ============\n");
  if (IsSpirv)
    dumpSpirvWords(Context, Source);
  else
    dump(Context, Source);
}

void zcc::dumpShaderConstants(CompilerContext &Context) {
  struct Row {
    ShaderLimit Limit;
    const char *Name;
    int Order;
  };
  const std::vector<Row> &Rows = zgpu::madeOnce([] {
    std::vector<Row> Rows = {
#define SHADER_LIMIT(Name, QueryId, Default, GLSLName, Qualifier, DumpName, DumpOrder)             \
  {ShaderLimit::Name, DumpName, DumpOrder},
#include "zcc/ShaderLimits.def"
    };
    erase_if(Rows, [](const Row &R) { return R.Order < 0; });
    sort(Rows, [](const Row &A, const Row &B) { return A.Order < B.Order; });
    return Rows;
  });

  dump(Context, "============ Constants ============\n");
  for (const Row &R : Rows) {
    // The limit that counts is that of fragment shaders.
    const uint32_t Value = Context.getLimit(R.Limit == ShaderLimit::MAX_TEXTURE_IMAGE_UNITS
                                                ? ShaderLimit::MAX_FRAGMENT_TEXTURE_IMAGE_UNITS
                                                : R.Limit);
    const bool IsSigned = R.Limit == ShaderLimit::MIN_PROGRAM_TEXEL_OFFSET ||
                          R.Limit == ShaderLimit::MAX_PROGRAM_TEXEL_OFFSET;
    if (IsSigned)
      dumpTextLine(Context, std::to_string(int32_t(Value)), R.Name);
    else
      dumpDecimalLine(Context, R.Name, Value);
  }
  dump(Context, "");
}

//===----------------------------------------------------------------------===//
// A link
//===----------------------------------------------------------------------===//

static void dumpCapturedVaryings(CompilerContext &Context) {
  const CompileData &Data = *Context.compile;
  dump(Context, "============ TF Data ============\n");
  dumpFlagLine(Context, Data.TFDataIsInterleaved, "isInterleaved");
  dumpBufferRefLine(Context, Data.TFDataVaryings, "varyingsPtr");
  dumpDecimalLine(Context, "count", Data.lists.tfDataVaryings.size());
  if (!Data.lists.tfDataVaryings.empty())
    dump(Context, "TF Varyings:");
  for (const TFDataVarying &Varying : Data.lists.tfDataVaryings)
    dumpTextLine(Context, {Varying.name, size_t(Varying.nameLength)}, "name");
  dump(Context, "");
}

static void dumpReservedLocations(CompilerContext &Context) {
  dump(Context, "============ Reserved Location Infomation ============\n");
  for (const auto &OfStage : Context.compile->lists.reservedLocations)
    for (const ReservedLocation &Location : OfStage) {
      dumpTextLine(Context, Location.name ? Location.name : "(NULL)", "name");
      dumpDecimalLine(Context, "location", Location.location);
      dumpDecimalLine(Context, "component", Location.component);
      dump(Context, "");
    }
}

static void dumpSpecializations(CompilerContext &Context) {
  const CompileData &Data = *Context.compile;
  dump(Context, "============ Specialization Info ============\n");
  dumpBufferRefLine(Context, Data.SpecializationInfoBufferRef, "specializationInfoPtr");
  if (Data.lists.specializationElements.empty())
    return;
  dumpDecimalLine(Context, "specializationCount", Data.lists.specializationElements.size());
  dump(Context, "Specialization Values:");
  for (const SpecializationElement &E : Data.lists.specializationElements) {
    if (E.resourceIdentityType == SpecializationElement::ByName)
      dump(Context, "\nName : " + Twine(E.resourceName ? E.resourceName : "(NULL)"));
    else
      dump(Context, "\nID : " + Twine(E.resourceConstantId));
    dump(Context, "    ShaderStageMask   : 0x" + utohexstr(E.shaderStageMask, true));
    dump(Context, "    ResourceValueSize : 0x" + utohexstr(E.resourceValueSize, true));
    dump(Context, "    Value : ");
    ArrayRef<uint8_t> Bytes(static_cast<const uint8_t *>(E.resourceValue), E.resourceValueSize);
    for (; !Bytes.empty(); Bytes = Bytes.drop_front(std::min<size_t>(8, Bytes.size()))) {
      std::string Line(12, ' ');
      for (uint8_t Byte : Bytes.take_front(8))
        Line += formatv("0x{0:x-2} ", Byte);
      dump(Context, Line);
    }
  }
  dump(Context, "");
}

static StringRef getElementTypeName(int32_t Type) {
  static constexpr const char *Names[] = {"Texture:",
                                          "Sampler:",
                                          "CBuffer:",
                                          "Vertex:",
                                          "RWBuffer:",
                                          "Image:",
                                          "ROImage:",
                                          "SamplerTexture:",
                                          "InputTarget:",
                                          "",
                                          "",
                                          "",
                                          "",
                                          "",
                                          "",
                                          "",
                                          "",
                                          "AccelerationStructure:",
                                          "InlineUniformBlock:",
                                          "BalanceableTexture:",
                                          "",
                                          "Mutable:"};
  return uint32_t(Type) < std::size(Names) ? Names[Type] : "";
}

static StringRef getSlotTypeName(uint32_t Type) {
  switch (Type) {
  case 0:
    return "Texture:";
  case 1:
    return "Sampler:";
  case 2:
    return "CBuffer:";
  case 3:
    return "RWBuffer:";
  case 4:
    return "Vertex:";
  case 10:
    return "AccelerationStructure:";
  case 15:
    return "SamplerTexture:";
  case 16:
    return "Mutable:";
  }
  return "";
}

static void dumpBindGroupElement(CompilerContext &Context, const BindGroupElement &E) {
  constexpr int32_t StorageBuffer = 4;
  constexpr uint32_t VertexSlot = 4;
  const bool IsBindless = E.slotType != VertexSlot && isBindlessSlot(*Context.compile, E.slotType);
  auto getWord = [](bool Flag) { return Flag ? "true" : "false"; };
  std::string Line;
  raw_string_ostream OS(Line);
  OS << "  <bindgroup shaderStageMask=\"0x" << utohexstr(E.shaderStageMask, true)
     << "\" bindlessIndex=\"" << E.bindlessIndex << "\" elementType=\""
     << getElementTypeName(E.elementType) << "\" elementCount=\"" << E.elementCount
     << "\" elementOffset=\"" << E.elementOffset << "\" subsampled=\"" << getWord(E.subsampled)
     << "\" subsampledCB=\"" << getWord(E.subsampledCB) << "\" slotType=\""
     << getSlotTypeName(E.slotType);
  if (E.elementType == StorageBuffer)
    OS << "\" unsizedArrayIndex=\"" << E.unsizedArraySizeIndex;
  if (IsBindless)
    OS << "\" descriptorSetOffset=\"" << E.descriptorSetOffset;
  else
    OS << "\" hwSlot=\"" << E.hwSlot;
  OS << "\" packedImage=\"" << getWord(E.packedImage) << "\" strideInBytes=\"" << E.strideInBytes
     << "\" isDynamic=\"" << getWord(E.isDynamic) << "\" dynamicOffsetArrayIndex=\""
     << E.dynamicOffsetArrayIndex << "\"/>";
  dump(Context, OS.str());
}

static void dumpBindGroups(CompilerContext &Context) {
  const CompileData &Data = *Context.compile;
  dump(Context, "============ Bind Group Info ============\n");
  dumpFlagLine(Context, Data.EnableBindlessCBuffer, "isBindlessCBuffer");
  dumpFlagLine(Context, Data.EnableBindlessImage, "isBindlessImage");
  dumpFlagLine(Context, Data.EnableBindlessRWBuffer, "isBindlessRWBuffer");
  dumpFlagLine(Context, Data.EnableBindlessSampler, "isBindlessSampler");
  dumpFlagLine(Context, Data.EnableBindlessTexture, "isBindlessTexture");
  dumpFlagLine(Context, Data.EnableBindlessVertex, "isBindlessVertex");
  dumpFlagLine(Context, Data.EnableBindlessAccelerationStructure,
               "isBindlessAccelerationStructure");
  dumpFlagLine(Context, Data.EnableEmulatedROImage, "isEmulatedROImage");
  dumpFlagLine(Context, Data.EnableSingleBindlessBase, "isSingleBindlessBase");

  dump(Context, "<bindgroups");
  const std::pair<bool, const char *> Switches[] = {
      {Data.EnableBindlessCBuffer, "enableBindlessCBuffer"},
      {Data.EnableBindlessImage, "enableBindlessImage"},
      {Data.EnableBindlessRWBuffer, "enableBindlessRWBuffer"},
      {Data.EnableBindlessTexture, "enableBindlessTexture"},
      {Data.EnableBindlessSampler, "enableBindlessSampler"},
      {Data.EnableEmulatedROImage, "enableEmulatedROImage"},
      {Data.EnableBindlessAccelerationStructure, "enableBindlessAccelerationStructure"},
      {Data.EnableDeterministicBGE, "enableDeterministicBGE"}};
  for (const auto &[IsOn, Name] : Switches)
    if (IsOn)
      dump(Context, " " + Twine(Name) + "=\"true\"");
  dump(Context, ">");
  dumpBufferRefLine(Context, Data.BGEDataBufRef, "bindGroupElementsPtr");
  for (const BindGroupElement &Element : Data.lists.bindGroupElements)
    dumpBindGroupElement(Context, Element);
  for (const AuxBindGroupElement &E : Data.lists.auxBindGroupElements)
    dump(Context,
         formatv("<auxBindgroup auxDescType=\"{0}\" bindlessIndex=\"{1}\" elementOffset=\"{2}\" "
                 "auxBindlessIndex=\"{3}\" auxDescSetOffset=\"{4}\" auxDescStrideInBytes=\"{5}\"/>",
                 E.auxDescType, E.bindlessIndex, E.elementOffset, E.auxBindlessIndex,
                 E.auxDescSetOffset, E.auxDescStrideInBytes)
             .str());
  dump(Context, "</bindgroups>\n");
}

static void dumpOutputsAndAttachments(CompilerContext &Context) {
  const CompileData &Data = *Context.compile;
  dump(Context, "============ fragData Binding Info ============\n");
  for (const FragDataBinding &Binding : Data.lists.fragDataBindings) {
    assert(Binding.name && "A fragment output has no name");
    dumpTextLine(Context, Binding.name, "name");
    dumpDecimalLine(Context, "location", Binding.location);
    dumpDecimalLine(Context, "index", Binding.index);
    dump(Context, "");
  }

  constexpr uint32_t DriverForcedTP = 2;
  static constexpr const char *Options[] = {"CompilerChoice", "DriverForcedSP", "DriverForcedTP"};
  dump(Context, "============ Input Attachment Info ============\n");
  dumpBufferRefLine(Context, Data.InputAttachmentInfoBufferRef, "InputAttachmentInfoBufRef");
  const auto Attachments = Data.lists.inputAttachments;
  if (!Attachments.empty())
    dumpDecimalLine(Context, "numAttachmentElements", Attachments.size());
  for (const InputAttachment &element : Attachments) {
    assert(element.option <= DriverForcedTP && "Assert Index:[3]");
    dump(Context, "Index " + Twine(&element - Attachments.begin()) +
                      " : Option : " + Options[element.option]);
    dumpDecimalLine(Context, "attachment format", element.format);
  }
  dump(Context, "");
}

void zcc::dumpLinkConfiguration(CompilerContext &Context) {
  const CompileData &Data = *Context.compile;
  const DumpBuffer Buffer(Context);
  if (!Data.IsGraphicsPipelineLibrary) {
    dump(Context, "============ Enabled Link Options ============\n");
    dumpFlagLine(Context, Data.IsSSO, "isSSO");
    dumpFlagLine(Context, Data.IsDynamicConstRange, "isDynamicConstRange");
    dumpFlagLine(Context, Data.ProgramBinaryResult, "doProgramBinary");
    dumpFlagLine(Context, Data.DisableVersionCheck, "disableVersionCheck");
    dumpDecimalLine(Context, "patchControlPoints", Data.VulkanPatchCPCount);
    dumpDecimalLine(Context, "perInstanceAttributesMask", Data.PerInstanceAttributesMask);
    dump(Context, "");
    dumpShaderConstants(Context);
  }
  dumpCapturedVaryings(Context);
  dumpReservedLocations(Context);
  dumpSpecializations(Context);
  dumpBindGroups(Context);
  dumpOutputsAndAttachments(Context);
  if (!Data.IsGraphicsPipelineLibrary)
    dumpDecimalLine(Context, "renderTargetDisableMask", Data.RenderTargetDisableMask);
}

//===----------------------------------------------------------------------===//
// Results
//===----------------------------------------------------------------------===//

/// Lines of 32 bytes.
static void printHexBytes(raw_ostream &OS, unsigned Indent, StringRef Bytes) {
  for (size_t Row = 0; Row < Bytes.size(); Row += 32) {
    OS.indent(Indent) << format("%08x: ", unsigned(Row));
    for (char Byte : Bytes.substr(Row, 32))
      OS << format("%02x ", uint8_t(Byte));
    OS << '\n';
  }
}

static void printOutput(raw_ostream &OS, StringRef Name, const OutputRecord *Output,
                        bool Complete) {
  if (!Output || !Output->address || !Output->size)
    return;
  OS << "  " << Name << " = \n";
  const StringRef Bytes(static_cast<const char *>(Output->address), Output->size);
  const size_t Shown = Complete ? Bytes.size() : std::min<size_t>(32, Bytes.size());
  printHexBytes(OS, 4, Bytes.take_front(Shown));
  if (Shown < Bytes.size())
    OS << "    ... (enable ZGLC_DUMP_PROGRAMBINARY for complete printout)\n";
}

void zcc::dumpLinkResult(CompilerContext &Context, bool Complete) {
  const CompileData &Data = *Context.compile;
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "linkResult:\n";
  printOutput(OS, "driverBinaryData", Data.DriverDataResult, Complete);
  printOutput(OS, "pOutProgramBinary", Data.ProgramBinaryResult, Complete);
  const auto NumShaders =
      count_if(Data.slots, [](const CompileSlot &Slot) { return Slot.objectSize != 0; });
  if (NumShaders)
    OS << "  outShaderCnt = " << NumShaders << '\n';
  if (!Data.infoLog.empty())
    OS << "  programInfoLog = " << Data.infoLog << '\n';
  Data.context->print(OS.str());
}
