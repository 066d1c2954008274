//===- ConstantBuffers.cpp - Which parts of buffers move into registers ---===//

#include "Backend/Preparation/Preload/ConstantBuffers.h"
#include "Analysis/LoopRounds.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/LoopInfo.h"

using namespace llvm;

namespace zgpu {

// Sorts the loads of constant buffers into candidates for registers and chooses those that fit.
// add sends one load through classify, which finds the buffer and the rows and files the load
// under both in Buffers. Once the loads are in, select empties that map, ranks the candidates if
// room is short, rejects what is left over and merges neighbours into Selected for publish. Loads
// that stay in memory are accounted for in State.PromotableSlots and State.NumComponentsLeft, on
// both paths, so these totals are complete only after select.
constexpr unsigned RowBytes = 16;

//===----------------------------------------------------------------------===//
// One load
//===----------------------------------------------------------------------===//

void ConstantBuffers::add(CallInst &Load) {
  Key Buffer;
  uint64_t Components = 0;
  // An Unknown load isn't counted. Where it could touch any slot, findBuffer has already cleared
  // the whole mask.
  if (classify(Load, Buffer, Components) == Fate::StaysInBuffer)
    stayInBuffer(Load, Buffer, Components);
}

void ConstantBuffers::stayInBuffer(const CallInst &Load, const Key &Buffer, uint64_t Components) {
  // One more than a 32-bit row can be, so indexed reads get an entry of their own.
  constexpr uint64_t AnyRow = uint64_t(1) << 32;
  const ConstantLoad L(Load);
  State.M.getOrInsertNamedMetadata(ModuleName::ConstantStoreLdcUsed);
  if (L.hasSlot()) {
    auto *SlotCI = dyn_cast<ConstantInt>(L.getBuffer());
    assert(SlotCI && "SlotCI");
    State.PromotableSlots &= ~(1u << (SlotCI->getZExtValue() & 31));
  }
  // Two loads of row 9 of the same buffer count once. Components is still 0 if findBuffer settled
  // the matter, and then only the slot's bit changes.
  if (RowsLeft[Buffer].insert(L.getStaticIndex() ? uint64_t(L.getStaticRow()) : AnyRow).second)
    State.NumComponentsLeft += Components;
}

/// Which buffer does the load read?
ConstantBuffers::Fate ConstantBuffers::findBuffer(const ConstantLoad &Load, Key &Buffer) {
  auto *Number = dyn_cast<ConstantInt>(Load.getBuffer());
  if (Load.hasSlot()) {
    if (!Number) { // it could be any of them
      State.PromotableSlots = 0;
      return Fate::Unknown;
    }
    Buffer.slot = Number->getZExtValue();
    if (Buffer.slot != SharedConstantsSlot && State.IsPromotionOff)
      return Fate::StaysInBuffer;
    // The driver fills the registers of the drawing shader only.
    if (State.SharesDrawConstants && !State.loadsInPreamble(/*IsBindless=*/false))
      return Fate::StaysInBuffer;
  }
  if (!State.M.getNamedMetadata(ModuleName::BindlessCb) || Load.getHeap() == -1)
    return Fate::MayMove;

  Buffer.bindlessBase = Load.getHeap();
  assert(Buffer.slot == 0 && "Don't expect bindless to have slotnum");
  assert(Buffer.bindlessBase <= getTargetFeatures().getValue(ChipValue::ZV_MAX_BINDLESS_BASE) &&
         "Bindless baseID too large");
  if (Number) {
    // Numbers below this also fit the signed descOffset.
    constexpr uint64_t MostDescriptors = 0x10000000;
    if (Number->getZExtValue() >= MostDescriptors)
      return Fate::Unknown;
    Buffer.descOffset = Number->getZExtValue();
  } else if (!isa<Instruction>(Load.getBuffer())) {
    // loadInPreamble puts its copy behind the instruction that computes the descriptor, so there
    // has to be one.
    return Fate::Unknown;
  } else if (State.IsComputeKind) {
    // Loads whose descriptors have the same value number share a candidate, even if they use
    // different instructions.
    Buffer.dynOffsetId = State.getValueNumber(Load.getBuffer());
  } else {
    return Fate::StaysInBuffer;
  }
  // Without code in the preamble nobody could copy it.
  return State.usesPreambleLoads() ? Fate::MayMove : Fate::Unknown;
}

/// What does the load read? Returns false when that can't be said, or not be copied.
bool ConstantBuffers::findAccess(const ConstantLoad &Load, const Key &Buffer, Access &Reads) {
  const unsigned UnitRows = State.Unit / RowComponents;
  if (Load.getStaticIndex()) {
    Reads.StartUnit = Load.getStaticRow() / UnitRows;
    Reads.LastRow = Load.getLastStaticRow();
    Reads.Components = State.Unit;
    // A candidate starts out as one unit. With 4 rows to a unit, a load of rows 3 and 4 would need
    // two and stays in memory.
    return Reads.LastRow / UnitRows == Reads.StartUnit;
  }
  const bool IsPushConstant = State.IsGraphicsKind && Buffer.slot == SharedConstantsSlot &&
                              getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC);
  if (!State.CachesIndexedBuffers && !IsPushConstant)
    return false;

