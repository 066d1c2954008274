//===- AllocaPromotion.cpp - Which arrays are worth their registers? ------===//

#include "Optimizer/Generic/AllocaPromotion.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> AllowAll("cfpb-allowall", cl::init(false),
                              cl::desc("Allow all allocas for promotion."));

void AllocaPromotionSelector::addAllocaCandidate(AllocaInst &Alloca,
                                                 ArrayRef<Instruction *> Accesses,
                                                 unsigned Registers, bool IsHalf) {
  Candidates.push_back({&Alloca,
                        {Accesses.begin(), Accesses.end()},
                        IsHalf ? Registers / 2 : Registers,
                        IsHalf ? Registers : 0});
}

//===----------------------------------------------------------------------===//
// Where arrays are alive
//===----------------------------------------------------------------------===//

/// The ways between a function's blocks, which have the numbers of their order.
class AllocaPromotionSelector::BlockWays {
public:
  explicit BlockWays(Function &F) {
    for (BasicBlock &BB : F)
      Numbers.insert({&BB, Numbers.size()});
    for (BasicBlock *BB : ReversePostOrderTraversal<Function *>(&F))
      Order.push_back(getNumber(BB));
    Next.resize(Numbers.size());
    Previous.resize(Numbers.size());
    for (BasicBlock &BB : F)
      for (BasicBlock *Successor : successors(&BB)) {
        Next[getNumber(&BB)].push_back(getNumber(Successor));
        Previous[getNumber(Successor)].push_back(getNumber(&BB));
      }
  }
  unsigned size() const { return Next.size(); }
  unsigned getNumber(const BasicBlock *BB) const { return Numbers.lookup(BB); }

  /// For each block the things that are in a block before it, or behind it. A thing is a bit.
  std::vector<uint64_t> findBefore(ArrayRef<uint64_t> Things) const { return spread(Things, Next); }
  std::vector<uint64_t> findBehind(ArrayRef<uint64_t> Things) const {
    return spread(Things, Previous);
  }

private:
  using Neighbours = std::vector<SmallVector<unsigned, 2>>;
  std::vector<uint64_t> spread(ArrayRef<uint64_t> Things, const Neighbours &To) const {
    std::vector<uint64_t> Reached(size());
    for (bool HasChanged = true; HasChanged;) { // a round more for each loop around another one
      HasChanged = false;
      for (unsigned Step = 0; Step != Order.size(); ++Step) {
        const unsigned From = Order[&To == &Next ? Step : Order.size() - 1 - Step];
        for (unsigned Block : To[From]) {
          const uint64_t New = Reached[Block] | Reached[From] | Things[From];
          HasChanged |= New != Reached[Block];
          Reached[Block] = New;
        }
      }
    }
    return Reached;
  }

  DenseMap<const BasicBlock *, unsigned> Numbers;
  SmallVector<unsigned, 0> Order; ///< what leads to a block comes first, apart from ways back
  Neighbours Next, Previous;
};

/// Adds where the candidates of Group live, of which there are at most 64.
void AllocaPromotionSelector::addLiveRanges(
    ArrayRef<unsigned> Group, const BlockWays &Ways,
    const DenseMap<const Instruction *, unsigned> &Positions) {
  constexpr unsigned End = ~0u;
  std::vector<uint64_t> Accessed(Ways.size());
  DenseMap<std::pair<unsigned, unsigned>, std::pair<unsigned, unsigned>> Own; // first and last
  for (unsigned Bit = 0; Bit != Group.size(); ++Bit)
    for (Instruction *Access : Candidates[Group[Bit]].Accesses) {
      const unsigned Block = Ways.getNumber(Access->getParent());
      const unsigned Position = Positions.lookup(Access);
      auto &[First, Last] = Own.insert({{Block, Bit}, {Position, Position}}).first->second;
      First = std::min(First, Position);
      Last = std::max(Last, Position);
      Accessed[Block] |= uint64_t(1) << Bit;
    }
  const std::vector<uint64_t> Before = Ways.findBefore(Accessed),
                              Behind = Ways.findBehind(Accessed);
  for (unsigned Block = 0; Block != Ways.size(); ++Block)
    for (uint64_t Alive = Accessed[Block] | (Before[Block] & Behind[Block]); Alive;
         Alive &= Alive - 1) {
      const unsigned Bit = countTrailingZeros(Alive);
      auto [First, Last] = Own.lookup({Block, Bit});
      const bool IsOwn = Accessed[Block] >> Bit & 1;
      RangesByBlock[Block].push_back({!IsOwn || Before[Block] >> Bit & 1 ? 0 : First,
                                      !IsOwn || Behind[Block] >> Bit & 1 ? End : Last, Group[Bit]});
    }
}

