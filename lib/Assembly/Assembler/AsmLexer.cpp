//===- AsmLexer.cpp - Tokens of the assembly language ---------------------===//
//
// The patterns are made from the tables of the vocabulary: a row of a table is an
// alternative of its pattern, and the first alternative that fits wins, not the
// longest. Letters fit in both cases.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/AsmLexer.h"
#include "Foundation/MadeOnce.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// A length of 0 would not be a failure, so failure needs a value of its own.
static constexpr size_t NoMatch = StringRef::npos;

//===----------------------------------------------------------------------===//
// Alternatives. Each function returns how much of the start of Text fits.
//===----------------------------------------------------------------------===//

/// What stands in a row for one or more digits, and for any character.
static constexpr char AnyNumber = '#';
// Neither of the two placeholders can be written in a row to mean itself.
static constexpr char AnyCharacter = '?';

// The text is lowered and the row is not, so a row must already be in lower case. The row offset#
// fits the start of OFFSET16.x with 8 characters: six letters and two digits.
static size_t matchRow(StringRef Text, StringRef Row) {
  size_t Length = 0;
  for (char Expected : Row) {
    if (Length == Text.size())
      return NoMatch;
    if (Expected == AnyNumber) {
      // Takes all digits at once and never gives one back, so a row with a digit right after #
      // could not fit.
      const size_t NumDigits = Text.drop_front(Length).take_while(isDigit).size();
      if (NumDigits == 0)
        return NoMatch;
      Length += NumDigits;
      continue;
    }
    if (Expected != AnyCharacter && toLower(Text[Length]) != Expected)
      return NoMatch;
    ++Length;
  }
  return Length;
}

static bool isWordCharacter(char C) { return isAlnum(C) || C == '_'; }

/// Is there a border of a word behind the first Length characters?
static bool endsAtWordBorder(StringRef Text, size_t Length) {
  const bool GoesOn = Length < Text.size() && isWordCharacter(Text[Length]);
  // A border lies where a word character meets another character, in either order. In add.u32
  // there is one after 3 characters. Between a closing bracket and a comma there is none, which
  // match makes up for. Length must be at least 1.
  return isWordCharacter(Text[Length - 1]) != GoesOn;
}

/// The components that are written, such as xy or xooo.
static size_t matchWriteMask(StringRef Text, StringRef) {
  size_t Length = 0;
  // Each place accepts its own letter or o: xooo fits, yx doesn't.
  while (Length < 4 && Length < Text.size() &&
         (toLower(Text[Length]) == 'o' || toLower(Text[Length]) == "xyzw"[Length]))
    ++Length;
  // Only 2 or 4 letters count. For xyz the match is xy, and the z is left for the next step of the
  // parser.
  return Length < 2 ? NoMatch : Length & ~size_t(1);
}

static size_t matchIdentifier(StringRef Text, StringRef) {
  return Text.take_while(isWordCharacter).size();
}

static size_t matchSignedInteger(StringRef Text, StringRef) {
  // The sign counts as 0 or 1 characters. A sign without digits is no match.
  const size_t Sign = Text.startswith("+") || Text.startswith("-");
  const size_t NumDigits = Text.drop_front(Sign).take_while(isDigit).size();
  return NumDigits == 0 ? NoMatch : Sign + NumDigits;
}

static size_t matchWholeInteger(StringRef Text, StringRef) {
  const size_t Length = matchSignedInteger(Text, {});
  // The border keeps 0x1F from being read as the integer 0, so that the hexadecimal alternative
  // gets its turn.
  return Length != NoMatch && endsAtWordBorder(Text, Length) ? Length : NoMatch;
}

/// 1.5 or -2.0E+3
static size_t matchFraction(StringRef Text, StringRef) {
  size_t Length = matchSignedInteger(Text, {});
  if (Length == NoMatch || !Text.drop_front(Length).startswith("."))
    return NoMatch;
  // The increment steps over the dot before the digits are counted. For -2.0E+3 the length goes
  // from 2 to 3, then 4 with the digit and 7 with the exponent.
  const size_t NumDigits = Text.drop_front(++Length).take_while(isDigit).size();
  if (NumDigits == 0)
    return NoMatch;
  Length += NumDigits;
  StringRef Rest = Text.drop_front(Length);
  // An exponent needs both a sign and digits. In 1.5e3 it is not taken, so the e stands right
  // behind the digits and the border test below refuses the whole fraction.
  if (Rest.startswith_insensitive("E+") || Rest.startswith_insensitive("E-"))
    if (const size_t Exponent = Rest.drop_front(2).take_while(isDigit).size())
      Length += 2 + Exponent;
  return endsAtWordBorder(Text, Length) ? Length : NoMatch;
}

