//===- GlslType.h - The type of a GLSL variable or expression ---------------===//
//
// Each node of the syntax tree and each symbol of the GLSL front end carries one.
// Besides the type proper it holds all that qualifiers and layouts say about a
// declaration. Types live in the thread's pool: a copy shares the member list, the
// dimensions and the names with its original.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_GLSLTYPE_H
#define ZCC_SYMBOLS_GLSLTYPE_H

#include "Symbols/PoolAllocator.h"
#include <array>
#include <iterator>

namespace zcc {

struct GlslType;
struct ParsedType;
class VariableSymbol;

/// The codes of GlslType::basicType that code asks for by name. BasicTypes.def has all of them, and
/// says what each is.
namespace BasicType {
enum : unsigned {
  Void = 0,
  Float = 1,
  Int = 2,
  Bool = 3,
  UInt = 4,
  Sampler2D = 13,
  Sampler3D = 14,
  SamplerCube = 15,
  Sampler2DArray = 19,
  Sampler2DArrayShadow = 20,
  SamplerExternalY2Y = 41,
  SamplerExternal = 42,
  SeparateSampler = 49,
  AtomicCounter = 122,
  Structure = 123,
  UniformBuffer = 124,
  Buffer = 125,
  YuvCscStandard = 127,
  UInt64 = 128,
  AccelerationStructure = 129
};

enum class Kind : uint8_t {
  None,
  Value,           ///< a number or a truth value
  Sampler,         ///< with its texture
  ExternalSampler, ///< the same, of videos and cameras
  SeparateSampler, ///< without a texture
  Texture,         ///< without a sampler
  FloatImage,
  IntImage,
  UintImage,
  AtomicCounter,
  Members ///< a structure or block
};
inline constexpr Kind Kinds[] = {
#define BASIC_TYPE(Code, Name, PrintedName, Mangled, TypeKind, Dimension) Kind::TypeKind,
#include "Symbols/BasicTypes.def"
};
/// The types behind the table have none.
constexpr Kind getKind(unsigned Type) { return Type < std::size(Kinds) ? Kinds[Type] : Kind::None; }

constexpr bool isValue(unsigned Type) { return getKind(Type) == Kind::Value; }
constexpr bool isSampler(unsigned Type) {
  return getKind(Type) == Kind::Sampler || getKind(Type) == Kind::ExternalSampler;
}
constexpr bool isSeparateSampler(unsigned Type) { return getKind(Type) == Kind::SeparateSampler; }
constexpr bool isTexture(unsigned Type) { return getKind(Type) == Kind::Texture; }
constexpr bool isSamplerOrTexture(unsigned Type) {
  return isSampler(Type) || isSeparateSampler(Type) || isTexture(Type);
}
constexpr bool isImage(unsigned Type) {
  const Kind K = getKind(Type);
  return K == Kind::FloatImage || K == Kind::IntImage || K == Kind::UintImage;
}
/// What only the driver can give a value.
constexpr bool isOpaque(unsigned Type) {
  return isSamplerOrTexture(Type) || isImage(Type) || getKind(Type) == Kind::AtomicCounter;
}
constexpr bool hasMembers(unsigned Type) { return getKind(Type) == Kind::Members; }
} // namespace BasicType

/// The codes of GlslType::qualifier that code asks for by name. BuiltInVariables.def has those of
/// built-in variables, Qualifiers.def the names of all.
enum StorageQualifier : unsigned {
  EvqTemporary = 0,
  EvqGlobal = 1,
  EvqConst = 2,
  EvqAttribute = 3,
  EvqVaryingIn = 4,
  EvqVaryingOut = 5,
  EvqUniform = 6,
  EvqBuffer = 7,
  EvqFragOut = 8,
  EvqUniformMember = 9, ///< of a block without an instance name
  EvqUniformBuffer = 10,
  EvqBufferMember = 13, ///< of a block without an instance name
  EvqStorageBuffer = 14,
  EvqShared = 15,
  EvqLayoutIn = 18, ///< `layout(...) in;`
  EvqLayoutOut = 19,
  EvqInput = 20,
  EvqOutput = 21,
  EvqFragInout = 22,
  EvqPatchInput = 23,
  EvqPatchOutput = 24,
  EvqIn = 25, ///< from here to 28 those of function parameters
  EvqOut = 26,
  EvqInOut = 27,
  EvqConstIn = 28
};

enum Precision : unsigned { EvpqUndefined = 0, EvpqLow = 1, EvpqMedium = 2, EvpqHigh = 3 };

enum class BlockLayout : unsigned { None = 0, Shared = 1, Packed = 2, Std140 = 3, Std430 = 4 };
enum class MatrixLayout : unsigned { None = 0, ColumnMajor = 1, RowMajor = 2 };

/// Which bit of GlslType::memoryFlags stands for a memory qualifier.
namespace MemoryQualifier {
enum : unsigned { Coherent = 0, Volatile = 1, Restrict = 2, ReadOnly = 3, WriteOnly = 4 };
}

/// The members of a structure or block, and the qualifiers in front of a declaration.
struct TypeListEntry {
  GlslType *type;
  uint32_t line;
};

/// How many arrays and structures may lie in one another, as SPIR-V says. Walks through types are
/// recursive.
constexpr uint32_t MaxTypeDepth = 255;

struct TypeList : PoolVector<TypeListEntry>, PoolObject {
  using PoolVector<TypeListEntry>::PoolVector;
  uint32_t Depth = 1; ///< arrays and structures in one another, with the one that has these members
  std::array<char, 32> MangledDigest = {}; ///< stands for them when their mangled form is long
};

struct GlslType : PoolObject {
  GlslType() = default;
  GlslType(unsigned BasicType, unsigned Qualifier, int NominalSize = 1, bool IsMatrix = false,
           unsigned MatrixRows = 1, bool IsArray = false, bool IsInvariant = false,
           unsigned Precision = EvpqUndefined);
  /// A structure.
  GlslType(TypeList *Fields, llvm::StringRef Name, bool IsArray, unsigned Precision);
  /// What the parser has gathered about a declaration.
  explicit GlslType(const ParsedType &Parsed);

