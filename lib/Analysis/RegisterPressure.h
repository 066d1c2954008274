//===- RegisterPressure.h - How many registers does each block need? ------===//
//
// Counts the values that live at the same time, long before registers are given out. For engineers:
// `irpressure-after=gvn,licm` notes the figures in the module behind each of these passes, so that
// one sees which of them makes a shader hungry.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_REGISTERPRESSURE_H
#define ZGPU_ANALYSIS_REGISTERPRESSURE_H

#include "llvm/Pass.h"
#include <vector>

namespace zgpu {

/// In registers of 32 bits, rounded down.
struct BlockPressure {
  const llvm::BasicBlock *Block;
  uint32_t MaxPressure;         ///< at the hungriest instruction
  uint32_t LiveInPressure;      ///< of what comes from other blocks, operands of PHIs included
  uint32_t LiveThroughPressure; ///< of what comes from a block in front and goes on to one behind
  uint32_t LiveOutDefPressure;  ///< of what is made here and used behind
  /// What the block needs for itself. Values can live on behind the hungriest place, so this may be
  /// below zero; it wraps.
  uint32_t getLocalPressure() const {
    return MaxPressure - (LiveThroughPressure + LiveOutDefPressure);
  }
};

class IRRegisterPressureAnalysis : public llvm::FunctionPass {
public:
  static char ID;
  IRRegisterPressureAnalysis() : FunctionPass(ID) {}

  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  /// Notes the figures in the module, in place of those that it has for F.
  bool runOnFunction(llvm::Function &F) override;
  void releaseMemory() override { Blocks.clear(); }
  void print(llvm::raw_ostream &OS, const llvm::Module *) const override;

private:
  std::vector<BlockPressure> Blocks; ///< in the function's order
};

} // namespace zgpu

#endif
