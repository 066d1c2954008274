//===- Constructors.cpp - Values that a shader puts together --------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

/// `float[2](a, b)`. Elements that are arrays, too, are copied as wholes.
Operand *Codegen::constructArray(AggregateNode *Node, uint32_t TypeFlags) {
  const GlslType &Type = Node->getType();
  // The dimensions are copied with the outermost first, as getDimensions lists them.
  auto *Dimensions = GlslType::newArrayDimensions();
  for (uint32_t Length : getDimensions(Type))
    Dimensions->push_back(Length);
  // Without the qualifier, the name would find this method instead of the free function.
  LLVMOperand Record = zcc::constructArray(
      Builder, *Dimensions, getLLVMTypeForGlslType(Builder, Type), evaluateAll(Node), TypeFlags);
  Builder.setPreciseInvariant(Record.mAddrPointer, Type.precise, Type.invariant);
  Operand *Result = Builder.createOperand(Record, TypeFlags);
  Result->set(OperandFlag::Matrix, Type.isMatrix());
  return Result;
}

// Strings the components of all arguments together until the type is full, so vec4(v.xy, 0.0, 1.0)
// takes two from the first argument and one from each of the others.
Operand *Codegen::constructScalarOrVector(AggregateNode *Node) {
  const GlslType &Type = Node->getType();
  uint32_t Flags = getTypeFlags(Type);
  if (Type.isArray())
    return constructArray(Node, Flags);

  // Booleans are collected with full width and turned into a vector of bools only at the end, so
  // the flag for 16 bits must not reach collectComponents.
  bool IsBool = Type.basicType == BasicType::Bool;
  if (IsBool)
    Flags &= ~TypeFlag::Bits16;
  SmallVector<Operand *, 8> Arguments = evaluateAll(Node);
  // One argument that isn't constant makes the whole result not constant.
  bool AllConstant = all_of(Arguments, [](Operand *O) { return O->has(OperandFlag::Constant); });
  Operand *Result =
      Builder.createOperand(collectComponents(Builder, Arguments, Type.nominalSize, Flags), Flags);
  Result->set(OperandFlag::Constant, AllConstant);
  return IsBool ? convertToBoolVector(Builder, Result) : Result;
}

// Gathers all components in Record, column by column, so that row R of column C is number C * Rows
// + R. Then it stores them one column at a time in a variable and returns its address. The
// arguments are evaluated before any of this, whichever case applies.
Operand *Codegen::constructMatrix(AggregateNode *Node) {
  const GlslType &Type = Node->getType();
  uint32_t Flags = getTypeFlags(Type);
  if (Type.isArray())
    return constructArray(Node, Flags);

  unsigned Columns = Type.nominalSize, Rows = Type.matrixRows;
  llvm::Type *ScalarTy = getScalarType(Builder, Flags);
  Constant *Zero = Constant::getNullValue(ScalarTy), *One = ConstantFP::get(ScalarTy, 1);
  SmallVector<Operand *, 8> Arguments = evaluateAll(Node);
  // The type in the tree decides between the cases below, not the evaluated operand.
  TypedNode *First = Node->getSequence().front()->getAsTyped();

  LLVMOperand Record;
  auto Convert = [&](Value *V) {
    return V->getType() == ScalarTy ? V : Builder.createImplicitCast(V, ScalarTy, true, true);
  };
  if (Arguments.size() == 1 && First->isMatrix()) {
    // What the source lacks comes from the unit matrix.
    LLVMOperand Source = Builder.getOperandValue(Arguments[0]);
    unsigned SourceColumns = First->getNominalSize(), SourceRows = First->getMatrixRows();
    // The source is indexed with its own number of rows. For mat3(m) with a mat2 m, column 1 row 1
    // is number 4 of the result and comes from number 1 * 2 + 1 = 3 of m. Column 2 row 2 lies
    // outside m and becomes 1, and column 2 row 0 becomes 0.
    for (unsigned C = 0; C != Columns; ++C)
      for (unsigned R = 0; R != Rows; ++R)
        Record.set(C * Rows + R, C < SourceColumns && R < SourceRows
                                     ? Convert(Source.mValues[C * SourceRows + R])
                                 : C == R ? One
                                          : Zero);
  } else if (Arguments.size() == 1 && First->isScalar()) {
    // A single scalar fills the diagonal only: mat2x3(s) has s at numbers 0 and 4 and zeros
    // elsewhere. It can't go through the list below, which would find one component and stop.
    Value *Diagonal = Convert(Builder.getOperandValue(Arguments[0]).mValues[0]);
    for (unsigned C = 0; C != Columns; ++C)
      for (unsigned R = 0; R != Rows; ++R)
        Record.set(C * Rows + R, C == R ? Diagonal : Zero);
  } else {
    for (Operand *Argument : Arguments) {
      LLVMOperand Source = Builder.getOperandValue(Argument);
      // Record.mSize is the number of components so far and so the place of the next one.
      // Components beyond the last place are dropped: mat2(a, b) with two vec3 takes all of a and
      // only b.x.
      for (int I = 0; I < Source.mSize && unsigned(Record.mSize) < Columns * Rows; ++I)
        Record.set(Record.mSize, Convert(Source.mValues[I]));
    }
    assert(unsigned(Record.mSize) == Columns * Rows && "a matrix lacks components");
  }

  AllocaInst *Matrix = Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type));
  Builder.setPreciseInvariant(Matrix, Type.precise, Type.invariant);
  // For a mat2x3, column 0 gathers numbers 0 to 2 and column 1 numbers 3 to 5.
  for (unsigned C = 0; C != Columns; ++C) {
    LLVMOperand Column;
    for (unsigned R = 0; R != Rows; ++R)
      Column.set(R, Record.mValues[C * Rows + R]);
    Builder.createStore(Builder.gatherVector(Column, Rows), Builder.extractElementAt(Matrix, C));
  }
  LLVMOperand Result = LLVMOperand::atAddress(Matrix);
  // The address alone doesn't tell the shape, so it is recorded next to it.
  Result.mRowSize = Rows;
  Result.mColSize = Columns;
  Operand *O = Builder.createOperand(Result, Flags);
  O->set(OperandFlag::Matrix);
  return O;
}

