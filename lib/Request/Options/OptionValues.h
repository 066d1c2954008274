//===- OptionValues.h - Values of options as text -------------------------===//
//
// Each kind of option has its own form. A value becomes what the driver would have put into a list:
// a number, or the address of a record.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_OPTIONS_OPTIONVALUES_H
#define ZCC_REQUEST_OPTIONS_OPTIONVALUES_H

#include "Request/Options/OptionTable.h"
#include "Request/Options/RequestXml.h"

namespace zcc {

/// Who reads a value: for messages, and for the memory of records.
struct ValueReader {
  const ZGPUCompiler::Context &context;
  llvm::BumpPtrAllocator &arena;
  bool validateModels = false; ///< an unknown model ends the reading
  llvm::StringRef *unreadable = nullptr; ///< gets the first value in an element that is wrong

  /// Reads a value of any kind that has one. Returns 0 or a TextResult.
  uint32_t parse(OptionKind Kind, llvm::StringRef Text, uint64_t &Value) const;

  uint32_t parseBoolValue(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseASICFamily(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseClientID(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseASICID(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseChipID(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseColonUInt64(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseFloatValue(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseEscapedString(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseConstSizedBuffer(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseUInt32PairAsUInt64(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseSixDwords(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseInstrumentation(llvm::StringRef Text, uint64_t &Value) const;
  uint32_t parseDX11ShaderBinary(llvm::StringRef Text, uint64_t &Value) const;

  /// Reads the file that Text names in the form `Keyword("path")`.
  bool readBufferFile(llvm::StringRef Text, llvm::StringRef Keyword,
                      const CSizedBuf *&Buffer) const;

private:
  uint32_t parseNumber(llvm::StringRef Text, uint64_t &Value) const;
};

/// Does Text begin with a word in braces that stands for a character?
bool isTextEscape(llvm::StringRef Text);

} // namespace zcc

#endif
