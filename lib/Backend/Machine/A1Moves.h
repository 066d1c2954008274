//===- A1Moves.h - Values of a1 become moves of their own -----------------===//
//
//   sample t, a1 = 5         a1 = 5
//                       ->   sample t, a1
//                            extend a1
//
// Some samples say through the register a1 what they read. The value becomes a move when the order
// of the instructions is known.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_A1MOVES_H
#define ZGPU_BACKEND_MACHINE_A1MOVES_H

#include "llvm/CodeGen/MachineBasicBlock.h"

namespace zgpu {

/// Returns whether there was anything to do.
bool rewriteA1Block(llvm::MachineBasicBlock &MBB);

} // namespace zgpu

#endif
