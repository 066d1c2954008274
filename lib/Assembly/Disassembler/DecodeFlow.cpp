//===- DecodeFlow.cpp - Branches, calls and nops --------------------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"

namespace zgpu::decoder {

using namespace isa::flow;

/// What a word has.
enum : uint16_t {
  hasEndFlags = 1, ///< eolm, eogm, eostsc and eq
  hasRepeat = 2,
  hasIndex = 4,
  hasPredicate = 8,
  hasSecondPredicate = 16,
  hasClusterWidth = 32,
  hasTarget = 64,
  omitZeroTarget = 128, ///< 0 means that there is no target
  hasHints = 256,       ///< since Oriole: tl and fl

  Branch = hasTarget | hasHints,
};

struct FlowWord {
  Pattern Bits;
  Generations On;
  assembly::Opcode Opcode;
  uint16_t Has;
};

// The low four bits of an opcode and the rest stand in separate fields: 0x13 needs 3 in OpcodeLow
// and 1 in OpcodeHigh.
static constexpr Pattern opcode(uint32_t Value) {
  return is(OpcodeLow, Value) & is(OpcodeHigh, Value >> 4);
}

static constexpr FlowWord FlowWords[] = {
#define FLOW_WORD(Bits, On, Name, Has) {Bits, On, assembly::Opcode::Name, Has},
#include "Assembly/Disassembler/FlowWords.def"
};

static constexpr FlowWord Unknown = {{}, Always, assembly::Opcode::UNKNOWN, 0};

/// The number of lanes that getlast looks at; 0 for a code without a meaning.
static uint32_t decodeClusterWidth(uint32_t Arch, assembly::Opcode Opcode, uint32_t Code) {
  // Codes 0, 1 and 2 give 2, 4 and 8 lanes.
  if (Opcode == assembly::Opcode::GETLAST_MULTI)
    return Code < 3 ? 2 << Code : 0;
  // Here the count starts at code 1 with 8 lanes. Since Oriole codes 2 and 3 add 16 and 32;
  // before, they give 0.
  unsigned Highest = getGeneration(Arch) & SinceOriole ? 3 : 1;
  return Code >= 1 && Code <= Highest ? 4 << Code : 0;
}

static ISASrcOperand decodePredicate(uint32_t Number, bool Inverted) {
  ISASrcOperand Src = source(ISARegisterRef{ISARegisterFile::Predicate, false, int32_t(Number)});
  Src.inverted = Inverted;
  return Src;
}

// Kind 0 is an offset and kind 1 the function pointer register. Other kinds give an empty value,
// which still becomes a source.
static ISAOperandValue decodeTarget(uint64_t Word) {
  switch (TargetKind.get(Word)) {
  case 0:
    return {ISAOperandValue::BranchOffset, Target.get(Word)};
  case 1:
    return ISARegisterRef{ISARegisterFile::FunctionPointer, false, 0};
  default:
    return {};
  }
}

void decodeFlowInstruction(ISAInstruction &Instruction) {
  uint64_t Word = Instruction.word;
  ISAInstructionFlags &Flags = Instruction.flags;
  ISAFlowModifiers Modifiers;

  const FlowWord &Row = findRow(FlowWords, Instruction.arch, Word, Unknown);
  Instruction.opcode = Row.Opcode;
  uint16_t Has = Row.Has;

  if (Has & hasRepeat)
    Flags.rpt = Repeat.get(Word);
  // Older generations leave tl and fl as they are in the record, even if the bits are set.
  if (Has & hasHints && getGeneration(Instruction.arch) & SinceOriole) {
    Flags.tl = Tl.get(Word);
    Flags.fl = Fl.get(Word);
  }
  if (Has & hasEndFlags) {
    Flags.eolm = Eolm.get(Word);
    Flags.eogm = Eogm.get(Word);
    Flags.eostsc = Eostsc.get(Word);
    Flags.eq = Eq.get(Word);
  }
  if (Has & hasClusterWidth) {
    Modifiers.w = decodeClusterWidth(Instruction.arch, Row.Opcode, ClusterWidth.get(Word));
    // The row fits, but a width without a meaning makes the instruction unknown. Its operands are
    // still read.
    if (!Modifiers.w)
      Instruction.opcode = assembly::Opcode::UNKNOWN;
  }
  if (Has & hasIndex)
    Modifiers.index = StateBit.get(Word);

  // The order of the sources is fixed: first predicate, second predicate, then the target.
  if (Has & hasPredicate)
    Instruction.srcs.push_back(decodePredicate(Predicate.get(Word), PredicateInverted.get(Word)));
  if (Has & hasSecondPredicate)
    Instruction.srcs.push_back(decodePredicate(Predicate2.get(Word), Predicate2Inverted.get(Word)));
  if (Has & hasTarget) {
    ISAOperandValue Value = decodeTarget(Word);
    // Looks at the tag as well as the bits, because the function pointer is a real target that
    // must not be dropped. Only an offset of 0 is left out, and only if the row has
    // omitZeroTarget.
    bool IsAbsent = Value.tag == ISAOperandValue::BranchOffset && !Value.bits;
    if (!(Has & omitZeroTarget && IsAbsent))
      Instruction.srcs.push_back(source(Value));
  }
  Instruction.modifiers = Modifiers;
}

} // namespace zgpu::decoder