/// An array lives where one of its accesses lies behind and another one ahead. No store ends the
/// life of what is there, since each writes a single element.
void AllocaPromotionSelector::computeLiveRanges(Function &F) {
  const BlockWays Ways(F);
  DenseMap<const Instruction *, unsigned> Positions;
  for (BasicBlock &BB : F) {
    unsigned Position = 0;
    for (Instruction &I : BB)
      if (isa<LoadInst>(I) || isa<StoreInst>(I))
        Positions[&I] = ++Position;
  }
  RangesByBlock.resize(Ways.size());
  SmallVector<unsigned, 64> Group;
  for (unsigned Index = 0; Index != Candidates.size(); ++Index) {
    if (!Candidates[Index].IsExcluded)
      Group.push_back(Index);
    if (Group.size() == 64 || Index + 1 == Candidates.size()) {
      addLiveRanges(Group, Ways, Positions);
      Group.clear();
    }
  }
  for (auto &Ranges : RangesByBlock)
    sort(Ranges, [](const LiveRange &A, const LiveRange &B) {
      return std::tie(A.First, A.Candidate) < std::tie(B.First, B.Candidate);
    });
}

//===----------------------------------------------------------------------===//
// The choice
//===----------------------------------------------------------------------===//

/// The place where arrays take the most registers. One of them begins to live there.
AllocaPromotionSelector::Peak AllocaPromotionSelector::findPeak() const {
  Peak Highest;
  ArrayRef<LiveRange> UpToPeak;
  // In a loop hundreds of arrays may live through hundreds of blocks. So nobody looks at all that
  // are alive for each that begins: the next one to end is on top.
  auto EndsLater = [](const LiveRange &A, const LiveRange &B) { return A.Last > B.Last; };
  std::vector<LiveRange> Live;
  for (const auto &Ranges : RangesByBlock) {
    Live.clear();
    unsigned Full = 0, Half = 0;
    for (const LiveRange &Next : Ranges) {
      const Candidate &New = Candidates[Next.Candidate];
      if (New.IsExcluded)
        continue;
      for (; !Live.empty() && Live.front().Last < Next.First; Live.pop_back()) {
        const Candidate &Old = Candidates[Live.front().Candidate];
        Full -= Old.Full;
        Half -= Old.Half;
        std::pop_heap(Live.begin(), Live.end(), EndsLater);
      }
      Live.push_back(Next);
      std::push_heap(Live.begin(), Live.end(), EndsLater);
      Full += New.Full;
      Half += New.Half;
      if (std::tie(Full, Half) <= std::tie(Highest.Full, Highest.Half))
        continue;
      Highest.Full = Full;
      Highest.Half = Half;
      UpToPeak = makeArrayRef(Ranges.data(), &Next + 1);
    }
  }
  for (const LiveRange &Range : UpToPeak)
    if (!Candidates[Range.Candidate].IsExcluded && Range.Last >= UpToPeak.back().First)
      Highest.Candidates.push_back(Range.Candidate);
  return Highest;
}

/// Returns false when there was none.
bool AllocaPromotionSelector::excludeLarge() {
  constexpr unsigned LargeFull = 32, LargeHalf = 16;
  bool HasExcluded = false;
  for (Candidate &C : Candidates)
    if (!C.IsExcluded && (C.Full > LargeFull || C.Half > LargeHalf))
      C.IsExcluded = HasExcluded = true;
  return HasExcluded;
}

/// The largest ones go first; of equal ones those with the fewest accesses, then the oldest.
void AllocaPromotionSelector::excludeFrom(Peak Highest) {
  sort(Highest.Candidates, [&](unsigned A, unsigned B) {
    const Candidate &X = Candidates[A], &Y = Candidates[B];
    return std::make_tuple(X.Full, X.Half, Y.Accesses.size(), B) >
           std::make_tuple(Y.Full, Y.Half, X.Accesses.size(), A);
  });
  for (unsigned Index : Highest.Candidates) {
    if (fits(Highest.Full, Highest.Half))
      return;
    Candidate &C = Candidates[Index];
    C.IsExcluded = true;
    Highest.Full -= C.Full;
    Highest.Half -= C.Half;
  }
}

SmallVector<AllocaInst *, 8> AllocaPromotionSelector::selectAllocasForPromotion(Function &F) {
  constexpr unsigned HopelessFull = 192, HopelessHalf = 96; // small arrays may still fit
  unsigned Full = 0, Half = 0;
  if (!AllowAll) {
    for (Candidate &C : Candidates) {
      C.IsExcluded = !fits(C.Full, C.Half);
      Full += C.IsExcluded ? 0 : C.Full;
      Half += C.IsExcluded ? 0 : C.Half;
    }
    if (!fits(Full, Half)) {
      computeLiveRanges(F);
      while (true) {
        Peak Highest = findPeak();
        if ((Highest.Full > HopelessFull || Highest.Half > HopelessHalf) && excludeLarge())
          continue;
        if (fits(Highest.Full, Highest.Half))
          break;
        excludeFrom(std::move(Highest));
      }
    }
  }
  SmallVector<AllocaInst *, 8> Selected;
  for (const Candidate &C : Candidates)
    if (!C.IsExcluded)
      Selected.push_back(C.Alloca);
  return Selected;
}

} // namespace zgpu
