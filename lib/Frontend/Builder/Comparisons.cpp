//===- Comparisons.cpp - Is it equal, is it less ------------------------------===//
//
// generateVectorCompare gives a truth value for each component, generateCompare a single
// one for values of any type: aggregates are equal when all their parts are.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

namespace {

// The != rows use the unordered FCMP_UNE and the other float predicates are ordered. With a NaN on
// either side, == and the four relations are therefore false and != is true.
struct PredicateRow {
  unsigned Operator;
  CmpInst::Predicate Float, Signed, Unsigned;
};

// Plain and vector forms of == and != have the same predicates, so a caller may pass either form.
// Signedness matters only in the four relational rows; equality of integers has one predicate for
// both columns.
constexpr PredicateRow PredicateRows[] = {
    {EOpEqual, CmpInst::FCMP_OEQ, CmpInst::ICMP_EQ, CmpInst::ICMP_EQ},
    {EOpNotEqual, CmpInst::FCMP_UNE, CmpInst::ICMP_NE, CmpInst::ICMP_NE},
    {EOpVectorEqual, CmpInst::FCMP_OEQ, CmpInst::ICMP_EQ, CmpInst::ICMP_EQ},
    {EOpVectorNotEqual, CmpInst::FCMP_UNE, CmpInst::ICMP_NE, CmpInst::ICMP_NE},
    {EOpLessThan, CmpInst::FCMP_OLT, CmpInst::ICMP_SLT, CmpInst::ICMP_ULT},
    {EOpGreaterThan, CmpInst::FCMP_OGT, CmpInst::ICMP_SGT, CmpInst::ICMP_UGT},
    {EOpLessThanEqual, CmpInst::FCMP_OLE, CmpInst::ICMP_SLE, CmpInst::ICMP_ULE},
    {EOpGreaterThanEqual, CmpInst::FCMP_OGE, CmpInst::ICMP_SGE, CmpInst::ICMP_UGE},
};

// V stands for both operands and must be a scalar: isFloatingPointTy is false for a vector of
// floats, which would end up with an integer predicate. IsUnsigned has no effect on floats. An
// operator without a row is a programming error and not a case to handle.
CmpInst::Predicate findPredicate(unsigned Operator, const Value *V, bool IsUnsigned) {
  auto *Row = find_if(PredicateRows, [&](const PredicateRow &R) { return R.Operator == Operator; });
  if (Row == std::end(PredicateRows))
    llvm_unreachable("wrong compare opcode");
  if (V->getType()->isFloatingPointTy())
    return Row->Float;
  return IsUnsigned ? Row->Unsigned : Row->Signed;
}

/// All parts must be equal, or one must differ.
Instruction::BinaryOps getCombination(unsigned Operator) {
  // For != the parts are joined with Or: (1, 2) != (1, 3) gives false and true, and the pair
  // differs because one part does. And would call the two equal. The relational operators have no
  // such joining rule, so they must not get here.
  assert((Operator == EOpEqual || Operator == EOpNotEqual) && "wrong array compare opcode");
  return Operator == EOpEqual ? Instruction::And : Instruction::Or;
}

} // namespace

/// The result of a comparison.
Operand *createBool(CodeGenHelper &Builder, Value *V, int Width) {
  // V is the truth value itself, while Width is only the precision noted on the operand. A caller
  // that gives no width gets the declared default.
  Operand *Result = Builder.createOperandWithWidth(LLVMOperand(V), Width, true, true);
  Result->set(OperandFlag::Bool);
  return Result;
}

