//===- BufferPointers.cpp - Pointers into buffers, kept in variables ------------===//
//
// A buffer is reached through its descriptor, so an address alone isn't enough: what a
// shader keeps in a variable, passes to a function or selects is a structure, $VkPointer,
// that names the descriptor, too.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BufferPointers.h"
#include "Foundation/IRExtensions.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// Members of $VkPointer.
enum : unsigned { WordOffset, BindingAndSet, BindlessOffset, ByteOffset, BaseAddress, Stride };

/// What one access can carry.
static constexpr unsigned MostWords = 4;

// Represents a pointer into a buffer as a structure of six members, and loads, stores, moves and
// selects through it. makeVkPointer builds the structure from an operand's address, and the other
// functions take members out or put changed ones into a new structure value. Values of 16, 32 and
// 64 bits pass through accessThroughVkPointer to createUAVAccess; single bytes are cut from loaded
// words or written by atomics. WordOffset and ByteOffset tell the same position in two units, so
// code that moves a pointer has to change both.
Operand *createVkPointerVariable(CodeGenHelper &Builder) {
  return Builder.createOperand(
      LLVMOperand::atAddress(Builder.createEntryAlloca(getVkPointerType(Builder))), 0);
}

/// The operand's address as a $VkPointer.
Value *makeVkPointer(CodeGenHelper &Builder, Operand *Source) {
  Value *Address = Source->getAddress();
  // The variable may already hold a finished structure, which needs no conversion.
  if (isVkPointerType(Builder, Address->getType()))
    return Address;
  // A swizzle picks a component, and its first entry alone decides the address: component 2 of a
  // float vector lies 2 * 4 = 8 bytes further on.
  if (!isIdentitySwizzle(Source->mSwizzle)) {
    Type *ElementTy =
        GetElementPtrInst::getTypeAtIndex(Address->getType()->getPointerElementType(), uint64_t(0));
    uint64_t Size = Builder.getModule()->getDataLayout().getTypeAllocSize(ElementTy);
    Address = createByteOffsetPointer(
        Builder, Address, ConstantInt::get(Builder.mInt32Ty, Source->mSwizzle[0] * Size),
        ElementTy->getPointerTo(Address->getType()->getPointerAddressSpace()));
  }
  // The intrinsics below are overloaded by the type of the address. Casting aggregates to an i32
  // pointer spares a separate overload for each structure or array; the address stays the same.
  if (Address->getType()->getPointerElementType()->isAggregateType())
    Address = Builder.createCast(
        Instruction::BitCast, Address,
        Builder.mInt32Ty->getPointerTo(Address->getType()->getPointerAddressSpace()));

  // In the order of the enum of members, because the loop uses the index here as the member's
  // number in the structure.
  static constexpr unsigned Members[] = {
      Intrinsic::zgpu_vkptr_get_ssbo_offset,     Intrinsic::zgpu_vkptr_get_binding_set,
      Intrinsic::zgpu_vkptr_get_bindless_offset, Intrinsic::zgpu_vkptr_get_offset,
      Intrinsic::zgpu_vkptr_get_base_address,    Intrinsic::zgpu_vkptr_get_stride};
  Value *Pointer = UndefValue::get(getVkPointerType(Builder));
  for (unsigned I = 0; I < array_lengthof(Members); ++I)
    Pointer = Builder.createInsertValue(
        Pointer, Builder.callIntrinsic(Members[I], Address->getType(), Address), I);
  return Pointer;
}

/// Member by member: a whole structure would become one PHI where a loop moves the pointer, and
/// nobody takes that apart again.
Value *storeAsVkPointer(CodeGenHelper &Builder, Operand *Source, Value *Destination) {
  Value *Pointer = makeVkPointer(Builder, Source), *Store = nullptr;
  for (unsigned I = 0; I < getVkPointerType(Builder)->getNumElements(); ++I)
    Store = Builder.createStore(Builder.createExtractValue(Pointer, I),
                                Builder.extractElementAt(Destination, I));
  // This is the store of the last member only.
  return Store;
}

/// Where a buffer's elements of this size begin to count: 16 bits have places of their own,
/// everything else is words.
static Value *getVkPointerElement(CodeGenHelper &Builder, Value *VkPointer, unsigned Bits) {
  // A value of 64 bits also counts in words, as it is accessed as pairs of them.
  if (Bits >= 32)
    return Builder.createExtractValue(VkPointer, WordOffset);
  // Byte offset 24 is word 6, but 16-bit element 12.
  return Builder.createBinaryOp(
      Instruction::LShr, Builder.createExtractValue(VkPointer, ByteOffset), Builder.mConstI32One);
}

