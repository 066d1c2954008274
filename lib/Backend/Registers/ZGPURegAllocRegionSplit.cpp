//===- ZGPURegAllocRegionSplit.cpp - Registers that are free in most blocks -===//
//
// A value that crosses many blocks often finds registers that are taken only in a few of
// them, such as those with a call. Then it leaves the register there:
//
//   bb.1: %1 = ...         bb.1: %1 = ...
//   bb.2: call             bb.2: %2 = copy %1        (%2 goes to the stack)
//                                call
//                                %3 = copy %2
//   bb.3: use %1           bb.3: use %3
//
// For every register the search marks the blocks where it is taken, gives all edges to
// the part in the register, and takes back what costs more copies than it saves
// accesses. The register that saves most wins.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/IntEqClasses.h"
#include "llvm/CodeGen/EdgeBundles.h"
#include "llvm/CodeGen/MachineBlockFrequencyInfo.h"

using namespace llvm;

namespace zgpu {
namespace {

/// A block in which the value is alive.
struct LiveBlock {
  const MachineBasicBlock *MBB;
  SlotIndex Start, End; ///< where the value is alive in it
  int Edges[2] = {-1,
                  -1}; ///< the sets of edges through which it comes and goes, -1 when it doesn't
  float Frequency;
  unsigned NumAccesses = 0;
  bool IsTaken = false;
};

/// Finds the best region for one value.
class RegionSearch {
public:
  RegionSearch(const LiveInterval &LI, const MachineRegisterInfo &MRI, const SlotIndexes &Indexes,
               const EdgeBundles &Bundles, const MachineBlockFrequencyInfo &Frequencies);

  std::vector<LiveBlock> Blocks;
  std::vector<unsigned> EdgeSets; ///< their numbers among LLVM's bundles

  /// Frees all blocks for the next register.
  void reset();
  /// The register is taken in the block, and at its start or end (or -1 for neither).
  void take(LiveBlock &Block, bool AtStart, bool AtEnd);
  /// Is there anything to gain that is better than Saving?
  bool canSaveMore(float Saving) const;
  /// Decides who belongs to the region. Returns how many accesses to the stack it saves.
  float solve();

  BitVector InnerEdges;
  bool isInner(const LiveBlock &Block) const { return innerCost(Block) < outerCost(Block); }

private:
  unsigned countEdges(const LiveBlock &Block, bool Inner) const {
    return count_if(Block.Edges, [&](int E) { return E >= 0 && InnerEdges.test(E) == Inner; });
  }
  float innerCost(const LiveBlock &Block) const {
    return Block.IsTaken || !countEdges(Block, true) ? std::numeric_limits<float>::infinity()
                                                     : Block.Frequency * countEdges(Block, false);
  }
  float outerCost(const LiveBlock &Block) const {
    return Block.Frequency * (Block.NumAccesses + countEdges(Block, true));
  }
  float costAround(unsigned Edge) const;
  void improveEdges();
  float dropUselessParts();

