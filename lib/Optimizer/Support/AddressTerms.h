//===- AddressTerms.h - An address as a sum ---------------------------------===//
//
// Byte offsets come as they were computed, `(i * 24 + 8) + (j << 2)`. Taken apart, they
// tell how they are aligned, and become element numbers without a shift:
//
//   AddressTerms Terms = decomposeAddressTerms(Offset);       // 8 + 24 * i + 4 * j
//   Value *Element = emitAddressInUnits(Builder, Terms, 2);   // 2 + 6 * i + j
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_ADDRESSTERMS_H
#define ZGPU_OPTIMIZER_SUPPORT_ADDRESSTERMS_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"

namespace zgpu {

/// The offset and the terms, each a value times its scale. All arithmetic wraps at 32 bits.
struct AddressTerms {
  uint32_t Offset = 0;
  llvm::SmallVector<std::pair<llvm::Value *, uint32_t>, 8> Terms; ///< each value once

  bool isConstant() const { return Terms.empty(); }
  /// Do all terms move by multiples of Divisor, a power of two?
  bool moveBy(uint32_t Divisor) const;
};

/// Address is an integer or a pointer.
AddressTerms decomposeAddressTerms(llvm::Value *Address, const llvm::DataLayout &DL);

/// The sum as an i32.
llvm::Value *emitAddressOffset(llvm::IRBuilderBase &Builder, const AddressTerms &Address);

/// The sum divided by 2 ^ Log2Unit, rounded down.
llvm::Value *emitAddressInUnits(llvm::IRBuilderBase &Builder, AddressTerms Address,
                                unsigned Log2Unit);

} // namespace zgpu

#endif