Operand *Codegen::constructStruct(AggregateNode *Node) {
  const GlslType &Type = Node->getType();
  uint32_t Flags = getTypeFlags(Type);
  if (Type.isArray())
    return constructArray(Node, Flags);
  AllocaInst *Variable = Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type));
  Builder.setPreciseInvariant(Variable, Type.precise, Type.invariant);
  for (unsigned I = 0; I != Node->getSequence().size(); ++I) {
    TypedNode *Child = Node->getSequence()[I]->getAsTyped();
    Operand *Source = copyOutOfBlock(Child, evaluate(Child));
    // The member's own precision may differ from that of its value.
    const GlslType &Member = *(*Type.structure)[I].type;
    generateAssignment(Builder, makeVariable(Builder.extractElementAt(Variable, I), Member),
                       Source);
  }
  return Builder.createOperand(LLVMOperand::atAddress(Variable), Flags);
}

/// An operand for what lies at Address.
Operand *Codegen::makeVariable(Value *Address, const GlslType &Type) {
  LLVMOperand Record = LLVMOperand::atAddress(Address);
  if (Type.isMatrix()) {
    Record.mRowSize = Type.matrixRows;
    Record.mColSize = Type.nominalSize;
  }
  Operand *Variable = Builder.createOperand(Record, getTypeFlags(Type));
  Variable->set(OperandFlag::Matrix, Type.isMatrix());
  // A vector starts with all its components selected in their order.
  if (Type.isVector())
    setIdentitySwizzle(*Variable, Type.nominalSize);
  return Variable;
}

// Places past Size are marked as absent: a Size of 3 gives 0, 1, 2, NoComponent.
void Codegen::setIdentitySwizzle(Operand &O, unsigned Size) {
  uint32_t Selectors[4];
  for (unsigned I = 0; I != 4; ++I)
    Selectors[I] = I < Size ? I : NoComponent;
  O.setSwizzle(Selectors);
}

/// `sampler2D(t, s)` of Vulkan GLSL.
Operand *Codegen::constructSampler(AggregateNode *Node) {
  SmallVector<Operand *, 8> Arguments = evaluateAll(Node);
  // The result is the texture's value and symbol under the type of the combined sampler, and the
  // sampler is attached to it. The order of the arguments matters: texture first, sampler second.
  Operand *Result = Builder.createOperand(*Arguments[0]->getLLVMOperand(),
                                          getTypeFlags(Node->getType()), Arguments[0]->getSymbol());
  Result->mSampler = Arguments[1];
  return Result;
}

} // namespace zcc
