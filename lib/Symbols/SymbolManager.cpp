//===- SymbolManager.cpp - All symbols of one shader -----------------------===//

#include "Symbols/SymbolManager.h"
#include <cassert>

namespace zcc {

Symbol *SymbolManager::createSymbol(const SymbolType &Type, unsigned Identifier) {
  AllSymbols.push_back(std::make_unique<Symbol>(Type, Identifier));
  return AllSymbols.back().get();
}

std::vector<Symbol *> &SymbolManager::getSymbolList(uint32_t Kind) {
  assert(Kind < NumSymbolKinds && "unsupported symbol type");
  return Lists[Kind];
}

} // namespace zcc
