//===- HazardChecker.h - Runs finished code and looks for early accesses --===//
//
// Follows one way through a function after the other, as a fiber would, with a clock. For every
// register it remembers who touched it last, and compares that with what the hardware needs. The
// rules are written here once more, on purpose: the compiler's own tables could be wrong.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TESTS_BACKEND_LATENCY_HAZARDCHECKER_H
#define ZGPU_TESTS_BACKEND_LATENCY_HAZARDCHECKER_H

#include <cstdint>
#include <string>

namespace llvm {
class MachineFunction;
}

namespace zgpu {

/// Walks MF up to Walks times, each time with other decisions at its branches. Returns the first
/// access that comes too early, or an empty text.
std::string findHazard(const llvm::MachineFunction &MF, unsigned Walks, uint64_t Seed);

} // namespace zgpu

#endif
