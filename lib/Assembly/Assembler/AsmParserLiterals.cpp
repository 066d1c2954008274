//===- AsmParserLiterals.cpp - Numbers, strings and constant buffers ------===//
//
//   0x1F, -5, 1.5e+3, 1/pi       numbers and constants
//   "text", """with "quotes""""  strings, with the escapes of C but for quotes
//   {{1, 2.5} {0x10}}            sets of an immediate constant buffer
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/AsmParser.h"
#include "llvm/ADT/APFloat.h"
#include "llvm/Support/Error.h"

using namespace llvm;

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

MaybeError AsmParser::parseLiteral(AsmImmediate &Immediate, SourceLocation &Location) {
  // White space in front of the literal is not skipped. The caller must have set the precision in
  // Immediate, because convertLiteral rounds a decimal number to it.
  SourceLocation Start = Lexer.here();
  std::optional<Token> Literal = Lexer.matchToken(TokenPattern::Literal);
  if (!Literal)
    return makeError(DiagnosticKind::BadLiteral, Start, "Expecting literal value");
  Location = Literal->location;
  return convertLiteral(*Literal, Literal->alternative, Immediate);
}

/// Digits that a number with a fraction can have. The conversion takes time by their square.
static constexpr size_t MaxFloatLength = 1000;

/// Rounds to nearest. What is too large becomes infinity, what is too small zero.
static FloatBits convertDecimalFloat(StringRef Text, Precision Width) {
  // Only Half selects the 16-bit format; any other precision is converted as a 32-bit float.
  APFloat Value(Width == Precision::Half ? APFloat::IEEEhalf() : APFloat::IEEEsingle());
  // cantFail makes malformed text a fatal error, so Text must already have matched as a decimal
  // number. Overflow and rounding come back as a status, not as an error, and are accepted.
  cantFail(Value.convertFromString(Text, APFloat::rmNearestTiesToEven).takeError());
  // Keeps the bit pattern and not the number: 1.5 becomes 0x3E00 in half and 0x3FC00000 in full
  // precision.
  return {Width, Value.bitcastToAPInt().getZExtValue()};
}

// Kind is the number of the alternative that matched. Special constants come first, then the named
// ones, then decimal, integer and, as the rest, hexadecimal. The values of SpecialConstant and
// NamedConstant must keep the order of LiteralKind, since they are computed from Kind.
MaybeError AsmParser::convertLiteral(const Token &Literal, unsigned Kind, AsmImmediate &Immediate) {
  auto TooLarge = [&] {
    return makeError(DiagnosticKind::BadLiteral, Literal.location, "The number '", Literal.text,
                     "' does not fit in 64 bits");
  };
  if (Kind < unsigned(LiteralKind::FirstNamedConstant)) {
    Immediate.value = SpecialConstant(Kind);
  } else if (Kind < unsigned(LiteralKind::Decimal)) {
    // Named constants count from zero, so the first alternative of the group becomes value 0.
    Immediate.value = NamedConstant(Kind - unsigned(LiteralKind::FirstNamedConstant));
  } else if (Kind == unsigned(LiteralKind::Decimal)) {
    // Counts every character of the token, with sign, point and exponent. 1000 are accepted, 1001
    // are not.
    if (Literal.text.size() > MaxFloatLength)
      return makeError(DiagnosticKind::BadLiteral, Literal.location, "The number has more than ",
                       MaxFloatLength, " characters");
    Immediate.value = convertDecimalFloat(Literal.text, Immediate.precision);
  } else if (Kind == unsigned(LiteralKind::Integer)) {
    AsmLocatedInteger Integer;
    // Replaces the BadOperand error of convertInteger, so that both integer forms report
    // BadLiteral.
    if (convertInteger(Literal, Integer))
      return TooLarge();
    Immediate.value = Integer.value;
  } else {
    uint64_t Value;
    // Drops the "0x", so "0x1F" is read as "1F" and gives 31. The target is unsigned: sixteen
    // digits F still fit, a seventeenth significant digit doesn't. getAsInteger returns true on
    // failure.
    if (Literal.text.drop_front(2).getAsInteger(16, Value))
      return TooLarge();
    Immediate.value = Value;
  }
  return std::nullopt;
}

