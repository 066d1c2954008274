/*
 * Builds the table that asks the compiler for the variables of each stage, and prints the answer
 * as comment lines. The table from getTree says at which offset of StageVariables each record
 * belongs, so the struct, the table and the reading in print must agree. After a link, Answer
 * leads to one pointer per stage; print goes through that stage's lists by kind, with helpers that
 * work out type, name and place. Slots that a stage uses without a listed variable come last.
 */
#include "Variables.h"
#include "Metadata/Records/StructureTrees.h"
#include "ShaderDriver.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/FormatVariadic.h"
#include "llvm/Support/MathExtras.h"
#include <array>

using namespace llvm;

namespace zgpu {

namespace metadata = zcc::metadata;
namespace SymbolKind = zcc::SymbolKind;

// Stage numbers index the answer, so this must be one more than the highest of them, and the
// selectors in getTree must follow their order.
constexpr unsigned NumStages = ShaderStage::Mesh + 1;

/// What is asked of a stage.
struct StageVariables {
  // Indexed by kind. getTree counts the offsets of the lists from 0, so they must stay the first
  // member.
  metadata::GL_SYMBOLLIST Lists[SymbolKind::Unknown];
  metadata::PAVONA_SHADER_UAV_USAGE Buffers;
};

//===----------------------------------------------------------------------===//
// The question
//===----------------------------------------------------------------------===//

static zcc::MetadataDescriptor makeEntry(uint64_t Type, uint64_t Size, uint64_t Offset,
                                         uint32_t Selector,
                                         const zcc::MetadataDescriptor *Children) {
  zcc::MetadataDescriptor Entry = {};
  Entry.m_Type = Type;
  Entry.m_ElementSize = Size;
  Entry.m_Children = Children;
  Entry.m_Offset = Offset;
  Entry.m_Selector = Selector;
  return Entry;
}

// Both tables are built at the first call and shared by all questions. Stage has to come first, as
// the entries of Program point into it. Neither is passed with a length; each has one more entry
// than gets filled, so a zero entry stands at its end.
const zcc::MetadataDescriptor *VariableQuestion::getTree() {
  static const std::array<zcc::MetadataDescriptor, SymbolKind::Unknown + 2> Stage = [] {
    std::array<zcc::MetadataDescriptor, SymbolKind::Unknown + 2> Tree = {};
    constexpr size_t Size = sizeof(metadata::GL_SYMBOLLIST);
    const auto *List = zcc::getStructureTree(metadata::GL_SYMBOLLIST::StructureId);
    for (uint32_t Kind = 0; Kind != SymbolKind::Unknown; ++Kind)
      Tree[Kind] = makeEntry(zcc::DescriptorStage, Size, Kind * Size, Kind + 1, List);
    Tree[SymbolKind::Unknown] = makeEntry(
        zcc::DescriptorGroup, sizeof(StageVariables::Buffers), offsetof(StageVariables, Buffers), 0,
        zcc::getStructureTree(metadata::PAVONA_SHADER_UAV_USAGE::StructureId));
    return Tree;
  }();
  static const std::array<zcc::MetadataDescriptor, NumStages + 1> Program = [] {
    constexpr uint32_t Selectors[NumStages] = {17, 18, 19, 20, 22, 23, 48, 49};
    std::array<zcc::MetadataDescriptor, NumStages + 1> Tree = {};
    // The offset counts pointers while the size is that of the struct, since the answer holds a
    // pointer for each stage. Index 4 gets selector 22 and, with pointers of 8 bytes, offset 32.
    for (uint32_t I = 0; I != NumStages; ++I)
      Tree[I] = makeEntry(zcc::DescriptorObjects, sizeof(StageVariables), I * sizeof(void *),
                          Selectors[I], Stage.data());
    return Tree;
  }();
  return Program.data();
}

//===----------------------------------------------------------------------===//
// The listing
//===----------------------------------------------------------------------===//

/// "mat4" for GL_FLOAT_MAT4, "usampler2DArray" for GL_UNSIGNED_INT_SAMPLER_2D_ARRAY.
static std::string getTypeName(uint32_t Type) {
  StringRef Text = zcc::DriverType::getName(Type);
  Text.consume_front("Z");
  Text.consume_front("GL_");
  std::string Prefix, Scalar = "float";
  // Takes off the scalar type and keeps two forms of it: GL_INT leaves nothing and becomes "int",
  // while GL_INT_VEC3 leaves "_VEC3" and becomes "i" + "vec3".
  if (Text.consume_front("UNSIGNED_INT") || Text.consume_front("UINT"))
    Prefix = "u", Scalar = "uint";
  else if (Text.consume_front("INT"))
    Prefix = "i", Scalar = "int";
  else if (Text.consume_front("BOOL"))
    Prefix = "b", Scalar = "bool";
  else
    Text.consume_front("FLOAT");
  if (Text.empty())
    return Scalar;
  if (Text == "ATOMIC_COUNTER")
    return "atomic_uint";
  // The language has no extension's name behind sampler3D, but one behind samplerExternalOES.
  const bool IsExternal = Text.consume_back("_OES") && Text.endswith("EXTERNAL");
  SmallVector<StringRef, 4> Words;
  Text.split(Words, '_', -1, /*KeepEmpty=*/false);
  std::string Name = Prefix + Words.front().lower();
  for (StringRef Word : makeArrayRef(Words).drop_front()) {
    // Dimensions keep their capitals, other words only the first one: SAMPLER, 2D, MS, ARRAY
    // become "sampler2DMSArray".
    const bool IsDimension = isDigit(Word.front()) || Word == "MS";
    Name += IsDimension ? Word.str() : Word.take_front().str() + Word.drop_front().lower();
  }
  return Name + (IsExternal ? "OES" : "");
}

static StringRef getKindName(uint32_t Kind, uint32_t Stage) {
  switch (Kind) {
  case SymbolKind::Input:
    return Stage == ShaderStage::Vertex ? "attribute" : "input";
  case SymbolKind::Output:
    return Stage == ShaderStage::Fragment ? "colour" : "output";
  case SymbolKind::PatchInput:
    return "patch input";
  case SymbolKind::PatchOutput:
    return "patch output";
  case SymbolKind::Uniform:
    return "uniform";
  case SymbolKind::UniformBlock:
    return "uniform buffer";
  case SymbolKind::BufferBlock:
    return "storage buffer";
  case SymbolKind::Sampler:
    return "texture";
  case SymbolKind::Image:
    return "image";
  case SymbolKind::AtomicCounter:
    return "counter";
  default:
    return ""; // members, elements, and what the driver provides itself
  }
}

/// Where the driver puts or finds the variable.
static std::string getPlace(uint32_t Kind, const metadata::GL_SYMBOL &Variable) {
  // Each marks a missing place with the largest value of its width, so 0 is a real slot or
  // location and gets printed.
  constexpr uint8_t NoSlot = 255;
  constexpr uint32_t NoBlockSlot = ~0u;
  constexpr uint16_t NoLocation = 0xFFFF;
  constexpr uint32_t NoOffset = ~0u; // the code doesn't read it
  std::string Place;
  auto add = [&Place](const Twine &Text) { Place += (Place.empty() ? "" : ", ") + Text.str(); };
  auto addSlot = [&](StringRef Name, uint8_t Slot) {
    // The cast matters: a Twine of an 8-bit value is a character, not a number.
    if (Slot != NoSlot)
      add(Name + " " + Twine(unsigned(Slot)));
  };
  switch (Kind) {
  case SymbolKind::Uniform:
    if (Variable.location != NoLocation)
      add("location " + Twine(Variable.location));
    if (const metadata::GL_UBO_LOCATION *Bytes = Variable.uboLocation;
        Bytes && Bytes->offsetInBytes != NoOffset)
      add(formatv("byte {0} of uniform buffer {1}", Bytes->offsetInBytes, Bytes->parentUBOSlot));
    return Place;
  case SymbolKind::UniformBlock:
    if (Variable.infos && Variable.infos->uboInfo.UBOSlot != NoBlockSlot)
      add("slot " + Twine(Variable.infos->uboInfo.UBOSlot));
    return Place;
  case SymbolKind::BufferBlock:
  case SymbolKind::Image:
  case SymbolKind::Sampler:
    if (Variable.location != NoLocation)
      add("location " + Twine(Variable.location));
    addSlot("texture", Variable.textureSlot);
    addSlot("sampler", Variable.samplerSlot);
    addSlot("slot", Variable.UAVSlot);
    return Place;
  case SymbolKind::AtomicCounter:
    add("binding " + Twine(Variable.binding));
    if (Variable.infos)
      add("byte " + Twine(Variable.infos->atomicCounterInfo.offset));
    return Place;
  default:
    // Without a location the lowest bit of the mask counts: 0x30 gives "place 4". A mask of 0 is
    // left out, as its trailing zeros would be the width of the type.
    if (Variable.location != NoLocation)
      add("location " + Twine(Variable.location));
    else if (Variable.infos && Variable.infos->inputOutputInfo.virtualRegIDMask)
      add("place " + Twine(countTrailingZeros(Variable.infos->inputOutputInfo.virtualRegIDMask)));
    return Place;
  }
}

/// SPIR-V has names for engineers only, so the compiler makes them unique: "normal_v_loc1". The
/// places are listed anyway.
static StringRef getWrittenName(StringRef Name) {
  // "normal_v_loc1" is cut to "normal_v_loc" and then to "normal". The sizes must differ, so an
  // ending with nothing behind it stays, and "light_2" comes back whole because "light" has none
  // of the endings.
  const StringRef Rest = Name.rtrim("0123456789_");
  for (StringRef Ending : {"_v_loc", "_i_loc", "_o_loc", "_$id"})
    if (Rest.size() != Name.size() && Rest.endswith(Ending))
      return Rest.drop_back(Ending.size());
  return Name;
}

// Bits past the last word count as unset, so masks of different lengths can be asked about the
// same slot. Bit 37 is bit 5 of word 1.
static bool hasBit(const metadata::BITMASK &Mask, uint32_t Bit) {
  return Bit / 32 < Mask.numWords && Mask.words[Bit / 32] >> Bit % 32 & 1;
}

static void printLine(raw_ostream &OS, StringRef Kind, const Twine &Variable, StringRef Place) {
  OS << formatv("// {0,-15} {1,-30} {2}", Kind, Variable.str(), Place).str() << '\n';
}

/// Storage buffers of Vulkan have no names, only slots.
static void printUnnamedBuffers(raw_ostream &OS, const StageVariables &Variables) {
  const metadata::PAVONA_SHADER_UAV_USAGE &Usage = Variables.Buffers;
  for (uint32_t Slot = 0; Slot != 32 * Usage.uavUsageMask.numWords; ++Slot) {
    if (!hasBit(Usage.uavUsageMask, Slot))
      continue;
    // An array takes a row of slots: size 3 at slot 4 covers 4 to 6. Names aren't looked at, so
    // the slot of a variable that print leaves out for its "$" isn't listed here either.
    bool IsNamed = false;
    for (uint32_t Kind : {SymbolKind::BufferBlock, SymbolKind::Image})
      for (const metadata::GL_SYMBOL &Variable :
           makeArrayRef(Variables.Lists[Kind].pSymbols, Variables.Lists[Kind].numSymbols))
        IsNamed |= Slot >= Variable.UAVSlot &&
                   Slot < Variable.UAVSlot + (Variable.flags.isArray ? Variable.arraySize : 1);
    const bool IsRead = hasBit(Usage.uavReadMask, Slot),
               IsWritten = hasBit(Usage.uavWriteMask, Slot);
    if (!IsNamed)
      printLine(OS, "storage buffer", "",
                "slot " + std::to_string(Slot) + (IsRead ? ", read" : "") +
                    (IsWritten ? ", written" : ""));
  }
}

void VariableQuestion::print(raw_ostream &OS, uint32_t Stage) const {
  // Answer is null before a link has filled it in, and the pointer of a stage can be null too;
  // nothing is printed then. Stage must be below NumStages.
  const StageVariables *Variables =
      Answer ? static_cast<const StageVariables *const *>(Answer)[Stage] : nullptr;
  if (!Variables)
    return;
  for (uint32_t Kind = 0; Kind != SymbolKind::Unknown; ++Kind) {
    const StringRef KindName = getKindName(Kind, Stage);
    const metadata::GL_SYMBOLLIST &List = Variables->Lists[Kind];
    if (KindName.empty())
      continue;
    for (const metadata::GL_SYMBOL &Variable : makeArrayRef(List.pSymbols, List.numSymbols)) {
      const StringRef Name = getWrittenName(Variable.name ? Variable.name : "");
      if (Name.startswith("$")) // the driver's own
        continue;
      const bool IsBlock = Kind == SymbolKind::UniformBlock || Kind == SymbolKind::BufferBlock;
      std::string Text = IsBlock ? "" : getTypeName(Variable.dataType) + " ";
      Text += Name;
      if (Variable.flags.isArray)
        Text += "[" + std::to_string(Variable.arraySize) + "]";
      // arraySize has given the first dimension, so this begins with the second: size 4 and
      // dimensions {4, 3} give "[4][3]".
      for (unsigned I = 1; Variable.arrayDimensions && I < Variable.numDimensions; ++I)
        Text += "[" + std::to_string(Variable.arrayDimensions[I]) + "]";
      printLine(OS, KindName, Text, getPlace(Kind, Variable));
    }
  }
  printUnnamedBuffers(OS, *Variables);
}

} // namespace zgpu
