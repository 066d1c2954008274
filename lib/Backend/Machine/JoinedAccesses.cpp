//===- JoinedAccesses.cpp - One access for neighbours in memory -----------===//
//
// Values that lie in a row got registers in a row as well. A load or store moves up to four:
//
//   $r0_c = ILOADlw $r4_b, 0, 1, 1           $r0_c, $r0_d, $hw_null2, $hw_null3 =
//   $r0_d = ILOADlw $r4_b, 4, 1, 1     =>        VLOADlw $r4_b, 0, 2, 1
//
// Next joins Head when nothing stands between them, and
//
//   1. it is the same access, and goes on where Head ends, in memory and in registers
//   2. both together have four components at most
//   3. no load writes its own address, since it may need that until it ends
//   4. nobody has asked for an order of the two
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned MostComponents = 4;

namespace {

/// A plain load or store: results, address, offset, values, count, modifiers.
struct Access {
  explicit Access(MachineInstr &MI);

  Register getRegister(unsigned I) const { return MI.getOperand(FirstRegister + I).getReg(); }
  MachineOperand &getCount() const { return MI.getOperand(MI.getNumExplicitOperands() - 2); }
  int64_t getOffset() const { return MI.getOperand(OffsetIndex).getImm(); }

  MachineInstr &MI;
  unsigned Opcode = 0; ///< of the form with four components; 0: can't be joined
  unsigned FirstRegister = 0, AddressIndex = 0, OffsetIndex = 0, Count = 0;
};

} // namespace

static bool isOrdered(const MachineInstr &MI) {
  return any_of(MI.memoperands(),
                [](const MachineMemOperand *Memory) { return !Memory->isUnordered(); });
}

/// Private memory that waves share in another way takes one component at a time.
static bool takesOneComponent(const MachineInstr &MI) {
  return (LDSTInstrInfo::isPrivateAccess(MI) || LDSTInstrInfo::isPrivateOrGenericRead(MI) ||
          LDSTInstrInfo::isGenericStore(MI)) &&
         getTargetMachine(*MI.getMF())
                 .Functions.getFunctionAttribute(&MI.getMF()->getFunction(), FuncPrivateLayout) !=
             PrivatePerFiber;
}

Access::Access(MachineInstr &MI) : MI(MI) {
  if (!LDSTInstrInfo::isLoadStore(MI) || !LDSTInstrInfo::isPlainMemoryAccess(MI) ||
      ZGPUInstrInfo::isBufferMemoryInstruction(MI) || LDSTInstrInfo::isConstantMemoryAccess(MI) ||
      LDSTInstrInfo::isSTOREXg(MI) || MI.getNumOperands() != MI.getNumExplicitOperands() ||
      isOrdered(MI) || takesOneComponent(MI))
    return;
  const unsigned NumDefs = ZGPUInstrInfo::getNumDefs(MI), End = MI.getNumExplicitOperands();
  const bool IsStore = LDSTInstrInfo::isStore(MI);
  const unsigned NumAddresses = LDSTInstrInfo::has64BitAddress(MI) ? 2 : 1;
  AddressIndex = NumDefs;
  OffsetIndex = NumDefs + NumAddresses;
  FirstRegister = IsStore ? OffsetIndex + 1 : 0;
  const unsigned NumRegisters = IsStore ? MostComponents : NumDefs;
  if (End != NumDefs + NumAddresses + 3 + IsStore * MostComponents ||
      !MI.getOperand(OffsetIndex).isImm() || !getCount().isImm())
    return;
  Count = getCount().getImm();
  if (!Count || Count > NumRegisters)
    return;
  for (unsigned I = 0; I != Count; ++I)
    if (!MI.getOperand(FirstRegister + I).isReg() || getRegister(I) != getRegister(0) + I)
      return;
  if (IsStore || LDSTInstrInfo::isVectorLoadOpcode(MI.getOpcode()))
    Opcode = MI.getOpcode();
  else if (NumDefs == 1)
    Opcode = ZGPUInstrInfo::getVectorLoadOpcode(MI.getOpcode());
}

