//===- ZGPUGlobalRegAllocSpill.cpp - Making room for an interval ----------===//
//
// When no register is free, each possible one has a price: how soon the values in it
// are needed again. The cheapest is taken, and its values are cut into three pieces:
//
//   [ keeps the register )[ on the stack )[ waits for a register again ...
//                         ^ here the new    ^ before the next use
//                           interval begins
//
// Cuts lie between two instructions. A cut in front of a block's first one lies at
// the start of the block, and the value changes place on the edges that lead there.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Registers/ZGPULMSpiller.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/Debug.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned NotSpillable = ~0u;
/// More than any distance between two uses.
static constexpr unsigned LastResort = 2 * GRAUse::MaxSlot;

//===----------------------------------------------------------------------===//
// Questions
//===----------------------------------------------------------------------===//

bool ZGPUGlobalRegAlloc::isPHIAt(GRASlot Slot) const {
  if (isSplitSlot(Slot) || Slot >= FunctionEndSlot)
    return false;
  const MachineInstr *MI = getInstr(Slot);
  return MI && MI->isPHI();
}

/// Where an interval has to be cut so that its later piece is there for the instruction at Slot, or
/// for the one behind the split slot.
GRASlot ZGPUGlobalRegAlloc::getSplitSlotBefore(GRASlot Slot) const {
  GRASlot InstSlot = advanceToInstSlot(Slot);
  return isPHIAt(InstSlot) ? InstSlot : InstSlot - 1;
}

/// PHIs read and write the stack as well as registers. Only an urgent interval counts on that: the
/// copies are dear.
const GRAUse *ZGPUGlobalRegAlloc::findNextUse(const GRALiveInterval &LI, GRASlot From,
                                              bool IsUrgent) const {
  const GRAUse *U = LI.firstUseFrom(From);
  while (IsUrgent && U && isPHIAt(U->slot()))
    U = LI.firstUseFrom(U->slot() + 1);
  return U;
}

bool ZGPUGlobalRegAlloc::isSpillable(GRALiveInterval &LI) const {
  if (LI.NeverSpill || SpillInputsAndOutputs)
    return !LI.NeverSpill;
  if (LI.IsSpillableKnown)
    return LI.IsSpillable;
  unsigned Hint = hintType(LI.Reg);
  const GRAUse *First = LI.root()->firstUse();
  // What was cut together with its group moves anyway.
  LI.IsSpillable = LI.isChild() || LI.Child ||
                   (Hint != ZGPURI::RegOpMustVec && Hint != ZGPURI::RegIpMustVec &&
                    !(First && First->has(GRAUse::Input | GRAUse::Output)));
  LI.IsSpillableKnown = true;
  return LI.IsSpillable;
}

/// Instructions that write relative to a0, and those that run before the shader, reach only the
/// lower registers; a register with a half of its own must have halves.
bool ZGPUGlobalRegAlloc::isRegOutOfRange(unsigned PhysReg, const RegClass *RC,
                                         const GRALiveInterval &LI) const {
  if (!LI.IsDstRelAddr && !LI.IsHalfRegAlias && !LI.IsLowRange)
    return false;
  unsigned Encoding = ZRI->getEncodingValue(PhysReg);
  if (LI.IsDstRelAddr && Encoding > 127 && ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC) &&
      !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING))
    return true;
  if (LI.IsHalfRegAlias &&
      ((RC == FullGPRC && Encoding > 95) || (RC == HalfGPRC && Encoding > 187) ||
       (RC == &ZGPU::UGPRCRegClass && Encoding > 15)))
    return true;
  return LI.IsLowRange && Encoding > 63;
}

//===----------------------------------------------------------------------===//
// Prices
//===----------------------------------------------------------------------===//

