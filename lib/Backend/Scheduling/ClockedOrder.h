//===- ClockedOrder.h - An order by the clock of a wave -------------------===//
//
// Orders the units of a region from above, as the machine will run them: it keeps the time, knows
// what is on its way from memory and from the transcendental unit, and always takes the unit that
// lets the wave go on. Among those, the one with the longest way to the region's end.
//
// A wait is for everything that is on its way. So loads are issued before the first of them is
// waited for, and not right before a wait.
//
// Registers are counted as they will be allocated: full and half ones have files of their own, and
// take what they need from one store of free quads. As long as that suffices, registers cost no
// wave and don't matter. What would need more gives way to the program's own order. When that isn't
// enough, the region is ordered again, and each unit must leave enough registers for the others to
// come in the program's order.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_CLOCKEDORDER_H
#define ZGPU_BACKEND_SCHEDULING_CLOCKEDORDER_H

#include "Backend/Scheduling/LiveVRegs.h"
#include "Backend/Scheduling/RegForecast.h"
#include "Backend/Scheduling/SchedGraph.h"
#include <array>

namespace zgpu {

struct RegCount {
  int Full = 0, Half = 0;
};

/// The registers that a function can have without losing waves.
class RegStore {
public:
  RegStore() = default;
  /// Owned: what each file has already. Free: quads that any of them can take.
  RegStore(RegCount Owned, int Free) : Owned(Owned), Free(Free) {}

  /// What the region's own order needs is there.
  void startRegion(RegCount Needed) { AtLeast = Needed; }
  int getMostFull() const { return std::max(AtLeast.Full, Owned.Full + FullInQuad * Free); }
  int getMostHalf() const { return std::max(AtLeast.Half, Owned.Half + HalfInQuad * Free); }
  bool hasRoomFor(RegCount Needed) const {
    return countFullQuads(Needed) + countHalfQuads(Needed) <= Free;
  }
  /// Gives each file what it needs; false when there isn't enough.
  bool take(RegCount Needed) {
    if (!hasRoomFor(Needed))
      return false;
    const int Full = countFullQuads(Needed), Half = countHalfQuads(Needed);
    Owned = {Owned.Full + FullInQuad * Full, Owned.Half + HalfInQuad * Half};
    Free -= Full + Half;
    return true;
  }

private:
  static constexpr int FullInQuad = 4, HalfInQuad = 8;
  /// The quads that a file lacks.
  static int countQuads(int Needed, int AtLeast, int Owned, int InQuad) {
    return Needed <= std::max(AtLeast, Owned) ? 0 : (Needed - Owned + InQuad - 1) / InQuad;
  }
  int countFullQuads(RegCount Needed) const {
    return countQuads(Needed.Full, AtLeast.Full, Owned.Full, FullInQuad);
  }
  int countHalfQuads(RegCount Needed) const {
    return countQuads(Needed.Half, AtLeast.Half, Owned.Half, HalfInQuad);
  }

  RegCount Owned, AtLeast;
  int Free = 0;
};

class ClockedOrder {
public:
  ClockedOrder(const llvm::MachineFunction &MF, LiveVRegs &Live, bool IsPostRA)
      : Live(Live), IsPostRA(IsPostRA), Regs(MF.getRegInfo().getNumVirtRegs()) {}

