//===- BuiltinFunctions.h - The functions of the language -----------------===//

#ifndef ZCC_FRONTEND_GLSL_BUILTINS_BUILTINFUNCTIONS_H
#define ZCC_FRONTEND_GLSL_BUILTINS_BUILTINFUNCTIONS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/StringRef.h"

namespace zcc {

struct HighpFunctionMasks;
class SymbolTable;

/// What the functions that become one operator have in common.
struct BuiltinOperator {
  /// The driver's bit that forces it to high precision; null when there is none.
  uint32_t HighpFunctionMasks::*Mask = nullptr;
  int Bit = 0;
  /// Parameters that it writes.
  unsigned FirstOut = 0, NumOut = 0;
  bool writes(unsigned Parameter) const { return Parameter - FirstOut < NumOut; }
};
const llvm::DenseMap<uint32_t, BuiltinOperator> &getBuiltinOperators();

/// Declares the built-in function that a mangled name calls, in the lowest level of the table.
/// True when the shader may have such a function; the caller then searches that level again.
bool lookupBuiltinFunction(SymbolTable &Table, llvm::StringRef Name);

/// Whether a shader may not have a function of this name. Extensions has a bit for each that is on.
bool isReservedFunction(const SymbolTable &Table, llvm::StringRef Name, uint64_t Extensions);

} // namespace zcc

#endif
