//===- SparingOrder.cpp - Where the program's order needs too many registers ===//
//
// Unrolled loops over arrays load all elements, then change all, then store all. When more values
// are alive than there are registers, they would be spilled. So the region is ordered anew, from
// its end: always the instruction comes next that leaves the fewest registers alive above it.
//
//   %1 = ILOADg ..., 0       %1 = ILOADg ..., 0
//   %2 = ILOADg ..., 4       %3 = FADDrr %1, ...
//   %3 = FADDrr %1, ...  ->  ISTOREg ..., %3
//   %4 = FADDrr %2, ...      %2 = ILOADg ..., 4
//   ISTOREg ..., %3          %4 = FADDrr %2, ...
//   ISTOREg ..., %4          ISTOREg ..., %4
//
// The scheduler then starts from this order, and moves up what there are registers for.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/SparingOrder.h"
#include "Backend/Scheduling/ZGPUScheduleDAG.h"

using namespace llvm;

namespace zgpu {

namespace {

class SparingScheduleDAG final : public ZGPUScheduleDAG {
public:
  explicit SparingScheduleDAG(MachineFunction &MF) : ZGPUScheduleDAG(MF, /*IsPostRA=*/false) {}

  bool run(ArrayRef<MachineBasicBlock *> Order, const MachineLoopInfo &Loops) {
    measurePressure(Order, Loops);
    for (MachineBasicBlock *MBB : Order)
      if (BlockPressure[MBB->getNumber()] > FreeRegs)
        scheduleBlock(*MBB);
    return HasChanged;
  }

private:
  void orderRegion() override {
    const std::vector<Register> Behind = getLive();
    unsigned Peak = 0;
    for (unsigned Node = 0; Node != Graph.size(); ++Node)
      Peak = std::max(Peak, passNode(Node));
    if (Peak <= FreeRegs)
      return;
    // Loads that can't pass the stores wait until all of these are placed. Then it is better to
    // begin with the stores than with all that leads to the last one.
    std::vector<unsigned> Best;
    for (const bool StoresFirst : {false, true}) {
      setLive(Behind);
      std::vector<unsigned> Order;
      if (const unsigned NewPeak = findOrder(Order, StoresFirst); NewPeak < Peak) {
        Peak = NewPeak;
        Best = std::move(Order);
      }
    }
    if (Best.empty())
      return;
    HasChanged = true;
    for (const unsigned Node : reverse(Best)) {
      place(*Graph.Nodes[Node].MI);
      Graph.forEachFollower(Node, [&](MachineInstr &MI) { place(MI); });
    }
  }

  /// Fills Order, from the region's end upwards, and returns the most registers that are alive.
  unsigned findOrder(std::vector<unsigned> &Order, bool StoresFirst) {
    std::vector<unsigned> FirstPred(Graph.size() + 1), NumSuccs(Graph.size());
    for (unsigned Node = 0; Node != Graph.size(); ++Node)
      FirstPred[Node + 1] = FirstPred[Node] + Graph.Nodes[Node].NumPreds;
    std::vector<unsigned> Preds(FirstPred.back()), End = FirstPred;
    std::vector<unsigned> Ready;
    for (unsigned Node = Graph.size(); Node--;) {
      Graph.forEachEdge(Node, [&](const SchedEdge &Edge) {
        Preds[End[Edge.To]++] = Node;
        ++NumSuccs[Node];
      });
      if (!NumSuccs[Node])
        Ready.push_back(Node);
    }
    unsigned Peak = 0;
    while (!Ready.empty()) {
      const unsigned Node = takeCheapest(Ready, StoresFirst);
      Order.push_back(Node);
      Peak = std::max(Peak, passNode(Node));
      for (unsigned Index = FirstPred[Node]; Index != End[Node]; ++Index)
        if (const unsigned Pred = Preds[Index]; !--NumSuccs[Pred])
          Ready.push_back(Pred);
    }
    return Peak;
  }

  /// Among equals, the one that has become ready last: so what belongs together stays together.
  unsigned takeCheapest(std::vector<unsigned> &Ready, bool StoresFirst) const {
    constexpr unsigned MostCompared = 64;
    auto GetCost = [&](unsigned Node) {
      return StoresFirst && Graph.Nodes[Node].IsStore ? INT_MIN : getCost(Node);
    };
    auto Best = Ready.end() - 1;
    int BestCost = GetCost(*Best);
    const auto Last = Ready.end() - std::min<size_t>(Ready.size(), MostCompared);
    for (auto Next = Best; Next != Last && BestCost >= 0;)
      if (const int Cost = GetCost(*--Next); Cost < BestCost) {
        BestCost = Cost;
        Best = Next;
      }
    const unsigned Node = *Best;
    Ready.erase(Best);
    return Node;
  }

  /// How many half registers more are alive above an instruction than behind it?
  int getCost(unsigned Node) const {
    int Cost = 0;
    SmallVector<Register, 8> Seen;
    for (const MachineOperand &Op : Graph.Nodes[Node].MI->operands()) {
      if (!Op.isReg() || !Live.isCounted(Op.getReg()) || is_contained(Seen, Op.getReg()) ||
          Live.contains(Op.getReg()) != Op.isDef())
        continue;
      Seen.push_back(Op.getReg());
      const int Size = Live.isFull(Op.getReg()) ? 2 : 1;
      Cost += Op.isDef() ? -Size : Size;
    }
    return Cost;
  }

  /// Walks up over a node, and returns how many registers are alive above it.
  unsigned passNode(unsigned Node) {
    SmallVector<const MachineInstr *, 4> Instrs = {Graph.Nodes[Node].MI};
    Graph.forEachFollower(Node, [&](const MachineInstr &MI) { Instrs.push_back(&MI); });
    for (const MachineInstr *MI : reverse(Instrs))
      passBelow(*MI);
    return Live.getNumFull() + (Live.getNumHalf() + 1) / 2;
  }

  std::vector<Register> getLive() const {
    std::vector<Register> Regs(Live.full().begin(), Live.full().end());
    Regs.insert(Regs.end(), Live.half().begin(), Live.half().end());
    return Regs;
  }
  void setLive(ArrayRef<Register> Regs) {
    Live.clear();
    for (const Register Reg : Regs)
      Live.insert(Reg);
  }

  bool HasChanged = false;
};

} // namespace

bool runSparingOrder(MachineFunction &MF, ArrayRef<MachineBasicBlock *> Order,
                     const MachineLoopInfo &Loops) {
  return SparingScheduleDAG(MF).run(Order, Loops);
}

} // namespace zgpu
