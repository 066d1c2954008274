//===- ZGPURegAllocBase.h - The control flow around allocation ------------===//
//
// A value that changes place on a control-flow edge needs a block to change in.
// Before allocation every critical edge gets one. Afterwards most of these blocks
// hold only a jump, and go away again together with other jumps that nobody needs.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_ZGPUREGALLOCBASE_H
#define ZGPU_BACKEND_REGISTERS_ZGPUREGALLOCBASE_H

#include "llvm/ADT/MapVector.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

namespace llvm {
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

class ZGPUInstrInfo;
class ZGPURegisterInfo;
class ZGPUTargetMachine;

class ZGPURegAllocBase : public llvm::MachineFunctionPass {
protected:
  explicit ZGPURegAllocBase(char &ID) : MachineFunctionPass(ID) {}

  /// Erases the blocks that the entry can't reach. With DoSplit, splits critical edges.
  void splitCriticalEdges(llvm::MachineFunction &MF, bool DoSplit);
  /// Puts a new block on the edge from Pred to Succ.
  llvm::MachineBasicBlock *splitCriticalEdge(llvm::MachineBasicBlock *Pred,
                                             llvm::MachineBasicBlock *Succ);

  /// Removes jumps to jumps, jumps to the next block and empty blocks.
  bool simplifyCFG(llvm::MachineFunction &MF);
  /// Removes blocks from the end of splitting that hold only a jump to a block close by.
  void foldSplitBlocks(llvm::MachineFunction &MF);

  /// Lets the source of a copy stand for its destination, when both may share a register anyway.
  /// The caller then erases the copy.
  bool tryCoalesceCopy(llvm::MachineInstr &MI);

  /// The block behind MBB in the layout, when control can run on into it.
  static llvm::MachineBasicBlock *getFallThroughSuccessor(llvm::MachineBasicBlock *MBB);
  /// Appends a jump to To.
  void insertJump(llvm::MachineBasicBlock *MBB, llvm::MachineBasicBlock *To);

  void clearSplitBlocks() { SplitBlocks.clear(); }
  void forgetSplitBlock(llvm::MachineBasicBlock *MBB) {
    if (auto It = SplitBlocks.find(MBB); It != SplitBlocks.end())
      It->second = false;
  }

  /// The blocks that were put on edges, in the order of their making. The flag goes when a block
  /// has got code that must stay on its edge, or was erased.
  llvm::MapVector<llvm::MachineBasicBlock *, bool> SplitBlocks;

  const ZGPUTargetMachine *ZTM = nullptr;
  const ZGPUInstrInfo *ZII = nullptr;
  const ZGPURegisterInfo *ZRI = nullptr;
  llvm::MachineLoopInfo *Loops = nullptr; ///< null when no loop information is used

private:
  /// PHIs in Succ still name Pred.
  llvm::MachineBasicBlock *insertBlockOnEdge(llvm::MachineBasicBlock *Pred,
                                             llvm::MachineBasicBlock *Succ);
  void takeOverInputs(llvm::MachineBasicBlock &MBB);
  void removeUnreachableBlocks(llvm::MachineFunction &MF);
  bool forwardJumpBlock(llvm::MachineBasicBlock *MBB);
  bool removeRedundantBranch(llvm::MachineBasicBlock *MBB);
  bool removeEmptyBlocks(llvm::MachineFunction &MF);
  bool isStartBeforeLoop(const llvm::MachineBasicBlock &MBB) const;
  /// Removes MBB, which nothing reaches any more, from the function and from all books.
  void eraseBlock(llvm::MachineBasicBlock *MBB);
};

} // namespace zgpu

#endif
