//===- BlobHash.h - The checksum of stored containers ---------------------===//

#ifndef ZGPU_FOUNDATION_BLOBHASH_H
#define ZGPU_FOUNDATION_BLOBHASH_H

#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zgpu {

/// Changes whenever a single byte changes. Hash: that of the bytes in front of these.
inline uint32_t blobHash(llvm::StringRef Bytes, uint32_t Hash = 0) {
  for (uint8_t Byte : Bytes) {
    Hash ^= Byte;
    Hash = Hash << 7 | Hash >> 25;
  }
  return Hash;
}

} // namespace zgpu

#endif
