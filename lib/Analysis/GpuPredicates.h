//===- GpuPredicates.h - Questions about single instructions --------------===//
//
// What an optimiser must know before it moves, merges, copies or deletes an
// instruction of the GPU. All answers come from the instruction and the lists of
// its module; a null or any other instruction gives false.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_GPUPREDICATES_H
#define ZGPU_ANALYSIS_GPUPREDICATES_H

#include "Foundation/Intrinsics.h"
#include "llvm/IR/Instruction.h"

namespace zgpu {

/// A call that goes when nobody uses its result, although it is declared with side effects.
inline bool isRemovableIntrinsicCall(const llvm::Instruction *I) {
  return Intrinsic::hasTrait(getIntrinsicID(I), Intrinsic::Removable);
}

/// A call that exchanges values with other fibers. Which ones take part depends on its place.
inline bool isSubgroupIntrinsicCall(const llvm::Instruction *I) {
  return Intrinsic::hasTrait(getIntrinsicID(I), Intrinsic::Subgroup);
}

/// A call that compares with the neighbours in the quad: a derivative, or a texture sample that
/// finds its level by one.
bool isDerivativeIntrinsicCall(const llvm::Instruction *I);

inline bool isAtomicIntrinsicCall(const llvm::Instruction *I) {
  return Intrinsic::hasTrait(getIntrinsicID(I), Intrinsic::Atomic);
}

/// What an atomic operation adds to memory, or changes there by exclusive or; null for all others.
const llvm::Value *getAtomicAddend(const llvm::Instruction &I);

/// Does an atomic operation leave memory as it is? Shaders read by `atomicAdd(x, 0)` and the like.
bool isAtomicRead(const llvm::Instruction &I);

/// Reads an image through the texture unit. The shader may write the same image by another name.
bool readsImageAsTexture(const llvm::Instruction *I);

/// A load or store of a storage buffer, by its named address space.
bool accessesNamedBuffer(const llvm::Instruction *I);

/// Writes memory that other invocations can see.
bool writesGlobalMemory(const llvm::Instruction *I);

/// Where an access goes. Equal places have the same values here once equal computations are joined.
struct AccessedPlace {
  const llvm::Value *Address = nullptr; ///< or the buffer or image
  const llvm::Value *Inside = nullptr;  ///< the index or the coordinates there
  explicit operator bool() const { return Address; }
  /// Each buffer has an address space. 0 for places that no pointer leads to.
  unsigned getSpace() const {
    auto *Pointer = llvm::dyn_cast<llvm::PointerType>(Address->getType());
    return Pointer ? Pointer->getAddressSpace() : 0;
  }
  bool operator==(const AccessedPlace &Other) const {
    return Address == Other.Address && Inside == Other.Inside;
  }
};

/// Null when I doesn't access memory, or calls something that nobody here knows.
AccessedPlace getAccessedPlace(const llvm::Instruction &I);

/// Loads from a constant buffer, at an address that is a constant.
bool isConstantBufferLocationLoad(const llvm::Instruction *I);

/// Does User need V as an address or an index?
bool isUsedAsAddressOrIndex(const llvm::Instruction *User, const llvm::Value *V);

/// The intrinsic that builds a map of 2 to 64 values of a type.
llvm::Function *getCreateMapDeclaration(unsigned numOfOp, llvm::Type *Element, llvm::Module *M);

} // namespace zgpu

#endif
