#include "Backend/Scheduling/ClockedOrder.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

/// Ready units that are compared at each step: the next ones of the program. More would take time
/// that grows with the square of the region.
constexpr unsigned MostCompared = 32;
/// The low bits of a rank are the number of the unit.
constexpr unsigned NumberBits = 19, NumberMask = (1 << NumberBits) - 1;
constexpr unsigned NumPredicates = 4;
/// What a barrier needs: later than any unit.
constexpr unsigned Everything = ~0u;

//===----------------------------------------------------------------------===//
// What the region is like
//===----------------------------------------------------------------------===//

/// Walks from the region's end to its start, so that a register that is alive where nobody below
/// has read it lives on behind the region.
void ClockedOrder::collectRegs() {
  Refs.clear();
  NumFull.clear();
  NumHalf.clear();
  auto CountAlive = [&] {
    NumFull.push_back(Live.getNumFull());
    NumHalf.push_back(Live.getNumHalf());
  };
  for (unsigned Number = 0; Number != Graph->size(); ++Number) {
    CountAlive();
    const unsigned First = Known[Number].FirstReg = Refs.size();
    auto Add = [&](Register Reg, bool IsDef) {
      const unsigned Index = Register::virtReg2Index(Reg);
      for (const RegRef &Ref : makeArrayRef(Refs).drop_front(First))
        if (Ref.Reg == Index && Ref.IsDef == IsDef)
          return;
      const bool LivesOn = !Regs[Index].ReadersLeft && Live.contains(Reg);
      Refs.push_back({Index, IsDef, Live.isFull(Reg), LivesOn});
    };
    auto AddAll = [&](const MachineInstr &MI) {
      for (const MachineOperand &Op : MI.operands())
        if (Op.isReg() && Live.isCounted(Op.getReg()))
          Add(Op.getReg(), Op.isDef());
    };
    AddAll(*Graph->Nodes[Number].MI);
    Graph->forEachFollower(Number, AddAll);
    for (const RegRef &Ref : makeArrayRef(Refs).drop_front(First))
      if (Ref.IsDef)
        Live.erase(Register::index2VirtReg(Ref.Reg));
    for (const RegRef &Ref : makeArrayRef(Refs).drop_front(First))
      if (!Ref.IsDef) {
        Live.insert(Register::index2VirtReg(Ref.Reg));
        Regs[Ref.Reg].ReadersLeft += !Ref.LivesOn;
      }
  }
  CountAlive();
  AtTop = {NumFull.back(), NumHalf.back()};
  Known.back().FirstReg = Refs.size();
}

/// Does an instruction of the fibers write a register of the whole wave?
static bool fillsUniform(const MachineInstr &MI) {
  if (!MI.getNumOperands() || !MI.getOperand(0).isReg() || !MI.getOperand(0).isDef())
    return false;
  const Register Reg = MI.getOperand(0).getReg();
  const TargetRegisterClass *RC = Reg.isVirtual() ? MI.getMF()->getRegInfo().getRegClass(Reg)
                                  : Reg           ? ZGPURegisterInfo::getPhysRegClass(Reg)
                                                  : nullptr;
  return RC && ZGPURegisterInfo::isUGPRRegisterClass(RC) &&
         !ZGPUInstrInfo::isUniformCapable(MI, /*Relaxed=*/false);
}

/// Comparisons can write general registers, too.
static bool fillsPredicate(const SchedNode &Unit) {
  if (!Unit.WritesPredicate)
    return false;
  const MachineOperand &Result = Unit.MI->getOperand(0);
  return Result.isReg() && Result.getReg().isVirtual() &&
         ZGPURegisterInfo::isPredRegisterClass(
             Unit.MI->getMF()->getRegInfo().getRegClass(Result.getReg()));
}

ClockedOrder::Answer ClockedOrder::getAnswer(const SchedNode &Unit) {
  if (Unit.IsMovOrALU)
    return fillsUniform(*Unit.MI) ? Answer{Short, 10} : Answer{NumChannels, 0};
  if (Unit.IsTexture)
    return {Long, 47};
  if (Unit.IsEFU)
    return {Short, 10};
  if (Unit.IsLoadStore)
    return Unit.IsGlobalLoad || Unit.IsStore ? Answer{Long, 23} : Answer{Short, 13};
  return {NumChannels, 0};
}