  // Fields leave no gaps between them: see the check behind the struct.

  // The shape.
  uint16_t basicType = BasicType::Void;
  uint16_t qualifier = EvqTemporary;
  int8_t nominalSize = 1; ///< components of a vector, columns of a matrix
  bool matrix = false, array = false;
  /// In an entry of a list of qualifiers: which kind of qualifier it is. 0 in a declared type.
  uint8_t qualifierCategory = 0;
  uint32_t arraySize = 0; ///< the outermost dimension; 0 for an array without a size
  uint32_t matrixRows = 1;
  TypeList *structure = nullptr;             ///< null unless it is a structure or block
  PoolUIntVector *arrayDimensions = nullptr; ///< outermost first; null when arraySize says all

  // Arrays whose size is open.
  uint32_t implicitArraySize = 0;    ///< the largest size that references have required
  uint32_t maxIndexUsed = 0;         ///< the largest constant index
  GlslType *nextReference = nullptr; ///< the next type that gets the size

  TString *typeName = nullptr, *fieldName = nullptr, *ioblockName = nullptr;
  VariableSymbol *nestedSamplerArray = nullptr; ///< holds the samplers of a structure

  /// Mediump and lowp mean 16 bits. The second one is what a default statement declared.
  uint16_t precision = EvpqUndefined, declaredPrecision = EvpqUndefined;

  // Qualifiers.
  bool invariant = false, precise = false;
  bool smooth = false, flat = false, noperspective = false;
  bool centroid = false, sample = false, patch = false;
  uint8_t memoryFlags = 0; ///< a bit for each MemoryQualifier

  // Layouts. All bits are set in a number that the shader doesn't give.
  bool pushConstant = false, subsampled = false;
  bool explicitOffsets = false; ///< a block whose members may carry `offset`
  BlockLayout blockLayout = BlockLayout::None;
  MatrixLayout matrixLayout = MatrixLayout::None;
  uint32_t structAlignment = 4; ///< of a structure, as std430 says
  uint32_t layoutFormat = 0;    ///< of an image; the conversion that a colour output asks for
  int32_t location = -1, component = -1, binding = -1, offset = -1, index = -1, set = -1;
  int32_t inputAttachmentIndex = -1, constantId = -1, numViews = -1;

  // Blocks that aren't declared as such: inputs, outputs, members without an instance name.
  bool ioBlockMember = false, ioBlockArray = false, ioBlockInstance = false;
  bool insideStruct = false;
  VariableSymbol *blockSymbol = nullptr;
  int32_t blockMemberIndex = -1, ioMemberIndex = -1, ioSubMemberIndex = -1;

  unsigned getBasicType() const { return basicType; }
  unsigned getQualifier() const { return qualifier; }
  unsigned getPrecision() const { return precision; }
  void setPrecision(unsigned P) { precision = P; }
  unsigned getQualifierCategory() const { return qualifierCategory; }
  void setQualifierCategory(unsigned Category) { qualifierCategory = Category; }
  int getSize() const { return nominalSize; }

