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
#define STD_FUNCTION(Number, Name, Operands, Value) Std##Name = Number,
#include "Frontend/SPIRV/ExtendedInstructions.def"
};
} // namespace

// The set is operands[2] because result type and result id still stand in front. Once
// readResultHeader has removed them, the instruction number is operands[1]. Sets that only
// describe return before that, so no value is stored for their result ids.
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
  // The ranges follow the numbering of GLSL.std.450. The second one takes in the InterpolateAt
  // functions, whose first operand is a pointer and has no width to adapt.
  const bool CountsBits = (instruction >= StdPackSnorm4x8 && instruction <= StdUnpackUnorm4x8) ||
                          (instruction >= StdFindILsb && instruction <= StdInterpolateAtOffset);
  if (CountsBits)
    return;

  if (instruction == StdFma) {
    // All three operands get one width, even if they arrive with different ones: 16 bits if the
    // result is relaxed or has a 16-bit type, otherwise 32.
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
  // Operands are filled from the front, so the first null ends the list.
  for (unsigned I = 0; I != (OnlyFirst ? 1 : 3) && Operands[I]; ++I)
    Operands[I] = fitTo(R, Operands[I]);
}

/// Does this operand have to be a float? What is built for others would compare integers as floats.
static bool takesFloat(uint32_t instruction, unsigned operand, const Operand &Given) {
  // Only an assertion in generateGLSLStd450 asks this. Integer functions are listed singly; the
  // ranges in the default exclude the unpack functions, which take packed integers, and everything
  // from the bit searches to the InterpolateAt functions.
  switch (instruction) {
  case StdSAbs:
  case StdSSign:
  case StdUMin:
  case StdSMin:
  case StdUMax:
  case StdSMax:
  case StdUClamp:
  case StdSClamp:
  case StdIMix:
    return false;
  case StdFMix: // some choose by a truth value
    return operand < 2 || Given.isUint();
  case StdLdexp:
    return operand == 0;
  default:
    return !(instruction >= StdUnpackSnorm2x16 && instruction <= StdUnpackUnorm4x8) &&
           !(instruction >= StdFindILsb && instruction <= StdInterpolateAtOffset);
  }
}

/// A negative number has no root and no logarithm. Some apps pass one and want no NaN.
static Operand *avoidNegative(CodeGenHelper &Builder, Operand *X) {
  // With the switch on, -4 becomes 4 and its root 2 instead of NaN. Otherwise X passes through and
  // no instruction is added.
  return Builder.getCompileData().WAMathFunctionAbs ? generateOneOpndIntrinsic(Builder, X, EOpAbs)
                                                    : X;
}

// Takes the sign from the result type, not from the operands that went in, and changes O in place.
static Operand *withSignOfType(const SPVResult &R, Operand *O) {
  O->set(OperandFlag::Int, R.flags & TypeFlag::Integer);
  O->set(OperandFlag::Uint, R.flags & TypeFlag::Unsigned);
  return O;
}

/// Null, with a message, for what isn't supported.
Operand *SPVCodegen::buildStdFunction(const SPVResult &R, uint32_t instruction,
                                      Operand *const (&Given)[3]) {
  // The expressions of ExtendedInstructions.def are pasted into the cases below and compiled with
  // the names of this scope, so renaming R, Builder, X, Y or Z can break them. As operands are
  // filled from the front, the assertion on the last one needed covers those before it.
  CodeGenHelper &Builder = mCGHelper;
  Operand *X = Given[0], *Y = Given[1], *Z = Given[2];
  switch (instruction) {
#define STD_FUNCTION(Number, Name, Operands, Value)                                                \
  case Number:                                                                                     \
    assert(Given[Operands - 1] && "a function of GLSL lacks an operand");                          \
    return Value;
#define STD_UNSUPPORTED(Number, Name, Message)                                                     \
  case Number:                                                                                     \
    reportError(Message);                                                                          \
    return nullptr;
#include "Frontend/SPIRV/ExtendedInstructions.def"
  }
  reportError("Extended instruction " + Twine(instruction) + " not supported");
  return nullptr;
}

