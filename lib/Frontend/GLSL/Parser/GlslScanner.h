//===- GlslScanner.h - Preprocessed text to tokens of the grammars --------===//
//
// Takes one preprocessed token after the other and tells the parser what it is. A
// name is a TYPE_NAME when it names a structure and no type stands before it:
//
//   struct S { float a; };
//   S S;                     TYPE_NAME IDENTIFIER SEMICOLON
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_PARSER_GLSLSCANNER_H
#define ZCC_FRONTEND_GLSL_PARSER_GLSLSCANNER_H

#include "Frontend/GLSL/Parser/ParserValue.h"

namespace zcc {

struct CppStruct;
class ParseContext;

/// Which default precision a type without a qualifier has.
enum TypePrecision : uint8_t {
  High,
  Float,
  Int,
  OpaqueFloat,   ///< Float, unless the driver asks for high precision of uniforms
  OpaqueInt,     ///< the same with Int
  OpaqueByStage, ///< the same, but Float in fragment shaders in any case
};

/// A row of TypeKeywords.def.
struct TypeKeyword {
  llvm::StringLiteral word;
  uint8_t basicType, size, matrixRows;
  TypePrecision precision;
  bool hasDefault;
  llvm::StringLiteral vulkanMessage, vulkanToken;
  uint64_t extensions;
  llvm::StringLiteral extensionToken;
};

class GlslScanner {
public:
  GlslScanner(ParseContext &Context, CppStruct &Preprocessor, bool Es3Grammar)
      : Context(Context), Preprocessor(Preprocessor), Es3Grammar(Es3Grammar) {}

  /// The code of the next token; 0 at the end of the text, and behind an error that ends it.
  int lex(ParserValue &Value);

  llvm::StringRef getTokenText() const { return TokenText; }

private:
  int lexWord(ParserValue &Value);
  bool isCall();
  int classifyIdentifier(ParserValue &Value);
  int lexNumber(ParserValue &Value);
  int scanIntegerConstant(ParserValue &Value);
  int lexOperator(ParserValue &Value);
  int fail(const char *Message);
  int failAtCharacter();

  ParseContext &Context;
  CppStruct &Preprocessor;
  bool Es3Grammar;
  bool InFields = false;       ///< behind a dot: the next name is a member
  int Nesting = 0;             ///< open brackets of all kinds
  int InitializerNesting = -1; ///< where a declaration has an initialiser; -1 outside of them
  int SizeNesting = -1;        ///< where a type or variable has its array size; -1 outside of them
  bool SizeInParen = false;    ///< is the array size one of a parameter?
  llvm::StringRef Rest;        ///< of the preprocessed token
  llvm::StringRef TokenText;
};

} // namespace zcc

#endif
