//===- KnownBits.h - How large ids can be ---------------------------------===//
//
// LLVM doesn't know that the number of a fiber is below the size of a sub-group, or
// that of a work group below what the driver dispatches. The module says how large
// they get.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_KNOWNBITS_H
#define ZGPU_ANALYSIS_KNOWNBITS_H

#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/KnownBits.h"

namespace zgpu {

/// Sets Size to the number of fibers of a sub-group. Returns false when nobody has fixed it, and
/// the largest possible size was taken.
bool getSubgroupSize(const llvm::Module &M, unsigned &Size);

/// The fibers that a reduction over clusters adds up. A cluster that is larger than the sub-group
/// is the whole one. Sizes that modules mustn't have become those that the GPU has.
unsigned getClusterSize(const llvm::CallInst &Reduction);

/// One more than the largest value that I can have, for ids and counts of bits; 0 when nobody
/// knows.
uint64_t getValueLimit(const llvm::Instruction &I);

/// What LLVM and we together know about the bits of an integer.
llvm::KnownBits gpuKnownBits(const llvm::Value *V, const llvm::DataLayout &DL);

/// How large an index gets. Shaders limit many themselves, or choose them from a few.
llvm::ConstantRange getIndexRange(const llvm::Value *V, const llvm::DataLayout &DL,
                                  unsigned Depth = 0);

} // namespace zgpu

#endif
