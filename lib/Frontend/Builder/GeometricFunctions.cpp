//===- GeometricFunctions.cpp - Lengths, directions, blends --------------------===//
//
// Vectors as arrows: their length, the angle between them, reflection. And values
// between two others.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// The component that goes with number I of another vector.
static Value *pick(const LLVMOperand &Record, int I) {
  return Record.mValues[Record.mSize > 1 ? I : 0];
}

//===----------------------------------------------------------------------===//
// Lengths and angles
//===----------------------------------------------------------------------===//

/// Makes the largest component one between 1 and 2, so that no square leaves the range of a half.
static void prescaleForSafeNormalize(CodeGenHelper &Builder, LLVMOperand &Vector) {
  if (Vector.mSize < 2 || !Vector.mValues[0]->getType()->isHalfTy())
    return;
  Optional<Term> Largest;
  for (int I = 0; I < Vector.mSize; ++I) {
    Term Size = Term(Builder, Vector.mValues[I]).magnitude();
    Largest = Largest ? Size.call(Intrinsic::zgpu_max, *Largest) : Size;
  }
  Term Exponent = Largest->asBits() & 0x7C00;
  Exponent = Exponent.compare(CmpInst::ICMP_UGT, 0x7400).select(Exponent.number(0x7400), Exponent);
  Term Scale = (0x7800 - Exponent).asFloat();
  for (int I = 0; I < Vector.mSize; ++I)
    Vector.mValues[I] = Term(Builder, Vector.mValues[I]) * Scale;
  Vector.mMap = Vector.mCombined = nullptr;
}

Operand *generateGeometricFunction(CodeGenHelper &Builder, Operand *X, Operand *Y,
                                   unsigned Operator, bool Reciprocal) {
  LLVMOperand A = Builder.getOperandValue(X), B;
  int Width = X->getWidth();
  if (Operator == EOpNormalize && Width != E_WIDTH_SINGLE &&
      Builder.getCompileData().EnableSafeNormalize)
    prescaleForSafeNormalize(Builder, A);
  if (Y)
    Width = getBinaryOperandValues(Builder, X, Y, A, B);
  if (Operator == EOpDistance)
    for (int I = 0; I < A.mSize; ++I)
      A.mValues[I] = Term(Builder, A.mValues[I]) - Term(Builder, pick(B, I));
  const LLVMOperand &Other = Operator == EOpDot && Y ? B : A;

  Term Sum = Term(Builder, A.mValues[0]) * Term(Builder, Other.mValues[0]);
  for (int I = 1; I < A.mSize; ++I)
    Sum = Sum + Term(Builder, A.mValues[I]) * Term(Builder, pick(Other, I));
  LLVMOperand Result(Sum);
  if (Operator == EOpNormalize) {
    Term Scale = Sum.call(Intrinsic::zgpu_rsq);
    for (int I = 0; I < A.mSize; ++I)
      Result.set(I, Term(Builder, A.mValues[I]) * Scale);
  } else if (Operator != EOpDot) {
    Result.mValues[0] =
        Operator == EOpLength && Reciprocal ? Sum.call(Intrinsic::zgpu_rsq) : Sum.squareRoot();
  }
  return Builder.createOperandWithWidth(Result, Width, X->isInt(), X->isUint());
}

