//===- SubgroupPerLane.cpp - Reductions and scans, lane by lane -----------===//
//
// Chips that can't broadcast in clusters let one lane through at a time:
//
//   block:  total = identity
//   head:   GETONE latch
//   work:   before = total; sum = before + x; total = sum; JUMP tail
//   latch:  JUMP head
//   tail:   the result is total, or before or sum for a scan
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Peephole/MIROptimizer.h"
#include "Backend/Peephole/SubgroupArithmetic.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

void MIROptimizer::lowerSubgroupArithmeticPerLane(const SubgroupArithmetic &S) {
  MachineBasicBlock &Block = *S.MI.getParent();
  MachineBasicBlock *Tail = splitMachineBlockAt(Block, std::next(S.MI.getIterator()));
  MachineBasicBlock *Head = splitMachineBlockAt(Block, S.MI.getIterator());
  MachineBasicBlock *Work = splitMachineBlockAt(*Head, Head->begin());
  MachineBasicBlock *Latch = MF.CreateMachineBasicBlock(Head->getBasicBlock());
  MF.insert(Tail->getIterator(), Latch);
  Head->addSuccessorWithoutProb(Latch);
  Latch->addSuccessorWithoutProb(Head);
  // Nobody may merge blocks that decide which lanes are active. In the tail all of them are.
  for (MachineBasicBlock *MBB : {Head, Latch, Tail})
    MBB->setHasAddressTaken();

  const Register Total = createTotal(S), Before = createValue(S), Sum = createValue(S);
  startTotal(Block, S, Total);
  append(*Head, S, ZGPU::GETONE).addMBB(Latch).addImm(Mod::ComponentX);
  readTotal(*Work, Work->end(), S, Before, Total);
  emitSubgroupArithOp(*Work, S, Sum, Before, S.Value);
  writeTotal(*Work, S, Total, prepareWrite(*Work, S, Sum));
  append(*Work, S, ZGPU::JUMP).addMBB(Tail).addImm(Mod::ComponentX);
  append(*Latch, S, ZGPU::JUMP).addMBB(Head).addImm(Mod::ComponentX);

  if (S.Mode == SubgroupArithmetic::Reduce)
    readTotal(*Tail, Tail->begin(), S, S.Result, Total);
  else
    copyResult(*Tail, Tail->begin(), S, S.Mode == SubgroupArithmetic::ExclusiveScan ? Before : Sum);
}

} // namespace zgpu
