//===- AddressTerms.h - An address as a sum ---------------------------------===//
//
// Byte offsets come as they were computed, `(i * 24 + 8) + (j << 2)`. Taken apart, they
// tell how they are aligned: 8 + 24 * i + 4 * j. `AddressOffsets.h` puts them together again.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ADDRESSTERMS_H
#define ZGPU_ANALYSIS_ADDRESSTERMS_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Value.h"

namespace zgpu {

/// The offset and the terms, each a value times its scale. The sum wraps at 32 bits. Its numbers
/// have more, since an index of 32 bits must be whole again when they are divided by the size of an
/// element.
struct AddressTerms {
  uint64_t Offset = 0;
  llvm::SmallVector<std::pair<llvm::Value *, uint64_t>, 8> Terms; ///< each value once
  /// What divides the sizes of all elements that indices count, as a power of two. Indices wrap, so
  /// terms that are divided by more can give another upper part than the whole sum.
  unsigned Log2Unit = 32;

  bool isConstant() const { return Terms.empty(); }
  /// Do all terms move by multiples of Divisor, a power of two?
  bool moveBy(uint64_t Divisor) const;
};

/// Address is an integer or a pointer. Who only computes it again names the unit in which he
/// counts, as a power of two: a sum of units that others read, too, stays whole then, since it is
/// there already.
AddressTerms decomposeAddressTerms(llvm::Value *Address, const llvm::DataLayout &DL,
                                   llvm::Optional<unsigned> Log2Counted = llvm::None);

} // namespace zgpu

#endif
