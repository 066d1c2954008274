//===- RelativeSources.cpp - Registers at an index ------------------------===//
//
//   shareIndices
//     $hw_a0 = HIMOVAr %4                        $hw_a0 = HIMOVAr %4
//     %5:fullrc = FMOVra $c8_x, $hw_a0, 3   =>   %5:fullrc = FMOVra $c8_x, $hw_a0, 3
//     $hw_a0 = HIMOVAr %4
//
//   foldRelativeAddressing
//     %5:fullrc = FMOVra $c8_x, $hw_a0, 3        %7:fullrc = FMULra %6, $c8_x, $hw_a0, 3
//     %7:fullrc = FMULrr %6, %5             =>
//
// Arithmetic reads them where a move could stand, since the next index has to wait for the last
// reader.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/A1Moves.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

/// Do two registers hold the same, because the same is computed for both?
static bool isSameValue(const Peephole &P, Register A, Register B, unsigned Depth = 0) {
  constexpr unsigned Deepest = 4;
  if (A == B)
    return true;
  const MachineInstr *Left = P.getDefinition(A), *Right = P.getDefinition(B);
  if (Depth == Deepest || !Left || !Right || Left->getOpcode() != Right->getOpcode() ||
      !(Left->isCopy() || ZGPUInstrInfo::isMovOrALUInstruction(*Left)) ||
      Left->getNumExplicitDefs() != 1 || Left->hasUnmodeledSideEffects() ||
      ZGPUInstrInfo::isRelativeAddressing(*Left) || ZGPUInstrInfo::hasLocalMemoryOperand(*Left) ||
      Left->getNumOperands() != Right->getNumOperands())
    return false;
  for (unsigned I = 1; I != Left->getNumOperands(); ++I) {
    const MachineOperand &X = Left->getOperand(I), &Y = Right->getOperand(I);
    // Two calls return different values in one register.
    if (X.isReg() && X.getReg().isPhysical() && !ZGPU::isConstReg(X.getReg()) &&
        !ZGPURegisterInfo::isNullRegister(X.getReg()))
      return false;
    if (!X.isIdenticalTo(Y) &&
        !(X.isReg() && Y.isReg() && X.getReg().isVirtual() && Y.getReg().isVirtual() &&
          isSameValue(P, X.getReg(), Y.getReg(), Depth + 1)))
      return false;
  }
  return true;
}

/// Do two moves leave the same in a0?
static bool isSameIndex(const Peephole &P, const MachineInstr &A, const MachineInstr &B) {
  if (A.isIdenticalTo(B))
    return true;
  if (A.getOpcode() != ZGPU::HIMOVAr || B.getOpcode() != ZGPU::HIMOVAr ||
      ZGPUInstrInfo::getInstrModifiers(A) != ZGPUInstrInfo::getInstrModifiers(B))
    return false;
  const Register X = A.getOperand(1).getReg(), Y = B.getOperand(1).getReg();
  return X.isVirtual() && Y.isVirtual() && isSameValue(P, X, Y);
}

bool shareIndices(Peephole &P) {
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF) {
    const MachineInstr *Index = nullptr; // the last one that a0 got
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (!MI.definesRegister(ZGPU::HW_A0) && !MI.isCall())
        continue;
      const bool IsMove = ZGPUInstrInfo::isMoveToAddrReg(MI);
      if (Index && IsMove && isSameIndex(P, *Index, MI)) {
        const Register Unread = MI.getOperand(1).isReg() ? MI.getOperand(1).getReg() : Register();
        P.erase(MI);
        P.eraseUnread(Unread);
        IsChanged = true;
      } else {
        Index = IsMove ? &MI : nullptr;
      }
    }
  }
  return IsChanged;
}

/// The move of a register at an index that a source comes from; null when there is none.
static MachineInstr *findIndexedMove(const Peephole &P, const MachineOperand &Source) {
  constexpr uint64_t WithoutEffect =
      Mod::Components.mask() | Mod::Uniformity.mask() | Mod::RelativeRange.mask();
  MachineInstr *Move = P.getDefinition(Source);
  if (!Move || Move->getParent() != Source.getParent()->getParent())
    return nullptr;
  switch (Move->getOpcode()) {
  case ZGPU::FMOVra:
  case ZGPU::HFMOVra:
  case ZGPU::HIMOVra:
  case ZGPU::IMOVra:
    return ZGPUInstrInfo::getInstrModifiers(*Move) & ~WithoutEffect ? nullptr : Move;
  default:
    return nullptr;
  }
}

/// Is a0 still the same where Reader stands? The next index has to wait for the last reader, so
/// everything else that it reads must be there when Move is.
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

