//===- ObjectBinary.cpp - The objects of a request as one file ------------===//

#include "Metadata/Containers/ObjectBinary.h"
#include "Foundation/Crc32.h"
#include "Foundation/RayStages.h"
#include "Metadata/Containers/StoredProgram.h"
#include "Metadata/MetadataContext.h"
#include "Request/Context.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zcc {
namespace {

constexpr uint32_t Magic = 0x4F435053; // "SPCO"
constexpr uint16_t Version = 1, Flag = 1;
/// The file isn't what it says.
constexpr uint32_t Damaged = 0x1001;

struct FileHeader {
  uint32_t magic;
  uint16_t version;
  uint16_t flag;
  uint32_t checksum; ///< 0 in files of earlier versions
  uint32_t reserved12;
  uint64_t numEntries;
  uint64_t entrySize;
  uint64_t entries; ///< offset, as all references
};
static_assert(sizeof(FileHeader) == 40);

enum EntryKind : uint32_t { StageObjects = 0, DriverBytes = 1, RayShaders = 3, Skipped = 4 };

struct FileEntry {
  uint32_t kind;
  uint32_t reserved4;
  uint64_t offset;
  uint64_t elementSize; ///< of driver data: all of it
  uint64_t count;
  uint64_t reserved32[5];
};
static_assert(sizeof(FileEntry) == 72);

struct Range {
  uint64_t offset, size;
};

struct StageElement {
  uint32_t slot;
  uint32_t stage;
  Range object;
  uint64_t reserved24[16];
};
static_assert(sizeof(StageElement) == 152);

struct RayElement {
  uint32_t kind;
  uint32_t numNames;
  Range object;
  Range names; ///< a Range for each
  uint32_t shaderId, shaderCRC, requestShaderCRC;
  uint32_t reserved52;
  Range uberObject;
  uint64_t reserved72[10];
};
static_assert(sizeof(RayElement) == 152);

template <typename T> StringRef getBytes(const T &Elements) {
  return {reinterpret_cast<const char *>(Elements.data()),
          Elements.size() * sizeof(*Elements.data())};
}

//===----------------------------------------------------------------------===//
// Writing
//===----------------------------------------------------------------------===//

class Writer {
public:
  explicit Writer(const CompileData &Data);
  std::string Bytes;

private:
  Range append(StringRef Piece) {
    const Range Place = {Bytes.size(), Piece.size()};
    Bytes += Piece;
    return Place;
  }
  template <typename T> void appendElements(EntryKind Kind, const std::vector<T> &Elements) {
    if (!Elements.empty())
      Entries.push_back(
          {Kind, 0, append(getBytes(Elements)).offset, sizeof(T), Elements.size(), {}});
  }
  std::vector<StageElement> getStages(const CompileData &Data);
  std::vector<RayElement> getRayShaders(const CompileData &Data);

  std::vector<FileEntry> Entries;
};

std::vector<StageElement> Writer::getStages(const CompileData &Data) {
  std::vector<StageElement> Stages;
  for (uint32_t Slot = 0; Slot != NumSlots; ++Slot)
    if (const StringRef Object = Data.slots[Slot].getObject(); !Object.empty())
      Stages.push_back(
          {Slot, Data.CompilePipeline && Slot >= 2 ? Slot / 2 - 1 : 0, append(Object), {}});
  return Stages;
}

std::vector<RayElement> Writer::getRayShaders(const CompileData &Data) {
  std::vector<RayElement> Shaders;
  for (const RayPipelineShaderRecord &Shader : Data.rayShaders) {
    RayElement Element = {};
    Element.kind = Shader.stageKind;
    Element.numNames = Shader.exportNames.size();
    Element.object = append(Shader.getObject());
    Element.uberObject = append(Shader.getUberObject());
    std::vector<Range> Names;
    for (const std::u32string &Name : Shader.exportNames)
      Names.push_back(Name.empty() ? Range() : append(getBytes(Name)));
    if (!Names.empty())
      Element.names = append(getBytes(Names));
    Element.shaderId = Shader.shaderId;
    Element.shaderCRC = Shader.shaderCRC;
    Element.requestShaderCRC = Shader.requestShaderCRC;
    Shaders.push_back(Element);
  }
  return Shaders;
}

Writer::Writer(const CompileData &Data) : Bytes(sizeof(FileHeader), 0) {
  const std::vector<StageElement> Stages = getStages(Data);
  const std::vector<RayElement> Shaders = getRayShaders(Data);
  if (Data.DriverData) {
    const Range Place = append(zcc::getBytes(Data.DriverData));
    Entries.push_back({DriverBytes, 0, Place.offset, Place.size, 1, {}});
  }
  appendElements(StageObjects, Stages);
  appendElements(RayShaders, Shaders);
  const FileHeader Header = {Magic,
                             Version,
                             Flag,
                             0,
                             0,
                             Entries.size(),
                             sizeof(FileEntry),
                             append(getBytes(Entries)).offset};
  std::memcpy(Bytes.data(), &Header, sizeof(Header));
  const uint32_t Checksum = zgpu::getFileChecksum(Bytes, offsetof(FileHeader, checksum));
  std::memcpy(&Bytes[offsetof(FileHeader, checksum)], &Checksum, sizeof(Checksum));
}

//===----------------------------------------------------------------------===//
// Reading
//===----------------------------------------------------------------------===//

class Reader {
public:
  Reader(CompileData &Data, StringRef Binary) : Data(Data), Binary(Binary) {
    Metadata.attach(*Data.context);
  }
  uint32_t read();

private:
  bool contains(Range Place) const {
    return Place.offset <= Binary.size() && Place.size <= Binary.size() - Place.offset;
  }
  StringRef get(Range Place) const { return Binary.substr(Place.offset, Place.size); }
  /// The pieces of a file lie side by side. Where they overlap, a small file would fill the memory.
  /// Returns false when it has been read up.
  bool take(uint64_t Size) {
    if (Size > Unread)
      return false;
    Unread -= Size;
    return true;
  }
  /// Returns false for places outside of the file.
  template <typename T> bool readElement(const FileEntry &Entry, uint64_t Index, T &Element);

