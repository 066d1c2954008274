//===- SymbolType.cpp - The shape of a shader variable ---------------------===//
//
// A matrix lies in a block as an array of its major vectors: columns, or rows when it
// is stored by rows. So its size, its alignment and its strides follow from one rule.
//
//===----------------------------------------------------------------------===//

#include "Symbols/SymbolType.h"
#include "llvm/Support/MathExtras.h"
#include <cassert>

using namespace llvm;

namespace zcc {

SymbolType::SymbolType(unsigned Dimension, unsigned Precision, bool IsArray, unsigned Qualifier,
                       uint32_t ArraySize, uint32_t StructLocationCount,
                       uint32_t StructComponentCount, TypeList *Fields,
                       PoolUIntVector *ArrayDimensions, unsigned BasicType, unsigned Format,
                       BlockLayout Block, MatrixLayout Matrix, uint32_t StructAlignment,
                       uint32_t MemoryFlags, unsigned DeclaredPrecision, unsigned LayoutByte)
    : arraySize(ArraySize), structLocationCount(StructLocationCount),
      structComponentCount(StructComponentCount), fields(Fields), arrayDimensions(ArrayDimensions),
      structAlignment(StructAlignment), memoryFlags(MemoryFlags), dimension(Dimension),
      qualifier(Qualifier), basicType(BasicType), format(Format), layoutByte(LayoutByte),
      matrixLayout(Matrix), precision(Precision), declaredPrecision(DeclaredPrecision),
      blockLayout(Block) {
  assert(precision != EvpqUndefined || dimension == ST_STRUCT);
  if (!IsArray) {
    assert(arrayDimensions == nullptr && "the type is an array already");
    return;
  }
  if (!arrayDimensions) {
    setArraySize(ArraySize);
    return;
  }
  assert(!arrayDimensions->empty() && arrayDimensions->at(0) == (unsigned)arraySize &&
         "an array has two sizes");
}

void SymbolType::setArraySize(uint32_t Size) {
  if (arrayDimensions) {
    const PoolUIntVector *m_arrayDimensions = arrayDimensions;
    assert(m_arrayDimensions->size() == 1);
    arrayDimensions->front() = Size;
  } else {
    arrayDimensions = GlslType::newArrayDimensions();
    arrayDimensions->push_back(Size);
  }
  arraySize = Size;
}

void SymbolType::setArrayDimensions(PoolUIntVector *Dimensions) {
  assert((!Dimensions || !Dimensions->empty()) && "an array needs a dimension");
  arrayDimensions = Dimensions;
  arraySize = Dimensions ? Dimensions->front() : 0;
}

//===----------------------------------------------------------------------===//
// Shape
//===----------------------------------------------------------------------===//

ResourceType getResourceType(unsigned Dimension) {
  switch (Dimension) {
#define RESOURCE_TYPE(Code, Kind, Texels, ...)                                                     \
  case Code:                                                                                       \
    return {ResourceType::Kind, ResourceType::Texels, __VA_ARGS__};
#include "Symbols/ResourceTypes.def"
  default:
    return {};
  }
}

unsigned SymbolType::getVectorSize() const {
  return isVector() ? 2 + (dimension - ST_VEC2) % 3 : 1;
}
unsigned SymbolType::getNumRows() const { return isMatrix() ? 2 + (dimension - ST_MAT2) % 3 : 1; }
unsigned SymbolType::getNumCols() const { return isMatrix() ? 2 + (dimension - ST_MAT2) / 3 : 1; }

bool SymbolType::isStructure() const {
  return dimension == ST_STRUCT || dimension == ST_UNIFORM_BLOCK || dimension == ST_BUFFER_BLOCK ||
         dimension == ST_RAY_QUERY;
}

/// An array without a size counts as one element.
uint32_t SymbolType::multiplyByDimensions(uint32_t Count) const {
  if (!arrayDimensions)
    return Count;
  if (arrayDimensions->size() == 1)
    return SaturatingMultiply(Count, std::max(arraySize, 1u));
  for (uint32_t Size : *arrayDimensions)
    Count = SaturatingMultiply(Count, std::max(Size, 1u));
  return Count;
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

uint32_t SymbolType::getElementSize() const {
  if (dimension == ST_SCALAR)
    return basicType == BasicType::UInt64 ? 8 : 4;
  if (isVector())
    return 4 * getVectorSize();
  if (isMatrix())
    return getMatrixStride() * (isRowMajor() ? getNumRows() : getNumCols());
  assert(isStructure() && "Unrecognized basic dimension");
  if (blockLayout == BlockLayout::Std140)
    return alignTo(structSize, 16);
  if (blockLayout == BlockLayout::Std430)
    return alignTo(structSize, std::max(structAlignment, 1u));
  return structSize;
}

uint32_t SymbolType::getSize() const {
  uint32_t Size = getElementSize();
  bool IsVec3 = isVector() && getVectorSize() == 3;
  if (arrayDimensions &&
      (blockLayout == BlockLayout::Std140 || (blockLayout == BlockLayout::Std430 && IsVec3)))
    Size = alignTo(Size, 16);
  return multiplyByDimensions(Size);
}

uint32_t SymbolType::getBaseAlignment() const {
  if (dimension == ST_SCALAR && basicType == BasicType::UInt64)
    return blockLayout == BlockLayout::Std140 && arrayDimensions ? 16 : 8;
  if (blockLayout != BlockLayout::Std140 && blockLayout != BlockLayout::Std430)
    return 4;
  if (blockLayout == BlockLayout::Std140 && arrayDimensions)
    return 16;
  if (dimension == ST_SCALAR)
    return 4;
  if (isVector())
    return getVectorSize() == 2 ? 8 : 16;
  if (isMatrix())
    return getMatrixStride();
  assert(isStructure() && dimension != ST_RAY_QUERY && "Unrecognized basic dimension");
  return structAlignment;
}

uint32_t SymbolType::getArrayStride() const {
  if (!arrayDimensions)
    return 0;
  assert(arrayDimensions->at(0) == arraySize && "an array has two sizes");
  if (arraySize != 0)
    return getSize() / arraySize;
  return getSize(); // the size of one element
}

uint32_t SymbolType::getMatrixStride() const {
  if (blockLayout == BlockLayout::Std140)
    return 16;
  if (!isMatrix())
    return 0;
  unsigned Minor = isRowMajor() ? getNumCols() : getNumRows();
  return Minor == 3 && blockLayout == BlockLayout::Std430 ? 16 : 4 * Minor;
}

uint32_t SymbolType::getMatrixElementOffset(unsigned Column, unsigned Row) const {
  assert(isMatrix());
  unsigned col = Column, row = Row, numCols = getNumCols(), numRows = getNumRows();
  assert((col < numCols) && (row < numRows));
  return isRowMajor() ? getMatrixStride() * Row + 4 * Column : getMatrixStride() * Column + 4 * Row;
}

//===----------------------------------------------------------------------===//
// Interfaces
//===----------------------------------------------------------------------===//

uint32_t SymbolType::getLocationCount() const {
  uint32_t Count = 0;
  if (isStructure())
    Count = structLocationCount;
  else if (isMatrix())
    Count = isRowMajor() ? getNumRows() : getNumCols();
  else if (dimension == ST_SCALAR || isVector() || dimension == ST_ACCELERATION_STRUCTURE)
    Count = 1;
  else
    Count = getResource().Planes;
  return multiplyByDimensions(Count);
}

uint32_t SymbolType::getRegisterCount() const {
  uint32_t Count = 0;
  if (dimension == ST_STRUCT || dimension == ST_UNIFORM_BLOCK)
    Count = structComponentCount;
  else if (isMatrix())
    Count = getNumCols();
  else if (dimension == ST_SCALAR || isVector())
    Count = 1;
  return multiplyByDimensions(Count);
}

} // namespace zcc
