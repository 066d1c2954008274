//===- LocalAddresses.cpp - Addresses in local memory ---------------------===//
//
//   dropZeroAddress, where @shared lies at address 0
//     %5:fullrc = IMOVri @shared          %6:fullrc = COPY %2
//     %6:fullrc = UADDrr %5, %2      =>
//
//   foldAddIntoLocalOffsets
//     %5:fullrc = IADDri %1, 4            %6:fullrc = ISHLri %1, 2
//     %6:fullrc = ISHLri %5, 2       =>   %7:fullrc = FLOADl %6, 16
//     %7:fullrc = FLOADl %6, 0
//
//     %5:fullrc = IMOVri @shared          %7:fullrc = FLOADl %2, 256
//     %6:fullrc = UADDrr %5, %2      =>
//     %7:fullrc = FLOADl %6, 0
//
//   splitLocalStoreConstAddr
//     %5:fullrc = IMOVri 28               %5:fullrc = IMOVri 0
//     ISTOREl %5, 0, %2              =>   ISTOREl %5, 28, %2
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Foundation/IRExtensions.h"
#include "llvm/ADT/MapVector.h"

using namespace llvm;

namespace zgpu {

/// All have their places by now.
Optional<uint32_t> getSharedPlace(const Peephole &P, const MachineOperand &Reg) {
  const MachineInstr *Move = P.getDefinition(Reg);
  if (!Move || Move->getOpcode() != ZGPU::IMOVri || !Move->getOperand(1).isGlobal())
    return None;
  const MachineOperand &Variable = Move->getOperand(1);
  if (Variable.getGlobal()->getAddressSpace() != AddressSpace::Local)
    return None;
  const uint32_t Address = P.TM.Globals.getGlobalLMAddress(*Variable.getGlobal());
  return Address == ~0u ? None : Optional<uint32_t>(Address + Variable.getOffset());
}

bool dropZeroAddress(Peephole &P, MachineInstr &Add) {
  if (Add.getOpcode() != ZGPU::UADDrr && Add.getOpcode() != ZGPU::IADDrr)
    return false;
  for (unsigned OpNum : {1, 2}) {
    const MachineOperand &Address = Add.getOperand(OpNum), &Other = Add.getOperand(3 - OpNum);
    if (!Other.isReg() || !Other.getReg().isVirtual() ||
        P.getClass(Other.getReg()) != P.getClass(Add.getOperand(0).getReg()))
      continue;
    if (getSharedPlace(P, Address) != uint32_t(0))
      continue;
    const Register Base = Address.getReg(), Index = Other.getReg();
    P.MRI.clearKillFlags(Index);
    P.buildBefore(Add, TargetOpcode::COPY, Add.getOperand(0).getReg()).addReg(Index);
    P.erase(Add);
    P.eraseUnread(Base);
    return true;
  }
  return false;
}

/// Offsets in local accesses have 13 bits, with the sign.
static bool isLocalOffset(int64_t Offset) { return isInt<13>(Offset); }

/// The operand that holds the address of a local access, before its offset; -1 for others.
static int getLocalAddressOperand(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::FSTOREl:
  case ZGPU::HFSTOREl:
  case ZGPU::ISTOREl:
  case ZGPU::HISTOREl:
  case ZGPU::HISTORE8l:
  case ZGPU::HUSTORE8l:
    return 0;
  case ZGPU::FLOADl:
  case ZGPU::HFLOADl:
  case ZGPU::ILOADl:
  case ZGPU::HILOADl:
  case ZGPU::BLOADS8l:
  case ZGPU::BLOADZ8l:
    return 1;
  case ZGPU::VBLOADS8l:
  case ZGPU::VBLOADZ8l:
  case ZGPU::VFLOADl:
  case ZGPU::VHFLOADl:
  case ZGPU::VLOAD16l:
  case ZGPU::VLOADl:
    return 4;
  }
  return -1;
}

/// Arithmetic on addresses, which selection marks, gives the same as any other.
static bool isPlain(const MachineInstr &MI) {
  return hasNoModifiers(MI) ||
         !(ZGPUInstrInfo::getInstrModifiers(MI) & ~(Mod::ComponentX | Mod::ComputesIndex));
}

static bool isPlainAdd(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::IADDir:
  case ZGPU::IADDri:
  case ZGPU::IADDrr:
  case ZGPU::UADDir:
  case ZGPU::UADDri:
  case ZGPU::UADDrr:
    return isPlain(MI);
  }
  return false;
}

using LocalOffsets = SmallMapVector<MachineInstr *, int64_t, 8>;

