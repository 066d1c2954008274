//===- PpTokens.h - What the preprocessor reads ----------------------------===//

#ifndef ZCC_FRONTEND_GLSL_PARSER_PREPROCESSOR_PPTOKENS_H
#define ZCC_FRONTEND_GLSL_PARSER_PREPROCESSOR_PPTOKENS_H

#include "llvm/ADT/SmallString.h"
#include <cstdint>

namespace zcc {

/// Codes of tokens. A character is a token by its own code.
namespace PpToken {
enum : int {
  EndOfInput = -1,
  EndOfLine = '\n',
  Blank = ' ',
#define PP_TOKEN(Code, Name, Spelling) Name = Code,
#include "Frontend/GLSL/Parser/Preprocessor/PpTokens.def"
};
} // namespace PpToken

/// Does a directive end here?
constexpr bool isAtEnd(int Token) {
  return Token == PpToken::EndOfLine || Token == PpToken::EndOfInput;
}

/// What comes with a token.
struct PpTokenValue {
  /// The spelling; of a string literal what stands between the quotes.
  llvm::SmallString<128> text;
  /// The value of an integer constant. In a macro's body: which parameter a name is, from 1 on.
  int32_t ival = 0;
  /// Blanks or comments stand in front of the token.
  bool afterBlank = false;
};

/// The operator that Text begins with: its code and length. A single character is its own code.
struct PpOperator {
  int Token;
  unsigned Length;
};
PpOperator matchOperator(const char *Text);

} // namespace zcc

#endif
