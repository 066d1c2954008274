//===- ZGPUXfrGraph.h - Copies that must happen at the same moment --------===//
//
// The values that change place on a control-flow edge, or the registers that one
// pseudo instruction copies, form a parallel copy:
//
//   r1 <- r2, r2 <- r1, r3 <- r2
//
// Emitted one after another some of them would read what another has already
// overwritten. A transfer graph holds such a set, with places as nodes and copies
// as edges, and finds an order in which nothing is lost.
//
// ZGPUXfrGraph   orders register moves for the register rewriter. It breaks
//                cycles with a temporary register or with swaps.
// GRAXfrGraph    the global allocator's graph: it knows registers that share
//                storage, and stack slots. The allocator orders it itself, since it
//                knows which registers are free.
//
// Nodes and edges live as long as the allocator that is given to the graph.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_ZGPUXFRGRAPH_H
#define ZGPU_BACKEND_MACHINE_ZGPUXFRGRAPH_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"
#include "llvm/Support/Allocator.h"

namespace zgpu {

/// A node: one register or one stack slot.
struct XfrNode {
  bool IsMem = false;
  union {
    unsigned Reg = 0;
    int FrameIdx; ///< of a memory node
  };
  unsigned NumOutEdges = 0; ///< copies that read this place
};

/// A copy from SrcNode to DstNode.
struct XfrEdge {
  XfrNode *SrcNode, *DstNode;
  XfrEdge *Prev = nullptr, *Next = nullptr;
  bool IsSwap = false; ///< exchanges its two registers instead
};

class ZGPUXfrGraph {
public:
  ZGPUXfrGraph(const llvm::TargetRegisterInfo &TRI, llvm::BumpPtrAllocator &Alloc)
      : TRI(TRI), Alloc(Alloc) {}

  XfrNode *getRegNode(unsigned Reg);
  XfrNode *getMemNode(int FrameIdx);

  /// Adds a copy, unless the graph has it.
  void addEdge(XfrNode *Src, XfrNode *Dst);
  /// Takes Edge out of the graph; the record stays valid.
  void removeEdge(XfrEdge *Edge);

  /// Moves all copies to Out, in an order in which they can be emitted. TempReg is the half
  /// register that may break cycles of half registers; with 0 they become swaps. Full ones go
  /// through HW_TREG32. UsedTemp tells whether a temporary register was needed.
  void sequentialize(llvm::SmallVectorImpl<XfrEdge *> &Out, bool &UsedTemp, unsigned TempReg);

  unsigned getNumEdges() const { return NumEdges; }

private:
  /// Moves every copy to Out whose destination nobody reads any more.
  void emitReadyEdges(llvm::SmallVectorImpl<XfrEdge *> &Out);
  /// Turns Edge into a swap of its registers and lets the others read the values where they are
  /// now.
  void swapEdge(llvm::SmallVectorImpl<XfrEdge *> &Out, XfrEdge *Edge);

  XfrNode *getNode(uint64_t Key);
  XfrEdge *newEdge(XfrNode *Src, XfrNode *Dst);

  const llvm::TargetRegisterInfo &TRI;
  llvm::BumpPtrAllocator &Alloc;
  XfrEdge *First = nullptr, *Last = nullptr; ///< in the order in which they were added
  unsigned NumEdges = 0;
  llvm::DenseMap<uint64_t, XfrNode *> Nodes;
};

/// Where the global allocator keeps a value.
struct GRALocation {
  enum Kinds : uint8_t {
    Register,
    FrameObject,     ///< a stack object of the function
    FullSpillObject, ///< a 32-bit object of the local-memory spiller
    HalfSpillObject, ///< a 16-bit one; the three are numbered independently
    ConstSlot,       ///< a constant register that keeps a uniform value
  };
  Kinds Kind = Register;
  unsigned Number = 0;                           ///< register, or number of the slot
  const llvm::TargetRegisterClass *RC = nullptr; ///< of the value

  bool isMem() const { return Kind != Register; }
  bool operator==(const GRALocation &O) const { return Kind == O.Kind && Number == O.Number; }
  uint64_t key() const { return uint64_t(Kind) << 32 | Number; }
};

class GRAXfrGraph {
public:
  struct Node {
    GRALocation Place;
    unsigned NumOutEdges = 0;
    unsigned NumInEdges = 0;
    bool isMem() const { return Place.isMem(); }
  };
  struct Edge {
    Node *SrcNode, *DstNode;
    Edge *Prev = nullptr, *Next = nullptr;
  };

  /// What stands in the way of emitting a copy.
  enum ResolutionStateBits : unsigned {
    SrcReadTwice = 0x1,
    SrcOverlapRead = 0x2,
    SrcWritten = 0x4,
    SrcOverlapWritten = 0x8,
    DstRead = 0x10,
    DstOverlapRead = 0x20,
    DstWrittenTwice = 0x40,
    DstOverlapWritten = 0x80,
    SrcIsReg = 0x100,
    SrcIsMem = 0x200,
    DstIsReg = 0x400,
    DstIsMem = 0x800,
    IsSelfLoop = 0x1000, ///< copies a place onto itself
  };

  GRAXfrGraph(const llvm::TargetRegisterInfo &TRI, llvm::BumpPtrAllocator &Alloc)
      : TRI(TRI), Alloc(Alloc) {}

  Node *getNode(const GRALocation &Place);
  /// Adds a copy, unless the graph has it.
  Edge *addEdge(Node *Src, Node *Dst);
  void removeEdge(Edge *E);

  /// Bit 0: a register that overlaps N's is read by a copy. Bit 1: one is written.
  unsigned getAliasStatus(const Node &N) const;
  /// The ResolutionStateBits of E.
  unsigned classifyEdge(const Edge &E) const;

  Edge *first() const { return First; }
  /// Does a copy, emitted or not, touch the register?
  bool contains(unsigned PhysReg) const { return Nodes.count(PhysReg); }
  bool hasAnyEdges() const { return NumEdges != 0; }

private:
  const llvm::TargetRegisterInfo &TRI;
  llvm::BumpPtrAllocator &Alloc;
  Edge *First = nullptr; ///< the newest
  unsigned NumEdges = 0;
  llvm::DenseMap<uint64_t, Node *> Nodes;
};

} // namespace zgpu

#endif
