//===- Types.cpp - IR types of shader variables -----------------------------===//
//
// Data of medium and low precision has 16 bits, but in uniforms and in the members of
// uniform blocks, where the driver puts 32. A matrix is an array of its columns.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Types.h"
#include "Optimizer/Support/MediumNumbers.h"

using namespace llvm;

namespace zcc {

// Turns shader types into IR types in two steps: basic type, precision and qualifier become a word
// of type flags, and the flags choose a scalar around which vectors, matrices, structures and
// arrays are built. The walk is recursive, since a structure asks for the type of each field and a
// field may be a structure again. Widen travels down the whole walk and clears the 16-bit flag
// just before the scalar is chosen. The last functions work on finished IR types: they take them
// apart, rebuild them with another precision, or make constants that fit them.
static void classifyBasicType(const CodeGenHelper &Builder, unsigned Ty, bool &IsInt,
                              bool &IsUint) {
  IsInt = BasicType::isSamplerOrTexture(Ty) || BasicType::isImage(Ty);
  IsUint = Ty == BasicType::AtomicCounter;
  // Outside this mode Int, UInt and Bool get neither mark, so getScalarType takes the
  // floating-point branch for them: an int of high precision is then stored as mFloat32Ty.
  if (Builder.mBuiltinDeclMode) {
    IsInt |= Ty == BasicType::Int || Ty == BasicType::Bool;
    IsUint |= Ty == BasicType::UInt;
  }
}

static uint32_t makeFlags(const CodeGenHelper &Builder, unsigned Ty, unsigned Precision,
                          unsigned Qualifier) {
  bool IsInt, IsUint;
  classifyBasicType(Builder, Ty, IsInt, IsUint);
  // Bool is not in this test, so a bool of medium precision can still be narrow where int and uint
  // are kept at 32 bits.
  const bool IsWideInteger =
      Builder.mHasWideIntegers && (Ty == BasicType::Int || Ty == BasicType::UInt);
  // Whatever isn't EvpqHigh counts as narrow, also a type without a precision. A medium float is
  // narrow as a local variable, but not as a EvqUniformMember.
  bool IsNarrow = Precision != EvpqHigh && !IsWideInteger && Qualifier != EvqUniform &&
                  Qualifier != EvqUniformMember && Qualifier != EvqUniformBuffer;
  uint32_t Flags = 0;
  // The width of a sampler follows its handle type even where the qualifier or a high precision
  // rules out narrow data.
  if (IsNarrow ||
      (BasicType::isSamplerOrTexture(Ty) && Builder.mSamplerHandleTy == Builder.mInt16Ty))
    Flags |= TypeFlag::Bits16;
  if (IsInt)
    Flags |= TypeFlag::Integer;
  if (IsUint)
    Flags |= TypeFlag::Unsigned;
  if (Ty == BasicType::Bool)
    Flags |= TypeFlag::Boolean;
  return Flags;
}

// Both kinds of type go through makeFlags, so a node and a symbol with equal basic type, precision
// and qualifier get equal flags. Flags is overwritten, not merged.
unsigned getTypeFlagsForNode(const CodeGenHelper &Builder, const GlslType &Ty, uint32_t &Flags) {
  Flags = makeFlags(Builder, Ty.basicType, Ty.precision, Ty.qualifier);
  return Ty.qualifier;
}

void getTypeFlagsForSymbolType(const CodeGenHelper &Builder, const SymbolType &Ty,
                               uint32_t &Flags) {
  Flags = makeFlags(Builder, Ty.basicType, Ty.precision, Ty.qualifier);
}

//===----------------------------------------------------------------------===//
// From flags
//===----------------------------------------------------------------------===//

Type *getScalarType(const CodeGenHelper &Builder, uint32_t Flags) {
  // Unsigned alone is enough, as an atomic counter has no Integer flag. IR integers carry no sign,
  // so both flags lead to the same type.
  bool IsInteger = Flags & (TypeFlag::Integer | TypeFlag::Unsigned);
  WidthCode Width = getWidthCode(Flags);
  assert((IsInteger || Width == E_WIDTH_SINGLE || Width == E_WIDTH_HALF) && "isInt");
  switch (Width) {
  case E_WIDTH_SINGLE:
    return IsInteger ? Builder.mInt32Ty : Builder.mFloat32Ty;
  case E_WIDTH_HALF:
    return IsInteger ? Builder.mInt16Ty : Builder.mFloat16Ty;
  // Values of 8 bits have no IR type of their own here and share the 16-bit integer.
  case E_WIDTH_QUARTER:
    return Builder.mInt16Ty;
  case E_WIDTH_DOUBLE:
    return Builder.mInt64Ty;
  }
  llvm_unreachable("a width that no data has");
}

// For integers Is64Bit wins over Is16Bit. For floats it is ignored, so a caller that asks for a
// 64-bit float gets 32 bits.
Type *getBasicScalarType(const CodeGenHelper &Builder, bool Is16Bit, bool IsInteger, bool Is64Bit) {
  if (IsInteger)
    return Is64Bit ? Builder.mInt64Ty : Is16Bit ? Builder.mInt16Ty : Builder.mInt32Ty;
  return Is16Bit ? Builder.mFloat16Ty : Builder.mFloat32Ty;
}

// Widen makes data of medium precision 32 bits wide.
static Type *getMatrixType(const CodeGenHelper &Builder, uint32_t Flags, unsigned Columns,
                           unsigned Rows) {
  // A matrix of 4 columns and 3 rows becomes [4 x <3 x float>]: Rows is the length of the vector,
  // Columns that of the array.
  return ArrayType::get(FixedVectorType::get(getScalarType(Builder, Flags), Rows), Columns);
}

static Type *getMatrixTypeForSymbolType(const CodeGenHelper &Builder, const SymbolType &Ty,
                                        bool Widen) {
  uint32_t Flags;
  getTypeFlagsForSymbolType(Builder, Ty, Flags);
  // Clearing Bits16 changes the width alone; the integer flags stay, so the kind of scalar is the
  // same with and without Widen.
  return getMatrixType(Builder, Widen ? Flags & ~TypeFlag::Bits16 : Flags, Ty.getNumCols(),
                       Ty.getNumRows());
}

static Type *getMatrixTypeForGlslType(const CodeGenHelper &Builder, const GlslType &Ty,
                                      bool Widen) {
  uint32_t Flags;
  getTypeFlagsForNode(Builder, Ty, Flags);
  return getMatrixType(Builder, Widen ? Flags & ~TypeFlag::Bits16 : Flags, Ty.nominalSize,
                       Ty.matrixRows);
}

//===----------------------------------------------------------------------===//
// Whole types
//===----------------------------------------------------------------------===//

/// The first dimension is the outermost.
static Type *addDimensions(Type *Ty, const PoolUIntVector *Dimensions) {
  // The innermost array must be built first, hence the reversed order: {2, 3} over float gives [3
  // x float], then [2 x [3 x float]]. Null dimensions leave the type as it is.
  if (Dimensions)
    for (uint32_t Length : reverse(*Dimensions))
      Ty = ArrayType::get(Ty, Length);
  return Ty;
}

// Ty.arrayDimensions is not read here. A caller that wants the array passes the dimensions itself,
// and null gives the type of one element.
Type *getLLVMTypeForSymbolType(const CodeGenHelper &Builder, const PoolUIntVector *Dimensions,
                               const SymbolType &Ty, bool Widen) {
  Type *Result;
  // Fields are tested first because a structure has no scalar of its own: the precision and
  // qualifier of each field decide its width.
  if (Ty.fields) {
    Result = getStructTypeForFields(Builder, *Ty.fields, Widen);
  } else if (Ty.isMatrix()) {
    Result = getMatrixTypeForSymbolType(Builder, Ty, Widen);
  } else {
    uint32_t Flags;
    getTypeFlagsForSymbolType(Builder, Ty, Flags);
    Result = getScalarType(Builder, Widen ? Flags & ~TypeFlag::Bits16 : Flags);
    if (Ty.isVector())
      Result = FixedVectorType::get(Result, Ty.getVectorSize());
  }
  return addDimensions(Result, Dimensions);
}

static Type *getLLVMTypeForGlslTypeWithDims(const CodeGenHelper &Builder,
                                            const PoolUIntVector *Dimensions, const GlslType &Ty,
                                            bool Widen) {
  Type *Result;
  if (Ty.structure) {
    Result = getStructTypeForFields(Builder, *Ty.structure, Widen);
  } else if (Ty.isMatrix()) {
    Result = getMatrixTypeForGlslType(Builder, Ty, Widen);
  } else {
    uint32_t Flags;
    getTypeFlagsForNode(Builder, Ty, Flags);
    Result = getScalarType(Builder, Widen ? Flags & ~TypeFlag::Bits16 : Flags);
    if (Ty.isVector())
      Result = FixedVectorType::get(Result, Ty.nominalSize);
  }
  return addDimensions(Result, Dimensions);
}

Type *getLLVMTypeForGlslType(const CodeGenHelper &Builder, const GlslType &Ty, bool Widen) {
  // An array can have a list of dimensions or only arraySize. The list goes through addDimensions;
  // with arraySize 5 alone, a vec4 becomes [5 x <4 x float>] in the last line.
  if (!Ty.isArray() || Ty.arrayDimensions)
    return getLLVMTypeForGlslTypeWithDims(Builder, Ty.isArray() ? Ty.arrayDimensions : nullptr, Ty,
                                          Widen);
  return ArrayType::get(getLLVMTypeForGlslTypeWithDims(Builder, nullptr, Ty, Widen), Ty.arraySize);
}

StructType *getStructTypeForFields(const CodeGenHelper &Builder, const TypeList &Fields,
                                   bool Widen) {
  // Structures in structures can have thousands of members. Blocks still change theirs, and have a
  // depth of 1.
  constexpr uint32_t DeepStructure = 3;
  StructType *Unknown = nullptr;
  // Shallow structures get the local null slot, so the lookup misses and the result isn't kept.
  // The key is the address of the field list, not its contents: a list that changed after its
  // first use would still get the old type. Widen belongs to the key because it changes the
  // members.
  StructType *&Ty =
      Fields.Depth >= DeepStructure ? Builder.mStructTypes[{&Fields, Widen}] : Unknown;
  if (Ty)
    return Ty;
  SmallVector<Type *, 8> Members;
  for (const TypeListEntry &Field : Fields)
    Members.push_back(getLLVMTypeForGlslType(Builder, *Field.type, Widen));
  // Literal structures are unique by their members, so a shallow one built twice is still the same
  // type.
  return Ty = StructType::get(Builder.getContext(), Members);
}

//===----------------------------------------------------------------------===//
// Parts and variants of IR types
//===----------------------------------------------------------------------===//

Type *getInnermostElementType(Type *Ty, unsigned Index) {
  // Index picks a member at the first level only and is 0 below it. For {float, [4 x <3 x i32>]}
  // and Index 1 the walk goes through array and vector to i32.
  for (;; Index = 0) {
    if (auto *Struct = dyn_cast<StructType>(Ty))
      Ty = Struct->getElementType(Index);
    else if (auto *Array = dyn_cast<ArrayType>(Ty))
      Ty = Array->getElementType();
    else if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
      Ty = Vector->getElementType();
    else
      return Ty;
  }
}

Type *getTypeWithPrecision(const CodeGenHelper &Builder, Type *Ty, unsigned Precision) {
  assert(!Ty->isPointerTy() && "a pointer has no precision");
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
    return FixedVectorType::get(getTypeWithPrecision(Builder, Vector->getElementType(), Precision),
                                Vector->getNumElements());
  if (auto *Array = dyn_cast<ArrayType>(Ty))
    return ArrayType::get(getTypeWithPrecision(Builder, Array->getElementType(), Precision),
                          Array->getNumElements());
  if (auto *Struct = dyn_cast<StructType>(Ty)) {
    SmallVector<Type *, 8> Members;
    for (Type *Member : Struct->elements())
      Members.push_back(getTypeWithPrecision(Builder, Member, Precision));
    return StructType::get(Builder.getContext(), Members);
  }
  // The old width of the scalar plays no part: an integer of 64 bits or of 1 bit also ends with 16
  // or 32 bits.
  return getBasicScalarType(Builder, Precision != EvpqHigh, Ty->isIntegerTy());
}

Type *getMatrixColumnType(Type *MatrixTy) {
  assert(MatrixTy->isArrayTy() && "a matrix is an array of its columns");
  return MatrixTy->getArrayElementType();
}

Type *getMatrixVectorType(Type *MatrixTy, bool Row) {
  Type *Column = getMatrixColumnType(MatrixTy);
  // A row has one element from each column, so its length is the array's. For [4 x <3 x float>] a
  // row is <4 x float> and a column <3 x float>.
  return Row ? FixedVectorType::get(Column->getScalarType(), MatrixTy->getArrayNumElements())
             : Column;
}

Constant *getScalarConstant(const CodeGenHelper &Builder, bool IsInteger, uint32_t V,
                            unsigned Precision) {
  bool IsHigh = Precision == EvpqHigh;
  // Medium precision keeps the low 16 bits: 0x12345 becomes 0x2345, and 0xFFFFFFFF becomes 0xFFFF,
  // which is still -1.
  if (IsInteger)
    return IsHigh ? ConstantInt::get(Builder.mInt32Ty, V)
                  : ConstantInt::get(Builder.mInt16Ty, V & 0xFFFF);
  float Number = BitsToFloat(V);
  if (IsHigh)
    return ConstantFP::get(Builder.getContext(), APFloat(Number));
  // Without the clamp a number beyond the range of a half would turn into infinity. An infinite
  // input also becomes the bound. NaN goes around the clamp, as it has no order to compare by.
  return ConstantFP::get(
      Builder.mFloat16Ty,
      std::isnan(Number) ? Number : std::clamp(Number, -zgpu::LargestHalf, zgpu::LargestHalf));
}

} // namespace zcc
