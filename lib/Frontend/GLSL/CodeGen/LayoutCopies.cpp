//===- LayoutCopies.cpp - Aggregates into blocks and out of them ----------===//
//
// A structure in a block lies as std140 or std430 says, elsewhere as LLVM likes. So it
// is copied number by number, each side with addresses of its own kind.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/InstructionBudget.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;
using zgpu::refuseLargeShader;
namespace Most = zgpu::Most;

namespace zcc {

Value *LayoutPlace::getElement(CodeGenHelper &B, uint32_t Offset, int Member,
                               unsigned Index) const {
  if (InBlock)
    return createOffsetAddress(B, Address, Offset, Member, Type.precise, Type.invariant);
  Value *Element = B.extractElementAt(Address, Index);
  B.setPreciseInvariant(Element, Type.precise, Type.invariant);
  return Element;
}

/// The address of a component of a matrix in a block.
static Value *getComponentAddress(CodeGenHelper &B, const LayoutPlace &P, unsigned Column,
                                  unsigned Row) {
  return createElementAddress(B, P.Address,
                              getMatrixElementOffsetForGlslType(B, P.Type, Column, Row), nullptr,
                              P.Type.precise, P.Type.invariant);
}

void Codegen::copyMatrix(const LayoutPlace &To, const LayoutPlace &From) {
  auto GetColumn = [&](const LayoutPlace &P, unsigned Column) {
    return LayoutPlace{
        P.getElement(Builder, Column * getMatrixStrideForGlslType(Builder, P.Type), -1, Column),
        P.Type.getColumnType(), P.InBlock};
  };
  bool SourceByRows = From.InBlock && From.Type.isRowMajor();
  bool TargetByRows = To.InBlock && To.Type.isRowMajor();
  unsigned Columns = To.Type.nominalSize, Rows = To.Type.matrixRows;
  for (unsigned C = 0; C != Columns; ++C) {
    if (!SourceByRows && !TargetByRows) {
      copyBetweenLayouts(GetColumn(To, C), GetColumn(From, C));
      continue;
    }
    LLVMOperand Column;
    if (SourceByRows)
      for (unsigned R = 0; R != Rows; ++R)
        Column.set(R, Builder.createLoad(getComponentAddress(Builder, From, C, R)));
    else
      Column = Builder.scatterVector(Builder.createLoad(GetColumn(From, C).Address));

    Value *Target = TargetByRows ? nullptr : GetColumn(To, C).Address;
    for (unsigned R = 0; R != Rows; ++R) {
      Value *Address = TargetByRows ? getComponentAddress(Builder, To, C, R) : Target;
      Type *Ty = Address->getType()->getPointerElementType()->getScalarType();
      Column.mValues[R] = Builder.createImplicitCast(Column.mValues[R], Ty, true, true);
      if (TargetByRows)
        Builder.createStore(Column.mValues[R], Address);
    }
    if (!TargetByRows)
      Builder.createStore(Builder.gatherVector(Column, Rows), Target);
  }
}

void Codegen::copyBetweenLayouts(const LayoutPlace &To, const LayoutPlace &From) {
  if (To.Type.isArray()) {
    GlslType ToElement = To.Type.getArrayElementType();
    GlslType FromElement = From.Type.getArrayElementType();
    uint32_t ToStride = To.InBlock ? getArrayStrideForGlslType(Builder, To.Type) : 0;
    uint32_t FromStride = From.InBlock ? getArrayStrideForGlslType(Builder, From.Type) : 0;
    // What can be kept in registers is copied without a loop.
    uint32_t First = 0;
    if (Type *Ty = getLLVMTypeForGlslType(Builder, To.Type); isCopiedInLoop(Builder, Ty)) {
      auto GetElement = [&](const LayoutPlace &P, Value *Index, uint32_t Stride) {
        return P.InBlock ? createDynamicElementAddress(Builder, P.Address, Index, Stride,
                                                       P.Type.precise, P.Type.invariant)
                         : Builder.createExtractElementDynamic(P.Address, Index);
      };
      First = copyInLoop(
          Builder, To.Type.arraySize, countNumbers(Ty->getArrayElementType()), [&](Value *Index) {
            copyBetweenLayouts({GetElement(To, Index, ToStride), ToElement, To.InBlock},
                               {GetElement(From, Index, FromStride), FromElement, From.InBlock});
          });
    }
    for (uint32_t I = First; I != To.Type.arraySize; ++I) {
      if (++CopiedElements > Most::CopiedElements)
        refuseLargeShader("it copies more than " + Twine(Most::CopiedElements) +
                          " elements between blocks");
      copyBetweenLayouts(
          {To.getElement(Builder, I * ToStride, -1, I), ToElement, To.InBlock},
          {From.getElement(Builder, I * FromStride, -1, I), FromElement, From.InBlock});
    }
    return;
  }
  if (To.Type.structure) {
    auto GetMember = [&](const LayoutPlace &P, unsigned I) {
      uint32_t Offset = P.InBlock ? getStructMemberOffset(Builder, P.Type, I) : 0;
      return LayoutPlace{P.getElement(Builder, Offset, I, I), *(*P.Type.structure)[I].type,
                         P.InBlock};
    };
    for (unsigned I = 0; I != To.Type.structure->size(); ++I)
      copyBetweenLayouts(GetMember(To, I), GetMember(From, I));
    return;
  }
  if (To.Type.isMatrix())
    return copyMatrix(To, From);

  Type *Ty = To.Address->getType()->getPointerElementType();
  Value *V = Builder.createLoad(From.Address);
  bool IsSigned = To.Type.basicType != BasicType::UInt;
  if (V->getType() != Ty) {
    LLVMOperand Components = Builder.scatterVector(V);
    for (int I = 0; I < Components.mSize; ++I)
      Components.mValues[I] = Builder.createImplicitCast(Components.mValues[I], Ty->getScalarType(),
                                                         IsSigned, IsSigned);
    Components.mMap = nullptr;
    V = Ty->isVectorTy() ? Builder.gatherVector(Components, Components.mSize)
                         : Components.mValues[0];
  }
  StoreInst *Store = Builder.createStore(V, To.Address);
  if (zgpu::isNamedAddressSpace(Store->getPointerAddressSpace()))
    Builder.setPreciseInvariant(Store, To.Type.precise, To.Type.invariant);
}

Operand *Codegen::copyOutOfBlock(TypedNode *Node, Operand *Value) {
  const GlslType &Type = Node->getType();
  bool IsAggregate = Type.isArray() || Type.structure || Type.isMatrix();
  if (!Node->isInBlockObject() || !IsAggregate || !Value->getAddress())
    return Value;
  // It may have been copied before a later operand could change it.
  if (isa<AllocaInst>(Value->getAddress()))
    return Value;
  AllocaInst *Copy = Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type));
  copyBetweenLayouts({Copy, Type, false}, {Value->getAddress(), Type, true});
  return makeVariable(Copy, Type);
}

void Codegen::copyInto(Operand *Variable, const GlslType &Type, TypedNode *Node, Operand *Value) {
  assignAs(Variable, Type, copyOutOfBlock(Node, Value), Node->getType());
}

void Codegen::assignAs(Operand *Variable, const GlslType &Type, Operand *Value,
                       const GlslType &ValueType) {
  llvm::Value *From = Type.structure ? Value->getAddress() : nullptr;
  if (Type.structure && !From)
    From = Builder.getOperandValue(Value).mValues[0];
  llvm::Type *Ty = From ? From->getType() : nullptr;
  const bool IsInMemory = Ty && Ty->isPointerTy();
  if (IsInMemory)
    Ty = Ty->getPointerElementType();
  if (!From || Ty == Variable->getAddress()->getType()->getPointerElementType()) {
    assign(Variable, Value);
    return;
  }
  // Only the members' own types tell how those of another width are widened.
  if (!IsInMemory) {
    AllocaInst *Copy = Builder.createEntryAlloca(Ty);
    Builder.createStore(From, Copy);
    From = Copy;
  }
  copyBetweenLayouts({Variable->getAddress(), Type, false}, {From, ValueType, false});
}

} // namespace zcc
