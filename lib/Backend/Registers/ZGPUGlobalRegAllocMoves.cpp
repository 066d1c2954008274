//===- ZGPUGlobalRegAllocMoves.cpp - Places that save moves ---------------===//
//
// A move does nothing when both of its sides have the same register. So, before the
// search for a free one begins:
//
//   an interval prefers the place that the other side of a copy or PHI has already
//   an array waits for others that have such a place, or it could take that
//   the values that are moved into a group are computed in the group's registers
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Looks for a copy between Cur's group and a register that has its place, and prefers that place.
void ZGPUGlobalRegAlloc::computeCopyHint(const PerAllocCtx &Ctx, GRALiveInterval &Cur) {
  constexpr unsigned MaxUses = 64;
  const RegClass *RC = MRI->getRegClass(Cur.Reg);
  if (ZGPURegisterInfo::isVGPRRegisterClass(RC) || Cur.PreferredStart)
    return;

  auto FindPair = [](const MachineInstr &MI, Register Reg) -> std::pair<Register, Register> {
    if (MI.isCopy() || (isPlainMove(MI.getOpcode()) && MI.getOperand(2).isImm() &&
                        uint64_t(MI.getOperand(2).getImm()) <= 1))
      return {MI.getOperand(0).getReg(), MI.getOperand(1).getReg()};
    if (ZGPUInstrInfo::isInsert(MI))
      for (unsigned J = 0, N = ZGPUInstrInfo::getInsertLength(MI); J < N; ++J) {
        Register Dst = MI.getOperand(J).getReg(), Src = MI.getOperand(N + J).getReg();
        if (Dst == Reg || Src == Reg)
          return {Dst, Src};
      }
    return {};
  };
  auto IsHintless = [this](Register Reg) {
    const RegClass *Class = getRegClassOf(Reg);
    return ZGPURegisterInfo::isUGPRRegisterClass(Class) ||
           ZGPURegisterInfo::isVGPRRegisterClass(Class);
  };

  for (unsigned I = 0, N = Ctx.numElements(); I < N && !Cur.PreferredStart; ++I) {
    const GRALiveInterval &E = *Ctx.LIs[Ctx.firstElement() + I];
    unsigned Seen = 0;
    for (GRAUse U : E.uses()) {
      if (++Seen > MaxUses)
        break;
      if (!U.has(GRAUse::Move))
        continue;
      auto [Dst, Src] = FindPair(*getInstr(U.slot()), E.Reg);
      if (!Dst || !Src)
        continue;
      if (IsHintless(Dst) || IsHintless(Src))
        break;
      Register Partner = Dst == E.Reg ? Src : Dst;
      const GRALiveInterval *LI = findLiveInterval(Partner, FirstPiece);
      if (!LI || !LI->location())
        continue;
      unsigned Start = LI->location() - I;
      if (LI->location() <= I)
        break;
      bool SuitsAll = true;
      for (unsigned K = 0; K < N; ++K)
        SuitsAll &= RC->contains(Start + K);
      if (SuitsAll) {
        Cur.PreferredStart = Start;
        break;
      }
    }
  }
  if (!Cur.PreferredStart && HasPHIs) // groups meet element by element
    Cur.PreferredStart = findPHIPartner(*Ctx.LIs[Ctx.firstElement()]);
}

