//===- ParsedType.cpp - The type of what is declared ----------------------===//

#include "Frontend/GLSL/Semantics/ParsedType.h"

using namespace zcc;

// Builds the type of a declared variable from the finished ParsedType record, copying shape,
// qualifiers and layout values one to one. No merging or checking happens here, so the qualifier
// records must have been merged into one before this runs.
GlslType::GlslType(const ParsedType &Parsed) {
  basicType = Parsed.basicType;
  qualifier = Parsed.qualifier;
  qualifierCategory = Parsed.category;
  nominalSize = Parsed.size;
  matrixRows = Parsed.matrixRows;
  matrix = Parsed.isMatrix;
  array = Parsed.isArray;
  arraySize = Parsed.arraySize;
  arrayDimensions = Parsed.arrayDimensions;
  // A null structType leaves structure, explicitOffsets and the type name at their defaults. The
  // name is set only when the other type has one.
  if (Parsed.structType) {
    structure = Parsed.structType->structure;
    explicitOffsets = Parsed.structType->explicitOffsets;
    if (Parsed.structType->typeName)
      setTypeName(Parsed.structType->getTypeName());
  }

  precision = Parsed.precision;
  declaredPrecision = Parsed.declaredPrecision;
  invariant = Parsed.invariant;
  precise = Parsed.precise;
  flat = Parsed.flat;
  smooth = Parsed.smooth;
  noperspective = Parsed.noperspective;
  centroid = Parsed.centroid;
  sample = Parsed.sample;
  patch = Parsed.patch;
  memoryFlags = Parsed.memoryFlags;

  blockLayout = Parsed.blockPacking;
  matrixLayout = Parsed.matrixLayout;
  structAlignment = Parsed.structAlignment;
  // An output has no format of an image, and an image isn't converted.
  layoutFormat = Parsed.yuvMarker ? Parsed.yuvMarker : Parsed.imageFormat;
  // From here to numViews, -1 is carried over unchanged and still means that the shader gave no
  // value.
  location = Parsed.location;
  component = Parsed.component;
  binding = Parsed.binding;
  offset = Parsed.offset;
  index = Parsed.index;
  set = Parsed.set;
  inputAttachmentIndex = Parsed.inputAttachmentIndex;
  constantId = Parsed.constantId;
  numViews = Parsed.numViews;
  pushConstant = Parsed.pushConstant;
  subsampled = Parsed.subsampled;
}
