//===- AsmParserAddresses.cpp - Addresses in memory and in register files -===//
//
//   g[r0.x + (r1.x << 2) + 8]    memory; the parts behind the base can be absent
//   cb[0]+16                     constant buffer
//   c<a0 + 4>                    a register file, indexed by the address register
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/AsmParser.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zgpu::assembly {

/// The part of the address that a missing bracket is reported at.
static SourceLocation getLastPart(const AsmMemoryAddress &Address, const SourceLocation &Open) {
  // Parts are tried from the last one written back to the first, so "Expecting ']' after this"
  // points near the gap. For g[r0.x + r1.x + 8 the offset is reported, for g[r0.x the base.
  if (Address.offset)
    return Address.offset->location;
  // A shifted register is passed over here; its location doesn't cover the brackets and the shift
  // around it, and the base is reported instead.
  if (Address.offsetRegister && !Address.shift)
    return Address.offsetRegister->location;
  // Open is a fallback only: parseMemoryAddress has filled either the base or the offset by the
  // time it asks.
  return Address.base ? Address.base->location : Open;
}

/// Skips the white space behind the address too.
MaybeError AsmParser::parseMemoryAddress(AsmMemoryAddress &Address, SourceLocation &Location,
                                         std::optional<RegisterKind> Kind) {
  Location = Lexer.here();
  // Location grows to span the whole address, while Open stays on the bracket for the errors about
  // a missing index.
  SourceLocation Open = Location;
  if (!Lexer.consumeIf('['))
    return makeError(DiagnosticKind::BadOperand, Open,
                     "Expecting memory addressing notation start ('[')");
  // Tells g[...] from an address without a register type in front; parseAddressOfType passes the
  // kind it has read.
  Address.kind = Kind;
  if (MaybeError Error = skip())
    return Error;

  const char *IndexMissing = "Expecting memory addressing index after this";
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Open, IndexMissing);
  // A letter can only start a base register. All else has to be an integer with an optional sign,
  // so g[8] leaves the base empty and sets the offset to 8.
  if (!isAlpha(Lexer.peek())) {
    // The error from the integer is dropped for one that points at the bracket, also when the
    // digits don't fit in 64 bits.
    if (parseSignedInteger(Address.offset.emplace()))
      return makeError(DiagnosticKind::BadMemory, Open, IndexMissing);
  } else {
    if (MaybeError Error = parseAddressRegister(Address.base))
      return Error;
    if (MaybeError Error = skip())
      return Error;
    // parseOffsetOfBase reads the location of the base without a check, so it may run only after
    // parseAddressRegister has succeeded.
    if (MaybeError Error = parseOffsetOfBase(Address))
      return Error;
  }

  if (MaybeError Error = skip())
    return Error;
  // Merged before the bracket is consumed, while the cursor still stands on it. Afterwards here()
  // would be one byte too far.
  mergeLocations(Location, Lexer.here());
  if (!Lexer.consumeIf(']'))
    return makeError(DiagnosticKind::MissingCloseBracket, getLastPart(Address, Open),
                     "Expecting ']' after this");
  return skip();
}

/// What follows the base register: nothing, an offset, or a second register and an offset.
MaybeError AsmParser::parseOffsetOfBase(AsmMemoryAddress &Address) {
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Address.base->location,
                     "Expecting ']' or offset after base register");
  // Behind a minus only an integer can stand: g[r0.x - 4] is read, g[r0.x - r1.x] fails in
  // parseSignedOffset.
  if (Lexer.isNext('-'))
    return parseSignedOffset(Address.offset);
  SourceLocation Plus = Lexer.here();
  // No sign is not an error here. The caller looks for ']' next and reports whatever else it
  // finds.
  if (!Lexer.consumeIf('+'))
    return std::nullopt;
  if (MaybeError Error = skip())
    return Error;

  const char *OffsetMissing = "Expecting offset register or immediate after '+'";
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Plus, OffsetMissing);
  // An integer directly behind the base ends the address. In g[r0.x + 8 + 4] the second plus is
  // left at the cursor, and the caller reports a missing bracket.
  if (isDigit(Lexer.peek())) {
    SourceLocation Digit = Lexer.here();
    if (parsePlainInteger(Address.offset.emplace()))
      return makeError(DiagnosticKind::BadMemory, Digit, "Expecting immediate offset");
    // The location reaches back to the plus, as it does for offsets read by parseSignedOffset.
    mergeLocations(Address.offset->location, Plus);
    return std::nullopt;
  }
  if (Lexer.isNext('(')) {
    if (MaybeError Error = parseShiftedOffsetRegister(Address))
      return Error;
  } else if (isAlpha(Lexer.peek())) {
    if (MaybeError Error = parseAddressRegister(Address.offsetRegister))
      return Error;
    mergeLocations(Address.offsetRegister->location, Plus);
  } else {
    return makeError(DiagnosticKind::BadMemory, Plus, OffsetMissing);
  }
  if (MaybeError Error = skip())
    return Error;
  // Behind the second register the offset can have either sign, or be absent: g[r0.x + r1.x - 4]
  // gives the offset -4.
  return parseSignedOffset(Address.offset);
}