/// Can all that reads Reg do with a value that is smaller by Number? Only addresses can, whose
/// accesses add it again: Offsets gets theirs.
static bool collectLocalOffsetUses(const Peephole &P, int32_t Number, Register Reg,
                                   LocalOffsets &Offsets, unsigned Depth) {
  if (!Depth || !Reg.isVirtual() || !P.MRI.hasOneDef(Reg))
    return false;
  return all_of(P.MRI.use_nodbg_operands(Reg), [&](const MachineOperand &Use) {
    MachineInstr &User = *const_cast<MachineInstr *>(Use.getParent());
    if (const int Address = getLocalAddressOperand(User); Address >= 0) {
      if (int(User.getOperandNo(&Use)) != Address || !User.getOperand(Address + 1).isImm())
        return false;
      const int64_t Offset = User.getOperand(Address + 1).getImm() + Number;
      return isLocalOffset(Offset) && Offsets.insert({&User, Offset}).second;
    }
    const bool IsShift = User.getOpcode() == ZGPU::ISHLri && isPlain(User);
    if (!IsShift && !isPlainAdd(User) && !(isPlainCopy(User) && hasNoModifiers(User)))
      return false;
    const Register Result = User.getOperand(0).getReg();
    if (!Result.isVirtual() ||
        !ZGPURegisterInfo::haveSamePrecision(P.getClass(Result), P.getClass(Reg)))
      return false;
    const unsigned Distance = IsShift ? User.getOperand(2).getImm() & 31 : 0;
    return collectLocalOffsetUses(P, int32_t(uint32_t(Number) << Distance), Result, Offsets,
                                  Depth - 1);
  });
}

/// Accesses add a number to their address for nothing.
bool foldAddIntoLocalOffsets(Peephole &P, MachineInstr &Add) {
  constexpr unsigned MaxDepth = 7;
  if (!isPlainAdd(Add))
    return false;
  for (unsigned OpNum : {1, 2}) {
    const MachineOperand &Source = Add.getOperand(OpNum), &Other = Add.getOperand(3 - OpNum);
    Optional<uint32_t> Number = Source.isImm()   ? Optional<uint32_t>(Source.getImm())
                                : Source.isReg() ? P.getIntConstOfReg(Source.getReg())
                                                 : None;
    if (!Number)
      Number = getSharedPlace(P, Source);
    if (!Number || !Other.isReg() || !(Other.getReg().isVirtual() || P.isShared(Other.getReg())))
      continue;
    const Register Result = Add.getOperand(0).getReg(), Base = Other.getReg();
    LocalOffsets Offsets;
    if (!ZGPURegisterInfo::haveSamePrecision(P.getClass(Result), P.getClass(Base)) ||
        !collectLocalOffsetUses(P, *Number, Result, Offsets, MaxDepth) || Offsets.empty())
      return false;
    for (auto [Access, Offset] : Offsets)
      Access->getOperand(getLocalAddressOperand(*Access) + 1).setImm(Offset);
    const Register NumberReg = Source.isReg() ? Source.getReg() : Register();
    P.forward(Add, Base);
    P.eraseUnread(NumberReg);
    return true;
  }
  return false;
}

/// A register that holds 0 at MI, one of its block when that has been set not long before.
static Register getZero(const Peephole &P, MachineInstr &MI, const TargetRegisterClass *RC) {
  unsigned Limit = 64;
  for (MachineInstr *I = MI.getPrevNode(); I && Limit; I = I->getPrevNode(), --Limit)
    if (I->getOpcode() == ZGPU::IMOVri && I->getOperand(1).isImm() && !I->getOperand(1).getImm() &&
        hasNoModifiers(*I))
      if (const Register Reg = I->getOperand(0).getReg();
          Reg.isVirtual() && P.getClass(Reg) == RC && P.MRI.hasOneDef(Reg) && P.isFree(Reg))
        return Reg;
  const Register Zero = P.MRI.createVirtualRegister(RC);
  P.buildBefore(MI, ZGPU::IMOVri, Zero).addImm(0).addImm(Mod::ComponentX);
  return Zero;
}

/// Stores at different places then have the same address, which is computed once.
bool splitLocalStoreConstAddr(Peephole &P, MachineInstr &Store) {
  if ((Store.getOpcode() != ZGPU::ISTOREl && Store.getOpcode() != ZGPU::FSTOREl) ||
      !Store.getOperand(1).isImm() || Store.getOperand(1).getImm())
    return false;
  const MachineInstr *Move = P.getDefinition(Store.getOperand(0));
  if (!Move || Move->getOpcode() != ZGPU::IMOVri || !Move->getOperand(1).isImm())
    return false;
  const int32_t Number = Move->getOperand(1).getImm();
  if (!Number || !isLocalOffset(Number))
    return false;
  const Register Old = Store.getOperand(0).getReg();
  P.setSource(Store.getOperand(0), getZero(P, Store, P.getClass(Old)));
  Store.getOperand(1).setImm(Number);
  P.eraseUnread(Old);
  return true;
}

} // namespace zgpu
