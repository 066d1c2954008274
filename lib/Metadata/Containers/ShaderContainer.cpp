//===- ShaderContainer.cpp - What a driver keeps of a single shader -------===//

#include "Metadata/Containers/ShaderContainer.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleReader.h"
#include "Foundation/Verifier.h"
#include "Metadata/Containers/Container.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/ModuleCache.h"
#include "Request/CompilerContext.h"
#include "Request/InfoSink.h"
#include "Symbols/SymbolTables.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/Support/SourceMgr.h"

using namespace llvm;

namespace zcc {
namespace {

ContainerHeader makeShaderHeader(uint32_t Magic, uint32_t NumSections, uint64_t Size,
                                 const CompileData &Data) {
  ContainerHeader Header = makeContainerHeader(Magic, NumSections, Size);
  Header.shaderVersion = Data.irShader.version;
  Header.shaderType = Data.irShader.type;
  Header.signature = Data.irShader.signature;
  Header.options = Data.EnableBindlessTexture ? ContainerHasBindlessTextures : 0;
  return Header;
}

/// Gives the driver a finished container. Those of a library are ours: its linker deletes them.
uint32_t handOver(ArrayRef<char> Bytes, CompileData &Data, MetadataContext &Metadata) {
  OutputRecord &Result = Data.irShader.container;
  Result = {};
  if (Data.ClientID == RequestKind::ZGLCCreateLib) {
    char *Memory = new char[Bytes.size()];
    std::copy(Bytes.begin(), Bytes.end(), Memory);
    Result = {Memory, Bytes.size(), 0};
    return ContainerResult::Success;
  }
  DeviceAllocation Allocation;
  void *Memory = nullptr;
  uint32_t NoMemory = allocateAndRecord(Metadata, {Bytes.data(), Bytes.size()},
                                        AllocateShaderContainer, Allocation, &Memory);
  if (MetadataResult::failed(NoMemory) || !Memory)
    return ContainerResult::Failure;
  Result = {Memory, Bytes.size(), Allocation.allocationHandle};
  return ContainerResult::Success;
}

bool isShaderContainer(const Container &C) {
  return (C.header.magic == ContainerMagic::Module || C.header.magic == ContainerMagic::Source) &&
         C.header.flags & ContainerArchitecture;
}

/// A container for the link. Says in the log why there is none.
uint32_t openContainer(StringRef Bytes, CompileData &Data, std::optional<Container> &Opened) {
  auto Refuse = [&](uint32_t Result) {
    InfoSink(Data.infoLog)
        .message(InfoSink::Error, "a shader to be linked is damaged, or another compiler made it");
    return Result;
  };
  if (Bytes.size() >= sizeof(ContainerHeader)) {
    ContainerHeader Header;
    std::memcpy(&Header, Bytes.data(), sizeof(Header));
    if (!(Header.flags & ContainerArchitecture)) {
      Data.context->print("Mismatch between IRShader compiler architectures.");
      return Refuse(ContainerResult::OtherArchitecture);
    }
  }
  Opened = Container::read(Bytes);
  return Opened && isShaderContainer(*Opened) ? uint32_t(ContainerResult::Success)
                                              : Refuse(ContainerResult::Failure);
}

uint32_t loadSymbols(const Container &C, StageSymbolTable &Symbols) {
  for (const ContainerSection &Section : C.sections)
    if (Section.type == SO_SECTION_SYMBOL)
      return readSymbols(C, Section, SymbolCounts::WithCapacities, Symbols)
                 ? ContainerResult::Success
                 : ContainerResult::Failure;
  return ContainerResult::Success;
}

/// Null when the bytes aren't bitcode, whatever else they may be.
std::unique_ptr<Module> parseModule(StringRef Bitcode, CompileData &Data) {
  if (!isBitcode(Bitcode.bytes_begin(), Bitcode.bytes_end()))
    return nullptr;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M =
      zgpu::readModule({Bitcode, "shader"}, Data.context->llvmContext, Problem);
  if (!M) {
    InfoSink(Data.infoLog).message(InfoSink::Error, Problem.getMessage().str().c_str());
    return nullptr;
  }
  // LLVM's reader lets such a block through, and its passes crash on it.
  for (const Function &F : *M)
    if (any_of(F, [](const BasicBlock &Block) { return !Block.getTerminator(); })) {
      InfoSink(Data.infoLog).message(InfoSink::Error, "the module is damaged: a block has no end");
      return nullptr;
    }
  std::string Damage;
  raw_string_ostream OS(Damage);
  if (zgpu::verifyModule(*M, &OS)) {
    InfoSink(Data.infoLog)
        .message(InfoSink::Error,
                 ("the module is damaged: " + StringRef(OS.str()).rtrim()).str().c_str());
    return nullptr;
  }
  return M;
}

} // namespace

//===----------------------------------------------------------------------===//
// Writers
//===----------------------------------------------------------------------===//

uint32_t writeIrShaderBinary(uint32_t ShaderType, std::unique_ptr<Module> &M, CompileData &Data,
                             MetadataContext &Metadata) {
  SmallVector<char, 0> Bitcode;
  BitcodeWriter Writer(Bitcode);
  Writer.writeModule(*M);
  Writer.writeStrtab(); // and no table of symbols, which only linkers of objects read

  static const StageSymbolTable NoSymbols = {};
  const StageSymbolTable &Symbols = Data.slots[0].symbols ? *Data.slots[0].symbols : NoSymbols;
  constexpr uint32_t NumSections = 3;
  uint64_t ModuleOffset = sizeof(ContainerHeader) + NumSections * sizeof(ContainerSection);
  uint64_t SymbolOffset = ModuleOffset + Bitcode.size();
  uint64_t StringOffset =
      SymbolOffset + getSymbolSectionSize(Symbols, SymbolCounts::WithCapacities);
  uint64_t StringSize = getSymbolStringSize(Symbols);
  uint64_t Size = StringOffset + StringSize;
  if (Size > UINT32_MAX)
    return ContainerResult::TooLarge;

  std::vector<char> Bytes(Size);
  std::copy(Bitcode.begin(), Bitcode.end(), Bytes.begin() + ModuleOffset);
  ContainerSection Sections[NumSections] = {
      {SO_SECTION_IR, uint32_t(ModuleOffset), uint32_t(Bitcode.size()), 1, 0, 0, 0},
      {SO_SECTION_SYMBOL, uint32_t(SymbolOffset), sizeof(GL_SYMBOL), countSymbols(Symbols), 0, 0,
       0},
      {SO_SECTION_STRING, uint32_t(StringOffset), uint32_t(StringSize), 1, 0, 0, 0}};
  writeSymbols(Bytes, SymbolOffset, SymbolCounts::WithCapacities, Symbols, StringOffset);

  ContainerHeader Header = makeShaderHeader(ContainerMagic::Module, NumSections, Size, Data);
  Header.shaderType = ShaderType;
  Header.numViews = Data.NumViews;
  finishContainer(Bytes, Header, Sections);
  if (uint32_t Result = handOver(Bytes, Data, Metadata))
    return Result;

  if (CompilerContext *Context = Data.compilerContext; Context && Context->moduleCache)
    Context->moduleCache->Store(std::move(M), {Bitcode.data(), Bitcode.size()}, ShaderType);
  M.reset();
  return ContainerResult::Success;
}

uint32_t writeSourceBinary(StringRef Source, StringRef EntryPoint, CompileData &Data,
                           MetadataContext &Metadata) {
  constexpr uint32_t NumSections = 2;
  uint64_t SourceOffset = sizeof(ContainerHeader) + NumSections * sizeof(ContainerSection);
  uint64_t NameOffset = SourceOffset + Source.size();
  uint64_t NameSize = getStoredTextSize(EntryPoint.size() + 1);
  uint64_t Size = NameOffset + NameSize;
  if (Size > UINT32_MAX)
    return ContainerResult::TooLarge;

  std::vector<char> Bytes(Size);
  std::copy(Source.begin(), Source.end(), Bytes.begin() + SourceOffset);
  std::copy(EntryPoint.begin(), EntryPoint.end(), Bytes.begin() + NameOffset);
  ContainerSection Sections[NumSections] = {
      {SO_SECTION_SOURCE, uint32_t(SourceOffset), uint32_t(Source.size()), 1, 0, 0, 0},
      {SO_SECTION_STRING, uint32_t(NameOffset), uint32_t(NameSize), 1, 0, 0, 0}};
  finishContainer(Bytes, makeShaderHeader(ContainerMagic::Source, NumSections, Size, Data),
                  Sections);
  return handOver(Bytes, Data, Metadata);
}

//===----------------------------------------------------------------------===//
// Readers
//===----------------------------------------------------------------------===//

uint32_t validateShaderBinary(CompileData &Data) {
  MetadataContext Metadata;
  Metadata.attach(*Data.context);
  if (MetadataResult::failed(Metadata.loadObjects()) || !Data.ShaderBinary)
    return ContainerResult::Failure;
  StringRef Bytes(static_cast<const char *>(Data.ShaderBinary->data), Data.ShaderBinary->size);
  std::optional<Container> Input = Container::read(Bytes);
  if (!Input || !isShaderContainer(*Input) || Input->header.flags != ContainerArchitecture)
    return ContainerResult::Failure;

  if (Input->header.magic == ContainerMagic::Source) {
    assert(Input->header.sectionCount == 2 && "header->sectionCount == 2");
    const ContainerSection &Name = Input->sections[1];
    assert(Name.type == SO_SECTION_STRING && "stringSection->type == SO_SECTION_STRING");
    std::optional<StringRef> EntryPoint = Input->getText(Name.offset);
    if (!EntryPoint)
      return ContainerResult::Failure;
    Data.irShader.entryPoint = EntryPoint->str();
  }
  Data.irShader.type = Input->header.shaderType;
  Data.irShader.signature = Input->header.signature;
  Data.irShader.version = Input->header.shaderVersion;
  if (handOver({Bytes.data(), Bytes.size()}, Data, Metadata))
    return ContainerResult::Failure;
  return Data.compilerContext->exportResults(Metadata);
}

uint32_t loadIrShaderBinary(StringRef Bytes, CompileData &Data, std::unique_ptr<Module> &M,
                            StageSymbolTable *Symbols, uint32_t CacheSlot) {
  std::optional<Container> Input;
  if (uint32_t Result = openContainer(Bytes, Data, Input))
    return Result;
  if (Input->header.options & ContainerHasBindlessTextures)
    Data.EnableBindlessTexture = true;

  M.reset();
  for (const ContainerSection &Section : Input->sections) {
    if (Section.type != SO_SECTION_IR)
      continue;
    StringRef Bitcode = Input->getData(Section);
    if (Bitcode.size() % sizeof(uint32_t))
      break;
    if (CompilerContext *Context = Data.compilerContext; Context && Context->moduleCache)
      Context->moduleCache->Retrieve(M, Bitcode, CacheSlot);
    if (!M)
      M = parseModule(Bitcode, Data);
    break;
  }
  if (!M)
    return ContainerResult::Failure;
  return Symbols ? loadSymbols(*Input, *Symbols) : uint32_t(ContainerResult::Success);
}

bool binaryKindsAgree(ArrayRef<StringRef> Containers) {
  // The magic says what the first section is. The loaders check the rest.
  auto getMagic = [](StringRef Bytes) {
    uint32_t Magic = 0;
    std::memcpy(&Magic, Bytes.data(), std::min(Bytes.size(), sizeof(Magic)));
    return Magic;
  };
  return all_of(Containers,
                [&](StringRef Bytes) { return getMagic(Bytes) == getMagic(Containers.front()); });
}

} // namespace zcc
