//===- LatencyAccesses.h - The registers that an instruction touches ------===//
//
// More than its operands say: repeats take the next registers, loads fill several from the one that
// they name, and an access through a0 may reach any register of a range.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_LATENCY_LATENCYACCESSES_H
#define ZGPU_BACKEND_LATENCY_LATENCYACCESSES_H

#include "Backend/Latency/LatencyInstr.h"

namespace zgpu {

struct LatencyAccess {
  LatencyReg Reg;
  LatencyDepType Type;
  unsigned Cycle = 0;      ///< counted from the start of the instruction
  bool IsRelative = false; ///< perhaps another register is written instead
};

/// In the order of the operands.
struct LatencyAccesses {
  explicit LatencyAccesses(const LatencyInstr &Instr);
  llvm::SmallVector<LatencyAccess, 16> Reads, Writes;
};

} // namespace zgpu

#endif
