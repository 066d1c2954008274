//===- Marks.h - Metadata of ours that LLVM's passes take off -------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_MARKS_H
#define ZGPU_OPTIMIZER_GENERIC_MARKS_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/ValueHandle.h"
#include <vector>

namespace llvm {
class Function;
class MDNode;
} // namespace llvm

namespace zgpu {

/// The marks of one instruction, with the kinds of metadata that they are.
struct Marks {
  llvm::WeakVH Instruction;
  llvm::SmallVector<std::pair<unsigned, llvm::MDNode *>, 2> Nodes;
};

std::vector<Marks> collectMarks(llvm::Function &F);
/// Gives them back to the instructions that are left.
void restoreMarks(const std::vector<Marks> &Collected);

} // namespace zgpu

#endif
