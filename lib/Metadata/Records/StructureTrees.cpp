//===- StructureTrees.cpp - How to ask for a structure --------------------===//

#include "Metadata/Records/StructureTrees.h"
#include "Foundation/MadeOnce.h"
#include "Metadata/Records/Fields.h"
#include <array>
#include <vector>

namespace zcc {
namespace {

struct StructureTrees {
  std::array<std::vector<MetadataDescriptor>, metadata::NumStructureIds> Lists;

  StructureTrees() {
    // The lists point to each other, so they get their length first.
    for (bool IsFilling : {false, true})
      for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id)
        if (const StructureRow *Structure = getStructure(Id))
          describe(Id, *Structure, IsFilling);
  }

private:
  void describe(uint32_t Id, const StructureRow &Structure, bool IsFilling) {
    std::vector<MetadataDescriptor> &List = Lists[Id];
    List.clear(); // keeps its memory
    MetadataDescriptor &Head = List.emplace_back();
    Head.m_Type = DescriptorStructure;
    Head.m_ElementSize = Structure.size;
    Head.m_MajorVersion = Structure.version.first;
    Head.m_MinorVersion = Structure.version.second;
    Head.m_StructureId = Id;
    for (const FieldRow &Field : Structure.fields) {
      if (Field.kind != FieldKind::Pointer)
        continue;
      MetadataDescriptor &Member = List.emplace_back();
      Member.m_Type = DescriptorObjects;
      Member.m_ElementSize = Field.elementSize;
      Member.m_Children = IsFilling ? Lists[Field.structure].data() : nullptr;
      Member.m_Name = Field.name;
      Member.m_Offset = Field.offset;
      if (Field.count) {
        Member.m_CountOffset = Field.count->offset;
        Member.m_IsPointerArray = PointerToElements;
      }
    }
    List.emplace_back();
  }
};

} // namespace

const MetadataDescriptor *getStructureTree(uint32_t StructureId) {
  const StructureTrees &Trees = zgpu::madeOnce([] { return StructureTrees(); });
  if (StructureId >= Trees.Lists.size() || Trees.Lists[StructureId].empty())
    return nullptr;
  return Trees.Lists[StructureId].data();
}

const MetadataDescriptor *findNestedDescriptor(const MetadataDescriptor *Structure,
                                               uint32_t StructureId) {
  for (const MetadataDescriptor *Entry = Structure; Entry->m_Type != DescriptorEnd; ++Entry) {
    if (Entry->m_Type != DescriptorGroup && Entry->m_Type != DescriptorObjects)
      continue;
    const MetadataDescriptor *Child = Entry->m_Children;
    if (!Child || Child->m_Type != DescriptorStructure)
      return nullptr;
    if (Child->m_StructureId == StructureId)
      return Child;
  }
  return nullptr;
}

} // namespace zcc
