//===- Macros.cpp - #define, #undef and the expansion of macros ------------===//
//
// An argument is expanded before it is put into the body, as in C. The name of a
// macro that is being expanded stays as it is, also when it is read again later: it
// is recorded as a PlainIdentifier.
//
//===----------------------------------------------------------------------===//

#include "Foundation/InstructionBudget.h"
#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;
using namespace zcc;

static bool isBuiltinMacro(StringRef Name) {
  return Name == "__LINE__" || Name == "__FILE__" || Name == "__VERSION__";
}
static bool isProtected(StringRef Name) {
  return isBuiltinMacro(Name) || Name == "GL_ES" || Name == "GL_FRAGMENT_PRECISION_HIGH";
}

bool CppStruct::isDefined(StringRef Name) const {
  return macros.count(Name) || isBuiltinMacro(Name);
}

void CppStruct::defineMacro() {
  PpTokenValue Value;
  int Token = scan(Value);
  if (Token != PpToken::Identifier)
    return CPPErrorToInfoLog("can only define identifiers.", Value.text);
  std::string Name = Value.text.str().str();

  auto Parsed = std::make_shared<MacroRecord>();
  Token = scan(Value);
  if (Token == '(' && !Value.afterBlank) {
    Parsed->hasParameterList = true;
    if (!readParameters(*Parsed, Name))
      return;
    Token = scan(Value);
  }

  keepBlanks = true;
  int Previous = 0;
  for (; Token != PpToken::EndOfLine && Token != PpToken::EndOfInput; Token = scan(Value)) {
    if (Token == PpToken::Blank && Previous == PpToken::Blank)
      continue;
    if (Token == PpToken::Identifier) {
      auto Parameter = find(Parsed->params, Value.text.str());
      if (Parameter != Parsed->params.end())
        Value.ival = Parameter - Parsed->params.begin() + 1;
    }
    Parsed->body.recordToken(Token, Value);
    Previous = Token;
  }
  keepBlanks = false;

  if (isProtected(Name))
    return CPPErrorToInfoLog("must not redefine builtins", Name);
  std::shared_ptr<MacroRecord> &Entry = macros[Name];
  if (Entry) {
    if (Entry->params.size() != Parsed->params.size() ||
        Entry->hasParameterList != Parsed->hasParameterList)
      CPPErrorToInfoLog("must not redefine a macro with different number of arguments", Name);
    else if (Entry->params != Parsed->params)
      CPPErrorToInfoLog("must not redefine a macro with different arguments", Name);
    else if (!(Entry->body == Parsed->body))
      CPPErrorToInfoLog("new macro body must match the old macro body", Name);
    return;
  }
  if (userSource && StringRef(Name).startswith("GL_")) {
    CPPErrorToInfoLog(": name must not start with GL_", Name);
    Parsed = std::make_shared<MacroRecord>();
  }
  Entry = Parsed;
}

bool CppStruct::readParameters(MacroRecord &Parsed, StringRef Name) {
  PpTokenValue Value;
  int Token = scan(Value);
  if (Token == ')')
    return true;
  for (;; Token = scan(Value)) {
    if (Token != PpToken::Identifier) {
      CPPErrorToInfoLog("argument must be an identifier.", Name);
      return false;
    }
    if (is_contained(Parsed.params, Value.text.str())) {
      CPPErrorToInfoLog("duplicate macro arguments", Value.text);
      return false;
    }
    Parsed.params.push_back(Value.text.str().str());
    Token = scan(Value);
    if (Token == ')')
      return true;
    if (Token != ',') {
      CPPErrorToInfoLog("malformed argument list", "#define");
      return false;
    }
  }
}

void CppStruct::undefineMacro() {
  PpTokenValue Value;
  int Token = scan(Value);
  if (Token == PpToken::EndOfLine || Token == PpToken::EndOfInput)
    return CPPErrorToInfoLog("#undef must have a symbol");
  if (Token != PpToken::Identifier)
    return CPPErrorToInfoLog("can only undef an identifier");
  std::string Name = Value.text.str().str();
  if (isProtected(Name))
    return CPPErrorToInfoLog("cannot #undef a builtin");
  Token = scan(Value);
  if (Token != PpToken::EndOfLine && Token != PpToken::EndOfInput)
    return CPPErrorToInfoLog("spurious tokens trailing an #undef");
  macros.erase(Name);
}

void CppStruct::pushTokenStream(std::shared_ptr<const TokenStream> Stream) {
  Inputs.emplace_back();
  Inputs.back().Stream = std::move(Stream);
}

void CppStruct::finishInput() {
  if (Inputs.back().Macro)
    Inputs.back().Macro->busy = false;
  Inputs.pop_back();
}

