//===- ZGPUGlobalRegAllocRemat.cpp - Computing a value again --------------===//
//
// A value that a few instructions make from constants needs no place on the stack.
// Where it is needed again these instructions are emitted again, all of them writing
// the register that waits for the value:
//
//   %1 = IMOVrr c3.x; %2 = IADDri %1, 4   =>   r7 = IMOVrr c3.x; r7 = IADDri r7, 4
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/GlobalAllocatorOptions.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Uniform values are computed again only from this many instructions.
static constexpr unsigned MaxUniformRematDepth = 2;

void ZGPUGlobalRegAlloc::rematerializeConstants() {
  BitVector NotRemat(MRI->getNumVirtRegs());
  SetVector<unsigned> Worklist;
  for (unsigned I = 0, E = MRI->getNumVirtRegs(); I < E; ++I) {
    if (!VRegToInterval[I])
      continue;
    Worklist.insert(Register::index2VirtReg(I));
    while (!Worklist.empty())
      analyseRemat(Worklist, NotRemat);
  }
}

/// Can this opcode run a second time, at another place?
static bool canRunAgain(const MachineInstr &MI) {
  if (MI.getNumExplicitDefs() != 1 || ZGPUInstrInfo::hasLocalMemoryOperand(MI) ||
      MI.mayLoadOrStore() || MI.hasUnmodeledSideEffects() || MI.isConvergent())
    return false;
  switch (ZGPUInstrInfo::getInstrClass(MI.getOpcode())) {
  case ZGPU::ZIC_ALU2:
  case ZGPU::ZIC_ALU3:
  case ZGPU::ZIC_EFU:
    return true;
  case ZGPU::ZIC_MOV:
    return isPlainMove(MI.getOpcode()) || MI.getOpcode() == ZGPU::FMOVri ||
           MI.getOpcode() == ZGPU::HFMOVri || MI.getOpcode() == ZGPU::HIMOVri ||
           MI.getOpcode() == ZGPU::IMOVri;
  default:
    return false;
  }
}

/// Looks at the register on top of the worklist. When its source must be looked at first, that one
/// is put above it.
void ZGPUGlobalRegAlloc::analyseRemat(SetVector<unsigned> &Worklist, BitVector &NotRemat) {
  Register V = Worklist.back();
  auto Reject = [&] {
    NotRemat.set(Register::virtReg2Index(V));
    Worklist.pop_back();
  };
  const RegClass *RC = MRI->getRegClass(V);
  unsigned MaxDepth = MaxRematDepth;
  if (RC == &ZGPU::UGPRCRegClass) {
    MaxDepth = MaxUniformRematDepth;
    const GRALiveInterval *LI = findLiveInterval(V, FirstPiece);
    if (!LI || LI->UniformState != GRALiveInterval::InEarlyPreamble)
      return Reject();
  } else if (!ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC)) {
    return Reject();
  }
  if (RematInfos.count(V) || NotRemat.test(Register::virtReg2Index(V))) {
    Worklist.pop_back();
    return;
  }
  if (ZGPURI::isMustVecHint(hintType(V)) || ZGPURI::hasRegAliasHint(*MF, V) ||
      any_of(MRI->use_nodbg_instructions(V), [](MachineInstr &User) { return User.isPHI(); }))
    return Reject();
  const MachineInstr *Definition = MRI->hasOneDef(V) ? MRI->getVRegDef(V) : nullptr;
  if (!Definition || !canRunAgain(*Definition))
    return Reject();

  Register Source;
  unsigned Depth = 0;
  for (const MachineOperand &MO : Definition->operands()) {
    if (MO.isImm() || MO.isFPImm())
      continue;
    if (!MO.isReg())
      return Reject();
    Register Reg = MO.getReg();
    if (ZGPURegisterInfo::isConstRegisterClass(getRegClassOf(Reg)) && MO.isUse())
      continue;
    if (!Reg.isVirtual() || MRI->getRegClass(Reg) != RC)
      return Reject();
    if (MO.isDef())
      continue;
    if (Worklist.count(Reg) || MO.isTied() || (Source && Source != Reg) ||
        NotRemat.test(Register::virtReg2Index(Reg)))
      return Reject();
    const RematInfo *Info = lookupRematInfo(Reg);
    if (!Info) {
      Worklist.insert(Reg);
      return;
    }
    assert(Info->isDefined() && "undefined");
    Source = Reg;
    Depth = Info->Depth;
  }
  if (Depth >= MaxDepth)
    return Reject();
  Worklist.pop_back();
  RematInfos[V] = buildRematInfo(*Definition, Source, Depth + 1);
}