// Loads when ToStore is null. BaseAddress and Stride play no part, since the descriptor members
// already name the buffer.
static Value *accessThroughVkPointer(CodeGenHelper &Builder, Type *Ty, Value *VkPointer,
                                     Value *Element, Value *ToStore) {
  constexpr uint32_t ByDescriptor = 2;
  return createUAVAccess(Builder, Ty, ByDescriptor,
                         Builder.createExtractValue(VkPointer, BindingAndSet),
                         Builder.createExtractValue(VkPointer, BindlessOffset), Element, ToStore);
}

/// Of the whole buffer, in bytes.
Value *getSizeThroughVkPointer(CodeGenHelper &Builder, Value *VkPointer) {
  constexpr uint32_t ByDescriptor = 2;
  // No offset is passed, so pointers to different places in one buffer give the same size.
  return Builder.callIntrinsic(
      Intrinsic::zgpu_uav_resinfo, Builder.mInt32Ty,
      {ConstantInt::get(Builder.mInt32Ty, ByDescriptor | zgpu::AsksForBytes),
       Builder.createExtractValue(VkPointer, BindingAndSet),
       Builder.createExtractValue(VkPointer, BindlessOffset)});
}

//===----------------------------------------------------------------------===//
// Bytes
//===----------------------------------------------------------------------===//

namespace {
/// Buffers are read and written by whole words. Bytes are cut out of them, and put in by atomics,
/// since others may write the neighbours.
struct ByteInWord {
  // The pointer moved to the start of the word that holds the byte.
  Value *Pointer;
  // How far the byte lies above the word's low end, in bits: 0, 8, 16 or 24.
  Term Shift;

  ByteInWord(CodeGenHelper &Builder, Value *VkPointer, unsigned I)
      : Shift(Builder, Builder.createExtractValue(VkPointer, ByteOffset)) {
    // With ByteOffset 13 and I = 2 the byte is 15: it lies in word 3, which starts at byte 12, and
    // its shift is (15 & 3) << 3 = 24.
    const Term Byte = Shift + I;
    Pointer = Builder.createInsertValue(VkPointer, Byte.shiftRight(2), WordOffset);
    // Both offsets are set, so that they go on naming the same word.
    Pointer = Builder.createInsertValue(Pointer, Byte & -4, ByteOffset);
    Shift = (Byte & 3) << 3;
  }
};
} // namespace

static Value *loadBytes(CodeGenHelper &Builder, Value *VkPointer, Type *ResultTy) {
  Value *Result = UndefValue::get(ResultTy);
  // Each byte finds its own word, so a value may cross a word's border: four bytes from offset 6
  // take two from word 1 and two from word 2.
  for (unsigned I = 0; I != ResultTy->getPrimitiveSizeInBits() / 8; ++I) {
    const ByteInWord At(Builder, VkPointer, I);
    // Asks for 32 bits, so this call takes the direct path and doesn't come back here.
    Value *Word = loadThroughVkPointer(Builder, At.Pointer, Builder.mInt32Ty);
    // The shift brings the byte to the low end, and the truncation drops its neighbours above.
    Value *Byte = Builder.createCast(Instruction::Trunc,
                                     Builder.createBinaryOp(Instruction::LShr, Word, At.Shift),
                                     ResultTy->getScalarType());
    Result = ResultTy->isVectorTy() ? Builder.insertElementAt(Result, Byte, I) : Byte;
  }
  return Result;
}

static void storeBytes(CodeGenHelper &Builder, Value *V, Value *VkPointer) {
  for (unsigned I = 0; I != V->getType()->getPrimitiveSizeInBits() / 8; ++I) {
    const ByteInWord At(Builder, VkPointer, I);
    const Term Byte(Builder, V->getType()->isVectorTy() ? Builder.createExtractElement(V, I) : V);
    const Term Mask = Term(Builder, ConstantInt::get(Builder.mInt32Ty, 0xFF)) << At.Shift;
    // Must extend with zeros: copies of a sign bit would reach the bytes above, and the OR would
    // set them.
    const Term Bits = Byte.cast(Instruction::ZExt, Builder.mInt32Ty) << At.Shift;
    Operand *Address = Builder.createOperand(LLVMOperand::atAddress(At.Pointer), 0);
    auto Change = [&](unsigned Operator, Value *Word) {
      Operand *Data = Builder.createOperand(LLVMOperand(Word), TypeFlag::Unsigned);
      generateVkPointerAtomic(Builder, Address, {Operator, Data}, Builder.mInt32Ty);
    };
    // Clears the byte, then the OR below fills it in. For 0xAB at shift 8 the mask is 0xFF00, the
    // AND takes 0xFFFF00FF and the OR takes 0xAB00, so the other three bytes keep what they hold.
    // The OR alone couldn't turn a set bit off.
    Change(EOpAtomicAnd, Builder.createBinaryOp(Instruction::Xor, Mask, Mask.number(-1)));
    Change(EOpAtomicOr, Bits);
  }
}

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