/// An operand for a part of O's aggregate, in memory or as a value.
static Operand *createElementOperand(CodeGenHelper &Builder, const Operand *O, Value *Part,
                                     const GlslType &Ty) {
  // A matrix is recorded through atAddress even when Part is a plain value, as happens when
  // compareMembers passes one taken out of a loaded structure. Other values are split into
  // components, so a vector arrives in generateCompare with mSize above 1.
  LLVMOperand Record;
  if (Part->getType()->isPointerTy() || Ty.isMatrix())
    Record = LLVMOperand::atAddress(Part);
  else
    Record = Builder.scatterVector(Part);
  if (Ty.isMatrix()) {
    Record.mRowSize = Ty.matrixRows;
    Record.mColSize = Ty.nominalSize;
  }
  uint32_t Flags;
  getTypeFlagsForNode(Builder, Ty, Flags);
  // O is null when there is no operand whose flags fit the part; the flags then come from Ty.
  Operand *Element = Builder.createOperand(Record, O ? O->getTypeFlags() : Flags);
  // The flag follows Ty, whatever the inherited flags say. A part that is still an array of
  // matrices must not count as a matrix, because generateCompare has to take it apart further.
  Element->set(OperandFlag::Matrix, Ty.isMatrix() && !Ty.isArray());
  return Element;
}

// Folds the results of the component pairs into one i1 without any branches. For == on (1, 2, 3)
// and (1, 2, 4) the pairs give true, true, false, and And makes that false. Both lists must have
// the same length, since zip would stop at the shorter one.
static Operand *compareComponents(CodeGenHelper &Builder, ArrayRef<Value *> A, ArrayRef<Value *> B,
                                  unsigned Operator, int Width, bool IsInteger) {
  assert(!A.empty() && A.size() == B.size() && "array must contain at least one element");
  Value *Result = nullptr;
  for (auto [X, Y] : zip(A, B)) {
    Value *L = X, *R = Y;
    // Both sides are normalized with the same sign argument. Its choice doesn't matter to the
    // outcome here, because only == and != are joined over components and they ask just whether
    // the two sides match.
    if (Width == E_WIDTH_QUARTER) {
      L = normalize8BitValue(Builder, L, true);
      R = normalize8BitValue(Builder, R, true);
    }
    // Passing true for IsUnsigned is harmless for signed components: the integer columns are the
    // same for == and !=.
    Value *IsEqual = Builder.createCmp(findPredicate(Operator, L, true), L, R);
    Result = Result ? Builder.createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
  }
  return createBool(Builder, Result, Width);
}

// Flattens both matrices into records of scalars, after which they compare like long vectors.
static Operand *compareMatrices(CodeGenHelper &Builder, Operand *A, Operand *B, unsigned Operator) {
  assert(A->isMatrix() && " matrix is expected ");
  LLVMOperand X = loadMatrixIntoRecord(Builder, A), Y = loadMatrixIntoRecord(Builder, B);
  // The values say how wide they are: a structure from a block keeps 32 bits for medium precision.
  Type *XType = X.mValues[0]->getType(), *YType = Y.mValues[0]->getType();
  // A compare instruction needs one type on both sides. If X holds 16-bit values and Y 32-bit
  // ones, X is the record that gets converted. The first value of a record stands for the type of
  // the rest.
  if (XType != YType)
    convertOperandPrecision(
        Builder, XType->getPrimitiveSizeInBits() < YType->getPrimitiveSizeInBits() ? X : Y, false,
        A->isInteger());
  return compareComponents(Builder, {X.mValues, size_t(X.mSize)}, {Y.mValues, size_t(Y.mSize)},
                           Operator, std::max(A->getWidth(), B->getWidth()), A->isInteger());
}

// Declared ahead because the functions for structures and arrays call it and it calls them back,
// down to scalars, vectors and matrices.
static Value *compareMembers(CodeGenHelper &Builder, unsigned Operator, Value *A,
                             const GlslType &AType, Value *B, const GlslType &BType);

