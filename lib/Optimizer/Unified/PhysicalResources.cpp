//===- PhysicalResources.cpp - Buffers by their addresses -----------------===//
//
// A shader that reaches a buffer by its address finds it in the buffer's descriptor. All
// descriptors of a set stand in an array.
//
//   chips        words 0, 1          words 2, 3          words 4, 5
//   since Loon   -, length           -                   address
//   since Oriole address             size of structures  -
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// Calls that ask for a buffer's address or its number of elements become loads and bit operations
// on its descriptor. Both expansions set up a DescriptorReader in front of the call, which turns
// the array's address and the place in it into a byte offset and loads words when they are first
// asked for. The expansions go on with the reader's Builder, so whatever they add stands behind
// the loads it needs. They return the new value and leave the call itself in place. This flag
// starts as true, so constant loads need both the driver's option and the flag set to false.
static cl::opt<bool> NoConstantLoads("no-ldgk-phy-resource-addr",
                                     cl::desc("disable ldgk for physical resource addr"),
                                     cl::init(true), cl::Hidden);

namespace {

/// Operands of the calls: kind of resource, address of the array, place in it.
class DescriptorReader {
public:
  DescriptorReader(CallInst &Call, bool AsConstants)
      : Builder(&Call), AsConstants(AsConstants && !NoConstantLoads), Array(Call.getArgOperand(1)) {
    assert(isa<ConstantInt>(Call.getArgOperand(0)) && "attributeCI");
    // The place counts descriptors. The product has 32 bits and is made once, for both halves of
    // the descriptor.
    Offset = Builder.CreateMul(Call.getArgOperand(2),
                               Builder.getInt32(getChipValue(ChipValue::ZV_DESCRIPTOR_BYTES)));
  }

  Value *getWord(unsigned I) {
    // Words come in groups of four, and each group is loaded at most once per reader. Word 5 is
    // element 1 of the group that starts at byte 16.
    Value *&Part = Parts[I / 4];
    if (!Part)
      Part = load(I / 4 * 16, I / 4 ? "dw_4_7" : "dw_0_3");
    return Builder.CreateExtractElement(Part, uint64_t(I % 4));
  }

  IRBuilder<> Builder;

private:
  Value *load(unsigned Start, const char *Name) {
    Type *T = FixedVectorType::get(Builder.getInt32Ty(), 4);
    PointerType *Pointer = T->getPointerTo(AddressSpace::Global);
    if (AsConstants)
      return createCall(Builder, Intrinsic::zgpu_load_readonly_memory, {T, Pointer},
                        {Builder.CreateIntToPtr(Array, Pointer), Offset, Builder.getInt32(Start),
                         Builder.getInt32(16)});
    // The sum is made in 32 bits and widened without sign before the 64-bit address of the array
    // is added, so the byte offset has to stay below 4 GiB.
    Value *Place = Builder.CreateZExt(Builder.CreateAdd(Offset, Builder.getInt32(Start)),
                                      Builder.getInt64Ty());
    // The alignment is a promise: the array's address and the size of a descriptor must both be
    // multiples of 16.
    LoadInst *Load = Builder.CreateAlignedLoad(
        T, Builder.CreateIntToPtr(Builder.CreateAdd(Place, Array), Pointer), Align(16), Name);
    Load->setMetadata(
        ModuleName::ReadOnlyGlobalUniformLoad,
        MDNode::get(Load->getContext(), ConstantAsMetadata::get(Builder.getInt32(1))));
    return Load;
  }

  bool AsConstants;
  Value *Array, *Offset, *Parts[2] = {};
};

} // namespace

/// The fourth operand is a number of structures to pass over.
Value *Expander::expandPhysicalResourceAddr(CallInst &Call) {
  enum ResourceKind : uint64_t { AlignedBuffer = 16, Buffer = 24 };
  DescriptorReader Descriptor(Call, Options.ReadDescriptorsAsConstants);
  IRBuilder<> &Builder = Descriptor.Builder;
  const uint64_t Kind = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
  assert((Kind == AlignedBuffer || Kind == Buffer) && "Not supported");
  const bool IsOriole = getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING);
  assert((IsOriole || getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS)) &&
         "The chip's descriptors have no addresses");

  // The address has 17 bits in its high word, 49 in all. The size of a structure is in bits 16 to
  // 21, so it is at most 63.
  constexpr uint32_t HighAddressBits = 0x1FFFF, StructureSize = 0x3F0000;
  const unsigned First = IsOriole ? 0 : 4;
  Value *Low = Descriptor.getWord(First), *High = Descriptor.getWord(First + 1);
  // Clears the low six bits: 0x1234567F becomes 0x12345640. A plain Buffer keeps them.
  if (Kind == AlignedBuffer)
    Low = Builder.CreateAnd(Low, ~63u, "baseAddressLo");
  High = Builder.CreateAnd(High, HighAddressBits, "baseAddressHi");
  Type *Wide = Call.getType();
  Value *Address = Builder.CreateOr(Builder.CreateShl(Builder.CreateZExt(High, Wide), 32),
                                    Builder.CreateZExt(Low, Wide));
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_IMG_BINDLESS))
    return Address;
  // A third word of 0x000C0000 gives 12; with 3 structures to pass over, 36 is added to the
  // address. The product is made in 32 bits and widened afterwards.
  Value *Size = Builder.CreateLShr(Builder.CreateAnd(Descriptor.getWord(2), StructureSize), 16,
                                   "structSizeOffset");
  return Builder.CreateAdd(
      Address, Builder.CreateZExt(Builder.CreateMul(Size, Call.getArgOperand(3)), Wide));
}

// The number is in the low 31 bits of word 1. The mask drops the top bit, which would otherwise
// make the number huge.
Value *Expander::expandPhysicalResourceNumElements(CallInst &Call) {
  assert(getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS) &&
         !getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING) &&
         "The chip's descriptors have no number of elements");
  DescriptorReader Descriptor(Call, Options.ReadDescriptorsAsConstants);
  return Descriptor.Builder.CreateAnd(Descriptor.getWord(1), 0x7FFFFFFF, "numElements");
}

} // namespace zgpu
