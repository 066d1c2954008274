//===- EncodeMemory.cpp - Words of loads, stores and atomics --------------===//
//
// Each kind of access has a layout of its own behind the opcode and the datatype.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Encoder/ClassEncoders.h"

using namespace llvm;
using namespace zgpu::isa::ldst;

namespace zgpu::assembly {

// Turns parsed memory instructions into the bits of their 64-bit words. encodeLdst writes the
// opcode and the datatype, then picks a layout by the alternative that the access holds: plain,
// block load, atomic, resource, shuffle or registers. The helpers return bits that are already in
// place and the callers join them by OR, so two parts that use the same field would mix. Plain
// accesses go through the address helpers, where the indexed form borrows the base field of the
// other side for its offset. Nothing is kept between calls, and the operands must fit the
// descriptor beforehand.
static uint64_t encodeDatatype(LDSTDatatype Datatype) {
  // Types of 8 and of 64 bits share codes; no instruction has both.
  static constexpr uint8_t Codes[] = {0, 1, 2, 3, 4, 5, 6, 6, 7, 7};
  // The enumerator's value is the index, so the table has to follow the order of LDSTDatatype.
  // Values 6 and 7 share code 6, values 8 and 9 share code 7.
  return isa::ldst::Type.put(Codes[unsigned(Datatype)]);
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

/// base + index + offset. The two sides of the word have the parts in different places.
static uint64_t encodeIndexedAddress(const EncoderContext &Context, const MemoryAddress &Address,
                                     BitField Base, BitField Index, BitField Offset) {
  // The indexed form always has a base, so it is read without a test.
  uint32_t BaseNumber = encodeRegisterNumber(*Address.base);
  uint64_t Word = Base.put(BaseNumber);
  // With no index register the offset takes the index field, and the bits that don't fit there go
  // to High.
  if (!Address.offsetRegister) // an old spelling on Kite
    return Word | Index.put(Address.offset) | High.put(Address.offset >> Index.Width);
  Word |= Index.put(encodeRegisterNumber(*Address.offsetRegister));
  // Before Loon the shift and the offset have fields of their own, and the field given as Offset
  // isn't used. The return also keeps the bits for a constant base out of such words.
  if (!Context.isSince(Loon))
    return Word | KiteShift.put(Address.shift) | KiteOffset.put(Address.offset);
  // A constant's number can be too large for eight bits, so the rest goes to BaseHigh: 0x12C
  // leaves 0x2C in the base field and 1 above.
  if (Address.base->file == RegisterFile::Constant)
    Word |= ConstantBase.mask() | BaseHigh.put(BaseNumber >> 8);
  // The offset is split in the same way: 0x345 gives 0x45 and 3.
  return Word | Offset.put(Address.offset) | IndexedOffsetHigh.put(Address.offset >> 8);
}

static uint64_t encodeDestinationAddress(const EncoderContext &Context,
                                         const MemoryAddress &Address) {
  const auto &Attributes = Context.Descriptor.get<LDSTAttributes>();
  // The lower part of the offset, for all forms but the indexed one, where Dst holds the index
  // register instead.
  uint64_t Low = Dst.put(Address.offset);
  switch (Address.form) {
  case MemoryAddressForm::BaseImmediate:
  case MemoryAddressForm::ImmediateOrBase:
    // With a base DstOffset is set and the register is named; without one DstImmediate is set and
    // the offset is the whole address.
    return Low | High.put(Address.offset >> 8) |
           (Address.base ? DstOffset.mask() | DstBase.put(encodeRegisterNumber(*Address.base))
                         : DstImmediate.mask());
  case MemoryAddressForm::ImmOrA1Base:
  case MemoryAddressForm::ImmXOrA1: {
    // A constant's number has twelve bits; where the upper ones lie depends on the instruction.
    uint32_t Upper = Address.offset >> 8 & 0xF;
    // An offset of 0x5A3 puts 0xA3 into Dst and 5 into DstBase or High. DstOffset tells whether a1
    // is the base.
    return Low | DstOffset.put(Address.fromA1) |
           (Attributes.constantOffsetHighField ? DstImmediate.mask() | DstBase.put(Upper)
                                               : High.put(Upper));
  }
  case MemoryAddressForm::BaseOffsetRegister:
    // The offset goes to SrcBase, so a source that is an address with a base would mix with it.
    return DstImmediate.mask() | DstOffset.mask() |
           encodeIndexedAddress(Context, Address, DstBase, Dst, SrcBase);
  }
  llvm_unreachable("Unknown form of an address");
}

static uint64_t encodeSourceAddress(const EncoderContext &Context, const MemoryAddress &Address) {
  switch (Address.form) {
  case MemoryAddressForm::BaseImmediate:
  case MemoryAddressForm::ImmediateOrBase:
    // On this side one wide field takes the whole offset, so there is no upper part for High.
    return SrcWideOffset.put(Address.offset) |
           (Address.base ? SrcOffset.mask() | SrcBase.put(encodeRegisterNumber(*Address.base))
                         : SrcImmediate.mask());
  case MemoryAddressForm::BaseOffsetRegister:
    // The mirror image of the destination: the index register is in Src and the offset in DstBase.
    return SrcImmediate.mask() | SrcOffset.mask() |
           encodeIndexedAddress(Context, Address, SrcBase, Src, DstBase);
  case MemoryAddressForm::ImmOrA1Base:
  case MemoryAddressForm::ImmXOrA1:
    break;
  }
  llvm_unreachable("Nothing is loaded from constants in this way");
}

//===----------------------------------------------------------------------===//
// Loads and stores
//===----------------------------------------------------------------------===//

static uint64_t encodeElementCount(const LDSTAttributes &Attributes, const PlainAccess &Access) {
  // A count in a register leaves Src1Immediate clear; that bit is what tells it from a number.
  if (const auto *Register = std::get_if<RegisterRef>(&Access.elementCount))
    return Src1.put(encodeRegisterNumber(*Register));
  // With a bias of 1, a count of 4 is stored as 3. The subtraction is unsigned, so a count below
  // the bias would wrap to a huge number.
  uint32_t Count = std::get<uint32_t>(Access.elementCount) - Attributes.countBias;
  // Instructions that know the non-sharing mode keep the count in a field of its own, next to that
  // flag; the others put it into Src1.
  return Src1Immediate.mask() |
         (Attributes.allowsNonSharingMode
              ? isa::ldst::ElementCount.put(Count) | NonSharing.put(Access.nonSharing)
              : Src1.put(Count));
}

static uint64_t encodePlain(const EncoderContext &Context, const PlainAccess &Access) {
  const auto &Attributes = Context.Descriptor.get<LDSTAttributes>();
  uint64_t Word =
      encodeElementCount(Attributes, Access) | CacheMode.put(Attributes.accessVariant.value_or(0)) |
      LoadsTexels.put(Attributes.loadTVariant) | StoresTexels.put(Attributes.storeTVariant);
  // The type of the destination alone decides the layout: a register fills Dst, an address spreads
  // over several fields.
  if (const auto *Register = std::get_if<RegisterRef>(&Access.destination))
    Word |= Dst.put(encodeRegisterNumber(*Register));
  else
    Word |= encodeDestinationAddress(Context, std::get<MemoryAddress>(Access.destination));

  if (const auto *Register = std::get_if<RegisterRef>(&Access.source0))
    return Word | Src.put(encodeRegisterNumber(*Register));
  // A small number goes in the place of the register, and SrcImmediate tells them apart.
  if (const auto *Value = std::get_if<uint8_t>(&Access.source0))
    return Word | Src.put(*Value) | SrcImmediate.mask();
  return Word | encodeSourceAddress(Context, std::get<MemoryAddress>(Access.source0));
}

// An offset moves the source register from Src to SrcBase and sets SrcImmediate. Presence counts,
// not the value: an offset of 0 still selects this layout.
static uint64_t encodeBlockLoad(const BlockLoad &Access) {
  uint32_t Source = encodeRegisterNumber(Access.source);
  return Dst.put(encodeRegisterNumber(Access.destination)) |
         Src1.put(encodeRegisterNumber(Access.source1)) |
         (Access.offset
              ? SrcImmediate.mask() | SrcBase.put(Source) | SrcWideOffset.put(*Access.offset)
              : Src.put(Source));
}

static uint64_t encodeAtomic(const LDSTAttributes &Attributes, const AtomicAccess &Access) {
  // Local and global memory are encoded by their enumerator values, so the order of the enum
  // matters. Generic gets 2 whatever its own value is.
  static_assert(unsigned(MemorySpace::Local) == 0 && unsigned(MemorySpace::Global) == 1);
  bool IsLocal = Access.memory == MemorySpace::Local;
  uint32_t Space = Access.memory == MemorySpace::Generic ? 2 : uint32_t(Access.memory);
  // Local memory sets Scope even when the access doesn't ask for the GPU layer. An atomic without
  // data leaves Src1 zero.
  return isa::ldst::MemorySpace.put(Space) | Scope.put(IsLocal || Access.gpuLayer) |
         HasLimit.put(Attributes.rgVariant) | Dst.put(encodeRegisterNumber(Access.destination)) |
         SrcBase.put(encodeRegisterNumber(Access.base)) | SrcWideOffset.put(Access.offset) |
         (Access.data ? Src1.put(encodeRegisterNumber(*Access.data)) : 0);
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

static uint32_t encodeResourceOperand(const ResourceOperand &Operand) {
  if (const auto *Register = std::get_if<RegisterRef>(&Operand))
    return encodeRegisterNumber(*Register);
  const auto *Value = std::get_if<uint8_t>(&Operand);
  // An operand that is neither a register nor a number gives 0. The result doesn't show which it
  // was; for the coordinate, encodeResource adds Src1Immediate.
  return Value ? *Value : 0;
}

static uint64_t encodeResource(const EncoderContext &Context, const ResourceAccess &Access) {
  const auto &Attributes = Context.Descriptor.get<LDSTAttributes>();
  // A resource access without a destination register writes constants, which changes the end of
  // the layout below.
  bool WritesConstants = !Access.destination;
  // From Oriole on the precision written in the access decides; before that the table does.
  bool HasFullCoordinates = Context.isSince(Oriole) ? Access.coordinatePrecision == Precision::Full
                                                    : Attributes.coordinatePrecisionBit;
  uint64_t Word = Descriptor.put(encodeResourceOperand(Access.descriptor)) |
                  Src1.put(encodeResourceOperand(Access.coordinate)) |
                  Src1Immediate.put(std::holds_alternative<uint8_t>(Access.coordinate)) |
                  HasLimit.put(Attributes.rgVariant) | FullCoordinates.put(HasFullCoordinates) |
                  Mode.put(Access.mode) | Dimension.put(Access.dimension.value_or(0)) |
                  Component.put(Access.component.value_or(0)) |
                  Typed.put(Access.typed || Attributes.uniformData) | Rck.put(Access.rck) |
                  Packed.put(Access.packed || Access.nFlag) |
                  VectorLength.put(Access.vectorLength) |
                  Variant.put(WritesConstants || Attributes.mVariantBit ||
                              Attributes.blockTarget == BlockTarget::GPR);
  // A base up to Base.max() stays in the short field; the first one above it goes to WideBase,
  // with a bit that says so.
  Word |= Access.base > isa::ldst::Base.max() ? WideBase.put(Access.base) | HasWideBase.mask()
                                              : isa::ldst::Base.put(Access.base);
  // Presence is marked apart from the value, so an explicit offset of 0 still sets HasOffset.
  if (Access.offset)
    Word |= HasOffset.mask() | OffsetLow.put(*Access.offset) |
            OffsetHigh.put(*Access.offset >> OffsetLow.Width);
  // The length is stored less one, so 8 becomes 7, and it must be at least 1. The return has to
  // come before the destination is read, since there is none.
  if (WritesConstants)
    return Word | WideCount.put(Access.length - 1);
  // Without the length modifier the length isn't written.
  if (Attributes.allowsLengthModifier)
    Word |= Count.put(Access.length - 1);
  return Word | Dst.put(encodeRegisterNumber(*Access.destination));
}

//===----------------------------------------------------------------------===//
// The others
//===----------------------------------------------------------------------===//

static uint64_t encodeShuffle(const ShuffleAccess &Access) {
  // Extended1 is set for each shuffle; encodeOpcode sets it, together with Extended0, only for an
  // extended opcode.
  uint64_t Word = ShuffleWidth.put(Access.width) | Extended1.mask() |
                  Dst.put(encodeRegisterNumber(Access.destination)) |
                  Src.put(encodeRegisterNumber(Access.source0));
  if (const auto *Register = std::get_if<RegisterRef>(&Access.source1))
    return Word | Src1.put(encodeRegisterNumber(*Register));
  return Word | Src1Immediate.mask() | Src1.put(std::get<uint8_t>(Access.source1));
}

/// Ray instructions begin with the address of a node, whose base can be a constant.
static uint64_t encodeRay(const RegisterAccess &Access) {
  // The order is that of the sources: the first goes to SrcBase, the fourth to DstBase. There is
  // no place for a fifth.
  static constexpr BitField Places[] = {SrcBase, Src, Src1, DstBase};
  // At least one source and one destination are needed, and only the first destination is written.
  uint64_t Word = ConstantBase.put(Access.sources.front().file == RegisterFile::Constant) |
                  Dst.put(encodeRegisterNumber(Access.destinations.front()));
  for (size_t I = 0; I < Access.sources.size(); ++I)
    Word |= Places[I].put(encodeRegisterNumber(Access.sources[I]));
  return Word;
}

static uint64_t encodeRegisters(const LDSTAttributes &Attributes, const RegisterAccess &Access) {
  if (Attributes.rayIntersectionForm)
    return encodeRay(Access);
  // Two places on each side limit both lists to two registers; a shorter list leaves its fields
  // zero.
  static constexpr BitField DestinationPlaces[] = {Dst, DstBase}, SourcePlaces[] = {Src, Src1};
  uint64_t Word = Variant.put(Attributes.writeVariant);
  for (size_t I = 0; I < Access.destinations.size(); ++I)
    Word |= DestinationPlaces[I].put(encodeRegisterNumber(Access.destinations[I]));
  for (size_t I = 0; I < Access.sources.size(); ++I)
    Word |= SourcePlaces[I].put(encodeRegisterNumber(Access.sources[I]));
  // In the pipe form SrcOffset tells whether the first source is a GPR, so there must be a source.
  if (Attributes.pipeOperandForm)
    Word |= SrcOffset.put(Access.sources.front().file == RegisterFile::GPR);
  return Word;
}

static uint64_t encodeOpcode(const LDSTAttributes &Attributes) {
  uint64_t Word = ShuffleKind.put(Attributes.subOpcode.value_or(0));
  // An extended opcode has another field, and both marks are needed for it to be read from there.
  if (!Attributes.extendedOpcode)
    return Word | isa::ldst::Opcode.put(Attributes.opcode);
  return Word | ExtendedOpcode.put(Attributes.opcode) | Extended0.mask() | Extended1.mask();
}

uint64_t encodeLdst(const EncoderContext &Context, const LdstFields &Fields) {
  const auto &Attributes = Context.Descriptor.get<LDSTAttributes>();
  uint64_t Word = encodeOpcode(Attributes) | encodeDatatype(Fields.datatype);
  if (const auto *Access = std::get_if<PlainAccess>(&Fields.access))
    return Word | encodePlain(Context, *Access);
  if (const auto *Access = std::get_if<BlockLoad>(&Fields.access))
    return Word | encodeBlockLoad(*Access);
  if (const auto *Access = std::get_if<AtomicAccess>(&Fields.access))
    return Word | encodeAtomic(Attributes, *Access);
  if (const auto *Access = std::get_if<ResourceAccess>(&Fields.access)) {
    // For 64-bit atomics Count holds 1 instead of a length less one. encodeResource can write the
    // same field, so such an instruction must not bring a length above 1 as well.
    const bool IsWideAtomic = Attributes.allowsNModifier && (Fields.datatype == LDSTDatatype::U64 ||
                                                             Fields.datatype == LDSTDatatype::S64);
    return Word | encodeResource(Context, *Access) | Count.put(IsWideAtomic);
  }
  if (const auto *Access = std::get_if<ShuffleAccess>(&Fields.access))
    return Word | encodeShuffle(*Access);
  // The last alternative is taken without a test, so a new kind of access needs its own branch
  // above.
  return Word | encodeRegisters(Attributes, std::get<RegisterAccess>(Fields.access));
}

} // namespace zgpu::assembly