/// A PHI needs no move on an edge whose value lies in its register. Returns the register of one
/// that meets Cur at a PHI, or at others that have no place yet, where Cur can be as well, or 0.
unsigned ZGPUGlobalRegAlloc::findPHIPartner(const GRALiveInterval &Cur) const {
  constexpr unsigned MaxUses = 64, MaxPartners = 16;
  if (!Cur.root()->IsAliveBetweenBlocks)
    return 0;
  unsigned Seen = 0;
  // Variables that begin with the same value are alive together behind it.
  auto StartsSeveral = [&](Register Reg) {
    SmallDenseMap<const MachineBasicBlock *, const MachineInstr *, 4> First;
    unsigned Uses = 0;
    return any_of(MRI->use_nodbg_instructions(Reg), [&](const MachineInstr &PHI) {
      return ++Uses > MaxUses ||
             (PHI.isPHI() && First.insert({PHI.getParent(), &PHI}).first->second != &PHI);
    });
  };
  SmallVector<Register, MaxPartners> Partners = {Cur.Reg};
  for (unsigned I = 0; I != Partners.size(); ++I) {
    if (I && StartsSeveral(Partners[I]))
      continue;
    const GRALiveInterval *LI =
        I ? findLiveInterval(getAliasTarget(Partners[I]), FirstPiece) : nullptr;
    if (LI && LI->location()) {
      if (!Unions->isInterfering(&Cur, Unions->decompose(LI->location())))
        return LI->location();
      continue;
    }
    for (const MachineInstr &PHI : MRI->reg_nodbg_instructions(Partners[I])) {
      if (++Seen > MaxUses)
        return 0;
      if (!PHI.isPHI())
        continue;
      const bool IsResult = PHI.getOperand(0).getReg() == Partners[I];
      for (unsigned N = IsResult ? 1 : 0; N < (IsResult ? PHI.getNumOperands() : 1); N += 2) {
        const MachineOperand &Partner = PHI.getOperand(N);
        if (Partner.isReg() && Partner.getReg().isVirtual() && Partners.size() < MaxPartners &&
            MRI->getRegClass(Partner.getReg()) == MRI->getRegClass(Cur.Reg) &&
            !is_contained(Partners, Partner.getReg()))
          Partners.push_back(Partner.getReg());
      }
    }
  }
  return 0;
}

/// Arrays begin together where a loop does. Those that needn't be moved into it get their places
/// first, or another one may lie there.
bool ZGPUGlobalRegAlloc::letOthersPass(const PerAllocCtx &Ctx, GRALiveInterval &Cur) {
  constexpr unsigned MostPHIs = 256;
  const GRALiveInterval &Head = *Ctx.LIs[Ctx.firstElement()];
  const MachineInstr *Def = MRI->getUniqueVRegDef(Head.Reg);
  if (!HasPHIs || !AllowPHICoalescing || !Ctx.isVectorReg || !Def || !Def->isPHI() ||
      !HaveWaited.insert(&Cur).second || findPHIPartner(Head))
    return false;
  unsigned Behind = Cur.Priority, Seen = 0;
  for (const MachineInstr &PHI : Def->getParent()->phis()) {
    if (++Seen > MostPHIs)
      break;
    const Register Other = PHI.getOperand(0).getReg();
    if (!Other.isVirtual() || hintType(Other) != ZGPURI::RegMustVec ||
        vectorHint(Other).VecHeadDistance())
      continue;
    const GRALiveInterval *LI = findLiveInterval(Other, FirstPiece);
    if (LI && !LI->location() && LI->Priority < Behind && findPHIPartner(*LI))
      Behind = LI->Priority;
  }
  if (Behind == Cur.Priority)
    return false;
  Unhandled.push(Behind - 1, &Cur);
  return true;
}

/// Is it an input that any value will do for?
bool ZGPUGlobalRegAlloc::isUndefined(Register VReg) const {
  const MachineInstr *Def = MRI->getUniqueVRegDef(VReg);
  return Def && Def->isImplicitDef();
}

/// The input of a PHI whose others are undefined, or none.
Register ZGPUGlobalRegAlloc::getOnlyInput(const MachineInstr &PHI) const {
  Register Only;
  for (unsigned I = 1; I < PHI.getNumOperands(); I += 2) {
    const MachineOperand &Input = PHI.getOperand(I);
    if (!Input.isReg() || !Input.getReg().isVirtual())
      return Register();
    if (isUndefined(Input.getReg()))
      continue;
    if (Only)
      return Register();
    Only = Input.getReg();
  }
  return Only;
}

/// A group that is written through a0 in a loop is copied there and back, unless what the loop
/// carries from round to round lies in the same registers. Returns what carries E, or null.
GRALiveInterval *ZGPUGlobalRegAlloc::findCarrier(const GRALiveInterval &E) const {
  constexpr unsigned MostUses = 8;
  unsigned Seen = 0;
  for (const MachineInstr &PHI : MRI->use_nodbg_instructions(E.Reg)) {
    if (++Seen > MostUses)
      return nullptr;
    if (!PHI.isPHI() || !PHI.getOperand(0).getReg().isVirtual())
      continue;
    const Register Carried = getAliasTarget(PHI.getOperand(0).getReg());
    GRALiveInterval *LI = findLiveInterval(Carried, FirstPiece);
    if (LI && waitsAlone(*LI) && !LI->Child && !LI->Segments.empty() && !LI->overlaps(E) &&
        MRI->getRegClass(Carried) == MRI->getRegClass(E.Reg))
      return LI;
  }
  return nullptr;
}