static Operand *compareStructs(CodeGenHelper &Builder, unsigned Operator, Value *A,
                               const GlslType *AType, Value *B, const GlslType *BType) {
  assert(AType && AType->structure && "lhsTType is NULL");
  assert(BType && BType->structure && "rhsTType is NULL");
  Value *Result = nullptr;
  for (unsigned I = 0; I < A->getType()->getStructNumElements(); ++I) {
    Value *IsEqual = compareMembers(Builder, Operator, Builder.createExtractValue(A, I),
                                    *(*AType->structure)[I].type, Builder.createExtractValue(B, I),
                                    *(*BType->structure)[I].type);
    Result = Result ? Builder.createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
  }
  // A structure without members leaves Result null. Two such structures are equal, so == gives
  // true and != gives false.
  return createBool(Builder,
                    Result ? Result : ConstantInt::get(Builder.mInt1Ty, Operator == EOpEqual));
}

// Compares an array held as a value, with code for every element in turn. It returns the bare i1,
// which the caller wraps or joins.
static Value *generateArrayCompare(CodeGenHelper &Builder, unsigned Operator, Value *A,
                                   const GlslType *AType, Value *B, const GlslType *BType) {
  // For an array of arrays the element type is an array again, and compareMembers then comes back
  // here for the inner dimension.
  GlslType AElement = AType->getArrayElementType(), BElement = BType->getArrayElementType();
  Value *Result = nullptr;
  for (unsigned I = 0; I < A->getType()->getArrayNumElements(); ++I) {
    Value *IsEqual = compareMembers(Builder, Operator, Builder.createExtractValue(A, I), AElement,
                                    Builder.createExtractValue(B, I), BElement);
    Result = Result ? Builder.createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
  }
  return Result ? Result : ConstantInt::get(Builder.mInt1Ty, Operator == EOpEqual);
}

/// Joins what Compare says of all parts. Those of a long array are compared in a loop.
static Operand *compareParts(CodeGenHelper &Builder, unsigned Operator, Type *Ty,
                             function_ref<Value *(Value *Index)> Compare) {
  // Ty is either an array or a structure; Compare gets the index of a part and returns an i1 for
  // it.
  const uint64_t Count = Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
  uint64_t First = 0;
  Value *Result = nullptr;
  if (isCopiedInLoop(Builder, Ty)) {
    // The loop body can't hand its result on as a plain value, so the running answer lives in a
    // stack slot. It starts at 1 for == and 0 for !=, the values that And and Or leave unchanged.
    AllocaInst *Found = Builder.createEntryAlloca(Builder.mInt32Ty);
    Builder.createStore(ConstantInt::get(Builder.mInt32Ty, Operator == EOpEqual), Found);
    // First becomes the index at which the unrolled comparison below goes on. With 10 parts and a
    // return value of 8, parts 8 and 9 are still compared there.
    First = copyInLoop(Builder, Count, countNumbers(Ty->getArrayElementType()), [&](Value *Index) {
      // The slot has 32 bits, so the i1 is widened to 0 or 1 before it is joined.
      Value *IsEqual = Builder.createCast(Instruction::ZExt, Compare(Index), Builder.mInt32Ty);
      Builder.createStore(
          Builder.createBinaryOp(getCombination(Operator), Builder.createLoad(Found), IsEqual),
          Found);
    });
    // Back to an i1, so that the results of the remaining parts can be joined to it.
    Result = Builder.createCmp(CmpInst::ICMP_NE, Builder.createLoad(Found), Builder.mConstI32Zero);
  }
  // When no loop was made, First is 0 and Result null, and this covers all parts.
  for (; First < Count; ++First) {
    Value *IsEqual = Compare(ConstantInt::get(Builder.mInt32Ty, First));
    Result = Result ? Builder.createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
  }
  return createBool(Builder,
                    Result ? Result : ConstantInt::get(Builder.mInt1Ty, Operator == EOpEqual));
}

