//===- Conversions.cpp - Numbers of other kinds -------------------------------===//
//
// int(x), float(x) and their like, and the functions that take the bits of one kind of
// number for another. Without native integers GLSL's int is a float with a whole value,
// so that some conversions only change the operand's flags.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

Operand *CodeGenHelper::generateConversionWithPrecision(Operand *O, unsigned Operator,
                                                        bool Relaxed) {
  bool FromBool = Operator == EOpConvBoolToFloat || Operator == EOpConvBoolToInt;
  return generateConversion(O, Operator, FromBool && Relaxed ? E_WIDTH_HALF : O->getWidth());
}

Operand *CodeGenHelper::generateConversion(Operand *O, unsigned Operator, int Width,
                                           unsigned RoundingMode) {
  switch (Operator) {
  case EOpConvIntToFloat:
  case EOpConvUintToFloat:
    return mBuiltinDeclMode ? castNumbers(O, Operator, Width, RoundingMode)
                            : relabel(O, Width, false, false);
  case EOpConvFloatToInt:
  case EOpConvFloatToUint:
    return mBuiltinDeclMode ? castNumbers(O, Operator, Width, RoundingMode)
                            : generateOneOpndIntrinsic(O, EOpTrunc);
  case EOpConvIntToUint:
    return relabel(O, Width, false, mBuiltinDeclMode);
  case EOpConvUintToInt:
    return relabel(O, Width, mBuiltinDeclMode, false);
  default:
    return selectForBool(O, Operator == EOpConvBoolToInt && mBuiltinDeclMode, Width);
  }
}

/// The same components with other flags.
Operand *CodeGenHelper::relabel(Operand *O, int Width, bool IsInt, bool IsUint) {
  LLVMOperand Record = getOperandValue(O);
  if (O->getWidth() == E_WIDTH_QUARTER)
    mask8BitValues(O, Record, false);
  Operand *Result = createOperandWithWidth(Record, Width, IsInt, IsUint);
  Result->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  return Result;
}

Operand *CodeGenHelper::castNumbers(Operand *O, unsigned Operator, int Width,
                                    unsigned RoundingMode) {
  bool ToFloat = Operator == EOpConvIntToFloat || Operator == EOpConvUintToFloat;
  bool IsUnsigned = Operator == EOpConvUintToFloat || Operator == EOpConvFloatToUint;
  Instruction::CastOps Op = ToFloat ? (IsUnsigned ? Instruction::UIToFP : Instruction::SIToFP)
                                    : (IsUnsigned ? Instruction::FPToUI : Instruction::FPToSI);
  Type *Ty = ToFloat ? getBasicScalarType(Width != E_WIDTH_SINGLE, false)
                     : IntegerType::get(getContext(), getIntegerBitWidth(Width));
  const LLVMOperand Source = getOperandValue(O);

  auto Convert = [&](Value *V) {
    // The sign of the operator counts, not that of the operand.
    if (O->getWidth() == E_WIDTH_QUARTER && V->getType() != mInt8Ty)
      V = normalize8BitValue(V, IsUnsigned);
    V = createCast(Op, V, Ty, RoundingMode);
    return Width == E_WIDTH_QUARTER ? normalize8BitValue(V, IsUnsigned) : V;
  };
  LLVMOperand Result;
  if (O->has(OperandFlag::VectorForm)) {
    Value *Vector = Source.mMap ? Source.mMap : Source.mValues[0];
    unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
    Value *New = UndefValue::get(FixedVectorType::get(Ty, Count));
    for (unsigned I = 0; I < Count; ++I)
      New = insertElementAt(New, Convert(createExtractElement(Vector, I)), I);
    Result = LLVMOperand(New);
    Result.mMap = New;
  } else {
    for (int I = 0; I < Source.mSize; ++I)
      Result.set(I, Convert(Source.mValues[I]));
  }
  Operand *New =
      createOperandWithWidth(Result, Width, !ToFloat && !IsUnsigned, !ToFloat && IsUnsigned);
  New->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  return New;
}

/// 1 where the component isn't 0, else 0.
Operand *CodeGenHelper::selectForBool(Operand *O, bool ToInteger, int Width) {
  Type *Ty = ToInteger ? IntegerType::get(getContext(), getIntegerBitWidth(Width))
                       : getBasicScalarType(Width != E_WIDTH_SINGLE, false);
  Constant *One = ToInteger ? ConstantInt::get(Ty, 1) : ConstantFP::get(Ty, 1.0);
  LLVMOperand Source = getOperandValue(O), Result;
  if (O->getWidth() == E_WIDTH_QUARTER)
    mask8BitValues(O, Source, false);
  for (int I = 0; I < Source.mSize; ++I)
    Result.set(I, createSelect(convertToBool(Source.mValues[I]), One, Constant::getNullValue(Ty)));
  return createOperandWithWidth(Result, Width, ToInteger, false);
}

//===----------------------------------------------------------------------===//
// Bits
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::generateBitcastOperation(Operand *O, unsigned Operator) {
  return generateBitConversion(O, Operator, E_WIDTH_SINGLE);
}

namespace {
struct BitConversion {
  bool FromFloat, ToFloat;
  Instruction::CastOps Widening;
  bool IsInt, IsUint; // of the result
};
} // namespace

