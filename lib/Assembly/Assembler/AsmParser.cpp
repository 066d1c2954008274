//===- AsmParser.cpp - Statements, prefixes, modifiers and operand lists --===//
//
// The upper half of the grammar in AsmParser.h. The bodies of operands are read in
// AsmParserWords.cpp, AsmParserAddresses.cpp and AsmParserLiterals.cpp.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/AsmParser.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// Statements are handed over one by one while the text is read. When an error comes back, Take has
// already received those before it.
MaybeError parseAsmSource(StringRef Source, StatementConsumer Take) {
  return AsmParser(Source).parseStatements(Take);
}

// Appends to the list without clearing it. Moving a statement out is allowed, because
// parseStatements starts each one afresh.
MaybeError parseAsmSource(StringRef Source, std::vector<AsmStatement> &Statements) {
  return parseAsmSource(
      Source, [&](AsmStatement &Statement) { Statements.push_back(std::move(Statement)); });
}

// As elsewhere in the parser, an empty result means success and a filled one ends the parse.
MaybeError AsmParser::skip() {
  if (std::optional<SourceLocation> Open = Lexer.skipWhitespaceAndComments())
    return makeError(DiagnosticKind::UnclosedBlockComment, *Open,
                     "Block comment is missing closing */");
  return std::nullopt;
}

MaybeError AsmParser::expectChar(char C) {
  // Taken before the byte is consumed, since a wrong byte is consumed too and the error has to
  // point at it.
  SourceLocation Here = Lexer.here();
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::UnexpectedCharacter, Here, "Expecting '", C, "', got 'EOF'");
  char Got = Lexer.peek();
  Lexer.consume();
  if (Got != C)
    return makeError(DiagnosticKind::UnexpectedCharacter, Here, "Expecting '", C, "', got '", Got,
                     "'");
  return std::nullopt;
}

/// An instruction without anything in it, in the storage of the statement before.
static AsmInstruction &beginInstruction(AsmStatement &Statement) {
  // If the last statement was an instruction, its lists are emptied but can keep their memory.
  // Mnemonic and location keep their old values until the caller sets them, which has to happen
  // for each instruction. After a label a new instruction is made.
  auto *Instruction = std::get_if<AsmInstruction>(&Statement);
  if (!Instruction)
    return Statement.emplace<AsmInstruction>();
  Instruction->prefixes.clear();
  Instruction->modifiers.clear();
  Instruction->operands.clear();
  return *Instruction;
}

// One Statement serves the whole text. Take may move its contents out, but whoever wants to keep
// them has to do so during the call, as the next round overwrites them.
MaybeError AsmParser::parseStatements(StatementConsumer Take) {
  if (MaybeError Error = skip())
    return Error;
  AsmStatement Statement;
  while (!Lexer.atEnd()) {
    // At the start of a statement an opening bracket can only begin a prefix, and a label can't
    // have one. So this one byte is enough to choose the path.
    if (MaybeError Error = Lexer.isNext('(') ? parsePrefixedInstruction(beginInstruction(Statement))
                                             : parseLabelOrInstruction(Statement))
      return Error;
    Take(Statement);
    if (MaybeError Error = skip())
      return Error;
  }
  return std::nullopt;
}

/// What a statement without prefixes is shows in its first word. Words with a meaning of their own
/// in operands can't be labels.
MaybeError AsmParser::parseLabelOrInstruction(AsmStatement &Statement) {
  SourceLocation Start = Lexer.here();
  std::optional<AsmWord> Word = Lexer.classifyWord();
  if (!Word)
    return makeError(DiagnosticKind::UnexpectedCharacter, Start, "Expecting mnemonic or label");
  // White space may stand between a label and its colon, so it has to go before the test for the
  // colon.
  if (MaybeError Error = skip())
    return Error;

  // Mnemonics are settled before the colon is looked at, so a mnemonic is never taken as a label.
  if (Word->kind == AsmWordKind::Mnemonic) {
    AsmInstruction &Instruction = beginInstruction(Statement);
    Instruction.mnemonic = Word->index;
    Instruction.location = Word->location;
    return parseInstructionBody(Instruction);
  }

  // Without a colon the word must have been meant as an instruction, so the error speaks of a
  // mnemonic.
  if (!Lexer.isNext(':'))
    return makeError(DiagnosticKind::BadMnemonic, Word->location, "'", Word->text,
                     "' is not a valid mnemonic");
  // L5 is an identifier and passes; l5 is a register and is refused.
  if (Word->kind != AsmWordKind::Identifier && Word->kind != AsmWordKind::Keyword)
    return makeError(DiagnosticKind::ReservedLabel, Word->location, "'", Word->text,
                     "' is reserved and cannot be used as a label");
  Lexer.consume();
  // Replaces an instruction held in Statement, along with its lists.
  Statement = AsmLabel{Word->text, Word->location};
  return std::nullopt;
}

