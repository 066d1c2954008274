//===- KernelRecords.h - What selection learns of a kernel ----------------===//
//
// A part of ZGPUMachineFunctionInfo. Other functions have the records of arguments and results,
// too.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_KERNELRECORDS_H
#define ZGPU_BACKEND_TARGET_KERNELRECORDS_H

#include "Backend/Target/ZGPUKernelArgInfo.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"
#include <array>
#include <vector>

namespace llvm {
class Function;
} // namespace llvm

namespace zgpu {

class KernelRecords {
public:
  using Dimensions = std::array<unsigned, 3>;

  void beginKernelArgInfo(unsigned Count);
  void addKernelArgInfo(ZGPUKernelArgInfo &Record, unsigned RegCount, unsigned ExtraCount);
  bool getKernelArgInfo(unsigned N, ZGPUKernelArgInfo &Out) const;
  bool getKernelArgInfoByName(llvm::StringRef TypeName, ZGPUKernelArgInfo &Out) const;
  unsigned getNumKernelArgs() const { return Args.size(); }
  /// The same records for what a function returns, which a yield saves and restores.
  void beginYieldArgInfo(unsigned Count);
  void addYieldArgInfo(const ZGPUKernelArgInfo &Record) { YieldArgs.push_back(Record); }

  /// 0 while nobody has said it. The first call of the setter counts.
  Dimensions getWorkGroupSize() const { return WorkGroupSize; }
  void setWorkGroupSize(unsigned X, unsigned Y, unsigned Z);
  Dimensions getWorkGroupSizeHint() const { return WorkGroupSizeHint; }
  void setWorkGroupSizeHint(unsigned X, unsigned Y, unsigned Z);
  unsigned getVecTypeHint() const { return VecTypeHint; }
  void setVecTypeHint(unsigned Hint);

  /// Sampler literals: a function has 16 slots, Unset while free.
  void initSamplerLiterals(const llvm::Function &F);
  void addSamplerLiteral(unsigned Slot, uint32_t Value);
  uint32_t getSamplerLiteralSlot(uint32_t Value) const;
  const uint32_t *samplerLiterals_begin() const { return SamplerLiterals.begin(); }
  const uint32_t *samplerLiterals_end() const { return SamplerLiterals.end(); }
  int getHighestSamplerSlot() const { return HighestSamplerSlot; }
  void noteSamplerSlot(int Slot) { HighestSamplerSlot = std::max(HighestSamplerSlot, Slot); }

private:
  std::vector<ZGPUKernelArgInfo> Args, YieldArgs;
  Dimensions WorkGroupSize = {}, WorkGroupSizeHint = {};
  unsigned VecTypeHint = 0;
  llvm::SmallVector<uint32_t, 0> SamplerLiterals; ///< empty before initSamplerLiterals
  int HighestSamplerSlot = -1;
};

} // namespace zgpu

#endif
