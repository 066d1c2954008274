//===- Groups.cpp - Registers that must lie in a row ----------------------===//
//
//   computeInRow
//     %5:fullrc = BARYi 0                       %7:fullrc = BARYi 0
//     %7:fullrc = FMOVrr %5               =>    SAM %7, %8
//     SAM %7, %8                                FMULrr %7, 2.0
//     FMULrr %5, 2.0
//
//   coalesceGroupCopies, where %1 and %2 lie in a row, too
//     %5:fullrc = FMOVrr %1                     SAM %1, %2
//     %6:fullrc = FMOVrr %2               =>
//     SAM %5, %6
//
//   coalesceRegPairMoves, where %1 would like to be %5, and %2 to be %6
//     %1:fullrc = FADDrr %3, %4                 %5:fullrc = FADDrr %3, %4
//     %2:fullrc = FMULrr %3, %4           =>    %6:fullrc = FMULrr %3, %4
//     %5:fullrc = FMOVrr %1
//     %6:fullrc = FMOVrr %2
//
//   commonRows, behind the scheduler
//     %1 = IMOVrr $c0_x                         %1 = IMOVrr $c0_x
//     %2 = IMOVrr $c0_y                         %2 = IMOVrr $c0_y
//     ...                                 =>    ...
//     %5 = IMOVrr $c0_x                         SAM %1, %2
//     %6 = IMOVrr $c0_y
//     SAM %5, %6
//
//   dedupCombine
//     COMBINEVEC4 %4, %5, %4, %6      =>    COMBINEVEC3 %4, %5, %6
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Target/CompileOptions.h"
#include "llvm/ADT/SetVector.h"

using namespace llvm;

namespace zgpu {

/// Has Reg no hint but a wish?
static bool isMovable(const Peephole &P, Register Reg) {
  const unsigned Type = P.getHint(Reg);
  return Type == ZGPURI::RegNone || Type == ZGPURI::RegPref || Type == ZGPURI::RegMayVec;
}

/// A value that an instruction wants next to others is computed there, and its other readers find
/// it there, too.
bool computeInRow(Peephole &P, MachineInstr &Move) {
  if (!isPlainCopy(Move) || !Move.getOperand(0).isReg() || !Move.getOperand(1).isReg())
    return false;
  const Register Result = Move.getOperand(0).getReg(), Source = Move.getOperand(1).getReg();
  if (!Result.isVirtual() || !Source.isVirtual() || !isMovable(P, Source) ||
      P.getClass(Result) != P.getClass(Source) || !P.MRI.hasOneDef(Result) ||
      !P.MRI.hasOneDef(Source) ||
      ZGPURI::getRegAllocationHint(P.MF, Result).first != ZGPURI::RegMustVec ||
      !(Move.isCopy() || ZGPUInstrInfo::getInstrModifiers(Move) == Mod::ComponentX))
    return false;
  // Wishes of several registers come true together, or are left alone.
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Source);
  const ZGPURI::VecRegHint Wish{Word}, Row{ZGPURI::getRegAllocationHint(P.MF, Result).second};
  if (Type == ZGPURI::RegMayVec && (Wish.VecHeadDistance() != Row.VecHeadDistance() ||
                                    Wish.VecTailDistance() != Row.VecTailDistance()))
    return false;
  const MachineInstr &Definition = *P.MRI.getVRegDef(Source);
  if (!ZGPUInstrInfo::isMovOrALUInstruction(Definition) || Definition.getNumExplicitDefs() != 1 ||
      any_of(P.MRI.use_instructions(Source), [](const MachineInstr &User) {
        return User.isPHI() || ZGPUInstrInfo::isCombineInstruction(User);
      }))
    return false;
  P.erase(Move);
  P.MRI.replaceRegWith(Source, Result);
  P.MRI.clearKillFlags(Result);
  return true;
}

//===----------------------------------------------------------------------===//
// Copies of whole rows
//===----------------------------------------------------------------------===//

namespace {

struct Row {
  Register First;
  unsigned Count;
  uint32_t Needs; ///< where it must begin: the upper part of the hint's word
};

} // namespace

