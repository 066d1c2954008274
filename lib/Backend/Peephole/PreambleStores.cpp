//===- PreambleStores.cpp - Constants that the preamble sets --------------===//
//
//   mergePreambleConstStores, where %0 and %1 are neighbours in the constant file
//     %0:fullcc = FSTOREc %4, 1             %0:fullcc, %1:fullcc = FSTOREc %4, %5, 2
//     %1:fullcc = FSTOREc %5, 1       =>
//
// One store writes up to four constants. Their values lie in a row then, so only those that a move
// of a number has set are taken.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/Preamble.h"
#include "llvm/ADT/SmallPtrSet.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned MostValues = 4;

static bool isSimpleConstStore(const MachineInstr &MI) {
  if (MI.getOpcode() != ZGPU::FSTOREc && MI.getOpcode() != ZGPU::ISTOREc)
    return false;
  return all_of(ArrayRef<unsigned>{1, 2, 3, 5, 6, 7}, [&](unsigned I) {
    return ZGPURegisterInfo::isNullRegister(MI.getOperand(I).getReg());
  });
}

/// The place of the constant in the file; 0 when it has none yet.
static unsigned getSlot(const Peephole &P, const MachineInstr &Store) {
  const Register Reg = Store.getOperand(0).getReg();
  return Reg.isVirtual() ? ZGPURI::getRegAllocationHint(P.MF, Reg).second : 0;
}

static MachineInstr *getNumberMove(const Peephole &P, const MachineInstr &Store) {
  MachineInstr *Move = P.getDefinition(Store.getOperand(MostValues));
  return Move && Move->getOpcode() ==
                     (Store.getOpcode() == ZGPU::FSTOREc ? ZGPU::FMOVri : ZGPU::IMOVri)
             ? Move
             : nullptr;
}

static void mergeStores(Peephole &P, ArrayRef<MachineInstr *> Stores) {
  MachineInstr &Last = *Stores.back();
  const unsigned Count = Stores.size();
  auto New = P.build(*Last.getParent(), Last, Last.getDebugLoc(), Last.getOpcode());
  for (unsigned I = 0; I != MostValues; ++I)
    New.addDef(I < Count ? Stores[I]->getOperand(0).getReg() : Register(ZGPU::HW_NULL0));
  SmallVector<Register, MostValues> Values;
  for (MachineInstr *Store : Stores)
    Values.push_back(
        P.MRI.createVirtualRegister(P.getClass(Store->getOperand(MostValues).getReg())));
  for (unsigned I = 0; I != MostValues; ++I)
    New.addReg(I < Count ? Values[I] : Register(ZGPU::HW_NULL0));
  New.addImm(Count).addImm(ZGPUInstrInfo::getInstrModifiers(Last) | Mod::Source0Increments);
  for (unsigned I = 0; I != Count; ++I) {
    const Register Old = Stores[I]->getOperand(MostValues).getReg();
    P.erase(*Stores[I]);
    P.MRI.replaceRegWith(Old, Values[I]);
    P.MRI.clearKillFlags(Values[I]);
  }
  ZGPURI::setVectorRegHints(P.MF, Values[0], ZGPURI::RegMustVec, Count);
}

bool mergePreambleConstStores(Peephole &P) {
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF) {
    if (!isInPreamble(MBB))
      continue;
    SmallVector<MachineInstr *, MostValues> Run;
    SmallPtrSet<const MachineInstr *, 8> Moves;
    auto Finish = [&] {
      if (Run.size() > 1) {
        mergeStores(P, Run);
        IsChanged = true;
      }
      Run.clear();
    };
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (LDSTInstrInfo::isConstantMemoryAccess(MI) && !isSimpleConstStore(MI))
        Finish();
      if (!isSimpleConstStore(MI))
        continue;
      MachineInstr *Move = getNumberMove(P, MI);
      const unsigned Slot = getSlot(P, MI);
      // A register can lie in one row only.
      const bool CanJoin =
          Move && Slot && P.isFree(Move->getOperand(0).getReg()) && Moves.insert(Move).second;
      if (!Run.empty() &&
          (!CanJoin || Run.size() == MostValues || Run.back()->getOpcode() != MI.getOpcode() ||
           getSlot(P, *Run.back()) + 1 != Slot))
        Finish();
      if (CanJoin)
        Run.push_back(&MI);
    }
    Finish();
  }
  return IsChanged;
}

} // namespace zgpu
