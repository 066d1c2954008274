//===- MetadataContext.h - A compile's shader objects, for those who ask --===//
//
// Knows the shader objects of a program, one of which is current, and answers the driver's
// questions about them:
//
//   MetadataContext Metadata;
//   Metadata.attach(DriverContext);
//   Metadata.loadObjects();
//   Metadata.fillMetadataRequest(Tree, &Answer);
//   Metadata.handOverAllocations();      // otherwise the driver gets its memory back
//
// An object is known by a key and a stage slot. Programs have one key and a slot for each stage;
// collections of ray shaders have a key for each shader.
//
// All results are sets of bits, of which MetadataResult has the names.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_METADATACONTEXT_H
#define ZCC_METADATA_METADATACONTEXT_H

#include "Foundation/Entry.h"
#include "Metadata/DeviceMemory.h"
#include "ShaderObject/ObjectFormat.h"
#include "zcc/Metadata/Records.h"
#include "zcc/Requests.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/ADT/Twine.h"
#include "llvm/Support/Allocator.h"
#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <utility>
#include <vector>

namespace zcc {

struct CompileData;
namespace ZGPUCompiler {
struct Context;
}

namespace MetadataResult {
enum : uint32_t {
  Success = 0,
  Failure = 1,
  Reported = 5, ///< a message says why
  NoObject = 9,
  NoMemory = 17,
  NoData = 33,
  OtherProgram = 513, ///< the shader doesn't fit the program's variables
  OtherMinorVersion = 0x80,
  OtherMajorVersion = 0x81,
  DamagedObject = 0x81,
  UnknownStructure = 0x85
};
inline bool failed(uint32_t Result) { return Result & Failure; }
} // namespace MetadataResult

/// Where the objects of a program are: stage s of the driver has slot 2 + 2s, and the variant that
/// sorts triangles into tiles the slot behind it.
namespace StageSlot {
enum : uint32_t {
  Default = 0,
  Vertex = 2,
  TessControl = 4,
  TessEval = 6,
  Geometry = 8,
  Fragment = 10,
  Compute = 12,
  Task = 14,
  Mesh = 16,
  MeshFragment = 18,
  NumSlots = 20,
  // Not slots of a program, but places of a MetadataContext.
  Program = ~0u,      ///< the object of the whole program; also "none" for the current slot
  GeometryView = ~1u, ///< an object that holds a geometry stage besides its own
  BinningGeometryView = ~2u,
  MeshView = ~3u ///< what stands in for the vertex stage of a mesh pipeline
};
/// "BinningVertexShader". Only for the slots of a program.
llvm::StringRef getName(uint32_t Slot);
} // namespace StageSlot

/// What lies in a driver's buffer. Without an address it is empty.
inline llvm::StringRef getBytes(const CSizedBuf *Buffer) {
  return Buffer && Buffer->data
             ? llvm::StringRef(static_cast<const char *>(Buffer->data), Buffer->size)
             : llvm::StringRef();
}

/// A section of a stored object, as it lies there. Empty when the object has none of this type.
struct ObjectSection {
  zgpu::SectionEntry entry = {zgpu::NoSection, 0, 0, 0, 0};
  const char *data = nullptr;

  uint32_t size() const { return entry.count; }
  bool empty() const { return !entry.count; }
  llvm::StringRef bytes() const { return {data, size_t(entry.count) * entry.entrySize}; }

  /// An element. What the section doesn't have of T is 0.
  template <typename T> T get(uint32_t Index = 0) const {
    T Element = {};
    assert(Index < size() && "No such element in a section");
    std::memcpy(&Element, data + uint64_t(Index) * entry.entrySize,
                std::min<size_t>(entry.entrySize, sizeof(T)));
    return Element;
  }
};

/// A registered shader object.
struct MetadataObject {
  llvm::StringRef bytes;
  std::map<uint32_t, ObjectSection> sections; ///< those that were asked for
  DeviceAllocation code, defaultConstants, immediateConstants;
  bool isDerived = false; ///< for a stage that only the hardware has
};

class MetadataContext {
public:
  /// Object becomes key 0, slot 0. Answers go into Output when there is one.
  explicit MetadataContext(llvm::StringRef Object = {},
                           std::optional<llvm::MutableArrayRef<char>> Output = std::nullopt);
  /// Gives all memory back to the driver that wasn't handed over.
  ~MetadataContext();
  MetadataContext(const MetadataContext &) = delete;
  MetadataContext &operator=(const MetadataContext &) = delete;

  /// Takes memory from this driver, reports to it, and knows its running compile.
  void attach(ZGPUCompiler::Context &DriverContext);

