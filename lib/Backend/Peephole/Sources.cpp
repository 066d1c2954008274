//===- Sources.cpp - Values are read where they are -----------------------===//
//
//   readThroughCopy
//     %1:fullrc = COPY %0:ugprc           %2:fullrc = ISHLri %0, 3
//     %2:fullrc = ISHLri %1, 3       =>
//
//     %3:fullrc = COPY $c20_x             %4:fullrc = UADDrr $c20_x, %2
//     %4:fullrc = UADDrr %3, %2      =>
//
//   readConstantAsHalf
//     %10:halfrc = CVTr $c20_x, f32 to f16      %12:halfrc = FMAD16rrr %11, %11, $hc20_x
//     %12:halfrc = FMAD16rrr %11, %11, %10  =>
//
// Each copy would cost a register, a cycle, and the three that its reader waits.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

/// Is the operand a source of plain arithmetic whose other sources leave room for a register that
/// all fibers share?
static bool takesShared(const Peephole &P, const MachineOperand &Use, bool IsConstant) {
  const MachineInstr &MI = *Use.getParent();
  const bool HasThree = isClass(MI, ZGPU::ZIC_ALU3);
  const unsigned NumSources = HasThree ? 3 : 2;
  if (!(HasThree || isClass(MI, ZGPU::ZIC_ALU2)) || ZGPUInstrInfo::isRelativeAddressing(MI) ||
      ZGPUInstrInfo::hasLocalMemoryOperand(MI) || MI.getNumOperands() < NumSources + 1)
    return false;
  constexpr unsigned FirstShift = 24, LastShift = 28; // shifts that merge or mask
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI), OpNum = MI.getOperandNo(&Use);
  const bool IsShift = HasThree && ISAOpcode >= FirstShift && ISAOpcode <= LastShift;
  if (OpNum < 1 || OpNum > NumSources || (HasThree && (!IsShift || IsConstant)))
    return false;
  for (unsigned Other = 1; Other <= NumSources; ++Other) {
    const MachineOperand &Source = MI.getOperand(Other);
    if (Other == OpNum)
      continue;
    if (!Source.isReg()) {
      if (!HasThree && !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE))
        return false;
    } else if (!Source.getReg().isVirtual() || Source.getReg() == Use.getReg() ||
               P.isShared(Source.getReg())) {
      return false;
    }
  }
  return true;
}

bool readThroughCopy(Peephole &P, MachineInstr &Copy) {
  if (!Copy.isCopy())
    return false;
  const Register Result = Copy.getOperand(0).getReg(), Source = Copy.getOperand(1).getReg();
  if (!Result.isVirtual())
    return false;
  const TargetRegisterClass *RC = P.getClass(Result), *SourceRC = P.getClass(Source);
  if (!RC || !SourceRC || !P.isShared(Source) || P.isShared(Result) || !P.isFree(Result) ||
      !ZGPURegisterInfo::haveSamePrecision(RC, SourceRC))
    return false;
  const bool IsConstant = ZGPURegisterInfo::isConstRegisterClass(SourceRC);
  if (IsConstant != Source.isPhysical())
    return false;
  bool Changed = false;
  // Another register that all fibers share may hold something else behind a branch, where the other
  // side has run first.
  auto IsThere = [&](const MachineOperand &Use) {
    return IsConstant || Use.getParent()->getParent() == Copy.getParent();
  };
  for (MachineOperand &Use : make_early_inc_range(P.MRI.use_operands(Result)))
    if (IsThere(Use) && takesShared(P, Use, IsConstant)) {
      Use.setReg(Source);
      Use.setIsKill(false);
      Changed = true;
    }
  if (Source.isVirtual())
    P.MRI.clearKillFlags(Source);
  if (P.MRI.use_empty(Result))
    P.erase(Copy);
  return Changed;
}

/// The component of the constant file that Reg is; none when that isn't decided yet.
static Optional<uint32_t> getConstantPlace(const Peephole &P, Register Reg) {
  if (Reg.isPhysical())
    return ZGPU::isConstFull(Reg) ? Optional<uint32_t>(Reg - ZGPU::CONST_FULL0) : None;
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Reg);
  const uint32_t First = ZGPU::toStableReg(ZGPU::CONST_FULL0);
  return Type == ZGPURI::RegConst && Word >= First && Word - First < ZGPU::NUM_CONST_FULL
             ? Optional<uint32_t>(Word - First)
             : None;
}

/// Is the operand a source of arithmetic on half floats that may be a constant? The factors of a
/// sum change places for it.
static bool takesHalfConstant(const Peephole &P, MachineOperand *&Use) {
  MachineInstr &MI = *Use->getParent();
  if (isClass(MI, ZGPU::ZIC_ALU2))
    return ZGPUInstrInfo::getResultDataType(MI) == ZGPU::F16 && takesShared(P, *Use, true);
  if (MI.getOpcode() != ZGPU::FMAD16rrr)
    return false;
  for (unsigned OpNum : {1, 2, 3})
    if (const Register Source = MI.getOperand(OpNum).getReg();
        &MI.getOperand(OpNum) != Use &&
        (Source == Use->getReg() || !Source.isVirtual() || P.isShared(Source)))
      return false;
  if (MI.getOperandNo(Use) == 2) {
    const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
    if (Mod::source(0).get(Mods) || Mod::source(1).get(Mods))
      return false;
    MachineOperand &Other = MI.getOperand(1);
    const Register Factor = Other.getReg();
    const bool IsKill = Other.isKill();
    Other.setReg(Use->getReg());
    Other.setIsKill(false);
    Use->setReg(Factor);
    Use->setIsKill(IsKill);
    Use = &Other;
  }
  return true;
}

/// Outside of kernels, whose constant file has halves in it, arithmetic on halves converts a float
/// from there by itself.
bool readConstantAsHalf(Peephole &P, MachineInstr &Conversion) {
  constexpr uint64_t Plain = Mod::Components.mask() | Mod::Uniformity.mask();
  if (Conversion.getOpcode() != ZGPU::CVTr)
    return false;
  const MachineOperand &Source = Conversion.getOperand(1);
  const Register Result = Conversion.getOperand(0).getReg();
  if (!ZGPUInstrInfo::isCvtF32ToF16(Conversion) || !Source.isReg() || !Result.isVirtual() ||
      P.getClass(Result) != &ZGPU::HalfRCRegClass || !P.isFree(Result) ||
      ZGPUInstrInfo::getInstrModifiers(Conversion) & ~Plain)
    return false;
  const Optional<uint32_t> Place = getConstantPlace(P, Source.getReg());
  if (!Place)
    return false;
  SmallVector<MachineOperand *, 4> Uses;
  for (MachineOperand &Use : P.MRI.use_operands(Result))
    Uses.push_back(&Use);
  bool Changed = false;
  for (MachineOperand *Use : Uses)
    if (takesHalfConstant(P, Use)) {
      Use->setReg(ZGPU::constHalf(*Place));
      Use->setIsKill(false);
      Changed = true;
    }
  if (!Changed)
    return false;
  P.TM.recordConstRegUse(ZGPU::toStableReg(ZGPU::constFull(*Place))); // the full one that it is
  P.eraseUnread(Result);
  return true;
}

} // namespace zgpu
