//===- BinaryOperators.cpp - Arithmetic, bits and shifts --------------------===//
//
// Both operands are loaded, brought to one type, and combined component by component.
// A scalar goes with each component of a vector. Compound assignments have codes of
// their own; the caller stores the result.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"
#include "Optimizer/Support/MediumNumbers.h"
#include "Request/CompileData.h"
#include "llvm/IR/PatternMatch.h"
#include <cmath>

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// One type for two operands
//===----------------------------------------------------------------------===//

/// Does the operand take the width of the other one? Constants do; literals only when asked to.
bool isAdaptable(const CodeGenHelper &Builder, const Operand *O, const LLVMOperand &Record) {
  return (O->has(OperandFlag::Constant) ||
          (O->has(OperandFlag::AdaptableWidth) &&
           Builder.getCompileData().ChangeLiteralConstPrecisionInBinaryOps)) &&
         keepsValue(Record);
}

/// Loads an operand, in Block when one is given.
static LLVMOperand loadForOperator(CodeGenHelper &Builder, Operand *O, BasicBlock *Block) {
  BasicBlock *Current = Builder.getCurrentBlock();
  if (Block && Block != Current)
    Builder.setInsertBlock(Block);
  LLVMOperand Record = Builder.getOperandValue(O);
  if (O->isBool()) {
    for (int I = 0; I < Record.mSize; ++I)
      if (Record.mValues[I])
        Record.mValues[I] = Builder.convertToBool(Record.mValues[I]);
    Record.mMap = nullptr;
    O->set(OperandFlag::Int);
  }
  if (Block && Block != Current)
    Builder.setInsertBlock(Current);
  return Record;
}

static Type *getValueType(const LLVMOperand &Record) {
  return (Record.mValues[0] ? Record.mValues[0] : Record.mMap)->getType();
}

void convertRecord(CodeGenHelper &Builder, LLVMOperand &Record, Type *Ty, bool SourceSigned,
                   bool DestinationSigned, BasicBlock *Block) {
  for (int I = 0; I < Record.mSize; ++I)
    // A scalar that was repeated is converted once.
    if (I && Record.mValues[I] == Record.mValues[0])
      continue;
    else if (Value *Old = Record.mValues[I]) {
      Value *New = Builder.createImplicitCast(Old, Ty, SourceSigned, DestinationSigned, Block);
      for (int K = Record.mSize - 1; K >= I; --K)
        if (Record.mValues[K] == Old)
          Record.mValues[K] = New;
    }
  Record.mMap = Record.mCombined = nullptr;
}

bool keepsValue(const LLVMOperand &Record) {
  return all_of(makeArrayRef(Record.mValues, Record.mSize), [](const Value *V) {
    if (zgpu::getMediumNumber(V))
      return true;
    if (auto *Float = dyn_cast_or_null<ConstantFP>(V))
      return Float->isInfinity() ||
             std::fabs(Float->getValueAPF().convertToDouble()) <= zgpu::LargestHalf;
    auto *Number = dyn_cast_or_null<ConstantInt>(V);
    return Number ? Number->getValue().isSignedIntN(16) : !V || isa<UndefValue>(V);
  });
}

