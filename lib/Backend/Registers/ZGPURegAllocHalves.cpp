//===- ZGPURegAllocHalves.cpp - Spilled halves move to free registers -----===//
//
// Halves may have gone to the stack while full registers are free. A full register then
// takes the place of a stack slot:
//
//   HFSTOREp stack.3, HR5        R20 = CVTr HR5
//   HR7 = HFLOADp stack.3        HR7 = CVTr R20
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

void ZGPURegAlloc::spillHalfToFull() {
  RegAllocTimer Timer("spill_half_to_full", "SpillHalfToFull");
  MachineFrameInfo &Frame = MF->getFrameInfo();
  std::map<int, std::vector<MachineInstr *>> Accesses;
  std::set<int> OtherSlots;
  BitVector Clobbered(ZRI->getNumRegs());
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      for (const MachineOperand &MO : MI.operands()) {
        if (MO.isRegMask())
          Clobbered.setBitsNotInMask(MO.getRegMask());
        if (!MO.isFI())
          continue;
        bool IsHalfAccess = MI.getOpcode() == ZGPU::HFLOADp || MI.getOpcode() == ZGPU::HFSTOREp;
        if (IsHalfAccess && Frame.isSpillSlotObjectIndex(MO.getIndex()))
          Accesses[MO.getIndex()].push_back(&MI);
        else
          OtherSlots.insert(MO.getIndex());
      }

  auto IsFree = [&](MCRegister Reg) {
    if (exceedsRegisterBudget(FullClass, Reg))
      return false;
    for (MCRegAliasIterator Alias(Reg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
      if (Reserved.test(*Alias) || Clobbered.test(*Alias) || MRI->isPhysRegUsed(*Alias) ||
          Matrix->isPhysRegUsed(*Alias))
        return false;
    return true;
  };
  ArrayRef<MCPhysReg> Order = ClassInfo.getOrder(FullClass);
  const MCPhysReg *Next = Order.begin();
  for (auto &[Slot, Instructions] : make_range(Accesses.rbegin(), Accesses.rend())) {
    if (OtherSlots.count(Slot))
      continue;
    Next = std::find_if(Next, Order.end(), IsFree);
    if (Next == Order.end())
      return;
    Register Free = *Next++;
    MaxFullReg = std::max<unsigned>(MaxFullReg, Free);
    for (MachineInstr *MI : Instructions) {
      const bool IsLoad = MI->getOpcode() == ZGPU::HFLOADp;
      MachineInstr *Convert = BuildMI(*MI->getParent(), MI, MI->getDebugLoc(), ZII->get(ZGPU::CVTr),
                                      IsLoad ? MI->getOperand(0).getReg() : Free)
                                  .addReg(IsLoad ? Free : MI->getOperand(2).getReg())
                                  .addImm(IsLoad ? FullToHalf : HalfToFull)
                                  .addImm(Mod::ComponentX);
      LIS->ReplaceMachineInstrInMaps(*MI, *Convert);
      MI->eraseFromParent();
    }
    Frame.RemoveStackObject(Slot);
  }
}

} // namespace zgpu