// Runs only when an opening bracket is next, so parsePrefixes either fails or leaves at least one
// prefix. parseMnemonic relies on that.
MaybeError AsmParser::parsePrefixedInstruction(AsmInstruction &Instruction) {
  if (MaybeError Error = parsePrefixes(Instruction))
    return Error;
  if (MaybeError Error = parseMnemonic(Instruction))
    return Error;
  return parseInstructionBody(Instruction);
}

/// White space may stand between prefixes, not within their brackets.
MaybeError AsmParser::parsePrefixes(AsmInstruction &Instruction) {
  while (Lexer.isNext('(')) {
    SourceLocation Location = Lexer.here();
    Lexer.consume();
    // The byte behind the bracket, so that an unknown prefix is reported there and not at the
    // bracket.
    SourceLocation Inside = Lexer.here();
    std::optional<Token> Word = Lexer.matchToken(TokenPattern::Prefix);
    if (!Word)
      return makeError(DiagnosticKind::BadPrefix, Inside, "Expecting an instruction prefix");
    SourceLocation Close = Lexer.here();
    if (!Lexer.consumeIf(')'))
      return makeError(DiagnosticKind::BadPrefix, Close,
                       "Instruction prefix must be immediately terminated by ')'");
    // Location now reaches from the opening to the closing bracket.
    mergeLocations(Location, Close);
    // The cast holds only while the enum Prefix has the order of Prefixes.def.
    Instruction.prefixes.push_back({Prefix(Word->alternative), Location});
    if (MaybeError Error = skip())
      return Error;
  }
  return std::nullopt;
}

MaybeError AsmParser::parseMnemonic(AsmInstruction &Instruction) {
  std::optional<AsmWord> Word = Lexer.classifyWord();
  // The list of prefixes must not be empty here. The error points at the last prefix, since the
  // text may end behind it.
  if (!Word)
    return makeError(DiagnosticKind::UnexpectedCharacter, Instruction.prefixes.back().location,
                     "Expecting mnemonic after last instruction prefix");
  if (Word->kind != AsmWordKind::Mnemonic)
    return makeError(DiagnosticKind::BadMnemonic, Word->location, "'", Word->text,
                     "' is not a mnemonic");
  Instruction.mnemonic = Word->index;
  Instruction.location = Word->location;
  return std::nullopt;
}

// Reads what follows the mnemonic in a fixed order: modifiers, operands, semicolon.
// parseOperandList has already skipped the white space behind the last operand, so the semicolon
// can be tested directly.
MaybeError AsmParser::parseInstructionBody(AsmInstruction &Instruction) {
  if (MaybeError Error = parseInstructionModifiers(Instruction))
    return Error;
  if (MaybeError Error = skip())
    return Error;
  if (MaybeError Error = parseOperandList(Instruction.operands))
    return Error;
  // If the next text stands on a later line, the error points to the end of the text before it,
  // where the semicolon belongs.
  if (!Lexer.consumeIf(';'))
    return makeError(DiagnosticKind::MissingSemicolon, Lexer.whereTextIsMissing(),
                     "Expecting semicolon (;) after instruction");
  return std::nullopt;
}

