//===- Conversions.cpp - Numbers of other kinds -------------------------------===//
//
// int(x), float(x) and their like, and the functions that take the bits of one kind of
// number for another. Without native integers GLSL's int is a float with a whole value,
// so that some conversions only change the operand's flags.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Conversions.h"
#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Marks.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

// Converts numbers between kinds and reinterprets their bits. generateConversionWithPrecision
// settles the width and hands over to generateConversion, which picks real casts when
// mBuiltinDeclMode is set and otherwise a relabelling or a truncation; truth values become a
// choice between 1 and 0. generateBitConversion is driven by a table of operators and can also
// join or split components. Operands in vector form hold one vector instead of loose components,
// and the casts, relabellings and bit conversions hand that form on to their result.
// generateQuantizeToF16 works on the bits of each component.
Operand *generateConversionWithPrecision(CodeGenHelper &Builder, Operand *O, unsigned Operator,
                                         bool Relaxed) {
  // A truth value has the width of what was compared, which says nothing about its number.
  const bool FromBool = Operator == EOpConvBoolToFloat || Operator == EOpConvBoolToInt;
  // Relaxed matters for truth values alone; other operands keep their own width.
  const int OwnWidth = Relaxed ? E_WIDTH_HALF : E_WIDTH_SINGLE;
  return generateConversion(Builder, O, Operator, FromBool ? OwnWidth : O->getWidth());
}

/// The same components with other flags.
static Operand *relabel(CodeGenHelper &Builder, Operand *O, int Width, bool IsInt, bool IsUint) {
  LLVMOperand Record = Builder.getOperandValue(O);
  // Done while the operand still says that it has eight bits, because the result may be labelled
  // with another width.
  if (O->getWidth() == E_WIDTH_QUARTER)
    mask8BitValues(Builder, O, Record, false);
  Operand *Result = Builder.createOperandWithWidth(Record, Width, IsInt, IsUint);
  // The new operand holds the same record, so it must also say whether that is one vector or loose
  // components.
  Result->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  return Result;
}

// Handles the four conversions between integers and floats. An operator that isn't one of the two
// to float is taken as a conversion to an integer.
static Operand *castNumbers(CodeGenHelper &Builder, Operand *O, unsigned Operator, int Width,
                            unsigned RoundingMode) {
  bool ToFloat = Operator == EOpConvIntToFloat || Operator == EOpConvUintToFloat;
  bool IsUnsigned = Operator == EOpConvUintToFloat || Operator == EOpConvFloatToUint;
  Instruction::CastOps Op = ToFloat ? (IsUnsigned ? Instruction::UIToFP : Instruction::SIToFP)
                                    : (IsUnsigned ? Instruction::FPToUI : Instruction::FPToSI);
  // A float result is a half for every width but single.
  Type *Ty = ToFloat ? getBasicScalarType(Builder, Width != E_WIDTH_SINGLE, false)
                     : IntegerType::get(Builder.getContext(), getIntegerBitWidth(Width));
  const LLVMOperand Source = Builder.getOperandValue(O);

  // Converts one scalar. Quarter-width components may arrive in a type other than i8 and are
  // normalised first, so that the cast sees the right number; a quarter-width result is normalised
  // again afterwards.
  auto Convert = [&](Value *V) {
    // The sign of the operator counts, not that of the operand.
    if (O->getWidth() == E_WIDTH_QUARTER && V->getType() != Builder.mInt8Ty)
      V = normalize8BitValue(Builder, V, IsUnsigned);
    V = Builder.createCast(Op, V, Ty, RoundingMode);
    return Width == E_WIDTH_QUARTER ? normalize8BitValue(Builder, V, IsUnsigned) : V;
  };
  LLVMOperand Result;
  // The vector is taken apart, converted lane by lane and put together again, since Convert works
  // on scalars. The undefined start value doesn't survive, as each lane is overwritten.
  if (O->has(OperandFlag::VectorForm)) {
    Value *Vector = Source.mMap ? Source.mMap : Source.mValues[0];
    unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
    Value *New = UndefValue::get(FixedVectorType::get(Ty, Count));
    for (unsigned I = 0; I < Count; ++I)
      New = Builder.insertElementAt(New, Convert(Builder.createExtractElement(Vector, I)), I);
    Result = LLVMOperand(New);
    // Readers look at mMap before mValues, as the code above does, so both must name the new
    // vector.
    Result.mMap = New;
  } else {
    for (int I = 0; I < Source.mSize; ++I)
      Result.set(I, Convert(Source.mValues[I]));
  }
  // A float result gets neither flag; an integer one gets exactly one of them, by the operator's
  // signedness.
  Operand *New = Builder.createOperandWithWidth(Result, Width, !ToFloat && !IsUnsigned,
                                                !ToFloat && IsUnsigned);
  New->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  return New;
}