  Reads.IsIndexed = true;
  const ConstantInt *OffsetVal = Load.getRangeStart(), *SizeVal = Load.getRangeEnd();
  assert(OffsetVal && SizeVal && "Wrong dyn ldc intrinsic format!");
  const uint64_t Size = uint32_t(SizeVal->getZExtValue());
  // 100 bytes are 25 components, rounded up to 32 for units of 16.
  Reads.Components = alignTo(divideCeil(Size, 4), State.Unit);
  if (!Load.hasSlot() && State.Options.IsVulkan) { // the index counts from the start of the part
    const uint32_t Row = OffsetVal->getZExtValue() / RowBytes;
    // Candidates begin on unit boundaries, so a part that starts at row 6 can't be one, while row
    // 8 gives unit 2.
    if (Row % UnitRows)
      return false;
    Reads.StartUnit = Row / UnitRows;
    Reads.IsPart = Reads.StartUnit || Size != Load.getDeclaredSize();
  }
  // At least one row, so that Rows - 1 doesn't wrap for a size of 0; such a load is turned down
  // below, as it has no components. 100 bytes make 7 rows, and LastRow is 6. The cap keeps a huge
  // range within 32 bits.
  const uint64_t Rows = std::max<uint64_t>(divideCeil(Size, RowBytes), 1);
  Reads.LastRow = Reads.StartUnit * UnitRows + std::min<uint64_t>(Rows - 1, UINT32_MAX / 2);
  return Reads.Components > 0;
}

/// Most reads are worth the registers. In a loop they count as often as it runs.
unsigned ConstantBuffers::getWeight(const CallInst &Load, uint64_t Carried) const {
  // Two uses of a vector of four weigh 8. What joined loads carry over is added before the loop
  // factor, so it is multiplied too.
  uint64_t Weight = Load.getNumUses();
  if (auto *Vector = dyn_cast<FixedVectorType>(Load.getType()))
    Weight *= Vector->getNumElements();
  Weight += Carried;
  const Loop *L = State.getLoops().getLoopFor(Load.getParent());
  if (!L)
    return std::min<uint64_t>(Weight, UINT32_MAX);
  uint64_t Factor = 0;
  if (const BasicBlock *Latch = L->getLoopLatch();
      Latch && L->isLoopExiting(Latch) && mayHaveConstantRounds(*L, *Latch))
    Factor = State.Evolution->getSmallConstantTripCount(L, Latch);
  constexpr unsigned DeepestLoop = 9, RunsOfUnknownLoop = 3; // 8 times, as a shift
  // A trip count of 0 means that it isn't known. Then a load at depth 2 counts 1 << 3 * 2 = 64
  // times. A known count replaces this guess.
  if (!Factor)
    Factor = L->getLoopDepth() > DeepestLoop ? UINT32_MAX
                                             : uint64_t(1) << RunsOfUnknownLoop * L->getLoopDepth();
  // Two factors of at most 32 bits can't overflow the 64-bit product.
  return std::min<uint64_t>(std::min<uint64_t>(Weight, UINT32_MAX) * Factor, UINT32_MAX);
}

