//===- RegRewriterPseudos.cpp - The other pseudo instructions -------------===//

#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// The registers that a dump or a reset covers: 32 of four components each.
static constexpr unsigned NumVec4 = 32;

ZGPURegRewriter::Outcome ZGPURegRewriter::lowerPseudo(MachineInstr &MI) {
  unsigned Opcode = MI.getOpcode();
  assert(!ZGPUInstrInfo::isSubgroupArithPseudo(MI) &&
         "Reductions and scans must have become instructions");
  if (Opcode == ZGPU::COMBINEVEC2 || Opcode == ZGPU::COMBINEVEC3 || Opcode == ZGPU::COMBINEVEC4)
    return Keep; // the combiner behind this pass wants them
  if (Opcode == ZGPU::ADJCALLSTACKDOWN || Opcode == ZGPU::ADJCALLSTACKUP)
    return Keep; // the frame needs room for the arguments
  if (IsFixedMode)
    return Erase;

  switch (Opcode) {
  case ZGPU::PROFILE_BUFFER_BASE_PTR:
  case ZGPU::FAKESTORE:
  case ZGPU::FAKESTORE4:
    return Keep;
  case ZGPU::FAKESTOREv1:
  case ZGPU::FAKESTOREv2:
  case ZGPU::FAKESTOREv3:
  case ZGPU::FAKESTOREv4: {
    // Says which register holds a component of an output.
    unsigned End = MI.getNumExplicitOperands();
    const GlobalValue *G = MI.getOperand(End - 3).getGlobal();
    uint32_t First = MI.getOperand(0).getReg() - MI.getOperand(End - 2).getImm();
    TM->Symbols.setHwRegIfUnsetByValue(G, First);
    SymbolStores[G] = &MI;
    return Keep;
  }
  case ZGPU::DUMPALLGPRS:
    dumpAllGPRs(MI);
    return Erase;
  case ZGPU::YIELD_RETURN_JUMP:
    lowerYieldReturn(MI);
    return Erase;
  case ZGPU::IFAKEMOVA1:
    lowerFakeMoveToA1(MI);
    return Erase;
  case ZGPU::HIFAKEMOVA1:
    llvm_unreachable("setting A1 with halfreg ids not yet supported");
  case ZGPU::RESETGPR:
    for (unsigned I = 0; I < NumVec4; ++I)
      build(MI, ZGPU::IMOVri, FGPRC->getRegister(4 * I))
          .addImm(0)
          .addImm(Mod::RepeatCount.with(Mod::ComponentX, 3));
    return Erase;
  case ZGPU::EXTRACT_HALFREG: {
    Register Dst = MI.getOperand(0).getReg(), Src = MI.getOperand(1).getReg();
    int64_t High = MI.getOperand(2).getImm(), Word = MI.getOperand(3).getImm();
    unsigned Index = High ? ZGPU::sub_half_hi : ZGPU::sub_half_lo;
    if (Register(TRI->getSubReg(Src, Index)) == Dst)
      return Erase;
    if (High)
      build(MI, ZGPU::ISHRri, Dst).addReg(Src).addImm(16).addImm(Word);
    else
      build(MI, ZGPU::CVTr, Dst).addReg(Src).addImm(FullToHalf).addImm(Word);
    return Erase;
  }
  default:
    return Erase;
  }
}

/// Stores all registers at an address that is in one of them. That one is stored last, when its old
/// value, which the address was computed from, is in another.
void ZGPURegRewriter::dumpAllGPRs(MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  Register Address = MI.getOperand(MI.getNumExplicitOperands() - 1).getReg();
  MachineInstr *Definition = nullptr;
  for (MachineInstr *I = MI.getPrevNode(); I && !Definition; I = I->getPrevNode())
    if (I->definesRegister(Address))
      Definition = I;
  assert(Definition && "Undefined Machine Instruction in DUMP_ALL_GPRS");
  Register Origin = Definition->getOperand(Definition->getNumExplicitOperands() - 2).getReg();

  auto Store = [&](Register Base, unsigned Vec4) {
    MachineInstrBuilder I = BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(ZGPU::ISTOREg));
    I.addReg(Base).addImm(16 * Vec4);
    for (unsigned C = 0; C < 4; ++C)
      I.addReg(FGPRC->getRegister(4 * Vec4 + C));
    I.addImm(4).addImm(Mod::ComponentX);
  };
  int Slot = MF->getFrameInfo().CreateSpillStackObject(4, Align(4));
  TII->storeRegToStackSlot(MBB, MI, Address, /*IsKill=*/true, Slot, FGPRC, TRI);
  unsigned AddressVec4 = 0;
  for (unsigned I = 0; I < NumVec4; ++I) {
    if (Register(FGPRC->getRegister(4 * I)) == Address)
      AddressVec4 = I;
    else
      Store(Address, I);
  }
  TII->loadRegFromStackSlot(MBB, MI, Address, Slot, FGPRC, TRI);
  Register Base = FGPRC->getRegister(AddressVec4 == 0 ? 4 : 0);
  build(MI, ZGPU::FMOVrr, Base).addReg(Origin).addImm(Mod::ComponentX);
  Store(Base, AddressVec4);
}

