//===- BitFunctions.cpp - Functions of integers and their bits ----------------===//
//
// Integers of 8 and 16 bits live in registers of 16. Where the GPU has an instruction
// for 32 bits only, they are widened before it.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// Zeros in front of it, or without its upper bits.
static Term resize(Term V, Type *Ty) {
  Value *Resized = V;
  if (unsigned From = V.getType()->getIntegerBitWidth(), To = Ty->getIntegerBitWidth(); From != To)
    Resized = V.getBuilder().createCast(From < To ? Instruction::ZExt : Instruction::Trunc, V, Ty);
  return {V.getBuilder(), Resized};
}

//===----------------------------------------------------------------------===//
// Fields of bits
//===----------------------------------------------------------------------===//

// The GPU takes the count modulo the width, so a field that is as wide as the value is
// chosen by hand.

Operand *generateBitfieldExtract(CodeGenHelper &Builder, Operand *V, Operand *Offset, Operand *Bits,
                                 bool IsUnsigned) {
  if (!Builder.isVulkanShader())
    IsUnsigned = V->isUint();
  bool Is64Bit = V->getWidth() == E_WIDTH_DOUBLE;
  Type *Ty = Is64Bit ? Builder.mInt64Ty : Builder.mInt32Ty;
  Term Start = resize({Builder, Builder.getOperandValue(Offset).mValues[0]}, Ty);
  Term Count = resize({Builder, Builder.getOperandValue(Bits).mValues[0]}, Ty);
  return mapTerms(Builder, V, [&](Term Source) {
    // A field may reach beyond the 16 bits that a number of medium precision has here.
    const bool IsSigned = !V->isUint() && Source.getType()->getIntegerBitWidth() == 16;
    Term Wide = IsSigned ? Source.cast(Instruction::SExt, Ty) : resize(Source, Ty);
    Term Field(Builder,
               Builder.callIntrinsic(IsUnsigned ? Intrinsic::zgpu_ubfe : Intrinsic::zgpu_ibfe, Ty,
                                     {Count, Start, Wide}));
    Term IsAll = Count.compare(CmpInst::ICMP_EQ, Is64Bit ? 64 : 32);
    return resize(IsAll.select(Wide, Field), Source.getType());
  });
}

Operand *generateBitfieldInsert(CodeGenHelper &Builder, Operand *Base, Operand *Insert,
                                Operand *Offset, Operand *Bits) {
  // Only the bits count: in SPIR-V an unsigned number can come from an instruction with signs.
  assert(Base->isInteger() && Insert->isInteger() &&
         "bits are inserted into a value of another type");
  LLVMOperand Inserts = Builder.getOperandValue(Insert);
  bool Is64Bit = Base->getWidth() == E_WIDTH_DOUBLE;
  Type *Ty = Is64Bit ? Builder.mInt64Ty : Builder.mInt32Ty;
  Term Start = resize({Builder, Builder.getOperandValue(Offset).mValues[0]}, Ty);
  Term Count = resize({Builder, Builder.getOperandValue(Bits).mValues[0]}, Ty);
  int Index = 0;
  Operand *Result = mapTerms(Builder, Base, [&](Term Source) {
    assert(Index < Inserts.mSize && "Operand size mismatched");
    Term Wide = resize(Source, Ty), New = resize({Builder, Inserts.mValues[Index++]}, Ty);
    Term Merged(Builder, Builder.callIntrinsic(Intrinsic::zgpu_bfi, Ty, {Count, Start, New, Wide}));
    Term IsAll = Count.compare(CmpInst::ICMP_EQ, Is64Bit ? 64 : 32);
    return resize(IsAll.select(New, Merged), Source.getType());
  });
  assert(Index == Inserts.mSize && "Operand size mismatched");
  return Result;
}

