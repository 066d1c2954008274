//===- Directives.cpp - The token loop, and directives but macros and #if --===//

#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"
#include "Frontend/GLSL/Semantics/FrontEndState.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;
using namespace zcc;

// Runs the preprocessor's main loop, which hands out token texts, has macros expanded and executes
// the directives in between. setInput must begin a text before readTokenText reads it. A `#` at
// the start of a line leads to readDirective, which picks a handler by the first word; while
// InDirective is set, the end of the line ends what a handler can read. #version and #extension
// change Context, and atStart and sawToken tell whether they come too late.
static constexpr unsigned MaxExtensionName = 79;

// versionBit is computed from the member version, which must stay declared before it in the class.
CppStruct::CppStruct(ParseContext &Context, bool Es3Grammar, bool PrecisionHigh)
    : version(Context.getVersion()), Context(Context), Es3Grammar(Es3Grammar),
      versionBit(getVersionClass(version)) {
  PpTokenValue One;
  One.text = "1";
  One.ival = 1;
  // Defines a macro whose body is the single token 1.
  auto Define = [&](StringRef Name) {
    macros[Name] = std::make_shared<MacroRecord>();
    macros[Name]->body.recordToken(PpToken::IntegerConstant, One);
  };
  Define("GL_ES");
  if (PrecisionHigh)
    Define("GL_FRAGMENT_PRECISION_HIGH");
}

// Strings must hold at least one entry. Macros, open #if groups and locked extensions are kept
// from the text before.
void CppStruct::setInput(ArrayRef<const char *> Strings, bool UserSource) {
  // A text that wasn't read to its end may have left macros open.
  while (Inputs.size() > 1)
    finishInput();
  // The one entry left stands for the text itself; isInText relies on that count.
  Inputs.resize(1);

  // A single string is read in place, so it must outlive the reading. Several are joined into a
  // copy.
  data = Strings.front();
  StringEnds.clear();
  if (Strings.size() > 1) {
    Joined.clear();
    for (const char *String : Strings)
      Joined += String;
    data = Joined.c_str();
    const char *End = data;
    // For "ab", "c" and "d" the ends lie at offsets 2 and 3 of the joined text.
    for (const char *String : Strings.drop_back())
      StringEnds.push_back(End += std::strlen(String));
  }
  HasBackslash = std::strchr(data, '\\');
  stringIndex = 0;
  location = 1;
  userSource = UserSource;
  tokensDelivered = false;
  AtLineStart = atStart = true;
  sawToken = InDirective = keepBlanks = false;
  ReplayedTokens = 0;
}

StringRef CppStruct::readTokenText() {
  for (;;) {
    int Token = scan(Current);
    if (Token == PpToken::EndOfInput) {
      checkEndOfInput();
      return "";
    }
    // A `#` that comes out of a macro's body isn't a directive and is handed on as a token.
    if (Token == '#' && isInText()) {
      if (!AtLineStart) {
        CPPErrorToInfoLog(
            "preprocessor command must not be preceded by any other statement in that line");
        // The empty text looks like the end of the input to the caller, so reading stops at this
        // error.
        return "";
      }
      InDirective = true;
      readDirective();
      // A directive may stop in the middle of a macro that it expanded. Those inputs must go
      // before the rest of the line is skipped in the text.
      while (!isInText())
        finishInput();
      skipLine();
      InDirective = false;
      // Any directive counts as a statement here, so a #version behind it is reported.
      atStart = false;
      continue;
    }
    AtLineStart = atStart = false;
    // Tokens inside an open #if group don't keep a later #extension from being accepted. A macro
    // that expands to nothing does count, since this comes before the expansion.
    if (elseSeen.empty())
      sawToken = true;
    // After an expansion the loop scans again and meets the replacement. For `__LINE__` and its
    // like the result is false, and Current already holds the number.
    if (Token == PpToken::Identifier && expandMacro(Token, Current))
      continue;
    tokensDelivered = true;
    // The language has no strings; the scanner will say so.
    if (Token == PpToken::StringLiteral)
      Current.text.insert(Current.text.begin(), '"');
    return Current.text;
  }
}

void CppStruct::checkEndOfInput() {
  if (elseSeen.empty())
    return;
  CPPErrorToInfoLog("#endif missing.");
  // Reading at the end once more then doesn't repeat the error.
  elseSeen.clear();
}