void ZGPURegRewriter::lowerYieldReturn(MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  TII->buildHWRegMove(MBB, MI, ZGPU::HW_SP, MI.getOperand(0), ZGPU::IMOVrr);
  constexpr StringLiteral Name = "YieldRetAddrArray";
  Module &M = const_cast<Module &>(*MF->getFunction().getParent());
  GlobalVariable *Targets = M.getNamedGlobal(Name);
  if (!Targets) {
    auto *Type = FixedVectorType::get(Type::getInt32Ty(M.getContext()), 8);
    Targets = new GlobalVariable(M, Type, /*isConstant=*/true, GlobalValue::ExternalLinkage,
                                 nullptr, Name);
    Targets->addAttribute("zgpu.system.value");
  }
  BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(ZGPU::NOP)).addImm(5).addImm(Mod::ComponentX);
  BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(ZGPU::JUMP_IMM))
      .addGlobalAddress(Targets, MI.getOperand(1).getImm())
      .addImm(Mod::ComponentX);
}

/// The address register a1 holds the numbers of an instruction's last two source registers. It is
/// written anew only where they differ.
void ZGPURegRewriter::lowerFakeMoveToA1(MachineInstr &MI) {
  if (MI.getOperand(0).isDead())
    return;
  Register Base = TRI->getRegForRegFileMode(ZGPU::R0_a, *TM, false);
  std::optional<unsigned> Current;
  for (MachineInstr *J = MI.getNextNode(); J; J = J->getNextNode()) {
    int Use = J->findRegisterUseOperandIdx(ZGPU::HW_A1);
    if (Use >= 0) {
      ZGPUOpdSet Src3, Src4;
      unsigned NumSources = ZGPUInstrInfo::getNumISASrcOpds(J->getOpcode());
      assert(NumSources > 3 && "FAKEMOVA1 used for instruction with no src3");
      ZGPUInstrInfo::getSrcOpdSet(Src3, *J, 3);
      unsigned Value = Src3.getRegister(0) - Base;
      if (NumSources > 4) {
        ZGPUInstrInfo::getSrcOpdSet(Src4, *J, 4);
        if (Src4.isRegisters())
          Value += (Src4.getRegister(0) - Base) << 8;
      }
      if (Current != Value)
        build(Current ? *J : MI, ZGPU::IMOVA1i, ZGPU::HW_A1).addImm(Value).addImm(Mod::ComponentX);
      Current = Value;
    }
    if (J->definesRegister(ZGPU::HW_A1) || (Use >= 0 && J->getOperand(Use).isKill()))
      return;
  }
}

/// Lanes that take no part give the identity value.
ZGPURegRewriter::Outcome ZGPURegRewriter::lowerBroadcast(MachineInstr &MI) {
  bool IsHalf =
      MI.getOpcode() == ZGPU::PSEUDO_BRCSTACTIVE16 || MI.getOpcode() == ZGPU::PSEUDO_BRCSTACTIVE16i;
  Register Dst = MI.getOperand(0).getReg();
  const MachineOperand &Identity = MI.getOperand(2);
  constexpr uint64_t Modifiers = Mod::Keep | Mod::ComponentX;
  if (Identity.isReg()) {
    bool IdentityIsHalf =
        ZGPURegisterInfo::isHalfPrecisionRegisterClass(TRI->getPhysRegClass(Identity.getReg()));
    if (IdentityIsHalf == IsHalf)
      build(MI, IsHalf ? ZGPU::HIMOVrr : ZGPU::IMOVrr, Dst)
          .addReg(Identity.getReg())
          .addImm(Modifiers);
    else
      build(MI, ZGPU::CVTr, Dst)
          .addReg(Identity.getReg())
          .addImm(IsHalf ? FullToHalf : HalfToFull)
          .addImm(Modifiers);
  } else {
    assert((Identity.isImm() || Identity.isFPImm()) && "Unexpected identity imm.");
    unsigned Move = Identity.isImm() ? (IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri)
                                     : (IsHalf ? ZGPU::HFMOVri : ZGPU::FMOVri);
    build(MI, Move, Dst).add(Identity).addImm(Modifiers);
  }
  build(MI, IsHalf ? ZGPU::BRCSTACTIVE16 : ZGPU::BRCSTACTIVE32, Dst)
      .addReg(MI.getOperand(1).getReg())
      .addImm(MI.getOperand(3).getImm())
      .addImm(MI.getOperand(4).getImm());
  return Erase;
}

/// Lanes that a shuffle doesn't write keep the value of its last source.
void ZGPURegRewriter::buildShuffleDefault(MachineInstr &MI) {
  if (ZGPUInstrInfo::getInstrModifiers(MI) & Mod::NoDefault)
    return;
  Register Dst = MI.getOperand(0).getReg();
  const MachineOperand &Default = MI.getOperand(4);
  bool IsHalf = ZGPURegisterInfo::isHalfPrecisionRegisterClass(TRI->getPhysRegClass(Dst));
  unsigned Move = Default.isFPImm() ? (IsHalf ? ZGPU::HFMOVri : ZGPU::FMOVri)
                  : Default.isImm() ? (IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri)
                                    : (IsHalf ? ZGPU::HIMOVrr : ZGPU::IMOVrr);
  TII->buildHWRegMove(*MI.getParent(), MI, Dst, Default, Move);
}

/// Results that the unit writes while it still reads must be there from the start.
void ZGPURegRewriter::initializeEarlyResults(MachineInstr &MI) {
  for (unsigned I = 0; I < MI.getDesc().getNumDefs(); ++I) {
    MachineOperand &MO = MI.getOperand(I);
    if (!MO.isReg() || !MO.isEarlyClobber())
      continue;
    MO.setIsEarlyClobber(false);
    if (MO.isDead())
      continue;
    Register Reg = MO.getReg();
    build(MI, ZGPU::IMOVri, Reg).addImm(0).addImm(Mod::ComponentX);
    MI.addOperand(MachineOperand::CreateReg(Reg, /*isDef=*/false, /*isImp=*/true, /*isKill=*/true));
  }
}

} // namespace zgpu