/// 1 where the component isn't 0, else 0.
static Operand *selectForBool(CodeGenHelper &Builder, Operand *O, bool ToInteger, int Width) {
  Type *Ty = ToInteger ? IntegerType::get(Builder.getContext(), getIntegerBitWidth(Width))
                       : getBasicScalarType(Builder, Width != E_WIDTH_SINGLE, false);
  Constant *One = ToInteger ? ConstantInt::get(Ty, 1) : ConstantFP::get(Ty, 1.0);
  LLVMOperand Source = Builder.getOperandValue(O), Result;
  // The test below looks at the whole value, so an eight-bit component that sits in a wider one is
  // masked first.
  if (O->getWidth() == E_WIDTH_QUARTER)
    mask8BitValues(Builder, O, Source, false);
  // Each component is tested by itself: 5, 0 becomes 1, 0.
  for (int I = 0; I < Source.mSize; ++I)
    Result.set(I, Builder.createSelect(Builder.convertToBool(Source.mValues[I]), One,
                                       Constant::getNullValue(Ty)));
  return Builder.createOperandWithWidth(Result, Width, ToInteger, false);
}

// mBuiltinDeclMode decides whether integers are native. RoundingMode reaches castNumbers alone,
// and Width isn't used when a float is truncated in place of a cast.
Operand *generateConversion(CodeGenHelper &Builder, Operand *O, unsigned Operator, int Width,
                            unsigned RoundingMode) {
  switch (Operator) {
  case EOpConvIntToFloat:
  case EOpConvUintToFloat:
    return Builder.mBuiltinDeclMode ? castNumbers(Builder, O, Operator, Width, RoundingMode)
                                    : relabel(Builder, O, Width, false, false);
  // Without native integers the result stays a float and just loses its fraction: 2.7 becomes 2.0
  // and -2.7 becomes -2.0.
  case EOpConvFloatToInt:
  case EOpConvFloatToUint:
    return Builder.mBuiltinDeclMode ? castNumbers(Builder, O, Operator, Width, RoundingMode)
                                    : generateOneOpndIntrinsic(Builder, O, EOpTrunc);
  // Between the signednesses no bits change, only the flags. Without native integers neither flag
  // is set.
  case EOpConvIntToUint:
    return relabel(Builder, O, Width, false, Builder.mBuiltinDeclMode);
  case EOpConvUintToInt:
    return relabel(Builder, O, Width, Builder.mBuiltinDeclMode, false);
  // Whatever has no case above lands here and is treated as a test against 0. EOpConvBoolToInt
  // gives the integer 1 with native integers and 1.0 without.
  default:
    return selectForBool(Builder, O, Operator == EOpConvBoolToInt && Builder.mBuiltinDeclMode,
                         Width);
  }
}

//===----------------------------------------------------------------------===//
// Bits
//===----------------------------------------------------------------------===//

Operand *generateBitcastOperation(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  return generateBitConversion(Builder, O, Operator, E_WIDTH_SINGLE);
}

namespace {
struct BitConversion {
  bool FromFloat, ToFloat;
  // How a component that is too narrow grows before its bits are taken.
  Instruction::CastOps Widening;
  bool IsInt, IsUint; // of the result
};
} // namespace

