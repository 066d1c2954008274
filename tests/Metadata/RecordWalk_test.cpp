//===- RecordWalk_test.cpp - Answers, their trees, and what is wrong ------===//

#include "Metadata/Dump/RecordWalk.h"
#include "Metadata/Records/StructureTrees.h"
#include "llvm/ADT/StringExtras.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

MetadataDescriptor member(MetadataDescriptorType Type, uint64_t Size,
                          const MetadataDescriptor *Children, const char *Name, uint64_t Offset,
                          uint8_t IsArray = PointerToOne) {
  MetadataDescriptor Entry = {};
  Entry.m_Type = Type;
  Entry.m_ElementSize = Size;
  Entry.m_Children = Children;
  Entry.m_Name = Name;
  Entry.m_Offset = Offset;
  Entry.m_IsPointerArray = IsArray;
  return Entry;
}

/// A block: a count, a pointer to two pointers, and the pointers.
struct Record {
  uint32_t Count = 0;
  const void *Pointers = nullptr;
  const void *Elements[3] = {};
  metadata::PAVONA_SO_BUFFER Buffer = {32, 1};
  metadata::GL_SYMBOLLIST Empty = {};

  MetadataBuffer get() const { return {reinterpret_cast<const char *>(this), sizeof *this}; }
};

std::string print(const MetadataDescriptor &Entry, const Record &Data, const char *Path = "") {
  const MetadataDescriptor List[] = {Entry, {}};
  std::string Text;
  raw_string_ostream OS(Text);
  EXPECT_EQ(printMetadataStructure(OS, DumpRequest(), List, Data.get(), Path, 1), 0u);
  return OS.str();
}

const MetadataDescriptor *const BufferTree =
    getStructureTree(metadata::PAVONA_SO_BUFFER::StructureId);
const MetadataDescriptor *const SymbolTree = getStructureTree(metadata::GL_SYMBOLLIST::StructureId);
constexpr uint64_t FirstElement = offsetof(Record, Elements);

TEST(RecordWalk, SaysWhatItCannotFollow) {
  Record R;
  R.Elements[0] = &R.Buffer;
  R.Elements[2] = &R + 1;
  auto Array = member(DescriptorObjects, 8, BufferTree, "list", offsetof(Record, Pointers),
                      PointerToPointers);
  EXPECT_EQ(print(Array, R), "");
  R.Count = 3;
  EXPECT_EQ(print(Array, R), " list[0]: Array buffer overrun\n");
  R.Pointers = R.Elements;
  const std::string Text = print(Array, R);
  EXPECT_TRUE(
      StringRef(Text).startswith("list[0]: [PAVONA_SO_BUFFER] (Ver 1.0)\n     vertexStride:"));
  EXPECT_TRUE(StringRef(Text).endswith("\n list[1]: NULL\n list[2]: Buffer overrun\n"));

  const auto pointer = [&](uint64_t Offset, const MetadataDescriptor *Tree,
                           const char *Name = "x") {
    return member(DescriptorObjects, 8, Tree, Name, Offset);
  };
  EXPECT_EQ(print(pointer(FirstElement + 8, BufferTree, nullptr), R, "top"),
            " top.[unnamed]: NULL\n");
  EXPECT_EQ(print(pointer(FirstElement + 8, BufferTree, ""), R, "top"), " top: NULL\n");
  EXPECT_EQ(print(pointer(sizeof R, BufferTree), R), " x: Buffer overrun\n");
  R.Elements[0] = &R.Empty;
  EXPECT_EQ(print(pointer(FirstElement, SymbolTree), R), " x: NO DATA\n");
  R.Elements[0] = &R; // leads nowhere
  EXPECT_EQ(print(pointer(FirstElement, BufferTree), R), "");

  Array.m_CountOffset = sizeof R - 2;
  EXPECT_EQ(print(Array, R), " list: Size overrun\n");
  Array.m_IsPointerArray = PointerToElements;
  EXPECT_EQ(print(Array, R), " list: Unsupported Size\n");
  EXPECT_EQ(print(member(DescriptorGroup, 8, BufferTree, "far", ~0ull), R), "");
  EXPECT_EQ(print(member(MetadataDescriptorType(9), 0, nullptr, "", 0), R),
            " Unexpected descriptor type\n");
  MetadataDescriptor Unknown = *BufferTree;
  Unknown.m_StructureId = 130;
  EXPECT_EQ(print(Unknown, R), " Unrecognized structure id 130");
}

TEST(RecordWalk, Compares) {
  Record A, B;
  A.Elements[0] = &A.Buffer;
  std::string Text;
  raw_string_ostream OS(Text);
  const MetadataDescriptor Inner[] = {member(DescriptorObjects, 8, BufferTree, "tf", FirstElement),
                                      {}};
  const MetadataDescriptor List[] = {
      member(DescriptorGroup, sizeof A, Inner, "vs", 0),
      member(DescriptorGroup, 8, BufferTree, nullptr, offsetof(Record, Buffer)),
      {}};
  const auto diff = [&](const MetadataDescriptor *Tree) {
    Text.clear();
    return diffMetadataStructures(OS, DumpRequest(), A.get(), B.get(), Tree, "");
  };
  EXPECT_EQ(diff(List), RESULT_DIFFERS);
  EXPECT_EQ(OS.str(), "vs.tf: non-NULL != NULL\n");
  B.Elements[0] = &B.Buffer;
  EXPECT_EQ(diff(List), 0u);
  B.Buffer.bufferIndex = 2;
  EXPECT_EQ(diff(List), RESULT_DIFFERS);
  EXPECT_EQ(OS.str(), "vs.tf->[PAVONA_SO_BUFFER].bufferIndex: 1 != 2\n"
                      ".*(40).[PAVONA_SO_BUFFER].bufferIndex: 1 != 2\n");
  const MetadataDescriptor Counted[] = {
      member(DescriptorObjects, 8, BufferTree, "", 0, PointerToPointers), {}};
  EXPECT_EQ(diff(Counted), 5u);
}

} // namespace
