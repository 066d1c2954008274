//===- ConstantLimits.h - How the constant store is divided ---------------===//

#ifndef ZCC_PROGRAM_LINK_CONSTANTLIMITS_H
#define ZCC_PROGRAM_LINK_CONSTANTLIMITS_H

#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/StringRef.h"
#include <algorithm>
#include <array>

namespace llvm {
class Module;
}

namespace zcc {

/// Constant registers, of four words each, that the stages of a program may take.
struct ConstantBudgets {
  uint32_t wholeStore = 0, wholePreload = 0;
  uint32_t store = 0, preload = 0;                       ///< left for the next stage
  uint32_t storeBefore = 0, preloadBefore = 0;           ///< what the last rendering variant found
  std::array<uint32_t, NumShaderStages> sharedBase = {}; ///< bytes of shared constants, by entry
  bool isLoneCompute = false;

  /// Keeps registers for later; a negative number gives them back.
  void reserve(int32_t Registers) {
    store = std::max<int32_t>(int32_t(store) - Registers, 0);
    preload = std::max<int32_t>(int32_t(preload) - Registers, 0);
  }
  /// Takes away what a new object uses.
  void take(llvm::StringRef Object);
};

/// At most 512.
void setConstantStoreLimit(llvm::Module &M, uint32_t Limit);
void setPreloadConstantLimit(llvm::Module &M, uint32_t Limit);

/// Says how constants and local memory share their RAM.
void setConstantRamMode(llvm::Module &M, uint32_t Mode, bool IsForced);

} // namespace zcc

#endif
