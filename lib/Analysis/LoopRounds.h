//===- LoopRounds.h - How often does a loop run? --------------------------===//
//
// ScalarEvolution knows, and costs more than all that a pass does with the answer. Most loops of
// shaders end at a number that a uniform brings, which a look at the condition tells at once. So
// passes ask here first, and make a ScalarEvolution only for the loops that are left.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_LOOPROUNDS_H
#define ZGPU_ANALYSIS_LOOPROUNDS_H

#include "Analysis/LongValues.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Pass.h"
#include <optional>

namespace zgpu {

/// False when Exit surely leaves L after a number of rounds that only run time knows.
bool mayHaveConstantRounds(const llvm::Loop &L, const llvm::BasicBlock &Exit);

/// With so many loops, to count their rounds would take seconds: for each, LLVM thinks about the
/// conditions of all that end before it.
bool hasManyLoops(const llvm::LoopInfo &Loops);

/// Does the loop count from a constant, and not to a number that another loop has computed? Then
/// its rounds are counted soon, however many loops there are.
bool isCountedAlone(const llvm::Loop &L);

/// Counts the rounds of a long row of loops. Those of one can depend on the loops in front of it,
/// and LLVM asks for one inside the question for the next, which needs more stack than a driver's
/// thread has. Asked in the order of the code, each question finds the answers to the others.
void countLoopsInOrder(const llvm::LoopInfo &Loops, llvm::ScalarEvolution &Evolution);

/// For a pass that seldom asks: ScalarEvolution is made when the first question comes. While it
/// lives, values that it can't follow are frozen.
class ScalarEvolutionOnDemand : public llvm::FunctionPass {
public:
  static char ID;
  ScalarEvolutionOnDemand() : FunctionPass(ID) {}

  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  bool runOnFunction(llvm::Function &F) override;
  void releaseMemory() override;
  llvm::ScalarEvolution &get();

private:
  llvm::Function *F = nullptr;
  std::optional<llvm::ScalarEvolution> Evolution;
  llvm::SmallVector<llvm::WeakVH, 0> Frozen;
};

} // namespace zgpu

#endif