/// The registers that lie in a row with Reg, at least itself.
static Row getRow(const Peephole &P, Register Reg) {
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Reg);
  const ZGPURI::VecRegHint Place{Word};
  if (!ZGPURI::isMustVecHint(Type) && Type != ZGPURI::RegMayVec)
    return {Reg, 1, 0};
  return {Reg - Place.VecHeadDistance(), Place.getNumRegs(), Word >> 16};
}

/// Which rows can take the place of which others. Modules with matrices want fewer copies still.
static bool mayBecome(const Peephole &P, unsigned To, unsigned From) {
  using namespace ZGPURI;
  if (P.HasMatrices)
    return (To == RegNone || To == RegMustVec || To == RegOpMustVec || To == RegMayVec ||
            To == RegPref) &&
           (From == RegNone || From == RegMustVec || From == RegIpMustVec || From == RegMayVec ||
            From == RegPref);
  return (To == RegMustVec || To == RegOpMustVec || To == RegMayVec) &&
         (From == RegMustVec || From == RegIpMustVec || From == RegMayVec);
}

static bool isRowCopy(const MachineInstr &MI) {
  return ZGPUInstrInfo::isVirtualGPRCopy(MI) && hasNoModifiers(MI);
}

/// Can Source be read where Copy's result is? An alias wants to lie where its partner does.
static bool canReplaceMember(const Peephole &P, const MachineInstr &Copy, Register Source) {
  const Register Member = Copy.getOperand(0).getReg();
  if (!P.MRI.hasOneDef(Source) || P.getClass(Source) != P.getClass(Member))
    return false;
  if (ZGPURI::hasRegAliasHint(P.MF, Member) &&
      !(ZGPURI::hasRegAliasHint(P.MF, Source)
            ? ZGPURI::getRegAliasHint(P.MF, Source) == ZGPURI::getRegAliasHint(P.MF, Member)
            : P.hasOneReader(Source)))
    return false;
  return none_of(P.MRI.use_nodbg_instructions(Member), ZGPUInstrInfo::isMovRelativeDst) &&
         !(P.TM.getRegAllocKind() == GlobalAllocator &&
           any_of(P.MRI.use_nodbg_instructions(Source),
                  [](const MachineInstr &User) { return User.isPHI(); }));
}

/// All registers of a row come from another one in the same order.
bool coalesceGroupCopies(Peephole &P, MachineInstr &Copy) {
  if (!isRowCopy(Copy))
    return false;
  const Register Result = Copy.getOperand(0).getReg(), Source = Copy.getOperand(1).getReg();
  const unsigned To = P.getHint(Result), From = P.getHint(Source);
  if (!mayBecome(P, To, From))
    return false;
  const Row New = getRow(P, Result), Old = getRow(P, Source);
  const bool IsWish = isMovable(P, Result), BecomesRow = To != From && !IsWish;
  const bool TakesPlace = BecomesRow && From != ZGPURI::RegIpMustVec;
  if (New.Count > Old.Count || (BecomesRow && New.Count != Old.Count) ||
      (New.Count == 1 && To != ZGPURI::RegNone && To != ZGPURI::RegPref) ||
      (New.Needs != Old.Needs && !(TakesPlace && !Old.Needs)))
    return false;
  const unsigned Before = New.First == Result ? 0 : Result - New.First;
  if (Source - Old.First < Before || (BecomesRow && Source - Old.First != Before))
    return false;
  const Register FirstSource = Source - Before;
  if (FirstSource - Old.First + New.Count > Old.Count)
    return false;

  SmallVector<MachineInstr *, 4> Copies;
  for (unsigned I = 0; I != New.Count; ++I) {
    MachineInstr *Member = P.getDefinition(New.First + I);
    if (!Member || Member->getOpcode() != Copy.getOpcode() || !isRowCopy(*Member) ||
        Member->getOperand(1).getReg() != FirstSource + I || P.getHint(FirstSource + I) != From ||
        !canReplaceMember(P, *Member, FirstSource + I))
      return false;
    Copies.push_back(Member);
  }
  // An array has a long chain of copies behind each of its members, so one that isn't constant ends
  // the search.
  if (all_of(Copies, [&](const MachineInstr *Member) {
        return bool(traceToConstReg(P, Member->getOperand(1)));
      }))
    return false;

  for (unsigned I = 0; I != New.Count; ++I) {
    const Register Member = New.First + I, Kept = FirstSource + I;
    const bool HasAlias = ZGPURI::hasRegAliasHint(P.MF, Kept);
    const Register Alias = HasAlias ? ZGPURI::getRegAliasHint(P.MF, Kept)
                           : ZGPURI::hasRegAliasHint(P.MF, Member)
                               ? ZGPURI::getRegAliasHint(P.MF, Member)
                               : Register();
    if (TakesPlace)
      ZGPURI::setRegAllocationHint(P.MF, Kept, To,
                                   ZGPURI::getRegAllocationHint(P.MF, Member).second,
                                   /*Force=*/true);
    if (Alias && (TakesPlace || !HasAlias))
      ZGPURI::addRegAllocationHint(P.MF, Kept, Alias);
    P.erase(*Copies[I]);
    P.MRI.replaceRegWith(Member, Kept);
    P.MRI.clearKillFlags(Kept);
  }
  return true;
}