  std::vector<SmallVector<unsigned, 4>> BlocksAtEdge;
  BitVector TakenEdges;
};

RegionSearch::RegionSearch(const LiveInterval &LI, const MachineRegisterInfo &MRI,
                           const SlotIndexes &Indexes, const EdgeBundles &Bundles,
                           const MachineBlockFrequencyInfo &Frequencies) {
  DenseMap<const MachineBasicBlock *, unsigned> Places;
  DenseMap<unsigned, unsigned> Sets;
  for (const LiveRange::Segment &S : LI)
    for (const MachineBasicBlock *MBB = Indexes.getMBBFromIndex(S.start);
         MBB && Indexes.getMBBStartIdx(MBB) < S.end; MBB = MBB->getNextNode()) {
      auto [Start, End] = Indexes.getMBBRange(MBB);
      auto [It, IsNew] = Places.insert({MBB, Blocks.size()});
      if (IsNew)
        Blocks.push_back({MBB,
                          std::max(S.start, Start),
                          {},
                          {-1, -1},
                          Frequencies.getBlockFreqRelativeToEntryBlock(MBB)});
      LiveBlock &Block = Blocks[It->second];
      Block.End = std::min(S.end, End);
      for (bool Out : {false, true})
        if (Out ? Block.End == End : S.start <= Start) {
          unsigned Bundle = Bundles.getBundle(MBB->getNumber(), Out);
          auto [Set, IsNewSet] = Sets.insert({Bundle, EdgeSets.size()});
          if (IsNewSet)
            EdgeSets.push_back(Bundle);
          Block.Edges[Out] = Set->second;
        }
    }
  for (const MachineInstr &MI : MRI.reg_nodbg_instructions(LI.reg()))
    if (auto It = Places.find(MI.getParent()); It != Places.end())
      ++Blocks[It->second].NumAccesses;

  BlocksAtEdge.resize(EdgeSets.size());
  for (unsigned I = 0; I < Blocks.size(); ++I)
    for (int Edge : Blocks[I].Edges)
      if (Edge >= 0 && !is_contained(BlocksAtEdge[Edge], I))
        BlocksAtEdge[Edge].push_back(I);
}

void RegionSearch::reset() {
  for (LiveBlock &Block : Blocks)
    Block.IsTaken = false;
  TakenEdges.clear();
  TakenEdges.resize(EdgeSets.size());
}

void RegionSearch::take(LiveBlock &Block, bool AtStart, bool AtEnd) {
  Block.IsTaken = true;
  if (AtStart && Block.Edges[0] >= 0)
    TakenEdges.set(Block.Edges[0]);
  if (AtEnd && Block.Edges[1] >= 0)
    TakenEdges.set(Block.Edges[1]);
}

bool RegionSearch::canSaveMore(float Saving) const {
  float Most = 0;
  for (const LiveBlock &Block : Blocks)
    if (!Block.IsTaken)
      Most += Block.Frequency * Block.NumAccesses;
  return Most > Saving;
}

float RegionSearch::costAround(unsigned Edge) const {
  float Cost = 0;
  for (unsigned I : BlocksAtEdge[Edge])
    Cost += std::min(innerCost(Blocks[I]), outerCost(Blocks[I]));
  return Cost;
}

void RegionSearch::improveEdges() {
  constexpr unsigned MaxRounds = 8; // it nearly always ends after two or three
  bool Changed = true;
  for (unsigned Round = 0; Changed && Round < MaxRounds; ++Round) {
    Changed = false;
    for (unsigned Edge = 0; Edge < EdgeSets.size(); ++Edge) {
      if (TakenEdges.test(Edge))
        continue;
      const bool WasInner = InnerEdges.test(Edge);
      InnerEdges.set(Edge);
      const float Inner = costAround(Edge);
      InnerEdges.reset(Edge);
      if (Inner < costAround(Edge))
        InnerEdges.set(Edge);
      Changed |= InnerEdges.test(Edge) != WasInner;
    }
  }
}

/// Looks at each connected part of the region for itself.
float RegionSearch::dropUselessParts() {
  IntEqClasses Parts(EdgeSets.size());
  for (const LiveBlock &Block : Blocks)
    if (isInner(Block) && countEdges(Block, true) == 2)
      Parts.join(Block.Edges[0], Block.Edges[1]);
  Parts.compress();
  std::vector<float> Savings(Parts.getNumClasses());
  for (const LiveBlock &Block : Blocks) {
    const bool Inner = isInner(Block);
    bool IsCounted = false;
    for (int Edge : Block.Edges) {
      if (Edge < 0 || !InnerEdges.test(Edge))
        continue;
      float &Saving = Savings[Parts[Edge]];
      if (!Inner)
        Saving -= Block.Frequency;
      else if (!IsCounted)
        Saving += Block.Frequency * Block.NumAccesses - innerCost(Block);
      IsCounted = true;
    }
  }
  float Sum = 0;
  for (float Saving : Savings)
    Sum += std::max(Saving, 0.0f);
  for (unsigned Edge = 0; Edge < EdgeSets.size(); ++Edge)
    if (Savings[Parts[Edge]] <= 0)
      InnerEdges.reset(Edge);
  return Sum;
}

float RegionSearch::solve() {
  InnerEdges = TakenEdges;
  InnerEdges.flip();
  improveEdges();
  return dropUselessParts();
}

} // namespace

/// Marks the blocks where Reg can't be in PhysReg.
static void markRange(RegionSearch &Search, const LiveRange &Range) {
  if (Range.empty())
    return;
  auto S = Range.begin();
  for (LiveBlock &Block : Search.Blocks) {
    S = Range.advanceTo(S, Block.Start);
    if (S == Range.end())
      return;
    if (S->start < Block.End)
      Search.take(Block, S->start <= Block.Start, Range.liveAt(Block.End.getPrevSlot()));
  }
}

/// Blocks that the search looks at in one function. Kernels with thousands of spilled values in as
/// many blocks would take minutes otherwise.
static constexpr unsigned MaxRegionWork = 1 << 20;

bool ZGPURegAlloc::splitAroundRegion(Register Reg, ArrayRef<MCPhysReg> Order,
                                     SmallVectorImpl<Register> &New) {
  auto &Bundles = getAnalysis<EdgeBundles>();
  LiveInterval &LI = interval(Reg);
  RegionSearch Search(LI, *MRI, *Indexes, Bundles, getAnalysis<MachineBlockFrequencyInfo>());

  struct Call {
    LiveBlock *Block;
    const uint32_t *Mask;
  };
  SmallVector<Call, 8> Calls;
  for (LiveBlock &Block : Search.Blocks) {
    ArrayRef<SlotIndex> Slots = LIS->getRegMaskSlotsInBlock(Block.MBB->getNumber());
    for (unsigned I = 0; I < Slots.size(); ++I)
      if (LI.liveAt(Slots[I]))
        Calls.push_back({&Block, LIS->getRegMaskBitsInBlock(Block.MBB->getNumber())[I]});
  }

  float Best = 0;
  Region Inner;
  for (MCPhysReg PhysReg : Order) {
    if (RegionWork > MaxRegionWork)
      break;
    RegionWork += Search.Blocks.size();
    if (Reserved.test(PhysReg) || exceedsRegisterBudget(classOf(Reg), PhysReg) ||
        checkPhysRegConstraints(PhysReg, Reg) != 1)
      continue;
    Search.reset();
    for (const Call &C : Calls)
      if (MachineOperand::clobbersPhysReg(C.Mask, PhysReg))
        Search.take(*C.Block, false, false);
    for (MCRegUnitIterator Unit(PhysReg, ZRI); Unit.isValid(); ++Unit) {
      markRange(Search, LIS->getRegUnit(*Unit));
      const LiveIntervalUnion &Union = Matrix->getLiveUnions()[*Unit];
      auto S = Union.find(LI.beginIndex());
      for (LiveBlock &Block : Search.Blocks) {
        S.advanceTo(Block.Start);
        if (!S.valid())
          break;
        if (S.start() >= Block.End)
          continue;
        auto AtEnd = Union.find(Block.End.getPrevSlot());
        Search.take(Block, S.start() <= Block.Start, AtEnd.valid() && AtEnd.start() < Block.End);
      }
    }
    if (!AliasedPhysMembers.empty())
      for (MCRegAliasIterator Alias(PhysReg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
        if (auto It = AliasedPhysMembers.find(*Alias); It != AliasedPhysMembers.end())
          for (Register Other : It->second)
            markRange(Search, interval(Other));

    if (!Search.canSaveMore(Best))
      continue;
    float Saving = Search.solve();
    if (Saving <= Best)
      continue;
    Best = Saving;
    Inner = {};
    for (unsigned Edge : Search.InnerEdges.set_bits())
      Inner.Bundles.insert(Search.EdgeSets[Edge]);
    for (const LiveBlock &Block : Search.Blocks)
      if (Search.isInner(Block))
        Inner.Blocks.insert(Block.MBB);
  }
  if (Inner.Blocks.empty() || Inner.Blocks.size() == Search.Blocks.size())
    return false;

  // Parts may be cut again while they get smaller.
  unsigned NumBlocks = count_if(Search.Blocks, [&](const LiveBlock &Block) {
    return Inner.Blocks.count(Block.MBB) || any_of(Block.Edges, [&](int Edge) {
             return Edge >= 0 && Inner.Bundles.count(Search.EdgeSets[Edge]);
           });
  });
  const unsigned Depth = info(Reg).LoopDepth;
  cutOut(Reg, Inner, {RS_Split2, Depth},
         {NumBlocks < Search.Blocks.size() ? RS_New : RS_Split2, Depth}, New);
  return true;
}

} // namespace zgpu
