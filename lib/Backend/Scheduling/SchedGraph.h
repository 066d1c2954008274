//===- SchedGraph.h - What must come before what? -------------------------===//
//
// The graph of a region. Nodes are numbered from the region's end upwards, so a larger number
// stands earlier in the program. Compilers spend their time on memory: a node has 32 bytes, and all
// edges lie in one list.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_SCHEDGRAPH_H
#define ZGPU_BACKEND_SCHEDULING_SCHEDGRAPH_H

#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/CodeGen/ScheduleDAG.h"

namespace zgpu {

struct SchedNode {
  llvm::MachineInstr *MI;
  unsigned FirstEdge = 0;  ///< 1 + index, 0 for none
  unsigned LastFrom = ~0u; ///< the last node that got an edge to this one
  unsigned LastEdge = 0;   ///< that edge
  unsigned NumPreds = 0;
  uint16_t Latency = 0; ///< cycles until the next instruction can be issued
  bool IsTexture : 1;
  bool IsLoadStore : 1;
  bool IsStore : 1;
  bool IsGlobalLoad : 1; ///< reads memory outside the chip's local memory
  bool IsEFU : 1;
  bool IsMovOrALU : 1;
  bool IsKill : 1;
  bool WritesPredicate : 1;
  bool IsFence : 1;      ///< orders memory, as do barriers
  bool IsBarrier : 1;    ///< waits for everything that is on its way
  bool HasFollowers : 1; ///< instructions that stay right behind it

  explicit SchedNode(llvm::MachineInstr *MI)
      : MI(MI), IsTexture(false), IsLoadStore(false), IsStore(false), IsGlobalLoad(false),
        IsEFU(false), IsMovOrALU(false), IsKill(false), WritesPredicate(false), IsFence(false),
        IsBarrier(false), HasFollowers(false) {}
};

struct SchedEdge {
  unsigned To;
  unsigned Next; ///< of the same node: 1 + index, 0 at the end
  unsigned Reg;  ///< 0 for an edge that is about no register
  uint16_t Latency;
  uint16_t Kind; ///< an llvm::SDep::Kind
};

/// Latencies by which edges behind register allocation stand for the waits (sy) and (ss).
constexpr unsigned SyHazardLatency = 47, SsHazardLatency = 10;

class SchedGraph {
public:
  std::vector<SchedNode> Nodes;
  /// Node and instruction; those of a node in the order of the program.
  std::vector<std::pair<unsigned, llvm::MachineInstr *>> Followers;

  unsigned size() const { return Nodes.size(); }
  void reserve(unsigned NumNodes) {
    constexpr unsigned UsualEdges = 2; // of a node
    Nodes.reserve(NumNodes);
    Edges.reserve(UsualEdges * NumNodes);
  }
  void clear() {
    Nodes.clear();
    Edges.clear();
    Followers.clear();
  }

  /// Says that From must come before To, which stands behind it. Two nodes have one edge: what is
  /// said twice is joined.
  void addEdge(unsigned From, unsigned To, llvm::SDep::Kind Kind, unsigned Reg, unsigned Latency) {
    SchedNode &After = Nodes[To];
    if (After.LastFrom == From) {
      SchedEdge &Known = Edges[After.LastEdge];
      Known.Latency = std::max<unsigned>(Known.Latency, Latency);
      if (Kind == llvm::SDep::Data) {
        Known.Kind = Kind;
        Known.Reg = Reg;
      }
      return;
    }
    After.LastFrom = From;
    After.LastEdge = Edges.size();
    ++After.NumPreds;
    Edges.push_back({To, Nodes[From].FirstEdge, Reg, uint16_t(Latency), uint16_t(Kind)});
    Nodes[From].FirstEdge = Edges.size();
  }
  void addOrder(unsigned From, unsigned To) {
    if (From != To)
      addEdge(From, To, llvm::SDep::Order, 0, 0);
  }

  template <typename Function> void forEachEdge(unsigned From, Function Visit) const {
    for (unsigned Edge = Nodes[From].FirstEdge; Edge; Edge = Edges[Edge - 1].Next)
      Visit(Edges[Edge - 1]);
  }
  template <typename Function> void forEachFollower(unsigned Node, Function Visit) const {
    if (!Nodes[Node].HasFollowers)
      return;
    auto First = llvm::partition_point(Followers, [&](auto &Entry) { return Entry.first < Node; });
    for (; First != Followers.end() && First->first == Node; ++First)
      Visit(*First->second);
  }
  /// Writes a file for Graphviz, and its name to the error stream.
  void writePicture(const llvm::MachineBasicBlock &MBB) const;

private:
  std::vector<SchedEdge> Edges;
};

} // namespace zgpu

#endif
