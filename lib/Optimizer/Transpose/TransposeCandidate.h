//===- TransposeCandidate.h - One array that a work group shares ----------===//

#ifndef ZGPU_OPTIMIZER_TRANSPOSE_TRANSPOSECANDIDATE_H
#define ZGPU_OPTIMIZER_TRANSPOSE_TRANSPOSECANDIDATE_H

#include "Analysis/IndexDecomposer.h"
#include "llvm/ADT/SetVector.h"

namespace llvm {
class DominatorTree;
class PostDominatorTree;
} // namespace llvm

namespace zgpu {

/// What all arrays of a function share.
struct TransposeFacts {
  llvm::ScalarEvolution &Evolution;
  llvm::DominatorTree &Dominators;
  llvm::PostDominatorTree &PostDominators;
  IndexDecomposer &Decomposer;
  llvm::CallInst *LocalId = nullptr; ///< in dimension 0: neighbours differ in it
  llvm::SmallVector<llvm::Instruction *, 8> Barriers;
};

class TransposeCandidate {
public:
  TransposeCandidate(llvm::Type *Element, uint64_t Length) : Element(Element), Length(Length) {}

  // While the function is read, in the order of its code.
  void recordAddress(llvm::GetElementPtrInst &Address) { Addresses.insert(&Address); }
  void recordAccess(llvm::Instruction &Access);
  void recordBarrier() { Groups.emplace_back(); }
  /// Somebody uses the array in a way that a new layout would break.
  void giveUp() { IsEligible = false; }

  /// Changes the layout where that pays. Returns whether it has.
  bool attempt(const TransposeFacts &Facts);

private:
  /// Loads, or stores, of one block with no barrier between them.
  using AccessGroup = llvm::SmallVector<llvm::Instruction *, 4>;
  struct GroupCost {
    unsigned Before = 0, After = 0;
    const llvm::SCEV *Rounds = nullptr; ///< of the loops that the index follows
  };

  const TermList *getTerms(const llvm::Instruction *Access) const;
  bool isStoredBeforeLoaded(const TransposeFacts &Facts) const;
  bool decomposeIndices(const TransposeFacts &Facts);
  bool chooseDimensionOrder(const TransposeFacts &Facts);
  llvm::Optional<unsigned> getGroupCost(const TransposeFacts &Facts,
                                        llvm::ArrayRef<const TermList *> Accesses) const;
  bool computeCosts(const TransposeFacts &Facts);
  bool isWorthwhile() const;
  bool rewriteIndices(const TransposeFacts &Facts);
  void vectorizeGroup(const TransposeFacts &Facts, const AccessGroup &Group);
  void mergeAccesses(llvm::ArrayRef<llvm::Instruction *> Run);

  llvm::Type *Element;
  uint64_t Length;
  bool IsEligible = true;
  llvm::SetVector<llvm::GetElementPtrInst *> Addresses;
  llvm::SmallVector<AccessGroup, 4> Groups;
  llvm::DenseMap<const llvm::Value *, const TermList *> Terms; ///< by the addresses
  llvm::SmallVector<unsigned, 4> Order;                        ///< the old dimensions, inner first
  llvm::SmallVector<GroupCost, 4> Costs;
};

} // namespace zgpu

#endif
