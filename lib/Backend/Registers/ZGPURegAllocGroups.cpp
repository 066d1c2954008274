//===- ZGPURegAllocGroups.cpp - Groups of consecutive registers -----------===//
//
// Many instructions read or write consecutive registers. The values of such an operand
// form a group, which is placed, evicted and spilled as a whole. When a group fits
// nowhere, every instruction that needs it gets a small group of its own:
//
//   %4, %5 = load            %14, %15 = load            (group 14, 15)
//                            %4 = copy %14 ...          (two ordinary values)
//   store %4, %5             %24 = copy %4 ...
//                            store %24, %25             (group 24, 25)
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/GreedyAllocatorOptions.h"
#include "Backend/Registers/RangeEditor.h"
#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Forming groups
//===----------------------------------------------------------------------===//

void ZGPURegAlloc::formGroup(Register Reg) {
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  const Module &M = *MF->getFunction().getParent();
  SmallVector<Register, 8> Members;
  if (ZGPURI::isMustVecHint(Type)) {
    ZGPURI::VecRegHint Place{Word};
    Register First = Reg - Place.VecHeadDistance();
    const unsigned Start = Type == ZGPURI::RegAgg ? 0 : Place.getStartComponent();
    const unsigned Alignment =
        ZGPURI::VecRegHint{ZGPURI::getRegAllocationHint(*MF, First).second}.getAlignment();
    if (Place.getNumRegs() == 1 && !Start && !Alignment) {
      bool KeepsHint = Type == ZGPURI::RegIpMustVec &&
                       (ZTM->getCompileOptions().EnableInitialBary || !isGraphicsModule(&M));
      if (!KeepsHint)
        ZGPURI::setRegAllocationHint(*MF, Reg, ZGPURI::RegNone, 0);
      return;
    }
    for (unsigned I = 0; I < Place.getNumRegs(); ++I)
      Members.push_back(First + I);
    VectorIntvInfo &Group = addGroup(Members, Start, Alignment);
    Group.Type = Type;
    if ((Type == ZGPURI::RegAgg || Type == ZGPURI::RegMustVec) &&
        all_of(Group.Members, [&](Register Member) {
          return !Member || (ZGPUInstrInfo::isFreeOfExtendRegUse(Member, *MF) &&
                             getAliasMembers(Member).empty());
        }))
      Group.State = VectorIntvInfo::Droppable;
    if (Type != ZGPURI::RegAgg)
      return;
    // a0 may still reach an aggregate where nothing names its members.
    for (Register Member : Group.Members)
      if (LiveInterval *LI = Member ? &interval(Member) : nullptr;
          LI && LI->endIndex() < Indexes->getLastIndex())
        LI->addSegment(
            {LI->endIndex().getPrevSlot(), Indexes->getLastIndex(), std::prev(LI->end())->valno});
    return;
  }

  const bool MayJoin = (Type == ZGPURI::RegNone || Type == ZGPURI::RegMayVec) && VectorizeMayVec &&
                       isKernelModule(&M) && ZTM->Facts.isALUDominated();
  if (!MayJoin || !collectCombinePartners(Reg, Members) || !is_contained(Members, Reg))
    return;
  if (Members.size() == 1)
    ZGPURI::setRegAllocationHint(*MF, Reg, ZGPURI::RegNone, 0);
  else
    addGroup(Members, 0, 0).State = VectorIntvInfo::May;
}

