//===- StoredProgram.cpp - What a program container holds -----------------===//

#include "Metadata/Containers/StoredProgram.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

std::optional<Container> readProgram(StringRef Bytes) {
  std::optional<Container> C = Container::read(Bytes);
  bool IsProgram = C && C->header.magic == ContainerMagic::Program &&
                   C->header.flags == ContainerArchitecture && C->header.numShaders <= MaxStages;
  return IsProgram ? C : std::nullopt;
}

bool StoredProgram::readStage(const Container &C, const ContainerSection &Section) {
  uint64_t Entry = Section.link - uint64_t(C.header.sectionTable);
  size_t Index = Entry / sizeof(ContainerSection);
  if (Section.link < C.header.sectionTable || Entry % sizeof(ContainerSection) ||
      Index >= C.sections.size() || C.sections[Index].type != SO_SECTION_SYMBOL)
    return false;
  Stages.push_back({C.getData(Section), Section.slot});
  return readSymbols(C, C.sections[Index], SymbolCounts::Plain, Stages.back().Symbols);
}

bool StoredProgram::read(const Container &C, CompileData &Data) {
  bool HasLog = false;
  for (const ContainerSection &Section : C.sections)
    switch (Section.type) {
    case SO_SECTION_ISA:
      if (Stages.size() == C.header.numShaders || !readStage(C, Section))
        return false;
      break;
    case SO_SECTION_DRIVER_DATA:
      DriverData = C.getData(Section);
      break;
    case SO_SECTION_EXTRA:
      Extra = C.getData(Section);
      break;
    case SO_SECTION_INFO_LOG: {
      StoredLog Log = {};
      if (std::exchange(HasLog, true))
        return false; // a small file of many logs would fill the memory
      std::memcpy(&Log, C.getData(Section).data(), std::min<size_t>(Section.length, sizeof(Log)));
      if (Log.offset > C.bytes.size() || Log.length > C.bytes.size() - Log.offset)
        return false;
      Data.infoLog +=
          C.bytes.substr(Log.offset, Log.length).take_until([](char Ch) { return !Ch; });
      break;
    }
    }
  return Stages.size() == C.header.numShaders;
}

/// The driver's number of the stage that an object belongs to.
static std::optional<uint32_t> getStage(const StoredStage &Stored,
                                        const ShaderObjectHeader &Header) {
  if (Stored.Slot)
    return Stored.Slot == 1 ? Stage::Vertex : Stored.Slot / 2 - 1;
  switch (ObjectShaderType(Header.shaderType)) {
  case ObjectShaderType::Vertex:
    return Stage::Vertex;
  case ObjectShaderType::Fragment:
    return Stage::Fragment;
  case ObjectShaderType::Compute:
    return Stage::Compute;
  case ObjectShaderType::Geometry:
    return Stage::Geometry;
  case ObjectShaderType::Hull:
    return Stage::TessControl;
  case ObjectShaderType::Domain:
    return Stage::TessEval;
  default:
    return std::nullopt;
  }
}

std::optional<uint32_t> restoreStage(StoredStage &Stored, uint32_t Index,
                                     const ContainerHeader &Program, CompileData &Data) {
  ShaderObjectReader Reader(Stored.Object);
  std::optional<ShaderObjectHeader> Header = Reader.getHeader();
  std::optional<uint32_t> Number = Header ? getStage(Stored, *Header) : std::nullopt;
  if (!Number || *Number >= NumShaderStages)
    return std::nullopt;
  if (*Number == Stage::Fragment || *Number == Stage::MeshFragment)
    Data.program.isAdvancedBlendingEnabled = Program.advancedBlendMask >> Index & 1;

  bool IsBinning = false;
  auto Type = ObjectShaderType(Header->shaderType);
  if (Type == ObjectShaderType::Vertex || Type == ObjectShaderType::Hull ||
      Type == ObjectShaderType::Domain) {
    std::optional<RawSection> Info = Reader.getSection(SECT_SHADER_INFO);
    if (!Info || Info->bytes.size() < sizeof(ZGPUShaderInfo))
      return std::nullopt;
    ZGPUShaderInfo Words;
    std::memcpy(&Words, Info->bytes.data(), sizeof(Words));
    IsBinning = Words.flags & ShaderSupportsBinning;
  }
  const uint32_t Place = stageSlot(*Number, IsBinning);
  CompileSlot &Slot = Data.slots[Place];
  Slot.symbols = &Stored.Symbols;
  Slot.shaderVersion = Program.shaderVersion;
  auto Copy = std::make_unique<char[]>(Stored.Object.size());
  std::copy(Stored.Object.begin(), Stored.Object.end(), Copy.get());
  Slot.setObject(std::move(Copy), Stored.Object.size());
  return Place;
}

} // namespace zcc
