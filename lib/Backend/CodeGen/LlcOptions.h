//===- LlcOptions.h - What a caller asks the code generator for -----------===//

#ifndef ZGPU_BACKEND_CODEGEN_LLCOPTIONS_H
#define ZGPU_BACKEND_CODEGEN_LLCOPTIONS_H

#include "Backend/Target/DirectOptions.h"
#include "Foundation/Messages.h"
#include "llvm/Support/raw_ostream.h"
#include <cstdint>
#include <string>

namespace zgpu {

/// A caller keeps one for many compiles. Each compile works on a copy, so that none changes what
/// the next one does.
struct LlcOptions : DirectOptions {
#define OPTION(Number, Type, Name, Default) Type Name = Default;
#include "zcc/LlcOptions.def"

  /// Returns false for a number or a value that isn't there.
  bool set(uint32_t Number, const void *Value);
};

/// Callers name the chip, or give the whole triple.
std::string completeTriple(llvm::StringRef Name);

} // namespace zgpu

#endif
