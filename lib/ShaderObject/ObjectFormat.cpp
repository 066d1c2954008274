//===- ObjectFormat.cpp - The stored form of a shader object --------------===//

#include "ShaderObject/ObjectFormat.h"
#include <cstddef>

namespace zgpu {

uint32_t computeObjectChecksum(llvm::StringRef Bytes) {
  constexpr size_t Begin = offsetof(ShaderObjectHeader, checksum);
  constexpr size_t End = Begin + sizeof(ShaderObjectHeader::checksum);
  uint32_t Sum = 0;
  for (size_t I = 0; I < Bytes.size(); ++I) {
    Sum ^= I >= Begin && I < End ? 0 : uint8_t(Bytes[I]);
    Sum = Sum >> 25 | Sum << 7;
  }
  return Sum;
}

} // namespace zgpu
