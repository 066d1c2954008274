//===- ConstantFolding.cpp - The values of constant expressions -----------===//
//
// Operators and built-in functions over constants become constants while a shader is
// parsed, since array sizes and case labels need their values. What can't be computed
// here stays an operation.
//
// The results are those of the GPU's arithmetic where a shader could tell: integers
// wrap, the count of a shift is taken modulo 32, and a division by 0 has a value.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MathEmulation.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>
#include <limits>

using namespace llvm;

namespace zcc {

using Cells = ConstantUnion *;

static GlslType getConstBool() { return GlslType(BasicType::Bool, EvqConst); }

// Columns come first, then rows, in line with the cells, which lie column after column.
static GlslType getConstMatrix(int Columns, unsigned Rows) {
  return GlslType(BasicType::Float, EvqConst, Columns, true, Rows);
}

//===----------------------------------------------------------------------===//
// One operand
//===----------------------------------------------------------------------===//

/// Functions of the GPU as the optimiser folds them, too.
template <float (*Function)(bool Saturate, float X)> static float compute(float X) {
  // Binding Saturate to false at compile time gives these functions the plain float(float)
  // signature that getFloatFunction has to return.
  return Function(false, X);
}

/// The functions from a float to a float, component by component.
static float (*getFloatFunction(Operator Op))(float) {
  using namespace zgpu;
  // Null means that the operator isn't a function of one float; foldComponent then reports it as
  // not known.
  switch (Op) {
  case EOpRadians:
    // The factor is pi / 180 as the nearest float, and the one for degrees is 180 / pi. The
    // product is a float, too.
    return [](float X) { return X * 0.01745329238474369f; };
  case EOpDegrees:
    return [](float X) { return X * 57.295780181884766f; };
  case EOpSin:
    return compute<sinF32>;
  case EOpCos:
    return compute<cosF32>;
  case EOpTan:
    // The return type picks the float overload here and in the other std functions, so nothing is
    // computed as double and rounded afterwards.
    return std::tan;
  case EOpAsin:
    return std::asin;
  case EOpAcos:
    return std::acos;
  case EOpAtan:
    return std::atan;
  case EOpSinh:
    return std::sinh;
  case EOpCosh:
    return std::cosh;
  case EOpTanh:
    return std::tanh;
  case EOpAsinh:
    return std::asinh;
  case EOpAcosh:
    return std::acosh;
  case EOpAtanh:
    return std::atanh;
  case EOpExp:
    return std::exp;
  case EOpLog:
    return std::log;
  case EOpExp2:
    return compute<exp2F32>;
  case EOpLog2:
    return compute<log2F32>;
  case EOpSqrt:
    return compute<sqrtF32>;
  case EOpInverseSqrt:
    return compute<rsqF32>;
  case EOpFloor:
    return compute<floorF32>;
  case EOpCeil:
    return compute<ceilF32>;
  case EOpTrunc:
    return compute<truncF32>;
  // GLSL leaves the direction of a tie in round() open, so both go to the even neighbour: 2.5
  // gives 2 and 3.5 gives 4.
  case EOpRound:
  case EOpRoundEven:
    return compute<roundEvenF32>;
  case EOpFract:
    // Taking the floor away keeps the result positive for negative input: -0.25 - (-1) is 0.75.
    return [](float X) { return X - floorF32(false, X); };
  case EOpAbs:
    return std::fabs;
  case EOpSign:
    return compute<signF32>;
  // A constant doesn't change from pixel to pixel, so its derivatives are 0.
  case EOpDFdx:
  case EOpDFdy:
  case EOpFwidth:
    return [](float) { return 0.0f; };
  default:
    return nullptr;
  }
}

/// The result of arithmetic.
static ConstantUnion getResult(float X) { return ConstantUnion::getFloat(zgpu::flushDenormal(X)); }

// The counterpart of getResult: denormals count as 0 on the way in as well as on the way out.
static float getOperand(ConstantUnion X) { return zgpu::flushDenormal(X.asFloat()); }

// For 0 LLVM counts 32 leading zeros, which gives -1, the value GLSL asks for. 1 gives 0 and
// 0x80000000 gives 31.
static int32_t findMSB(uint32_t X) { return 31 - int32_t(countLeadingZeros(X)); }

/// One component. False when the operator has no value for the type, or isn't one that works by
/// components (Known is false then).
static bool foldComponent(Operator Op, ConstantUnion X, ConstantUnion &Result, bool &Known) {
  bool IsFloat = X.type == BasicType::Float, IsInt = X.type == BasicType::Int;
  bool IsInteger = IsInt || X.type == BasicType::UInt, IsBool = X.type == BasicType::Bool;
  // Lets a case be written as a type test && Give(...): with the wrong type the result is false
  // and Result stays untouched.
  auto Give = [&](ConstantUnion R) {
    Result = R;
    return true;
  };
  // Stays true when a case below refuses the type. foldUnary relies on that to tell an operand of
  // the wrong type, which is an internal error, from an operator that it has to try in another
  // way.
  Known = true;
  switch (Op) {
  case EOpNegative:
    if (IsFloat)
      return Give(ConstantUnion::getFloat(-X.asFloat()));
    // Subtracting the unsigned bits wraps where negating an int would overflow: 0x80000000 stays
    // 0x80000000.
    return IsInteger && Give({0 - X.value, X.type});
  case EOpLogicalNot:
  case EOpVectorLogicalNot:
    return IsBool && Give(ConstantUnion::getBool(!X.asBool()));
  case EOpBitwiseNot:
    // Inverting all bits of a bool would leave something other than true or false, so it is
    // negated logically.
    if (IsBool)
      return Give(ConstantUnion::getBool(!X.asBool()));
    return IsInteger && Give({~X.value, X.type});
  case EOpAbs:
    // Leaves the switch for getFloatFunction below, which handles floats; sign does the same.
    if (IsFloat)
      break;
    // Computed on the bits, so the smallest integer, which has no positive counterpart, stays as
    // it is.
    return IsInt && Give({X.asInt() < 0 ? 0 - X.value : X.value, X.type});
  case EOpSign:
    if (IsFloat)
      break;
    // One of the comparisons at most is 1: for -5 this is 0 - 1 = -1, for 0 it is 0.
    if (IsInt)
      return Give(ConstantUnion::getInt((X.asInt() > 0) - (X.asInt() < 0)));
    return IsInteger && Give({X.value != 0, X.type});
  case EOpIsInf:
    return IsFloat && Give(ConstantUnion::getBool(std::isinf(X.asFloat())));
  case EOpIsNan:
    return IsFloat && Give(ConstantUnion::getBool(std::isnan(X.asFloat())));
  case EOpFloatBitsToInt:
    // Only the type changes. The bits are neither converted nor flushed, so 1.0 becomes 0x3F800000
    // and a denormal survives.
    return Give({X.value, BasicType::Int});
  case EOpFloatBitsToUint:
    return Give({X.value, BasicType::UInt});
  case EOpIntBitsToFloat:
  case EOpUintBitsToFloat:
    return Give({X.value, BasicType::Float});
  case EOpBitCount:
    return IsInteger && Give(ConstantUnion::getInt(countPopulation(X.value)));
  case EOpBitfieldReverse:
    return IsInteger && Give({reverseBits(X.value), X.type});
  // 0 has no lowest bit, and GLSL wants -1 for it; countTrailingZeros would give 32.
  case EOpFindLSB:
    return IsInteger &&
           Give(ConstantUnion::getInt(X.value ? int32_t(countTrailingZeros(X.value)) : -1));
  case EOpFindMSB:
    return IsInteger && Give(ConstantUnion::getInt(findMSB(X.value)));
  case EOpFindMSBSigned:
    // For a negative number the highest 0 bit is wanted, found as the highest 1 bit of the
    // complement: -8 becomes 7 and gives 2, -1 becomes 0 and gives -1.
    return IsInt && Give(ConstantUnion::getInt(findMSB(X.asInt() < 0 ? ~X.value : X.value)));
  default:
    break;
  }
  // Int and bool operands fail here with Known still true, as the operator itself was recognised.
  if (auto *Function = getFloatFunction(Op))
    return IsFloat && Give(getResult(Function(getOperand(X))));
  Known = false;
  return false;
}

/// How the functions that pack floats into a word see each component.
struct PackedFormat {
  unsigned Components, Bits;
  bool IsSigned;
  // The greatest value of a component, with the sign bit left out: 32767 or 65535 for 16 bits, 127
  // or 255 for 8 bits.
  float getScale() const { return maskTrailingOnes<uint32_t>(Bits - IsSigned); }
};

// Each unpacking case clears IsPack and falls through to its packing twin, so the two directions
// share one format. Format is left unset when the result is false.
static bool getPackedFormat(Operator Op, PackedFormat &Format, bool &IsPack) {
  IsPack = true;
  switch (Op) {
  case EOpUnpackSnorm2x16:
    IsPack = false;
    LLVM_FALLTHROUGH;
  case EOpPackSnorm2x16:
    Format = {2, 16, true};
    return true;
  case EOpUnpackUnorm2x16:
    IsPack = false;
    LLVM_FALLTHROUGH;
  case EOpPackUnorm2x16:
    Format = {2, 16, false};
    return true;
  case EOpUnpackSnorm4x8:
    IsPack = false;
    LLVM_FALLTHROUGH;
  case EOpPackSnorm4x8:
    Format = {4, 8, true};
    return true;
  case EOpUnpackUnorm4x8:
    IsPack = false;
    LLVM_FALLTHROUGH;
  case EOpPackUnorm4x8:
    Format = {4, 8, false};
    return true;
  default:
    return false;
  }
}

static uint32_t packWord(const PackedFormat &Format, ArrayRef<ConstantUnion> Values) {
  uint32_t Word = 0;
  for (unsigned I = 0; I < Format.Components; ++I) {
    float X = Values[I].asFloat();
    // NaN would pass through both comparisons unchanged, and converting it to an integer is
    // undefined, so it becomes 0 first.
    X = std::isnan(X) ? 0 : std::min(std::max(X, Format.IsSigned ? -1.0f : 0.0f), 1.0f);
    // The detour through int32_t keeps negative values defined. With 8 signed bits, -0.5 scales to
    // -63.5, rounds to -64 and ends as 0xC0 after the mask.
    uint32_t Bits = int32_t(zgpu::roundEvenF32(false, X * Format.getScale()));
    // Without the mask, the sign bits of a negative component would spill into the components
    // above it.
    Word |= (Bits & maskTrailingOnes<uint32_t>(Format.Bits)) << (I * Format.Bits);
  }
  return Word;
}

static float unpackComponent(const PackedFormat &Format, uint32_t Word, unsigned I) {
  uint32_t Bits = Word >> (I * Format.Bits) & maskTrailingOnes<uint32_t>(Format.Bits);
  if (!Format.IsSigned)
    return Bits / double(Format.getScale());
  // The range of a signed field is one longer on the negative side: 0x80 is -128 / 127, slightly
  // below -1, and is clamped to -1.
  double X = SignExtend32(Bits, Format.Bits) / double(Format.getScale());
  return std::max(X, -1.0);
}

static uint32_t toHalf(float F) { return zgpu::makeHalfKeepDenormals(1, F).Bits; }

static float dot(ArrayRef<ConstantUnion> X, ArrayRef<ConstantUnion> Y) {
  float Sum = 0;
  // zip ends with the shorter operand, so lengths that differ don't read past the end; surplus
  // components don't count.
  for (auto Pair : zip(X, Y))
    Sum += std::get<0>(Pair).asFloat() * std::get<1>(Pair).asFloat();
  return Sum;
}

/// A square matrix, column after column.
struct SquareMatrix {
  // Room for up to 4 x 4 entries. They are packed without gaps, so the index of an entry depends
  // on Size, and a smaller matrix has to be packed anew.
  unsigned Size;
  float M[16];