  /// Replaces the shape, but for the array flag. Source gives the members of a structure.
  void setType(unsigned BasicType, int NominalSize, bool IsMatrix, const GlslType *Source,
               unsigned MatrixRows);

  // Copies in the pool. Reading a name that isn't set fails a check.
  void setTypeName(llvm::StringRef Name) { typeName = NewPoolTString(Name); }
  void setFieldName(llvm::StringRef Name) { fieldName = NewPoolTString(Name); }
  void setIoBlockName(llvm::StringRef Name) { ioblockName = NewPoolTString(Name); }
  llvm::StringRef getTypeName() const;
  llvm::StringRef getFieldName() const;
  llvm::StringRef getIoBlockName() const;

  bool hasMemoryQualifier(unsigned Bit) const { return memoryFlags >> Bit & 1; }

  bool isMatrix() const { return matrix; }
  bool isArray() const { return array; }
  bool isVector() const { return !matrix && nominalSize >= 2; }
  bool isScalar() const { return nominalSize == 1; }
  /// Read like a variable, since the driver may give it another value.
  bool isSpecConstant() const { return qualifier == EvqGlobal && constantId != -1; }
  bool isStruct() const { return basicType == BasicType::Structure; }
  bool isUnsizedArray() const { return array && arraySize == 0; }
  bool isRowMajor() const { return matrixLayout == MatrixLayout::RowMajor; }
  bool isSampler() const { return BasicType::isSampler(basicType); }
  bool isSeparateSampler() const { return BasicType::isSeparateSampler(basicType); }
  bool isTexture() const { return BasicType::isTexture(basicType); }
  bool isSamplerOrTexture() const { return BasicType::isSamplerOrTexture(basicType); }
  bool isImage() const { return BasicType::isImage(basicType); }
  bool isExternalSampler() const {
    return BasicType::getKind(basicType) == BasicType::Kind::ExternalSampler;
  }
  bool isIntegerImage() const { return BasicType::getKind(basicType) == BasicType::Kind::IntImage; }
  bool isUnsignedImage() const {
    return BasicType::getKind(basicType) == BasicType::Kind::UintImage;
  }
  bool isAtomicCounter() const { return basicType == BasicType::AtomicCounter; }
  bool isOpaque() const { return BasicType::isOpaque(basicType); }
  /// A sampler of textures that are sharp in places only.
  bool hasSamplerMark() const { return subsampled; }
  /// A number or a truth value, or several.
  bool isNumeric() const {
    return BasicType::isValue(basicType) && (isMatrix() || isVector() || isScalar());
  }

  /// Components of one element, structures not counted: 12 for a mat3x4, 4 for a vec4[5].
  unsigned getObjectSize() const { return matrix ? nominalSize * matrixRows : nominalSize; }
  /// Components of a structure or block. A shader can nest structures so that they count more than
  /// 32 bits hold; these counts then stop at the largest number.
  unsigned structComponentCount() const;

  /// Removes the outermost dimension.
  void removeOuterArrayDimension();
  GlslType getArrayElementType() const;
  /// The type of a matrix's column.
  GlslType getColumnType() const;
  /// A new, empty list of dimensions.
  static PoolUIntVector *newArrayDimensions();

  /// Takes over all of Source, with copies of its members and theirs.
  void deepCopy(const GlslType &Source);

  /// What tells overloads of a function apart: "vf4" for a vec4, "mf3x2", "f1[4]".
  void appendMangledForm(TString &Out) const;
  TString mangledForm() const;

  /// To be called when the member list changes.
  void forgetComponentCount() { CachedComponentCount = 0; }

private:
  mutable uint32_t CachedComponentCount = 0; ///< 0: not counted yet
};

static_assert(std::has_unique_object_representations_v<GlslType>,
              "types are compared by their bytes, so none may lie between the fields");

/// Components of the whole type: structures by their members, arrays by all elements, at least as
/// many as references need.
unsigned getObjectSize(const GlslType &Type);

/// How far a shader indexes its clip and cull distances.
struct ClipCullUsage {
  uint32_t MaxClipIndex = 0, MaxCullIndex = 0;
  bool ClipUsed = false, CullUsed = false;
};

/// Gives the clip and cull distances of a built-in block the sizes that the shader needs. Distances
/// without a size that it doesn't use leave the block. Returns whether the clip distances have gone
/// and the cull distances haven't.
bool buildTypeFromSymbolForClipCull(GlslType &Block, const ClipCullUsage &Usage);

} // namespace zcc

#endif
