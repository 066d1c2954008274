//===- ZGPUGlobalRegAllocOrder.cpp - The order in which blocks are numbered ===//
//
// Slots grow along an order of the blocks in which loops stay together, and inner
// loops stay inside outer ones. An interval then covers a loop with one segment.
//
// A topological sort that prefers deeper blocks gives such an order. It can't
// finish where control flow has cycles that aren't loops; then the reverse
// post-order serves, and liveness has to iterate.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/GlobalAllocatorOptions.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

void ZGPUGlobalRegAlloc::computeBlockOrder() {
  collectBackEdges();
  IsReversePostOrder = BBOrderTSort || !computeTopologicalOrder();
  if (IsReversePostOrder)
    computeRPOOrder();
  findPseudoExitBlocks();
}

/// An edge from a block of an inner loop straight to the header of an outer one doesn't count as a
/// back edge.
void ZGPUGlobalRegAlloc::collectBackEdges() {
  ForwardPredecessors.assign(MF->getNumBlockIDs(), 0);
  for (MachineBasicBlock &MBB : *MF) {
    MachineLoop *L = Loops ? Loops->getLoopFor(&MBB) : nullptr;
    bool IsHeader = L && L->getHeader() == &MBB;
    for (MachineBasicBlock *Pred : MBB.predecessors())
      if (IsHeader && Loops->getLoopFor(Pred) == L)
        Loop2BackEdges[L].push_back(Pred);
      else
        ++ForwardPredecessors[MBB.getNumber()];
  }
}

RALoopInfo *ZGPUGlobalRegAlloc::findLoopInfo(const MachineBasicBlock *Header) {
  auto It = LoopInfoOfHeader.find(Header);
  return It == LoopInfoOfHeader.end() ? nullptr : &LoopInfos[It->second];
}

RALoopInfo &ZGPUGlobalRegAlloc::getOrCreateLoopInfo(MachineLoop *L) {
  auto [It, IsNew] = LoopInfoOfHeader.try_emplace(L->getHeader(), LoopInfos.size());
  if (IsNew)
    LoopInfos.push_back({L, L->getHeader(), nullptr});
  MaxLoopDepth = std::max(MaxLoopDepth, L->getLoopDepth());
  return LoopInfos[It->second];
}

bool ZGPUGlobalRegAlloc::computeTopologicalOrder() {
  BlockOrder.clear();
  MaxLoopDepth = 0;
  auto LoopOf = [this](MachineBasicBlock *MBB) { return Loops ? Loops->getLoopFor(MBB) : nullptr; };

  GRAHeap<MachineBasicBlock *> Ready;
  Ready.push(0, &MF->front());
  while (!Ready.empty()) {
    MachineBasicBlock *MBB = Ready.pop();
    MachineLoop *L = LoopOf(MBB);
    MachineLoop *Left = BlockOrder.empty() ? nullptr : LoopOf(BlockOrder.back());
    if (Left && Left != L) {
      RALoopInfo *RLI = findLoopInfo(Left->getHeader());
      assert(RLI && "Loop info is not correctly constructed");
      // Into an inner loop the order leaves this one for a while only.
      RLI->Bottom = L && Left->contains(L) ? nullptr : BlockOrder.back();
    }

    BlockOrder.push_back(MBB);
    if (L && L->getHeader() == MBB)
      getOrCreateLoopInfo(L);
    for (MachineBasicBlock *Succ : MBB->successors()) {
      if (L && L->getHeader() == Succ)
        continue;
      unsigned &Cnt = ForwardPredecessors[Succ->getNumber()];
      assert(Cnt > 0 && "Cnt must be > 0");
      if (--Cnt == 0)
        Ready.push(Loops ? Loops->getLoopDepth(Succ) : 0, Succ);
    }
  }
  return BlockOrder.size() == MF->size();
}

void ZGPUGlobalRegAlloc::computeRPOOrder() {
  MaxLoopDepth = 0;
  ReversePostOrderTraversal<MachineFunction *> Order(MF);
  BlockOrder.assign(Order.begin(), Order.end());
  if (!Loops)
    return;
  for (MachineBasicBlock &MBB : *MF)
    if (MachineLoop *L = Loops->getLoopFor(&MBB); L && L->getHeader() == &MBB)
      getOrCreateLoopInfo(L).Bottom = nullptr;
  // The last block of a loop in the order is the last one that we meet.
  for (MachineBasicBlock *MBB : BlockOrder)
    for (MachineLoop *L = Loops->getLoopFor(MBB); L; L = L->getParentLoop())
      findLoopInfo(L->getHeader())->Bottom = MBB;
}

void ZGPUGlobalRegAlloc::findPseudoExitBlocks() {
  DenseMap<const MachineBasicBlock *, unsigned> Position;
  for (unsigned I = 0; I < BlockOrder.size(); ++I)
    Position[BlockOrder[I]] = I;
  for (MachineBasicBlock &MBB : *MF) {
    MachineLoop *L = Loops ? Loops->getLoopFor(&MBB) : nullptr;
    if (!L || L->getHeader() != &MBB)
      continue;
    RALoopInfo *RLI = findLoopInfo(&MBB);
    assert(RLI != nullptr && "RALoopInfo not found.\n");
    if (RLI->Bottom)
      continue;
    auto BackEdges = Loop2BackEdges.find(L);
    assert(BackEdges != Loop2BackEdges.end() && "Back edges do not exist for this loop\n");
    MachineBasicBlock *PseudoExitBlock = *std::max_element(
        BackEdges->second.begin(), BackEdges->second.end(),
        [&](MachineBasicBlock *A, MachineBasicBlock *B) { return Position[A] < Position[B]; });
    assert(PseudoExitBlock != nullptr && "Could not find back edge source basic block\n");
    RLI->Bottom = PseudoExitBlock;
  }
}

/// A PHI without meaning, so that every block begins with one and its first slot belongs to it.
MachineInstr *ZGPUGlobalRegAlloc::insertBlockHeadMarker(MachineBasicBlock &MBB) {
  return BuildMI(MBB, MBB.begin(), DebugLoc(), ZII->get(TargetOpcode::PHI), ZGPU::HW_NULL0)
      .addReg(ZGPU::HW_NULL0)
      .addMBB(&MBB)
      .addImm(Mod::ComponentX);
}

} // namespace zgpu
