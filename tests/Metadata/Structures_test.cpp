/*
 * Checks the metadata structures against the tables that describe them. The first test includes
 * Structures.def with macros that turn each row into an assertion, so sizes and plain offsets fail
 * at compile time and bit fields at run time. The others query the catalogue by structure id and
 * walk the descriptor trees that link a structure to those it points to.
 */
#include "Metadata/Records/Fields.h"
#include "Metadata/Records/StructureCatalogue.h"
#include "Metadata/Records/StructureTrees.h"
#include <cstring>
#include <gtest/gtest.h>

using namespace zcc;

namespace {

/// The word that holds a field, when only that field has its bits set.
template <typename T, typename Setter> T wordOf(size_t Offset, Setter Set) {
  // Zeroed storage means that every set bit in the result came from Set. It is aligned for 8-byte
  // members, and Offset plus the size of T must stay within 256. memcpy reads the word without
  // aliasing trouble.
  alignas(8) unsigned char Bytes[256] = {};
  Set(Bytes);
  T Word;
  memcpy(&Word, Bytes + Offset, sizeof(Word));
  return Word;
}

TEST(Structures, LieWhereDriversExpectThem){
// Opens a block that END closes, so each structure can define its own S.
#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  {                                                                                                \
    using S = metadata::Name;                                                                      \
    static_assert(sizeof(S) == Size);
#define VALUE(Type, Name, Offset, Since, Form) static_assert(offsetof(S, Name) == Offset);
#define NESTED(Element, Name, Offset, Since) VALUE(Element, Name, Offset, Since, )
#define POINTER(Element, Name, Offset, Count, Since) VALUE(Element, Name, Offset, Since, )
// offsetof cannot take a bit field, so this fills the field with ones and looks where they land.
// With FirstBit 4 and Width 3 it stores 7 and expects the word 7 << 4 = 112. Width must stay below
// 64 for the shift to be defined.
#define BITS(Type, Name, Offset, FirstBit, Width, Since, Form)                                     \
  EXPECT_EQ(wordOf<metadata::Type>(                                                                \
                Offset, [](void *Bytes) { static_cast<S *>(Bytes)->Name = (1ull << Width) - 1; }), \
            ((1ull << Width) - 1) << FirstBit)                                                     \
      << #Name;
#define END(Structure) }
#include "zcc/Metadata/Structures.def"
}

TEST(Structures, CatalogueSaysWhatEachVersionAdded) {
  for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id) {
    const StructureRow *Structure = getStructure(Id);
    // Ids may have gaps, and those have no row to compare.
    if (!Structure)
      continue;
    auto Info = lookupStructureInfo(Id);
    EXPECT_EQ(Info.id, Id);
    EXPECT_EQ(StructureVersion(Info.majorVer, Info.minorVer), Structure->version);
    EXPECT_STREQ(Info.metadataName, Structure->name);
    // A structure's version must be at least that of its newest field, so adding a field can mean
    // raising the version too.
    for (const FieldRow &Field : Structure->fields)
      EXPECT_LE(Field.since, Structure->version)
          << "raise the version of " << Structure->name << " for " << Field.name;
  }
  // The description groups fields by version, oldest first. Matching only the start leaves room
  // for later versions.
  EXPECT_TRUE(llvm::StringRef(lookupStructureInfo(14).metadataDesc)
                  .startswith("\tVersion 1.0:\n\t\tAdded numConstantBufferCacheEntries\n"
                              "\t\tAdded constantBufferCacheEntries\n"
                              "\tVersion 1.1:\n\t\tAdded fullyMappedSlots\n"
                              "\t\tAdded neededRegisters\n"));

  // An id without a structure yields a zero id and a null name, even for the largest 32-bit value.
  for (uint32_t NoStructure : {129u, 130u, 131u, 159u, ~0u}) {
    auto Info = lookupStructureInfo(NoStructure);
    EXPECT_EQ(Info.id, 0u);
    EXPECT_EQ(Info.metadataName, nullptr);
  }
}

TEST(Structures, TreesLeadToWhatStructuresPointTo) {
  using namespace metadata;
  const MetadataDescriptor *Streams = getStructureTree(PAVONA_GS_PER_STREAM_OUTPUTS::StructureId);
  // Equal pointers show that the nested entry leads to the structure's own tree, not to a copy.
  EXPECT_EQ(findNestedDescriptor(Streams, PAVONA_VSDSGS_OUTPUTS::StructureId),
            getStructureTree(PAVONA_VSDSGS_OUTPUTS::StructureId));
  // The search covers what lies below the root, so the root's own id is not found.
  EXPECT_EQ(findNestedDescriptor(Streams, PAVONA_GS_PER_STREAM_OUTPUTS::StructureId), nullptr);

  // A pointer to one structure, and one to several, whose number stands behind it.
  const MetadataDescriptor *Groups =
      getStructureTree(PAVONA_COLLECTION_HIT_GROUP_LIST::StructureId);
  EXPECT_EQ(Groups[1].m_CountOffset, 8u);
  EXPECT_EQ(Groups[1].m_IsPointerArray, PointerToElements);
  EXPECT_EQ(Groups[2].m_Offset, 16u);
  EXPECT_EQ(Groups[2].m_IsPointerArray, PointerToOne);
  // DescriptorEnd closes the array after the last member, which is how a reader knows where to
  // stop.
  EXPECT_EQ(Groups[3].m_Type, DescriptorEnd);
}

} // namespace
