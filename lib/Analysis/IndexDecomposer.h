//===- IndexDecomposer.h - The dimensions behind a flat index -------------===//
//
// A shader writes `tile[y * 32 + x]` and means a row and a column. Scalar evolution knows the sum,
// and the size of the work group how large x and y get:
//
//   y * 32 + x     =>     x: 0 to 31, 1 element apart      y: 0 to 7, 32 elements apart
//
// The dimensions come innermost first. Everything here is an i32.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_INDEXDECOMPOSER_H
#define ZGPU_ANALYSIS_INDEXDECOMPOSER_H

#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Instructions.h"
#include <memory>

namespace zgpu {

/// Stands for Index * Coefficient. Null for what isn't known.
struct DimensionTerm {
  const llvm::SCEV *Index = nullptr;
  const llvm::SCEV *Extent = nullptr;      ///< Index is below it
  const llvm::SCEV *Coefficient = nullptr; ///< elements between neighbours
  bool IsLoop = false;                     ///< Index counts the rounds of a loop, Extent how many
};
using TermList = llvm::SmallVector<DimensionTerm, 8>;

class IndexDecomposer {
public:
  explicit IndexDecomposer(llvm::ScalarEvolution &Evolution);

  /// Dimension I of the work group has Sizes[I] invocations, numbered by the call Ids[I]. Either
  /// may be null.
  void setWorkGroupFacts(llvm::ArrayRef<llvm::Value *> Sizes, llvm::ArrayRef<llvm::CallInst *> Ids);

  /// A single term without an extent when V has no dimensions that are known to be kept. Lists live
  /// as long as the decomposer, and equal values have the same one.
  const TermList *decomposeIndex(llvm::Value *V, uint64_t ArrayLength);
  /// The same index when dimension Order[0] is the innermost one, and so on; null when an extent is
  /// missing for that.
  const TermList *permute(const TermList &Terms, llvm::ArrayRef<unsigned> Order);

  /// The terms as one index again.
  const llvm::SCEV *linearize(const TermList &Terms);
  /// A - B, in elements.
  const llvm::SCEV *difference(const TermList &A, const TermList &B);
  /// How far apart the elements of neighbours in V are; 0 when no dimension mentions it.
  const llvm::SCEV *coefficientOf(const TermList &Terms, const llvm::Value *V);
  static bool mentions(const llvm::SCEV *Expression, const llvm::Value *V);

private:
  const llvm::SCEV *getNumber(uint64_t Value);
  const llvm::SCEV *upperBound(const llvm::SCEV *S, unsigned Depth = 0);
  const llvm::SCEV *computeUpperBound(const llvm::SCEV *S, unsigned Depth);
  const llvm::SCEV *quotient(const llvm::SCEV *A, const llvm::SCEV *B);
  bool comesBefore(const DimensionTerm &A, const DimensionTerm &B);
  void sortByCoefficient(TermList &Terms);
  llvm::Instruction *asDisjointOr(const llvm::SCEV *S);

  bool decomposeExpr(TermList &Terms, const llvm::SCEV *S, unsigned Depth);
  bool decomposeProduct(TermList &Terms, const llvm::SCEVMulExpr *Product, unsigned Depth);
  bool delinearize(TermList &Terms, llvm::Value *V, uint64_t ArrayLength);
  void mergeEqualCoefficients(TermList &Terms);
  void fillGaps(TermList &Terms);
  bool distributeOffset(TermList &Terms, uint32_t Offset);
  bool isInRange(const TermList &Terms);

  llvm::ScalarEvolution &Evolution;
  llvm::SmallVector<std::unique_ptr<TermList>, 8> Lists;
  llvm::DenseMap<const llvm::Value *, const TermList *> Known;
  llvm::DenseMap<const llvm::SCEV *, const llvm::SCEV *> Bounds;
  llvm::SmallPtrSet<const llvm::Value *, 4> LocalIds;
  bool HasReadOr = false; ///< the index has an `or` that adds, which scalar evolution doesn't see
};

} // namespace zgpu

#endif
