//===- PromotedMoves.cpp - Moves that uniform registers leave behind ------===//
//
//   foldMoveIntoDef      %1 = FADDrr %0:ugprc, $c0_x    =>    %2:ugprc = FADDrr %0, $c0_x
//                        %2:ugprc = COPY %1
//
//   coalesceUGPRMove     %1:ugprc = FMOVrr %0:ugprc     =>    %2 = FADDrr %3, %0
//                        %2 = FADDrr %3, %1
//
//   readConstantsInPlace %1:ugprc = COPY $c0_x      =>    %2:ugprc = FADDrr $c0_x, $c0_y
//                        %2:ugprc = FADDrr %1, $c0_y
//
//   expandMAD            the scalar ALU has no multiply-adds
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/MADSplits.h"
#include "Backend/Uniform/ZGPUUGPRPromote.h"

using namespace llvm;

namespace zgpu {

// Clears away the moves that promotion leaves around uniform registers, block by block. A first
// walk lets the instruction that computes a value write the uniform register itself. A second walk
// has scalar arithmetic name constants directly, points readers of a uniform copy at its source,
// and splits multiply-adds with uniform results. The helpers rely on SSA form, where getVRegDef()
// finds the one definition. extendOverOtherWays() stands apart: it lengthens the life of uniform
// registers that are read where only some fibers run.
void ZGPUUGPRPromote::foldPromotedMoves() {
  for (MachineBasicBlock &MBB : MF) {
    for (MachineInstr &MI : make_early_inc_range(MBB))
      if (isPlainCopy(MI))
        foldMoveIntoDef(MI);
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (ReadsTwoConstants && isClass(MI, ZGPU::ZIC_ALU2))
        readConstantsInPlace(MI);
      if (isPlainCopy(MI))
        coalesceUGPRMove(MI);
      else if (ZGPUInstrInfo::isMADInstruction(MI) && canSplitMAD(MI.getOpcode()))
        expandMAD(MI);
    }
  }
}

/// Does it lie in a row with others?
bool ZGPUUGPRPromote::isBoundToOthers(Register Reg) const {
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, Reg);
  return Type == ZGPURI::RegMustVec && ZGPURI::VecRegHint{Word}.getNumRegs() > 1;
}

bool ZGPUUGPRPromote::foldMoveIntoDef(MachineInstr &Move) {
  // This move must be the only reader of From, which has no definition afterwards. A member of a
  // vector keeps its register, because its neighbours have to stay next to it.
  const Register To = Move.getOperand(0).getReg(), From = Move.getOperand(1).getReg();
  if (!isUniform(Move.getOperand(0)) || !From.isVirtual() || Indexed.count(From) ||
      !MRI.hasOneNonDBGUse(From) || isBoundToOthers(From) ||
      ZGPUInstrInfo::getInstrModifiers(Move) & (Mod::NotFolded | Mod::Saturate))
    return false;
  MachineInstr *Def = MRI.getVRegDef(From);
  if (!Def ||
      !isOneOf(ZGPUInstrInfo::getInstrClass(*Def), ZGPU::ZIC_MOV, ZGPU::ZIC_ALU2, ZGPU::ZIC_EFU))
    return false;
  // When From is uniform already, only the name of the result changes. When it is general, the
  // definition turns scalar here, so a single general source is enough to keep the move.
  if (!isUniform(Move.getOperand(1)))
    for (const MachineOperand &Op : drop_begin(Def->explicit_operands())) {
      assert((!Op.isReg() || getClass(Op.getReg())) && "could not retrieve the rc");
      if (!Op.isImm() && !Op.isFPImm() && !Op.isMBB() && !isUniform(Op) && !isConstant(Op))
        return false;
    }
  Def->getOperand(0).setReg(To);
  Move.eraseFromParent();
  return true;
}

