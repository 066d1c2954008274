//===- LoopSums.h - What a loop computes of its counters ------------------===//
//
//   p + 4 * (i + k) + 12  =  4 * i  +  (p + 4 * k)  +  12
//
// A counter grows by the same number in each round, and so does a sum of its products. All is
// arithmetic that goes around, so it doesn't matter whether anything does. Extensions would need to
// know, so they end a sum.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_LOOPSUMS_H
#define ZGPU_BACKEND_PREPARATION_LOOPSUMS_H

#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Instructions.h"

namespace llvm {
class Loop;
class LoopInfo;
} // namespace llvm

namespace zgpu {

/// Number * Factor * Times; without a factor, Number * Times. The factor is the same in all rounds.
struct Product {
  llvm::Value *Number;
  llvm::Value *Factor;
  uint64_t Times;
  bool hasSameValues(const Product &P) const { return Number == P.Number && Factor == P.Factor; }
};

/// A number of up to 64 bits, or an address. Truth values would step in predicates, which are few.
struct Sum {
  llvm::SmallVector<Product, 3> Products; ///< each of other values
  uint64_t Offset = 0;

  void add(const Product &P);
  void add(const Sum &S, uint64_t Times);
  bool differsByConstant(const Sum &S) const;
};

/// The sums of a loop, without those of the loops inside.
class LoopSums {
public:
  LoopSums(const llvm::Loop &L, const llvm::LoopInfo &LI);

  /// The value as a sum that grows by the same number in each round; null for others.
  const Sum *findStepped(const llvm::Value *V) const;
  /// What each round adds to a counter; null for all other values.
  const Sum *findStep(const llvm::Value *Counter) const;
  /// In the order of the code, also those that don't grow evenly.
  const llvm::MapVector<llvm::Value *, Sum> &getAll() const { return Sums; }

  /// Does V carry something from round to round?
  bool isCarried(const llvm::Value *V) const;

private:
  bool findSum(Sum &S, llvm::Instruction &I) const;
  bool add(Sum &S, llvm::Value *V, uint64_t Times = 1) const;
  bool addProduct(Sum &S, llvm::Value *Number, llvm::Value *Factor) const;
  bool addAddress(Sum &S, const llvm::GetElementPtrInst &I) const;
  void findSteps();
  const Sum *findKnown(const llvm::Value *V) const;

  const llvm::Loop &L;
  const llvm::DataLayout &DL;
  llvm::MapVector<llvm::Value *, Sum> Sums;
  llvm::SmallDenseMap<const llvm::Value *, Sum, 4> Steps; ///< of the counters
};

/// Does V have a type that sums have?
bool isSummable(const llvm::Value &V);

} // namespace zgpu

#endif
