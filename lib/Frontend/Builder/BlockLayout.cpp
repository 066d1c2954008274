//===- BlockLayout.cpp - std140 and std430 -----------------------------------===//
//
// How the members of GLSL's structures and blocks lie in memory, and what the driver must
// know of a type. SymbolType has the rules for a single member.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

/// SymbolType::dimension of a single value, by basic type.
static constexpr uint16_t Dimensions[] = {
#define BASIC_TYPE(Code, Name, PrintedName, Mangled, Kind, Dimension) Dimension,
#include "Symbols/BasicTypes.def"
};

// Matrices are asked for first, then structures, then vectors, and the first kind that fits
// decides the result. An array gets the code of its element, since the length isn't looked at
// here.
static unsigned getDimension(const GlslType &Ty, bool NativeIntegers) {
  if (Ty.isMatrix()) {
    unsigned Columns = Ty.nominalSize, Rows = Ty.matrixRows;
    assert(Columns >= 2 && Columns <= 4 && Rows >= 2 && Rows <= 4 && "Unsupported matrix size");
    // The nine matrix codes must follow one another, by columns first and then by rows. Three
    // columns and four rows give ST_MAT2 + 3 * 1 + 2, the sixth of them.
    return ST_MAT2 + 3 * (Columns - 2) + (Rows - 2);
  }
  if (Ty.structure)
    return Ty.basicType == BasicType::UniformBuffer ? ST_UNIFORM_BLOCK
           : Ty.basicType == BasicType::Buffer      ? ST_BUFFER_BLOCK
                                                    : ST_STRUCT;
  if (Ty.isVector()) {
    assert(Ty.nominalSize <= 4 && "Unsupported vector size");
    // Without native integers an integer vector is described as a float vector of the same size.
    // Vectors of other basic types, such as bool, start at ST_VEC2 in both modes.
    unsigned First = !NativeIntegers                   ? ST_VEC2
                     : Ty.basicType == BasicType::UInt ? ST_UVEC2
                     : Ty.basicType == BasicType::Int  ? ST_IVEC2
                                                       : ST_VEC2;
    return First + Ty.nominalSize - 2;
  }
  // A basic type beyond the end of the table counts as a scalar, so the table is never read out of
  // bounds.
  return Ty.basicType < array_lengthof(Dimensions) ? Dimensions[Ty.basicType] : ST_SCALAR;
}

/// The types of all members. A structure's own type needs them three times over.
static SmallVector<SymbolType, 8> getFieldTypes(const CodeGenHelper &Builder,
                                                const TypeList &Fields) {
  // The recursion goes through getSymbolTypeForGlslType, which calls this again for a member that
  // is a structure. The result keeps the order of the fields, and computeOffsets relies on that
  // when it pairs both by index.
  SmallVector<SymbolType, 8> Types;
  for (const TypeListEntry &Field : Fields)
    Types.push_back(getSymbolTypeForGlslType(Builder, *Field.type));
  return Types;
}

/// Slots of an interface that the members take. Samplers and textures take no place in a structure.
static uint32_t countVectors(ArrayRef<SymbolType> Types) {
  uint32_t Vectors = 0;
  for (const SymbolType &Ty : Types)
    if (!Ty.isSamplerOrTexture())
      Vectors += Ty.getLocationCount();
  return Vectors;
}

// Only single components fill the gaps that smaller vectors leave. For vec3, float, vec2, vec2 the
// float goes into the first location, but each vec2 opens a new one, which makes three locations
// with Free = 4 at the end.
static uint32_t countLocations(ArrayRef<SymbolType> Types) {
  uint32_t Locations = 0, Free = 0; // components that former locations have left
  for (const SymbolType &Ty : Types) {
    if (Ty.isSamplerOrTexture())
      continue;
    bool MayShare = Ty.arraySize == 1 && Ty.dimension <= ST_UVEC4;
    unsigned Components = Ty.isVector() ? Ty.getVectorSize() : 1;
    // Types that can't share take whole registers and leave Free alone, so a float behind a mat4
    // can still fill the gap of a vec3 in front of it.
    if (!MayShare || Components == 4) {
      Locations += Ty.getRegisterCount();
    } else if (Components == 1 && Free) {
      --Free;
    } else {
      ++Locations;
      Free += 4 - Components;
    }
  }
  return Locations;
}

