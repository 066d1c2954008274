//===- CppStruct.h - The GLSL preprocessor ---------------------------------===//
//
// Gives the scanner one token after the other, with directives executed and macros
// expanded:
//
//   #define HALF(x) ((x) * 0.5)
//   float a = HALF(b);            ->  float a = ( ( b ) * 0.5 ) ;
//
// Tokens come from a stack of inputs: the shader's text at the bottom, above it the
// bodies of the macros that are being expanded, and their arguments. The end of a
// line is a token only for directives, and they never read beyond it. So all that
// a directive reports has its own line.
//
// Macros and open #if groups outlive a text: the predefined one is read first, then
// the shader's own.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_PARSER_PREPROCESSOR_CPPSTRUCT_H
#define ZCC_FRONTEND_GLSL_PARSER_PREPROCESSOR_CPPSTRUCT_H

#include "Frontend/GLSL/Parser/Preprocessor/TokenStream.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/ADT/Twine.h"
#include <memory>

namespace zcc {

class ParseContext;

struct MacroRecord {
  TokenStream body;
  std::vector<std::string> params;
  /// Defined with a parenthesis right behind its name. Such a macro is expanded only in a call.
  bool hasParameterList = false;
  /// It is being expanded; its own name stays as it is meanwhile.
  bool busy = false;
};

/// White space within a line.
inline bool isBlank(char C) { return C == ' ' || C == '\t' || C == '\v' || C == '\f'; }

struct CppStruct {
  /// precisionHigh: fragment shaders have highp.
  CppStruct(ParseContext &Context, bool Es3Grammar, bool PrecisionHigh);

  /// Begins a text that consists of several strings. UserSource: the shader's own text.
  void setInput(llvm::ArrayRef<const char *> Strings, bool UserSource);

  /// The spelling of the next token; empty at the end of the text. It stays valid until the next
  /// call.
  llvm::StringRef readTokenText();

  /// Where the token stands that was read last: string number in the high half, line in the low.
  uint32_t location = 1;
  /// Lets #extension follow other tokens.
  bool relaxedExtensionPlacement = false;
  /// Whether a token was read from the current text.
  bool tokensDelivered = false;
  /// The version of the language; #version replaces it.
  int32_t version;

private:
  /// One input of the stack: the text, recorded tokens, or what ends an argument.
  struct InputSource {
    std::shared_ptr<const TokenStream> Stream; ///< null for the text and for the end of an argument
    size_t Next = 0;
    std::shared_ptr<MacroRecord> Macro; ///< whose body this is
    std::vector<std::shared_ptr<const TokenStream>> Args;
    bool IsEndMark = false;
  };
  void pushTokenStream(std::shared_ptr<const TokenStream> Stream);

  // Scanner.cpp: characters to tokens.
  int scan(PpTokenValue &Value);
  int scanText(PpTokenValue &Value);
  int scanSplitToken(PpTokenValue &Value);
  int scanToken(PpTokenValue &Value);
  int scanIdentifier(PpTokenValue &Value);
  int scanNumber(PpTokenValue &Value);
  int scanNumberFraction(PpTokenValue &Value, const char *Begin);
  void readIntegerValue(PpTokenValue &Value);
  int scanString(PpTokenValue &Value);
  const char *getLineEnd(const char *At) const;
  void takeLineEnd(const char *Behind);
  void skipBlockComment();
  void skipLineComment();
  void skipLine();
  bool isInText() const { return Inputs.size() == 1; }

  // Macros.cpp
  void defineMacro();
  bool readParameters(MacroRecord &Parsed, llvm::StringRef Name);
  void undefineMacro();
  bool isDefined(llvm::StringRef Name) const;
  /// Whether Name was replaced. Its expansion is then the next input. `__LINE__` and its like
  /// aren't replaced: Token and Value become the number.
  bool expandMacro(int &Token, PpTokenValue &Value);
  bool findOpeningParenthesis();
  bool collectArguments(InputSource &Call, llvm::StringRef Name);
  std::shared_ptr<const TokenStream> prescanArgument(std::shared_ptr<const TokenStream> Argument);
  void finishInput();

  // Directives.cpp
  void readDirective();
  void readLineDirective();
  void readErrorDirective();
  void readPragmaDirective();
  void handlePragma(llvm::ArrayRef<std::string> Texts);
  void readVersionDirective();
  void readExtensionDirective();
  void setExtensionBehavior(llvm::StringRef Name, llvm::StringRef Behavior);

  // Conditionals.cpp
  void readIfDirective();
  bool readCondition();
  void readIfdefDirective(bool Defined);
  void readElseDirective(bool IsElif);
  void readEndifDirective();
  void openGroup();
  bool skipToDirective();
  void skipConditionalText(bool MatchElse);
  int evalExpression(int Token, int MinPrecedence, int32_t &Result, bool &Error,
                     PpTokenValue &Value, bool Quiet);
  bool expandInCondition(int &Token, bool &Error, PpTokenValue &Value);
  int evalOperand(int Token, int32_t &Result, bool &Error, PpTokenValue &Value, bool Quiet);
  int evalDefined(int32_t &Result, bool &Error, PpTokenValue &Value);

  void CPPErrorToInfoLog(const llvm::Twine &Message, llvm::StringRef Token = "");
  void CPPShInfoLogMsg(const llvm::Twine &Message);
  void checkEndOfInput();

  ParseContext &Context;
  bool Es3Grammar;
  uint32_t versionBit; ///< of ExtensionTable's version masks; 0 for versions that it doesn't know
  bool userSource = false;

  // The text. Strings are joined; StringEnds tells where each but the last ends.
  std::string Joined;
  std::vector<const char *> StringEnds;
  unsigned stringIndex = 0;
  const char *data = "";

  std::vector<InputSource> Inputs;
  llvm::StringMap<std::shared_ptr<MacroRecord>> macros;
  PpTokenValue Current;

  bool InDirective = false;    ///< the end of the line ends all reading
  bool keepBlanks = false;     ///< a macro's body is being read: blanks are tokens
  bool AtLineStart = true;     ///< a `#` begins a directive
  bool atStart = true;         ///< nothing but blanks and comments so far
  bool sawToken = false;       ///< a token outside of #if groups was delivered
  bool HasBackslash = false;   ///< lines may go on
  unsigned ExpansionDepth = 0; ///< arguments inside arguments
  unsigned OperandDepth = 0;
  unsigned ReplayedTokens = 0;
  unsigned ErrorCount = 0;

  /// For each open #if group whether its #else was met.
  std::vector<bool> elseSeen;
  uint64_t lockedExtensions = 0;
};

} // namespace zcc

#endif