/// The GPU reverses 32 or 64 bits. GLSL wants all of them, also of a number that is held in 16.
Operand *generateBitfieldReverse(CodeGenHelper &Builder, Operand *O, bool Result32Bit) {
  const int Width = O->getWidth();
  const bool IsNarrow = Width < E_WIDTH_SINGLE;
  Operand *Result = mapTerms(Builder, O, [&](Term V) {
    Type *Ty = V.getType();
    if (IsNarrow)
      V = V.cast(O->isUint() ? Instruction::ZExt : Instruction::SExt, Builder.mInt32Ty);
    V = V.call(Intrinsic::zgpu_bfrev);
    return IsNarrow && !Result32Bit ? resize(V.shiftRight(Width == E_WIDTH_QUARTER ? 24 : 16), Ty)
                                    : V;
  });
  Result->setWidth(IsNarrow && Result32Bit ? E_WIDTH_SINGLE : Width);
  return Result;
}

Operand *generateBitCount(CodeGenHelper &Builder, Operand *O) {
  int Width = O->getWidth();
  Operand *Result = mapTerms(Builder, O, [&](Term V) {
    if (Width == E_WIDTH_QUARTER)
      V = V & 255;
    V = V.call(Intrinsic::ctpop);
    return Width == E_WIDTH_DOUBLE ? resize(V, Builder.mInt32Ty) : V;
  });
  Result->setWidth(Width == E_WIDTH_DOUBLE || Width == E_WIDTH_SINGLE ? E_WIDTH_SINGLE
                                                                      : E_WIDTH_HALF);
  Result->set(OperandFlag::Int);
  Result->set(OperandFlag::Uint, false);
  return Result;
}

Operand *generateFindLsbMsb(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  assert(O->getWidth() != E_WIDTH_DOUBLE && "findLSB and findMSB take integers of 32 bits");
  bool IsByte = O->getWidth() == E_WIDTH_QUARTER;
  Operand *Result = mapTerms(Builder, O, [&](Term V) -> Term {
    Type *Ty = V.getType();
    if (IsByte)
      V = {Builder, normalize8BitValue(Builder, V, Operator != EOpFindMSBSigned)};
    // All three give -1 for a value without such a bit.
    if (Operator == EOpFindLSB)
      return V.call(Intrinsic::zgpu_ctz);
    if (Operator == EOpFindMSB)
      return V.compare(CmpInst::ICMP_EQ, 0)
          .select(V.number(-1), (Ty->getIntegerBitWidth() - 1) - V.call(Intrinsic::zgpu_clz));
    if (Ty != Builder.mInt32Ty)
      V = V.cast(Instruction::SExt, Builder.mInt32Ty);
    Term Zeros = V.call(Intrinsic::zgpu_clzs);
    return resize(Zeros.compare(CmpInst::ICMP_EQ, -1).select(Zeros, 31 - Zeros), Ty);
  });
  Result->setWidth(O->getWidth() == E_WIDTH_SINGLE ? E_WIDTH_SINGLE : E_WIDTH_HALF);
  Result->set(OperandFlag::Int);
  Result->set(OperandFlag::Uint, false);
  return Result;
}

//===----------------------------------------------------------------------===//
// Sums and products with all their bits
//===----------------------------------------------------------------------===//

/// Components of V in the form that the variable Out has.
static void assignIntegers(CodeGenHelper &Builder, Operand *Out, LLVMOperand V) {
  Type *Ty = Out->getWidth() == E_WIDTH_DOUBLE   ? Builder.mInt64Ty
             : Out->getWidth() == E_WIDTH_SINGLE ? Builder.mInt32Ty
                                                 : Builder.mInt16Ty;
  for (int I = 0; I < V.mSize; ++I)
    V.mValues[I] = resize({Builder, V.mValues[I]}, Ty);
  generateAssignment(
      Builder, Out,
      Builder.createOperandWithWidth(V, Out->getWidth(), Out->isInt(), Out->isUint()));
}