bool SPVCodegen::generateGLSLStd450(const SPVResult &R, uint32_t instruction, SPVWords operandIds) {
  assert(!operandIds.empty() && operandIds.size() <= 3 && "a function of GLSL has 1 to 3 operands");
  Operand *Operands[3] = {};
  SmallVector<uint32_t, 4> TypeIds{R.typeId};
  const bool HasTwoResults = instruction == StdModf || instruction == StdFrexp;
  for (unsigned I = 0; I != operandIds.size(); ++I) {
    TypeIds.push_back(getTypeIdOf(operandIds[I]));
    // The operand points to where the second result goes. A local variable of the pointee type
    // stands in for it until the function is built, and the checks for values are skipped.
    if (I == 1 && HasTwoResults) { // it is stored when it is known
      const uint32_t SecondId = getPointeeId(TypeIds.back());
      assert(getShape(SecondId) == getShape(TypeIds[1]) &&
             getScalarType(getType(SecondId)).kind ==
                 (instruction == StdModf ? SPVTypeKind::Float : SPVTypeKind::Int) &&
             "the second result is of another kind");
      Operands[I] = createLocalVariable(SecondId, false);
      continue;
    }
    Operands[I] = getIdOperand(operandIds[I]);

    const bool Interpolates =
        instruction >= StdInterpolateAtCentroid && instruction <= StdInterpolateAtOffset;
    if (I == 0 && Interpolates) {
      assert(getScalarType(getType(getPointeeId(TypeIds.back()))).kind == SPVTypeKind::Float &&
             "only floats are interpolated");
      continue;
    }
    assert((!takesFloat(instruction, I, *Operands[I]) ||
            getScalarType(getType(TypeIds.back())).kind == SPVTypeKind::Float) &&
           "a function of GLSL needs a float");
    const auto Shape = getShape(TypeIds.back());
    assert(Shape.second > 0 && "a function of GLSL takes no cooperative matrix");
    if (instruction == StdInterpolateAtOffset)
      assert(Shape == std::pair(2u, 1u) &&
             getScalarType(getType(TypeIds.back())).kind == SPVTypeKind::Float &&
             "an offset in a pixel has two floats");
    // The ratio of a refraction is one number whatever the vectors are: two vec3 have the shape
    // (3, 1), the ratio (1, 1). Other operands must have the shape of the first, except the sample
    // or offset of an interpolation.
    const bool IsScalar = I == 2 && instruction == StdRefract;
    assert((I == 0 || Interpolates ||
            Shape == (IsScalar ? std::pair(1u, 1u) : getShape(TypeIds[1]))) &&
           "the operands don't fit together");
  }
  applyFloatControls(R.id, TypeIds);
  adaptExtendedOperands(R, instruction, Operands);

  // The highest bit of a negative number lies in front of its 16 bits.
  if (instruction == StdFindUMsb && !Operands[0]->isUint())
    Operands[0] = widenToType(Operands[0], getScalarType(getType(TypeIds[1])));

  Operand *Result = buildStdFunction(R, instruction, Operands);
  if (!Result)
    return false;
  // Only a relaxed result may stay in 16 bits.
  if (instruction == StdUnpackHalf2x16 && !isRelaxedPrecision(R.id))
    Result = convertOperandWidth(mCGHelper, Result, E_WIDTH_SINGLE);
  if (HasTwoResults) {
    // The store takes an id, not a value, so the second result is put under UnnamedId, with its
    // type entered first. It goes through the module's own pointer with that pointer's layout, and
    // is skipped if the function couldn't be built.
    mResultTypeIds[UnnamedId] = getPointeeId(TypeIds[2]);
    setValue(UnnamedId, Operands[1]);
    store(operandIds[1], UnnamedId, getPointerLayout(operandIds[1]));
  }
  return setValue(R.id, Result);
}

} // namespace zcc