/// Finds the values that are combined with Reg, when they come from simple instructions.
bool ZGPURegAlloc::collectCombinePartners(Register Reg, SmallVectorImpl<Register> &Found) {
  auto IsFree = [&](Register Other) {
    unsigned Type = hintType(Other);
    return Type == ZGPURI::RegNone || Type == ZGPURI::RegMayVec;
  };
  auto Collect = [&](const MachineInstr &Combine) {
    if (Combine.getNumExplicitOperands() == 1)
      return true;
    for (unsigned I = 0; I + 1 < Combine.getNumExplicitOperands(); ++I) {
      const MachineOperand &MO = Combine.getOperand(I);
      if (!MO.isReg() || !MO.getReg().isVirtual() || is_contained(Found, MO.getReg()))
        return true;
      if (VRM->hasPhys(MO.getReg()))
        return false;
      Found.push_back(MO.getReg());
      if (!IsFree(MO.getReg()))
        return false;
    }
    return true;
  };
  bool Succeeded = false;
  for (const MachineOperand &Use : MRI->use_nodbg_operands(Reg))
    if (!Use.isUndef() && ZGPUInstrInfo::isCombineInstruction(*Use.getParent()))
      Succeeded = Collect(*Use.getParent());
  if (!Succeeded || Found.size() < 2)
    return false;

  SmallSet<unsigned, 4> Opcodes;
  for (Register Member : Found) {
    const MachineInstr *Def = MRI->getUniqueVRegDef(Member);
    if (!Def || info(Member).VecInfo || !LIS->hasInterval(Member) ||
        MRI->getRegClass(Member) != MRI->getRegClass(Reg) ||
        !(ZGPUInstrInfo::isALU2OrVector(*Def) || ZGPUInstrInfo::isALU3OrVector(*Def) ||
          ZGPUInstrInfo::isMovInstruction(*Def)))
      return false;
    Opcodes.insert(Def->getOpcode());
  }
  auto IsVectorUse = [](const MachineInstr &MI) { return ZGPUInstrInfo::isVectorR(MI); };
  if (Opcodes.size() > 1 && none_of(MRI->use_nodbg_instructions(Reg), IsVectorUse))
    Found.resize(1);
  return true;
}

VectorIntvInfo &ZGPURegAlloc::addGroup(ArrayRef<Register> Members, unsigned StartComponent,
                                       unsigned Alignment) {
  VectorInfos.push_back(std::make_unique<VectorIntvInfo>());
  VectorIntvInfo &Group = *VectorInfos.back();
  Group.StartComponent = StartComponent;
  Group.Alignment = Alignment;
  for (Register Member : Members) {
    bool IsAlive = Member && LIS->hasInterval(Member) && !MRI->reg_nodbg_empty(Member);
    Group.Members.push_back(IsAlive ? Member : Register());
    if (!IsAlive)
      continue;
    assert(!getLiveGroup(Member) && "VectorIntvInfo object is already created?");
    info(Member).VecInfo = &Group;
    interval(Member).setWeight(interval(Member).weight() * Members.size());
  }
  return Group;
}

//===----------------------------------------------------------------------===//
// Placing groups
//===----------------------------------------------------------------------===//

/// Can the registers from Head on belong to the group, whoever has them now?
bool ZGPURegAlloc::canHold(const VectorIntvInfo &Group, const RegClass *RC, MCRegister Head) const {
  if (ZRI->getEncodingValue(Head) % (1u << Group.Alignment))
    return false;
  for (unsigned I = 0; I < Group.Members.size(); ++I) {
    MCRegister PhysReg = Head + I;
    if (!RC->contains(PhysReg))
      return false;
    if (Register Member = Group.Members[I];
        Member && (Reserved.test(PhysReg) || exceedsRegisterBudget(RC, PhysReg) ||
                   checkPhysRegConstraints(PhysReg, Member) != 1))
      return false;
  }
  return true;
}

static Register getFirstMember(const VectorIntvInfo &Group) {
  return *find_if(Group.Members, [](Register Member) { return Member.isValid(); });
}