Operand *generateAddCarrySubBorrow(CodeGenHelper &Builder, Operand *X, Operand *Y,
                                   Operand *CarryOut, unsigned Operator, uint32_t StructTypeId,
                                   bool Widen) {
  LLVMOperand Xs, Ys, Sums, Carries;
  int Width = getBinaryOperandValues(Builder, X, Y, Xs, Ys);
  bool IsAdd = Operator == EOpUaddCarry;
  for (int I = 0; I < Xs.mSize; ++I) {
    Term A(Builder, Xs.mValues[I]), B(Builder, Ys.mValues[Ys.mSize > 1 ? I : 0]);
    if (Widen && Width != E_WIDTH_DOUBLE) {
      A = resize(A, Builder.mInt32Ty);
      B = resize(B, Builder.mInt32Ty);
    }
    Type *Ty = A.getType();
    if (Width == E_WIDTH_QUARTER) {
      // The sum has more bits than its operands, and keeps the carry. They count without a sign,
      // also when they were made with one.
      A = {Builder, normalize8BitValue(Builder, A, /*IsUnsigned=*/true)};
      B = {Builder, normalize8BitValue(Builder, B, /*IsUnsigned=*/true)};
      Term Sum = IsAdd ? A + B : A - B;
      Sums.set(I, Sum & 255);
      Carries.set(I, Sum.shiftRight(8) & 1);
      continue;
    }
    Value *Pair = Builder.callIntrinsic(
        IsAdd ? Intrinsic::uadd_with_overflow : Intrinsic::usub_with_overflow, Ty, {A, B});
    Sums.set(I, Builder.createExtractValue(Pair, 0));
    Carries.set(I, Builder.createCast(Instruction::ZExt, Builder.createExtractValue(Pair, 1), Ty));
  }
  if (!CarryOut)
    return buildStructResult(Builder, StructTypeId, {Sums, Carries}, Width);
  assignIntegers(Builder, CarryOut, Carries);
  return Builder.createOperandWithWidth(Sums, Widen ? std::max<int>(Width, E_WIDTH_SINGLE) : Width,
                                        false, true);
}

Operand *generateMulExtended(CodeGenHelper &Builder, Operand *X, Operand *Y, Operand *MsbOut,
                             Operand *LsbOut, unsigned Operator, uint32_t StructTypeId) {
  LLVMOperand Xs, Ys, High, Low;
  int Width = getBinaryOperandValues(Builder, X, Y, Xs, Ys);
  bool IsSigned = Operator == EOpImulExtended;
  for (int I = 0; I < Xs.mSize; ++I) {
    Term A(Builder, Xs.mValues[I]), B(Builder, Ys.mValues[Ys.mSize > 1 ? I : 0]);
    if (Width < E_WIDTH_SINGLE) {
      // The product of two short integers fits into 32 bits.
      bool IsByte = Width == E_WIDTH_QUARTER;
      auto Extend = [&](Term V) {
        if (IsByte)
          V = {Builder, normalize8BitValue(Builder, V, !IsSigned)};
        return V.cast(IsSigned ? Instruction::SExt : Instruction::ZExt, Builder.mInt32Ty);
      };
      Term Product = Extend(A) * Extend(B);
      Low.set(I, resize(Product, Builder.mInt16Ty));
      High.set(I, resize(Product.shiftRight(IsByte ? 8 : 16), Builder.mInt16Ty));
      continue;
    }
    if (Width == E_WIDTH_DOUBLE)
      High.set(I, Builder.callIntrinsic(
                      IsSigned ? Intrinsic::zgpu_mulshi64 : Intrinsic::zgpu_mulhi64, {}, {A, B}));
    else
      High.set(I, Builder.callIntrinsic(IsSigned ? Intrinsic::zgpu_mulshi : Intrinsic::zgpu_mulhi,
                                        {}, {A, B}));
    Low.set(I, A * B);
  }
  if (!MsbOut || !LsbOut)
    return buildStructResult(Builder, StructTypeId, {Low, High}, Width);
  assignIntegers(Builder, MsbOut, High);
  assignIntegers(Builder, LsbOut, Low);
  return nullptr;
}

} // namespace zcc
