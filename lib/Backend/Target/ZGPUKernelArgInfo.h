//===- ZGPUKernelArgInfo.h - How a kernel's arguments reach it ------------===//

#ifndef ZGPU_BACKEND_TARGET_ZGPUKERNELARGINFO_H
#define ZGPU_BACKEND_TARGET_ZGPUKERNELARGINFO_H

#include <cstdint>
#include <string>

namespace llvm {
class Argument;
}

namespace zgpu {

/// How one argument was lowered.
struct ZGPUKernelArgInfo {
  uint32_t kind = 0; ///< 0 not placed, 2 and 3 in memory, otherwise in the register reg
  uint32_t reg = 0;
  uint32_t info = 0;
  uint32_t regCount = 0;
  uint32_t extraCount = 0;
  uint32_t secondReg = 0xFFFFFFFF;
  uint32_t secondInfo = 0xFFFFFFFF;
  std::string typeName;
};

/// A constant buffer that is an argument and moves into constant registers as a whole. Sizes count
/// components of 32 bits.
struct KernelArgConstInfo {
  const llvm::Argument *arg = nullptr;
  uint32_t size = 0;
  uint32_t offset = 0;   ///< the first component, valid once promoted is 1
  uint32_t promoted = 0; ///< 1 once the buffer has its place
  uint16_t kernelIndex = 0;
  uint16_t argNumber = 0; ///< counted over all kernels of the module
};

} // namespace zgpu

#endif
