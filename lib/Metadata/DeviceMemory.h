//===- DeviceMemory.h - Memory that the driver owns -----------------------===//
//
// Whatever a driver keeps lies in memory that it has given: code, constants, answers, containers.
// A MetadataContext asks for that memory, and gives it back when it is destroyed before the results
// were handed over.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_DEVICEMEMORY_H
#define ZCC_METADATA_DEVICEMEMORY_H

#include "zcc/Requests.h"
#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zcc {

class MetadataContext;

struct DeviceAllocation {
  uint64_t allocationSize = 0; ///< 0: none was made
  uint64_t allocationHandle = 0;
  uint32_t kind = 0;
};

/// Gets memory of this AllocationKind and copies Source into it. Code takes whole lines of the
/// instruction cache, so it may get more than it asks for.
uint32_t allocateShaderDeviceMemory(MetadataContext &Context, llvm::StringRef Source, uint32_t Kind,
                                    DeviceAllocation &Allocation, void **Address = nullptr);

/// The same. The context gives the memory back unless it is handed over.
uint32_t allocateAndRecord(MetadataContext &Context, llvm::StringRef Source, uint32_t Kind,
                           DeviceAllocation &Allocation, void **Address = nullptr);

} // namespace zcc

#endif
