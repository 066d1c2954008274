//===- BlockSplitting.cpp - Cuts a machine block in two -------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

namespace zgpu {

MachineBasicBlock *splitMachineBasicBlockAt(MachineBasicBlock &MBB,
                                            MachineBasicBlock::iterator Position) {
  MachineFunction &MF = *MBB.getParent();
  MachineBasicBlock *Rest = MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(std::next(MBB.getIterator()), Rest);
  Rest->transferSuccessors(&MBB);
  MBB.addSuccessorWithoutProb(Rest);
  Rest->splice(Rest->end(), &MBB, Position, MBB.end());
  return Rest;
}

MachineBasicBlock *splitMachineBlockAt(MachineBasicBlock &MBB,
                                       MachineBasicBlock::iterator Position) {
  MachineBasicBlock *Rest = splitMachineBasicBlockAt(MBB, Position);
  for (MachineBasicBlock *Successor : Rest->successors())
    Successor->replacePhiUsesWith(&MBB, Rest);
  return Rest;
}

} // namespace zgpu
