//===- GlslScanner.cpp - Preprocessed text to tokens of the grammars ------===//

#include "Frontend/GLSL/Parser/GlslScanner.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/MadeOnce.h"
#include "Frontend/GLSL/Parser/GlslEs1Tokens.h"
#include "Frontend/GLSL/Parser/GlslEs3Tokens.h"
#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringMap.h"
#include <array>

using namespace llvm;
using namespace zcc;

// Cuts the preprocessor's text into tokens, with the codes of either the ES 1 or the ES 3 grammar.
// lex fetches a new text when Rest is used up and goes on by its first characters to words,
// numbers or operators, which move the token from Rest to TokenText. Whether a name is a type
// depends on what came before: words and operators set or clear Context.lexAfterType, the latter
// with the help of the nesting counters. Tokens must therefore be read in order, and a declaration
// must be in the symbol table before its name is looked up.
static constexpr size_t MaxIdentifier = 1024;

namespace {

// Tells lexWord under which conditions a word of the table is a keyword, a name or an error.
enum KeywordClass : uint8_t {
  PlainWord,
  TypeWord,
  ReservedWord,
  WordSince310, ///< reserved before
  // An identifier below version 310, the keyword from 310 on.
  NameBefore310,
  WordBeforeParen,  ///< a name where no list in parentheses follows
  VulkanTypeWord,   ///< reserved in OpenGL ES
  VulkanTypeOrName, ///< a name in OpenGL ES
};

// Type stays null for a word without a row in TypeKeywords.
struct Keyword {
  int Token;
  KeywordClass Class;
  const TypeKeyword *Type;
};

constexpr TypeKeyword TypeKeywords[] = {
#define TYPE_KEYWORD(Word, BasicType, Size, Rows, Precision, HasDefault, VulkanMessage,            \
                     VulkanToken, Extensions, ExtensionToken)                                      \
  {Word,       BasicType,     Size,        Rows,       Precision,                                  \
   HasDefault, VulkanMessage, VulkanToken, Extensions, ExtensionToken},
#include "Frontend/GLSL/Parser/TypeKeywords.def"
};

using WordTable = StringMap<Keyword>;

/// The words of one grammar.
WordTable makeWords(bool Es3) {
  // The values match the bool Es3, so Add can compare the two and drop the rows of the other
  // grammar.
  enum { ES1, ES3 };
  WordTable Words;
  auto Add = [&](int Grammar, StringRef Word, int Token, KeywordClass Class) {
    if (Grammar == Es3)
      Words[Word] = {Token, Class, nullptr};
  };
#define KEYWORD(Grammar, Word, Token, Class) Add(Grammar, Word, Grammar##_##Token, Class);
#include "Frontend/GLSL/Parser/Keywords.def"
  // The words point into the static table, so the pointers that lexWord hands to the parser stay
  // valid. A type that this grammar lacks is passed over.
  for (const TypeKeyword &Type : TypeKeywords) {
    auto Found = Words.find(Type.word);
    if (Found != Words.end())
      Found->second.Type = &Type;
  }
  return Words;
}

struct OperatorToken {
  StringLiteral Spelling;
  int Es1Token, Es3Token;
};
constexpr OperatorToken Operators[] = {
#define OPERATOR(Spelling, Token) {Spelling, ES1_##Token, ES3_##Token},
#include "Frontend/GLSL/Parser/Keywords.def"
};

/// By their first characters.
using OperatorTable = std::array<SmallVector<const OperatorToken *, 4>, 256>;
// The index is cast to unsigned char because a plain char may be negative for bytes from 128 on.
OperatorTable sortOperators() {
  OperatorTable Table;
  for (const OperatorToken &Op : Operators)
    Table[static_cast<unsigned char>(Op.Spelling[0])].push_back(&Op);
  return Table;
}

// Copies a name into the thread's pool, since the preprocessor's text is overwritten by its next
// token. The terminating 0 isn't counted in the result's length.
StringRef copyTokenText(StringRef Text) {
  char *Copy = static_cast<char *>(GetThreadPoolAllocator()->allocate(Text.size() + 1));
  assert(Copy && "no memory left for the names of the shader");
  std::memcpy(Copy, Text.data(), Text.size());
  Copy[Text.size()] = 0;
  return {Copy, Text.size()};
}

} // namespace

