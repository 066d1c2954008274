//===- SimpleFunctions.cpp - Functions of single components -------------------===//
//
// Each component of the result depends on the same component of the arguments, mostly
// by one intrinsic or one comparison. A scalar argument goes with each component of the
// others.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// The operand's components, each changed by Change.
Operand *mapComponents(CodeGenHelper &Builder, Operand *O, function_ref<Value *(Value *)> Change) {
  LLVMOperand Source = Builder.getOperandValue(O), Result;
  for (int I = 0; I < Source.mSize; ++I)
    Result.set(I, Change(Source.mValues[I]));
  // The new operand takes width and signedness from O, so Change has to return values that fit
  // them. A caller that wants other flags sets them afterwards, as generateOneOpndIntrinsic does.
  Operand *New = Builder.createOperandWithWidth(Result, O->getWidth(), O->isInt(), O->isUint());
  if (O->isMatrix())
    makeMatrix(New, Source);
  return New;
}

// Finds the intrinsic in a table and applies it to each component. The operator must be in the
// table, and integers are accepted just for EOpAbs and EOpSign. ForceUint or ForceInt replaces
// both signedness flags of O, so forcing int on an unsigned operand makes it signed here.
Operand *generateOneOpndIntrinsic(CodeGenHelper &Builder, Operand *O, unsigned Operator,
                                  bool ForceUint, bool ForceInt) {
  struct Row {
    unsigned Operator, ID;
  };
  static constexpr Row Rows[] = {{EOpSin, Intrinsic::sin},
                                 {EOpCos, Intrinsic::cos},
                                 {EOpExp2, Intrinsic::exp2},
                                 {EOpLog2, Intrinsic::log2},
                                 {EOpSqrt, Intrinsic::sqrt},
                                 {EOpInverseSqrt, Intrinsic::zgpu_rsq},
                                 {EOpAbs, Intrinsic::fabs},
                                 {EOpSign, Intrinsic::zgpu_sign},
                                 {EOpFloor, Intrinsic::zgpu_floor},
                                 {EOpTrunc, Intrinsic::zgpu_trunc},
                                 {EOpRound, Intrinsic::zgpu_roundne},
                                 {EOpRoundEven, Intrinsic::zgpu_roundne},
                                 {EOpCeil, Intrinsic::zgpu_fceil},
                                 {EOpFract, Intrinsic::zgpu_fract},
                                 {EOpClamp, Intrinsic::zgpu_clamp}};
  auto *Found = find_if(Rows, [&](const Row &R) { return R.Operator == Operator; });
  if (Found == std::end(Rows))
    llvm_unreachable("Operator not handled yet in generateOneOpndIntrinsic");
  bool IsForced = ForceUint || ForceInt;
  bool IsUint = IsForced ? ForceUint : O->isUint(), IsInt = IsForced ? ForceInt : O->isInt();
  // The table's fabs is for floating point; integers leave here and get their own intrinsic.
  if (Operator == EOpAbs && (IsInt || IsUint))
    return generateAbs(Builder, O);

  Operand *Result = mapComponents(Builder, O, [&](Value *V) -> Value * {
    Type *Ty = V->getType();
    if (!Ty->isIntegerTy())
      return Builder.callIntrinsic(Found->ID, Ty, V);
    // The sign of an integer: no conversion, so that large ones keep theirs.
    assert(Operator == EOpSign && "isInt");
    // The bits above the low eight have to be settled by signedness before the comparisons look at
    // them. The normalized value must still have type Ty, because the constants below are made for
    // it.
    if (O->getWidth() == E_WIDTH_QUARTER)
      V = normalize8BitValue(Builder, V, IsUint);
    Constant *Zero = Constant::getNullValue(Ty), *One = ConstantInt::get(Ty, 1);
    // Signed -5 is not zero, which gives 1, and is below zero, which turns it into -1; 7 gives 1
    // and 0 stays 0. For unsigned values the second step is left out, so 0xFFFFFFFF gives 1 and
    // not -1.
    Value *Positive = Builder.createSelect(Builder.createCmp(CmpInst::ICMP_NE, V, Zero), One, Zero);
    return IsUint ? Positive
                  : Builder.createSelect(Builder.createCmp(CmpInst::ICMP_SLT, V, Zero),
                                         Constant::getAllOnesValue(Ty), Positive);
  });
  // mapComponents copied the flags of O; a forced signedness has to replace them.
  Result->set(OperandFlag::Int, IsInt);
  Result->set(OperandFlag::Uint, IsUint);
  return Result;
}

