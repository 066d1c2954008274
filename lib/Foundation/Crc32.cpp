/*
 * Computes CRC-32 values in pieces: each step takes the checksum so far and gives the next one, so
 * bytes can be left out, added as zeros or used as a seed.
 */
#include "Foundation/Crc32.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/CRC.h"
#include "llvm/Support/Endian.h"
#include <algorithm>
#include <cassert>

using namespace llvm;

namespace zgpu {

static constexpr size_t ChecksumBlock = 128;

uint32_t crc32Update(ArrayRef<uint8_t> Bytes, uint32_t Crc) {
  return Bytes.empty() ? Crc : crc32(Crc, Bytes); // zlib starts anew when it gets a null pointer
}

uint32_t crc32ZeroExtend(uint32_t Crc, uint64_t NumZeros) {
  static constexpr uint8_t Zeros[ChecksumBlock] = {};
  while (NumZeros) {
    size_t Count = std::min<uint64_t>(NumZeros, ChecksumBlock);
    Crc = crc32Update({Zeros, Count}, Crc);
    NumZeros -= Count;
  }
  return Crc;
}

uint32_t getFileChecksum(StringRef File, size_t Place) {
  // The file must hold all four bytes at Place.
  const StringRef Behind = File.drop_front(Place + sizeof(uint32_t));
  return crc32Update(arrayRefFromStringRef(Behind),
                     crc32Update(arrayRefFromStringRef(File.take_front(Place))));
}

uint32_t getShaderCodeChecksum(ArrayRef<uint8_t> Code) {
  if (Code.size() < 4)
    assert(false && "too small shader source length!");
  // The first four bytes aren't hashed but are the seed, read as a big-endian number, so Code
  // needs at least four.
  uint32_t Crc = crc32Update(Code.drop_front(4), support::endian::read32be(Code.data()));
  // 130 bytes leave a rest of 2 and get 126 zeros; 128 bytes get none.
  if (size_t Rest = Code.size() % ChecksumBlock)
    Crc = crc32ZeroExtend(Crc, ChecksumBlock - Rest);
  return Crc;
}

} // namespace zgpu
