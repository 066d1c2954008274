//===- DecodeMov.cpp - Moves and conversions ------------------------------===//
//
// The words of this class have hardly any opcode. What a move is called follows
// from where it goes: into the address registers, the program counter, or from
// one type to another.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"
#include <algorithm>

namespace zgpu::decoder {

using namespace isa::mov;

// Both type fields of a word index this table. typePrecision() looks only at the lowest bit of the
// same index, so a 32-bit type has to stand at an odd place, as S8_32 does at 7 and S8_16, a half
// type, at 6.
static constexpr ISAType MovTypes[8] = {TypeField[0], TypeField[1], TypeField[2],   TypeField[3],
                                        TypeField[4], TypeField[5], ISAType::S8_16, ISAType::S8_32};

/// Odd types have 32 bits.
static ISAPrecision typePrecision(uint32_t TypeCode) { return precision(TypeCode & 1); }

// Reads reg without looking at the tag, so Value must hold a register, as a destination from
// decodeMovDestination() does.
static bool isAddressRegister(const ISAOperandValue &Value, int32_t Number) {
  return Value.reg.file == ISARegisterFile::Address && Value.reg.number == Number;
}

//===----------------------------------------------------------------------===//
// Plain moves
//===----------------------------------------------------------------------===//

static ISARegisterRef decodeMovDestination(uint32_t Arch, uint64_t Word) {
  uint32_t Code = Dst.get(Word);
  // The general reading comes first, and the chain below replaces it for the codes that mean
  // something else as the destination of a move.
  ISARegisterRef Reg = decodeSourceCode(Code);
  if (Code == isa::FunctionPointerCode)
    Reg = {ISARegisterFile::FunctionPointer, false, 0};
  else if (Code == isa::MbRegCode)
    Reg = {ISARegisterFile::MbReg, false, 0};
  else if (Code == isa::FirstAddress || Code == isa::FirstAddress + 1)
    Reg = {ISARegisterFile::Address, false, int32_t(Code - isa::FirstAddress)};

  // Since Oriole the bit means bounds when it stands with a0.
  if (!RelativeDst.get(Word) || (Code == isa::FirstAddress && isSince(Arch, Oriole)))
    return Reg;
  // The bit turns the code into an offset and drops whatever register was found above, a1
  // included. Code 0xFF is offset 255 since Loon, but -1 before, when the code was a signed byte.
  return {ISARegisterFile::Gpr, true, isSince(Arch, Loon) ? int32_t(Code) : signExtend(Code, 8)};
}

/// An immediate of Width bits. Types of 16 and 8 bits use only their own.
static ISAOperandValue decodeMovImmediate(uint32_t Field, unsigned Width, ISAType Type) {
  switch (Type) {
  case ISAType::F16:
    return {ISAOperandValue::FloatBits, Field & 0xFFFF};
  case ISAType::F32:
    return {ISAOperandValue::FloatBits, Field};
  case ISAType::U16:
    return {ISAOperandValue::RawBits, Field & 0xFFFF};
  case ISAType::U32:
    return {ISAOperandValue::RawBits, Field};
  case ISAType::S16:
    // The sign is the top bit of the field or bit 15, whichever is lower. In a field of 32 bits,
    // 0x8000 therefore becomes -32768, and the bits above 15 don't decide the sign.
    return {ISAOperandValue::Integer, uint32_t(signExtend(Field, std::min(Width, 16u)))};
  case ISAType::S32:
    return {ISAOperandValue::Integer, uint32_t(signExtend(Field, Width))};
  default:
    // The 8-bit types end here whatever the width of the field is, so 0xFF is -1.
    return {ISAOperandValue::Integer, uint32_t(signExtend(Field, 8))};
  }
}

static ISASrcOperand decodeMovSource(uint32_t Arch, uint32_t Field, unsigned Width,
                                     isa::SourceKind Kind, uint32_t TypeCode) {
  ISAPrecision Precision = typePrecision(TypeCode);
  switch (Kind) {
  case isa::SourceKind::Register:
    // Must come before the general register case, which takes the same code as an ordinary
    // register before Oriole.
    if (Field == isa::CcrCode && isSince(Arch, Oriole))
      return source(ISARegisterRef{ISARegisterFile::Ccr, false, int32_t(Field)}, Precision);
    return decodeSourceRegister(Arch, Field, RegisterContext::Move, Precision);
  case isa::SourceKind::Constant:
    return source(ISARegisterRef{ISARegisterFile::Constant, false, int32_t(Field)}, Precision);
  case isa::SourceKind::Immediate:
    // TypeCode indexes the table directly and has to be below 8.
    return source(decodeMovImmediate(Field, Width, MovTypes[TypeCode]), Precision);
  case isa::SourceKind::None:
    break;
  }
  // An empty operand is still pushed by decodeMove(), so that classifyMove() finds a first source.
  return {};
}

/// Names a plain move and adds the operands that only its kind has.
static assembly::Opcode classifyMove(ISAInstruction &Instruction, ISAMovModifiers &Modifiers) {
  using assembly::Opcode;
  // Needs one destination and one source in place already. The tests run from the most special
  // destination to the general move, and the first that fits gives the name.
  uint64_t Word = Instruction.word;
  const ISADstOperand &Result = Instruction.dsts.front();
  // Refers into srcs, which the branches below extend or clear. Value may only be read before that
  // happens.
  const ISAOperandValue &Value = Instruction.srcs.front().value;
  // For a move to an address register the repeat bit of the source means unsigned instead, which
  // is why decodeMove() doesn't set r there.
  bool IsUnsigned = SrcRepeat.get(Word);
  ISAMovModifiers Types = Modifiers;
  // The special moves have no types, so they start from nothing. A move to a0 takes the source
  // type back, and the general moves below take back both.
  Modifiers = {};

  if (Result.value.reg.file == ISARegisterFile::Dummy)
    return Opcode::INVSR;
  if (Result.value.reg.file == ISARegisterFile::FunctionPointer)
    return Opcode::MOVPC;
  if (isAddressRegister(Result.value, 1))
    return IsUnsigned ? Opcode::MOVA1_U : Opcode::MOVA1;
  if (isAddressRegister(Result.value, 0)) {
    if (Instruction.arch != Kite && Instruction.arch != Loon)
      Modifiers.first = Types.first;
    // With the bit set and a0 still the destination, the word is from Oriole or later, since
    // decodeMovDestination() makes a relative register of it before that. Here the bit means that
    // bounds follow the source, the lower one first.
    if (!RelativeDst.get(Word))
      return IsUnsigned ? Opcode::MOVA_U : Opcode::MOVA;
    for (BitField Bound : {LowerBound, UpperBound})
      Instruction.srcs.push_back(source({ISAOperandValue::Integer, Bound.get(Word)}));
    return IsUnsigned ? Opcode::MOVA_U_R : Opcode::MOVA_R;
  }
  if (Value.tag == ISAOperandValue::Register && Value.reg.file == ISARegisterFile::Ccr) {
    // The opcode alone says what is read, so the register is not kept as an operand.
    Instruction.srcs.clear();
    return Opcode::GETCYCLE;
  }

  Modifiers = Types;
  if (Result.value.reg.file == ISARegisterFile::Uniform && Value.tag == ISAOperandValue::Register &&
      Value.reg.file == ISARegisterFile::Gpr) {
    // The lane is a second source, either a0 or a fixed number.
    if (HasLane.get(Word))
      Instruction.srcs.push_back(LaneFromA0.get(Word)
                                     ? source(ISARegisterRef{ISARegisterFile::Address, false, 0})
                                     : source({ISAOperandValue::Integer, Lane.get(Word)}));
    // In the assembly language only cov changes more than the precision.
    bool KeepsKind = SrcType.get(Word) >> 1 == DstType.get(Word) >> 1;
    // The shift drops the precision bit of the type codes. Codes 2 and 3 both become 1 and give
    // movs, while 1 and 2 become 0 and 1 and go on to the choice below, unless there is a lane.
    if (KeepsKind || HasLane.get(Word))
      return Opcode::MOVS;
  }
  // A plain mov neither saturates nor rounds, in the assembly language too.
  bool IsPlain = !Result.sat && Result.rounding == ISARounding::None;
  // Equal types are not enough for mov: one that saturates or rounds is named cov even if it goes
  // from a type to itself.
  return Types.first == Types.second && IsPlain ? Opcode::MOV : Opcode::COV;
}

// Destination and source are pushed before the name is chosen, because classifyMove() looks at
// both.
static void decodeMove(ISAInstruction &Instruction, ISAMovModifiers &Modifiers) {
  uint64_t Word = Instruction.word;
  uint32_t Arch = Instruction.arch;
  ISARegisterRef Reg = decodeMovDestination(Arch, Word);
  bool IsAddressMove = Reg.file == ISARegisterFile::Address;
  // Can only hold since Oriole, as an earlier word with this bit has already become a relative
  // register.
  bool HasBounds = IsAddressMove && Reg.number == 0 && RelativeDst.get(Word);

  ISADstOperand Result = destination(Reg, typePrecision(DstType.get(Word)));
  Result.rounding = ISARounding(Rounding.get(Word));
  Result.sat = Sat.get(Word);
  Instruction.dsts.push_back(Result);

  // The bounds take up room in the word, so the source then comes from a field of its own. Its
  // width goes along, because the sign of an immediate depends on it.
  BitField Field = HasBounds ? SrcOfBounded : Src;
  ISASrcOperand Operand = decodeMovSource(Arch, Field.get(Word), Field.Width,
                                          isa::SourceKind(SrcKind.get(Word)), SrcType.get(Word));
  Operand.r = !IsAddressMove && SrcRepeat.get(Word);
  Instruction.srcs.push_back(Operand);

  Instruction.flags.rpt = Repeat.get(Word);
  // movp keeps the operands as they are but has no types, and it must leave before classifyMove()
  // could give it another name.
  if (Opcode.get(Word) == 1) {
    Instruction.opcode = assembly::Opcode::MOVP;
    Modifiers = {};
    return;
  }
  Instruction.opcode = classifyMove(Instruction, Modifiers);
}

//===----------------------------------------------------------------------===//
// Moves of several registers
//===----------------------------------------------------------------------===//

static void decodeRegisterList(ISAInstruction &Instruction) {
  uint64_t Word = Instruction.word;
  // All destinations of a list share the destination type, and all sources the source type. The
  // two sides also use different register decoders, so a field can't be moved from one lambda to
  // the other without a change of meaning.
  auto AddDst = [&](BitField Field) {
    Instruction.dsts.push_back(
        destination(decodeRegisterCode(Field.get(Word)), typePrecision(DstType.get(Word))));
  };
  auto AddSrc = [&](BitField Field) {
    Instruction.srcs.push_back(
        source(decodeSourceCode(Field.get(Word)), typePrecision(SrcType.get(Word))));
  };

  uint32_t Form = RegisterList.get(Word);
  // Form 3 has no meaning here, so the opcode and the operand lists stay as they came in.
  if (Form == 3)
    return;
  // Each form has these two. The others are pushed after them, and their order is the order of the
  // pairs: swz moves Register0 to Dst and Register1 to Register2.
  AddDst(Dst);
  AddSrc(Register0);
  switch (Form) {
  case 0:
    Instruction.opcode = assembly::Opcode::SWZ;
    AddDst(Register2);
    AddSrc(Register1);
    break;
  case 1:
    Instruction.opcode = assembly::Opcode::GAT;
    for (BitField Field : {Register1, Register2, Register3})
      AddSrc(Field);
    break;
  case 2:
    Instruction.opcode = assembly::Opcode::SCT;
    for (BitField Field : {Register1, Register2, Register3})
      AddDst(Field);
    break;
  }
  // Saturation and rounding stand once in the word and are kept with the first destination only.
  Instruction.dsts.front().sat = Sat.get(Word);
  Instruction.dsts.front().rounding = ISARounding(Rounding.get(Word));
}

void decodeMovInstruction(ISAInstruction &Instruction) {
  uint64_t Word = Instruction.word;
  Instruction.flags.ul = isa::Ul.get(Word);
  // Starts with both types for every opcode. The branches then drop or replace what their
  // instruction doesn't have, and the result is stored at the end.
  ISAMovModifiers Modifiers = {MovTypes[SrcType.get(Word)], MovTypes[DstType.get(Word)], 0};

  switch (Opcode.get(Word)) {
  case 2:
    decodeRegisterList(Instruction);
    break;
  case 3:
    Instruction.opcode = assembly::Opcode::MOVMSK;
    Instruction.dsts.push_back(destination(decodeRegisterCode(Dst.get(Word))));
    // The field counts words of 32 bits less one, so 0 is a width of 32 and 1 a width of 64.
    Modifiers = {ISAType::None, ISAType::None, 32 * (MaskWidth.get(Word) + 1)};
    break;
  // Opcode 1 comes here as well and is told apart inside decodeMove().
  default:
    decodeMove(Instruction, Modifiers);
  }
  Instruction.modifiers = Modifiers;
}

} // namespace zgpu::decoder