int getBinaryOperandValues(CodeGenHelper &Builder, Operand *A, Operand *B, LLVMOperand &ARecord,
                           LLVMOperand &BRecord, BasicBlock *ABlock, BasicBlock *BBlock) {
  if (!BBlock)
    BBlock = ABlock;
  ARecord = loadForOperator(Builder, A, ABlock);
  BRecord = loadForOperator(Builder, B, BBlock);

  Type *ATy = getValueType(ARecord), *BTy = getValueType(BRecord);
  bool AdaptA = isAdaptable(Builder, A, ARecord);
  bool AdaptB = isAdaptable(Builder, B, BRecord);
  auto ConvertA = [&] { convertRecord(Builder, ARecord, BTy, A->isInt(), B->isInt(), ABlock); };
  auto ConvertB = [&] { convertRecord(Builder, BRecord, ATy, B->isInt(), A->isInt(), BBlock); };
  if (ATy != BTy && !ATy->isVectorTy() && !BTy->isVectorTy()) {
    if (ATy->isFloatingPointTy() != BTy->isFloatingPointTy())
      ATy->isFloatingPointTy() ? ConvertB() : ConvertA();
    else if (ATy == Builder.mInt1Ty || BTy == Builder.mInt1Ty)
      ATy == Builder.mInt1Ty ? ConvertA() : ConvertB();
    else if (ATy->getScalarSizeInBits() < BTy->getScalarSizeInBits())
      AdaptB && !AdaptA ? ConvertB() : ConvertA();
    else
      AdaptA && !AdaptB ? ConvertA() : ConvertB();
  }

  if (A->getWidth() != B->getWidth() && AdaptA != AdaptB)
    return AdaptA ? B->getWidth() : A->getWidth();
  return std::max(A->getWidth(), B->getWidth());
}

//===----------------------------------------------------------------------===//
// Which operation an operator is
//===----------------------------------------------------------------------===//

namespace {

struct OperatorRow {
  unsigned Operator;
  Instruction::BinaryOps Float, Signed, Unsigned;
};

constexpr OperatorRow OperatorRows[] = {
    {EOpAdd, Instruction::FAdd, Instruction::Add, Instruction::Add},
    {EOpAddAssign, Instruction::FAdd, Instruction::Add, Instruction::Add},
    {EOpSub, Instruction::FSub, Instruction::Sub, Instruction::Sub},
    {EOpSubAssign, Instruction::FSub, Instruction::Sub, Instruction::Sub},
    {EOpMul, Instruction::FMul, Instruction::Mul, Instruction::Mul},
    {EOpVectorTimesScalar, Instruction::FMul, Instruction::Mul, Instruction::Mul},
    {EOpMulAssign, Instruction::FMul, Instruction::Mul, Instruction::Mul},
    {EOpVectorTimesScalarAssign, Instruction::FMul, Instruction::Mul, Instruction::Mul},
    {EOpDiv, Instruction::FDiv, Instruction::SDiv, Instruction::UDiv},
    {EOpDivAssign, Instruction::FDiv, Instruction::SDiv, Instruction::UDiv},
    {EOpMod, Instruction::FRem, Instruction::SRem, Instruction::URem},
    {EOpModAssign, Instruction::FRem, Instruction::SRem, Instruction::URem},
    {EOpIntMod, Instruction::FRem, Instruction::SRem, Instruction::URem},
    {EOpRightShift, Instruction::AShr, Instruction::AShr, Instruction::LShr},
    {EOpRightShiftAssign, Instruction::AShr, Instruction::AShr, Instruction::LShr},
    {EOpLogicalRightShift, Instruction::LShr, Instruction::LShr, Instruction::LShr},
    {EOpArithmeticRightShift, Instruction::AShr, Instruction::AShr, Instruction::AShr},
    {EOpLeftShift, Instruction::Shl, Instruction::Shl, Instruction::Shl},
    {EOpLeftShiftAssign, Instruction::Shl, Instruction::Shl, Instruction::Shl},
    {EOpBitwiseAnd, Instruction::And, Instruction::And, Instruction::And},
    {EOpAndAssign, Instruction::And, Instruction::And, Instruction::And},
    {EOpInclusiveOr, Instruction::Or, Instruction::Or, Instruction::Or},
    {EOpInclusiveOrAssign, Instruction::Or, Instruction::Or, Instruction::Or},
    {EOpExclusiveOr, Instruction::Xor, Instruction::Xor, Instruction::Xor},
    {EOpLogicalXor, Instruction::Xor, Instruction::Xor, Instruction::Xor},
    {EOpExclusiveOrAssign, Instruction::Xor, Instruction::Xor, Instruction::Xor},
};

Instruction::BinaryOps findOperation(unsigned Operator, bool IsInt, bool IsUint) {
  auto *Row = find_if(OperatorRows, [&](const OperatorRow &R) { return R.Operator == Operator; });
  if (Row == std::end(OperatorRows))
    llvm_unreachable("binary operator not handled");
  return IsUint ? Row->Unsigned : IsInt ? Row->Signed : Row->Float;
}

bool isShift(Instruction::BinaryOps Op) {
  return Op == Instruction::Shl || Op == Instruction::LShr || Op == Instruction::AShr;
}

bool isIntegerDivision(Instruction::BinaryOps Op) {
  return Op == Instruction::SDiv || Op == Instruction::UDiv || Op == Instruction::SRem ||
         Op == Instruction::URem;
}

} // namespace

