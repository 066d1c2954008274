//===- AllocaPromotion.h - Which arrays are worth their registers? --------===//
//
// An array in registers is read fast, but it takes them from everything else that is alive
// with it. So the arrays that are alive together must fit into a budget. Where they don't, the
// largest ones stay in memory.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_ALLOCAPROMOTION_H
#define ZGPU_OPTIMIZER_GENERIC_ALLOCAPROMOTION_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include <vector>

namespace llvm {
class AllocaInst;
class Function;
class FunctionPass;
class Instruction;
} // namespace llvm

namespace zgpu {

class AllocaPromotionSelector {
public:
  AllocaPromotionSelector(unsigned FullBudget, unsigned HalfBudget)
      : FullBudget(FullBudget), HalfBudget(HalfBudget) {}

  /// Registers counts words of 32 bits. With IsHalf the array could take half registers.
  void addAllocaCandidate(llvm::AllocaInst &Alloca, llvm::ArrayRef<llvm::Instruction *> Accesses,
                          unsigned Registers, bool IsHalf);

  /// In the order in which they were added.
  llvm::SmallVector<llvm::AllocaInst *, 8> selectAllocasForPromotion(llvm::Function &F);

private:
  struct Candidate {
    llvm::AllocaInst *Alloca;
    llvm::SmallVector<llvm::Instruction *, 8> Accesses;
    unsigned Full, Half;
    bool IsExcluded = false;
  };
  /// Where a candidate is alive in a block, by the numbers of instructions.
  struct LiveRange {
    unsigned First, Last, Candidate;
  };
  struct Peak {
    unsigned Full = 0, Half = 0;
    llvm::SmallVector<unsigned, 8> Candidates;
  };

  bool fits(unsigned Full, unsigned Half) const { return Full <= FullBudget && Half <= HalfBudget; }
  class BlockWays;
  void addLiveRanges(llvm::ArrayRef<unsigned> Group, const BlockWays &Ways,
                     const llvm::DenseMap<const llvm::Instruction *, unsigned> &Positions);
  void computeLiveRanges(llvm::Function &F);
  Peak findPeak() const;
  bool excludeLarge();
  void excludeFrom(Peak Highest);

  unsigned FullBudget, HalfBudget;
  std::vector<Candidate> Candidates;
  std::vector<std::vector<LiveRange>> RangesByBlock;
};

/// VROA where loops are still to be unrolled. Arrays that they count through wait for that.
llvm::FunctionPass *createVROABeforeUnrolling(unsigned SizeLimit, unsigned Budget);

} // namespace zgpu

#endif
