//===- ObjectFormat.cpp - The stored form of a shader object --------------===//

#include "ShaderObject/ObjectFormat.h"
#include <cstddef>

namespace zgpu {

uint32_t computeObjectChecksum(llvm::StringRef Bytes) {
  constexpr size_t Begin = offsetof(ShaderObjectHeader, checksum);
  constexpr size_t End = Begin + sizeof(ShaderObjectHeader::checksum);
  // The sum turns by 7 bits behind each byte, so it has gone round after 32. Bytes that lie so far
  // apart can be put together first.
  constexpr size_t Round = 32, Step = 7;
  uint8_t Columns[Round] = {};
  size_t I = 0;
  for (; I + Round <= Bytes.size(); I += Round)
    for (size_t Column = 0; Column != Round; ++Column)
      Columns[Column] ^= Bytes[I + Column];
  for (; I != Bytes.size(); ++I)
    Columns[I % Round] ^= Bytes[I];
  for (I = Begin; I < std::min(End, Bytes.size()); ++I) // the field itself counts as 0
    Columns[I % Round] ^= Bytes[I];

  uint32_t Sum = 0;
  for (size_t Column = 0; Column != Round; ++Column) {
    const unsigned Turn = Step * (Bytes.size() - Column) % Round;
    Sum ^= uint64_t(Columns[Column]) << Turn | uint64_t(Columns[Column]) << Turn >> Round;
  }
  return Sum;
}

} // namespace zgpu