  uint32_t readStages(const FileEntry &Entry);
  uint32_t readRayShaders(const FileEntry &Entry);
  uint32_t readRayShader(const RayElement &Element, RayPipelineShaderRecord &Shader);
  uint32_t returnDriverData(const FileEntry &Entry);
  void dump(StringRef Object, const Twine &What, StringRef Ending) const;

  CompileData &Data;
  const StringRef Binary;
  uint64_t Unread = Binary.size();
  MetadataContext Metadata; ///< gives the driver's memory back after a failure
};

/// A file that can't be written is no reason to fail.
void Reader::dump(StringRef Object, const Twine &What, StringRef Ending) const {
  if (!Data.DumpObjFile || Object.empty())
    return;
  const char *Given = Data.stages[0].ShaderName;
  std::string Name = (Twine(Given ? Given : "programbinary") + "-" + What).str();
  if (Data.RepeatIndex)
    Name += "-repeat-" + std::to_string(Data.RepeatIndex);
  std::error_code Problem;
  raw_fd_ostream File(Name + Ending.str(), Problem);
  if (Problem)
    return;
  File << Object;
  File.close();
  File.clear_error();
}

template <typename T> bool Reader::readElement(const FileEntry &Entry, uint64_t Index, T &Element) {
  if (!take(sizeof(T)) || Entry.elementSize < sizeof(T) || !contains({Entry.offset, sizeof(T)}) ||
      Index > (Binary.size() - sizeof(T) - Entry.offset) / Entry.elementSize)
    return false;
  std::memcpy(&Element, Binary.data() + Entry.offset + Index * Entry.elementSize, sizeof(T));
  return true;
}

uint32_t Reader::readStages(const FileEntry &Entry) {
  for (uint64_t I = 0; I != Entry.count; ++I) {
    StageElement Stage;
    if (!readElement(Entry, I, Stage) || Stage.slot >= NumSlots || Stage.stage >= NumStages ||
        !Stage.object.size || !contains(Stage.object))
      return Damaged;
    const StringRef Object = get(Stage.object);
    Data.slots[Stage.slot].referToObject(Object);
    dump(Object, Twine(Stage.slot), ".o");
  }
  return Result::Success;
}

uint32_t Reader::returnDriverData(const FileEntry &Entry) {
  const Range Place = {Entry.offset, Entry.elementSize};
  if (contains(Place))
    keepDriverData(Data, get(Place));
  if (!Data.DriverDataResult)
    return Result::Success;
  *Data.DriverDataResult = {};
  if (!Entry.elementSize)
    return Result::Success;
  if (!contains(Place))
    return Damaged;
  DeviceAllocation Allocation;
  void *Memory = nullptr;
  if (allocateAndRecord(Metadata, get(Place), AllocateDriverData, Allocation, &Memory))
    return Result::OutOfMemory;
  *Data.DriverDataResult = {Memory, Place.size, Allocation.allocationHandle};
  return Result::Success;
}

uint32_t Reader::readRayShader(const RayElement &Element, RayPipelineShaderRecord &Shader) {
  for (const Range &Object : {Element.object, Element.uberObject})
    if (Object.size && (!contains(Object) || !take(Object.size)))
      return Damaged;
  Shader = {};
  Shader.stageKind = Element.kind;
  Shader.shaderId = Element.shaderId;
  Shader.shaderCRC = Element.shaderCRC;
  Shader.requestShaderCRC = Element.requestShaderCRC;
  if (Element.object.size)
    Shader.object.assign(get(Element.object).begin(), get(Element.object).end());
  if (Element.uberObject.size)
    Shader.uberObject.assign(get(Element.uberObject).begin(), get(Element.uberObject).end());

  if (Element.numNames &&
      (!contains(Element.names) || Element.numNames > Element.names.size / sizeof(Range)))
    return Damaged;
  for (uint32_t I = 0; I != Element.numNames; ++I) {
    Range Name;
    std::memcpy(&Name, Binary.data() + Element.names.offset + I * sizeof(Range), sizeof(Range));
    if (!take(sizeof(Range)) || !take(Name.size))
      return Damaged;
    Shader.exportNames.push_back(readWideStringAt(Binary, Name.offset, Name.size));
    if (Shader.exportNames.back().empty() && (Name.offset || Name.size))
      return Damaged;
  }
  return Result::Success;
}

uint32_t Reader::readRayShaders(const FileEntry &Entry) {
  Data.rayShaders.clear();
  for (uint64_t I = 0; I != Entry.count; ++I) {
    RayElement Element;
    if (!readElement(Entry, I, Element))
      return Damaged;
    RayPipelineShaderRecord &Shader = Data.rayShaders.emplace_back();
    if (const uint32_t Code = readRayShader(Element, Shader))
      return Code;
    const char *Kind = zgpu::getRayStageName(Element.kind);
    dump(Shader.getObject(), Kind, ".o");
    dump(Shader.getUberObject(), Kind, ".uber.o");
  }
  return Result::Success;
}

uint32_t Reader::read() {
  FileHeader Header;
  if (Binary.size() < sizeof(Header))
    return Damaged;
  std::memcpy(&Header, Binary.data(), sizeof(Header));
  if (Header.magic != Magic)
    return Damaged;
  if (Header.version != Version) {
    Metadata.report("Incompatible program binary provided, failing load.\n");
    return Damaged;
  }
  if (Header.checksum &&
      Header.checksum != zgpu::getFileChecksum(Binary, offsetof(FileHeader, checksum)))
    return Damaged;
  const FileEntry Table = {0, 0, Header.entries, Header.entrySize, Header.numEntries, {}};
  uint32_t Code = Result::Success;
  for (uint64_t I = 0; I != Header.numEntries && !Code; ++I) {
    FileEntry Entry;
    if (!readElement(Table, I, Entry))
      return Damaged;
    switch (Entry.kind) {
    case StageObjects:
      Code = readStages(Entry);
      break;
    case DriverBytes:
      Code = returnDriverData(Entry);
      break;
    case RayShaders:
      Code = readRayShaders(Entry);
      break;
    case Skipped:
      break;
    default:
      Code = Damaged;
    }
  }
  if (Code) {
    if (Data.DriverDataResult)
      *Data.DriverDataResult = {};
    return Code;
  }
  Metadata.handOverAllocations();
  return Header.flag == Flag ? Result::Success : Result::OtherInterfaceVersion;
}

} // namespace

