//===- Preamble.h - Work that one wave does for all -----------------------===//
//
// What is computed from constants only is the same for all fibers. So a preamble computes it
// once and leaves it in constant registers:
//
//                                   preamble:  %s = fmul %scale, %size
//   %s = fmul %scale, %size   =>               store %s, @preamble_c12
//   %x = fadd %v, %s                shader:    %r = global.fget.reg(@preamble_c12)
//                                              %x = fadd %v, %r
//
//   PreambleCandidates.cpp   which instructions move, and which of their results are needed
//   Preamble.cpp             moves them
//   PreambleConstants.cpp    values on their way through constant registers
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_PRELOAD_PREAMBLE_H
#define ZGPU_BACKEND_PREPARATION_PRELOAD_PREAMBLE_H

#include "Backend/Preparation/Preload/PreloadState.h"

namespace zgpu {

class PerDrawOffsets;

//===----------------------------------------------------------------------===//
// Constant registers
//===----------------------------------------------------------------------===//

/// A variable in the next free constant registers, for the preamble to write.
llvm::GlobalVariable *createPreambleConstant(PreloadState &State, llvm::Type *T,
                                             llvm::StringRef BaseName);

/// Reads Count components of G from Component on, before Place: a vector when there are several, or
/// when G is a vector of one.
llvm::CallInst *createConstantRead(PreloadState &State, llvm::GlobalVariable &G,
                                   llvm::Type *Element, llvm::Value &Component, unsigned Count,
                                   llvm::Instruction &Place);

/// Lets the preamble leave V in constant registers, which have 32 bits. The code stands behind V.
llvm::GlobalVariable *storeInConstants(PreloadState &State, llvm::Instruction &V);
/// The value of type T that storeInConstants has left in G, for use in Place and behind it.
llvm::Value *readFromConstants(PreloadState &State, llvm::GlobalVariable &G, llvm::Type *T,
                               llvm::Instruction &Place);

/// Lets the preamble copy shared constants to G.
void storeSharedConstants(PreloadState &State, unsigned First, unsigned Count,
                          llvm::GlobalVariable &G);

//===----------------------------------------------------------------------===//
// Candidates
//===----------------------------------------------------------------------===//

class PreambleCandidates {
public:
  PreambleCandidates(PreloadState &State, const PerDrawOffsets &PerDraw);

  /// Chooses for the preamble.
  void select();
  /// Chooses once more, among what only the blocks behind the first one compute, for code that the
  /// first wave to get there runs.
  void selectForFakePreamble();

  /// In the order in which they run.
  std::vector<llvm::Instruction *> getInOrder() const;
  bool isExported(llvm::Instruction *I) const { return Exported.count(I); }
  bool hasExports() const { return !Exported.empty(); }
  bool wantsFakePreamble() const { return WantsFakePreamble && Budget >= 2; }

private:
  bool mayHavePreamble() const;
  void numberInstructions();
  void excludeFixedInstructions();
  bool isFixed(const llvm::Instruction &I) const;
  bool isAlwaysReached(const llvm::BasicBlock &BB) const;
  bool staysWithUsers(const llvm::Instruction &I) const;
  bool isProfitable() const;
  void takeUniformInstructions(bool SkipsEntry);

  void selectExports();
  void exportVectors(
      llvm::MapVector<llvm::Instruction *, llvm::SmallVector<llvm::Instruction *, 4>> &Groups);
  bool isNeededByShader(const llvm::Instruction &I) const;
  bool isExportable(const llvm::Instruction &I) const;
  bool exportOperands(llvm::Instruction &I);
  bool exportValue(llvm::Value *V);
  bool isAvailable(const llvm::Value *V, unsigned Depth = 0) const;
  void closeOverOperands();

  PreloadState &State;
  const PerDrawOffsets &PerDraw;
  bool AllowsPreamble;
  bool WantsFakePreamble = false;
  int Budget = 0; ///< components for exported values
  llvm::DenseMap<const llvm::Instruction *, unsigned> Order;
  std::vector<llvm::Instruction *> InOrder; ///< all of the function
  llvm::SmallPtrSet<llvm::Instruction *, 32> Candidates;
  llvm::SetVector<llvm::Instruction *> Exported;
};

} // namespace zgpu

#endif