/// The first load that indexes the buffer takes all that others read. Returns false when that
/// doesn't fit; then the others keep their places.
bool ConstantBuffers::joinWhole(CBInfo &Info, Access &Reads, SmallVectorImpl<CallInst *> &Loads) {
  // Comes here only for a read from unit 0, because classify sets HasDynIndex first for a part. If
  // the index covers 32 components and another load reads row 9, (9 + 1) * 4 = 40 is rounded up to
  // 48. Info isn't touched before the size is known to fit.
  for (const auto &[Unit, C] : Info.Candidates)
    Reads.LastRow = std::max(Reads.LastRow, C.maxIndex);
  Reads.Components = alignTo(
      std::max(Reads.Components, (uint64_t(Reads.LastRow) + 1) * RowComponents), State.Unit);
  if (Reads.Components >= State.ConstLimit)
    return false;
  for (const auto &[Unit, C] : Info.Candidates)
    append_range(Loads, C.Loads);
  Info.Candidates.clear();
  Info.HasDynIndex = true;
  return true;
}

/// Behind the end of what the buffer holds, memory says what is read.
static bool isBehindEnd(const ConstantLoad &Load) {
  const uint64_t First = uint64_t(Load.getStaticRow()) * RowBytes;
  const ConstantInt *Start = Load.getRangeStart(), *End = Load.getRangeEnd();
  // With an end of 100 bytes, row 6 starts at byte 96 and still counts as inside; row 7 at 112
  // doesn't. An end of 0 sets no bound.
  return Start && End && !End->isZero() &&
         (First + RowBytes <= Start->getZExtValue() || First >= End->getZExtValue());
}

ConstantBuffers::Fate ConstantBuffers::classify(CallInst &Load, Key &Buffer, uint64_t &Components) {
  const ConstantLoad L(Load);
  if (Fate F = findBuffer(L, Buffer); F != Fate::MayMove)
    return F;
  // Part of the key, so loads with different offsets don't share a candidate.
  // PerDrawOffsets::split must have run by now.
  Buffer.perDrawOffset = PerDraw.get(Load).Id;
  Access Reads;
  const bool CanMove = findAccess(L, Buffer, Reads);
  // Set before the returns below, since stayInBuffer counts it.
  Components = Reads.Components;
  if (!CanMove || Components >= State.ConstLimit)
    return Fate::StaysInBuffer;

  if (!Reads.IsIndexed && isBehindEnd(L))
    return Fate::StaysInBuffer;

  CBInfo &Info = Buffers[Buffer];
  SmallVector<CallInst *, 4> Loads;
  // With both flags set, neither branch below pulls loads together: parts and static reads keep
  // candidates at their own first units.
  if (Reads.IsPart)
    Info.SizeMismatch = Info.HasDynIndex = true;
  if (Reads.IsIndexed && !Info.HasDynIndex) {
    const bool Fits = joinWhole(Info, Reads, Loads);
    Components = Reads.Components;
    if (!Fits)
      return Fate::StaysInBuffer;
  } else if (!Reads.IsIndexed && Info.HasDynIndex) {
    if (!Info.SizeMismatch) {
      assert(Info.Candidates.size() >= 1 && "pEntries->size() >= 1");
      // The buffer already has a candidate that takes it whole, so this load joins it at unit 0.
      // Row 5 needs (5 + 1) * 4 = 24 components, rounded up to 32.
      Reads.StartUnit = 0;
      Components = Reads.Components =
          alignTo((uint64_t(Reads.LastRow) + 1) * RowComponents, State.Unit);
      if (Components >= State.ConstLimit)
        return Fate::StaysInBuffer;
    }
  }

  Candidate &C = Info.Candidates[Reads.StartUnit];
  if (C.Loads.empty()) {
    C.slot = Buffer.slot;
    C.startUnit = C.lastUnit = Reads.StartUnit;
    C.bindlessBase = Buffer.bindlessBase;
    C.descOffset = Buffer.descOffset;
    C.dynOffsetId = Buffer.dynOffsetId;
    C.isDynBindlessOffset = Buffer.dynOffsetId;
    C.PerDraw = PerDraw.get(Load);
    // Joined loads arrive only with a new candidate, as joinWhole has just cleared the map. They
    // are appended ahead of the load that took them, and getWeight relies on that order.
    C.NumJoined = Loads.size();
  }
  C.lastUnit = std::max<unsigned>(C.lastUnit, Reads.StartUnit + Reads.Components / State.Unit - 1);
  C.maxIndex = std::max(C.maxIndex, Reads.LastRow);
  C.hasDynIndex |= Reads.IsIndexed;
  if (isSharedByStages(Buffer.slot))
    setSharedSize(C, Load);
  else
    C.size = std::max<unsigned>(C.size, Reads.Components);
  append_range(C.Loads, Loads);
  C.Loads.push_back(&Load);
  return Fate::MayMove;
}

