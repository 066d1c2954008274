//===- EncodeSync.cpp - Words of synchronisation and of aliases -----------===//

#include "Assembly/Assembler/Encoder/ClassEncoders.h"

using namespace llvm;
using namespace zgpu::isa::sync;

namespace zgpu::assembly {

// Builds the word of a synchronisation or alias instruction, without the category and the sy and
// jp bits, which encodeClass and encodeInstruction add. encodeSync puts the opcode and ss, then
// goes one of two ways: a descriptor with an alias kind leads to encodeAlias, and the others fill
// the variant, flag and immediate fields. The parts are joined with OR, and an absent optional
// counts as 0.
static bool isFull(Datatype Type) {
  return Type == Datatype::F32 || Type == Datatype::U32 || Type == Datatype::S32;
}

static bool isInteger(Datatype Type) { return Type != Datatype::F16 && Type != Datatype::F32; }

/// Up to four registers, up to two constants, or a value.
static uint64_t encodeAliasSources(const SyncFields &Fields) {
  // An immediate returns at once, so furtherSources isn't looked at.
  if (const auto *Bits = std::get_if<uint32_t>(&Fields.source))
    return Immediate.put(*Bits) | SrcKind.put(uint64_t(isa::SourceKind::Immediate));

  SmallVector<RegisterRef, 4> Sources = {std::get<RegisterRef>(Fields.source)};
  Sources.append(Fields.furtherSources.begin(), Fields.furtherSources.end());
  bool AreConstants = Sources.front().file == RegisterFile::Constant;
  // The first source decides field and kind for the whole list. The loop doesn't look at the file
  // of the others, so a mixed list must not get here.
  BitField Place = AreConstants ? Constant0 : Src0;
  uint64_t Word =
      SrcKind.put(uint64_t(AreConstants ? isa::SourceKind::Constant : isa::SourceKind::Register));
  for (const RegisterRef &Source : Sources) {
    Word |= Place.put(encodeRegisterNumber(Source));
    // Place is a local copy, so moving it leaves the shared constant as it is. The fields of
    // further sources must follow the first without gaps and have its width.
    Place.First += Place.Width;
  }
  return Word;
}

static uint64_t encodeAlias(AliasKind Kind, const SyncFields &Fields) {
  Datatype Type = Fields.datatype.value_or(Datatype::S32);
  // The destination must be there and sourceCount at least 1, because the field holds one less: 1
  // source gives 0, 4 give 3.
  return isa::sync::AliasKind.put(uint64_t(Kind)) | encodeAliasSources(Fields) |
         Dst.put(encodeRegisterNumber(*Fields.destination)) | Full.put(isFull(Type)) |
         Integer.put(isInteger(Type)) | AliasCount.put(Fields.aliasCount.value_or(0)) |
         SrcCount.put(Fields.sourceCount - 1) | NoHelper.put(Fields.noHelperPixels);
}

uint64_t encodeSync(const EncoderContext &Context, const SyncFields &Fields) {
  const auto &Attributes = Context.Descriptor.get<SYNCAttributes>();
  uint64_t Word = isa::sync::Opcode.put(Attributes.opcode) | isa::Ss.put(Fields.ss);
  if (Attributes.aliasKind)
    return Word | encodeAlias(*Attributes.aliasKind, Fields);

  // One of these at most says something.
  uint32_t Choice = Attributes.subOpcode.value_or(0) | Attributes.endVariant |
                    Fields.sleepPeriod.value_or(0) |
                    Attributes.fixedCacheLevel.value_or(Fields.cacheLevel.value_or(0)) |
                    uint32_t(Fields.read) | uint32_t(Fields.write) << 1;
  // read is bit 0 of Choice and write bit 1, so both together give 3. A cache level fixed by the
  // opcode wins over the one in the fields.
  return Word | Variant.put(Choice) | Ack.put(Fields.ack) | Global.put(Fields.memoryLayer != 0u) |
         Credit.put(Fields.vgsCredit.value_or(0)) | VgsType.put(Fields.vgsType.value_or(0)) |
         BlockId.put(Fields.blockId.value_or(0)) | RawImmediate.put(Fields.immediate.value_or(0));
}

} // namespace zgpu::assembly