static size_t matchHexadecimal(StringRef Text, StringRef) {
  if (!Text.startswith_insensitive("0x"))
    return NoMatch;
  const size_t NumDigits =
      Text.drop_front(2).take_while([](char C) { return isHexDigit(C); }).size();
  return NumDigits != 0 && endsAtWordBorder(Text, 2 + NumDigits) ? 2 + NumDigits : NoMatch;
}

//===----------------------------------------------------------------------===//
// Patterns
//===----------------------------------------------------------------------===//

namespace {

// With WordBorder a match without a closing bracket must end at the border of a word; with
// Anything the pattern doesn't look at what follows, though some matchers do so themselves.
enum class Ending { WordBorder, Anything };

// Alternatives are sorted by their first character, so that match tries only those that can fit.
// Within a list they keep the order in which they were added, and that order decides which one
// wins.
class Alternatives {
public:
  explicit Alternatives(Ending End) : End(End) {}

  using Matcher = size_t(StringRef Text, StringRef Row);
  /// Adds an alternative that begins with one of First, in lower case.
  void add(Matcher *Match, StringRef First, std::string Row = {});
  /// Adds a row of a table of the vocabulary.
  void addRow(StringRef Text);

  /// The number of the alternative that fits at the start of Text, and how long the match is.
  std::optional<std::pair<unsigned, size_t>> match(StringRef Text) const;

private:
  // Number counts calls of add, so an alternative that stands in several lists has the same number
  // in each.
  struct Alternative {
    Matcher *Match;
    std::string Row;
    unsigned Number;
  };

  Ending End;
  unsigned NumAlternatives = 0;
  // One list for each ASCII character. Letters use the lists of their lower case.
  std::array<std::vector<Alternative>, 128> ByFirstCharacter;
};

struct Patterns {
  Alternatives Prefix{Ending::WordBorder}, Word{Ending::WordBorder},
      InstructionModifier{Ending::WordBorder}, Swizzle{Ending::WordBorder};
  Alternatives Literal{Ending::Anything}, OperandModifierOrLiteral{Ending::Anything},
      PlainInteger{Ending::Anything}, SignedInteger{Ending::Anything};
  Patterns();

  const Alternatives &get(TokenPattern Pattern) const {
    switch (Pattern) {
    case TokenPattern::Prefix:
      return Prefix;
    case TokenPattern::Word:
      return Word;
    case TokenPattern::InstructionModifier:
      return InstructionModifier;
    case TokenPattern::Swizzle:
      return Swizzle;
    case TokenPattern::Literal:
      return Literal;
    case TokenPattern::OperandModifierOrLiteral:
      return OperandModifierOrLiteral;
    case TokenPattern::PlainInteger:
      return PlainInteger;
    case TokenPattern::SignedInteger:
      return SignedInteger;
    }
    llvm_unreachable("Unknown pattern");
  }
};

constexpr char Digits[] = "0123456789";
constexpr char SignsAndDigits[] = "+-0123456789";

} // namespace

// First must hold ASCII characters, as they index the array directly. The count goes up once for
// each call, not for each character, which keeps the numbers equal to the rows of a table.
void Alternatives::add(Matcher *Match, StringRef First, std::string Row) {
  for (char C : First)
    ByFirstCharacter[C].push_back({Match, Row, NumAlternatives});
  ++NumAlternatives;
}

/// In a table, <n> stands for digits and <mask> for the components that are written.
void Alternatives::addRow(StringRef Text) {
  // The first place of a mask can only be x or o, so these two lists are enough.
  if (Text == "<mask>")
    return add(matchWriteMask, "xo");
  std::string Row;
  while (!Text.empty()) {
    // The row offset<n> becomes offset#, which then fits offset8 as well as offset16.
    if (Text.consume_front("<n>")) {
      Row += AnyNumber;
      continue;
    }
    Row += toLower(Text.front());
    Text = Text.drop_front();
  }
  // A row that begins with a number has to be found under each digit. First is taken before Row is
  // moved away in the next line.
  const std::string First = Row.front() == AnyNumber ? Digits : Row.substr(0, 1);
  add(matchRow, First, std::move(Row));
}

