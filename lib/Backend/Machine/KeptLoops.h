//===- KeptLoops.h - Dominators and loops behind a pass -------------------===//
//
// LLVM builds the dominator trees and loops of a function again behind every pass that
// may change branches, though few functions give it a reason. Such a pass keeps them:
//
//   getAnalysisUsage:      KeptLoops::preserve(AU)
//   before it begins:      KeptLoops Kept(*this, MF)
//   when it has changed:   Kept.update()
//
// They are only built again when the blocks or the ways between them have changed. So a pass
// that changes these analyses itself and then takes its new blocks back can't use this.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_KEPTLOOPS_H
#define ZGPU_BACKEND_MACHINE_KEPTLOOPS_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class AnalysisUsage;
class FunctionPass;
class MachineBasicBlock;
class MachineFunction;
class Pass;
} // namespace llvm

namespace zgpu {

class KeptLoops {
public:
  KeptLoops(const llvm::Pass &P, llvm::MachineFunction &MF);
  static void preserve(llvm::AnalysisUsage &AU);
  /// Nothing that the pass has got from these analyses is valid afterwards.
  void update() const;

private:
  const llvm::Pass &P;
  llvm::MachineFunction &MF;
  /// Each block with its successors, and a null behind them.
  llvm::SmallVector<const llvm::MachineBasicBlock *, 32> Ways;
};

/// Compares what is known with the function as it is. A difference ends the compile.
llvm::FunctionPass *createKeptLoopsCheck();

} // namespace zgpu

#endif