bool ConstantBuffers::isSharedByStages(unsigned Slot) const {
  return Slot == SharedConstantsSlot && (State.IsGraphicsKind || State.HasSharedConstants);
}

/// Of constants that stages share only those rows are copied that somebody reads.
void ConstantBuffers::setSharedSize(Candidate &C, const CallInst &Load) {
  const ConstantLoad L(Load);
  const unsigned UnitRows = State.Unit / RowComponents;
  uint32_t FirstRow;
  if (L.getStaticIndex()) {
    FirstRow = L.getStaticRow();
    // Row 9 in unit 2, which starts at row 8, needs (9 - 8 + 1) * 4 = 8 components, not the full
    // 16.
    C.size = std::max(C.size, (FirstRow - C.startUnit * UnitRows + 1) * RowComponents);
  } else {
    const ConstantInt *BeginOffset = L.getRangeStart(), *EndOffset = L.getRangeEnd();
    assert(BeginOffset && EndOffset && "must have size operand if no index operand");
    FirstRow = BeginOffset->getZExtValue() / RowBytes;
    const uint64_t End = alignTo(EndOffset->getZExtValue(), RowBytes) / 4;
    // The inner minimum yields 0 instead of wrapping when the range ends before this unit.
    C.size = std::max<unsigned>(C.size, End - std::min<uint64_t>(End, C.startUnit * State.Unit));
  }
  if (State.HasSharedConstants)
    State.LowestSharedOffset = std::min(State.LowestSharedOffset, FirstRow);
}

//===----------------------------------------------------------------------===//
// The choice
//===----------------------------------------------------------------------===//

/// In registers that the driver fills for all stages.
bool ConstantBuffers::isSharedRange(const Candidate &C) const {
  return C.slot == SharedConstantsSlot && State.HasSharedConstants &&
         !getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC);
}

static bool hasPriority(const Candidate &A, const Candidate &B) {
  if (A.slot != B.slot && (A.slot == SharedConstantsSlot || B.slot == SharedConstantsSlot))
    return A.slot == SharedConstantsSlot;
  // Weight 40 for 64 components, 0.625 each, goes before weight 8 for 16, 0.5 each. The size must
  // not be 0.
  const float DensityA = float(A.weight) / float(A.size),
              DensityB = float(B.weight) / float(B.size);
  return DensityA != DensityB ? DensityA > DensityB : A.slot < B.slot;
}

// Sorting by this puts ranges side by side that isContinuedBy can join: it compares the same
// fields, with the unit last.
static auto getPlace(const Candidate &C) {
  return std::tie(C.bindlessBase, C.dynOffsetId, C.descOffset, C.slot, C.PerDraw.Id, C.startUnit);
}

/// Do the units of B follow those of A?
static bool isContinuedBy(const Candidate &A, const Candidate &B) {
  // Indexed loads get relative index 0 in markPromoted, so their range can't be appended to
  // another.
  return !A.hasDynIndex && !B.hasDynIndex && A.slot == B.slot && A.bindlessBase == B.bindlessBase &&
         A.descOffset == B.descOffset && A.dynOffsetId == B.dynOffsetId &&
         A.PerDraw.Id == B.PerDraw.Id && A.lastUnit + 1 == B.startUnit;
}

void ConstantBuffers::reject(Candidate &C) {
  CallInst &First = *C.Loads.front();
  // Just the first load is marked, as place looks only at that one.
  if (State.MarksUniformLoads && NumUniformLoads <= State.UniformLoadBudget && State.Uniformity &&
      State.Uniformity->isUniform(&First)) {
    State.mark(First, ModuleName::UniformLoad);
    ++NumUniformLoads;
  }
  State.M.getOrInsertNamedMetadata(ModuleName::ConstantStoreLdcUsed);
  State.PromotableSlots &= ~(1u << (C.slot & 31));
  State.NumComponentsLeft += C.size;
}