Operand *generateCompare(CodeGenHelper &Builder, unsigned Operator, Operand *A,
                         const GlslType *AType, Operand *B, const GlslType *BType) {
  // Only A's address decides which path is taken; Ty stays null when A isn't in memory.
  Value *AAddress = A->getAddress(), *BAddress = B->getAddress();
  Type *Ty = AAddress && AAddress->getType()->isPointerTy()
                 ? AAddress->getType()->getPointerElementType()
                 : nullptr;
  // A matrix in memory may itself be an array of column vectors, so an array type alone proves
  // nothing. With the matrix flag set, [4 x <4 x float>] is one matrix, while [3 x [4 x <4 x
  // float>]] is an array of three and goes on to the array path.
  if (A->isMatrix() && (!Ty || !Ty->isArrayTy() || Ty->getArrayElementType()->isVectorTy()))
    return compareMatrices(Builder, A, B, Operator);
  // An element has the flags of its array, a member of a structure those of its own type.
  auto CompareAt = [&](const Operand *X, const GlslType &XType, const Operand *Y,
                       const GlslType &YType, Value *Index) {
    // Indexes both sides in memory and calls generateCompare again on the two parts, so nested
    // aggregates are taken apart step by step. The array path counts on B being in memory as well
    // as A.
    Value *XAddress = Builder.createExtractElementDynamic(AAddress, Index);
    Operand *Left = createElementOperand(Builder, X, XAddress, XType);
    Value *YAddress = Builder.createExtractElementDynamic(BAddress, Index);
    Operand *Right = createElementOperand(Builder, Y, YAddress, YType);
    return generateCompare(Builder, Operator, Left, &XType, Right, &YType)
        ->getLLVMOperand()
        ->mValues[0];
  };
  if (Ty && Ty->isArrayTy()) {
    assert(AType && "lhsTType is NULL");
    assert(BType && "rhsTType is NULL");
    // Elements stay in memory until they are compared.
    const GlslType AElement = AType->getArrayElementType(), BElement = BType->getArrayElementType();
    return compareParts(Builder, Operator, Ty,
                        [&](Value *Index) { return CompareAt(A, AElement, B, BElement, Index); });
  }
  // A large structure is compared member by member in memory, so that it needn't be loaded whole.
  // This needs an address on both sides; otherwise compareStructs takes the values.
  if (Ty && Ty->isStructTy() && countNumbers(Ty) > LongestUnrolledCopy && BAddress &&
      BAddress->getType()->isPointerTy())
    return compareParts(Builder, Operator, Ty, [&](Value *Index) {
      // The member's type must be known while the code is built, so the index has to be a
      // constant. The unrolled part of compareParts passes one.
      const uint64_t I = cast<ConstantInt>(Index)->getZExtValue();
      return CompareAt(nullptr, *(*AType->structure)[I].type, nullptr, *(*BType->structure)[I].type,
                       Index);
    });

  // Members get a common width one by one, since only they know their signs.
  if (AType && AType->structure && !AType->isArray())
    return compareStructs(Builder, Operator, Builder.getOperandValue(A).mValues[0], AType,
                          Builder.getOperandValue(B).mValues[0], BType);

  LLVMOperand X, Y;
  // Brings both operands to a common width, which the checks for 8-bit values below rely on.
  int Width = getBinaryOperandValues(Builder, A, B, X, Y);
  // An array that isn't in memory arrives as one value of array type.
  if (X.mSize == 1 && X.mValues[0]->getType()->isArrayTy())
    return createBool(
        Builder, generateArrayCompare(Builder, Operator, X.mValues[0], AType, Y.mValues[0], BType));
  // Signed comparison wins unless both sides are uint or bool. The sign matters for the relations:
  // 0xFFFFFFFF is above 1 as unsigned but is -1, and so below it, as signed.
  bool IsUnsigned = (A->isUint() || A->isBool()) && (B->isUint() || B->isBool());
  // Vectors are reduced to one answer, so only == and != may come this way. Relations per
  // component belong to generateVectorCompare.
  if (X.mSize > 1)
    return compareComponents(Builder, {X.mValues, size_t(X.mSize)}, {Y.mValues, size_t(Y.mSize)},
                             Operator, Width, X.mValues[0]->getType()->isIntegerTy());
  // The normalization must use the same sign as the predicate: the byte 0xFF is 255 or -1
  // depending on it.
  if (Width == E_WIDTH_QUARTER)
    for (LLVMOperand *Record : {&X, &Y})
      Record->mValues[0] = normalize8BitValue(Builder, Record->mValues[0], IsUnsigned);
  return createBool(Builder, Builder.createCmp(findPredicate(Operator, X.mValues[0], IsUnsigned),
                                               X.mValues[0], Y.mValues[0]));
}

