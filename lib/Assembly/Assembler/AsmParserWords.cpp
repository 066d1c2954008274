//===- AsmParserWords.cpp - Operands that begin with a letter -------------===//
//
// Registers, names, descriptors, constants and keyword arguments. What the word is
// decides how the rest is read.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/AsmParser.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// Reads the word at the cursor and lets its kind choose the reader for the rest. The location is
// widened by the word here; each reader then adds only what it consumes itself.
MaybeError AsmParser::parseWordOperand(AsmOperand &Operand, bool InKeywordArgument) {
  std::optional<AsmWord> Word = Lexer.classifyWord();
  assert(Word && "A word operand begins with a letter");
  mergeLocations(Operand.location, Word->location);

  switch (Word->kind) {
  case AsmWordKind::Identifier:
    return parseName(*Word, Operand);
  // Keeps the spelling next to the keyword. parseName stores the same type without a keyword,
  // which is how the two can be told apart later.
  case AsmWordKind::Keyword:
    Operand.payload = AsmName{Word->text, Keyword(Word->index)};
    return std::nullopt;
  case AsmWordKind::KeywordArgument:
    return parseKeywordArgument(*Word, Operand, InKeywordArgument);
  case AsmWordKind::Mnemonic:
    return makeError(DiagnosticKind::BadOperand, Word->location, "'", Word->text,
                     "' is not a recognized operand");
  case AsmWordKind::RegisterType:
    return parseAddressOfType(*Word, Operand);
  case AsmWordKind::Register:
    return parseRegister(*Word, Operand);
  case AsmWordKind::Descriptor:
    return parseDescriptor(*Word, Operand);
  // A constant written on its own has full precision; half precision takes the form with brackets,
  // read by parseHalfImmediate.
  case AsmWordKind::NamedConstant:
    Operand.payload = AsmImmediate{Precision::Full, NamedConstant(Word->index)};
    return std::nullopt;
  case AsmWordKind::HalfImmediate:
    return parseHalfImmediate(Operand);
  }
  llvm_unreachable("Unknown kind of word");
}

// A dot directly behind the name makes it a swizzled name; without one the word is the whole
// operand.
MaybeError AsmParser::parseName(const AsmWord &Word, AsmOperand &Operand) {
  if (!Lexer.consumeIf('.')) {
    Operand.payload = AsmName{Word.text, std::nullopt};
    return std::nullopt;
  }
  AsmSwizzle Swizzle;
  if (MaybeError Error = parseSwizzle(Swizzle))
    return Error;
  mergeLocations(Operand.location, Swizzle.location);
  Operand.payload = AsmSwizzledName{Word.text, Swizzle};
  return std::nullopt;
}

// Reads '=' and then a complete operand by calling parseOperand again. The flag passed along stops
// a second keyword argument inside the first, so the nesting is one level deep.
MaybeError AsmParser::parseKeywordArgument(const AsmWord &Word, AsmOperand &Operand,
                                           bool InKeywordArgument) {
  if (InKeywordArgument)
    return makeError(DiagnosticKind::BadKeywordArgValue, Word.location, "Keyword argument '",
                     Word.text, "' cannot be used as the value of another keyword argument");
  // Nothing is skipped before this, so the '=' has to touch the word.
  if (!Lexer.consumeIf('='))
    return makeError(DiagnosticKind::BadKeywordArg, Word.location, "Keyword argument '", Word.text,
                     "' must be followed by '='");
  // On the heap, because an operand can't contain another one by value.
  auto Value = std::make_unique<AsmOperand>();
  if (MaybeError Error = parseOperand(*Value, /*InKeywordArgument=*/true))
    return Error;
  // Has to come before the move below, which leaves Value null.
  mergeLocations(Operand.location, Value->location);
  Operand.payload = AsmKeywordArgument{AsmKeywordArgumentKind(Word.index), std::move(Value)};
  return std::nullopt;
}

/// The letters of a register without a number: an address follows.
MaybeError AsmParser::parseAddressOfType(const AsmWord &Word, AsmOperand &Operand) {
  auto Kind = RegisterKind(Word.index);
  SourceLocation Location;
  MaybeError Error;
  // Asked first, because parseConstantBufferAccess checks for its '[' itself and explains the
  // expected form, also at the end of the text. For the other kinds the next character decides
  // between memory and relative address.
  if (Kind == RegisterKind::CB)
    Error = parseConstantBufferAccess(Operand.payload.emplace<AsmConstantBufferAccess>(), Location);
  else if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Lexer.here(),
                     "Expecting register or memory access");
  else if (Lexer.isNext('['))
    Error = parseMemoryAddress(Operand.payload.emplace<AsmMemoryAddress>(), Location, Kind);
  else if (Lexer.isNext('<'))
    Error = parseRelativeAddress(Operand.payload.emplace<AsmRelativeAddress>(), Location, Kind);
  else
    return makeError(DiagnosticKind::BadOperand, Word.location, "Register type '", Word.text,
                     "' must be followed by '<', '[', or an integer index");
  // Location is complete only if the address was read without an error.
  if (!Error)
    mergeLocations(Operand.location, Location);
  return Error;
}

