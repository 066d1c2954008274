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
#include "Backend/Target/BackendSwitches.h"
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

/// From here on, all fibers read the texture that come by.
static void dropPredicate(MachineInstr &Sample, const ZGPUInstrInfo &TII) {
  MachineFunction &MF = *Sample.getMF();
  MachineInstr *Plain = TII.buildUnpredicatedInstr(MF, Sample, nullptr);
  Plain->setMemRefs(MF, Sample.memoperands());
  Sample.getParent()->insert(Sample.getIterator(), Plain);
  Sample.eraseFromParent();
}

/// Fibers that jump over Run find something in its results, too: 0, or what is there already.
static void defineResults(MachineBasicBlock &Before, const MachineBasicBlock &Run,
                          MachineBasicBlock &Rest, const ZGPUInstrInfo &TII) {
  for (const MachineInstr &Sample : Run)
    for (const MachineOperand &Result : Sample.defs()) {
      const Register Reg = Result.getReg();
      if (ZGPURegisterInfo::isNullRegister(Reg) ||
          any_of(Run, [&](const MachineInstr &MI) { return MI.readsRegister(Reg); }))
        continue;
      const bool IsHalf =
          ZGPURegisterInfo::isHalfPrecisionRegisterClass(ZGPURegisterInfo::getPhysRegClass(Reg));
      if (BackendSwitch::DummyInitB4Bra)
        BuildMI(&Before, Sample.getDebugLoc(), TII.get(IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri), Reg)
            .addImm(0)
            .addImm(Mod::ComponentX);
      else
        BuildMI(Rest, Rest.begin(), Sample.getDebugLoc(),
                TII.get(IsHalf ? ZGPU::HIMOVrr : ZGPU::IMOVrr), Reg)
            .addReg(Reg)
            .addImm(Mod::ComponentX);
    }
}

static void branchAround(MachineInstr &First, const ZGPUInstrInfo &TII) {
  MachineBasicBlock &MBB = *First.getParent();
  auto End = std::next(First.getIterator());
  while (End != MBB.end() && belongTogether(First, *End))
    ++End;
  const Register Predicate = TEXInstrInfo::getPredicateOperand(First)->getReg();
  const bool IsIfFalse = ZGPUInstrInfo::getInstrModifiers(First) & Mod::PredicateSense;
  const DebugLoc Place = First.getDebugLoc();

  MachineBasicBlock *Rest = splitMachineBasicBlockAt(MBB, End);
  MachineBasicBlock *Run = splitMachineBasicBlockAt(MBB, First);
  MBB.addSuccessorWithoutProb(Rest);
  if (BackendSwitch::CreatePredDummyMov)
    defineResults(MBB, *Run, *Rest, TII);
  BuildMI(&MBB, Place, TII.get(ZGPU::BRANCH))
      .addReg(Predicate)
      .addMBB(Rest)
      .addImm(Mod::source(0).with(Mod::ComponentX, IsIfFalse ? NoSourceModifier : Negate));
  for (MachineInstr &Sample : make_early_inc_range(*Run))
    dropPredicate(Sample, TII);
}

bool branchAroundSamples(MachineFunction &MF) {
  const ZGPUInstrInfo &TII = *getTargetMachine(MF).getInstrInfo();
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF) // what is cut off comes next
    for (auto Next = MBB.begin();
         (Next = std::find_if(Next, MBB.end(), TEXInstrInfo::isPredicated)) != MBB.end();) {
      MachineInstr &Sample = *Next++;
      Changed = true;
      if (!BackendSwitch::CfgPredSam) {
        dropPredicate(Sample, TII);
        continue;
      }
      branchAround(Sample, TII);
      break;
    }
  return Changed;
}

} // namespace zgpu