/// (r1.x << 2)
MaybeError AsmParser::parseShiftedOffsetRegister(AsmMemoryAddress &Address) {
  // The caller has seen the '(' at the cursor, so it is consumed without a check.
  Lexer.consume();
  if (MaybeError Error = skip())
    return Error;
  if (MaybeError Error = parseAddressRegister(Address.offsetRegister))
    return Error;
  if (MaybeError Error = skip())
    return Error;
  SourceLocation Operator = Lexer.here();
  // Nothing is skipped between the two characters, so "< <" is not a shift. Operator keeps the
  // place of the first one for the error.
  if (!Lexer.consumeIf('<') || !Lexer.consumeIf('<'))
    return makeError(DiagnosticKind::BadMemory, Operator,
                     "Expecting offset register shift operator '<<'");
  if (MaybeError Error = skip())
    return Error;
  // Having a shift at all is what getLastPart tests later, so it is filled only for the form in
  // brackets.
  if (MaybeError Error = parsePlainInteger(Address.shift.emplace()))
    return Error;
  if (MaybeError Error = skip())
    return Error;
  SourceLocation Close = Lexer.here();
  if (!Lexer.consumeIf(')'))
    return makeError(DiagnosticKind::MissingCloseBracket, Close, "Expecting ')'");
  return std::nullopt;
}

/// Skips the white space behind the access too.
MaybeError AsmParser::parseConstantBufferAccess(AsmConstantBufferAccess &Access,
                                                SourceLocation &Location) {
  // The cursor is asked for at the moment of each call, so the error lands where reading stopped
  // and not at the start of the access.
  auto Expect = [&](const char *What) {
    return makeError(DiagnosticKind::BadOperand, Lexer.here(), "Expecting ", What,
                     " for constant buffer access (e.g. cb[0]+0)");
  };
  Location = Lexer.here();
  if (!Lexer.isNext('['))
    return Expect("'['");
  Lexer.consume();
  if (MaybeError Error = skip())
    return Error;
  if (parsePlainInteger(Access.index))
    return Expect("integer index");
  if (MaybeError Error = skip())
    return Error;
  if (!Lexer.isNext(']'))
    return Expect("']'");
  Lexer.consume();
  if (MaybeError Error = skip())
    return Error;
  // The offset is not optional and has no minus form: cb[0] alone and cb[0]-4 both end here.
  if (!Lexer.isNext('+'))
    return Expect("'+'");
  Lexer.consume();
  if (MaybeError Error = skip())
    return Error;
  if (parsePlainInteger(Access.offset))
    return Expect("integer offset");
  // Spans '[' up to the last digit; parseAddressOfType joins it with the location of the letters
  // in front.
  mergeLocations(Location, Access.offset.location);
  return skip();
}

