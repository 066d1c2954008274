//===- Copies.cpp - Copies that one instruction or none can do ------------===//
//
//   vectorizeSamplerCopies
//     %1, %2 = SAM                          %1, %2 = SAM
//     ...                                   %5, %6 = MULTICOPY2rr %1, %2
//     %5 = FMOVrr %1                   =>   ...
//     %6 = FMOVrr %2
//
//   propagateCopy
//     %2 = COPY %1                          FADDrr %1, %1
//     FADDrr %2, %2                    =>
//
//   propagateMovImmIntoCopies
//     %1 = IMOVri 7                    =>   %1 = IMOVri 7
//     %2 = COPY %1                          %2 = IMOVri 7
//
//   coalesceLDGKAddr
//     %2:ugprc = FMOVrr %1                  %2:ugprc = FMOVrr %1
//     LDGK4 %2                              LDGK4 %2
//     %3:ugprc = FMOVrr %1             =>   LDGK4 %2
//     LDGK4 %3
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/CompileOptions.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Copies of what a sample returns
//===----------------------------------------------------------------------===//

namespace {

/// Copies Count registers, or one Count times.
struct CopyRecord {
  Register Result, Source;
  Register ResultRow, SourceRow; ///< where their groups begin; none for a register without one
  unsigned Count = 1;
  bool IsConsecutive = false;

  // Next can be appended if its results start right behind this record's, both sides lie in the
  // same groups, and the total stays within four, the widest MULTICOPY. Two single copies may
  // start either pattern; otherwise the longer record dictates it. With %5 = %1 and %6 = %2
  // already joined, %7 = %3 fits but %7 = %1 doesn't.
  bool takes(const CopyRecord &Next) const {
    if (Next.Result != Result + Count || Next.ResultRow != ResultRow ||
        Next.SourceRow != SourceRow || Count + Next.Count > 4 ||
        (Next.Count > 1 && Count > 1 && Next.IsConsecutive != IsConsecutive))
      return false;
    const bool Follows = Next.Source == Source + Count, IsSame = Next.Source == Source;
    if (Count == 1 && Next.Count == 1)
      return Follows || IsSame;
    return (Count > 1 ? IsConsecutive : Next.IsConsecutive) ? Follows : IsSame;
  }
  // Needs takes(Next) to have held. Then the sources are either equal, which is a repeat, or Count
  // apart, which is a run, so one comparison settles the pattern. Source must be compared before
  // anything else could shift it, and Result and Source stay those of the first copy.
  void take(const CopyRecord &Next) {
    IsConsecutive = Next.Source != Source;
    Count += Next.Count;
  }
};

} // namespace

static Register getGroup(const Peephole &P, Register Reg) {
  // The hint of a grouped register holds its distance from the group's head, so a register at
  // distance 2 gives Reg - 2. Members of one group therefore all yield the same register, which is
  // what the row comparisons rely on.
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Reg);
  return ZGPURI::isMustVecHint(Type) ? Register(Reg - ZGPURI::VecRegHint{Word}.VecHeadDistance())
                                     : Register();
}

static unsigned getResultMove(const MachineInstr &Sample) {
  // Indexed by the sampler's destination type, so the order of the entries matters. Two of the
  // types share IMOVrr.
  static constexpr unsigned Moves[] = {ZGPU::HFMOVrr, ZGPU::FMOVrr,  ZGPU::HIMOVrr,
                                       ZGPU::IMOVrr,  ZGPU::HIMOVrr, ZGPU::IMOVrr};
  const unsigned Type = TEXInstrInfo::getSamplerDstType(Sample);
  if (Type >= std::size(Moves))
    assert(false && "Invalid dst type of sampler instruction");
  return Moves[Type];
}

// Joins records in any order of discovery and tells whether at least one pair was joined. For
// results %5, %7, %6 copied from %1, %3, %2, the first record skips %7, takes %6, then starts over
// and takes %7, ending with Count 3.
static bool mergeRecords(SmallVectorImpl<CopyRecord> &Records) {
  const unsigned Before = Records.size();
  for (unsigned I = 0; I < Records.size(); ++I)
    for (unsigned J = 0; J < Records.size(); ++J)
      if (J != I && Records[I].takes(Records[J])) {
        Records[I].take(Records[J]);
        Records.erase(Records.begin() + J);
        I -= J < I;
        // The loop's increment wraps this to 0, so the scan restarts from the first record.
        J = -1u; // what is longer now may take others
      }
  return Records.size() != Before;
}

static void buildCopy(Peephole &P, MachineInstr &Sample, MachineBasicBlock::iterator Position,
                      const CopyRecord &Record, unsigned Move) {
  // Indexed by Count - 1. A record that found no partner becomes a plain COPY, which has none of
  // the immediates added below.
  static constexpr unsigned Opcodes[] = {TargetOpcode::COPY, ZGPU::MULTICOPY2rr, ZGPU::MULTICOPY3rr,
                                         ZGPU::MULTICOPY4rr};
  auto New =
      P.build(*Sample.getParent(), Position, Sample.getDebugLoc(), Opcodes[Record.Count - 1]);
  for (unsigned I = 0; I != Record.Count; ++I)
    New.addDef(Record.Result + I);
  for (unsigned I = 0; I != Record.Count; ++I)
    New.addReg(Record.Source + (Record.IsConsecutive ? I : 0));
  if (Record.Count == 1)
    return;
  New.addImm(Move).addImm(Mod::ComponentX);
  // Results without a group are tied together here so that they get registers in a row. An
  // existing group already does this and its hints are left alone.
  if (!Record.ResultRow)
    ZGPURI::setVectorRegHints(P.MF, Record.Result, ZGPURI::RegMustVec, Record.Count);
}

