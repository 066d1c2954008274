//===- Textures.cpp - What texture instructions read ----------------------===//
//
//   readConstantsInTextures, where the chip has aliases and the driver asks for them
//     %1:fullrc = FMOVrr %0:fullcc           SAM %2, %0:fullcc
//     SAM %2, %1                        =>
//
//     %1:fullrc = FMOVri float 0.5           SAM %2, the register that stands for 0.5
//     SAM %2, %1                        =>
//
// Behind register allocation aliases give the constants the names of registers in a row; see
// TextureRewrites.cpp.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/AliasLiterals.h"
#include "Backend/Peephole/Peephole.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachinePostDominators.h"

using namespace llvm;

namespace zgpu {

/// The constant or number that a component is a copy of; no register when it is computed.
static Register findConstantSource(Peephole &P, Register Reg, MachineInstr &Reader, bool IsHalf,
                                   bool TakesNumbers) {
  while (MachineInstr *Move = P.getDefinition(Reg)) {
    if (!Move->isCopy() && !ZGPUInstrInfo::isMovInstruction(*Move))
      return {};
    const MachineOperand &Source = Move->getOperand(1);
    const bool IsPlain =
        Move->isCopy() || (hasNoModifiers(*Move) && !ZGPUInstrInfo::isConvertInstruction(*Move) &&
                           !ZGPUInstrInfo::isRelativeAddressing(*Move));
    if (!IsPlain || Move->getNumExplicitDefs() != 1)
      return {};
    if (Source.isImm() || Source.isFPImm())
      return TakesNumbers ? makeAliasLiteral(P.TM, Source, IsHalf) : Register();
    if (!Source.isReg() || !Source.getReg())
      return {};
    Reg = Source.getReg();
    if (ZGPURegisterInfo::isConstRegisterClass(P.getClass(Reg)))
      return P.isConstantSame(Reg, *Move, Reader) ? Reg : Register();
  }
  return {};
}

/// Nobody reads the register any more, so the others of its group needn't leave a place for it.
static void leaveGroup(Peephole &P, Register Reg) {
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Reg);
  if (Type != ZGPURI::RegMustVec)
    return;
  const ZGPURI::VecRegHint Group{Word};
  const unsigned Before = Group.VecHeadDistance(), Behind = Group.VecTailDistance();
  const Register First = Reg - Before;
  ZGPURI::clearRegAllocationHintRange(P.MF, First, Group.getNumRegs());
  if (Before > 1)
    ZGPURI::setVectorRegHints(P.MF, First, ZGPURI::RegMustVec, Before);
  if (Behind > 1)
    ZGPURI::setVectorRegHints(P.MF, Reg + 1, ZGPURI::RegMustVec, Behind);
}

/// Where derivatives must find all pixels, a store in a branch keeps its registers.
static bool isInEveryFiber(Peephole &P, const MachineInstr &Store) {
  if (!getTargetFeatures().getWorkarounds().has(Workaround::ReserveQuadDerivativeReg) ||
      !P.TM.usesQuadDerivativesOutsidePreamble(*P.MF.getFunction().getParent()))
    return true;
  PostDomTreeBase<MachineBasicBlock> PostDominators;
  PostDominators.recalculate(P.MF);
  return PostDominators.dominates(Store.getParent(), P.TM.getFirstBlockAfterPreamble(P.MF));
}

bool readConstantsInTextures(Peephole &P, MachineInstr &MI) {
  bool HasFull = false, HasHalf = false;
  if (!ZGPUInstrInfo::hasUniformRegPrecision(MI) || P.TM.isInPreamble(*MI.getParent()))
    return false;
  ZGPUInstrInfo::getSrcPrecisionMix(MI, HasFull, HasHalf);
  const bool IsStore = ZGPUInstrInfo::isStoreInstruction(MI) ||
                       ZGPUInstrInfo::isAtomicInstruction(MI) || LDSTInstrInfo::isSTIB(MI);
  if ((HasFull && HasHalf) || TEXInstrInfo::isSAMGPOrGQ(MI) || (IsStore && !isInEveryFiber(P, MI)))
    return false;

  bool IsChanged = false;
  for (unsigned S = 0; S != ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); ++S) {
    const ZGPUTDOprnd Source = ZGPUInstrInfo::getSrcOprnd(MI, S);
    const bool IsAddress = S == 0 && (IsStore || LDSTInstrInfo::isLDGA(MI));
    const bool HasOwnGroup = S == 0 && getTargetFeatures().getWorkarounds().AliasOffsetSampler() &&
                             ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode());
    if (Source.isAbsent() || IsAddress || HasOwnGroup)
      continue;
    for (unsigned I = Source.First; I != Source.End; ++I) {
      MachineOperand &Op = MI.getOperand(I);
      if (!Op.isReg() || ZGPURegisterInfo::isNullRegister(Op.getReg()))
        break;
      const Register Old = Op.getReg();
      if (!Old.isVirtual() || !ZGPURegisterInfo::isAnyGPRRegisterClass(P.getClass(Old)))
        continue;
      const Register Constant = findConstantSource(P, Old, MI, HasHalf, /*TakesNumbers=*/true);
      if (!Constant)
        continue;
      P.setSource(Op, Constant);
      IsChanged = true;
      if (P.MRI.use_nodbg_empty(Old)) {
        leaveGroup(P, Old);
        P.eraseUnread(Old);
      }
    }
  }
  return IsChanged;
}

} // namespace zgpu
