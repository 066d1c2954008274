//===- SimpleFunctions.cpp - Functions of single components -------------------===//
//
// Each component of the result depends on the same component of the arguments, mostly
// by one intrinsic or one comparison. A scalar argument goes with each component of the
// others.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/CodeGenHelper.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// The operand's components, each changed by Change.
Operand *CodeGenHelper::mapComponents(Operand *O, function_ref<Value *(Value *)> Change) {
  LLVMOperand Source = getOperandValue(O), Result;
  for (int I = 0; I < Source.mSize; ++I)
    Result.set(I, Change(Source.mValues[I]));
  Operand *New = createOperandWithWidth(Result, O->getWidth(), O->isInt(), O->isUint());
  if (O->isMatrix())
    makeMatrix(New, Source);
  return New;
}

Operand *CodeGenHelper::generateOneOpndIntrinsic(Operand *O, unsigned Operator, bool ForceUint,
                                                 bool ForceInt) {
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
  if (Operator == EOpAbs && (IsInt || IsUint))
    return generateAbs(O);

  Operand *Result = mapComponents(O, [&](Value *V) -> Value * {
    Type *Ty = V->getType();
    if (!Ty->isIntegerTy())
      return callIntrinsic(Found->ID, Ty, V);
    // The sign of an integer: no conversion, so that large ones keep theirs.
    assert(Operator == EOpSign && "isInt");
    if (O->getWidth() == E_WIDTH_QUARTER)
      V = normalize8BitValue(V, IsUint);
    Constant *Zero = Constant::getNullValue(Ty), *One = ConstantInt::get(Ty, 1);
    Value *Positive = createSelect(createCmp(CmpInst::ICMP_NE, V, Zero), One, Zero);
    return IsUint ? Positive
                  : createSelect(createCmp(CmpInst::ICMP_SLT, V, Zero),
                                 Constant::getAllOnesValue(Ty), Positive);
  });
  Result->set(OperandFlag::Int, IsInt);
  Result->set(OperandFlag::Uint, IsUint);
  return Result;
}

Operand *CodeGenHelper::generateAbs(Operand *O) {
  return mapComponents(O, [&](Value *V) -> Value * {
    if (V->getType()->isFloatingPointTy())
      return callIntrinsic(Intrinsic::zgpu_absneg, V->getType(), {V, mConstI32Zero});
    if (O->getWidth() == E_WIDTH_QUARTER)
      V = signExtend8BitValue(V);
    return callIntrinsic(Intrinsic::zgpu_iabsneg, V->getType(), {V, mConstI32Zero});
  });
}

Operand *CodeGenHelper::generateTwoOpndIntrinsic(Operand *X, Operand *Y, unsigned Operator,
                                                 bool NaNAware, bool ForceUint, bool ForceInt) {
  assert((Operator == EOpMin || Operator == EOpMax) &&
         "Operator not handled yet in generateTwoOpndIntrinsic");
  bool IsForced = ForceUint || ForceInt, IsMax = Operator == EOpMax;
  bool IsUint = IsForced ? ForceUint : X->isUint(), IsInt = IsForced ? ForceInt : X->isInt();
  LLVMOperand A, B, Result;
  int Width = getBinaryOperandValues(X, Y, A, B);
  static constexpr unsigned IDs[3][2] = {{Intrinsic::zgpu_min, Intrinsic::zgpu_max},
                                         {Intrinsic::zgpu_imin, Intrinsic::zgpu_imax},
                                         {Intrinsic::zgpu_umin, Intrinsic::zgpu_umax}};
  unsigned ID = IDs[IsUint ? 2 : IsInt][IsMax];
  for (int I = 0, Count = std::max(A.mSize, B.mSize); I < Count; ++I) {
    Value *L = A.mValues[A.mSize > 1 ? I : 0], *R = B.mValues[B.mSize > 1 ? I : 0];
    if (Width == E_WIDTH_QUARTER) {
      L = normalize8BitValue(L, IsUint);
      R = normalize8BitValue(R, IsUint);
    }
    Value *V = callIntrinsic(ID, L->getType(), {L, R});
    if (NaNAware) {
      assert(!IsInt && !IsUint &&
             "Operands must be a scalar or vector whose component type is floating-point");
      V = createSelect(createCmp(CmpInst::FCMP_UNO, L, L), R, V);
      V = createSelect(createCmp(CmpInst::FCMP_UNO, R, R), L, V);
    }
    Result.set(I, V);
  }
  return createOperandWithWidth(Result, Width, IsInt, IsUint);
}

/// Are all components this number? A negative zero counts as zero.
static bool isConstantFloat(const Operand *O, double Number) {
  const LLVMOperand &Record = *O->getLLVMOperand();
  return Record.mSize > 0 && !Record.mAddrPointer &&
         all_of(makeArrayRef(Record.mValues, Record.mSize), [&](Value *V) {
           auto *C = dyn_cast_or_null<ConstantFP>(V);
           return C && (C->isExactlyValue(Number) || (Number == 0 && C->isZero()));
         });
}

Operand *CodeGenHelper::generateClamp(Operand *X, Operand *Low, Operand *High, bool NaNAware,
                                      bool ForceUint, bool ForceInt) {
  if (!X->isInteger() && !NaNAware && isConstantFloat(Low, 0) && isConstantFloat(High, 1))
    return generateOneOpndIntrinsic(X, EOpClamp);
  Operand *Raised = generateTwoOpndIntrinsic(X, Low, EOpMax, NaNAware, ForceUint, ForceInt);
  return generateTwoOpndIntrinsic(Raised, High, EOpMin, NaNAware, ForceUint, ForceInt);
}

