//===- AsmLexer.h - Tokens of the assembly language -----------------------===//
//
// A cursor over the source text. There is no stream of tokens: the parser says which
// kind of token it expects at the cursor, and the lexer matches that pattern there.
// White space is skipped only where the parser asks for it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ASMLEXER_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ASMLEXER_H

#include "Assembly/Assembler/Diagnostic.h"
#include "Assembly/Vocabulary.h"

namespace zgpu::assembly {

/// What the parser can expect. Where a pattern has alternatives, their numbers are the rows of the
/// table that is named here.
enum class TokenPattern {
  Prefix,                   ///< Prefixes.def
  Word,                     ///< Words.def, then any identifier
  InstructionModifier,      ///< Suffixes.def
  Swizzle,                  ///< one to four letters of xyzwo
  Literal,                  ///< the kinds of LiteralKind
  OperandModifierOrLiteral, ///< OperandFlags.def, then the kinds of LiteralKind
  PlainInteger,
  SignedInteger
};

struct Token {
  llvm::StringRef text;
  unsigned alternative = 0;
  SourceLocation location;
};

enum class LiteralKind : uint32_t {
  FirstSpecialConstant = 0, ///< 1/pi, 1/log2(e), 1/log2(10), -inf
  FirstNamedConstant = 4,   ///< log2(e), log2(10), e, pi, inf, nan
  Decimal = 10,             ///< with a fraction
  Integer = 11,
  Hexadecimal = 12
};

enum class AsmWordKind {
  Identifier,
  Keyword,         ///< index: a Keyword
  KeywordArgument, ///< index: 0 pc_offset, 1 shpe_offset
  Mnemonic,        ///< index: a row of MnemonicTable
  RegisterType,    ///< index: a RegisterKind; no number follows
  Register,        ///< index: a RegisterKind; with its number
  Descriptor,      ///< index: 0 s, 1 t, 2 u, 3 wt
  NamedConstant,   ///< index: 0 log2(e), 1 log2(10), 2 e, 3 pi, 4 inf, 5 nan
  HalfImmediate    ///< the letter h
};

struct AsmWord {
  llvm::StringRef text;
  SourceLocation location;
  AsmWordKind kind = AsmWordKind::Identifier;
  uint32_t index = 0;
  int32_t number = 0; ///< of a register; a number that doesn't fit becomes the largest one
};

class AsmLexer {
public:
  explicit AsmLexer(llvm::StringRef Source) : Source(Source) {}

  bool atEnd() const { return Cursor == Source.size(); }
  /// The next byte. Only when there is one.
  char peek() const { return Source[Cursor]; }
  bool isNext(char C) const { return !atEnd() && peek() == C; }

  /// The next byte as a location; at the end of the text the place behind the last one.
  SourceLocation here() const { return {Cursor, 1, Line, Column}; }

  /// Where something is missing that should have come next: the next byte, or the end of the text
  /// before it when that is in an earlier line.
  SourceLocation whereTextIsMissing() const {
    return EndOfText.line < Line && BehindText == Cursor ? EndOfText : here();
  }

  void consume(size_t Count = 1);
  bool consumeIf(char C);

  /// Skips white space and comments. Returns where the innermost block comment opens that the text
  /// doesn't close.
  std::optional<SourceLocation> skipWhitespaceAndComments();

  /// Matches the pattern at the cursor and moves behind it; without a match nothing moves.
  std::optional<Token> matchToken(TokenPattern Pattern);

  /// Reads the word at the cursor, if one begins there.
  std::optional<AsmWord> classifyWord();

private:
  llvm::StringRef Source;
  size_t Cursor = 0;
  uint64_t Line = 1;
  uint64_t Column = 1;
  SourceLocation EndOfText; ///< where the last white space began, which reached up to BehindText
  size_t BehindText = 0;
};

} // namespace zgpu::assembly

#endif