  float at(unsigned Column, unsigned Row) const { return M[Column * Size + Row]; }

  // Drops one column and one row. Walking columns outside and rows inside keeps the order of the
  // remaining entries, so at() works on the minor as well.
  SquareMatrix without(unsigned Column, unsigned Row) const {
    SquareMatrix Minor{Size - 1, {}};
    float *Next = Minor.M;
    for (unsigned C = 0; C < Size; ++C)
      for (unsigned R = 0; R < Size; ++R)
        if (C != Column && R != Row)
          *Next++ = at(C, R);
    return Minor;
  }

  // Calls getDeterminant on a matrix one smaller, which calls back here; the recursion ends at
  // size 1. The sign alternates like a chessboard.
  float getCofactor(unsigned Column, unsigned Row) const {
    float Minor = Size == 1 ? 1 : without(Column, Row).getDeterminant();
    return (Column + Row) % 2 ? -Minor : Minor;
  }

  float getDeterminant() const {
    if (Size == 1)
      return M[0];
    // Expansion along row 0. For the cells 1, 2, 3, 4, which are the columns (1, 2) and (3, 4), it
    // is 1 * 4 - 3 * 2 = -2.
    float Sum = 0;
    for (unsigned C = 0; C < Size; ++C)
      Sum += at(C, 0) * getCofactor(C, 0);
    return Sum;
  }
};

// Tries three ways in turn: component by component, the packing formats, and last the functions
// that need the whole operand. Null means that nothing was folded.
static ConstantUnionNode *foldUnary(Operator Op, ConstantUnionNode *Node, InfoSink &Sink) {
  const GlslType &Type = Node->getType();
  unsigned Count = getObjectSize(Type);
  ArrayRef<ConstantUnion> Values(Node->getCells(), Count);
  uint32_t Line = Node->getLine();

  // Result is local to this call, so its values are copied into cells that the new node can keep.
  // The cells of the operand are only read.
  auto Make = [&](ArrayRef<ConstantUnion> Result, const GlslType &ResultType) {
    Cells Copy = newConstantCells(Result.size());
    llvm::copy(Result, Copy);
    return new ConstantUnionNode(Copy, ResultType, Line);
  };
  // The type comes from the first cell and the length from the number of cells, so the list
  // mustn't be empty.
  auto MakeVector = [&](ArrayRef<ConstantUnion> Result) {
    return Make(Result, GlslType(Result[0].type, Type.qualifier, Result.size()));
  };

  // By components.
  bool Known = false;
  SmallVector<ConstantUnion, 16> Result(Count);
  bool Folded = Count > 0;
  // Stops at the first component that can't be folded. An operand without cells doesn't count as
  // folded and never sets Known.
  for (unsigned I = 0; I < Count && Folded; ++I)
    Folded = foldComponent(Op, Values[I], Result[I], Known);
  if (Folded) {
    GlslType ResultType = Type;
    // The function may change the type, as isnan makes bools of floats. A structure keeps its own
    // type, since its cells needn't agree on one.
    if (!Type.structure)
      ResultType.basicType = Result[0].type;
    return Make(Result, ResultType);
  }
  // The operator works by components but not for this type; trying the ways below would be
  // pointless.
  if (Known) {
    messageAt(Sink, InfoSink::InternalError, "Unary operation not folded into constant", Line);
    return nullptr;
  }

  PackedFormat Format;
  bool IsPack;
  if (getPackedFormat(Op, Format, IsPack)) {
    // packWord reads as many values as the format has components, so a shorter operand is refused
    // before the call.
    if (IsPack)
      return Count >= Format.Components
                 ? MakeVector(ConstantUnion::getUInt(packWord(Format, Values)))
                 : nullptr;
    // Result still has one entry for each operand component; push_back has to start from an empty
    // list.
    Result.clear();
    for (unsigned I = 0; I < Format.Components; ++I)
      Result.push_back(ConstantUnion::getFloat(unpackComponent(Format, Values[0].value, I)));
    return MakeVector(Result);
  }

  switch (Op) {
  case EOpLength:
    return MakeVector(ConstantUnion::getFloat(std::sqrt(dot(Values, Values))));
  case EOpNormalize: {
    float Length = std::sqrt(dot(Values, Values));
    for (unsigned I = 0; I < Count; ++I)
      Result[I] = ConstantUnion::getFloat(Values[I].asFloat() / Length);
    return Make(Result, Type);
  }
  case EOpAny:
    // The answer is one bool whatever the length of the operand, hence the fixed type.
    return Make(ConstantUnion::getBool(any_of(Values, [](auto &C) { return C.asBool(); })),
                getConstBool());
  case EOpAll:
    return Make(ConstantUnion::getBool(all_of(Values, [](auto &C) { return C.asBool(); })),
                getConstBool());
  case EOpPackHalf2x16:
    // The first component goes to the low 16 bits and the second above it; the unpacking below
    // reads them in the same order.
    return Count >= 2 ? MakeVector(ConstantUnion::getUInt(toHalf(Values[0].asFloat()) |
                                                          toHalf(Values[1].asFloat()) << 16))
                      : nullptr;
  case EOpUnpackHalf2x16:
    return MakeVector({ConstantUnion::getFloat(zgpu::halfBitsToFloat(Values[0].value & 0xFFFF)),
                       ConstantUnion::getFloat(zgpu::halfBitsToFloat(Values[0].value >> 16))});
  case EOpTranspose: {
    unsigned Columns = Type.nominalSize, Rows = Type.matrixRows;
    // The source has Rows cells to a column, the result Columns. With 2 columns and 3 rows, column
    // 1 row 0 moves from cell 3 to cell 1.
    for (unsigned C = 0; C < Columns; ++C)
      for (unsigned R = 0; R < Rows; ++R)
        Result[R * Columns + C] = Values[C * Rows + R];
    return Make(Result, getConstMatrix(Rows, Columns));
  }
  case EOpDeterminant:
  case EOpInverse: {
    SquareMatrix Matrix{unsigned(Type.nominalSize), {}};
    // SquareMatrix holds 16 entries at most, and the loop below fills Count of them. Comparing the
    // square with Count also keeps out matrices that aren't square.
    if (Matrix.Size < 2 || Matrix.Size > 4 || Matrix.Size * Matrix.Size != Count)
      return nullptr;
    for (unsigned I = 0; I < Count; ++I)
      Matrix.M[I] = Values[I].asFloat();
    float Determinant = Matrix.getDeterminant();
    if (Op == EOpDeterminant)
      return Make(ConstantUnion::getFloat(Determinant), GlslType(BasicType::Float, EvqConst));
    // The inverse is the transposed matrix of cofactors over the determinant, hence getCofactor(R,
    // C) for column C, row R. A determinant of 0 gives a matrix of zeros instead of a division by
    // 0.
    for (unsigned C = 0; C < Matrix.Size; ++C)
      for (unsigned R = 0; R < Matrix.Size; ++R)
        Result[C * Matrix.Size + R] =
            ConstantUnion::getFloat(Determinant == 0 ? 0 : Matrix.getCofactor(R, C) / Determinant);
    return Make(Result, Type);
  }
  default:
    return nullptr;
  }
}

//===----------------------------------------------------------------------===//
// Two operands
//===----------------------------------------------------------------------===//

/// Whether L < R for two numbers of one type. False when one is NaN.
static bool isLess(ConstantUnion L, ConstantUnion R) {
  // The type of L decides how both are read, so the operands must agree. Bools go the way of
  // unsigned numbers.
  if (L.type == BasicType::Float)
    return L.asFloat() < R.asFloat();
  return L.type == BasicType::Int ? L.asInt() < R.asInt() : L.value < R.value;
}

// A remainder with the sign of the divisor, where C++ takes that of the dividend: -7 and 3 give -1
// + 3 = 2, 7 and -3 give 1 - 3 = -2. Y must not be 0; divide and getMod test that first.
static int32_t floorMod(int32_t X, int32_t Y) {
  // The remainder is 0 for any X, and the smallest integer % -1 would overflow in C++.
  if (Y == -1)
    return 0;
  int32_t Rest = X % Y;
  return Rest && (Rest < 0) != (Y < 0) ? Rest + Y : Rest;
}

/// L / R or L % R. A division by 0 is a warning, and has a result all the same.
static ConstantUnion divide(bool IsRemainder, ConstantUnion L, ConstantUnion R, InfoSink &Sink,
                            uint32_t Line) {
  auto Warn = [&](const char *Text) { messageAt(Sink, InfoSink::Warning, Text, Line); };
  const char *Text = IsRemainder ? "Mod by zero error during constant folding"
                                 : "Divide by zero error during constant folding";
  if (L.type == BasicType::Float) {
    // Flushed before the test, so a denormal divisor counts as 0 and takes the path with the
    // warning.
    float X = getOperand(L), Y = getOperand(R);
    if (Y != 0)
      return getResult(IsRemainder ? X - Y * std::floor(X / Y) : X / Y);
    Warn("Divide by zero error during constant folding");
    // The comparison with 0 can't tell -0 from 0, but signbit can: 1 / 0 gives infinity and 1 / -0
    // gives -infinity.
    bool IsPositive = std::signbit(Y) ? X < 0 : X > 0;
    float Infinity = std::numeric_limits<float>::infinity();
    return ConstantUnion::getFloat(IsPositive ? Infinity : -Infinity);
  }
  if (!R.value) {
    Warn(Text);
    // Quotient and remainder alike get the largest value of the type. The integer division below
    // would be undefined with 0.
    return {L.type == BasicType::Int ? 0x7FFFFFFF : 0xFFFFFFFF, L.type};
  }
  if (L.type == BasicType::UInt)
    return ConstantUnion::getUInt(IsRemainder ? L.value % R.value : L.value / R.value);
  if (IsRemainder)
    return ConstantUnion::getInt(floorMod(L.asInt(), R.asInt()));
  // The smallest integer / -1 overflows in C++. Negating the unsigned bits wraps it to itself and
  // is right for the other values, too.
  return R.asInt() == -1 ? ConstantUnion::getInt(0 - L.value)
                         : ConstantUnion::getInt(L.asInt() / R.asInt());
}

// As in subtract and multiply, integers are computed on their unsigned bits. The low 32 bits are
// the same for both signs, and overflow wraps instead of being undefined: 0x7FFFFFFF + 1 is
// 0x80000000.
static ConstantUnion add(ConstantUnion L, ConstantUnion R) {
  if (L.type == BasicType::Float)
    return getResult(getOperand(L) + getOperand(R));
  return {L.value + R.value, L.type};
}
static ConstantUnion subtract(ConstantUnion L, ConstantUnion R) {
  if (L.type == BasicType::Float)
    return getResult(getOperand(L) - getOperand(R));
  return {L.value - R.value, L.type};
}
static ConstantUnion multiply(ConstantUnion L, ConstantUnion R) {
  if (L.type == BasicType::Float)
    return getResult(getOperand(L) * getOperand(R));
  return {L.value * R.value, L.type};
}

/// One pair of components. False when the operator doesn't work that way.
static bool foldPair(Operator Op, ConstantUnion L, ConstantUnion R, ConstantUnion &Result,
                     InfoSink &Sink, uint32_t Line) {
  switch (Op) {
  case EOpAdd:
    Result = add(L, R);
    return true;
  case EOpSub:
    Result = subtract(L, R);
    return true;
  case EOpMul:
  // foldBinary repeats a scalar for each component, so these two need nothing beyond the plain
  // product.
  case EOpVectorTimesScalar:
  case EOpMatrixTimesScalar:
    Result = multiply(L, R);
    return true;
  case EOpDiv:
  case EOpMod:
  case EOpIntMod:
    Result = divide(Op != EOpDiv, L, R, Sink, Line);
    return true;
  case EOpRightShift:
    // The type of the left side alone chooses between shifting in the sign and shifting in zeros:
    // -8 >> 1 stays negative as -4. The mask turns a count of 33 into 1; C++ leaves counts from 32
    // on undefined.
    Result = L.type == BasicType::Int ? ConstantUnion::getInt(L.asInt() >> (R.value & 31))
                                      : ConstantUnion::getUInt(L.value >> (R.value & 31));
    return true;
  case EOpLeftShift:
    Result = {L.value << (R.value & 31), L.type};
    return true;
  case EOpBitwiseAnd:
    Result = {L.value & R.value, L.type};
    return true;
  case EOpInclusiveOr:
    Result = {L.value | R.value, L.type};
    return true;
  case EOpExclusiveOr:
    Result = {L.value ^ R.value, L.type};
    return true;
  case EOpLogicalOr:
    Result = ConstantUnion::getBool(L.asBool() || R.asBool());
    return true;
  case EOpLogicalAnd:
    Result = ConstantUnion::getBool(L.asBool() && R.asBool());
    return true;
  case EOpLogicalXor:
    Result = ConstantUnion::getBool(L.asBool() != R.asBool());
    return true;
  default:
    return false;
  }
}

/// The products with matrices. Null with a message when an operand isn't of floats.
static ConstantUnionNode *foldMatrixProduct(Operator Op, ConstantUnionNode *Left,
                                            ConstantUnionNode *Right, InfoSink &Sink) {
  // One loop serves all three products, with a vector seen as a thin matrix. The caller must have
  // matched the shapes: the right operand needs as many rows as the left has columns, which isn't
  // tested here.
  const GlslType &L = Left->getType(), &R = Right->getType();
  if (L.basicType != BasicType::Float || R.basicType != BasicType::Float) {
    messageAt(Sink, InfoSink::InternalError,
              Op == EOpVectorTimesMatrix ? "Constant Folding cannot be done for vector times matrix"
              : Op == EOpMatrixTimesVector
                  ? "Constant Folding cannot be done for matrix times vector"
                  : "Constant Folding cannot be done for matrix multiply",
              Left->getLine());
    return nullptr;
  }
  // A vector on the left is a matrix of one row, one on the right a matrix of one column.
  bool VectorLeft = Op == EOpVectorTimesMatrix, VectorRight = Op == EOpMatrixTimesVector;
  // The length of a vector on the left, or the number of columns of a matrix. A matrix of 3
  // columns and 2 rows times a vector of 3 has Inner 3, Rows 2 and Columns 1, and gives a vector
  // of 2.
  unsigned Inner = L.nominalSize;
  unsigned Rows = VectorLeft ? 1 : L.matrixRows, Columns = VectorRight ? 1 : R.nominalSize;
  Cells Result = newConstantCells(Rows * Columns);
  for (unsigned Column = 0; Column < Columns; ++Column)
    for (unsigned Row = 0; Row < Rows; ++Row) {
      float Sum = 0;
      // Goes along a row on the left, in steps of Rows, and down a column on the right, in steps
      // of 1.
      for (unsigned I = 0; I < Inner; ++I)
        Sum += Left->getCells()[I * Rows + Row].asFloat() *
               Right->getCells()[Column * Inner + I].asFloat();
      Result[Column * Rows + Row] = ConstantUnion::getFloat(Sum);
    }
  // With a vector involved, Rows or Columns is 1, so their product is the length of the resulting
  // vector.
  GlslType Type = VectorLeft || VectorRight
                      ? GlslType(BasicType::Float, L.qualifier, Rows * Columns)
                      : GlslType(BasicType::Float, L.qualifier, Columns, true, Rows);
  return new ConstantUnionNode(Result, Type, Left->getLine());
}

static ConstantUnionNode *foldBinary(Operator Op, ConstantUnionNode *Left, ConstantUnionNode *Right,
                                     InfoSink &Sink) {
  uint32_t Line = Left->getLine();
  unsigned LeftCount = getObjectSize(Left->getType()), RightCount = getObjectSize(Right->getType());
  Cells L = Left->getCells(), R = Right->getCells();
  auto MakeBool = [&](bool Value) {
    Cells Cell = newConstantCells(1);
    *Cell = ConstantUnion::getBool(Value);
    return new ConstantUnionNode(Cell, getConstBool(), Line);
  };

  switch (Op) {
  case EOpVectorTimesMatrix:
  case EOpMatrixTimesVector:
  case EOpMatrixTimesMatrix:
    return foldMatrixProduct(Op, Left, Right, Sink);
  case EOpEqual:
  case EOpNotEqual:
    // Structures and arrays lie flat in their cells, so all types compare alike.
    return MakeBool((LeftCount == RightCount && std::equal(L, L + LeftCount, R)) ==
                    (Op == EOpEqual));
  // The relational operators read only the first cell of each side, so both have to be scalars.
  // Comparing vectors is left to the built-in functions in foldByComponents.
  case EOpLessThan:
    return MakeBool(isLess(*L, *R));
  case EOpGreaterThan:
    return MakeBool(isLess(*R, *L));
  case EOpLessThanEqual:
    return MakeBool(!isLess(*R, *L));
  case EOpGreaterThanEqual:
    return MakeBool(!isLess(*L, *R));
  default:
    break;
  }

  // A scalar goes with each component of the other operand.
  unsigned Count = std::max(LeftCount, RightCount);
  // Two lengths that differ go together only if one of them is 1; a vector of 3 and one of 2 are
  // left unfolded.
  if ((LeftCount != Count && LeftCount != 1) || (RightCount != Count && RightCount != 1))
    return nullptr;
  Cells Result = newConstantCells(Count);
  // A division of a vector by a scalar 0 calls divide, and so warns, for each component.
  for (unsigned I = 0; I < Count; ++I)
    if (!foldPair(Op, L[LeftCount == 1 ? 0 : I], R[RightCount == 1 ? 0 : I], Result[I], Sink,
                  Line)) {
      messageAt(Sink, InfoSink::InternalError, "Invalid binary operator for constant folding",
                Line);
      return nullptr;
    }
  // The longer operand gives the type, so a scalar times a matrix is a matrix. With equal lengths
  // it is the left one.
  return new ConstantUnionNode(Result, (LeftCount == Count ? Left : Right)->getType(), Line);
}

// A null Right selects the operators with one operand, so a caller mustn't pass null for a second
// operand that merely isn't constant.
ConstantUnionNode *ConstantUnionNode::fold(Operator Op, ConstantUnionNode *Right, InfoSink &Sink) {
  return Right ? foldBinary(Op, this, Right, Sink) : foldUnary(Op, this, Sink);
}

//===----------------------------------------------------------------------===//
// Built-in functions
//===----------------------------------------------------------------------===//

namespace {
/// An argument; a scalar serves for each component.
struct Argument {
  // Points into the cells of the argument's node and owns nothing. An entry that was never filled
  // has null here and must not be read.
  Cells Values = nullptr;
  unsigned Count = 0;

