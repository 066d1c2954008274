//===- YuvConversion.cpp - Colours of videos and cameras -----------------------===//
//
// External textures hold brightness and two colour differences. The driver's matrix
// makes red, green and blue of them; its control word says for which textures.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

// Turns colours between YUV and RGB by matrix, either one that the shader picks by standard or the
// driver's own for samples of external textures. generateYuvRgbConversion builds its matrix out of
// table constants, selected at run time by the standard's number. convertYUVSample returns the
// samples of other samplers as they are. For external ones it applies mYUVMatrix, at once when
// there is no control symbol, else under a branch on the texture's bit. setYuvConversionStandard
// only records the sampler's slot and sets a stage flag on the builder.
void setYuvConversionStandard(CodeGenHelper &Builder, uint32_t Slot) {
  Builder.mDXMetaInfo.externalSampler = Slot;
  Builder.mSystemValueFlags |= zgpu::StageFlag::ConvertsExternalSampler;
}

/// The columns of a colour space.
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
  // Nothing checks that a row was found, so the table must hold each pair that is asked for: both
  // directions with 171, 172 and 173.
  return find_if(Rows, [&](const auto &R) { return R.ToRgb == ToRgb && R.Standard == Standard; })
      ->Coefficients;
}

Operand *generateYuvRgbConversion(CodeGenHelper &Builder, Operand *Colour, Operand *Standard,
                                  unsigned Operator) {
  // Functions and variables hand standards on. Unknown ones are ITU-R 709.
  constexpr unsigned Itu601 = 171, Itu601FullRange = 172, Itu709 = 173;
  bool ToRgb = Operator != EOpRgbToYuv;
  // The standard is a value of the running shader, compared as a float. So the constants of all
  // three matrices are emitted and selects choose among them.
  Term Number(Builder, Builder.getOperandValue(Standard).mValues[0]);
  Term Is601 = Number.compare(CmpInst::FCMP_OEQ, Itu601);
  Term IsFullRange = Number.compare(CmpInst::FCMP_OEQ, Itu601FullRange);
  // The table goes column by column: the element in column 3, row 1 is coefficient 3 * 3 + 1 = 10.
  Operand *Matrix = buildMatrix(Builder, 4, 3, E_WIDTH_SINGLE, [&](unsigned C, unsigned R) {
    auto Get = [&](unsigned Standard) {
      return Term(Builder,
                  ConstantFP::get(Builder.mFloat32Ty, getYuvMatrix(ToRgb, Standard)[C * 3 + R]));
    };
    // 172 fails the first test and passes the second. 173, an unknown number and NaN fail both
    // ordered comparisons and get the 709 matrix.
    return Is601.select(Get(Itu601), IsFullRange.select(Get(Itu601FullRange), Get(Itu709)));
  });
  LLVMOperand Source = Builder.getOperandValue(Colour), Vector;
  for (int I = 0; I < 3; ++I)
    Vector.set(I, Term(Builder, Source.mValues[I]).toFloat(Builder.mFloat32Ty));
  // With 1 as the fourth component, the last column of the matrix is added whole, as an offset.
  Vector.set(3, Builder.mConstF32One);
  Operand *Result = generateMatrixTimesVector(Builder, Matrix, Builder.createOperand(Vector, 0));
  return convertOperandWidth(Builder, Result, Colour->getWidth());
}

/// The sample as an opaque colour.
static Operand *applyYUVMatrix(CodeGenHelper &Builder, Operand *Sample) {
  LLVMOperand Colour =
      Builder.getOperandValue(generateMatrixTimesVector(Builder, Builder.mYUVMatrix, Sample));
  Colour.mMap = nullptr;
  Colour.set(3, ConstantFP::get(Colour.mValues[0]->getType(), 1));
  return Builder.createOperandWithWidth(Colour, Sample->getWidth(), Sample->isInt(),
                                        Sample->isUint());
}

Operand *convertYUVSample(CodeGenHelper &Builder, Operand *Sampler, Operand *Sample,
                          uint32_t Flags) {
  if (!Sampler->mSymbol->type.isExternalSampler())
    return Sample;
  // Without a control word there is nothing to ask at run time, so the sample is converted with no
  // branch.
  if (!Builder.mYUVControlSymbol)
    return applyYUVMatrix(Builder, Sample);

  Operand *Control = Builder.mYUVControlSymbol->operand;
  if (!Control)
    Control =
        declareScalarSymbol(Builder, 0, Builder.mYUVControlSymbol, Builder.mBuiltinDeclMode, false);
  Term Word(Builder, Builder.getOperandValue(Control).mValues[0]);
  // The word is a set of bits. If it is held as a float, its pattern is wanted and not its numeric
  // value.
  if (!Word.getType()->isIntegerTy())
    Word = Word.asBits();
  CallInst *IsYuv = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_getbit, Builder.mInt32Ty,
                                          {Word, createTexturePointer(Builder, Sampler, false)});
  IsYuv->setMetadata("uniform.value", MDNode::get(Builder.getContext(),
                                                  ConstantAsMetadata::get(Builder.mConstI32One)));

  bool IsInteger = Flags & (TextureForm::ResultInt | TextureForm::ResultUint);
  Type *ElementTy = getBasicScalarType(Builder, Flags & TextureForm::Result16Bit, IsInteger);
  // Both branches store into this variable and the footer reads it, so no phi is needed.
  Operand *Result = Builder.createOperand(
      LLVMOperand::atAddress(Builder.createEntryAlloca(FixedVectorType::get(ElementTy, 4))),
      Sample->getTypeFlags());
  Value *Condition = Builder.convertToBool(IsYuv);
  Builder.ensureOpenBlock("yuv_test");
  BasicBlock *True = Builder.createBasicBlock("yuv_test_true");
  BasicBlock *False = Builder.createBasicBlock("yuv_test_false");
  BasicBlock *Footer = Builder.createBasicBlock("yuv_test_footer");
  Builder.createCondBranchFromCurrent(True, False, Condition);
  Builder.setInsertBlock(True);
  generateAssignment(Builder, Result, applyYUVMatrix(Builder, Sample));
  Builder.createBranch(Footer);
  Builder.setInsertBlock(False);
  generateAssignment(Builder, Result, Sample);
  Builder.createBranch(Footer);
  Builder.setInsertBlock(Footer);
  return Builder.createOperand(Builder.getOperandValue(Result), Result->getTypeFlags());
}

} // namespace zcc