// Returns the first fitting alternative, unless an opening bracket follows it. Then the search
// goes on for one that ends in a closing bracket. For log2(e), a row log2 is kept with length 4
// and a later row log2(e) replaces it with length 7. If none comes, the first one stands.
std::optional<std::pair<unsigned, size_t>> Alternatives::match(StringRef Text) const {
  std::optional<std::pair<unsigned, size_t>> First;
  // The test for ASCII keeps the index within the 128 lists.
  if (Text.empty() || !isASCII(Text.front()))
    return First;
  for (const Alternative &Candidate : ByFirstCharacter[toLower(Text.front())]) {
    const size_t Length = Candidate.Match(Text, Candidate.Row);
    if (Length == NoMatch)
      continue;
    const bool HasBrackets = Length && Text[Length - 1] == ')';
    // Matches with a closing bracket skip the border test, since a comma behind the bracket would
    // fail it. Others are refused once there is a first match.
    if (!HasBrackets && (First || (End == Ending::WordBorder && !endsAtWordBorder(Text, Length))))
      continue;
    First = std::make_pair(Candidate.Number, Length);
    // log2 can be the beginning of log2(e).
    if (HasBrackets || !Text.drop_front(Length).startswith("("))
      return First;
  }
  return First;
}

static void addLiterals(Alternatives &Pattern) {
  // The order gives the numbers of LiteralKind: these ten are 0 to 9, then come fraction, integer
  // and hexadecimal. The order also decides matches: 1/pi must be tried before the integer 1, and
  // a fraction before an integer, or 1.5 would end after the 1.
  for (const char *Constant :
       {"1/pi", "1/log2(e)", "1/log2(10)", "-inf", "log2(e)", "log2(10)", "e", "pi", "inf", "nan"})
    Pattern.addRow(Constant);
  Pattern.add(matchFraction, SignsAndDigits);
  Pattern.add(matchWholeInteger, SignsAndDigits);
  Pattern.add(matchHexadecimal, "0");
}

// The tables are added in their own order, and the parser casts the resulting numbers straight to
// the enums. An extra alternative between two rows would shift the meaning of those behind it.
Patterns::Patterns() {
#define PREFIX(Name, Text, Nops, Repeats) Prefix.addRow(Text);
#include "Assembly/Vocabulary/Prefixes.def"
#define SUFFIX(Name, Text, Kind, Value, Second, WmmaDatatype) InstructionModifier.addRow(Text);
#include "Assembly/Vocabulary/Suffixes.def"
#define OPERAND_FLAG(Name, Text, Kind, Value) OperandModifierOrLiteral.addRow(Text);
#include "Assembly/Vocabulary/OperandFlags.def"

  auto AddWord = [this](StringRef Text) {
    // Old texts separate the parts of these two by other characters than the dot.
    if (Text == "bar.set" || Text == "bar.sync")
      return Word.add(matchRow, "b", "bar" + std::string(1, AnyCharacter) + Text.substr(4).str());
    Word.addRow(Text);
  };
#define MNEMONIC_WORD(Name, Word, Opcode) AddWord(Word);
#define DIRECTIVE_WORD(Name, Word) AddWord(Word);
#define VALUE_WORD(Name, Word, Kind, Value) AddWord(Word);
#define ARGUMENT_WORD(Word) AddWord(Word);
#define DESCRIPTOR_WORD(Word) AddWord(Word);
#define CONSTANT_WORD(Word) AddWord(Word);
#include "Assembly/Vocabulary/Words.def"
  // Must stay last: it fits whatever begins with a letter or an underscore, and a row added behind
  // it would lose to it. A name that only begins like a row fails the border test there and can
  // end up here.
  Word.add(matchIdentifier, "abcdefghijklmnopqrstuvwxyz_");

  // Letters may repeat and stand in any order. Of five letters only four are taken; then a word
  // character follows, the border test fails and there is no match.
  Swizzle.add(
      [](StringRef Text, StringRef) {
        return Text.take_while([](char C) { return StringRef("xyzwo").contains(toLower(C)); })
            .take_front(4)
            .size();
      },
      "xyzwo");
  PlainInteger.addRow("<n>");
  SignedInteger.add(matchSignedInteger, SignsAndDigits);
  addLiterals(Literal);
  addLiterals(OperandModifierOrLiteral);
}

/// Made for the first text that is assembled, then only read.
static const Patterns &getPatterns() {
  return madeOnce([] { return Patterns(); });
}

void AsmLexer::consume(size_t Count) {
  // Line and column are kept up byte by byte, so a character of several bytes counts as several
  // columns. Count must not reach past the end: the loop would stop there, but Cursor would go
  // beyond and atEnd would no longer hold.
  for (char C : Source.substr(Cursor, Count)) {
    ++Column;
    if (C == '\n') {
      ++Line;
      Column = 1;
    }
  }
  Cursor += Count;
}

bool AsmLexer::consumeIf(char C) {
  if (!isNext(C))
    return false;
  consume();
  return true;
}

