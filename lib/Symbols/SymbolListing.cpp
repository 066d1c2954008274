//===- SymbolListing.cpp - A stage's symbols, to be read ------------------===//

#include "Symbols/SymbolListing.h"
#include "Symbols/NameTables.h"
#include "Symbols/NamedConstants.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zcc {
namespace {

constexpr uint32_t kindBit(uint32_t Kind) { return 1u << Kind; }
constexpr uint32_t KindsWithLocation =
    kindBit(SymbolKind::Input) | kindBit(SymbolKind::Output) | kindBit(SymbolKind::Uniform) |
    kindBit(SymbolKind::Sampler) | kindBit(SymbolKind::Image) |
    kindBit(SymbolKind::UniformSubElement) | kindBit(SymbolKind::PatchInput) |
    kindBit(SymbolKind::PatchOutput) | kindBit(SymbolKind::SubElementInput) |
    kindBit(SymbolKind::SubElementOutput);
constexpr uint32_t KindsWithBinding =
    kindBit(SymbolKind::UniformBlock) | kindBit(SymbolKind::Sampler) | kindBit(SymbolKind::Image) |
    kindBit(SymbolKind::AtomicCounter) | kindBit(SymbolKind::BufferBlock) |
    kindBit(SymbolKind::Unknown);

template <size_t N>
const char *getName(const char *const (&Names)[N], uint32_t Code, const char *Other = "UNKNOWN") {
  return Code < N ? Names[Code] : Other;
}

class SymbolListing {
public:
  explicit SymbolListing(function_ref<void(StringRef)> Print) : Print(Print) {}

  void listSymbol(uint32_t Kind, uint32_t Index, const GL_SYMBOL &Symbol);

private:
  void line(const Twine &Text) {
    constexpr size_t LongestLine = 255;
    SmallString<256> Buffer;
    Print(Text.toStringRef(Buffer).take_front(LongestLine));
  }
  /// The names are as wide as the widest.
  void field(StringRef Name, const Twine &Value, unsigned Indent = 4) {
    constexpr unsigned ValueColumn = 27;
    std::string Label = std::string(Indent, ' ') + Name.str();
    Label.resize(std::max<size_t>(ValueColumn, Label.size() + 1), ' ');
    line(Label + "= " + Value);
  }

  void listFlags(const GL_SYMBOL &Symbol);
  void listSlots(uint32_t Kind, const GL_SYMBOL &Symbol);
  void listPlace(uint32_t Kind, const GL_SYMBOL &Symbol);
  void listFormats(uint32_t Kind, const GL_SYMBOL &Symbol);
  void listBlockPlace(uint32_t Kind, const GL_SYMBOL &Symbol);

  function_ref<void(StringRef)> Print;
};

} // namespace

void SymbolListing::listFlags(const GL_SYMBOL &Symbol) {
  static constexpr struct {
    unsigned Bit;
    const char *Text;
  } Flags[] = {
#define SYMBOL_FLAG(Bit, Name, Text) {Bit, Text},
#include "Symbols/DriverSymbolFlags.def"
  };
  std::string Text = "    flags                  =";
  Text += Symbol.has(RecordFlag::Used) ? " used," : " notUsed,";
  for (const auto &Flag : Flags)
    if (Flag.Text && uint64_t(1) << Flag.Bit != RecordFlag::Used && Symbol.flags >> Flag.Bit & 1)
      Text += Flag.Text;
  line(Text);
}