Operand *generateCross(CodeGenHelper &Builder, Operand *X, Operand *Y) {
  LLVMOperand A, B, Result;
  int Width = getBinaryOperandValues(Builder, X, Y, A, B);
  assert(A.mSize == 3 && "lhs Vector size is not 3!");
  assert(B.mSize == 3 && "rhs Vector size is not 3!");
  auto V = [&](const LLVMOperand &Record, int I) { return Term(Builder, Record.mValues[I % 3]); };
  for (int I = 0; I < 3; ++I)
    Result.set(I, V(A, I + 1) * V(B, I + 2) - V(B, I + 1) * V(A, I + 2));
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

Operand *generateFloatMod(CodeGenHelper &Builder, Operand *X, Operand *Y, bool Truncate) {
  LLVMOperand A, B, Result;
  int Width = getBinaryOperandValues(Builder, X, Y, A, B);
  for (int I = 0; I < A.mSize; ++I) {
    Term Dividend(Builder, A.mValues[I]), Divisor(Builder, pick(B, I));
    Term Quotient =
        (Dividend / Divisor).call(Truncate ? Intrinsic::zgpu_trunc : Intrinsic::zgpu_floor);
    Result.set(I, Dividend - Quotient * Divisor);
  }
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

//===----------------------------------------------------------------------===//
// Directions
//===----------------------------------------------------------------------===//

Operand *generateFaceForward(CodeGenHelper &Builder, Operand *N, Operand *I, Operand *Nref) {
  Operand *Dot = generateGeometricFunction(Builder, Nref, I, EOpDot);
  Term Cosine(Builder, Builder.getOperandValue(Dot).mValues[0]);
  return generateSelect(Builder, Cosine.compare(CmpInst::FCMP_OLT, 0), N,
                        generateNegate(Builder, N));
}

Operand *generateReflect(CodeGenHelper &Builder, Operand *I, Operand *N, Operand *Dot) {
  LLVMOperand Incident, Normal, Result;
  int Width = getBinaryOperandValues(Builder, I, N, Incident, Normal);
  Term Cosine = Term(Builder, Builder.getOperandValue(Dot).mValues[0])
                    .toFloat(Incident.mValues[0]->getType());
  if (Builder.isVulkanShader())
    Cosine = Cosine * 2;
  for (int K = 0; K < Incident.mSize; ++K) {
    Term Part = Cosine * Term(Builder, Normal.mValues[K]);
    Result.set(K,
               Term(Builder, Incident.mValues[K]) - (Builder.isVulkanShader() ? Part : 2 * Part));
  }
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

Operand *generateRefract(CodeGenHelper &Builder, Operand *I, Operand *N, Operand *Eta) {
  LLVMOperand Incident, Normal, Result;
  int Width = getBinaryOperandValues(Builder, I, N, Incident, Normal);
  Term Cosine(Builder,
              Builder.getOperandValue(generateGeometricFunction(Builder, N, I, EOpDot)).mValues[0]);
  Term Ratio = Term(Builder, Builder.getOperandValue(Eta).mValues[0]).toFloat(Cosine.getType());
  Term K = 1 - Ratio * (Ratio * (1 - Cosine * Cosine));
  Term IsReflected = K.compare(CmpInst::FCMP_OLT, 0);
  Term Weight = Cosine * Ratio + K.squareRoot();
  for (int C = 0; C < Incident.mSize; ++C) {
    Term Part = Weight * Term(Builder, Normal.mValues[C]);
    Term Direction = Ratio * Term(Builder, Incident.mValues[C]) - Part;
    Result.set(C, IsReflected.select(Direction.number(0), Direction));
  }
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

//===----------------------------------------------------------------------===//
// Between two values
//===----------------------------------------------------------------------===//

/// Brings a pair of records and a third one to the same float type. A constant gives way.
static void unifyFloats(CodeGenHelper &B, LLVMOperand &X, LLVMOperand &Y, bool ArePairConstant,
                        LLVMOperand &Third, bool IsThirdConstant) {
  auto Convert = [&](LLVMOperand &Record, Type *Ty) {
    for (int I = 0; I < Record.mSize; ++I)
      Record.mValues[I] = Term(B, Record.mValues[I]).toFloat(Ty);
  };
  Type *PairTy = X.mValues[0]->getType(), *ThirdTy = Third.mValues[0]->getType();
  if (PairTy == ThirdTy)
    return;
  bool ToHalf = PairTy->isHalfTy() ? IsThirdConstant : ArePairConstant;
  Type *Ty = ToHalf ? B.mFloat16Ty : B.mFloat32Ty;
  Convert(X, Ty);
  Convert(Y, Ty);
  Convert(Third, Ty);
}

Operand *generateMix(CodeGenHelper &Builder, Operand *X, Operand *Y, Operand *Weight,
                     unsigned Operator) {
  if (Operator == EOpMixSelect)
    return selectComponents(Builder, Weight, Y, X);

  LLVMOperand A, B, W = Builder.getOperandValue(Weight), Result;
  getBinaryOperandValues(Builder, X, Y, A, B);
  Type *SourceTy = A.mValues[0]->getType();
  if (SourceTy->isIntegerTy() && !Weight->isInteger()) {
    // Blended as floats.
    Type *FloatTy = SourceTy->isIntegerTy(16) ? Builder.mFloat16Ty : Builder.mFloat32Ty;
    Instruction::CastOps Op = X->isUint() ? Instruction::UIToFP : Instruction::SIToFP;
    A = castOperandComponents(Builder, A, FloatTy, Op);
    B = castOperandComponents(Builder, B, FloatTy, Op);
  }
  if (!Weight->isInteger())
    unifyFloats(Builder, A, B, X->has(OperandFlag::Constant) && Y->has(OperandFlag::Constant), W,
                Weight->has(OperandFlag::Constant));
  for (int I = 0; I < A.mSize; ++I) {
    Term Share(Builder, pick(W, I));
    Term First = Term(Builder, A.mValues[I]) * (1 - Share);
    Result.set(I, First + Term(Builder, pick(B, I)) * Share);
  }
  bool Is16Bit = Result.mValues[0]->getType()->getScalarSizeInBits() == 16;
  if (SourceTy->isIntegerTy() && !Weight->isInteger())
    Result = castOperandComponents(Builder, Result, Is16Bit ? Builder.mInt16Ty : Builder.mInt32Ty,
                                   X->isUint() ? Instruction::FPToUI : Instruction::FPToSI);
  return Builder.createOperandWithPrecision(Result, Is16Bit, X->isInt(), X->isUint());
}

Operand *generateStep(CodeGenHelper &Builder, Operand *Edge, Operand *X) {
  LLVMOperand Edges, Xs, Result;
  int Width = getBinaryOperandValues(Builder, Edge, X, Edges, Xs);
  for (int I = 0; I < Xs.mSize; ++I) {
    Term V(Builder, Xs.mValues[I]);
    Result.set(I, V.compare(CmpInst::FCMP_OLT, Term(Builder, pick(Edges, I)))
                      .select(V.number(0), V.number(1)));
  }
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

Operand *generateSmoothstep(CodeGenHelper &Builder, Operand *Edge0, Operand *Edge1, Operand *X) {
  LLVMOperand Low, High, Xs = Builder.getOperandValue(X), Result;
  getBinaryOperandValues(Builder, Edge0, Edge1, Low, High);
  unifyFloats(Builder, Low, High,
              Edge0->has(OperandFlag::Constant) && Edge1->has(OperandFlag::Constant), Xs,
              X->has(OperandFlag::Constant));
  for (int I = 0; I < Xs.mSize; ++I) {
    Term Start(Builder, pick(Low, I)), End(Builder, pick(High, I)), V(Builder, Xs.mValues[I]);
    Term Offset = V - Start;
    Term T = (Offset / (End - Start)).call(Intrinsic::zgpu_clamp);
    Result.set(I, T * (T * (3 - 2 * T)));
  }
  return Builder.createOperandWithPrecision(Result, Xs.mValues[0]->getType()->isHalfTy(), false,
                                            false);
}

} // namespace zcc
