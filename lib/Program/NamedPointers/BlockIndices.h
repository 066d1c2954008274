//===- BlockIndices.h - Which block of an array an access means -------------===//
//
// In an array of blocks that the shader indexes, front ends pass each address through a
// call that names the block:
//
//   %at = call i32 @llvm.zgpu.ssbo.index(i32 %offset, i32 %block, ...)
//   %p = inttoptr i32 %at to float addrspace(8388609)*
//
// This finds the block of every access, also behind phis and selects, and takes the
// calls out of the addresses.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_BLOCKINDICES_H
#define ZCC_PROGRAM_NAMEDPOINTERS_BLOCKINDICES_H

#include "Foundation/ResourceUsage.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/ValueHandle.h"

namespace zcc {

/// The address among the operands of an access; null when I is none that a named pointer can have.
llvm::Value *getAccessedPointer(const llvm::Instruction *I);

class BlockIndices {
public:
  /// Looks through all of M once.
  explicit BlockIndices(llvm::Module &M);

  /// An i32, or null when there is only one block.
  llvm::Value *getBlockIndex(const llvm::Instruction *Access) const;
  /// What the front end has noted about the resource, when one call leads to it.
  llvm::ArrayRef<zgpu::ResourceUsage> getUsage(const llvm::Instruction *Access) const;

private:
  struct Block {
    llvm::WeakTrackingVH Index;
    llvm::SmallVector<zgpu::ResourceUsage, 1> Usage;
  };
  void markAnchored(llvm::Instruction *Anchor);
  Block getBlock(llvm::Value *Address);

  llvm::DenseSet<llvm::Value *> Anchored;      ///< values that lead from such a call to an access
  llvm::DenseMap<llvm::Value *, Block> Blocks; ///< of the anchored values
  llvm::DenseMap<const llvm::Instruction *, Block> Accesses;
};

} // namespace zcc

#endif