// The 0 ends the parse like the end of the text does, but reachedEndOfInput stays unset here.
int GlslScanner::fail(const char *Message) {
  Context.error(Preprocessor.location, Message, TokenText);
  return 0;
}

int GlslScanner::failAtCharacter() {
  // The preprocessor hands on letters outside of ASCII one by one.
  TokenText = isASCII(Rest[0]) ? Rest.take_front(1) : Rest;
  if (TokenText == "\xEF\xBB\xBF")
    TokenText = "byte order mark";
  return fail("Unknown char");
}

int GlslScanner::lex(ParserValue &Value) {
  // One preprocessed text may hold several tokens. Whatever an earlier call left over, or isCall
  // read ahead, comes first.
  if (Rest.empty()) {
    Rest = Preprocessor.readTokenText();
    if (Rest.empty()) {
      Context.reachedEndOfInput = true;
      return 0;
    }
  }
  // Clears what the previous token left in the unions.
  Value = ParserValue();
  Value.line = Preprocessor.location;
  if (Context.treeBuilder.treeDepth > zgpu::Most::TreeDepth ||
      Context.symbolTable.currentLevel() > zgpu::Most::Scopes)
    return fail("The shader is nested too deeply.");

  // Covers names as well as numbers; the first character tells them apart.
  size_t Length = Rest.take_while([](char C) { return isAlnum(C) || C == '_'; }).size();
  if (Length && !isDigit(Rest[0])) {
    TokenText = Rest.take_front(Length);
    Rest = Rest.drop_front(Length);
    if (!InFields)
      return lexWord(Value);
    // Behind a dot neither keywords nor symbols are looked up, so a member may be called like
    // either of them.
    InFields = false;
    Value.string = copyTokenText(TokenText);
    return Es3Grammar ? ES3_FIELD_SELECTION : ES1_FIELD_SELECTION;
  }
  if (InFields)
    return failAtCharacter();
  // `.5` is a number, while a dot without a digit behind it is an operator.
  if (Length || (Rest[0] == '.' && Rest.size() > 1 && isDigit(Rest[1])))
    return lexNumber(Value);
  return lexOperator(Value);
}

int GlslScanner::lexWord(ParserValue &Value) {
  const WordTable &Words = Es3Grammar ? zgpu::madeOnce([] { return makeWords(true); })
                                      : zgpu::madeOnce([] { return makeWords(false); });
  auto Found = Words.find(TokenText);
  if (Found == Words.end())
    return classifyIdentifier(Value);

  // The cases that break out of this switch are type words or words since 310; the others return.
  const Keyword &Word = Found->second;
  switch (Word.Class) {
  case VulkanTypeOrName:
    if (!Context.isVulkan())
      return classifyIdentifier(Value);
    break;
  case VulkanTypeWord:
    if (!Context.isVulkan())
      return fail("Reserved word.");
    break;
  case WordSince310:
    if (Context.getVersion() < 310)
      return fail("Reserved word.");
    break;
  case ReservedWord:
    return fail("Reserved word.");
  case NameBefore310:
    return Context.getVersion() < 310 ? classifyIdentifier(Value) : Word.Token;
  case WordBeforeParen:
    // Behind a type the word is a name in any case, so the next token isn't read ahead then.
    return Context.lexAfterType || !isCall() ? classifyIdentifier(Value) : Word.Token;
  case PlainWord:
    // Gives 1 for `true` and 0 for any other word of this class.
    Value.i = TokenText == "true";
    return Word.Token;
  case TypeWord:
    // OpenGL ES has no such type, but older shaders have functions and variables of this name.
    if (Word.Type && !Word.Type->vulkanMessage.empty() && !Context.isVulkan() &&
        (Context.lexAfterType || Context.symbolTable.find(TokenText) || isCall()))
      return classifyIdentifier(Value);
    break;
  }
  // From here on a name is the one being declared, even if a structure has the same name.
  if (Word.Class != WordSince310)
    Context.lexAfterType = true;
  Value.keyword = Word.Type;
  return Word.Token;
}

