//===- Scanner.cpp - Characters to preprocessor tokens ---------------------===//
//
// A backslash at the end of a line is a blank, and the line goes on, but a token that
// it splits is one. In a directive the end of the line is a token that can be read
// again and again; elsewhere it is a blank.
//
//===----------------------------------------------------------------------===//

#include "Foundation/InstructionBudget.h"
#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/ConvertUTF.h"
#include <array>

using namespace llvm;
using namespace zcc;

static constexpr unsigned MaxCarriageReturns = 1023;

static bool isNameStart(char C) { return isAlpha(C) || C == '_'; }
static bool isNamePart(char C) { return isAlnum(C) || C == '_'; }
static bool isLineEnd(char C) { return C == '\n' || C == '\r'; }
static bool goesOnBehind(const char *At) { return At[0] == '\\' && isLineEnd(At[1]); }

namespace {
struct LongToken {
  int Token;
  StringLiteral Spelling;
};
constexpr LongToken LongTokens[] = {
#define PP_TOKEN(Code, Name, Spelling) {Code, Spelling},
#include "Frontend/GLSL/Parser/Preprocessor/PpTokens.def"
};

/// Whether a character is the second one of some token.
std::array<bool, 256> findSecondCharacters() {
  std::array<bool, 256> Found{};
  for (const LongToken &Op : LongTokens)
    if (Op.Spelling.size() > 1)
      Found[static_cast<unsigned char>(Op.Spelling[1])] = true;
  return Found;
}
} // namespace

/// The bytes of a letter. One that is no UTF-8 is alone.
static unsigned getLetterLength(const char *Text) {
  const auto *Bytes = reinterpret_cast<const UTF8 *>(Text);
  const unsigned Length = getNumBytesForUTF8(*Bytes);
  // The 0 at the end of a text ends a letter, too.
  const unsigned Left = strnlen(Text, Length);
  return Left == Length && isLegalUTF8Sequence(Bytes, Bytes + Length) ? Length : 1;
}

PpOperator zcc::matchOperator(const char *Text) {
  PpOperator Longest = {static_cast<unsigned char>(*Text), 1};
  if (!isASCII(*Text))
    Longest.Length = getLetterLength(Text);
  static const std::array<bool, 256> SecondCharacters = findSecondCharacters();
  if (!SecondCharacters[static_cast<unsigned char>(Text[1])])
    return Longest;
  for (const LongToken &Op : LongTokens)
    if (Op.Spelling.size() > Longest.Length && Op.Spelling[0] == *Text &&
        std::strncmp(Op.Spelling.data(), Text, Op.Spelling.size()) == 0)
      Longest = {Op.Token, static_cast<unsigned>(Op.Spelling.size())};
  return Longest;
}

/// What stands behind the line end at At: a line feed, or carriage returns with or without one.
const char *CppStruct::getLineEnd(const char *At) const {
  while (*At == '\r')
    ++At;
  return *At == '\n' ? At + 1 : At;
}

void CppStruct::takeLineEnd(const char *Behind) {
  if (Behind - data > MaxCarriageReturns) {
    CPPErrorToInfoLog("Token is too long");
    data += std::strlen(data);
    return;
  }
  data = Behind;
  // Lines beyond what a location can hold are all the last one.
  if ((location & 0xFFFF) != 0xFFFF)
    ++location;
}

int CppStruct::scan(PpTokenValue &Value) {
  while (!isInText()) {
    InputSource &Input = Inputs.back();
    if (Input.IsEndMark)
      return PpToken::EndOfInput;
    if (Input.Next == Input.Stream->size()) {
      finishInput();
      continue;
    }
    if (++ReplayedTokens > zgpu::Most::MacroTokens) {
      if (ReplayedTokens == zgpu::Most::MacroTokens + 1)
        CPPErrorToInfoLog("macros expand to too many tokens");
      return PpToken::EndOfInput;
    }
    size_t Position = Input.Next++;
    int Token = Input.Stream->getToken(Position);
    if (Token == PpToken::Blank)
      continue;
    Token = Input.Stream->readToken(Position, Value);
    if (Token != PpToken::Identifier || !Input.Macro || Value.ival == 0)
      return Token;
    pushTokenStream(Input.Args[Value.ival - 1]);
  }
  if (ReplayedTokens > zgpu::Most::MacroTokens)
    return PpToken::EndOfInput;
  return scanText(Value);
}

