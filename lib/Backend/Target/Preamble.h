//===- Preamble.h - Code that runs before the shader ----------------------===//
//
// One fiber of a draw call or dispatch computes in the preamble what is the same for all of them.
// The blocks around it:
//
//   A:  SHPS E      all other fibers go on at E
//       GETONE E    and so do all but one of this wave
//       ...         the preamble
//   B:  SHPE        its end
//   E:  ...         the shader
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_PREAMBLE_H
#define ZGPU_BACKEND_TARGET_PREAMBLE_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class BasicBlock;
class CallInst;
class Function;
class MachineBasicBlock;
class MachineFunction;
class Module;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

/// Puts an empty preamble in front of a function. Returns the block that ends it.
llvm::MachineBasicBlock *createPreambleBlocks(llvm::MachineFunction &MF);
/// The block that ends the preamble, or null.
llvm::MachineBasicBlock *getPreamble(const llvm::MachineFunction &MF);
void setPreamble(llvm::MachineFunction &MF, llvm::MachineBasicBlock *End);
llvm::MachineBasicBlock *getFirstBlockAfterPreamble(llvm::MachineFunction &MF);
bool isInPreamble(const llvm::MachineBasicBlock &MBB);
bool usesQuadDerivativesOutsidePreamble(const ZGPUTargetMachine &TM, const llvm::Module &M);
bool hasEndInstruction(const llvm::MachineBasicBlock &MBB);

/// The calls that begin and end the preamble of F, both null when it has none.
std::pair<llvm::CallInst *, llvm::CallInst *> findPreambleBeginEnd(llvm::Function &F);
/// The blocks of F between the calls that begin and end the fake preamble.
void collectFakePreambleBlocks(llvm::Function &F,
                               llvm::SmallVectorImpl<llvm::BasicBlock *> &Blocks);

} // namespace zgpu

#endif
