//===- TypedMemory.cpp - Values of any type in memory of any layout ---------===//
//
// One type can lie in memory in many ways: by LLVM's rules, at the offsets that a block
// gives, with the rows of its matrices in the place of the columns, behind a descriptor.
// These routines walk through the type and move scalars and vectors.
//
//===----------------------------------------------------------------------===//

#include "Foundation/InstructionBudget.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;
using zgpu::refuseLargeShader;
namespace Most = zgpu::Most;

namespace zcc {

// Moves values between IR and memory by walking the SPIR-V type record together with a
// PointerLayout that says how the bytes lie. Loads and stores recurse through structures, arrays
// and matrices until a scalar, vector or pointer reaches loadLeaf or storeLeaf, which pick between
// a descriptor and a plain pointer. At each step down, getElementAddress finds the place and
// getElementLayout the layout, so the two must be called with the same type and index. Copies
// recurse in the same way over two types at once, and turn to a memcpy or a loop when the type is
// large. This check limits what may be written out part by part.
void SPVCodegen::checkElementCount(uint32_t typeId) const {
  if (mTypeManager.getPartCount(typeId) > Most::MovedParts)
    refuseLargeShader("it copies a value with more than " + Twine(Most::MovedParts) +
                      " numbers and vectors");
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

/// A pointer to Type at an offset from the base, which may be a descriptor.
Value *SPVCodegen::createAddress(Value *base, uint32_t offset, llvm::Type *type) {
  // A descriptor has no element type to change, so the type asked for is dropped here and the
  // access itself must name it, as loadLeaf does.
  if (isVkPointerType(mCGHelper, base->getType()))
    return offset ? offsetVkPointer(mCGHelper, base, ConstantInt::get(mCGHelper.mInt32Ty, offset))
                  : base;
  // The new pointer stays in the address space of the base. With offset 0 and the right type
  // already there, no instruction is added.
  auto *Ty = PointerType::get(type, base->getType()->getPointerAddressSpace());
  return offset == 0 && base->getType() == Ty
             ? base
             : createByteOffsetPointer(mCGHelper, base,
                                       ConstantInt::get(mCGHelper.mInt32Ty, offset), Ty);
}

/// How a member or an element lies. Matrices bring their own layout.
PointerLayout SPVCodegen::getElementLayout(uint32_t typeId, uint32_t index,
                                           const PointerLayout &layout) const {
  // Starting from the parent's layout hands byteOffsets and isVolatile down unchanged. Only a
  // structure member replaces the matrix fields, so an array of matrices passes on the stride and
  // order that its member gave.
  PointerLayout Result = layout;
  const SPVTypeRecord &Type = getType(typeId);
  if (Type.kind == SPVTypeKind::Struct) {
    Result.matrixStride = Type.members[index].matrixStride;
    Result.rowMajor = Type.members[index].rowMajor;
  }
  return Result;
}

// Without byte offsets the IR type of the address decides where an element lies. With them the
// module's numbers do: a member's own offset, or the index times the stride, so element 3 of an
// array with stride 16 is at byte 48.
Value *SPVCodegen::getElementAddress(uint32_t typeId, Value *address, uint32_t index,
                                     const PointerLayout &layout) {
  const SPVTypeRecord &Type = getType(typeId);
  const bool IsStruct = Type.kind == SPVTypeKind::Struct;
  if (!layout.byteOffsets)
    return mCGHelper.extractElementAt(address, index);
  const uint32_t ElementId = IsStruct ? Type.members[index].typeId : Type.data1;
  const uint32_t Offset = IsStruct ? Type.members[index].offset : index * getElementStride(Type);
  assert(Offset != DecorationInfo::None && "a member of a buffer has no offset");
  return createAddress(address, Offset, getLLVMTypeForTypeId(mCGHelper, ElementId, false));
}

// The stride separates rows in a row-major matrix and columns otherwise. With stride 16 and
// components of 4 bytes, column 2 of row 1 lies at 1 * 16 + 2 * 4 = 24 when row-major and at 2 *
// 16 + 1 * 4 = 36 when column-major.
Value *SPVCodegen::getMatrixElementAddress(const SPVTypeRecord &Matrix, Value *address,
                                           uint32_t column, uint32_t row,
                                           const PointerLayout &layout) {
  assert(layout.matrixStride > 0 && "a matrix in a buffer has no stride");
  const uint32_t Size = getComponentSize(Matrix);
  const uint32_t Offset = layout.rowMajor ? row * layout.matrixStride + column * Size
                                          : column * layout.matrixStride + row * Size;
  return createAddress(address, Offset,
                       getLLVMTypeForTypeId(mCGHelper, getType(Matrix.data1).data1, false));
}

//===----------------------------------------------------------------------===//
// Scalars and vectors
//===----------------------------------------------------------------------===//

/// Is the value a column of a matrix whose rows lie together?
static bool isScattered(const SPVTypeRecord &Type, const PointerLayout &Layout) {
  // The components of such a column are matrixStride bytes apart, so it can't be read or written
  // as one vector.
  return Type.kind == SPVTypeKind::Vector && Layout.byteOffsets && Layout.rowMajor;
}

/// A physical pointer lies in buffers as a number.
Value *SPVCodegen::loadLeaf(Value *address, llvm::Type *type, const PointerLayout &layout) {
  // The inner call asks for a 64-bit integer, which isn't a pointer type, so the recursion ends
  // after one step.
  if (type->isPointerTy() && layout.byteOffsets)
    return mCGHelper.createCast(
        Instruction::IntToPtr,
        loadLeaf(createAddress(address, 0, mCGHelper.mInt64Ty), mCGHelper.mInt64Ty, layout), type);
  if (isVkPointerType(mCGHelper, address->getType()))
    return loadThroughVkPointer(mCGHelper, address, type);
  // The type loaded is the element type of the address, not the parameter, so callers have to pass
  // an address already made for the type they want.
  LoadInst *Load = mCGHelper.createLoad(address);
  Load->setVolatile(layout.isVolatile);
  return Load;
}

void SPVCodegen::storeLeaf(Value *value, Value *address, const PointerLayout &layout) {
  // The address has to change along with the value: the cast below aims at the element type of the
  // address and would otherwise turn the number back into a pointer.
  if (value->getType()->isPointerTy() && layout.byteOffsets) {
    value = mCGHelper.createCast(Instruction::PtrToInt, value, mCGHelper.mInt64Ty);
    address = createAddress(address, 0, mCGHelper.mInt64Ty);
  }
  if (isVkPointerType(mCGHelper, address->getType())) {
    storeValueThroughVkPointer(mCGHelper, value, address);
    return;
  }
  // Memory decides the type. A value that was computed with another width is brought to the width
  // of its place before the store.
  value = castTo(value, address->getType()->getPointerElementType(), true);
  mCGHelper.createStore(value, address)->setVolatile(layout.isVolatile);
}

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

Value *SPVCodegen::loadComposite(uint32_t typeId, Value *address, const PointerLayout &layout) {
  // The order of the cases matters. Matrices and scattered columns in buffers need the stride and
  // are taken first, then come the leaves that end the recursion, and what remains is built from
  // its elements.
  const SPVTypeRecord &Type = getType(typeId);
  const bool IsDescriptor = isVkPointerType(mCGHelper, address->getType());
  assert((IsDescriptor || address->getType()->isPointerTy()) &&
         "load src operand is not pointerType!");
  // A descriptor has no element type to ask for, so an address of that kind must come with
  // byteOffsets set.
  llvm::Type *Ty = layout.byteOffsets ? getLLVMTypeForTypeId(mCGHelper, typeId, false)
                                      : address->getType()->getPointerElementType();

  // In IR a matrix is an array of column vectors, whichever way it lies in the buffer. The record
  // holds the column type in data1, the number of columns in data2 and the rows in data3.
  if (Type.kind == SPVTypeKind::Matrix && layout.byteOffsets) {
    const uint32_t Rows = Type.data3[0];
    llvm::Type *ColumnTy = Ty->getArrayElementType();
    Value *Result = UndefValue::get(Ty);
    for (uint32_t Column = 0; Column != Type.data2; ++Column) {
      Value *V = UndefValue::get(ColumnTy);
      // The components of one column are spread over all rows here, so each is a load of its own:
      // 3 columns of 4 rows take 12 loads, where the other order takes 3.
      if (layout.rowMajor) {
        for (uint32_t Row = 0; Row != Rows; ++Row) {
          Value *Element = getMatrixElementAddress(Type, address, Column, Row, layout);
          V = mCGHelper.insertElementAt(V, loadLeaf(Element, ColumnTy->getScalarType(), layout),
                                        Row);
        }
      } else {
        assert(layout.matrixStride > 0 && "a matrix in a buffer has no stride");
        V = loadLeaf(createAddress(address, Column * layout.matrixStride, ColumnTy), ColumnTy,
                     layout);
      }
      Result = mCGHelper.createInsertValue(Result, V, Column);
    }
    return Result;
  }

  // The address is that of the column's component in row 0, and the others follow at the stride:
  // with 3 components and stride 16, at bytes 0, 16 and 32.
  if (isScattered(Type, layout)) {
    Value *Result = UndefValue::get(Ty);
    for (uint32_t Row = 0; Row != Type.data2; ++Row) {
      Value *Element = createAddress(address, Row * layout.matrixStride, Ty->getScalarType());
      Result =
          mCGHelper.insertElementAt(Result, loadLeaf(Element, Ty->getScalarType(), layout), Row);
    }
    return Result;
  }

  // A matrix that gets this far has no byte offsets, so its columns are walked like the elements
  // of an array.
  const bool IsComposite = isAggregate(Type) || Type.kind == SPVTypeKind::Matrix;
  if (!IsComposite)
    return loadLeaf(address, Ty, layout);
  // Checked ahead of the loop, because the walk below writes out instructions for each part of the
  // value.
  checkElementCount(typeId);
  Value *Result = UndefValue::get(Ty);
  // A structure keeps its number of members in data1. Arrays and matrices keep their length in
  // data2 and the type of an element in data1.
  const uint32_t Count = Type.kind == SPVTypeKind::Struct ? Type.data1 : Type.data2;
  for (uint32_t I = 0; I != Count; ++I) {
    const uint32_t ElementId =
        Type.kind == SPVTypeKind::Struct ? Type.members[I].typeId : Type.data1;
    Value *Element = loadComposite(ElementId, getElementAddress(typeId, address, I, layout),
                                   getElementLayout(typeId, I, layout));
    Result = mCGHelper.createInsertValue(Result, Element, I);
  }
  return Result;
}

/// Zeros for a large variable are one instruction, not one for each element.
bool SPVCodegen::clearLargeVariable(Value *address, Value *value, const PointerLayout &layout) {
  // Sizes up to and including this limit stay with ordinary stores: 1024 integers of 4 bytes do,
  // 1025 become a memset.
  constexpr uint64_t MostBytesOfStores = 4096;
  auto *Zeros = dyn_cast<Constant>(value);
  // A memset fits only where the IR type describes the bytes, so buffers with their own offsets
  // are left out, as are descriptors and other address spaces. Volatile memory is left out because
  // the memset isn't marked volatile. False tells the caller that nothing was written and it must
  // store the value itself.
  if (!Zeros || !Zeros->isNullValue() || layout.byteOffsets || layout.isVolatile ||
      !address->getType()->isPointerTy() || address->getType()->getPointerAddressSpace() != 0 ||
      address->getType()->getPointerElementType() != value->getType())
    return false;
  const DataLayout &Layout = getModule()->getDataLayout();
  const uint64_t Bytes = Layout.getTypeAllocSize(value->getType());
  if (Bytes <= MostBytesOfStores)
    return false;
  IRBuilder<> Builder = mCGHelper.getBlockEnd();
  Builder.CreateMemSet(address, Builder.getInt8(0), Bytes,
                       Layout.getABITypeAlign(value->getType()));
  return true;
}

// The counterpart of loadComposite, with the same order of cases. The value has the shape of the
// SPIR-V type, but its numbers may have another width than the memory.
void SPVCodegen::storeTypedValue(uint32_t typeId, Value *address, Value *value,
                                 const PointerLayout &layout) {
  const SPVTypeRecord &Type = getType(typeId);
  assert((isVkPointerType(mCGHelper, address->getType()) || address->getType()->isPointerTy()) &&
         "base pointer type is expected");

  if (Type.kind == SPVTypeKind::Matrix && layout.byteOffsets) {
    assert(layout.matrixStride > 0 && "a matrix in a buffer has no stride");
    // What lies together is one store: a column, or a row with a component of each column.
    llvm::Type *ColumnTy = getLLVMTypeForTypeId(mCGHelper, Type.data1, false);
    const uint32_t Columns = Type.data2, Rows = Type.data3[0];
    SmallVector<Value *, 4> Parts;
    for (uint32_t Column = 0; Column != Columns; ++Column)
      Parts.push_back(castTo(mCGHelper.createExtractValue(value, Column), ColumnTy, true));
    // Transposes the columns into rows, so that 3 columns of 4 components become 4 vectors of 3
    // and need 4 stores instead of 12.
    if (layout.rowMajor) {
      auto *RowTy = FixedVectorType::get(ColumnTy->getScalarType(), Columns);
      SmallVector<Value *, 4> RowValues(Rows, UndefValue::get(RowTy));
      for (uint32_t Row = 0; Row != Rows; ++Row)
        for (uint32_t Column = 0; Column != Columns; ++Column)
          RowValues[Row] = mCGHelper.insertElementAt(
              RowValues[Row], mCGHelper.createExtractElement(Parts[Column], Row), Column);
      Parts = std::move(RowValues);
    }
    for (uint32_t I = 0; I != Parts.size(); ++I)
      storeLeaf(Parts[I], createAddress(address, I * layout.matrixStride, Parts[I]->getType()),
                layout);
    return;
  }

  // One store for each component, since the bytes between them belong to the other columns and
  // must keep their values.
  if (isScattered(Type, layout)) {
    llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, Type.data1, false);
    for (uint32_t Row = 0; Row != Type.data2; ++Row)
      storeLeaf(castTo(mCGHelper.createExtractElement(value, Row), Ty, true),
                createAddress(address, Row * layout.matrixStride, Ty), layout);
    return;
  }
  if (!isAggregate(Type) && Type.kind != SPVTypeKind::Matrix)
    return storeLeaf(value, address, layout);
  // Comes before the check of the count, so a large variable can be cleared even when it has too
  // many parts to be stored one by one.
  if (clearLargeVariable(address, value, layout))
    return;
  checkElementCount(typeId);
  const uint32_t Count = Type.kind == SPVTypeKind::Struct ? Type.data1 : Type.data2;
  for (uint32_t I = 0; I != Count; ++I) {
    const uint32_t ElementId =
        Type.kind == SPVTypeKind::Struct ? Type.members[I].typeId : Type.data1;
    storeTypedValue(ElementId, getElementAddress(typeId, address, I, layout),
                    mCGHelper.createExtractValue(value, I), getElementLayout(typeId, I, layout));
  }
}

/// Element by element, so that large arrays never are one value.
void SPVCodegen::copyTypedMemory(uint32_t toTypeId, Value *to, const PointerLayout &toLayout,
                                 uint32_t fromTypeId, Value *from,
                                 const PointerLayout &fromLayout) {
  constexpr uint32_t MinMemcpyLength = 256;
  // The two types may have different ids and layouts but must have the same shape, so each side is
  // followed with its own record.
  const SPVTypeRecord &Type = getType(toTypeId), &FromType = getType(fromTypeId);
  assert(Type.kind == FromType.kind && "OpCopyLogical with different types ");
  // Matrices go this way too: loading by one layout and storing by the other is what changes
  // row-major into column-major.
  if (!isAggregate(Type))
    return storeTypedValue(toTypeId, to, loadComposite(fromTypeId, from, fromLayout), toLayout);

  const uint32_t Count = Type.kind == SPVTypeKind::Struct ? Type.data1 : Type.data2;
  assert(Count == (Type.kind == SPVTypeKind::Struct ? FromType.data1 : FromType.data2) &&
         "OpCopyLogical with different types ");
  // In a buffer elements lie as the module says. A pointer there that was chosen is a descriptor,
  // which has no element type.
  const bool IsBuffer = toLayout.byteOffsets || fromLayout.byteOffsets;
  // A null type also rules out the memcpy below, which would carry over the offsets of one side to
  // the other.
  llvm::Type *Ty = IsBuffer ? nullptr : to->getType()->getPointerElementType();
  constexpr uint32_t DeepType = 16; // LLVM looks at all types inside for each access
  // Kept as a lambda so that it runs only after Ty is known not to be null. An array is large from
  // 256 elements on, and any type is when it is nested more than 16 deep.
  auto IsLarge = [&] {
    return mTypeDepths.lookup(toTypeId) > DeepType ||
           (Type.kind == SPVTypeKind::Array ? Count >= MinMemcpyLength : isLargeStructure(Ty));
  };
  // With the same IR type on both sides the bytes lie alike, so they can be moved without looking
  // at the elements.
  if (Ty && Ty == from->getType()->getPointerElementType() && IsLarge()) {
    const uint64_t Size = getModule()->getDataLayout().getTypeAllocSize(Ty);
    IRBuilder<> Builder = mCGHelper.getBlockEnd();
    Builder.CreateMemCpy(to, Align(4), from, Align(4), Size);
    mCGHelper.mShaderFlags |= ShaderFlag::HasMemcpy;
    return;
  }

  // The first element that still has to be copied on its own. It stays 0 unless a loop takes over
  // some of them.
  uint32_t First = 0;
  if (Type.kind == SPVTypeKind::Array && Count > 1 &&
      mTypeManager.getPartCount(toTypeId) > LongestUnrolledCopy) {
    // Does for an index known only at run time what getElementAddress does for a constant one. The
    // distance is then an IR value made from the index and the stride of that side's array.
    auto GetElement = [&](const SPVTypeRecord &Array, Value *Base, const PointerLayout &Layout,
                          Value *Index) -> Value * {
      if (!Layout.byteOffsets)
        return mCGHelper.createExtractElementDynamic(Base, Index);
      Value *Offset = createElementDistance(mCGHelper, Base, Index, getElementStride(Array));
      if (isVkPointerType(mCGHelper, Base->getType()))
        return offsetVkPointer(mCGHelper, Base, Offset);
      llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, Array.data1, false);
      return createByteOffsetPointer(
          mCGHelper, Base, Offset, PointerType::get(Ty, Base->getType()->getPointerAddressSpace()));
    };
    const uint64_t ElementSize = mTypeManager.getPartCount(Type.data1);
    // The body is written by this same function, so an array inside an element can get its own
    // loop. The layouts go in as they are, because getElementLayout changes nothing for an array.
    // What the loop leaves over starts at the returned index.
    First = copyInLoop(mCGHelper, Count, ElementSize, [&](Value *Index) {
      copyTypedMemory(Type.data1, GetElement(Type, to, toLayout, Index), toLayout, FromType.data1,
                      GetElement(FromType, from, fromLayout, Index), fromLayout);
    });
    // The loop adds blocks, so code goes on in another block than the one where the copy began.
    noteCurrentBlock();
  } else {
    // Only a copy that is written out in full is measured here. A structure always comes this way,
    // though its members may still be copied in loops.
    checkElementCount(toTypeId);
  }
  // Offsets are looked up on each side separately, so a member can move, for example, from byte 4
  // in one block to byte 16 in the other.
  for (uint32_t I = First; I != Count; ++I) {
    const bool IsStruct = Type.kind == SPVTypeKind::Struct;
    copyTypedMemory(IsStruct ? Type.members[I].typeId : Type.data1,
                    getElementAddress(toTypeId, to, I, toLayout),
                    getElementLayout(toTypeId, I, toLayout),
                    IsStruct ? FromType.members[I].typeId : FromType.data1,
                    getElementAddress(fromTypeId, from, I, fromLayout),
                    getElementLayout(fromTypeId, I, fromLayout));
  }
}

} // namespace zcc