// Other layouts have no padding rules here, and the size of such a structure comes from LLVM's
// data layout instead.
static bool hasLayout(const GlslType &Ty) {
  return Ty.blockLayout == BlockLayout::Std140 || Ty.blockLayout == BlockLayout::Std430;
}

/// The places of all members, and behind them the size.
static std::vector<uint32_t> computeOffsets(const GlslType &Struct, ArrayRef<SymbolType> Types) {
  std::vector<uint32_t> Offsets;
  uint64_t Offset = 0, End = 0; // the last member needn't be the furthest
  // Places are summed up in 64 bits and cut off at UINT32_MAX, so that a huge array can't wrap
  // around to a small offset.
  auto Add = [&](uint64_t Place) { Offsets.push_back(std::min<uint64_t>(Place, UINT32_MAX)); };
  for (unsigned I = 0; I != Types.size(); ++I) {
    const GlslType &Field = *(*Struct.structure)[I].type;
    // An offset of -1 means that the member has none of its own and follows the one before it. A
    // given offset may also lead backwards, which is why End is kept apart from Offset.
    if (Struct.explicitOffsets && Field.offset != -1)
      Offset = uint32_t(Field.offset);
    // Samplers and textures take no bytes, but still need an entry, or the indices would no longer
    // match the member numbers.
    if (Types[I].isSamplerOrTexture()) {
      Add(Offset);
      continue;
    }
    // alignTo needs an alignment that isn't zero. With std140 a float, a vec3 and a float lie at
    // 0, 16 and 28: the vec3 has 12 bytes but is aligned to 16, and the last float fits in behind
    // it.
    const uint64_t Aligned = alignTo(Offset, std::max(Types[I].getBaseAlignment(), 1u));
    Add(hasLayout(Struct) ? Aligned : Offset);
    Offset = Aligned + Types[I].getSize();
    End = std::max(End, Offset);
  }
  // An End of 20 becomes 32 with std140, but 24 with std430 and a structAlignment of 8.
  if (hasLayout(Struct))
    End = alignTo(
        End, Struct.blockLayout == BlockLayout::Std140 ? 16 : std::max(Struct.structAlignment, 1u));
  // This entry makes the result non-empty even without members, and getStructMemberOffset takes an
  // empty vector for one that isn't computed yet.
  Add(End);
  return Offsets;
}

// Types without a structure, or with an empty one, keep zero for both counts and for the size.
SymbolType getSymbolTypeForGlslType(const CodeGenHelper &Builder, const GlslType &Ty) {
  uint32_t Vectors = 0, Locations = 0, Size = 0;
  if (Ty.structure && !Ty.structure->empty()) {
    SmallVector<SymbolType, 8> Types = getFieldTypes(Builder, *Ty.structure);
    Vectors = countVectors(Types);
    Locations = countLocations(Types);
    // This is the size of one structure, also when Ty is an array of them.
    Size = hasLayout(Ty) ? computeOffsets(Ty, Types).back()
                         : uint32_t(Builder.getModule()->getDataLayout().getTypeAllocSize(
                               getStructTypeForFields(Builder, *Ty.structure, false)));
  }
  SymbolType Result(getDimension(Ty, Builder.mBuiltinDeclMode),
                    Ty.precision == EvpqUndefined ? EvpqHigh : Ty.precision, // bools have none
                    Ty.isArray(), Ty.qualifier, Ty.isArray() ? Ty.arraySize : 0, Vectors, Locations,
                    Ty.structure, Ty.isArray() ? Ty.arrayDimensions : nullptr, Ty.basicType,
                    Ty.layoutFormat, Ty.blockLayout, Ty.matrixLayout, Ty.structAlignment,
                    Ty.memoryFlags, Ty.declaredPrecision);
  Result.structSize = Size;
  Result.isPrecise = Ty.precise;
  Result.isInvariant = Ty.invariant;
  // An id of -1 means that the type belongs to no specialization constant, and the field keeps its
  // default.
  if (Ty.constantId != -1)
    Result.specConstantId = Ty.constantId;
  return Result;
}

//===----------------------------------------------------------------------===//
// The first members of a structure
//===----------------------------------------------------------------------===//

