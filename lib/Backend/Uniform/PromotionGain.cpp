//===- PromotionGain.cpp - Does the wave get on sooner? -------------------===//
//
// The scalar ALU reads its own results after 2 cycles, not 4, and any two constants at once. But
// whoever else reads them waits for all that it is doing, and then for longer:
//
//   r0.x = mov c0.x                                 sr48.x = shl c0.x, c1.x
//   r0.x = shl r0.x, c1.x              =>           sr48.x = ashr sr48.x, c1.y
//   r0.x = ashr r0.x, c1.y                          (ss) r0.y = add sr48.x, r0.y
//   r0.y = add r0.x, r0.y
//
// So values that feed one another move together, and only when
//
//   1. no reader needs a copy in a general register, except of constants;
//   2. the instructions around them, in the order that they have now, take less time.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Uniform/ZGPUUGPRPromote.h"
#include "llvm/ADT/EquivalenceClasses.h"

using namespace llvm;

namespace zgpu {

/// Will User compute a uniform value from its sources?
bool ZGPUUGPRPromote::isScalarReader(const MachineInstr &User) {
  return !User.isPHI() && !User.isCopy() && getResultCandidate(User) && canReadUGPR(User) &&
         hasUniformSources(User);
}

/// Moves of constants cost others nothing: those keep the general register.
bool ZGPUUGPRPromote::leaveMovesToOthers() {
  bool IsChanged = false;
  for (CandidateInfo &C : Candidates) {
    if (C.IsDropped || !isConstantMove(*MRI.getVRegDef(C.GPR)))
      continue;
    const unsigned Before = C.Targets.size();
    erase_if(C.Targets, [&](const FoldTarget &T) { return !isScalarReader(*T.UseMI); });
    C.NonFoldableUses += Before - C.Targets.size();
    C.IsDropped = C.Targets.empty();
    IsChanged |= Before != C.Targets.size();
  }
  return IsChanged;
}

bool ZGPUUGPRPromote::filterByCopies() {
  return dropUnless([this](const CandidateInfo &C) {
    const MachineInstr &Def = *MRI.getVRegDef(C.GPR);
    if (isConstantMove(Def))
      return true; // goes when its readers do
    return !Def.isPHI() && !C.FeedsPHI && !C.NonFoldableUses && !C.MustCast &&
           getClass(C.GPR) != &ZGPU::PredRCRegClass && hasUniformSources(Def) &&
           all_of(C.Targets, [&](const FoldTarget &T) {
             return !T.UseMI->isPHI() && !T.UseMI->isCopy() &&
                    isFoldable(*T.UseMI, T.OperandIndex, /*Strict=*/true);
           });
  });
}

//===----------------------------------------------------------------------===//
// Time
//===----------------------------------------------------------------------===//

/// Does only arithmetic with two sources read it, which then names the constant itself?
bool ZGPUUGPRPromote::isReadInPlace(const CandidateInfo &C) const {
  const MachineInstr &Def = *MRI.getVRegDef(C.GPR);
  return ReadsTwoConstants && isPlainCopy(Def) && isConstantMove(Def) &&
         all_of(C.Targets, [](const FoldTarget &T) { return isClass(*T.UseMI, ZGPU::ZIC_ALU2); });
}

namespace {

/// Follows a block in the order that it has. Scalar words take their time like others, but the
/// vector ALU doesn't get on with its own results meanwhile: they fill no gaps.
class BlockClock {
public:
  void add(const MachineInstr &MI, bool IsScalar) {
    const bool IsArithmetic = ZGPUInstrInfo::isMovOrALUInstruction(MI) || MI.isCopy();
    IsScalar &= IsArithmetic;
    unsigned Gap = 0;
    for (const MachineOperand &Op : MI.uses())
      if (Op.isReg())
        Gap = std::max(Gap, getGap(Results.lookup(Op.getReg()), IsArithmetic, IsScalar));
    Now += Gap + 1;
    Progress += Gap;
    const Result New = getResult(MI, IsScalar);
    Progress += !IsScalar;
    if (New.IsShort)
      ShortIsDone = Now + ShortLatency;
    for (const MachineOperand &Def : MI.defs())
      Results[Def.getReg()] = New;
  }
  unsigned getCycles() const { return Now; }

private:
  /// In cycles, as the schedulers assume them.
  enum Latencies : unsigned {
    ScalarLatency = 1,
    ArithmeticLatency = 4,
    OtherUnitLatency = 7, ///< of arithmetic that others read
    ShortLatency = 10,
    MemoryLatency = 23,
    TextureLatency = 47,
  };
  struct Result {
    unsigned Start = 0, Latency = 0; ///< in progress of the vector ALU
    bool IsShort = false;            ///< readers wait for all short operations
    bool IsScalar = false;           ///< but not the scalar ALU itself
  };