/// The numbers in a modifier such as offset8 or m16n32.
static bool readModifierNumbers(StringRef Text, AsmInstructionModifier &Modifier) {
  // For m16n32, dropping the m leaves 16n32. The first number is 16, and behind it n is dropped to
  // give 32. For offset8 the second is empty and Modifier.second stays as it was.
  Text = Text.drop_until(isDigit);
  StringRef First = Text.take_while(isDigit);
  StringRef Second = Text.drop_while(isDigit).drop_until(isDigit);
  // getAsInteger returns true on failure, hence the negations. The result is false when a number
  // doesn't fit, and also when the text has no digit at all.
  return !First.getAsInteger(10, Modifier.value) &&
         (Second.empty() || !Second.getAsInteger(10, Modifier.second));
}

MaybeError AsmParser::parseInstructionModifiers(AsmInstruction &Instruction) {
  // No white space is skipped in this loop, so a further modifier must follow the one before
  // directly.
  while (Lexer.consumeIf('.')) {
    SourceLocation Start = Lexer.here();
    std::optional<Token> Word = Lexer.matchToken(TokenPattern::InstructionModifier);
    if (!Word)
      return makeError(DiagnosticKind::UnknownModifier, Start,
                       "Expecting instruction modifier here");
    AsmInstructionModifier Modifier = {Suffix(Word->alternative), Word->location};
    // Suffixes from MATRIX_SHAPE on must carry a number in their text. One without a number has to
    // stand before it in the enum, or it would be reported as too large.
    if (Modifier.kind >= Suffix::MATRIX_SHAPE && !readModifierNumbers(Word->text, Modifier))
      return makeError(DiagnosticKind::UnknownModifier, Word->location, "The number in '",
                       Word->text, "' is too large");
    Instruction.modifiers.push_back(Modifier);
  }
  return std::nullopt;
}

MaybeError AsmParser::parseOperandList(std::vector<AsmOperand> &Operands) {
  // An instruction may have no operands. At the end of the text this is no error yet; the caller
  // then reports the missing semicolon.
  if (Lexer.atEnd() || Lexer.isNext(';'))
    return std::nullopt;
  while (true) {
    // The operand is filled in place in the list, so after an error an unfinished one can remain
    // at its end.
    if (MaybeError Error = parseOperand(Operands.emplace_back(), /*InKeywordArgument=*/false))
      return Error;
    if (MaybeError Error = skip())
      return Error;
    // No comma simply ends the list. After a comma an operand has to follow, so a semicolon there
    // ends in an error from parseOperandBody.
    if (!Lexer.consumeIf(','))
      return std::nullopt;
    if (MaybeError Error = skip())
      return Error;
  }
}

MaybeError AsmParser::parseOperand(AsmOperand &Operand, bool InKeywordArgument) {
  if (Lexer.atEnd())
    return makeError(DiagnosticKind::EndOfStream, Lexer.here(), "Expecting operand or modifier");
  // An opening bracket begins either a modifier or an immediate, and only the token inside tells
  // which. Modifiers are collected and the loop goes on; an immediate is the operand itself and
  // returns from within the loop.
  while (Lexer.isNext('(') || Lexer.isNext('!')) {
    SourceLocation Start = Lexer.here();
    if (Lexer.consumeIf('!')) {
      Operand.modifiers.push_back({OperandFlag::INVERTED, Start});
    } else {
      Lexer.consume();
      bool IsImmediate = false;
      if (MaybeError Error = parseOperandModifierOrImmediate(Operand, IsImmediate))
        return Error;
      SourceLocation Close = Lexer.here();
      if (IsImmediate) {
        // The location of a bracketed immediate covers both brackets, unlike that of a modifier,
        // which is the word alone.
        mergeLocations(Start, Close);
        Operand.location = Start;
        if (!Lexer.consumeIf(')'))
          return makeError(DiagnosticKind::BadImmediate, Close,
                           "Immediate must be terminated by ')'");
        return std::nullopt;
      }
      if (!Lexer.consumeIf(')'))
        return makeError(DiagnosticKind::BadOperandModifier, Close,
                         "Operand modifier must be terminated by ')'");
      // Start grows to the whole modifier, for the error below that points at the last one.
      mergeLocations(Start, Close);
    }
    if (MaybeError Error = skip())
      return Error;
    // parseOperandBody looks at the next byte without a test, so the end of the text has to be
    // caught here.
    if (Lexer.atEnd())
      return makeError(DiagnosticKind::EndOfStream, Start,
                       "Expecting operand or modifier after last modifier");
  }
  // Only the first byte for now; parseOperandBody widens it once it knows where the operand ends.
  Operand.location = Lexer.here();
  return parseOperandBody(Operand, InKeywordArgument);
}

