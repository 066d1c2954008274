//===- Instrumentation.h - The compile log --------------------------------===//
//
// A driver can have a log of what its contexts do: which requests came with which options, and what
// came out. Each record belongs to one or more of 32 categories, and the driver says for each of
// them where its records go.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_INSTRUMENTATION_H
#define ZCC_REQUEST_INSTRUMENTATION_H

#include "Request/Context.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/ADT/Twine.h"

namespace zcc {

enum class LogRecord : uint32_t {
  Start = 1, ///< of an element, or an element of one line
  End = 2,
  Failure = 16,
  Information = 17,
  Option = 256,
  ShaderLimit = 264,
  Object = 1024,
  ProgramBinary = 1028,
  Library = 1029, ///< also the module of a single shader
  Collection = 1030
};

/// Sets of categories.
namespace LogCategories {
enum : uint32_t {
  Statistics = 2,
  Results = 8,
  FailedResults = 12,
  Contexts = 9,
  FailedContexts = 13,
  Compiles = 11,
  FailedCompiles = 15
};
}

/// Writes the log of a context, with its own masks or with those of a request.
class Instrumentation {
public:
  Instrumentation(ZGPUCompiler::Context &Context, InstrumentationMasks &Masks)
      : Context(Context), Masks(Masks) {}
  explicit Instrumentation(ZGPUCompiler::Context &Context)
      : Instrumentation(Context, Context.instrumentation) {}

  bool isEnabled(uint32_t Categories) const { return Masks.categories & Categories; }

  void logText(uint32_t Categories, LogRecord Type, const llvm::Twine &Text);
  void logData(uint32_t Categories, LogRecord Type, llvm::StringRef Bytes);
  /// Sends what is still in the buffer. The driver's answer can end the running request.
  void flush();

private:
  void append(LogRecord Type, bool IsText, llvm::StringRef Bytes);

  ZGPUCompiler::Context &Context;
  InstrumentationMasks &Masks;
};

} // namespace zcc

#endif
