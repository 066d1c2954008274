//===- ProgramContainer.cpp - A linked program that a driver keeps --------===//
//
// Behind the section table come the driver's data, the extra data, each object with the table of
// its variables, the place of the log, and the texts: first the log, then those of the variables.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Containers/ProgramContainer.h"
#include "Metadata/Containers/StoredProgram.h"
#include "Metadata/MetadataContext.h"
#include "Request/CompilerContext.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "Symbols/SymbolTables.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

enum Result : uint32_t { Success = 0, Failure = 1 };

//===----------------------------------------------------------------------===//
// Writer
//===----------------------------------------------------------------------===//

class ProgramWriter {
public:
  ProgramWriter(ArrayRef<ProgramStage> Stages, StringRef Extra, const CompileData &Data)
      : Stages(Stages), Extra(Extra), Log(Data.infoLog) {
    if (getBytes(Data.DriverData).size() <= UINT32_MAX)
      DriverData = getBytes(Data.DriverData);
    for (const ProgramStage &Stage : Stages)
      Tables.push_back(Data.slots[Stage.slot].symbols);
  }

  /// Empty when the program is too large.
  std::vector<char> write(ContainerHeader Header);

private:
  const StageSymbolTable &getTable(size_t Stage) const {
    static const StageSymbolTable None = {};
    return Tables[Stage] ? *Tables[Stage] : None;
  }
  uint64_t getSize() const;
  uint32_t append(StringRef Data) {
    uint32_t Offset = Next;
    std::copy(Data.begin(), Data.end(), Bytes.begin() + Next);
    Next += Data.size();
    return Offset;
  }
  void addSection(uint32_t Type, uint64_t Offset, uint64_t Length, uint32_t Count = 1,
                  uint32_t Link = 0, uint32_t Slot = 0) {
    Sections.push_back({Type, uint32_t(Offset), uint32_t(Length), Count, Link, Slot, 0});
  }

  ArrayRef<ProgramStage> Stages;
  std::vector<const StageSymbolTable *> Tables;
  StringRef Extra, Log, DriverData;
  std::vector<ContainerSection> Sections;
  std::vector<char> Bytes;
  uint64_t Next = 0;

public:
  uint32_t getNumSections() const { return 2 * Stages.size() + 3 + !Extra.empty(); }
};

uint64_t ProgramWriter::getSize() const {
  uint64_t Size = sizeof(ContainerHeader) + getNumSections() * sizeof(ContainerSection) +
                  alignTo(DriverData.size(), 8) + Extra.size() + sizeof(StoredLog);
  for (size_t I = 0; I != Stages.size(); ++I)
    Size += Stages[I].object.size() + getSymbolSectionSize(getTable(I), SymbolCounts::Plain) +
            getSymbolStringSize(getTable(I));
  return Size + (Log.empty() ? 0 : getStoredTextSize(Log.size() + 1));
}