// With an equal number of components each one is bitcast by itself, after widening if needed. With
// another Count they are joined or split as integers; then the larger number must be a multiple of
// the smaller, and the total of bits should agree, as with two of 16 bits and one of 32.
Operand *generateBitConversion(CodeGenHelper &Builder, Operand *O, unsigned Operator, int Width,
                               int Count) {
  // Indexed by the operator's distance from EOpFloatBitsToFloatBits, so the rows must keep the
  // order of the enumeration.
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
  // This operator serves both directions, so the result's signedness is the opposite of the
  // operand's.
  if (Operator == EOpIntBitsToFromUIntBits) {
    C.IsInt = !O->isInt();
    C.IsUint = O->isInt();
  }

  LLVMOperand Source = Builder.getOperandValue(O);
  // The code below works on loose components; the vector is gathered again at the end.
  if (O->has(OperandFlag::VectorForm))
    Source = Builder.scatterVector(Source.mMap ? Source.mMap : Source.mValues[0]);
  if (Count < 0)
    Count = Source.mSize;
  int From = O->getWidth();
  auto GetBits = [&](int W) { return W == E_WIDTH_QUARTER ? 8u : getIntegerBitWidth(W); };

  LLVMOperand Result;
  if (Count == Source.mSize) {
    bool Widens = From < Width;
    // Apart from the change of signedness, a request for a narrower width is ignored here and the
    // source's width stays.
    int ResultWidth = Widens || Operator == EOpIntBitsToFromUIntBits ? Width : From;
    Type *Ty = C.ToFloat ? getBasicScalarType(Builder, ResultWidth < E_WIDTH_SINGLE, false)
                         : IntegerType::get(Builder.getContext(), getIntegerBitWidth(ResultWidth));
    for (int I = 0; I < Count; ++I) {
      Value *V = Source.mValues[I];
      // The number is widened, not its bits. A half 1.0 (0x3C00) first becomes the single 1.0 and
      // then yields 0x3F800000.
      if (V->getType()->getScalarSizeInBits() < Ty->getScalarSizeInBits())
        V = Builder.createCast(
            C.Widening, V,
            C.FromFloat ? getBasicScalarType(Builder, false, false)
                        : IntegerType::get(Builder.getContext(), Ty->getScalarSizeInBits()));
      Result.set(I, Builder.createCast(Instruction::BitCast, V, Ty));
    }
    Width = ResultWidth;
  } else {
    Type *Whole = IntegerType::get(Builder.getContext(), getIntegerBitWidth(Width));
    Type *Part = IntegerType::get(Builder.getContext(), getIntegerBitWidth(From));
    Type *FloatTy =
        C.ToFloat ? getBasicScalarType(Builder, Width < E_WIDTH_SINGLE, false) : nullptr;
    // Shifts and ors need integers, so floats are made as the last step.
    auto Finish = [&](Value *V) {
      return FloatTy ? Builder.createCast(Instruction::BitCast, V, FloatTy) : V;
    };
    // Eight-bit pieces are normalised as unsigned, so that no bits above the eighth spill into a
    // neighbour.
    auto GetInteger = [&](int I) {
      Value *V = Source.mValues[I];
      if (V->getType()->isFloatingPointTy())
        V = Builder.createCast(Instruction::BitCast, V, Part);
      return From == E_WIDTH_QUARTER ? normalize8BitValue(Builder, V, true) : V;
    };
    if (Source.mSize > Count) {
      // Several make one, the first in the lowest bits.
      unsigned Ratio = Source.mSize / Count;
      // Four components of 16 bits into two of 32 have Ratio 2: result 1 is component 2 with
      // component 3 shifted left by 16.
      for (int I = 0; I < Count; ++I) {
        Value *Sum = nullptr;
        for (unsigned K = 0; K < Ratio; ++K) {
          // Zero extension leaves the upper bits clear for the pieces that are or'ed in later.
          Value *Piece = Builder.createCast(Instruction::ZExt, GetInteger(I * Ratio + K), Whole);
          if (K)
            Piece = Builder.createBinaryOp(Instruction::Shl, Piece,
                                           ConstantInt::get(Whole, K * GetBits(From)));
          Sum = Sum ? Builder.createBinaryOp(Instruction::Or, Sum, Piece) : Piece;
        }
        Result.set(I, Finish(Sum));
      }
    } else {
      unsigned Ratio = Count / Source.mSize;
      for (int I = 0; I < Source.mSize; ++I) {
        Value *Rest = GetInteger(I);
        // Rest keeps its earlier shifts, so each round moves by one piece only. For 32 bits into
        // four of 8, the last piece has been shifted three times by 8.
        for (unsigned K = 0; K < Ratio; ++K) {
          if (K)
            Rest = Builder.createBinaryOp(Instruction::LShr, Rest,
                                          ConstantInt::get(Rest->getType(), GetBits(Width)));
          Value *Piece = Builder.createCast(Instruction::Trunc, Rest, Whole);
          if (Width == E_WIDTH_QUARTER)
            Piece = normalize8BitValue(Builder, Piece, true);
          Piece = Finish(Piece);
          // A piece of an integer may happen to be a denormal once it is read as a float, so the
          // shader's flushing mode for that width is applied here.
          bool Flushes = FloatTy && Builder.mShaderFlags &
                                        (Width < E_WIDTH_SINGLE ? ShaderFlag::FlushHalfDenormals
                                                                : ShaderFlag::FlushSingleDenormals);
          if (Flushes)
            Piece = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_flush_denorm, FloatTy, Piece);
          Result.set(I * Ratio + K, Piece);
        }
      }
    }
  }
  if (O->has(OperandFlag::VectorForm)) {
    Value *Vector = Builder.gatherVector(Result, Result.mSize);
    Result = LLVMOperand(Vector);
    Result.mMap = Vector;
  }
  Operand *New = Builder.createOperandWithWidth(Result, Width, C.IsInt, C.IsUint);
  New->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  return New;
}

