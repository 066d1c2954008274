//===- AddressOffsets.h - A sum of address terms as code ------------------===//
//
// Byte offsets that were taken apart become element numbers without a shift:
//
//   AddressTerms Terms = decomposeAddressTerms(Offset, DL);   // 8 + 24 * i + 4 * j
//   Value *Element = emitAddressInUnits(Builder, Terms, 2);   // 2 + 6 * i + j
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_ADDRESSOFFSETS_H
#define ZGPU_OPTIMIZER_SUPPORT_ADDRESSOFFSETS_H

#include "Analysis/AddressTerms.h"
#include "llvm/IR/IRBuilder.h"

namespace zgpu {

/// The sum as an i32.
llvm::Value *emitAddressOffset(llvm::IRBuilderBase &Builder, const AddressTerms &Address);

/// The sum divided by 2 ^ Log2Unit, rounded down.
llvm::Value *emitAddressInUnits(llvm::IRBuilderBase &Builder, AddressTerms Address,
                                unsigned Log2Unit);

/// Whoever turns an index into an address, a slot or the number of a register asks here, when
/// nobody trusts the shader: behind Length elements lies what belongs to others. An index that is
/// too large becomes the last one. `Analysis/OwnerCheck.h` finds out who hasn't asked.
llvm::Value *limitToLength(llvm::IRBuilderBase &Builder, llvm::Value *Index, uint64_t Length);

} // namespace zgpu

#endif
