//===- InfoSink.cpp - What a compile says about a shader ------------------===//

#include "Request/InfoSink.h"
#include <cassert>

using namespace zcc;

void InfoSink::prefix(int32_t Severity) {
  static constexpr const char *Prefixes[] = {
      "", "WARNING: ", "ERROR: ", "INTERNAL ERROR: ", "UNIMPLEMENTED: ", "NOTE: "};
  // Drivers look for this text as it is.
  Log += Severity >= Plain && Severity <= Note ? Prefixes[Severity] : "UNKOWN ERROR: ";
}

void InfoSink::message(int32_t Severity, const char *Text) {
  assert(Text && "StringRef cannot be built from a NULL argument");
  prefix(Severity);
  Log += Text;
  Log += '\n';
}
