// Makes the checksums of a container right again, as a writer does who knows the format.

#pragma once

#include <cstdint>
#include <cstring>
#include <string>

inline void sign(std::string &File) {
  constexpr size_t Checksum = 36, Crc = 68, Header = 80;
  if (File.size() < Header)
    return;
  std::memset(&File[Checksum], 0, 4);
  std::memset(&File[Crc], 0, 4);
  uint32_t Sum = ~0u;
  for (uint8_t Byte : File) {
    Sum ^= Byte;
    for (int Bit = 0; Bit != 8; ++Bit)
      Sum = Sum >> 1 ^ (Sum & 1 ? 0xEDB88320 : 0);
  }
  Sum = ~Sum;
  std::memcpy(&File[Crc], &Sum, 4);

  uint32_t Hash = 0;
  for (uint8_t Byte : File) {
    Hash ^= Byte;
    Hash = Hash << 7 | Hash >> 25;
  }
  std::memcpy(&File[Checksum], &Hash, 4);
}