// Goes by the IR type of each component and not by the operand's flags, so it serves floats and
// integers alike.
Operand *generateAbs(CodeGenHelper &Builder, Operand *O) {
  return mapComponents(Builder, O, [&](Value *V) -> Value * {
    if (V->getType()->isFloatingPointTy())
      return Builder.callIntrinsic(Intrinsic::zgpu_absneg, V->getType(),
                                   {V, Builder.mConstI32Zero});
    // The sign of a byte is in bit 7. Extended, 0xFB is -5 and gives 5; read as 251 it would stay
    // as it is.
    if (O->getWidth() == E_WIDTH_QUARTER)
      V = signExtend8BitValue(Builder, V);
    return Builder.callIntrinsic(Intrinsic::zgpu_iabsneg, V->getType(), {V, Builder.mConstI32Zero});
  });
}

// Minimum or maximum, component by component, with a scalar on either side repeated. Unless
// forced, signedness is taken from X alone, so callers with mixed operands have to force it.
Operand *generateTwoOpndIntrinsic(CodeGenHelper &Builder, Operand *X, Operand *Y, unsigned Operator,
                                  bool NaNAware, bool ForceUint, bool ForceInt) {
  assert((Operator == EOpMin || Operator == EOpMax) &&
         "Operator not handled yet in generateTwoOpndIntrinsic");
  bool IsForced = ForceUint || ForceInt, IsMax = Operator == EOpMax;
  bool IsUint = IsForced ? ForceUint : X->isUint(), IsInt = IsForced ? ForceInt : X->isInt();
  LLVMOperand A, B, Result;
  int Width = getBinaryOperandValues(Builder, X, Y, A, B);
  static constexpr unsigned IDs[3][2] = {{Intrinsic::zgpu_min, Intrinsic::zgpu_max},
                                         {Intrinsic::zgpu_imin, Intrinsic::zgpu_imax},
                                         {Intrinsic::zgpu_umin, Intrinsic::zgpu_umax}};
  // The row is 0 for floats, 1 for int and 2 for uint, and uint wins if both flags are set. An
  // unsigned maximum reads IDs[2][1], which is zgpu_umax.
  unsigned ID = IDs[IsUint ? 2 : IsInt][IsMax];
  for (int I = 0, Count = std::max(A.mSize, B.mSize); I < Count; ++I) {
    Value *L = A.mValues[A.mSize > 1 ? I : 0], *R = B.mValues[B.mSize > 1 ? I : 0];
    if (Width == E_WIDTH_QUARTER) {
      L = normalize8BitValue(Builder, L, IsUint);
      R = normalize8BitValue(Builder, R, IsUint);
    }
    Value *V = Builder.callIntrinsic(ID, L->getType(), {L, R});
    // A value is unordered with itself just when it is NaN. If L is NaN and R is 2, the first
    // select gives 2 and the second keeps it; with the two swapped, the second select gives 2. If
    // both are NaN, the result is NaN.
    if (NaNAware) {
      assert(!IsInt && !IsUint &&
             "Operands must be a scalar or vector whose component type is floating-point");
      V = Builder.createSelect(Builder.createCmp(CmpInst::FCMP_UNO, L, L), R, V);
      V = Builder.createSelect(Builder.createCmp(CmpInst::FCMP_UNO, R, R), L, V);
    }
    Result.set(I, V);
  }
  return Builder.createOperandWithWidth(Result, Width, IsInt, IsUint);
}

/// Are all components this number? A negative zero counts as zero.
static bool isConstantFloat(const Operand *O, double Number) {
  const LLVMOperand &Record = *O->getLLVMOperand();
  // The size is tested because all_of holds for an empty range. A record with an address stands
  // for memory and not for constants.
  return Record.mSize > 0 && !Record.mAddrPointer &&
         all_of(makeArrayRef(Record.mValues, Record.mSize), [&](Value *V) {
           auto *C = dyn_cast_or_null<ConstantFP>(V);
           // isExactlyValue compares bit patterns, so -0.0 needs the separate test with isZero.
           return C && (C->isExactlyValue(Number) || (Number == 0 && C->isZero()));
         });
}