/// Compares two parts of aggregates that are there as values.
static Value *compareMembers(CodeGenHelper &Builder, unsigned Operator, Value *A,
                             const GlslType &AType, Value *B, const GlslType &BType) {
  // The array test comes first because the type of an array of structures has its structure field
  // set too.
  if (AType.isArray())
    return generateArrayCompare(Builder, Operator, A, &AType, B, &BType);
  if (AType.structure)
    return compareStructs(Builder, Operator, A, &AType, B, &BType)->getLLVMOperand()->mValues[0];
  // What is left is a scalar, a vector or a matrix. Passing no operand makes createElementOperand
  // derive the flags from the type.
  return generateCompare(Builder, Operator, createElementOperand(Builder, nullptr, A, AType),
                         &AType, createElementOperand(Builder, nullptr, B, BType), &BType)
      ->getLLVMOperand()
      ->mValues[0];
}

// Unlike generateCompare, this keeps the answers apart: (1, 5) < (3, 4) gives (true, false).
Operand *generateVectorCompare(CodeGenHelper &Builder, Operand *A, Operand *B, unsigned Operator,
                               bool IsOrdered, bool ExplicitSign, bool IsUnsigned) {
  LLVMOperand X, Y, Result;
  int Width = getBinaryOperandValues(Builder, A, B, X, Y);
  assert(X.mSize == Y.mSize && "operands are expected to have the same number of components");
  // Without ExplicitSign the IsUnsigned argument is ignored and A alone settles the sign.
  if (!ExplicitSign)
    IsUnsigned = A->isUint();
  for (int I = 0; I < X.mSize; ++I) {
    Value *L = X.mValues[I], *R = Y.mValues[I];
    // If one side is bool, both become bool, so an integer 2 equals true. This has to happen
    // before findPredicate, which looks at the type of L.
    if (A->isBool() || B->isBool()) {
      L = Builder.convertToBool(L);
      R = Builder.convertToBool(R);
    } else if (Width == E_WIDTH_QUARTER) {
      L = normalize8BitValue(Builder, L, IsUnsigned);
      R = normalize8BitValue(Builder, R, IsUnsigned);
    }
    CmpInst::Predicate Predicate = findPredicate(Operator, L, IsUnsigned);
    if (CmpInst::isFPPredicate(Predicate)) {
      // Only != is true for a NaN unless the caller says otherwise.
      bool IsNotEqual = Operator == EOpNotEqual || Operator == EOpVectorNotEqual;
      // IsOrdered changes plain != to FCMP_ONE, which is false for a NaN; the vector form keeps
      // FCMP_UNE. For the others, a false IsOrdered adds the unordered bit: FCMP_OLT is 4,
      // FCMP_UNO is 8, and 12 is FCMP_ULT, which is also true for a NaN.
      if (Operator == EOpNotEqual && IsOrdered)
        Predicate = CmpInst::FCMP_ONE;
      else if (!IsOrdered && !IsNotEqual)
        Predicate = CmpInst::Predicate(Predicate | CmpInst::FCMP_UNO);
    }
    Result.set(I, Builder.createCmp(Predicate, L, R));
  }
  Operand *O = Builder.createOperandWithWidth(Result, Width, true, true);
  O->set(OperandFlag::Bool);
  return O;
}

} // namespace zcc
