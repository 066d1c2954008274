#include "Metadata/Records/StructureCatalogue.h"
#include "Metadata/Records/StructureTrees.h"
#include <cstring>
#include <gtest/gtest.h>

using namespace zcc;

namespace {

/// The word that holds a field, when only that field has its bits set.
template <typename T, typename Setter> T wordOf(size_t Offset, Setter Set) {
  alignas(8) unsigned char Bytes[256] = {};
  Set(Bytes);
  T Word;
  memcpy(&Word, Bytes + Offset, sizeof(Word));
  return Word;
}

TEST(Structures, LieWhereDriversExpectThem) {
  unsigned NumStructures = 0, NumFields = 0;
#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  {                                                                                                \
    using S = metadata::Name;                                                                      \
    ++NumStructures;                                                                               \
    static_assert(sizeof(S) == Size);
#define VALUE(Type, Name, Offset, Since, Form)                                                     \
  ++NumFields;                                                                                     \
  static_assert(offsetof(S, Name) == Offset);
#define NESTED(Element, Name, Offset, Since) VALUE(Element, Name, Offset, Since, )
#define POINTER(Element, Name, Offset, Count, Since) VALUE(Element, Name, Offset, Since, )
#define BITS(Type, Name, Offset, FirstBit, Width, Since, Form)                                     \
  ++NumFields;                                                                                     \
  EXPECT_EQ(wordOf<metadata::Type>(                                                                \
                Offset, [](void *Bytes) { static_cast<S *>(Bytes)->Name = (1ull << Width) - 1; }), \
            ((1ull << Width) - 1) << FirstBit)                                                     \
      << #Name;
#define END(Structure) }
#include "zcc/Metadata/Structures.def"
  EXPECT_EQ(NumStructures, 156u);
  EXPECT_EQ(NumFields, 889u);
}

TEST(Structures, CatalogueSaysWhatEachVersionAdded) {
  struct {
    uint32_t Id, Major, Minor;
    const char *Name;
  } Cases[] = {{12, 1, 21, "PAVONA_SHADER_BEHAVIOR"},
               {82, 2, 1, "PAVONA_INPUT_TARGET_DATA"},
               {128, 2, 0, "PAVONA_NAMED_SHADER_HANDLESV2"}};
  for (auto &Case : Cases) {
    auto Info = lookupStructureInfo(Case.Id);
    EXPECT_EQ(Info.id, Case.Id);
    EXPECT_EQ(Info.majorVer, Case.Major);
    EXPECT_EQ(Info.minorVer, Case.Minor);
    EXPECT_STREQ(Info.metadataName, Case.Name);
  }
  EXPECT_STREQ(lookupStructureInfo(14).metadataDesc,
               "\tVersion 1.0:\n\t\tAdded numConstantBufferCacheEntries\n"
               "\t\tAdded constantBufferCacheEntries\n"
               "\tVersion 1.1:\n\t\tAdded fullyMappedSlots\n\t\tAdded neededRegisters\n");

  for (uint32_t NoStructure : {129u, 130u, 131u, 159u, ~0u}) {
    auto Info = lookupStructureInfo(NoStructure);
    EXPECT_EQ(Info.id, 0u);
    EXPECT_EQ(Info.metadataName, nullptr);
  }
}

TEST(Structures, TreesLeadToWhatStructuresPointTo) {
  using namespace metadata;
  const MetadataDescriptor *Streams = getStructureTree(PAVONA_GS_PER_STREAM_OUTPUTS::StructureId);
  EXPECT_EQ(findNestedDescriptor(Streams, PAVONA_VSDSGS_OUTPUTS::StructureId),
            getStructureTree(PAVONA_VSDSGS_OUTPUTS::StructureId));
  EXPECT_EQ(findNestedDescriptor(Streams, PAVONA_GS_PER_STREAM_OUTPUTS::StructureId), nullptr);

  // A pointer to one structure, and one to several, whose number stands behind it.
  const MetadataDescriptor *Groups =
      getStructureTree(PAVONA_COLLECTION_HIT_GROUP_LIST::StructureId);
  EXPECT_EQ(Groups[1].m_CountOffset, 8u);
  EXPECT_EQ(Groups[1].m_IsPointerArray, PointerToElements);
  EXPECT_EQ(Groups[2].m_Offset, 16u);
  EXPECT_EQ(Groups[2].m_IsPointerArray, PointerToOne);
  EXPECT_EQ(Groups[3].m_Type, DescriptorEnd);
}

} // namespace