std::vector<char> ProgramWriter::write(ContainerHeader Header) {
  uint64_t Size = getSize();
  if (Size > UINT32_MAX)
    return {};
  Bytes.resize(Size);
  Header.size = Header.sizeToCheck = Size;
  Next = sizeof(ContainerHeader) + getNumSections() * sizeof(ContainerSection);
  uint32_t DriverDataOffset = append(DriverData);
  Next = DriverDataOffset + alignTo(DriverData.size(), 8);
  uint32_t ExtraOffset = append(Extra);

  // The tables refer to texts behind them, so these get their places last.
  std::vector<uint64_t> TableOffsets;
  for (size_t I = 0; I != Stages.size(); ++I) {
    uint32_t ObjectOffset = append(Stages[I].object);
    uint32_t SymbolEntry = sizeof(ContainerHeader) + (2 * I + 1) * sizeof(ContainerSection);
    TableOffsets.push_back(Next);
    addSection(SO_SECTION_ISA, ObjectOffset, Stages[I].object.size(), 1, SymbolEntry,
               Stages[I].slot);
    addSection(SO_SECTION_SYMBOL, Next, sizeof(GL_SYMBOL), countSymbols(getTable(I)));
    Next += getSymbolSectionSize(getTable(I), SymbolCounts::Plain);
  }
  uint64_t Strings = Next + sizeof(StoredLog), NextString = Strings;
  StoredLog LogPlace = {uint32_t(Strings), Log.empty() ? 0 : uint32_t(Log.size() + 1), 0};
  uint32_t LogOffset = append({reinterpret_cast<const char *>(&LogPlace), sizeof(LogPlace)});
  if (!Log.empty()) {
    append(Log);
    NextString += getStoredTextSize(Log.size() + 1);
  }
  for (size_t I = 0; I != Stages.size(); ++I)
    writeSymbols(Bytes, TableOffsets[I], SymbolCounts::Plain, getTable(I), NextString);

  addSection(SO_SECTION_STRING, Strings, Size - Strings);
  addSection(SO_SECTION_INFO_LOG, LogOffset, sizeof(StoredLog));
  if (!Extra.empty())
    addSection(SO_SECTION_EXTRA, ExtraOffset, Extra.size());
  addSection(SO_SECTION_DRIVER_DATA, DriverDataOffset, DriverData.size());
  finishContainer(Bytes, Header, Sections);
  return std::move(Bytes);
}

} // namespace

ProgramInformation getInformation(const ContainerHeader &Header) {
  ProgramInformation Program;
  Program.shaderVersion = Header.shaderVersion;
  Program.castUniformsToFloat = Header.castUniformsToFloat;
  Program.advancedBlendMask = Header.advancedBlendMask;
  Program.numViews = Header.numViews;
  Program.enableSingleCommandStream = Header.options & ContainerHasSingleCommandStream;
  Program.isVulkan = Header.options & ContainerIsVulkan;
  Program.hasTransformFeedback = Header.hasTransformFeedback;
  Program.sharesLocations = Header.options & ContainerSharesLocations;
  Program.readsImageRows = Header.options & ContainerReadsImageRows;
  return Program;
}

uint32_t writeProgramBinary(ArrayRef<ProgramStage> Stages, StringRef Extra,
                            const ProgramInformation &Program, CompileData &Data,
                            MetadataContext &Metadata) {
  bool IsLibrary = Data.ClientID == RequestKind::ZGLCCreateLib;
  OutputRecord *Output = IsLibrary ? &Data.library.output : Data.ProgramBinaryResult;
  if (!Output)
    return Success;
  if (Stages.size() > MaxStages ||
      any_of(Stages, [](const ProgramStage &Stage) { return Stage.slot >= MaxStages; }))
    return Failure;

  ProgramWriter Writer(Stages, Extra, Data);
  ContainerHeader Header = makeContainerHeader(ContainerMagic::Program, Writer.getNumSections(), 0);
  Header.shaderVersion = Program.shaderVersion;
  Header.numShaders = Stages.size();
  Header.castUniformsToFloat = Program.castUniformsToFloat;
  Header.advancedBlendMask = Program.advancedBlendMask;
  Header.numViews = Program.numViews;
  Header.options = (Program.enableSingleCommandStream ? ContainerHasSingleCommandStream : 0) |
                   (Program.isVulkan ? ContainerIsVulkan : 0) |
                   (Data.ValidateLinkResult ? ContainerWantsLinkValidation : 0) |
                   (Program.sharesLocations ? ContainerSharesLocations : 0) |
                   (Program.readsImageRows ? ContainerReadsImageRows : 0);
  Header.hasTransformFeedback = Program.hasTransformFeedback;
  std::vector<char> Bytes = Writer.write(Header);
  if (Bytes.empty())
    return Failure;

  DeviceAllocation Allocation;
  void *Memory = nullptr;
  uint32_t Result =
      allocateAndRecord(Metadata, {Bytes.data(), Bytes.size()},
                        IsLibrary ? AllocateLibrary : AllocateProgramBinary, Allocation, &Memory);
  if (MetadataResult::failed(Result) || !Memory)
    return Failure;
  *Output = {Memory, Bytes.size(), Allocation.allocationHandle};
  if (IsLibrary) {
    Data.library.bytes = {static_cast<char *>(Memory), Bytes.size()};
    // The driver knows a library by its handle alone.
    Output->address = reinterpret_cast<void *>(Allocation.allocationHandle);
  }
  return Success;
}

