//===- PassTimers.h - How long the steps of a compile take ----------------===//
//
// Named timers of the thread's context. They exist only while somebody wants the
// report: the request of a compile, or LLVM's option -time-passes.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_PASSTIMERS_H
#define ZGPU_FOUNDATION_PASSTIMERS_H

#include "llvm/ADT/StringRef.h"
#include "llvm/Support/Timer.h"

namespace llvm {
class LLVMContext;
class raw_ostream;
} // namespace llvm

namespace zgpu {

/// The timer with this name, made at the first call; null while nobody wants a report. A TimeRegion
/// takes both:
///
///   TimeRegion Timing(getPassTimer("veduri overhead"));
llvm::Timer *getPassTimer(llvm::StringRef Name);

/// Does anybody want a report?
bool arePassesTimed();

/// Prints the times since the last report. Prints nothing when no timer has run.
void printPassTimers(llvm::LLVMContext &Context, llvm::raw_ostream &OS);

} // namespace zgpu

#endif
