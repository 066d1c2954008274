//===- StableConstants.h - Where the constant file's numbers begin --------===//
//
// In hints, literal maps and shader objects, component n of the constant file has the stable
// number FirstStableFull + n, or FirstStableHalf + n as a half register. Registers.h has the
// conversions.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_STABLECONSTANTS_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_STABLECONSTANTS_H

#include <cstdint>

namespace llvm::ZGPU {

constexpr uint32_t FirstStableFull = 0x20000000, FirstStableHalf = 0x30000000;

} // namespace llvm::ZGPU

#endif
