//===- Trees.h - How a driver asks for records -----------------------------===//
//
// A driver has a record of its own for what it wants to know of a program: its members are
// structures of Structures.def. This makes the tree that asks for them.
//
//   struct Stage {
//     PAVONA_REGISTER_USAGE_PER_FIBER Registers;
//     GL_SYMBOLLIST Uniforms;
//   };
//   struct Program { Stage *Vertex, *Fragment; };   // null for a stage that isn't there
//
//   const MetadataDescriptor StageTree[] = {ZCC_ASK(Stage, Registers),
//                                           ZCC_ASK_VARIABLES(Stage, Uniforms, SelectUniforms),
//                                           {}};
//   const MetadataDescriptor ProgramTree[] = {
//       ZCC_ASK_STAGE(Program, Vertex, SelectVertex, StageTree),
//       ZCC_ASK_STAGE(Program, Fragment, SelectFragment, StageTree), {}};
//
// A tree must stay as long as the request. One structure alone needs no record:
// getTree<GL_IRSHADER>() is a whole tree.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_TREES_H
#define ZCC_METADATA_TREES_H

#include "zcc/Metadata/Records.h"

namespace zcc::metadata {

/// The tree of a structure in the version of these headers: itself, and what its members point to.
template <typename Structure> const MetadataDescriptor *getTree() = delete;

/// The parts of trees.
namespace tree {

constexpr MetadataDescriptor make(uint64_t Type, uint64_t Size, uint64_t Offset) {
  MetadataDescriptor Descriptor = {};
  Descriptor.m_Type = Type;
  Descriptor.m_ElementSize = Size;
  Descriptor.m_Offset = Offset;
  return Descriptor;
}

template <typename Structure> constexpr MetadataDescriptor makeHead() {
  MetadataDescriptor Descriptor = make(DescriptorStructure, sizeof(Structure), 0);
  Descriptor.m_MajorVersion = Structure::MajorVersion;
  Descriptor.m_MinorVersion = Structure::MinorVersion;
  Descriptor.m_StructureId = Structure::StructureId;
  return Descriptor;
}

/// Offsets of the numbers in a structure, by their names.
struct NumberRow {
  uint32_t Structure;
  const char *Name;
  uint64_t Offset;
};
constexpr NumberRow Numbers[] = {
#define STRUCTURE(Id, Name, Major, Minor, Size) {Id, "", 0},
#define VALUE(Type, Name, Offset, Since, Form) {~0u, #Name, Offset},
#include "zcc/Metadata/Structures.def"
};

constexpr bool isSame(const char *A, const char *B) {
  while (*A && *A == *B)
    ++A, ++B;
  return *A == *B;
}

/// A member that points to other structures. Those that point to one have no Count.
inline MetadataDescriptor makePointer(uint32_t Structure, const char *Name, uint64_t Offset,
                                      const char *Count, const MetadataDescriptor *Element) {
  MetadataDescriptor Descriptor = make(DescriptorObjects, Element->m_ElementSize, Offset);
  Descriptor.m_Children = Element;
  Descriptor.m_Name = Name;
  const NumberRow *Row = Numbers;
  while (Row->Structure != Structure)
    ++Row;
  while (++Row != Numbers + sizeof(Numbers) / sizeof(*Numbers) && Row->Structure == ~0u)
    if (isSame(Row->Name, Count)) {
      Descriptor.m_CountOffset = Row->Offset;
      Descriptor.m_IsPointerArray = PointerToElements;
    }
  return Descriptor;
}

inline MetadataDescriptor makeMember(uint64_t Type, uint64_t Size, uint64_t Offset,
                                     const MetadataDescriptor *Children, uint32_t Selector = 0) {
  MetadataDescriptor Descriptor = make(Type, Size, Offset);
  Descriptor.m_Children = Children;
  Descriptor.m_Selector = Selector;
  return Descriptor;
}

inline MetadataDescriptor makePointers(uint64_t Size, uint64_t Offset,
                                       const MetadataDescriptor *Children, uint32_t Selector) {
  MetadataDescriptor Descriptor = makeMember(DescriptorObjects, Size, Offset, Children, Selector);
  Descriptor.m_IsPointerArray = PointerToPointers;
  return Descriptor;
}

} // namespace tree

#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  template <> inline const MetadataDescriptor *getTree<Name>();
#include "zcc/Metadata/Structures.def"

#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  template <> inline const MetadataDescriptor *getTree<Name>() {                                   \
    constexpr uint32_t Structure = Id;                                                             \
    static const MetadataDescriptor Tree[] = { tree::makeHead<Name>(),
#define POINTER(Element, Name, Offset, Count, Since)                                               \
  tree::makePointer(Structure, #Name, Offset, #Count, getTree<Element>()),
#define ARRAY(Type, Name, Offset, Count, Since, Form) // comes with its structure
#define END(Name)                                                                                  \
  {}                                                                                               \
  }                                                                                                \
  ;                                                                                                \
  return static_cast<void>(Structure), Tree;                                                       \
  }
#include "zcc/Metadata/Structures.def"

} // namespace zcc::metadata

/// A structure that is a member of the driver's record.
#define ZCC_ASK(Record, Member)                                                                    \
  zcc::metadata::tree::makeMember(zcc::DescriptorGroup, sizeof(Record::Member),                    \
                                  offsetof(Record, Member),                                        \
                                  zcc::metadata::getTree<decltype(Record::Member)>())
/// A GL_SYMBOLLIST with the variables that a VariableSelector names.
#define ZCC_ASK_VARIABLES(Record, Member, Selector)                                                \
  zcc::metadata::tree::makeMember(zcc::DescriptorStage, sizeof(Record::Member),                    \
                                  offsetof(Record, Member),                                        \
                                  zcc::metadata::getTree<decltype(Record::Member)>(), Selector)
/// A pointer to the record of a stage, which a StageSelector names, with a tree of its own.
#define ZCC_ASK_STAGE(Record, Member, Selector, Tree)                                              \
  zcc::metadata::tree::makeMember(zcc::DescriptorObjects, sizeof(*Record::Member),                 \
                                  offsetof(Record, Member), Tree, Selector)
/// A pointer to an array with a pointer for each shader of a ray pipeline: `Whole *const *Member`.
#define ZCC_ASK_WHOLE_PIPELINES(Record, Member, Tree)                                              \
  zcc::metadata::tree::makePointers(sizeof(**Record::Member), offsetof(Record, Member), Tree,      \
                                    zcc::SelectWholePipelines)

#endif