/// The value that is left when it goes through a half.
Operand *generateQuantizeToF16(CodeGenHelper &Builder, Operand *O) {
  // A half has nothing left to lose, so widening it is enough.
  if (O->is16Bit()) {
    Operand *Result = convertOperandWidth(Builder, O, E_WIDTH_SINGLE);
    clearUnsafeAlgebra(Result);
    return Result;
  }
  // By their bits, since optimisers take it that floats are neither infinite nor NaN.
  constexpr uint32_t LargestHalf = 0x477FE000, Infinity = 0x7F800000;
  Builder.mShaderFlags |= ShaderFlag::HasHalves; // medium precision might have more digits
  // Strips the float flags, which might let infinities and NaNs be optimised away. The result may
  // also be a constant, which has no flags.
  auto Keep = [](Term Rounded) {
    if (auto *I = dyn_cast<Instruction>(static_cast<Value *>(Rounded)))
      clearFloatFlags(*I);
    return Rounded;
  };
  return mapTerms(Builder, O, [&](Term X) {
    Term Half = Keep(Keep(X.toFloat(Builder.mFloat16Ty)).call(zgpu::Intrinsic::zgpu_flush_denorm));
    Term Quantized = Keep(Half.toFloat(Builder.mFloat32Ty)).asBits();
    // Size is the magnitude without the sign, and Bits - Size is the sign bit alone, so Infinite
    // keeps the sign of X.
    Term Bits = X.asBits(), Size = Bits & 0x7FFFFFFF, Infinite = (Bits - Size) | Infinity;
    // With the sign gone, magnitudes compare like unsigned integers. -70000.0 lies above the
    // largest half and becomes negative infinity; 65504.0 is equal to it and stays.
    Term Result = Size.compare(CmpInst::ICMP_UGT, LargestHalf).select(Infinite, Quantized);
    // Bits above those of infinity mean a NaN, which passes unchanged. This choice has to come
    // last, because a NaN also exceeds LargestHalf.
    return Size.compare(CmpInst::ICMP_UGT, Infinity).select(Bits, Result).asFloat();
  });
}

} // namespace zcc