void ZGPUUGPRPromote::readConstantsInPlace(MachineInstr &MI) {
  if (!isUniform(MI.getOperand(0)))
    return;
  for (MachineOperand &Op : MI.uses()) {
    MachineInstr *Move =
        isUniform(Op) && Op.getReg().isVirtual() ? MRI.getVRegDef(Op.getReg()) : nullptr;
    // The move may do no more than pick components, because any other modifier would be lost with
    // it.
    if (!Move || !isPlainCopy(*Move) || !isConstant(Move->getOperand(1)) ||
        ZGPUInstrInfo::getInstrModifiers(*Move) & ~Mod::Components.mask() ||
        !ZGPURegisterInfo::haveSamePrecision(getClass(Op.getReg()),
                                             getClass(Move->getOperand(1).getReg())))
      continue;
    Op.setReg(Move->getOperand(1).getReg());
    Op.setIsKill(false);
    // In FADDrr %1, %1 the move outlives the first operand, which leaves one reader, and goes with
    // the second.
    if (MRI.use_nodbg_empty(Move->getOperand(0).getReg()))
      Move->eraseFromParent();
  }
}

bool ZGPUUGPRPromote::coalesceUGPRMove(MachineInstr &Move) {
  const Register To = Move.getOperand(0).getReg(), From = Move.getOperand(1).getReg();
  if (!isUniform(Move.getOperand(1)) || !From.isVirtual() || !isUniform(Move.getOperand(0)) ||
      !To.isVirtual() || Indexed.count(To) || isBoundToOthers(To) ||
      getClass(To) != getClass(From) || ZGPUInstrInfo::getInstrModifiers(Move) & Mod::Saturate)
    return false;
  const MachineInstr *Def = MRI.getVRegDef(From);
  const bool IsLoaded = Def && LDSTInstrInfo::isLDC(*Def);
  if (!Def || (IsLoaded && Def->getParent() != Move.getParent()))
    return false;
  // A load answers late, and nobody should wait for it in another block.
  const bool MayLeave = !IsLoaded && isCommon(*Def->getParent());
  bool IsChanged = false;
  // Unless the value may leave its block, only readers beside the definition are redirected. A PHI
  // there doesn't count: it reads at the end of a predecessor.
  for (MachineOperand &Use : make_early_inc_range(MRI.use_nodbg_operands(To)))
    if (MayLeave ||
        (Use.getParent()->getParent() == Def->getParent() && !Use.getParent()->isPHI())) {
      Use.setReg(From);
      IsChanged = true;
    }
  // From now lives as long as the readers it took over, so an earlier kill flag would be wrong.
  if (IsChanged)
    MRI.clearKillFlags(From);
  if (MRI.use_nodbg_empty(To))
    Move.eraseFromParent();
  return IsChanged;
}

bool ZGPUUGPRPromote::expandMAD(MachineInstr &MAD) {
  if (!isUniform(MAD.getOperand(0)))
    return false;
  splitMAD(MAD, ZGPU::UGPRCRegClass, ZGPU::HUGPRCRegClass);
  return true;
}

/// A value that is read where not all fibers are stays until they meet again. Until then, those on
/// the other ways may not use its register.
void ZGPUUGPRPromote::extendOverOtherWays() {
  for (unsigned I = 0, NumRegs = MRI.getNumVirtRegs(); I != NumRegs; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    const MachineInstr *Def =
        ZGPURegisterInfo::isUGPRRegisterClass(MRI.getRegClass(Reg)) ? MRI.getVRegDef(Reg) : nullptr;
    if (!Def)
      continue;
    unsigned Meeting = CommonBlocks.size(); // the further on, the smaller
    for (const MachineInstr &User : MRI.use_nodbg_instructions(Reg)) {
      const MachineBasicBlock &MBB = *User.getParent();
      if ((&MBB == Def->getParent() && !User.isPHI()) || isCommon(MBB))
        continue;
      // Finds the nearest common block that dominates the reader; the entry before it in the list
      // is where the fibers meet again. With CommonBlocks = {exit, join, entry} and a reader in a
      // branch between entry and join, Next stops at 2 and Meeting becomes 1, the join. When Next
      // is 0, no common block follows.
      unsigned Next = 0;
      while (Next != CommonBlocks.size() && !Dominators.dominates(CommonBlocks[Next], &MBB))
        ++Next;
      if (Next)
        Meeting = std::min(Meeting, Next - 1);
    }
    if (Meeting != CommonBlocks.size() &&
        Dominators.dominates(Def->getParent(), CommonBlocks[Meeting]))
      ZII.buildExtendRegUse(*CommonBlocks[Meeting], CommonBlocks[Meeting]->getFirstNonPHI(),
                            unsigned(Reg));
  }
}

} // namespace zgpu
