//===- PromotionSelection.cpp - For which values does it pay? -------------===//
//
// Each filter drops candidates, and each candidate that goes may take the reason away from others.
// So they run until nothing changes. A candidate stays when
//
//   1. all that it is computed from is uniform, or comes from an instruction that loads it once;
//   2. its readers can read a uniform register, or compute further uniform values;
//   3. vectors that it belongs to come along;
//   4. it isn't a value that costs next to nothing, read close by;
//   5. its readers stand in the loop that computes it, and no other fibers can get in between.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Uniform/PromotionOptions.h"
#include "Backend/Uniform/ZGPUUGPRPromote.h"

using namespace llvm;

namespace zgpu {

void ZGPUUGPRPromote::selectCandidates() {
  const bool MustGain = PromotionOption::Default;
  auto Filter = [&] {
    return (MustGain && leaveMovesToOthers()) || filterCandidates() || resolveSourceConflicts() ||
           filterByHint() || filterVectorGroups() ||
           (MustGain ? filterByCopies() : filterByUseDistance());
  };
  bool IsChanged = Filter();
  IsChanged |= filterByLoops();
  while (IsChanged)
    IsChanged = Filter();

  if (MustGain)
    keepFasterChains();

  // Over the limit there is no register to be had, and others must know before they count on one.
  unsigned Left = PromotionOption::MaxUGPRs;
  const bool IsLimited = Left != ~0u && dropUnless([&](const CandidateInfo &C) {
                           const bool IsMember =
                               C.GroupSize && C.GPR != C.GroupStart; // comes with the first one
                           return IsMember ? getCandidate(C.GroupStart) != nullptr : Left && Left--;
                         });
  while (IsLimited && Filter())
    ;

  const unsigned NumLeft = count_if(Candidates, [](const auto &C) { return !C.IsDropped; });
  if (NumLeft < PromotionOption::MinPromotions)
    dropUnless([](const CandidateInfo &) { return false; });
  else if (PromotionOption::BreakMayVecs)
    breakMayVecHints();
}

//===----------------------------------------------------------------------===//
// 1 and 2. What it comes from, and who reads it
//===----------------------------------------------------------------------===//

bool ZGPUUGPRPromote::filterCandidates() {
  return dropUnless([this](CandidateInfo &C) { return isWorthPromoting(C); });
}

bool ZGPUUGPRPromote::isWorthPromoting(CandidateInfo &C) {
  const MachineInstr *Def = MRI.getVRegDef(C.GPR);
  assert(Def && "No DefMI");
  const bool IsMove = Def->isCopy() || ZGPUInstrInfo::isMovInstruction(*Def);
  const bool IsPlainMove = Def->isCopy() ? isConstant(Def->getOperand(1))
                                         : IsMove && !ZGPUInstrInfo::isConvertInstruction(*Def);
  auto LeadsOn = [this](const FoldTarget &T) { return isUniformChain(*T.UseMI, 1); };
  auto NeedsNoCast = [](const FoldTarget &T) { return !T.MustCast; };

  if (!isSafeFromOthers(C) || !hasUniformInputs(C, *Def) ||
      (C.NonFoldableUses && none_of(C.Targets, LeadsOn)))
    return false;
  if (C.Targets.size() == 1) {
    const FoldTarget &Only = C.Targets[0];
    const SourceKind From = IsMove ? classifySource(Def->getOperand(1)) : SourceKind::Other;
    if (Only.UseMI->isCopy() ||
        (Only.MustCast && PromotionOption::NoSingleCast &&
         (MF.size() == 1 || From == SourceKind::Number || From == SourceKind::Constant)))
      return false;
  }
  return hasMatchingTypes(C) && suitsPHIs(C, *Def) &&
         countLiveUsers(C) >= PromotionOption::MinUses && suitsMemoryAccess(C, *Def) &&
         (!IsPlainMove || any_of(C.Targets, NeedsNoCast)) && suitsSmallShader(C, *Def);
}

/// A value that is loaded must feed several others, or loading it on the side doesn't pay.
bool ZGPUUGPRPromote::hasUniformInputs(const CandidateInfo &C, const MachineInstr &Def) {
  if (TEXInstrInfo::isISAMInst(Def) || LDSTInstrInfo::isLDIB(Def))
    return count_if(C.Targets, [&](const FoldTarget &T) { return getResultCandidate(*T.UseMI); }) >=
           (IsAggressive ? 2 : 3);
  return hasUniformSources(Def) || (IsAggressive && any_of(C.Targets, [&](const FoldTarget &T) {
                                      return canReadUGPR(*T.UseMI) &&
                                             !LDSTInstrInfo::isSTOREc(*T.UseMI) &&
                                             getResultCandidate(*T.UseMI);
                                    }));
}

/// Halves of floats and integers lie differently for those who read them converted.
bool ZGPUUGPRPromote::hasMatchingTypes(const CandidateInfo &C) const {
  auto IsFloat = [](unsigned Type) { return Type <= ZGPU::F32; };
  return !C.IsHalf ||
         (C.Type != ZGPU::NoDataType && all_of(C.Targets, [&](const FoldTarget &T) {
            const bool IsMoved =
                T.OperandIndex == 1 && isOneOf(T.UseMI->getOpcode(), ZGPU::HIMOVAr, ZGPU::CVTr);
            const unsigned Type = IsMoved ? ZGPUInstrInfo::getMovSrcType(*T.UseMI)
                                          : getDefDataType(*T.UseMI, /*AllowPHI=*/true);
            return Type != ZGPU::NoDataType && IsFloat(Type) == IsFloat(C.Type);
          }));
}

bool ZGPUUGPRPromote::suitsPHIs(CandidateInfo &C, const MachineInstr &Def) {
  if (Def.isPHI())
    for (unsigned I = 1; I < Def.getNumOperands(); I += 2)
      if (!isConstant(Def.getOperand(I)) && !getCandidate(Def.getOperand(I)))
        return false;

  bool FeedsUniformPHI = false, FeedsOtherPHI = false;
  unsigned NumUniformReaders = 0;
  for (const MachineInstr &User : MRI.use_nodbg_instructions(C.GPR)) {
    if (!User.isPHI()) {
      NumUniformReaders += isUniformChain(User, 1);
      continue;
    }
    if (Def.isPHI() && User.getParent() == Def.getParent())
      return false;
    (getResultCandidate(User) ? FeedsUniformPHI : FeedsOtherPHI) = true;
  }
  constexpr unsigned WorthTwoRegisters = 2;
  if (FeedsOtherPHI && !FeedsUniformPHI && NumUniformReaders < WorthTwoRegisters)
    return false;
  C.FeedsPHI |= FeedsOtherPHI;
  return true;
}

/// Is there another access to memory between the two, which are in one block?
static bool hasNonLocalAccessBetween(const MachineInstr &Def, const MachineInstr &Use) {
  for (const MachineInstr *MI = Def.getNextNode(); MI && MI != &Use; MI = MI->getNextNode())
    if (ZGPUInstrInfo::isNonLocalMemoryAccess(MI))
      return true;
  return false;
}

/// The first reader of a loaded value waits for it, and for all accesses before it.
bool ZGPUUGPRPromote::suitsMemoryAccess(const CandidateInfo &C, const MachineInstr &Def) const {
  return !ZGPUInstrInfo::isNonLocalMemoryAccess(&Def) ||
         all_of(C.Targets, [&](const FoldTarget &T) {
           const MachineOperand &Result = T.UseMI->getOperand(0);
           if (ZGPUInstrInfo::isMovInstruction(*T.UseMI) && Result.getReg().isVirtual() &&
               ZGPURI::getRegAllocationHint(MF, Result.getReg()).first == ZGPURI::RegOpMustVec)
             return !MRI.hasOneNonDBGUse(C.GPR);
           return !T.CrossBlock && !hasNonLocalAccessBetween(Def, *T.UseMI);
         });
}

/// A cheap value for two small blocks is as well computed twice.
bool ZGPUUGPRPromote::suitsSmallShader(const CandidateInfo &C, const MachineInstr &Def) {
  constexpr unsigned SmallBlock = 31;
  if (!IsSmallShader || C.Targets.size() != 2 || !isFedByConstants(Def, 2))
    return true;
  const MachineInstr &A = *C.Targets[0].UseMI, &B = *C.Targets[1].UseMI;
  return A.getParent() == B.getParent() || A.getParent()->size() > SmallBlock ||
         B.getParent()->size() > SmallBlock || (isUniformChain(A, 2) && isUniformChain(B, 2));
}

/// Does MI compute a uniform value, and one of its readers another, Depth times?
bool ZGPUUGPRPromote::isUniformChain(const MachineInstr &MI, unsigned Depth) {
  if (!Depth)
    return true;
  const CandidateInfo *Result = canReadUGPR(MI) ? getResultCandidate(MI) : nullptr;
  return Result && !Result->IsHalf &&
         (Depth == 1 || any_of(Result->Targets, [&](const FoldTarget &T) {
            return isUniformChain(*T.UseMI, Depth - 1);
          }));
}

/// Only the first source that is no constant is followed.
bool ZGPUUGPRPromote::isFedByConstants(const MachineInstr &MI, unsigned Depth) const {
  for (const MachineOperand &Op : MI.operands()) {
    if (Op.isImm() || Op.isFPImm() || (Op.isReg() && Op.isDef()) || isConstant(Op))
      continue;
    if (!Op.isReg())
      return false;
    const Register Reg = Op.getReg();
    if (ZGPURegisterInfo::isNullRegister(Reg))
      continue;
    const MachineInstr *Def = Depth && Reg.isVirtual() ? MRI.getVRegDef(Reg) : nullptr;
    return Def && isFedByConstants(*Def, Depth - 1);
  }
  return true;
}

unsigned ZGPUUGPRPromote::countLiveUsers(const CandidateInfo &C) const {
  auto IsDead = [&](const MachineInstr &MI) {
    return !FLOWInstrInfo::isBranch(MI) && MI.getOpcode() != ZGPU::HIMOVAr &&
           MI.getOpcode() != ZGPU::IMOVAi && !LDSTInstrInfo::isSTOREc(MI) &&
           none_of(MI.defs(), [&](const MachineOperand &Def) {
             return Def.getReg().isVirtual() && !MRI.use_nodbg_empty(Def.getReg());
           });
  };
  SmallPtrSet<const MachineInstr *, 8> Live;
  for (const FoldTarget &T : C.Targets)
    if (!IsDead(*T.UseMI))
      Live.insert(T.UseMI);
  return Live.size();
}

//===----------------------------------------------------------------------===//
// Two candidates, and one place for a uniform source
//===----------------------------------------------------------------------===//

/// Whoever loses gets a general register for this reader.
bool ZGPUUGPRPromote::resolveSourceConflicts() {
  bool IsChanged = false;
  auto Mark = [&](CandidateInfo &C, FoldTarget &T) {
    assert(T.UseMI->getOperand(T.OperandIndex).getReg() == C.GPR && "alien target");
    T.MustCast = C.MustCast = IsChanged = true;
  };
  for (CandidateInfo &C : Candidates) {
    if (C.IsDropped)
      continue;
    for (FoldTarget &T : C.Targets) {
      const MachineInstr &MI = *T.UseMI;
      const unsigned Class = ZGPUInstrInfo::getInstrClass(MI);
      const bool HasUniformResult = getResultCandidate(MI);
      if (T.MustCast || (canReadUGPR(MI) && HasUniformResult && hasUniformSources(MI)))
        continue;
      if (Class == ZGPU::ZIC_EFU && !HasUniformResult) {
        Mark(C, T);
        continue;
      }
      if ((Class != ZGPU::ZIC_ALU2 || hasFlag(MI, ZGPU::ALU2_OneSource)) && Class != ZGPU::ZIC_ALU3)
        continue;
      const unsigned OtherOp = T.OperandIndex == 1 ? 2 : 1;
      const MachineOperand &Other = MI.getOperand(OtherOp);
      if (T.OperandIndex > 2 || !Other.isReg())
        continue;
      assert(getClass(Other.getReg()) && "could not retrieve the rc");
      if (isConstant(Other) || isUniform(Other)) {
        Mark(C, T);
        continue;
      }
      CandidateInfo *Rival = getCandidate(Other);
      if (!Rival)
        continue;
      auto Lookup = find_if(Rival->Targets, [&](const FoldTarget &R) {
        return R.UseMI == &MI && R.OperandIndex == OtherOp;
      });
      if (Lookup == Rival->Targets.end() || Lookup->MustCast)
        continue; // it gets a general register already
      if (keepsFold(C, *Rival))
        Mark(*Rival, *Lookup);
      else
        Mark(C, T);
    }
  }
  return IsChanged;
}

/// Is it dearer to copy A than B?
bool ZGPUUGPRPromote::keepsFold(const CandidateInfo &A, const CandidateInfo &B) {
  auto CountOtherBlocks = [](const CandidateInfo &C) {
    SmallPtrSet<const MachineBasicBlock *, 4> Blocks;
    for (const FoldTarget &T : C.Targets)
      if (T.CrossBlock)
        Blocks.insert(T.UseMI->getParent());
    return Blocks.size();
  };
  auto GetKey = [&](const CandidateInfo &C) {
    return std::make_tuple(C.GroupSize, CountOtherBlocks(C), C.Targets.size(),
                           countCandidateResults(C));
  };
  return GetKey(A) > GetKey(B);
}

unsigned ZGPUUGPRPromote::countCandidateResults(const CandidateInfo &C) {
  SmallPtrSet<const CandidateInfo *, 8> Results;
  for (const FoldTarget &T : C.Targets)
    for (const MachineOperand &Def : T.UseMI->defs())
      if (const CandidateInfo *Result = getCandidate(Def))
        Results.insert(Result);
  return Results.size();
}

//===----------------------------------------------------------------------===//
// 3. Vectors
//===----------------------------------------------------------------------===//

bool ZGPUUGPRPromote::filterByHint() {
  return dropUnless([this](const CandidateInfo &C) {
    switch (ZGPURI::getRegAllocationHint(MF, C.GPR).first) {
    case ZGPURI::RegNone:
      return true;
    case ZGPURI::RegMayVec:
      return bool(PromotionOption::BreakMayVecs);
    case ZGPURI::RegMustVec:
      return PromotionOption::MustVec && !C.MustCast;
    default:
      return false;
    }
  });
}

/// The first register of the vector that Reg belongs to, and how many it has.
static std::pair<Register, unsigned> getGroup(const MachineFunction &MF, Register Reg) {
  const ZGPURI::VecRegHint Hint{ZGPURI::getRegAllocationHint(MF, Reg).second};
  return {Register(Reg - Hint.VecHeadDistance()), Hint.getNumRegs()};
}

/// All members of a vector become uniform, or none.
bool ZGPUUGPRPromote::filterVectorGroups() {
  SmallSet<std::pair<unsigned, unsigned>, 4> Broken;
  for (const CandidateInfo &C : Candidates) {
    if (C.IsDropped || LDSTInstrInfo::isLDIB(*MRI.getVRegDef(C.GPR)) ||
        ZGPURI::getRegAllocationHint(MF, C.GPR).first != ZGPURI::RegMustVec)
      continue;
    const auto [First, Size] = getGroup(MF, C.GPR);
    for (unsigned I = 0; I != Size && !Broken.count({First, Size}); ++I) {
      CandidateInfo *Member = getCandidate(Register(First + I));
      if (Member && !Member->NonFoldableUses && !Member->MustCast) {
        Member->GroupSize = Size;
        Member->GroupStart = First;
      } else {
        Broken.insert({First, Size});
      }
    }
  }
  return !Broken.empty() && dropUnless([&](const CandidateInfo &C) {
    return none_of(Broken, [&](std::pair<unsigned, unsigned> Group) {
      return C.GPR >= Group.first && C.GPR < Group.first + Group.second;
    });
  });
}

/// The others of a loose vector needn't lie around a place that is no longer theirs.
void ZGPUUGPRPromote::breakMayVecHints() {
  for (const CandidateInfo &C : Candidates) {
    if (C.IsDropped || ZGPURI::getRegAllocationHint(MF, C.GPR).first != ZGPURI::RegMayVec)
      continue;
    const auto [First, Size] = getGroup(MF, C.GPR);
    for (unsigned I = 0; I != Size; ++I)
      ZGPURI::setRegAllocationHint(MF, First + I, ZGPURI::RegNone, 0, /*Force=*/true);
  }
}

//===----------------------------------------------------------------------===//
// 4. Cheap values
//===----------------------------------------------------------------------===//

bool ZGPUUGPRPromote::filterByUseDistance() {
  return dropUnless([this](const CandidateInfo &C) { return !isNearItsUses(C); });
}

bool ZGPUUGPRPromote::isNearItsUses(const CandidateInfo &C) {
  const MachineInstr *Def = MRI.getVRegDef(C.GPR);
  assert(Def && "No DefMI");
  if (Def->getParent() == Preamble || C.GroupSize || Def->isPHI() ||
      ZGPUInstrInfo::isCompareInstruction(*Def) || !isFedByConstants(*Def, 2))
    return false;
  const unsigned Limit = PromotionOption::UseDistance >> (IsAggressive ? 2 : 0);
  for (const MachineInstr &User : MRI.use_nodbg_instructions(C.GPR)) {
    if (User.isPHI() || User.getParent() != Def->getParent() ||
        (IsSmallShader && !ZGPUInstrInfo::isTextureInstruction(*Def) && getResultCandidate(User) &&
         !ZGPUInstrInfo::isCompareInstruction(User)))
      return false;
    unsigned Distance = 0;
    for (const MachineInstr *MI = Def; MI != &User && Distance < Limit; MI = MI->getNextNode())
      Distance += MI->isCopy() || !ZGPUInstrInfo::isPseudoInstruction(*MI);
    if (Distance >= Limit)
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// 5. Loops
//===----------------------------------------------------------------------===//

/// All fibers enter the loops of counters together. Other values that aren't computed by all fibers
/// at once may not leave their block.
bool ZGPUUGPRPromote::isSafeFromOthers(const CandidateInfo &C) const {
  const MachineInstr &Def = *MRI.getVRegDef(C.GPR);
  const MachineBasicBlock &Home = *Def.getParent();
  if (getClass(C.GPR) == &ZGPU::PredRCRegClass || isCommon(Home) ||
      none_of(C.Targets, [](const FoldTarget &T) { return T.CrossBlock || T.UseMI->isPHI(); }))
    return true;
  const MachineLoop *Loop = Loops ? Loops->getLoopFor(&Home) : nullptr;
  const bool IsCounter =
      Def.isPHI() || any_of(C.Targets, [](const FoldTarget &T) { return T.UseMI->isPHI(); });
  return IsCounter && Loop && Loop->getLoopDepth() == 1 && Loop->getLoopPredecessor() &&
         isCommon(*Loop->getLoopPredecessor());
}

bool ZGPUUGPRPromote::filterByLoops() {
  return Loops && dropUnless([this](const CandidateInfo &C) { return staysInItsLoop(C); });
}

/// Fibers leave a loop one after the other, and those behind it would read what the last round
/// wrote. The same holds within a loop for blocks that only some of the fibers reach in a round.
bool ZGPUUGPRPromote::staysInItsLoop(const CandidateInfo &C) {
  const MachineInstr *Def = MRI.getVRegDef(C.GPR);
  assert(Def && "No DefMI");
  const MachineBasicBlock &Home = *Def->getParent();
  const MachineLoop *Loop = Loops->getLoopFor(&Home);
  if (!Loop || Levels->getRegLevel(C.GPR) == UniformityLevels::PerShader)
    return true;
  return all_of(C.Targets, [&](const FoldTarget &T) {
    const MachineBasicBlock &MBB = *T.UseMI->getParent();
    if (Loops->getLoopFor(&MBB) != Loop)
      return Loop->contains(&MBB);
    return !Levels->isLateInLoop(MBB) || (Loop->getLoopLatch() && Levels->isLateInLoop(Home));
  });
}

} // namespace zgpu
