//===- SymbolLookups.h - Finding variables in the module's lists ----------===//

#ifndef ZGPU_FOUNDATION_SYMBOLLOOKUPS_H
#define ZGPU_FOUNDATION_SYMBOLLOOKUPS_H

#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Metadata.h"

namespace zgpu {

/// The variable with this symbol id in a list such as `zgpu.symbols.input`, or null. The first node
/// that still has its variable wins.
llvm::GlobalVariable *findSymbolGlobalById(const llvm::NamedMDNode *List, unsigned Id);

/// Where a uniform lives in a constant buffer: a node of `zrodeza_cb_locations`, which holds the
/// variable and these words in their order.
struct CBLocation {
  llvm::GlobalVariable *Global = nullptr;
  uint32_t cbSlot = 0; ///< the buffer; bit 27 marks the variable of a whole block
  uint32_t MemberIndex = 0;
  uint32_t Offset = 0; ///< in bytes; NotPlaced for a uniform that the linker has yet to place
  uint32_t Word3 = 0;
  uint32_t BufferSize = 0; ///< in bytes
  uint32_t DescriptorSet = 0;
  uint32_t BindlessIndex = 0;
  uint32_t Binding = 0;
  uint32_t InlineForm = 0; ///< 11: the buffer's data lie in memory, without a descriptor
  uint32_t DescriptorStride = 0;
  bool HasDynamicOffset = false;
  uint32_t DynamicOffset = 0, LastDynamicOffset = 0; ///< which ones: the second is for arrays

  static constexpr uint32_t WholeBlock = 1u << 27;
  static constexpr uint32_t NotPlaced = 0xFFFFFFFF;
  uint32_t getSlot() const { return cbSlot & ~WholeBlock; }
};

/// Fills Location from Node. Words that the node doesn't have stay 0. Returns false when Node is
/// null or doesn't begin with a variable.
bool decodeCBLocation(const llvm::MDNode *Node, CBLocation &Location);
/// The node for a location. The caller puts it into the list.
llvm::MDNode *writeCBLocationNode(const CBLocation &Location);

} // namespace zgpu

#endif
