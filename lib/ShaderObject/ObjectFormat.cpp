//===- ObjectFormat.cpp - The stored form of a shader object --------------===//

#include "ShaderObject/ObjectFormat.h"
#include <array>
#include <cstddef>
#include <cstring>

using namespace llvm;

namespace zgpu {

uint32_t blobHash(StringRef Bytes, uint32_t Hash) {
  auto Add = [&](StringRef Some) {
    for (const uint8_t Byte : Some) {
      Hash ^= Byte;
      Hash = Hash << 7 | Hash >> 25;
    }
  };
  // Behind 32 bytes the sum has turned by 7 whole rounds. So bytes that lie so far apart count
  // alike, and can be put together first.
  std::array<uint64_t, 4> Folded = {}, Next;
  for (; Bytes.size() >= sizeof(Next); Bytes = Bytes.drop_front(sizeof(Next))) {
    std::memcpy(&Next, Bytes.data(), sizeof(Next));
    for (size_t I = 0; I != Next.size(); ++I)
      Folded[I] ^= Next[I];
  }
  Add({reinterpret_cast<const char *>(&Folded), sizeof(Folded)});
  Add(Bytes);
  return Hash;
}

uint32_t computeObjectChecksum(StringRef Bytes) {
  constexpr size_t Begin = offsetof(ShaderObjectHeader, checksum);
  constexpr char Zeros[sizeof(ShaderObjectHeader::checksum)] = {};
  const StringRef Field = Bytes.substr(Begin, sizeof(Zeros));
  return blobHash(Bytes.substr(Begin + sizeof(Zeros)),
                  blobHash({Zeros, Field.size()}, blobHash(Bytes.take_front(Begin))));
}

} // namespace zgpu
