//===- AttributeAtVertex.cpp - Inputs of a fragment as its vertices have them ===//
//
// A fragment shader can read what each vertex of its primitive has written, without
// interpolation. The value is addressed by the input's location:
//
//   location = llvm.zgpu.get.sym.loc.by.enum(offset in the input)
//   llvm.zgpu.get.attr.at.vertex(vertex, location + component)
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/OperandValues.h"
#include "llvm/Analysis/ValueTracking.h"

using namespace llvm;

namespace zcc {

Value *readAttributeAtVertex(CodeGenHelper &Builder, Value *Address, Value *Vertex) {
  assert(Address && "ptrOperand cannot be null");
  assert(Vertex && "Vertex ID val is Null");
  Type *Ty = Address->getType()->getPointerElementType();
  if (Ty->isAggregateType()) {
    Value *Result = UndefValue::get(Ty);
    const uint64_t Count = Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
    for (unsigned I = 0; I != Count; ++I)
      Result = Builder.createInsertValue(
          Result, readAttributeAtVertex(Builder, Builder.extractElementAt(Address, I), Vertex), I);
    return Result;
  }

  Value *Vector = Address, *First = nullptr;
  splitComponentAddress(Builder, Address, Vector, First);
  Value *Location = getInputLocation(Builder, Vector, zgpu::ModuleName::SymbolsPervertexKHR);
  // The intrinsic wants the input's address space, not an address.
  auto *Input = cast<GlobalVariable>(getUnderlyingObject(Vector));
  PointerType *SpaceTy = Builder.mInt32Ty->getPointerTo(getNamedAddressSpace(Builder, Input));

  // Attributes have 32 bits, larger numbers take two.
  Type *ScalarTy = Ty->getScalarType();
  const bool IsLong = ScalarTy->getPrimitiveSizeInBits() == 64;
  const bool IsFloat = ScalarTy->isFloatingPointTy() && !IsLong;
  Type *AttributeTy = IsFloat ? Builder.mFloat32Ty : Builder.mInt32Ty;
  auto ReadWord = [&](Value *Component) -> Value * {
    Value *Attribute =
        Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_attr_at_vertex,
                              {FixedVectorType::get(AttributeTy, 1), SpaceTy, Vertex->getType()},
                              {ConstantPointerNull::get(SpaceTy), Vertex,
                               Builder.createBinaryOp(Instruction::Add, Location, Component)});
    return Builder.createExtractElement(Attribute, 0);
  };
  auto Read = [&](Value *Component) -> Value * {
    if (IsLong) {
      Component = Builder.createBinaryOp(Instruction::Mul, Component,
                                         ConstantInt::get(Builder.mInt32Ty, 2));
      Value *Words = UndefValue::get(FixedVectorType::get(Builder.mInt32Ty, 2));
      for (unsigned I = 0; I != 2; ++I)
        Words = Builder.insertElementAt(
            Words,
            ReadWord(Builder.createBinaryOp(Instruction::Add, Component,
                                            ConstantInt::get(Builder.mInt32Ty, I))),
            I);
      return Builder.createCast(Instruction::BitCast, Words, ScalarTy);
    }
    Value *Attribute = ReadWord(Component);
    return ScalarTy == AttributeTy
               ? Attribute
               : Builder.createCast(IsFloat ? Instruction::FPTrunc : Instruction::Trunc, Attribute,
                                    ScalarTy);
  };
  if (!Ty->isVectorTy())
    return Read(First ? First : Builder.mConstI32Zero);
  Value *Result = UndefValue::get(Ty);
  for (unsigned I = 0; I != cast<FixedVectorType>(Ty)->getNumElements(); ++I)
    Result = Builder.insertElementAt(Result, Read(ConstantInt::get(Builder.mInt32Ty, I)), I);
  return Result;
}

} // namespace zcc
