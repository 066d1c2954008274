/*
 * Keeps the list in the module's named metadata: each call of addUnaliasedBuffer appends a node of
 * two i32 numbers, and getUnaliasedBuffers returns them in that order, duplicates included. A
 * module without the list gives an empty result.
 */
#include "Foundation/UnaliasedBuffers.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

void addUnaliasedBuffer(Module &M, BufferPlace Place) {
  auto GetNumber = [&](uint32_t Number) {
    return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(M.getContext()), Number));
  };
  M.getOrInsertNamedMetadata(ModuleName::UnaliasedBuffers)
      ->addOperand(MDNode::get(M.getContext(), {GetNumber(Place.Heap), GetNumber(Place.Number)}));
}

SmallVector<BufferPlace, 4> getUnaliasedBuffers(const Module &M) {
  SmallVector<BufferPlace, 4> Places;
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::UnaliasedBuffers))
    for (const MDNode *Node : List->operands()) {
      // Heap comes first, as the writer has it. A node that lacks either number is skipped.
      const auto Heap = getIntOperand(Node, 0), Number = getIntOperand(Node, 1);
      if (Heap && Number)
        Places.push_back({*Heap, *Number});
    }
  return Places;
}

} // namespace zgpu
