//===- CategoryDecoders.h - What the decoders of the classes share --------===//
//
// Each class of words has a decoder and a table. A row of a table says: these
// bits, on these generations, are this instruction, and it has these fields.
// The first row that fits holds, so special forms stand before general ones.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_DISASSEMBLER_CATEGORYDECODERS_H
#define ZGPU_ASSEMBLY_DISASSEMBLER_CATEGORYDECODERS_H

#include "Assembly/Disassembler/ISAInstruction.h"
#include "Foundation/Architecture.h"
#include "ShaderObject/InstructionWord.h"

namespace zgpu::decoder {

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

/// A set of generations. A word is read by one of them.
enum Generations : uint8_t {
  OnKite = 1,
  OnLoon = 2,
  OnOriole = 4,
  OnQuail = 8,
  OnOriole1 = 16,

  KiteAndLoon = OnKite | OnLoon,
  UntilOriole = KiteAndLoon | OnOriole,
  LoonAndOriole = OnLoon | OnOriole,
  LoonToQuail = LoonAndOriole | OnQuail,
  OrioleAndQuail = OnOriole | OnQuail,
  AfterOriole = OnQuail | OnOriole1,
  SinceOriole = OnOriole | AfterOriole,
  SinceLoon = OnLoon | SinceOriole,
  Always = OnKite | SinceLoon,
};

/// The generation whose tables read the words of an architecture.
constexpr Generations getGeneration(uint32_t Arch) {
  return Arch >= Kite && Arch < Oriole1 ? Generations(OnKite << (Arch - Kite)) : OnOriole1;
}

/// Some bits of a word and the values that they must have.
struct Pattern {
  uint64_t Mask;
  uint64_t Bits;

  constexpr Pattern operator&(Pattern Other) const {
    return {Mask | Other.Mask, Bits | Other.Bits};
  }
  constexpr bool matches(uint64_t Word) const { return (Word & Mask) == Bits; }
};

constexpr Pattern is(BitField Field, uint32_t Value) { return {Field.mask(), Field.put(Value)}; }

/// The first row that fits the word on this architecture, else Unknown.
template <class Row, size_t N>
const Row &findRow(const Row (&Rows)[N], uint32_t Arch, uint64_t Word, const Row &Unknown) {
  Generations Generation = getGeneration(Arch);
  for (const Row &R : Rows)
    if (R.Bits.matches(Word) && (R.On & Generation))
      return R;
  return Unknown;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// What the modifier bits of an arithmetic source mean.
enum class ModifierStyle : uint8_t { None, AbsNeg, Abs, Neg, Not, HighLow, Signed };

/// Sets the flags for modifier bits. Only AbsNeg has two of them.
void applyModifiers(ISASrcOperand &Src, ModifierStyle Style, uint32_t Bits);

/// A register field of eight bits, as most destinations have it.
ISARegisterRef decodeRegisterCode(uint32_t Code);

/// The same for results of arithmetic, which can also go to the function pointer register.
ISARegisterRef decodeResultCode(uint32_t Code);

/// The same for fields that can't name predicates: most sources.
ISARegisterRef decodeSourceCode(uint32_t Code);

/// The registers that a field of twelve bits can name depend on where it stands.
enum class RegisterContext : uint8_t { Alu, Move };

/// The register form of a source field: a register, one relative to a0, and since Oriole also local
/// memory or a short immediate.
ISASrcOperand decodeSourceRegister(uint32_t Arch, uint32_t Field, RegisterContext Context,
                                   ISAPrecision Precision);

/// A source of twelve bits with all that belongs to it.
struct AluSourceField {
  uint32_t Bits;
  isa::SourceKind Kind;
  uint32_t Modifiers;
  ModifierStyle Style;
  bool Repeat;
  ISAPrecision Precision;
};
ISASrcOperand decodeAluSource(uint32_t Arch, const AluSourceField &Field);

/// The same where the bits are a plain integer.
ISASrcOperand decodeInteger(const AluSourceField &Field);

constexpr ISAPrecision precision(bool Full) {
  return Full ? ISAPrecision::Full : ISAPrecision::Half;
}

/// The low Width bits of Value as a signed number.
constexpr int32_t signExtend(uint32_t Value, unsigned Width) {
  return int32_t(Value << (32 - Width)) >> (32 - Width);
}

inline ISASrcOperand source(ISAOperandValue Value, ISAPrecision Precision = ISAPrecision::Full) {
  ISASrcOperand Src;
  Src.precision = Precision;
  Src.value = Value;
  return Src;
}

inline ISADstOperand destination(ISAOperandValue Value,
                                 ISAPrecision Precision = ISAPrecision::Full) {
  ISADstOperand Dst;
  Dst.precision = Precision;
  Dst.value = Value;
  return Dst;
}

/// The types that fields of three bits name. What 6 and 7 mean differs.
constexpr ISAType TypeField[6] = {ISAType::F16, ISAType::F32, ISAType::U16,
                                  ISAType::U32, ISAType::S16, ISAType::S32};

//===----------------------------------------------------------------------===//
// The classes. The record has its word, its architecture and the common flags.
//===----------------------------------------------------------------------===//

void decodeFlowInstruction(ISAInstruction &Instruction);
void decodeMovInstruction(ISAInstruction &Instruction);
void decodeAlu2Instruction(ISAInstruction &Instruction);
void decodeAlu3Instruction(ISAInstruction &Instruction);
void decodeEfuInstruction(ISAInstruction &Instruction);
void decodeTexInstruction(ISAInstruction &Instruction);
void decodeLdstInstruction(ISAInstruction &Instruction);
void decodeSyncInstruction(ISAInstruction &Instruction);

} // namespace zgpu::decoder

#endif
