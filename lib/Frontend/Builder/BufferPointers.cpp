//===- BufferPointers.cpp - Pointers into buffers, kept in variables ------------===//
//
// A buffer is reached through its descriptor, so an address alone isn't enough: what a
// shader keeps in a variable, passes to a function or selects is a structure, $VkPointer,
// that names the descriptor, too.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// Members of $VkPointer.
enum : unsigned { WordOffset, BindingAndSet, BindlessOffset, ByteOffset, BaseAddress, Stride };

/// What one access can carry.
static constexpr unsigned MostWords = 4;

Operand *CodeGenHelper::createVkPointerVariable() {
  return createOperand(LLVMOperand::atAddress(createEntryAlloca(getVkPointerType())), 0);
}

/// The operand's address as a $VkPointer.
Value *CodeGenHelper::makeVkPointer(Operand *Source) {
  Value *Address = Source->getAddress();
  if (isVkPointerType(Address->getType()))
    return Address;
  if (!isIdentitySwizzle(Source->mSwizzle)) {
    Type *ElementTy =
        GetElementPtrInst::getTypeAtIndex(Address->getType()->getPointerElementType(), uint64_t(0));
    uint64_t Size = getModule()->getDataLayout().getTypeAllocSize(ElementTy);
    Address = createByteOffsetPointer(
        Address, ConstantInt::get(mInt32Ty, Source->mSwizzle[0] * Size),
        ElementTy->getPointerTo(Address->getType()->getPointerAddressSpace()));
  }
  if (Address->getType()->getPointerElementType()->isAggregateType())
    Address = createCast(Instruction::BitCast, Address,
                         mInt32Ty->getPointerTo(Address->getType()->getPointerAddressSpace()));

  static constexpr unsigned Members[] = {
      Intrinsic::zgpu_vkptr_get_ssbo_offset,     Intrinsic::zgpu_vkptr_get_binding_set,
      Intrinsic::zgpu_vkptr_get_bindless_offset, Intrinsic::zgpu_vkptr_get_offset,
      Intrinsic::zgpu_vkptr_get_base_address,    Intrinsic::zgpu_vkptr_get_stride};
  Value *Pointer = UndefValue::get(getVkPointerType());
  for (unsigned I = 0; I < array_lengthof(Members); ++I)
    Pointer = createInsertValue(Pointer, callIntrinsic(Members[I], Address->getType(), Address), I);
  return Pointer;
}

/// Member by member: a whole structure would become one PHI where a loop moves the pointer, and
/// nobody takes that apart again.
Value *CodeGenHelper::storeAsVkPointer(Operand *Source, Value *Destination) {
  Value *Pointer = makeVkPointer(Source), *Store = nullptr;
  for (unsigned I = 0; I < getVkPointerType()->getNumElements(); ++I)
    Store = createStore(createExtractValue(Pointer, I), extractElementAt(Destination, I));
  return Store;
}

/// Where a buffer's elements of this size begin to count: bytes and 16 bits have places of their
/// own, everything else is words.
Value *CodeGenHelper::getVkPointerElement(Value *VkPointer, unsigned Bits) {
  if (Bits >= 32)
    return createExtractValue(VkPointer, WordOffset);
  Value *Bytes = createExtractValue(VkPointer, ByteOffset);
  return Bits == 8 ? Bytes : createBinaryOp(Instruction::LShr, Bytes, mConstI32One);
}

Value *CodeGenHelper::accessThroughVkPointer(Type *Ty, Value *VkPointer, Value *Element,
                                             Value *ToStore) {
  constexpr uint32_t ByDescriptor = 2;
  return createUAVAccess(Ty, ByDescriptor, createExtractValue(VkPointer, BindingAndSet),
                         createExtractValue(VkPointer, BindlessOffset), Element, ToStore);
}

/// Of the whole buffer, in bytes.
Value *CodeGenHelper::getSizeThroughVkPointer(Value *VkPointer) {
  constexpr uint32_t ByDescriptor = 2;
  return callIntrinsic(Intrinsic::zgpu_uav_resinfo, mInt32Ty,
                       {ConstantInt::get(mInt32Ty, ByDescriptor | zgpu::AsksForBytes),
                        createExtractValue(VkPointer, BindingAndSet),
                        createExtractValue(VkPointer, BindlessOffset)});
}

