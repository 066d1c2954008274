//===- ZGPUXfrGraph.cpp - Copies that must happen at the same moment ------===//

#include "Backend/Machine/ZGPUXfrGraph.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Passes over the edges after which a graph that still changes is taken for an endless loop.
static constexpr unsigned MaxPasses = 1000;

// The map yields null for a new key, so each place gets one node, and edges can compare places by
// pointer.
XfrNode *ZGPUXfrGraph::getNode(uint64_t Key) {
  XfrNode *&N = Nodes[Key];
  if (!N)
    N = new (Alloc.Allocate<XfrNode>()) XfrNode();
  return N;
}

XfrNode *ZGPUXfrGraph::getRegNode(unsigned Reg) {
  XfrNode *N = getNode(Reg);
  N->Reg = Reg;
  return N;
}

XfrNode *ZGPUXfrGraph::getMemNode(int FrameIdx) {
  // Bit 32 keeps frame indices apart from register numbers. The cast stops a negative index from
  // spreading its sign over that bit: -1 becomes 0x1FFFFFFFF.
  XfrNode *N = getNode(uint64_t(1) << 32 | unsigned(FrameIdx));
  N->IsMem = true;
  N->FrameIdx = FrameIdx;
  return N;
}

XfrEdge *ZGPUXfrGraph::newEdge(XfrNode *Src, XfrNode *Dst) {
  auto *E = new (Alloc.Allocate<XfrEdge>()) XfrEdge();
  E->SrcNode = Src;
  E->DstNode = Dst;
  return E;
}

void ZGPUXfrGraph::addEdge(XfrNode *Src, XfrNode *Dst) {
  // A source without outgoing edges can't have a duplicate, which saves the walk over the list.
  if (Src->NumOutEdges)
    for (XfrEdge *E = First; E; E = E->Next)
      if (E->SrcNode == Src && E->DstNode == Dst)
        return;
  XfrEdge *E = newEdge(Src, Dst);
  E->Prev = Last;
  (Last ? Last->Next : First) = E;
  Last = E;
  ++NumEdges;
  ++Src->NumOutEdges;
}

void ZGPUXfrGraph::removeEdge(XfrEdge *Edge) {
  // Unlinks without freeing, so the edge can still go into the output list.
  assert(Edge->SrcNode->NumOutEdges > 0 && NumEdges > 0 && "Negative # of edges?");
  (Edge->Prev ? Edge->Prev->Next : First) = Edge->Next;
  (Edge->Next ? Edge->Next->Prev : Last) = Edge->Prev;
  --Edge->SrcNode->NumOutEdges;
  --NumEdges;
}

void ZGPUXfrGraph::emitReadyEdges(SmallVectorImpl<XfrEdge *> &Out) {
  bool Moved = true;
  for (unsigned NumLoopExecuted = 1; Moved; ++NumLoopExecuted) {
    assert(NumLoopExecuted < MaxPasses && "NumLoopExecuted < 1000: Infinite loop?");
    Moved = false;
    for (XfrEdge *E = First, *Next; E; E = Next) {
      Next = E->Next;
      assert(!(E->SrcNode->IsMem && E->DstNode->IsMem &&
               E->SrcNode->FrameIdx != E->DstNode->FrameIdx) &&
             "Mem-to-Mem copy is not allowed");
      // A destination may be overwritten only when nobody has to read it any more. For r0 to r1
      // and r1 to r2, the first pass skips the former and emits the latter, and the second pass
      // emits the rest. Cycles and copies onto themselves never become ready and stay in the list.
      if (E->DstNode->NumOutEdges)
        continue;
      removeEdge(E);
      Out.push_back(E);
      Moved = true;
    }
    if (!First)
      return;
  }
}

// Exchanging both registers completes this copy without a temporary register, but also moves the
// old value of D into S.
void ZGPUXfrGraph::swapEdge(SmallVectorImpl<XfrEdge *> &Out, XfrEdge *Edge) {
  XfrNode *S = Edge->SrcNode, *D = Edge->DstNode;
  assert(!S->IsMem && !D->IsMem && "Only reg-to-reg swap is supported!");
  removeEdge(Edge);
  if (S->Reg == D->Reg)
    return;
  Edge->IsSwap = true;
  Out.push_back(Edge);

  // Pending copies have to follow the moved values, so readers of D now read S and the reverse.
  // With r0 to r1 and r1 to r0, one swap turns the remaining edge into r0 to r0, which
  // sequentialize drops.
  for (XfrEdge *E = First; E; E = E->Next) {
    assert((E->DstNode->IsMem || E->DstNode->Reg != D->Reg) && "ill-formed graph!");
    if (E->SrcNode == D)
      E->SrcNode = S;
    else if (E->SrcNode == S)
      E->SrcNode = D;
  }
  // The readers changed places, so their counts must as well, or emitReadyEdges would overwrite a
  // value still in use.
  std::swap(D->NumOutEdges, S->NumOutEdges);
}

