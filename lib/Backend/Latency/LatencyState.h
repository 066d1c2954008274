//===- LatencyState.h - The accesses that still matter --------------------===//
//
// While the latency handler walks a block, this is what it remembers: for every register the
// accesses that a later instruction may have to wait for. An access is forgotten as soon as nothing
// can come too early behind it, so the lists stay short.
//
// Each instruction has two slots, an even one before it and the odd one behind. Slots order the
// instructions of a block; cycles measure the time between them.
//
// Constant registers only ever have to wait for (ss) or (sy), so two bits for each are enough.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_LATENCY_LATENCYSTATE_H
#define ZGPU_BACKEND_LATENCY_LATENCYSTATE_H

#include "Backend/Latency/LatencyModel.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/SmallVector.h"
#include <optional>

namespace zgpu {

/// A pending access.
struct LatencyHandlerRegDep {
  enum : uint8_t {
    SawShortSync = 1,
    SawLongSync = 2,
    SawJump = 4,    ///< only kept up at the end of a block and when cycles are counted anew
    IsAnswered = 8, ///< a read whose result comes with (sy): by then the register has been read
    FirstLane = 1 << 4,
    Lanes = 3 << 4, ///< the halves of the register that a later instruction has overwritten
  };

  uint32_t slot;
  uint16_t cycle;
  uint8_t flags;
  LatencyDepType type;

  unsigned getOverwrittenLanes() const { return (flags & Lanes) / FirstLane; }
  bool operator<(const LatencyHandlerRegDep &Other) const;
  bool operator==(const LatencyHandlerRegDep &Other) const;
};

using LatencyDepList = llvm::SmallVector<LatencyHandlerRegDep, 4>;

struct LatencyRegState {
  LatencyDepList deps;
  bool aliased = false; ///< a half of the register, or the register that it is a half of, has some
};

/// By register. The order of insertion never reaches the code.
class LatencyRegStateMap {
public:
  using Entry = std::pair<unsigned, LatencyRegState>;

  LatencyRegStateMap() : Places(llvm::ZGPU::NUM_TABLE_REGS) {}
  auto begin() { return Entries.begin(); }
  auto end() { return Entries.end(); }
  /// Null when nothing is known of the register.
  LatencyRegState *find(unsigned Reg) {
    return Places[Reg] ? &Entries[Places[Reg] - 1].second : nullptr;
  }
  const LatencyRegState *find(unsigned Reg) const {
    return const_cast<LatencyRegStateMap *>(this)->find(Reg);
  }
  LatencyRegState &insert(unsigned Reg, const LatencyRegState &State) {
    Entries.emplace_back(Reg, State);
    Places[Reg] = Entries.size();
    return Entries.back().second;
  }
  void clear() {
    for (const Entry &E : Entries)
      Places[E.first] = 0;
    Entries.clear();
  }

private:
  std::vector<Entry> Entries;
  std::vector<uint16_t> Places; ///< 1 + index in Entries
};

/// What one block hands on to the next. Functions have thousands of blocks, so it is small.
struct BlockExitState {
  struct PendingAccess {
    unsigned Reg;
    LatencyHandlerRegDep Dep;
    bool operator==(const PendingAccess &Other) const {
      return Reg == Other.Reg && Dep == Other.Dep;
    }
  };
  std::vector<PendingAccess> Accesses; ///< by register
  llvm::BitVector _constRegLongSyncs, _constRegShortSyncs;
  bool constRamLocked = false;
};

bool exitStatesEqual(const BlockExitState &A, const BlockExitState &B);
/// Adds to Entry what another way into the block brings.
void mergeExitState(BlockExitState &Entry, const BlockExitState &Exit);

/// A register that shares storage with another one.
struct LatencyAlias {
  unsigned Reg;
  unsigned Lanes; ///< the part of Reg that the other one covers, a bit for each half

  static constexpr unsigned AllLanes = ~0u; ///< Reg lies inside the other one
};

class LatencyState {
public:
  /// HalvesAreApart: a half constant register is no part of a full one.
  LatencyState(const ZGPURegisterInfo &TRI, bool HalvesAreApart);

  const LatencyCalculator &getLatencyCalculator() const { return Calculator; }
  bool isConstRamLocked() const { return constRamLocked; }

  // Blocks.

  /// Reentrant: the block may run more than once, or not in the order of the code.
  void resetForBlock(bool Reentrant);
  void loadEntryState(const BlockExitState &Entry);
  /// Ends the block.
  BlockExitState takeExitState();
  /// Counts the cycles from the start again, so that 16 bits are enough.
  void rebase(bool EndOfBlock);

  // Time.

  void advance(unsigned Cycles);
  /// An instruction at the current slot waits.
  void markSyncs(unsigned Syncs);
  void markJump() { lastJump = currentSlot; }

  // What the next instruction has to wait for.

  const LatencyRegState &getState(unsigned Reg) const {
    const LatencyRegState *Known = _regState.find(Reg);
    return Known ? *Known : defaultDeps;
  }
  /// Syncs that have come since the access.
  unsigned getSyncsSince(const LatencyHandlerRegDep &Dep) const;
  bool hasJumpSince(const LatencyHandlerRegDep &Dep) const;
  unsigned getElapsed(const LatencyHandlerRegDep &Dep) const;
  /// Forgets an access when what the next instruction waits for is enough.
  void dropSatisfiedDep(unsigned Reg, unsigned Index, LatencyDepRequirements Emitted);
  unsigned getConstRegSyncs(unsigned Reg) const;
  /// The same for some constant register of which nothing is known.
  unsigned getAnyConstRegSyncs() const;

  // What the current instruction does. CyclesBack: how long ago the register was touched.

  void recordRead(LatencyReg Reg, LatencyDepType Type, unsigned CyclesBack, bool IsAnswered);
  void recordWrite(LatencyReg Reg, LatencyDepType Type, unsigned CyclesBack, bool IsRelative);
  void addDep(unsigned Reg, LatencyDepType Type, unsigned CyclesBack, bool IsAnswered = false);

  llvm::ArrayRef<LatencyAlias> getAliases(unsigned Reg) const { return Aliases[Reg]; }

  uint32_t currentSlot = 0;
  bool constRamLocked = false;

private:
  LatencyRegState &getOrCreate(unsigned Reg);
  bool isSatisfied(const LatencyHandlerRegDep &Dep, LatencyReg Reg) const;
  void markAliases(unsigned Reg);
  void clearDeps(unsigned Reg);
  void removeStaleDeps(LatencyDepList &List, unsigned Reg);
  void pruneDeps(LatencyReg Reg, LatencyDepList &List, bool EndOfBlock);
  bool hasAliasedDeps(unsigned Reg) const;
  /// The first bit of a constant register and their number.
  std::pair<unsigned, unsigned> getConstRegBits(unsigned Reg) const;
  void markConstRegSyncs(unsigned Reg, unsigned Syncs);

  LatencyCalculator Calculator;
  LatencyRegState defaultDeps; ///< of every register without an entry
  LatencyRegStateMap _regState;
  bool separateHalfConsts;
  llvm::BitVector _constRegLongSyncs, _constRegShortSyncs; ///< what a reader still has to wait for

  uint16_t _virtualCycle;
  std::optional<uint32_t> lastShortSync, lastLongSync, lastJump; ///< slots

  const std::vector<llvm::SmallVector<LatencyAlias, 2>> &Aliases; ///< by register
};

} // namespace zgpu

#endif
