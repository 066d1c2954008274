//===- Base64.h - Shader objects as text ----------------------------------===//
//
// A listing carries the object that it was made from, so that what no declaration
// can say survives: as base-64 text in lines of 80 characters. The last character
// of the alphabet is the comma, not the usual slash, which would begin a comment.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_BASE64_H
#define ZGPU_ASSEMBLY_BASE64_H

#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <string>

namespace zgpu {

void encodeBase64Stream(llvm::raw_ostream &OS, llvm::StringRef Bytes);

enum class Base64Status : uint32_t {
  Success,
  BadCharacter, ///< neither in the alphabet nor padding
  Incomplete    ///< the text ends within a group of four characters
};

struct Base64DecodeResult {
  Base64Status status;
  size_t decoded;  ///< characters without white space, before the mistake if there is one
  size_t consumed; ///< characters with white space: the place of the mistake
};

/// Appends the bytes that Text stands for. White space is skipped; a group with padding ends the
/// text, whatever follows.
Base64DecodeResult decodeBase64Stream(std::string &Bytes, llvm::StringRef Text);

} // namespace zgpu

#endif
