//===- Crc32.h - Checksums of shader code ---------------------------------===//
//
// The usual CRC-32, that of zip files.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_CRC32_H
#define ZGPU_FOUNDATION_CRC32_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zgpu {

/// Continues Crc over Bytes. A checksum begins with 0.
uint32_t crc32Update(llvm::ArrayRef<uint8_t> Bytes, uint32_t Crc = 0);
/// Continues Crc over so many bytes of value 0.
uint32_t crc32ZeroExtend(uint32_t Crc, uint64_t NumZeros);

/// The checksum of a file that has it in the four bytes at Place, which don't count.
uint32_t getFileChecksum(llvm::StringRef File, size_t Place);

/// The checksum that a shader object has of its instructions. The code counts as filled up with
/// zeros to a multiple of 128 bytes.
uint32_t getShaderCodeChecksum(llvm::ArrayRef<uint8_t> Code);

} // namespace zgpu

#endif