/// Can V give its register to E? Not when it is needed where E begins. The driver fills all inputs
/// before the function starts, so none can leave before the last one is there.
bool ZGPUGlobalRegAlloc::canSpillFor(const GRALiveInterval &V, const GRALiveInterval &E,
                                     GRASlot CurBegin) const {
  if (V.beginSlotIdx() <= LastInputSlot && CurBegin <= LastInputSlot)
    return false;
  bool IsUrgent = E.IsUrgent;
  GRASlot CurSlot = advanceToInstSlot(CurBegin);
  GRASlot VSlot = advanceToInstSlot(V.beginSlotIdx()), ESlot = advanceToInstSlot(E.beginSlotIdx());
  bool CanBeginOnStack = IsUrgent && isPHIAt(V.beginSlotIdx());
  if (!CanBeginOnStack && VSlot == CurSlot)
    return false;
  if (const GRAUse *Next = findNextUse(V, CurBegin, IsUrgent); Next && Next->slot() == CurSlot)
    return false;
  if (VSlot >= ESlot)
    return VSlot > ESlot || CanBeginOnStack;

  const GRAUse *Next = findNextUse(V, ESlot, IsUrgent);
  GRASlot ReloadAt = Next ? getSplitSlotBefore(Next->slot()) : V.endSlotIdx();
  return VSlot < getSplitSlotBefore(E.beginSlotIdx()) && ESlot < ReloadAt;
}

/// A group needs its registers in a row. Another operand of the same instruction may lie in the
/// middle of the only row that is long enough, though any register will do for it.
bool ZGPUGlobalRegAlloc::canMoveAside(const GRALiveInterval &V, const GRALiveInterval &E,
                                      GRASlot CurBegin) const {
  const GRASlot Slot = advanceToInstSlot(CurBegin);
  if (!E.IsUrgent || isPHIAt(Slot))
    return false;
  const GRAUse *OfGroup = E.firstUseFrom(Slot), *Other = V.firstUseFrom(Slot);
  return OfGroup && OfGroup->slot() == Slot && OfGroup->has(GRAUse::Vector) && Other &&
         Other->slot() == Slot && !Other->has(GRAUse::Vector);
}

unsigned ZGPUGlobalRegAlloc::getSpillWeight(const GRALiveInterval &V, const GRALiveInterval &E,
                                            GRASlot CurBegin) const {
  const GRAUse *Next = nullptr;
  for (const GRALiveInterval *P = &V; P && !Next; P = P->Child)
    Next = P->firstUseFrom(CurBegin);
  if (Next && Next->slot() == advanceToInstSlot(CurBegin) && !(E.IsUrgent && isPHIAt(Next->slot())))
    return NotSpillable;

  const RegClass *RC = MRI->getRegClass(V.Reg);
  if (RematConstants &&
      (RC == &ZGPU::UGPRCRegClass || ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC)))
    if (const RematInfo *Info = const_cast<ZGPUGlobalRegAlloc *>(this)->findRematInfo(V.Reg)) {
      if (RC != &ZGPU::UGPRCRegClass)
        return 1;
      // A uniform value that isn't computed again takes a constant register, and there are few.
      constexpr unsigned FewSlots = 9;
      if (Info->Depth < 2 || SpillSlotCount - RematSlotMap[UGPRCID].size() >= FewSlots)
        return Info->Depth;
    }

  // A full register that half values could use goes first, as long as the file has room for both.
  constexpr unsigned RoomyBudget = 97, SparedRegs = 8;
  if (Mode2Output && MRI->getRegClass(E.Reg) == HalfGPRC && !V.IsDstRelAddr && !V.IsHalfRegAlias &&
      FullGPRC->contains(V.location()) && MCSubRegIterator(V.location(), ZRI).isValid() &&
      RegisterBudget >= RoomyBudget &&
      UsedRegCount[getAllocClassID(FullGPRC)] < RegisterBudget - SparedRegs)
    return 1;
  return std::max(1u, FunctionEndSlot - (Next ? Next->slot() : V.endSlotIdx()));
}