// Reads '<', then a register with an optional signed offset or an offset alone, then '>' and an
// optional component. For c<a0 + 4>.x the index register is a0, the offset 4 and the component 0;
// for c<4> the index register stays empty. Unlike a memory address, it leaves the white space
// behind it to the caller.
MaybeError AsmParser::parseRelativeAddress(AsmRelativeAddress &Address, SourceLocation &Location,
                                           RegisterKind Kind) {
  Location = Lexer.here();
  SourceLocation Open = Location;
  if (!Lexer.consumeIf('<'))
    return makeError(DiagnosticKind::BadOperand, Open,
                     "Expecting relative addressing notation start ('<')");
  Address.kind = Kind;
  if (MaybeError Error = skip())
    return Error;

  const char *IndexMissing = "Expecting relative addressing index after this";
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Open, IndexMissing);
  // The same choice as in parseMemoryAddress, but there is no second register and no shift: what
  // follows the index register must start with a sign.
  if (isAlpha(Lexer.peek())) {
    if (MaybeError Error = parseAddressRegister(Address.indexRegister))
      return Error;
    if (MaybeError Error = skip())
      return Error;
    if (MaybeError Error = parseSignedOffset(Address.offset))
      return Error;
  } else if (parseSignedInteger(Address.offset.emplace())) {
    return makeError(DiagnosticKind::BadIndex, Open, IndexMissing);
  }

  if (MaybeError Error = skip())
    return Error;
  SourceLocation Close = Lexer.here();
  // As with ']', the end is merged before it is consumed, so that Close is still the bracket.
  mergeLocations(Location, Close);
  if (!Lexer.consumeIf('>'))
    return makeError(DiagnosticKind::MissingCloseBracket, Close, "Expecting '>'");
  // Nothing is skipped after '>', so the dot has to touch it.
  if (MaybeError Error = parseComponent(Address.component))
    return Error;
  if (Address.component)
    mergeLocations(Location, Address.component->location);
  return std::nullopt;
}

// Reads a register with at most one component, for the base, the offset register and the index of
// a relative address. A register of any kind is accepted, since which ones make sense here is not
// the parser's concern. If the word is no register, Register stays empty.
MaybeError AsmParser::parseAddressRegister(std::optional<AsmLocatedRegister> &Register) {
  SourceLocation Start = Lexer.here();
  std::optional<AsmWord> Word = Lexer.classifyWord();
  if (!Word)
    return makeError(DiagnosticKind::BadRegister, Start, "Expecting register name");
  if (Word->kind != AsmWordKind::Register)
    return makeError(DiagnosticKind::BadRegister, Word->location, "'", Word->text,
                     "' is not a valid register");
  Register.emplace();
  Register->kind = RegisterKind(Word->index);
  Register->number = Word->number;
  Register->location = Word->location;
  // Takes a single letter. In g[r0.xy] the y stays at the cursor, and parseMemoryAddress then
  // misses its ']'.
  if (MaybeError Error = parseComponent(Register->component))
    return Error;
  if (Register->component)
    mergeLocations(Register->location, Register->component->location);
  return std::nullopt;
}

/// Without a dot at the cursor there is no component.
MaybeError AsmParser::parseComponent(std::optional<AsmComponent> &Component) {
  if (!Lexer.consumeIf('.'))
    return std::nullopt;
  SourceLocation Letter = Lexer.here();
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Letter, "Expecting vector component");
  char C = Lexer.peek();
  Lexer.consume();
  // The position in the string is the number of the component, in either case of the letter: y and
  // Y give 1, w gives 3.
  size_t Index = StringRef("xyzw").find(toLower(C));
  // A line break is spelled out as \n to keep the message on one line.
  if (Index == StringRef::npos)
    return makeError(DiagnosticKind::UnknownComponent, Letter, "Expecting vector component, got '",
                     C == '\n' ? StringRef("\\n") : StringRef(&C, 1), "'");
  Component = AsmComponent{uint32_t(Index), Letter};
  return std::nullopt;
}

/// Without a sign at the cursor there is no offset.
MaybeError AsmParser::parseSignedOffset(std::optional<AsmLocatedInteger> &Offset) {
  if (!Lexer.isNext('+') && !Lexer.isNext('-'))
    return std::nullopt;
  SourceLocation Sign = Lexer.here();
  char C = Lexer.peek();
  Lexer.consume();
  if (MaybeError Error = skip())
    return Error;
  // The sign was consumed on its own so that white space can follow it: "+ 8" and "+8" are the
  // same offset.
  if (parsePlainInteger(Offset.emplace()))
    return makeError(DiagnosticKind::BadOffset, Sign, "Expecting integer value for offset after '",
                     C, "'");
  // The digits were converted without their sign, so it is applied here: "- 4" is read as 4 and
  // becomes -4.
  if (C == '-')
    Offset->value = -Offset->value;
  mergeLocations(Offset->location, Sign);
  return std::nullopt;
}

} // namespace zgpu::assembly
