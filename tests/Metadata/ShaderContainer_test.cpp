#include "FakeDriver.h"
#include "Metadata/Containers/Container.h"
#include "Metadata/Containers/ShaderContainer.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/Module.h"
#include <gtest/gtest.h>

using namespace zcc;
using llvm::StringRef;

namespace {

struct ShaderContainer : testing::Test {
  FakeDriver Driver;
  ZGPUCompiler::Context Context;
  CompileData Data{&Context};
  StageSymbolTable Symbols = {};

  void SetUp() override {
    Context.llvmContext = std::make_unique<llvm::LLVMContext>();
    Context.compile = &Data;
    Driver.attachTo(Context);
  }
  void TearDown() override { freeStageSymbolTables(Symbols); }

  /// A block and its member.
  void addSymbols() {
    for (uint32_t Kind : {SymbolKind::UniformBlock, SymbolKind::UniformSubElement}) {
      Symbols.count[Kind] = Symbols.capacity[Kind] = 1;
      Symbols.records[Kind] = allocateSymbols(1);
    }
    GL_SYMBOL &Block = Symbols[SymbolKind::UniformBlock].front();
    GL_SYMBOL &Member = Symbols[SymbolKind::UniformSubElement].front();
    Block.name = duplicateString("Material");
    Member.name = duplicateString("Material.colours");
    Member.structName = duplicateString("Colour");
    Member.numDimensions = 2;
    Member.arrayDimensions = new uint32_t[2]{3, 4};
    Member.binding = 7;
    Member.uboLocation = new GL_UBO_LOCATION{&Block, nullptr, 0, 16, 48, 16, 0, 0};
    Member.namedConst = new GL_NAMED_CONST{5, 0, 0, 1};
  }