/// What it costs to empty PhysReg for E. Who wouldn't pay Limit gets any price from there on.
unsigned ZGPUGlobalRegAlloc::getElementSpillWeight(unsigned PhysReg, const GRALiveInterval &E,
                                                   GRASlot CurBegin, unsigned Limit) const {
  GRAPhysReg R = Unions->decompose(PhysReg);
  if (Unions->isInterfering(nullptr, R))
    return NotSpillable;
  uint64_t Sum = 0;
  bool IsPossible = true;
  Unions->visitInterferences(E, R, [&](GRALiveInterval &V) {
    unsigned Weight = NotSpillable;
    if (isSpillable(V) && canSpillFor(V, E, CurBegin))
      Weight = getSpillWeight(V, E, CurBegin);
    else if (isSpillable(V) && canMoveAside(V, E, CurBegin))
      Weight = LastResort;
    IsPossible = Weight != NotSpillable;
    Sum += Weight;
    return IsPossible && Sum < Limit;
  });
  return IsPossible ? std::min<uint64_t>(Sum, NotSpillable - 1) : NotSpillable;
}

/// A price just above that of a register which is cheap to empty. Long intervals have thousands of
/// others in their way, and with a bound most registers are refused by the first of them.
unsigned ZGPUGlobalRegAlloc::findSpillBound(ArrayRef<MCPhysReg> Regs,
                                            const GRALiveInterval &Cur) const {
  const RegClass *RC = MRI->getRegClass(Cur.Reg);
  unsigned Cheapest = 0, LeastWeight = NotSpillable;
  for (unsigned Reg : Regs) {
    if (isRegOutOfRange(Reg, RC, Cur))
      break;
    const unsigned OfFirst = getElementSpillWeight(Reg, Cur, Cur.beginSlotIdx(), /*Limit=*/1);
    if (OfFirst < LeastWeight) {
      LeastWeight = OfFirst;
      Cheapest = Reg;
    }
  }
  if (!Cheapest)
    return NotSpillable;
  const unsigned Weight =
      getElementSpillWeight(Cheapest, Cur, Cur.beginSlotIdx(), /*Limit=*/NotSpillable);
  return Weight == NotSpillable ? Weight : Weight + 1;
}

/// Finds the registers for Cur and its group that are cheapest to empty. SpillRegs gets those of
/// them that aren't free.
unsigned ZGPUGlobalRegAlloc::chooseSpillStart(SmallVectorImpl<unsigned> &SpillRegs,
                                              const PerAllocCtx &Ctx, const GRALiveInterval &Cur) {
  const RegClass *RC = MRI->getRegClass(Cur.Reg);
  ArrayRef<MCPhysReg> Order = getAllocationOrder(RC);
  unsigned First = Ctx.firstElement(), N = Ctx.numElements();
  unsigned AlignMask = (1u << vectorHint(Cur.Reg).getAlignment()) - 1;
  // The top registers are kept for temporary values.
  unsigned End = Order.size();
  if (RC == FullGPRC)
    End -= 2;
  else if (RC == HalfGPRC && !options().DisableReserveHalfRegister)
    End -= 1;

  const unsigned Begin = std::max<unsigned>(Ctx.OrderOffset + First, Cur.MinOrderPos);
  if (Ctx.RegLimit)
    End = std::min(End, Ctx.RegLimit + 1 - Order[0]);

  unsigned Best = 0, BestWeight = NotSpillable;
  if (N == 1 && Begin < End)
    BestWeight = findSpillBound(Order.slice(Begin, End - Begin), Cur);
  std::vector<unsigned> &Weights = SpillWeights[getAllocClassID(RC)];
  std::fill(Weights.begin(), Weights.end(), 0);
  // None is free, so none is cheaper than 1.
  for (unsigned Index = Begin; Index + N <= End && BestWeight > 1; ++Index) {
    if (Index & AlignMask)
      continue;
    uint64_t Total = 0;
    SmallVector<unsigned, 4> Elements;
    for (unsigned I = 0; I < N && Total < BestWeight; ++I) {
      const GRALiveInterval &E = *Ctx.LIs[First + I];
      if (isRegOutOfRange(Order[Index + I], RC, E))
        return Best;
      unsigned Weight =
          getElementSpillWeight(Order[Index + I], E, Cur.beginSlotIdx(), BestWeight - Total);
      Elements.push_back(Weight ? Order[Index + I] : 0);
      Total += Weight;
    }
    Weights[Index] = std::min<uint64_t>(Total, NotSpillable);
    if (Weights[Index] < BestWeight) {
      BestWeight = Weights[Index];
      Best = Order[Index];
      SpillRegs.assign(Elements.begin(), Elements.end());
    }
  }
  return Best;
}

