//===- Decoder.cpp - From an instruction word to its record ---------------===//
//
// Reads what all words have in common, then hands over to the decoder of the
// word's class. Below stand the operand fields that several classes share.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/CategoryDecoders.h"

namespace zgpu {

using namespace decoder;

// Turns a 64-bit word into a record: the class number in the word picks one of eight decoders from
// a table, and that decoder fills in the rest of a freshly reset record. The helpers in namespace
// decoder work only on their arguments. Register codes pass through a chain, results to registers
// to sources, in which each link knows a few more files and leaves the rest to the next. An
// arithmetic source gets its value first, by its kind, and then its repeat flag and modifiers.
ISAInstruction decodeISAWord(uint32_t Arch, uint64_t Word) {
  ISAInstruction Instruction;
  decodeISAWord(Arch, Word, Instruction);
  return Instruction;
}

// Flags, opcode and operand lists are reset here, so a record can be used again and again. The
// modifiers are not: the class decoder still finds those of the previous word in them.
void decodeISAWord(uint32_t Arch, uint64_t Word, ISAInstruction &Instruction) {
  // Indexed by the class number without a check, so the order must be that of isa::Category.
  static constexpr void (*Decoders[])(ISAInstruction &) = {
      decodeFlowInstruction, decodeMovInstruction, decodeAlu2Instruction, decodeAlu3Instruction,
      decodeEfuInstruction,  decodeTexInstruction, decodeLdstInstruction, decodeSyncInstruction};

  isa::Category Category = isa::getCategory(Word);
  Instruction.word = Word;
  Instruction.arch = Arch;
  Instruction.flags = {};
  Instruction.flags.sy = isa::Sy.get(Word);
  Instruction.flags.jp = isa::Jp.get(Word);
  // For texture and load/store words the flag stays false from the reset above, whatever the bits
  // at Ss hold.
  if (Category != isa::Category::Tex && Category != isa::Category::Ldst)
    Instruction.flags.ss = isa::Ss.get(Word);
  Instruction.opcode = assembly::Opcode::UNKNOWN;
  // Clearing a SmallVector keeps its storage, so a reused record need not allocate again.
  Instruction.dsts.clear();
  Instruction.srcs.clear();
  Decoders[unsigned(Category)](Instruction);
}

namespace decoder {

// The limits rise, so each test relies on those before it. General and uniform registers keep
// their code as number: 5 is r1.y, and uniform ones start at 192. The other two files count from
// 0.
ISARegisterRef decodeSourceCode(uint32_t Code) {
  if (Code < isa::FirstUniform)
    return {ISARegisterFile::Gpr, false, int32_t(Code)};
  if (Code < isa::FirstEfuLocal)
    return {ISARegisterFile::Uniform, false, int32_t(Code)};
  if (Code < isa::FirstEfuLocal + 4)
    return {ISARegisterFile::EfuLocal, false, int32_t(Code - isa::FirstEfuLocal)};
  if (Code >= isa::FirstDummy)
    return {ISARegisterFile::Dummy, false, int32_t(Code - isa::FirstDummy)};
  // The code is kept so that explainUnreadable can name it.
  return {ISARegisterFile::None, false, int32_t(Code)};
}

// Predicates must be tested first, since decodeSourceCode knows no such files.
ISARegisterRef decodeRegisterCode(uint32_t Code) {
  if (Code >= isa::FirstUniformPredicate && Code < isa::FirstPredicate)
    return {ISARegisterFile::UniformPredicate, false, int32_t(Code - isa::FirstUniformPredicate)};
  if (Code >= isa::FirstPredicate && Code < isa::FirstDummy)
    return {ISARegisterFile::Predicate, false, int32_t(Code - isa::FirstPredicate)};
  return decodeSourceCode(Code);
}

ISARegisterRef decodeResultCode(uint32_t Code) {
  if (Code == isa::FunctionPointerCode)
    return {ISARegisterFile::FunctionPointer, false, 0};
  return decodeRegisterCode(Code);
}

/// A field of Width bits. Its highest bit tells a signed integer from a named constant.
static ISASrcOperand decodeImmediateField(uint32_t Field, unsigned Width, ISAPrecision Precision) {
  // The sign is the bit below the highest. With Width 12, 0x3FF is 1023, 0x400 is -1024 and 0x7FF
  // is -1.
  if (!(Field >> (Width - 1) & 1))
    return source({ISAOperandValue::Integer, uint32_t(signExtend(Field, Width - 1))}, Precision);
  // Only 0 to 11 name a constant. A higher index gives a value with the tag None, which counts as
  // unreadable.
  uint32_t Index = isa::source::ConstantIndex.get(Field);
  return source(Index < 12 ? ISAOperandValue(ISAOperandValue::NamedConstant, Index)
                           : ISAOperandValue(),
                Precision);
}

/// A register relative to a0. Oriole took two bits of the offset for local memory, except with
/// constants, and only Kite has negative offsets.
static ISARegisterRef decodeRelativeRegister(uint32_t Arch, uint32_t Field) {
  // Must be known before the offset is read, because it decides between the short and the long
  // field.
  bool IsConst = isa::source::RelativeToConst.get(Field);
  bool HasLocal = isSince(Arch, Oriole);
  BitField Offset = HasLocal && !IsConst ? isa::source::ShortOffset : isa::source::Offset;

  ISARegisterRef Reg;
  Reg.relative = true;
  Reg.file = IsConst                                               ? ISARegisterFile::Constant
             : HasLocal && isa::source::RelativeToLocal.get(Field) ? ISARegisterFile::Local
                                                                   : ISARegisterFile::Gpr;
  // A field of all ones is -1 on Kite, but the largest offset everywhere else.
  Reg.number = Arch == Kite ? signExtend(Offset.get(Field), Offset.Width) : Offset.get(Field);
  return Reg;
}

// The forms are tried in turn: relative, short immediate, local memory, plain register. Only the
// last one reads the last-use bit; the others leave it false.
ISASrcOperand decodeSourceRegister(uint32_t Arch, uint32_t Field, RegisterContext Context,
                                   ISAPrecision Precision) {
  if (isa::source::Relative.get(Field))
    return source(decodeRelativeRegister(Arch, Field), Precision);

  if (isSince(Arch, Oriole)) {
    if (isa::source::IsShortImmediate.get(Field) == 3)
      return decodeImmediateField(isa::source::ShortImmediate.get(Field),
                                  isa::source::ShortImmediate.Width, Precision);
    if (isa::source::Local.get(Field))
      return source(
          ISARegisterRef{ISARegisterFile::Local, false, int32_t(isa::source::Code.get(Field))},
          Precision);
  }

  uint32_t Code = isa::source::Code.get(Field);
  ISARegisterRef Reg = decodeSourceCode(Code);
  // Outside a move this code keeps the meaning that decodeSourceCode gave it.
  if (Code == isa::MbRegCode && Context == RegisterContext::Move)
    Reg = {ISARegisterFile::MbReg, false, 0};
  ISASrcOperand Src = source(Reg, Precision);
  Src.last = isa::source::Last.get(Field);
  return Src;
}

// Style says what the raw bits mean. Only the members of that style are written. With AbsNeg, bit
// 0 negates and bit 1 takes the absolute value, so 3 gives -|x|.
void applyModifiers(ISASrcOperand &Src, ModifierStyle Style, uint32_t Bits) {
  bool Set = Bits & 1;
  switch (Style) {
  case ModifierStyle::None:
    return;
  case ModifierStyle::AbsNeg:
    Src.neg = Set;
    Src.abs = Bits >> 1 & 1;
    return;
  case ModifierStyle::Abs:
    Src.abs = Set;
    return;
  case ModifierStyle::Neg:
    Src.neg = Set;
    return;
  case ModifierStyle::Not:
    Src.not_ = Set;
    return;
  // Here and with Signed, a zero bit has a meaning too: exactly one of the two members ends up
  // set.
  case ModifierStyle::HighLow:
    Src.high = Set;
    Src.low = !Set;
    return;
  case ModifierStyle::Signed:
    Src.signed_ = Set;
    Src.unsigned_ = !Set;
    return;
  }
}

static ISASrcOperand decodeAluValue(uint32_t Arch, const AluSourceField &Field) {
  switch (Field.Kind) {
  case isa::SourceKind::Register:
    return decodeSourceRegister(Arch, Field.Bits, RegisterContext::Alu, Field.Precision);
  case isa::SourceKind::Constant:
    return source(ISARegisterRef{ISARegisterFile::Constant, false, int32_t(Field.Bits)},
                  Field.Precision);
  case isa::SourceKind::Immediate:
    return decodeImmediateField(Field.Bits, 12, Field.Precision);
  case isa::SourceKind::None:
    break;
  }
  // An operand without a kind keeps the tag None, and addModifiers still works on it.
  return {};
}

static ISASrcOperand addModifiers(ISASrcOperand Src, const AluSourceField &Field) {
  // Matters for immediates too: when a repeat is expanded, an integer with this flag grows by one
  // each step.
  Src.r = Field.Repeat;
  applyModifiers(Src, Field.Style, Field.Modifiers);
  return Src;
}

ISASrcOperand decodeAluSource(uint32_t Arch, const AluSourceField &Field) {
  return addModifiers(decodeAluValue(Arch, Field), Field);
}

// Takes the bits as they are, without sign or named constants: 0x7FF stays 2047, where
// decodeAluSource would make -1 of an immediate.
ISASrcOperand decodeInteger(const AluSourceField &Field) {
  return addModifiers(source({ISAOperandValue::Integer, Field.Bits}, Field.Precision), Field);
}

} // namespace decoder
} // namespace zgpu
