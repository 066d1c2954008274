//===- BuiltinVariables.h - The variables of the language -----------------===//

#ifndef ZCC_FRONTEND_GLSL_BUILTINS_BUILTINVARIABLES_H
#define ZCC_FRONTEND_GLSL_BUILTINS_BUILTINVARIABLES_H

#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zcc {

class SymbolTable;

/// Declares a built-in variable or constant in the lowest level of the table, when the shader's
/// version and stage have one of that name.
bool declareBuiltinVariable(SymbolTable &Table, llvm::StringRef Name);

/// What the preprocessor reads before the shader: a macro for each extension.
const char *getPreambleText(bool IsVulkan, int32_t Version);

} // namespace zcc

#endif