void ZGPUGlobalRegAlloc::dumpPhysRegCosts(const RegClass *RC) const {
  const std::vector<unsigned> &Row = SpillWeights[getAllocClassID(RC)];
  assert(RC->getNumRegs() <= Row.size() && "out of index");
  dbgs() << '\n';
  for (unsigned I = 0; I < RC->getNumRegs(); ++I) {
    dbgs() << format("%5s = ", ZRI->getName(RC->getRegister(I)));
    if (Row[I] == NotSpillable)
      dbgs() << "NotSpillable";
    else
      dbgs() << format("%12u", Row[I]);
    dbgs() << (I % 4 == 3 ? "\n" : " | ");
  }
  dbgs() << '\n';
}

//===----------------------------------------------------------------------===//
// Making room
//===----------------------------------------------------------------------===//

std::pair<unsigned, bool> ZGPUGlobalRegAlloc::allocateBySpilling(PerAllocCtx &Ctx,
                                                                 GRALiveInterval &Cur) {
  const RegClass *RC = MRI->getRegClass(Cur.Reg);
  if (Ctx.LIs.size() >= 2 && !Ctx.isVectorReg)
    splitBeforeVectorUse(Cur);

  unsigned First = Ctx.firstElement(), N = Ctx.numElements();
  SmallVector<unsigned, 4> SpillRegs;
  if (unsigned Start = chooseSpillStart(SpillRegs, Ctx, Cur)) {
    spillInterferences(SpillRegs, Ctx);
    // A half register may have been set aside meanwhile. This may be it, or the limit may have no
    // room for this one any more.
    const GRAPhysReg Last = Unions->decompose(Start + N - 1);
    if (Last.Index >= UsedRegCount[Last.RCID] && !fitsRegFileLimits(Last))
      return {0, true};
    for (unsigned I = 0; I < N; ++I)
      if (Unions->isInterfering(Ctx.LIs[First + I], Unions->decompose(Start + I)))
        return {0, true};
    for (unsigned I = 0; I < N; ++I) {
      assignRegister(*Ctx.LIs[First + I], Start + I);
      Ctx.LIs[First + I]->IsAssigned = true;
    }
    noteUsedReg(Last);
    return {Cur.location(), false};
  }

  if (RegFileMode != RegFile_Merged) {
    auto [Reg, IsQueuedAgain] = trySpillAcrossPrecision(Cur, Ctx, N);
    if (Reg || IsQueuedAgain)
      return {Reg, IsQueuedAgain};
  }
  if (!Ctx.isVectorReg && isPHIAt(Cur.beginSlotIdx()) && isSpillable(Cur)) {
    spillPHIInterval(Cur);
    return {1, false};
  }
  if (!Cur.IsUrgent) {
    for (unsigned I = 0; I < N; ++I)
      Ctx.LIs[First + I]->IsUrgent = true;
    return {0, true};
  }
  bool PassesCallOnStack = false;
  for (unsigned I = 0; I < N; ++I)
    PassesCallOnStack |= splitAroundCall(*Ctx.LIs[First + I]);
  if (PassesCallOnStack || splitGroup(Ctx) || dissolveHalfRegAliases() ||
      !std::exchange(SpillInputsAndOutputs, true))
    return {0, true};
  // The stress test's budget is an estimate, which knows nothing of gaps between groups.
  if (RegisterBudget < LargestBudget) {
    RegisterBudget += 4;
    return {0, true};
  }
  if (BackendSwitch::ForceRA == GlobalAllocator) { // else the other allocator may manage it
    dbgs() << "Dump for spill weights\n";
    dumpPhysRegCosts(RC);
  }
  failOutOfRegisters("No spillable register?");
}

