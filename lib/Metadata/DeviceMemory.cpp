//===- DeviceMemory.cpp - Memory that the driver owns ---------------------===//

#include "Metadata/DeviceMemory.h"
#include "Foundation/Chips.h"
#include "Metadata/MetadataContext.h"
#include "Request/Context.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

/// The instruction cache reads whole lines.
constexpr uint64_t CodeAlignment = 128;

/// Some chips stumble over fragment code that ends at a multiple of their cache's size.
uint64_t avoidFullCodeSize(const MetadataContext &Context, uint64_t Size) {
  // Padded is Last plus one line of 128 bytes, so the result is still a multiple of CodeAlignment.
  constexpr uint64_t Last = 8192, Padded = 8320;
  std::optional<ShaderObjectHeader> Header = Context.getObjectHeader();
  bool IsAffected = getTargetFeatures().getWorkarounds().has(Workaround::PadFullCodeSize) &&
                    Header && Header->shaderType == uint32_t(ObjectShaderType::Fragment);
  // Size comes in already rounded to 128, so just two values can match: 8064 and 8192 both become
  // 8320. 7936 stays as it is.
  return IsAffected && (Size == Last || Size == Last - CodeAlignment) ? Padded : Size;
}

/// Source without data stands for zeros.
uint32_t allocate(MetadataContext &Context, StringRef Source, uint64_t Size, uint32_t Kind,
                  DeviceAllocation &Allocation, void **Address) {
  // This is cleared before anything can fail. Each early return then leaves a size of 0, which
  // record() takes as nothing to give back.
  Allocation = {0, 0, Kind};
  if (Address)
    *Address = nullptr;
  if (!Size)
    return MetadataResult::Success;

  const char *const NoCallback =
      "Unable to allocate shader device memory, no callback available.\n";
  if (!Context.Driver && Context.Output) {
    // The answer stays when this memory would be gone.
    if (!Address)
      return MetadataResult::Success;
    Context.report(NoCallback);
    return MetadataResult::NoData;
  }

  void *Memory;
  // The bytes come from the context's own arena and stay out of Context.Allocations. The recorded
  // size is 4 whatever Size is, and the handle is simply the address.
  if (!Context.Driver) {
    // Our own tools only want to see the bytes.
    Memory = Context.Arena.Allocate(std::max<uint64_t>(Size, 4), 8);
    Allocation.allocationSize = 4;
    Allocation.allocationHandle = reinterpret_cast<uintptr_t>(Memory);
  } else {
    if (Kind == AllocateShaderCode) {
      // Rounding up adds as much as 127. Without this test a size near the top of the range would
      // wrap to a small one, and the copy below would run past the memory.
      if (Size > UINT64_MAX - (CodeAlignment - 1)) {
        Context.report("Unable to allocate shader code, overflow in calculating shader size.\n");
        return MetadataResult::Reported;
      }
      Size = avoidFullCodeSize(Context, alignTo(Size, CodeAlignment));
    }
    if (!Context.Driver->AllocateShaderMemoryCallback) {
      Context.report(NoCallback);
      return MetadataResult::NoData;
    }
    Memory = Context.Driver->allocate(Size, Kind, Source.data(), Allocation.allocationHandle);
    if (!Memory) {
      Context.report("Unable to allocate shader device memory via callback.\n");
      return MetadataResult::NoMemory;
    }
    // This is the rounded size, not that of Source: 130 bytes of code are recorded as 256.
    Allocation.allocationSize = Size;
  }
  if (Source.data()) {
    std::memcpy(Memory, Source.data(), Source.size());
    // Only code has a tail to clear. With 130 bytes in 256 the last 126 become zero; for the other
    // kinds the length here is 0.
    std::memset(static_cast<char *>(Memory) + Source.size(), 0, Size - Source.size());
  }
  if (Address)
    *Address = Memory;
  return MetadataResult::Success;
}

// Failed and empty allocations are left out, and so is arena memory, which no driver has given.
// Result passes through unchanged.
uint32_t record(MetadataContext &Context, uint32_t Result, const DeviceAllocation &Allocation) {
  if (!MetadataResult::failed(Result) && Allocation.allocationSize && Context.Driver)
    Context.Allocations.push_back(Allocation);
  return Result;
}

} // namespace

// Nothing is added to Context.Allocations here, so the caller has to look after the memory.
uint32_t allocateShaderDeviceMemory(MetadataContext &Context, StringRef Source, uint32_t Kind,
                                    DeviceAllocation &Allocation, void **Address) {
  return allocate(Context, Source, Source.size(), Kind, Allocation, Address);
}

uint32_t allocateAndRecord(MetadataContext &Context, StringRef Source, uint32_t Kind,
                           DeviceAllocation &Allocation, void **Address) {
  uint32_t Result = allocate(Context, Source, Source.size(), Kind, Allocation, Address);
  return record(Context, Result, Allocation);
}

} // namespace zcc