uint32_t getStructMemberOffset(const CodeGenHelper &Builder, const GlslType &Struct,
                               unsigned Member) {
  // Member may equal the number of members, because the entry behind the last one holds the size.
  assert(Struct.structure && !Struct.structure->empty() && Member <= Struct.structure->size() &&
         "fieldCount <= typeListSize");
  // A shader asks for each member of a block, which can have thousands.
  std::vector<uint32_t> &Offsets = Builder.mMemberOffsets[{
      Struct.structure, Struct.blockLayout, Struct.explicitOffsets, Struct.structAlignment}];
  // The first question about a structure and layout computes all places, and later ones only read
  // them. The key holds the address of the member list, so a list that changes after this would
  // still get its old offsets.
  if (Offsets.empty())
    Offsets = computeOffsets(Struct, getFieldTypes(Builder, *Struct.structure));
  return Offsets[Member];
}

//===----------------------------------------------------------------------===//
// Arrays and matrices
//===----------------------------------------------------------------------===//

uint32_t getArrayStrideForGlslType(const CodeGenHelper &Builder, const GlslType &Array) {
  assert(Array.isArray() && "arrayType->isArray()");
  // The whole symbol type is built for each call, members included. Unlike member offsets, strides
  // aren't cached here.
  return getSymbolTypeForGlslType(Builder, Array).getArrayStride();
}

uint32_t getMatrixStrideForGlslType(const CodeGenHelper &Builder, const GlslType &Matrix) {
  assert(Matrix.isMatrix() && "matrixType->isMatrix()");
  return getSymbolTypeForGlslType(Builder, Matrix).getMatrixStride();
}

uint32_t getMatrixElementOffsetForGlslType(const CodeGenHelper &Builder, const GlslType &Matrix,
                                           unsigned Column, unsigned Row) {
  assert(Matrix.isMatrix() && "matrixType->isMatrix()");
  // Only the kind of type is checked here. Column and Row are passed on as they are.
  return getSymbolTypeForGlslType(Builder, Matrix).getMatrixElementOffset(Column, Row);
}

// The offset comes from LLVM's data layout of the widened type, not from std140 or std430, so it
// can differ from what getStructMemberOffset gives for the same structure.
uint64_t getMemberByteOffset(const CodeGenHelper &Builder, const GlslType &Ty, int Index) {
  assert(Index >= 0 && "index >= 0");
  const DataLayout &DL = Builder.getModule()->getDataLayout();
  Type *IRTy =
      getLLVMTypeForGlslType(Builder, Ty, /*Widen=*/true); // as variables of the default block are
  if (auto *Array = dyn_cast<ArrayType>(IRTy)) {
    assert(uint64_t(Index) < Array->getNumElements() && "index < objSize");
    // The allocation size includes the padding between elements, which the plain size of a type
    // may lack.
    return Index * DL.getTypeAllocSize(Array->getElementType());
  }
  // A type that becomes neither an array nor a structure in LLVM isn't allowed here, and the cast
  // asserts on it.
  auto *Struct = cast<StructType>(IRTy);
  assert(unsigned(Index) < Struct->getNumElements() && "index < objSize");
  return DL.getStructLayout(Struct)->getElementOffset(Index);
}

//===----------------------------------------------------------------------===//
// Units of samplers
//===----------------------------------------------------------------------===//

uint32_t countSamplerUnits(const GlslType &Ty) {
  // Sums and products are made in 64 bits, so that they can be limited before they are narrowed.
  uint64_t Units = 0;
  if (Ty.isStruct() && Ty.structure) {
    for (const TypeListEntry &Field : *Ty.structure)
      Units += countSamplerUnits(*Field.type);
  } else if (Ty.isSampler() || Ty.isSeparateSampler()) {
    // A sampler whose resource has several planes takes a unit for each of them.
    Units = getResourceType(Dimensions[Ty.basicType]).Planes;
  }
  // Two units in an array of [3][4] grow to 6 and then to 24. The limit after each step keeps the
  // next product within 64 bits.
  if (Ty.isArray() && Ty.arrayDimensions)
    for (uint32_t Length : *Ty.arrayDimensions)
      Units = std::min<uint64_t>(Units * Length, UINT32_MAX);
  else if (Ty.isArray())
    Units *= Ty.arraySize;
  return std::min<uint64_t>(Units, UINT32_MAX);
}

uint32_t getStructSamplerCount(const GlslType &Struct, unsigned Count) {
  assert(Struct.structure && Count <= Struct.structure->size() && "fieldCount <= typeListSize");
  // With the index of a member as Count, this is the number of units that lie before it. With the
  // number of all members it is the total of the structure.
  uint32_t Units = 0;
  for (unsigned I = 0; I < Count; ++I)
    Units += countSamplerUnits(*(*Struct.structure)[I].type);
  return Units;
}

} // namespace zcc
