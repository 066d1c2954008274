//===- ReadOnlyResources.cpp - What no stage of a program writes ----------===//
//
// Such buffers and images can be read through the texture unit, if the driver wants that.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Program/Link/Linker.h"
#include "Request/CompileData.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Module.h"

using namespace llvm;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

void Linker::markReadOnlyBuffersByName() {
  if (!mCompileData.EnableUseTextureForROSSBO ||
      (separateStages && stages[0].kind != Stage::Compute))
    return;
  ReadOnlySets<std::string> Sets;
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    classifyReadOnlyBuffers(stages[I].updater, Sets);
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    for (GL_SYMBOL &Buffer : stages[I].symbols[SymbolKind::BufferBlock])
      if (Sets.readOnly.count(Buffer.getName().str()))
        Buffer.flags |= RecordFlag::ReadOnly;
}

/// The keys of all resources of a kind, in all stages.
BindingKeys Linker::collectBindingKeys(uint32_t Kind) const {
  BindingKeys Keys;
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    for (const GL_SYMBOL &Symbol : stages[I].symbols[Kind])
      if (const GlobalVariable *Global = stages[I].module->getNamedGlobal(Symbol.getName()))
        Keys[Global] = uint64_t(Symbol.bindingSet) << 32 | Symbol.binding;
  return Keys;
}

void Linker::markReadOnlyBuffersByBinding() {
  constexpr uint32_t Needed = BindlessFlag::Textures | BindlessFlag::Buffers;
  if ((bindlessFlags & Needed) != Needed)
    return;
  BindingKeys Keys = collectBindingKeys(SymbolKind::BufferBlock);
  ReadOnlySets<uint64_t> Sets;
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    classifyReadOnlyBuffersByBinding(stages[I].updater, Sets, Keys);
  if (!mCompileData.EnableUseTextureForROSSBO || Sets.readOnly.empty())
    return;
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    Module &M = *stages[I].module;
    SmallVector<Metadata *, 8> Buffers;
    for (GL_SYMBOL &Buffer : stages[I].symbols[SymbolKind::BufferBlock]) {
      GlobalVariable *Global = M.getNamedGlobal(Buffer.getName());
      if (!Global || !Sets.readOnly.count(Keys.lookup(Global)))
        continue;
      Buffer.flags |= RecordFlag::ReadOnly;
      Buffers.push_back(ConstantAsMetadata::get(Global));
    }
    M.getOrInsertNamedMetadata(ModuleName::SymbolsRoBuffer)
        ->addOperand(MDNode::get(M.getContext(), Buffers));
  }
}

void Linker::markReadOnlyImages() {
  // Images share their slots with buffers. Without descriptors for both they are no textures.
  constexpr uint32_t Needed = BindlessFlag::Textures | BindlessFlag::Images | BindlessFlag::Buffers;
  if (!mCompileData.EnableUseTextureForROImage || (bindlessFlags & Needed) != Needed)
    return;
  BindingKeys Keys = collectBindingKeys(SymbolKind::Image);
  ReadOnlySets<uint64_t> Sets;
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    classifyReadOnlyImages(*stages[I].module, Sets, Keys);
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    Module &M = *stages[I].module;
    for (const GL_SYMBOL &Image : stages[I].symbols[SymbolKind::Image])
      if (GlobalVariable *Global = M.getNamedGlobal(Image.getName());
          Global && Sets.readOnly.count(Keys.lookup(Global)))
        M.getOrInsertNamedMetadata(ModuleName::ReadOnlyImage)
            ->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(Global)));
  }
}

} // namespace zcc
