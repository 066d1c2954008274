#include "Backend/Preparation/CheapestCut.h"
#include <algorithm>

using namespace llvm;

namespace zgpu {

unsigned CheapestCut::addNode() {
  Nodes.emplace_back();
  return Nodes.size() - 1;
}

void CheapestCut::addEdge(unsigned From, unsigned To, uint64_t Cost) {
  Nodes[From].Edges.push_back(Edges.size());
  Edges.push_back({To, Cost});
  Nodes[To].Edges.push_back(Edges.size());
  Edges.push_back({From, 0});
}

void CheapestCut::solve() {
  while (measureDistances())
    while (sendMore())
      ;
}

/// Returns whether anything can still get to the second side.
bool CheapestCut::measureDistances() {
  for (Node &N : Nodes)
    N.Distance = N.Next = 0;
  std::vector<unsigned> Reached = {FirstSide};
  Nodes[FirstSide].Distance = 1;
  for (size_t I = 0; I != Reached.size(); ++I) {
    const Node &From = Nodes[Reached[I]];
    for (const unsigned Index : From.Edges)
      if (const Edge &E = Edges[Index]; E.Left && !Nodes[E.To].Distance) {
        Nodes[E.To].Distance = From.Distance + 1;
        Reached.push_back(E.To);
      }
  }
  return Nodes[SecondSide].Distance;
}

/// Fills one of the shortest ways that are left. Returns whether there was one.
bool CheapestCut::sendMore() {
  std::vector<unsigned> Way;
  for (unsigned At = FirstSide; At != SecondSide;) {
    Node &From = Nodes[At];
    if (From.Next == From.Edges.size()) {
      if (Way.empty())
        return false;
      At = Edges[Way.back() ^ 1].To; // a dead end
      Way.pop_back();
      ++Nodes[At].Next;
      continue;
    }
    const Edge &E = Edges[From.Edges[From.Next]];
    if (!E.Left || Nodes[E.To].Distance != From.Distance + 1) {
      ++From.Next;
      continue;
    }
    Way.push_back(From.Edges[From.Next]);
    At = E.To;
  }
  uint64_t Most = Never;
  for (const unsigned Index : Way)
    Most = std::min(Most, Edges[Index].Left);
  for (const unsigned Index : Way) {
    Edges[Index].Left -= Most;
    Edges[Index ^ 1].Left += Most;
  }
  return true;
}

} // namespace zgpu
