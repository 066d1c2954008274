//===- ZGPURegAllocAssign.cpp - Free registers, eviction, spilling --------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/GreedyAllocatorOptions.h"
#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/VirtRegMap.h"

#define DEBUG_TYPE "zgpu-regalloc"

using namespace llvm;

STATISTIC(NumEvicted, "Number of interferences evicted");

namespace zgpu {

//===----------------------------------------------------------------------===//
// Which registers, in which order
//===----------------------------------------------------------------------===//

MCRegister ZGPURegAlloc::getHint(Register Reg) const {
  auto IsUsable = [&](MCRegister PhysReg) {
    return PhysReg && classOf(Reg)->contains(PhysReg) && !Reserved.test(PhysReg);
  };
  auto Resolve = [&](Register Hint) {
    MCRegister PhysReg = Hint.isVirtual() ? VRM->getPhys(Hint) : MCRegister(Hint);
    return IsUsable(PhysReg) ? PhysReg : MCRegister();
  };
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  MCRegister Preferred = Infos[Reg].PreferredPhys;
  if (Type != ZGPURI::RegPref && IsUsable(Preferred))
    return Preferred;
  if (Type != ZGPURI::RegNone && Type != ZGPURI::RegPref)
    return MCRegister();
  if (Word)
    if (MCRegister PhysReg = Resolve(ZGPU::fromStableReg(Word)))
      return PhysReg;
  for (Register Hint : MRI->getRegAllocationHints(Reg).second) // the other ends of copies
    if (MCRegister PhysReg = Hint ? Resolve(Hint) : MCRegister())
      return PhysReg;
  return MCRegister();
}

SmallVector<MCPhysReg, 64> ZGPURegAlloc::getOrder(Register Reg, unsigned Start) const {
  SmallVector<MCPhysReg, 64> Order;
  MCRegister Hint = getHint(Reg);
  if (Hint)
    Order.push_back(Hint);
  ArrayRef<MCPhysReg> Registers = ClassInfo.getOrder(classOf(Reg));
  for (MCPhysReg PhysReg : Registers.drop_front(std::min<size_t>(Start, Registers.size())))
    if (PhysReg != Hint)
      Order.push_back(PhysReg);
  return Order;
}

/// Does inline assembly name a part of the value, as in $0.lo?
bool ZGPURegAlloc::hasPartInAsm(Register Reg) const {
  const auto &AsmOperands = MF->getInfo<ZGPUMachineFunctionInfo>()->InlineAsmOperands;
  if (AsmOperands.empty())
    return false;
  return any_of(MRI->reg_nodbg_operands(Reg), [&](const MachineOperand &MO) {
    auto Asm = AsmOperands.find(MO.getParent());
    return Asm != AsmOperands.end() && any_of(Asm->second, [&](auto &Entry) {
             const InlineAsmOperandInfo &Info = Entry.second;
             return Info.PartSelect &&
                    MO.getParent()->getOperandNo(&MO) - Info.FirstOperand < Info.NumOperands;
           });
  });
}

int ZGPURegAlloc::checkPhysRegConstraints(MCRegister PhysReg, Register Reg) const {
  // a0 reaches no further.
  constexpr unsigned FirstOutOfReach = 128;
  if (VecWriteRegs.count(Reg) && !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING) &&
      ZGPURegisterInfo::isGeneralPurposeRegisterClass(classOf(Reg)) &&
      ZRI->getEncodingValue(PhysReg) >= FirstOutOfReach)
    return -1;
  // Nor do the instructions that run before the shader.
  constexpr unsigned FirstOutOfInitialReach = 64;
  auto StartsEarly = [&](Register Value) {
    return any_of(MRI->def_instructions(Value), [](const MachineInstr &Def) {
      return ZGPUInstrInfo::isInitialInstruction(Def.getOpcode());
    });
  };
  if (ZRI->getEncodingValue(PhysReg) >= FirstOutOfInitialReach &&
      (StartsEarly(Reg) || any_of(getAliasMembers(Reg), StartsEarly)))
    return 0;
  // Without a common pool no register has parts: any will do, and the encoder refuses the text.
  if (!MergedRegFile || !hasPartInAsm(Reg))
    return 1;
  // A half has a full register when it lies at its start, and then its group does.
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  const unsigned Place =
      ZGPURI::isMustVecHint(Type) ? ZGPURI::VecRegHint{Word}.VecHeadDistance() : 0;
  if (ZGPURegisterInfo::isHalfPrecisionRegisterClass(classOf(Reg)) &&
      (ZRI->getEncodingValue(PhysReg) - Place) % 2)
    return 0;
  return MCRegAliasIterator(PhysReg, ZRI, /*IncludeSelf=*/false).isValid() ? 1 : -1;
}

