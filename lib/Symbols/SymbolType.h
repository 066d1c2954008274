//===- SymbolType.h - The shape of a shader variable -----------------------===//
//
// What the IR builder and the linker must know of a variable's type: scalar, vector,
// matrix, structure, texture; how many locations it takes; how it lies in a block.
// Both front ends describe their types in this form.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_SYMBOLTYPE_H
#define ZCC_SYMBOLS_SYMBOLTYPE_H

#include "Symbols/GlslType.h"

namespace zcc {

/// The codes of SymbolType::dimension that code asks for by name. Those of samplers, textures and
/// images stand in ResourceTypes.def.
enum SymbolDimension : unsigned {
  ST_SCALAR = 0,
  ST_VEC2 = 1, ///< vectors of floats and booleans; in GLSL also those of integers
  ST_VEC4 = 3,
  ST_IVEC2 = 7,
  ST_UVEC2 = 10,
  ST_UVEC4 = 12,
  ST_MAT2 = 35, ///< 35 + 3 * (columns - 2) + (rows - 2)
  ST_MAT4 = 43,
  ST_SAMPLER_1D = 58, ///< with its texture, like those below
  ST_SAMPLER_2D = 65,
  ST_SAMPLER_3D = 66,
  ST_SAMPLER_EXTERNAL = 68,
  ST_SAMPLER_2D_ARRAY = 79,
  ST_SAMPLER_2D_ARRAY_SHADOW = 80,
  ST_SAMPLER_CUBE_ARRAY_SHADOW = 103,
  ST_SAMPLER = 105, ///< without a texture
  ST_STRUCT = 158,
  ST_UNIFORM_BLOCK = 159,
  ST_BUFFER_BLOCK = 224,
  ST_ACCELERATION_STRUCTURE = 225,
  ST_RAY_QUERY = 226
};

/// What ResourceTypes.def says of a code.
struct ResourceType {
  enum KindCode : uint8_t {
    None,            ///< neither sampler nor texture nor image
    CombinedSampler, ///< with its texture
    ExternalSampler, ///< the same, of videos and cameras
    Sampler,
    Texture,
    Image
  } Kind = None;
  enum TexelCode : uint8_t { Float, Int, Uint } Texels = Float;
  uint8_t Planes = 0, Coordinates = 0, Shape = 0;
  bool Arrayed = false;
  uint8_t ImageShape = 0, SizeComponents = 0;
};
ResourceType getResourceType(unsigned Dimension);

struct SymbolType {
  SymbolType() = default;
  /// ArrayDimensions may be null; an array then gets a list with its size.
  SymbolType(unsigned Dimension, unsigned Precision, bool IsArray, unsigned Qualifier,
             uint32_t ArraySize, uint32_t StructLocationCount = 0,
             uint32_t StructComponentCount = 0, TypeList *Fields = nullptr,
             PoolUIntVector *ArrayDimensions = nullptr, unsigned BasicType = BasicType::Float,
             unsigned Format = 0, BlockLayout Block = BlockLayout::None,
             MatrixLayout Matrix = MatrixLayout::None, uint32_t StructAlignment = 0,
             uint32_t MemoryFlags = 0, unsigned DeclaredPrecision = 0, unsigned LayoutByte = 0);

  uint32_t arraySize = 0;            ///< the outermost dimension
  uint32_t structLocationCount = 0;  ///< of a structure or block: slots of its members
  uint32_t structComponentCount = 0; ///< of a structure or block: registers of its members
  uint32_t structSize = 0;           ///< in bytes; set after construction
  TypeList *fields = nullptr;
  PoolUIntVector *arrayDimensions = nullptr; ///< outermost first; null for what isn't an array
  uint32_t specConstantId = ~0u;
  uint32_t structAlignment = 0;
  uint32_t memoryFlags = 0; ///< a bit for each MemoryQualifier

  uint16_t dimension = ST_SCALAR; ///< a type code: a SymbolDimension, or one of ResourceTypes.def
  uint16_t qualifier = EvqTemporary;
  uint8_t basicType = BasicType::Float;
  uint8_t format = 0; ///< of an image
  uint8_t layoutByte = 0;
  MatrixLayout matrixLayout = MatrixLayout::None;
  uint8_t precision = EvpqUndefined;
  uint8_t declaredPrecision = 0; ///< what the shader says, whatever is computed; 0: nothing
  BlockLayout blockLayout = BlockLayout::None;
  bool isPrecise = false, isInvariant = false;

  void setArraySize(uint32_t Size);
  /// Null makes the type none of an array.
  void setArrayDimensions(PoolUIntVector *Dimensions);
  bool isArray() const { return arrayDimensions; }

  bool isVector() const { return dimension >= ST_VEC2 && dimension <= ST_UVEC4; }
  unsigned getVectorSize() const;
  bool isMatrix() const { return dimension >= ST_MAT2 && dimension <= ST_MAT4; }
  unsigned getNumRows() const;
  unsigned getNumCols() const;
  bool isStructure() const;
  ResourceType getResource() const { return getResourceType(dimension); }
  bool isExternalSampler() const { return getResource().Kind == ResourceType::ExternalSampler; }
  bool isCombinedSampler() const {
    return getResource().Kind == ResourceType::CombinedSampler || isExternalSampler();
  }
  bool isTexture() const { return getResource().Kind == ResourceType::Texture; }
  bool isSamplerOrTexture() const {
    return isCombinedSampler() || dimension == ST_SAMPLER || isTexture();
  }
  bool isImage() const { return getResource().Kind == ResourceType::Image; }
  bool isWriteOnly() const { return memoryFlags >> MemoryQualifier::WriteOnly & 1; }

  // How the type lies in a block, in bytes.
  uint32_t getSize() const;
  uint32_t getBaseAlignment() const;
  uint32_t getArrayStride() const;
  /// Between columns, or between rows when the matrix is stored by rows.
  uint32_t getMatrixStride() const;
  uint32_t getMatrixElementOffset(unsigned Column, unsigned Row) const;

  /// Slots of an interface: one for each vector and each column.
  uint32_t getLocationCount() const;
  uint32_t getRegisterCount() const;

private:
  uint32_t multiplyByDimensions(uint32_t Count) const;
  uint32_t getElementSize() const;
  bool isRowMajor() const { return matrixLayout == MatrixLayout::RowMajor; }
};

} // namespace zcc

#endif