//===----------------------------------------------------------------------===//
// Loaders
//===----------------------------------------------------------------------===//

bool returnDriverData(StringRef Bytes, CompileData &Data, MetadataContext &Metadata) {
  if (Bytes.empty() || !Data.DriverDataResult)
    return true;
  DeviceAllocation Allocation;
  void *Memory = nullptr;
  if (allocateAndRecord(Metadata, Bytes, AllocateDriverData, Allocation, &Memory) || !Memory)
    return false;
  *Data.DriverDataResult = {Memory, Bytes.size(), Allocation.allocationHandle};
  return true;
}

uint32_t loadProgramBinary(CompileData &Data) {
  MetadataContext Metadata;
  Metadata.attach(*Data.context);
  std::optional<Container> Input = readProgram(getBytes(Data.ProgramBinary));
  StoredProgram Program;
  if (!Input || !Program.read(*Input, Data) ||
      !returnDriverData(Program.DriverData, Data, Metadata))
    return Failure;

  std::vector<ProgramStage> Stages;
  for (StoredStage &Stage : Program.Stages) {
    std::optional<uint32_t> Slot = restoreStage(Stage, Stages.size(), Input->header, Data);
    if (!Slot) {
      forgetTables(Data);
      return Failure;
    }
    Stages.push_back({Stage.Object, *Slot});
  }
  const ContainerHeader &Header = Input->header;
  Data.program.castUniformsToFloat = Header.castUniformsToFloat;
  Data.program.numViews = Header.numViews;
  Data.EnableSingleCommandStreamBinning = Header.options & ContainerHasSingleCommandStream;
  Data.program.vectorizesImagesViaGather4x = Header.options & ContainerReadsImageRows;
  Data.program.validatesLink =
      Header.options & ContainerWantsLinkValidation && !(Header.options & ContainerIsVulkan);
  Metadata.strictMetadata &= !(Header.options & ContainerSharesLocations);

  // A driver that asks for the binary of what it loads gets one, as from a link.
  Data.ValidateLinkResult = Header.options & ContainerWantsLinkValidation;
  keepDriverData(Data, Program.DriverData);
  uint32_t Result = Failure;
  if (!MetadataResult::failed(Metadata.loadObjects()) &&
      !writeProgramBinary(Stages, Program.Extra, getInformation(Header), Data, Metadata))
    Result = Data.compilerContext->exportResults(Metadata);
  forgetTables(Data);
  return Result;
}

uint32_t loadProgramLibrary(CompileData &Data) {
  MetadataContext Metadata;
  Metadata.attach(*Data.context);
  StringRef Bytes = getBytes(Data.PInlibBinary);
  DeviceAllocation Allocation;
  void *Memory = nullptr;
  if (MetadataResult::failed(Metadata.loadObjects()) || Bytes.empty() ||
      allocateAndRecord(Metadata, Bytes, AllocateLibrary, Allocation, &Memory))
    return Failure;
  assert(Memory && "driver didn't allocate memory??");
  // The driver knows the library by its handle alone.
  void *Handle = reinterpret_cast<void *>(Allocation.allocationHandle);
  Data.library = {{Handle, Bytes.size(), Allocation.allocationHandle},
                  {static_cast<char *>(Memory), Bytes.size()}};
  Data.compilerContext->dumpString("============ ZGLCLoadProgramLibrary result ============\n");
  return Data.compilerContext->exportResults(Metadata);
}

} // namespace zcc