void CppStruct::CPPErrorToInfoLog(const Twine &Message, StringRef Token) {
  // expandInCondition compares this count before and after a macro call to learn whether it
  // failed.
  ++ErrorCount;
  Context.error(location, "    GLSL compile error: ", Token, Message);
}

// Like CPPErrorToInfoLog, but with another prefix and without a token.
void CppStruct::CPPShInfoLogMsg(const Twine &Message) {
  ++ErrorCount;
  Context.error(location, "    GLSL error:", "", Message);
}

/// Behind a `#` that begins a line. Whatever the directive doesn't read of its line is dropped.
void CppStruct::readDirective() {
  PpTokenValue Value;
  // A lone `#`, or one before something other than a word, is ignored without a message.
  if (scan(Value) != PpToken::Identifier)
    return;
  StringRef Word = Value.text;
  if (Word == "define")
    return defineMacro();
  if (Word == "undef")
    return undefineMacro();
  if (Word == "if")
    return readIfDirective();
  if (Word == "ifdef" || Word == "ifndef")
    return readIfdefDirective(Word == "ifdef");
  if (Word == "else" || Word == "elif")
    return readElseDirective(Word == "elif");
  if (Word == "endif")
    return readEndifDirective();
  if (Word == "line")
    return readLineDirective();
  if (Word == "error")
    return readErrorDirective();
  if (Word == "pragma")
    return readPragmaDirective();
  if (Word == "version")
    return readVersionDirective();
  // The remaining word is handled last because it also depends on what was read before it.
  if (Word != "extension")
    return CPPShInfoLogMsg(" Invalid Directive " + Word);
  if (sawToken && !relaxedExtensionPlacement)
    return CPPErrorToInfoLog("Extension directives must occur before any non-preprocessor tokens.");
  readExtensionDirective();
}

/// `#line 7` or `#line 7 2`: the next line is line 7, of string 2.
void CppStruct::readLineDirective() {
  PpTokenValue Value;
  int Token = scan(Value);
  if (isAtEnd(Token))
    return CPPErrorToInfoLog("#line needs a line number");
  int32_t Line = 0, String = 0;
  bool Error = false;
  Token = evalExpression(Token, 0, Line, Error, Value, false);
  if (Error)
    return;
  if (Line < 0)
    return CPPErrorToInfoLog("#line needs a valid line number");
  // The end of this line will count one more.
  uint32_t Before = std::max(Line, 1) - 1;
  // Without a second number the string number in the high half is kept.
  if (isAtEnd(Token)) {
    location = (location & 0xFFFF0000) + Before;
    return;
  }
  Token = evalExpression(Token, 0, String, Error, Value, false);
  if (Error)
    return;
  if (!isAtEnd(Token))
    CPPErrorToInfoLog("#line directive has too many tokens.");
  location = (Before & 0xFFFF) | static_cast<uint32_t>(String) << 16;
}

void CppStruct::readErrorDirective() {
  PpTokenValue Value;
  std::string Message;
  // Blanks aren't tokens here, so the message has one space before each token: `a+b` is reported
  // as ` a + b`.
  while (!isAtEnd(scan(Value)))
    (Message += ' ') += Value.text;
  CPPShInfoLogMsg(Message);
}

void CppStruct::readPragmaDirective() {
  PpTokenValue Value;
  std::vector<std::string> Texts;
  for (int Token; !isAtEnd(Token = scan(Value));) {
    // Numbers are refused only as the first token; further on they are collected like other texts.
    if (Texts.empty() && Token == PpToken::FloatingConstant)
      return CPPErrorToInfoLog("Bad pragma: float");
    if (Texts.empty() && Token == PpToken::IntegerConstant)
      return CPPErrorToInfoLog("Bad pragma: integer");
    // The next scan overwrites Value, so each text is copied.
    Texts.push_back(Value.text.str().str());
  }
  if (*data == 0)
    return CPPShInfoLogMsg("#pragma directive must end with a newline");
  if (!Texts.empty())
    handlePragma(Texts);
}

