//===- WaysOut.h - What keeps the loops of machine code apart -------------===//
//
// Foundation/Meetings.h has the rule by which fibers meet behind loops. LLVM's passes on machine
// code don't know it, so what a loop needs is in the code until all blocks have their places.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_WAYSOUT_H
#define ZGPU_BACKEND_MACHINE_WAYSOUT_H

#include "Backend/Target/Description/Opcodes.h"
#include "llvm/CodeGen/MachineInstr.h"

namespace llvm {
class FunctionPass;
class MachineBasicBlock;
class MachineFunction;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

/// A BANY without a condition is a way out of a loop. Everybody takes it, though the block has
/// another successor, where the loop's rounds begin.
inline bool isWayOut(const llvm::MachineInstr &MI) {
  return MI.getOpcode() == llvm::ZGPU::BANY && !MI.getOperand(0).getReg();
}

/// Does only a way out lead from Latch to the loop's first block? Nobody goes back there.
bool comesFromWayOut(llvm::MachineBasicBlock &Latch, const llvm::MachineBasicBlock &Header);

/// Makes jumps of them.
llvm::FunctionPass *createWaysOut();

/// Branch folding leaves them behind branches that it doesn't know, such as GETONE, and a block
/// that goes may leave one, too.
bool removeJumpsToNextBlock(llvm::MachineFunction &MF);

/// When an inner loop begins the rounds of an outer one, the outer one's first block is often
/// empty. Without it both loops would be one, and who leaves the inner one wouldn't wait there for
/// the rest. So it gets a mark that keeps it, if something behind the inner loop needs all of them.
void keepFirstBlocks(llvm::MachineLoopInfo &Loops);

} // namespace zgpu

#endif