  /// Fills Order with the nodes. Live holds what is alive behind the region, and then what is alive
  /// before it. Behind register allocation neither that nor the registers matter.
  void order(const SchedGraph &Region, std::vector<unsigned> &Order, RegStore &Registers);

private:
  /// What an instruction waits for with (sy): textures and memory, and with (ss).
  enum ChannelKind { Long, Short, NumChannels };
  /// What a unit sends on its way, and the cycles that it takes.
  struct Answer {
    unsigned Channel, Latency;
  };
  static Answer getAnswer(const SchedNode &Unit);
  struct Channel {
    unsigned AwaitedUpTo = 0; ///< units issued up to then have been waited for
    unsigned LastNeed = 0;    ///< when the last unit was issued that somebody waits for
    unsigned IsDone = 0;      ///< the cycle at which nothing is on its way
  };
  static constexpr int64_t NoTexture = -1;
  /// A register that a unit reads or writes.
  struct RegRef {
    unsigned Reg : 29;                           ///< index of the virtual register
    unsigned IsDef : 1, IsFull : 1, LivesOn : 1; ///< it is alive behind the region
  };
  struct RegState {
    unsigned ReadersLeft = 0; ///< of a register that doesn't live on
    unsigned LastReader = 0;  ///< that isn't issued, in the program's order; 1 + index
    unsigned FirstWaiter = 0; ///< the ready units that could become its last reader; 1 + index
  };
  struct Waiter {
    unsigned Number, Next; ///< a unit, and 1 + the index of the next one at the same register
  };
  struct Progress {
    unsigned FirstReg = 0; ///< in Refs
    unsigned Height = 0;   ///< cycles to the region's end
    unsigned Start = 0;    ///< the cycle at which its operands are there
    unsigned PredsLeft = 0;
    std::array<unsigned, 3> Conditions = {}; ///< 1 + the units whose predicates it reads
    unsigned ConditionReaders = 0;    ///< that aren't issued, of the predicate that it writes
    unsigned Needs[NumChannels] = {}; ///< when the last unit was issued that it waits for
    RegCount Gain;                    ///< registers that it frees, while it is ready
    unsigned Asks = NumChannels;      ///< the channel that its answer comes by
    bool IsIssued = false;
    bool FillsPredicate = false;
  };

  void collectRegs();
  void findHeights();
  bool tryOrder(std::vector<unsigned> &Order, RegStore &Registers);
  void start();
  void makeReady(unsigned Number);
  void addCandidate(unsigned Number);
  void findGain(unsigned Number);
  void raiseGain(unsigned Number, bool IsFull);
  void startForecast();
  void updateForecast(unsigned Number);
  bool leavesRoom(unsigned Number, const RegStore &Registers) const;
  unsigned takeBest(const RegStore &Registers);
  unsigned getShortWait(ChannelKind Kind) const;
  std::pair<unsigned, bool> findBest(const RegStore &Registers) const;
  unsigned findSameTexture(unsigned Best, const RegStore &Registers) const;
  bool hasRoom(int Gain, int NumAlive, int Most, unsigned Number) const;
  bool fits(unsigned Number, const RegStore &Registers) const;
  uint64_t getRank(unsigned Number) const;
  std::pair<unsigned, bool> getStart(const Progress &Unit) const;
  void issue(unsigned Number);
  void updateRegs(unsigned Number);
  llvm::ArrayRef<RegRef> getRegs(unsigned Number) const {
    const unsigned First = Known[Number].FirstReg;
    return {Refs.data() + First, Known[Number + 1].FirstReg - First};
  }

  const SchedGraph *Graph = nullptr;
  LiveVRegs &Live;
  const bool IsPostRA;
  unsigned AlivePredicates = 0;
  int64_t LastTexture = NoTexture; ///< that a unit has sampled
  std::vector<RegState> Regs;      ///< by virtual register; empty between regions
  std::vector<RegRef> Refs;        ///< those of a unit stand next to each other, each once
  std::vector<Progress> Known;     ///< by unit number, and one behind the last
  std::vector<Waiter> Waiters, Readers;
  std::vector<uint64_t> Ready;       ///< ranks of the units that are compared, highest first
  std::vector<unsigned> Backlog;     ///< numbers of the other ready units
  std::vector<int> NumFull, NumHalf; ///< alive behind each unit, in the program's own order
  RegForecast FullForecast, HalfForecast;
  RegCount AtTop, Alive;
  Channel Channels[NumChannels];
  unsigned Now = 0, NumIssued = 0;
  unsigned Oldest = 0;      ///< all units from this number on have been issued
  bool LooksAhead = false;  ///< and takes no unit that would leave too few registers for the rest
  int UnitsForRegister = 0; ///< how much further a unit may run ahead for each free register
};

} // namespace zgpu

#endif