bool CppStruct::expandMacro(int &Token, PpTokenValue &Value) {
  auto Found = macros.find(Value.text);
  if (Found == macros.end()) {
    if (!isBuiltinMacro(Value.text))
      return false;
    Value.ival = StringSwitch<int32_t>(Value.text)
                     .Case("__LINE__", location & 0xFFFF)
                     .Case("__FILE__", location >> 16)
                     .Default(version);
    Value.text = std::to_string(Value.ival);
    Token = PpToken::IntegerConstant;
    return false;
  }
  std::shared_ptr<MacroRecord> Macro = Found->second;
  if (Macro->busy) {
    Token = PpToken::PlainIdentifier;
    return false;
  }

  InputSource Call;
  Call.Stream = std::shared_ptr<const TokenStream>(Macro, &Macro->body);
  Call.Macro = Macro;
  if (Macro->hasParameterList) {
    std::string Name = Value.text.str().str();
    if (!findOpeningParenthesis())
      return false;
    // A call that can't be expanded is dropped; its message has been given.
    if (!collectArguments(Call, Name))
      return true;
  }
  Macro->busy = true;
  Inputs.push_back(std::move(Call));
  return true;
}

/// Whether a parenthesis comes next. If so, it is taken; otherwise nothing but inputs that had
/// ended.
bool CppStruct::findOpeningParenthesis() {
  while (!isInText()) {
    InputSource &Input = Inputs.back();
    if (Input.IsEndMark)
      return false;
    while (Input.Next != Input.Stream->size() &&
           Input.Stream->getToken(Input.Next) == PpToken::Blank)
      ++Input.Next;
    if (Input.Next == Input.Stream->size()) {
      finishInput();
      continue;
    }
    // A parameter may stand for a parenthesis.
    PpTokenValue Value;
    if (Input.Stream->readToken(Input.Next, Value) == PpToken::Identifier && Input.Macro &&
        Value.ival) {
      ++Input.Next;
      pushTokenStream(Input.Args[Value.ival - 1]);
      continue;
    }
    if (Input.Stream->getToken(Input.Next) != '(')
      return false;
    ++Input.Next;
    return true;
  }

  const char *OldData = data;
  uint32_t OldLocation = location;
  unsigned OldString = stringIndex;
  bool OldLineStart = AtLineStart;
  const char *At = data;
  while (isBlank(*At))
    ++At;
  // Most names that aren't called are found out by a look at the next character.
  if (*At != '(' && *At != '/' && *At != '\\' && *At != '\n' && *At != '\r')
    return false;
  PpTokenValue Value;
  if (scanText(Value) == '(')
    return true;
  data = OldData;
  location = OldLocation;
  stringIndex = OldString;
  AtLineStart = OldLineStart;
  return false;
}

/// Reads up to the parenthesis that closes the call, and expands what stands in the arguments.
bool CppStruct::collectArguments(InputSource &Call, StringRef Name) {
  size_t Count = Call.Macro->params.size();
  std::vector<std::shared_ptr<TokenStream>> Args(1, std::make_shared<TokenStream>());
  PpTokenValue Value;
  for (unsigned Nesting = 0;;) {
    int Token = scan(Value);
    if (Token == PpToken::EndOfInput || Token == PpToken::EndOfLine) {
      CPPErrorToInfoLog(" EOF in Macro  " + Name);
      return false;
    }
    if (Token == ')' && Nesting-- == 0)
      break;
    if (Token == '(')
      ++Nesting;
    if (Token == ',' && Nesting == 0) {
      Args.push_back(std::make_shared<TokenStream>());
      continue;
    }
    if (Token == PpToken::Identifier && Value.text == "__LINE__")
      expandMacro(Token, Value);
    // Arguments that are too many are read, but not kept.
    if (Args.size() <= std::max<size_t>(Count, 1))
      Args.back()->recordToken(Token, Value);
  }
  bool IsEmpty = Args.size() == 1 && Args[0]->size() == 0;
  if (Args.size() < Count || (Count && IsEmpty)) {
    CPPErrorToInfoLog(" Too few args in Macro  " + Name);
    return false;
  }
  if (Args.size() > std::max<size_t>(Count, 1) || (!Count && !IsEmpty)) {
    CPPShInfoLogMsg(" Too many args in Macro  " + Name);
    return false;
  }
  for (std::shared_ptr<TokenStream> &Argument : Args) {
    auto Expanded = prescanArgument(Argument);
    if (!Expanded)
      return false;
    Call.Args.push_back(Expanded);
  }
  return true;
}

/// The argument with its macros expanded; null when they are nested too deeply.
std::shared_ptr<const TokenStream>
CppStruct::prescanArgument(std::shared_ptr<const TokenStream> Argument) {
  auto NamesMacro = [&](size_t Position) {
    return Argument->getToken(Position) == PpToken::Identifier &&
           isDefined(Argument->getText(Position));
  };
  if (none_of(seq<size_t>(0, Argument->size()), NamesMacro))
    return Argument;
  if (ExpansionDepth == zgpu::Most::MacroDepth) {
    CPPErrorToInfoLog("macros are nested too deeply");
    return nullptr;
  }

  ++ExpansionDepth;
  size_t Depth = Inputs.size();
  Inputs.emplace_back();
  Inputs.back().IsEndMark = true;
  pushTokenStream(Argument);
  auto Expanded = std::make_shared<TokenStream>();
  PpTokenValue Value;
  for (int Token; (Token = scan(Value)) != PpToken::EndOfInput;)
    if (Token != PpToken::Identifier || !expandMacro(Token, Value))
      Expanded->recordToken(Token, Value);
  while (Inputs.size() > Depth)
    finishInput();
  --ExpansionDepth;
  return Expanded;
}
