/*
 * Keeps, per register, the accesses that a later instruction may still have to wait for, together
 * with the syncs and cycles that have come since. Within a block, an instruction is first checked
 * against these lists, then the time advances, then its own reads and writes are recorded;
 * currentSlot and _virtualCycle tie these steps together. From block to block the order is
 * takeExitState, mergeExitState where several ways meet, resetForBlock, then loadEntryState, which
 * only adds to what is there. Constant registers have two bit sets instead of lists.
 */
#include "Backend/Latency/LatencyState.h"
#include "Foundation/MadeOnce.h"
#include <tuple>

using namespace llvm;

namespace zgpu {

using Dep = LatencyHandlerRegDep;
using Requirements = LatencyDepRequirements;
// getSyncsSince and dropSatisfiedDep mix the flags of an access with the syncs of a requirement
// without converting them, so the bits must have the same values.
static_assert(unsigned(Dep::SawShortSync) == Requirements::ShortSync &&
              unsigned(Dep::SawLongSync) == Requirements::LongSync);

static constexpr unsigned MaxCycles = Requirements::MAX_CYCLE_LATENCY;
/// Two for each full register of the constant file.
static constexpr unsigned NumConstBits = 2 * ZGPU::NUM_CONST_FULL;

// Flags are compared in pairs of bits: lanes, then answered and jump, then syncs. 0x1A, for
// instance, gives 1, 2 and 2. What is left out here can't make two exit states differ.
static auto getSortKey(const Dep &D) {
  return std::make_tuple(D.type, D.flags >> 4 & 3, D.flags >> 2 & 3, D.flags & 3, D.cycle, D.slot);
}
bool Dep::operator<(const Dep &Other) const { return getSortKey(*this) < getSortKey(Other); }
bool Dep::operator==(const Dep &Other) const { return getSortKey(*this) == getSortKey(Other); }

using AliasTable = std::vector<SmallVector<LatencyAlias, 2>>;

static AliasTable makeAliases(const ZGPURegisterInfo &TRI) {
  AliasTable Aliases(ZGPU::NUM_TABLE_REGS);
  std::vector<SubRegEntry> Found;
  // Register 0 gets no aliases: processInstr keeps accesses to memory under this number.
  for (unsigned Reg = 1; Reg != Aliases.size(); ++Reg) {
    Found.clear();
    TRI.collectSubRegs(Found, Reg);
    for (const SubRegEntry &Entry : Found)
      Aliases[Reg].push_back({Entry.Reg, Entry.SuperMask}); // all ones for a half of Reg
  }
  return Aliases;
}

static const AliasTable &getAliasTable(const ZGPURegisterInfo &TRI) {
  return madeOnce([&] { return makeAliases(TRI); });
}

LatencyState::LatencyState(const ZGPURegisterInfo &TRI, bool HalvesAreApart)
    : Calculator(TRI), separateHalfConsts(HalvesAreApart), _constRegLongSyncs(NumConstBits),
      _constRegShortSyncs(NumConstBits), Aliases(getAliasTable(TRI)) {
  resetForBlock(false);
}

//===----------------------------------------------------------------------===//
// Time
//===----------------------------------------------------------------------===//

void LatencyState::advance(unsigned Cycles) {
  // More than MaxCycles makes no difference, since getElapsed stops counting there. The limit
  // keeps _virtualCycle within 16 bits: if MaxCycles were 10, it would be 65526, so 65520 + 6
  // would first rebase to 10 and then go on to 16.
  Cycles = std::min(Cycles, MaxCycles);
  constexpr unsigned Limit = 0xFFFF - MaxCycles + 1;
  if (_virtualCycle + Cycles >= Limit)
    rebase(/*EndOfBlock=*/false);
  _virtualCycle += Cycles;
}

void LatencyState::markSyncs(unsigned Syncs) {
  if (Syncs & Requirements::ShortSync) {
    lastShortSync = currentSlot;
    _constRegShortSyncs.reset();
  }
  if (Syncs & Requirements::LongSync) {
    lastLongSync = currentSlot;
    _constRegLongSyncs.reset();
  }
}

unsigned LatencyState::getSyncsSince(const Dep &D) const {
  unsigned Syncs = D.flags & Requirements::BothSyncs;
  // The comparison is strict because a sync in an instruction's own modifiers comes before the
  // instruction touches its registers. With (ss) at slot 4, an access of slot 2 has seen it and
  // one of slot 4 has not.
  if (lastShortSync && *lastShortSync > D.slot)
    Syncs |= Requirements::ShortSync;
  if (lastLongSync && *lastLongSync > D.slot)
    Syncs |= Requirements::LongSync;
  if (D.flags & Dep::IsAnswered && Syncs & Requirements::LongSync)
    Syncs |= Requirements::ShortSync;
  return Syncs;
}

bool LatencyState::hasJumpSince(const Dep &D) const {
  return D.flags & Dep::SawJump || (lastJump && *lastJump > D.slot);
}

unsigned LatencyState::getElapsed(const Dep &D) const {
  return std::min(_virtualCycle - unsigned(D.cycle), MaxCycles);
}

// Measures against the most that a later access could need, not against a particular one; only
// then may the access be forgotten.
bool LatencyState::isSatisfied(const Dep &D, LatencyReg Reg) const {
  const Requirements Max = Calculator.getMaxRequirements(D.type, Reg);
  return Max.nops <= getElapsed(D) && !(Max.syncs & ~getSyncsSince(D));
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

LatencyRegState &LatencyState::getOrCreate(unsigned Reg) {
  // A new entry starts as a copy of defaultDeps, so that a reentrant block doesn't lose its
  // ENTRY_DST. The reference points into a vector, and the next insert can make it invalid.
  LatencyRegState *Known = _regState.find(Reg);
  return Known ? *Known : _regState.insert(Reg, defaultDeps);
}

void LatencyState::dropSatisfiedDep(unsigned Reg, unsigned Index, Requirements Emitted) {
  LatencyDepList &List = getOrCreate(Reg).deps;
  Dep &D = List[Index];
  D.flags |= Emitted.syncs & Requirements::BothSyncs;
  Dep Later = D;
  // The cycles in Emitted haven't been added to _virtualCycle yet, so a copy is made older by that
  // much. D keeps its true cycle, or the wait would count twice once the clock advances.
  Later.cycle = std::max(int(D.cycle) - Emitted.nops, 0);
  if (isSatisfied(Later, Reg))
    List.erase(List.begin() + Index);
}

void LatencyState::addDep(unsigned Reg, LatencyDepType Type, unsigned CyclesBack, bool IsAnswered) {
  LatencyDepList &List = getOrCreate(Reg).deps;
  auto Old = find_if(List, [&](const Dep &D) { return D.type == Type; });
  // The new access stands for the old one, too.
  IsAnswered &= Old == List.end() || Old->flags & Dep::IsAnswered || isSatisfied(*Old, Reg);
  // _virtualCycle never falls below MaxCycles, so this can't go below zero.
  const Dep New{currentSlot, uint16_t(_virtualCycle - std::min(CyclesBack, MaxCycles)),
                uint8_t(IsAnswered ? Dep::IsAnswered : 0), Type};
  if (Old != List.end())
    *Old = New;
  else
    List.push_back(New);
}

void LatencyState::recordRead(LatencyReg Reg, LatencyDepType Type, unsigned CyclesBack,
                              bool IsAnswered) {
  if (!Reg.isSimpleReg() || Calculator.getMaxRequirements(Type, Reg).isEmpty())
    return;
  assert(!ZGPURegisterInfo::isConstRegisterClass(Calculator.getRegClass(Reg)) &&
         "!ZGPURegisterInfo::isConstRegisterClass( "
         "reg.getRegClass(state.getLatencyCalculator().getMRI(), *ZRI))");
  markAliases(Reg.reg);
  addDep(Reg.reg, Type, CyclesBack, IsAnswered);
}

// The order matters: markAliases creates the entries that clearDeps expects, and addDep comes last
// so that clearDeps doesn't remove the new write along with the old ones. A relative write may
// land in another register, so what is pending on this one stays.
void LatencyState::recordWrite(LatencyReg Reg, LatencyDepType Type, unsigned CyclesBack,
                               bool IsRelative) {
  assert(Reg.isSimpleReg() && "reg.isSimpleReg()");
  const Requirements Max = Calculator.getMaxRequirements(Type, Reg);
  if (ZGPURegisterInfo::isConstRegisterClass(Calculator.getRegClass(Reg))) {
    assert(!Max.nops && "constant regs can only have sync dependencies");
    markConstRegSyncs(Reg.reg, Max.syncs);
    return;
  }
  markAliases(Reg.reg);
  if (!IsRelative)
    clearDeps(Reg.reg);
  if (!Max.isEmpty())
    addDep(Reg.reg, Type, CyclesBack);
}

void LatencyState::markAliases(unsigned Reg) {
  for (const LatencyAlias &Alias : getAliases(Reg))
    getOrCreate(Alias.Reg).aliased = true;
}

/// Reg is written: who comes next has to wait for this write instead of the ones before it.
void LatencyState::clearDeps(unsigned Reg) {
  LatencyRegState *Known = _regState.find(Reg);
  if (!Known) {
    // An empty entry isn't the same as none: without it, getState would go on answering with
    // defaultDeps.
    _regState.insert(Reg, LatencyRegState());
    return;
  }
  removeStaleDeps(Known->deps, Reg);
  for (const LatencyAlias &Alias : getAliases(Reg)) {
    LatencyRegState *Other = _regState.find(Alias.Reg);
    assert(Other && "must call markAliases before clearDeps");
    LatencyDepList &List = Other->deps;
    if (Alias.Lanes == LatencyAlias::AllLanes) {
      removeStaleDeps(List, Alias.Reg);
      continue;
    }
    constexpr unsigned BothLanes = Dep::Lanes / Dep::FirstLane;
    assert(Alias.Lanes <= BothLanes && "LatencyHandlerRegDep only has room for 2 alias subregs");
    // Reg is only a half of this alias. Writing one half sets lane bit 1, writing the other sets
    // 2, and at 3 nothing of the old access is left to wait for.
    erase_if(List, [&](Dep &D) {
      if (!LatencyCalculator::isReadDependency(D.type) || isSatisfied(D, Alias.Reg))
        D.flags |= Alias.Lanes * Dep::FirstLane;
      return D.getOverwrittenLanes() == BothLanes;
    });
  }
}

void LatencyState::removeStaleDeps(LatencyDepList &List, unsigned Reg) {
  // Earlier writes go because the new one takes their place. A read stays until it is satisfied,
  // since a write behind it doesn't show that it is over.
  erase_if(List, [&](const Dep &D) {
    return !LatencyCalculator::isReadDependency(D.type) || isSatisfied(D, Reg);
  });
}

//===----------------------------------------------------------------------===//
// Constant registers
//===----------------------------------------------------------------------===//

std::pair<unsigned, unsigned> LatencyState::getConstRegBits(unsigned Reg) const {
  const bool IsHalf = ZGPU::isConstHalf(Reg) || (Reg >= ZGPU::HC0_a && Reg <= ZGPU::HC0_d);
  const bool IsFull = ZGPU::isConstFull(Reg) || (Reg >= ZGPU::C0_a && Reg <= ZGPU::C0_d);
  assert((IsHalf || IsFull) && "invalid const reg");
  const unsigned Component = ZGPU::isConstHalf(Reg)   ? Reg - ZGPU::CONST_HALF0
                             : ZGPU::isConstFull(Reg) ? Reg - ZGPU::CONST_FULL0
                             : IsHalf                 ? Reg - ZGPU::HC0_a
                                                      : Reg - ZGPU::C0_a;
  if (IsHalf || separateHalfConsts)
    return {Component, 1};
  // Full component 5 covers bits 10 and 11, the same as half components 10 and 11. When the halves
  // are apart, it is bit 5 alone.
  return {2 * Component, 2};
}

unsigned LatencyState::getConstRegSyncs(unsigned Reg) const {
  auto [First, Count] = getConstRegBits(Reg);
  unsigned Syncs = 0;
  for (unsigned Bit = First; Bit != First + Count; ++Bit) {
    Syncs |= _constRegShortSyncs[Bit] ? Requirements::ShortSync : 0;
    Syncs |= _constRegLongSyncs[Bit] ? Requirements::LongSync : 0;
  }
  return Syncs;
}

unsigned LatencyState::getAnyConstRegSyncs() const {
  return (_constRegShortSyncs.any() ? Requirements::ShortSync : 0) |
         (_constRegLongSyncs.any() ? Requirements::LongSync : 0);
}

void LatencyState::markConstRegSyncs(unsigned Reg, unsigned Syncs) {
  auto [First, Count] = getConstRegBits(Reg);
  if (Syncs & Requirements::ShortSync)
    _constRegShortSyncs.set(First, First + Count);
  if (Syncs & Requirements::LongSync)
    _constRegLongSyncs.set(First, First + Count);
}

//===----------------------------------------------------------------------===//
// From block to block
//===----------------------------------------------------------------------===//

void LatencyState::resetForBlock(bool Reentrant) {
  defaultDeps = {};
  // Every register without an entry then counts as accessed just when the block starts: cycle
  // MaxCycles against a clock of MaxCycles gives an age of 0.
  if (Reentrant)
    defaultDeps.deps.push_back({0, MaxCycles, 0, LatencyDepType::ENTRY_DST});
  _regState.clear();
  _constRegLongSyncs.reset();
  _constRegShortSyncs.reset();
  constRamLocked = false;
  currentSlot = 0;
  _virtualCycle = MaxCycles;
  lastShortSync = lastLongSync = lastJump = std::nullopt;
}

/// Forgets what is satisfied and notes in the others what came since, so that their cycles and
/// slots can be counted anew.
void LatencyState::pruneDeps(LatencyReg Reg, LatencyDepList &List, bool EndOfBlock) {
  assert(_virtualCycle >= MaxCycles &&
         "_virtualCycle >= LatencyDepRequirements::MAX_CYCLE_LATENCY");
  erase_if(List, [&](Dep &D) {
    if (EndOfBlock && D.type == LatencyDepType::ENTRY_DST)
      return true;
    // Has to come before the slot is cleared, because both answers are found by comparing slots.
    D.flags |= getSyncsSince(D) | (hasJumpSince(D) ? Dep::SawJump : 0);
    if (isSatisfied(D, Reg))
      return true;
    // Keeps the age: with the clock at 500, an access of cycle 497 is 3 old and gets MaxCycles -
    // 3, which is 3 old again once rebase sets the clock to MaxCycles.
    D.cycle = MaxCycles - getElapsed(D);
    if (EndOfBlock)
      D.slot = 0;
    return false;
  });
}

/// Does another register have an access that concerns the part that it shares with Reg?
bool LatencyState::hasAliasedDeps(unsigned Reg) const {
  // AllLanes has more bits than the two lanes can clear, so an access to a half of Reg counts in
  // any case. In a register that contains Reg, only Reg's own part matters.
  return any_of(getAliases(Reg), [&](const LatencyAlias &Alias) {
    const LatencyRegState *Other = _regState.find(Alias.Reg);
    return Other && any_of(Other->deps, [&](const Dep &D) {
             return (Alias.Lanes & ~D.getOverwrittenLanes()) != 0;
           });
  });
}

void LatencyState::rebase(bool EndOfBlock) {
  pruneDeps(LatencyReg::ANY_REG, defaultDeps.deps, EndOfBlock);
  for (auto &[Reg, State] : _regState) {
    pruneDeps(Reg, State.deps, EndOfBlock);
    llvm::sort(State.deps);
  }
  // Needs a loop of its own, because the flag depends on the pruned lists of other registers.
  if (!EndOfBlock)
    for (auto &[Reg, State] : _regState)
      State.aliased = hasAliasedDeps(Reg);
  // Only now, since pruneDeps needs the old clock and the old slots. Slot 0 is later than no
  // access, so earlier syncs now count only through the flags.
  _virtualCycle = MaxCycles;
  lastShortSync = lastLongSync = 0;
}

BlockExitState LatencyState::takeExitState() {
  rebase(/*EndOfBlock=*/true);
  BlockExitState Exit;
  for (const auto &[Reg, State] : _regState)
    for (const Dep &D : State.deps)
      Exit.Accesses.push_back({Reg, D});
  // mergeExitState walks two lists in step and exitStatesEqual compares entry by entry, so both
  // rely on this order.
  llvm::stable_sort(Exit.Accesses, [](const auto &A, const auto &B) { return A.Reg < B.Reg; });
  Exit.Accesses.shrink_to_fit();
  // Most blocks leave no constant behind that somebody has to wait for.
  if (_constRegLongSyncs.any())
    Exit._constRegLongSyncs = _constRegLongSyncs;
  if (_constRegShortSyncs.any())
    Exit._constRegShortSyncs = _constRegShortSyncs;
  Exit.constRamLocked = constRamLocked;
  return Exit;
}

/// Are both the same access on different ways?
static bool isSameAccess(const Dep &A, const Dep &B) {
  return A.type == B.type && A.getOverwrittenLanes() == B.getOverwrittenLanes();
}

/// Of two accesses of one kind the later one counts, and a wait has only been seen when both have.
/// Likewise (sy) only answers both.
static void mergeDep(Dep &Target, const Dep &New) {
  constexpr uint8_t OnBoth = Requirements::BothSyncs | Dep::IsAnswered;
  Target.cycle = std::max(Target.cycle, New.cycle);
  Target.slot = std::max(Target.slot, New.slot);
  // With flags 7 on one way (both syncs and a jump) and 1 on the other (only (ss)), the result is
  // 5: a jump on either way counts, while (sy) is lost.
  Target.flags = ((Target.flags | New.flags) & ~OnBoth) | (Target.flags & New.flags & OnBoth);
}

void LatencyState::loadEntryState(const BlockExitState &Entry) {
  _constRegLongSyncs |= Entry._constRegLongSyncs;
  _constRegShortSyncs |= Entry._constRegShortSyncs;
  constRamLocked |= Entry.constRamLocked;
  unsigned Last = 0;
  for (const auto &[Reg, Access] : Entry.Accesses) {
    if (std::exchange(Last, Reg) != Reg)
      markAliases(Reg);
    getOrCreate(Reg).deps.push_back(Access);
  }
}

void mergeExitState(BlockExitState &Entry, const BlockExitState &Exit) {
  Entry._constRegLongSyncs |= Exit._constRegLongSyncs;
  Entry._constRegShortSyncs |= Exit._constRegShortSyncs;
  Entry.constRamLocked |= Exit.constRamLocked;

  using Access = BlockExitState::PendingAccess;
  std::vector<Access> Merged;
  auto Old = Entry.Accesses.begin(), OldEnd = Entry.Accesses.end();
  for (auto New = Exit.Accesses.begin(), NewEnd = Exit.Accesses.end(); New != NewEnd;) {
    const unsigned Reg = New->Reg;
    while (Old != OldEnd && Old->Reg < Reg)
      Merged.push_back(*Old++);
    // An index, because push_back may move the elements and leave an iterator dangling.
    const size_t First = Merged.size();
    while (Old != OldEnd && Old->Reg == Reg)
      Merged.push_back(*Old++);
    for (; New != NewEnd && New->Reg == Reg; ++New) {
      auto Same = std::find_if(Merged.begin() + First, Merged.end(),
                               [&](const Access &A) { return isSameAccess(A.Dep, New->Dep); });
      if (Same == Merged.end())
        Merged.push_back(*New);
      else
        mergeDep(Same->Dep, New->Dep);
    }
  }
  Merged.insert(Merged.end(), Old, OldEnd);
  Merged.shrink_to_fit();
  Entry.Accesses = std::move(Merged);
}

/// As sets: an empty vector equals one without bits.
static bool haveSameBits(const BitVector &A, const BitVector &B) {
  // test() asks whether the first has a bit that the second lacks, and copes with different
  // lengths.
  return !A.test(B) && !B.test(A);
}

bool exitStatesEqual(const BlockExitState &A, const BlockExitState &B) {
  return haveSameBits(A._constRegLongSyncs, B._constRegLongSyncs) &&
         haveSameBits(A._constRegShortSyncs, B._constRegShortSyncs) &&
         A.constRamLocked == B.constRamLocked && A.Accesses == B.Accesses;
}

} // namespace zgpu
