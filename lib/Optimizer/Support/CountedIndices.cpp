#include "Optimizer/Support/CountedIndices.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

namespace zgpu {

bool isCounted(const Value *V, function_ref<bool(const BasicBlock &)> IsOpen) {
  constexpr unsigned MostSources = 32;
  SmallSetVector<const Value *, 16> Sources;
  if (!isa<Constant>(V))
    Sources.insert(V);
  for (unsigned I = 0; I != Sources.size(); ++I) {
    auto *Source = dyn_cast<Instruction>(Sources[I]);
    auto *Call = dyn_cast_or_null<CallInst>(Source);
    // What has no operands, such as the invocation's number, comes from outside.
    if (!Source || I == MostSources || Source->mayReadOrWriteMemory() ||
        (IsOpen && isa<PHINode>(Source) && IsOpen(*Source->getParent())) ||
        (Call &&
         !any_of(Call->args(), [](const Value *Operand) { return !isa<Constant>(Operand); })))
      return false;
    for (const Value *Operand : Source->operands())
      if (!isa<Constant, BasicBlock>(Operand))
        Sources.insert(Operand);
  }
  return !Sources.empty();
}

} // namespace zgpu