void CppStruct::handlePragma(ArrayRef<std::string> Texts) {
  StringRef Name = Texts[0];
  size_t Count = Texts.size();
  if (Name == "optimize") {
    if (Count != 4)
      return CPPShInfoLogMsg("optimize pragma syntax is incorrect");
    if (Texts[1] != "(")
      return CPPShInfoLogMsg("\"(\" expected after 'optimize' keyword");
    if (Texts[2] != "on" && Texts[2] != "off")
      return CPPShInfoLogMsg("\"on\" or \"off\" expected after '(' for 'optimize' pragma");
    if (Texts[3] != ")")
      CPPShInfoLogMsg("\")\" expected to end 'optimize' pragma");
  } else if (Name == "debug") {
    if (Count != 4)
      return CPPShInfoLogMsg("debug pragma syntax is incorrect");
    if (Texts[1] != "(")
      CPPShInfoLogMsg("\"(\" expected after 'debug' keyword");
  } else if (Name == "STDGL") {
    // The accepted form is `STDGL invariant ( all )`, five texts.
    if (Count != 5)
      return CPPShInfoLogMsg("STDGL pragma syntax is incorrect");
    if (Texts[1] != "invariant")
      return CPPShInfoLogMsg("\"invariant\" expected after 'STDGL' keyword");
    if (Texts[2] != "(")
      return CPPShInfoLogMsg("\"(\" expected after 'invariant' keyword");
    if (Texts[3] != "all")
      return CPPShInfoLogMsg("\"all\" expected after '(' for 'STDGL' pragma");
    if (Context.stage == 1)
      return;
    // Set before the closing parenthesis is checked, so it holds even if that one is reported.
    Context.invariantAll = true;
    if (Texts[4] != ")")
      CPPShInfoLogMsg("\")\" expected to end 'STDGL' pragma");
  } else if (Name == "GL_AMD_flat_varying") {
    if (Count != 1)
      return CPPShInfoLogMsg("GL_AMD_flat_varying pragma syntax is incorrect");
    Context.flatVaryingEnabled = true;
  }
}

/// The language was chosen before the preprocessor started; this only checks the line.
void CppStruct::readVersionDirective() {
  PpTokenValue Value;
  int Token = scan(Value);
  // This is reported, but the rest of the line is still read and takes effect.
  if (!atStart)
    CPPShInfoLogMsg("#version must occur before any other statement in the program");
  if (isAtEnd(Token))
    return CPPErrorToInfoLog("#version needs a version number");
  if (Token != PpToken::IntegerConstant)
    CPPErrorToInfoLog("#version must be followed by a number");
  version = Value.ival;
  // These versions need a second word, as in `#version 300 es`; others go straight on to the end
  // of the line.
  if (version == 300 || version == 310 || version == 320) {
    Token = scan(Value);
    if (Token != PpToken::Identifier || (Value.text != "es" && Value.text != "plus"))
      return CPPErrorToInfoLog("#version 300 must be followed by es identifier");
  }
  // From version 320 on these extensions belong to the language. setExtensionBehavior leaves
  // locked ones as they are.
  lockedExtensions = version >= 320 ? EsThreeTwoCoreSet : 0;
  Context.enabledExtensions |= lockedExtensions;
  // Behaviours are stored by the row's position in the table. The shift picks the bit of the
  // current stage: for stage 4 a mask of 16 gives 1.
  for (const ExtensionRow &Row : ExtensionTable)
    if (Row.ownBit & lockedExtensions && Row.stageMask >> Context.stage & 1)
      Context.extensionBehavior[&Row - ExtensionTable] = ExtensionEnable;
  if (!isAtEnd(scan(Value)))
    CPPErrorToInfoLog("#version is followed by spurious tokens");
}

void CppStruct::readExtensionDirective() {
  PpTokenValue Value;
  int Token = scan(Value);
  if (isAtEnd(Token))
    return CPPShInfoLogMsg("extension name not specified");
  if (Token != PpToken::Identifier)
    return CPPErrorToInfoLog("#extension must be followed by an extension identifier");
  // A name of 79 characters passes, one of 80 is refused.
  if (Value.text.size() > MaxExtensionName)
    return CPPErrorToInfoLog("extension name is truncated");
  // Kept as a copy because the scans for the colon and the behaviour reuse Value.
  std::string Name = Value.text.str().str();
  if (scan(Value) != ':')
    return CPPShInfoLogMsg("':' missing after extension name");
  if (scan(Value) != PpToken::Identifier)
    return CPPShInfoLogMsg("behavior for extension not specified");
  // Comes before the check for further tokens, so the behaviour is in force even when those are
  // reported.
  setExtensionBehavior(Name, Value.text);
  if (!isAtEnd(scan(Value)))
    CPPErrorToInfoLog("#extension is followed by spurious tokens.");
}

