/*
 * Builds the symbol type that front ends use from a SPIR-V type id, a storage qualifier and a
 * precision. Array levels are peeled off first, so that everything after looks at the innermost
 * element. The qualifier then decides for uniform and storage buffers, the element's kind for
 * structures and ray queries, and the type manager's dimension and flags for the rest. Array
 * lengths go into a pool list that is attached last.
 */
#include "Symbols/SPIRVSymbolType.h"
#include <cassert>

using namespace llvm;

namespace zcc {

/// Textures have the code of their kind of sampler.
static unsigned getBasicType(const TypeManager &Types, uint32_t ElementId, unsigned Dimension) {
  uint32_t Flags = 0;
  Types.getTypeFlags(ElementId, Flags);
  // The order matters: a type flagged both Unsigned and Integer comes out as UInt. Only types with
  // none of the three flags are told apart by dimension.
  if (Flags & TypeFlag::Boolean)
    return BasicType::Bool;
  if (Flags & TypeFlag::Unsigned)
    return BasicType::UInt;
  if (Flags & TypeFlag::Integer)
    return BasicType::Int;
  switch (Dimension) {
  case ST_SAMPLER_1D:
  case ST_SAMPLER_2D:
    return BasicType::Sampler2D;
  case ST_SAMPLER_3D:
    return BasicType::Sampler3D;
  case ST_SAMPLER_2D_ARRAY:
    return BasicType::Sampler2DArray;
  case ST_SAMPLER_2D_ARRAY_SHADOW:
    return BasicType::Sampler2DArrayShadow;
  case ST_ACCELERATION_STRUCTURE:
    return BasicType::AccelerationStructure;
  default:
    return BasicType::Float;
  }
}

static bool isResource(SPVTypeKind Kind) {
  return Kind == SPVTypeKind::Image || Kind == SPVTypeKind::Sampler ||
         Kind == SPVTypeKind::SampledImage;
}

SymbolType makeSymbolTypeFromTypeId(const TypeManager &Types, uint32_t TypeId, unsigned Qualifier,
                                    unsigned Precision, unsigned DefaultPrecision,
                                    ArrayRef<uint32_t> OuterDimensions) {
  const SPVTypeRecord *Element = Types.getTypeRecord(TypeId);
  assert(Element && "a symbol needs a type");

  SmallVector<uint32_t, 4> Dimensions(OuterDimensions.begin(), OuterDimensions.end());
  // Lengths are appended from the outside in: an array of 3 arrays of 2 floats inside
  // OuterDimensions {4} gives {4, 3, 2}. TypeId moves along with Element, because the queries
  // below use it.
  while (Element->kind == SPVTypeKind::Array) {
    Dimensions.push_back(Element->data2);
    TypeId = Element->data1;
    Element = Types.getTypeRecord(TypeId);
    assert(Element && "an array of nothing");
  }
  // Resources are counted through.
  if (Dimensions.size() > 1 && isResource(Element->kind)) {
    // Nested arrays of resources become one flat array: {2, 3} turns into {6}.
    uint32_t Count = 1;
    for (uint32_t Dimension : Dimensions)
      Count *= Dimension;
    Dimensions = {Count};
  }

  unsigned Dimension, Basic;
  // The qualifier is tested before the kind, or else a block, itself a structure, would be taken
  // for a plain ST_STRUCT.
  if (Qualifier == EvqUniformBuffer) {
    Dimension = ST_UNIFORM_BLOCK;
    Basic = BasicType::UniformBuffer;
  } else if (Qualifier == EvqStorageBuffer) {
    Dimension = ST_BUFFER_BLOCK;
    Basic = BasicType::Buffer;
  } else if (Element->kind == SPVTypeKind::Struct) {
    Dimension = ST_STRUCT;
    Basic = BasicType::Structure;
  } else if (Element->kind == SPVTypeKind::RayQuery) {
    Dimension = ST_RAY_QUERY;
    Basic = BasicType::Structure;
  } else {
    Dimension = Types.getSymbolDimension(TypeId);
    Basic = getBasicType(Types, TypeId, Dimension);
  }

  // This asks for the kind and not for Dimension, so blocks that are structures get their
  // component count too.
  const uint32_t Slots = Element->kind == SPVTypeKind::Struct ? Types.getComponentCount(TypeId) : 0;
  SymbolType Type(Dimension, Precision, false, Qualifier, 1, Slots, Slots, nullptr, nullptr, Basic,
                  0, BlockLayout::None, MatrixLayout::None, 0, 0,
                  DefaultPrecision ? DefaultPrecision : Precision);
  if (!Dimensions.empty()) {
    PoolUIntVector *List = GlslType::newArrayDimensions();
    List->assign(Dimensions.begin(), Dimensions.end());
    Type.setArrayDimensions(List);
  }
  return Type;
}

} // namespace zcc
