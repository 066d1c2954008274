//===- InstructionBudget.h - How large a shader may become ------------------===//
//
// A few lines can ask for millions of instructions: functions that call one another twice, macros
// that double, types that hold themselves. So what a shader costs is counted while its front end
// writes instructions, again before functions are taken in, and behind the optimiser. Nobody waits
// for minutes until the memory is full.
//
// Large shaders of games have ten thousand instructions.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_INSTRUCTIONBUDGET_H
#define ZGPU_FOUNDATION_INSTRUCTIONBUDGET_H

#include "Foundation/Recovery.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// Variables become values and blocks join, so most of these don't last.
inline unsigned getCost(const llvm::Instruction &I) {
  return llvm::isa<llvm::AllocaInst, llvm::LoadInst, llvm::StoreInst, llvm::GetElementPtrInst,
                   llvm::BranchInst, llvm::ReturnInst, llvm::ExtractElementInst,
                   llvm::InsertElementInst, llvm::CastInst>(I)
             ? 1
             : 4;
}

/// The cost of a million instructions that compute something. The optimiser needs some seconds.
constexpr uint64_t MostShaderCost = 4'000'000;
/// Passes follow each number of a structure from copy to copy, as long as they compute some values.
constexpr uint64_t CostOfCopiedNumber = 24;
/// What is left when it is done. The code generator needs some seconds for these, and for each
/// block as long as for some instructions.
constexpr uint64_t MostGeneratedInstructions = 300'000, InstructionsOfBlock = 6;

[[noreturn]] inline void refuseLargeShader() {
  jumpToRecoveryPoint("The shader is too large: it has more than a million instructions.");
}

} // namespace zgpu

#endif
