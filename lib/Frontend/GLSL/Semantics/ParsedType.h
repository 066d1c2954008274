//===- ParsedType.h - A type as it is written in a shader -----------------===//
//
// What the grammar knows of a type before anything is declared with it: the words
// of the type itself, and what its qualifiers say. Each qualifier in front of a
// declaration makes a record of its own; they are merged when the list is
// complete. A declared variable then has a GlslType, which is made of this.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_PARSEDTYPE_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_PARSEDTYPE_H

#include "Symbols/GlslType.h"

namespace zcc {

/// Does a variable with this qualifier come from the stage before, or go to the next one?
constexpr bool isInterface(unsigned Qualifier) {
  return Qualifier == EvqVaryingIn || Qualifier == EvqVaryingOut || Qualifier == EvqInput ||
         Qualifier == EvqOutput || Qualifier == EvqPatchInput || Qualifier == EvqPatchOutput;
}

/// The kinds of qualifiers in front of a declaration. ParsedType::qualifierMask has bit 1 << kind.
enum QualifierCategory : unsigned {
  LayoutCategory = 1,
  StorageCategory = 2,
  PrecisionCategory = 3,
  InvariantCategory = 4,
  PreciseCategory = 5,
  InterpolationCategory = 6,
  MemoryCategory = 7,
  AuxiliaryCategory = 8,
};

/// One qualifier in front of a declaration: `type` holds what it says, and its category.
using QualifierEntry = TypeListEntry;

/// The fields mean what they mean in GlslType. Layout values that the shader doesn't give are -1.
struct ParsedType : PoolObject {
  uint32_t basicType = BasicType::Void;
  uint32_t qualifier = EvqTemporary;
  uint32_t category = 0;
  uint32_t size = 1; ///< components of a vector, columns of a matrix
  uint32_t matrixRows = 1;
  bool isMatrix = false, isArray = false;
  uint32_t arraySize = 0; ///< the outermost dimension; 0 while the array has no size
  PoolUIntVector *arrayDimensions = nullptr;
  GlslType *structType = nullptr;
  uint32_t line = 0; ///< string number in the high half, line in the low half

  BlockLayout blockPacking = BlockLayout::None;
  MatrixLayout matrixLayout = MatrixLayout::None;
  uint32_t imageFormat = 0;
  uint32_t yuvMarker = 0; ///< 6 behind layout(yuv)
  uint32_t structAlignment = 4;
  uint32_t memoryFlags = 0;
  uint32_t qualifierMask = 0;

  bool invariant = false, precise = false;
  bool flat = false, smooth = false, noperspective = false;
  bool centroid = false, sample = false, patch = false;
  bool pushConstant = false, subsampled = false;
  /// An instance of an input or output block, an array of them, one with a name of its own.
  bool ioBlock = false, ioBlockArray = false, ioBlockInstance = false;

  /// What counts for the declaration, and what a default statement declared (from version 310 on).
  uint16_t precision = EvpqHigh, declaredPrecision = EvpqUndefined;

  int32_t location = -1, component = -1, binding = -1, offset = -1, index = -1, set = -1;
  int32_t inputAttachmentIndex = -1, constantId = -1, numViews = -1;

  /// Takes what a layout says that stands behind this one: a ParsedType or a GlslType.
  template <typename Layout> void takeLayout(const Layout &Later);
};

template <typename Layout> void ParsedType::takeLayout(const Layout &Later) {
  auto Take = [](int32_t &Old, int32_t Value) {
    if (Value != -1)
      Old = Value;
  };
  if (Later.matrixLayout != MatrixLayout::None)
    matrixLayout = Later.matrixLayout;
  Take(location, Later.location);
  Take(component, Later.component);
  Take(binding, Later.binding);
  Take(offset, Later.offset);
  Take(index, Later.index);
  Take(set, Later.set);
  Take(inputAttachmentIndex, Later.inputAttachmentIndex);
  Take(constantId, Later.constantId);
  Take(numViews, Later.numViews);
  pushConstant |= Later.pushConstant;
  subsampled |= Later.subsampled;
}

/// The other name of the record.
using TypeSpec = ParsedType;

} // namespace zcc

#endif
