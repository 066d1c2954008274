//===- PredicatedSamples.cpp - Branches around samples --------------------===//
//
// The GPU can't read textures for some fibers only, but it can jump:
//
//   r0 = sample r1 if p0.x                  branch !p0.x, rest
//   r2 = sample r1 if p0.x     =>     run:  r0 = sample r1; r2 = sample r1
//   ...                               rest: ...
//
// Short branches become predicated code later, when that is faster.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

/// Are both read for the same fibers?
static bool belongTogether(const MachineInstr &A, const MachineInstr &B) {
  return TEXInstrInfo::isPredicated(B) &&
         TEXInstrInfo::getPredicateOperand(A)->getReg() ==
             TEXInstrInfo::getPredicateOperand(B)->getReg() &&
         !((ZGPUInstrInfo::getInstrModifiers(A) ^ ZGPUInstrInfo::getInstrModifiers(B)) &
           Mod::PredicateSense);
}

static void branchAround(MachineInstr &First, const ZGPUInstrInfo &TII) {
  MachineBasicBlock &MBB = *First.getParent();
  MachineFunction &MF = *MBB.getParent();
  auto End = std::next(First.getIterator());
  while (End != MBB.end() && belongTogether(First, *End))
    ++End;
  const Register Predicate = TEXInstrInfo::getPredicateOperand(First)->getReg();
  const bool IsIfFalse = ZGPUInstrInfo::getInstrModifiers(First) & Mod::PredicateSense;
  const DebugLoc Place = First.getDebugLoc();

  MachineBasicBlock *Rest = splitMachineBasicBlockAt(MBB, End);
  MachineBasicBlock *Run = splitMachineBasicBlockAt(MBB, First);
  MBB.addSuccessorWithoutProb(Rest);
  BuildMI(&MBB, Place, TII.get(ZGPU::BRANCH))
      .addReg(Predicate)
      .addMBB(Rest)
      .addImm(Mod::source(0).with(Mod::ComponentX, IsIfFalse ? NoSourceModifier : Negate));
  for (MachineInstr &MI : make_early_inc_range(*Run)) {
    MachineInstr *Plain = TII.buildUnpredicatedInstr(MF, MI, nullptr);
    Plain->setMemRefs(MF, MI.memoperands());
    Run->insert(MI.getIterator(), Plain);
    MI.eraseFromParent();
  }
}

bool branchAroundSamples(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF) // what is cut off comes next
    if (auto First = find_if(MBB, TEXInstrInfo::isPredicated); First != MBB.end()) {
      branchAround(*First, *getTargetMachine(MF).getInstrInfo());
      Changed = true;
    }
  return Changed;
}

} // namespace zgpu
