//===- DriverSymbols.h - What driver and linker know of a variable --------===//
//
// Every variable through which a shader stage meets the outside has a record in
// the stage's table: inputs, outputs, uniforms, blocks, samplers, images, atomic
// counters, values that the driver gives. Front ends fill the table, the linker
// matches and places the records, and the driver reads where everything lies.
//
// The layout of the records is that of the containers in which tables are stored.
// Tables own their records, and records own what they point to; see
// SymbolTables.h for making, copying and freeing them.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_DRIVERSYMBOLS_H
#define ZCC_SYMBOLS_DRIVERSYMBOLS_H

#include "Symbols/TypeFlags.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <cstddef>
#include <cstdint>
#include <string>

namespace zcc {

/// The places of a program's stages, which driver and linker count alike. Types of shaders have the
/// same numbers up to Mesh.
namespace Stage {
enum : uint32_t {
#define SHADER_STAGE(Id, Type, Builder, Stage, Language, GLSL, ShortName, Name) Id = Stage,
#include "Foundation/ShaderStages.def"
  None = 9
};
} // namespace Stage
constexpr unsigned NumShaderStages = 9;

/// The lists of a stage's table. Which list a record stands in isn't said in the record.
namespace SymbolKind {
enum : uint32_t {
  Input = 0,
  Output = 1,
  UniformBlock = 2,
  Uniform = 3,
  Sampler = 4,
  NamedConstant = 5,
  Image = 6,
  AtomicCounter = 7,
  BufferBlock = 8,
  UniformSubElement = 9,
  BufferSubElement = 10,
  UniformBlockArray = 11,
  BufferBlockArray = 12,
  PatchInput = 13,
  PatchOutput = 14,
  BuiltInInput = 15,
  BuiltInOutput = 16,
  SubElementInput = 17,
  SubElementOutput = 18,
  Unknown = 19
};
} // namespace SymbolKind
constexpr unsigned NumSymbolKinds = 20;

/// "UniformBlock" for example; null when there is no such kind.
const char *getSymbolCategoryName(uint32_t Kind);

/// Codes of data types.
namespace DriverType {
enum Code : uint8_t {
#define DRIVER_TYPE(Code, Name, Group) Name = Code,
#include "zcc/Metadata/DataTypes.def"
};
enum class Group : uint8_t {
  Scalar,
  Vector,
  Matrix,
  Sampler,
  UniformBlock,
  Image,
  AtomicCounter,
  BufferBlock,
  Struct,
  Uint64,
  Texture,
  SeparateSampler,
  Unexpected
};
Group getGroup(uint32_t Code);
/// "GL_UNEXPECTED_TYPE" for a code that doesn't exist.
const char *getName(uint32_t Code);
inline bool isMatrix(uint32_t Code) { return Code >= GL_FLOAT_MAT2 && Code <= GL_FLOAT_MAT4; }
/// Samplers with a texture, as GLSL has them.
inline bool isSampler(uint32_t Code) { return getGroup(Code) == Group::Sampler; }
inline bool isTexture(uint32_t Code) { return getGroup(Code) == Group::Texture; }
} // namespace DriverType

/// Bits of GL_SYMBOL::flags.
namespace RecordFlag {
enum : uint64_t {
#define SYMBOL_FLAG(Bit, Name, Text) Name = uint64_t(1) << Bit,
#include "Symbols/DriverSymbolFlags.def"
};
} // namespace RecordFlag

/// Codes of the record's precisions.
namespace SymbolPrecision {
enum : uint32_t { Low = 0, Medium = 1, High = 2 };
}

/// Codes of GL_SYMBOL::matrixLayout.
namespace RecordMatrixLayout {
enum : uint8_t { None = 0, ColumnMajor = 1, RowMajor = 2, Unknown = 3, All = 15 };
}

/// Codes of GL_SYMBOL::imageFormat that code asks for.
namespace ImageFormat {
enum : uint32_t { None = 0, RGBA32UI = 10, R32UI = 13, Unknown = 14 };
}

/// How a varying changes between the vertices of a primitive.
namespace InterpolationMode {
enum : uint32_t {
  None = 0, ///< of a patch
  Flat = 1,
  Smooth = 2,
  SmoothCentroid = 3,
  NoPerspective = 4,
  NoPerspectiveCentroid = 5,
  SmoothSample = 6,
  NoPerspectiveSample = 7
};
}

/// Slots of uniform blocks that don't belong to the program's own blocks.
namespace UniformBlockSlot {
enum : uint32_t {
  NamedConstants = 14,
  DefaultBlock = 15, ///< the uniforms outside of any block
  DriverConstants = 16,
  PushConstants = 19
};
}
/// Driver and compiler fill these blocks, so no layout names them.
inline bool isReservedUboSlot(uint32_t Slot) {
  return Slot == UniformBlockSlot::NamedConstants || Slot == UniformBlockSlot::DefaultBlock ||
         Slot == UniformBlockSlot::PushConstants;
}

/// Numbers of built-in inputs and outputs in GL_SYMBOL::symbolID.
namespace BuiltInIndex {
enum : uint16_t {
  ClipDistance = 1,
  CullDistance = 2,
  Layer = 3,
  Viewport = 4,
  PrimitiveId = 6,
  ViewIndex = 7,
  PointCoordinate = 8,
  ShadingRate = 9,
  Position = 10,
  PointSize = 11,
  Barycentric = 12
};
}

struct GL_SYMBOL;

/// Where the member of a block lies.
struct GL_UBO_LOCATION {
  GL_SYMBOL *parent;  ///< the block: a record of the same table
  GL_SYMBOL *uniform; ///< the record of the whole uniform, or null
  uint32_t locationOffset;
  uint32_t offsetInBytes;
  uint32_t sizeInBytes;
  uint32_t arrayStride;
  uint32_t matrixStride;
  uint32_t blockLayout;
};
static_assert(sizeof(GL_UBO_LOCATION) == 40);

struct GL_NAMED_CONST {
  uint32_t number;
  uint32_t flags;
  uint32_t fixedTargetRegister;
  uint32_t numScalarRegisters;
};
static_assert(sizeof(GL_NAMED_CONST) == 16);

/// Stands in the names of blocks that a shader chooses by itself: `blocks[]$UADI_3`.
constexpr llvm::StringLiteral ChosenBlockMark = "$UADI_";
/// Stands in front of an output's name, in that of the sampler that reads its former values.
constexpr llvm::StringLiteral InoutSamplerPrefix = "inoutSampler";
/// Stands behind the name of a structure, in that of the array that holds its samplers.
constexpr llvm::StringLiteral NestedSamplersSuffix = "$nestedSamplers";

struct GL_SYMBOL {
  static constexpr uint32_t NoBinding = 0xFFFFFFFF;
  static constexpr int16_t NoLocation = -1;