  StringRef write() {
    Data.slots[0].symbols = &Symbols;
    auto M = std::make_unique<llvm::Module>("shader", *Context.llvmContext);
    M->getOrInsertGlobal("colour", llvm::Type::getFloatTy(*Context.llvmContext));
    MetadataContext Metadata;
    Metadata.attach(Context);
    EXPECT_EQ(writeIrShaderBinary(4, M, Data, Metadata), 0u);
    Metadata.handOverAllocations();
    return getContainer();
  }
  StringRef getContainer() const {
    const OutputRecord &Result = Data.irShader.container;
    return {static_cast<const char *>(Result.address), Result.size};
  }
};

TEST_F(ShaderContainer, ComesBackTheSame) {
  addSymbols();
  StringRef Bytes = write();
  EXPECT_EQ(Bytes.substr(176, 4), StringRef("BC\xC0\xDE"));

  std::unique_ptr<llvm::Module> M;
  StageSymbolTable Loaded;
  ASSERT_EQ(loadIrShaderBinary(Bytes, Data, M, &Loaded, 4), 0u);
  EXPECT_TRUE(M->getNamedGlobal("colour"));
  const GL_SYMBOL &Block = Loaded[SymbolKind::UniformBlock].front();
  const GL_SYMBOL &Member = Loaded[SymbolKind::UniformSubElement].front();
  EXPECT_EQ(Block.getName(), "Material");
  EXPECT_EQ(Member.getName(), "Material.colours");
  EXPECT_EQ(Member.getBlockName(), "");
  EXPECT_EQ(Member.getStructName(), "Colour");
  EXPECT_EQ(Member.arrayDimensions[1], 4u);
  EXPECT_EQ(Member.binding, 7u);
  EXPECT_EQ(Member.getParent(), &Block);
  EXPECT_EQ(Member.uboLocation->sizeInBytes, 48u);
  EXPECT_EQ(Member.namedConst->number, 5u);
  EXPECT_EQ(Loaded.capacity[SymbolKind::NamedConstant], 78u);
  freeStageSymbolTables(Loaded);

  std::string First = Bytes.str();
  EXPECT_EQ(write(), First);
}

TEST_F(ShaderContainer, WithoutSymbolsIsWhole) {
  StringRef Bytes = write();
  std::unique_ptr<llvm::Module> M;
  StageSymbolTable Loaded;
  EXPECT_EQ(loadIrShaderBinary(Bytes, Data, M, &Loaded, 4), 0u);
  EXPECT_EQ(countSymbols(Loaded), 0u);
  freeStageSymbolTables(Loaded);
}

TEST_F(ShaderContainer, IsRefusedWhateverByteIsWrong) {
  addSymbols();
  std::string Bytes = write().str();
  std::unique_ptr<llvm::Module> M;
  StageSymbolTable Loaded = {};
  for (size_t I = 0; I != Bytes.size(); ++I) {
    std::string Changed = Bytes;
    Changed[I] ^= 1 << I % 8;
    ASSERT_NE(loadIrShaderBinary(Changed, Data, M, &Loaded, 4), 0u) << I;
    ASSERT_NE(loadIrShaderBinary(StringRef(Bytes).take_front(I), Data, M, &Loaded, 4), 0u) << I;
  }
  EXPECT_NE(Data.infoLog.find("a shader to be linked is damaged"), std::string::npos);
}

/// Somebody may compute the checksum for what he has changed.
TEST_F(ShaderContainer, NeverReadsOutsideOfItself) {
  addSymbols();
  std::string Bytes = write().str();
  auto loadWith = [&](size_t Offset, uint32_t Word) {
    std::string Changed = Bytes;
    memcpy(&Changed[Offset], &Word, sizeof(Word));
    for (size_t Place : {offsetof(ContainerHeader, checksum), offsetof(ContainerHeader, crc)})
      memset(&Changed[Place], 0, sizeof(uint32_t)); // without the second one, it isn't checked
    uint32_t Checksum = blobHash(Changed);
    memcpy(&Changed[offsetof(ContainerHeader, checksum)], &Checksum, sizeof(Checksum));
    StageSymbolTable Loaded = {};
    std::unique_ptr<llvm::Module> M;
    uint32_t Result = loadIrShaderBinary(Changed, Data, M, &Loaded, 4);
    freeStageSymbolTables(Loaded);
    return Result;
  };
  Container Whole = *Container::read(Bytes);
  uint32_t Records = Whole.sections[1].offset + 160;
  EXPECT_EQ(loadWith(8, 3), 0u); // what was there before
  for (size_t Offset : {size_t(8), size_t(12), size_t(sizeof(ContainerHeader) + 36),
                        size_t(Whole.sections[1].offset + 8), size_t(Records),
                        Records + sizeof(GL_SYMBOL) + 24, Records + sizeof(GL_SYMBOL) + 32,
                        Records + sizeof(GL_SYMBOL) + 40, Records + 2 * sizeof(GL_SYMBOL) + 40})
    for (uint32_t Word : {0x7FFFFFFFu, ~0u, uint32_t(Bytes.size())})
      EXPECT_EQ(loadWith(Offset, Word), 1u) << Offset << " " << Word;
  // Two dimensions, and no place for them.
  EXPECT_EQ(loadWith(Records + sizeof(GL_SYMBOL) + offsetof(GL_SYMBOL, arrayDimensions), 0), 1u);
}

TEST_F(ShaderContainer, OfASourceHasItsEntryPoint) {
  MetadataContext Metadata;
  Metadata.attach(Context);
  ASSERT_EQ(writeSourceBinary("\3\2#\7spir", "mainImage", Data, Metadata), 0u);
  std::optional<Container> Source = Container::read(getContainer());
  ASSERT_TRUE(Source);
  EXPECT_EQ(Source->getData(Source->sections[0]), "\3\2#\7spir");
  EXPECT_EQ(Source->getText(Source->sections[1].offset), StringRef("mainImage"));
  EXPECT_EQ(Source->bytes.size(), 144u + 8 + 16);

  std::string First = getContainer().str();
  EXPECT_TRUE(binaryKindsAgree({First}));
  EXPECT_FALSE(binaryKindsAgree({First, write()}));
}

} // namespace
