//===- SchedGraphBuilder.h - Finds the edges of a region's graph ----------===//
//
// One walk from the region's last instruction to its first. What stands below is remembered by
// register and by kind of memory; each new node gets edges to the nearest accesses that it must
// come before, and takes their place. So there are as many edges as the code has operands.
//
// SchedGraphBuilder.cpp has the walk, RegisterDeps.cpp and MemoryOrder.cpp the edges.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_SCHEDGRAPHBUILDER_H
#define ZGPU_BACKEND_SCHEDULING_SCHEDGRAPHBUILDER_H

#include "Backend/Scheduling/SchedGraph.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/UnaliasedBuffers.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace zgpu {

class ZGPUTargetMachine;

/// The nodes below that touch a place, by place. Clearing costs time by the places in use.
class NodeLists {
public:
  static constexpr unsigned None = ~0u;

  void setNumPlaces(unsigned Count) {
    constexpr unsigned UsualEntries = 256;
    First.assign(Count, 0);
    Entries.reserve(UsualEntries);
    Touched.reserve(UsualEntries);
  }
  void add(unsigned Place, unsigned Node) {
    unsigned &Head = First[Place];
    if (Head && Entries[Head - 1].Node == Node)
      return;
    if (!Head)
      Touched.push_back(Place);
    Entries.push_back({Node, Head});
    Head = Entries.size();
  }
  /// The latest one, which stands nearest below.
  unsigned getNearest(unsigned Place) const {
    return First[Place] ? Entries[First[Place] - 1].Node : None;
  }
  template <typename Function> void forEach(unsigned Place, Function Visit) const {
    for (unsigned Entry = First[Place]; Entry; Entry = Entries[Entry - 1].Next)
      Visit(Entries[Entry - 1].Node);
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
    unsigned Node;
    unsigned Next; ///< 1 + index, 0 at the end
  };
  std::vector<Entry> Entries;
  std::vector<unsigned> First, Touched;
};

class SchedGraphBuilder {
public:
  SchedGraphBuilder(const llvm::MachineFunction &MF, bool IsPostRA);
  /// Makes the graph of the instructions from Begin up to End.
  void build(SchedGraph &Graph, llvm::MachineBasicBlock::iterator Begin,
             llvm::MachineBasicBlock::iterator End);

  /// Keeps registers alive up to the instruction above it, or says something about that.
  static bool followsAnother(const llvm::MachineInstr &MI);
  /// The buffer of an access, as the module's list has it; none when it is known only while the
  /// shader runs. Atomics keep their order with everything: they may be locks.
  static llvm::Optional<BufferPlace> getBuffer(const llvm::MachineInstr &MI);
  static bool isBarrier(const llvm::MachineInstr &MI);
  static bool isFence(const llvm::MachineInstr &MI);

private:
  using MachineInstr = llvm::MachineInstr;
  using Register = llvm::Register;

  /// Accesses to a kind of memory: reads may change places with one another, writes with nothing.
  struct AccessOrder {
    std::vector<unsigned> Reads; ///< between the node that is being added and Write
    unsigned Write = NodeLists::None;
  };
  /// The same for local and private memory, where addresses often tell that two accesses have
  /// nothing to do with one another.
  struct AddressOrder {
    llvm::SmallVector<unsigned, 16> Reads, Writes;
    unsigned Barrier = NodeLists::None; ///< comes before all that have left the lists
  };

  /// Accesses to a buffer that no other one overlaps, or to all others.
  struct BufferOrder {
    BufferPlace Buffer;
    AddressOrder Order;
  };
  static constexpr BufferPlace AnyBuffer = {~0u, 0}, OtherBuffers = {~0u, 1};

  SchedNode &getNode(unsigned Number) { return Graph->Nodes[Number]; }
  void addNode(MachineInstr &MI);
  void classify(SchedNode &Node) const;
  unsigned getLatency(const SchedNode &Node) const;
  void keepAboveMOVS(unsigned Node);
  void addFollowers(unsigned Node);

  // Registers: RegisterDeps.cpp.

  void addVirtualDeps(unsigned Node);
  void addPhysicalDeps(unsigned Node);
  void addDefinition(unsigned Node, Register Reg);
  void addUse(unsigned Node, Register Reg);
  unsigned getDataLatency(unsigned Node, unsigned Reader, Register Reg) const;
  unsigned getOverwriteLatency(unsigned Node, unsigned Below, llvm::SDep::Kind Kind,
                               Register Reg) const;
  template <typename Function> void forEachPlace(Register Reg, Function Visit) const;
  template <typename Function>
  void forEachTouched(const MachineInstr &MI, unsigned OpNum, Function Visit) const;

  // Memory and everything else that must keep its order: MemoryOrder.cpp.

  void addMemoryOrder(unsigned Node);
  AddressOrder *findBufferOrder(const MachineInstr &MI);
  void addGlobalAccess(unsigned Node, bool IsWrite);
  void addBufferAccess(AddressOrder &Order, unsigned Node, bool IsWrite);
  void addRead(AccessOrder &Order, unsigned Node);
  void addWrite(AccessOrder &Order, unsigned Node);
  using Comparison = ZGPUInstrInfo::Dependence(const MachineInstr &, const MachineInstr &);
  void addAccess(AddressOrder &Order, unsigned Node, bool IsWrite, Comparison Compare);
  void addLocalAccess(unsigned Node, bool IsWrite);
  void endAccesses(AddressOrder &Order, unsigned Node);
  void orderInterpolations();

  const llvm::MachineFunction &MF;
  const llvm::MachineRegisterInfo &MRI;
  const ZGPUTargetMachine &TM;
  const llvm::TargetRegisterInfo &TRI;
  const bool IsPostRA;
  const unsigned NumRegUnits;
  bool HasAliases = false; ///< some virtual registers share their place with others

  SchedGraph *Graph = nullptr;
  NodeLists Defs, Uses; ///< by register unit, behind them by virtual register
  llvm::SmallVector<MachineInstr *, 4> Extensions; ///< wait for the instruction above them
  llvm::SmallVector<unsigned, 4> Kills, Questions; ///< to the wave, which kills answer anew
  std::optional<unsigned> NextMOVS;                ///< the nearest one below
  AccessOrder LocalChain;
  llvm::SmallVector<BufferOrder, 4> Global; ///< the first one is for what may be in any buffer
  llvm::SmallVector<BufferPlace, 4> UnaliasedBuffers;
  AddressOrder Local, Private;
};

} // namespace zgpu

#endif
