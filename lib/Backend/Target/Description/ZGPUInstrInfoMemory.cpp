//===- ZGPUInstrInfoMemory.cpp - Which memory an instruction touches ------===//

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Address spaces
//===----------------------------------------------------------------------===//

AddressKind ZGPUInstrInfo::getAddressSpace(const MachineInstr &MI) {
  using namespace ZGPU;
  switch (getInstrClass(MI)) {
  case ZIC_MOV:
  case ZIC_ALU2:
  case ZIC_ALU3:
    return hasLocalMemoryOperand(MI) ? LocalAddress : NoAddress;
  case ZIC_LDST:
    return hasFlag(MI, LDST_Global)     ? GlobalAddress
           : hasFlag(MI, LDST_Private)  ? PrivateAddress
           : hasFlag(MI, LDST_Generic)  ? GenericAddress
           : hasFlag(MI, LDST_Constant) ? ConstantAddress
                                        : LocalAddress;
  case ZIC_SYNC:
    return hasFlag(MI, SYNC_Global)  ? GlobalAddress
           : hasFlag(MI, SYNC_Local) ? LocalAddress
                                     : GenericAddress;
  default:
    return NoAddress;
  }
}

bool ZGPUInstrInfo::mayAccessLocalMemory(const MachineInstr &MI) {
  const AddressKind Kind = getAddressSpace(MI);
  return Kind == LocalAddress || Kind == GenericAddress;
}

bool ZGPUInstrInfo::mayAccessPrivateMemory(const MachineInstr &MI) {
  const AddressKind Kind = getAddressSpace(MI);
  return Kind == PrivateAddress || Kind == GenericAddress;
}

bool ZGPUInstrInfo::isNonLocalMemoryAccess(const MachineInstr *MI) {
  if (!MI)
    return false;
  if (isTextureInstruction(*MI) || MI->getOpcode() == ZGPU::ITEX ||
      MI->getOpcode() == ZGPU::ITEXMUL)
    return true;
  return isLoadStoreInstruction(*MI) && getAddressSpace(*MI) != LocalAddress;
}

bool ZGPUInstrInfo::isAtomicWithAddrSpace(const MachineInstr &MI, unsigned &Kind) {
  if (!isLoadStoreInstruction(MI))
    return false;
  Kind = hasFlag(MI, ZGPU::LDST_Global) ? 1 : hasFlag(MI, ZGPU::LDST_Generic) ? 2 : 0;
  return isAtomicInstruction(MI);
}

//===----------------------------------------------------------------------===//
// May two accesses touch the same place?
//===----------------------------------------------------------------------===//

using Dependence = ZGPUInstrInfo::Dependence;

static Dependence compareEqual(bool AreEqual) {
  return AreEqual ? ZGPUInstrInfo::SamePlace : ZGPUInstrInfo::Independent;
}

/// Images depend by their slots, as far as these are known.
static Dependence compareImages(const MachineInstr &First, const MachineInstr &Second) {
  ZGPUOpdSet Slot1, Slot2;
  ZGPUInstrInfo::getSrcOpdSet(Slot1, First, 2);
  ZGPUInstrInfo::getSrcOpdSet(Slot2, Second, 2);
  if (Slot1.getKind() != ZGPUOpdSet::IntImmediates || Slot2.getKind() != ZGPUOpdSet::IntImmediates)
    return ZGPUInstrInfo::MayDepend;
  return compareEqual(Slot1.getElement(0) == Slot2.getElement(0));
}

static Dependence comparePrivateStores(const MachineInstr &First, const MachineInstr &Second) {
  ZGPUOprndInfo Address1, Address2;
  ZGPUInstrInfo::getDstOprndInfo(Address1, First, 0, true, true);
  ZGPUInstrInfo::getDstOprndInfo(Address2, Second, 0, true, true);
  if (Address1.Reg != Address2.Reg)
    return ZGPUInstrInfo::MayDepend;
  return compareEqual(Address1.Offset == Address2.Offset);
}

namespace {

/// A load from or a store to local memory, taken apart.
struct LocalAccess {
  ZGPUOpdSet Address;
  bool IsLoad;
  unsigned Components, ElementSize;