/// Has the interval no place yet, and no group that it must be in?
bool ZGPUGlobalRegAlloc::waitsAlone(const GRALiveInterval &LI) const {
  return !LI.location() && !LI.IsAssigned && LI.StackFrameIdx == InvalidFrameIndex &&
         !LI.IsHalfRegAlias && hintType(LI.Reg) != ZGPURI::RegConst &&
         !ZGPURI::isMustVecHint(hintType(LI.Reg));
}

/// The value that is moved into E and dead by then, or null. When it is computed in E's register,
/// the move costs nothing. An output that killed fibers lack is moved before it reaches a PHI.
GRALiveInterval *ZGPUGlobalRegAlloc::findMovedValue(const GRALiveInterval &E) const {
  const MachineInstr *Move = E.isChild() ? nullptr : MRI->getUniqueVRegDef(E.Reg);
  Register Moved = E.Reg;
  if (Move && Move->isPHI() && (Moved = getOnlyInput(*Move)))
    Move = MRI->getUniqueVRegDef(Moved);
  if (Move && ZGPUInstrInfo::isInsert(*Move))
    return findCarrier(E);
  if (!Move || !(Move->isCopy() || isPlainMoveGroup(*Move)) || isUniform(E.Reg))
    return nullptr;
  const MachineOperand &Source =
      Move->getOperand(Move->getNumExplicitDefs() + Move->findRegisterDefOperandIdx(Moved));
  if (!Source.isReg() || !Source.getReg().isVirtual())
    return nullptr;
  const Register Value = getAliasTarget(Source.getReg());
  GRALiveInterval *LI = findLiveInterval(Value, FirstPiece);
  if (!LI || LI->Child || LI->Segments.empty() || LI->endSlotIdx() > E.beginSlotIdx() ||
      MRI->getRegClass(Value) != MRI->getRegClass(E.Reg))
    return nullptr;
  return LI->location() || waitsAlone(*LI) ? LI : nullptr;
}

/// Can the value be where R is?
bool ZGPUGlobalRegAlloc::suitsMovedValue(const GRALiveInterval &Value, GRAPhysReg R) const {
  const RegClass *RC = getAllocClass(R.RCID);
  if (Value.location())
    return Value.location() == RC->getRegister(R.Index);
  return R.Index >= Value.MinOrderPos && !isRegOutOfRange(RC->getRegister(R.Index), RC, Value) &&
         !Unions->isInterfering(&Value, R);
}

/// How many moves remain when the group that they write begins at Start?
unsigned ZGPUGlobalRegAlloc::countMoves(ArrayRef<GRALiveInterval *> MovedValues,
                                        GRAPhysReg Start) const {
  unsigned Moves = 0;
  for (unsigned I = 0; I < MovedValues.size(); ++I)
    Moves += MovedValues[I] && !suitsMovedValue(*MovedValues[I], {Start.RCID, Start.Index + I});
  return Moves;
}

void ZGPUGlobalRegAlloc::placeMovedValues(ArrayRef<GRALiveInterval *> MovedValues,
                                          GRAPhysReg Start) {
  for (unsigned I = 0; I < MovedValues.size(); ++I)
    if (GRALiveInterval *LI = MovedValues[I])
      if (!LI->location() && suitsMovedValue(*LI, {Start.RCID, Start.Index + I}))
        assignRegister(*LI, getAllocClass(Start.RCID)->getRegister(Start.Index + I));
}

