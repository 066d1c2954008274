//===- ExtendedInstructions.cpp - The functions of GLSL.std.450 ------------===//

#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

namespace {
enum StdInstruction : uint32_t {
  StdRound = 1,
  StdRoundEven = 2,
  StdTrunc = 3,
  StdFAbs = 4,
  StdSAbs = 5,
  StdFSign = 6,
  StdSSign = 7,
  StdFloor = 8,
  StdCeil = 9,
  StdFract = 10,
  StdRadians = 11,
  StdDegrees = 12,
  StdSin = 13,
  StdCos = 14,
  StdTan = 15,
  StdAsin = 16,
  StdAcos = 17,
  StdAtan = 18,
  StdSinh = 19,
  StdTanh = 21,
  StdAsinh = 22,
  StdAtanh = 24,
  StdAtan2 = 25,
  StdPow = 26,
  StdExp = 27,
  StdLog = 28,
  StdExp2 = 29,
  StdLog2 = 30,
  StdSqrt = 31,
  StdInverseSqrt = 32,
  StdDeterminant = 33,
  StdMatrixInverse = 34,
  StdModf = 35,
  StdModfStruct = 36,
  StdFMin = 37,
  StdUMin = 38,
  StdSMin = 39,
  StdFMax = 40,
  StdUMax = 41,
  StdSMax = 42,
  StdFClamp = 43,
  StdUClamp = 44,
  StdSClamp = 45,
  StdFMix = 46,
  StdIMix = 47,
  StdStep = 48,
  StdSmoothStep = 49,
  StdFma = 50,
  StdFrexp = 51,
  StdFrexpStruct = 52,
  StdLdexp = 53,
  StdPackSnorm4x8 = 54,
  StdPackUnorm4x8 = 55,
  StdPackSnorm2x16 = 56,
  StdPackUnorm2x16 = 57,
  StdPackHalf2x16 = 58,
  StdPackDouble2x32 = 59,
  StdUnpackSnorm2x16 = 60,
  StdUnpackUnorm2x16 = 61,
  StdUnpackHalf2x16 = 62,
  StdUnpackSnorm4x8 = 63,
  StdUnpackUnorm4x8 = 64,
  StdUnpackDouble2x32 = 65,
  StdLength = 66,
  StdDistance = 67,
  StdCross = 68,
  StdNormalize = 69,
  StdFaceForward = 70,
  StdReflect = 71,
  StdRefract = 72,
  StdFindILsb = 73,
  StdFindSMsb = 74,
  StdFindUMsb = 75,
  StdInterpolateAtCentroid = 76,
  StdInterpolateAtSample = 77,
  StdInterpolateAtOffset = 78,
  StdNMin = 79,
  StdNMax = 80,
  StdNClamp = 81
};

/// Functions of one operand that the builder tells apart by the operator alone.
struct PlainRow {
  uint32_t Instruction;
  Operator Code;
};
} // namespace

static constexpr PlainRow PlainFunctions[] = {{StdRound, EOpRound}, {StdRoundEven, EOpRoundEven},
                                              {StdTrunc, EOpTrunc}, {StdFSign, EOpSign},
                                              {StdFloor, EOpFloor}, {StdCeil, EOpCeil},
                                              {StdFract, EOpFract}, {StdSin, EOpSin},
                                              {StdCos, EOpCos},     {StdExp2, EOpExp2}};

bool SPVCodegen::visitExtInst(SPVWords operands) {
  const char *Set = mExtInstSets.lookup(operands[2]);
  assert(Set && "an extended instruction of a set that isn't imported");
  // These only describe the shader.
  if (StringRef(Set).startswith("NonSemantic") || StringRef(Set) == "OpenCL.DebugInfo.100")
    return true;
  if (StringRef(Set) != "GLSL.std.450")
    return reportError("Extended instruction set " + Twine(Set) + " not supported");
  const SPVResult R = readResultHeader(operands);
  return generateGLSLStd450(R, operands[1], operands.drop_front(2));
}

