//===- SymbolManager.h - All symbols of one shader -------------------------===//

#ifndef ZCC_SYMBOLS_SYMBOLMANAGER_H
#define ZCC_SYMBOLS_SYMBOLMANAGER_H

#include "Symbols/DriverSymbols.h"
#include "Symbols/Symbol.h"
#include <memory>

namespace zcc {

/// Makes and owns the symbols, and keeps a list for each kind in which the front end has entered
/// them. The lists keep their order.
class SymbolManager {
public:
  SymbolManager() = default;
  SymbolManager(const SymbolManager &) = delete;
  SymbolManager &operator=(const SymbolManager &) = delete;

  Symbol *createSymbol(const SymbolType &Type, unsigned Identifier);
  /// In the order in which they were made.
  const std::vector<std::unique_ptr<Symbol>> &getAllSymbols() const { return AllSymbols; }

  /// Kind is a SymbolKind.
  std::vector<Symbol *> &getSymbolList(uint32_t Kind);

  void addInputSymbol(Symbol *S) { add(SymbolKind::Input, S); }
  void addOutputSymbol(Symbol *S) { add(SymbolKind::Output, S); }
  void addUniformBlockSymbol(Symbol *S) { add(SymbolKind::UniformBlock, S); }
  void addDefaultUniform(Symbol *S) { add(SymbolKind::Uniform, S); }
  void addSampler(Symbol *S) { add(SymbolKind::Sampler, S); }
  void addNamedConstantSymbol(Symbol *S) { add(SymbolKind::NamedConstant, S); }
  void addImage(Symbol *S) { add(SymbolKind::Image, S); }
  void addAtomicCounter(Symbol *S) { add(SymbolKind::AtomicCounter, S); }
  void addStorageBuffer(Symbol *S) { add(SymbolKind::BufferBlock, S); }
  void addUniformSubElementSymbol(Symbol *S) { add(SymbolKind::UniformSubElement, S); }
  void addBufferSubElementSymbol(Symbol *S) { add(SymbolKind::BufferSubElement, S); }
  void addUniformBlockArraySymbol(Symbol *S) { add(SymbolKind::UniformBlockArray, S); }
  void addStorageBufferArray(Symbol *S) { add(SymbolKind::BufferBlockArray, S); }
  void addPatchInput(Symbol *S) { add(SymbolKind::PatchInput, S); }
  void addPatchOutput(Symbol *S) { add(SymbolKind::PatchOutput, S); }
  void addBuiltinInput(Symbol *S) { add(SymbolKind::BuiltInInput, S); }
  void addBuiltinOutput(Symbol *S) { add(SymbolKind::BuiltInOutput, S); }
  void addUnknownSymbol(Symbol *S) { add(SymbolKind::Unknown, S); }

  // How many slots the front end has given out. It reads and advances them itself.
  uint32_t mInputSlotCount = 0, mOutputSlotCount = 0;
  uint32_t mPatchInputSlotCount = 0, mPatchOutputSlotCount = 0;
  uint32_t mDefaultMemberCount = 0; ///< locations of loose uniforms
  uint32_t mUniformBlockCount = 0, mStorageBlockCount = 0;
  uint32_t mNextConstantSlot = 0; ///< of constants, by components
  uint32_t mNextSampler = 0;
  uint32_t mNextTextureSlot = 0;
  uint32_t mAtomicCounterCount = 0;
  uint32_t mAccelerationStructureCount = 0;

  uint32_t getNextSampler() const { return mNextSampler; }

private:
  void add(uint32_t Kind, Symbol *S) { Lists[Kind].push_back(S); }

  std::vector<Symbol *> Lists[NumSymbolKinds];
  std::vector<std::unique_ptr<Symbol>> AllSymbols;
};

} // namespace zcc

#endif
