//===- GroupLocality.cpp - Who reads next to whom? ------------------------===//
//
//   x = fetch t, i + 1          z = fetch t, i
//   y = fetch t, j         ->   x = fetch t, i + 1
//   z = fetch t, i              y = fetch t, j
//
// Accesses of a group go in the order of their addresses, so that what one of them brings into the
// cache serves the next. Addresses are compared by the registers that they are made of and a
// constant, and those of fetches by what their coordinates are computed from.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/OnRequest/ZGPUGrouping.h"
#include "Backend/Scheduling/ZGPUScalarEvolution.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool>
    UseTexOffsetOrdering("use-tex-offset-ordering",
                         cl::desc("Order sample instructions based on texture offset"),
                         cl::init(true), cl::Hidden);
static cl::opt<bool>
    UseMemOffsetOrdering("use-mem-offset-ordering",
                         cl::desc("Order sample instructions based on memory offset"),
                         cl::init(true), cl::Hidden);

namespace {

/// The registers that an address is made of, and its constant part.
struct Address {
  std::array<unsigned, 3> Regs = {};
  uint32_t Offset = 0;
  bool HasOffset = false; ///< others join only where one with an offset is

  bool isKnown() const { return Regs != std::array<unsigned, 3>(); }
};

} // namespace

static unsigned getRegAt(const MachineInstr &MI, unsigned OpNum) {
  return OpNum < MI.getNumOperands() && MI.getOperand(OpNum).isReg() ? MI.getOperand(OpNum).getReg()
                                                                     : Register();
}

static bool hasImmOffset(const MachineInstr &MI) {
  return ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode());
}
static bool isComputedFetch(const MachineInstr &MI) {
  return TEXInstrInfo::isISAMInst(MI) && !hasImmOffset(MI);
}

static Address getTextureAddress(const MachineInstr &MI) {
  Address Result;
  unsigned Reg = getRegAt(MI, 4);
  Result.Regs[0] = Reg && ZGPURegisterInfo::isNullRegister(Reg) ? getRegAt(MI, 5) : Reg;
  Result.HasOffset = hasImmOffset(MI);
  if (Result.HasOffset)
    Result.Offset = MI.getOperand(TEXInstrInfo::getISamImmOffsetOpIdx(MI.getOpcode())).getImm();
  return Result;
}

static Address getMemoryAddress(const MachineInstr &MI) {
  Address Result;
  const unsigned End = MI.getNumExplicitOperands();
  if (LDSTInstrInfo::isLDGA(MI) && End > 7) {
    Result.Regs = {getRegAt(MI, End - 7), getRegAt(MI, End - 5), 0};
    Result.HasOffset = true;
    Result.Offset = MI.getOperand(End - 4).isImm() ? MI.getOperand(End - 4).getImm() : 0;
  } else if (LDSTInstrInfo::isLDIB(MI) && End > 9) {
    Result.Regs = {getRegAt(MI, 7), getRegAt(MI, 8), getRegAt(MI, 9)};
    Result.HasOffset = ZGPUInstrInfo::isLdibStibWithImmOffset(MI.getOpcode());
    if (Result.HasOffset)
      Result.Offset =
          MI.getOperand(LDSTInstrInfo::getLdibStibImmOffsetOpIdx(MI.getOpcode())).getImm();
  }
  return Result;
}

/// Gives neighbours successive places. Returns whether there are any.
static bool orderByAddress(ArrayRef<LSNode *> Members,
                           Address (*GetAddress)(const MachineInstr &)) {
  using Entry = std::pair<LSNode *, uint32_t>;
  std::map<std::array<unsigned, 3>, unsigned> Numbers;
  std::vector<SmallVector<Entry, 4>> SameRegs;
  for (bool WithOffset : {true, false})
    for (LSNode *Node : Members) {
      Address A = GetAddress(*Node->Unit->getInstr());
      if (!A.isKnown() || A.HasOffset != WithOffset)
        continue;
      auto Found = Numbers.find(A.Regs);
      if (Found == Numbers.end()) {
        if (!WithOffset)
          continue;
        Found = Numbers.insert({A.Regs, SameRegs.size()}).first;
        SameRegs.emplace_back();
      }
      SameRegs[Found->second].push_back({Node, A.Offset});
    }
  unsigned Place = 0;
  for (auto &List : SameRegs) {
    stable_sort(List, [](const Entry &A, const Entry &B) { return A.second < B.second; });
    for (Entry &E : List)
      E.first->LocalityOrder = Place++;
  }
  return any_of(SameRegs, [](const auto &List) { return List.size() > 1; });
}

/// The same for fetches whose coordinates are computed.
bool ZGPUGrouping::orderByCoordinates(ArrayRef<LSNode *> Members) {
  SmallVector<const MachineInstr *, 8> Fetches;
  for (const LSNode *Node : Members)
    if (isComputedFetch(*Node->Unit->getInstr()))
      Fetches.push_back(Node->Unit->getInstr());
  if (Fetches.size() < 2 || BlockHasMarkers)
    return false;
  const auto Order = ZGPUScalarEvolution(DAG.MRI).orderSamplesByCoordinates(Fetches);
  if (Order.size() < 2)
    return false;
  for (LSNode *Node : Members)
    if (const auto Place = Order.find(Node->Unit->getInstr()); Place != Order.end())
      Node->LocalityOrder = Place->second;
  return true;
}

void ZGPUGrouping::orderByLocality(MutableArrayRef<LSNode *> Members, int TexId) {
  if (IsForeign)
    return;
  if (TexId == Unknown) {
    if (!UseMemOffsetOrdering || !orderByAddress(Members, getMemoryAddress))
      return;
  } else {
    const auto CountIf = [&](bool (*Is)(const MachineInstr &)) {
      return count_if(Members, [&](const LSNode *Node) { return Is(*Node->Unit->getInstr()); });
    };
    const bool ByOffset = UseTexOffsetOrdering && CountIf(isComputedFetch) < CountIf(hasImmOffset);
    if (!staysTogether(Members.size()) ||
        !(ByOffset ? orderByAddress(Members, getTextureAddress) : orderByCoordinates(Members)))
      return;
    LongSyncNotes::noteOrderedSamples(*DAG.BB, Members.back()->Unit->getInstr()->getOpcode());
  }
  for (LSNode *Node : Members)
    Node->IsOrdered = true;
}

} // namespace zgpu
