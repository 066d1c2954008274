//===- AllocaPromotion.cpp - Which arrays are worth their registers? ------===//

#include "Optimizer/Generic/AllocaPromotion.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/DenseMap.h"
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

/// The blocks that can be reached from the given ones by one step or more.
template <typename GetNextT>
static BitVector getReachable(ArrayRef<BasicBlock *> From, size_t Count, GetNextT GetNext,
                              const DenseMap<const BasicBlock *, unsigned> &Numbers) {
  BitVector Reached(Count);
  SmallVector<BasicBlock *, 16> Worklist(From.begin(), From.end());
  while (!Worklist.empty())
    for (BasicBlock *Next : GetNext(Worklist.pop_back_val()))
      if (const unsigned Number = Numbers.lookup(Next); !Reached.test(Number)) {
        Reached.set(Number);
        Worklist.push_back(Next);
      }
  return Reached;
}

/// An array lives where one of its accesses lies behind and another one ahead. No store ends the
/// life of what is there, since each writes a single element.
void AllocaPromotionSelector::computeLiveRanges(Function &F) {
  DenseMap<const BasicBlock *, unsigned> Numbers;
  DenseMap<const Instruction *, unsigned> Positions;
  for (BasicBlock &BB : F) {
    Numbers.insert({&BB, Numbers.size()});
    unsigned Position = 0;
    for (Instruction &I : BB)
      if (isa<LoadInst>(I) || isa<StoreInst>(I))
        Positions[&I] = ++Position;
  }
  constexpr unsigned End = ~0u;
  const unsigned NumBlocks = Numbers.size();
  RangesByBlock.resize(NumBlocks);
  for (unsigned Index = 0; Index != Candidates.size(); ++Index) {
    if (Candidates[Index].IsExcluded)
      continue;
    DenseMap<unsigned, std::pair<unsigned, unsigned>> Own; // first and last access in a block
    SmallVector<BasicBlock *, 8> Blocks;
    for (Instruction *Access : Candidates[Index].Accesses) {
      const unsigned Position = Positions.lookup(Access);
      auto [Entry, IsNew] = Own.insert({Numbers.lookup(Access->getParent()), {Position, Position}});
      if (IsNew)
        Blocks.push_back(Access->getParent());
      auto &[First, Last] = Entry->second;
      First = std::min(First, Position);
      Last = std::max(Last, Position);
    }
    const BitVector IsBehind = getReachable(
        Blocks, NumBlocks, [](BasicBlock *BB) { return successors(BB); }, Numbers);
    const BitVector IsAhead = getReachable(
        Blocks, NumBlocks, [](BasicBlock *BB) { return predecessors(BB); }, Numbers);
    for (unsigned Block = 0; Block != NumBlocks; ++Block) {
      auto Accesses = Own.find(Block);
      if (Accesses != Own.end())
        RangesByBlock[Block].push_back({IsBehind.test(Block) ? 0 : Accesses->second.first,
                                        IsAhead.test(Block) ? End : Accesses->second.second,
                                        Index});
      else if (IsBehind.test(Block) && IsAhead.test(Block))
        RangesByBlock[Block].push_back({0, End, Index});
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
