//===- Base64.cpp - Shader objects as text --------------------------------===//
//
// Three bytes make a group of four characters. Missing bytes of the last group are
// written as padding.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Base64.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zgpu {

// Writes bytes as base-64 text and reads such text back, with one alphabet and one padding
// character for both ways. The encoder packs three bytes into a 24-bit group and cuts it into four
// 6-bit indices. The decoder collects four characters, stops with a status at the first bad one,
// and lets decodeBase64Quad rebuild the group and append its bytes.
static constexpr char Alphabet[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,";
static constexpr char Padding = '=';
// Has to stay a multiple of 3, because the encoder looks for the end of a line only where a group
// starts. 60 bytes make 20 groups.
static constexpr size_t BytesPerLine = 60;

/// An input that ends with a full line gets an empty line more.
void encodeBase64Stream(raw_ostream &OS, StringRef Bytes) {
  for (size_t I = 0; I < Bytes.size(); I += 3) {
    if (I && I % BytesPerLine == 0)
      OS << '\n';
    unsigned Count = std::min<size_t>(Bytes.size() - I, 3);
    uint32_t Group = 0;
    // Absent bytes count as zero, so the shifts are the same for a short group. A last byte 0xFF
    // gives 0xFF0000 and the text ",w==".
    for (unsigned J = 0; J < 3; ++J)
      Group = Group << 8 | (J < Count ? uint8_t(Bytes[I + J]) : 0);
    for (unsigned J = 0; J < 4; ++J)
      OS << (J <= Count ? Alphabet[Group >> (18 - 6 * J) & 63] : Padding);
  }
  OS << '\n';
  if (!Bytes.empty() && Bytes.size() % BytesPerLine == 0)
    OS << '\n';
}

static void decodeBase64Quad(std::string &Bytes, const char (&Characters)[4]) {
  uint32_t Group = 0;
  unsigned Count = 0;
  while (Count < 4 && Characters[Count] != Padding)
    Group |= StringRef(Alphabet).find(Characters[Count]) << (18 - 6 * Count), ++Count;
  // Count characters carry Count - 1 whole bytes: ",w==" has two and gives back the single byte
  // 0xFF.
  for (unsigned J = 0; J + 1 < Count; ++J)
    Bytes += char(Group >> (16 - 8 * J));
}

Base64DecodeResult decodeBase64Stream(std::string &Bytes, StringRef Text) {
  Base64DecodeResult Result = {Base64Status::Success, 0, 0};
  auto SkipSpace = [&] {
    while (Result.consumed < Text.size() && isSpace(Text[Result.consumed]))
      ++Result.consumed;
  };

  SkipSpace();
  while (Result.consumed < Text.size()) {
    char Group[4];
    for (char &C : Group) {
      if (Result.consumed == Text.size()) {
        Result.status = Base64Status::Incomplete;
        return Result;
      }
      C = Text[Result.consumed];
      if (C != Padding && (!C || !StringRef(Alphabet).contains(C))) {
        Result.status = Base64Status::BadCharacter;
        return Result;
      }
      ++Result.decoded;
      ++Result.consumed;
      SkipSpace();
    }
    // Groups are appended as they are completed, so after a failure Bytes still holds those before
    // the mistake.
    decodeBase64Quad(Bytes, Group);
    if (is_contained(Group, Padding))
      break;
  }
  return Result;
}

} // namespace zgpu
