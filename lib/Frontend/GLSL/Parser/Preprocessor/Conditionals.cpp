//===- Conditionals.cpp - #if and its kin ----------------------------------===//
//
// A branch that isn't taken is passed over line by line: only directives in it are
// looked at, so it may hold any text.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"

using namespace llvm;
using namespace zcc;

static constexpr unsigned MaxGroups = 64;
/// Operands are evaluated by recursion.
static constexpr unsigned MaxOperandDepth = 256;
static constexpr int UnaryPrecedence = 12;

/// A group beyond the limit is refused, but counts as open: its #endif will come.
void CppStruct::openGroup() {
  if (elseSeen.size() >= MaxGroups)
    CPPErrorToInfoLog("max #if nesting depth exceeded");
  elseSeen.push_back(false);
}

void CppStruct::readIfDirective() {
  openGroup();
  if (!readCondition())
    skipConditionalText(true);
}

/// Whether the branch of an #if or #elif is to be read. That of a faulty condition is.
bool CppStruct::readCondition() {
  PpTokenValue Value;
  int32_t Result = 0;
  bool Error = false;
  int Token = evalExpression(scan(Value), 0, Result, Error, Value, false);
  if (Error)
    return true;
  if (!isAtEnd(Token))
    CPPErrorToInfoLog("unexpected tokens following an #if or #elif.");
  return Result != 0;
}

void CppStruct::readIfdefDirective(bool Defined) {
  openGroup();
  PpTokenValue Value;
  if (scan(Value) != PpToken::Identifier)
    return CPPErrorToInfoLog(Defined ? "ifdef needs an identifier" : "ifndef needs an identifier");
  bool Found = isDefined(Value.text);
  if (!isAtEnd(scan(Value)))
    CPPErrorToInfoLog("unexpected tokens following #ifdef.");
  if (Found != Defined)
    skipConditionalText(true);
}

/// #else or #elif behind a branch that was read.
void CppStruct::readElseDirective(bool IsElif) {
  if (elseSeen.empty())
    return CPPErrorToInfoLog(IsElif ? "#elif mismatch" : "#else mismatch");
  if (elseSeen.back())
    return CPPErrorToInfoLog("#else after an #else");
  if (!IsElif) {
    elseSeen.back() = true;
    PpTokenValue Value;
    if (!isAtEnd(scan(Value)))
      CPPErrorToInfoLog("unexpected tokens following an #else.");
  }
  skipConditionalText(false);
}

void CppStruct::readEndifDirective() {
  PpTokenValue Value;
  if (!isAtEnd(scan(Value)))
    return CPPErrorToInfoLog("unexpected tokens following #endif.", Value.text);
  if (elseSeen.empty())
    return CPPErrorToInfoLog("#endif mismatch");
  elseSeen.pop_back();
}

/// Passes over lines up to the next one that begins with `#`, and over that character.
bool CppStruct::skipToDirective() {
  for (;;) {
    skipLine();
    for (;;) {
      while (isBlank(*data))
        ++data;
      if (data[0] != '/' || data[1] != '*')
        break;
      skipBlockComment();
    }
    if (*data == 0)
      return false;
    if (*data == '#') {
      ++data;
      return true;
    }
  }
}

/// Passes over text up to the directive that ends it, and reads that one. MatchElse: no branch was
/// taken yet, so an #else or a true #elif ends it too.
void CppStruct::skipConditionalText(bool MatchElse) {
  size_t Group = elseSeen.size();
  PpTokenValue Value;
  while (skipToDirective()) {
    if (scan(Value) != PpToken::Identifier)
      continue;
    StringRef Word = Value.text;
    bool IsNested = elseSeen.size() > Group;
    if (Word == "if" || Word == "ifdef" || Word == "ifndef") {
      elseSeen.push_back(false);
    } else if (Word == "endif") {
      if (!isAtEnd(scan(Value))) {
        CPPErrorToInfoLog("unexpected tokens following #endif.", Value.text);
        continue;
      }
      elseSeen.pop_back();
      if (!IsNested)
        return;
    } else if (Word == "else" || Word == "elif") {
      bool IsElif = Word == "elif";
      if (elseSeen.back()) {
        CPPErrorToInfoLog(IsElif ? "#elif after an #else" : "#else after an #else");
        continue;
      }
      if (!IsElif)
        elseSeen.back() = true;
      if (IsNested || !MatchElse)
        continue;
      if (IsElif ? readCondition() : true) {
        if (!IsElif && !isAtEnd(scan(Value)))
          CPPErrorToInfoLog("unexpected tokens following #else.");
        return;
      }
    }
  }
}

static int getPrecedence(int Token) {
  switch (Token) {
  case PpToken::LogicalOr:
    return 2;
  case PpToken::LogicalAnd:
    return 3;
  case '|':
    return 4;
  case '^':
    return 5;
  case '&':
    return 6;
  case PpToken::Equal:
  case PpToken::NotEqual:
    return 7;
  case '<':
  case '>':
  case PpToken::LessOrEqual:
  case PpToken::GreaterOrEqual:
    return 8;
  case PpToken::ShiftLeft:
  case PpToken::ShiftRight:
    return 9;
  case '+':
  case '-':
    return 10;
  case '*':
  case '/':
  case '%':
    return 11;
  default:
    return -1;
  }
}

