//===- RelativeSources.cpp - Registers at an index ------------------------===//
//
//   shareIndices
//     $hw_a0 = HIMOVAr %4                        $hw_a0 = HIMOVAr %4
//     %5:fullrc = FMOVra $c8_x, $hw_a0, 3   =>   %5:fullrc = FMOVra $c8_x, $hw_a0, 3
//     $hw_a0 = HIMOVAr %4
//
//   readAtIndex
//     %5:fullrc = FMOVra $c8_x, $hw_a0, 3        %7:fullrc = FMULra %6, $c8_x, $hw_a0, 3
//     %7:fullrc = FMULrr %6, %5             =>
//
// Arithmetic reads them where a move could stand, since the next index has to wait for the last
// reader.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/A1Moves.h"
#include "Backend/Peephole/Peephole.h"

using namespace llvm;

namespace zgpu {

bool shareIndices(Peephole &P) {
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF) {
    const MachineInstr *Index = nullptr; // the last one that a0 got
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (!MI.definesRegister(ZGPU::HW_A0) && !MI.isCall())
        continue;
      const bool IsMove = ZGPUInstrInfo::isMoveToAddrReg(MI);
      if (Index && IsMove && MI.isIdenticalTo(*Index)) {
        P.erase(MI);
        IsChanged = true;
      } else {
        Index = IsMove ? &MI : nullptr;
      }
    }
  }
  return IsChanged;
}

/// The move of a constant at an index that only Source wants; null when there is none.
static MachineInstr *findIndexedMove(const Peephole &P, const MachineOperand &Source) {
  MachineInstr *Move = P.getDefinition(Source);
  if (!Move)
    return nullptr;
  switch (Move->getOpcode()) {
  case ZGPU::FMOVra:
  case ZGPU::IMOVra:
    return Move->getParent() == Source.getParent()->getParent() &&
                   ZGPURegisterInfo::isConstRegisterClass(
                       P.getClass(Move->getOperand(1).getReg())) &&
                   (ZGPUInstrInfo::getInstrModifiers(*Move) & ~Mod::Uniformity.mask()) ==
                       Mod::ComponentX &&
                   P.MRI.hasOneNonDBGUse(Source.getReg())
               ? Move
               : nullptr;
  default:
    return nullptr;
  }
}

/// Is everything else there when Move is, and a0 still the same?
static bool canReadAtIndex(const MachineInstr &Reader, const MachineInstr &Move) {
  constexpr unsigned Farthest = 64;
  unsigned Distance = 0;
  for (auto I = std::next(Move.getIterator()); &*I != &Reader; ++I) {
    if (++Distance > Farthest || I->definesRegister(ZGPU::HW_A0) || I->isCall())
      return false;
    for (const MachineOperand &Result : I->defs())
      if (Result.getReg().isVirtual() && Reader.readsRegister(Result.getReg()) &&
          I->getOpcode() != Move.getOpcode())
        return false;
  }
  return true;
}

/// Sums and products have room for one constant, which isn't the second of three sources.
bool readAtIndex(Peephole &P, MachineInstr &Reader) {
  const bool HasThree = isClass(Reader, ZGPU::ZIC_ALU3);
  const unsigned NumSources = HasThree ? 3 : 2;
  if (!(HasThree || isClass(Reader, ZGPU::ZIC_ALU2)) || Reader.getNumOperands() != NumSources + 2 ||
      ZGPU::getForm(Reader.getOpcode()) != (HasThree ? "rrr" : "rr"))
    return false;
  for (unsigned OpNum = 1; OpNum <= NumSources; OpNum += HasThree ? 2 : 1) {
    MachineInstr *Move = findIndexedMove(P, Reader.getOperand(OpNum));
    if (!Move || !canReadAtIndex(Reader, *Move))
      continue;
    const bool HasOtherConstant = any_of(Reader.uses(), [&](const MachineOperand &Source) {
      return Source.isReg() && Source.getReg() != Reader.getOperand(OpNum).getReg() &&
             (!Source.getReg().isVirtual() || P.isShared(Source.getReg()));
    });
    std::string Form = ZGPU::getForm(Reader.getOpcode()).str();
    Form[OpNum - 1] = 'a';
    const unsigned Opcode = ZGPU::getOpcode(ZGPU::getFamily(Reader.getOpcode()), Form);
    if (HasOtherConstant || !Opcode)
      return false;
    MachineInstrBuilder New =
        BuildMI(*Reader.getParent(), Reader, Reader.getDebugLoc(), P.ZII.get(Opcode));
    for (unsigned I = 0; I != Reader.getNumOperands(); ++I) {
      if (I != OpNum) {
        New.add(Reader.getOperand(I));
        continue;
      }
      for (unsigned Part : {1, 2, 3})
        New.add(Move->getOperand(Part));
    }
    P.erase(Reader);
    P.erase(*Move);
    return true;
  }
  return false;
}

bool materializeA1(Peephole &P) {
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF)
    IsChanged |= rewriteA1Block(MBB);
  return IsChanged;
}

} // namespace zgpu