/// What a write mask such as xyoo writes: bit 0 is x.
static uint8_t getWriteMask(StringRef Letters) {
  // The bit follows from the place, not from the letter, which works because the lexer accepts
  // each letter only in its own place. For xyoo bits 0 and 1 are set, giving 3; for xooo the mask
  // is 1.
  uint8_t Mask = 0;
  for (size_t I = 0; I < Letters.size(); ++I)
    if (toLower(Letters[I]) != 'o')
      Mask |= 1 << I;
  return Mask;
}

MaybeError AsmParser::parseOperandModifierOrImmediate(AsmOperand &Operand, bool &IsImmediate) {
  SourceLocation Start = Lexer.here();
  std::optional<Token> Word = Lexer.matchToken(TokenPattern::OperandModifierOrLiteral);
  if (!Word)
    return makeError(DiagnosticKind::BadOperand, Start,
                     "Expecting immediate value or operand modifier");
  // The pattern has the operand flags first and the literals behind them. Taking NumOperandFlags
  // away gives the number of the LiteralKind: a fraction such as 1.5 comes out as 10.
  IsImmediate = Word->alternative >= NumOperandFlags;
  if (IsImmediate)
    return convertLiteral(*Word, Word->alternative - NumOperandFlags,
                          Operand.payload.emplace<AsmImmediate>());
  AsmOperandModifier Modifier = {OperandFlag(Word->alternative), Word->location};
  // Only a write mask needs its text again; for the other flags the row says it all.
  if (Modifier.kind == OperandFlag::WRITE_MASK)
    Modifier.mask = getWriteMask(Word->text);
  Operand.modifiers.push_back(Modifier);
  return std::nullopt;
}

/// The first byte says what kind of operand it is.
MaybeError AsmParser::parseOperandBody(AsmOperand &Operand, bool InKeywordArgument) {
  // There must be a byte at the cursor, which parseOperand has checked.
  char First = Lexer.peek();
  SourceLocation Location;
  MaybeError Error;
  if (isAlpha(First) || First == '_')
    return parseWordOperand(Operand, InKeywordArgument);
  if (First == '{')
    return parseIcbLiteral(Operand.payload.emplace<AsmIcbLiteral>());

  // Constants that begin with a digit or a sign, such as 1/pi and -inf, come this way too, while
  // pi begins with a letter and is read as a word.
  if (isDigit(First) || First == '+' || First == '-') {
    Error = parseLiteral(Operand.payload.emplace<AsmImmediate>(), Location);
  } else if (First == '"') {
    Error = parseStringLiteral(Operand.payload.emplace<AsmString>(), Location);
  } else if (First == '#') {
    // parseSignedInteger expects the number itself at the cursor. The location of the operand
    // already begins at the # and is joined with that of the number below.
    Lexer.consume();
    AsmLocatedInteger Offset;
    Error = parseSignedInteger(Offset);
    Operand.payload = AsmTargetOffset{Offset.value};
    Location = Offset.location;
  } else if (First == '[') {
    Error = parseMemoryAddress(Operand.payload.emplace<AsmMemoryAddress>(), Location, std::nullopt);
  } else {
    return makeError(DiagnosticKind::UnexpectedCharacter, Lexer.here(),
                     "Unexpected operand character '", First,
                     "', expecting operand or operand modifier");
  }
  // Location is merged only after success, because a failed read may have left it unset.
  if (!Error)
    mergeLocations(Operand.location, Location);
  return Error;
}

} // namespace zgpu::assembly
