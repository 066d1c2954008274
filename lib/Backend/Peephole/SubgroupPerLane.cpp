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
// Dropped pixels have their turn, too, but the total stays as it is: no lane counts there.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Peephole/MIROptimizer.h"
#include "Backend/Peephole/SubgroupArithmetic.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"

using namespace llvm;

namespace zgpu {

static bool dropsPixels(const MachineFunction &MF) {
  return any_of(MF,
                [](const MachineBasicBlock &MBB) { return any_of(MBB, ZGPUInstrInfo::isKill); });
}

/// Returns the block in which the others go on.
MachineBasicBlock *MIROptimizer::leaveIfDropped(const SubgroupArithmetic &S, MachineBasicBlock &MBB,
                                                MachineBasicBlock &Tail) {
  constexpr unsigned MostWords = 4;
  unsigned WaveSize;
  getSubgroupSize(*MF.getFunction().getParent(), WaveSize);
  const unsigned Words = divideCeil(WaveSize, 32);
  SmallVector<Register, MostWords> Mask;
  for (unsigned I = 0; I != Words; ++I)
    Mask.push_back(MRI.createVirtualRegister(&ZGPU::UGPRCRegClass));
  if (Words > 1)
    ZGPURI::setVectorRegHints(MF, Mask[0], ZGPURI::RegMustVec, Words);
  MachineInstrBuilder Question = append(MBB, S, ZGPU::MOVMSK);
  for (unsigned I = 0, Null = ZGPU::HW_NULL0; I != MostWords; ++I)
    I < Words ? Question.addDef(Mask[I]) : Question.addDef(Null++, RegState::Dead);
  Question.addImm(Mod::ComponentX);

  auto Create = [&] { return MRI.createVirtualRegister(&ZGPU::FullRCRegClass); };
  Register Counted;
  for (Register Word : Mask) {
    const Register Copy = Create();
    append(MBB, S, TargetOpcode::COPY, Copy).addReg(Word);
    const Register Sum = Counted ? Create() : Copy;
    if (Counted)
      append(MBB, S, ZGPU::ORrr, Sum).addReg(Counted).addReg(Copy).addImm(Mod::ComponentX);
    Counted = Sum;
  }
  const Register IsDropped = MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
  append(MBB, S, ZGPU::ICMP32ri, IsDropped)
      .addReg(Counted)
      .addImm(0)
      .addImm(Comparison::Equal)
      .addImm(Mod::ComponentX | Mod::PredicateResult);
  MachineBasicBlock *Next = splitMachineBlockAt(MBB, MBB.end());
  append(MBB, S, ZGPU::BRANCH).addReg(IsDropped).addMBB(&Tail).addImm(Mod::ComponentX);
  MBB.addSuccessorWithoutProb(&Tail);
  return Next;
}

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
  const Register NewTotal = prepareWrite(*Work, S, Sum);
  if (dropsPixels(MF))
    Work = leaveIfDropped(S, *Work, *Tail);
  writeTotal(*Work, S, Total, NewTotal);
  append(*Work, S, ZGPU::JUMP).addMBB(Tail).addImm(Mod::ComponentX);
  append(*Latch, S, ZGPU::JUMP).addMBB(Head).addImm(Mod::ComponentX);

  if (S.Mode == SubgroupArithmetic::Reduce)
    readTotal(*Tail, Tail->begin(), S, S.Result, Total);
  else
    copyResult(*Tail, Tail->begin(), S, S.Mode == SubgroupArithmetic::ExclusiveScan ? Before : Sum);
}

} // namespace zgpu
