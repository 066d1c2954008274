//===- ZGPUGlobalRegAllocPHIs.cpp - PHIs whose registers become one -------===//
//
// Intervals that meet at a PHI and don't overlap can share a place, and the PHI needs
// no copy. The registers aren't merged: one interval takes over the ranges of the
// others, and these become its aliases. Only the one is allocated. Afterwards each
// alias gets the place that the other has at that point, through every split.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Larger register arrays make the merged intervals too hard to place.
static constexpr unsigned MaxArrayForCoalescing = 32;
/// Of a PHI, with its result.
static constexpr unsigned MostComparedInputs = 64;

Register ZGPUGlobalRegAlloc::getAliasTarget(Register VReg) const {
  unsigned RepeatCount = 0;
  while (ZGPURI::hasRegAliasHint(*MF, VReg)) {
    assert(++RepeatCount < 10000 && "Inifite loop?");
    VReg = ZGPURI::getRegAliasHint(*MF, VReg);
  }
  return VReg;
}

void ZGPUGlobalRegAlloc::coalescePHIs() {
  if (MF->size() < 2 || LargestRegisterArray > MaxArrayForCoalescing)
    return;
  // A half shares its register with the full one that it was taken from, and both stay by
  // themselves.
  DenseSet<unsigned> HalvesAndTheirRegs;
  for (MachineInstr *MI : HalfExtractions)
    for (unsigned I : {0, 1})
      HalvesAndTheirRegs.insert(MI->getOperand(I).getReg());
  for (MachineBasicBlock *MBB : BlockOrder)
    for (MachineInstr &PHI : MBB->phis())
      if (PHI.getOperand(0).getReg().isVirtual())
        coalescePHI(PHI, HalvesAndTheirRegs);
}

/// Leaves out those that are most in the way, until the rest get along. When the result is no worse
/// than an input it stays: it has a copy on every edge that it doesn't share a register with.
static void leaveOutWorst(MutableArrayRef<GRALiveInterval *> Slots) {
  const unsigned N = Slots.size();
  SmallVector<uint64_t, 8> Interferes(N); // a bit for each other one
  static_assert(MostComparedInputs <= 64);
  for (unsigned A = 0; A < N; ++A)
    for (unsigned B = A + 1; B < N; ++B)
      if (Slots[A] && Slots[B] && Slots[A] != Slots[B] && Slots[A]->overlaps(*Slots[B])) {
        Interferes[A] |= 1ull << B;
        Interferes[B] |= 1ull << A;
      }
  while (true) {
    unsigned Worst = 1;
    for (unsigned A = 2; A < N; ++A)
      if (countPopulation(Interferes[A]) > countPopulation(Interferes[Worst]))
        Worst = A;
    if (countPopulation(Interferes[0]) > countPopulation(Interferes[Worst]))
      Worst = 0;
    if (!Interferes[Worst])
      break;
    Interferes[Worst] = 0;
    for (uint64_t &Row : Interferes)
      Row &= ~(1ull << Worst);
    Slots[Worst] = nullptr;
  }
}

/// The same for the thousands of inputs of a switch, which can't be compared with each other: each
/// one stays that doesn't overlap an earlier one.
static void keepFirstOnes(MutableArrayRef<GRALiveInterval *> Slots, GRAArena &Arena) {
  GRALiveInterval *&Result = Slots.front();
  auto IsInTheWay = [&](const GRALiveInterval *LI) {
    return LI && LI != Result && LI->overlaps(*Result);
  };
  if (Result && count_if(Slots, IsInTheWay) > 1)
    Result = nullptr;
  GRALiveInterval Together{Register()};
  SmallPtrSet<const GRALiveInterval *, 32> Kept;
  for (GRALiveInterval *&LI : Slots) {
    if (!LI || Kept.count(LI))
      continue;
    if (LI->overlaps(Together)) {
      LI = nullptr;
      continue;
    }
    Kept.insert(LI);
    for (GRASegment G : LI->Segments)
      Together.addRange(G.Begin, G.End);
  }
}

void ZGPUGlobalRegAlloc::coalescePHI(MachineInstr &PHI,
                                     const DenseSet<unsigned> &HalvesAndTheirRegs) {
  Register Result = PHI.getOperand(0).getReg();
  const RegClass *RC = MRI->getRegClass(Result);
  if (ZGPURegisterInfo::isUGPRRegisterClass(RC))
    return;

  // Slot 0 is the result's, the others are the inputs'.
  SmallVector<GRALiveInterval *, 8> Slots;
  auto AddSlot = [&](Register Reg) {
    Slots.push_back(nullptr);
    if (!Reg.isVirtual() || MRI->getRegClass(Reg) != RC)
      return;
    Register Target = getAliasTarget(Reg);
    GRALiveInterval *LI_Alias = findLiveInterval(Target, FirstPiece);
    assert(LI_Alias && "Alias target must exist due to program order visiting");
    if (!LI_Alias->NeverSpill && !HalvesAndTheirRegs.count(Target))
      Slots.back() = LI_Alias;
  };
  AddSlot(Result);
  for (unsigned I = 1; I + 1 < PHI.getNumOperands(); I += 2)
    AddSlot(PHI.getOperand(I).isReg() ? PHI.getOperand(I).getReg() : Register());

  GRALiveInterval *LI_Result = Slots.front();

  if (Slots.size() > MostComparedInputs)
    keepFirstOnes(Slots, Arena);
  else
    leaveOutWorst(Slots);

  GRALiveInterval *LI_Earliest = nullptr;
  for (GRALiveInterval *LI : Slots)
    if (LI && !LI->Segments.empty() &&
        (!LI_Earliest || LI->beginSlotIdx() <= LI_Earliest->beginSlotIdx()))
      LI_Earliest = LI;
  // What a loop carries moves to the register that it prefers behind the loop, not in each round.
  auto IsCarried = [&](unsigned Slot) {
    return Slot && PHI.getOperand(2 * Slot).getMBB()->getNumber() >= PHI.getParent()->getNumber();
  };
  for (unsigned Slot = 0; Slot != Slots.size(); ++Slot) {
    GRALiveInterval *LI = Slots[Slot];
    if (!LI || LI == LI_Earliest || ZGPURI::hasRegAliasHint(*MF, LI->Reg))
      continue;
    assert(LI_Earliest && "At least one interval must exist");
    unsigned Type = hintType(LI->Reg);
    if (Type != ZGPURI::RegNone && Type != ZGPURI::RegMayVec &&
        !(Type == ZGPURI::RegPref && IsCarried(Slot)))
      continue;
    ZGPURI::setRegAllocationHint(*MF, LI->Reg, ZGPURI::RegNone, 0, /*Force=*/true);
    ZGPURI::addRegAllocationHint(*MF, LI->Reg, LI_Earliest->Reg);
    for (GRASegment G : LI->Segments)
      LI_Earliest->addRange(G.Begin, G.End);
    LI_Earliest->addUses(*LI, /*Keep=*/GRAUse::Move, GRAUse::Coalesced);
    if (LI == LI_Result)
      LI_Earliest->addUse(getSlot(PHI), GRAUse::Coalesced);
  }
}