//===----------------------------------------------------------------------===//
// The operator
//===----------------------------------------------------------------------===//

/// Turns a division by constants into a multiplication, when each of them has a reciprocal.
static bool invertDivisors(CodeGenHelper &Builder, LLVMOperand &Divisor) {
  SmallVector<Value *, 4> Reciprocals;
  for (int I = 0; I < Divisor.mSize; ++I) {
    Value *V = Divisor.mValues[I];
    const ConstantFP *Medium = zgpu::getMediumNumber(V);
    auto *C = Medium ? Medium : dyn_cast_or_null<ConstantFP>(V);
    if (!C)
      return false;
    APFloat Reciprocal(1 / C->getValueAPF().convertToFloat()), Rounded = Reciprocal;
    bool LosesDigits;
    Rounded.convert(V->getType()->getFltSemantics(), APFloat::rmNearestTiesToEven, &LosesDigits);
    if (!Rounded.isFinite() || Rounded.isDenormal())
      return false;
    Reciprocals.push_back(Builder.createImplicitCast(ConstantFP::get(C->getContext(), Reciprocal),
                                                     V->getType(), true, true));
  }
  copy(Reciprocals, Divisor.mValues);
  Divisor.mMap = nullptr;
  return Divisor.mSize > 0;
}

/// Dividing by 0 gives any value, and so does the smallest number divided by -1. But LLVM takes a
/// division as proof that there is neither, and would change what the shader does before it. So
/// Dividend is divided by 1 then.
static Value *avoidUndefinedQuotient(CodeGenHelper &Builder, Value *&Dividend, Value *Divisor,
                                     bool IsSigned) {
  Type *const Ty = Divisor->getType();
  Constant *One = ConstantInt::get(Ty, 1);
  if (auto *C = dyn_cast<ConstantInt>(Divisor)) {
    if (!IsSigned || !C->isMinusOne())
      return C->isZero() ? One : Divisor;
    Dividend = Builder.createBinaryOp(Instruction::Sub, Constant::getNullValue(Ty), Dividend);
    return One;
  }
  Value *IsUndefined = Builder.createCmp(CmpInst::ICMP_EQ, Divisor, Constant::getNullValue(Ty));
  Constant *Smallest = ConstantInt::get(Ty, APInt::getSignedMinValue(Ty->getIntegerBitWidth()));
  if (IsSigned && (!isa<ConstantInt>(Dividend) || Dividend == Smallest)) {
    Value *Overflows = Builder.createBinaryOp(
        Instruction::And,
        Builder.createCmp(CmpInst::ICMP_EQ, Divisor, Constant::getAllOnesValue(Ty)),
        Builder.createCmp(CmpInst::ICMP_EQ, Dividend, Smallest));
    IsUndefined = Builder.createBinaryOp(Instruction::Or, IsUndefined, Overflows);
  }
  return Builder.createSelect(IsUndefined, One, Divisor);
}