/// Loads that an index has joined keep the weights of their units.
unsigned ConstantBuffers::getWeight(const Candidate &C) const {
  auto Add = [&](unsigned &Weight, const CallInst &Load, uint64_t Carried) {
    Weight = SaturatingAdd(Weight, getWeight(Load, Carried));
    constexpr unsigned LastBlock = 14; // behind it are loose uniforms and the driver's own
    if (C.slot > LastBlock)
      Weight /= 2;
    // Profiling code can only use an address in registers.
    if (isSharedByStages(C.slot) || any_of(Load.users(), [](const User *U) {
          return getIntrinsicID(U) == Intrinsic::zgpu_get_profile_buffer_base;
        }))
      Weight = UINT32_MAX;
  };
  const ArrayRef<CallInst *> Loads = C.Loads;
  std::map<unsigned, unsigned> Units;
  for (const CallInst *Load : Loads.take_front(C.NumJoined))
    Add(Units[ConstantLoad(*Load).getStaticRow() / (State.Unit / RowComponents)], *Load, 0);
  uint64_t Carried = 0;
  for (auto [Unit, Weight] : Units)
    Carried += Weight;
  unsigned Weight = 0;
  // The first of these is the load that took the joined ones, and it alone gets what they weigh.
  // If they carry 12 and it weighs 4 in a loop of unknown length, the sum is (4 + 12) * 8 = 128.
  for (const CallInst *Load : Loads.drop_front(C.NumJoined))
    Add(Weight, *Load, std::exchange(Carried, 0));
  return Weight;
}

/// The driver's limit doesn't count for what the preamble loads.
uint64_t ConstantBuffers::getLimit(const Candidate &C) const {
  const std::optional<uint32_t> Rows = getNamedInt(State.M, ModuleName::HlsqPreloadConstantLimit);
  if (!Rows || (C.isBindless() && State.loadsInPreamble(/*IsBindless=*/true)))
    return State.ConstLimit;
  return std::min<uint64_t>(uint64_t(*Rows) * RowComponents, State.ConstLimit);
}

/// Then nobody needs to know which are the best, and how often loops run.
bool ConstantBuffers::haveAllRoom(ArrayRef<Candidate> All) const {
  // Shared ranges have registers of their own and are summed apart. If the full sum is within a
  // candidate's limit, so is each partial sum in select, and nothing gets rejected whatever the
  // order.
  uint64_t Taken = State.Cursor.next, SharedTaken = 0;
  for (const Candidate &C : All)
    (isSharedRange(C) ? SharedTaken : Taken) += alignTo(C.size, State.Unit);
  return all_of(All, [&](const Candidate &C) {
    return (isSharedRange(C) ? SharedTaken : Taken) <= getLimit(C);
  });
}

void ConstantBuffers::select() {
  std::vector<Candidate> All;
  for (auto &[Buffer, Info] : Buffers)
    for (auto &[Unit, C] : Info.Candidates)
      All.push_back(std::move(C));
  Buffers.clear();
  // In the last registers the driver would take them for constants that stages share.
  if (any_of(All, [&](const Candidate &C) {
        return C.slot == SharedConstantsSlot && !isSharedRange(C);
      }))
    State.ConstLimit = std::min(State.ConstLimit, SharedConstBeginReg);
  // ConstLimit has to be final here, as getLimit reads it.
  if (!haveAllRoom(All)) {
    for (Candidate &C : All)
      C.weight = getWeight(C);
    llvm::stable_sort(All, hasPriority);
  }

  uint64_t Taken = State.Cursor.next, SharedTaken = 0;
  for (Candidate &C : All) {
    uint64_t &End = isSharedRange(C) ? SharedTaken : Taken;
    const uint64_t NewEnd = End + alignTo(C.size, State.Unit);
    // A candidate that doesn't fit doesn't end the search. With 16 components free, one of 32 is
    // rejected and a later one of 16 still gets in.
    if (NewEnd > getLimit(C)) {
      reject(C);
      continue;
    }
    End = NewEnd;
    Selected.push_back(std::move(C));
  }

  llvm::stable_sort(
      Selected, [](const Candidate &A, const Candidate &B) { return getPlace(A) < getPlace(B); });
  std::vector<Candidate> Merged;
  for (Candidate &C : Selected) {
    if (Merged.empty() || !isContinuedBy(Merged.back(), C)) {
      Merged.push_back(std::move(C));
      continue;
    }
    Candidate &Before = Merged.back();
    append_range(Before.Loads, C.Loads);
    // The first range may end inside its last unit. Rounding it up keeps the second where its
    // units begin: 8 and 16 make 32, not 24.
    Before.size = alignTo(Before.size, State.Unit) + C.size;
    Before.lastUnit = C.lastUnit;
    Before.maxIndex = std::max(Before.maxIndex, C.maxIndex);
  }
  Selected = std::move(Merged);
}

} // namespace zgpu