void ClockedOrder::findHeights() {
  constexpr unsigned Branch = 7; // reads its condition late
  for (unsigned Number = 0; Number != Graph->size(); ++Number) {
    const SchedNode &Unit = Graph->Nodes[Number];
    unsigned Height = Unit.WritesPredicate ? Branch : Unit.IsStore ? 0 : getAnswer(Unit).Latency;
    Graph->forEachEdge(Number, [&](const SchedEdge &Edge) {
      Height = std::max(Height, Known[Edge.To].Height + Edge.Latency);
    });
    Known[Number].Height = Height;
    Known[Number].Asks = getAnswer(Unit).Channel;
    Known[Number].FillsPredicate = fillsPredicate(Unit);
  }
}

//===----------------------------------------------------------------------===//
// The order
//===----------------------------------------------------------------------===//

void ClockedOrder::order(const SchedGraph &Region, std::vector<unsigned> &Order,
                         RegStore &Registers) {
  Graph = &Region;
  assert(Graph->size() <= NumberMask && "a region has less than half a million units");
  Known.assign(Graph->size() + 1, Progress());
  if (IsPostRA) {
    Refs.clear();
  } else {
    collectRegs();
    Registers.startRegion({*std::max_element(NumFull.begin(), NumFull.end()),
                           *std::max_element(NumHalf.begin(), NumHalf.end())});
  }
  findHeights();
  LooksAhead = false;
  // Fetches go far up: copies of a loop's body that stand far apart wait together.
  constexpr int Near = 8, Far = 32;
  UnitsForRegister =
      any_of(Graph->Nodes,
             [](const SchedNode &Unit) { return Unit.IsTexture || Unit.IsGlobalLoad; })
          ? Far
          : Near;
  const RegStore Before = Registers;
  if (!tryOrder(Order, Registers)) {
    Registers = Before;
    LooksAhead = true;
    Order.clear();
    unsigned End = ~0u;
    for (int Units : {Near, 2}) {
      UnitsForRegister = Units;
      std::vector<unsigned> Other;
      RegStore Rest = Before;
      if (tryOrder(Other, Rest) && Now < End) {
        End = Now;
        Order = std::move(Other);
        Registers = Rest;
      }
    }
  }
  if (Order.empty()) // the program's own order is known to fit
    for (unsigned Number = Graph->size(); Number--;)
      Order.push_back(Number);
  for (const RegRef &Ref : Refs)
    Regs[Ref.Reg] = RegState();
}

/// Takes registers out of the store, and returns false as soon as it is empty.
bool ClockedOrder::tryOrder(std::vector<unsigned> &Order, RegStore &Registers) {
  Order.clear();
  start();
  while (!Ready.empty()) {
    const unsigned Number = takeBest(Registers);
    Order.push_back(Number);
    issue(Number);
    if (LooksAhead)
      updateForecast(Number);
    updateRegs(Number);
    while (Oldest && Known[Oldest - 1].IsIssued)
      --Oldest;
    if (!IsPostRA && Oldest && !Registers.take(Alive))
      return false;
  }
  return true;
}

void ClockedOrder::start() {
  // A barrier also waits for the writes of the blocks before, and arithmetic can fill the time.
  constexpr unsigned Write = 23;
  Now = 0;
  NumIssued = 1;
  Oldest = Graph->size();
  Alive = AtTop;
  AlivePredicates = 0;
  LastTexture = NoTexture;
  Channels[Long] = Channels[Short] = Channel();
  Channels[Long].IsDone = Write;
  Ready.clear();
  Backlog.clear();
  Waiters.clear();
  for (const RegRef &Ref : Refs)
    Regs[Ref.Reg] = RegState();
  for (const RegRef &Ref : Refs)
    Regs[Ref.Reg].ReadersLeft += !Ref.IsDef && !Ref.LivesOn;
  if (LooksAhead)
    startForecast();
  for (unsigned Number = 0; Number != Graph->size(); ++Number) {
    Progress &State = Known[Number];
    State.Start = 0;
    State.Needs[Long] = State.Needs[Short] = Graph->Nodes[Number].IsBarrier ? Everything : 0;
    State.IsIssued = false;
    State.Conditions = {};
    State.ConditionReaders = 0;
    State.PredsLeft = Graph->Nodes[Number].NumPreds;
    if (Graph->Nodes[Number].IsBarrier)
      Channels[Long].LastNeed = Channels[Short].LastNeed = Everything;
  }
  for (unsigned Number = Graph->size(); Number--;)
    if (!Known[Number].PredsLeft)
      makeReady(Number);
}