static bool canJoin(const Access &Head, const Access &Next) {
  if (!Head.Opcode || Next.Opcode != Head.Opcode || Head.Count + Next.Count > MostComponents ||
      Next.getRegister(0) != Head.getRegister(0) + Head.Count ||
      ZGPURegisterInfo::getPhysRegClass(Next.getRegister(0)) !=
          ZGPURegisterInfo::getPhysRegClass(Head.getRegister(0)) ||
      ZGPUInstrInfo::getInstrModifiers(Next.MI) != ZGPUInstrInfo::getInstrModifiers(Head.MI) ||
      Next.getOffset() !=
          Head.getOffset() +
              int64_t(Head.Count * getMemTypeSizeInBytes(LDSTInstrInfo::getDataType(Head.MI))))
    return false;
  const TargetRegisterInfo &TRI = *Head.MI.getMF()->getSubtarget().getRegisterInfo();
  for (unsigned I = 0; Head.AddressIndex + I != Head.OffsetIndex; ++I) {
    const MachineOperand &Address = Head.MI.getOperand(Head.AddressIndex + I);
    const MachineOperand &Other = Next.MI.getOperand(Next.AddressIndex + I);
    if (!Address.isIdenticalTo(Other))
      return false;
    if (!Address.isReg() || LDSTInstrInfo::isStore(Head.MI))
      continue;
    for (unsigned C = 0; C != Head.Count + Next.Count; ++C)
      if (TRI.regsOverlap(Head.getRegister(0) + C, Address.getReg()))
        return false;
  }
  return true;
}

/// Both have four values; those behind the count are empty.
static MachineInstr &joinStores(const Access &Head, const Access &Next) {
  for (unsigned I = 0; I != Next.Count; ++I) {
    MachineOperand &Value = Head.MI.getOperand(Head.FirstRegister + Head.Count + I);
    const MachineOperand &From = Next.MI.getOperand(Next.FirstRegister + I);
    Value.setReg(From.getReg());
    Value.setIsKill(From.isKill());
    Value.setIsUndef(From.isUndef());
  }
  for (unsigned I = Head.AddressIndex; I != Head.OffsetIndex; ++I)
    if (Head.MI.getOperand(I).isReg())
      Head.MI.getOperand(I).setIsKill(Next.MI.getOperand(I).isKill());
  Head.getCount().setImm(Head.Count + Next.Count);
  Head.MI.cloneMergedMemRefs(*Head.MI.getMF(), {&Head.MI, &Next.MI});
  return Head.MI;
}

static MachineInstr &joinLoads(const Access &Head, const Access &Next) {
  MachineFunction &MF = *Head.MI.getMF();
  auto New = BuildMI(*Head.MI.getParent(), Head.MI, Head.MI.getDebugLoc(),
                     MF.getSubtarget().getInstrInfo()->get(Head.Opcode));
  const unsigned Count = Head.Count + Next.Count;
  for (unsigned I = 0; I != MostComponents; ++I)
    if (I < Count)
      New.addDef(Head.getRegister(0) + I);
    else
      New.addDef(ZGPU::HW_NULL0 + I, RegState::Dead);
  for (unsigned I = 0; Next.AddressIndex + I != Next.OffsetIndex; ++I)
    New.add(Next.MI.getOperand(Next.AddressIndex + I));
  New.addImm(Head.getOffset()).addImm(Count).addImm(ZGPUInstrInfo::getInstrModifiers(Head.MI));
  New->cloneMergedMemRefs(MF, {&Head.MI, &Next.MI});
  Head.MI.eraseFromParent();
  return *New;
}

bool joinAccesses(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF)
    for (auto I = MBB.begin(); I != MBB.end(); ++I)
      for (auto After = std::next(I); After != MBB.end(); After = std::next(I)) {
        const Access Head(*I);
        if (!Head.Opcode)
          break;
        const Access Next(*After);
        if (!canJoin(Head, Next))
          break;
        I = LDSTInstrInfo::isStore(*I) ? joinStores(Head, Next) : joinLoads(Head, Next);
        Next.MI.eraseFromParent();
        Changed = true;
      }
  return Changed;
}

} // namespace zgpu
