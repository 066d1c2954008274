#include "FakeDriver.h"
#include "Metadata/Containers/Container.h"
#include "Metadata/Containers/ProgramContainer.h"
#include "Metadata/Containers/StoredProgram.h"
#include "Request/CompilerContext.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "Symbols/SymbolTables.h"
#include "zcc/Metadata/Records.h"
#include <gtest/gtest.h>

using namespace zcc;
using namespace zgpu;
using llvm::StringRef;

namespace {

std::string makeObject(ObjectShaderType Type, SectionType Section = SECT_OUTPUT_SYMBOLS,
                       std::initializer_list<ZGPUObjSymbol> Symbols = {}) {
  ShaderObject Object;
  Object.header = {ObjectFormatVersion,
                   ObjectMagic,
                   uint32_t(Type),
                   6,
                   0,
                   SectionTableOffset,
                   NumSections,
                   0,
                   0,
                   0,
                   0,
                   0};
  Object.appendRecord(SECT_SHADER_INFO, ZGPUShaderInfo());
  for (const ZGPUObjSymbol &Symbol : Symbols)
    Object.appendRecord(Section, Symbol);
  std::string Bytes;
  llvm::raw_string_ostream Stream(Bytes);
  writeShaderObject(Stream, Object);
  return Stream.str();
}

/// A driver that saves a program of two stages and loads it again.
struct ProgramContainer : testing::Test {
  FakeDriver Driver;
  ZGPUCompiler::Context Context;
  std::string Vertex = makeObject(ObjectShaderType::Vertex);
  std::string Fragment = makeObject(ObjectShaderType::Fragment);

  void SetUp() override {
    Driver.attachTo(Context);
    Context.EnableRODezaSupport = true;
    Context.compilerContext = std::make_unique<CompilerContext>(&Context);
  }

  std::string save() {
    return save({{Vertex, StageSlot::Vertex}, {Fragment, StageSlot::Fragment}});
  }
  std::string save(llvm::ArrayRef<ProgramStage> Stages) {
    CompileData Data(&Context);
    Context.compile = &Data;
    OutputRecord Output = {};
    CSizedBuf DriverData = {"state", 5};
    Data.ProgramBinaryResult = &Output;
    Data.DriverData = &DriverData;
    Data.infoLog = "a warning\n";
    StageSymbolTable Symbols = {};
    Symbols.count[SymbolKind::Output] = Symbols.capacity[SymbolKind::Output] = 1;
    Symbols.records[SymbolKind::Output] = allocateSymbols(1);
    Symbols[SymbolKind::Output].front().name = duplicateString("colour");
    Data.slots[StageSlot::Fragment].symbols = &Symbols;

    MetadataContext Metadata;
    Metadata.attach(Context);
    ProgramInformation Program;
    Program.shaderVersion = 2;
    Program.advancedBlendMask = 2;
    EXPECT_EQ(writeProgramBinary(Stages, "", Program, Data, Metadata), 0u);
    Metadata.handOverAllocations();
    freeStageSymbolTables(Symbols);
    Context.compile = nullptr;
    return {static_cast<char *>(Output.address), Output.size};
  }