/// Looks at the next token, which then waits in Rest.
bool GlslScanner::isCall() {
  // Reading the next token invalidates the text that TokenText points to, so it is copied first.
  TokenText = copyTokenText(TokenText);
  if (Rest.empty())
    Rest = Preprocessor.readTokenText();
  return Rest.startswith("(");
}

int GlslScanner::classifyIdentifier(ParserValue &Value) {
  Value.symbol = Context.symbolTable.find(TokenText);
  VariableSymbol *Variable = Value.symbol ? Value.symbol->getAsVariable() : nullptr;
  // A known variable already has its name in a lasting place, which saves the copy.
  Value.string = Variable ? Variable->name : copyTokenText(TokenText);
  if (Variable && Variable->isTypeName && !Context.lexAfterType) {
    // In `S S;` the first S comes here and sets the flag, so the second becomes an identifier.
    Context.lexAfterType = true;
    // A shader may declare this block once more.
    if (!Es3Grammar || TokenText != "gl_PerVertex")
      return Es3Grammar ? ES3_TYPE_NAME : ES1_TYPE_NAME;
  }
  // The error is reported, but the identifier is still returned and parsing goes on.
  if (Es3Grammar && TokenText.size() > MaxIdentifier)
    fail("Identifiers can't be more than 1024 characters.");
  return Es3Grammar ? ES3_IDENTIFIER : ES1_IDENTIFIER;
}

int GlslScanner::lexNumber(ParserValue &Value) {
  // A name may follow at once: the preprocessor has put the two together only if they are digits.
  auto SkipDigits = [&](size_t At) {
    while (At < Rest.size() && isDigit(Rest[At]))
      ++At;
    return At;
  };
  size_t Length = SkipDigits(0);
  // Needs a digit behind the x: `0xg` gives the number 0 and leaves `xg` in Rest.
  bool IsHex = Length == 1 && Rest.size() > 2 && Rest[0] == '0' && (Rest[1] | 0x20) == 'x' &&
               isHexDigit(Rest[2]);
  bool IsFloat = false;
  if (IsHex) {
    // For `0x1Fu` the length grows from 3 to 4 here, and the suffix below makes it 5.
    for (Length = 3; Length < Rest.size() && isHexDigit(Rest[Length]);)
      ++Length;
  } else {
    if (Length < Rest.size() && Rest[Length] == '.') {
      IsFloat = true;
      Length = SkipDigits(Length + 1);
    }
    if (Length < Rest.size() && (Rest[Length] | 0x20) == 'e') {
      size_t Digits = Length + 1;
      if (Digits < Rest.size() && (Rest[Digits] == '+' || Rest[Digits] == '-'))
        ++Digits;
      // An e without digits behind it isn't an exponent: of `2e+` only the 2 is taken.
      if (SkipDigits(Digits) > Digits) {
        IsFloat = true;
        Length = SkipDigits(Digits);
      }
    }
  }
  if (!IsFloat && Es3Grammar && Length < Rest.size() && (Rest[Length] | 0x20) == 'u')
    ++Length;
  TokenText = Rest.take_front(Length);
  Rest = Rest.drop_front(Length);

  if (!IsFloat)
    return scanIntegerConstant(Value);
  Value.f = static_cast<float>(std::strtod(TokenText.str().c_str(), nullptr));
  return Es3Grammar ? ES3_FLOATCONSTANT : ES1_FLOATCONSTANT;
}