// Raises to Low first and lowers to High last, so High wins if the bounds are crossed: clamp(5, 8,
// 3) gives 8, then 3. With NaNAware a NaN in X becomes Low in the first step.
Operand *generateClamp(CodeGenHelper &Builder, Operand *X, Operand *Low, Operand *High,
                       bool NaNAware, bool ForceUint, bool ForceInt) {
  // Bounds of 0 and 1 on a float need one intrinsic instead of two. That path has no selects for
  // NaN, so NaNAware has to take the long way.
  if (!X->isInteger() && !NaNAware && isConstantFloat(Low, 0) && isConstantFloat(High, 1))
    return generateOneOpndIntrinsic(Builder, X, EOpClamp);
  Operand *Raised =
      generateTwoOpndIntrinsic(Builder, X, Low, EOpMax, NaNAware, ForceUint, ForceInt);
  return generateTwoOpndIntrinsic(Builder, Raised, High, EOpMin, NaNAware, ForceUint, ForceInt);
}

// A and B are brought to a common width first, then C is fitted to them or they to C. Scalars are
// repeated over the components of the others.
Operand *generateFma(CodeGenHelper &Builder, Operand *A, Operand *B, Operand *C) {
  assert(!A->isInteger() && "no int type for fma.");
  LLVMOperand X, Y, Z = Builder.getOperandValue(C), Result;
  int Width = getBinaryOperandValues(Builder, A, B, X, Y);
  // If C is wider and cannot be adapted, the factors are raised to 32 bits, so that C does not
  // lose precision. Otherwise C is cast to the type of the factors below.
  if (Width < C->getWidth() && !isAdaptable(Builder, C, Z)) {
    Width = C->getWidth();
    convertRecord(Builder, X, Builder.mFloat32Ty, true, true);
    convertRecord(Builder, Y, Builder.mFloat32Ty, true, true);
  }
  // Read after the conversion above, so that the intrinsic and the cast of C follow the raised
  // type.
  Type *Ty = X.mValues[0]->getType();
  for (int I = 0, Count = std::max({X.mSize, Y.mSize, Z.mSize}); I < Count; ++I)
    Result.set(I,
               Builder.callIntrinsic(
                   Intrinsic::zgpu_mad, Ty,
                   {X.mValues[X.mSize > 1 ? I : 0], Y.mValues[Y.mSize > 1 ? I : 0],
                    Builder.createImplicitCast(Z.mValues[Z.mSize > 1 ? I : 0], Ty, true, true)}));
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

// Exclusive or with all ones flips each bit: 0x0000000F becomes 0xFFFFFFF0 in 32 bits.
Operand *generateBitwiseNot(CodeGenHelper &Builder, Operand *O) {
  return mapComponents(Builder, O, [&](Value *V) {
    return Builder.createBinaryOp(Instruction::Xor, V, Constant::getAllOnesValue(V->getType()));
  });
}

//===----------------------------------------------------------------------===//
// Truth values
//===----------------------------------------------------------------------===//

static Operand *mapToBools(CodeGenHelper &Builder, Operand *O,
                           function_ref<Value *(Value *)> Test) {
  LLVMOperand Source = Builder.getOperandValue(O), Result;
  for (int I = 0; I < Source.mSize; ++I)
    Result.set(I, Test(Source.mValues[I]));
  // Truth values have single width whatever the width of O, and carry both integer flags besides
  // Bool. The shape of a matrix is not kept.
  Operand *New = Builder.createOperandWithWidth(Result, E_WIDTH_SINGLE, true, true);
  New->set(OperandFlag::Bool);
  return New;
}

Operand *convertToBoolVector(CodeGenHelper &Builder, Operand *O) {
  return mapToBools(Builder, O, [&](Value *V) { return Builder.convertToBool(V); });
}

Operand *generateLogicalNot(CodeGenHelper &Builder, Operand *O) {
  return mapToBools(Builder, O, [&](Value *V) { return Builder.convertToBool(V, true); });
}

// A NaN is the one value that is not equal to itself, so comparing V with V is enough.
Operand *generateIsNan(CodeGenHelper &Builder, Operand *O) {
  return mapToBools(Builder, O,
                    [&](Value *V) { return Builder.createCmp(CmpInst::FCMP_UNE, V, V); });
}

Operand *generateIsInf(CodeGenHelper &Builder, Operand *O) {
  return mapToBools(Builder, O, [&](Value *V) { return Builder.mIREmitter.createIsInf(V); });
}

// Folds the components from left to right, starting with the first, so O needs at least one. For
// (true, false, true) Or gives true and And gives false. The result is one truth value with the
// width of O.
Operand *generateAnyAll(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  assert((Operator == EOpAny || Operator == EOpAll) && "theOP == EOpAny || theOP == EOpAll");
  LLVMOperand Source = Builder.getOperandValue(O);
  Value *Result = nullptr;
  for (int I = 0; I < Source.mSize; ++I) {
    Value *V = Builder.convertToBool(Source.mValues[I]);
    Result = Result ? Builder.createBinaryOp(
                          Operator == EOpAny ? Instruction::Or : Instruction::And, Result, V)
                    : V;
  }
  return createBool(Builder, Result, O->getWidth());
}

//===----------------------------------------------------------------------===//
// Choice
//===----------------------------------------------------------------------===//

Operand *generateSelect(CodeGenHelper &Builder, Value *Condition, Operand *A, Operand *B) {
  // The condition becomes an operand of one component, which selectComponents repeats. Both sides
  // are read whatever the condition is.
  return selectComponents(Builder, createBool(Builder, Condition), A, B);
}

// The condition has either one component for the whole choice or one for each component of the
// result. A and B are brought to a common width first, and either may be a scalar.
Operand *selectComponents(CodeGenHelper &Builder, Operand *Condition, Operand *A, Operand *B) {
  LLVMOperand C = Builder.getOperandValue(Condition), X, Y, Result;
  int Width = getBinaryOperandValues(Builder, A, B, X, Y);
  // The count comes from A and B and not from the condition. A vector condition therefore needs a
  // vector on at least one side, or just its first component would be used.
  for (int I = 0, Count = std::max(X.mSize, Y.mSize); I < Count; ++I)
    Result.set(I, Builder.createSelect(Builder.convertToBool(C.mValues[C.mSize > 1 ? I : 0]),
                                       X.mValues[X.mSize > 1 ? I : 0],
                                       Y.mValues[Y.mSize > 1 ? I : 0]));
  // Integer or float is read from the chosen values, as A and B may have been converted.
  // Signedness then follows A.
  bool IsInteger = Result.mValues[0]->getType()->isIntegerTy();
  Operand *O = Builder.createOperandWithWidth(Result, Width, IsInteger && !A->isUint(),
                                              IsInteger && A->isUint());
  // A choice between a truth value and a number is a number, so both sides must be Bool.
  O->set(OperandFlag::Bool, A->isBool() && B->isBool());
  if (A->isMatrix())
    makeMatrix(O, X);
  return O;
}

//===----------------------------------------------------------------------===//
// ++ and --
//===----------------------------------------------------------------------===//

Operand *generateIncDec(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  assert(getKind(zcc::Operator(Operator)) == OperatorKind::Step && "impossible unary operator");
  bool IsPre = Operator == EOpPreIncrement || Operator == EOpPreDecrement;
  bool IsIncrement = Operator == EOpPostIncrement || Operator == EOpPreIncrement;
  LLVMOperand Old = Builder.getOperandValue(O), New;
  // The step is 1 or 1.0 by the type of each component, so vectors and matrices change in all
  // their components.
  for (int I = 0; I < Old.mSize; ++I) {
    Type *Ty = Old.mValues[I]->getType();
    bool IsInteger = Ty->isIntegerTy();
    Instruction::BinaryOps Op = IsIncrement ? (IsInteger ? Instruction::Add : Instruction::FAdd)
                                            : (IsInteger ? Instruction::Sub : Instruction::FSub);
    New.set(I,
            Builder.createBinaryOp(Op, Old.mValues[I],
                                   IsInteger ? ConstantInt::get(Ty, 1) : ConstantFP::get(Ty, 1.0)));
  }
  // Called once for the assignment and once for the result, so ++x returns an operand of its own
  // and not the one that was assigned. Old supplies the matrix shape in both cases.
  auto MakeOperand = [&](LLVMOperand &Record) {
    Operand *Result =
        Builder.createOperandWithWidth(Record, O->getWidth(), O->isInt(), O->isUint());
    if (O->isMatrix())
      makeMatrix(Result, Old);
    return Result;
  };
  generateAssignment(Builder, O, MakeOperand(New));
  return MakeOperand(IsPre ? New : Old);
}

} // namespace zcc
