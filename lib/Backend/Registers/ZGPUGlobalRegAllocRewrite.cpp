//===- ZGPUGlobalRegAllocRewrite.cpp - Writing the places into the code ---===//
//
// Virtual registers become physical ones and PHIs disappear. Then some things are
// cheaper to do now that the places are known:
//
//   copies from split edges move into the block before, where they harm nobody
//   spilled half values move into full registers that nobody uses
//   a function just above a register limit gets its few values there out of the way
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Registers/ZGPULMSpiller.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/ReachedRegs.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

#define DEBUG_TYPE "zgpu-regalloc"

using namespace llvm;

namespace zgpu {

STATISTIC(NumPartialIfConversions, "Number of partial if conversion performed during RA.");

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::rewriteOperands() {
  SplitMap Splits;
  for (GRALiveInterval *LI : VRegToInterval)
    if (HasPieces && LI)
      collectIntraBlockSplits(*LI, Splits);
  for (auto &[Slot, Infos] : Splits)
    resolveIntraBlockSplits(Slot, Infos);

  for (MachineBasicBlock *MBB : BlockOrder) {
    const GRABlockInfo &Info = getBlockInfo(*MBB);
    GRASlot Slot = Info.StartSlot;
    for (MachineInstr &MI : make_early_inc_range(*MBB)) {
      if (MI.isPHI()) {
        MI.eraseFromParent();
        continue;
      }
      if (Slot + 2 < Info.EndSlot && getInstr(Slot + 2) == &MI) // others are copies of ours
        Slot += 2;
      rewriteInstruction(MI, Slot);
    }
    assert(Slot + 2 == Info.EndSlot && "an instruction with a number is gone");
  }
}

void ZGPUGlobalRegAlloc::rewriteInstruction(MachineInstr &MI, GRASlot Slot) {
  const bool IsCombine = ZGPUInstrInfo::isCombineInstruction(MI);
  for (MachineOperand &MO : MI.operands()) {
    if (!MO.isReg() || !MO.getReg().isVirtual())
      continue;
    unsigned PReg =
        IsCombine ? getCombinedRegister(MO.getReg(), Slot) : getRegisterAt(MO.getReg(), Slot, MI);
    if (!PReg && IsCombine) {
      MI.eraseFromParent(); // it was only a suggestion
      return;
    }
    assert((PReg != 0 || MI.isDebugInstr()) && "No physical register allocated");
    MO.setReg(PReg);
    if (MO.isUse() && IsCombine)
      MO.setIsUndef(); // it names registers, and doesn't need what is in them
  }
  nameReachedRegs(MI);
}

unsigned ZGPUGlobalRegAlloc::getRegisterAt(Register VReg, GRASlot Slot,
                                           const MachineInstr &MI) const {
  const GRALiveInterval *LI = findLiveInterval(VReg, Slot);
  if (LI && LI->location() && !LI->NeverSpill)
    return LI->location();
  if (unsigned Fixed = getHardwiredReg(VReg))
    return Fixed;
  assert((LI || MI.isDebugInstr()) && "No live interval?");
  return LI ? LI->location() : 0;
}

/// A combine may stand where the value isn't alive any more. The last register will do.
unsigned ZGPUGlobalRegAlloc::getCombinedRegister(Register VReg, GRASlot Slot) const {
  if (unsigned Fixed = getHardwiredReg(VReg))
    return Fixed;
  unsigned Last = 0;
  for (const GRALiveInterval *LI = findLiveInterval(VReg, FirstPiece);
       LI && !LI->Segments.empty() && LI->beginSlotIdx() <= Slot; LI = LI->Child)
    if (LI->location())
      Last = LI->location();
  return Last;
}

//===----------------------------------------------------------------------===//
// Partial if-conversion
//===----------------------------------------------------------------------===//

/// Moves the copies of From into Into, and lets Into lead straight to where From leads.
static void mergeIntoPredecessor(MachineBasicBlock &Into, MachineBasicBlock &From,
                                 MachineBasicBlock::iterator InsertPos) {
  MachineBasicBlock *Succ = *From.succ_begin();
  Into.splice(InsertPos, &From, From.begin(), std::prev(From.end()));
  Into.ReplaceUsesOfBlockWith(&From, Succ);
  From.removeSuccessor(Succ);
  ++NumPartialIfConversions;
}

/// The registers that memory or a texture still has to fill at the end of a block. Who reads one of
/// them waits for all.
static SmallSet<unsigned, 16> findAwaited(const MachineBasicBlock &MBB) {
  SmallSet<unsigned, 16> Awaited;
  for (const MachineInstr &MI : MBB) {
    if (!Awaited.empty() && any_of(MI.uses(), [&](const MachineOperand &Op) {
          return Op.isReg() && Awaited.count(Op.getReg());
        }))
      Awaited.clear();
    if (isLongLatency(MI))
      for (const MachineOperand &Result : MI.defs())
        Awaited.insert(Result.getReg());
  }
  return Awaited;
}

/// The copies of MBB would run on the way to Other, too. May they, and without a wait?
bool ZGPUGlobalRegAlloc::canFoldSplitBlock(MachineBasicBlock &MBB, MachineBasicBlock &Pred,
                                           MachineBasicBlock &Other) {
  if (!Loops || Loops->getLoopFor(&Pred) != Loops->getLoopFor(&MBB))
    return false;
  const auto Copies = make_range(MBB.begin(), std::prev(MBB.end()));
  for (const MachineInstr &MI : Copies) {
    if (MI.getOpcode() != ZGPU::FMOVrr && MI.getOpcode() != ZGPU::HFMOVrr)
      return false;
    // The branch behind the copies must still find its condition.
    for (const MachineInstr &Terminator : Pred.terminators())
      if (Terminator.readsRegister(MI.getOperand(0).getReg(), ZRI))
        return false;
  }
  const auto Awaited = findAwaited(Pred);
  if (any_of(Copies,
             [&](const MachineInstr &MI) { return Awaited.count(MI.getOperand(1).getReg()); }))
    return false;
  const GRABlockInfo &Info = getBlockInfo(Other);
  if (!Info.EndSlot)
    return false; // it has been put on its edge just now
  auto IsTaken = [&](GRAPhysReg R) { return Unions->get(R).isLiveAt(Info.StartSlot); };
  // Other can begin with copies, too, which read what was there before the branch. It may hold
  // nothing else when the shader never gets to its end.
  const GRASlot FirstSlot = Info.StartSlot + 2;
  const MachineInstr *First = FirstSlot < Info.EndSlot ? getInstr(FirstSlot) : nullptr;
  const auto OtherCopies =
      make_range(Other.begin(), find_if(Other, [=](auto &MI) { return &MI == First; }));
  return none_of(Copies, [&](const MachineInstr &MI) {
    const Register Reg = MI.getOperand(0).getReg();
    const GRAPhysReg Written = Unions->decompose(Reg);
    return IsTaken(Written) || any_of(Unions->overlaps(Written), IsTaken) ||
           any_of(OtherCopies, [&](auto &Copy) { return Copy.readsRegister(Reg, ZRI); });
  });
}

/// A block that was put on an edge and holds only register copies costs a jump. The copies can run
/// before the branch when the other way reads none of the registers that they write.
bool ZGPUGlobalRegAlloc::partialIfConvert() {
  bool Changed = false;
  SmallPtrSet<MachineBasicBlock *, 8> Converted;
  SmallVector<MachineBasicBlock *, 8> Emptied;
  for (auto [MBB, OnlyCopies] : SplitBlocks) {
    if (!OnlyCopies || MBB->empty() || hasSingleElement(*MBB) ||
        MBB->back().getOpcode() != ZGPU::JUMP)
      continue;
    assert(MBB->pred_size() == 1 && "Crti edge split BB can have only 1 pred");
    MachineBasicBlock *Pred = *MBB->pred_begin();
    if (Pred->empty() || hasSingleElement(*Pred) || Pred->succ_size() != 2 || Converted.count(Pred))
      continue;
    MachineBasicBlock *TBB = nullptr, *FBB = nullptr;
    SmallVector<MachineOperand, 8> Condition;
    if (ZII->analyzeBranch(*Pred, TBB, FBB, Condition))
      continue;
    auto Jump = std::prev(Pred->end()), Branch = std::prev(Jump);
    if (Jump->getOpcode() != ZGPU::JUMP || !FLOWInstrInfo::isConditionalBranch(*Branch))
      continue;
    MachineBasicBlock *OtherMBB = TBB == MBB ? FBB : TBB;
    assert(OtherMBB && "OtherMBB cannot be null");
    if (OtherMBB == MBB || !canFoldSplitBlock(*MBB, *Pred, *OtherMBB))
      continue;
    mergeIntoPredecessor(*Pred, *MBB, Branch);
    Converted.insert(Pred);
    Emptied.push_back(MBB);
    Changed = true;
  }
  for (MachineBasicBlock *MBB : Emptied) {
    forgetSplitBlock(MBB);
    if (Loops)
      Loops->getBase().removeBlock(MBB);
    MBB->eraseFromParent();
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Half values in full registers
//===----------------------------------------------------------------------===//

bool ZGPUGlobalRegAlloc::isUnusedFullReg(unsigned PhysReg) const {
  GRAPhysReg R = Unions->decompose(PhysReg);
  if (Unions->isReserved(R) || !fitsRegFileLimits(R))
    return false;
  for (MCRegAliasIterator A(PhysReg, ZRI, /*IncludeSelf=*/true); A.isValid(); ++A)
    if (Unions->isReserved(Unions->decompose(*A)) || !MRI->reg_nodbg_empty(*A) ||
        MRI->getUsedPhysRegsMask().test(*A))
      return false;
  return true;
}

/// The slots with the highest numbers move, so the others keep theirs.
void ZGPUGlobalRegAlloc::spillHalfToFull() {
  if (!LMSpiller->hasSpillObjects())
    return;
  std::vector<unsigned> FreeFullRegs;
  for (MCPhysReg Reg : *FullGPRC)
    if (isUnusedFullReg(Reg))
      FreeFullRegs.push_back(Reg);
  if (FreeFullRegs.empty())
    return;

  auto GetSlotOperand = [](const MachineInstr &MI) {
    return MI.getOpcode() == ZGPU::SPILLBUFSTORE16  ? 0
           : MI.getOpcode() == ZGPU::SPILLBUFLOAD16 ? 1
                                                    : -1;
  };
  std::vector<MachineInstr *> Accesses;
  std::vector<unsigned> Slots;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      if (int Idx = GetSlotOperand(MI); Idx >= 0) {
        Accesses.push_back(&MI);
        Slots.push_back(MI.getOperand(Idx).getImm());
      }
  llvm::sort(Slots);
  Slots.erase(std::unique(Slots.begin(), Slots.end()), Slots.end());
  unsigned NumPromoted = std::min(FreeFullRegs.size(), Slots.size());
  if (!NumPromoted)
    return;
  ArrayRef<unsigned> Promoted = ArrayRef<unsigned>(Slots).take_back(NumPromoted);

  for (MachineInstr *MI : Accesses) {
    assert(MI != nullptr);
    bool IsStore = MI->getOpcode() == ZGPU::SPILLBUFSTORE16;
    unsigned Slot = MI->getOperand(GetSlotOperand(*MI)).getImm();
    if (Slot < Promoted.front())
      continue;
    unsigned Full = FreeFullRegs[lower_bound(Promoted, Slot) - Promoted.begin()];
    noteUsedReg(Unions->decompose(Full));
    Register Half = MI->getOperand(IsStore ? 1 : 0).getReg();
    BuildMI(*MI->getParent(), MI, MI->getDebugLoc(), ZII->get(ZGPU::CVTr),
            IsStore ? Full : unsigned(Half))
        .addReg(IsStore ? unsigned(Half) : Full)
        .addImm(IsStore ? HalfToFull : FullToHalf)
        .addImm(Mod::ComponentX);
    MI->eraseFromParent();
  }
  LMSpiller->releaseSpillObjects(HalfGPRC, NumPromoted);
}

//===----------------------------------------------------------------------===//
// Register-file remap
//===----------------------------------------------------------------------===//

/// One register of four components less can mean another wave. When only a few short-lived values
/// lie above the limit, they move to the vector registers, which are switched on around them.
bool ZGPUGlobalRegAlloc::tryRegisterFileRemap() {
  constexpr unsigned MaxLength = 32; // slots during which the vector registers may be on
  if (!RemapRegisterFile || RegFileMode != RegFile_Merged ||
      (options().EnableBGPR && getTargetFeatures().getWorkarounds().PGPRRemapBlock()))
    return false;
  unsigned Used = std::max(UsedRegCount[getAllocClassID(FullGPRC)],
                           UsedRegCount[getAllocClassID(HalfGPRC)] / 2);
  if (Used != 36 && Used != 44 && Used != 52 && Used != 68)
    return false;
  unsigned Boundary = Used - 4;

  SmallVector<GRALiveInterval *, 8> Moved;
  SmallVector<unsigned, 8> NewRegs;
  unsigned Length = 0;
  for (GRALiveInterval *Root : AllIntervals)
    for (GRALiveInterval *LI = Root; LI; LI = LI->Child) {
      const RegClass *RC = MRI->getRegClass(LI->Reg);
      if (!LI->location() || !ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC))
        continue;
      bool IsFull = ZGPURegisterInfo::isFullPrecisionRegisterClass(RC);
      unsigned Index = ZRI->getEncodingValue(LI->location()),
               Limit = IsFull ? Boundary : 2 * Boundary;
      const RegClass &VectorRC = IsFull ? ZGPU::FVGPRRCRegClass : ZGPU::HVGPRRCRegClass;
      if (Index < Limit)
        continue;
      unsigned Hint = hintType(LI->Reg);
      if (Index - Limit >= VectorRC.getNumRegs() || ZGPURI::isBindingHint(Hint) ||
          ZGPURI::hasRegAliasHint(*MF, LI->Reg) || LI->Segments.size() != 1)
        return false;
      GRASlot First = advanceToInstSlot(LI->beginSlotIdx()), Last = LI->endSlotIdx() & ~1u;
      if (isPHIAt(First) || Last >= FunctionEndSlot ||
          getInstr(First)->getParent() != getInstr(Last)->getParent())
        return false;
      for (GRASlot S = First; S <= Last; S += 2)
        if (TEXInstrInfo::isSampleInst(*getInstr(S)))
          return false;
      Length += LI->endSlotIdx() - LI->beginSlotIdx();
      if (Length > MaxLength)
        return false;
      Moved.push_back(LI);
      NewRegs.push_back(VectorRC.getRegister(Index - Limit));
    }

  GRALiveInterval SwitchedOn{Register()};
  for (unsigned I = 0; I < Moved.size(); ++I) {
    assert(Moved[I]->StackFrameIdx == InvalidFrameIndex && "FrameIdx is already assigned");
    Moved[I]->AssignedPhyReg = NewRegs[I];
    Moved[I]->AssignedSubReg = 0;
    SwitchedOn.addRange(Moved[I]->beginSlotIdx(), Moved[I]->endSlotIdx());
  }
  auto Switch = [this](MachineBasicBlock &MBB, MBBIter Pos, unsigned Edge) {
    BuildMI(MBB, Pos, DebugLoc(), ZII->get(ZGPU::UVGS))
        .addImm(Edge)
        .addImm(0)
        .addImm(0)
        .addImm(Mod::ComponentX);
  };
  for (GRASegment G : SwitchedOn.Segments) {
    MachineInstr *First = getInstr(advanceToInstSlot(G.Begin)), *Last = getInstr(G.End & ~1u);
    Switch(*First->getParent(), First, 0);
    Switch(*Last->getParent(), std::next(Last->getIterator()), 1);
  }
  return true;
}

/// The function keeps the registers below the limit, and they get the names of the private file.
void ZGPUGlobalRegAlloc::leaveRemappedFile() {
  std::tie(FullGPRC, HalfGPRC) = ZGPURegisterInfo::getRFModeSpecificGPRC(*ZTM);
  std::vector<uint32_t> &SpecialRegs = ZRI->getFunctionReservedRegs(*MF);
  unsigned NumSpecialRegs = SpecialRegs.size();
  assert(NumSpecialRegs == NumFullSpecialRegs + NumHalfSpecialRegs);
  SpecialRegs.clear();
  ZRI->replaceRegInLiveIntervals(*MF, *ZTM, nullptr);
}

} // namespace zgpu
