//===- GroupRegisters.h - What large work groups leave to an item ---------===//
//
// At a barrier all waves of a work group must be there, so their registers share the file.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_GROUPREGISTERS_H
#define ZGPU_FOUNDATION_GROUPREGISTERS_H

namespace llvm {
class Module;
}

namespace zgpu {

/// Would a group of so many items leave so little to each that its waves rather lend one another
/// their registers at barriers?
bool hasLowRegisterBudget(unsigned Items);

/// Registers of four components for each item, at most 48. CanLend: as if waves lent theirs where
/// there are too few.
unsigned getRegistersPerItem(unsigned Items, bool CanLend);

/// The same for the items of a compute shader. 0 when it has no barrier, or when nobody knows yet
/// how large its groups are.
unsigned getRegistersPerItem(const llvm::Module &Shader);

} // namespace zgpu

#endif