void SymbolListing::listSlots(uint32_t Kind, const GL_SYMBOL &Symbol) {
  const bool IsSampler = Kind == SymbolKind::Sampler, IsImage = Kind == SymbolKind::Image,
             IsBuffer = Kind == SymbolKind::BufferBlock;
  const bool InUAVs = Symbol.has(RecordFlag::UseUAVSlot),
             InTextures = Symbol.has(RecordFlag::UseTextureSlot);
  if (IsSampler && !DriverType::isTexture(Symbol.dataType))
    field("samplerSlot", Twine(int(Symbol.samplerSlot)));
  if ((IsSampler && Symbol.dataType != DriverType::ZGL_SAMPLER) || (IsImage && !InUAVs) ||
      (IsBuffer && InTextures))
    field("textureSlot", Twine(int(Symbol.textureSlot)));
  if (IsBuffer && InTextures)
    line(Twine("    textureFormat            = ") +
         (Symbol.textureFormat == ImageFormat::RGBA32UI ? "RGBA32" : "R32"));
  if (IsSampler && Symbol.textureSlotForIntGather != -1)
    field("textureSlotIntGather", Twine(int(Symbol.textureSlotForIntGather)));
  if ((IsImage && InUAVs) || (IsBuffer && InUAVs && !InTextures))
    field("uavSlot", Twine(int(Symbol.UAVSlot)));
  if (Kind == SymbolKind::UniformBlock)
    field("uboSlot", Twine(Symbol.uboSlot));
}

void SymbolListing::listPlace(uint32_t Kind, const GL_SYMBOL &Symbol) {
  const GL_SYMBOL *Parent = Symbol.getParent();
  if (KindsWithLocation & kindBit(Kind) &&
      (Kind != SymbolKind::Uniform ||
       (Parent && Parent->uboSlot == UniformBlockSlot::DefaultBlock)))
    field("location", Twine(Symbol.location));
  if (Kind == SymbolKind::Output)
    field("index", Twine(int(Symbol.dualSrcBlendingIndex)));
  if (Kind == SymbolKind::Sampler && Symbol.inputAttachmentIndex != ~0u)
    line("    input attachment index = " + Twine(Symbol.inputAttachmentIndex));
  if (Kind == SymbolKind::Image && Symbol.imageAttachmentIndex != ~0u)
    line("    image attachment index = " + Twine(Symbol.imageAttachmentIndex));
  if (Kind <= SymbolKind::Output || Symbol.has(RecordFlag::BypassVarying)) {
    field("component", Twine(int(Symbol.component)));
    field("VIDMask", "0x" + Twine::utohexstr(Symbol.VIDMask));
  }
  if (KindsWithBinding & kindBit(Kind)) {
    field("binding", Twine(int32_t(Symbol.binding)));
    field("bindingStride", Twine(Symbol.bindingStride));
    field("bindingSet", Twine(uint32_t(Symbol.bindingSet)));
  }
  if (Kind == SymbolKind::AtomicCounter)
    field("offset", Twine(Symbol.atomicOffset));
}

void SymbolListing::listFormats(uint32_t Kind, const GL_SYMBOL &Symbol) {
  static constexpr const char *Layouts[] = {"NOLAYOUT",   "LOCATION_IN", "LOCATION_OUT",
                                            "RGB2YUV601", "RGB2YUV709",  "YUV2YUV",
                                            "YUV",        "UNKNOWN"};
  static constexpr const char *MatrixLayouts[] = {"NOLAYOUT", "COLUMN_MAJOR", "ROW_MAJOR",
                                                  "UNKNOWN"};
  static constexpr const char *Formats[] = {
      "NOLAYOUT", "RGBA32F", "RGBA16F",  "R32F",     "RGBA8",   "RGBA8_SNORM", "RGBA32I", "RGBA16I",
      "RGBA8I",   "R32I",    "RGBA32UI", "RGBA16UI", "RGBA8UI", "R32UI",       "UNKNOWN"};
  field("Layout", getName(Layouts, Symbol.layout));
  field("MatrixLayout", getName(MatrixLayouts, Symbol.matrixLayout & 3));
  if (Kind == SymbolKind::Sampler && Symbol.dataType >= 34 && Symbol.dataType <= 40)
    line("    YUVMatrixArrayIndex  = " + Twine(Symbol.YUVIndex));
  if (Symbol.advancedBlendLayoutMask &&
      (!Symbol.location || Symbol.has(RecordFlag::SamplerForBlending)))
    line("    blendingMask         = 0x" + Twine::utohexstr(Symbol.advancedBlendLayoutMask));
  if (Symbol.has(RecordFlag::SamplerForFramebufferFetch))
    line("    FB Fetch Mask          = 0x" + Twine::utohexstr(Symbol.fbFetchMask));
  if (Kind == SymbolKind::Image)
    line(Twine("    format               = ") + getName(Formats, Symbol.imageFormat));
}

