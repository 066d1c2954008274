//===- AsmParser.h - From assembly text to statements ---------------------===//
//
//   statement   := label ':' | { '(' prefix ')' } mnemonic { '.' modifier } operands ';'
//   operands    := [ operand { ',' operand } ]
//   operand     := { '(' flag ')' | '!' } body | '(' number ')'
//
// The parser descends through this grammar and stops at the first mistake. It knows
// the words of the language, not what an instruction accepts.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ASMPARSER_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ASMPARSER_H

#include "Assembly/Assembler/AsmLexer.h"
#include "Assembly/Assembler/AsmStatement.h"
#include "llvm/ADT/STLFunctionalExtras.h"

namespace zgpu::assembly {

/// Gets a statement as soon as it is read. The next one is read into the same storage: a long text
/// would otherwise need a hundred times its size.
using StatementConsumer = llvm::function_ref<void(AsmStatement &)>;

/// Hands the statements of Source to Take. With an error nothing that came of them counts.
MaybeError parseAsmSource(llvm::StringRef Source, StatementConsumer Take);
/// Appends them to a list.
MaybeError parseAsmSource(llvm::StringRef Source, std::vector<AsmStatement> &Statements);

/// One parse. Each function reads one thing at the cursor, and leaves white space behind it alone
/// unless it says otherwise.
class AsmParser {
public:
  explicit AsmParser(llvm::StringRef Source) : Lexer(Source) {}

  MaybeError parseStatements(StatementConsumer Take);

private:
  // Statements (AsmParser.cpp)
  MaybeError parseLabelOrInstruction(AsmStatement &Statement);
  MaybeError parsePrefixedInstruction(AsmInstruction &Instruction);
  MaybeError parsePrefixes(AsmInstruction &Instruction);
  MaybeError parseMnemonic(AsmInstruction &Instruction);
  MaybeError parseInstructionBody(AsmInstruction &Instruction);
  MaybeError parseInstructionModifiers(AsmInstruction &Instruction);
  MaybeError parseOperandList(std::vector<AsmOperand> &Operands);
  MaybeError parseOperand(AsmOperand &Operand, bool InKeywordArgument);
  MaybeError parseOperandModifierOrImmediate(AsmOperand &Operand, bool &IsImmediate);
  MaybeError parseOperandBody(AsmOperand &Operand, bool InKeywordArgument);

  // Operands that begin with a letter (AsmParserWords.cpp)
  MaybeError parseWordOperand(AsmOperand &Operand, bool InKeywordArgument);
  MaybeError parseName(const AsmWord &Word, AsmOperand &Operand);
  MaybeError parseKeywordArgument(const AsmWord &Word, AsmOperand &Operand, bool InKeywordArgument);
  MaybeError parseAddressOfType(const AsmWord &Word, AsmOperand &Operand);
  MaybeError parseRegister(const AsmWord &Word, AsmOperand &Operand);
  MaybeError parseDescriptor(const AsmWord &Word, AsmOperand &Operand);
  MaybeError parseHalfImmediate(AsmOperand &Operand);
  MaybeError parseSwizzle(AsmSwizzle &Swizzle);

  // Operands that reach memory or registers through others (AsmParserAddresses.cpp)
  MaybeError parseMemoryAddress(AsmMemoryAddress &Address, SourceLocation &Location,
                                std::optional<RegisterKind> Kind);
  MaybeError parseOffsetOfBase(AsmMemoryAddress &Address);
  MaybeError parseShiftedOffsetRegister(AsmMemoryAddress &Address);
  MaybeError parseConstantBufferAccess(AsmConstantBufferAccess &Access, SourceLocation &Location);
  MaybeError parseRelativeAddress(AsmRelativeAddress &Address, SourceLocation &Location,
                                  RegisterKind Kind);
  MaybeError parseAddressRegister(std::optional<AsmLocatedRegister> &Register);
  MaybeError parseComponent(std::optional<AsmComponent> &Component);
  MaybeError parseSignedOffset(std::optional<AsmLocatedInteger> &Offset);

  // Literals (AsmParserLiterals.cpp)
  MaybeError parseStringLiteral(AsmString &String, SourceLocation &Location);
  MaybeError parseStringContent(AsmString &String, bool IsTripleQuoted);
  MaybeError parseEscapeSequence(std::string &Text);
  MaybeError parseIcbLiteral(AsmIcbLiteral &Literal);
  MaybeError parseIcbElement(AsmIcbSet &Set);
  MaybeError parseLiteral(AsmImmediate &Immediate, SourceLocation &Location);
  MaybeError convertLiteral(const Token &Literal, unsigned Kind, AsmImmediate &Immediate);
  MaybeError parsePlainInteger(AsmLocatedInteger &Integer);
  MaybeError parseSignedInteger(AsmLocatedInteger &Integer);
  MaybeError convertInteger(const Token &Digits, AsmLocatedInteger &Integer);

  /// Skips white space and comments; a comment that isn't closed is an error.
  MaybeError skip();
  /// Reads one byte, which must be C.
  MaybeError expectChar(char C);

  AsmLexer Lexer;
};

} // namespace zgpu::assembly

#endif