//===----------------------------------------------------------------------===//
// Interference
//===----------------------------------------------------------------------===//

/// Is PhysReg taken where Reg, or a value that shares its register, is alive?
bool ZGPURegAlloc::hasInterference(Register Reg, MCRegister PhysReg) {
  // Values come in the order of the code, so the latest one in a register is most often in the way.
  const LiveInterval &Own = interval(Reg);
  if (Register Latest = LatestPlaced.lookup(PhysReg);
      Latest && Latest != Reg && !Own.empty() && LIS->hasInterval(Latest) &&
      VRM->getPhys(Latest) == PhysReg && interval(Latest).liveAt(Own.beginIndex()))
    return true;
  auto IsTaken = [&](Register Member) {
    const LiveInterval &LI = interval(Member);
    if (Matrix->checkInterference(const_cast<LiveInterval &>(LI), PhysReg) !=
        LiveRegMatrix::IK_Free)
      return true;
    if (AliasedPhysMembers.empty())
      return false;
    for (MCRegAliasIterator Alias(PhysReg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
      if (auto It = AliasedPhysMembers.find(*Alias); It != AliasedPhysMembers.end())
        if (any_of(It->second, [&](Register Other) { return interval(Other).overlaps(LI); }))
          return true;
    return false;
  };
  return IsTaken(Reg) || any_of(getAliasMembers(Reg), IsTaken);
}

/// Finds the values that must leave PhysReg before Reg can have it. Returns false when there are
/// Limit or more.
bool ZGPURegAlloc::collectInterferingVRegs(Register Reg, MCRegister PhysReg, unsigned Limit,
                                           SmallSetVector<Register, 8> &Found) {
  LiveInterval &LI = interval(Reg);
  for (MCRegUnitIterator Unit(PhysReg, ZRI); Unit.isValid(); ++Unit)
    for (LiveInterval *Other : Matrix->query(LI, *Unit).interferingVRegs(Limit)) {
      Found.insert(Other->reg());
      if (Found.size() >= Limit)
        return false;
    }
  if (AliasedPhysMembers.empty())
    return true;
  for (MCRegAliasIterator Alias(PhysReg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
    if (auto It = AliasedPhysMembers.find(*Alias); It != AliasedPhysMembers.end())
      for (Register Other : It->second)
        if (interval(Other).overlaps(LI))
          Found.insert(getAliasRoot(Other));
  return Found.size() < Limit;
}

//===----------------------------------------------------------------------===//
// Eviction
//===----------------------------------------------------------------------===//

/// A group can go to the stack when one of its members can. Those that nobody reads never can.
bool ZGPURegAlloc::isSpillable(Register Reg) {
  if (VectorIntvInfo *Group = getLiveGroup(Reg))
    return any_of(Group->Members, [this](Register M) { return M && interval(M).isSpillable(); });
  return interval(Reg).isSpillable();
}

/// In a chain of copies, each value wants the register of its neighbour: who gets it sends the
/// neighbour away, which sends the next one away, and so on to the end of the chain. A value that
/// has been moved so often stays where it is, for all that a copy costs.
static constexpr unsigned MaxEvictionsForHints = 8;

/// Values that are there from the start and fixed ones stay where they are.
bool ZGPURegAlloc::mayEvict(Register Intf) const {
  if (hintType(Intf) == ZGPURI::RegConst)
    return false;
  return none_of(MRI->def_instructions(Intf), [&](const MachineInstr &Def) {
    return ZGPUInstrInfo::isInitialInstruction(Def.getOpcode()) ||
           (Def.isInlineAsm() && !ZGPURI::hasRegAliasHint(*MF, Intf));
  });
}

bool ZGPURegAlloc::canEvictInterference(Register Reg, MCRegister PhysReg, bool IsHint,
                                        EvictionCost &Limit) {
  constexpr unsigned MaxInterferences = 10;
  constexpr unsigned UrgentPenalty = 10, LastResortPenalty = 1000;
  LiveInterval &LI = interval(Reg);
  if (Matrix->checkInterference(LI, PhysReg) > LiveRegMatrix::IK_VirtReg)
    return false;
  SmallSetVector<Register, 8> Found;
  if (!collectInterferingVRegs(Reg, PhysReg, MaxInterferences, Found))
    return false;

  const bool IsUrgent = !isSpillable(Reg);
  const unsigned Cascade = info(Reg).Cascade ? info(Reg).Cascade : NextCascade;
  EvictionCost Cost;
  for (Register Intf : Found) {
    if (!mayEvict(Intf) || (IsHint && info(Intf).NumEvictions >= MaxEvictionsForHints))
      return false;
    // What must be in a register, too, can at most go to another one.
    if (!isSpillable(Intf) || info(Intf).Stage == RS_Done) {
      if (!IsUrgent || Cascade <= info(Intf).Cascade)
        return false;
      Cost.BrokenHints += LastResortPenalty;
    }
    const LiveInterval &IntfLI = interval(Intf);
    VectorIntvInfo *Group = info(Intf).VecInfo;
    if (Group && any_of(Group->Members, [&](Register M) { return M && !mayEvict(M); }))
      return false; // the whole group would have to go
    bool IsBlocked =
        Cascade <= info(Intf).Cascade ||
        (Group && Group->State == VectorIntvInfo::May && NextCascade >= DropVectorUntilCascade);
    if (IsBlocked && !IsUrgent)
      return false;
    if (IsBlocked)
      Cost.BrokenHints += UrgentPenalty;
    bool BreaksHint = !Group && VRM->getPhys(Intf) == getHint(Intf);
    Cost.BrokenHints += Group ? Group->Members.size() : BreaksHint;
    Cost.MaxWeight = std::max(Cost.MaxWeight, IntfLI.weight());
    if (!(Cost < Limit))
      return false;
    bool MayFollowHint = IsHint && info(Intf).Stage <= RS_Split2 && !BreaksHint;
    if (!Group && !IsUrgent && !MayFollowHint && LI.weight() <= IntfLI.weight())
      return false;
  }
  Limit = Cost;
  return true;
}

bool ZGPURegAlloc::canEvictForTree(Register Reg, MCRegister PhysReg, bool IsHint,
                                   EvictionCost &Limit) {
  for (Register Member : getAliasMembers(Reg)) {
    EvictionCost MemberLimit = EvictionCost::max();
    if (!canEvictInterference(Member, PhysReg, IsHint, MemberLimit))
      return false;
  }
  return canEvictInterference(Reg, PhysReg, IsHint, Limit);
}

void ZGPURegAlloc::evictInterference(Register Reg, MCRegister PhysReg) {
  unsigned Cascade = info(Reg).Cascade ? info(Reg).Cascade : NextCascade++;
  auto SetCascade = [&](Register Of) {
    info(Of).Cascade = Cascade;
    // One number for a group, or two groups would evict each other for ever.
    if (VectorIntvInfo *Group = getLiveGroup(Of))
      for (Register Member : Group->Members)
        if (Member)
          info(Member).Cascade = Cascade;
  };
  SetCascade(Reg);
  SmallSetVector<Register, 8> Found;
  collectInterferingVRegs(Reg, PhysReg, ~0u, Found);
  for (Register Member : getAliasMembers(Reg))
    collectInterferingVRegs(Member, PhysReg, ~0u, Found);
  for (Register Intf : Found) {
    if (!VRM->hasPhys(Intf))
      continue; // has left with its group
    assert((info(Intf).Cascade < Cascade || isSpillable(Reg) < isSpillable(Intf)) &&
           "Cannot decrease cascade number, illegal eviction");
    unassign(Intf);
    ++info(Intf).NumEvictions;
    ++NumEvicted;
    SetCascade(Intf);
    enqueue(Intf);
  }
}

//===----------------------------------------------------------------------===//
// One value
//===----------------------------------------------------------------------===//

MCRegister ZGPURegAlloc::selectOrSplit(Register Reg, SmallVectorImpl<Register> &New) {
  const bool IsFixed = hintType(Reg) == ZGPURI::RegConst;
  SmallVector<MCPhysReg, 64> Order = getOrder(Reg);
  if (MCRegister PhysReg = tryAssign(Reg, Order))
    return PhysReg;
  if (!IsFixed && info(Reg).Stage != RS_Split)
    if (MCRegister PhysReg = tryEvict(Reg, Order))
      return PhysReg;
  if (info(Reg).Stage <= RS_Assign) { // others may leave a gap
    info(Reg).Stage = RS_Split;
    New.push_back(Reg);
    return MCRegister();
  }
  if (info(Reg).Stage == RS_Done || !interval(Reg).isSpillable())
    failOutOfRegisters();
  if (!getAliasMembers(Reg).empty()) { // they would lose the register that they share
    makeTreeUnspillable(Reg);
    info(Reg).Stage = RS_Split2;
    New.push_back(Reg);
    return MCRegister();
  }
  if (IsFixed || !trySplit(Reg, Order, New))
    spill(Reg, New);
  return MCRegister();
}

MCRegister ZGPURegAlloc::tryAssign(Register Reg, ArrayRef<MCPhysReg> Order) {
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  if (Type == ZGPURI::RegConst) {
    MCRegister Fixed = ZGPU::fromStableReg(Word);
    return hasInterference(Reg, Fixed) ? MCRegister() : Fixed;
  }

  const MCRegister Hint = getHint(Reg);
  MCRegister Found, Fallback;
  unsigned FewestHazards = ~0u;
  const unsigned HighestInUse = isHalfClass(classOf(Reg)) ? MaxHalfReg : MaxFullReg;
  for (MCPhysReg PhysReg : Order) {
    if (PhysReg > HighestInUse && exceedsRegisterBudget(classOf(Reg), PhysReg)) {
      if (PhysReg == Hint) // it stands in front of lower registers
        continue;
      return MCRegister();
    }
    int Fits = checkPhysRegConstraints(PhysReg, Reg);
    if (Fits < 0)
      return MCRegister();
    if (!Fits || Reserved.test(PhysReg) || hasInterference(Reg, PhysReg))
      continue;
    unsigned Hazards = AvoidsShortSyncs ? countHazards(PhysReg, interval(Reg).beginIndex()) : 0;
    if (!Hazards) {
      Found = PhysReg;
      break;
    }
    if (Hazards < FewestHazards) {
      Fallback = PhysReg;
      FewestHazards = Hazards;
    }
  }
  // A short wait costs less than one more register.
  if (Fallback && (!Found || !isInsideFootprint(classOf(Reg), Found))) {
    AcceptedHazards.insert(interval(Reg).beginIndex());
    Found = Fallback;
  }
  if (!Found || Found == Hint)
    return Found;

  if (Hint && Type == ZGPURI::RegNone) {
    EvictionCost OneHint{1, 0};
    if (!exceedsRegisterBudget(classOf(Reg), Hint) && checkPhysRegConstraints(Hint, Reg) == 1 &&
        canEvictForTree(Reg, Hint, true, OneHint)) {
      evictInterference(Reg, Hint);
      return Hint;
    }
  }
  return Found;
}

MCRegister ZGPURegAlloc::tryEvict(Register Reg, ArrayRef<MCPhysReg> Order) {
  RegAllocTimer Timer("evict", "Evict");
  MCRegister Best, Hint = getHint(Reg);
  EvictionCost BestCost = EvictionCost::max();
  for (MCPhysReg PhysReg : Order) {
    if (exceedsRegisterBudget(classOf(Reg), PhysReg) || Reserved.test(PhysReg) ||
        checkPhysRegConstraints(PhysReg, Reg) != 1 ||
        !canEvictForTree(Reg, PhysReg, false, BestCost))
      continue;
    Best = PhysReg;
    if (PhysReg == Hint)
      break;
  }
  if (Best)
    evictInterference(Reg, Best);
  return Best;
}

/// Ends the compile. The code generator reports the status word as running out of registers.
void ZGPURegAlloc::failOutOfRegisters() {
  ZTM->setCompileFailureKind(OutOfRegisters);
  jumpToRecoveryPoint(("ran out of registers during register allocation: the shader '" +
                       MF->getName() + "' may use " + Twine(RegisterBudget / 4) +
                       " registers of four components")
                          .str()
                          .c_str());
}

/// The spiller stores each value right behind the instruction that writes it, and loads it right
/// before the one that reads it. Between inputs and between outputs nobody may use a register
/// again.
void ZGPURegAlloc::moveOutOfInterface(ArrayRef<Register> Parts) {
  int Slot;
  for (Register Part : Parts)
    for (MachineInstr &MI : make_early_inc_range(MRI->reg_instructions(Part))) {
      MachineBasicBlock &MBB = *MI.getParent();
      MachineBasicBlock::iterator Place = std::next(MI.getIterator());
      if (MI.definesRegister(Part))
        Place = getPlaceBeforeOutputs(MBB, MI);
      else if (ZII->isStoreToStackSlot(MI, Slot))
        Place = getPlaceBehindInputs(MBB, Place);
      if (Place == MI || Place == std::next(MI.getIterator()))
        continue;
      MBB.splice(Place, &MBB, MI);
      LIS->handleMove(MI);
    }
}

void ZGPURegAlloc::spill(Register Reg, SmallVectorImpl<Register> &New) {
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  const bool IsVecWrite = VecWriteRegs.count(Reg);
  const unsigned First = New.size();
  {
    RegAllocTimer Timer("spill", "Spiller");
    LiveRangeEdit Edit(&interval(Reg), New, *MF, *LIS, VRM, this, &DeadRemats);
    TheSpiller->spill(Edit);
  }
  moveOutOfInterface(makeArrayRef(New).drop_front(First));
  restoreShrunkMembers();
  verify("After spilling");
  for (Register Part : makeArrayRef(New).drop_front(First)) {
    if (info(Part).Stage == RS_New)
      info(Part).Stage = RS_Done;
    if (Type == ZGPURI::RegConst)
      ZGPURI::setRegAllocationHint(*MF, Part, Type, Word);
    if (IsVecWrite)
      VecWriteRegs.insert(Part);
  }
}

} // namespace zgpu
