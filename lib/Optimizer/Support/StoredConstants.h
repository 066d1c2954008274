//===- StoredConstants.h - Stores that fill a table of constants ----------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_STOREDCONSTANTS_H
#define ZGPU_OPTIMIZER_SUPPORT_STOREDCONSTANTS_H

#include "llvm/ADT/SmallVector.h"
#include <optional>

namespace llvm {
class Constant;
class StoreInst;
class Type;
} // namespace llvm

namespace zgpu {

/// What a store writes to each component of an array's element: constants, and null where it leaves
/// what is there, as `a[2].xy = vec2(1.0)` does with two of them. None when it writes something
/// else. First is the component that the store begins with.
std::optional<llvm::SmallVector<llvm::Constant *, 4>>
getStoredConstants(llvm::StoreInst &Store, llvm::Type *Element, unsigned First = 0);

} // namespace zgpu

#endif
