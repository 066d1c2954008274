//===- YuvConversion.cpp - Colours of videos and cameras -----------------------===//
//
// External textures hold brightness and two colour differences. The driver's matrix
// makes red, green and blue of them; its control word says for which textures.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/TextureForms.h"

using namespace llvm;

namespace zcc {

void CodeGenHelper::setYuvConversionStandard(uint32_t Slot) {
  mDXMetaInfo.externalSampler = Slot;
  mSystemValueFlags |= zgpu::StageFlag::ConvertsExternalSampler;
}

/// The columns of a colour space. Unknown ones are ITU-R 709.
static const float (&getYuvMatrix(bool ToRgb, unsigned Standard))[12] {
  static constexpr struct {
    bool ToRgb;
    unsigned Standard;
    float Coefficients[12];
  } Rows[] = {
#define YUV_MATRIX(ToRgb, Standard, ...) {ToRgb, Standard, {__VA_ARGS__}},
#include "Frontend/Builder/YuvMatrices.def"
#undef YUV_MATRIX
  };
  constexpr unsigned Itu709 = 173;
  if (Standard != 171 && Standard != 172)
    Standard = Itu709;
  return find_if(Rows, [&](const auto &R) { return R.ToRgb == ToRgb && R.Standard == Standard; })
      ->Coefficients;
}

Operand *CodeGenHelper::generateYuvRgbConversion(Operand *Colour, Operand *Standard,
                                                 unsigned Operator) {
  const float(&Coefficients)[12] =
      getYuvMatrix(Operator != EOpRgbToYuv, Standard->mSymbol ? Standard->mSymbol->qualifier : 0);
  Operand *Matrix = buildMatrix(4, 3, E_WIDTH_SINGLE, [&](unsigned C, unsigned R) {
    return ConstantFP::get(mFloat32Ty, Coefficients[C * 3 + R]);
  });
  LLVMOperand Source = getOperandValue(Colour), Vector;
  for (int I = 0; I < 3; ++I)
    Vector.set(I, Term(*this, Source.mValues[I]).toFloat(mFloat32Ty));
  Vector.set(3, mConstF32One);
  Operand *Result = generateMatrixTimesVector(Matrix, createOperand(Vector, 0));
  return convertOperandWidth(Result, Colour->getWidth());
}

/// The sample as an opaque colour.
Operand *CodeGenHelper::applyYUVMatrix(Operand *Sample) {
  LLVMOperand Colour = getOperandValue(generateMatrixTimesVector(mYUVMatrix, Sample));
  Colour.mMap = nullptr;
  Colour.set(3, ConstantFP::get(Colour.mValues[0]->getType(), 1));
  return createOperandWithWidth(Colour, Sample->getWidth(), Sample->isInt(), Sample->isUint());
}

Operand *CodeGenHelper::convertYUVSample(Operand *Sampler, Operand *Sample, uint32_t Flags) {
  unsigned TypeCode = Sampler->mSymbol->type.dimension;
  constexpr unsigned FirstExternal = 68, LastExternal = 75;
  if (TypeCode < FirstExternal || TypeCode > LastExternal)
    return Sample;
  if (!mYUVControlSymbol)
    return applyYUVMatrix(Sample);

  Operand *Control = mYUVControlSymbol->operand;
  if (!Control)
    Control = declareScalarSymbol(0, mYUVControlSymbol, mBuiltinDeclMode, false);
  Term Word(*this, getOperandValue(Control).mValues[0]);
  if (!Word.getType()->isIntegerTy())
    Word = Word.asBits();
  CallInst *IsYuv = callIntrinsic(zgpu::Intrinsic::zgpu_getbit, mInt32Ty,
                                  {Word, createTexturePointer(Sampler, false)});
  IsYuv->setMetadata("uniform.value",
                     MDNode::get(getContext(), ConstantAsMetadata::get(mConstI32One)));

  bool IsInteger = Flags & (TextureForm::ResultInt | TextureForm::ResultUint);
  Type *ElementTy = getBasicScalarType(Flags & TextureForm::Result16Bit, IsInteger);
  Operand *Result =
      createOperand(LLVMOperand::atAddress(createEntryAlloca(FixedVectorType::get(ElementTy, 4))),
                    Sample->getTypeFlags());
  Value *Condition = convertToBool(IsYuv);
  ensureOpenBlock("yuv_test");
  BasicBlock *True = createBasicBlock("yuv_test_true");
  BasicBlock *False = createBasicBlock("yuv_test_false");
  BasicBlock *Footer = createBasicBlock("yuv_test_footer");
  createCondBranchFromCurrent(True, False, Condition);
  setInsertBlock(True);
  generateAssignment(Result, applyYUVMatrix(Sample));
  createBranch(Footer);
  setInsertBlock(False);
  generateAssignment(Result, Sample);
  createBranch(Footer);
  setInsertBlock(Footer);
  return createOperand(getOperandValue(Result), Result->getTypeFlags());
}

} // namespace zcc