RematInfo ZGPUGlobalRegAlloc::buildRematInfo(const MachineInstr &Definition, Register Source,
                                             unsigned Depth) {
  RematInfo Info;
  Info.Opcode = Definition.getOpcode();
  Info.Definition = &Definition;
  // The instruction itself will get other operands before we need these.
  Info.Operands.append(Definition.operands_begin(), Definition.operands_end());
  Info.Source = Source;
  Info.Depth = Depth;
  return Info;
}

const RematInfo *ZGPUGlobalRegAlloc::lookupRematInfo(Register VReg) const {
  auto It = RematInfos.find(VReg);
  return It == RematInfos.end() ? nullptr : &It->second;
}

const RematInfo *ZGPUGlobalRegAlloc::findRematInfo(Register VReg) {
  if (!HasRematInfos)
    rematerializeConstants();
  HasRematInfos = true;
  return lookupRematInfo(VReg);
}

void ZGPUGlobalRegAlloc::recordSlotRematInfo(int FrameIdx, const RematInfo &Info, unsigned RCID) {
  bool IsNew = RematSlotMap[RCID].emplace(FrameIdx, Info).second;
  assert(IsNew && "fi reuse detected");
}

const RematInfo *ZGPUGlobalRegAlloc::getSlotRematInfo(const GRALocation &Slot) const {
  const auto &Map = RematSlotMap[getAllocClassID(Slot.RC)];
  auto It = Map.find(Slot.Number);
  return It == Map.end() ? nullptr : &It->second;
}

MachineInstr *ZGPUGlobalRegAlloc::rematerialize(MachineBasicBlock &MBB, MBBIter Pos, Register Dst,
                                                const RematInfo &Info) {
  assert(Info.isDefined() && "expected a defined rci at this point");
  MachineInstr *First = nullptr;
  if (Info.Source) {
    const RematInfo *SourceInfo = lookupRematInfo(Info.Source);
    assert(SourceInfo && "expected a defined rci at this point");
    First = rematerialize(MBB, Pos, Dst, *SourceInfo);
  }
  MachineInstrBuilder New = BuildMI(MBB, Pos, DebugLoc(), ZII->get(Info.Opcode));
  bool DefSeen = false;
  for (const MachineOperand &MO : Info.Operands) {
    if (!MO.isReg()) {
      New.add(MO);
    } else if (MO.isDef()) {
      assert(!DefSeen && "unexpected multiple defines");
      DefSeen = true;
      New.addDef(Dst);
    } else if (MO.getReg().isPhysical()) {
      New.addUse(MO.getReg());
    } else {
      assert(MO.getReg() == Info.Source && "non-rematerializable reg encountered");
      New.addUse(Dst);
    }
  }
  return First ? First : New.getInstr();
}

/// A spilled uniform value waits in a constant register, one for each slot. Half values lie in its
/// low half.
unsigned ZGPUGlobalRegAlloc::getUGPRSpillConstReg(int FrameIdx) {
  auto [It, IsNew] = UGPRSpillMap.try_emplace(FrameIdx, 0);
  if (IsNew) {
    It->second =
        ZTM->Constants.getConstSlotCursor().allocate(/*Size=*/1, /*EndAlign=*/1, /*StartAlign=*/1);
    ZTM->Constants.recordConstRegUse(ZGPU::toStableReg(ZGPU::constFull(It->second)));
  }
  return ZGPU::constFull(It->second);
}

} // namespace zgpu
