//===- AsmParser_test.cpp - From text to statements -----------------------===//

#include "Assembly/Assembler/AsmParser.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zgpu::assembly;

namespace {

/// The first instruction of a text that must parse.
AsmInstruction parseOne(StringRef Text) {
  std::vector<AsmStatement> Statements;
  MaybeError Error = parseAsmSource(Text, Statements);
  // gtest evaluates the streamed message only when the expectation fails, which is when Error
  // holds a value.
  EXPECT_FALSE(Error) << Text.str() << ": " << Error->message;
  for (AsmStatement &Statement : Statements)
    if (auto *Instruction = std::get_if<AsmInstruction>(&Statement))
      return std::move(*Instruction);
  return {};
}

/// The first operand of "nop OPERAND;".
AsmOperand parseOperand(const std::string &Text) {
  // 'nop ' puts the operand into column 5, which matters to a test that looks at its location.
  AsmInstruction Instruction = parseOne("nop " + Text + ";");
  return Instruction.operands.empty() ? AsmOperand() : std::move(Instruction.operands[0]);
}

TEST(AsmParser, Mistakes) {
  struct {
    const char *Text;
    uint64_t Line, Column, Length;
    // Stands without the word 'error ' in front, which the comparison below adds.
    const char *Message;
  } Cases[] = {
      // Statements
      {";", 1, 1, 1, "UnexpectedCharacter: Expecting mnemonic or label"},
      {"nop;\n foo mov;", 2, 2, 3, "BadMnemonic: 'foo' is not a valid mnemonic"},
      {"l0: nop;", 1, 1, 2, "ReservedLabel: 'l0' is reserved and cannot be used as a label"},
      {"r0 x", 1, 1, 2, "BadMnemonic: 'r0' is not a valid mnemonic"},
      {"nop /* a /* b */", 1, 5, 2, "UnclosedBlockComment: Block comment is missing closing */"},
      {"/* /*", 1, 4, 2, "UnclosedBlockComment: Block comment is missing closing */"},
      {"nop", 1, 4, 1, "MissingSemicolon: Expecting semicolon (;) after instruction"},
      {"mov r0, r1 // x\n  end;", 1, 11, 1,
       "MissingSemicolon: Expecting semicolon (;) after instruction"},
      {"mov r0, r1 x", 1, 12, 1, "MissingSemicolon: Expecting semicolon (;) after instruction"},
      // Prefixes and modifiers
      {"(xx) mov", 1, 2, 1, "BadPrefix: Expecting an instruction prefix"},
      {"(sy mov", 1, 4, 1, "BadPrefix: Instruction prefix must be immediately terminated by ')'"},
      {"(ss)(sy) 5;", 1, 5, 4,
       "UnexpectedCharacter: Expecting mnemonic after last instruction prefix"},
      {"(sy) foo;", 1, 6, 3, "BadMnemonic: 'foo' is not a mnemonic"},
      {"add.f.foo r0;", 1, 7, 1, "UnknownModifier: Expecting instruction modifier here"},
      {"(sy)add.f .u32 r0;", 1, 11, 1,
       "UnexpectedCharacter: Unexpected operand character '.', expecting operand or operand "
       "modifier"},
      {"add.f.99999999999999999999 r0;", 1, 7, 20,
       "UnknownModifier: The number in '99999999999999999999' is too large"},
      // Operands
      {"mov r0,;", 1, 8, 1,
       "UnexpectedCharacter: Unexpected operand character ';', expecting operand or operand "
       "modifier"},
      {"mov r0,", 1, 8, 1, "EndOfStream: Expecting operand or modifier"},
      {"mov (neg)", 1, 5, 5, "EndOfStream: Expecting operand or modifier after last modifier"},
      {"mov (neg r0", 1, 9, 1, "BadOperandModifier: Operand modifier must be terminated by ')'"},
      {"mov ( neg)", 1, 6, 1, "BadOperand: Expecting immediate value or operand modifier"},
      {"mov (1.5", 1, 9, 1, "BadImmediate: Immediate must be terminated by ')'"},
      {"mov r0.xyzwx;", 1, 8, 1, "BadSwizzle: Expecting vector component or swizzle"},
      {"mov r x;", 1, 5, 1,
       "BadOperand: Register type 'r' must be followed by '<', '[', or an integer index"},
      {"mov add.f;", 1, 5, 5, "BadOperand: 'add.f' is not a recognized operand"},
      {"br pc_offset=shpe_offset=1;", 1, 14, 11,
       "BadKeywordArgValue: Keyword argument 'shpe_offset' cannot be used as the value of another "
       "keyword argument"},
      {"br pc_offset =1;", 1, 4, 9,
       "BadKeywordArg: Keyword argument 'pc_offset' must be followed by '='"},
      {"sam t#x;", 1, 5, 1, "BadDescriptor: Descriptor 't#' must have an integer index"},
      {"mov h (1.0);", 1, 6, 1, "BadImmediate: Expecting immediate value enclosed by '()'"},
      // Addresses
      {"ldg g[r0 + -4];", 1, 10, 1, "BadMemory: Expecting offset register or immediate after '+'"},
      {"ldg g[r0 + (r1 < < 2)];", 1, 16, 1,
       "BadMemory: Expecting offset register shift operator '<<'"},
      {"ldg g[r0 + 8 + 4];", 1, 10, 3, "MissingCloseBracket: Expecting ']' after this"},
      {"ldg g[foo];", 1, 7, 3, "BadRegister: 'foo' is not a valid register"},
      {"ldg g[_a];", 1, 6, 1, "BadMemory: Expecting memory addressing index after this"},
      {"ldg g[r0.\n", 1, 10, 1, "UnknownComponent: Expecting vector component, got '\\n'"},
      {"ldc cb[3]-16;", 1, 10, 1,
       "BadOperand: Expecting '+' for constant buffer access (e.g. cb[0]+0)"},
      {"mov c<a0;", 1, 9, 1, "MissingCloseBracket: Expecting '>'"},
      // Literals
      {"mov 99999999999999999999;", 1, 5, 20,
       "BadLiteral: The number '99999999999999999999' does not fit in 64 bits"},
      {"dcl_symbol \"a", 1, 14, 1, "EndOfStream: Missing end of string"},
      {"dcl_symbol \"\"\"", 1, 15, 1, "EndOfStream: Missing end of string"},
      {"dcl_symbol \"a\\\"", 1, 14, 2,
       "UnknownEscapeSequence: The character '\"' cannot be escaped"},
      {"dcl_icb {{1 2}};", 1, 13, 1, "BadICBSet: Expecting ',' separator or '}' to end ICB set"},
      {"dcl_icb {{1,}};", 1, 13, 1, "BadLiteral: Expecting literal ICB element"},
      {"dcl_icb {1};", 1, 10, 1,
       "BadICBSet: Expecting '}' to end ICB definition or '{' to start a new set"}};
  for (auto &Case : Cases) {
    std::vector<AsmStatement> Statements;
    MaybeError Error = parseAsmSource(Case.Text, Statements);
    // ASSERT and not EXPECT, because the lines below read through Error.
    ASSERT_TRUE(Error) << Case.Text;
    EXPECT_EQ(Error->message, std::string("error ") + Case.Message) << Case.Text;
    EXPECT_EQ(Error->location.line, Case.Line) << Case.Text;
    EXPECT_EQ(Error->location.column, Case.Column) << Case.Text;
    EXPECT_EQ(Error->location.length, Case.Length) << Case.Text;
  }
}

TEST(AsmParser, Statements) {
  // The nested comment between prefix and mnemonic must vanish. From 'add.f.mul2.u32.m16n8.7' the
  // mnemonic takes as much as forms a name in the table, ADD_F_MUL2, which leaves three modifiers:
  // the type, the shape with 16 and 8, and the bare number 7.
  std::vector<AsmStatement> Statements;
  ASSERT_FALSE(parseAsmSource("L1: TEX2D:\n// x\n(rpt3)(sy) /* /* */ */ add.f.mul2.u32.m16n8.7"
                              " r0;",
                              Statements));
  ASSERT_EQ(Statements.size(), 3u);
  // The same word is a keyword when it is an operand, as the Operands test shows; here it may be a
  // label.
  EXPECT_EQ(std::get<AsmLabel>(Statements[1]).name, "TEX2D");
  auto &Add = std::get<AsmInstruction>(Statements[2]);
  EXPECT_STREQ(MnemonicTable[Add.mnemonic].name, "ADD_F_MUL2");
  ASSERT_EQ(Add.prefixes.size(), 2u);
  EXPECT_EQ(Add.prefixes[0].kind, Prefix::RPT3);
  ASSERT_EQ(Add.modifiers.size(), 3u);
  EXPECT_EQ(Add.modifiers[0].kind, Suffix::U32);
  EXPECT_EQ(Add.modifiers[1].kind, Suffix::MATRIX_SHAPE);
  EXPECT_EQ(Add.modifiers[1].value, 16u);
  EXPECT_EQ(Add.modifiers[1].second, 8u);
  EXPECT_EQ(Add.modifiers[2].value, 7u);
  // The colon belongs to the mnemonic here; 'bar' isn't a label.
  EXPECT_STREQ(MnemonicTable[parseOne("bar:set;").mnemonic].name, "BAR_SET");
  EXPECT_STREQ(MnemonicTable[parseOne("LOG2 r0;").mnemonic].name, "LOG2");
}

TEST(AsmParser, Operands) {
  // '(neg)' and '!' both count as modifiers. The location covers the register alone: behind 'nop
  // ', '(neg)' and '!' it starts in column 11, and 'HR3.xo' is 6 characters long. The 'o' holds a
  // place in the swizzle without a component.
  AsmOperand Register = parseOperand("(neg)!HR3.xo");
  EXPECT_EQ(Register.modifiers.size(), 2u);
  ASSERT_TRUE(Register.getAs<AsmRegister>());
  EXPECT_EQ(Register.getAs<AsmRegister>()->kind, RegisterKind::HR);
  EXPECT_EQ(Register.getAs<AsmRegister>()->number, 3);
  EXPECT_EQ(Register.getAs<AsmRegister>()->swizzle->components[0], uint8_t(0));
  EXPECT_EQ(Register.getAs<AsmRegister>()->swizzle->components[1], std::nullopt);
  EXPECT_EQ(Register.location.column, 11u);
  EXPECT_EQ(Register.location.length, 6u);

  // Gives the three parts of an address: base, shifted register and offset. The minus becomes part
  // of the offset's value. The next line leaves parts out: '[-4]' has an offset only.
  AsmOperand Memory = parseOperand("g[ r0.y + (r1 << 2) - 8 ]");
  ASSERT_TRUE(Memory.getAs<AsmMemoryAddress>());
  EXPECT_EQ(Memory.getAs<AsmMemoryAddress>()->base->component->component, 1u);
  EXPECT_EQ(Memory.getAs<AsmMemoryAddress>()->shift->value, 2);
  EXPECT_EQ(Memory.getAs<AsmMemoryAddress>()->offset->value, -8);
  EXPECT_EQ(parseOperand("[-4]").getAs<AsmMemoryAddress>()->offset->value, -4);
  EXPECT_EQ(parseOperand("c<a0.x + 4>.y").getAs<AsmRelativeAddress>()->offset->value, 4);
  EXPECT_EQ(parseOperand("cb[ 3 ] + 16").getAs<AsmConstantBufferAccess>()->offset.value, 16);
  EXPECT_EQ(parseOperand("#-5").getAs<AsmTargetOffset>()->value, -5);
  // With a capital L this is a name, so a branch can use it as a label, while the Mistakes test
  // finds 'l0' reserved.
  EXPECT_TRUE(parseOperand("L5").getAs<AsmName>());
  EXPECT_EQ(parseOperand("TEX2D").getAs<AsmName>()->keyword, Keyword::TEX2D);
  // x, y and w set bits 0, 1 and 3; the 'o' leaves bit 2 clear.
  EXPECT_EQ(parseOperand("(xyow)r0").modifiers[0].mask, 0b1011);
  // Between triple quotes, two quotes in a row are text; the escaped n becomes a line break.
  EXPECT_EQ(parseOperand("\"\"\"a\"\"b\\n\"\"\"").getAs<AsmString>()->text, "a\"\"b\n");
  // An empty set counts too, and a comma between sets isn't needed.
  EXPECT_EQ(parseOperand("{{1, 2.5} {}}").getAs<AsmIcbLiteral>()->sets.size(), 2u);
  // A number that doesn't fit is held at the largest value and is no parse error.
  EXPECT_EQ(parseOperand("r99999999999").getAs<AsmRegister>()->number, INT32_MAX);
}

TEST(AsmParser, Numbers) {
  // The operand is a temporary, so the value is returned as a copy. std::get throws for another
  // alternative, which makes each line below also a check of the type that the parser chose.
  auto Value = [](const char *Text) { return parseOperand(Text).getAs<AsmImmediate>()->value; };
  EXPECT_EQ(std::get<int64_t>(Value("+7")), 7);
  EXPECT_EQ(std::get<uint64_t>(Value("0xffffffffffffffff")), UINT64_MAX);
  EXPECT_EQ(std::get<FloatBits>(Value("(0.1)")).bits, 0x3DCCCCCDu);
  // The h makes it a 16-bit float, so the same 0.1 has other bits.
  EXPECT_EQ(std::get<FloatBits>(Value("h(0.1)")).bits, 0x2E66u);
  EXPECT_EQ(std::get<FloatBits>(Value("1.5e+3")).bits, 0x44BB8000u);
  // Too large for a float: the bits are those of infinity.
  EXPECT_EQ(std::get<FloatBits>(Value("1.5e+999")).bits, 0x7F800000u);
  EXPECT_EQ(std::get<SpecialConstant>(Value("-inf")), SpecialConstant::MinusInfinity);
  // '1/log2(10)' is one constant and not a division, and of another kind than 'log2(10)' below,
  // which parentheses don't change.
  EXPECT_EQ(std::get<SpecialConstant>(Value("1/log2(10)")), SpecialConstant::InverseLog2Ten);
  EXPECT_EQ(std::get<NamedConstant>(Value("(log2(10))")), NamedConstant::Log2Ten);
  EXPECT_EQ(std::get<NamedConstant>(Value("log2(10)")), NamedConstant::Log2Ten);
  EXPECT_EQ(std::get<NamedConstant>(Value("pi")), NamedConstant::Pi);
}

TEST(Diagnostic, IsPrintedWithItsLine) {
  StringRef Text = "nop;\n\tmvo r0;\nend;";
  Diagnostic Finding = makeError(DiagnosticKind::BadMnemonic, {6, 3, 2, 2}, "no");
  Finding.addNote("try ", 1);
  std::string Printed;
  raw_string_ostream OS(Printed);
  printDiagnostic(Finding, OS, Text, "a.asm");
  // The marker is as wide as the source line: one space up to column 2, '^--' for 3 characters,
  // then 4 spaces to fill the 8 of the line.
  EXPECT_EQ(OS.str(), "a.asm:2 error BadMnemonic: no\n\tmvo r0;\n ^--    \n  note: try 1\n");

  Printed.clear();
  // Offset 5 is the end of the text, behind the last line break. The line to show is empty, and
  // the marker still has to appear. An empty file name leaves the colon in front.
  printDiagnostic(makeError(DiagnosticKind::EndOfStream, {5, 1, 2, 1}, "x"), OS, "nop;\n", "");
  EXPECT_EQ(OS.str(), ":2 error EndOfStream: x\n\n^\n");
}

} // namespace
