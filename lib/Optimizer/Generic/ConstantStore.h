//===- ConstantStore.h - Room in the GPU's constant registers -------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_CONSTANTSTORE_H
#define ZGPU_OPTIMIZER_GENERIC_CONSTANTSTORE_H

namespace llvm {
class Module;
}

namespace zgpu {

/// The first component of the constant store behind everything that the module keeps there.
/// IncludeReserved counts the space that stands in front of the module's own constants.
unsigned getConstantStoreUsage(const llvm::Module &M, bool IncludeReserved);

/// How many components constants may take when they are promoted to the constant store. The linker
/// writes it into each graphics module; without it that is a failed check.
unsigned getConstantPromotionLimit(const llvm::Module &M);

} // namespace zgpu

#endif