Value *loadThroughVkPointer(CodeGenHelper &Builder, Value *VkPointer, Type *ResultTy) {
  // Structures, arrays and pointers have to be taken apart or converted by the caller.
  assert((ResultTy->isIntOrIntVectorTy() || ResultTy->isFPOrFPVectorTy()) &&
         "Unexpected result type for load from Vulkan pointer");
  unsigned Bits = ResultTy->getScalarSizeInBits();
  if (Bits == 8)
    return loadBytes(Builder, VkPointer, ResultTy);
  Value *Element = getVkPointerElement(Builder, VkPointer, Bits);
  // For 16 and 32 bits a single access returns the result in its own type.
  if (Bits != 64)
    return accessThroughVkPointer(Builder, ResultTy, VkPointer, Element, nullptr);

  // 64 bits are two words, and one access has place for two of them.
  unsigned Count = ResultTy->getPrimitiveSizeInBits() / 32;
  Value *Words = UndefValue::get(FixedVectorType::get(Builder.mInt32Ty, Count));
  for (unsigned First = 0; First < Count; First += MostWords) {
    // Three 64-bit components are six words: the first access reads four at Element, the second
    // reads two at Element + 4.
    unsigned Some = std::min(Count - First, MostWords);
    Value *Part =
        accessThroughVkPointer(Builder, FixedVectorType::get(Builder.mInt32Ty, Some), VkPointer,
                               Builder.createBinaryOp(Instruction::Add, Element,
                                                      ConstantInt::get(Builder.mInt32Ty, First)),
                               nullptr);
    for (unsigned I = 0; I < Some; ++I)
      Words = Builder.insertElementAt(Words, Builder.createExtractElement(Part, I), First + I);
  }
  // Joins each pair of words into one component.
  return Builder.createCast(Instruction::BitCast, Words, ResultTy);
}

void storeValueThroughVkPointer(CodeGenHelper &Builder, Value *V, Value *VkPointer) {
  // Only the bits count.
  unsigned Bits = V->getType()->getScalarSizeInBits();
  if (Bits == 8)
    return storeBytes(Builder, V, VkPointer);
  // Parts have at most 32 bits. Two doubles become four i32 and fit one access, three become six
  // and need two; a half stays a single i16.
  Type *PartTy = Type::getIntNTy(Builder.getContext(), std::min(Bits, 32u));
  unsigned Count = V->getType()->getPrimitiveSizeInBits() / PartTy->getPrimitiveSizeInBits();
  // A scalar becomes a vector as well, of one part or two, so the code below handles just vectors.
  Value *Parts = Builder.createCast(Instruction::BitCast, V, FixedVectorType::get(PartTy, Count));
  // Chosen by the width of the value, not of the part. For 64 bits both come to words, so adding
  // First below moves by whole parts.
  Value *Element = getVkPointerElement(Builder, VkPointer, Bits);
  if (Count <= MostWords) {
    accessThroughVkPointer(Builder, Parts->getType(), VkPointer, Element, Parts);
    return;
  }

  for (unsigned First = 0; First < Count; First += MostWords) {
    unsigned Some = std::min(Count - First, MostWords);
    Value *Part = UndefValue::get(FixedVectorType::get(PartTy, Some));
    for (unsigned I = 0; I < Some; ++I)
      Part = Builder.insertElementAt(Part, Builder.createExtractElement(Parts, First + I), I);
    accessThroughVkPointer(Builder, Part->getType(), VkPointer,
                           Builder.createBinaryOp(Instruction::Add, Element,
                                                  ConstantInt::get(Builder.mInt32Ty, First)),
                           Part);
  }
}

