//===- ElementLog.h - Lists of records in the compile log -----------------===//

#ifndef ZCC_REQUEST_ELEMENTLOG_H
#define ZCC_REQUEST_ELEMENTLOG_H

#include "Request/Instrumentation.h"

namespace zcc {

/// Writes the lists of a request in the form in which ElementLists reads them back. Only requests
/// that link have more than a pipeline layout.
void logElementLists(Instrumentation &Log, uint32_t Categories, CompileData &Data);

} // namespace zcc

#endif
