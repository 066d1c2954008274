//===- Groups.cpp - Registers that must lie in a row ----------------------===//
//
//   computeInRow
//     %5:fullrc = BARYi 0                       %7:fullrc = BARYi 0
//     %7:fullrc = FMOVrr %5               =>    SAM %7, %8
//     SAM %7, %8                                FMULrr %7, 2.0
//     FMULrr %5, 2.0
//
//   eliminateDeadDefChannels, where nobody reads %6 and %7
//     %4, %5, %6, %7 = ULDIBAi 4      =>    %4, %5, $hw_null0, $hw_null1 = ULDIBAi 2
//
//   dedupCombine
//     COMBINEVEC4 %4, %5, %4, %6      =>    COMBINEVEC3 %4, %5, %6
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/Peephole.h"
#include "llvm/ADT/SetVector.h"

using namespace llvm;

namespace zgpu {

/// Has Reg no hint but a wish?
static bool isMovable(const Peephole &P, Register Reg) {
  const unsigned Type = P.getHint(Reg);
  return Type == ZGPURI::RegNone || Type == ZGPURI::RegPref || Type == ZGPURI::RegMayVec;
}

/// A value that an instruction wants next to others is computed there, and its other readers find
/// it there, too.
bool computeInRow(Peephole &P, MachineInstr &Move) {
  if (!isPlainCopy(Move) || !Move.getOperand(0).isReg() || !Move.getOperand(1).isReg())
    return false;
  const Register Result = Move.getOperand(0).getReg(), Source = Move.getOperand(1).getReg();
  if (!Result.isVirtual() || !Source.isVirtual() || !isMovable(P, Source) ||
      P.getClass(Result) != P.getClass(Source) || !P.MRI.hasOneDef(Result) ||
      !P.MRI.hasOneDef(Source) ||
      ZGPURI::getRegAllocationHint(P.MF, Result).first != ZGPURI::RegMustVec ||
      !(Move.isCopy() || ZGPUInstrInfo::getInstrModifiers(Move) == Mod::ComponentX))
    return false;
  // Wishes of several registers come true together, or are left alone.
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Source);
  const ZGPURI::VecRegHint Wish{Word}, Row{ZGPURI::getRegAllocationHint(P.MF, Result).second};
  if (Type == ZGPURI::RegMayVec && (Wish.VecHeadDistance() != Row.VecHeadDistance() ||
                                    Wish.VecTailDistance() != Row.VecTailDistance()))
    return false;
  const MachineInstr &Definition = *P.MRI.getVRegDef(Source);
  if (!ZGPUInstrInfo::isMovOrALUInstruction(Definition) || Definition.getNumExplicitDefs() != 1 ||
      any_of(P.MRI.use_instructions(Source), [](const MachineInstr &User) {
        return User.isPHI() || ZGPUInstrInfo::isCombineInstruction(User);
      }))
    return false;
  P.erase(Move);
  P.MRI.replaceRegWith(Source, Result);
  P.MRI.clearKillFlags(Result);
  return true;
}

/// Does somebody choose a register by an index among those that begin with Reg, or with a copy?
static bool isReadAtIndex(const Peephole &P, Register Reg) {
  SmallSetVector<Register, 8> Copies;
  Copies.insert(Reg);
  for (unsigned I = 0; I != Copies.size(); ++I)
    for (const MachineInstr &User : P.MRI.use_nodbg_instructions(Copies[I])) {
      switch (User.getOpcode()) {
      case ZGPU::FMOVra:
      case ZGPU::HFMOVra:
      case ZGPU::IMOVra:
      case ZGPU::HIMOVra:
        return true;
      }
      if ((User.isCopy() || ZGPUInstrInfo::isMovInstruction(User)) &&
          User.getNumExplicitDefs() == 1 && User.getOperand(0).getReg().isVirtual())
        Copies.insert(User.getOperand(0).getReg());
    }
  return false;
}

/// Textures and atomics know what is read when they are selected. Loads from buffers lose the end
/// that nobody reads here. Those with a format always write all its components.
bool eliminateDeadDefChannels(Peephole &P, MachineInstr &Load) {
  if (!LDSTInstrInfo::isLDIB(Load) || ZGPUInstrInfo::isAtomicInstruction(Load) ||
      LDSTInstrInfo::isTypedResourceStoreOrQuery(Load))
    return false;
  const Register First = Load.getOperand(0).getReg();
  unsigned Count = 0, Used = 0;
  for (const MachineOperand &Result : Load.defs()) {
    const Register Reg = Result.getReg();
    if (ZGPURegisterInfo::isNullRegister(Reg))
      break;
    if (!Reg.isVirtual() || Reg != First + Count || isReadAtIndex(P, Reg))
      return false;
    ++Count;
    if (!P.MRI.use_nodbg_empty(Reg))
      Used = Count;
  }
  if (!Used || Used == Count ||
      Load.getOperand(ZGPUInstrInfo::getResTypeOperandIdx(Load)).getImm() != Count)
    return false;
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, First);
  const ZGPURI::VecRegHint Row{Word};
  if (Type != ZGPURI::RegMustVec || Row.VecHeadDistance() || Row.VecTailDistance() + 1 != Count)
    return false;
  ZGPURI::clearRegAllocationHintRange(P.MF, First, Count);
  ZGPURI::setVectorRegHints(P.MF, First, ZGPURI::RegMustVec, Used);
  for (unsigned I = Used; I != Count; ++I) {
    P.MRI.markUsesInDebugValueAsUndef(First + I);
    Load.getOperand(I).setReg(ZGPU::HW_NULL0 + I - Used);
    Load.getOperand(I).setIsDead();
  }
  ZGPUInstrInfo::setLengthOperand(Load, Used);
  return true;
}

/// No register can lie in two places of a row.
bool dedupCombine(Peephole &P, MachineInstr &Combine) {
  const unsigned Size = FakeInstrInfo::getCOMBINESize(Combine);
  SmallSetVector<Register, 4> Distinct;
  for (unsigned I = 0; I != Size; ++I)
    if (Combine.getOperand(I).isReg())
      Distinct.insert(Combine.getOperand(I).getReg());
  if (Distinct.size() == Size)
    return false;
  if (Distinct.size() > 1) {
    auto New = P.build(*Combine.getParent(), Combine, Combine.getDebugLoc(),
                       ZGPUInstrInfo::getCOMBINEOpcode(Distinct.size()));
    for (Register Reg : Distinct)
      New.addReg(Reg);
    New.addImm(ZGPUInstrInfo::getInstrModifiers(Combine));
  }
  P.erase(Combine);
  return true;
}

} // namespace zgpu