void ZGPUGlobalRegAlloc::spillInterferences(ArrayRef<unsigned> SpillRegs, const PerAllocCtx &Ctx) {
  for (unsigned I = 0; I < SpillRegs.size(); ++I) {
    if (!SpillRegs[I])
      continue;
    GRALiveInterval &E = *Ctx.LIs[Ctx.firstElement() + I];
    GRAInterferences Occupants;
    Unions->collectInterferences(E, Unions->decompose(SpillRegs[I]), Occupants);
    for (GRALiveInterval *V : Occupants.List)
      // Spilling one may have moved another.
      if (V->location() && V->overlaps(E))
        spillInterval(*V, E);
  }
}

/// Takes V out of the way of Cur.
void ZGPUGlobalRegAlloc::spillInterval(GRALiveInterval &V, GRALiveInterval &Cur) {
  GRASlot SplitSlotIdx = getSplitSlotBefore(Cur.beginSlotIdx());
  GRASlot AllocInstSlot = advanceToInstSlot(Cur.beginSlotIdx());
  if (V.beginSlotIdx() >= SplitSlotIdx) {
    if (Cur.IsUrgent && isPHIAt(V.beginSlotIdx()) && V.beginSlotIdx() == AllocInstSlot) {
      unassignRegister(V);
      spillPHIInterval(V);
    } else {
      requeue(V);
    }
    return;
  }

  Unions->remove(V);
  GRALiveInterval *ChildLI_1 = splitAt(V, SplitSlotIdx);
  assert(ChildLI_1 && ChildLI_1 != &V && "No child interval");
  Unions->assign(V);

  if (const GRAUse *Next = findNextUse(*ChildLI_1, AllocInstSlot, Cur.IsUrgent)) {
    GRALiveInterval *ChildLI_2 = splitAt(*ChildLI_1, getSplitSlotBefore(Next->slot()));
    if (ChildLI_2)
      enqueue(*ChildLI_2, /*RelAddrBoost=*/true);
    if (ChildLI_2 == ChildLI_1)
      return; // V isn't alive where Cur begins, or moves aside
  }
  if (Mode2Output && MRI->getRegClass(V.Reg) == FullGPRC && MRI->getRegClass(Cur.Reg) == HalfGPRC) {
    ChildLI_1->SpillStatus = GRALiveInterval::RegisterOrStack;
    enqueue(*ChildLI_1, /*RelAddrBoost=*/true);
    return;
  }
  assignStackSlot(*ChildLI_1);
}

/// Sends an interval that begins at the head of a block to the stack, until an instruction needs
/// it. The edges that lead to the block store it.
void ZGPUGlobalRegAlloc::spillPHIInterval(GRALiveInterval &LI) {
  assert(isPHIAt(LI.beginSlotIdx()) && "only a PHI can write to the stack");
  if (const GRAUse *Next = findNextUse(LI, LI.beginSlotIdx() + 1, /*IsUrgent=*/true))
    if (GRALiveInterval *Child = splitAt(LI, getSplitSlotBefore(Next->slot())))
      enqueue(*Child, /*RelAddrBoost=*/true);
  assignStackSlot(LI);
}

/// Lets the members of a group be placed one by one until an instruction needs them together.
bool ZGPUGlobalRegAlloc::splitGroup(const PerAllocCtx &Ctx) {
  bool Changed = false;
  if (Ctx.isVectorReg)
    for (GRALiveInterval *LI : Ctx.LIs)
      Changed |= isSpillable(*LI) && splitBeforeVectorUse(*LI);
  return Changed;
}

