//===- Traces.h - What analyses find out on their way ---------------------===//

#ifndef ZGPU_FOUNDATION_TRACES_H
#define ZGPU_FOUNDATION_TRACES_H

namespace llvm {
class raw_ostream;
}

namespace zgpu {

/// Where an analysis writes what it has found, for an engineer who asks by `zgpu-print-traces`.
/// Null when nobody does.
llvm::raw_ostream *getTraces();

} // namespace zgpu

#endif
