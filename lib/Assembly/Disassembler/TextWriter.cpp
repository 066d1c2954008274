//===- TextWriter.cpp - One decoded instruction as a line of assembly text ===//
//
// Flags, mnemonic, suffixes, destinations, sources, semicolon. The words come
// from the vocabulary that the assembler reads.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/TextWriter.h"
#include "Assembly/Disassembler/Decoder.h"
#include "Foundation/Architecture.h"
#include "llvm/ADT/APFloat.h"
#include "llvm/ADT/StringExtras.h"
#include <charconv>

using namespace llvm;

namespace zgpu {

using assembly::OperandFlag;
using assembly::Prefix;
using assembly::RegisterKind;

//===----------------------------------------------------------------------===//
// Words
//===----------------------------------------------------------------------===//

static StringRef text(Prefix P) {
  // The vocabulary file is included with PREFIX defined so that each entry leaves its text in
  // brackets. The value of the prefix is the index, so the enumeration must have the order of that
  // file. The two functions below work the same way for their own vocabularies.
  static constexpr StringLiteral Texts[] = {
#define PREFIX(Name, Text, Nops, Repeats) "(" Text ")",
#include "Assembly/Vocabulary/Prefixes.def"
  };
  return Texts[unsigned(P)];
}

static StringRef text(OperandFlag Flag) {
  static constexpr StringLiteral Texts[] = {
#define OPERAND_FLAG(Name, Text, Kind, Value) "(" Text ")",
#include "Assembly/Vocabulary/OperandFlags.def"
  };
  return Texts[unsigned(Flag)];
}

static StringRef text(RegisterKind Kind) {
  // No brackets here: these texts are the beginnings of register names.
  static constexpr StringLiteral Texts[] = {
#define REGISTER_KIND(Name, Text, File, Space, Precision) Text,
#include "Assembly/Vocabulary/RegisterKinds.def"
  };
  return Texts[unsigned(Kind)];
}

// The type of W chooses the text function, so one helper serves both prefixes and operand flags.
template <class Word> static void printIf(raw_ostream &OS, bool IsSet, Word W) {
  if (IsSet)
    OS << text(W);
}

//===----------------------------------------------------------------------===//
// Registers and addresses
//===----------------------------------------------------------------------===//

/// " + 4" or " - 4"; nothing for 0.
static void printOffset(raw_ostream &OS, int64_t Offset) {
  // The sign is written apart from the digits, with spaces around it, so the number itself must
  // lose it.
  if (Offset)
    OS << (Offset > 0 ? " + " : " - ") << std::abs(Offset);
}

static void printIndexed(raw_ostream &OS, RegisterKind Kind, ISARegisterRef Reg) {
  OS << text(Kind);
  // A number counts components: its low two bits choose the letter, the rest is the register.
  // Number 9 of a GPR is r2.y. In a relative register the number is the distance from a0 instead,
  // which may be negative, and 0 leaves just "<a0>".
  if (!Reg.relative) {
    OS << (Reg.number >> 2) << '.' << "xyzw"[Reg.number & 3];
    return;
  }
  OS << "<a0";
  printOffset(OS, Reg.number);
  OS << '>';
}

void printISARegister(raw_ostream &OS, ISARegisterRef Reg, ISAPrecision Precision) {
  // Precision shows in the name itself for the files that have a full and a half kind. For the
  // others, such as predicates, it is ignored.
  bool IsFull = Precision == ISAPrecision::Full;
  switch (Reg.file) {
  case ISARegisterFile::Gpr:
    return printIndexed(OS, IsFull ? RegisterKind::R : RegisterKind::HR, Reg);
  case ISARegisterFile::Uniform:
    return printIndexed(OS, IsFull ? RegisterKind::SR : RegisterKind::HSR, Reg);
  case ISARegisterFile::Constant:
    return printIndexed(OS, IsFull ? RegisterKind::C : RegisterKind::HC, Reg);
  case ISARegisterFile::UniformPredicate:
    return printIndexed(OS, RegisterKind::UP, Reg);
  case ISARegisterFile::Predicate:
    return printIndexed(OS, RegisterKind::P, Reg);
  case ISARegisterFile::Dummy:
    // The register number is fixed in the text, so Reg.number is only the component here, and
    // values outside 0 to 3 give a question mark.
    OS << text(RegisterKind::DR) << "63.";
    OS << (unsigned(Reg.number) < 4 ? "xyzw"[Reg.number] : '?');
    return;
  case ISARegisterFile::FunctionPointer:
    OS << "PCreg";
    return;
  case ISARegisterFile::MbReg:
    OS << "MBreg";
    return;
  case ISARegisterFile::Address:
    // The number is written whole, not split into register and component.
    OS << text(RegisterKind::A) << Reg.number;
    return;
  case ISARegisterFile::Local:
    return printIndexed(OS, IsFull ? RegisterKind::L : RegisterKind::HL, Reg);
  case ISARegisterFile::RenderTarget:
    return printIndexed(OS, RegisterKind::RT, Reg);
  case ISARegisterFile::Ccr:
    OS << "ccr";
    return;
  case ISARegisterFile::EfuLocal:
    return printIndexed(OS, IsFull ? RegisterKind::ER : RegisterKind::HER, Reg);
  case ISARegisterFile::None:
    break;
  }
  OS << "???";
}

static StringRef getSpaceName(ISASpace Space) {
  switch (Space) {
  // No space means no text, so the address starts with its bracket. An unknown one shows as "?".
  case ISASpace::None:
    return "";
  case ISASpace::C:
    return text(RegisterKind::C);
  case ISASpace::P:
    return text(RegisterKind::P);
  case ISASpace::L:
    return text(RegisterKind::L);
  case ISASpace::G:
    return text(RegisterKind::G);
  case ISASpace::Gen:
    return text(RegisterKind::GEN);
  case ISASpace::M:
    return text(RegisterKind::M);
  case ISASpace::Unknown:
    break;
  }
  return "?";
}

static void printAddress(raw_ostream &OS, const ISAAddress &Address) {
  OS << getSpaceName(Address.space) << '[';
  // With base r1.x, index r2.y, shift 2 and offset 16 the brackets hold "r1.x + (r2.y << 2) + 16".
  // The first plus is written only when both registers are there.
  if (Address.hasBase) {
    printISARegister(OS, Address.base, ISAPrecision::Full);
    if (Address.hasIndex)
      OS << " + ";
  }
  if (Address.hasIndex) {
    // A shift of 0 is left out together with its parentheses.
    if (Address.shift)
      OS << '(';
    printISARegister(OS, Address.index, ISAPrecision::Full);
    if (Address.shift)
      OS << " << " << Address.shift << ')';
  }
  // Behind a register an offset of 0 can go unwritten. Without any register the offset is the
  // whole address, so it is written even when it is 0.
  if (Address.hasBase || Address.hasIndex)
    printOffset(OS, Address.offset);
  else
    OS << Address.offset;
  OS << ']';
}

//===----------------------------------------------------------------------===//
// Immediates and targets
//===----------------------------------------------------------------------===//

/// "(0x3f8)", with an h in front when it is half precision.
static void printHex(raw_ostream &OS, uint32_t Bits, StringRef Half) {
  OS << Half << "(0x";
  OS.write_hex(Bits);
  OS << ')';
}

/// Writes the number with six decimals. Returns whether they say it all.
static bool formatFloat(SmallVectorImpl<char> &Text, uint32_t Bits, ISAPrecision Precision) {
  // With half precision Bits must have nothing set above bit 15. printFloat masks the bits for
  // that; callers of hasExactDecimals have to see to it themselves.
  bool IsFull = Precision == ISAPrecision::Full;
  const fltSemantics &Format = IsFull ? APFloat::IEEEsingle() : APFloat::IEEEhalf();
  APFloat Value(Format, APInt(IsFull ? 32 : 16, Bits));
  raw_svector_ostream OS(Text);
  if (Value.isInfinity()) {
    OS << (Value.isNegative() ? "-inf" : "inf");
    return true;
  }
  if (Value.isNaN()) {
    OS << "nan";
    // The word "nan" can stand for only one bit pattern, the positive one with all fraction bits
    // set. Any other NaN reports false, so that printFloat keeps its bits.
    return Bits == (IsFull ? 0x7FFFFFFF : 0x7FFF);
  }

  char Buffer[64]; // the largest float has 39 digits in front of the point
  bool LosesInfo;
  APFloat Single = Value;
  // Each half fits into a single exactly, so this conversion loses nothing and LosesInfo needn't
  // be looked at.
  Single.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
  // to_chars doesn't depend on the locale, so the decimal separator is always a point.
  auto Result = std::to_chars(Buffer, std::end(Buffer), double(Single.convertToFloat()),
                              std::chars_format::fixed, 6);
  OS << StringRef(Buffer, Result.ptr - Buffer);
  APFloat Back(Format);
  // The text is read back in the same format to see whether it gives the same bits. The float
  // nearest to 0.1 passes with "0.100000", while 1e-7 becomes "0.000000", reads back as 0 and
  // fails. The error can be dropped because the text was just written as a plain number.
  consumeError(Back.convertFromString(OS.str(), APFloat::rmNearestTiesToEven).takeError());
  // Compares bits, not values, so that 0 and -0 stay different.
  return Back.bitwiseIsEqual(Value);
}

bool hasExactDecimals(uint32_t Bits, ISAPrecision Precision) {
  SmallString<64> Text;
  return formatFloat(Text, Bits, Precision);
}

/// The decimals when they say it all. Otherwise the bits, and the decimals as a comment.
static void printFloat(raw_ostream &OS, uint32_t Bits, ISAPrecision Precision) {
  StringRef Half = Precision == ISAPrecision::Full ? "" : "h";
  // Half precision uses the low 16 bits only, and formatFloat relies on the others being 0.
  Bits = Half.empty() ? Bits : Bits & 0xFFFF;
  SmallString<64> Text;
  if (formatFloat(Text, Bits, Precision)) {
    OS << Half << '(' << Text << ')';
    return;
  }
  printHex(OS, Bits, Half);
  OS << " /* " << Half << '(' << Text << ") */";
}

static void printTarget(const ISAWriterContext &Context, raw_ostream &OS, int32_t Offset) {
  // Offsets count from the branch itself, so Context.position must be the index of the word being
  // printed. A target without a label stays a distance, such as "#-2".
  auto Label = Context.labels.find(Context.position + int64_t(Offset));
  if (Label != Context.labels.end())
    OS << Label->second;
  else
    OS << '#' << Offset;
}

static StringRef getConstantName(uint32_t Index) {
  static constexpr StringLiteral Names[] = {"0.0",     "0.5",        "1.0",      "2.0",
                                            "e",       "pi",         "1/pi",     "1/log2(e)",
                                            "log2(e)", "1/log2(10)", "log2(10)", "4.0"};
  return Index < std::size(Names) ? StringRef(Names[Index]) : "???";
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

static void printDst(raw_ostream &OS, const ISADstOperand &Dst) {
  // At most one of these three is written; any other rounding leaves no flag.
  printIf(OS, Dst.rounding == ISARounding::Even, OperandFlag::EVEN);
  printIf(OS, Dst.rounding == ISARounding::PosInfinity, OperandFlag::POS_INFINITY);
  printIf(OS, Dst.rounding == ISARounding::NegInfinity, OperandFlag::NEG_INFINITY);
  printIf(OS, Dst.shr, OperandFlag::SHR);
  printIf(OS, Dst.ei, OperandFlag::EI);
  printIf(OS, Dst.sat, OperandFlag::SAT);
  printIf(OS, Dst.clamp, OperandFlag::CLAMP);
  if (Dst.type != ISAType::None)
    OS << '(' << getISATypeName(Dst.type) << ')';
  // Tests whether there is a mask, not whether it is 0. Bit 0 is x, and a component that isn't
  // written shows as O: mask 5 gives "(xOzO)", mask 0 gives "(OOOO)".
  if (Dst.writeMask) {
    OS << '(';
    for (unsigned I = 0; I < 4; ++I)
      OS << (*Dst.writeMask >> I & 1 ? "xyzw"[I] : 'O');
    OS << ')';
  }
  // The same word as for sat above, but behind the mask. Its place is what tells the two apart.
  printIf(OS, Dst.satMasked, OperandFlag::SAT);
  printIf(OS, Dst.major == ISAMajor::Row, OperandFlag::RMAJOR);
  printIf(OS, Dst.major == ISAMajor::Column, OperandFlag::CMAJOR);

  if (Dst.value.tag == ISAOperandValue::Register)
    printISARegister(OS, Dst.value.reg, Dst.precision);
  else if (Dst.value.tag == ISAOperandValue::Address)
    printAddress(OS, Dst.value.address);
  else
    OS << "???";
}

static void printSrcFlags(raw_ostream &OS, const ISASrcOperand &Src) {
  // Absolute value and negation share one flag: both together give ABSNEG, not two flags in a row.
  if (Src.abs || Src.neg)
    OS << text(!Src.neg ? OperandFlag::ABS : Src.abs ? OperandFlag::ABSNEG : OperandFlag::NEG);
  printIf(OS, Src.not_, OperandFlag::NOT);
  // Of this pair and the next only one flag is written; signed goes before unsigned, and high
  // before low.
  if (Src.signed_ || Src.unsigned_)
    OS << text(Src.signed_ ? OperandFlag::SIGNED : OperandFlag::UNSIGNED);
  if (Src.high || Src.low)
    OS << text(Src.high ? OperandFlag::HIGH : OperandFlag::LOW);
  printIf(OS, Src.r, OperandFlag::R);
  printIf(OS, Src.last, OperandFlag::LAST);
  if (Src.inverted)
    OS << '!';
  printIf(OS, Src.nSH, OperandFlag::NSH);
  printIf(OS, Src.major == ISAMajor::Row, OperandFlag::RMAJOR);
  printIf(OS, Src.major == ISAMajor::Column, OperandFlag::CMAJOR);
  printIf(OS, Src.interp == ISAInterp::Folded, OperandFlag::FOLDED);
  printIf(OS, Src.interp == ISAInterp::Linear, OperandFlag::LINEAR);
}

static void printSrc(const ISAWriterContext &Context, raw_ostream &OS, const ISASrcOperand &Src) {
  printSrcFlags(OS, Src);
  const ISAOperandValue &Value = Src.value;
  // An h in front marks half precision for numbers. Registers show it by their name instead, so
  // they are given the precision itself.
  StringRef Half = Src.precision == ISAPrecision::Half ? "h" : "";
  switch (Value.tag) {
  case ISAOperandValue::None:
    OS << "???";
    return;
  case ISAOperandValue::Register:
    return printISARegister(OS, Value.reg, Src.precision);
  case ISAOperandValue::Address:
    return printAddress(OS, Value.address);
  case ISAOperandValue::Integer:
    // The h needs parentheses to set it off from the number: 5 is written "5" in full and "h(5)"
    // in half precision.
    if (Half.empty())
      OS << Value.integer();
    else
      OS << "h(" << Value.integer() << ')';
    return;
  case ISAOperandValue::RawBits:
    return printHex(OS, Value.bits, Half);
  case ISAOperandValue::NamedConstant:
    OS << Half << '(' << getConstantName(Value.bits) << ')';
    return;
  case ISAOperandValue::FloatBits:
    return printFloat(OS, Value.bits, Src.precision);
  case ISAOperandValue::BranchOffset:
    // The one kind of operand that needs the context, for the position and the labels.
    return printTarget(Context, OS, Value.integer());
  case ISAOperandValue::Weight:
    OS << "wt#" << Value.bits;
    return;
  case ISAOperandValue::Sampler:
    OS << "s#" << Value.bits;
    return;
  case ISAOperandValue::Texture:
    OS << "t#" << Value.bits;
    return;
  }
}

//===----------------------------------------------------------------------===//
// The line
//===----------------------------------------------------------------------===//

static void printFlags(raw_ostream &OS, const ISAInstructionFlags &Flags) {
  // The position of the stream tells afterwards whether any flag was written, so the space follows
  // only then and a plain instruction starts with its mnemonic.
  uint64_t Before = OS.tell();
  printIf(OS, Flags.sy, Prefix::SY);
  printIf(OS, Flags.ss, Prefix::SS);
  printIf(OS, Flags.jp, Prefix::JP);
  printIf(OS, Flags.ul, Prefix::UL);
  // The count is part of the word, so 2 gives "(rpt2)" and 0 gives nothing. The cast makes it
  // print as a number even if the field is as small as a character.
  if (Flags.rpt)
    OS << "(rpt" << unsigned(Flags.rpt) << ')';
  printIf(OS, Flags.tl, Prefix::TL);
  printIf(OS, Flags.fl, Prefix::FL);
  if (Flags.nop)
    OS << "(nop" << unsigned(Flags.nop) << ')';
  printIf(OS, Flags.eq, Prefix::EQ);
  printIf(OS, Flags.eolm, Prefix::EOLM);
  printIf(OS, Flags.eogm, Prefix::EOGM);
  printIf(OS, Flags.eostsc, Prefix::EOSTSC);
  if (OS.tell() != Before)
    OS << ' ';
}

void printISAInstruction(const ISAWriterContext &Context, raw_ostream &OS,
                         const ISAInstruction &Instruction) {
  printFlags(OS, Instruction.flags);
  OS << assembly::getMnemonic(Instruction.opcode);
  printISAModifiers(OS, Instruction.modifiers);
  // Both loops share the separator, so destinations and sources form one list. The first operand
  // gets a space, the others a comma, and without operands the semicolon follows the mnemonic
  // directly.
  StringRef Separator = " ";
  for (const ISADstOperand &Dst : Instruction.dsts) {
    OS << Separator;
    printDst(OS, Dst);
    Separator = ", ";
  }
  for (const ISASrcOperand &Src : Instruction.srcs) {
    OS << Separator;
    printSrc(Context, OS, Src);
    Separator = ", ";
  }
  OS << ';';
}

std::string formatISAInstruction(const ISAWriterContext &Context,
                                 const ISAInstruction &Instruction) {
  std::string Text;
  raw_string_ostream OS(Text);
  printISAInstruction(Context, OS, Instruction);
  return Text;
}

std::string disassembleISAWord(uint64_t Word, uint32_t Arch) {
  // Only builds with assertions check this, so callers must pass a known architecture themselves.
  assert(Arch < NumArchitectures && "Unknown architecture");
  // The empty context has no labels, so the target of a branch is shown as a distance, such as
  // "#4".
  return formatISAInstruction({}, decodeISAWord(Arch, Word));
}

} // namespace zgpu