/// A call may destroy every register that Cur could have. Then Cur passes it on the stack.
bool ZGPUGlobalRegAlloc::splitAroundCall(GRALiveInterval &Cur) {
  if (!isSpillable(Cur))
    return false;
  for (GRASlot Call : CallSlots) {
    GRASlot SplitSlotIdx = getSplitSlotBefore(Call);
    if (!Cur.covers(Call) || Cur.beginSlotIdx() >= SplitSlotIdx)
      continue;
    GRALiveInterval *OnStack = splitAt(Cur, SplitSlotIdx);
    if (const GRAUse *Next = findNextUse(*OnStack, Call + 1, /*IsUrgent=*/true))
      if (GRALiveInterval *Child = splitAt(*OnStack, getSplitSlotBefore(Next->slot())))
        enqueue(*Child, /*RelAddrBoost=*/true);
    assignStackSlot(*OnStack);
    return true;
  }
  return false;
}

//===----------------------------------------------------------------------===//
// Places on the stack
//===----------------------------------------------------------------------===//

int ZGPUGlobalRegAlloc::createSpillSlot(const RegClass *RC) {
  ++SpillSlotCount;
  if (LMSpiller && LMSpiller->usesSpillObjects(RC))
    return LMSpiller->createSpillObject(RC);
  int FrameIdx =
      MF->getFrameInfo().CreateStackObject(ZRI->getSpillSize(*RC), ZRI->getSpillAlign(*RC),
                                           /*isSpillSlot=*/true);
  SpillSlotSet.insert(FrameIdx);
  return FrameIdx;
}

/// All pieces of a value have one slot, so a value never moves from slot to slot.
void ZGPUGlobalRegAlloc::assignStackSlot(GRALiveInterval &LI) {
  const RegClass *RC = MRI->getRegClass(LI.Reg);
  int &RootSlot = LI.root()->RootFrameIdx;
  if (RootSlot == InvalidFrameIndex) {
    RootSlot = createSpillSlot(RC);
    if (RematConstants &&
        (RC == &ZGPU::UGPRCRegClass || ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC)))
      if (const RematInfo *Info = findRematInfo(LI.Reg))
        recordSlotRematInfo(RootSlot, *Info, getAllocClassID(RC));
  }
  assert(LI.StackFrameIdx == InvalidFrameIndex && "FrameIdx is already assigned");
  LI.AssignedPhyReg = 0;
  LI.StackFrameIdx = RootSlot;
  LI.SpillStatus = GRALiveInterval::OnStack;
  Mode2Output = false;
  checkHalfPHISpill(LI);
}

/// PHIs can join half values that are in different slots. Such a copy needs a half register in
/// between.
void ZGPUGlobalRegAlloc::checkHalfPHISpill(GRALiveInterval &LI) {
  if (HasHalfPHIs && options().DisableReserveHalfRegister && MRI->getRegClass(LI.Reg) == HalfGPRC)
    freeHalfScratchRegister();
}

void ZGPUGlobalRegAlloc::freeHalfScratchRegister() {
  options().DisableReserveHalfRegister = false;
  unsigned ID = getAllocClassID(HalfGPRC);
  Usage.Second[ID] = 1;
  // Full registers may have taken all the room above the half ones.
  auto Fits = [this] { return ZGPURegisterInfo::fitsRegFileLimits(Usage, *ZTM, RegisterBudget); };
  for (const RegClass *RC : {HalfGPRC, FullGPRC})
    while (!Fits() && emptyTopRegs(RC, 1, /*MayRepeat=*/true))
      ;
  if (!Fits())
    failOutOfRegisters("The limit leaves no half register for copies between stack slots");
  // A call may destroy it: the copies don't cross one.
  auto IsClobber = [this](const GRALiveInterval *LI) {
    return LI->Reg.isPhysical() && PhysRegIntervals.lookup(LI->Reg) != LI;
  };
  for (int Index = NextHalfSpecial; Index >= 0; --Index) {
    GRAInterferences Occupants;
    collectIntervalsOnReg(HalfGPRC->getRegister(Index), Occupants);
    erase_if(Occupants.List, IsClobber);
    if (Unions->isInterfering(nullptr, {ID, unsigned(Index)}) ||
        any_of(Occupants.List, [this](GRALiveInterval *V) { return !isSpillable(*V); }))
      continue;
    for (GRALiveInterval *V : Occupants.List)
      requeue(*V);
    NextHalfSpecial = Index;
    reserveSpecialReg(/*Half=*/true);
    return;
  }
  failOutOfRegisters("No half register is left for copies between stack slots");
}

