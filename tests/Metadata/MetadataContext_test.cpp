#include "FakeDriver.h"
#include "Metadata/ModuleCache.h"
#include "llvm/IR/LLVMContext.h"
#include <gtest/gtest.h>

using namespace zcc;
using llvm::StringRef;

namespace {

MetadataDescriptor structure(uint32_t Id, uint32_t Major, uint32_t Minor, uint64_t Size) {
  MetadataDescriptor D = {};
  D.m_Type = DescriptorStructure;
  D.m_ElementSize = Size;
  D.m_MajorVersion = Major;
  D.m_MinorVersion = Minor;
  D.m_StructureId = Id;
  return D;
}

MetadataDescriptor member(MetadataDescriptorType Type, uint64_t Offset, uint64_t Size,
                          const MetadataDescriptor *Children, uint32_t Selector = 0) {
  MetadataDescriptor D = {};
  D.m_Type = Type;
  D.m_ElementSize = Size;
  D.m_Children = Children;
  D.m_Offset = Offset;
  D.m_Selector = Selector;
  return D;
}

TEST(MetadataRequest, TellsOfItsOwnBlock) {
  MetadataDescriptor Tree[] = {structure(1, 1, 0, 40), {}};
  FakeDriver Driver;
  void *Answer;
  MetadataContext Metadata;
  Driver.attachTo(Metadata);
  ASSERT_EQ(Metadata.fillMetadataRequest(Tree, &Answer), 0u);
  auto &Block = *static_cast<metadata::ALLOCATION *>(Answer);
  EXPECT_EQ(Block.metadataHandle, 1u);
  EXPECT_EQ(Block.metadataSize, 40u);
  EXPECT_EQ(Block.metadataStaticSize, 40u);
  EXPECT_EQ(Block.metadataDynamicSize, 0u);
}

TEST(MetadataRequest, GivesDriversTheLayoutThatTheyKnow) {
  // The catalogue as a list: newer drivers get zeros, older ones the first fields.
  MetadataDescriptor Info[] = {structure(0, 1, 7, 48), {}};
  MetadataDescriptor ShortInfo[] = {structure(0, 1, 0, 12), {}};
  MetadataDescriptor Tree[] = {
      member(DescriptorGroup, 0, 48, Info, 7), member(DescriptorGroup, 48, 12, ShortInfo, 12), {}};
  void *Answer;
  MetadataContext Metadata;
  ASSERT_EQ(Metadata.fillMetadataRequest(Tree, &Answer), 0u);
  auto *Words = static_cast<uint32_t *>(Answer);
  EXPECT_EQ(Words[0], 7u);
  EXPECT_EQ(Words[2], 1u);
  EXPECT_EQ(Words[8], 0u);
  EXPECT_EQ(Words[12], 12u);
  EXPECT_EQ(Words[14], 21u);
}

TEST(MetadataRequest, RefusesWhatItDoesNotKnow) {
  MetadataDescriptor Large[] = {structure(1, 1, 0, 40), {}};
  struct {
    MetadataDescriptor Entry;
    uint32_t Verified;
    const char *Message;
  } Cases[] = {{structure(130, 1, 0, 8), 0x85,
                "Unrecognized structure ID, unable to fill out metadata.\n"
                "Unrecognized structure id 130, structure verification failed.\n"},
               {structure(82, 1, 0, 20), 0x81,
                "Major version mismatch, unable to fill out metadata.\n"
                "Major version mismatch for structure PAVONA_INPUT_TARGET_DATA, 1 != 2, structure "
                "verification failed.\n"},
               {member(MetadataDescriptorType(9), 0, 8, nullptr), 0,
                "Unexpected descriptor type, unable to fill out metadata.\n"},
               {member(DescriptorGroup, 8, 8, Large), 0,
                "Structure exceeds its record, unable to fill out metadata.\n"}};
  for (auto &Case : Cases) {
    MetadataDescriptor Tree[] = {Case.Entry, {}};
    FakeDriver Driver;
    void *Answer;
    MetadataContext Metadata;
    Driver.attachTo(Metadata);
    EXPECT_EQ(Metadata.fillMetadataRequest(Tree, &Answer), 5u);
    EXPECT_EQ(Metadata.verifyDescriptorTree(Tree), Case.Verified);
    EXPECT_EQ(Driver.Messages, Case.Message);
  }

  MetadataDescriptor Older[] = {structure(12, 1, 3, 16), {}};
  EXPECT_EQ(MetadataContext().verifyDescriptorTree(Older), 0x80u);
}

TEST(MetadataRequest, NeverWritesBehindTheCallersMemory) {
  MetadataDescriptor Tree[] = {structure(1, 1, 0, 40), {}};
  std::vector<char> Buffer(40, 'x');
  for (size_t Size : {39, 40}) {
    MetadataContext Metadata({}, llvm::makeMutableArrayRef(Buffer.data(), Size));
    void *Answer;
    EXPECT_EQ(Metadata.fillMetadataRequest(Tree, &Answer), Size == 40 ? 0u : 17u);
    EXPECT_EQ(Answer, Size == 40 ? Buffer.data() : nullptr);
    EXPECT_EQ(Buffer[39], Size == 40 ? 0 : 'x');
  }
}

TEST(MetadataRequest, AbsentStagesAreNull) {
  MetadataDescriptor Inner[] = {structure(7, 1, 1, 16), {}};
  MetadataDescriptor Tree[] = {member(DescriptorObjects, 0, 16, Inner, 23), {}};
  MetadataContext Metadata;
  Metadata.IsProgram = true;
  void *Answer;
  ASSERT_EQ(Metadata.fillMetadataRequest(Tree, &Answer), 0u);
  EXPECT_EQ(*static_cast<void **>(Answer), nullptr);
}

TEST(DeviceMemory, GoesBackUnlessItIsHandedOver) {
  for (bool Keep : {false, true}) {
    FakeDriver Driver;
    {
      MetadataContext Metadata;
      Driver.attachTo(Metadata);
      DeviceAllocation Code;
      void *Address;
      ASSERT_EQ(
          allocateAndRecord(Metadata, StringRef("code", 4), AllocateShaderCode, Code, &Address),
          0u);
      EXPECT_EQ(Code.allocationSize, 128u);
      EXPECT_EQ(StringRef(static_cast<char *>(Address), 6), StringRef("code\0\0", 6));
      if (Keep)
        Metadata.handOverAllocations();
    }
    EXPECT_EQ(Driver.Released.size(), Keep ? 0u : 1u);
  }
}

TEST(ModuleCache, GivesBackTheModuleOfTheSameBitcode) {
  llvm::LLVMContext Context;
  ModuleCache Cache;
  StringRef Bitcode = "BC00abcd", Other = "BC00abce";
  Cache.Store(std::make_unique<llvm::Module>("first", Context), Bitcode, 3);
  std::unique_ptr<llvm::Module> M;
  Cache.Retrieve(M, Other, 3);
  Cache.Retrieve(M, Bitcode, 4);
  Cache.Retrieve(M, "", 4);
  Cache.Retrieve(M, Bitcode, 8);
  EXPECT_EQ(M, nullptr);
  Cache.Retrieve(M, Bitcode, 3);
  ASSERT_NE(M, nullptr);
  llvm::Module *First = M.get();
  Cache.Retrieve(M, Bitcode, 3);
  EXPECT_EQ(M.get(), First);
  EXPECT_TRUE(Cache.empty());

  Cache.Store(std::move(M), Bitcode, 0);
  Cache.forgetAll();
  EXPECT_TRUE(Cache.empty());
  delete First;
}

} // namespace
