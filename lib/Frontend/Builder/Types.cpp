//===- Types.cpp - IR types of shader variables -----------------------------===//
//
// Data of medium and low precision has 16 bits, but in uniforms and in the members of
// uniform blocks, where the driver puts 32. A matrix is an array of its columns.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CodeGenHelper.h"

using namespace llvm;

namespace zcc {

void CodeGenHelper::classifyBasicType(unsigned Ty, bool &IsInt, bool &IsUint) const {
  bool IsImage = Ty >= BasicType::FirstImage && Ty <= BasicType::LastImage;
  bool IsTexture = Ty >= BasicType::FirstSampler && Ty <= BasicType::LastTexture;
  IsInt = IsTexture || IsImage;
  IsUint = Ty == BasicType::AtomicCounter;
  if (mBuiltinDeclMode) {
    IsInt |= Ty == BasicType::Int || Ty == BasicType::Bool;
    IsUint |= Ty == BasicType::UInt;
  }
}

uint32_t CodeGenHelper::makeFlags(unsigned Ty, unsigned Precision, unsigned Qualifier) const {
  bool IsInt, IsUint;
  classifyBasicType(Ty, IsInt, IsUint);
  bool IsTexture = Ty >= BasicType::FirstSampler && Ty <= BasicType::LastTexture;
  bool IsNarrow = Precision != EvpqHigh && Qualifier != EvqUniform &&
                  Qualifier != EvqUniformMember && Qualifier != EvqUniformBuffer;
  uint32_t Flags = 0;
  if (IsNarrow || (IsTexture && mSamplerHandleTy == mInt16Ty))
    Flags |= TypeFlag::Bits16;
  if (IsInt)
    Flags |= TypeFlag::Integer;
  if (IsUint)
    Flags |= TypeFlag::Unsigned;
  if (Ty == BasicType::Bool)
    Flags |= TypeFlag::Boolean;
  return Flags;
}

unsigned CodeGenHelper::getTypeFlagsForNode(const GlslType &Ty, uint32_t &Flags) const {
  Flags = makeFlags(Ty.basicType, Ty.precision, Ty.qualifier);
  return Ty.qualifier;
}

void CodeGenHelper::getTypeFlagsForSymbolType(const SymbolType &Ty, uint32_t &Flags) const {
  Flags = makeFlags(Ty.basicType, Ty.precision, Ty.qualifier);
}

//===----------------------------------------------------------------------===//
// From flags
//===----------------------------------------------------------------------===//

Type *CodeGenHelper::getScalarType(uint32_t Flags) const {
  bool IsInteger = Flags & (TypeFlag::Integer | TypeFlag::Unsigned);
  WidthCode Width = getWidthCode(Flags);
  assert((IsInteger || Width == E_WIDTH_SINGLE || Width == E_WIDTH_HALF) && "isInt");
  switch (Width) {
  case E_WIDTH_SINGLE:
    return IsInteger ? mInt32Ty : mFloat32Ty;
  case E_WIDTH_HALF:
    return IsInteger ? mInt16Ty : mFloat16Ty;
  case E_WIDTH_QUARTER:
    return mInt16Ty;
  case E_WIDTH_DOUBLE:
    return mInt64Ty;
  }
  llvm_unreachable("a width that no data has");
}

Type *CodeGenHelper::getBasicScalarType(bool Is16Bit, bool IsInteger, bool Is64Bit) const {
  if (IsInteger)
    return Is64Bit ? mInt64Ty : Is16Bit ? mInt16Ty : mInt32Ty;
  return Is16Bit ? mFloat16Ty : mFloat32Ty;
}

Type *CodeGenHelper::getMatrixType(uint32_t Flags, unsigned Columns, unsigned Rows) const {
  return ArrayType::get(FixedVectorType::get(getScalarType(Flags), Rows), Columns);
}

Type *CodeGenHelper::getMatrixTypeForSymbolType(const SymbolType &Ty, bool Widen) const {
  uint32_t Flags;
  getTypeFlagsForSymbolType(Ty, Flags);
  return getMatrixType(Widen ? Flags & ~TypeFlag::Bits16 : Flags, Ty.getNumCols(), Ty.getNumRows());
}

Type *CodeGenHelper::getMatrixTypeForGlslType(const GlslType &Ty, bool Widen) const {
  uint32_t Flags;
  getTypeFlagsForNode(Ty, Flags);
  return getMatrixType(Widen ? Flags & ~TypeFlag::Bits16 : Flags, Ty.nominalSize, Ty.matrixRows);
}

//===----------------------------------------------------------------------===//
// Whole types
//===----------------------------------------------------------------------===//

/// The first dimension is the outermost.
static Type *addDimensions(Type *Ty, const PoolUIntVector *Dimensions) {
  if (Dimensions)
    for (uint32_t Length : reverse(*Dimensions))
      Ty = ArrayType::get(Ty, Length);
  return Ty;
}

Type *CodeGenHelper::getLLVMTypeForSymbolType(const PoolUIntVector *Dimensions,
                                              const SymbolType &Ty, bool Widen) const {
  Type *Result;
  if (Ty.fields) {
    Result = getStructTypeForFields(*Ty.fields, Widen);
  } else if (Ty.isMatrix()) {
    Result = getMatrixTypeForSymbolType(Ty, Widen);
  } else {
    uint32_t Flags;
    getTypeFlagsForSymbolType(Ty, Flags);
    Result = getScalarType(Widen ? Flags & ~TypeFlag::Bits16 : Flags);
    if (Ty.isVector())
      Result = FixedVectorType::get(Result, Ty.getVectorSize());
  }
  return addDimensions(Result, Dimensions);
}

Type *CodeGenHelper::getLLVMTypeForGlslTypeWithDims(const PoolUIntVector *Dimensions,
                                                    const GlslType &Ty, bool Widen) const {
  Type *Result;
  if (Ty.structure) {
    Result = getStructTypeForFields(*Ty.structure, Widen);
  } else if (Ty.isMatrix()) {
    Result = getMatrixTypeForGlslType(Ty, Widen);
  } else {
    uint32_t Flags;
    getTypeFlagsForNode(Ty, Flags);
    Result = getScalarType(Widen ? Flags & ~TypeFlag::Bits16 : Flags);
    if (Ty.isVector())
      Result = FixedVectorType::get(Result, Ty.nominalSize);
  }
  return addDimensions(Result, Dimensions);
}

Type *CodeGenHelper::getLLVMTypeForGlslType(const GlslType &Ty, bool Widen) const {
  if (!Ty.isArray() || Ty.arrayDimensions)
    return getLLVMTypeForGlslTypeWithDims(Ty.isArray() ? Ty.arrayDimensions : nullptr, Ty, Widen);
  return ArrayType::get(getLLVMTypeForGlslTypeWithDims(nullptr, Ty, Widen), Ty.arraySize);
}

StructType *CodeGenHelper::getStructTypeForFields(const TypeList &Fields, bool Widen) const {
  SmallVector<Type *, 8> Members;
  for (const TypeListEntry &Field : Fields)
    Members.push_back(getLLVMTypeForGlslType(*Field.type, Widen));
  return StructType::get(getContext(), Members);
}

//===----------------------------------------------------------------------===//
// Parts and variants of IR types
//===----------------------------------------------------------------------===//

Type *CodeGenHelper::getInnermostElementType(Type *Ty, unsigned Index) const {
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

Type *CodeGenHelper::getTypeWithPrecision(Type *Ty, unsigned Precision) const {
  assert(!Ty->isPointerTy() && "a pointer has no precision");
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
    return FixedVectorType::get(getTypeWithPrecision(Vector->getElementType(), Precision),
                                Vector->getNumElements());
  if (auto *Array = dyn_cast<ArrayType>(Ty))
    return ArrayType::get(getTypeWithPrecision(Array->getElementType(), Precision),
                          Array->getNumElements());
  if (auto *Struct = dyn_cast<StructType>(Ty)) {
    SmallVector<Type *, 8> Members;
    for (Type *Member : Struct->elements())
      Members.push_back(getTypeWithPrecision(Member, Precision));
    return StructType::get(getContext(), Members);
  }
  return getBasicScalarType(Precision != EvpqHigh, Ty->isIntegerTy());
}

Type *CodeGenHelper::getMatrixColumnType(Type *MatrixTy) const {
  assert(MatrixTy->isArrayTy() && "a matrix is an array of its columns");
  return MatrixTy->getArrayElementType();
}

Type *CodeGenHelper::getMatrixVectorType(Type *MatrixTy, bool Row) const {
  Type *Column = getMatrixColumnType(MatrixTy);
  return Row ? FixedVectorType::get(Column->getScalarType(), MatrixTy->getArrayNumElements())
             : Column;
}

Constant *CodeGenHelper::getScalarConstant(bool IsInteger, uint32_t V, unsigned Precision) const {
  bool IsHigh = Precision == EvpqHigh;
  if (IsInteger)
    return IsHigh ? ConstantInt::get(mInt32Ty, V) : ConstantInt::get(mInt16Ty, V & 0xFFFF);
  float Number = BitsToFloat(V);
  if (IsHigh)
    return ConstantFP::get(getContext(), APFloat(Number));
  constexpr float LargestHalf = 65504;
  return ConstantFP::get(
      mFloat16Ty, std::isnan(Number) ? Number : std::clamp(Number, -LargestHalf, LargestHalf));
}

} // namespace zcc
