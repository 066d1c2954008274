//===- Records.h - What a driver learns about a shader --------------------===//
//
// The structures of Structures.def as C++, and the tree by which a driver asks for them.
//
// A tree is an array of descriptors that a zero entry ends. It says which structures the driver
// wants, in which version it knows them, and where they go in a record of its own:
//
//   struct Program { ALLOCATION Block; ComputeShader *Compute; };
//
//   Group      offset 0, 40 bytes              its children are the structure ALLOCATION 1.0
//   Objects    offset 40, stage selector 23    a pointer to a ComputeShader, described by its
//   children
//
// A structure is the first entry of its list, and the others describe its pointers: each is Objects
// with the offsets of the pointer and of its count, and the structure that it leads to as children.
// So a record of several structures has a Group for each. examples/program.cpp has all of this.
//
// The answer is one block: the record, and behind it everything that it points to.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_RECORDS_H
#define ZCC_METADATA_RECORDS_H

#include <cstddef>
#include <cstdint>

namespace zcc {

/// MetadataDescriptor::m_Type
enum MetadataDescriptorType : uint64_t {
  DescriptorEnd = 0,
  DescriptorGroup = 1,     ///< a member of the record, with a tree of its own
  DescriptorStructure = 2, ///< a structure of the catalogue
  DescriptorObjects = 3,   ///< a pointer to records made from shader objects: see StageSelector
  DescriptorStage = 4      ///< a group that a list of variables is chosen for: see VariableSelector
};

/// MetadataDescriptor::m_Selector of DescriptorObjects. A stage that the program doesn't have
/// leaves a null pointer. The variant for the binning pass is 16 further on.
enum StageSelector : uint32_t {
  SelectVertex = 17,
  SelectTessControl = 18,
  SelectTessEvaluation = 19,
  SelectGeometry = 20,
  SelectCapture = 21,  ///< the stage whose outputs transform feedback captures
  SelectFragment = 22, ///< also behind a mesh shader
  SelectCompute = 23,
  SelectTask = 48,
  SelectMesh = 49,
  SelectMeshVertexStage = 50,    ///< what the hardware runs between mesh and fragment shader
  SelectFragmentBehindMesh = 51, ///< only there
  /// For each shader of a ray pipeline the compute shader that runs all of it, if there is one. See
  /// ZCC_ASK_WHOLE_PIPELINES.
  SelectWholePipelines = 80
};
constexpr uint32_t BinningSelectors = 16;

/// MetadataDescriptor::m_Selector of DescriptorStage: which variables GL_SYMBOLLIST has.
enum VariableSelector : uint32_t {
  SelectInputs = 1,
  SelectOutputs = 2, ///< also gl_SampleMask
  SelectUniformBlocks = 3,
  SelectUniforms = 4,
  SelectSamplers = 5,
  SelectNamedConstants = 6,
  SelectImages = 7,
  SelectAtomicCounters = 8,
  SelectStorageBlocks = 9,
  SelectUniformMembers = 10, ///< of blocks and structures
  SelectStorageMembers = 11,
  SelectUniformBlockArrays = 12,
  SelectStorageBlockArrays = 13,
  SelectPatchInputs = 14,
  SelectPatchOutputs = 15,
  SelectBuiltInInputs = 16,
  SelectBuiltInOutputs = 17
};

/// GL_SYMBOL::dataType
enum DataType : uint8_t {
#define DRIVER_TYPE(Code, Name, ...) Type_##Name = Code,
#include "zcc/Metadata/DataTypes.def"
};

/// GL_SYMBOL::precision
enum VariablePrecision : uint8_t { LowPrecision = 0, MediumPrecision = 1, HighPrecision = 2 };

/// Where the driver finds uniform data, in PAVONA_CBCACHE_ENTRY::sourceSlot. GL_UBO_LOCATION has
/// them for uniforms, too; the slot of a storage block is GL_SYMBOL::UAVSlot.
enum ReservedUniformSlot : uint32_t {
  SlotOfNamedConstants = 14,
  SlotOfDefaultBlock = 15, ///< uniforms outside of blocks
  SlotOfProgramData = 16,  ///< PAVONA_NAMED_SHADER_HANDLES::dcb: what the compiler has put there
  SlotOfPushConstants = 19
};

/// MetadataDescriptor::m_IsPointerArray: what a pointer leads to. Others than these aren't known.
enum PointerArray : uint8_t {
  PointerToOne = 0,
  PointerToPointers = 32, ///< an array of pointers, one for each record
  PointerToElements = 64  ///< the elements of a structure's member, one behind the other
};

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wpedantic" // a structure without a name is an extension

/// One entry of a request's tree.
struct MetadataDescriptor {
  uint64_t m_Type;
  uint64_t m_ElementSize; ///< in bytes, as the driver lays it out
  union {
    const MetadataDescriptor *m_Children;
    struct { // of a structure
      uint32_t m_MajorVersion;
      uint32_t m_MinorVersion;
    };
  };
  union {
    uint32_t m_StructureId;
    const char *m_Name; ///< of a member, in trees that name them
  };
  uint64_t m_Offset; ///< of the member in the record around it
  uint32_t m_Selector;
  uint32_t reserved44;
  uint64_t reserved48;
  uint64_t m_CountOffset;   ///< of the number of elements, in the record around it
  uint8_t m_IsPointerArray; ///< see PointerArray
  uint8_t reserved65[7];
};
static_assert(sizeof(MetadataDescriptor) == 72 && offsetof(MetadataDescriptor, m_Offset) == 32 &&
              offsetof(MetadataDescriptor, m_IsPointerArray) == 64);

#pragma GCC diagnostic pop

namespace metadata {

using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;
using i32 = int32_t;
using u64 = uint64_t;
using f32 = float;
using text = char;
using address = const void *;

#define STRUCTURE(Id, Name, Major, Minor, Size) struct Name;
#include "zcc/Metadata/Structures.def"

#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  struct Name {                                                                                    \
    static constexpr uint32_t StructureId = Id, MajorVersion = Major, MinorVersion = Minor;
#define VALUE(Type, Name, Offset, Since, Form) Type Name;
#define BITS(Type, Name, Offset, FirstBit, Width, Since, Form) Type Name : Width;
#define NESTED(Element, Name, Offset, Since) Element Name;
#define POINTER(Element, Name, Offset, Count, Since) const Element *Name;
#define UNION(Choice) union {
#define END_UNION                                                                                  \
  }                                                                                                \
  ;
#define END(Structure)                                                                             \
  }                                                                                                \
  ;
#include "zcc/Metadata/Structures.def"

/// Ids are below this.
constexpr uint32_t NumStructureIds = 159;

} // namespace metadata
} // namespace zcc

#endif
