//===- SymbolLookups.h - Finding variables in the module's lists ----------===//

#ifndef ZGPU_FOUNDATION_SYMBOLLOOKUPS_H
#define ZGPU_FOUNDATION_SYMBOLLOOKUPS_H

#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Metadata.h"

namespace zgpu {

/// The variable with this symbol id in a list such as `zgpu.symbols.input`, or null. The first node
/// that still has its variable wins.
llvm::GlobalVariable *findSymbolGlobalById(const llvm::NamedMDNode *List, unsigned Id);

/// Where a uniform lives in a constant buffer: a node of `zrodeza_cb_locations`.
struct CBLocation {
  llvm::GlobalVariable *Global = nullptr;
  uint32_t cbSlot = 0;
  uint32_t Elements1To9[9] = {}; // as the module updater wrote them
  bool Element10 = false;
  uint32_t Element11 = 0, Element12 = 0;
};

/// Fills Location from Node. Words that the node doesn't have stay 0. Returns false when Node is
/// null or doesn't begin with a variable.
bool decodeCBLocation(const llvm::MDNode *Node, CBLocation &Location);

} // namespace zgpu

#endif