int CppStruct::scanText(PpTokenValue &Value) {
  Value.text.clear();
  Value.ival = 0;
  Value.afterBlank = false;
  for (;;) {
    while (stringIndex < StringEnds.size() && data >= StringEnds[stringIndex])
      location = (++stringIndex << 16) | 1;

    char C = *data;
    if (isBlank(C)) {
      ++data;
    } else if (goesOnBehind(data)) {
      ++data;
      takeLineEnd(getLineEnd(data));
    } else if (isLineEnd(C) && !InDirective) {
      takeLineEnd(getLineEnd(data));
      AtLineStart = true;
    } else if (C == '/' && data[1] == '*') {
      skipBlockComment();
    } else if (C == '/' && data[1] == '/') {
      skipLineComment();
    } else {
      break;
    }
    Value.afterBlank = true;
  }
  if (keepBlanks && Value.afterBlank)
    return PpToken::Blank;

  char C = *data;
  if (C == 0)
    return PpToken::EndOfInput;
  if (isLineEnd(C))
    return PpToken::EndOfLine;
  if (C == '"')
    return scanString(Value);
  return HasBackslash ? scanSplitToken(Value) : scanToken(Value);
}

/// Whether C can belong to the token that begins with Text, or to one right behind it.
static bool mayContinue(StringRef Text, char C) {
  constexpr size_t LongestOther = 4; // a letter; operators have three characters
  if (!isNamePart(Text[0]) && Text[0] != '.')
    return Text.size() < LongestOther && C && !isBlank(C) && !isLineEnd(C);
  return isNamePart(C) || (C == '.' && !Text.contains('.')) ||
         ((C == '+' || C == '-') && (Text.back() == 'e' || Text.back() == 'E'));
}

/// Reads a token that lines which go on may split from a copy without their ends.
int CppStruct::scanSplitToken(PpTokenValue &Value) {
  std::string Whole(1, *data);
  bool IsSplit = false;
  for (const char *At = data + 1;; ++At) {
    for (; goesOnBehind(At); IsSplit = true)
      At = getLineEnd(At + 1);
    if (!mayContinue(Whole, *At))
      break;
    Whole += *At;
  }
  if (!IsSplit)
    return scanToken(Value);

  const char *Begin = data;
  data = Whole.c_str();
  const int Token = scanToken(Value);
  size_t Length = data - Whole.c_str();
  for (data = Begin; Length && *data; --Length) {
    while (goesOnBehind(data)) {
      ++data;
      takeLineEnd(getLineEnd(data));
    }
    data += *data != 0;
  }
  return Token;
}

int CppStruct::scanToken(PpTokenValue &Value) {
  if (isNameStart(*data))
    return scanIdentifier(Value);
  if (isDigit(*data) || (*data == '.' && isDigit(data[1])))
    return scanNumber(Value);
  PpOperator Op = matchOperator(data);
  for (unsigned I = 0; I != Op.Length; ++I)
    Value.text.push_back(*data++);
  return Op.Token;
}

void CppStruct::skipBlockComment() {
  data += 2;
  for (;;) {
    if (*data == 0) {
      CPPErrorToInfoLog("EOF found inside comment");
      return;
    }
    if (isLineEnd(*data)) {
      takeLineEnd(getLineEnd(data));
      continue;
    }
    if (*data++ != '*')
      continue;
    if (*data == '/') {
      ++data;
      return;
    }
  }
}

/// Stops at the end of the line. From ES 3.00 on a backslash there continues the comment.
void CppStruct::skipLineComment() {
  while (*data && !isLineEnd(*data)) {
    if (*data++ != '\\' || !Es3Grammar)
      continue;
    const char *At = data;
    while (isBlank(*At))
      ++At;
    if (isLineEnd(*At)) {
      data = At;
      takeLineEnd(getLineEnd(data));
    }
  }
}