Value *CodeGenHelper::loadThroughVkPointer(Value *VkPointer, Type *ResultTy) {
  assert((ResultTy->isIntOrIntVectorTy() || ResultTy->isFPOrFPVectorTy()) &&
         "Unexpected result type for load from Vulkan pointer");
  unsigned Bits = ResultTy->getScalarSizeInBits();
  Value *Element = getVkPointerElement(VkPointer, Bits);
  if (Bits != 64)
    return accessThroughVkPointer(ResultTy, VkPointer, Element, nullptr);

  // 64 bits are two words, and one access has place for two of them.
  unsigned Count = ResultTy->getPrimitiveSizeInBits() / 32;
  Value *Words = UndefValue::get(FixedVectorType::get(mInt32Ty, Count));
  for (unsigned First = 0; First < Count; First += MostWords) {
    unsigned Some = std::min(Count - First, MostWords);
    Value *Part = accessThroughVkPointer(
        FixedVectorType::get(mInt32Ty, Some), VkPointer,
        createBinaryOp(Instruction::Add, Element, ConstantInt::get(mInt32Ty, First)), nullptr);
    for (unsigned I = 0; I < Some; ++I)
      Words = insertElementAt(Words, createExtractElement(Part, I), First + I);
  }
  return createCast(Instruction::BitCast, Words, ResultTy);
}

Value *CodeGenHelper::storeValueThroughVkPointer(Value *V, Value *VkPointer) {
  // Only the bits count.
  unsigned Bits = V->getType()->getScalarSizeInBits();
  Type *PartTy = Type::getIntNTy(getContext(), std::min(Bits, 32u));
  unsigned Count = V->getType()->getPrimitiveSizeInBits() / PartTy->getPrimitiveSizeInBits();
  Value *Parts = createCast(Instruction::BitCast, V, FixedVectorType::get(PartTy, Count));
  Value *Element = getVkPointerElement(VkPointer, Bits);
  if (Count <= MostWords)
    return accessThroughVkPointer(Parts->getType(), VkPointer, Element, Parts);

  Value *Store = nullptr;
  for (unsigned First = 0; First < Count; First += MostWords) {
    unsigned Some = std::min(Count - First, MostWords);
    Value *Part = UndefValue::get(FixedVectorType::get(PartTy, Some));
    for (unsigned I = 0; I < Some; ++I)
      Part = insertElementAt(Part, createExtractElement(Parts, First + I), I);
    Store = accessThroughVkPointer(
        Part->getType(), VkPointer,
        createBinaryOp(Instruction::Add, Element, ConstantInt::get(mInt32Ty, First)), Part);
  }
  return Store;
}

Value *CodeGenHelper::offsetVkPointer(Value *VkPointer, Value *Bytes) {
  auto Move = [&](unsigned Member, Value *Distance) {
    Value *Moved =
        createBinaryOp(Instruction::Add, createExtractValue(VkPointer, Member), Distance);
    VkPointer = createInsertValue(VkPointer, Moved, Member);
  };
  // A pointer can also go backwards.
  Move(WordOffset, createBinaryOp(Instruction::AShr, Bytes, mConstI32Two));
  Move(ByteOffset, Bytes);
  return VkPointer;
}

Value *CodeGenHelper::indexVkPointerArray(Value *VkPointer, Value *Index) {
  Term Descriptor(*this, createExtractValue(VkPointer, BindlessOffset));
  Term Distance(*this, createExtractValue(VkPointer, Stride));
  return createInsertValue(VkPointer, Descriptor + Distance * Term(*this, Index), BindlessOffset);
}

Value *CodeGenHelper::selectVkPointer(Value *Condition, Operand *A, Operand *B) {
  Value *First = makeVkPointer(A), *Second = makeVkPointer(B);
  Value *Pointer = UndefValue::get(getVkPointerType());
  for (unsigned I = 0; I < getVkPointerType()->getNumElements(); ++I)
    Pointer = createInsertValue(
        Pointer,
        createSelect(Condition, createExtractValue(First, I), createExtractValue(Second, I)), I);
  return Pointer;
}

Value *CodeGenHelper::castPointerToWorkgroup(Value *Pointer) {
  if (isVulkanWorkgroupPointer(Pointer->getType()))
    return Pointer;
  Type *BytePtr = mInt8Ty->getPointerTo(Pointer->getType()->getPointerAddressSpace());
  Type *LocalBytePtr = mInt8Ty->getPointerTo(zgpu::AddressSpace::Local);
  Value *Bytes = createCast(Instruction::BitCast, Pointer, BytePtr);
  Value *Local =
      callIntrinsic(Intrinsic::zgpu_vkptr_cast_to_workgroup, {LocalBytePtr, BytePtr}, Bytes);
  return createCast(
      Instruction::BitCast, Local,
      Pointer->getType()->getPointerElementType()->getPointerTo(zgpu::AddressSpace::Local));
}

} // namespace zcc