// Fails both when there are no digits and when they don't fit in 64 bits. Most callers replace the
// error by one that names what they were reading; the shift of an offset register passes it on.
MaybeError AsmParser::parsePlainInteger(AsmLocatedInteger &Integer) {
  SourceLocation Start = Lexer.here();
  std::optional<Token> Digits = Lexer.matchToken(TokenPattern::PlainInteger);
  if (!Digits)
    return makeError(DiagnosticKind::BadOperand, Start, "Expecting plain integer");
  return convertInteger(*Digits, Integer);
}

// For an integer that stands alone in an address, where the sign belongs to the number, as in
// g[-4]. Behind a register parseSignedOffset is used, which reads the sign separately.
MaybeError AsmParser::parseSignedInteger(AsmLocatedInteger &Integer) {
  SourceLocation Start = Lexer.here();
  std::optional<Token> Digits = Lexer.matchToken(TokenPattern::SignedInteger);
  if (!Digits)
    return makeError(DiagnosticKind::BadOperand, Start,
                     "Expecting integer with optional +/- prefix");
  return convertInteger(*Digits, Integer);
}

MaybeError AsmParser::convertInteger(const Token &Digits, AsmLocatedInteger &Integer) {
  StringRef Text = Digits.text;
  // getAsInteger knows a leading minus but rejects a plus, so "+8" has to become "8" first. The
  // error below still quotes the token as written.
  Text.consume_front("+");
  Integer.location = Digits.location;
  if (Text.getAsInteger(10, Integer.value))
    return makeError(DiagnosticKind::BadOperand, Digits.location, "The number '", Digits.text,
                     "' does not fit in 64 bits");
  return std::nullopt;
}

//===----------------------------------------------------------------------===//
// Strings
//===----------------------------------------------------------------------===//

MaybeError AsmParser::parseStringLiteral(AsmString &String, SourceLocation &Location) {
  // Counts the quotes at the start to find the form: one opens a simple string, two are an empty
  // string, three open a string that can contain quotes. On success Location covers only the
  // opening delimiter, except for the empty string, where it covers both quotes.
  Location = Lexer.here();
  if (!Lexer.consumeIf('"'))
    return makeError(DiagnosticKind::UnexpectedCharacter, Location,
                     "Expecting string opening '\"'");
  String.openingDelimiter = Location;
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Lexer.here(), "Expecting string");

  SourceLocation Second = Lexer.here();
  // No second quote: the cursor is already at the first byte of the text.
  if (!Lexer.consumeIf('"'))
    return parseStringContent(String, /*IsTripleQuoted=*/false);
  // Two quotes without a third are opening and closing delimiter at once, so there is no content
  // to read and the text is left as it is.
  if (!Lexer.isNext('"')) {
    mergeLocations(Location, Second);
    return std::nullopt;
  }
  Lexer.consume();
  // The location began at the first quote, so only its length has to change to cover all three.
  Location.length = 3;
  String.openingDelimiter = Location;
  return parseStringContent(String, /*IsTripleQuoted=*/true);
}