/// Passes over the rest of a line, whatever it holds, and over its end.
void CppStruct::skipLine() {
  while (*data) {
    if (isLineEnd(*data)) {
      takeLineEnd(getLineEnd(data));
      break;
    }
    if (data[0] == '/' && data[1] == '*') {
      skipBlockComment();
    } else if (data[0] == '/' && data[1] == '/') {
      skipLineComment();
    } else if (*data++ == '\\' && isLineEnd(*data)) {
      takeLineEnd(getLineEnd(data));
    }
  }
  AtLineStart = true;
}

int CppStruct::scanIdentifier(PpTokenValue &Value) {
  const char *Begin = data;
  while (isNamePart(*data))
    ++data;
  Value.text = StringRef(Begin, data - Begin);
  return PpToken::Identifier;
}

int CppStruct::scanNumber(PpTokenValue &Value) {
  const char *Begin = data;
  if (*data == '0' && (data[1] == 'x' || data[1] == 'X')) {
    data += 2;
    const char *Digits = data;
    while (isHexDigit(*data))
      ++data;
    if (data == Digits)
      CPPErrorToInfoLog("Invalid hexadecimal constant");
  } else {
    while (isDigit(*data))
      ++data;
    if (*data && std::strchr(".eE", *data))
      return scanNumberFraction(Value, Begin);
  }
  if (*data == 'u' || *data == 'U')
    ++data;
  Value.text = StringRef(Begin, data - Begin);
  readIntegerValue(Value);
  return PpToken::IntegerConstant;
}

int CppStruct::scanNumberFraction(PpTokenValue &Value, const char *Begin) {
  if (*data == '.') {
    ++data;
    while (isDigit(*data))
      ++data;
  }
  if (*data == 'e' || *data == 'E') {
    ++data;
    if (*data == '+' || *data == '-')
      ++data;
    if (!isDigit(*data))
      CPPErrorToInfoLog("Invalid Floating point exponent");
    while (isDigit(*data))
      ++data;
  }
  Value.text = StringRef(Begin, data - Begin);
  if (*data == 'f' || *data == 'F')
    ++data;
  return PpToken::FloatingConstant;
}

/// The value by which #if and #line know the constant. The scanner of the language reads the text.
void CppStruct::readIntegerValue(PpTokenValue &Value) {
  StringRef Digits = Value.text;
  bool Unsigned = Digits.consume_back("u") || Digits.consume_back("U");
  unsigned Base = 10;
  if (Digits.consume_front("0x") || Digits.consume_front("0X"))
    Base = 16;
  else if (Digits.size() > 1 && Digits[0] == '0' &&
           Digits.find_first_not_of("01234567") == StringRef::npos)
    Base = 8;
  uint64_t Limit = Base != 10 || Unsigned || Es3Grammar ? UINT32_MAX : INT32_MAX;

  uint64_t Number = 0;
  bool Overflow = false;
  for (char Digit : Digits) {
    Number = Number * Base + hexDigitValue(Digit);
    Overflow |= Number > Limit;
    Number &= UINT32_MAX;
  }
  // In the text the grammar's scanner says so itself.
  if (Overflow && (InDirective || !Es3Grammar))
    CPPErrorToInfoLog(Base == 16  ? "Hexadecimal constant overflow"
                      : Base == 8 ? "Octal constant overflow"
                                  : "Decimal constant overflow");
  Value.ival = static_cast<int32_t>(Number);
}

int CppStruct::scanString(PpTokenValue &Value) {
  for (++data; *data != '"'; ++data) {
    if (*data == '\\' && data[1] && !isLineEnd(data[1]))
      ++data;
    else if (*data == 0 || *data == '\\' || isLineEnd(*data)) {
      CPPErrorToInfoLog("Premature end of line");
      while (*data && !isLineEnd(*data))
        ++data;
      return scanText(Value);
    }
    Value.text.push_back(*data);
  }
  ++data;
  return PpToken::StringLiteral;
}
