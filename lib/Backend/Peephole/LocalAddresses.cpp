//===- LocalAddresses.cpp - Addresses in local memory ---------------------===//
//
//   dropZeroAddress, where @shared lies at address 0
//     %5:fullrc = IMOVri @shared          %6:fullrc = COPY %2
//     %6:fullrc = UADDrr %5, %2      =>
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Foundation/IRExtensions.h"

using namespace llvm;

namespace zgpu {

/// Addresses in local memory are known now.
bool dropZeroAddress(Peephole &P, MachineInstr &Add) {
  if (Add.getOpcode() != ZGPU::UADDrr && Add.getOpcode() != ZGPU::IADDrr)
    return false;
  for (unsigned OpNum : {1, 2}) {
    const MachineOperand &Address = Add.getOperand(OpNum), &Other = Add.getOperand(3 - OpNum);
    if (!Other.isReg() || !Other.getReg().isVirtual() ||
        P.getClass(Other.getReg()) != P.getClass(Add.getOperand(0).getReg()))
      continue;
    const MachineInstr *Move = P.getDefinition(Address);
    if (!Move || Move->getOpcode() != ZGPU::IMOVri || !Move->getOperand(1).isGlobal() ||
        Move->getOperand(1).getOffset() ||
        Move->getOperand(1).getGlobal()->getAddressSpace() != AddressSpace::Local ||
        P.TM.getGlobalLMAddress(*Move->getOperand(1).getGlobal()))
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

} // namespace zgpu
