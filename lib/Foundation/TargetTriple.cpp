/*
 * Builds a chip's short name and triple from the bytes of its id, and recognises a GPU triple by
 * its first word. getGPUPointerBits has to accept the names that formatChipName makes, so a new
 * letter or generation needs a change in both.
 */
#include "Foundation/TargetTriple.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zgpu {

std::string formatChipName(uint32_t ChipId, bool Pointers64) {
  const auto Family = ChipFamily(ChipId >> 24);
  const bool IsLettered =
      Family == ChipFamily::Nightjar || Family == ChipFamily::Oriole || Family == ChipFamily::Quail;
  const unsigned FamilyByte = ChipId >> 24, Major = ChipId >> 16 & 0xFF, Minor = ChipId >> 8 & 0xFF;
  const unsigned Sub = ChipId >> 4 & 0xF, Revision = ChipId & 0xF, Patch = ChipId & 0xFF;

  std::string Name(1, IsLettered ? char(FamilyByte | 0x20) : 'p');
  if (!IsLettered)
    Name += utostr(FamilyByte);
  Name += utostr(Major);
  if (IsLettered && Minor < 10)
    Name += '0';
  Name += utostr(Minor);
  // The low byte is split for some lettered chips: 4E010123 has Sub 2 and Revision 3 and gives
  // n101t2v4. Quail takes the byte whole, so 51010123 gives q101v36, as 0x23 is 35.
  const bool HasSub = IsLettered && Sub && Family != ChipFamily::Quail;
  if (HasSub)
    Name += "t" + utostr(Sub);
  Name += "v" + utostr((HasSub ? Revision : Patch) + 1);
  if (Pointers64)
    Name += "_64";
  constexpr size_t LongestName = 15;
  return Name.substr(0, LongestName);
}

std::string makeTargetTriple(uint32_t ChipId, bool Pointers64) {
  return formatChipName(ChipId, Pointers64) + "-mobile-win32";
}

/// The width of the GPU's pointers when Word, the first one of a triple, names the GPU; else 0.
static unsigned getGPUPointerBits(StringRef Word) {
  if (Word == "zgpu" || Word == "zpu")
    return 32;
  if (Word == "zgpu_64")
    return 64;
  if (Word.size() < 3)
    return 0;
  // The digit keeps out other architectures whose names begin with the same letter, such as
  // nvptx64.
  const bool IsLine = StringRef("noq").contains(Word[0]) && isDigit(Word[1]);
  const bool IsGeneration = Word[0] == 'p' && Word[1] >= '1' && Word[1] <= '3';
  if (!IsLine && !IsGeneration)
    return 0;
  return Word.contains("_64") ? 64 : 32;
}

// Only the part before the first dash decides: o300v1_64-mobile-win32 gives 64.
TargetTriple::TargetTriple(StringRef Text)
    : Text(Text), GPUBits(getGPUPointerBits(Text.split('-').first)) {}

} // namespace zgpu
