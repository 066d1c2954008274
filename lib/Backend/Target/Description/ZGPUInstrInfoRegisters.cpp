//===- ZGPUInstrInfoRegisters.cpp - Registers of operands, and their uses -===//
//
// Questions that look past the opcode: at the classes of registers, at their other users, at the
// block.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

/// The class of a register operand; null for other operands and for register 0.
static const TargetRegisterClass *getClass(const MachineInstr &MI, const MachineOperand &Op) {
  return Op.isReg() && Op.getReg() ? ZGPUInstrInfo::getRegClassOfReg(MI, Op.getReg()) : nullptr;
}

static bool isPredicate(const MachineInstr &MI, const MachineOperand &Op) {
  return getClass(MI, Op) == &ZGPU::PredRCRegClass;
}

bool ZGPUInstrInfo::definesPredicateRegister(const MachineInstr &MI) {
  for (unsigned I = 0, Count = getNumDefs(MI); I != Count; ++I)
    if (isPredicate(MI, MI.getOperand(I)))
      return true;
  return false;
}

bool ZGPUInstrInfo::allSourcesAreRegisters(const MachineInstr &MI) {
  for (unsigned I = getNumDefs(MI); I + 1 < MI.getNumOperands(); ++I)
    if (!MI.getOperand(I).isReg())
      return false;
  return true;
}

//===----------------------------------------------------------------------===//
// Where may an instruction run?
//===----------------------------------------------------------------------===//

bool ZGPUInstrInfo::isUniformCapable(const MachineInstr &MI, bool Relaxed) {
  if (Relaxed) {
    if (isMoveToAddrReg(MI) || isMoveToA1(MI))
      return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_IMG_BINDLESS);
    return isMovOrALUInstruction(MI) && MI.getOpcode() != ZGPU::IMOVpc;
  }
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU) || !isMovOrALUInstruction(MI) ||
      isFamily(MI, GETCYCLE32, GETCYCLE64, MOVMSK))
    return false;
  const bool AcceptsPredicates = getInstrModifiers(MI) & Mod::UniformPredicate;
  return all_of(MI.operands(), [&](const MachineOperand &Op) {
    if (Op.isImm() || Op.isFPImm())
      return true;
    const RegClass *RC = getClass(MI, Op);
    return RC && (ZGPURegisterInfo::isConstRegisterClass(RC) ||
                  ZGPURegisterInfo::isUGPRRegisterClass(RC) ||
                  (AcceptsPredicates && ZGPURegisterInfo::isPredRegisterClass(RC)));
  });
}

bool ZGPUInstrInfo::isPreambleCandidateOp(const MachineInstr &MI) {
  switch (getInstrClass(MI)) {
  case ZGPU::ZIC_MOV: {
    const unsigned Dst = getMovDstType(MI);
    return !(getTargetFeatures().getWorkarounds().has(Workaround::NoFloatToShortOnScalarALU) &&
             isConvertInstruction(MI) && getMovSrcType(MI) == ZGPU::F32 &&
             (Dst == ZGPU::U16 || Dst == ZGPU::S16));
  }
  case ZGPU::ZIC_ALU2:
    return !hasISAOpcode(MI, 57);
  case ZGPU::ZIC_ALU3:
    return !isMADInstruction(MI) && !hasISAOpcode(MI, 14, 15, 29);
  case ZGPU::ZIC_EFU:
    return true;
  default:
    break;
  }
  if (MI.isCopy()) {
    const RegClass *RC = getClass(MI, MI.getOperand(1));
    return RC && (ZGPURegisterInfo::isConstRegisterClass(RC) ||
                  ZGPURegisterInfo::isUGPRRegisterClass(RC));
  }
  return isFamily(MI, EXTRACT_HALFREG, GETLAST, GETLAST_MULTI, GETONE, SHPS, SHPE) ||
         LDSTInstrInfo::isLDC(MI) || LDSTInstrInfo::isSTOREc(MI) || LDSTInstrInfo::isSTOREsc(MI) ||
         LDSTInstrInfo::isLDGK(MI) || isAliasRt(MI);
}

//===----------------------------------------------------------------------===//
// Dead instructions and copies
//===----------------------------------------------------------------------===//

