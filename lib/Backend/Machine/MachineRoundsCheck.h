//===- MachineRoundsCheck.h - Do passes leave loops of machine code alone? ===//
//
// Analysis/RoundsCheck.h compares IR behind each pass with what it was before; this does the same
// from selection to the last pass. Until blocks have their places, branches say what a loop is.
// From then on it is what stands between its first block and the last way back there: who is at
// the lowest address runs first, so that work behind the last way back waits for all rounds.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_MACHINEROUNDSCHECK_H
#define ZGPU_BACKEND_MACHINE_MACHINEROUNDSCHECK_H

#include "llvm/ADT/StringRef.h"

namespace llvm {
class FunctionPass;
} // namespace llvm

namespace zgpu {

enum class LoopsBy {
  Selection, ///< the first check: the blocks' IR says which loops there are
  Branches,
  Places
};

/// To be added behind a pass, whose name it reports.
llvm::FunctionPass *createMachineRoundsCheck(llvm::StringRef PassName, LoopsBy By);

} // namespace zgpu

#endif
