//===- DecodeSync.cpp - Barriers, caches and aliases ----------------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"
#include "Assembly/Disassembler/TextWriter.h"

namespace zgpu::decoder {

using namespace isa::sync;

/// What a word has.
enum : uint32_t {
  // A table row combines these bits, and the functions below fill in a modifier or an operand only
  // if its bit is there. Access, level and sharing are three readings of one field, Variant, so a
  // row should name at most one of them.
  hasSpace = 1 << 0,
  hasAccess = 1 << 1,
  hasAck = 1 << 2,
  hasLevel = 1 << 3,
  hasSharing = 1 << 4,
  hasType = 1 << 5,
  hasNumber1 = 1 << 6,
  hasNumber2 = 1 << 7,
  hasAliasKind = 1 << 8,
  hasImmAliasKind = 1 << 9, ///< two more kinds
  hasNumber3 = 1 << 10,
  hasDstRegister = 1 << 11,
  hasRtDst = 1 << 12,
  hasCountSources = 1 << 13,
  hasRawImmediate = 1 << 14,
  hasNohelper = 1 << 15,
  hasLocal = 1 << 16, ///< a space that is only named when it's local memory

  Alias = hasType | hasNumber1 | hasDstRegister | hasCountSources,
};

// One row of the table: the bits that a word must match, the generations that know it, its name
// and what to decode from it.
struct SyncWord {
  Pattern Bits;
  Generations On;
  assembly::Opcode Opcode;
  uint32_t Has;
};

// The rows come from the .def file, which is expanded through SYNC_WORD. A new instruction with
// known fields needs only a new row there.
static constexpr SyncWord SyncWords[] = {
#define SYNC_WORD(Bits, On, Name, Has) {Bits, On, assembly::Opcode::Name, Has},
#include "Assembly/Disassembler/SyncWords.def"
};

// Stands in when no row fits. As Has is 0, no operands are decoded.
static constexpr SyncWord Unknown = {{}, Always, assembly::Opcode::UNKNOWN, 0};

static ISASyncModifiers::AliasKind decodeAliasKind(uint64_t Word, uint32_t Has) {
  using M = ISASyncModifiers;
  uint32_t Code = VgsType.get(Word);
  // Has to be asked first, because codes 3 and 4 have no meaning for the rows without this bit and
  // would end as NoKind or UnknownKind.
  if (Has & hasImmAliasKind && (Code == 3 || Code == 4))
    return Code == 3 ? M::ImmTex : M::ImmLoad;
  if (!(Has & hasAliasKind))
    return M::NoKind;
  // The other side of the pair, uvgs, is the one that vgpr belongs to.
  if (Code == 0 && Has & hasNumber2)
    return M::NoKind;
  // Codes 0 to 2 count up from Vgpr, so the enumerators must keep the order of the codes.
  return Code < 3 ? M::AliasKind(M::Vgpr + Code) : M::UnknownKind;
}

static ISASyncModifiers decodeModifiers(uint64_t Word, uint32_t Has) {
  using M = ISASyncModifiers;
  uint32_t Code = Variant.get(Word);
  M Modifiers;
  if (Has & hasSpace)
    Modifiers.space = Global.get(Word) ? ISASpace::G : ISASpace::L;
  // A set bit leaves the space unnamed here, whereas hasSpace would name it G.
  if (Has & hasLocal && !Global.get(Word))
    Modifiers.space = ISASpace::L;
  // Code 0 is UnknownAccess itself, and the other enumerators have to follow in the order of the
  // codes.
  if (Has & hasAccess)
    Modifiers.access = M::Access(M::UnknownAccess + Code);
  if (Has & hasAck)
    Modifiers.ack = Ack.get(Word);
  // Two codes are known. From 2 on, the level is named unknown instead of running into the next
  // enumerators.
  if (Has & hasLevel)
    Modifiers.level = Code < 2 ? M::Level(M::S + Code) : M::UnknownLevel;
  if (Has & hasSharing)
    Modifiers.sharing = Code < 2 ? M::Sharing(M::Shr + Code) : M::UnknownSharing;
  // Full chooses the width and Integer the kind: Full clear with Integer set is S16.
  if (Has & hasType)
    Modifiers.type = Full.get(Word) ? (Integer.get(Word) ? ISAType::S32 : ISAType::F32)
                                    : (Integer.get(Word) ? ISAType::S16 : ISAType::F16);
  if (Has & hasNumber1)
    Modifiers.number1 = AliasCount.get(Word);
  if (Has & hasNumber2)
    Modifiers.number2 = Credit.get(Word);
  Modifiers.aliasKind = decodeAliasKind(Word, Has);
  if (Has & hasNumber3)
    Modifiers.number3 = BlockId.get(Word);
  if (Has & hasNohelper)
    Modifiers.nohelper = NoHelper.get(Word);
  return Modifiers;
}

/// Assembly takes the bits of a float as an integer here, not in hexadecimal.
static ISAOperandValue decodeAliasImmediate(uint64_t Word, ISAType Type) {
  const uint32_t Bits = Immediate.get(Word), Half = HalfImmediate.get(Word);
  switch (Type) {
  case ISAType::F16:
    // A float is kept as one only if hasExactDecimals() accepts its bits. Otherwise they are given
    // as an integer, signed for 16 bits, so that 0xFFFF would be -1.
    if (hasExactDecimals(Half, ISAPrecision::Half))
      return {ISAOperandValue::FloatBits, Half};
    return {ISAOperandValue::Integer, uint32_t(signExtend(Half, 16))};
  case ISAType::F32:
    if (hasExactDecimals(Bits, ISAPrecision::Full))
      return {ISAOperandValue::FloatBits, Bits};
    return {ISAOperandValue::Integer, Bits};
  case ISAType::S16:
    return {ISAOperandValue::Integer, uint32_t(signExtend(HalfImmediate.get(Word), 16))};
  default:
    return {ISAOperandValue::Integer, Immediate.get(Word)};
  }
}

/// One to four registers, one or two constants, or an immediate.
static void decodeAliasSources(ISAInstruction &Instruction, ISAType Type, ISAPrecision Precision) {
  static constexpr BitField Registers[] = {Src0, Src1, Src2, Src3};
  static constexpr BitField Constants[] = {Constant0, Constant1};
  uint64_t Word = Instruction.word;
  // The field holds the number of sources less one. Registers has four entries, so it must not
  // exceed 3.
  unsigned Further = SrcCount.get(Word);
  auto &Srcs = Instruction.srcs;

  switch (isa::SourceKind(SrcKind.get(Word))) {
  case isa::SourceKind::Register:
    for (unsigned I = 0; I <= Further; ++I)
      Srcs.push_back(source(decodeSourceCode(Registers[I].get(Word)), Precision));
    return;
  case isa::SourceKind::Constant:
    // Two constants at most are read, and empty operands make up the count. With Further at 3 that
    // is two constants and two empty operands, four in all as for registers.
    for (unsigned I = 0; I <= std::min(Further, 1u); ++I)
      Srcs.push_back(
          source(ISARegisterRef{ISARegisterFile::Constant, false, int32_t(Constants[I].get(Word))},
                 Precision));
    // There is no room for more than two.
    for (unsigned I = 1; I < Further; ++I)
      Srcs.push_back({});
    return;
  case isa::SourceKind::Immediate:
    Srcs.push_back(source(decodeAliasImmediate(Word, Type), Precision));
    // One immediate serves for all the targets, so the count becomes a repeat instead of more
    // operands.
    Instruction.flags.rpt = Further;
    return;
  case isa::SourceKind::None:
    // Keeps the place of the source, so that the operand list isn't empty.
    Srcs.push_back({});
    return;
  }
}

void decodeSyncInstruction(ISAInstruction &Instruction) {
  uint64_t Word = Instruction.word;
  const SyncWord &Row = findRow(SyncWords, Instruction.arch, Word, Unknown);
  Instruction.opcode = Row.Opcode;
  uint32_t Has = Row.Has;
  // Comes before the operands, since the type found here decides how an alias immediate is read.
  ISASyncModifiers Modifiers = decodeModifiers(Word, Has);
  // A word without a type counts as full.
  ISAPrecision Precision = precision(!(Has & hasType) || Full.get(Word));

  if (Has & hasDstRegister)
    Instruction.dsts.push_back(destination(decodeRegisterCode(Dst.get(Word)), Precision));
  if (Has & hasRtDst)
    Instruction.dsts.push_back(
        destination(ISARegisterRef{ISARegisterFile::RenderTarget, false, int32_t(Dst.get(Word))}));
  if (Has & hasCountSources)
    decodeAliasSources(Instruction, Modifiers.type, Precision);
  if (Has & hasRawImmediate)
    Instruction.srcs.push_back(
        source({ISAOperandValue::RawBits, RawImmediate.get(Word)}, Precision));
  Instruction.modifiers = Modifiers;
}

} // namespace zgpu::decoder