int GlslScanner::scanIntegerConstant(ParserValue &Value) {
  StringRef Digits = TokenText;
  bool IsUnsigned = Digits.consume_back("u") || Digits.consume_back("U");
  unsigned Base = 10;
  // The prefix must go first, or `0x19` would count as octal. A single 0 stays decimal.
  if (Digits.consume_front("0x") || Digits.consume_front("0X"))
    Base = 16;
  else if (Digits.size() > 1 && Digits[0] == '0')
    Base = 8;
  // `017` is 15, but `09` is refused here, before the conversion.
  if (Base == 8 && Digits.find_first_of("89") != StringRef::npos)
    return fail("Invalid Octal number.");

  uint64_t Number;
  // getAsInteger returns true when it fails. 4294967295 still passes; 4294967296 fits 64 bits but
  // counts as overflow.
  bool Overflow = Digits.getAsInteger(Base, Number) || Number > UINT32_MAX;
  if (!Es3Grammar) {
    Value.i = static_cast<int32_t>(Number);
    return ES1_INTCONSTANT;
  }
  if (Overflow)
    return fail(IsUnsigned || Base != 10 ? "Unsigned integer overflow: " : "Integer overflow: ");
  // From 2147483648 on a literal stands for the bits.
  Value.i = static_cast<int32_t>(Number);
  return IsUnsigned ? ES3_UINTCONSTANT : ES3_INTCONSTANT;
}

int GlslScanner::lexOperator(ParserValue &Value) {
  const OperatorTable &Table = zgpu::madeOnce([] { return sortOperators(); });
  const OperatorToken *Longest = nullptr;
  // The longest spelling wins, whatever the order of the table: `<<=` isn't cut into `<<` and `=`.
  for (const OperatorToken *Op : Table[static_cast<unsigned char>(Rest[0])])
    if (Rest.startswith(Op->Spelling) &&
        (!Longest || Op->Spelling.size() > Longest->Spelling.size()))
      Longest = Op;
  if (!Longest)
    return failAtCharacter();
  TokenText = Rest.take_front(Longest->Spelling.size());
  Rest = Rest.drop_front(Longest->Spelling.size());

  // Both grammars are tracked by the ES 3 codes; the code of the grammar in use is chosen at the
  // return.
  switch (Longest->Es3Token) {
  case ES3_SEMICOLON:
    Context.lexAfterType = false;
    InitializerNesting = SizeNesting = -1;
    break;
  case ES3_EQUAL:
    // Only an equals sign in a declaration begins an initialiser; in a plain assignment the flag
    // is already clear. For `float a = f(x, y), b` the nesting is 0 here and 1 at the comma inside
    // the call, so just the second comma leads to a new variable.
    if (Context.lexAfterType)
      InitializerNesting = Nesting;
    Context.lexAfterType = false;
    break;
  case ES3_LEFT_PAREN:
    Context.inTypeParen = true;
    [[fallthrough]];
  case ES3_LEFT_BRACE:
    // Inside the bracket types may begin again, as parameters, members or constructors.
    Context.lexAfterType = false;
    ++Nesting;
    break;
  case ES3_LEFT_BRACKET:
    // An array size may name other types. Behind it, the declaration goes on.
    if (Context.lexAfterType && SizeNesting < 0) {
      // Remembers the level outside of the bracket. In `float a[N]` that is 0, and the closing
      // bracket brings Nesting back to 0 and restores the state of the declaration.
      SizeNesting = Nesting;
      SizeInParen = Context.inTypeParen;
      Context.lexAfterType = false;
    }
    ++Nesting;
    break;
  case ES3_RIGHT_PAREN:
    Context.inTypeParen = false;
    [[fallthrough]];
  case ES3_RIGHT_BRACE:
    --Nesting;
    break;
  case ES3_RIGHT_BRACKET:
    // An inner bracket, as in `a[b[1]]`, closes at a higher level and changes nothing else.
    if (--Nesting == SizeNesting) {
      SizeNesting = -1;
      Context.inTypeParen = SizeInParen;
      Context.lexAfterType = true;
    }
    break;
  case ES3_COMMA:
    // Behind an initialiser comes the next variable of the same type.
    if (Nesting == InitializerNesting)
      Context.lexAfterType = true;
    else if (Context.inTypeParen)
      Context.lexAfterType = false;
    break;
  case ES3_DOT:
    // lex clears this again when it takes the member's name.
    InFields = true;
    break;
  default:
    break;
  }
  return Es3Grammar ? Longest->Es3Token : Longest->Es1Token;
}
