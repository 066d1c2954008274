//===- Arithmetic.cpp - Two operations become one -------------------------===//
//
//   joinMasks
//     %7:halfrc = HANDri %8, 255          %9:halfrc = HANDri %8, 15
//     %9:halfrc = HANDri %7, 15      =>
//
//   joinShifts
//     %7:halfrc = ISHLri %8, 2            %9:halfrc = ISHLri %8, 4
//     %9:halfrc = ISHLri %7, 2       =>
//
//   propagateZeroMove
//     %1:fullrc = IMOVri 0                %3 is %0
//     %3:fullrc = IADDrr %0, %1      =>   %4:fullrc = IMOVri 0
//     %4:fullrc = UMULLrr %0, %1
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/SourceSlots.h"

using namespace llvm;

namespace zgpu {

/// The same operation with another number, which computes what Outer reads; null if there is none.
/// Modifiers of sources, which may negate the number, are none of that.
static const MachineInstr *findInner(const Peephole &P, const MachineInstr &Outer) {
  constexpr uint64_t Result = Mod::SwapPrecision;
  const MachineInstr *Inner = P.getDefinition(Outer.getOperand(1));
  const bool CanJoin = Inner && Inner->getOpcode() == Outer.getOpcode() &&
                       Inner->getOperand(1).isReg() && Inner->getOperand(1).getReg().isVirtual() &&
                       Inner->getOperand(2).isImm() && Outer.getOperand(2).isImm() &&
                       !P.isShared(Inner->getOperand(1).getReg()) &&
                       (ZGPUInstrInfo::getInstrModifiers(Outer) & ~Result) == Mod::ComponentX &&
                       ZGPUInstrInfo::getInstrModifiers(*Inner) == Mod::ComponentX;
  return CanJoin ? Inner : nullptr;
}

/// Outer does what Inner does, too, which goes when nobody else reads it.
static void join(Peephole &P, MachineInstr &Outer, const MachineInstr &Inner, int64_t Number) {
  Outer.getOperand(2).setImm(Number);
  const Register Source = Inner.getOperand(1).getReg(), Between = Outer.getOperand(1).getReg();
  P.setSource(Outer.getOperand(1), Source);
  P.eraseUnread(Between);
}

bool joinMasks(Peephole &P, MachineInstr &And) {
  if (And.getOpcode() != ZGPU::ANDri && And.getOpcode() != ZGPU::HANDri)
    return false;
  bool IsChanged = false;
  while (const MachineInstr *Inner = findInner(P, And)) {
    join(P, And, *Inner, And.getOperand(2).getImm() & Inner->getOperand(2).getImm());
    IsChanged = true;
  }
  return IsChanged;
}

bool joinShifts(Peephole &P, MachineInstr &Shift) {
  constexpr int64_t Bits = 32;
  if (Shift.getOpcode() != ZGPU::ISHLri)
    return false;
  bool IsChanged = false;
  while (const MachineInstr *Inner = findInner(P, Shift)) {
    const int64_t Distance = Shift.getOperand(2).getImm() + Inner->getOperand(2).getImm();
    // What a shift into the other precision cuts off would come back.
    if (Distance < 0 || Distance >= Bits ||
        !ZGPURegisterInfo::haveSamePrecision(P.getClass(Inner->getOperand(0).getReg()),
                                             P.getClass(Inner->getOperand(1).getReg())))
      break;
    join(P, Shift, *Inner, Distance);
    IsChanged = true;
  }
  return IsChanged;
}

/// The sum or product of something and an integer 0.
static bool foldZero(Peephole &P, MachineOperand &Zero) {
  MachineInstr &MI = *Zero.getParent();
  const bool IsSum = ZGPUInstrInfo::isIntAdd(MI);
  if ((!IsSum && !ZGPUInstrInfo::isIntMul(MI)) || MI.getNumExplicitOperands() != 4)
    return false;
  const Register Result = MI.getOperand(0).getReg();
  const MachineOperand &Other = MI.getOperand(3 - MI.getOperandNo(&Zero));
  if (!IsSum || (Other.isReg() && Other.getReg() == Zero.getReg())) {
    const unsigned Move = ZGPUInstrInfo::getMoveOpcodeForRegClass(
        P.getClass(Result), /*ImmSource=*/true, /*RelativeSource=*/false, /*RelativeDst=*/false);
    if (!Move)
      return false;
    P.buildBefore(MI, Move, Result).addImm(0).addImm(Mod::ComponentX);
  } else {
    // One shifts or saturates the sum, or negates the other source.
    if (!Other.isReg() || !hasNoModifiers(MI) ||
        !ZGPURegisterInfo::haveSamePrecision(P.getClass(Result), P.getClass(Other.getReg())))
      return false;
    P.buildBefore(MI, TargetOpcode::COPY, Result).addReg(Other.getReg());
    if (Other.getReg().isVirtual())
      P.MRI.clearKillFlags(Other.getReg());
  }
  P.erase(MI);
  return true;
}

/// In shaders nobody leaves zeros behind, but the addresses of local variables become some.
bool propagateZeroMove(Peephole &P, MachineInstr &Move) {
  const Optional<uint32_t> Number = getNumber(Move);
  const MachineOperand &Result = Move.getOperand(0);
  if (Number ? *Number != 0
             : !isPlainCopy(Move) || !Result.getReg().isVirtual() ||
                   P.getIntConstOfReg(Result.getReg()) != 0u)
    return false;
  return Result.getReg().isVirtual() &&
         P.changeReaders(Result.getReg(), [&](MachineOperand &Use) { return foldZero(P, Use); }) &&
         P.eraseWhenUnread(Move);
}

} // namespace zgpu
