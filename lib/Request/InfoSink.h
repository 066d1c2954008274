//===- InfoSink.h - What a compile says about a shader --------------------===//
//
// Errors and warnings about a shader or a program are lines in the compile's log. The driver gets
// it as the answer to a metadata request.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_INFOSINK_H
#define ZCC_REQUEST_INFOSINK_H

#include "llvm/ADT/StringRef.h"
#include <cstdint>
#include <string>

namespace zcc {

class InfoSink {
public:
  enum Severity : int32_t { Plain, Warning, Error, InternalError, Unimplemented, Note };

  explicit InfoSink(std::string &Log) : Log(Log) {}

  /// What a line of this severity begins with.
  void prefix(int32_t Severity);
  /// A whole line.
  void message(int32_t Severity, const char *Text);

  InfoSink &operator<<(llvm::StringRef Text) {
    Log += Text;
    return *this;
  }

private:
  std::string &Log;
};

} // namespace zcc

#endif