  char *name;
  char *ioBlockName;
  char *structName;
  GL_UBO_LOCATION *uboLocation;
  GL_NAMED_CONST *namedConst;
  uint32_t *arrayDimensions;
  uint64_t flags;
  uint32_t word56;
  uint32_t arraySize;
  uint32_t declaredArraySize;
  uint32_t bindlessOffset;
  uint32_t bindlessSamplerOffset;
  uint32_t descriptorCount;
  uint32_t inputAttachmentIndex;
  uint32_t imageAttachmentIndex;
  uint32_t binding;
  uint16_t symbolID;
  int16_t location;
  uint16_t numLocations;
  uint16_t numSubelements;
  uint16_t bindingStride;
  int16_t blockMemberIndex;
  int16_t structMemberIndex;
  uint16_t advancedBlendLayoutMask;
  int8_t samplerSlot;
  int8_t textureSlot;
  int8_t textureSlotForIntGather;
  int8_t UAVSlot;
  uint8_t numDimensions;
  uint8_t dataType;
  uint8_t layout;
  int8_t component : 4; ///< -1: not declared
  uint8_t matrixLayout : 4;
  uint32_t unsizedArrayIndex;
  uint32_t precision : 4;
  uint32_t defPrecision : 4;
  uint32_t bindingSet : 8;
  int32_t dualSrcBlendingIndex : 4;
  uint32_t fromBindGroup : 1;
  uint32_t placementPriority : 3;
  uint32_t : 8;
  union {
    uint32_t VIDMask;           ///< inputs and outputs: a bit for each location that they take
    uint32_t globalScratchSize; ///< of SharedMemGlobalBasePtr: bytes that each work-group needs
    uint32_t imageFormat;
    uint32_t atomicOffset;
    uint32_t hwSlotType;         ///< uniform blocks
    uint32_t unsizedArrayOffset; ///< storage buffers
    uint32_t YUVIndex;           ///< external samplers: which conversion matrix
  };
  union {
    uint32_t uboSlot;
    uint32_t unsizedArrayStride; ///< storage buffers
    uint32_t fbFetchMask;        ///< samplers of former colours: the elements that are read
  };
  uint32_t textureFormat;

