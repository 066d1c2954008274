//===- ZGPURegAllocHazards.cpp - Registers that are still being read ------===//
//
// Texture, load/store and extended-function instructions read their sources late. Who
// writes such a register before the next synchronisation has to wait for them, so a new
// value rather goes to another register:
//
//   %2 = load %1         the register of %1 is still in use ...
//   %3 = add ...         ... here, so %3 goes elsewhere
//   %4 = add %2          waits for the load anyway
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"

using namespace llvm;

namespace zgpu {

void ZGPURegAlloc::collectHazards() {
  SmallVector<MachineInstr *, 32> Window;
  SmallPtrSet<const MachineInstr *, 32> InWindow;
  auto DependsOnWindow = [&](const MachineInstr &MI) {
    return any_of(MI.operands(), [&](const MachineOperand &MO) {
      return MO.isReg() && MO.getReg().isVirtual() &&
             any_of(MRI->def_instructions(MO.getReg()), [&](const MachineInstr &Def) {
               return InWindow.count(&Def) && isLongLatency(Def);
             });
    });
  };
  for (MachineBasicBlock &MBB : *MF) {
    auto Close = [&] {
      recordHazardWindow(Window);
      Window.clear();
      InWindow.clear();
    };
    for (MachineInstr &MI : MBB) {
      if (ZGPUInstrInfo::getInstrClass(MI) == ZGPU::ZIC_SYNC ||
          (!Window.empty() && DependsOnWindow(MI))) {
        Window.push_back(&MI);
        Close();
      }
      if (isLongLatency(MI)) {
        Window.push_back(&MI);
        InWindow.insert(&MI);
      }
    }
    Close();
  }
}

/// The last instruction of the window waits for all others.
void ZGPURegAlloc::recordHazardWindow(ArrayRef<MachineInstr *> Window) {
  constexpr int MinDistance = 17; // more than one instruction
  if (Window.size() < 2)
    return;
  SlotIndex End = Indexes->getInstructionIndex(*Window.back());
  for (MachineInstr *MI : Window.drop_back()) {
    SlotIndex At = Indexes->getInstructionIndex(*MI);
    if (At.distance(End) < MinDistance)
      continue;
    for (const MachineOperand &MO : MI->operands())
      if (MO.isReg() && MO.getReg().isVirtual() && LIS->hasInterval(MO.getReg()) &&
          !interval(MO.getReg()).liveAt(End))
        VirtHazards[MO.getReg()].insert({End, At.getNextIndex()});
  }
}

/// How many segments of PhysReg and of what overlaps it contain At?
unsigned ZGPURegAlloc::countHazards(MCRegister PhysReg, SlotIndex At) const {
  unsigned Count = 0;
  for (MCRegAliasIterator Alias(PhysReg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias) {
    auto Found = PhysHazards.find(*Alias);
    if (Found == PhysHazards.end())
      continue;
    auto First = Found->second.upper_bound(At);
    if (First == Found->second.end())
      continue;
    for (auto &[End, Start] : make_range(First, Found->second.upper_bound(First->first))) {
      auto Accepted = AcceptedHazards.lower_bound(Start);
      Count += Start <= At && (Accepted == AcceptedHazards.end() || *Accepted >= End);
    }
  }
  return Count;
}

void ZGPURegAlloc::passHazardsOn(Register Reg, MCRegister PhysReg) {
  if (auto It = VirtHazards.find(Reg); It != VirtHazards.end())
    PhysHazards[PhysReg].insert(It->second.begin(), It->second.end());
}

void ZGPURegAlloc::clearHazards(MCRegister PhysReg) {
  for (MCRegAliasIterator Alias(PhysReg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
    PhysHazards.erase(*Alias);
}

/// Does the register lie in a quad that the function uses anyway?
bool ZGPURegAlloc::isInsideFootprint(const RegClass *RC, MCRegister PhysReg) const {
  auto IsInside = [&](unsigned First, unsigned Max, unsigned Step) {
    return Max && PhysReg - First < alignDown(Max - First, Step) + Step;
  };
  if (!isGPROrByteRegClass(*RC))
    return true;
  if (isHalfClass(RC))
    return IsInside(HalfClass->getRegister(0), MaxHalfReg, 8);
  return !isFullClass(RC) || IsInside(FullClass->getRegister(0), MaxFullReg, 4);
}

} // namespace zgpu
