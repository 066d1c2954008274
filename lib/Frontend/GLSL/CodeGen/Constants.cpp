//===- Constants.cpp - Literals, and built-in variables without storage ---===//

#include "Foundation/InstructionBudget.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Optimizer/Support/MediumNumbers.h"

using namespace llvm;
namespace Most = zgpu::Most;

namespace zcc {

/// A small table of medium precision has floats when halves would lose digits: most arithmetic has
/// 32 bits. Large ones would need too many registers.
static bool keepsDigits(ArrayRef<ConstantUnion> Cells) {
  // The limit counts cells of every type, so a table of 60 floats and 10 integers is already too
  // large. A table within the limit needs just one float that a half can't hold exactly enough for
  // all its floats to stay at 32 bits.
  constexpr size_t MostFloats = 64;
  return Cells.size() <= MostFloats && any_of(Cells, [](const ConstantUnion &Cell) {
           return Cell.type == BasicType::Float && zgpu::isMoreThanHalf(Cell.asFloat());
         });
}

/// A scalar or vector is used as it is. Anything larger lies in a global, whose address can be
/// indexed; literals that are the same cells share one.
Operand *Codegen::visitConstant(ConstantUnionNode *Node) {
  const GlslType &Type = Node->getType();
  const ConstantUnion *Cells = Node->getCells();
  const bool IsAggregate = Type.isMatrix() || Type.isArray() || Type.structure;
  // Scalars and vectors are left out because their components go through Builder.keepDigits one by
  // one below. The choice is made once, since getConstantType and createConstant must both be
  // given the same answer.
  const bool KeepsDigits =
      IsAggregate && !Builder.mGlobalScopeCode && keepsDigits({Cells, size_t(getObjectSize(Type))});

  LLVMOperand Record;
  if (!IsAggregate) {
    // createConstant takes Cells by reference and leaves it behind the last cell that it read.
    Constant *Value = createConstant(Cells, Type, KeepsDigits);
    bool IsWhole = Type.isVector();
    for (int I = 0; I < Type.nominalSize; ++I) {
      Constant *Component = Type.isVector() ? Value->getAggregateElement(I) : Value;
      // Cells has moved on by now, so the number before rounding is read from the node again. Only
      // a half can have lost digits; other components are taken as they are.
      Record.set(I, Component->getType()->isHalfTy()
                        ? Builder.keepDigits(Component, Node->getCells()[I].asFloat())
                        : Component);
      // One replaced component is enough to make the vector constant unusable as a whole, because
      // it still holds the rounded number.
      IsWhole &= Record.mValues[I] == Component;
    }
    if (IsWhole)
      Record.mMap = Value;
  } else if (Builder.mGlobalScopeCode) {
    // At global scope the constant itself takes the place of the address. No global is made, and
    // the cells don't count towards the limit on tables.
    Record = LLVMOperand::atAddress(createConstant(Cells, Type, KeepsDigits));
  } else {
    llvm::Type *Ty = getConstantType(Type, KeepsDigits);
    // The type is part of the key because the same cells can be wanted as halves and as floats.
    // The key has to be built before createConstant moves Cells.
    GlobalVariable *&GV = LiteralGlobals[{Cells, Ty}];
    if (!GV) {
      // Where registers can't hold a table, each of its numbers is an instruction.
      if ((NumbersInTables += getObjectSize(Type)) > Most::TableComponents)
        reportError(("the shader's constant arrays have more than " + Twine(Most::TableComponents) +
                     " components")
                        .str()
                        .c_str());
      // LLVM demands that an initializer has exactly the type of its global, so Ty and the
      // constant must come from the same Type and KeepsDigits.
      GV = new GlobalVariable(*Builder.getModule(), Ty, /*isConstant=*/true,
                              GlobalValue::PrivateLinkage, createConstant(Cells, Type, KeepsDigits),
                              "global_var");
      GV->setAlignment(Align(4));
    }
    Record = LLVMOperand::atAddress(GV);
  }
  // A mat4x3 has a nominalSize of 4, its columns, and 3 matrixRows.
  if (Type.isMatrix()) {
    Record.mRowSize = Type.matrixRows;
    Record.mColSize = Type.nominalSize;
  }
  Operand *Result = Builder.createOperand(Record, getTypeFlags(Type));
  Result->set(OperandFlag::Bool, Type.basicType == BasicType::Bool);
  Result->set(OperandFlag::AdaptableWidth);
  Result->set(OperandFlag::Matrix, Type.isMatrix());
  return Result;
}

/// The type of what createConstant makes. A table is made once, however often it is read.
llvm::Type *Codegen::getConstantType(const GlslType &Type, bool KeepsDigits) {
  // The outermost dimension is peeled off first, then the rest by recursion. A mat2x3[4] becomes 4
  // arrays of 2 vectors with 3 components. Each case here has its counterpart in createConstant,
  // and the two have to change together.
  if (Type.isArray())
    return ArrayType::get(getConstantType(Type.getArrayElementType(), KeepsDigits),
                          getDimensions(Type).front());
  if (Type.structure) {
    if (!KeepsDigits)
      return getLLVMTypeForGlslType(Builder, Type);
    // The structure's usual type may have halves as members, so a literal type is built from the
    // widened ones. LLVM keeps one literal type for each list of members, which makes this the
    // very type that ConstantStruct::getAnon returns.
    SmallVector<llvm::Type *, 8> Members;
    for (const TypeListEntry &Member : *Type.structure)
      Members.push_back(getConstantType(*Member.type, KeepsDigits));
    return StructType::get(Builder.getModule()->getContext(), Members);
  }
  if (Type.isMatrix())
    return ArrayType::get(getConstantType(Type.getColumnType(), KeepsDigits), Type.nominalSize);
  llvm::Type *Ty = getScalarType(Builder, getTypeFlags(Type));
  if (KeepsDigits && Ty->isHalfTy())
    Ty = Builder.mFloat32Ty;
  return Type.isVector() ? FixedVectorType::get(Ty, Type.nominalSize) : Ty;
}

// Reads one cell and moves Cells to the next. Type may be a vector: then the result is a single
// component of it, and the caller calls once for each.
Constant *Codegen::createScalarConstant(const ConstantUnion *&Cells, const GlslType &Type,
                                        bool KeepsDigits) {
  llvm::Type *Ty = getConstantType(Type, KeepsDigits)->getScalarType();
  uint32_t Bits = Type.basicType == BasicType::Bool ? Cells->asBool() : Cells->asUInt();
  ++Cells;
  if (Ty->isIntegerTy())
    return ConstantInt::get(Ty, Bits);
  // The cell's 32 bits are taken as a float and rounded to the target type. As a half, 0.1 becomes
  // 0.0999755859375, and 65520 or more becomes infinity; as a 32-bit float the value stays the
  // same.
  APFloat Value(BitsToFloat(Bits));
  bool LosesInfo;
  Value.convert(Ty->getFltSemantics(), APFloat::rmNearestTiesToEven, &LosesInfo);
  return ConstantFP::get(Ty, Value);
}

// Walks Type depth first and takes the cells in that order, with Cells shared by all levels of the
// recursion. For a structure of a vec2 and a float[2], cells 0 and 1 make the vector and cells 2
// and 3 the array.
Constant *Codegen::createConstant(const ConstantUnion *&Cells, const GlslType &Type,
                                  bool KeepsDigits) {
  SmallVector<Constant *, 16> Elements;
  if (Type.isArray()) {
    GlslType Element = Type.getArrayElementType();
    for (uint32_t I = 0, N = getDimensions(Type).front(); I != N; ++I)
      Elements.push_back(createConstant(Cells, Element, KeepsDigits));
    // The type comes from the first element, so an array needs at least one.
    return ConstantArray::get(ArrayType::get(Elements[0]->getType(), Elements.size()), Elements);
  }
  if (Type.structure) {
    for (const TypeListEntry &Member : *Type.structure)
      Elements.push_back(createConstant(Cells, *Member.type, KeepsDigits));
    if (KeepsDigits)
      return ConstantStruct::getAnon(Elements);
    return ConstantStruct::get(cast<StructType>(getLLVMTypeForGlslType(Builder, Type)), Elements);
  }
  if (Type.isMatrix()) {
    GlslType Column = Type.getColumnType();
    for (int I = 0; I < Type.nominalSize; ++I)
      Elements.push_back(createConstant(Cells, Column, KeepsDigits));
    return ConstantArray::get(ArrayType::get(Elements[0]->getType(), Elements.size()), Elements);
  }
  if (!Type.isVector())
    return createScalarConstant(Cells, Type, KeepsDigits);
  for (int I = 0; I < Type.nominalSize; ++I)
    Elements.push_back(createScalarConstant(Cells, Type, KeepsDigits));
  return ConstantVector::get(Elements);
}

/// The limits of the driver, the size of a work group, and gl_HelperInvocation.
Operand *Codegen::visitInternalConstant(unsigned Qualifier, int32_t SpecId) {
  if (Qualifier == EvqHelperInvocation) {
    Symbol *Sample = declareSampleID(Builder, mSymbolManager, /*SampleRate=*/true);
    Symbol *Mask = declareSampleMaskIn(Builder, mSymbolManager);
    return createOperandFromLoad(Builder, getHelperInvocationFlag(Builder, Sample, Mask), false);
  }
  // A value that the driver can replace is asked for in the block that needs it.
  auto Create = [&] {
    return Qualifier == EvqWorkGroupSize ? createWorkGroupSizeOperand(Builder, false)
                                         : createBuiltinConstant(Builder, Qualifier, false);
  };
  // A SpecId of -1 means that the constant has none. Under Vulkan the size of a work group counts
  // as replaceable even then.
  bool IsReplaceable = SpecId != -1 || (Qualifier == EvqWorkGroupSize && Context.isVulkan());
  if (IsReplaceable) {
    Operand *Result = Create();
    if (SpecId != -1) {
      LLVMOperand &Record = *Result->getLLVMOperand();
      // The literal value goes into the query, so component 0 must still be a constant at this
      // point. Other components keep what Create gave them.
      Record.set(0, createSpecConstQuery(Builder, SpecId, cast<Constant>(Record.mValues[0])));
      // mMap stands for the whole value and could still hold the constant from before the
      // exchange.
      Record.mMap = nullptr;
    }
    return Result;
  }
  // A value that can't be replaced is made at its first use, and later uses get the same operand.
  Operand *&Known = InternalConstants[Qualifier];
  if (!Known) {
    Known = Create();
    Builder.keepOperands();
  }
  return Known;
}

} // namespace zcc
