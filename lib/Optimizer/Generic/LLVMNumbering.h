//===- LLVMNumbering.h - LLVM's value numbering ---------------------------===//
//
// LLVM's `gvn` for functions that keep variables in memory. It follows them through structures,
// copies and branches, which takes its time. The pass for the old pass manager has no switch for
// partial redundancies, the one for the new manager has. So this holds the new one, with the
// analyses that it asks for.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_LLVMNUMBERING_H
#define ZGPU_OPTIMIZER_GENERIC_LLVMNUMBERING_H

#include "llvm/IR/PassManager.h"

namespace zgpu {

class LLVMNumbering {
public:
  LLVMNumbering();
  bool run(llvm::Function &F);

private:
  llvm::FunctionAnalysisManager Analyses;
};

} // namespace zgpu

#endif
