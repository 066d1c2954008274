//===- ModuleNames.h - What stands in a module, by name -------------------===//
//
// Front ends, linker and code generator agree on these names and on nothing else:
//
//   M.getOrInsertNamedMetadata(ModuleName::SymbolsConst)
//
// ModuleNames.def has a line on each, and the form that checkers hold it to.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_MODULENAMES_H
#define ZGPU_FOUNDATION_MODULENAMES_H

#include "llvm/ADT/StringRef.h"

namespace zgpu::ModuleName {

#define MODULE_GLOBAL(Id, Name) constexpr llvm::StringLiteral Id = Name;
#define MODULE_FUNCTION(Id, Name) constexpr llvm::StringLiteral Id = Name;
#define MODULE_LIST(Id, Name, ...) constexpr llvm::StringLiteral Id = Name;
#define MODULE_FLAG(Id, Name) constexpr llvm::StringLiteral Id = Name;
#define INSTRUCTION_MARK(Id, Name, ...) constexpr llvm::StringLiteral Id = Name;
#include "Foundation/ModuleNames.def"

} // namespace zgpu::ModuleName

#endif
