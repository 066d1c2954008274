//===- KernelResources.h - What a module says about a kernel's resources --===//
//
// The list `opencl_resource_usage` has a node for each kernel:
//
//   !{void (...)* @kernel, !{!"opencl_kernel_argument_slot", i32 0, ...}, ...}
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_KERNELRESOURCES_H
#define ZGPU_FOUNDATION_KERNELRESOURCES_H

#include "Foundation/ModuleNames.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class Function;
class Module;
} // namespace llvm

namespace zgpu {

/// The numbers behind the kernel's entry of this name; none when there is no such entry.
llvm::SmallVector<uint32_t, 8>
getKernelResources(const llvm::Function &Kernel, llvm::StringRef Entry,
                   llvm::StringRef List = ModuleName::OpenclResourceUsage);

/// The resource slot of each argument, all ones for one without.
inline llvm::SmallVector<uint32_t, 8> getKernelArgumentSlots(const llvm::Function &Kernel) {
  return getKernelResources(Kernel, "opencl_kernel_argument_slot");
}

/// A sampler's number, then its descriptor, and so on.
inline llvm::SmallVector<uint32_t, 8> getKernelSamplerLiterals(const llvm::Function &Kernel) {
  return getKernelResources(Kernel, "opencl_kernel_sampler_literals");
}

/// 0 unless the kernel asks for a mode.
inline uint32_t getWavePairMode(const llvm::Function &Kernel) {
  llvm::SmallVector<uint32_t, 8> Mode =
      getKernelResources(Kernel, ModuleName::WavePairMode, ModuleName::WavePairMode);
  return Mode.empty() ? 0 : Mode.front();
}

/// Does code run for several kernels of the module at once? Then they can't use the same constant
/// registers for their own data.
bool usesEnqueueOrSubroutines(const llvm::Module &M);

} // namespace zgpu

#endif
