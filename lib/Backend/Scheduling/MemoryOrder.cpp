//===- MemoryOrder.cpp - Accesses that must keep their order --------------===//
//
// Reads of one kind of memory may change places, a write keeps its place among all accesses, but
// for those that lie at a fixed distance from it. So does a fence or a barrier, among those of
// every kind; arithmetic passes it.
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
SchedGraphBuilder::AddressOrder *SchedGraphBuilder::findBufferOrder(const MachineInstr &MI) {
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
  const AddressOrder SoFar = Global.front().Order;
  Global.push_back({Key, SoFar});
  return &Global.back().Order;
}

namespace {
/// Words of a buffer, from a register on.
struct BufferWords {
  Register Start;
  int64_t First = 0, Count = 0; ///< without Count it isn't known where they are
  int64_t Mode = 0;

  BufferWords(const MachineInstr &MI, const MachineRegisterInfo &MRI) {
    // Three coordinates, the buffer, perhaps a distance, the mode, the count, and three numbers.
    const bool HasDistance = ZGPUInstrInfo::isLdibStibWithImmOffset(MI.getOpcode());
    if (LDSTInstrInfo::isPredicated(MI) || !isInWords(MI.getOpcode()))
      return;
    const unsigned Buffer = MI.getNumExplicitOperands() - 6 - HasDistance;
    for (unsigned I : {Buffer - 1, Buffer - 2})
      if (!ZGPURegisterInfo::isNullRegister(MI.getOperand(I).getReg()))
        return;
    Start = MI.getOperand(Buffer - 3).getReg();
    First = HasDistance ? MI.getOperand(Buffer + 1).getImm() : 0;
    const MachineInstr *Sum = Start.isVirtual() ? MRI.getUniqueVRegDef(Start) : nullptr;
    constexpr uint64_t Changes = Mod::ShiftRight | Mod::Saturate | Mod::SwapPrecision |
                                 Mod::source(0).mask() | Mod::source(1).mask();
    if (Sum && Sum->getOpcode() == ZGPU::IADDri &&
        !(ZGPUInstrInfo::getInstrModifiers(*Sum) & Changes) && Sum->getOperand(1).isReg() &&
        Sum->getOperand(1).getReg().isVirtual() && Sum->getOperand(2).isImm()) {
      Start = Sum->getOperand(1).getReg();
      First += int32_t(Sum->getOperand(2).getImm());
    }
    Mode = MI.getOperand(Buffer + 1 + HasDistance).getImm();
    Count = Start.isVirtual() ? MI.getOperand(Buffer + 2 + HasDistance).getImm() : 0;
  }

  static bool isInWords(unsigned Opcode) {
    switch (Opcode) {
    case ZGPU::FLDIBAi:
    case ZGPU::FLDIBOi:
    case ZGPU::ILDIBAi:
    case ZGPU::ILDIBOi:
    case ZGPU::ULDIBAi:
    case ZGPU::ULDIBOi:
    case ZGPU::FSTIBAi:
    case ZGPU::FSTIBOi:
    case ZGPU::ISTIBAi:
    case ZGPU::ISTIBOi:
    case ZGPU::USTIBAi:
    case ZGPU::USTIBOi:
      return true;
    }
    return false;
  }
  /// Indices have 32 bits, and wrap.
  bool isBeside(const BufferWords &Other) const {
    return Count && Other.Count && Start == Other.Start && Mode == Other.Mode &&
           uint32_t(Other.First - First) >= Count && uint32_t(First - Other.First) >= Other.Count;
  }
};
} // namespace

/// Reads and writes are compared, writes stay in their order: others may wait for the last one.
/// When a write may meet all that is below it, everything above only has to come before this one.
void SchedGraphBuilder::addBufferAccess(AddressOrder &Order, unsigned Node, bool IsWrite) {
  constexpr unsigned MostCompared = 16;
  const MachineInstr &MI = *getNode(Node).MI;
  const Optional<BufferPlace> Buffer = IsPostRA ? None : getBuffer(MI);
  const ArrayRef<unsigned> Compared = IsWrite ? Order.Reads : Order.Writes;
  const bool IsComparable =
      Buffer && (!IsWrite || std::max(Order.Reads.size(), Order.Writes.size()) < MostCompared);
  SmallVector<unsigned, 16> Met;
  for (unsigned Below : Compared) {
    const MachineInstr &Other = *getNode(Below).MI;
    const Optional<BufferPlace> OtherBuffer = IsComparable ? getBuffer(Other) : None;
    if (!OtherBuffer || !(*OtherBuffer == *Buffer) ||
        !BufferWords(MI, MRI).isBeside(BufferWords(Other, MRI)))
      Met.push_back(Below);
  }
  const bool MeetsAll = Met.size() == Compared.size();
  if (IsWrite && !Order.Writes.empty())
    Met.push_back(Order.Writes.back());
  for (unsigned Below : Met)
    Graph->addOrder(Node, Below);
  if (Met.empty() && Order.Barrier != NodeLists::None)
    Graph->addOrder(Node, Order.Barrier);
  if (!IsWrite) {
    Order.Reads.push_back(Node);
  } else if (MeetsAll) {
    Order = AddressOrder();
    Order.Barrier = Node;
  } else {
    Order.Writes.push_back(Node);
  }
}

void SchedGraphBuilder::addGlobalAccess(unsigned Node, bool IsWrite) {
  const AddressOrder *Own = findBufferOrder(*getNode(Node).MI);
  for (BufferOrder &Known : Global)
    if (!Own || Own == &Known.Order)
      addBufferAccess(Known.Order, Node, IsWrite);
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