/// A move whose modifier word has only the keep flag and one component keeps nothing when it moves
/// a register to itself.
static bool isKeptSelfMove(const MachineInstr &MI) {
  const unsigned Opcode = MI.getOpcode();
  if (Opcode != ZGPU::FMOVrr && Opcode != ZGPU::HFMOVrr && Opcode != ZGPU::IMOVrr &&
      Opcode != ZGPU::HIMOVrr)
    return false;
  return ZGPUInstrInfo::getInstrModifiers(MI) == (Mod::Keep | Mod::ComponentX) &&
         MI.getOperand(0).isReg() && MI.getOperand(1).isReg() &&
         MI.getOperand(0).getReg() == MI.getOperand(1).getReg();
}

bool ZGPUInstrInfo::isTriviallyDead(const MachineInstr &MI, bool IgnoreKills) {
  const MCInstrDesc &Desc = MI.getDesc();
  if (Desc.isReturn() || Desc.isCall() || Desc.isBarrier() || Desc.isTerminator() ||
      (Desc.mayLoad() && !TEXInstrInfo::isTexture(MI)) || Desc.mayStore() ||
      Desc.hasUnmodeledSideEffects() || MI.isInlineAsm() || MI.isDebugValue() ||
      MI.getOpcode() == ZGPU::PSEUDO_SUBGROUP_WAVESIZE ||
      MI.getOpcode() == ZGPU::WRITE_REG) // its result stands among its sources
    return false;
  if (getInstrModifiers(MI) & Mod::Keep)
    return isKeptSelfMove(MI);
  return all_of(MI.operands(), [&](const MachineOperand &Op) {
    return !Op.isReg() || !Op.getReg() || (Op.isDef() ? Op.isDead() : IgnoreKills || !Op.isKill());
  });
}

bool ZGPUInstrInfo::isSimpleRegCopy(const MachineInstr &MI) {
  constexpr uint64_t Harmless = Mod::Components.mask() | Mod::UnlockRegion | Mod::Uniformity.mask();
  const unsigned Opcode = MI.getOpcode();
  if ((Opcode != ZGPU::FMOVrr && Opcode != ZGPU::HFMOVrr && Opcode != ZGPU::IMOVrr &&
       Opcode != ZGPU::HIMOVrr) ||
      getNumDstRegs(MI) != 1 || getInstrModifiers(MI) & ~Harmless)
    return false;

  ZGPUOpdSet DstSet, SrcSet;
  getDstOpdSet(DstSet, MI, 0);
  getSrcOpdSet(SrcSet, MI, 0);
  const Register Dst = DstSet.getRegister(0), Src = SrcSet.getRegister(0);
  const RegClass *RC = getRegClassOfReg(MI, Dst);
  if (RC != getRegClassOfReg(MI, Src) || !ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC))
    return false;

  using namespace ZGPURI;
  auto HasHint = [&](Register Reg, std::initializer_list<unsigned> Types) {
    return Reg.isVirtual() && is_contained(Types, getRegAllocationHint(*MI.getMF(), Reg).first);
  };
  return !HasHint(Dst,
                  {RegAgg, RegConst, RegMustVec, RegOpMustVec, RegImg, RegScalar, RegPartofAgg}) &&
         !HasHint(Src, {RegMustVec, RegOpMustVec, RegScalar});
}

bool ZGPUInstrInfo::isBeforeInSameBlock(const MachineInstr *A, const MachineInstr *B) {
  if (!A || !B || A == B || A->getParent() != B->getParent() || !A->getParent())
    return false;
  const MachineBasicBlock &MBB = *A->getParent();
  for (MachineBasicBlock::const_iterator I = A; I != MBB.end(); ++I)
    if (&*I == B)
      return true;
  return false;
}

//===----------------------------------------------------------------------===//
// Combinations
//===----------------------------------------------------------------------===//

unsigned ZGPUInstrInfo::countCombineUses(Register Reg, const MachineRegisterInfo &MRI,
                                         bool CombineOnly, unsigned Most) {
  unsigned Uses = 0;
  for (const MachineOperand &Op : MRI.use_nodbg_operands(Reg)) {
    const MachineInstr &User = *Op.getParent();
    Uses += CombineOnly ? !isNotCombineOrExtendRegUse(User) : !isCombineInstruction(User);
    if (Uses >= Most)
      break;
  }
  return Uses;
}

bool ZGPUInstrInfo::isFreeOfExtendRegUse(Register VReg, const MachineFunction &MF) {
  const unsigned Hint = ZGPURI::getRegAllocationHint(MF, VReg).first;
  if (Hint == ZGPURI::RegAgg || Hint == ZGPURI::RegOpMustVec || Hint == ZGPURI::RegIpMustVec)
    return false;
  return none_of(MF.getRegInfo().use_nodbg_instructions(VReg), isExtendRegUseInstruction);
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

} // namespace zgpu