std::u32string readWideStringAt(StringRef Binary, uint64_t Offset, uint64_t NumBytes) {
  if (Offset >= Binary.size() || NumBytes > Binary.size() - Offset)
    return {};
  std::u32string Text(NumBytes / sizeof(char32_t), 0);
  std::memcpy(Text.data(), Binary.data() + Offset, Text.size() * sizeof(char32_t));
  return Text;
}

uint32_t exportProgramObjects(CompileData &Data) {
  OutputRecord *Output = Data.ProgramBinaryResult;
  if (!Output || !Data.context->AllocateShaderMemoryCallback)
    return Result::Missing;
  *Output = {};
  const Writer File(Data);
  MetadataContext Metadata;
  Metadata.attach(*Data.context);
  DeviceAllocation Allocation;
  void *Memory = nullptr;
  if (const uint32_t Code =
          allocateAndRecord(Metadata, File.Bytes, AllocateProgramBinary, Allocation, &Memory))
    return Code;
  *Output = {Memory, File.Bytes.size(), Allocation.allocationHandle};
  Metadata.handOverAllocations();
  return Result::Success;
}

uint32_t importProgramObjects(CompileData &Data) {
  if (!Data.context->AllocateShaderMemoryCallback)
    return Result::Missing;
  const CSizedBuf *Binary = Data.ProgramBinary;
  if (!Binary || !Binary->data)
    return Damaged;
  return Reader(Data, {static_cast<const char *>(Binary->data), size_t(Binary->size)}).read();
}

} // namespace zcc