void ZGPUXfrGraph::sequentialize(SmallVectorImpl<XfrEdge *> &Out, bool &UsedTemp,
                                 unsigned TempReg) {
  auto &ZRI = static_cast<const ZGPURegisterInfo &>(TRI);
  UsedTemp = false;
  // With one writer per destination, only separate cycles and copies onto themselves are left
  // after this.
  emitReadyEdges(Out);

  for (XfrEdge *E = First; E; E = E->Next)
    assert((!E->DstNode->IsMem ||
            (E->SrcNode->IsMem && E->SrcNode->FrameIdx == E->DstNode->FrameIdx)) &&
           "No memory node in cyclic edges");

  while (XfrEdge *E = First) {
    XfrNode *S = E->SrcNode, *D = E->DstNode;
    assert(S->IsMem == D->IsMem && "Cyclic edges must have only register nodes");
    if (S == D) {
      removeEdge(E);
      continue;
    }
    // Full registers always have HW_TREG32; others depend on TempReg, where zero means that the
    // cycle is broken by swaps.
    bool IsFull = ZRI.isFullPrecisionRegisterClass(ZRI.getPhysRegClass(D->Reg));
    unsigned Temp = IsFull ? unsigned(ZGPU::HW_TREG32) : TempReg;
    if (!Temp) {
      swapEdge(Out, E);
      continue;
    }
    // D's old value has a reader left, so S's value waits in the temporary register until the rest
    // of the cycle has moved on.
    UsedTemp = true;
    // Nothing in the graph may read Temp, so this edge is ready at once. It frees S, and the cycle
    // unwinds until D has been read. Only outgoing edges are counted, so changing the destination
    // needs no correction.
    E->DstNode = getRegNode(Temp);
    emitReadyEdges(Out);
    // The copy back to D is never linked into the list, so it changes no counts. It ends the
    // cycle, and the next one can use the same Temp.
    XfrNode *From = new (Alloc.Allocate<XfrNode>()) XfrNode(),
            *To = new (Alloc.Allocate<XfrNode>()) XfrNode();
    From->Reg = Temp;
    To->Reg = D->Reg;
    Out.push_back(newEdge(From, To));
  }
}

GRAXfrGraph::Node *GRAXfrGraph::getNode(const GRALocation &Place) {
  Node *&N = Nodes[Place.key()];
  if (!N) {
    N = new (Alloc.Allocate<Node>()) Node();
    N->Place = Place;
  }
  return N;
}

GRAXfrGraph::Edge *GRAXfrGraph::addEdge(Node *Src, Node *Dst) {
  // A duplicate needs both a reader at Src and a writer at Dst; otherwise the search is skipped.
  // The caller gets the existing edge back.
  if (Src->NumOutEdges && Dst->NumInEdges)
    for (Edge *E = First; E; E = E->Next)
      if (E->SrcNode == Src && E->DstNode == Dst)
        return E;
  auto *E = new (Alloc.Allocate<Edge>()) Edge();
  E->SrcNode = Src;
  E->DstNode = Dst;
  E->Next = First;
  if (First)
    First->Prev = E;
  First = E;
  ++NumEdges;
  ++Src->NumOutEdges;
  ++Dst->NumInEdges;
  return E;
}

void GRAXfrGraph::removeEdge(Edge *E) {
  Node *SNode = E->SrcNode, *DNode = E->DstNode;
  assert(SNode->NumOutEdges > 0 && "Negative # of edges?");
  assert(DNode->NumInEdges > 0 && "Negative # of edges?");
  assert(NumEdges > 0 && "Negative # of edges?");
  (E->Prev ? E->Prev->Next : First) = E->Next;
  if (E->Next)
    E->Next->Prev = E->Prev;
  // Both ends are counted here, since classifyEdge asks for pending writers as well as readers.
  --SNode->NumOutEdges;
  --DNode->NumInEdges;
  --NumEdges;
}

unsigned GRAXfrGraph::getAliasStatus(const Node &N) const {
  if (N.isMem() || ZGPU::isConstReg(N.Place.Number))
    return 0;
  // Bit 1 says that an overlapping register is still to be read, bit 2 that one is still to be
  // written. The register itself is left out because classifyEdge looks at its counts directly.
  unsigned Status = 0;
  for (MCRegAliasIterator A(N.Place.Number, &TRI, /*IncludeSelf=*/false); A.isValid(); ++A)
    if (const Node *Other = Nodes.lookup(*A))
      Status |= (Other->NumOutEdges ? 1 : 0) | (Other->NumInEdges ? 2 : 0);
  return Status;
}

// Describes the edge against what is pending now, so the result is outdated once edges are added
// or removed. Of two copies A to B and B to C, the first gets DstRead and the second SrcWritten.
unsigned GRAXfrGraph::classifyEdge(const Edge &E) const {
  const Node &S = *E.SrcNode, &D = *E.DstNode;
  unsigned SrcAliases = getAliasStatus(S), DstAliases = getAliasStatus(D);
  unsigned State = (S.isMem() ? SrcIsMem : SrcIsReg) | (D.isMem() ? DstIsMem : DstIsReg);
  auto Set = [&State](bool Condition, unsigned Bit) { State |= Condition ? Bit : 0; };
  // The counts include E itself, so it takes two to show another reader; the same goes for writers
  // at DstWrittenTwice.
  Set(!S.isMem() && S.NumOutEdges >= 2, SrcReadTwice);
  Set(SrcAliases & 1, SrcOverlapRead);
  // A slot that is still to be written or read holds up a copy just as a register does.
  Set(S.NumInEdges, SrcWritten);
  Set(SrcAliases & 2, SrcOverlapWritten);
  Set(D.NumOutEdges, DstRead);
  Set(DstAliases & 1, DstOverlapRead);
  Set(!D.isMem() && D.NumInEdges >= 2, DstWrittenTwice);
  Set(DstAliases & 2, DstOverlapWritten);
  Set(&S == &D, IsSelfLoop);
  return State;
}

} // namespace zgpu
