//===- DecodeAlu3.cpp - Arithmetic with three sources ---------------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"

namespace zgpu::decoder {

using namespace isa::alu3;

/// What a word has, beyond its operands.
enum : uint16_t {
  clamp = 1, ///< the flag of the destination that bit 42 sets
  sat = 2,
  dstPrecisionToggle = 4, ///< the destination can have the other precision
  precisionFromBits = 8,  ///< each source has a precision of its own
  copyHighLow = 16,       ///< the first source takes the same half as the second
  src1Immediate = 32,     ///< first and third source: "constant" means an integer
  src3Immediate = 64,
  noRepeat = 128, ///< its bits say something else
  wmmTypes = 256,

  Mixed = clamp | dstPrecisionToggle | noRepeat,
  Shift = dstPrecisionToggle | src1Immediate,
};

/// Full precision of the three sources, then of the destination.
enum Precisions : uint8_t {
  // Bit 0 belongs to the first source, bit 1 to the second, bit 2 to the third and bit 3 to the
  // destination. The letters of a name run the other way from the digits: FHH_F has a full first
  // source and is 0b1001.
  HHH_H = 0b0000,
  HHH_F = 0b1000,
  HHF_F = 0b1100,
  FHH_F = 0b1001,
  FHF_F = 0b1101,
  FFH_F = 0b1011,
  FFF_F = 0b1111,
};

// Bits and On choose the row, and the other members tell decodeAlu3Instruction how to read the
// word.
struct Alu3Word {
  Pattern Bits;
  Generations On;
  assembly::Opcode Opcode;
  // One of Precisions. It counts only if Has contains neither precisionFromBits nor wmmTypes.
  uint8_t Full;
  ModifierStyle Style0;
  ModifierStyle Style1;
  ModifierStyle Style2;
  uint16_t Has;
};

// The same opcode number means different instructions in the two sets, so both patterns also
// compare the SecondSet bit.
static constexpr Pattern first(uint32_t Value) { return is(Opcode, Value) & is(SecondSet, 0); }
static constexpr Pattern second(uint32_t Value) { return is(Opcode, Value) & is(SecondSet, 1); }

static constexpr Alu3Word Alu3Words[] = {
#define ALU3_WORD(Bits, On, Name, Full, Style0, Style1, Style2, Has)                               \
  {Bits,                                                                                           \
   On,                                                                                             \
   assembly::Opcode::Name,                                                                         \
   Full,                                                                                           \
   ModifierStyle::Style0,                                                                          \
   ModifierStyle::Style1,                                                                          \
   ModifierStyle::Style2,                                                                          \
   Has},
#include "Assembly/Disassembler/Alu3Words.def"
};

/// Reads what an unknown instruction would have at least.
static constexpr Alu3Word Unknown = {{}, Always, assembly::Opcode::UNKNOWN, FFF_F, {}, {}, {}, 0};

// Returns bits in the layout of Precisions. With precisionFromBits a set modifier bit means half
// and the destination starts as full: if just Src1Modifier is set, the result is 0b1101, FHF_F.
// The same bits are still passed on as modifiers, where the styles of the row say what they do.
static uint8_t decodePrecisions(const Alu3Word &Row, uint64_t Word) {
  if (Row.Has & precisionFromBits)
    return !Src0Modifier.get(Word) | !Src1Modifier.get(Word) << 1 | !Src2Modifier.get(Word) << 2 |
           HHH_F;
  // One bit speaks for the three sources together and another for the destination.
  if (Row.Has & wmmTypes)
    return (WmmSrcFull.get(Word) ? 0b0111 : 0) | WmmDstFull.get(Word) << 3;
  return Row.Full;
}

/// The first or the third source.
static ISASrcOperand decodeWideSource(uint32_t Arch, uint16_t Has, const AluSourceField &Field) {
  if (!(Has & src1Immediate) || Field.Kind == isa::SourceKind::Register)
    return decodeAluSource(Arch, Field);
  return decodeInteger(Field);
}

void decodeAlu3Instruction(ISAInstruction &Instruction) {
  uint64_t Word = Instruction.word;
  uint32_t Arch = Instruction.arch;
  ISAInstructionFlags &Flags = Instruction.flags;

  const Alu3Word &Row = findRow(Alu3Words, Arch, Word, Unknown);
  Instruction.opcode = Row.Opcode;
  uint16_t Has = Row.Has;
  uint8_t IsFull = decodePrecisions(Row, Word);

  Flags.ul = isa::Ul.get(Word);
  if (!(Has & noRepeat))
    Flags.rpt = Repeat.get(Word);
  // Without a repeat the two source bits form a number of nops from 0 to 3, with Src1Repeat as the
  // high bit. With a repeat they become the r flags of the sources, which is why those are tied to
  // Flags.rpt below. The repeat must therefore be read first.
  if (!Flags.rpt)
    Flags.nop = 2 * Src1Repeat.get(Word) + Src0Repeat.get(Word);

  bool Converts = Has & dstPrecisionToggle && DstConvert.get(Word);
  // The toggle inverts whatever the row or the bits gave: HHF_F with DstConvert set has a half
  // destination.
  ISADstOperand Result =
      destination(decodeRegisterCode(Dst.get(Word)), precision(bool(IsFull & 8) != Converts));
  Result.clamp = Has & clamp && Saturate.get(Word);
  Result.sat = Has & sat && Saturate.get(Word);
  Instruction.dsts.push_back(Result);

  ISASrcOperand First = decodeWideSource(
      Arch, Has,
      {Src0.get(Word), isa::SourceKind(Src0Constant.get(Word)), Src0Modifier.get(Word), Row.Style0,
       Flags.rpt && Src0Repeat.get(Word), precision(IsFull & 1)});

  // This source has no bit for its kind, so it is read as a register whatever the row says.
  ISASrcOperand Second = source(decodeSourceCode(Src1.get(Word)), precision(IsFull & 2));
  Second.r = Flags.rpt && Src1Repeat.get(Word);
  applyModifiers(Second, Row.Style1, Src1Modifier.get(Word));
  // Has to come after applyModifiers, which sets the half of the second source. Earlier, the first
  // source would get the initial flags instead.
  if (Has & copyHighLow) {
    First.high = Second.high;
    First.low = Second.low;
  }

  AluSourceField ThirdField = {
      Src2.get(Word), isa::SourceKind(Src2Constant.get(Word)), Src2Modifier.get(Word),
      Row.Style2,     Flags.rpt && Src2Repeat.get(Word),       precision(IsFull & 4)};
  // With src3Immediate the third source is an integer even if its kind bit says register;
  // src1Immediate alone still respects that bit.
  ISASrcOperand Third =
      Has & src3Immediate ? decodeInteger(ThirdField) : decodeWideSource(Arch, Has, ThirdField);
  Instruction.srcs.append({First, Second, Third});

  ISAAlu3Modifiers Modifiers;
  // The type of the sources comes first, then that of the destination, from the same two bits as
  // in decodePrecisions.
  if (Has & wmmTypes)
    Modifiers = {WmmSrcFull.get(Word) ? ISAType::F32 : ISAType::F16,
                 WmmDstFull.get(Word) ? ISAType::F32 : ISAType::F16};
  Instruction.modifiers = Modifiers;
}

} // namespace zgpu::decoder
