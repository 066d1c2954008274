//===- Kills.cpp - Interpolations come before kills -----------------------===//
//
// Some chips can't interpolate behind a kill in the same block.
//
//   KILLFIBER %p              %1:fullrc = BARYi ...
//   %1:fullrc = BARYi ... =>  KILLFIBER %p
//
// A killed pixel must write nothing, so a kill stays in front of stores. The interpolation goes up
// then, with what it reads.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"

using namespace llvm;

namespace zgpu {

/// Moves MI in front of Kill, and before it all that it reads and that Behind has. Gives up at what
/// memory has a say in.
static void hoist(Peephole &P, MachineInstr &MI, MachineInstr &Kill,
                  SmallPtrSetImpl<MachineInstr *> &Behind) {
  SmallVector<MachineInstr *, 8> Worklist{&MI};
  SmallPtrSet<MachineInstr *, 8> Seen;
  while (!Worklist.empty()) {
    MachineInstr *Needed = Worklist.pop_back_val();
    if (!Seen.insert(Needed).second)
      continue;
    if (Needed->isPHI() || Needed->getOpcode() == ZGPU::KILLFIBER ||
        LDSTInstrInfo::isLoadStore(*Needed) || ZGPUInstrInfo::isTextureInstruction(*Needed))
      return;
    for (const MachineOperand &Source : Needed->uses())
      if (Source.isReg())
        if (MachineInstr *Definition = P.getDefinition(Source);
            Definition && Behind.count(Definition))
          Worklist.push_back(Definition);
  }
  for (auto I = std::next(Kill.getIterator()), End = Kill.getParent()->instr_end(); I != End;) {
    MachineInstr &Next = *I++;
    if (!Seen.count(&Next))
      continue;
    for (const MachineOperand &Source : Next.uses())
      if (Source.isReg() && Source.getReg().isVirtual())
        P.MRI.clearKillFlags(Source.getReg());
    Behind.erase(&Next);
    Next.moveBefore(&Kill);
  }
}

bool sinkKillsBelowInterpolation(Peephole &P) {
  bool Changed = false;
  for (MachineBasicBlock &MBB : P.MF) {
    SmallVector<MachineInstr *, 4> Kills, Interpolations; // that have a kill above them
    SmallPtrSet<MachineInstr *, 16> Behind;               // the first kill
    size_t NumAbove = 0;                                  // the last interpolation
    for (MachineInstr &MI : MBB) {
      if (!Kills.empty())
        Behind.insert(&MI);
      if (MI.getOpcode() == ZGPU::KILLFIBER) {
        Kills.push_back(&MI);
      } else if (!Kills.empty() && ZGPUInstrInfo::isInterpolationInstr(MI)) {
        Interpolations.push_back(&MI);
        NumAbove = Kills.size();
      }
    }
    if (Interpolations.empty())
      continue;
    Changed = true;
    const auto End = std::next(Interpolations.back()->getIterator());
    if (std::any_of(Kills.front()->getIterator(), End,
                    [](const MachineInstr &MI) { return ZGPUInstrInfo::isStoreInstruction(MI); })) {
      for (MachineInstr *Interpolation : Interpolations)
        if (Behind.count(Interpolation))
          hoist(P, *Interpolation, *Kills.front(), Behind);
    } else {
      for (MachineInstr *Kill : makeArrayRef(Kills).take_front(NumAbove))
        MBB.splice(End, &MBB, Kill);
    }
  }
  return Changed;
}

} // namespace zgpu
