//===- Operand.cpp - What front ends hold in their hands --------------------===//

#include "Frontend/Builder/Operand.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Value.h"

using namespace llvm;

namespace zcc {

/// Components of the value that a record stands for: those that it has, or those in memory.
static int countComponents(const LLVMOperand &Record) {
  // With more than one value, or without an address, mSize is the answer. Otherwise the type in
  // memory is asked.
  if (Record.mSize > 1 || !Record.mAddrPointer)
    return Record.mSize;
  Type *Ty = Record.mAddrPointer->getType();
  if (Ty->isPointerTy())
    Ty = Ty->getPointerElementType();
  // Strips all array levels, so an array of three vectors of two counts 2, not 6. A scalar at the
  // bottom counts 1.
  while (auto *Array = dyn_cast<ArrayType>(Ty))
    Ty = Array->getElementType();
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  return Vector ? Vector->getNumElements() : 1;
}

/// Does the record hold one matrix, not an array of them?
static bool holdsMatrix(const LLVMOperand &Record) {
  if (!Record.mColSize)
    return false;
  Type *Ty = Record.mAddrPointer ? Record.mAddrPointer->getType() : nullptr;
  if (Ty && Ty->isPointerTy())
    Ty = Ty->getPointerElementType();
  // Four columns of vectors are one matrix, but an array of such matrices isn't, as its elements
  // are arrays themselves. Without an address the column count is enough.
  return !Ty || (Ty->isArrayTy() && Ty->getArrayElementType()->isVectorTy());
}

static void selectFirst(uint32_t (&Swizzle)[4], int Count) {
  // Without components the selectors keep what they held before.
  if (Count < 1)
    return;
  for (int I = 0; I < 4; ++I)
    Swizzle[I] = I < Count ? I : NoComponent;
}

Operand::Operand(const LLVMOperand &Record, int Width, bool IsInt, bool IsUint, Symbol *Sym)
    : mSymbol(Sym), mLLVMOperand(Record) {
  setWidth(Width);
  set(OperandFlag::Int, IsInt);
  set(OperandFlag::Uint, IsUint);
  set(OperandFlag::Matrix, holdsMatrix(Record));
  // Counted from the record, so a scalar selects component 0 alone.
  selectFirst(mSwizzle, countComponents(Record));
}

Operand::Operand(const LLVMOperand &Record, uint32_t TypeFlags, Symbol *Sym)
    : Operand(Record,
              // Data of 8 bits also has the 16-bit flag when it is of medium precision.
              TypeFlags & TypeFlag::Bits8 ? E_WIDTH_QUARTER : getWidthCode(TypeFlags),
              TypeFlags & TypeFlag::Integer, TypeFlags & TypeFlag::Unsigned, Sym) {
  set(OperandFlag::Bool, TypeFlags & TypeFlag::Boolean);
}

Operand::Operand(const Operand &Other)
    : mSymbol(Other.mSymbol), mLLVMOperand(Other.mLLVMOperand), mSampler(Other.mSampler) {
  std::copy(std::begin(Other.mSwizzle), std::end(Other.mSwizzle), mSwizzle);
  // The copy shares symbol, record and sampler, but these two flags belong to the original and
  // must not pass to it.
  mFlags = Other.mFlags & ~uint32_t(OperandFlag::DynamicComponent | OperandFlag::AdaptableWidth);
}

uint32_t Operand::getTypeFlags() const {
  uint32_t Flags = 0;
  // Turns the width back into the flags that the constructor takes. Single width has no flag: a
  // 32-bit unsigned integer gives just Integer and Unsigned.
  switch (getWidth()) {
  case E_WIDTH_QUARTER:
    Flags = TypeFlag::Bits8;
    break;
  case E_WIDTH_HALF:
    Flags = TypeFlag::Bits16;
    break;
  case E_WIDTH_SINGLE:
    break;
  case E_WIDTH_DOUBLE:
    Flags = TypeFlag::Bits64;
    break;
  }
  if (isInt())
    Flags |= TypeFlag::Integer;
  if (isUint())
    Flags |= TypeFlag::Unsigned;
  if (isBool())
    Flags |= TypeFlag::Boolean;
  return Flags;
}

void Operand::setSwizzle(const uint32_t (&Selectors)[4]) {
  std::copy(std::begin(Selectors), std::end(Selectors), mSwizzle);
}

int Operand::getSize() const {
  // A matrix answers with the record's mSize, since counting components would look at one column.
  // Both are capped at 4, the length of a swizzle.
  return std::min(isMatrix() ? mLLVMOperand.mSize : getComponentCount(), 4);
}

int Operand::getComponentCount() const { return countComponents(mLLVMOperand); }

bool isIdentitySwizzle(const uint32_t (&Swizzle)[4]) {
  // Stops at the first NoComponent, so 0, 1, NoComponent passes while 1, 0 fails; selectors behind
  // the stop aren't examined.
  for (unsigned I = 0; I < 4 && Swizzle[I] != NoComponent; ++I)
    if (Swizzle[I] != I)
      return false;
  return true;
}

} // namespace zcc