/// Operands of relaxed results are computed in 16 bits, but not where the bits themselves count. A
/// result that isn't relaxed can be larger than its relaxed operands.
void SPVCodegen::adaptExtendedOperands(const SPVResult &R, uint32_t instruction,
                                       Operand *(&Operands)[3]) {
  const bool CountsBits = (instruction >= StdPackSnorm4x8 && instruction <= StdUnpackUnorm4x8) ||
                          (instruction >= StdFindILsb && instruction <= StdInterpolateAtOffset);
  if (CountsBits)
    return;

  if (instruction == StdFma) {
    const bool Is16Bit = isRelaxedPrecision(R.id) || getScalarType(*R.type).data1 == 16;
    for (Operand *&O : Operands) {
      assert(O && "a function of GLSL lacks an operand");
      O = convertOperandWidth(mCGHelper, O, Is16Bit ? E_WIDTH_HALF : E_WIDTH_SINGLE);
    }
    return;
  }
  // The second operand of these is an address or an exponent.
  const bool OnlyFirst =
      instruction == StdModf || instruction == StdFrexp || instruction == StdLdexp;
  for (unsigned I = 0; I != (OnlyFirst ? 1 : 3) && Operands[I]; ++I)
    Operands[I] = fitTo(R, Operands[I]);
}

