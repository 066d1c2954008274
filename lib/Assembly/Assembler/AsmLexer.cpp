//===- AsmLexer.cpp - Tokens of the assembly language ---------------------===//
//
// The patterns are regular expressions made from the tables of the vocabulary. A row
// is an alternative with a group of its own, so the group that took part in a match
// tells the row.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/AsmLexer.h"
#include "llvm/ADT/StringExtras.h"
#include <boost/regex.hpp>

using namespace llvm;

namespace zgpu::assembly {

namespace {

/// Several patterns, of which the first one that fits wins, not the longest. A regular expression
/// is made for each character that a text can begin with, of the patterns that can begin with it:
/// with all 644 words in one expression, reading a text took ten times as long.
class Alternatives {
public:
  /// Every match must be followed by Ending.
  explicit Alternatives(const char *Ending) : Ending(Ending) {}

  /// Adds a pattern without groups of its own that begins with one of First, in lower case.
  void add(const std::string &Pattern, StringRef First);
  /// Adds a row of a table of the vocabulary.
  void addRow(StringRef Text);
  /// To be called once after the last pattern.
  void compile();

  /// The number of the pattern that matches at the start of Text, and how long the match is.
  std::optional<std::pair<unsigned, size_t>> match(StringRef Text) const;

private:
  struct Branch {
    std::string Source;
    boost::regex Regex;
    std::vector<unsigned> Numbers; ///< of the patterns in it, a group each
  };

  const char *Ending;
  unsigned NumPatterns = 0;
  std::array<Branch, 128> Branches; ///< by the first character
};

struct Patterns {
  Alternatives Prefix{"\\b"}, Word{"\\b"}, InstructionModifier{"\\b"}, Swizzle{"\\b"};
  Alternatives Literal{""}, OperandModifierOrLiteral{""}, PlainInteger{""}, SignedInteger{""};
  boost::regex Register;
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

static boost::regex compileRegex(const std::string &Pattern) {
  boost::regex Result;
  Result.imbue(std::locale::classic()); // the application's locale must not change the language
  Result.assign(Pattern, boost::regex::perl | boost::regex::icase);
  return Result;
}

void Alternatives::add(const std::string &Pattern, StringRef First) {
  for (char C : First) {
    Branch &Branch = Branches[C];
    Branch.Source += (Branch.Source.empty() ? "(" : "|(") + Pattern + ')';
    Branch.Numbers.push_back(NumPatterns);
  }
  ++NumPatterns;
}

/// In a row, <n> stands for digits and <mask> for the components that are written.
void Alternatives::addRow(StringRef Text) {
  if (Text == "<mask>")
    return add("[xo][yo](?:[zo][wo])?", "xo");
  if (Text.startswith("<n>"))
    return add("\\d+", Digits);
  const std::string First(1, toLower(Text.front()));
  std::string Pattern;
  while (!Text.empty()) {
    if (Text.consume_front("<n>")) {
      Pattern += "\\d+";
      continue;
    }
    if (StringRef(".()").contains(Text.front()))
      Pattern += '\\';
    Pattern += Text.front();
    Text = Text.drop_front();
  }
  add(Pattern, First);
}

void Alternatives::compile() {
  for (Branch &Branch : Branches)
    if (!Branch.Numbers.empty())
      Branch.Regex = compileRegex("^(?:" + Branch.Source + ')' + Ending);
}

std::optional<std::pair<unsigned, size_t>> Alternatives::match(StringRef Text) const {
  if (Text.empty() || !isASCII(Text.front()))
    return std::nullopt;
  const Branch &Branch = Branches[toLower(Text.front())];
  boost::cmatch Match;
  if (Branch.Numbers.empty() ||
      !boost::regex_search(Text.begin(), Text.end(), Match, Branch.Regex, boost::match_continuous))
    return std::nullopt;
  unsigned Group = 1;
  while (!Match[Group].matched)
    ++Group;
  return std::make_pair(Branch.Numbers[Group - 1], size_t(Match.length()));
}

static void addLiterals(Alternatives &Pattern) {
  for (const char *Constant :
       {"1/pi", "1/log2(e)", "1/log2(10)", "-inf", "log2(e)", "log2(10)", "e", "pi", "inf", "nan"})
    Pattern.addRow(Constant);
  Pattern.add("[+-]?[0-9]+\\.[0-9]+(?:E[+-][0-9]+)?\\b", SignsAndDigits);
  Pattern.add("[+-]?[0-9]+\\b", SignsAndDigits);
  Pattern.add("0x[0-9a-fA-F]+\\b", "0");
}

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
      return Word.add(Text.str(), "b");
    Word.addRow(Text);
  };
#define MNEMONIC_WORD(Name, Word, Opcode) AddWord(Word);
#define DIRECTIVE_WORD(Name, Word) AddWord(Word);
#define VALUE_WORD(Name, Word, Kind, Value) AddWord(Word);
#define ARGUMENT_WORD(Word) AddWord(Word);
#define DESCRIPTOR_WORD(Word) AddWord(Word);
#define CONSTANT_WORD(Word) AddWord(Word);
#include "Assembly/Vocabulary/Words.def"
  Word.add("[a-z_][a-z_0-9]*", "abcdefghijklmnopqrstuvwxyz_");

