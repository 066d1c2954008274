//===- BuiltinFunctions.h - The functions of the language -----------------===//

#ifndef ZCC_FRONTEND_GLSL_BUILTINS_BUILTINFUNCTIONS_H
#define ZCC_FRONTEND_GLSL_BUILTINS_BUILTINFUNCTIONS_H

#include "llvm/ADT/StringRef.h"

namespace zcc {

class SymbolTable;

/// Declares the built-in function that a mangled name calls, in the lowest level of the table.
/// True when the shader may have such a function; the caller then searches that level again. With
/// TestOnly nothing is declared: it is asked whether a shader may not define a function of this
/// name.
bool lookupBuiltinFunction(SymbolTable &Table, llvm::StringRef Name, bool TestOnly);

} // namespace zcc

#endif
