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
class Type;
} // namespace llvm

namespace zgpu {

inline constexpr llvm::StringLiteral ArgumentSlotEntry = "opencl_kernel_argument_slot";
inline constexpr llvm::StringLiteral SamplerLiteralEntry = "opencl_kernel_sampler_literals";

/// The numbers behind the kernel's entry of this name; none when there is no such entry.
llvm::SmallVector<uint32_t, 8>
getKernelResources(const llvm::Function &Kernel, llvm::StringRef Entry,
                   llvm::StringRef List = ModuleName::OpenclResourceUsage);

/// The resource slot of each argument, all ones for one without.
inline llvm::SmallVector<uint32_t, 8> getKernelArgumentSlots(const llvm::Function &Kernel) {
  return getKernelResources(Kernel, ArgumentSlotEntry);
}

/// A sampler's number, then its descriptor, and so on.
inline llvm::SmallVector<uint32_t, 8> getKernelSamplerLiterals(const llvm::Function &Kernel) {
  return getKernelResources(Kernel, SamplerLiteralEntry);
}

/// Adds the kernel to the list, unless it has neither slots nor samplers.
void setKernelResourceMetadata(llvm::Function &Kernel, llvm::ArrayRef<uint32_t> ArgumentSlots,
                               llvm::ArrayRef<uint32_t> SamplerLiterals);

/// Images are pointers to structures that nobody knows. So are pipes, but by their names.
bool isImagePointer(const llvm::Type *T);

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
