//===- SubgroupClusters.cpp - Reductions over groups of lanes -------------===//
//
// Every lane gets the sum of its own cluster. The clusters take turns: each lane counts from
// its number down by the cluster's size, and has its turn when less than that is left.
//
// Clusters as wide as a broadcast can be add up at once, and only pass their total round:
//
//   block:  steps as in SubgroupBroadcasts.cpp; total = identity
//   head:   is it my turn? else go to latch
//   last:   GETLAST latch
//   write:  total = x
//   latch:  result = total; was it my turn? else go to head
//
// For others the loop goes round a reduction of the lanes whose turn it is.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Peephole/MIROptimizer.h"
#include "Backend/Peephole/SubgroupArithmetic.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

MIROptimizer::ClusterCounter MIROptimizer::emitClusterCounter(const SubgroupArithmetic &S,
                                                              MachineBasicBlock &Before,
                                                              MachineBasicBlock &Head,
                                                              MachineBasicBlock &Latch) {
  constexpr uint64_t IfNot = Mod::source(0).with(Mod::ComponentX, Negate);
  const Register Lane = MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
  append(Before, S, ZGPU::GETFIBERID, Lane).addImm(0).addImm(0);
  const ClusterCounter Counter = {MRI.createVirtualRegister(&ZGPU::FullRCRegClass),
                                  MRI.createVirtualRegister(&ZGPU::FullRCRegClass),
                                  MRI.createVirtualRegister(&ZGPU::PredRCRegClass)};
  append(Head, S, TargetOpcode::PHI, Counter.Left)
      .addReg(Lane)
      .addMBB(&Before)
      .addReg(Counter.Next)
      .addMBB(&Latch);
  append(Head, S, ZGPU::ICMP32ri, Counter.IsServed)
      .addReg(Counter.Left)
      .addImm(S.ClusterSize)
      .addImm(Comparison::Less)
      .addImm(Mod::ComponentX | Mod::PredicateResult);
  append(Head, S, ZGPU::ISUBri, Counter.Next).addReg(Counter.Left).addImm(S.ClusterSize).addImm(0);
  append(Head, S, ZGPU::BRANCH).addReg(Counter.IsServed).addMBB(&Latch).addImm(IfNot);
  return Counter;
}

void MIROptimizer::lowerClusteredSubgroupReduce(const SubgroupArithmetic &S) {
  MachineBasicBlock &Block = *S.MI.getParent();
  MachineBasicBlock *Tail = splitMachineBlockAt(Block, std::next(S.MI.getIterator()));
  auto CreateBlock = [&] {
    MachineBasicBlock *MBB = MF.CreateMachineBasicBlock(Block.getBasicBlock());
    MF.insert(Tail->getIterator(), MBB);
    return MBB;
  };
  MachineBasicBlock *Head = CreateBlock(), *Last = CreateBlock(), *Write = CreateBlock(),
                    *Latch = CreateBlock();
  Block.removeSuccessor(Tail);
  const std::pair<MachineBasicBlock *, MachineBasicBlock *> Edges[] = {
      {&Block, Head}, {Head, Last},  {Last, Write}, {Write, Latch},
      {Last, Latch},  {Head, Latch}, {Latch, Tail}, {Latch, Head}};
  for (auto [From, To] : Edges)
    From->addSuccessorWithoutProb(To);
  Latch->setHasAddressTaken(); // all lanes meet here, so nobody may copy it

  const Register Total = createTotal(S);
  startTotal(Block, S, Total);
  RunningValue Running{S.Value, S.Identity};
  for (unsigned Step = 2; Step <= S.ClusterSize; Step *= 2)
    Running = emitBroadcastActiveStep(Block, S, Running, Step, /*IsExclusive=*/false);
  const Register Sum = prepareWrite(Block, S, Running.Inclusive);

  const ClusterCounter Counter = emitClusterCounter(S, Block, *Head, *Latch);
  append(*Last, S, ZGPU::GETLAST).addImm(S.ClusterSize).addMBB(Latch).addImm(Mod::ComponentX);
  writeTotal(*Write, S, Total, Sum);
  readTotal(*Latch, Latch->end(), S, S.Result, Total);
  append(*Latch, S, ZGPU::BRANCH)
      .addReg(Counter.IsServed)
      .addMBB(Head)
      .addImm(Mod::source(0).with(Mod::ComponentX, Negate));
}

void MIROptimizer::lowerClusteredSubgroupReduceByLoop(SubgroupArithmetic S) {
  MachineBasicBlock &Before = *S.MI.getParent();
  MachineBasicBlock *Block = splitMachineBlockAt(Before, S.MI.getIterator());
  splitMachineBlockAt(*Block, std::next(S.MI.getIterator()));
  MachineBasicBlock *Head = splitMachineBlockAt(Before, Before.end());
  MachineBasicBlock *Latch = splitMachineBlockAt(*Block, Block->end());
  Head->addSuccessorWithoutProb(Latch);
  Latch->addSuccessorWithoutProb(Head);
  const ClusterCounter Counter = emitClusterCounter(S, Before, *Head, *Latch);
  append(*Latch, S, ZGPU::BRANCH)
      .addReg(Counter.IsServed)
      .addMBB(Head)
      .addImm(Mod::source(0).with(Mod::ComponentX, Negate));
  S.Mode = SubgroupArithmetic::Reduce;
  lowerSubgroupArithmeticWithBroadcast(S, Head, Latch);
}

} // namespace zgpu