bool SPVCodegen::generateGLSLStd450(const SPVResult &R, uint32_t instruction, SPVWords operandIds) {
  assert(!operandIds.empty() && operandIds.size() <= 3 && "a function of GLSL has 1 to 3 operands");
  Operand *Operands[3] = {};
  SmallVector<uint32_t, 4> TypeIds{R.typeId};
  const bool HasTwoResults = instruction == StdModf || instruction == StdFrexp;
  for (unsigned I = 0; I != operandIds.size(); ++I) {
    TypeIds.push_back(getTypeIdOf(operandIds[I]));
    if (I == 1 && HasTwoResults) { // it is stored when it is known
      Operands[I] = createLocalVariable(getPointeeId(TypeIds.back()), false);
      continue;
    }
    Operands[I] = getIdOperand(operandIds[I]);

    const bool Interpolates =
        instruction >= StdInterpolateAtCentroid && instruction <= StdInterpolateAtOffset;
    if (I == 0 && Interpolates) {
      getPointeeId(TypeIds.back());
      continue;
    }
    const auto Shape = getShape(TypeIds.back());
    const bool IsScalar = I == 2 && instruction == StdRefract;
    assert((I == 0 || Interpolates ||
            Shape == (IsScalar ? std::pair(1u, 1u) : getShape(TypeIds[1]))) &&
           "the operands don't fit together");
  }
  applyFloatControls(R.id, TypeIds);
  adaptExtendedOperands(R, instruction, Operands);

  CodeGenHelper &B = mCGHelper;
  Operand *X = Operands[0], *Y = Operands[1], *Z = Operands[2];
  auto Binary = [&] { assert(Y && "a function of GLSL lacks an operand"); };
  auto Ternary = [&] { assert(Z && "a function of GLSL lacks an operand"); };
  auto TakeAbs = [&] {
    return B.getCompileData().WAMathFunctionAbs ? generateOneOpndIntrinsic(B, X, EOpAbs) : X;
  };
  auto WithSignOfType = [&](Operand *O) {
    O->set(OperandFlag::Int, R.flags & TypeFlag::Integer);
    O->set(OperandFlag::Uint, R.flags & TypeFlag::Unsigned);
    return O;
  };

  Operand *Result = nullptr;
  const PlainRow *Row =
      find_if(PlainFunctions, [&](const PlainRow &P) { return P.Instruction == instruction; });
  if (Row != std::end(PlainFunctions))
    return setValue(R.id, generateOneOpndIntrinsic(B, X, Row->Code));

  switch (instruction) {
  case StdFAbs:
  case StdSAbs:
    Result = generateAbs(B, X);
    break;
  case StdSSign:
    Result = WithSignOfType(generateOneOpndIntrinsic(B, X, EOpSign, false, true));
    break;
  case StdRadians:
  case StdDegrees:
    Result = generateRadiansDegrees(B, X, instruction == StdRadians ? EOpRadians : EOpDegrees);
    break;
  case StdTan:
    Result = generateTan(B, X);
    break;
  case StdAsin:
  case StdAcos:
    Result = generateAsinAcosByAtan(B, X, instruction == StdAsin ? EOpAsin : EOpAcos);
    break;
  case StdAtan:
    Result = generateAtan(B, X);
    break;
  case StdSinh:
  case StdSinh + 1:
  case StdTanh:
    Result = generateHyperbolic(B, X, EOpSinh + (instruction - StdSinh));
    break;
  case StdAsinh:
  case StdAsinh + 1:
  case StdAtanh:
    Result = generateInverseHyperbolic(B, X, EOpAsinh + (instruction - StdAsinh));
    break;
  case StdAtan2:
    Binary();
    Result = generateAtan(B, X, Y);
    break;
  case StdPow:
    Binary();
    Result = generatePow(B, X, Y);
    break;
  case StdExp:
    Result = generateExp(B, X);
    break;
  case StdLog:
    Result = generateLog(B, TakeAbs());
    break;
  case StdLog2:
  case StdSqrt:
  case StdInverseSqrt:
    Result = generateOneOpndIntrinsic(B, TakeAbs(), EOpLog2 + (instruction - StdLog2));
    break;
  case StdDeterminant:
    Result = generateDeterminant(B, X);
    break;
  case StdMatrixInverse:
    assert(R.type->kind == SPVTypeKind::Matrix && R.type->data2 == R.type->data3[0] &&
           "only square matrices have an inverse");
    Result = R.type->data2 == 2   ? generateInverse2x2(B, X)
             : R.type->data2 == 3 ? generateInverse3x3(B, X)
                                  : generateInverse4x4(B, X);
    break;
  case StdModf:
    Binary();
    Result = generateModf(B, X, Y);
    break;
  case StdModfStruct:
    Result = generateModf(B, X, nullptr, R.typeId);
    break;
  case StdFMin:
  case StdUMin:
  case StdSMin:
  case StdFMax:
  case StdUMax:
  case StdSMax: {
    Binary();
    const bool IsUnsigned = instruction == StdUMin || instruction == StdUMax;
    const bool IsSigned = instruction == StdSMin || instruction == StdSMax;
    Result = generateTwoOpndIntrinsic(B, X, Y, instruction <= StdSMin ? EOpMin : EOpMax, false,
                                      IsUnsigned, IsSigned);
    if (IsUnsigned || IsSigned)
      WithSignOfType(Result);
    break;
  }
  case StdNMin:
  case StdNMax:
    Binary();
    Result = generateTwoOpndIntrinsic(B, X, Y, instruction == StdNMin ? EOpMin : EOpMax, true);
    break;
  case StdFClamp:
  case StdUClamp:
  case StdSClamp:
  case StdNClamp:
    Ternary();
    Result = generateClamp(B, X, Y, Z, instruction == StdNClamp, instruction == StdUClamp,
                           instruction == StdSClamp);
    if (instruction == StdUClamp || instruction == StdSClamp)
      WithSignOfType(Result);
    break;
  case StdFMix:
  case StdIMix:
    Ternary();
    Result = generateMix(B, X, Y, Z, instruction == StdIMix || Z->isInt() ? EOpMixSelect : EOpMix);
    break;
  case StdStep:
    Binary();
    Result = generateStep(B, X, Y);
    break;
  case StdSmoothStep:
    Ternary();
    Result = generateSmoothstep(B, X, Y, Z);
    break;
  case StdFma:
    Ternary();
    Result = generateFma(B, X, Y, Z);
    break;
  case StdFrexp:
    Binary();
    Result = generateFrexp(B, X, Y);
    break;
  case StdFrexpStruct:
    Result = generateFrexp(B, X, nullptr, R.typeId);
    break;
  case StdLdexp:
    Binary();
    Result = generateLdexp(B, X, Y);
    break;
  case StdPackSnorm4x8:
    Result = generatePack(B, X, EOpPackSnorm4x8);
    break;
  case StdPackUnorm4x8:
    Result = generatePack(B, X, EOpPackUnorm4x8);
    break;
  case StdPackSnorm2x16:
    Result = generatePack(B, X, EOpPackSnorm2x16);
    break;
  case StdPackUnorm2x16:
    Result = generatePack(B, X, EOpPackUnorm2x16);
    break;
  case StdPackHalf2x16:
    Result = generatePack(B, X, EOpPackHalf2x16);
    break;
  case StdUnpackSnorm2x16:
    Result = generateUnpack(B, X, EOpUnpackSnorm2x16);
    break;
  case StdUnpackUnorm2x16:
    Result = generateUnpack(B, X, EOpUnpackUnorm2x16);
    break;
  case StdUnpackHalf2x16:
    Result = generateUnpack(B, X, EOpUnpackHalf2x16);
    if (!isRelaxedPrecision(R.id))
      Result = convertOperandWidth(B, Result, E_WIDTH_SINGLE);
    break;
  case StdUnpackSnorm4x8:
    Result = generateUnpack(B, X, EOpUnpackSnorm4x8);
    break;
  case StdUnpackUnorm4x8:
    Result = generateUnpack(B, X, EOpUnpackUnorm4x8);
    break;
  case StdPackDouble2x32:
    return reportError("Extended instruction PackDouble2x32 not supported");
  case StdUnpackDouble2x32:
    return reportError("Extended instruction UnpackDouble2x32 not supported");
  case StdLength:
    Result = generateGeometricFunction(B, X, nullptr, EOpLength);
    break;
  case StdDistance:
    Binary();
    Result = generateGeometricFunction(B, X, Y, EOpDistance);
    break;
  case StdCross:
    Binary();
    Result = generateCross(B, X, Y);
    break;
  case StdNormalize:
    Result = generateGeometricFunction(B, X, nullptr, EOpNormalize);
    break;
  case StdFaceForward:
    Ternary();
    Result = generateFaceForward(B, X, Y, Z);
    break;
  case StdReflect:
    Binary();
    Result = generateReflect(B, X, Y, generateGeometricFunction(B, X, Y, EOpDot));
    break;
  case StdRefract:
    Ternary();
    Result = generateRefract(B, X, Y, Z);
    break;
  case StdFindILsb:
    Result = generateFindLsbMsb(B, X, EOpFindLSB);
    break;
  case StdFindSMsb:
    Result = generateFindLsbMsb(B, X, EOpFindMSBSigned);
    break;
  case StdFindUMsb:
    if (!X->isUint()) // the highest bit of a negative number lies in front of its 16 bits
      X = widenToType(X, getScalarType(getType(TypeIds[1])));
    Result = generateFindLsbMsb(B, X, EOpFindMSB);
    break;
  case StdInterpolateAtCentroid:
    Result = generateInterpolateAtCentroid(B, X);
    break;
  case StdInterpolateAtSample:
  case StdInterpolateAtOffset:
    Binary();
    Result = generateInterpolateAtSampleOffset(
        B, X, Y,
        instruction == StdInterpolateAtSample ? EOpInterpolateAtSample : EOpInterpolateAtOffset);
    break;
  default:
    return reportError("Extended instruction " + Twine(instruction) + " not supported");
  }
  if (HasTwoResults) {
    mResultTypeIds[UnnamedId] = getPointeeId(TypeIds[2]);
    setValue(UnnamedId, Y);
    store(operandIds[1], UnnamedId, getPointerLayout(operandIds[1]));
  }
  return setValue(R.id, Result);
}

} // namespace zcc