std::optional<SourceLocation> AsmLexer::skipWhitespaceAndComments() {
  const SourceLocation Begin = here();
  while (!atEnd()) {
    if (isSpace(peek())) {
      consume();
      continue;
    }
    StringRef Rest = Source.substr(Cursor);
    if (Rest.startswith("//")) {
      // Stops before the line break, which the next round takes as white space. On a last line
      // without one, find gives npos and the minimum is the rest of the text.
      consume(std::min(Rest.find('\n'), Rest.size()));
      continue;
    }
    if (!Rest.startswith("/*"))
      break;

    std::vector<SourceLocation> OpenComments; // they nest
    do {
      Rest = Source.substr(Cursor);
      if (Rest.startswith("/*")) {
        OpenComments.push_back({Cursor, 2, Line, Column});
        consume(2);
      } else if (Rest.startswith("*/")) {
        OpenComments.pop_back();
        consume(2);
      } else {
        consume();
      }
    } while (!OpenComments.empty() && !atEnd());
    if (!OpenComments.empty())
      return OpenComments.back();
  }
  // If nothing was skipped, the old values stay. A second call at the same place therefore doesn't
  // lose where the white space began, which whereTextIsMissing needs.
  if (Cursor != Begin.offset) {
    EndOfText = Begin;
    BehindText = Cursor;
  }
  return std::nullopt;
}

std::optional<Token> AsmLexer::matchToken(TokenPattern Pattern) {
  auto Match = getPatterns().get(Pattern).match(Source.substr(Cursor));
  if (!Match)
    return std::nullopt;
  auto [Alternative, Length] = *Match;
  // Built before consume, because the location is that of the start of the token. The text is a
  // view into the source, not a copy.
  Token Result = {Source.substr(Cursor, Length), Alternative, {Cursor, Length, Line, Column}};
  consume(Length);
  return Result;
}

/// Where each group of Words.def begins in the pattern.
static constexpr struct {
  // The rows must fall from group to group, since the first group that isn't above the alternative
  // is taken. Alternative 636 is below 644 and 638, so it is a Descriptor with index 2. When
  // Words.def grows, these numbers have to move with it.
  unsigned FirstRow;
  AsmWordKind Kind;
} WordGroups[] = {{644, AsmWordKind::Identifier}, {638, AsmWordKind::NamedConstant},
                  {634, AsmWordKind::Descriptor}, {632, AsmWordKind::KeywordArgument},
                  {444, AsmWordKind::Keyword},    {0, AsmWordKind::Mnemonic}};

/// Letters that name a kind of register, with a number or without one, are no identifier.
static void classifyRegister(AsmWord &Word) {
  static constexpr StringLiteral Kinds[] = {
#define REGISTER_KIND(Name, Text, File, Space, Precision) Text,
#include "Assembly/Vocabulary/RegisterKinds.def"
  };
  // Splits at the first digit: l5 gives l and 5. With l5a the rest is 5a, which isn't all digits,
  // so the word stays an identifier.
  const StringRef Letters = Word.text.take_until(isDigit);
  const StringRef Number = Word.text.drop_front(Letters.size());
  const auto *Kind =
      find_if(Kinds, [&](StringRef Text) { return Letters.equals_insensitive(Text); });
  if (Kind == std::end(Kinds) || !all_of(Number, isDigit))
    return;
  // The position in the table is the kind of register, so the order of RegisterKinds.def matters.
  Word.index = Kind - Kinds;
  Word.kind = Number.empty() ? AsmWordKind::RegisterType : AsmWordKind::Register;
  // getAsInteger returns true when it fails, which here means that the number is too large.
  if (!Number.empty() && Number.getAsInteger(10, Word.number))
    Word.number = INT32_MAX;
}

std::optional<AsmWord> AsmLexer::classifyWord() {
  std::optional<Token> Found = matchToken(TokenPattern::Word);
  if (!Found)
    return std::nullopt;
  AsmWord Word;
  Word.text = Found->text;
  Word.location = Found->location;
  // Decided by the spelling before the groups are asked, and only for the small letter.
  if (Word.text == "h") {
    Word.kind = AsmWordKind::HalfImmediate;
    return Word;
  }
  for (auto &Group : WordGroups) {
    // The last group begins at 0, so some group takes each alternative.
    if (Found->alternative < Group.FirstRow)
      continue;
    Word.kind = Group.Kind;
    Word.index = Found->alternative - Group.FirstRow;
    break;
  }

  // L5 is a label, l5 a register.
  if (Word.kind == AsmWordKind::Identifier && !Word.text.startswith("L"))
    classifyRegister(Word);
  return Word;
}

} // namespace zgpu::assembly
