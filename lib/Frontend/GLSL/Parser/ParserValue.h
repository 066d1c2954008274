//===- ParserValue.h - What the GLSL parsers know of a symbol -------------===//
//
// Every token and every symbol of the grammars has one. The parser copies it about
// all the time, so types are held by pointer: a rule that changes a type changes the
// record of the symbol that it came from.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_PARSER_PARSERVALUE_H
#define ZCC_FRONTEND_GLSL_PARSER_PARSERVALUE_H

#include "Frontend/GLSL/Semantics/SymbolTable.h"

namespace zcc {

struct ParsedType;
struct TypeKeyword;

struct ParserValue {
  /// Where it stands: string number in the high half, line in the low half.
  uint32_t line = 0;
  union {
    int32_t i = 0; ///< a literal, a size, or a code
    float f;
    Operator op;
    uint32_t precision;
  };
  /// The name, in the pool.
  llvm::StringRef string;
  union {
    SymbolBase *symbol = nullptr; ///< what the scanner found for the name
    const TypeKeyword *keyword;
    FunctionSymbol *function; ///< of a prototype or call
    TypeList *typeList;       ///< members, or qualifiers
    PoolUIntVector *dims;     ///< of an array, the outermost first
    GlslType *glslType;       ///< of a parameter, member or qualifier
  };
  /// An expression, declaration or statement. Null when it does nothing.
  IntermNode *intermNode = nullptr;
  /// The else branch; the step of a for loop.
  IntermNode *secondNode = nullptr;
  ParsedType *type = nullptr;

  TypedNode *getTyped() const { return intermNode ? intermNode->getAsTyped() : nullptr; }
};

} // namespace zcc

#endif