/// A remainder with the sign of the divisor.
static Value *createSignedModulo(CodeGenHelper &Builder, Value *X, Value *Y) {
  Value *SignBit = ConstantInt::get(X->getType(), X->getType()->getIntegerBitWidth() - 1);
  Value *Quotient = Builder.createBinaryOp(Instruction::SDiv, X, Y);
  Value *Rest = Builder.createBinaryOp(Instruction::Sub, X,
                                       Builder.createBinaryOp(Instruction::Mul, Quotient, Y));
  // All ones where rest and divisor have different signs, and where the rest isn't 0.
  Value *Differs = Builder.createBinaryOp(
      Instruction::AShr, Builder.createBinaryOp(Instruction::Xor, Rest, Y), SignBit);
  Value *Negated =
      Builder.createBinaryOp(Instruction::Sub, Constant::getNullValue(X->getType()), Rest);
  Value *IsNotZero = Builder.createBinaryOp(
      Instruction::AShr, Builder.createBinaryOp(Instruction::Xor, Rest, Negated), SignBit);
  Value *Correction = Builder.createBinaryOp(
      Instruction::And, Builder.createBinaryOp(Instruction::And, Differs, IsNotZero), Y);
  return Builder.createBinaryOp(Instruction::Add, Rest, Correction);
}

/// A medium number is kept in 16 bits, though its type has 32. Shifted by 16 or more, only its sign
/// is left, or nothing. The GPU would read the lowest four bits of the distance. LLVM takes the
/// conversions away where it knows that the distance is short.
static Value *createShift(CodeGenHelper &Builder, Instruction::BinaryOps Op, Value *V,
                          Value *Distance) {
  const auto *Known = dyn_cast<ConstantInt>(Distance);
  if (V->getType() == Builder.mInt16Ty && Known && Known->getValue().uge(16)) {
    if (Op != Instruction::AShr)
      return Constant::getNullValue(V->getType());
    Distance = ConstantInt::get(V->getType(), 15);
  }
  if (V->getType() == Builder.mInt16Ty && !Known) {
    const auto Widen = Op == Instruction::AShr ? Instruction::SExt : Instruction::ZExt;
    V = Builder.createBinaryOp(Op, Builder.createCast(Widen, V, Builder.mInt32Ty),
                               Builder.createCast(Instruction::ZExt, Distance, Builder.mInt32Ty));
    return Builder.createCast(Instruction::Trunc, V, Builder.mInt16Ty);
  }
  return Builder.createBinaryOp(Op, V, Distance);
}

/// `x * 1.0` and `x + 0.0` make 0 of a denormal where the shader asks for that, but LLVM would give
/// x. Null for all else.
static Value *flushByIdentity(CodeGenHelper &Builder, Instruction::BinaryOps Op, Value *L,
                              Value *R) {
  using namespace PatternMatch;
  const uint32_t Flushes =
      L->getType()->isHalfTy() ? ShaderFlag::FlushHalfDenormals : ShaderFlag::FlushSingleDenormals;
  if (!(Builder.mShaderFlags & Flushes) || (Op != Instruction::FMul && Op != Instruction::FAdd))
    return nullptr;
  auto IsNeutral = [Op](Value *V) {
    return Op == Instruction::FMul ? match(V, m_FPOne()) : match(V, m_AnyZeroFP());
  };
  Value *X = IsNeutral(R) ? L : IsNeutral(L) ? R : nullptr;
  return X ? Builder.callIntrinsic(zgpu::Intrinsic::zgpu_flush_denorm, X->getType(), X) : nullptr;
}

