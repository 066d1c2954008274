//===- DecodeAlu2.cpp - Arithmetic with one or two sources ----------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"

namespace zgpu::decoder {

using namespace isa::alu2;

/// What a word has, beyond its operands.
enum : uint16_t {
  // The flag of the destination that bit 42 sets
  clamp = 1,
  satMasked = 2,
  sat = 4,

  // The flag of the destination that bit 47 sets
  shr = 8,
  ei = 16,

  singleSource = 32,
  hasCondition = 64,
  dstPrecisionToggle = 128, ///< the destination can have the other precision
  toggleSinceLoon = 256,    ///< the same, but not on Kite
  srcPrecisionBits = 512,   ///< each source has a precision of its own
  dstFull = 1024,
  srcFull = 2048,
};

struct Alu2Word {
  Pattern Bits;
  Generations On;
  assembly::Opcode Opcode;
  ModifierStyle Style0;
  ModifierStyle Style1;
  uint16_t Has;
};

static constexpr Alu2Word Alu2Words[] = {
#define ALU2_WORD(Bits, On, Name, Style0, Style1, Has)                                             \
  {Bits, On, assembly::Opcode::Name, ModifierStyle::Style0, ModifierStyle::Style1, Has},
#include "Assembly/Disassembler/Alu2Words.def"
};

/// Reads what an unknown instruction would have at least.
static constexpr Alu2Word Unknown = {
    {}, Always, assembly::Opcode::UNKNOWN, ModifierStyle::None, ModifierStyle::None, 0};

static ISADstOperand decodeDestination(uint64_t Word, uint16_t Has) {
  bool Converts = Has & dstPrecisionToggle && DstConvert.get(Word);
  bool IsFull = Has & dstFull || Full.get(Word) != Converts;
  ISADstOperand Result = destination(decodeResultCode(Dst.get(Word)), precision(IsFull));
  Result.clamp = Has & clamp && Saturate.get(Word);
  Result.satMasked = Has & satMasked && Saturate.get(Word);
  Result.sat = Has & sat && Saturate.get(Word);
  Result.shr = Has & shr && ShrOrEi.get(Word);
  Result.ei = Has & ei && ShrOrEi.get(Word);
  return Result;
}

static ISACondition decodeCondition(uint32_t Code) {
  return Code < 6 ? ISACondition(unsigned(ISACondition::LT) + Code) : ISACondition::Unknown;
}

void decodeAlu2Instruction(ISAInstruction &Instruction) {
  uint64_t Word = Instruction.word;
  uint32_t Arch = Instruction.arch;
  ISAInstructionFlags &Flags = Instruction.flags;

  const Alu2Word &Row = findRow(Alu2Words, Arch, Word, Unknown);
  Instruction.opcode = Row.Opcode;
  uint16_t Has = Row.Has;
  if (Has & toggleSinceLoon && getGeneration(Arch) & SinceLoon)
    Has |= dstPrecisionToggle;

  Flags.ul = isa::Ul.get(Word);
  Flags.rpt = Repeat.get(Word);
  if (!Flags.rpt)
    Flags.nop = 2 * Src1Repeat.get(Word) + Src0Repeat.get(Word);

  bool Full0 = Has & srcPrecisionBits ? !Src0Half.get(Word) : Has & srcFull || Full.get(Word);
  bool Full1 = Has & srcPrecisionBits ? !Src1Half.get(Word) : Full0;

  Instruction.dsts.push_back(decodeDestination(Word, Has));
  Instruction.srcs.push_back(decodeAluSource(
      Arch, {Src0.get(Word), isa::SourceKind(Src0Kind.get(Word)), Src0Modifiers.get(Word),
             Row.Style0, Flags.rpt && Src0Repeat.get(Word), precision(Full0)}));
  if (!(Has & singleSource))
    Instruction.srcs.push_back(decodeAluSource(
        Arch, {Src1.get(Word), isa::SourceKind(Src1Kind.get(Word)), Src1Modifiers.get(Word),
               Row.Style1, Flags.rpt && Src1Repeat.get(Word), precision(Full1)}));
  Instruction.modifiers =
      Has & hasCondition ? decodeCondition(Condition.get(Word)) : ISACondition::None;
}

} // namespace zgpu::decoder
