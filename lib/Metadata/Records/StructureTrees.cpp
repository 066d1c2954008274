//===- StructureTrees.cpp - How to ask for a structure --------------------===//

#include "Metadata/Records/StructureTrees.h"
#include <array>
#include <type_traits>
#include <vector>

namespace zcc {
namespace {

template <typename T, typename = void> constexpr uint32_t IdOf = ~0u;
template <typename T>
constexpr uint32_t IdOf<T, std::void_t<decltype(T::StructureId)>> = T::StructureId;

struct StructureTrees {
  std::array<std::vector<MetadataDescriptor>, metadata::NumStructureIds> Lists;

  StructureTrees() {
    // The lists point to each other, so they get their length first.
    uint32_t Id = 0;
    for (bool IsFilling : {false, true}) {
#define STRUCTURE(Number, Name, Major, Minor, Size)                                                \
  Id = Number;                                                                                     \
  begin(IsFilling, Id, Major, Minor, Size);
#define NESTED(Element, Name, Offset, Since)                                                       \
  add(IsFilling, Id, DescriptorGroup, IdOf<metadata::Element>, sizeof(metadata::Element), #Name,   \
      Offset);
#define POINTER(Element, Name, Offset, Count, Since)                                               \
  add(IsFilling, Id, DescriptorObjects, IdOf<metadata::Element>, sizeof(metadata::Element), #Name, \
      Offset);
#define END(Name) Lists[Id].emplace_back();
#include "zcc/Metadata/Structures.def"
    }
  }

private:
  void begin(bool IsFilling, uint32_t Id, uint32_t Major, uint32_t Minor, uint64_t Size) {
    if (IsFilling)
      Lists[Id].clear(); // keeps its memory
    MetadataDescriptor &Entry = Lists[Id].emplace_back();
    Entry.m_Type = DescriptorStructure;
    Entry.m_ElementSize = Size;
    Entry.m_MajorVersion = Major;
    Entry.m_MinorVersion = Minor;
    Entry.m_StructureId = Id;
  }

  void add(bool IsFilling, uint32_t Id, MetadataDescriptorType Type, uint32_t ElementId,
           uint64_t Size, const char *Name, uint64_t Offset) {
    if (ElementId >= Lists.size()) // texts and numbers need no description
      return;
    MetadataDescriptor &Entry = Lists[Id].emplace_back();
    Entry.m_Type = Type;
    Entry.m_ElementSize = Size;
    Entry.m_Children = IsFilling ? Lists[ElementId].data() : nullptr;
    Entry.m_Name = Name;
    Entry.m_Offset = Offset;
  }
};

} // namespace

const MetadataDescriptor *getStructureTree(uint32_t StructureId) {
  static const StructureTrees &Trees = *new StructureTrees;
  if (StructureId >= Trees.Lists.size() || Trees.Lists[StructureId].empty())
    return nullptr;
  return Trees.Lists[StructureId].data();
}

} // namespace zcc