bool ZGPURegAlloc::tryAssignVector(VectorIntvInfo &Group) {
  Register First = getFirstMember(Group);
  auto IsFree = [&](MCRegister Head) {
    for (unsigned I = 0; I < Group.Members.size(); ++I)
      if (Group.Members[I] && hasInterference(Group.Members[I], Head + I))
        return false;
    return true;
  };
  for (MCPhysReg Head : getOrder(First, Group.StartComponent)) {
    if (!canHold(Group, classOf(First), Head) || !IsFree(Head))
      continue;
    for (unsigned I = 0; I < Group.Members.size(); ++I) {
      Register Member = Group.Members[I];
      if (!Member)
        continue;
      assign(Member, Head + I);
      for (const MachineInstr &MI : MRI->use_nodbg_instructions(Member))
        if (MI.isCopy() && MI.getOperand(0).getReg().isVirtual())
          info(MI.getOperand(0).getReg()).PreferredPhys = Head + I;
    }
    return true;
  }
  return false;
}

bool ZGPURegAlloc::tryEvictVector(VectorIntvInfo &Group, Register Dequeued) {
  RegAllocTimer Timer("evict", "Evict");
  MCRegister Best;
  EvictionCost BestCost = EvictionCost::max();
  for (MCPhysReg Head : getOrder(Dequeued, Group.StartComponent)) {
    if (!canHold(Group, classOf(Dequeued), Head))
      continue;
    EvictionCost Cost;
    bool IsPossible = true;
    for (unsigned I = 0; I < Group.Members.size() && IsPossible; ++I) {
      if (!Group.Members[I])
        continue;
      EvictionCost MemberCost = EvictionCost::max();
      IsPossible = canEvictForTree(Group.Members[I], Head + I, false, MemberCost);
      Cost.BrokenHints += MemberCost.BrokenHints;
      Cost.MaxWeight += MemberCost.MaxWeight;
    }
    if (IsPossible && Cost < BestCost) {
      Best = Head;
      BestCost = Cost;
    }
  }
  if (!Best)
    return false;
  for (unsigned I = 0; I < Group.Members.size(); ++I)
    if (Group.Members[I])
      evictInterference(Group.Members[I], Best + I);
  return true;
}

void ZGPURegAlloc::allocateGroup(Register Dequeued) {
  VectorIntvInfo &Group = *getLiveGroup(Dequeued);
  if (tryAssignVector(Group))
    return;
  switch (Group.State) {
  case VectorIntvInfo::May:
    Group.State = VectorIntvInfo::Dropped;
    for (Register Member : Group.Members)
      if (Member)
        enqueue(Member);
    return;
  case VectorIntvInfo::Droppable:
    return splitGroup(Group, /*Spill=*/false);
  case VectorIntvInfo::Must:
    if (tryEvictVector(Group, Dequeued)) {
      Matrix->invalidateVirtRegs();
      bool IsPlaced = tryAssignVector(Group);
      assert(IsPlaced && "Failed to allocate vector register");
      (void)IsPlaced;
      return;
    }
    if (!isSpillable(Dequeued))
      failOutOfRegisters();
    if (any_of(Group.Members, [this](Register M) { return !getAliasMembers(M).empty(); })) {
      // They would lose the registers that they share.
      for (Register Member : Group.Members)
        if (Member)
          makeTreeUnspillable(Member);
      return enqueue(Dequeued);
    }
    return splitGroup(Group, /*Spill=*/true);
  case VectorIntvInfo::Dropped:
    llvm_unreachable("its members are allocated alone");
  }
}

//===----------------------------------------------------------------------===//
// Splitting groups
//===----------------------------------------------------------------------===//

/// Finds the instructions that need several members side by side, and where they name them.
void ZGPURegAlloc::collectGroupUses(const VectorIntvInfo &Group) {
  GroupUses.clear();
  for (unsigned Place = 0; Place < Group.Members.size(); ++Place)
    if (Register Member = Group.Members[Place])
      for (MachineInstr &MI : MRI->reg_nodbg_instructions(Member)) {
        if (ZGPUInstrInfo::isCombineInstruction(MI) || ZGPUInstrInfo::isExtendRegUseInstruction(MI))
          continue;
        auto &Operands = GroupUses[&MI];
        Operands.resize(Group.Members.size(), -1);
        for (unsigned I = MI.getNumOperands(); I--;)
          if (MI.getOperand(I).isReg() && MI.getOperand(I).getReg() == Member)
            Operands[Place] = I;
      }
  const bool NeedsStart = Group.StartComponent || Group.Alignment;
  GroupUses.remove_if([&](auto &Use) {
    unsigned Count = count_if(Use.second, [](int Operand) { return Operand >= 0; });
    return Count < 2 && !(NeedsStart && !Use.first->isCopy());
  });
}

