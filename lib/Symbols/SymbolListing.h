//===- SymbolListing.h - A stage's symbols, to be read --------------------===//

#ifndef ZCC_SYMBOLS_SYMBOLLISTING_H
#define ZCC_SYMBOLS_SYMBOLLISTING_H

#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/STLExtras.h"

namespace zcc {

/// Tells Print every record of the table, field by field. A line has at most 255 characters.
void dumpGlslSymbols(const StageSymbolTable &Table,
                     llvm::function_ref<void(llvm::StringRef)> Print);

} // namespace zcc

#endif