/// Values for outputs have their places already and have stayed by themselves. A PHI that gets one
/// goes there, too: a loop would copy the value in each round.
void ZGPUGlobalRegAlloc::placePHIsOfOutputs() {
  for (MachineBasicBlock *MBB : BlockOrder)
    for (MachineInstr &PHI : MBB->phis()) {
      if (!PHI.getOperand(0).getReg().isVirtual())
        continue;
      const Register Reg = getAliasTarget(PHI.getOperand(0).getReg());
      GRALiveInterval *Result = findLiveInterval(Reg, FirstPiece);
      if (!Result || hintType(Reg) != ZGPURI::RegNone)
        continue;
      for (unsigned I = 1; I + 1 < PHI.getNumOperands() && !Result->location(); I += 2) {
        const MachineOperand &MO = PHI.getOperand(I);
        if (!MO.isReg() || !MO.getReg().isVirtual())
          continue;
        const GRALiveInterval *Input = findLiveInterval(MO.getReg(), FirstPiece);
        if (Input && Input->location())
          tryPlaceAt(*Result, *Input);
      }
    }
}

//===----------------------------------------------------------------------===//
// After the allocation
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::resolveAliases() {
  for (GRALiveInterval *Alias : AliasIntervals)
    resolveAlias(*Alias);
}

void ZGPUGlobalRegAlloc::resolveAlias(GRALiveInterval &Alias) {
  if (Alias.Segments.empty())
    return;
  assert(Alias.Child == nullptr && "RegAlias interval must not have any child interval");
  assert(ZGPURI::hasRegAliasHint(*MF, Alias.Reg) && "the interval has no alias");
  Register Target = getAliasTarget(Alias.Reg);
  GRALiveInterval *LI_Representative = findLiveInterval(Target, Alias.beginSlotIdx());
  if (!LI_Representative)
    LI_Representative = findLiveInterval(Target, FirstPiece);
  assert(LI_Representative && "No live interval aliased.");
  takePlaceOf(Alias, *LI_Representative);

  GRALiveInterval *LI_Alias = &Alias;
  for (GRALiveInterval *LI_Rep_Child = LI_Representative->Child;
       LI_Rep_Child && LI_Rep_Child->beginSlotIdx() < LI_Alias->endSlotIdx();
       LI_Rep_Child = LI_Rep_Child->Child) {
    if (!LI_Alias->overlaps(*LI_Rep_Child))
      continue;
    GRALiveInterval *LI_Alias_child = splitAt(*LI_Alias, LI_Rep_Child->beginSlotIdx());
    assert(LI_Alias_child && "LI_Alias_child is Null");
    if (LI_Alias_child == LI_Alias) {
      // The alias begins in this piece.
      LI_Alias->AssignedPhyReg = LI_Alias->AssignedSubReg = 0;
      LI_Alias->StackFrameIdx = InvalidFrameIndex;
    }
    LI_Alias = LI_Alias_child;
    takePlaceOf(*LI_Alias, *LI_Rep_Child);
  }
}

void ZGPUGlobalRegAlloc::takePlaceOf(GRALiveInterval &Alias, const GRALiveInterval &Target) {
  unsigned AssignedPhyReg = Target.location();
  if (!AssignedPhyReg) {
    assert(Target.StackFrameIdx != InvalidFrameIndex && "Invalid frame index");
    assert(Alias.AssignedPhyReg == 0 && "Register is already assigned");
    Alias.StackFrameIdx = Target.StackFrameIdx;
  }
  Alias.AssignedPhyReg = AssignedPhyReg;

  if (HalfExtractions.empty())
    return;
  MachineInstr *Definition = MRI->getUniqueVRegDef(Alias.Reg);
  if (!Definition || Definition->getOpcode() != ZGPU::EXTRACT_HALFREG)
    return;
  assert(AssignedPhyReg != 0 && "Physical Register not assigned, cannot subreg");
  unsigned SubRegIdx = Definition->getOperand(2).getImm();
  for (MCSubRegIterator Sub(AssignedPhyReg, ZRI); Sub.isValid(); ++Sub)
    if (SubRegIdx-- == 0) {
      Alias.AssignedSubReg = *Sub;
      return;
    }
  assert(false && "bad SubRegIdx!");
}

} // namespace zgpu