Operand *generateBinaryOperator(CodeGenHelper &Builder, Operand *A, Operand *B, unsigned Operator,
                                bool Truncate, bool ForceUint, bool ForceInt) {
  LLVMOperand X, Y;
  int Width = getBinaryOperandValues(Builder, A, B, X, Y);
  bool IsForced = ForceUint || ForceInt;
  bool IsUint = IsForced ? ForceUint : A->isUint(), IsInt = IsForced ? ForceInt : A->isInt();
  Instruction::BinaryOps Op = findOperation(Operator, IsInt, IsUint);

  if (A->has(OperandFlag::VectorForm) && B->has(OperandFlag::VectorForm)) {
    Operand *Result = Builder.createOperandWithWidth(
        combineVectors(Builder, Op, X.mMap ? X.mMap : X.mValues[0], Y.mMap ? Y.mMap : Y.mValues[0]),
        Width, IsInt, IsUint);
    Result->set(OperandFlag::VectorForm);
    return Result;
  }

  if (Op == Instruction::FDiv && invertDivisors(Builder, Y))
    Op = Instruction::FMul;

  bool Is8Bit = A->getWidth() == E_WIDTH_QUARTER;
  if (Is8Bit && (isIntegerDivision(Op) || Op == Instruction::AShr || Op == Instruction::LShr))
    for (int I = 0; I < X.mSize; ++I)
      X.mValues[I] = normalize8BitValue(Builder, X.mValues[I],
                                        Op == Instruction::LShr || Op == Instruction::UDiv ||
                                            Op == Instruction::URem);
  if (B->getWidth() == E_WIDTH_QUARTER && (isIntegerDivision(Op) || isShift(Op)))
    for (int I = 0; I < Y.mSize; ++I)
      Y.mValues[I] = normalize8BitValue(
          Builder, Y.mValues[I], isShift(Op) || Op == Instruction::UDiv || Op == Instruction::URem);

  // The GPU has no remainder of 16 signed bits.
  bool IsWidened = Op == Instruction::SRem && X.mValues[0]->getType() == Builder.mInt16Ty;
  if (IsWidened) {
    convertRecord(Builder, X, Builder.mInt32Ty, true, true);
    convertRecord(Builder, Y, Builder.mInt32Ty, true, true);
  }

  // GLSL leaves it open which sign the remainder has.
  bool IsModulo = Operator == EOpIntMod && Op == Instruction::SRem &&
                  (Builder.isVulkanShader() || Builder.getCompileData().EnableSMod);
  bool MayUseRsq =
      Operator == EOpDiv && Op == Instruction::FDiv && Builder.getCompileData().GLAPIType == 1;
  LLVMOperand Result;
  for (int I = 0, Count = X.mSize > 1 ? X.mSize : Y.mSize; I < Count; ++I) {
    Value *L = X.mValues[X.mSize > 1 ? I : 0], *R = Y.mValues[Y.mSize > 1 ? I : 0], *V;
    if (isIntegerDivision(Op))
      R = avoidUndefinedQuotient(Builder, L, R, Op == Instruction::SDiv || Op == Instruction::SRem);
    if (MayUseRsq && zgpu::getIntrinsicID(R) == zgpu::Intrinsic::sqrt) {
      Value *Argument = cast<CallInst>(R)->getArgOperand(0);
      V = Builder.createBinaryOp(
          Instruction::FMul, L,
          Builder.callIntrinsic(zgpu::Intrinsic::zgpu_rsq, Argument->getType(), Argument));
    } else if (IsModulo) {
      V = createSignedModulo(Builder, L, R);
    } else if (isShift(Op)) {
      V = createShift(Builder, Op, L, R);
    } else {
      V = flushByIdentity(Builder, Op, L, R);
      V = V ? V : Builder.createBinaryOp(Op, L, R);
    }
    if (Truncate && !Builder.mBuiltinDeclMode && (Operator == EOpDiv || Operator == EOpDivAssign) &&
        V->getType()->isFloatingPointTy())
      V = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_trunc, V->getType(), V);
    if (IsWidened)
      V = Builder.createCast(Instruction::Trunc, V, Builder.mInt16Ty);
    Result.set(I, V);
  }

  Operand *O = Builder.createOperandWithWidth(Result, Width, IsInt, IsUint);
  if (A->isMatrix() || B->isMatrix())
    makeMatrix(O, A->isMatrix() ? X : Y);
  return O;
}