  unsigned getGap(const Result &Source, bool IsArithmetic, bool IsScalar) const {
    if (Source.IsShort && !(Source.IsScalar && IsScalar))
      return ShortIsDone - std::min(ShortIsDone, Now);
    const bool IsLate = Source.Latency == ArithmeticLatency && !IsArithmetic;
    const unsigned Ready = Source.Start + (IsLate ? unsigned(OtherUnitLatency) : Source.Latency);
    return Ready - std::min(Ready, Progress);
  }

  Result getResult(const MachineInstr &MI, bool IsScalar) const {
    if (isClass(MI, ZGPU::ZIC_EFU))
      return {Progress, 0, true};
    if (isClass(MI, ZGPU::ZIC_TEX))
      return {Progress, TextureLatency};
    if (isClass(MI, ZGPU::ZIC_LDST))
      return {Progress, MemoryLatency};
    return {Progress, IsScalar ? ScalarLatency : ArithmeticLatency, IsScalar, IsScalar};
  }

  SmallDenseMap<Register, Result, 32> Results;
  unsigned Now = 0, Progress = 0, ShortIsDone = 0;
};

} // namespace

/// The cycles that a block takes when the candidates in Scalar move.
unsigned ZGPUUGPRPromote::countCycles(const MachineBasicBlock &MBB, const BitVector &Scalar) {
  BlockClock Clock;
  for (const MachineInstr &MI : MBB) {
    if (!MI.isCopy() && ZGPUInstrInfo::isPseudoInstruction(MI))
      continue;
    const CandidateInfo *C = getResultCandidate(MI);
    const bool IsScalar = C && Scalar[C - Candidates.data()];
    if (!IsScalar || !isReadInPlace(*C) || C->NonFoldableUses)
      Clock.add(MI, IsScalar);
  }
  return Clock.getCycles();
}

/// Of each chain, do the blocks that it touches get shorter? The wait behind it costs more than two
/// results can save.
void ZGPUUGPRPromote::keepFasterChains() {
  EquivalenceClasses<unsigned> Chains;
  for (unsigned I = 0; I != Candidates.size(); ++I)
    if (!Candidates[I].IsDropped) {
      Chains.insert(I);
      if (const CandidateInfo *First = // of its vector, which stays whole
          Candidates[I].GroupSize ? getCandidate(Candidates[I].GroupStart) : nullptr)
        Chains.unionSets(I, First - Candidates.data());
      for (const FoldTarget &T : Candidates[I].Targets)
        if (const CandidateInfo *Result = getResultCandidate(*T.UseMI))
          Chains.unionSets(I, Result - Candidates.data());
    }
  constexpr unsigned ShortestChain = 3;
  BitVector Kept(Candidates.size());
  DenseMap<const MachineBasicBlock *, unsigned> Cycles;
  for (const auto &Chain : Chains) {
    if (!Chain.isLeader())
      continue;
    BitVector Tried = Kept;
    SmallPtrSet<const MachineBasicBlock *, 4> Blocks;
    unsigned Length = 0;
    for (unsigned I :
         make_range(Chains.member_begin(Chains.findValue(Chain.getData())), Chains.member_end())) {
      const MachineInstr &Def = *MRI.getVRegDef(Candidates[I].GPR);
      Tried.set(I);
      Length += !isConstantMove(Def);
      Blocks.insert(Def.getParent());
      for (const FoldTarget &T : Candidates[I].Targets)
        Blocks.insert(T.UseMI->getParent());
    }
    if (Length < ShortestChain)
      continue;
    int Gain = 0;
    SmallVector<std::pair<const MachineBasicBlock *, unsigned>, 4> New;
    for (const MachineBasicBlock *MBB : Blocks) {
      auto [Before, IsNew] = Cycles.try_emplace(MBB, 0);
      if (IsNew)
        Before->second = countCycles(*MBB, Kept);
      New.push_back({MBB, countCycles(*MBB, Tried)});
      Gain += int(Before->second) - int(New.back().second);
    }
    if (Gain <= 0)
      continue;
    Kept = Tried;
    for (auto [MBB, Count] : New)
      Cycles[MBB] = Count;
  }
  dropUnless([&](const CandidateInfo &C) { return Kept[&C - Candidates.data()]; });
}

} // namespace zgpu
