//===- UnaryOperators.cpp - Operators and functions of one operand --------===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

Operand *Codegen::visitUnary(UnaryNode *Node) {
  Operator Op = Node->getOp();
  if (Op == EOpTexture)
    return visitTextureCall(Node, Node->textureShape, false);
  if (Op == EOpSubpassLoad)
    return visitSubpassLoad(Node, false, false);
  if (Op == EOpInverse)
    return visitMatrixInverse(Node);

  Operand *X = evaluate(Node->getOperand());
  switch (Op) {
  case EOpNegative:
    return generateNegate(Builder, X);
  case EOpLogicalNot:
  case EOpVectorLogicalNot:
    return generateLogicalNot(Builder, X);
  case EOpBitwiseNot:
    return generateBitwiseNot(Builder, X);
  case EOpPostIncrement:
  case EOpPostDecrement:
  case EOpPreIncrement:
  case EOpPreDecrement: {
    if (!ColumnAddresses.count(X))
      return generateIncDec(Builder, X, Op);
    // A column whose components lie apart is counted in a copy.
    const GlslType &Type = Node->getOperand()->getType();
    Operand *Copy =
        makeVariable(Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type)), Type);
    generateAssignment(Builder, Copy, X);
    Operand *Result = generateIncDec(Builder, Copy, Op);
    assign(X, Copy);
    return Result;
  }
  case EOpConvIntToBool:
  case EOpConvFloatToBool:
    return convertToBoolVector(Builder, X);
  case EOpConvBoolToInt: { // int or uint
    Operand *Result =
        generateConversionWithPrecision(Builder, X, Op, Node->getNodePrecision() != EvpqHigh);
    const bool IsUnsigned = Node->getBasicType() == BasicType::UInt;
    Result->set(OperandFlag::Int, !IsUnsigned);
    Result->set(OperandFlag::Uint, IsUnsigned);
    return Result;
  }
  case EOpConvIntToFloat:
  case EOpConvFloatToInt:
  case EOpConvUintToFloat:
  case EOpConvFloatToUint:
  case EOpConvIntToUint:
  case EOpConvUintToInt:
    // The result is as wide as X, and 16 bits have no uint for -1, no int for 40000 and no float
    // for 30001.
    if (Node->getNodePrecision() == EvpqHigh && X->getWidth() == E_WIDTH_HALF)
      X = convertOperandWidth(Builder, X, E_WIDTH_SINGLE);
    LLVM_FALLTHROUGH;
  case EOpConvBoolToFloat:
    return generateConversionWithPrecision(Builder, X, Op, Node->getNodePrecision() != EvpqHigh);
  case EOpConvToHighp:
    return convertOperandWidth(Builder, X, E_WIDTH_SINGLE);
  case EOpConvFromHighp:
    return convertOperandWidth(Builder, X, E_WIDTH_HALF);
  case EOpRadians:
  case EOpDegrees:
    return generateRadiansDegrees(Builder, X, Op);
  case EOpTan:
    return generateTan(Builder, X);
  case EOpAsin:
  case EOpAcos:
    return generateAsinAcos(Builder, X, Op);
  case EOpAtan:
    return generateAtan(Builder, X);
  case EOpSinh:
  case EOpCosh:
  case EOpTanh:
    return generateHyperbolic(Builder, X, Op);
  case EOpAsinh:
  case EOpAcosh:
  case EOpAtanh:
    return generateInverseHyperbolic(Builder, X, Op);
  case EOpExp:
    return generateExp(Builder, X);
  case EOpLog:
    return generateLog(Builder, guardAgainstNegative(X));
  case EOpLog2:
  case EOpSqrt:
  case EOpInverseSqrt:
    return generateOneOpndIntrinsic(Builder, guardAgainstNegative(X), Op);
  case EOpSin:
  case EOpCos:
  case EOpExp2:
  case EOpSign:
  case EOpFloor:
  case EOpTrunc:
  case EOpRound:
  case EOpRoundEven:
  case EOpCeil:
  case EOpFract:
    return generateOneOpndIntrinsic(Builder, X, Op);
  case EOpIsInf:
    return generateIsInf(Builder, X);
  case EOpIsNan:
    return generateIsNan(Builder, X);
  case EOpAbs:
    return generateAbs(Builder, X);
  case EOpFloatBitsToInt:
  case EOpFloatBitsToUint:
  case EOpIntBitsToFloat:
  case EOpUintBitsToFloat:
    return generateBitcastOperation(Builder, X, Op);
  case EOpBitCount:
    return generateBitCount(Builder, X);
  case EOpBitfieldReverse:
    return generateBitfieldReverse(Builder, X, /*Result32Bit=*/true);
  case EOpFindLSB:
  case EOpFindMSB:
  case EOpFindMSBSigned:
    return generateFindLsbMsb(Builder, X, Op);
  case EOpPackSnorm2x16:
  case EOpPackUnorm2x16:
  case EOpPackHalf2x16:
  case EOpPackSnorm4x8:
  case EOpPackUnorm4x8:
    return generatePack(Builder, X, Op);
  case EOpUnpackSnorm2x16:
  case EOpUnpackUnorm2x16:
  case EOpUnpackHalf2x16:
  case EOpUnpackSnorm4x8:
  case EOpUnpackUnorm4x8:
    return generateUnpack(Builder, X, Op);
  case EOpLength:
  case EOpNormalize:
    return generateGeometricFunction(Builder, X, nullptr, Op, Node->isReciprocal);
  case EOpTranspose:
    return generateTranspose(Builder, X);
  case EOpDeterminant:
    return generateDeterminant(Builder, X);
  case EOpDFdx:
  case EOpDFdy:
    return generateDerivative(Builder, X, getDerivativeFlip(), Op, 0);
  case EOpFwidth:
    return generateFwidth(Builder, X, getDerivativeFlip(), 0);
  case EOpAny:
  case EOpAll:
    return generateAnyAll(Builder, X, Op);
  case EOpInterpolateAtCentroid:
    return generateInterpolateAtCentroid(Builder, X);
  case EOpImageSize:
    return generateImageSizeQuery(Builder, X, false, 0);
  case EOpAtomicCounterIncrement:
  case EOpAtomicCounterDecrement:
  case EOpAtomicCounter:
    return generateAtomicCounterOp(Builder, X, Op);
  default:
    assert(false && "unary operator not handled yet");
  }
  return nullptr;
}

