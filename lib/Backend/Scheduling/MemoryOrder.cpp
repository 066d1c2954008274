//===- MemoryOrder.cpp - Accesses that must keep their order --------------===//
//
// Reads of one kind of memory may change places, a write keeps its place among all accesses. So
// does a fence or a barrier, among those of every kind; arithmetic passes it.
//
// Buffers that no other variable overlaps are kinds of memory of their own: in an unrolled loop
// that reads one and writes another, all reads are issued before the first of them is waited for.
//
// Ballots and other questions to the wave count who is left, so they keep their side of a kill.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/ADT/BitVector.h"

using namespace llvm;

namespace zgpu {

void SchedGraphBuilder::addRead(AccessOrder &Order, unsigned Node) {
  if (Order.Write != NodeLists::None)
    Graph->addOrder(Node, Order.Write);
  Order.Reads.push_back(Node);
}

void SchedGraphBuilder::addWrite(AccessOrder &Order, unsigned Node) {
  for (unsigned Read : Order.Reads)
    Graph->addOrder(Node, Read);
  if (Order.Write != NodeLists::None && Order.Reads.empty())
    Graph->addOrder(Node, Order.Write);
  Order.Reads.clear();
  Order.Write = Node;
}

Optional<BufferPlace> SchedGraphBuilder::getBuffer(const MachineInstr &MI) {
  if (!(LDSTInstrInfo::isLDIB(MI) || ZGPUInstrInfo::isImageWriteInstruction(MI)) ||
      ZGPUInstrInfo::isAtomicInstruction(MI))
    return None;
  ZGPUOpdSet Number;
  ZGPUInstrInfo::getSrcOpdSet(Number, MI, 2);
  const MachineOperand &Heap = MI.getOperand(MI.getNumExplicitOperands() - 3);
  if (Number.getKind() != ZGPUOpdSet::IntImmediates || !Heap.isImm())
    return None;
  return BufferPlace{uint32_t(Heap.getImm()), uint32_t(Number.getElement(0))};
}

/// Buffers that nothing overlaps have an order each, all others share one. Null for what may be in
/// any of them.
SchedGraphBuilder::AccessOrder *SchedGraphBuilder::findBufferOrder(const MachineInstr &MI) {
  constexpr unsigned MostOrders = 8;
  if (UnaliasedBuffers.empty())
    return nullptr;
  const Optional<BufferPlace> Buffer = getBuffer(MI);
  if (!Buffer)
    return nullptr;
  const BufferPlace Key = is_contained(UnaliasedBuffers, *Buffer) ? *Buffer : OtherBuffers;
  for (BufferOrder &Known : Global)
    if (Known.Buffer == Key)
      return &Known.Order;
  if (Global.size() > MostOrders)
    return nullptr;
  const AccessOrder SoFar = Global.front().Order;
  Global.push_back({Key, SoFar});
  return &Global.back().Order;
}

void SchedGraphBuilder::addGlobalAccess(unsigned Node, bool IsWrite) {
  const AccessOrder *Own = findBufferOrder(*getNode(Node).MI);
  for (BufferOrder &Known : Global)
    if (!Own || Own == &Known.Order)
      IsWrite ? addWrite(Known.Order, Node) : addRead(Known.Order, Node);
}

/// From now on everything above only has to come before this one.
void SchedGraphBuilder::endAccesses(AddressOrder &Order, unsigned Node) {
  if (Order.Barrier != NodeLists::None)
    Graph->addOrder(Node, Order.Barrier);
  for (auto *List : {&Order.Reads, &Order.Writes})
    for (unsigned Below : *List)
      Graph->addOrder(Node, Below);
  Order = AddressOrder();
  Order.Barrier = Node;
}

void SchedGraphBuilder::addAccess(AddressOrder &Order, unsigned Node, bool IsWrite,
                                  Comparison Compare) {
  constexpr unsigned MostCompared = 16;
  if (Order.Reads.size() + Order.Writes.size() >= MostCompared)
    return endAccesses(Order, Node);
  if (Order.Barrier != NodeLists::None)
    Graph->addOrder(Node, Order.Barrier);
  auto ComesBefore = [&](unsigned Below) {
    const auto Answer = Compare(*getNode(Node).MI, *getNode(Below).MI);
    if (Answer != ZGPUInstrInfo::Independent)
      Graph->addOrder(Node, Below);
    return Answer == ZGPUInstrInfo::SamePlace && IsWrite;
  };
  // What a write to the same place comes before needn't be compared with others any more.
  erase_if(Order.Writes, ComesBefore);
  if (IsWrite)
    erase_if(Order.Reads, ComesBefore);
  (IsWrite ? Order.Writes : Order.Reads).push_back(Node);
}

void SchedGraphBuilder::addLocalAccess(unsigned Node, bool IsWrite) {
  // Behind register allocation equal address registers needn't hold the same value.
  if (IsPostRA)
    IsWrite ? addWrite(LocalChain, Node) : addRead(LocalChain, Node);
  else
    addAccess(Local, Node, IsWrite, ZGPUInstrInfo::getLocalMemoryDependence);
}

/// Images can be written elsewhere in the shader, textures can't.
static bool readsImage(const MachineInstr &MI) {
  return TEXInstrInfo::isISAMInst(MI) &&
         (MI.memoperands_empty() || any_of(MI.memoperands(), [](const MachineMemOperand *Memory) {
            return !Memory->isInvariant();
          }));
}

void SchedGraphBuilder::addMemoryOrder(unsigned Node) {
  const SchedNode &This = getNode(Node);
  const MachineInstr &MI = *This.MI;
  // A kill changes who is left.
  if (This.IsKill) {
    for (unsigned Below : Questions)
      Graph->addOrder(Node, Below);
  } else if (asksActiveFibers(MI) || ZGPUInstrInfo::isMOVS(MI)) {
    for (unsigned Kill : Kills)
      Graph->addOrder(Node, Kill);
    Questions.push_back(Node);
  }
  if (This.IsFence) {
    addGlobalAccess(Node, true);
    endAccesses(Private, Node);
    IsPostRA ? addWrite(LocalChain, Node) : endAccesses(Local, Node);
  } else if (This.IsKill) {
    // Stores keep their side of a kill. Killed fibers still load, for their neighbours.
    Kills.push_back(Node);
    addGlobalAccess(Node, false);
    addLocalAccess(Node, false);
  } else if (This.IsTexture) {
    if (readsImage(MI))
      addGlobalAccess(Node, false);
  } else if (This.IsMovOrALU) {
    if (ZGPUInstrInfo::hasLocalMemoryOperand(MI))
      addLocalAccess(Node, false);
  }
  if (!This.IsLoadStore)
    return;

  const bool IsWrite = This.IsStore || ZGPUInstrInfo::isAtomicInstruction(MI) ||
                       !ZGPUInstrInfo::isMemoryReadInstruction(MI);
  const AddressKind Kind = ZGPUInstrInfo::getAddressSpace(MI);
  if (Kind == GlobalAddress || Kind == GenericAddress)
    addGlobalAccess(Node, IsWrite);
  if (Kind == PrivateAddress || Kind == GenericAddress)
    addAccess(Private, Node, IsWrite, ZGPUInstrInfo::getPrivateMemoryDependence);
  if (Kind == LocalAddress || Kind == GenericAddress)
    addLocalAccess(Node, IsWrite);
}

/// On some chips nothing can be interpolated behind a kill, unless the kill decides what.
void SchedGraphBuilder::orderInterpolations() {
  BitVector BehindKill(Graph->size());
  SmallVector<unsigned, 16> Worklist(Kills.begin(), Kills.end());
  while (!Worklist.empty())
    Graph->forEachEdge(Worklist.pop_back_val(), [&](const SchedEdge &Edge) {
      if (!BehindKill.test(Edge.To)) {
        BehindKill.set(Edge.To);
        Worklist.push_back(Edge.To);
      }
    });
  for (unsigned Node = 0; Node != Graph->size(); ++Node)
    if (ZGPUInstrInfo::isInterpolationInstr(*getNode(Node).MI) && !BehindKill.test(Node))
      for (unsigned Kill : Kills)
        Graph->addOrder(Node, Kill);
}

} // namespace zgpu