/// Wraps around, and divides by 0 without a complaint: that gives 0, the remainder the dividend.
static int32_t evaluate(int Operator, int32_t Left, int32_t Right) {
  uint32_t L = Left, R = Right;
  switch (Operator) {
  case '|':
    return L | R;
  case '^':
    return L ^ R;
  case '&':
    return L & R;
  case PpToken::Equal:
    return Left == Right;
  case PpToken::NotEqual:
    return Left != Right;
  case '<':
    return Left < Right;
  case '>':
    return Left > Right;
  case PpToken::LessOrEqual:
    return Left <= Right;
  case PpToken::GreaterOrEqual:
    return Left >= Right;
  case PpToken::ShiftLeft:
    return L << (R & 31);
  case PpToken::ShiftRight:
    return Left >> (R & 31);
  case '+':
    return L + R;
  case '-':
    return L - R;
  case '*':
    return L * R;
  case '/':
    return Right == 0 ? 0 : Right == -1 ? static_cast<int32_t>(-L) : Left / Right;
  default:
    return Right == 0 ? Left : Right == -1 ? 0 : Left % Right;
  }
}

/// Evaluates what begins with Token, as far as its operators bind more tightly than MinPrecedence.
/// Returns the token behind it. Quiet: the value isn't needed, so unknown names are no error.
int CppStruct::evalExpression(int Token, int MinPrecedence, int32_t &Result, bool &Error,
                              PpTokenValue &Value, bool Quiet) {
  if (OperandDepth == MaxOperandDepth) {
    CPPErrorToInfoLog("malformed preprocessor directive");
    Error = true;
    return Token;
  }
  ++OperandDepth;
  Token = evalOperand(Token, Result, Error, Value, Quiet);
  // A macro may stand for an operator or a parenthesis, or for nothing.
  while (!Error && expandInCondition(Token, Error, Value))
    ;
  while (!Error && getPrecedence(Token) > MinPrecedence) {
    int Operator = Token;
    int32_t Left = Result;
    bool IsDecided = (Operator == PpToken::LogicalAnd && Left == 0) ||
                     (Operator == PpToken::LogicalOr && Left != 0);
    Token = evalExpression(scan(Value), getPrecedence(Operator), Result, Error, Value,
                           Quiet || IsDecided);
    if (Operator == PpToken::LogicalAnd || Operator == PpToken::LogicalOr)
      Result = IsDecided ? Left != 0 : Result != 0;
    else
      Result = evaluate(Operator, Left, Result);
  }
  --OperandDepth;
  return Token;
}

/// Whether Token was a macro. It is then the first token of the replacement, or what follows.
bool CppStruct::expandInCondition(int &Token, bool &Error, PpTokenValue &Value) {
  unsigned OldErrors = ErrorCount;
  if (Token != PpToken::Identifier || !expandMacro(Token, Value))
    return false;
  Token = scan(Value);
  Error = ErrorCount != OldErrors;
  return true;
}

int CppStruct::evalOperand(int Token, int32_t &Result, bool &Error, PpTokenValue &Value,
                           bool Quiet) {
  Result = 0;
  auto Fail = [&](const char *Message) {
    CPPErrorToInfoLog(Message);
    Error = true;
    return Token;
  };

  do {
    if (Token == PpToken::Identifier && Value.text == "defined")
      return evalDefined(Result, Error, Value);
  } while (expandInCondition(Token, Error, Value) && !Error);
  if (Error)
    return Token;

  switch (Token) {
  case PpToken::Identifier:
  case PpToken::PlainIdentifier:
    if (!Quiet) {
      CPPErrorToInfoLog("unresolved identifier", Value.text);
      Error = true;
      return Token;
    }
    return scan(Value);
  case PpToken::IntegerConstant:
    Result = Value.ival;
    return scan(Value);
  case '(':
    Token = evalExpression(scan(Value), 0, Result, Error, Value, Quiet);
    if (Error)
      return Token;
    if (Token != ')')
      return Fail("unbalanced parenthesis");
    return scan(Value);
  case '+':
  case '-':
  case '~':
  case '!': {
    int Operator = Token;
    Token = evalExpression(scan(Value), UnaryPrecedence, Result, Error, Value, Quiet);
    Result = Operator == '-'   ? static_cast<int32_t>(-static_cast<uint32_t>(Result))
             : Operator == '~' ? ~Result
             : Operator == '!' ? !Result
                               : Result;
    return Token;
  }
  default:
    return Fail("malformed preprocessor directive");
  }
}

/// Behind the word `defined`.
int CppStruct::evalDefined(int32_t &Result, bool &Error, PpTokenValue &Value) {
  int Token = scan(Value);
  bool HasParenthesis = Token == '(';
  if (HasParenthesis)
    Token = scan(Value);
  if (Token != PpToken::Identifier && Token != PpToken::PlainIdentifier) {
    CPPErrorToInfoLog("#if requires a target identifier.");
    Error = true;
    return Token;
  }
  Result = isDefined(Value.text);
  Token = scan(Value);
  if (!HasParenthesis)
    return Token;
  if (Token != ')') {
    CPPErrorToInfoLog("unbalanced parenthesis");
    Error = true;
    return Token;
  }
  return scan(Value);
}
