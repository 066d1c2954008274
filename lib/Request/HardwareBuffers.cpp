//===- HardwareBuffers.cpp - Buffers that the driver binds for a shader ---===//

#include "Request/CompileData.h"
#include "Request/StructuredOptions.h"

using namespace llvm;

namespace zcc {

std::optional<HardwareBufferRecord> findHardwareBuffer(CompileData &Data, uint32_t Type) {
  // What the driver manages for this request comes before its defaults.
  for (auto GetList : {&CompileData::getDriverManagedResources, &CompileData::getHardwareBufferList,
                       &CompileData::getDefaultHardwareBufferList}) {
    BufferListRecord List;
    (Data.*GetList)(List, nullptr);
    for (const HardwareBufferRecord &Buffer : reverse(List.buffers))
      if (Buffer.bufferType == Type)
        return Buffer;
  }
  return std::nullopt;
}

} // namespace zcc