  // An index is checked only in that a single value ignores it; longer arguments must reach I.
  ConstantUnion operator[](unsigned I) const { return Values[Count == 1 ? 0 : I]; }
  float f(unsigned I) const { return (*this)[I].asFloat(); }
  ArrayRef<ConstantUnion> all() const { return {Values, Count}; }
};
} // namespace

static bool isLessEqual(ConstantUnion L, ConstantUnion R) { return isLess(L, R) || L == R; }
static bool isNaN(ConstantUnion X) { return X.type == BasicType::Float && std::isnan(X.asFloat()); }

// When one is no number, they give the other one.
static ConstantUnion getMin(ConstantUnion X, ConstantUnion Y) {
  // A comparison with one NaN is false, which already gives X when Y is the NaN. Only a NaN in X
  // needs a test of its own.
  return isLessEqual(Y, X) || isNaN(X) ? Y : X;
}
static ConstantUnion getMax(ConstantUnion X, ConstantUnion Y) {
  return isLessEqual(X, Y) || isNaN(X) ? Y : X;
}

// Unlike divide, this warns of nothing, and an integer divisor of 0 returns X. Floats take the
// sign of the divisor: -1.5 and 1 give -1.5 + 2 = 0.5.
static ConstantUnion getMod(ConstantUnion X, ConstantUnion Y) {
  if (X.type == BasicType::Float)
    return ConstantUnion::getFloat(X.asFloat() -
                                   Y.asFloat() * std::floor(X.asFloat() / Y.asFloat()));
  if (!Y.value)
    return X;
  return X.type == BasicType::UInt ? ConstantUnion::getUInt(X.value % Y.value)
                                   : ConstantUnion::getInt(floorMod(X.asInt(), Y.asInt()));
}

static float smoothStep(float Edge0, float Edge1, float X) {
  // Clamping T to 0..1 makes the curve flat outside the edges. With edges 0 and 2, X = 0.5 gives T
  // = 0.25 and 0.0625 * 2.5 = 0.15625.
  float T = zgpu::saturateF32((X - Edge0) / (Edge1 - Edge0));
  return T * T * (3 - 2 * T);
}

/// Offset and number of bits come from the shader and may be anything.
static uint32_t getFieldMask(uint32_t Bits) { return Bits >= 32 ? ~0u : (1u << Bits) - 1; }

static ConstantUnion insertBits(ConstantUnion Base, ConstantUnion Insert, uint32_t Offset,
                                uint32_t Bits) {
  // A full-width field replaces the whole word, whatever the offset.
  if (Bits == 32)
    return Insert;
  // Inserting 5 into 0xFFFF at offset 4 with 4 bits has the mask 0xF0 and gives 0xFF5F. Parts of
  // the field above bit 31 are shifted out, and 0 bits make an empty mask that leaves Base
  // unchanged.
  uint32_t Mask = getFieldMask(Bits) << (Offset & 31);
  return {(Base.value & ~Mask) | ((Insert.value << (Offset & 31)) & Mask), Base.type};
}

static ConstantUnion extractBits(ConstantUnion X, uint32_t Offset, uint32_t Bits) {
  // Leaves early since extending the sign from a field of 0 bits would shift by 32, which is
  // undefined.
  if (!Bits)
    return {0, X.type};
  uint32_t Field = (X.value >> (Offset & 31)) & getFieldMask(Bits);
  // The top bit of the field becomes the sign: 4 bits at offset 4 of 0xF0 are 15 as UInt but -1 as
  // Int. From 32 bits on there is nothing to extend.
  if (X.type == BasicType::Int && Bits < 32)
    Field = SignExtend32(Field, Bits);
  return {Field, X.type};
}

/// A function that gives a value for each component. False for any other.
static bool foldByComponents(Operator Op, const Argument *A, unsigned I, ConstantUnion &Result) {
  // Z and A[3] may be unfilled. Only operators for which getArgumentCount gives 3 or 4 may read
  // them, so a new case here may need an entry there.
  const Argument &X = A[0], &Y = A[1], &Z = A[2];
  // Computed floats are flushed by getResult, while Same hands on a value without touching it.
  auto Float = [&](float F) {
    Result = getResult(F);
    return true;
  };
  auto Bool = [&](bool B) {
    Result = ConstantUnion::getBool(B);
    return true;
  };
  auto Same = [&](ConstantUnion C) {
    Result = C;
    return true;
  };
  switch (Op) {
  case EOpMul:
    return Float(X.f(I) * Y.f(I));
  case EOpEqual:
  case EOpVectorEqual:
    return Bool(X[I] == Y[I]);
  case EOpNotEqual:
  case EOpVectorNotEqual:
    return Bool(X[I] != Y[I]);
  case EOpLessThan:
    return Bool(isLess(X[I], Y[I]));
  case EOpGreaterThan:
    return Bool(isLess(Y[I], X[I]));
  case EOpLessThanEqual:
    return Bool(isLessEqual(X[I], Y[I]));
  case EOpGreaterThanEqual:
    return Bool(isLessEqual(Y[I], X[I]));
  case EOpAtan:
    // The form with two arguments, y before x as in atan2; the one with a single argument is in
    // getFloatFunction.
    return Float(std::atan2(X.f(I), Y.f(I)));
  case EOpPow:
    return Float(std::pow(X.f(I), Y.f(I)));
  case EOpMod:
  case EOpIntMod:
    return Same(getMod(X[I], Y[I]));
  case EOpMin:
    return Same(getMin(X[I], Y[I]));
  case EOpMax:
    return Same(getMax(X[I], Y[I]));
  case EOpClamp:
    // The upper bound is applied last and wins when the bounds are crossed: clamp(5, 8, 3) is
    // min(8, 3) = 3.
    return Same(getMin(getMax(X[I], Y[I]), Z[I]));
  case EOpMix:
    // Other types than float give false, and the call stays unfolded. For 2, 6 and 0.25 the value
    // is 1.5 + 1.5 = 3.
    return X[I].type == BasicType::Float && Float(Y.f(I) * Z.f(I) + X.f(I) * (1 - Z.f(I)));
  case EOpMixSelect:
    return Same(Z[I].asBool() ? Y[I] : X[I]);
  case EOpStep:
    // The edge is the first argument; the comparison becomes 1 or 0, with 1 at the edge itself.
    return Float(X.f(I) <= Y.f(I));
  case EOpSmoothStep:
    return Float(smoothStep(X.f(I), Y.f(I), Z.f(I)));
  case EOpLdexp:
    return Float(std::ldexp(double(X.f(I)), Y[I].asInt()));
  case EOpFma:
    return Float(zgpu::multiplyAddF32(X.f(I), Y.f(I), Z.f(I)));
  case EOpBitfieldInsert:
    // Offset and number of bits are single values for all components, so they are read at index 0.
    return Same(insertBits(X[I], Y[I], Z[0].value, A[3][0].value));
  case EOpBitfieldExtract:
    return Same(extractBits(X[I], Y[0].value, Z[0].value));
  default:
    return false;
  }
}

static unsigned getArgumentCount(Operator Op) {
  switch (Op) {
  case EOpBitfieldInsert:
    return 4;
  case EOpClamp:
  case EOpMix:
  case EOpMixSelect:
  case EOpSmoothStep:
  case EOpFma:
  case EOpBitfieldExtract:
  case EOpFaceForward:
  case EOpRefract:
    return 3;
  // Operators that aren't folded at all also land here; foldByComponents turns them down later.
  default:
    return 2;
  }
}

ConstantUnionNode *TreeBuilder::foldBuiltInCall(Operator Op,
                                                const PoolVector<IntermNode *> &Operands) {
  // The exact count guarantees that each argument an operator reads is filled, and at most 4 fit
  // into A. Calls with one argument are the business of foldUnary.
  if (Operands.size() < 2 || Operands.size() != getArgumentCount(Op))
    return nullptr;
  Argument A[4];
  unsigned Count = 0;
  for (unsigned I = 0; I < Operands.size(); ++I) {
    ConstantUnionNode *Node = Operands[I]->getAsConstantUnion();
    // One argument without a known value is enough to keep the call as an operation.
    if (!Node || !Node->getCells() || Node->isArray() || Node->isStruct())
      return nullptr;
    A[I] = {Node->getCells(), Node->getElementSize()};
    // Offset and number of bits of an insertion don't decide how long the result is.
    if (Op != EOpBitfieldInsert || I < 2)
      Count = std::max(Count, A[I].Count);
  }
  const Argument &X = A[0], &Y = A[1], &Z = A[2];
  auto *First = Operands[0]->getAsConstantUnion();
  auto Make = [&](ArrayRef<ConstantUnion> Result, const GlslType &Type) {
    Cells Copy = newConstantCells(Result.size());
    llvm::copy(Result, Copy);
    return new ConstantUnionNode(Copy, Type, First->getLine());
  };
  // Taking the type from the result and not from an argument makes comparisons of floats into
  // vectors of bools.
  auto MakeVector = [&](ArrayRef<ConstantUnion> Result) {
    return Make(Result, GlslType(Result[0].type, EvqConst, Result.size()));
  };
  auto MakeFloats = [&](unsigned N, function_ref<float(unsigned)> Get) {
    SmallVector<ConstantUnion, 4> Result;
    for (unsigned I = 0; I < N; ++I)
      Result.push_back(ConstantUnion::getFloat(Get(I)));
    return MakeVector(Result);
  };

  // Each argument is a scalar or as long as the longest.
  bool Fits = all_of(makeArrayRef(A, Operands.size()),
                     [&](const Argument &Arg) { return Arg.Count == 1 || Arg.Count == Count; });

  switch (Op) {
  case EOpDistance:
    // Fits is tested first because the loop indexes Y by the length of X.
    return Fits ? MakeFloats(1,
                             [&](unsigned) {
                               float Sum = 0;
                               for (unsigned I = 0; I < X.Count; ++I)
                                 Sum += (X.f(I) - Y.f(I)) * (X.f(I) - Y.f(I));
                               return std::sqrt(Sum);
                             })
                : nullptr;
  case EOpDot:
    return MakeVector(ConstantUnion::getFloat(dot(X.all(), Y.all())));
  case EOpCross:
    if (X.Count != 3 || Y.Count != 3)
      return nullptr;
    return MakeFloats(3, [&](unsigned I) {
      // The two other axes in cyclic order: component 0 uses 1 and 2, component 1 uses 2 and 0.
      unsigned J = (I + 1) % 3, K = (I + 2) % 3;
      return X.f(J) * Y.f(K) - Y.f(J) * X.f(K);
    });
  case EOpFaceForward: {
    bool Keep = dot(Z.all(), Y.all()) < 0;
    return MakeFloats(X.Count, [&](unsigned I) { return Keep ? X.f(I) : -X.f(I); });
  }
  case EOpReflect: {
    // Y is the normal and is expected to have length 1. For (1, -1) and the normal (0, 1) the
    // projection is -1 and the result (1, 1).
    float Projection = dot(Y.all(), X.all());
    return MakeFloats(X.Count, [&](unsigned I) { return X.f(I) - 2 * Projection * Y.f(I); });
  }
  case EOpRefract: {
    float Eta = Z.f(0), Projection = dot(Y.all(), X.all());
    // Negative K means total reflection, for which GLSL wants a vector of zeros. The test in the
    // lambda also keeps sqrt from a negative number.
    float K = 1 - Eta * Eta * (1 - Projection * Projection);
    return MakeFloats(X.Count, [&](unsigned I) {
      return K < 0 ? 0 : Eta * X.f(I) - (Eta * Projection + std::sqrt(K)) * Y.f(I);
    });
  }
  case EOpOuterProduct: {
    SmallVector<ConstantUnion, 16> Result;
    // X is a column and Y a row, so vectors of 2 and 3 give 3 columns of 2 rows. Columns run
    // outside because the cells are stored that way.
    for (unsigned Column = 0; Column < Y.Count; ++Column)
      for (unsigned Row = 0; Row < X.Count; ++Row)
        Result.push_back(ConstantUnion::getFloat(X.f(Row) * Y.f(Column)));
    return Make(Result, getConstMatrix(Y.Count, X.Count));
  }
  default:
    break;
  }

  // The functions above deal with lengths on their own; the loop below reads each argument up to
  // Count and depends on this.
  if (!Fits)
    return nullptr;
  SmallVector<ConstantUnion, 16> Result(Count);
  for (unsigned I = 0; I < Count; ++I)
    if (!foldByComponents(Op, A, I, Result[I]))
      return nullptr;
  // The product by components of two matrices arrives here as a flat list and gets its shape back
  // from the first argument; MakeVector would make one long vector of it.
  if (Op == EOpMul && First->isMatrix())
    return Make(Result, getConstMatrix(First->getNominalSize(), First->getMatrixRows()));
  return MakeVector(Result);
}

} // namespace zcc