/// The group that is moved into Output as a whole and dead by then, or nothing.
SmallVector<GRALiveInterval *, 4>
ZGPUGlobalRegAlloc::findMovedGroup(ArrayRef<GRALiveInterval *> Output) const {
  SmallVector<GRALiveInterval *, 4> Group;
  for (const GRALiveInterval *E : Output) {
    const MachineInstr *Move = E ? MRI->getUniqueVRegDef(E->Reg) : nullptr;
    if (!Move || !isPlainMoveGroup(*Move))
      return {};
    const MachineOperand &Source =
        Move->getOperand(Move->getNumExplicitDefs() + Move->findRegisterDefOperandIdx(E->Reg));
    if (!Source.isReg() || !Source.getReg().isVirtual() ||
        hintType(Source.getReg()) != ZGPURI::RegMustVec)
      return {};
    const ZGPURI::VecRegHint Place = vectorHint(Source.getReg());
    GRALiveInterval *LI = findLiveInterval(Source.getReg(), FirstPiece);
    if (Place.getNumRegs() != Output.size() || Place.VecHeadDistance() != Group.size() ||
        (!Group.empty() && unsigned(Source.getReg()) != Group[0]->Reg + Group.size()) || !LI ||
        LI->Child || LI->location() || LI->Segments.empty() ||
        LI->endSlotIdx() > E->beginSlotIdx() || LI->IsHalfRegAlias ||
        MRI->getRegClass(LI->Reg) != MRI->getRegClass(E->Reg))
      return {};
    Group.push_back(LI);
  }
  return Group;
}

/// Can the group be computed where Start is?
bool ZGPUGlobalRegAlloc::suitsMovedGroup(ArrayRef<GRALiveInterval *> Group,
                                         GRAPhysReg Start) const {
  const ZGPURI::VecRegHint Place = vectorHint(Group[0]->Reg);
  if (Start.Index < Place.getStartComponent() || Start.Index & ((1u << Place.getAlignment()) - 1))
    return false;
  return all_of(seq(0u, unsigned(Group.size())), [&](unsigned I) {
    return suitsMovedValue(*Group[I], {Start.RCID, Start.Index + I});
  });
}

/// In a short shader without branches, a value that is only moved into an output is computed there.
void ZGPUGlobalRegAlloc::coalesceMovSources() {
  SmallPtrSet<MachineInstr *, 16> Done;
  for (GRALiveInterval *Out : OutputIntervals) {
    MachineInstr *MI = MRI->getUniqueVRegDef(Out->Reg);
    if (!MI || !Done.insert(MI).second || !isPlainMoveGroup(*MI))
      continue;
    unsigned N = MI->getNumExplicitDefs();
    for (unsigned I = 0; I < N; ++I) {
      const MachineOperand &DstOp = MI->getOperand(I), &SrcOp = MI->getOperand(N + I);
      if (!SrcOp.isReg() || !SrcOp.getReg().isVirtual() || !DstOp.getReg().isVirtual())
        continue;
      Register Dst = DstOp.getReg(), Src = SrcOp.getReg();
      unsigned SrcHint = hintType(Src);
      if (hintType(Dst) != ZGPURI::RegOpMustVec || ZGPURI::hasRegAliasHint(*MF, Src) ||
          (SrcHint != ZGPURI::RegNone && SrcHint != ZGPURI::RegMayVec &&
           SrcHint != ZGPURI::RegPref) ||
          MRI->getRegClass(Dst) != MRI->getRegClass(Src) || !MRI->hasOneDef(Src))
        continue;
      GRALiveInterval *DstLI = findLiveInterval(Dst, FirstPiece);
      GRALiveInterval *SrcLI = findLiveInterval(Src, FirstPiece);
      assert(DstLI && SrcLI && "Live ranges are Null");
      if (SrcLI->IsHalfRegAlias || SrcLI->endSlotIdx() > DstLI->beginSlotIdx())
        continue;
      for (GRASegment G : SrcLI->Segments)
        DstLI->addRange(G.Begin, G.End);
      DstLI->addUses(*SrcLI, ~0u, 0);
      enqueue(*DstLI, /*RelAddrBoost=*/false);
      SrcLI->IsAssigned = true;
      SrcLI->Segments.clear();
      for (GRABlockInfo &Info : BlockInfos)
        if (Info.LiveSet.test(Register::virtReg2Index(Src))) {
          Info.LiveSet.reset(Register::virtReg2Index(Src));
          Info.LiveSet.set(Register::virtReg2Index(Dst));
        }
      MRI->replaceRegWith(Src, Dst);
    }
  }
}

} // namespace zgpu
