//===- Distances.h - How far are accesses apart? --------------------------===//
//
//   t(x, y), t(x + 1, y), t(x + 1, y + 1)      from one to the next: (1, 0), (0, 1)
//                                              from the first one:   (1, 0), (1, 1)
//
// A distance is an expression of scalar evolution, in most cases a constant. That of coordinates
// with fractions is the constant itself, as an unknown value. Null stands for what isn't known.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ACCESSPATTERNS_DISTANCES_H
#define ZGPU_ANALYSIS_ACCESSPATTERNS_DISTANCES_H

#include "Analysis/AccessPatterns/ExpressionText.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include <array>

namespace zgpu {

struct CoordDim {
  llvm::Value *Val = nullptr;              ///< null when it isn't known
  int64_t TexelOffset = 0;                 ///< is added to it
  const llvm::Loop *VaryingLoop = nullptr; ///< whose rounds move it
};

struct MemAccess {
  llvm::Instruction *Inst = nullptr;
  std::array<CoordDim, 3> Coords; ///< X, Y, Z
  unsigned NumDims = 0;           ///< how many there are; there may be more than three
  bool NotInLoop = true;          ///< neither the access nor a coordinate
};

struct AccessDistance {
  const llvm::SCEV *X = nullptr, *Y = nullptr;
};
using DistanceList = llvm::SmallVector<AccessDistance, 8>;

/// The number that a distance is; nothing when it is no constant.
llvm::Optional<double> getConstantDistance(const llvm::SCEV *Distance);

class AccessDistances {
public:
  /// PrefersLocalIds: work items are neighbours by their place in the group.
  AccessDistances(llvm::Function &F, llvm::ScalarEvolution &SE, bool PrefersLocalIds);

  /// A - B; null when it can't be formed.
  const llvm::SCEV *getDifference(llvm::Value *A, llvm::Value *B) const;
  /// Of each access from the one in front of it.
  DistanceList computeStepDistances(llvm::ArrayRef<MemAccess> Group) const;
  /// Of each access from the first one.
  DistanceList computeDistances(llvm::ArrayRef<MemAccess> Group) const;
  /// Of each access from that of the next work item in X, and in Y. Empty when the function doesn't
  /// ask which work item it is.
  DistanceList computeWorkItemDistances(llvm::ArrayRef<MemAccess> Group) const;
  bool isSameDistance(const llvm::SCEV *A, const llvm::SCEV *B) const;
  AccessDistance getZero() const;
  std::string print(const llvm::SCEV *Distance) const { return printSCEVExpr(Distance, SE); }

private:
  struct WorkItemId {
    unsigned Intrinsic = 0; ///< 0 when nobody asks for it
    unsigned Dim = 0;
    bool isCalledBy(const llvm::SCEV *S) const;
    bool isIn(const llvm::SCEV *S) const;
  };

  AccessDistance getDistance(const MemAccess &To, const MemAccess &From) const;
  const llvm::SCEV *getExpression(llvm::Value *V) const;
  const llvm::SCEV *moveToNeighbour(const llvm::SCEV *S, const WorkItemId &Id) const;
  const llvm::SCEV *getWorkItemStep(const llvm::SCEV *S, const WorkItemId &Id) const;

  llvm::ScalarEvolution &SE;
  std::array<WorkItemId, 2> Ids; ///< in X and Y
};

} // namespace zgpu

#endif
