//===- ConstantLayout.h - Constants as the shader finds them --------------===//

#ifndef ZGPU_BACKEND_ENCODING_OBJECT_CONSTANTLAYOUT_H
#define ZGPU_BACKEND_ENCODING_OBJECT_CONSTANTLAYOUT_H

#include "llvm/ADT/STLExtras.h"
#include <cstdint>
#include <vector>

namespace llvm {
class Constant;
class DataLayout;
class GlobalVariable;
} // namespace llvm

namespace zgpu {

/// Visits the scalars of C with their places in constant registers, in bytes. Zeros are left out.
void forEachScalar(const llvm::Constant &C, const llvm::DataLayout &Layout, uint64_t Offset,
                   llvm::function_ref<void(const llvm::Constant &, uint64_t)> Visit);

/// Where data holds the address of a variable. The data itself has the offset from there.
struct AddressInData {
  const llvm::GlobalVariable *Target;
  uint32_t Position;
};

/// The bytes of C as they lie in memory, filled up to whole words. Without a list for them, an
/// address ends the compile.
std::vector<uint8_t> serializeConstant(const llvm::Constant &C, const llvm::DataLayout &Layout,
                                       std::vector<AddressInData> *Addresses);

} // namespace zgpu

#endif
