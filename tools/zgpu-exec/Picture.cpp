//===- Picture.cpp - PNG files ---------------------------------------------===//
//
// A PNG is a list of chunks: length, name, data, checksum. The pixels' bytes are one
// zlib stream, with a byte in front of each row that says how it is filtered.
//
//===----------------------------------------------------------------------===//

#include "Picture.h"
#include "llvm/Support/CRC.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/EndianStream.h"
#include "llvm/Support/raw_ostream.h"
#include <algorithm>
#include <string>

using namespace llvm;

namespace zgpu {

static void writeChunk(raw_ostream &OS, StringRef Name, StringRef Data) {
  const std::string Content = (Name + Data).str();
  support::endian::write<uint32_t>(OS, Data.size(), support::big);
  OS << Content;
  support::endian::write<uint32_t>(OS, crc32(arrayRefFromStringRef(Content)), support::big);
}

/// Without compression, so that it needs no library.
static std::string makeZlibStream(StringRef Bytes) {
  std::string Stream = "\x78\x01";
  raw_string_ostream OS(Stream);
  constexpr size_t LongestBlock = 0xFFFF;
  uint32_t A = 1, B = 0;
  for (unsigned char Byte : Bytes) {
    A = (A + Byte) % 65521;
    B = (B + A) % 65521;
  }
  do {
    const StringRef Block = Bytes.take_front(LongestBlock);
    Bytes = Bytes.drop_front(Block.size());
    OS << char(Bytes.empty()); // whether it is the last one
    support::endian::write<uint16_t>(OS, Block.size(), support::little);
    support::endian::write<uint16_t>(OS, ~Block.size(), support::little);
    OS << Block;
  } while (!Bytes.empty());
  support::endian::write<uint32_t>(OS, B << 16 | A, support::big);
  return OS.str();
}

bool writePicture(StringRef File, ArrayRef<float> Pixels, uint32_t Width) {
  std::error_code Error;
  raw_fd_ostream OS(File, Error);
  if (Error)
    return false;
  std::string Header, Rows;
  raw_string_ostream HeaderStream(Header);
  support::endian::write<uint32_t>(HeaderStream, Width, support::big);
  support::endian::write<uint32_t>(HeaderStream, Pixels.size() / 4 / Width, support::big);
  HeaderStream << StringRef("\x08\x02\0\0\0", 5); // three components of 8 bits
  for (size_t I = 0; I != Pixels.size() / 4; ++I) {
    if (I % Width == 0)
      Rows += '\0';
    for (unsigned C = 0; C != 3; ++C)
      Rows += char(std::clamp(Pixels[4 * I + C], 0.0f, 1.0f) * 255 + 0.5f);
  }
  OS << "\x89PNG\r\n\x1a\n";
  writeChunk(OS, "IHDR", HeaderStream.str());
  writeChunk(OS, "IDAT", makeZlibStream(Rows));
  writeChunk(OS, "IEND", "");
  OS.close();
  const bool IsWritten = !OS.has_error();
  OS.clear_error();
  return IsWritten;
}

} // namespace zgpu