/// Gives each instruction that needs the group its own copy of Reg, and leaves the rest as one
/// part.
void ZGPURegAlloc::splitAroundGroupUses(Register Reg, SmallVectorImpl<Register> &New) {
  RangeEditor Editor(interval(Reg), New, *MF, *LIS, *VRM, this);
  Register Rest = Editor.open();
  SmallSetVector<MachineInstr *, 16> Instructions;
  for (MachineInstr &MI : MRI->reg_instructions(Reg))
    Instructions.insert(&MI);
  for (MachineInstr *MI : Instructions) {
    Register Part = GroupUses.count(MI) ? Editor.open() : Rest;
    auto [Reads, Writes] = MI->readsWritesVirtualRegister(Reg);
    for (MachineOperand &MO : MI->operands())
      if (MO.isReg() && MO.getReg() == Reg)
        MO.setReg(Part);
    if (Part == Rest)
      continue;
    MachineBasicBlock &MBB = *MI->getParent();
    if (Reads)
      Editor.copy(MBB, MI, Part, Rest);
    if (Writes)
      Editor.copy(MBB, std::next(MI->getIterator()), Rest, Part);
  }
  Editor.finish(*Weights);
}

void ZGPURegAlloc::splitGroup(VectorIntvInfo &Group, bool Spill) {
  collectGroupUses(Group);
  SmallVector<Register, 16> New;
  Group.State = VectorIntvInfo::Dropped;
  for (Register Member : Group.Members) {
    if (!Member || !LIS->hasInterval(Member) || MRI->reg_nodbg_empty(Member))
      continue;
    assert(!VRM->hasPhys(Member) && "Must be the first assignment");
    info(Member).VecInfo = nullptr;
    ZGPURI::setRegAllocationHint(*MF, Member, ZGPURI::RegNone, 0, /*Force=*/true);
    const bool IsVecWrite = VecWriteRegs.count(Member);
    const unsigned First = New.size();
    if (!Spill) {
      splitAroundGroupUses(Member, New);
    } else {
      if (!interval(Member).isSpillable())
        interval(Member).setWeight(1);
      spill(Member, New);
    }
    restoreShrunkMembers();
    if (IsVecWrite)
      VecWriteRegs.insert(New.begin() + First, New.end());
  }

  for (auto &[MI, Operands] : GroupUses) {
    SmallVector<Register, 8> Members;
    for (int Operand : Operands) {
      Register Member = Operand >= 0 ? MI->getOperand(Operand).getReg() : Register();
      Members.push_back(Member.isVirtual() ? Member : Register());
    }
    if (none_of(Members, [](Register Member) { return Member.isValid(); }))
      continue;
    VectorIntvInfo &Small = addGroup(Members, Group.StartComponent, Group.Alignment);
    for (Register Member : Small.Members) {
      if (!Member)
        continue;
      // On its own, so that the spiller doesn't take it for a part of another value.
      VRM->setIsSplitFromReg(Member, Member);
      info(Member).Stage = Spill ? RS_Done : RS_Split2;
      if (Spill)
        interval(Member).markNotSpillable();
    }
  }
  GroupUses.clear();
  Matrix->invalidateVirtRegs();
  for (Register Part : New)
    if (LIS->hasInterval(Part))
      enqueue(Part);
}

void ZGPURegAlloc::LRE_WillEraseInstruction(MachineInstr *MI) { GroupUses.erase(MI); }

} // namespace zgpu