/// The value that Move puts into Result, which is the first or second register of a pair. It is
/// computed in the same block and wants to lie there.
static Register findPairSource(const Peephole &P, const MachineInstr *Move, Register Result,
                               const MachineBasicBlock &MBB) {
  if (!Move || (Move->getOpcode() != ZGPU::FMOVrr && Move->getOpcode() != ZGPU::IMOVrr) ||
      !hasNoModifiers(*Move) || Move->getParent() != &MBB)
    return {};
  const Register Source = Move->getOperand(1).getReg();
  const MachineInstr *Definition = P.getDefinition(Source);
  if (!Definition || Definition->isPHI() || Definition->getParent() != &MBB ||
      P.getClass(Source) != P.getClass(Result) ||
      ZGPURI::getRegAllocationHint(P.MF, Source) !=
          std::pair<unsigned, uint32_t>(ZGPURI::RegPref, Result) ||
      any_of(P.MRI.use_nodbg_instructions(Result), ZGPUInstrInfo::isLoadStoreInstruction))
    return {};
  return Source;
}

bool coalesceRegPairMoves(Peephole &P, MachineInstr &Move) {
  if (Move.getOpcode() != ZGPU::FMOVrr && Move.getOpcode() != ZGPU::IMOVrr)
    return false;
  const Register First = Move.getOperand(0).getReg();
  if (!First.isVirtual() ||
      ZGPURI::getRegAllocationHint(P.MF, First) !=
          std::pair<unsigned, uint32_t>(ZGPURI::RegMustVec, ZGPURI::VecRegHint::get(0, 2)))
    return false;
  MachineInstr *Moves[] = {P.getDefinition(First), P.getDefinition(First + 1)};
  const Register Sources[] = {findPairSource(P, Moves[0], First, *Move.getParent()),
                              findPairSource(P, Moves[1], First + 1, *Move.getParent())};
  if (!Sources[0] || !Sources[1])
    return false;
  for (unsigned I : {0, 1}) {
    P.erase(*Moves[I]);
    P.MRI.replaceRegWith(Sources[I], First + I);
    P.MRI.clearKillFlags(First + I);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Rows of the same constants
//===----------------------------------------------------------------------===//

/// The moves that fill the row which begins with Move's result: two or three integers from
/// constants or numbers, in one block. Empty for others.
static SmallVector<MachineInstr *, 3> getConstantRow(const Peephole &P, MachineInstr &Move) {
  const bool IsNumber = Move.getOpcode() == ZGPU::IMOVri;
  if ((!IsNumber && Move.getOpcode() != ZGPU::IMOVrr) || !Move.getOperand(0).getReg().isVirtual())
    return {};
  const Register First = Move.getOperand(0).getReg();
  const Row Place = getRow(P, First);
  if (!ZGPURI::isMustVecHint(P.getHint(First)) || Place.First != First || Place.Count < 2 ||
      Place.Count > 3)
    return {};
  SmallVector<MachineInstr *, 3> Moves;
  for (unsigned I = 0; I != Place.Count; ++I) {
    MachineInstr *Member = P.getDefinition(First + I);
    if (!Member || Member->getOpcode() != Move.getOpcode() ||
        Member->getParent() != Move.getParent() || !hasNoModifiers(*Member) ||
        ZGPURI::hasRegAliasHint(P.MF, First + I) ||
        !(IsNumber ? Member->getOperand(1).isImm() : bool(getConstant(P, Member->getOperand(1)))))
      return {};
    Moves.push_back(Member);
  }
  return Moves;
}

/// Do two such rows hold the same? A number's move is cheaper than registers that live on for long,
/// so they must be near.
static bool isSameRow(const Peephole &P, ArrayRef<MachineInstr *> A, ArrayRef<MachineInstr *> B,
                      unsigned Distance) {
  constexpr unsigned Farthest = 8;
  const Register X = A[0]->getOperand(0).getReg(), Y = B[0]->getOperand(0).getReg();
  if (A.size() != B.size() || A[0]->getOpcode() != B[0]->getOpcode() ||
      (A[0]->getOpcode() == ZGPU::IMOVri && Distance > Farthest) ||
      ZGPURI::getRegAllocationHint(P.MF, X) != ZGPURI::getRegAllocationHint(P.MF, Y))
    return false;
  for (unsigned I = 0; I != A.size(); ++I) {
    const MachineOperand &Source = A[I]->getOperand(1);
    if (!Source.isIdenticalTo(B[I]->getOperand(1)) || P.getClass(X + I) != P.getClass(Y + I) ||
        (Source.isReg() && !P.isConstantSame(Source.getReg(), *A[I], *B[I])))
      return false;
  }
  return true;
}

bool commonRows(Peephole &P) {
  struct KnownRow {
    SmallVector<MachineInstr *, 3> Moves;
    unsigned Position;
  };
  unsigned NumCommon = 0;
  for (MachineBasicBlock &MBB : P.MF) {
    SmallVector<KnownRow, 8> Rows;
    SmallVector<std::pair<MachineInstr *, Register>, 8> Repeated; // moves, and where the same is
    SmallPtrSet<const MachineInstr *, 8> Seen;
    unsigned Position = 0;
    for (MachineInstr &MI : MBB) {
      ++Position;
      const SmallVector<MachineInstr *, 3> Moves = getConstantRow(P, MI);
      auto Known = Moves.empty() ? Rows.end() : find_if(Rows, [&](const KnownRow &Row) {
        return isSameRow(P, Row.Moves, Moves, Position - Row.Position) &&
               all_of(Row.Moves, [&](MachineInstr *Move) { return Seen.count(Move); });
      });
      if (Known != Rows.end() && NumCommon < PeepholeOption::MaxCseNum) {
        ++NumCommon;
        for (unsigned I = 0; I != Moves.size(); ++I)
          Repeated.push_back({Moves[I], Known->Moves[I]->getOperand(0).getReg()});
      } else if (!Moves.empty())
        Rows.push_back({Moves, Position});
      if (ZGPUInstrInfo::isMovInstruction(MI))
        Seen.insert(&MI);
    }
    for (auto [Move, Same] : Repeated) {
      const Register Old = Move->getOperand(0).getReg();
      P.erase(*Move);
      P.MRI.replaceRegWith(Old, Same);
      P.MRI.clearKillFlags(Same);
    }
  }
  return NumCommon != 0;
}

/// No register can lie in two places of a row.
bool dedupCombine(Peephole &P, MachineInstr &Combine) {
  const unsigned Size = FakeInstrInfo::getCOMBINESize(Combine);
  SmallSetVector<Register, 4> Distinct;
  for (unsigned I = 0; I != Size; ++I)
    if (Combine.getOperand(I).isReg())
      Distinct.insert(Combine.getOperand(I).getReg());
  if (Distinct.size() == Size)
    return false;
  if (Distinct.size() > 1) {
    auto New = P.build(*Combine.getParent(), Combine, Combine.getDebugLoc(),
                       ZGPUInstrInfo::getCOMBINEOpcode(Distinct.size()));
    for (Register Reg : Distinct)
      New.addReg(Reg);
    New.addImm(ZGPUInstrInfo::getInstrModifiers(Combine));
  }
  P.erase(Combine);
  return true;
}

} // namespace zgpu
