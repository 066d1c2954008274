//===- TokenStream.h - Recorded tokens -------------------------------------===//
//
// The body of a macro, or an argument of its call. Many readers can be in one
// stream at a time, each with a position of its own.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_PARSER_PREPROCESSOR_TOKENSTREAM_H
#define ZCC_FRONTEND_GLSL_PARSER_PREPROCESSOR_TOKENSTREAM_H

#include "Frontend/GLSL/Parser/Preprocessor/PpTokens.h"
#include <string>
#include <vector>

namespace zcc {

class TokenStream {
public:
  void recordToken(int Token, const PpTokenValue &Value) {
    Texts.append(Value.text.data(), Value.text.size());
    Tokens.push_back({Token, Value.ival, Value.afterBlank, Texts.size()});
  }

  size_t size() const { return Tokens.size(); }
  int getToken(size_t Position) const { return Tokens[Position].Token; }
  llvm::StringRef getText(size_t Position) const {
    size_t Begin = Position ? Tokens[Position - 1].TextEnd : 0;
    return llvm::StringRef(Texts).slice(Begin, Tokens[Position].TextEnd);
  }

  int readToken(size_t Position, PpTokenValue &Value) const {
    Value.text = getText(Position);
    Value.ival = Tokens[Position].Ival;
    Value.afterBlank = Tokens[Position].AfterBlank;
    return Tokens[Position].Token;
  }

  /// Whether both hold the same tokens with the same spellings and blanks.
  bool operator==(const TokenStream &Other) const {
    if (Texts != Other.Texts || Tokens.size() != Other.Tokens.size())
      return false;
    for (size_t I = 0; I != Tokens.size(); ++I)
      if (Tokens[I].Token != Other.Tokens[I].Token || Tokens[I].TextEnd != Other.Tokens[I].TextEnd)
        return false;
    return true;
  }

private:
  struct Record {
    int Token;
    int32_t Ival;
    bool AfterBlank;
    size_t TextEnd;
  };
  std::vector<Record> Tokens;
  std::string Texts;
};

} // namespace zcc

#endif
