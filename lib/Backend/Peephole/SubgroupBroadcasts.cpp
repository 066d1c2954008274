//===- SubgroupBroadcasts.cpp - Reductions and scans by clusters ----------===//
//
// First each cluster of lanes by itself: in three steps (five in clusters of 32) every lane
// gets the sum of its cluster up to itself, here for an addition in lanes a to h:
//
//   a  b   c  d   e  f   g  h         a ab c cd e ef g gh         a ab abc abcd e ef efg efgh ...
//      +a     +c     +e     +g   ->       +ab +ab     +ef +ef ->
//
// Then a loop over the clusters. Header adds the total of all clusters before. The last lane
// of the first cluster makes its own value the new total, and its cluster leaves the loop:
//
//   header:  acc = total; res = acc + x; GETLAST exit
//   body:    total = res; GETONE header
//   exit:    the result is total, or res for a scan
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Peephole/MIROptimizer.h"
#include "Backend/Peephole/SubgroupArithmetic.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"

using namespace llvm;

namespace zgpu {

RunningValue MIROptimizer::emitBroadcastActiveStep(MachineBasicBlock &MBB,
                                                   const SubgroupArithmetic &S,
                                                   RunningValue Running, unsigned Step,
                                                   bool IsExclusive) {
  const Register Below = createValue(S), Sum = createValue(S);
  for (unsigned I = 0; I != S.getWords(); ++I) {
    // Lanes without a partner get the identity, which is a number where it can be.
    const MachineInstr *IdentityDef = MRI.getVRegDef(S.Identity + I);
    const bool IsNumber = S.isMinOrMax();
    const unsigned Opcode =
        IsNumber ? (S.IsHalf ? ZGPU::PSEUDO_BRCSTACTIVE16i : ZGPU::PSEUDO_BRCSTACTIVE32i)
                 : (S.IsHalf ? ZGPU::PSEUDO_BRCSTACTIVE16 : ZGPU::PSEUDO_BRCSTACTIVE32);
    MachineInstrBuilder MIB = append(MBB, S, Opcode, Below + I).addReg(Running.Inclusive + I);
    if (IsNumber) {
      assert(IdentityDef && IdentityDef->getNumOperands() >= 2);
      const MachineOperand &IdentityMO = IdentityDef->getOperand(1);
      assert((IdentityMO.isImm() || IdentityMO.isFPImm()) && "Unexpected identity imm.");
      MIB.add(IdentityMO);
    } else {
      MIB.addReg(S.Identity + I);
    }
    MIB.addImm(Step).addImm(Mod::ComponentX);
  }
  emitSubgroupArithOp(MBB, S, Sum, Below, Running.Inclusive);
  if (!IsExclusive)
    return {Sum, Register()};
  if (Step == 2)
    return {Sum, Below};
  const Register Exclusive = createValue(S);
  emitSubgroupArithOp(MBB, S, Exclusive, Below, Running.Exclusive);
  return {Sum, Exclusive};
}

void MIROptimizer::lowerSubgroupArithmeticWithBroadcast(const SubgroupArithmetic &S,
                                                        MachineBasicBlock *Entry,
                                                        MachineBasicBlock *Exit) {
  MachineBasicBlock &Block = *S.MI.getParent();
  if (!Exit)
    Exit = splitMachineBlockAt(Block, std::next(S.MI.getIterator()));
  assert(Block.isSuccessor(Exit) && (!Entry || Entry->isSuccessor(&Block)) &&
         "the loop has another shape");
  MachineBasicBlock *Header = MF.CreateMachineBasicBlock(Block.getBasicBlock());
  MachineBasicBlock *Body = MF.CreateMachineBasicBlock(Block.getBasicBlock());
  MF.insert(std::next(Block.getIterator()), Header);
  MF.insert(std::next(Header->getIterator()), Body);
  Block.removeSuccessor(Exit);
  Block.addSuccessorWithoutProb(Header);
  for (MachineBasicBlock *Successor : {Body, Exit})
    Header->addSuccessorWithoutProb(Successor);
  for (MachineBasicBlock *Successor : {Header, Exit})
    Body->addSuccessorWithoutProb(Successor);
  Exit->setHasAddressTaken(); // all lanes meet here, so nobody may copy it

  const unsigned Width = TM.getCompileOptions().EnableWaveLevelBroadcastActive ? 32 : 8;
  const bool IsExclusive = S.Mode == SubgroupArithmetic::ExclusiveScan;
  RunningValue Running{S.Value, S.Identity};
  for (unsigned Step = 2; Step <= Width; Step *= 2)
    Running = emitBroadcastActiveStep(Block, S, Running, Step, IsExclusive);

  const Register Total = createTotal(S), Result = createValue(S), Before = createValue(S);
  startTotal(Entry ? *Entry : Block, S, Total);

  readTotal(*Header, Header->end(), S, Before, Total);
  emitSubgroupArithOp(*Header, S, Result, Before, Running.Inclusive);
  Register Exclusive;
  if (IsExclusive) {
    Exclusive = createValue(S);
    emitSubgroupArithOp(*Header, S, Exclusive, Before, Running.Exclusive);
  }
  const Register NewTotal = prepareWrite(*Header, S, Result);
  append(*Header, S, ZGPU::GETLAST).addImm(Width).addMBB(Exit).addImm(Mod::ComponentX);

  writeTotal(*Body, S, Total, NewTotal);
  append(*Body, S, ZGPU::GETONE).addMBB(Header).addImm(Mod::ComponentX);

  if (S.Mode == SubgroupArithmetic::Reduce)
    readTotal(*Exit, Exit->begin(), S, S.Result, Total);
  else
    copyResult(*Exit, Exit->begin(), S, IsExclusive ? Exclusive : Result);
}

} // namespace zgpu
