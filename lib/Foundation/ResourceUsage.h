//===- ResourceUsage.h - Which descriptors an instruction may touch ---------===//
//
// Texture lookups, accesses to buffers and images, and what computes their addresses
// carry the mark `resource_usage`: a node for each resource. Whoever replaces such an
// instruction passes the mark on, or the driver misses a resource.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_RESOURCEUSAGE_H
#define ZGPU_FOUNDATION_RESOURCEUSAGE_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class CallInst;
class Instruction;
class MDNode;
class Module;
} // namespace llvm

namespace zgpu {

struct ResourceUsage {
  uint32_t bindlessIndex = 0;       ///< the descriptor set
  uint32_t descriptorSetOffset = 0; ///< the first slot in it
  uint32_t descriptorStride = 0;    ///< descriptors for each resource
  uint32_t samplerSetOffset = 0;    ///< the slot of the sampler; 0 without one
  uint32_t descriptorCount = 0;     ///< more than one where the shader chooses; 0 counts as 1
  uint32_t readwriteMask = 0;       ///< 1: only read
  uint32_t slotType = 0;            ///< 1: texture
  uint32_t elementType = 0;
  uint32_t bindingAttribute = 0;
};

/// In place of the mark that the instruction has. Without records it keeps that one.
void setResourceUsageMetadata(llvm::Instruction &I, llvm::ArrayRef<ResourceUsage> Usage);

/// None when the instruction has no such mark, or a broken one.
llvm::SmallVector<ResourceUsage, 1> getResourceUsageMetadata(const llvm::Instruction &I);

/// Passes mark and source line on. Returns whether Source has a mark.
bool copyResourceUsageMetadata(const llvm::Instruction &Source, llvm::Instruction &Destination);

/// LLVM takes the mark off a call that it moves out of a branch or joins with another one. So the
/// module keeps a list of all marks from before.
void listResourceUsage(llvm::Module &M);

/// The listed records of what a call without a mark may touch.
llvm::SmallVector<const llvm::MDNode *, 2> findListedUsage(const llvm::CallInst &Call);

} // namespace zgpu

#endif