LLVMOperand combineVectors(CodeGenHelper &Builder, Instruction::BinaryOps Op, Value *L, Value *R) {
  assert(L->getType() == R->getType() && "lhsVal->getType() == rhsVal->getType()");
  assert(L->getType()->isVectorTy() && "lhsVal->getType()->isVectorTy()");
  Value *Vector = UndefValue::get(L->getType());
  for (unsigned I = 0; I < cast<FixedVectorType>(L->getType())->getNumElements(); ++I)
    Vector = Builder.insertElementAt(Vector,
                                     Builder.createBinaryOp(Op, Builder.createExtractElement(L, I),
                                                            Builder.createExtractElement(R, I)),
                                     I);
  LLVMOperand Result(Vector);
  Result.mMap = Vector;
  return Result;
}

/// The operand's components are a matrix of the same shape as Shape.
void makeMatrix(Operand *O, const LLVMOperand &Shape) {
  assert(Shape.mRowSize <= ZGLC_NUM_CHANNELS && Shape.mColSize <= ZGLC_NUM_CHANNELS &&
         "rowSize <= ZGLC_NUM_CHANNELS && colSize <= ZGLC_NUM_CHANNELS");
  O->getLLVMOperand()->mRowSize = Shape.mRowSize;
  O->getLLVMOperand()->mColSize = Shape.mColSize;
  O->set(OperandFlag::Matrix);
}

Operand *createMatrixOperand(CodeGenHelper &Builder, Value *const (&Elements)[4][4],
                             unsigned Columns, unsigned Rows, int Width) {
  assert(Rows <= ZGLC_NUM_CHANNELS && Columns <= ZGLC_NUM_CHANNELS &&
         "rowSize <= ZGLC_NUM_CHANNELS && colSize <= ZGLC_NUM_CHANNELS");
  LLVMOperand Record;
  for (unsigned C = 0; C < Columns; ++C)
    for (unsigned R = 0; R < Rows; ++R)
      if (Elements[C][R])
        Record.set(C * Rows + R, Elements[C][R]);
  Record.mRowSize = Rows;
  Record.mColSize = Columns;
  Operand *O = Builder.createOperandWithWidth(
      Record, Width == E_WIDTH_HALF ? Width : E_WIDTH_SINGLE, false, false);
  O->set(OperandFlag::Matrix);
  return O;
}

Operand *generateNegate(CodeGenHelper &Builder, Operand *O) {
  auto Negate = [&](Value *V) -> Value * {
    Type *Ty = V->getType();
    if (Ty->isFloatingPointTy())
      return Builder.createBinaryOp(Instruction::FSub, ConstantFP::getNegativeZero(Ty), V);
    return Builder.createBinaryOp(Instruction::Sub, Constant::getNullValue(Ty), V);
  };
  LLVMOperand Source = Builder.getOperandValue(O), Result;
  if (O->has(OperandFlag::VectorForm)) {
    Value *Vector = Source.mMap ? Source.mMap : Source.mValues[0];
    assert(Vector->getType()->isVectorTy() && "value->getType()->isVectorTy()");
    for (unsigned I = 0; I < cast<FixedVectorType>(Vector->getType())->getNumElements(); ++I)
      Vector = Builder.insertElementAt(Vector, Negate(Builder.createExtractElement(Vector, I)), I);
    Result = LLVMOperand(Vector);
    Result.mMap = Vector;
  } else {
    for (int I = 0; I < Source.mSize; ++I)
      Result.set(I, Negate(Source.mValues[I]));
  }
  Operand *Negated = Builder.createOperandWithWidth(Result, O->getWidth(), O->isInt(), O->isUint());
  Negated->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  if (O->isMatrix())
    makeMatrix(Negated, Source);
  return Negated;
}

} // namespace zcc