  explicit LocalAccess(const MachineInstr &MI)
      : IsLoad(LDSTInstrInfo::isLocalOrGenericRead(MI)),
        Components(LDSTInstrInfo::getNumComponents(MI)), ElementSize(4) {
    ZGPUOpdSet Data;
    if (IsLoad) {
      ZGPUInstrInfo::getSrcOpdSet(Address, MI, 0);
      ZGPUInstrInfo::getDstOpdSet(Data, MI, 0);
    } else {
      ZGPUInstrInfo::getDstOpdSet(Address, MI, 0);
      ZGPUInstrInfo::getSrcOpdSet(Data, MI, 0);
    }
    if (Data.isRegisters() && Data.getNumElems() &&
        ZGPURegisterInfo::isHalfPrecisionRegisterClass(
            ZGPUInstrInfo::getRegClassOfReg(MI, Data.getRegister(0))))
      ElementSize = 2;
  }

  int64_t getEnd() const { return Address.getMemOffset() + int64_t(Components) * ElementSize; }
};

} // namespace

static Dependence compareLocalAccesses(const LocalAccess &A, const LocalAccess &B) {
  if (A.Address.getNumElems() != 1 || B.Address.getNumElems() != 1)
    return ZGPUInstrInfo::MayDepend;
  const ZGPUOpdSet::Kind Kind = A.Address.getKind();
  if (Kind != B.Address.getKind())
    return ZGPUInstrInfo::MayDepend;
  if (Kind == ZGPUOpdSet::IntImmediates)
    return compareEqual(A.Address.getElement(0) == B.Address.getElement(0));
  if (Kind != ZGPUOpdSet::Memory || A.Address.hasIndex() != B.Address.hasIndex() ||
      A.Address.getBase() != B.Address.getBase())
    return ZGPUInstrInfo::MayDepend;
  if (A.Address.hasIndex() && A.Address.getIndex() != B.Address.getIndex())
    return ZGPUInstrInfo::MayDepend;

  if (A.Address.getMemOffset() == B.Address.getMemOffset())
    return A.Components == B.Components ? ZGPUInstrInfo::SamePlace : ZGPUInstrInfo::MayDepend;
  const bool Overlap =
      A.Address.getMemOffset() < B.getEnd() && B.Address.getMemOffset() < A.getEnd();
  return Overlap ? ZGPUInstrInfo::MayDepend : ZGPUInstrInfo::Independent;
}

namespace {

/// Bytes of private memory, from Base on: an object of the frame, or the stack pointer.
struct PrivatePlace {
  const MachineOperand &Base, &Offset;
  int64_t Size;

  explicit PrivatePlace(const MachineInstr &MI)
      : Base(MI.getOperand(MI.getNumExplicitDefs())),
        Offset(MI.getOperand(MI.getNumExplicitDefs() + 1)),
        Size(4 * LDSTInstrInfo::getNumComponents(MI)) {}
  bool isKnown() const {
    return (Base.isFI() || (Base.isReg() && Base.getReg() == ZGPU::HW_SP)) && Offset.isImm();
  }
};

} // namespace

Dependence ZGPUInstrInfo::getPrivateMemoryDependence(const MachineInstr &First,
                                                     const MachineInstr &Second) {
  if (!LDSTInstrInfo::isPrivateAccess(First) || !LDSTInstrInfo::isPrivateAccess(Second))
    return MayDepend;
  const PrivatePlace A(First), B(Second);
  if (!A.isKnown() || !B.isKnown() || A.Base.getType() != B.Base.getType())
    return MayDepend;
  if (A.Base.isFI() && A.Base.getIndex() != B.Base.getIndex())
    return Independent;
  const int64_t Distance = B.Offset.getImm() - A.Offset.getImm();
  if (!Distance && A.Size == B.Size)
    return SamePlace;
  return Distance >= A.Size || -Distance >= B.Size ? Independent : MayDepend;
}

Dependence ZGPUInstrInfo::getLocalMemoryDependence(const MachineInstr &First,
                                                   const MachineInstr &Second) {
  if (isCombineInstruction(First) || isCombineInstruction(Second))
    return MayDepend;
  auto IsImage = [](const MachineInstr &MI) {
    return isImageWriteInstruction(MI) || LDSTInstrInfo::isLDIB(MI);
  };
  if ((isImageWriteInstruction(First) && IsImage(Second)) ||
      (isImageWriteInstruction(Second) && IsImage(First)))
    return compareImages(First, Second);
  if (LDSTInstrInfo::isPrivateOrGenericStore(First) &&
      LDSTInstrInfo::isPrivateOrGenericStore(Second))
    return comparePrivateStores(First, Second);

  auto IsLocalAccess = [](const MachineInstr &MI) {
    return LDSTInstrInfo::isLocalOrGenericAccess(MI);
  };
  if (!IsLocalAccess(First) || !IsLocalAccess(Second))
    return MayDepend;
  return compareLocalAccesses(LocalAccess(First), LocalAccess(Second));
}

} // namespace zgpu
