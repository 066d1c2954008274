//===- KernelResourceIDs.h - The slots of a kernel's images and samplers --===//
//
// Kernels get images and samplers as arguments. The GPU reads them from slots, which are
// counted for each kind, in the order of the arguments:
//
//   kernel void k(read_only image2d_t a, write_only image2d_t b, sampler_t s, ...)
//                            texture 0,               image 0,     sampler 0
//
// A sampler that the kernel's source writes as a number gets a slot behind those of the
// arguments. The list `opencl_resource_usage` tells the driver what to put where.
//
// A function that a kernel calls gets the slots as numbers, in the place of the pointers.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_LOWERING_KERNELRESOURCEIDS_H
#define ZGPU_OPTIMIZER_LOWERING_KERNELRESOURCEIDS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// What is behind a PHI, casts and indices.
llvm::Value *lookThroughImage(llvm::Value *V);

/// The sampler of an access, or null.
const llvm::Value *getSamplerOperand(const llvm::CallInst &Call);

class KernelResourceIDs {
public:
  /// For a function of a kernel module. When it is a kernel, its arguments and samplers get slots.
  explicit KernelResourceIDs(llvm::Function &F);

  /// The operand that tells the instruction in the place of Call where its image is: a slot, or a
  /// vector with those of the texture, its sampler and its weights.
  llvm::Value *getResourceOperand(llvm::CallInst &Call) const;

  /// Loads of constants and blocks name their buffer or image by its slot.
  void rewriteResourceOperand(llvm::CallInst &Call) const;

  /// Tells the driver, and the functions that a kernel calls. Comes when all accesses are lowered.
  void publish();

private:
  enum ResourceKind { Sampler, Texture, UAV, Pointer, NumKinds };
  uint32_t allocSlot(ResourceKind Kind, unsigned Count = 1);
  void assignSlots();
  void assignArgument(llvm::Argument &A, bool IsPromoted);
  void assignSamplerLiteral(const llvm::CallInst &Call);
  llvm::Value *getResourceId(llvm::Value *V, llvm::Instruction *Before) const;
  void passOn(llvm::Argument &A, uint32_t ID);

  llvm::Function &F;
  const bool IsKernel;
  bool IsGiven = false; ///< the module brings the list
  uint32_t NextSlot[NumKinds] = {};
  llvm::DenseMap<const llvm::Value *, uint32_t> IDs; ///< of arguments and sampler literals
  llvm::SmallVector<uint32_t, 8> SamplerLiterals;    ///< slot, descriptor, and so on
};

} // namespace zgpu

#endif