/// Takes the highest register that is left for temporary values of later passes.
unsigned ZGPUGlobalRegAlloc::reserveSpecialReg(bool Half) {
  const RegClass *RC = Half ? HalfGPRC : FullGPRC;
  int &Next = Half ? NextHalfSpecial : NextFullSpecial;
  unsigned ID = getAllocClassID(RC);
  while (Next >= 0 && Unions->isReserved({ID, unsigned(Next)}))
    --Next;
  if (Next < 0)
    return 0;
  unsigned Reg = RC->getRegister(Next);
  Unions->reserve({ID, unsigned(Next)});
  --Next;
  ZRI->getFunctionReservedRegs(*MF).push_back(Reg);
  ++(Half ? NumHalfSpecialRegs : NumFullSpecialRegs);
  return Reg;
}

//===----------------------------------------------------------------------===//
// Room from the other precision
//===----------------------------------------------------------------------===//

/// Full and half registers of separate files share one budget. Emptying the top registers of one
/// file lets the other grow.
std::pair<unsigned, bool> ZGPUGlobalRegAlloc::trySpillAcrossPrecision(GRALiveInterval &Cur,
                                                                      PerAllocCtx &Ctx,
                                                                      unsigned Count) {
  const RegClass *ForRC = MRI->getRegClass(Cur.Reg);
  if (ForRC == &ZGPU::ByteRCRegClass)
    ForRC = HalfGPRC;
  if ((Count != 1 && !Cur.IsUrgent) || (ForRC != FullGPRC && ForRC != HalfGPRC))
    return {0, false};
  const RegClass *FromRC = ForRC == FullGPRC ? HalfGPRC : FullGPRC;
  unsigned ForSize = ZRI->getSpillSize(*ForRC), FromSize = ZRI->getSpillSize(*FromRC);
  unsigned Ratio = FromSize <= ForSize ? ForSize / FromSize : 1;

  RegUsageRecord Wanted = Usage;
  Wanted.ExtendedClass = getAllocClassID(ForRC);
  uint32_t &Needed = Wanted.First[Wanted.ExtendedClass];
  ++Needed;
  if (Cur.IsUrgent) { // a group, or one of its members, which leaves room for those in front of it
    Needed = std::max<uint32_t>(Needed, Ctx.OrderOffset + Ctx.firstElement() + Count);
    // No row of registers within the limit can be emptied for it.
    if (Ctx.RegLimit)
      Needed = std::max<uint32_t>(Needed, Ctx.RegLimit + 2 - getAllocationOrder(ForRC)[0]);
  }
  const unsigned FromID = getAllocClassID(FromRC);
  uint32_t &Footprint = Wanted.First[FromID];
  unsigned NumToFree = 0;
  while (!ZGPURegisterInfo::fitsRegFileLimits(Wanted, *ZTM, RegisterBudget)) {
    if (Footprint <= Ratio)
      return {0, false};
    Footprint -= Ratio;
    ++NumToFree;
  }
  // Who can go to the stack doesn't take what others got because they can't.
  uint32_t &Promised = PromisedRegs[Wanted.ExtendedClass];
  const bool IsMorePromised = Cur.IsUrgent && Needed > Promised;
  if (NumToFree && ((!Cur.IsUrgent && Footprint < PromisedRegs[FromID]) ||
                    !freeUpRegs(ForRC, FromRC, NumToFree, /*MayRepeat=*/IsMorePromised)))
    return {0, false};
  if (NumToFree && Cur.IsUrgent) {
    UsedRegCount[Wanted.ExtendedClass] = Needed;
    Promised = std::max(Promised, Needed);
  }
  if (Ctx.LIs.size() > 1)
    return {0, NumToFree != 0};
  Ctx.RegLimit = 0;
  return {tryAssignFreeReg(Ctx, Cur) ? Cur.location() : 0, false};
}

