//===- PromotionRewrite.cpp - Values get their uniform registers ----------===//
//
// A reader takes the value from the uniform register when it can. Others read the general register,
// when it is still there, or a copy made just before them:
//
//   %1 = FMULrr $c0_x, $c0_y             %4:ugprc = FMULrr $c0_x, $c0_y
//   %2 = FADDrr %5, %1             =>    %2 = FADDrr %5, %4
//   %3 = FADDrr %2, $c0_z, %1            %6 = FMOVrr %4
//                                        %3 = ...
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Uniform/ZGPUUGPRPromote.h"
#include "llvm/ADT/SetVector.h"

using namespace llvm;

namespace zgpu {

// Gives each remaining candidate its uniform register and rewrites the code around it. Vectors
// move as a whole, started by their first member, so that their new registers lie in a row. For
// each member rewriteDefinition() settles who produces the uniform value and whether the general
// register stays; rewriteUses() needs both answers to choose between folding, the old register and
// a fresh copy. Combines are erased last, when all of their members have moved.
void ZGPUUGPRPromote::promoteCandidates() {
  for (CandidateInfo &C : Candidates)
    if (!C.IsDropped && !C.AllocatedUGPR && (!C.GroupSize || C.GPR == C.GroupStart))
      promoteGroup(C);

  // A combine is listed under each candidate that it reads; the set keeps it from being erased
  // twice.
  SmallSetVector<MachineInstr *, 8> Combines; // vectors that no longer lie together
  for (const CandidateInfo &C : Candidates)
    if (!C.IsDropped)
      Combines.insert(C.Combines.begin(), C.Combines.end());
  for (MachineInstr *Combine : Combines)
    Combine->eraseFromParent();
}

void ZGPUUGPRPromote::promoteGroup(CandidateInfo &First) {
  const unsigned Hint = ZGPURI::getRegAllocationHint(MF, First.GPR).first;
  assert((!Hint || Hint == ZGPURI::RegMustVec || Hint == ZGPURI::RegMayVec) && "unexpected hint");
  if (getClass(First.GPR) == &ZGPU::PredRCRegClass) {
    // A predicate stays where it is, but the comparison may run for the whole wave.
    MachineInstr &Def = *MRI.getVRegDef(First.GPR);
    // No new register is made for a predicate, so its readers stay untouched.
    if (canReadUGPR(Def) && ZGPUInstrInfo::hasInstrModifiers(Def) && hasUniformSources(Def))
      ZGPUInstrInfo::setInstrModifiers(Def, ZGPUInstrInfo::getInstrModifiers(Def) |
                                                Mod::UniformPredicate);
    return;
  }

  const unsigned Size = std::max(First.GroupSize, 1u);
  SmallVector<Register, 4> New;
  // All registers are created before any code is rewritten. The rewriting makes registers for
  // copies, and these would otherwise land between the members, which are addressed as New[0] + I.
  for (unsigned I = 0; I != Size; ++I) {
    New.push_back(
        MRI.createVirtualRegister(First.IsHalf ? &ZGPU::HUGPRCRegClass : &ZGPU::UGPRCRegClass));
    assert(New[I] == New[0] + I && "failed to allocate adjacent vregs");
  }
  MachineInstr *Producer = nullptr;
  for (unsigned I = 0; I != Size; ++I) {
    CandidateInfo *C = getCandidate(Register(First.GPR + I));
    assert(C && !C->AllocatedUGPR && "already allocated a UGPR");
    bool KeepsGPR = false;
    Producer = rewriteDefinition(*C, New[I], Producer, KeepsGPR);
    // Must be set before rewriteUses(), which puts this register into the readers.
    C->AllocatedUGPR = New[I];
    rewriteUses(*C, *Producer, KeepsGPR);
  }
  if (Hint)
    ZGPURI::setVectorRegHints(MF, New[0], Hint, Size);
}

MachineInstr *ZGPUUGPRPromote::buildMove(const CandidateInfo &C, MachineBasicBlock &MBB,
                                         MachineBasicBlock::iterator Where, Register To,
                                         Register From) const {
  // The opcode follows kind and width: a half F16 value moves with HFMOVrr, a full S32 value with
  // IMOVrr.
  const bool IsFloat = C.Type <= ZGPU::F32;
  const unsigned Opcode = C.IsHalf ? (IsFloat ? ZGPU::HFMOVrr : ZGPU::HIMOVrr)
                                   : (IsFloat ? ZGPU::FMOVrr : ZGPU::IMOVrr);
  const DebugLoc Loc = Where == MBB.end() ? DebugLoc() : Where->getDebugLoc();
  return BuildMI(MBB, Where, Loc, ZII.get(Opcode), To).addReg(From).addImm(Mod::ComponentX);
}

//===----------------------------------------------------------------------===//
// The definition
//===----------------------------------------------------------------------===//

MachineInstr *ZGPUUGPRPromote::rewriteDefinition(CandidateInfo &C, Register New,
                                                 MachineInstr *Previous, bool &KeepsGPR) {
  MachineInstr &Def = *MRI.getVRegDef(C.GPR);
  MachineBasicBlock &MBB = *Def.getParent();
  const bool IsMove = isPlainCopy(Def) || isConstantMove(Def);
  // When one instruction defines several members, each copy goes behind the one before it, so the
  // copies keep the order of the vector. Behind a PHI, a copy has to wait until all PHIs of the
  // block are over.
  const bool IsOfPrevious = Previous && any_of(Def.defs(), [&](const MachineOperand &Op) {
                              return Op.getReg() == C.GPR - 1;
                            });
  const auto Behind = Def.isPHI()    ? MBB.getFirstNonPHI()
                      : IsOfPrevious ? std::next(Previous->getIterator())
                                     : std::next(Def.getIterator());
  KeepsGPR = C.FeedsPHI || C.NonFoldableUses;

  const bool IsUniform = (canReadUGPR(Def) || Def.isPHI()) && hasUniformSources(Def);
  // The definition has to stay general, so the uniform register is filled by a copy behind it.
  if (!IsUniform && !IsMove && !ZGPUInstrInfo::isPairedTypeConversion(Def)) {
    KeepsGPR = true;
    return buildMove(C, MBB, Behind, New, C.GPR);
  }
  MachineOperand &Result =
      *find_if(Def.defs(), [&](const MachineOperand &Op) { return Op.getReg() == C.GPR; });
  if (!KeepsGPR) {
    Result.setReg(New);
    return &Def;
  }
  // Loading the constant twice keeps the general register independent of the scalar ALU.
  if (IsMove) {
    MachineInstr *Twin = MF.CloneMachineInstr(&Def);
    Twin->getOperand(0).setReg(New);
    MBB.insertAfter(Def.getIterator(), Twin);
    return Twin;
  }
  // The value is computed once, in the uniform register, and copied back. The copy is returned as
  // the producer.
  Result.setReg(New);
  return buildMove(C, MBB, Behind, C.GPR, New);
}

//===----------------------------------------------------------------------===//
// The readers
//===----------------------------------------------------------------------===//

bool ZGPUUGPRPromote::compareTargets(const FoldTarget &A, const FoldTarget &B) const {
  // Sorted by block and then by position, so that a copy made for one reader stands before the
  // later ones that share it.
  auto GetKey = [this](const FoldTarget &T) {
    return std::make_pair(T.UseMI->getParent()->getNumber(), Numbers.lookup(T.UseMI));
  };
  return GetKey(A) < GetKey(B);
}

void ZGPUUGPRPromote::rewriteUses(CandidateInfo &C, MachineInstr &Producer, bool KeepsGPR) {
  llvm::stable_sort(
      C.Targets, [this](const FoldTarget &A, const FoldTarget &B) { return compareTargets(A, B); });
  constexpr unsigned NearEnough = 3; // instructions for which a copy waits for its next reader
  Register Cast;
  const MachineInstr *CastFor = nullptr;
  for (const FoldTarget &T : C.Targets) {
    MachineInstr &User = *T.UseMI;
    MachineOperand &Op = User.getOperand(T.OperandIndex);
    if (User.isPHI()) {
      const bool IsUniformPHI = getResultCandidate(User) || isUniform(User.getOperand(0));
      assert((IsUniformPHI || C.FeedsPHI) && "non-promotable phi exists");
      // A PHI that stays general goes on reading the general register, which FeedsPHI has kept
      // alive.
      if (IsUniformPHI)
        Op.setReg(C.AllocatedUGPR);
      continue;
    }
    if (User.isCopy() || (!T.MustCast && isFoldable(User, T.OperandIndex, /*Strict=*/true))) {
      foldUse(C, T);
      continue;
    }
    if (KeepsGPR && User.getParent() == Producer.getParent())
      continue;
    // The distance counts from the reader that the copy was made for, not from the last one
    // served. A copy for instruction 10 also serves 11 and 12, since 12 + 1 - 10 = 3, but 13 gets
    // a new one.
    const bool IsNear = CastFor && CastFor->getParent() == User.getParent() &&
                        Numbers.lookup(&User) + 1 - Numbers.lookup(CastFor) <= NearEnough;
    if (!IsNear) {
      Cast = createCast(C, Producer, User);
      CastFor = &User;
    }
    Op.setReg(Cast);
  }
  // Debug readers follow to the uniform register when the general one has lost its definition.
  for (MachineOperand &Op : make_early_inc_range(MRI.use_operands(C.GPR)))
    if (Op.isDebug() && !KeepsGPR)
      Op.setReg(C.AllocatedUGPR);
}

void ZGPUUGPRPromote::foldUse(CandidateInfo &C, const FoldTarget &T) {
  MachineInstr &User = *T.UseMI;
  User.getOperand(T.OperandIndex).setReg(C.AllocatedUGPR);
  if (!User.isCopy())
    return;
  // Of a copy LLVM would make one register with its source.
  MachineInstr *Move = buildMove(C, *User.getParent(), User, Register(), C.AllocatedUGPR);
  // The temporary move only lends its descriptor, which is why it needs no result. The descriptor
  // has to change first: a COPY takes two operands, and the component operand is the third.
  User.setDesc(Move->getDesc());
  User.addOperand(MF, MachineOperand::CreateImm(Mod::ComponentX));
  Move->eraseFromParent();
}

/// A general register for a reader that takes no other. A constant is read once more.
Register ZGPUUGPRPromote::createCast(const CandidateInfo &C, const MachineInstr &Producer,
                                     MachineInstr &Before) {
  const Register Cast =
      MRI.createVirtualRegister(C.IsHalf ? &ZGPU::HalfRCRegClass : &ZGPU::FullRCRegClass);
  MachineBasicBlock &MBB = *Before.getParent();
  if (!isConstantMove(Producer)) {
    buildMove(C, MBB, Before, Cast, C.AllocatedUGPR);
    return Cast;
  }
  // The clone needs a result of its own, or the producer's register would be defined twice.
  MachineInstr *Twin = MF.CloneMachineInstr(&Producer);
  Twin->getOperand(0).setReg(Cast);
  MBB.insert(Before.getIterator(), Twin);
  return Cast;
}

} // namespace zgpu