/// Reads up to the closing delimiter. Within three quotes one or two are part of the text.
MaybeError AsmParser::parseStringContent(AsmString &String, bool IsTripleQuoted) {
  unsigned NeededQuotes = IsTripleQuoted ? 3 : 1;
  while (!Lexer.atEnd()) {
    // Tested before the quotes. A backslash in front of a quote doesn't protect it:
    // parseEscapeSequence rejects that pair.
    if (Lexer.isNext('\\')) {
      if (MaybeError Error = parseEscapeSequence(String.text))
        return Error;
      continue;
    }
    if (!Lexer.isNext('"')) {
      // Any other byte is copied, a line break too, also between single quotes.
      String.text += Lexer.peek();
      Lexer.consume();
      continue;
    }
    unsigned Quotes = 0;
    // Stops as soon as the delimiter is complete; a further quote stays at the cursor for whoever
    // reads next.
    while (Quotes < NeededQuotes && Lexer.consumeIf('"'))
      ++Quotes;
    if (Quotes == NeededQuotes)
      return std::nullopt;
    // Reached only within three quotes, after a run of one or two: both quotes of a""b go into the
    // text, and reading goes on at b.
    String.text.append(Quotes, '"');
  }
  return makeError(DiagnosticKind::EndOfStream, Lexer.here(), "Missing end of string");
}

// The caller has seen the backslash at the cursor. Appends exactly one byte to Text on success and
// none on failure.
MaybeError AsmParser::parseEscapeSequence(std::string &Text) {
  SourceLocation Location = Lexer.here();
  Lexer.consume();
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Lexer.here(),
                     "Expecting another character after '\\'");
  char C = Lexer.peek();
  Lexer.consume();
  // The letters here and the bytes below are in the same order and must stay so: n is found at 4,
  // and entry 4 of the second string is the line feed.
  size_t Index = StringRef("\\abfnrtv").find(C);
  if (Index == StringRef::npos) {
    // Covers the backslash and the character behind it.
    Location.length = 2;
    return makeError(DiagnosticKind::UnknownEscapeSequence, Location, "The character '", C,
                     "' cannot be escaped");
  }
  Text += "\\\a\b\f\n\r\t\v"[Index];
  return std::nullopt;
}

//===----------------------------------------------------------------------===//
// Immediate constant buffers
//===----------------------------------------------------------------------===//

MaybeError AsmParser::parseIcbLiteral(AsmIcbLiteral &Literal) {
  // Sets follow one another without a comma, while elements within a set need one. {{1, 2.5}
  // {0x10}} gives a set of two and a set of one; {} gives no set and {{}} a single empty one.
  if (MaybeError Error = expectChar('{'))
    return Error;
  if (MaybeError Error = skip())
    return Error;
  while (Lexer.isNext('{')) {
    AsmIcbSet Set;
    Set.location = Lexer.here();
    Lexer.consume();
    if (MaybeError Error = skip())
      return Error;
    // At the end of the text no element is tried, so the error is about the missing '}' of the
    // set.
    if (!Lexer.atEnd() && !Lexer.isNext('}'))
      if (MaybeError Error = parseIcbElement(Set))
        return Error;
    // A comma promises another element, so {1,} is an error.
    while (Lexer.consumeIf(',')) {
      if (MaybeError Error = skip())
        return Error;
      if (MaybeError Error = parseIcbElement(Set))
        return Error;
    }
    SourceLocation Close = Lexer.here();
    mergeLocations(Set.location, Close);
    if (!Lexer.consumeIf('}'))
      return makeError(DiagnosticKind::BadICBSet, Close,
                       "Expecting ',' separator or '}' to end ICB set");
    Literal.sets.push_back(std::move(Set));
    if (MaybeError Error = skip())
      return Error;
  }
  SourceLocation Close = Lexer.here();
  if (!Lexer.consumeIf('}'))
    return makeError(DiagnosticKind::BadICBSet, Close,
                     "Expecting '}' to end ICB definition or '{' to start a new set");
  return std::nullopt;
}

/// Skips the white space behind the element too.
MaybeError AsmParser::parseIcbElement(AsmIcbSet &Set) {
  SourceLocation Start = Lexer.here();
  AsmIcbElement Element;
  // Any failure, a number that is too large included, is reported as a missing element at its
  // start.
  if (parseLiteral(Element.value, Element.location))
    return makeError(DiagnosticKind::BadLiteral, Start, "Expecting literal ICB element");
  Set.elements.push_back(std::move(Element));
  return skip();
}

} // namespace zgpu::assembly