void CppStruct::setExtensionBehavior(StringRef Name, StringRef Behavior) {
  auto Code = StringSwitch<ExtensionBehavior>(Behavior)
                  .Case("require", ExtensionRequire)
                  .Case("enable", ExtensionEnable)
                  .Case("warn", ExtensionWarn)
                  .Default(ExtensionDisable);
  // An unknown behaviour is reported and then treated like `disable`.
  if (Code == ExtensionDisable && Behavior != "disable")
    CPPShInfoLogMsg("behavior '" + Behavior + "' is not supported");
  // Unlike the error functions, this doesn't raise ErrorCount.
  auto Warn = [&](const Twine &Text) {
    messageAt(Context.infoSink, InfoSink::Warning, Text, location);
  };
  auto IsForStage = [&](const ExtensionRow &Row) { return Row.stageMask >> Context.stage & 1; };
  /// Gives all rows of Bits the behaviour, and returns which they are.
  auto Apply = [&](uint64_t Bits) {
    uint64_t Changed = 0;
    for (const ExtensionRow &Row : ExtensionTable) {
      // Rows for other stages are left out of the result as well, so their bits never reach
      // enabledExtensions through it.
      if (!(Row.ownBit & Bits) || !IsForStage(Row))
        continue;
      Context.extensionBehavior[&Row - ExtensionTable] = Code;
      Changed |= Row.ownBit;
    }
    return Changed;
  };

  if (Name == "all") {
    if (Code == ExtensionRequire || Code == ExtensionEnable)
      return CPPShInfoLogMsg("extension 'all' cannot have 'require' or 'enable' behavior");
    for (const ExtensionRow &Row : ExtensionTable) {
      // What the version made part of the language can't be changed by `all`.
      if (Row.ownBit & lockedExtensions)
        continue;
      Context.extensionBehavior[&Row - ExtensionTable] = IsForStage(Row) ? Code : ExtensionDisable;
      if (IsForStage(Row))
        continue;
      Context.enabledExtensions &= ~Row.ownBit;
      Warn("extension 'all' can not be activated for current shader type");
    }
    // With `warn` the set of enabled extensions stays as it is for this stage; only the recorded
    // behaviour changes.
    if (Code == ExtensionDisable)
      Context.enabledExtensions = lockedExtensions;
    return;
  }

  const FrontEndState &State = getFrontEndState();
  // The name must be in the table and also be marked as supported at the same position in the
  // front end's state.
  const ExtensionRow *Row = find_if(ExtensionTable, [&](const ExtensionRow &Row) {
    return Name == Row.name && State.extensionSupport[&Row - ExtensionTable];
  });
  if (Row == std::end(ExtensionTable)) {
    std::string Text = ("extension '" + Name + "' is not supported").str();
    // Only `require` makes a missing extension an error. With the other behaviours it is a
    // warning, and the shader goes on.
    return Code == ExtensionRequire ? CPPShInfoLogMsg(Text) : Warn(Text);
  }
  // An extension that doesn't fit the stage or version, or is locked, is ignored without a
  // message.
  if (!IsForStage(*Row) || !(Row->versionMask & versionBit) || Row->ownBit & lockedExtensions)
    return;
  if (Code == ExtensionDisable) {
    // Apply records the new behaviour and returns the bits of the rows it reached; these are then
    // cleared together.
    Context.enabledExtensions &= ~Apply(Row->aliasBits);
    if (Name == "GL_EXT_shader_implicit_conversions")
      Context.treeBuilder.implicitConversions = false;
    return;
  }
  // `warn` comes here too, so it enables the extension just as `enable` and `require` do. Here the
  // implied rows are switched, while disabling goes by the aliases.
  Context.enabledExtensions |= Apply(Row->impliedBits);
  if (Name == "GL_TESSALY_shader_framebuffer_fetch_rate")
    Context.fragmentLayout.framebufferFetchRate = Context.fragmentLayout.forceSampleFrequency =
        true;
  else if (Name == "GL_EXT_shader_implicit_conversions")
    Context.treeBuilder.implicitConversions = true;
}