bool ZGPUGlobalRegAlloc::freeUpRegs(const RegClass *ForRC, const RegClass *FromRC,
                                    unsigned RegCount, bool MayRepeat) {
  unsigned ForRCSize = ZRI->getSpillSize(*ForRC), FromRCSize = ZRI->getSpillSize(*FromRC);
  assert(ForRC != FromRC && "expecting different rcs");
  assert(RegCount > 0 && "bad count");
  assert((FromRCSize >= ForRCSize || (ForRCSize % FromRCSize) == 0) &&
         "FromRC and RC are incompatible");
  return emptyTopRegs(FromRC, (FromRCSize <= ForRCSize ? ForRCSize / FromRCSize : 1) * RegCount,
                      MayRepeat);
}

/// Takes the highest registers of a file out of use.
bool ZGPUGlobalRegAlloc::emptyTopRegs(const RegClass *RC, unsigned NumWanted, bool MayRepeat) {
  ArrayRef<MCPhysReg> Order = getAllocationOrder(RC);
  uint32_t &Footprint = UsedRegCount[getAllocClassID(RC)];
  if (NumWanted > Footprint)
    return false;
  PendingEvictions.clear();
  for (unsigned I = 0; I < NumWanted; ++I)
    if (!evictReg(Order[Footprint - 1 - I]))
      return false;
  if (!flushEvictions(MayRepeat))
    return false;
  Footprint -= NumWanted;
  return true;
}

/// Marks the intervals in PhysReg for eviction. Returns false when something there can't move.
bool ZGPUGlobalRegAlloc::evictReg(unsigned PhysReg) {
  if (Unions->isReserved(Unions->decompose(PhysReg)))
    return false;
  GRAInterferences Found;
  collectIntervalsOnReg(PhysReg, Found);
  return all_of(Found.List, [this](GRALiveInterval *LI) { return evictGroup(*LI); });
}

/// Marks an interval, and those that lie beside it because they belong to one group.
bool ZGPUGlobalRegAlloc::evictGroup(GRALiveInterval &LI) {
  auto Mark = [this](GRALiveInterval &Member) {
    if (!is_contained(PendingEvictions, &Member))
      PendingEvictions.push_back(&Member);
    return !Member.NeverSpill;
  };
  if (!Mark(LI))
    return false;
  if (!LI.Reg.isVirtual() || !ZGPURI::isMustVecHint(hintType(LI.Reg)))
    return true;
  const ZGPURI::VecRegHint Group = vectorHint(LI.Reg);
  const unsigned Place = Group.VecHeadDistance();
  for (unsigned K = 0; K < Group.getNumRegs(); ++K)
    for (GRALiveInterval *M = findLiveInterval(LI.Reg - Place + K, FirstPiece); M; M = M->Child)
      if (M->location() + Place == LI.location() + K && M->overlaps(LI) && !Mark(*M))
        return false;
  return true;
}

void ZGPUGlobalRegAlloc::collectIntervalsOnReg(unsigned PhysReg, GRAInterferences &Found) const {
  GRAPhysReg R = Unions->decompose(PhysReg);
  Unions->get(R).collectAll(Found);
  for (GRAPhysReg O : Unions->overlaps(R))
    Unions->get(O).collectAll(Found);
}

/// Sends the marked intervals back to the queue. Only for a larger promise the same ones may be
/// evicted once more.
bool ZGPUGlobalRegAlloc::flushEvictions(bool MayRepeat) {
  std::vector<uint64_t> Names;
  for (GRALiveInterval *LI : PendingEvictions)
    Names.push_back(uint64_t(LI->Reg) << 32 | LI->beginSlotIdx());
  llvm::sort(Names);
  if (!Names.empty() && !EvictionHistory.insert(std::move(Names)).second && !MayRepeat)
    return false;
  for (GRALiveInterval *LI : PendingEvictions) {
    assert(LI->location() && "AssignPReg");
    unassignRegister(*LI);
    LI->IsDeferred = true;
    enqueue(*LI, /*RelAddrBoost=*/true);
  }
  PendingEvictions.clear();
  return true;
}

} // namespace zgpu
