//===- ZGPURegAllocLocalSplit.cpp - Values that live in one block ---------===//
//
// A value that finds no register for its whole life may find one for a stretch of it,
// from one of its accesses to a later one:
//
//   %1 = ...              %1 = ...
//   ... %1                ... %1
//   ... %1                %2 = copy %1      from here on a register is free
//   ... %1                ... %2
//                         ... %2
//
// Every register is looked through for the stretch that gains most: the weight of the
// new value over the weight of those that have to leave.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/GreedyAllocatorOptions.h"
#include "Backend/Registers/RangeEditor.h"
#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineBlockFrequencyInfo.h"

using namespace llvm;

namespace zgpu {

/// The weight of what can't leave.
static constexpr float Fixed = std::numeric_limits<float>::infinity();

/// Finds the highest weight in PhysReg between each two neighbouring accesses. Who is there at an
/// access counts on both sides.
void ZGPURegAlloc::weighGaps(const LiveInterval &LI, ArrayRef<SlotIndex> Accesses,
                             MCRegister PhysReg, SmallVectorImpl<float> &Gaps) {
  Gaps.assign(Accesses.size() - 1, 0);
  auto Add = [&](SlotIndex Start, SlotIndex End, float Weight) {
    size_t I = lower_bound(Accesses.drop_front(), Start.getBaseIndex()) - Accesses.begin() - 1;
    for (; I < Gaps.size() && Accesses[I] < End; ++I)
      Gaps[I] = std::max(Gaps[I], Weight);
  };
  const SlotIndex Start = LI.beginIndex(), End = LI.endIndex();
  auto AddRange = [&](const LiveRange &Range) {
    for (auto S = Range.find(Start); S != Range.end() && S->start < End; ++S)
      Add(S->start, S->end, Fixed);
  };
  for (MCRegUnitIterator Unit(PhysReg, ZRI); Unit.isValid(); ++Unit) {
    AddRange(LIS->getRegUnit(*Unit));
    for (auto S = Matrix->getLiveUnions()[*Unit].find(Start); S.valid() && S.start() < End; ++S)
      Add(S.start(), S.stop(), mayEvict(S.value()->reg()) ? S.value()->weight() : Fixed);
  }
  if (!AliasedPhysMembers.empty())
    for (MCRegAliasIterator Alias(PhysReg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
      if (auto It = AliasedPhysMembers.find(*Alias); It != AliasedPhysMembers.end())
        for (Register Other : It->second)
          AddRange(interval(Other));

  const unsigned Block = Indexes->getMBBFromIndex(Start)->getNumber();
  ArrayRef<SlotIndex> Calls = LIS->getRegMaskSlotsInBlock(Block);
  for (size_t I = lower_bound(Calls, Start) - Calls.begin(); I < Calls.size() && Calls[I] < End;
       ++I)
    if (MachineOperand::clobbersPhysReg(LIS->getRegMaskBitsInBlock(Block)[I], PhysReg))
      Add(Calls[I], Calls[I].getDeadSlot(), Fixed);
}

/// Returns false when no register is better for a stretch than for none.
bool ZGPURegAlloc::splitWithinBlock(Register Reg, ArrayRef<MCPhysReg> Order,
                                    SmallVectorImpl<Register> &New) {
  SmallVector<std::pair<SlotIndex, MachineInstr *>, 16> Instructions;
  for (MachineInstr &MI : MRI->reg_nodbg_instructions(Reg))
    Instructions.push_back({Indexes->getInstructionIndex(MI), &MI});
  llvm::sort(Instructions, less_first());
  Instructions.erase(std::unique(Instructions.begin(), Instructions.end()), Instructions.end());
  if (Instructions.size() < 3)
    return false;
  // Each cut looks at all accesses, and at everything that lives between them.
  constexpr int MaxAccesses = 500, MaxDistance = 5000 * SlotIndex::InstrDist;
  if (Instructions.size() > MaxAccesses ||
      Instructions.front().first.distance(Instructions.back().first) > MaxDistance)
    return false;
  SmallVector<SlotIndex, 16> Accesses;
  for (auto &[At, MI] : Instructions)
    Accesses.push_back(At);

  // The part before the stretch and the one behind it are smaller than the whole. The stretch
  // itself may have as many accesses, because of the copies, but only once.
  MachineBasicBlock &MBB = *Instructions.front().second->getParent();
  const unsigned NumGaps = Accesses.size() - 1;
  const bool MustShrink = info(Reg).Stage >= RS_Split2;
  const float Frequency =
      getAnalysis<MachineBlockFrequencyInfo>().getBlockFreqRelativeToEntryBlock(&MBB);
  // Equal weights would make two values change places for ever.
  constexpr float Hysteresis = 0.98f;

  struct Stretch {
    unsigned First = 0, Last = 0; ///< accesses
    float Gain = 0;
  } Best;
  auto CountGaps = [&](unsigned First, unsigned Last) {
    return (First != 0) + Last - First + (Last != NumGaps);
  };
  /// Negative for a stretch that wouldn't help.
  auto WeightOf = [&](unsigned First, unsigned Last) {
    const unsigned NumCopies = (First != 0) + (Last != NumGaps);
    if (!NumCopies || (MustShrink && CountGaps(First, Last) >= NumGaps))
      return -1.0f;
    return normalizeSpillWeight(
        Frequency * (CountGaps(First, Last) + 1),
        Accesses[First].distance(Accesses[Last]) + NumCopies * SlotIndex::InstrDist, 1);
  };
  SmallVector<float, 16> Gaps;
  for (MCPhysReg PhysReg : Order) {
    if (Reserved.test(PhysReg) || exceedsRegisterBudget(classOf(Reg), PhysReg) ||
        checkPhysRegConstraints(PhysReg, Reg) != 1)
      continue;
    weighGaps(interval(Reg), Accesses, PhysReg, Gaps);
    // The stretch moves forward: it grows at its end, and loses its start when it costs too much.
    unsigned First = 0;
    float InTheWay = 0;
    for (unsigned Last = 1; Last <= NumGaps; ++Last) {
      InTheWay = std::max(InTheWay, Gaps[Last - 1]);
      while (First < Last) {
        const float Weight = WeightOf(First, Last);
        if (Weight * Hysteresis >= InTheWay) {
          if (Weight - InTheWay > Best.Gain)
            Best = {First, Last, (Weight - InTheWay) * Hysteresis};
          break;
        }
        if (Gaps[First++] == InTheWay)
          InTheWay =
              First < Last ? *std::max_element(Gaps.begin() + First, Gaps.begin() + Last) : 0;
      }
    }
  }
  if (!Best.Last)
    return false;

  const LiveInterval &LI = interval(Reg);
  auto Inner = makeArrayRef(Instructions).slice(Best.First, Best.Last - Best.First + 1);
  MachineInstr *First = Inner.front().second, *Last = Inner.back().second;
  const bool Writes = any_of(Inner, [&](auto &I) { return I.second->modifiesRegister(Reg); });
  const bool CopiesIn = LI.liveAt(Inner.front().first);
  const bool CopiesOut = LI.liveAt(Inner.back().first.getDeadSlot()) &&
                         (Writes || SplitSpillMode == SplitMode::Partition);
  const unsigned NumNew = New.size();
  {
    RangeEditor Editor(interval(Reg), New, *MF, *LIS, *VRM, this);
    const Register Rest = Editor.open(), Part = Editor.open();
    for (auto &[At, MI] : Inner)
      MI->substituteRegister(Reg, Part, 0, *ZRI);
    if (CopiesIn)
      Editor.copy(MBB, First, Part, Rest);
    if (CopiesOut)
      Editor.copy(MBB, std::next(Last->getIterator()), Rest, Part);
    for (MachineOperand &MO : make_early_inc_range(MRI->reg_operands(Reg)))
      MO.setReg(Rest);
    if (CountGaps(Best.First, Best.Last) >= NumGaps)
      info(Part).Stage = RS_Split2;
    Editor.finish(*Weights);
  }
  separateParts(New, NumNew);
  return true;
}

} // namespace zgpu