Operand *CodeGenHelper::generateFma(Operand *A, Operand *B, Operand *C) {
  assert(!A->isInteger() && "no int type for fma.");
  LLVMOperand X, Y, Z = getOperandValue(C), Result;
  int Width = getBinaryOperandValues(A, B, X, Y);
  if (Width < C->getWidth() && !isAdaptable(C, Z)) {
    Width = C->getWidth();
    convertRecord(X, mFloat32Ty, true, true);
    convertRecord(Y, mFloat32Ty, true, true);
  }
  Type *Ty = X.mValues[0]->getType();
  for (int I = 0, Count = std::max({X.mSize, Y.mSize, Z.mSize}); I < Count; ++I)
    Result.set(I,
               callIntrinsic(Intrinsic::zgpu_mad, Ty,
                             {X.mValues[X.mSize > 1 ? I : 0], Y.mValues[Y.mSize > 1 ? I : 0],
                              createImplicitCast(Z.mValues[Z.mSize > 1 ? I : 0], Ty, true, true)}));
  return createOperandWithWidth(Result, Width, false, false);
}

Operand *CodeGenHelper::generateBitwiseNot(Operand *O) {
  return mapComponents(O, [&](Value *V) {
    return createBinaryOp(Instruction::Xor, V, Constant::getAllOnesValue(V->getType()));
  });
}

//===----------------------------------------------------------------------===//
// Truth values
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::mapToBools(Operand *O, function_ref<Value *(Value *)> Test) {
  LLVMOperand Source = getOperandValue(O), Result;
  for (int I = 0; I < Source.mSize; ++I)
    Result.set(I, Test(Source.mValues[I]));
  Operand *New = createOperandWithWidth(Result, E_WIDTH_SINGLE, true, true);
  New->set(OperandFlag::Bool);
  return New;
}

Operand *CodeGenHelper::convertToBoolVector(Operand *O) {
  return mapToBools(O, [&](Value *V) { return convertToBool(V); });
}

Operand *CodeGenHelper::generateLogicalNot(Operand *O) {
  return mapToBools(O, [&](Value *V) { return convertToBool(V, true); });
}

Operand *CodeGenHelper::generateIsNan(Operand *O) {
  return mapToBools(O, [&](Value *V) { return createCmp(CmpInst::FCMP_UNE, V, V); });
}

Operand *CodeGenHelper::generateIsInf(Operand *O) {
  return mapToBools(O, [&](Value *V) { return mIREmitter.createIsInf(V); });
}

Operand *CodeGenHelper::generateAnyAll(Operand *O, unsigned Operator) {
  assert((Operator == EOpAny || Operator == EOpAll) && "theOP == EOpAny || theOP == EOpAll");
  LLVMOperand Source = getOperandValue(O);
  Value *Result = nullptr;
  for (int I = 0; I < Source.mSize; ++I) {
    Value *V = convertToBool(Source.mValues[I]);
    Result =
        Result ? createBinaryOp(Operator == EOpAny ? Instruction::Or : Instruction::And, Result, V)
               : V;
  }
  return createBool(Result, O->getWidth());
}

//===----------------------------------------------------------------------===//
// Choice
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::generateSelect(Value *Condition, Operand *A, Operand *B) {
  return selectComponents(createBool(Condition), A, B);
}

Operand *CodeGenHelper::selectComponents(Operand *Condition, Operand *A, Operand *B) {
  LLVMOperand C = getOperandValue(Condition), X, Y, Result;
  int Width = getBinaryOperandValues(A, B, X, Y);
  for (int I = 0, Count = std::max(X.mSize, Y.mSize); I < Count; ++I)
    Result.set(I, createSelect(convertToBool(C.mValues[C.mSize > 1 ? I : 0]),
                               X.mValues[X.mSize > 1 ? I : 0], Y.mValues[Y.mSize > 1 ? I : 0]));
  bool IsInteger = Result.mValues[0]->getType()->isIntegerTy();
  Operand *O =
      createOperandWithWidth(Result, Width, IsInteger && !A->isUint(), IsInteger && A->isUint());
  O->set(OperandFlag::Bool, A->isBool() && B->isBool());
  if (A->isMatrix())
    makeMatrix(O, X);
  return O;
}

//===----------------------------------------------------------------------===//
// ++ and --
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::generateIncDec(Operand *O, unsigned Operator) {
  assert(Operator >= EOpPostIncrement && Operator <= EOpPreDecrement &&
         "impossible unary operator");
  bool IsPre = Operator == EOpPreIncrement || Operator == EOpPreDecrement;
  bool IsIncrement = Operator == EOpPostIncrement || Operator == EOpPreIncrement;
  LLVMOperand Old = getOperandValue(O), New;
  for (int I = 0; I < Old.mSize; ++I) {
    Type *Ty = Old.mValues[I]->getType();
    bool IsInteger = Ty->isIntegerTy();
    Instruction::BinaryOps Op = IsIncrement ? (IsInteger ? Instruction::Add : Instruction::FAdd)
                                            : (IsInteger ? Instruction::Sub : Instruction::FSub);
    New.set(I, createBinaryOp(Op, Old.mValues[I],
                              IsInteger ? ConstantInt::get(Ty, 1) : ConstantFP::get(Ty, 1.0)));
  }
  auto MakeOperand = [&](LLVMOperand &Record) {
    Operand *Result = createOperandWithWidth(Record, O->getWidth(), O->isInt(), O->isUint());
    if (O->isMatrix())
      makeMatrix(Result, Old);
    return Result;
  };
  generateAssignment(O, MakeOperand(New));
  return MakeOperand(IsPre ? New : Old);
}

} // namespace zcc