/// Copies in other blocks stay: they may never run.
bool vectorizeSamplerCopies(Peephole &P, MachineInstr &Sample) {
  if (!TEXInstrInfo::isSampleInst(Sample) || TEXInstrInfo::isSampleWithByteDst(Sample))
    return false;
  const unsigned Move = getResultMove(Sample);
  SmallVector<CopyRecord, 4> Records;
  SmallVector<MachineInstr *, 4> Copies;
  for (const MachineOperand &Result : Sample.defs()) {
    if (!Result.getReg().isVirtual())
      continue;
    for (MachineInstr &User : P.MRI.use_nodbg_instructions(Result.getReg())) {
      // Such readers are merely skipped and stay as they are, whereas a result that fails the next
      // test makes the whole sample give up.
      if ((!User.isCopy() && User.getOpcode() != Move) || !hasNoModifiers(User) ||
          User.getParent() != Sample.getParent() || !User.getOperand(0).getReg().isVirtual())
        continue;
      const Register To = User.getOperand(0).getReg();
      // A single definition is required because the copy moves up to the sample, where it could
      // otherwise change places with another write of the same register.
      if (ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(To)) || !P.MRI.hasOneDef(To) ||
          P.getClass(To) != P.getClass(Result.getReg()) ||
          (P.Options.EnableAliasTP &&
           any_of(P.MRI.use_nodbg_instructions(To), ZGPUInstrInfo::isTextureInstruction)))
        return false;
      Records.push_back({To, Result.getReg(), getGroup(P, To), getGroup(P, Result.getReg())});
      Copies.push_back(&User);
    }
  }
  // Nothing has been altered up to here. Once one pair joins, all collected copies are rebuilt,
  // including those left single, so every original can be erased below.
  if (Records.size() > 4 || !mergeRecords(Records))
    return false;
  auto Position = std::next(Sample.getIterator());
  if (Position != Sample.getParent()->end() && ZGPUInstrInfo::isExtendRegUseInstruction(*Position))
    ++Position;
  // The position may be one of the copies.
  for (const CopyRecord &Record : Records)
    buildCopy(P, Sample, Position, Record, Move);
  for (MachineInstr *Copy : Copies) {
    P.MRI.clearKillFlags(Copy->getOperand(1).getReg());
    P.erase(*Copy);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Copies that nobody needs
//===----------------------------------------------------------------------===//

/// These find further registers behind the one that they name.
static bool readsByPlace(const MachineInstr &MI) {
  return isFamily(MI, ZGPU::Family::GETGPRBASE) || LDSTInstrInfo::isLDIB_BLK(MI) ||
         LDSTInstrInfo::isLDL_BLK(MI) || LDSTInstrInfo::isSTIB_BLK(MI);
}

/// Only where the result stays in its block: beyond it, the source might live longer for nothing.
bool propagateCopy(Peephole &P, MachineInstr &Copy) {
  if (!ZGPUInstrInfo::isVirtualGPRCopy(Copy) || !hasNoModifiers(Copy) ||
      !(Copy.isCopy() || P.Options.EnableAliasTP))
    return false;
  const Register Result = Copy.getOperand(0).getReg(), Source = Copy.getOperand(1).getReg();
  const bool IsBound = ZGPURI::isMustVecHint(P.getHint(Result)) ||
                       ZGPURI::hasRegAliasHint(P.MF, Result) ||
                       (!Copy.isCopy() && !(P.isFree(Result) && P.isFree(Source)));
  // Readers of Result will read Source instead, which gives the same value only if neither
  // register is written a second time.
  if (IsBound || P.getClass(Result) != P.getClass(Source) || !P.MRI.hasOneDef(Result) ||
      !P.MRI.hasOneDef(Source) ||
      any_of(P.MRI.use_nodbg_instructions(Result), [&](const MachineInstr &User) {
        return User.getParent() != Copy.getParent() || User.isPHI() || readsByPlace(User);
      }))
    return false;
  // A hint other than RegMayVec must carry over to Source; if it can't, the copy stays.
  if (P.getHint(Result) != ZGPURI::RegMayVec &&
      !ZGPURI::copyRegAllocationHintIfCompatible(P.MF, Result, Source))
    return false;
  // The copy has to go first: replaceRegWith also rewrites definitions, and would turn it into a
  // second definition of Source.
  P.erase(Copy);
  P.MRI.replaceRegWith(Result, Source);
  // Source now lives as long as Result did, so a kill flag on one of its earlier readers could be
  // wrong.
  P.MRI.clearKillFlags(Source);
  return true;
}

//===----------------------------------------------------------------------===//
// Copies of numbers
//===----------------------------------------------------------------------===//

/// A copy of several registers becomes one copy for each. Those that write at an index stay.
static void splitMultiCopy(Peephole &P, MachineInstr &MI) {
  const unsigned Count = MI.getNumExplicitDefs();
  for (unsigned I = 0; I != Count; ++I)
    P.buildBefore(MI, TargetOpcode::COPY, MI.getOperand(I).getReg())
        .addReg(MI.getOperand(Count + I).getReg());
  P.erase(MI);
}

bool propagateMovImmIntoCopies(Peephole &P, MachineInstr &Number) {
  unsigned Twin = 0;
  switch (Number.getOpcode()) {
  case ZGPU::FMOVri:
    Twin = ZGPU::FMOVrr;
    break;
  case ZGPU::HFMOVri:
    Twin = ZGPU::HFMOVrr;
    break;
  case ZGPU::HIMOVri:
    Twin = ZGPU::HIMOVrr;
    break;
  case ZGPU::IMOVri:
    Twin = ZGPU::IMOVrr;
    break;
  default:
    return false;
  }
  const Register Source = Number.getOperand(0).getReg();
  // With a second definition, a copy might read something other than this number. Operands that
  // aren't plain immediates are left alone too.
  if (!Source.isVirtual() || !P.MRI.hasOneDef(Source) ||
      !(Number.getOperand(1).isImm() || Number.getOperand(1).isFPImm()))
    return false;
  // Collected first because splitting changes the use list being walked. A multi-copy that repeats
  // Source shows up once per read but must be split only once.
  SmallVector<MachineInstr *, 4> Users;
  for (MachineInstr &User : P.MRI.use_nodbg_instructions(Source))
    if (ZGPUInstrInfo::isMultiCopy(User) && !ZGPUInstrInfo::isMovRelativeDst(User) &&
        !is_contained(Users, &User))
      Users.push_back(&User);
  bool IsChanged = !Users.empty();
  for (MachineInstr *User : Users)
    splitMultiCopy(P, *User);
  // Runs after the splitting so that it also meets the new single copies. Those that read other
  // registers remain plain COPYs.
  IsChanged |= P.changeReaders(Source, [&](MachineOperand &Use) {
    MachineInstr &Copy = *Use.getParent();
    // Number's opcode is reused for the copy's result, so both registers must have the same
    // precision.
    if ((!Copy.isCopy() && Copy.getOpcode() != Twin) || !hasNoModifiers(Copy) ||
        !ZGPURegisterInfo::haveSamePrecision(P.getClass(Copy.getOperand(0).getReg()),
                                             P.getClass(Source)))
      return false;
    auto New = P.buildBefore(Copy, Number.getOpcode(), Copy.getOperand(0).getReg());
    // Skips the result and carries over the number with any explicit operands behind it. Number
    // itself stays, even if no reader is left.
    for (const MachineOperand &Op : drop_begin(Number.explicit_operands()))
      New.add(Op);
    P.erase(Copy);
    return true;
  });
  return IsChanged;
}

//===----------------------------------------------------------------------===//
// Addresses of constant loads
//===----------------------------------------------------------------------===//

/// The load takes its address from two registers in a row, so both halves are shared or none.
bool coalesceLDGKAddr(Peephole &P) {
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF) {
    // Starts empty in each block, so a load only shares copies already used by an earlier load of
    // the same block.
    DenseMap<std::pair<unsigned, unsigned>, Register>
        Addresses; // of copied registers: their copies
    for (MachineInstr &Load : MBB) {
      if (!LDSTInstrInfo::isLDGK(Load))
        continue;
      // The address comes right behind the load's results; its second half is implied as First +
      // 1.
      const Register First = Load.getOperand(Load.getNumExplicitDefs()).getReg();
      MachineInstr *Moves[] = {P.getDefinition(First), P.getDefinition(First + 1)};
      if (any_of(Moves, [](const MachineInstr *Move) {
            return !Move || Move->getOpcode() != ZGPU::FMOVrr || !hasNoModifiers(*Move);
          }))
        continue;
      // The first load with a given pair of sources records its copy, and later ones find it. If
      // %4, %5 and then %6, %7 are copied from %1, %2, the second insert fails and returns %4, so
      // %6 becomes %4 and %7 becomes %5.
      const auto [Known, IsNew] = Addresses.insert(
          {{Moves[0]->getOperand(1).getReg(), Moves[1]->getOperand(1).getReg()}, First});
      const Register Earlier = Known->second;
      // Equal registers mean that both loads already share one copy, which must not be erased.
      if (IsNew || Earlier == First)
        continue;
      for (unsigned I : {0, 1}) {
        P.MRI.replaceRegWith(First + I, Earlier + I);
        // The earlier copy may have been marked as killed at its own load, but it's now read again
        // further down.
        P.MRI.clearKillFlags(Earlier + I);
        P.erase(*Moves[I]);
      }
      IsChanged = true;
    }
  }
  return IsChanged;
}

} // namespace zgpu