void ClockedOrder::startForecast() {
  FullForecast.start(NumFull);
  HalfForecast.start(NumHalf);
  Readers.clear();
  for (unsigned Number = Graph->size(); Number--;)
    for (const RegRef &Ref : getRegs(Number))
      if (!Ref.IsDef && !Ref.LivesOn) {
        Readers.push_back({Number, Regs[Ref.Reg].LastReader});
        Regs[Ref.Reg].LastReader = Readers.size();
      }
}

void ClockedOrder::makeReady(unsigned Number) {
  if (Ready.size() < MostCompared)
    return addCandidate(Number);
  Backlog.push_back(Number);
  std::push_heap(Backlog.begin(), Backlog.end());
}

void ClockedOrder::addCandidate(unsigned Number) {
  findGain(Number);
  const uint64_t Rank = getRank(Number);
  Ready.insert(llvm::lower_bound(Ready, Rank, std::greater<>()), Rank);
}

unsigned ClockedOrder::takeBest(const RegStore &Registers) {
  auto [Best, Fits] = findBest(Registers);
  if (Fits)
    Best = findSameTexture(Best, Registers);
  const unsigned Number = Ready[Best] & NumberMask;
  auto TakeFromBacklog = [this] {
    std::pop_heap(Backlog.begin(), Backlog.end());
    const unsigned Next = Backlog.back();
    Backlog.pop_back();
    return Next;
  };
  if (!Fits && !Backlog.empty() && Backlog.front() > Number)
    return TakeFromBacklog();
  Ready.erase(Ready.begin() + Best);
  if (!Backlog.empty())
    addCandidate(TakeFromBacklog());
  return Number;
}

/// When can the unit start, and does it wait for an answer?
std::pair<unsigned, bool> ClockedOrder::getStart(const Progress &Unit) const {
  unsigned Start = std::max(Unit.Start, Now);
  bool Waits = false;
  for (unsigned Kind : {Long, Short})
    if (Unit.Needs[Kind] > Channels[Kind].AwaitedUpTo) {
      Start = std::max(Start, Channels[Kind].IsDone);
      Waits = true;
    }
  return {Start, Waits};
}

/// The fewer registers are left, the closer to the oldest unit must those stand that need more.
bool ClockedOrder::hasRoom(int Gain, int NumAlive, int Most, unsigned Number) const {
  const int Room = Most - NumAlive + Gain;
  return Gain >= 0 || (Room >= 0 && int(Oldest - Number) <= UnitsForRegister * (Room + 1) + 1);
}

/// Can the rest still come in the program's order when this unit is taken out of it?
bool ClockedOrder::leavesRoom(unsigned Number, const RegStore &Registers) const {
  const RegCount &Gain = Known[Number].Gain;
  return Number + 1 == Oldest ||
         Registers.hasRoomFor({FullForecast.getPeak(Number + 1) - Gain.Full,
                               HalfForecast.getPeak(Number + 1) - Gain.Half});
}

/// Are there registers for the unit?
bool ClockedOrder::fits(unsigned Number, const RegStore &Registers) const {
  if (Known[Number].FillsPredicate && AlivePredicates >= NumPredicates)
    return false;
  const RegCount &Gain = Known[Number].Gain;
  return hasRoom(Gain.Full, Alive.Full, Registers.getMostFull(), Number) &&
         hasRoom(Gain.Half, Alive.Half, Registers.getMostHalf(), Number) &&
         (!LooksAhead || leavesRoom(Number, Registers));
}

/// What speaks for a unit at any time. From the top bit down: its way to the end is long; it frees
/// registers; it comes first in the program.
uint64_t ClockedOrder::getRank(unsigned Number) const {
  constexpr unsigned MostHeight = (1 << 20) - 1;
  constexpr int MostGain = 15;
  const Progress &Unit = Known[Number];
  const int Gain = std::clamp(2 * Unit.Gain.Full + Unit.Gain.Half, -MostGain, MostGain) + MostGain;
  return (uint64_t(std::min(Unit.Height, MostHeight)) << 5 | Gain) << NumberBits | Number;
}

/// When an answer is there in a moment, who waits for it would also wait for one that is asked for
/// now. Returns the cycles until then if these are better lost, else 0. Where several units can
/// ask, they better do so together.
unsigned ClockedOrder::getShortWait(ChannelKind Kind) const {
  constexpr unsigned FewCycles = 3;
  const Channel &C = Channels[Kind];
  if (C.LastNeed <= C.AwaitedUpTo || C.IsDone <= Now || C.IsDone > Now + FewCycles)
    return 0;
  const Progress *Asking = nullptr, *Waiting = nullptr; // the one with the longest way to the end
  unsigned Latency = 0;
  for (const uint64_t Rank : Ready) {
    const unsigned Number = Rank & NumberMask;
    const Progress &Unit = Known[Number];
    if (!Waiting && Unit.Needs[Kind] > C.AwaitedUpTo)
      Waiting = &Unit;
    if (Unit.Asks != Kind)
      continue;
    if (Asking)
      return 0;
    Asking = &Unit;
    Latency = getAnswer(Graph->Nodes[Number]).Latency;
  }
  const unsigned Left = C.IsDone - Now;
  return Asking && Waiting && Asking->Height + Left < Waiting->Height + Latency ? Left : 0;
}

