//===- PackedNumbers.cpp - Several small numbers in 32 bits --------------------===//
//
// Fixed-point numbers stand for 0 to 1 or -1 to 1. The first component has the lowest
// bits.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MathEmulation.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

namespace {

// Packs two or four numbers into a 32-bit word and unpacks them again. getForm translates the
// operator into a form that steers both directions. Fixed-point numbers are clamped, scaled and
// rounded on the way in, and divided by the same scale on the way out, while halves only have
// their bits moved.
struct PackedForm {
  unsigned Bits; ///< of a component
  bool IsSigned, IsHalf;
  // The scale of fixed-point numbers; the sign takes one bit. Signed 8 bits give 127, unsigned
  // ones 255.
  float getLargest() const { return float((1u << (Bits - IsSigned)) - 1); }
};

} // namespace

static PackedForm getForm(unsigned Operator) {
  switch (Operator) {
  case EOpPackSnorm2x16:
  case EOpUnpackSnorm2x16:
    return {16, true, false};
  case EOpPackUnorm2x16:
  case EOpUnpackUnorm2x16:
    return {16, false, false};
  case EOpPackHalf2x16:
  case EOpUnpackHalf2x16:
    return {16, false, true};
  case EOpPackSnorm4x8:
  case EOpUnpackSnorm4x8:
    return {8, true, false};
  case EOpPackUnorm4x8:
  case EOpUnpackUnorm4x8:
    return {8, false, false};
  }
  llvm_unreachable("not an operator that packs numbers");
}

Operand *generatePack(CodeGenHelper &Builder, Operand *Vector, unsigned Operator) {
  PackedForm Form = getForm(Operator);
  LLVMOperand Source = Builder.getOperandValue(Vector);
  assert(Source.mSize == int(32 / Form.Bits) && "srcME->getSize() == 32 / bits");
  Optional<Term> Word;
  // Goes from the last component to the first, since each step shifts the earlier ones up and
  // leaves the first one lowest.
  for (int I = Source.mSize - 1; I >= 0; --I) {
    Term V(Builder, Source.mValues[I]);
    if (Form.IsHalf) {
      // As constants are rounded when they are packed.
      if (!V.isHalf())
        V = Term(Builder, Builder.createCast(Instruction::FPTrunc, V, Builder.mFloat16Ty,
                                             zgpu::RoundNearestEven));
      V = V.asBits().cast(Instruction::ZExt, Builder.mInt32Ty);
    } else {
      if (Form.Bits == 16)
        V = V.toFloat(Builder.mFloat32Ty); // a half hasn't so many bits
      if (Form.IsSigned)
        V = V.call(Intrinsic::zgpu_max, V.number(-1)).call(Intrinsic::zgpu_min, V.number(1));
      else
        V = V.call(Intrinsic::zgpu_clamp);
      // Rounding comes first because the conversion to an integer cuts off the fraction.
      V = (V * Form.getLargest())
              .call(Intrinsic::zgpu_roundne)
              .cast(Instruction::FPToSI, Builder.mInt32Ty);
      // A negative number has ones above its field that would spoil the components already in the
      // word: -127 is 0xFFFFFF81 and is cut to 0x81. The last component needs no mask, as later
      // shifts push its surplus bits out.
      if (Form.IsSigned && I + 1 < Source.mSize)
        V = V & ((1u << Form.Bits) - 1);
    }
    Word = Word ? (*Word << Form.Bits) | V : V;
  }
  return Builder.createOperand(LLVMOperand(*Word), TypeFlag::Integer | TypeFlag::Unsigned);
}

Operand *generateUnpack(CodeGenHelper &Builder, Operand *Scalar, unsigned Operator) {
  PackedForm Form = getForm(Operator);
  LLVMOperand Source = Builder.getOperandValue(Scalar), Result;
  assert((Builder.isVulkanShader() || Source.mSize == 1) &&
         "scalar int type argument is expected for unpack");
  Term Word(Builder, Source.mValues[0]);
  assert(Word.getType()->isIntegerTy() && "scalar int type argument is expected for unpack");
  // The upper half of a word that had 16 bits then reads as zeros.
  if (Word.getType()->isIntegerTy(16))
    Word = Word.cast(Instruction::ZExt, Builder.mInt32Ty);

  for (unsigned I = 0, Count = 32 / Form.Bits; I < Count; ++I) {
    if (Form.IsHalf) {
      Term Half =
          (I ? Word.shiftRight(16) : Word).cast(Instruction::Trunc, Builder.mInt16Ty).asFloat();
      if (Builder.mShaderFlags & ShaderFlag::FlushHalfDenormals)
        Half = Half.call(Intrinsic::zgpu_flush_denorm);
      Result.set(I, Half);
      continue;
    }
    // To the top, and from there down with the sign or with zeros.
    unsigned Above = 32 - Form.Bits * (I + 1);
    // For the second of four components Above is 16: bits 8 to 15 move to the top, and a shift by
    // 24 brings them down.
    Term Field = (Above ? Word << Above : Word).shiftRight(32 - Form.Bits, Form.IsSigned);
    Term V =
        Field.cast(Form.IsSigned ? Instruction::SIToFP : Instruction::UIToFP, Builder.mFloat32Ty) *
        (1 / Form.getLargest());
    // The lowest signed field lies outside the range: -128 / 127 is about -1.008 and becomes -1.
    if (Form.IsSigned)
      V = V.call(Intrinsic::zgpu_max, Builder.mConstF32MinusOne)
              .call(Intrinsic::zgpu_min, Builder.mConstF32One);
    Result.set(I, V);
  }
  return Builder.createOperandWithPrecision(Result, Form.IsHalf, false, false);
}

} // namespace zcc
