//===- CooperativeMatrix.cpp - Matrices that a subgroup holds together ------===//
//
// Each invocation has a vector with its share. The code generator chooses later which
// elements these are, so each value that enters or leaves an operation is annotated with
// its shape.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CooperativeMatrix.h"
#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Symbols/TypeManager.h"

using namespace llvm;

namespace zcc {

// Turns operations on cooperative matrices into calls of zgpu intrinsics. Each generator wraps its
// access, operand or attribute word as a 64-bit constant where it has one, reads scalar operands
// through getFirstComponent and names the types that the intrinsic is overloaded on. Matrices
// travel as plain vector values, and no state is kept between calls. Loads and stores take their
// address from a pointer operand, which must have one.
static Value *getMatrixAddress(Operand *Pointer) {
  assert(Pointer && Pointer->getAddress() && "a cooperative matrix lies behind a pointer");
  return Pointer->getAddress();
}

// Strides, layouts, row and column numbers are scalars, so the first component is the whole value.
static Value *getFirstComponent(CodeGenHelper &Builder, Operand *O) {
  assert(O && "an operand of a cooperative matrix is missing");
  return Builder.getOperandValue(O).mValues[0];
}

// No matrix comes in, so the result's vector type is derived from ComponentTy. Stride may be null
// and is then passed as undefined; Layout is required.
Value *generateCoopMatLoad(CodeGenHelper &Builder, uint64_t AccessWord, Operand *Pointer,
                           Operand *Stride, Operand *Layout, Type *ComponentTy) {
  assert((ComponentTy->isIntegerTy() || ComponentTy->isFloatingPointTy()) &&
         "componentType->isIntegerTy() || componentType->isFloatingPointTy()");
  assert(Layout && "layoutOpnd");
  Value *Address = getMatrixAddress(Pointer);
  return Builder.callIntrinsic(
      zgpu::Intrinsic::zgpu_coopmat_load,
      {getCoopMatVectorType(Builder, ComponentTy), Address->getType()},
      {ConstantInt::get(Builder.mInt64Ty, AccessWord), Address,
       Stride ? getFirstComponent(Builder, Stride) : UndefValue::get(Builder.mInt32Ty),
       getFirstComponent(Builder, Layout)});
}

// The matrix brings its own type, so no component type is needed. The overload types are the
// pointer's and then the matrix's, while a load names its result first.
void generateCoopMatStore(CodeGenHelper &Builder, uint64_t AccessWord, Operand *Pointer,
                          Value *Matrix, Operand *Stride, Operand *Layout) {
  assert(Layout && "layoutOpnd");
  Value *Address = getMatrixAddress(Pointer);
  Builder.callIntrinsic(
      zgpu::Intrinsic::zgpu_coopmat_store, {Address->getType(), Matrix->getType()},
      {ConstantInt::get(Builder.mInt64Ty, AccessWord), Address,
       Stride ? getFirstComponent(Builder, Stride) : UndefValue::get(Builder.mInt32Ty),
       getFirstComponent(Builder, Layout), Matrix});
}

// The result and the three inputs may differ in type, so all four are part of the overload. Acc is
// read for its type and must not be null.
Value *generateCoopMatMulAdd(CodeGenHelper &Builder, uint64_t OperandsMask, Value *A, Value *B,
                             Value *Acc, Type *ComponentTy) {
  return Builder.callIntrinsic(
      zgpu::Intrinsic::zgpu_coopmat_muladd,
      {getCoopMatVectorType(Builder, ComponentTy), A->getType(), B->getType(), Acc->getType()},
      {ConstantInt::get(Builder.mInt64Ty, OperandsMask), A, B, Acc});
}

// The annotation belongs to the value that is returned, so later code has to use that one and not
// Matrix. Layout is a finished value here, not an operand to be read.
Value *annotateCoopMatLayout(CodeGenHelper &Builder, Value *Matrix, Operand *Rows, Operand *Columns,
                             uint64_t AttributeWord, Value *Layout) {
  return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_coopmat_layout_annotate, Matrix->getType(),
                               {ConstantInt::get(Builder.mInt64Ty, AttributeWord),
                                getFirstComponent(Builder, Rows),
                                getFirstComponent(Builder, Columns), Layout, Matrix});
}

// The result has the type of Matrix: a change of layout doesn't alter the vector type.
Value *generateCoopMatLayoutConvert(CodeGenHelper &Builder, Value *From, Value *To, Value *Matrix) {
  return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_malu_layout_convert, Matrix->getType(),
                               {From, To, Matrix});
}

// Columns come before Rows here, the other way round than in annotateCoopMatLayout. The component
// type goes in as a constant code.
Value *generateCoopMatGetDepth(CodeGenHelper &Builder, Operand *Columns, Operand *Rows,
                               const SPVTypeRecord &ComponentType, Operand *Use, Operand *Scope) {
  return Builder.callIntrinsic(
      zgpu::Intrinsic::zgpu_coopmat_get_depth, {},
      {ConstantInt::get(Builder.mInt32Ty, getCoopMatComponentTypeCode(ComponentType)),
       getFirstComponent(Builder, Columns), getFirstComponent(Builder, Rows),
       getFirstComponent(Builder, Use), getFirstComponent(Builder, Scope)});
}

// Floats of 16, 32 and 64 bits give 2, 3 and 4. Integers of 8 to 64 bits give 5 to 8 if data2 is
// set and 9 to 12 if not, so the ranges don't overlap.
unsigned getCoopMatComponentTypeCode(const SPVTypeRecord &Type) {
  assert((Type.kind == SPVTypeKind::Float || Type.kind == SPVTypeKind::Int) &&
         "type->isFloat() || type->isInt()");
  // 32 bits are 4 bytes and give 2; a float then has code 3.
  const unsigned Log2Bytes = Log2_32(Type.data1 / 8); // data1 is the width
  if (Type.kind == SPVTypeKind::Float) {
    // The lower bound rules out floats of 8 bits, which integers are allowed to have.
    assert(Log2Bytes >= 1 && Log2Bytes <= 3 && "Invalid component type");
    return 1 + Log2Bytes;
  }
  assert(Log2Bytes <= 3 && "Invalid component type");
  return (Type.data2 ? 5 : 9) + Log2Bytes;
}

} // namespace zcc
