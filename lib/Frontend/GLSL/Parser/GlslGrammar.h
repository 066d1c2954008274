//===- GlslGrammar.h - GLSL text to a tree --------------------------------===//
//
// Reads the texts of one compile: the predefined one, then the shader's own. What
// comes of them is in the parse context: the tree, the symbols, and the messages.
//
//   GlslGrammar Grammar(Context, PrecisionHigh);
//   if (!Grammar.parseShaderStrings(Preamble, /*UserSource=*/false) ||
//       !Grammar.parseShaderStrings(Shader, /*UserSource=*/true))
//     ...
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_PARSER_GLSLGRAMMAR_H
#define ZCC_FRONTEND_GLSL_PARSER_GLSLGRAMMAR_H

#include "llvm/ADT/ArrayRef.h"
#include <memory>

namespace zcc {

struct CppStruct;
class ParseContext;

class GlslGrammar {
public:
  /// The version of the context chooses the grammar. PrecisionHigh: fragment shaders have highp,
  /// and GL_FRAGMENT_PRECISION_HIGH is defined.
  GlslGrammar(ParseContext &Context, bool PrecisionHigh);
  ~GlslGrammar();
  GlslGrammar(const GlslGrammar &) = delete;
  GlslGrammar &operator=(const GlslGrammar &) = delete;

  /// Parses a text that consists of several strings. Macros that it defines are there for the next
  /// one. Returns whether the compile has no error so far.
  bool parseShaderStrings(llvm::ArrayRef<const char *> Strings, bool UserSource);

private:
  ParseContext &Context;
  std::unique_ptr<CppStruct> preprocessor;
};

} // namespace zcc

#endif