/// Returns the place in Ready of the unit that comes next, and whether there are registers for it.
/// Best is one for which the wave needn't stop, and of these one that waits for what is already
/// there, before something new is on its way. The rank decides between equals, so the search ends
/// at the first unit that none can surpass. Without registers for any, the program decides.
std::pair<unsigned, bool> ClockedOrder::findBest(const RegStore &Registers) const {
  constexpr unsigned MostStall = (1 << 15) - 1;
  const bool IsAnswerThere = any_of(
      Channels, [this](const Channel &C) { return C.LastNeed > C.AwaitedUpTo && C.IsDone <= Now; });
  const unsigned LeastCost = IsAnswerThere ? 0 : 1;
  const unsigned ShortWaits[NumChannels + 1] = {getShortWait(Long), getShortWait(Short)};
  unsigned Best = 0, BestCost = ~0u;
  for (unsigned Index = 0, End = Ready.size(); Index != End && BestCost != LeastCost; ++Index) {
    const unsigned Number = Ready[Index] & NumberMask;
    if (!fits(Number, Registers)) {
      if (BestCost == ~0u && Number > (Ready[Best] & NumberMask))
        Best = Index;
      continue;
    }
    const auto [Start, Waits] = getStart(Known[Number]);
    const unsigned Stall = std::min(Start - Now, MostStall);
    unsigned Cost = 2 * Stall + !(Waits && !Stall);
    if (const unsigned Left = ShortWaits[Known[Number].Asks]; Left && !Waits)
      Cost = std::max(Cost, 2 * Left + 2);
    if (Cost < BestCost) {
      BestCost = Cost;
      Best = Index;
    }
  }
  return {Best, BestCost != ~0u};
}

/// The number of a texture, or of the register that holds it.
static int64_t getTexture(const SchedNode &Unit, int64_t None) {
  const MachineOperand *Id = Unit.IsTexture ? ZGPUInstrInfo::getTexIDOperand(*Unit.MI) : nullptr;
  if (!Id || !(Id->isReg() || Id->isImm()))
    return None;
  return Id->isReg() ? int64_t(Id->getReg()) << 32 : Id->getImm();
}

/// Samples that wait together may come in any order. Those of one texture follow one another, since
/// the first one has brought it into the cache. Gives the place in Ready of the next one, or Best.
unsigned ClockedOrder::findSameTexture(unsigned Best, const RegStore &Registers) const {
  constexpr unsigned FewCycles = 16; // to the region's end, less than a wait
  const unsigned First = Ready[Best] & NumberMask;
  auto StartsNow = [&](unsigned Number) {
    return getStart(Known[Number]) == std::make_pair(Now, false);
  };
  if (LastTexture == NoTexture || !Graph->Nodes[First].IsTexture || !StartsNow(First))
    return Best;
  for (unsigned Index = Best; Index != Ready.size(); ++Index) {
    const unsigned Number = Ready[Index] & NumberMask;
    if (Known[Number].Height + FewCycles < Known[First].Height)
      break;
    if (getTexture(Graph->Nodes[Number], NoTexture) == LastTexture && StartsNow(Number) &&
        fits(Number, Registers))
      return Index;
  }
  return Best;
}

