//===- SchedGraphBuilder.h - Which instruction must wait for which? -------===//
//
// Builds the graph of a region in one walk from its last instruction to its first. What stands
// below is remembered by register and by kind of memory; each new unit gets edges to the nearest
// accesses that it must come before, and takes their place. So the graph has as many edges as the
// code has operands.
//
// SchedGraph.cpp has the walk, RegisterDeps.cpp and MemoryOrder.cpp the edges.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_SCHEDGRAPHBUILDER_H
#define ZGPU_BACKEND_SCHEDULING_SCHEDGRAPHBUILDER_H

#include "Backend/Scheduling/ZGPUScheduleDAG.h"

namespace zgpu {

/// The units below that touch a place, by place. Clearing costs time by the places in use.
class UnitLists {
public:
  void setNumPlaces(unsigned Count) { First.assign(Count, 0); }
  void add(unsigned Place, SchedUnit &Unit) {
    unsigned &Head = First[Place];
    if (Head && Entries[Head - 1].Unit == &Unit)
      return;
    if (!Head)
      Touched.push_back(Place);
    Entries.push_back({&Unit, Head});
    Head = Entries.size();
  }
  /// The latest one, which stands nearest below; null without one.
  SchedUnit *getNearest(unsigned Place) const {
    return First[Place] ? Entries[First[Place] - 1].Unit : nullptr;
  }
  template <typename Function> void forEach(unsigned Place, Function Visit) const {
    for (unsigned Number = First[Place]; Number; Number = Entries[Number - 1].Next)
      Visit(*Entries[Number - 1].Unit);
  }
  /// Visits every place in use; one may come several times.
  template <typename Function> void forEachPlace(Function Visit) const {
    for (unsigned Place : Touched)
      Visit(Place);
  }
  void clear(unsigned Place) { First[Place] = 0; }
  void clear() {
    for (unsigned Place : Touched)
      First[Place] = 0;
    Touched.clear();
    Entries.clear();
  }

private:
  struct Entry {
    SchedUnit *Unit;
    unsigned Next; ///< 1 + index, 0 at the end
  };
  std::vector<Entry> Entries;
  std::vector<unsigned> First, Touched;
};

/// Accesses to a kind of memory: reads may change places with one another, writes with nothing.
struct AccessOrder {
  std::vector<SchedUnit *> Reads; ///< between the unit that is being built and Write
  SchedUnit *Write = nullptr;

  void addRead(SchedUnit &Unit);
  void addWrite(SchedUnit &Unit);
  void clear() {
    Reads.clear();
    Write = nullptr;
  }
};

/// The same for local memory, where addresses often tell that two accesses have nothing to do with
/// one another.
struct AddressOrder {
  /// Compared is the instruction's unit; one that only keeps its order with all writes is a read.
  void add(SchedUnit &Unit, bool IsWrite);
  void clear() {
    Reads.clear();
    Writes.clear();
    Barrier = nullptr;
  }

private:
  llvm::SmallVector<SchedUnit *, 16> Reads, Writes;
  SchedUnit *Barrier = nullptr; ///< comes before everything that isn't in the lists any more
};

class SchedGraphBuilder {
public:
  explicit SchedGraphBuilder(ZGPUScheduleDAG &DAG);
  /// Fills SUnits, the edges of EntrySU and ExitSU, and the region's statistics.
  void build();

private:
  using MachineInstr = llvm::MachineInstr;
  using Register = llvm::Register;

  // The walk: SchedGraph.cpp.

  void addUnit(MachineInstr &MI);
  void classify(SchedUnit &Unit) const;
  void count(const SchedUnit &Unit);

  // Registers: RegisterDeps.cpp.

  void addVirtualDeps(SchedUnit &Unit, const MachineInstr &MI);
  void addPhysicalDeps(SchedUnit &Unit, const MachineInstr &MI);
  void addDefinition(SchedUnit &Unit, Register Reg);
  void addUse(SchedUnit &Unit, Register Reg);
  void addOverwrite(SchedUnit &Unit, SchedUnit &Below, llvm::SDep::Kind Kind, Register Reg);
  unsigned markWait(SchedUnit &First, SchedUnit &Second, llvm::SDep::Kind Kind, Register Reg);
  unsigned getOverwriteLatency(SchedUnit &Unit, SchedUnit &Below, llvm::SDep::Kind Kind,
                               Register Reg);
  void addLiveIns();
  template <typename Function> void forEachPlace(Register Reg, Function Visit) const;

  // Memory and everything else that must keep its order: MemoryOrder.cpp.

  void addMemoryOrder(SchedUnit &Unit, const MachineInstr &MI);
  void orderInterpolations();

  // Who waits for whom: GraphAnnotations.cpp.

  void findConsumers();
  void colourWindows();

  ZGPUScheduleDAG &DAG;
  const ZGPUInstrInfo &TII;
  const llvm::TargetRegisterInfo &TRI;
  llvm::MachineRegisterInfo &MRI;
  const unsigned NumRegUnits;

  UnitLists Defs, Uses; ///< by register unit, behind them by virtual register
  llvm::SmallVector<MachineInstr *, 4> Extensions; ///< keep registers alive up to the unit above
  llvm::SmallVector<SchedUnit *, 4> Kills;
  AccessOrder Global, Private, LocalChain;
  AddressOrder Local;
};

} // namespace zgpu

#endif
