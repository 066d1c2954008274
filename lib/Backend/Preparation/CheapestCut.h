//===- CheapestCut.h - Two choices for each, at the least cost ------------===//
//
// Things can be on one side or on the other, and each edge says what it costs when it leads from
// the first side to the second one. Finds the sides for which the sum is smallest: what can flow
// from the first side to the second is as much as the cheapest cut between them.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_CHEAPESTCUT_H
#define ZGPU_BACKEND_PREPARATION_CHEAPESTCUT_H

#include "llvm/ADT/SmallVector.h"
#include <cstdint>
#include <vector>

namespace zgpu {

class CheapestCut {
public:
  /// The nodes that are there from the start.
  static constexpr unsigned FirstSide = 0, SecondSide = 1;
  static constexpr uint64_t Never = uint64_t(1) << 40;

  CheapestCut() : Nodes(2) {}
  unsigned addNode();
  /// What it costs when From is on the first side, and To isn't.
  void addEdge(unsigned From, unsigned To, uint64_t Cost);
  void solve();
  /// Where both sides cost the same, it is the second one.
  bool isOnFirstSide(unsigned Node) const { return Nodes[Node].Distance; }

private:
  struct Edge {
    unsigned To;
    uint64_t Left; ///< what can still flow
  };
  struct Node {
    llvm::SmallVector<unsigned, 4> Edges; ///< that begin here; the next one of a pair leads back
    unsigned Distance = 0;                ///< from the first side, which has 1
    unsigned Next = 0;                    ///< the edge that hasn't been tried
  };

  bool measureDistances();
  bool sendMore();

  std::vector<Node> Nodes;
  std::vector<Edge> Edges;
};

} // namespace zgpu

#endif