void SymbolListing::listBlockPlace(uint32_t Kind, const GL_SYMBOL &Symbol) {
  const GL_UBO_LOCATION &Place = *Symbol.uboLocation;
  const bool IsBuffer = Kind == SymbolKind::BufferBlock || Kind == SymbolKind::BufferSubElement;
  if (Kind == SymbolKind::BufferBlock && Symbol.has(RecordFlag::Unsized)) {
    field("unsizedArrayIndex", Twine(Symbol.unsizedArrayIndex));
    field("unsizedArrayOffset", Twine(Symbol.unsizedArrayOffset));
    field("unsizedArrayStride", Twine(Symbol.unsizedArrayStride));
  }
  StringRef Parent = !Place.parent        ? "N/A"
                     : Place.parent->name ? Place.parent->getName()
                                          : "[unnamed]";
  field(IsBuffer ? "parentSSBO" : "parentUBO", Parent);
  field("offsetInBytes", Twine(Place.offsetInBytes), 6);
  field("sizeInBytes", Twine(Place.sizeInBytes), 6);
  if (Symbol.has(RecordFlag::Array))
    field("strideInBytes", Twine(Place.arrayStride), 6);
  else if (Place.matrixStride)
    field("strideInBytes", Twine(Place.matrixStride), 6);
}

void SymbolListing::listSymbol(uint32_t Kind, uint32_t Index, const GL_SYMBOL &Symbol) {
  static constexpr const char *Precisions[] = {"Low", "Medium", "High"};
  line(Twine("  ") + getSymbolCategoryName(Kind) + "Symbol" + Twine(Index) + " -");
  field("symbolID", Twine(Symbol.symbolID));
  listFlags(Symbol);
  listSlots(Kind, Symbol);
  field("dataType", DriverType::getName(Symbol.dataType));
  field("precision", getName(Precisions, Symbol.precision, "Unknown"));
  field("defPrecision", getName(Precisions, Symbol.defPrecision, "Unknown"));
  if (Symbol.arrayDimensions) {
    std::string Dimensions;
    for (uint32_t Size : makeArrayRef(Symbol.arrayDimensions, Symbol.numDimensions))
      Dimensions += "[" + std::to_string(Size) + "]";
    field("arraySize", Dimensions);
  } else {
    field("arraySize", Twine(Symbol.arraySize));
  }
  field("name", Symbol.getName());
  if (Symbol.has(RecordFlag::IOBlock)) {
    field("IOBlock name", Symbol.getBlockName());
    field("IOBlock Idx", Twine(Symbol.blockMemberIndex));
  }
  if (Symbol.has(RecordFlag::InsideStruct)) {
    field("Struct name", Symbol.getStructName());
    field("Struct Idx", Twine(Symbol.structMemberIndex));
  }
  listPlace(Kind, Symbol);
  listFormats(Kind, Symbol);
  if (const GL_NAMED_CONST *Constant = Symbol.namedConst) {
    field("description", NamedConstantDescriptions(Constant->number));
    field("flags", Twine(Constant->flags), 6);
    field("fixedTargetRegister", Twine(Constant->fixedTargetRegister), 6);
    field("numScalarRegisters", Twine(Constant->numScalarRegisters), 6);
    if (Constant->number == NamedConstant::SharedMemGlobalBasePtr32)
      line("      GlobalScratchSize   = " + Twine(Symbol.globalScratchSize));
  }
  if (Symbol.uboLocation)
    listBlockPlace(Kind, Symbol);
}

void dumpGlslSymbols(const StageSymbolTable &Table, function_ref<void(StringRef)> Print) {
  Print("glslSymbols:");
  for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind)
    for (const auto &Symbol : enumerate(Table[Kind]))
      SymbolListing(Print).listSymbol(Kind, Symbol.index(), Symbol.value());
  Print("\n\n");
}

} // namespace zcc