Operand *CodeGenHelper::generateBitConversion(Operand *O, unsigned Operator, int Width, int Count) {
  static constexpr BitConversion Conversions[] = {
      {true, true, Instruction::FPExt, false, false},
      {false, false, Instruction::ZExt, false, false}, // the other signedness
      {true, false, Instruction::FPExt, true, false},
      {true, false, Instruction::FPExt, true, true},
      {false, true, Instruction::SExt, false, false},
      {false, true, Instruction::ZExt, false, false}};
  assert(Operator >= EOpFloatBitsToFloatBits && Operator <= EOpUintBitsToFloat &&
         "a function that looks at bits");
  BitConversion C = Conversions[Operator - EOpFloatBitsToFloatBits];
  if (Operator == EOpIntBitsToFromUIntBits) {
    C.IsInt = !O->isInt();
    C.IsUint = O->isInt();
  }

  LLVMOperand Source = getOperandValue(O);
  if (O->has(OperandFlag::VectorForm))
    Source = scatterVector(Source.mMap ? Source.mMap : Source.mValues[0]);
  if (Count < 0)
    Count = Source.mSize;
  int From = O->getWidth();
  auto GetBits = [&](int W) { return W == E_WIDTH_QUARTER ? 8u : getIntegerBitWidth(W); };

  LLVMOperand Result;
  if (Count == Source.mSize) {
    bool Widens = From < Width;
    int ResultWidth = Widens || Operator == EOpIntBitsToFromUIntBits ? Width : From;
    Type *Ty = C.ToFloat ? getBasicScalarType(ResultWidth < E_WIDTH_SINGLE, false)
                         : IntegerType::get(getContext(), getIntegerBitWidth(ResultWidth));
    for (int I = 0; I < Count; ++I) {
      Value *V = Source.mValues[I];
      if (V->getType()->getScalarSizeInBits() < Ty->getScalarSizeInBits())
        V = createCast(C.Widening, V,
                       C.FromFloat ? getBasicScalarType(false, false)
                                   : IntegerType::get(getContext(), Ty->getScalarSizeInBits()));
      Result.set(I, createCast(Instruction::BitCast, V, Ty));
    }
    Width = ResultWidth;
  } else {
    Type *Whole = IntegerType::get(getContext(), getIntegerBitWidth(Width));
    Type *Part = IntegerType::get(getContext(), getIntegerBitWidth(From));
    Type *FloatTy = C.ToFloat ? getBasicScalarType(Width < E_WIDTH_SINGLE, false) : nullptr;
    auto Finish = [&](Value *V) {
      return FloatTy ? createCast(Instruction::BitCast, V, FloatTy) : V;
    };
    auto GetInteger = [&](int I) {
      Value *V = Source.mValues[I];
      if (V->getType()->isFloatingPointTy())
        V = createCast(Instruction::BitCast, V, Part);
      return From == E_WIDTH_QUARTER ? normalize8BitValue(V, true) : V;
    };
    if (Source.mSize > Count) {
      // Several make one, the first in the lowest bits.
      unsigned Ratio = Source.mSize / Count;
      for (int I = 0; I < Count; ++I) {
        Value *Sum = nullptr;
        for (unsigned K = 0; K < Ratio; ++K) {
          Value *Piece = createCast(Instruction::ZExt, GetInteger(I * Ratio + K), Whole);
          if (K)
            Piece =
                createBinaryOp(Instruction::Shl, Piece, ConstantInt::get(Whole, K * GetBits(From)));
          Sum = Sum ? createBinaryOp(Instruction::Or, Sum, Piece) : Piece;
        }
        Result.set(I, Finish(Sum));
      }
    } else {
      unsigned Ratio = Count / Source.mSize;
      for (int I = 0; I < Source.mSize; ++I) {
        Value *Rest = GetInteger(I);
        for (unsigned K = 0; K < Ratio; ++K) {
          if (K)
            Rest = createBinaryOp(Instruction::LShr, Rest,
                                  ConstantInt::get(Rest->getType(), GetBits(Width)));
          Value *Piece = createCast(Instruction::Trunc, Rest, Whole);
          if (Width == E_WIDTH_QUARTER)
            Piece = normalize8BitValue(Piece, true);
          Piece = Finish(Piece);
          bool Flushes =
              FloatTy && mShaderFlags & (Width < E_WIDTH_SINGLE ? ShaderFlag::FlushHalfDenormals
                                                                : ShaderFlag::FlushSingleDenormals);
          if (Flushes)
            Piece = callIntrinsic(zgpu::Intrinsic::zgpu_flush_denorm, FloatTy, Piece);
          Result.set(I * Ratio + K, Piece);
        }
      }
    }
  }
  if (O->has(OperandFlag::VectorForm)) {
    Value *Vector = gatherVector(Result, Result.mSize);
    Result = LLVMOperand(Vector);
    Result.mMap = Vector;
  }
  Operand *New = createOperandWithWidth(Result, Width, C.IsInt, C.IsUint);
  New->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  return New;
}

/// The value that is left when it goes through a half.
Operand *CodeGenHelper::generateQuantizeToF16(Operand *O) {
  if (O->is16Bit()) {
    Operand *Result = convertOperandWidth(O, E_WIDTH_SINGLE);
    clearUnsafeAlgebra(Result);
    return Result;
  }
  // By their bits, since optimisers take it that floats are neither infinite nor NaN.
  constexpr uint32_t LargestHalf = 0x477FE000, Infinity = 0x7F800000;
  return mapTerms(O, [&](Term X) {
    Term Half = X.toFloat(mFloat16Ty);
    if (auto *I = dyn_cast<Instruction>(static_cast<Value *>(Half)))
      clearFloatFlags(*I);
    Term Quantized = Half.call(zgpu::Intrinsic::zgpu_flush_denorm).toFloat(mFloat32Ty).asBits();
    Term Bits = X.asBits(), Size = Bits & 0x7FFFFFFF, Infinite = (Bits - Size) | Infinity;
    Term Result = Size.compare(CmpInst::ICMP_UGT, LargestHalf).select(Infinite, Quantized);
    return Size.compare(CmpInst::ICMP_UGT, Infinity).select(Bits, Result).asFloat();
  });
}

} // namespace zcc