/// Logarithms and roots of a negative number are taken of its absolute value.
Operand *Codegen::guardAgainstNegative(Operand *X) {
  return Builder.getStageOptions().RemoveEdgeCaseCheck
             ? X
             : generateOneOpndIntrinsic(Builder, X, EOpAbs);
}

Operand *Codegen::visitMatrixInverse(UnaryNode *Node) {
  TypedNode *Matrix = Node->getOperand();
  assert(unsigned(Matrix->getNominalSize()) == Matrix->getMatrixRows() &&
         "Invalid inverse matrix size");
  Operand *X = evaluate(Matrix);
  switch (Matrix->getNominalSize()) {
  case 2:
    return generateInverse2x2(Builder, X);
  case 3:
    return generateInverse3x3(Builder, X);
  default:
    return generateInverse4x4(Builder, X);
  }
}

/// A surface that is drawn upside down turns vertical derivatives: the driver says so.
Operand *Codegen::getDerivativeFlip() {
  bool TurnedByGpu =
      getTargetFeatureFlag(ChipFlag::SupportRotationModeInTP) &&
      !getTargetFeatures().getWorkarounds().has(Workaround::RotationLeavesDerivatives);
  if (Context.isVulkan() || TurnedByGpu)
    return nullptr;
  Symbol *Flip = getOrCreateNamedConstantSymbol(
      Builder, NamedConstant::DSYFlipPatching,
      getSymbolTypeForGlslType(Builder, makeType(BasicType::Float, EvqUniform)));
  return declareFloatConstantOne(Builder, Flip);
}

} // namespace zcc
