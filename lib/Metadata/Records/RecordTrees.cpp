//===- RecordTrees.cpp - How to ask for a whole shader or program ---------===//

#include "Foundation/MadeOnce.h"
#include "Metadata/Records/StructureTrees.h"
#include <array>
#include <vector>

namespace zcc {
namespace {

// The size of each record, indexed by StandardRecord. The enumeration is made from the same RECORD
// lines, so the two stay in step.
constexpr uint32_t Sizes[] = {
#define RECORD(Name, Size) Size,
#include "Metadata/Records/StandardRecords.def"
};

// The constructor runs the definition file as a sequence of statements: RECORD chooses the current
// list, the entry macros append to it, and END closes it. The order of lines in that file is
// therefore the order of execution.
class RecordTrees {
public:
  // Entries keep raw pointers into other lists, so a list must not grow once another one refers to
  // it. Copying the whole object would leave the copy's entries pointing into the source.
  std::array<std::vector<MetadataDescriptor>, std::size(Sizes)> Lists;

  RecordTrees() {
#define RECORD(Name, Size) List = &get(StandardRecord::Name);
// Takes over all entries of a finished record, then drops its end marker so that more can follow.
// The assignment replaces what the list held, so a part has to come before the record's own
// entries.
#define PART(Record)                                                                               \
  *List = get(StandardRecord::Record);                                                             \
  List->pop_back();
#define MEMBER(Structure, Name, Offset)                                                            \
  addStructure<metadata::Structure>(DescriptorGroup, #Name, Offset, 0);
#define INDEXED(Structure, Name, Offset, Index)                                                    \
  addStructure<metadata::Structure>(DescriptorGroup, #Name, Offset, Index);
#define STAGE(Structure, Name, Offset, Selector)                                                   \
  addStructure<metadata::Structure>(DescriptorStage, #Name, Offset, Selector);
#define OBJECTS(Record, Name, Offset, Selector)                                                    \
  addObjects(StandardRecord::Record, #Name, Offset, Selector);
// The same entry as for OBJECTS, completed afterwards through back() with the place of the count
// and the mark for an array of pointers.
#define POINTERS(Record, Name, Offset, Selector, Count)                                            \
  addObjects(StandardRecord::Record, #Name, Offset, Selector);                                     \
  List->back().m_CountOffset = Count;                                                              \
  List->back().m_IsPointerArray = PointerToPointers;
// The end marker is a descriptor with nothing filled in. Without it a reader would run past the
// list, and PART would remove a real entry.
#define END List->emplace_back();
#include "Metadata/Records/StandardRecords.def"
  }

private:
  std::vector<MetadataDescriptor> &get(StandardRecord Record) { return Lists[size_t(Record)]; }

  void add(MetadataDescriptorType Type, uint64_t Size, const MetadataDescriptor *Children,
           const char *Name, uint64_t Offset, uint32_t Selector) {
    // The reference is good only until the next entry is appended, which may move the vector's
    // storage. Members not assigned here keep their defaults.
    MetadataDescriptor &Entry = List->emplace_back();
    Entry.m_Type = Type;
    Entry.m_ElementSize = Size;
    Entry.m_Children = Children;
    Entry.m_Name = Name;
    Entry.m_Offset = Offset;
    Entry.m_Selector = Selector;
  }
  template <typename T>
  void addStructure(MetadataDescriptorType Type, const char *Name, uint64_t Offset,
                    uint32_t Selector) {
    add(Type, sizeof(T), getStructureTree(T::StructureId), Name, Offset, Selector);
  }
  /// Records stand behind those that they point to, so the list of these is finished.
  void addObjects(StandardRecord Record, const char *Name, uint64_t Offset, uint32_t Selector) {
    add(DescriptorObjects, Sizes[size_t(Record)], get(Record).data(), Name, Offset, Selector);
  }

  // Null until the first RECORD line, so no entry may come before that.
  std::vector<MetadataDescriptor> *List = nullptr;
};

} // namespace

const MetadataDescriptor *getRecordTree(StandardRecord Record) {
  // The trees are built once and then shared, and the pointer handed out leads straight into them.
  const RecordTrees &Trees = zgpu::madeOnce([] { return RecordTrees(); });
  return Trees.Lists[size_t(Record)].data();
}

} // namespace zcc
