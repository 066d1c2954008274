//===- ZGPURegAllocAliases.cpp - Values that share another's register -----===//
//
// A hint can tie a value to another one, whose register it must share. That one may be
// tied as well; the last of such a chain is the root. Only roots look for a register and
// stand in LLVM's books. The others follow them, and are found through the register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/VirtRegMap.h"

using namespace llvm;

namespace zgpu {

Register ZGPURegAlloc::getAliasRoot(Register Reg) const {
  constexpr unsigned MaxDepth = 10000;
  for (unsigned Depth = 0; ZGPURI::hasRegAliasHint(*MF, Reg); ++Depth) {
    assert(Depth < MaxDepth && "possibly loop in alias hint");
    Reg = ZGPURI::getRegAliasHint(*MF, Reg);
    assert(Reg.isVirtual() && "Not a virtual register");
  }
  return Reg;
}

ArrayRef<Register> ZGPURegAlloc::getAliasMembers(Register Root) const {
  auto It = AliasMembers.find(Root);
  return It == AliasMembers.end() ? ArrayRef<Register>() : It->second;
}

void ZGPURegAlloc::buildAliasTrees() {
  for (unsigned I = 0, N = MRI->getNumVirtRegs(); I < N; ++I) {
    Register Reg = Register::index2VirtReg(I);
    if (!LIS->hasInterval(Reg) || MRI->reg_nodbg_empty(Reg) || !ZGPURI::hasRegAliasHint(*MF, Reg))
      continue;
    Register Root = getAliasRoot(Reg);
    AliasMembers[Root].push_back(Reg);
    if (LIS->hasInterval(Root) && !interval(Root).isSpillable())
      interval(Reg).markNotSpillable();
  }
}

void ZGPURegAlloc::makeTreeUnspillable(Register Reg) {
  Register Root = getAliasRoot(Reg);
  interval(Root).markNotSpillable();
  for (Register Member : getAliasMembers(Root))
    interval(Member).markNotSpillable();
}

/// What hints ask for before anything is placed.
void ZGPURegAlloc::resolveHints(Register Reg) {
  if (any_of(MRI->def_instructions(Reg), [](const MachineInstr &Def) {
        return ZGPUInstrInfo::isInitialInstruction(Def.getOpcode());
      }))
    makeTreeUnspillable(Reg);

  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  if (Type == ZGPURI::RegConst) {
    assert(!Register(Word).isVirtual() &&
           "TargetRegisterInfo::isPhysicalRegister(HintPair.second)");
    // Others may use the register before and after a symbol that the shader starts with.
    unsigned Fixed = ZGPU::fromStableReg(Word);
    if (Fixed < ZRI->getNumRegs() && !ZGPURegisterInfo::isVRegDefinedBySymbolMove(Reg, *MRI, *ZTM))
      reserve(Fixed);
    return;
  }

  if (Type != ZGPURI::RegPref || !Register(Word).isVirtual() ||
      hintType(Word) != ZGPURI::RegOpMustVec || !LIS->hasInterval(Word))
    return;
  // A value that becomes an output is computed in the output's register.
  Register Output = Word;
  LiveInterval &Own = interval(Reg), &Out = interval(Output);
  if (Own.empty() || Out.empty() || Out.beginIndex() < Own.beginIndex()) {
    ZGPURI::setRegAllocationHint(*MF, Reg, ZGPURI::RegNone, 0, /*Force=*/true);
    return;
  }
  if (Own.beginIndex() < Out.beginIndex())
    Out.addSegment({Own.beginIndex(), Out.beginIndex(), Out.begin()->valno});
  if (Own.endIndex() > Out.endIndex())
    Out.addSegment({Out.endIndex(), Own.endIndex(), std::prev(Out.end())->valno});
  Own.markNotSpillable();
  Out.markNotSpillable();
  ZGPURI::addRegAllocationHint(*MF, Reg, Output);
  AliasMembers[getAliasRoot(Output)].push_back(Reg);
}

/// A group member that shares the register of a member of another group follows it, and needs no
/// group of its own.
void ZGPURegAlloc::normalizeDualHint(Register Reg) {
  if (!ZGPURI::hasRegAliasHint(*MF, Reg))
    return;
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  if (Type == ZGPURI::RegNone || Type == ZGPURI::RegPref)
    return;
  assert(ZGPURI::isMustVecHint(Type) && "DualHint only support `MustVec + Alias`");
  Register Root = getAliasRoot(Reg);
  auto [RootType, RootWord] = ZGPURI::getRegAllocationHint(*MF, Root);
  ZGPURI::VecRegHint Place{Word}, RootPlace{RootWord};
  assert((ZGPURI::isMustVecHint(RootType) || Place.getNumRegs() == 1) && "Root must be MustVec");
  assert((!ZGPURI::isMustVecHint(RootType) ||
          (RootPlace.VecHeadDistance() == Place.VecHeadDistance() &&
           RootPlace.VecTailDistance() == Place.VecTailDistance())) &&
         "The two vector element must have the same relative index");
  ZGPURI::setRegAllocationHint(*MF, Reg, ZGPURI::RegNone, 0, /*Force=*/true);
  ZGPURI::addRegAllocationHint(*MF, Reg, Root);
}

void ZGPURegAlloc::assignAliased(Register Reg, MCRegister PhysReg) {
  if (VRM->hasPhys(Reg)) {
    assert(VRM->getPhys(Reg) == PhysReg &&
           "Inconsistent double assignment to already assigned aliased LI");
    return;
  }
  assert(getAliasMembers(Reg).empty() && "LI is not expected to be RegAlias root");
  VRM->assignVirt2Phys(Reg, PhysReg);
  AliasedPhysMembers[PhysReg].insert(Reg);
}

void ZGPURegAlloc::releaseAliased(Register Root) {
  for (Register Member : getAliasMembers(Root)) {
    auto It = AliasedPhysMembers.find(VRM->getPhys(Member));
    It->second.remove(Member);
    if (It->second.empty())
      AliasedPhysMembers.erase(It);
    VRM->clearVirt(Member);
  }
}

} // namespace zgpu