  std::string Registers;
#define REGISTER_KIND(Name, Text, File, Space, Precision) Registers += "|(" Text ")";
#include "Assembly/Vocabulary/RegisterKinds.def"
  Register = compileRegex("(?:" + Registers.substr(1) + ")([0-9]*)");

  Swizzle.add("[xyzwo]{1,4}", "xyzwo");
  PlainInteger.add("\\d+", Digits);
  SignedInteger.add("[+-]?\\d+", SignsAndDigits);
  addLiterals(Literal);
  addLiterals(OperandModifierOrLiteral);

  for (Alternatives *Pattern : {&Prefix, &Word, &InstructionModifier, &Swizzle, &Literal,
                                &OperandModifierOrLiteral, &PlainInteger, &SignedInteger})
    Pattern->compile();
}

/// Made for the first text that is assembled, then only read.
static const Patterns &getPatterns() {
  static const Patterns ThePatterns;
  return ThePatterns;
}

void AsmLexer::consume(size_t Count) {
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
  while (!atEnd()) {
    if (isSpace(peek())) {
      consume();
      continue;
    }
    StringRef Rest = Source.substr(Cursor);
    if (Rest.startswith("//")) {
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
  return std::nullopt;
}

std::optional<Token> AsmLexer::matchToken(TokenPattern Pattern) {
  auto Match = getPatterns().get(Pattern).match(Source.substr(Cursor));
  if (!Match)
    return std::nullopt;
  auto [Alternative, Length] = *Match;
  Token Result = {Source.substr(Cursor, Length), Alternative, {Cursor, Length, Line, Column}};
  consume(Length);
  return Result;
}

/// Where each group of Words.def begins in the pattern.
static constexpr struct {
  unsigned FirstRow;
  AsmWordKind Kind;
} WordGroups[] = {{644, AsmWordKind::Identifier}, {638, AsmWordKind::NamedConstant},
                  {634, AsmWordKind::Descriptor}, {632, AsmWordKind::KeywordArgument},
                  {444, AsmWordKind::Keyword},    {0, AsmWordKind::Mnemonic}};

std::optional<AsmWord> AsmLexer::classifyWord() {
  std::optional<Token> Found = matchToken(TokenPattern::Word);
  if (!Found)
    return std::nullopt;
  AsmWord Word;
  Word.text = Found->text;
  Word.location = Found->location;
  if (Word.text == "h") {
    Word.kind = AsmWordKind::HalfImmediate;
    return Word;
  }
  for (auto &Group : WordGroups) {
    if (Found->alternative < Group.FirstRow)
      continue;
    Word.kind = Group.Kind;
    Word.index = Found->alternative - Group.FirstRow;
    break;
  }

  // L5 is a label, l5 a register.
  boost::cmatch Match;
  const boost::regex &Register = getPatterns().Register;
  if (Word.kind != AsmWordKind::Identifier || Word.text.startswith("L") ||
      !boost::regex_match(Word.text.begin(), Word.text.end(), Match, Register))
    return Word;
  const unsigned DigitsGroup = NumRegisterKinds + 1;
  while (!Match[Word.index + 1].matched)
    ++Word.index;
  Word.kind = AsmWordKind::RegisterType;
  if (Match.length(DigitsGroup) != 0) {
    Word.kind = AsmWordKind::Register;
    if (Word.text.take_back(Match.length(DigitsGroup)).getAsInteger(10, Word.number))
      Word.number = INT32_MAX;
  }
  return Word;
}

} // namespace zgpu::assembly
