//===- ZGPUGlobalRegAllocUniform.cpp - When uniform registers run out -----===//
//
// A wave has few uniform registers. Outside of early preambles, a value that finds none
// moves to the general registers, and with it what depends on it. A clock can't, nor can
// what one lane gives to all: these are copied at once, and the copy can move.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Does it give all lanes what one of them has? A general register would keep each lane's own.
bool takesOneLane(const MachineInstr &MI, const MachineRegisterInfo &MRI) {
  if (!isPlainMove(MI.getOpcode()) && !ZGPUInstrInfo::isMOVS(MI))
    return false;
  Register Dst = MI.getOperand(0).getReg(), Src = MI.getOperand(1).getReg();
  return Dst.isVirtual() && Src.isVirtual() &&
         ZGPURegisterInfo::isUGPRRegisterClass(MRI.getRegClass(Dst)) &&
         ZGPURegisterInfo::isGeneralPurposeRegisterClass(MRI.getRegClass(Src));
}

/// Where uniform registers may run out, such a value is copied at once, and so is a clock, which no
/// other register takes. The copy may move to a general register.
void ZGPUGlobalRegAlloc::separateLanes() {
  constexpr unsigned FewRegisters = 16;
  SmallVector<MachineInstr *, 32> Givers;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      if (takesOneLane(MI, *MRI) || ZGPUInstrInfo::isGetCycle(MI))
        Givers.push_back(&MI);
  if (Givers.empty())
    return;
  unsigned NumUniform = 0;
  for (unsigned I = 0, N = MRI->getNumVirtRegs(); I != N; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    NumUniform += isUniform(Reg) && !MRI->reg_nodbg_empty(Reg);
  }
  if (NumUniform <= FewRegisters)
    return;
  for (MachineInstr *MI : Givers) {
    const MachineBasicBlock::iterator Behind = std::next(MI->getIterator());
    for (MachineOperand &Def : MI->defs()) {
      const Register Value = Def.getReg();
      if (!Value.isVirtual())
        continue;
      const RegClass *RC = MRI->getRegClass(Value);
      const Register Taken = MRI->createVirtualRegister(RC);
      if (MI->getNumExplicitDefs() > 1) { // neighbours
        const auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Value);
        ZGPURI::setRegAllocationHint(*MF, Taken, Type, Word);
      }
      Def.setReg(Taken);
      const unsigned Opcode = RC == &ZGPU::UGPRCRegClass ? ZGPU::IMOVrr : ZGPU::HIMOVrr;
      BuildMI(*MI->getParent(), Behind, MI->getDebugLoc(), ZII->get(Opcode), Value)
          .addReg(Taken)
          .addImm(Mod::ComponentX | Mod::NotFolded);
    }
  }
}

/// A uniform value in Cur's way that can do with a general register.
GRALiveInterval *ZGPUGlobalRegAlloc::findDemotableFor(const GRALiveInterval &Cur) {
  const RegClass *RC = MRI->getRegClass(Cur.Reg);
  for (GRALiveInterval *LI : AllIntervals)
    if (LI->Reg.isVirtual() && LI->location() && !LI->IsMustUGPR &&
        MRI->getRegClass(LI->Reg) == RC && LI->UniformState != GRALiveInterval::InEarlyPreamble &&
        LI->overlaps(Cur))
      return LI;
  return nullptr;
}

/// Moves a uniform value for which no uniform register is free to the general registers, and with
/// it what the instructions that touch it can then no longer keep uniform.
void ZGPUGlobalRegAlloc::demoteUniformInterval(GRALiveInterval &L) {
  auto ToGeneral = [this](Register Reg) {
    const RegClass *RC = MRI->getRegClass(Reg);
    if (!ZGPURegisterInfo::isUGPRRegisterClass(RC))
      return false;
    MRI->setRegClass(Reg, RC == &ZGPU::UGPRCRegClass ? FullGPRC : HalfGPRC);
    return true;
  };
  SmallVector<GRALiveInterval *, 8> Worklist;
  auto Demote = [&](Register Reg) {
    if (!ToGeneral(Reg))
      return;
    for (GRALiveInterval *LI = findLiveInterval(Reg, FirstPiece); LI; LI = LI->Child) {
      unassignRegister(*LI);
      if (!LI->isChild())
        Worklist.push_back(LI);
    }
  };
  auto DemoteGroup = [&](Register Reg) {
    if (!Reg.isVirtual()) // the preamble writes constant registers
      return;
    ZGPURI::VecRegHint Group = vectorHint(Reg);
    for (unsigned K = 0; K < Group.getNumRegs(); ++K)
      Demote(Reg - Group.VecHeadDistance() + K);
  };

  DemoteGroup(L.Reg);
  while (!Worklist.empty()) {
    GRALiveInterval *LI = Worklist.pop_back_val();
    for (MachineInstr &MI : MRI->reg_nodbg_instructions(LI->Reg)) {
      if (uint64_t Word = ZGPUInstrInfo::getInstrModifiers(MI); Word & Mod::UniformPredicate) {
        MI.getOperand(MI.getNumExplicitOperands() - 1).setImm(Word & ~Mod::UniformPredicate);
        continue;
      }
      bool IsDefinition = MI.definesRegister(LI->Reg);
      if (!IsDefinition) {
        // What is only set up from this value may still be written by one lane for all.
        const bool IsSetUp = MI.getOpcode() == ZGPU::CREATE_REGr;
        for (MachineOperand &MO : MI.defs())
          if (MO.isReg() && !IsSetUp)
            DemoteGroup(MO.getReg());
        continue;
      }
      if (readsOnlyOneKind(MI)) {
        const MachineOperand &A = MI.getOperand(1), &B = MI.getOperand(2);
        auto IsUniformOp = [this](const MachineOperand &MO) {
          return MO.isReg() && MO.getReg() && isUniform(MO.getReg());
        };
        if (A.isReg() && A.getReg() &&
            ZGPURegisterInfo::isGeneralPurposeRegisterClass(getRegClassOf(A.getReg())))
          continue;
        if (IsUniformOp(B))
          DemoteGroup(B.getReg());
        else if (IsUniformOp(A))
          DemoteGroup(A.getReg());
        continue;
      }
      if (unsigned Opcode = getGeneralLoadOpcode(MI.getOpcode()))
        MI.setDesc(ZII->get(Opcode));
    }
    for (; LI; LI = LI->Child)
      enqueue(*LI, /*RelAddrBoost=*/true);
  }
  // A half that lay in a uniform register may not lie in a general one.
  for (auto [Half, Full] : HalfRegAliases)
    if (!isUniform(Half) || !isUniform(Full)) {
      dissolveHalfRegAliases();
      break;
    }
}

} // namespace zgpu