  uint32_t load(CompileData &Data, StringRef Bytes) {
    Context.compile = &Data;
    CSizedBuf Binary = {Bytes.data(), Bytes.size()};
    Data.CompilePipeline = true;
    Data.ProgramBinary = &Binary;
    Context.compilerContext->attachCompile(&Data);
    uint32_t Result = loadProgramBinary(Data);
    Context.compilerContext->detachCompile(&Data);
    Context.compile = nullptr;
    return Result;
  }
};

TEST_F(ProgramContainer, ComesBackTheSame) {
  std::string Bytes = save();
  EXPECT_TRUE(readProgram(Bytes));
  EXPECT_EQ(save(), Bytes);

  CompileData Data(&Context);
  OutputRecord DriverData = {}, Again = {};
  Data.DriverDataResult = &DriverData;
  Data.ProgramBinaryResult = &Again;

  // The driver asks for the fragment shader's outputs by their names.
  using metadata::GL_SYMBOL;
  MetadataDescriptor Symbol[] = {
      {DescriptorStructure, sizeof(GL_SYMBOL), {}, {}, 0, 0, 0, 0, 0, 0, {}},
      {DescriptorObjects, 16, {}, {}, 112, 0, 0, 0, 0, 0, {}},
      {}};
  MetadataDescriptor Infos[] = {{DescriptorStructure, 16, {}, {}, 0, 0, 0, 0, 0, 0, {}}, {}};
  auto describe = [](MetadataDescriptor &Entry, uint32_t Id, uint32_t Minor) {
    Entry.m_MajorVersion = 1;
    Entry.m_MinorVersion = Minor;
    Entry.m_StructureId = Id;
  };
  describe(Symbol[0], 112, 1);
  describe(Infos[0], 108, 0);
  Symbol[1].m_Children = Infos;
  MetadataDescriptor List[] = {{DescriptorStructure, 16, {}, {}, 0, 0, 0, 0, 0, 0, {}},
                               {DescriptorObjects, 120, {}, {}, 8, 0, 0, 0, 0, 0, {}},
                               {}};
  describe(List[0], 113, 0);
  List[1].m_Children = Symbol;
  MetadataDescriptor Outputs[] = {{DescriptorStage, 16, {}, {}, 0, 2, 0, 0, 0, 0, {}}, {}};
  Outputs[0].m_Children = List;
  MetadataDescriptor Tree[] = {{DescriptorObjects, 16, {}, {}, 0, 22, 0, 0, 0, 0, {}}, {}};
  Tree[0].m_Children = Outputs;
  void *Answer = nullptr;
  Data.slots[0].metadataRequests = {{Tree, &Answer}};

  ASSERT_EQ(load(Data, Bytes), 0u);
  EXPECT_EQ(Data.slots[StageSlot::Vertex].getObject(), Vertex);
  EXPECT_EQ(Data.slots[StageSlot::Fragment].getObject(), Fragment);
  EXPECT_TRUE(Data.program.isAdvancedBlendingEnabled);
  EXPECT_EQ(Data.infoLog, "a warning\n");
  EXPECT_EQ(StringRef(static_cast<char *>(DriverData.address), DriverData.size), "state");
  EXPECT_EQ(StringRef(static_cast<char *>(Again.address), Again.size), Bytes);
  ASSERT_TRUE(Answer);
  auto *Symbols = *static_cast<metadata::GL_SYMBOLLIST **>(Answer);
  ASSERT_EQ(Symbols->numSymbols, 1u);
  EXPECT_STREQ(Symbols->pSymbols->name, "colour");
}

TEST_F(ProgramContainer, IsRefusedWhateverByteIsWrong) {
  std::string Bytes = save();
  for (size_t I = 0; I < Bytes.size(); I += I < 1024 ? 1 : 61) {
    std::string Changed = Bytes;
    Changed[I] ^= 1 << I % 8;
    ASSERT_FALSE(readProgram(Changed)) << I;
    ASSERT_FALSE(readProgram(StringRef(Bytes).take_front(I))) << I;
    CompileData Data(&Context);
    ASSERT_EQ(load(Data, Changed), 1u) << I;
    ASSERT_TRUE(Data.slots[StageSlot::Vertex].getObject().empty());
  }
}

/// The fragment shader's inputs reach scalar 9, where the vertex shader was compiled for fewer.
TEST_F(ProgramContainer, LibrariesWithCodeBecomeOneProgram) {
  auto makeSymbol = [](uint64_t Location, uint64_t Component, uint32_t Type) {
    ZGPUObjSymbol Symbol = {};
    Symbol.location = Location | Component << 58;
    Symbol.type = Type;
    return Symbol;
  };
  constexpr uint32_t Position = 152;
  Vertex = makeObject(ObjectShaderType::Vertex, SECT_OUTPUT_SYMBOLS, {makeSymbol(1, 0, Position)});
  Fragment = makeObject(ObjectShaderType::Fragment, SECT_INPUT_SYMBOLS, {makeSymbol(2, 1, 0)});
  std::string First = save({{Vertex, StageSlot::Vertex}});
  std::string Second = save({{Fragment, StageSlot::Fragment}});
  ASSERT_TRUE(readProgram(First));
  ASSERT_TRUE(readProgram(Second));

  for (bool IsDamaged : {false, true}) {
    Second.back() ^= IsDamaged;
    CSizedBuf Libraries[] = {{First.data(), First.size()}, {Second.data(), Second.size()}};
    CompileData Data(&Context);
    OutputRecord Output = {};
    Data.CompilePipeline = true;
    Data.NumPipelineLibs = 2;
    Data.PPL1 = &Libraries[0];
    Data.PPL2 = &Libraries[1];
    Data.ProgramBinaryResult = &Output;
    Context.compile = &Data;
    Context.compilerContext->attachCompile(&Data);
    EXPECT_EQ(linkProgramLibraries(Data, nullptr), uint32_t(IsDamaged));
    Context.compilerContext->detachCompile(&Data);
    Context.compile = nullptr;
    if (IsDamaged)
      break;
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Data.slots[StageSlot::Vertex].getObject(), Object));
    uint64_t Location = Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS)[0].location;
    EXPECT_EQ(Location, 3u); // behind the input, at the start of a location
    EXPECT_EQ(Data.slots[StageSlot::Fragment].getObject(), Fragment);
    EXPECT_TRUE(readProgram({static_cast<char *>(Output.address), Output.size}));
  }
}

} // namespace