  //===--------------------------------------------------------------------===//
  // Objects
  //===--------------------------------------------------------------------===//

  /// The new object becomes the current one. NoObject when the place is taken.
  uint32_t addObject(uint32_t Slot, llvm::StringRef Object, uint32_t Key);

  /// Registers the objects of the running compile. The highest stage becomes the current one.
  uint32_t loadObjects();
  /// Registers those of a program, one for each slot. Empty ones are passed over.
  uint32_t loadObjects(llvm::ArrayRef<llvm::StringRef> Program);

  /// Slots that don't exist change nothing.
  void selectStage(uint32_t Slot, bool IsBinning = false);
  void selectObject(uint32_t Key, uint32_t Slot, bool IsBinning = false);
  void selectNothing();
  /// Is no shader of a collection selected, so that a question is about all?
  bool isAboutCollection() const {
    return IsCollection && (Stage == StageSlot::Default || Stage == StageSlot::Program);
  }

  /// To come back to the current object. It can be a view, which its slot alone doesn't name.
  struct Selection {
    MetadataObject *object;
    uint32_t key, stage;
    bool isBinning;
  };
  Selection getSelection() const { return {Object, Key, Stage, IsBinning}; }
  void select(const Selection &Former);

  MetadataObject *findObject(uint32_t Key, uint32_t Slot);
  MetadataObject *getObject() const { return Object; }
  uint32_t getKey() const { return Key; }
  uint32_t getStage() const { return Stage; }
  bool isBinning() const { return IsBinning; }

  /// The current object's header; nothing when it has none.
  std::optional<zgpu::ShaderObjectHeader> getObjectHeader() const;

  /// A section of the current object. One that doesn't exist is empty.
  uint32_t getSection(uint32_t Type, ObjectSection &Section);
  uint32_t getSectionOfObject(uint32_t Type, uint32_t Key, uint32_t Slot, ObjectSection &Section);

  /// Does the current object lack the record of a stage because its shader is of another one?
  bool isOfOtherStage(uint32_t Type);

  /// A section that must be there, with one element.
  template <typename T> uint32_t getRecord(uint32_t Type, T &Record) {
    ObjectSection Section;
    uint32_t Result = getSingleSection(Object, Type, Section);
    Record = MetadataResult::failed(Result) ? T() : Section.get<T>();
    return Result;
  }

  //===--------------------------------------------------------------------===//
  // Requests
  //===--------------------------------------------------------------------===//

  /// Fills the structures that Tree describes. *Answer gets the address of the block.
  uint32_t fillMetadataRequest(const MetadataDescriptor *Tree, void **Answer);

  /// Do we know the structures of a tree, in the driver's versions?
  uint32_t verifyDescriptorTree(const MetadataDescriptor *First);

  /// From here on the driver owns what it has given.
  void handOverAllocations() {
    Allocations.clear();
    Answers.clear();
  }

  void report(const llvm::Twine &Message) const;

  /// Memory that lives as long as the context.
  llvm::BumpPtrAllocatorImpl<llvm::MallocAllocator, 4096> Arena;
  std::vector<DeviceAllocation> Allocations;
  /// Blocks that the driver's pointers lead to already.
  struct AnswerBlock {
    void **Destination;
    void *Block;
    uint64_t Allocation;
  };
  std::vector<AnswerBlock> Answers;
  ZGPUCompiler::Context *Driver = nullptr;           ///< null: all memory is the arena's
  std::optional<llvm::MutableArrayRef<char>> Output; ///< where answers go
  uint64_t answerSize = 0;                           ///< of the last answer
  CompileData *Compile = nullptr;

  uint64_t MessageHandle = 0;
  zgpu::DriverFunction<PrintCallback> Print;

  bool strictMetadata = true;    ///< check what the compiler has written
  bool checksVPCIndices = false; ///< of Direct3D requests
  bool IsProgram = false;        ///< one object for each stage
  bool IsCollection = false;     ///< ray shaders, each with a key of its own
  bool IsPipelineCollection = false;

private:
  uint32_t addDerivedMeshView(uint32_t Slot, uint32_t Key, MetadataObject &Source);
  uint32_t getObjectSection(MetadataObject &Of, uint32_t Type, ObjectSection &Section);
  uint32_t getSingleSection(MetadataObject *Of, uint32_t Type, ObjectSection &Section);

  std::map<std::pair<uint32_t, uint32_t>, MetadataObject> Objects;
  MetadataObject *Object = nullptr;
  uint32_t Key = 0;
  uint32_t Stage = StageSlot::Program;
  bool IsBinning = false;
};

} // namespace zcc

#endif