/// All registers of an array must be there until Reader has chosen one.
static bool keepArray(MachineInstr &Reader, MachineInstr &Move) {
  const Register Array = Move.getOperand(1).getReg();
  SmallVector<MachineInstr *, 4> Keepers;
  for (MachineInstr &MI : make_range(std::next(Move.getIterator()), Reader.getIterator()))
    if (ZGPUInstrInfo::isExtendRegUseInstruction(MI) && MI.readsRegister(Array))
      Keepers.push_back(&MI);
    else if (MI.readsRegister(Array) && !ZGPUInstrInfo::isRelativeAddressing(MI))
      return false;
  for (MachineInstr *Keeper : Keepers) {
    Keeper->clearRegisterKills(Array, nullptr);
    Reader.getParent()->splice(std::next(Reader.getIterator()), Reader.getParent(), Keeper);
  }
  return true;
}

static bool usesGPRBase(const MachineFunction &MF) {
  return any_of(MF, [](const MachineBasicBlock &MBB) {
    return any_of(MBB,
                  [](const MachineInstr &MI) { return isFamily(MI, ZGPU::Family::GETGPRBASE); });
  });
}

static unsigned countSources(const MachineInstr &Reader) {
  return Reader.getOpcode() == ZGPU::CVTr  ? 1
         : isClass(Reader, ZGPU::ZIC_ALU2) ? 2
         : isClass(Reader, ZGPU::ZIC_ALU3) ? 3
                                           : 0;
}

/// May the instruction read such a source there?
static bool takesIndex(const Peephole &P, const MachineInstr &Reader, unsigned Slot) {
  if (Reader.getOpcode() == ZGPU::CVTr)
    return true;
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(Reader);
  if (isClass(Reader, ZGPU::ZIC_ALU2))
    return ZGPUInstrInfo::isALU2RelFormCandidate(ISAOpcode, Slot);
  return ZGPUInstrInfo::isALU3RelFormCandidate(ISAOpcode, Slot, /*LocalForm=*/false) &&
         !(ZGPUInstrInfo::isMADInstruction(Reader) &&
           getTargetFeatures().getWorkarounds().has(Workaround::MADRelAddrWorkaround) &&
           usesGPRBase(P.MF));
}

/// The instruction with three operands in place of one: register, a0 and offset.
static void readAtIndex(Peephole &P, MachineInstr &Reader, unsigned OpNum, const SourceSlot &Slot,
                        unsigned Opcode, MachineInstr &Move) {
  const unsigned Place = Slot.SwapTo ? Slot.SwapTo : OpNum;
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Reader);
  Mods = Mod::RelativeRange.with(
      Mods, std::max(Mod::RelativeRange.get(Mods),
                     Mod::RelativeRange.get(ZGPUInstrInfo::getInstrModifiers(Move))));
  if (Slot.SwapTo)
    Mods = Mod::swapSources(Mods);
  MachineInstrBuilder New =
      P.build(*Reader.getParent(), Reader.getIterator(), Reader.getDebugLoc(), Opcode);
  for (unsigned I = 0; I != Reader.getNumOperands(); ++I)
    if (I == Place)
      for (unsigned Part : {1, 2, 3})
        New.add(Move.getOperand(Part));
    else
      New.add(Reader.getOperand(I == OpNum ? Place : I));
  ZGPUInstrInfo::setInstrModifiers(*New, Mods);
  // Thousands may read one array. It ends earlier only where canReadAtIndex has looked.
  for (MachineInstr &MI : make_range(Move.getIterator(), Reader.getIterator()))
    MI.clearRegisterKills(Move.getOperand(1).getReg(), nullptr);
  P.erase(Reader);
}

bool foldRelativeAddressing(Peephole &P, MachineInstr &Reader) {
  for (unsigned OpNum = 1, Last = countSources(Reader); OpNum <= Last; ++OpNum) {
    MachineInstr *Move = findIndexedMove(P, Reader.getOperand(OpNum));
    if (!Move || !canReadAtIndex(Reader, *Move))
      continue;
    NewSource New;
    New.IsAtIndex = true;
    New.IsConstant = getConstant(P, Move->getOperand(1));
    const Optional<SourceSlot> Slot = getFoldableSrcSlot(P, Reader, OpNum, New);
    const unsigned Opcode =
        Slot ? ZGPUInstrInfo::getOperandFormOpcode(Reader.getOpcode(), Slot->Slot, 'a') : 0;
    if (!Opcode || !takesIndex(P, Reader, Slot->Slot) ||
        !(New.IsConstant || keepArray(Reader, *Move)))
      continue;
    readAtIndex(P, Reader, OpNum, *Slot, Opcode, *Move);
    return P.eraseWhenUnread(*Move);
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
