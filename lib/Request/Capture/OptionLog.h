//===- OptionLog.h - The options of contexts and requests in the log ------===//
//
// An option is a line, `Name=Value`, or an element when it is a structure. Together they are a text
// that OptionDocument.h reads.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_CAPTURE_OPTIONLOG_H
#define ZCC_REQUEST_CAPTURE_OPTIONLOG_H

#include "Request/Instrumentation.h"

namespace zcc {

/// Both write the lists as the driver has passed them, nested ones in their places. A log that is
/// to be compared lacks addresses.
void logContextOptions(Instrumentation &Log, uint32_t Categories,
                       const ZGPUCompiler::Context &Context, const TagList *List);
void logCompilerOptions(Instrumentation &Log, uint32_t Categories,
                        const ZGPUCompiler::Context &Context, const TagList *List);

/// What the log calls the object in a slot, and a stage by its slot.
llvm::StringRef getSlotName(unsigned Slot);

} // namespace zcc

#endif
