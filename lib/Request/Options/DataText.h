//===- DataText.h - Numbers and blocks of data as text --------------------===//
//
// Option values and the compile log give data as 32-bit words: `1,2,0xffffffff`. Blocks of large
// numbers are shorter in base 64: `b64#AAECAw==`.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_OPTIONS_DATATEXT_H
#define ZCC_REQUEST_OPTIONS_DATATEXT_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <cstdint>
#include <vector>

namespace zcc {

/// What a text can't be read with. Odd ones end the reading.
namespace TextResult {
enum : uint32_t { NoMemory = 16, NoNumber = 64, NoElement = 65, NoMemoryForString = 17 };
}

/// Reads words until Words is full or the text ends. Words that the text doesn't reach stay as they
/// are. A number behind the last word is a mistake unless AllowMore is set. Each number may have a
/// name and a colon in front.
uint32_t parseNumberList(llvm::StringRef Text, llvm::MutableArrayRef<uint32_t> Words,
                         bool AllowMore = false);

/// Reads all words that a text has.
uint32_t parseNumberList(llvm::StringRef Text, std::vector<uint32_t> &Words);

/// A whole number as a person writes it: 16, 0x10, 0b10000, 020.
bool parseUnsigned(llvm::StringRef Text, uint64_t &Value);

/// Standard base 64 in groups of four characters.
bool base64Encode(llvm::ArrayRef<uint8_t> Bytes, llvm::raw_ostream &OS);
/// Characters outside of the alphabet are passed over, and so is a group that the text cuts off.
bool base64Decode(llvm::StringRef Text, llvm::MutableArrayRef<uint8_t> Bytes, size_t &Count);

/// Writes each word with Separator behind it, and LineBreak behind each 15 of them. Takes base 64
/// where that is shorter: for the whole block if AllowBase64 is set, else for single lines.
void writeDataText(llvm::StringRef Data, llvm::raw_ostream &OS, const char *Separator,
                   llvm::StringRef LineBreak, bool AllowBase64);

} // namespace zcc

#endif
