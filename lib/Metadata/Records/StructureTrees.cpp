//===- StructureTrees.cpp - How to ask for a structure --------------------===//

#include "Metadata/Records/StructureTrees.h"
#include "zcc/Metadata/Trees.h"

namespace zcc {

// The definition file supplies one case for each structure, so two structures with the same id
// would not compile. An unknown id falls out of the switch.
const MetadataDescriptor *getStructureTree(uint32_t StructureId) {
  switch (StructureId) {
#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  case Id:                                                                                         \
    return metadata::getTree<metadata::Name>();
#include "zcc/Metadata/Structures.def"
  }
  return nullptr;
}

const MetadataDescriptor *findNestedDescriptor(const MetadataDescriptor *Structure,
                                               uint32_t StructureId) {
  // Looks only one level deep, at what the entries point to directly. Structure must not be null
  // and its list must have an end marker, as nothing else stops the loop. Entries that are neither
  // groups nor objects have no structure behind them to compare.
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