// One letter behind the dot is a component, more are a swizzle: r0.y stores component 1, r0.xy a
// swizzle of two letters.
MaybeError AsmParser::parseRegister(const AsmWord &Word, AsmOperand &Operand) {
  AsmRegister Register = {RegisterKind(Word.index), Word.number, {}, {}, Word.text};
  if (Lexer.consumeIf('.')) {
    SourceLocation Start = Lexer.here();
    AsmSwizzle Swizzle;
    if (parseSwizzle(Swizzle))
      return makeError(DiagnosticKind::BadSwizzle, Start, "Expecting vector component or swizzle");
    // A longer swizzle is stored even if some of its letters are not x, y, z or w. For a single
    // letter that is an error, as there would be no component to store.
    if (Swizzle.text.size() > 1)
      Register.swizzle = Swizzle;
    else if (Swizzle.components[0])
      Register.component = AsmComponent{*Swizzle.components[0], Swizzle.location};
    else
      return makeError(DiagnosticKind::BadSwizzle, Start,
                       "A single component must be x, y, z, or w");
    mergeLocations(Operand.location, Swizzle.location);
  }
  Operand.payload = Register;
  return std::nullopt;
}

MaybeError AsmParser::parseDescriptor(const AsmWord &Word, AsmOperand &Operand) {
  if (!Lexer.consumeIf('#'))
    return makeError(DiagnosticKind::BadDescriptor, Word.location, "Descriptor '", Word.text,
                     "' must be followed by '#' and an integer number");
  AsmDescriptor Descriptor = {AsmDescriptorKind(Word.index), {}};
  // Also taken when the digits don't fit in 64 bits.
  if (parsePlainInteger(Descriptor.index))
    return makeError(DiagnosticKind::BadDescriptor, Word.location, "Descriptor '", Word.text,
                     "#' must have an integer index");
  mergeLocations(Operand.location, Descriptor.index.location);
  Operand.payload = Descriptor;
  return std::nullopt;
}

MaybeError AsmParser::parseHalfImmediate(AsmOperand &Operand) {
  SourceLocation Open = Lexer.here();
  if (!Lexer.consumeIf('('))
    return makeError(DiagnosticKind::BadImmediate, Open,
                     "Expecting immediate value enclosed by '()'");
  // The precision must be set before parseLiteral, which rounds to it: 1.5 gives the half bits
  // 0x3E00. Integers and hexadecimal numbers are stored unrounded.
  AsmImmediate Immediate = {Precision::Half, {}};
  SourceLocation Literal;
  if (MaybeError Error = parseLiteral(Immediate, Literal))
    return Error;
  // White space isn't skipped between the literal and the bracket, so the ')' must follow at once.
  SourceLocation Close = Lexer.here();
  mergeLocations(Operand.location, Close);
  Operand.payload = Immediate;
  if (!Lexer.consumeIf(')'))
    return makeError(DiagnosticKind::BadImmediate, Close, "Immediate must be terminated by ')'");
  return std::nullopt;
}

// Keeps the letters as text and, for each of them, the number of its component: xw gives 0 and 3.
MaybeError AsmParser::parseSwizzle(AsmSwizzle &Swizzle) {
  SourceLocation Start = Lexer.here();
  std::optional<Token> Letters = Lexer.matchToken(TokenPattern::Swizzle);
  if (!Letters)
    return makeError(DiagnosticKind::BadSwizzle, Start, "Expecting swizzle");
  Swizzle = {{}, Letters->text, Letters->location};
  // Indexes the components by letter, so the pattern must not match more letters than there are
  // entries.
  for (size_t I = 0; I < Letters->text.size(); ++I) {
    size_t Component = StringRef("xyzw").find(toLower(Letters->text[I]));
    // Another letter leaves its entry empty, which parseRegister tests for a single letter.
    if (Component != StringRef::npos)
      Swizzle.components[I] = Component;
  }
  return std::nullopt;
}

} // namespace zgpu::assembly
