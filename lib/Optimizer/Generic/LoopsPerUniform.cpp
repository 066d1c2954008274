//===- LoopsPerUniform.cpp - A loop for each way that uniforms choose -----===//
//
//   for (i = 0; i < n; ++i)              if (soft)
//     if (soft)                            for (i = 0; i < n; ++i)
//       sum += f(i);              =>         sum += f(i);
//     else                               else
//       sum += g(i);                       for (i = 0; i < n; ++i)
//                                            sum += g(i);
//
// All fibers take the same of these loops. Without a branch, rounds can run side by side.
//
// Acts when all of these hold:
//   1. the whole draw has one value for the condition, so that neighbours stay together;
//   2. all ways stay in the loop, and one of them has something to do;
//   3. the loops are short. A long round hardly notices a branch, and has no room in the cache
//   twice.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopSimplify.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace zgpu {

/// All copies of a function's loops.
static constexpr size_t MostInstructions = 400;
/// One of them and the way on. A select does as well.
static constexpr size_t ShortWay = 2;

static size_t countInstructions(const Loop &L) {
  size_t Number = 0;
  for (const BasicBlock *Block : L.blocks())
    Number += Block->size();
  return Number;
}

namespace {

class LoopsPerUniform : public FunctionPass {
public:
  static char ID;
  LoopsPerUniform() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequiredID(LoopSimplifyID);
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  Instruction *findChoice(const Loop &L, size_t Size);
  bool divide(Function &F, const LoopInfo &Loops);

  size_t Copied = 0; ///< instructions
};

} // namespace

static Value *getCondition(const Instruction &Choice) {
  if (auto *Branch = dyn_cast<BranchInst>(&Choice))
    return Branch->isConditional() ? Branch->getCondition() : nullptr;
  auto *Switch = dyn_cast<SwitchInst>(&Choice);
  return Switch ? Switch->getCondition() : nullptr;
}

/// The branch or switch of L that shall stand in front of it.
Instruction *LoopsPerUniform::findChoice(const Loop &L, size_t Size) {
  for (BasicBlock *Block : L.blocks()) {
    Instruction *Choice = Block->getTerminator();
    const Value *Condition = getCondition(*Choice);
    auto IsWorth = [&](const BasicBlock *Way) {
      return Way->getUniquePredecessor() && Way->size() > ShortWay;
    };
    if (Condition && !isa<Constant>(Condition) && L.isLoopInvariant(Condition) &&
        !Choice->getMetadata(ModuleName::PreserveCfg) &&
        all_of(successors(Block), [&](const BasicBlock *Way) { return L.contains(Way); }) &&
        any_of(successors(Block), IsWorth) &&
        Copied + Size * (Choice->getNumSuccessors() - 1) <= MostInstructions &&
        getAnalysis<LazyUniformityAnalysis>().isPerShaderUniform(Condition))
      return Choice;
  }
  return nullptr;
}

/// Copies L, and lets Condition decide in front of both.
static SmallVector<BasicBlock *, 16> copyLoop(const Loop &L, Value *Condition) {
  BasicBlock *Before = L.getLoopPreheader(), *Header = L.getHeader();
  ValueToValueMapTy Copies;
  SmallVector<BasicBlock *, 16> Blocks;
  for (BasicBlock *Block : L.blocks()) {
    BasicBlock *Copy = CloneBasicBlock(Block, Copies, ".other", Header->getParent());
    Copies[Block] = Copy;
    Blocks.push_back(Copy);
  }
  remapInstructionsInBlocks(Blocks, Copies);
  SmallVector<BasicBlock *, 4> Exits;
  L.getUniqueExitBlocks(Exits);
  for (BasicBlock *Exit : Exits)
    for (PHINode &Phi : Exit->phis())
      for (unsigned N = 0, End = Phi.getNumIncomingValues(); N != End; ++N)
        if (Value *Way = Copies.lookup(Phi.getIncomingBlock(N))) {
          Value *Result = Copies.lookup(Phi.getIncomingValue(N));
          Phi.addIncoming(Result ? Result : Phi.getIncomingValue(N), cast<BasicBlock>(Way));
        }
  ReplaceInstWithInst(
      Before->getTerminator(),
      BranchInst::Create(cast<BasicBlock>(Copies.lookup(Header)), Header, Condition));
  return Blocks;
}

/// Gives one of the outermost loops that can be divided a copy.
bool LoopsPerUniform::divide(Function &F, const LoopInfo &Loops) {
  for (Loop *L : Loops.getLoopsInPreorder()) {
    const size_t Size = countInstructions(*L);
    if (Copied + Size > MostInstructions || !L->isLoopSimplifyForm() || !L->isSafeToClone())
      continue;
    Instruction *Choice = findChoice(*L, Size);
    if (!Choice)
      continue;
    formLCSSARecursively(*L, DominatorTree(F), &Loops, nullptr);
    SmallVector<BasicBlock *, 16> Blocks(L->blocks());
    Value *Asked = getCondition(*Choice);
    auto ReplaceIn = [&](ArrayRef<BasicBlock *> Where, Constant *Known) {
      Asked->replaceUsesWithIf(Known, [&](const Use &U) {
        return is_contained(Where, cast<Instruction>(U.getUser())->getParent());
      });
    };
    if (auto *Switch = dyn_cast<SwitchInst>(Choice)) {
      const SwitchInst::CaseIt Case = Switch->case_begin();
      ConstantInt *Number = Case->getCaseValue();
      IRBuilder<> B(L->getLoopPreheader()->getTerminator());
      ReplaceIn(copyLoop(*L, B.CreateICmpEQ(Asked, Number)), Number);
      Case->getCaseSuccessor()->removePredecessor(Switch->getParent());
      Switch->removeCase(Case);
    } else {
      ReplaceIn(copyLoop(*L, Asked), ConstantInt::getTrue(F.getContext()));
      ReplaceIn(Blocks, ConstantInt::getFalse(F.getContext()));
    }
    for (BasicBlock &Block : F)
      ConstantFoldTerminator(&Block);
    removeUnreachableBlocks(F);
    Copied += Size;
    return true;
  }
  return false;
}

bool LoopsPerUniform::runOnFunction(Function &F) {
  const LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Copied = 0;
  if (!divide(F, Loops))
    return false;
  while (true) {
    DominatorTree Dominators(F);
    LoopInfo Divided(Dominators);
    for (Loop *L : Divided)
      simplifyLoop(L, &Dominators, &Divided, nullptr, nullptr, nullptr, /*PreserveLCSSA=*/false);
    if (!divide(F, Divided))
      return true;
  }
}

char LoopsPerUniform::ID = 0;
static PassEntry<LoopsPerUniform> Entry("loops-per-uniform",
                                        "A loop for each way that uniforms choose");

FunctionPass *createLoopsPerUniformPass() { return new LoopsPerUniform; }

} // namespace zgpu