  bool has(uint64_t Flags) const { return (flags & Flags) == Flags; }
  bool hasAny(uint64_t Flags) const { return flags & Flags; }
  llvm::StringRef getName() const { return name ? name : llvm::StringRef(); }
  llvm::StringRef getBlockName() const { return ioBlockName ? ioBlockName : llvm::StringRef(); }
  llvm::StringRef getStructName() const { return structName ? structName : llvm::StringRef(); }
  /// An element of an array of blocks that the shader chooses by itself. Only the compiler knows
  /// it.
  bool isChosenBlock() const { return getName().contains(ChosenBlockMark); }
  /// The block that the record is a member of, or null.
  GL_SYMBOL *getParent() const { return uboLocation ? uboLocation->parent : nullptr; }
  /// How many slots a resource takes.
  uint32_t getSlotCount() const { return has(RecordFlag::Array) ? arraySize : 1; }
};
static_assert(sizeof(GL_SYMBOL) == 136 && offsetof(GL_SYMBOL, numDimensions) == 112 &&
              offsetof(GL_SYMBOL, uboSlot) == 128);

/// The symbols of one stage. A plain record: whoever makes one begins with zeros and ends with
/// freeStageSymbolTables.
struct StageSymbolTable {
  uint32_t capacity[NumSymbolKinds];
  uint32_t count[NumSymbolKinds];
  GL_SYMBOL *records[NumSymbolKinds];

  llvm::MutableArrayRef<GL_SYMBOL> operator[](uint32_t Kind) const {
    return {records[Kind], count[Kind]};
  }
};
static_assert(sizeof(StageSymbolTable) == 320);

//===----------------------------------------------------------------------===//
// Questions about a record
//===----------------------------------------------------------------------===//

/// "Tessellation Control" for stage 1 and so on, to "Callable" for 13.
const char *getShaderStageName(uint32_t ShaderType);

/// The name of the value that the driver knows by Number; "UnknownName" when there is none.
const char *getNamedConstantName(uint32_t Number);

/// Components of one column for a matrix; 4 for everything that isn't a number.
uint32_t getSymbolRecordComponentCount(const GL_SYMBOL &Symbol);
/// Smooth for floats, flat for the rest.
uint32_t getDefaultInterpolationMode(const GL_SYMBOL &Symbol);
uint32_t getInterpolationMode(const GL_SYMBOL &Symbol);
/// Which barycentric coordinates the hardware must provide for an interpolation mode.
uint32_t getBaryModeOfInterpolation(uint32_t Mode);
/// 0 for a type that isn't a matrix.
uint32_t getMatrixColumnsOfTypeCode(uint32_t Type);
/// Have variables of this type a precision? Not bools, nor blocks and structures.
bool typeCodeHasPrecision(const GL_SYMBOL &Symbol);

struct SizeAndAlignment {
  uint32_t Size, Alignment;
};
/// In bytes, as the block of named constants is laid out.
SizeAndAlignment getSymbolTypeSizeAndAlignment(uint32_t Type);

inline bool isClipOrCullDistance(const GL_SYMBOL &Symbol) {
  return Symbol.symbolID == BuiltInIndex::ClipDistance ||
         Symbol.symbolID == BuiltInIndex::CullDistance;
}

/// "lights[2]"
std::string makeArrayElementName(llvm::StringRef Name, uint32_t Index);

} // namespace zcc

#endif