void ClockedOrder::issue(unsigned Number) {
  const SchedNode &Unit = Graph->Nodes[Number];
  if (Unit.IsTexture)
    LastTexture = getTexture(Unit, NoTexture);
  Progress &State = Known[Number];
  Now = getStart(State).first;
  for (unsigned Kind : {Long, Short})
    if (State.Needs[Kind] > Channels[Kind].AwaitedUpTo)
      Channels[Kind].AwaitedUpTo = NumIssued;
  ++NumIssued;
  State.IsIssued = true;

  // A predicate that nobody reads here is for the branch.
  AlivePredicates += State.FillsPredicate;
  for (const unsigned Condition : State.Conditions)
    if (Condition)
      AlivePredicates -= !--Known[Condition - 1].ConditionReaders;
  const Answer Sent = getAnswer(Unit);
  if (Sent.Latency)
    Channels[Sent.Channel].IsDone = std::max(Channels[Sent.Channel].IsDone, Now + Sent.Latency);
  Graph->forEachEdge(Number, [&](const SchedEdge &Edge) {
    Progress &Succ = Known[Edge.To];
    if (State.FillsPredicate && Edge.Kind == SDep::Data)
      if (unsigned *Free = llvm::find(Succ.Conditions, 0u); Free != Succ.Conditions.end()) {
        *Free = Number + 1;
        ++State.ConditionReaders;
      }
    // Behind register allocation the latency of an edge says what is waited for.
    unsigned Kind = NumChannels;
    if (IsPostRA)
      Kind = Edge.Latency == SyHazardLatency   ? Long
             : Edge.Latency == SsHazardLatency ? Short
                                               : NumChannels;
    else if (Edge.Kind == SDep::Data)
      Kind = Sent.Channel;
    if (Kind == NumChannels)
      Succ.Start = std::max(Succ.Start, Now + Edge.Latency);
    else
      for (unsigned *Last : {&Succ.Needs[Kind], &Channels[Kind].LastNeed})
        *Last = std::max(*Last, NumIssued);
    if (!--Succ.PredsLeft)
      makeReady(Edge.To);
  });
  Now += Unit.Latency;
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

/// A ready unit waits at each register that others read, too. When it is the only reader left, it
/// will free the register. So gains needn't be computed again at each step.
void ClockedOrder::findGain(unsigned Number) {
  RegCount &Gain = Known[Number].Gain = RegCount();
  for (const RegRef &Ref : getRegs(Number)) {
    RegState &Reg = Regs[Ref.Reg];
    int &Freed = Ref.IsFull ? Gain.Full : Gain.Half;
    if (Ref.IsDef) {
      Freed -= Ref.LivesOn || Reg.ReadersLeft;
    } else if (!Ref.LivesOn && Reg.ReadersLeft == 1) {
      ++Freed;
    } else if (!Ref.LivesOn) {
      Waiters.push_back({Number, Reg.FirstWaiter});
      Reg.FirstWaiter = Waiters.size();
    }
  }
}

/// A unit will free one register more, and moves up among those that are compared.
void ClockedOrder::raiseGain(unsigned Number, bool IsFull) {
  Progress &Unit = Known[Number];
  if (Unit.IsIssued)
    return;
  const auto Old = llvm::lower_bound(Ready, getRank(Number), std::greater<>());
  ++(IsFull ? Unit.Gain.Full : Unit.Gain.Half);
  const uint64_t Rank = getRank(Number);
  const auto New = std::lower_bound(Ready.begin(), Old, Rank, std::greater<>());
  std::copy_backward(New, Old, Old + 1);
  *New = Rank;
}

/// From the place of a unit on, what it writes is alive already, and what it reads no longer, or
/// only up to the last one of the other readers.
void ClockedOrder::updateForecast(unsigned Number) {
  for (const RegRef &Ref : getRegs(Number)) {
    RegForecast &Forecast = Ref.IsFull ? FullForecast : HalfForecast;
    RegState &Reg = Regs[Ref.Reg];
    if (Ref.IsDef) {
      if (Ref.LivesOn || Reg.ReadersLeft)
        Forecast.add(Number + 1, 1);
      continue;
    }
    if (Ref.LivesOn || Readers[Reg.LastReader - 1].Number != Number)
      continue;
    Forecast.add(Number + 1, -1);
    unsigned &Last = Reg.LastReader;
    while (Last && Known[Readers[Last - 1].Number].IsIssued)
      Last = Readers[Last - 1].Next;
    if (Last)
      Forecast.add(Readers[Last - 1].Number + 1, 1);
  }
}

void ClockedOrder::updateRegs(unsigned Number) {
  for (const RegRef &Ref : getRegs(Number)) {
    RegState &Reg = Regs[Ref.Reg];
    int &Count = Ref.IsFull ? Alive.Full : Alive.Half;
    if (Ref.IsDef) {
      Count += Ref.LivesOn || Reg.ReadersLeft;
    } else if (!Ref.LivesOn) {
      Count -= !--Reg.ReadersLeft;
      if (Reg.ReadersLeft != 1)
        continue;
      for (unsigned Next = std::exchange(Reg.FirstWaiter, 0); Next; Next = Waiters[Next - 1].Next)
        raiseGain(Waiters[Next - 1].Number, Ref.IsFull);
    }
  }
}

} // namespace zgpu
