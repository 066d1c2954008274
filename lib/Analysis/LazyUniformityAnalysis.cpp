//===- LazyUniformityAnalysis.cpp - Uniformity of a few values ------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

using Level = UniformityLevel;

extern cl::opt<bool> EnableUniform;

/// A longer chain of operands counts as not uniform.
static constexpr unsigned MaxDepth = 25;
/// So does a value with more operands above it: the walk calls itself for each of them.
static constexpr unsigned MaxOperands = 4096;

bool LazyUniformityAnalysis::runOnFunction(Function &F) {
  M = F.getParent();
  Initialised = false;
  return false;
}

bool LazyUniformityAnalysis::isPerShaderUniform(const Value *V) {
  return getLevel(V) == Level::PerShader;
}

bool LazyUniformityAnalysis::isQuadUniform(const Value *V) {
  return getLevel(V) < Level::NotUniform;
}

bool LazyUniformityAnalysis::isNotUniform(const Value *V) { return getLevel(V) >= Level::PerQuad; }

UniformityLevel LazyUniformityAnalysis::getLevel(const Value *V) {
  if (!EnableUniform)
    return Level::NotUniform;
  if (!Initialised)
    readModuleInputs(*M);
  Initialised = true;
  Known.clear();
  return computeLevel(V, 0);
}

UniformityLevel LazyUniformityAnalysis::computeLevel(const Value *V, unsigned Depth) {
  if (isa<Constant>(V))
    return Level::PerShader;
  if (Depth > MaxDepth || isa<PHINode>(V))
    return Level::NotUniform;
  auto [Entry, IsNew] = Known.insert({{V, Depth}, Level::NotUniform});
  if (!IsNew || Known.size() > MaxOperands)
    return Entry->second;
  auto *Extract = dyn_cast<ExtractElementInst>(V);
  Level Result = Extract ? computeElementLevel(*Extract) : computeOperandLevel(V, Depth);
  return Known[{V, Depth}] = Result;
}

/// Elements of vectors are cheap to take, so the depth begins anew behind them.
UniformityLevel LazyUniformityAnalysis::computeElementLevel(const ExtractElementInst &Extract) {
  Level Result = computeLevel(Extract.getVectorOperand(), 0);
  const Value *Index = Extract.getIndexOperand();
  while (auto *Inner = dyn_cast<ExtractElementInst>(Index)) {
    Result = std::max(Result, computeLevel(Inner->getVectorOperand(), 0));
    Index = Inner->getIndexOperand();
  }
  return std::max(Result, computeLevel(Index, 0));
}

static bool mayRepeat(const BasicBlock &Block) {
  if (Block.isEntryBlock())
    return false;
  SmallVector<BasicBlock *, 8> Next;
  for (const BasicBlock *Successor : successors(&Block))
    Next.push_back(const_cast<BasicBlock *>(Successor));
  return !Next.empty() &&
         isPotentiallyReachableFromMany(Next, const_cast<BasicBlock *>(&Block), nullptr);
}

UniformityLevel LazyUniformityAnalysis::computeOperandLevel(const Value *V, unsigned Depth) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I)
    return Level::NotUniform;
  Level Result = getOwnLevel(*I);
  // A vote or a broadcast has another result in each round, and fibers leave loops in different
  // ones.
  if (Result != Level::PerShader && Result != Level::NotUniform && mayRepeat(*I->getParent()))
    return Level::NotUniform;
  for (const Value *Operand : I->operands()) {
    if (Result == Level::NotUniform)
      break;
    if (propagatesNonUniformity(*I, Operand))
      Result = std::max(Result, computeLevel(Operand, Depth + 1));
  }
  return Result;
}

char LazyUniformityAnalysis::ID = 0;
static PassEntry<LazyUniformityAnalysis> Entry("LazyUniformityAnalysis", "Lazy Uniformity analysis",
                                               false, true);

} // namespace zgpu