Value *offsetVkPointer(CodeGenHelper &Builder, Value *VkPointer, Value *Bytes) {
  // Changes VkPointer itself, so the second call builds on the result of the first.
  auto Move = [&](unsigned Member, Value *Distance) {
    Value *Moved = Builder.createBinaryOp(Instruction::Add,
                                          Builder.createExtractValue(VkPointer, Member), Distance);
    VkPointer = Builder.createInsertValue(VkPointer, Moved, Member);
  };
  // A pointer can also go backwards.
  Move(WordOffset, Builder.createBinaryOp(Instruction::AShr, Bytes, Builder.mConstI32Two));
  // Keeps distances below a word, which the shift above loses: 2 bytes move WordOffset by 0 but
  // ByteOffset by 2, and accesses of 8 and 16 bits start from ByteOffset.
  Move(ByteOffset, Bytes);
  return VkPointer;
}

// Steps through an array of descriptors, not through memory: with a stride of 2, index 3 adds 6 to
// BindlessOffset, while the position inside the buffer stays.
Value *indexVkPointerArray(CodeGenHelper &Builder, Value *VkPointer, Value *Index) {
  Term Descriptor(Builder, Builder.createExtractValue(VkPointer, BindlessOffset));
  Term Distance(Builder, Builder.createExtractValue(VkPointer, Stride));
  return Builder.createInsertValue(VkPointer, Descriptor + Distance * Term(Builder, Index),
                                   BindlessOffset);
}

Value *selectVkPointer(CodeGenHelper &Builder, Value *Condition, Operand *A, Operand *B) {
  // Both structures are built whatever the condition is. The operands may point into different
  // buffers, so the descriptor has to be selected along with the offsets.
  Value *First = makeVkPointer(Builder, A), *Second = makeVkPointer(Builder, B);
  Value *Pointer = UndefValue::get(getVkPointerType(Builder));
  // One condition decides on every member, so an offset is never paired with the other pointer's
  // descriptor.
  for (unsigned I = 0; I < getVkPointerType(Builder)->getNumElements(); ++I)
    Pointer = Builder.createInsertValue(Pointer,
                                        Builder.createSelect(Condition,
                                                             Builder.createExtractValue(First, I),
                                                             Builder.createExtractValue(Second, I)),
                                        I);
  return Pointer;
}

Value *castPointerToWorkgroup(CodeGenHelper &Builder, Value *Pointer) {
  if (isVulkanWorkgroupPointer(Builder, Pointer->getType()))
    return Pointer;
  // The intrinsic is overloaded by pointer types, so going through byte pointers needs one form
  // for each source address space, whatever is pointed to.
  Type *BytePtr = Builder.mInt8Ty->getPointerTo(Pointer->getType()->getPointerAddressSpace());
  Type *LocalBytePtr = Builder.mInt8Ty->getPointerTo(zgpu::AddressSpace::Local);
  Value *Bytes = Builder.createCast(Instruction::BitCast, Pointer, BytePtr);
  Value *Local = Builder.callIntrinsic(Intrinsic::zgpu_vkptr_cast_to_workgroup,
                                       {LocalBytePtr, BytePtr}, Bytes);
  // Restores the type pointed to. A bitcast can't change the address space; the intrinsic has done
  // that.
  return Builder.createCast(
      Instruction::BitCast, Local,
      Pointer->getType()->getPointerElementType()->getPointerTo(zgpu::AddressSpace::Local));
}

/// Loads from the memory behind a descriptor, or stores V there.
Value *createUAVAccess(CodeGenHelper &Builder, Type *Ty, uint32_t Mode, Value *BindingSet,
                       Value *BindlessOffset, Value *Offset, Value *V) {
  // The intrinsics are called with vectors, so a scalar travels as a vector of one element.
  Type *VectorTy = Ty->isVectorTy() ? Ty : FixedVectorType::get(Ty, 1);
  Value *ModeWord = ConstantInt::get(Builder.mInt32Ty, Mode);
  // A null V asks for a load. For a store the result is the call itself, not a loaded value.
  if (V) {
    if (!Ty->isVectorTy())
      V = Builder.insertElementAt(UndefValue::get(VectorTy), V, 0);
    return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_store_uav, {Offset->getType(), VectorTy},
                                 {ModeWord, BindingSet, BindlessOffset, Offset, V});
  }
  // The overload types stand in the other order than for the store: here the vector is the result
  // and comes before the offset.
  Value *Loaded =
      Builder.callIntrinsic(zgpu::Intrinsic::zgpu_load_uav, {VectorTy, Offset->getType()},
                            {ModeWord, BindingSet, BindlessOffset, Offset});
  return Ty->isVectorTy() ? Loaded : Builder.createExtractElement(Loaded, 0);
}

} // namespace zcc
