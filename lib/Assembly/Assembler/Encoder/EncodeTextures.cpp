//===- EncodeTextures.cpp - Words of texture instructions -----------------===//
//
// Source 1 shares its bits with modifiers that few instructions have, and modifiers
// share bits with one another. The checks refuse what can't stand together.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Encoder/ClassEncoders.h"

using namespace llvm;
using namespace zgpu::isa::tex;

namespace zgpu::assembly {

/// The second source, 8 or 12 bits wide.
static uint64_t encodeSource1(const TEXAttributes &Attributes, const TexFields &Fields) {
  if (const auto *Register = std::get_if<RegisterRef>(&Fields.src1)) {
    uint32_t Number = encodeRegisterNumber(*Register);
    // Constants take the 12-bit field, and the extra bit tells them from other registers, whose
    // numbers fit into 8 bits.
    return Register->file == RegisterFile::Constant ? Src1Wide.put(Number) | Src1Constant.mask()
                                                    : Src1.put(Number);
  }
  const auto *Value = std::get_if<uint32_t>(&Fields.src1);
  if (!Value)
    return 0;
  bool IsLevel = Fields.lodz || Fields.ilod || Fields.iloda;
  // The & binds before the &&, so this asks for s2en and for one of the two low bits of the mode:
  // mode 5 counts, mode 4 doesn't.
  bool HasBindlessBase = Fields.s2en && Fields.src2Mode.value_or(0) & 3;
  // A list that isn't empty is enough here, whatever the architecture. Whether this architecture
  // is in it matters to IsBias in encodeTex.
  bool IsShort = IsLevel || HasBindlessBase || !Attributes.immediateBiasSince.empty();
  // Bit53 is set for a number unless it belongs to ilod. encodeVariant and encodeTex put the same
  // bit for other modifiers, and since words are joined with OR, a 0 from one place doesn't clear
  // a 1 from another.
  return (IsShort ? Src1 : Src1Wide).put(*Value) | Bit53.put(!Fields.ilod);
}

/// The third source: a register, a number, or the descriptors themselves.
static uint64_t encodeDescriptors(const TexFields &Fields) {
  uint64_t Word = Sampler.put(Fields.sampler.value_or(0)) |
                  Texture.put(Fields.texture.value_or(0)) | Weight.put(Fields.weight.value_or(0)) |
                  BindlessMode.put(Fields.src2Mode.value_or(0));
  if (const auto *Register = std::get_if<RegisterRef>(&Fields.src2))
    Word |= BindlessSrc.put(encodeRegisterNumber(*Register));
  else if (const auto *Value = std::get_if<uint32_t>(&Fields.src2))
    Word |= BindlessSrc.put(*Value);
  // The base is scattered over three fields, which start at its bits 0, 1 and 3. A base of 10 is
  // shifted to 10, 5 and 1 for them. A base of 0 would set nothing, so it can be skipped.
  if (uint32_t Base = Fields.src2Base.value_or(0))
    Word |= Base0.put(Base) | Base1.put(Base >> 1) | Base3.put(Base >> 3);
  return Word;
}

/// The operation of img and img_bindless, whose bits lie in different places.
static uint64_t encodeImageOperation(const TEXAttributes &Attributes, uint32_t Operation) {
  // Bits 2 and 3 of the operation have the same places in both forms; the lower two are put below.
  uint64_t Word = ImageBit2.put(Operation >> 2) | ImageBit3.put(Operation >> 3);
  // An empty imgVariant isn't equal to 0 either, so such an opcode gets the bindless places.
  if (Attributes.imgVariant == 0u)
    return Word | ImageLow.put(Operation);
  return Word | BindlessImageBit0.put(Operation) | BindlessImageBit1.put(Operation >> 1);
}

/// Modifiers that only some opcodes have, and the bits that tell opcodes apart.
static uint64_t encodeVariant(const EncoderContext &Context, const TEXAttributes &Attributes,
                              const TexFields &Fields) {
  uint64_t Word = QuadShuffle.put(Attributes.allowsQuadShuffleMode) |
                  ShuffleMode.put(Fields.quadShuffleMode.value_or(0)) |
                  Variant.put(Context.isIn(Attributes.typeBitArchitectures));
  if (Fields.imgSubOpcode)
    Word |= encodeImageOperation(Attributes, *Fields.imgSubOpcode);
  if (uint32_t Operation = Attributes.subOpcode.value_or(0))
    Word |= Multiply0.put(Operation) | Multiply1.put(Operation >> 1);
  // The low field gets the whole code and keeps what its width holds; the high field takes the
  // bits above that. The shift follows WidthLow.Width, so the two parts stay adjacent if that
  // width changes.
  if (uint32_t Code = Fields.width.value_or(0))
    Word |= WidthLow.put(Code) | WidthHigh.put(Code >> WidthLow.Width);
  // This tests for presence, not for the value: gather mode 0 must still set the Extension bit, or
  // it would look like no gather mode.
  if (Fields.gatherMode)
    Word |= Extension.mask() | GatherBit0.put(*Fields.gatherMode) |
            GatherBit1.put(*Fields.gatherMode >> 1);
  // Offset 0 sets Bit53 too, which keeps it apart from an instruction without an offset.
  if (Fields.immediateBufferOffset)
    Word |= Bit53.mask() | BufferOffset.put(*Fields.immediateBufferOffset);
  if (Attributes.pairIdUntil)
    Word |= Bit53.put(Fields.pairId.value_or(0));
  return Word;
}

static uint64_t encodeDestination(const TexFields &Fields) {
  // Without a destination the type and the write mask stay 0 as well.
  if (!Fields.dst)
    return 0;
  // Sampler feedback has the code of u8, which instructions with feedback don't have.
  static constexpr uint8_t TypeCodes[] = {0, 1, 2, 3, 4, 5, 6, 6, 7};
  // TypeCodes is indexed by TEXDstType, so its order must follow the enumerators, and a new one
  // needs an entry here.
  uint64_t Word =
      Dst.put(encodeRegisterNumber(*Fields.dst)) | DstType.put(TypeCodes[unsigned(Fields.dstType)]);
  // The feedback index and bit 43 stand in place of the write mask. A feedback type without an
  // index goes on to the mask.
  if (Fields.dstType == TEXDstType::SamplerFeedback && Fields.feedbackIndex)
    return Word | Fb.put(*Fields.feedbackIndex) | BitField{43}.mask();
  return Word | WriteMask.put(Fields.dstMask);
}

uint64_t encodeTex(const EncoderContext &Context, const TexFields &Fields) {
  const auto &Attributes = Context.Descriptor.get<TEXAttributes>();
  bool IsBias =
      std::holds_alternative<uint32_t>(Fields.src1) && Context.isIn(Attributes.immediateBiasSince);
  // Several modifiers share a bit, and combinations tell them apart. With a number as source 1,
  // lodz sets Extension and Bit53, ilod sets Extension and leaves Bit53 alone, and iloda sets
  // OffsetEnabled and Bit53. A change to one of these lines must keep the three distinct.
  uint64_t Word = isa::tex::Opcode.put(Attributes.opcode) | encodeDestination(Fields) |
                  Full.put(Fields.precision == Precision::Full) |
                  encodeSource1(Attributes, Fields) | encodeDescriptors(Fields) |
                  encodeVariant(Context, Attributes, Fields) | Bindless.put(Fields.s2en) |
                  Array.put(Fields.array) | ThreeD.put(Fields.threeD) |
                  Shadow.put(Fields.shadow || Fields.untyped) |
                  OffsetEnabled.put(Fields.offsetEnabled || Fields.iloda || IsBias) |
                  Bit53.put(Fields.so || Fields.iloda) | S34.put(Fields.s34) |
                  Extension.put(Fields.clp || Fields.oneD || Fields.lodz || Fields.ilod);
  // An absent source 0 leaves the field at 0, the same bits as general register 0.
  if (Fields.src0)
    Word |= Src0.put(encodeRegisterNumber(*Fields.src0));
  return Word;
}

} // namespace zgpu::assembly
