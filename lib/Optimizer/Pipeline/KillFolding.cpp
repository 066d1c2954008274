//===- KillFolding.cpp - Discards without a branch ------------------------===//
//
// `if (alpha < 0.5) discard;` needs no branch, since the GPU's kill takes a condition:
//
//     br %thin, %drop, %go                     kill(%thin)
//   drop:                                =>    br %go
//     kill(true)
//     br %go
//
// Acts when all of these hold:
//   1. the block of the kill has one predecessor, which decides between it and the block behind it;
//   2. everything else in the block may also run for other fragments, and costs less than a branch;
//   3. nobody has asked for the branch to stay.
//
// An invocation of a geometry shader that emits no vertex is killed where it ends. It has no
// neighbours either, so nothing is computed for its outputs.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/InstructionKinds.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Instructions. A branch waits six cycles for its condition.
static constexpr unsigned MostSpeculated = 8;

/// The branch that decides whether the block of Kill runs, when it can go; else null.
static BranchInst *findRemovableBranch(const CallInst &Kill) {
  const BasicBlock *Block = Kill.getParent();
  const BasicBlock *Head = Block->getSinglePredecessor();
  const BasicBlock *Next = Block->getSingleSuccessor();
  auto *Branch = Head ? dyn_cast<BranchInst>(Head->getTerminator()) : nullptr;
  if (!Branch || !Branch->isConditional() || !Next || Next == Block || Next == Head ||
      Branch->getMetadata(ModuleName::PreserveCfg) ||
      (Branch->getSuccessor(0) != Next && Branch->getSuccessor(1) != Next))
    return nullptr;
  unsigned Speculated = count_if(Next->phis(), [&](const PHINode &Phi) {
    return Phi.getIncomingValueForBlock(Block) != Phi.getIncomingValueForBlock(Head);
  });
  for (const Instruction &I : *Block) {
    if (&I == &Kill || I.isTerminator() || I.isDebugOrPseudoInst())
      continue;
    if (isa<PHINode>(I) || ++Speculated > MostSpeculated || !isSafeToSpeculativelyExecute(&I))
      return nullptr;
  }
  return const_cast<BranchInst *>(Branch);
}

/// The block of Kill becomes a part of the one with Branch.
static void foldIntoBranch(CallInst &Kill, BranchInst &Branch) {
  BasicBlock *Head = Branch.getParent(), *Block = Kill.getParent();
  BasicBlock *Next = Block->getSingleSuccessor();
  IRBuilder<> Builder(&Branch);
  Value *IsTaken = Branch.getCondition();
  if (Branch.getSuccessor(0) == Next)
    IsTaken = match(IsTaken, m_Not(m_Value())) ? cast<User>(IsTaken)->getOperand(0)
                                               : Builder.CreateNot(IsTaken);
  Head->getInstList().splice(Branch.getIterator(), Block->getInstList(), Block->begin(),
                             Block->getTerminator()->getIterator());
  for (PHINode &Phi : Next->phis()) {
    Value *Taken = Phi.getIncomingValueForBlock(Block),
          *Passed = Phi.getIncomingValueForBlock(Head);
    Phi.removeIncomingValue(Block, /*DeletePHIIfEmpty=*/false);
    if (Taken != Passed)
      Phi.setIncomingValueForBlock(Head, Builder.CreateSelect(IsTaken, Taken, Passed));
  }
  Builder.SetInsertPoint(&Kill);
  Value *Condition = Kill.getArgOperand(0);
  // The condition of a nested kill may be poison where the block wouldn't run.
  Kill.setArgOperand(0, match(Condition, m_One()) ? IsTaken
                                                  : Builder.CreateLogicalAnd(IsTaken, Condition));
  Builder.SetInsertPoint(&Branch);
  Builder.CreateBr(Next);
  Branch.eraseFromParent();
  Block->eraseFromParent();
  MergeBlockIntoPredecessor(Next); // so that the kill can go on upwards
}

/// Is the invocation that comes from Way killed, as far as anybody knows?
static bool isKilled(const CallInst &Kill, const BasicBlock &Way) {
  auto GetValue = [&](Value *V) { return V->DoPHITranslation(Kill.getParent(), &Way); };
  Value *Condition = GetValue(Kill.getArgOperand(0));
  if (auto *Compare = dyn_cast<ICmpInst>(Condition))
    Condition =
        SimplifyICmpInst(Compare->getPredicate(), GetValue(Compare->getOperand(0)),
                         GetValue(Compare->getOperand(1)), Kill.getModule()->getDataLayout());
  return Condition && match(Condition, m_One());
}

/// What killed invocations need in the last block, too: until the kill others see what they do, and
/// behind it they still read memory, but not at just any place.
static SmallPtrSet<const Value *, 16> findNeeded(const CallInst &Kill) {
  SmallPtrSet<const Value *, 16> Needed;
  bool IsBehind = true;
  for (const Instruction &I : reverse(*Kill.getParent())) {
    IsBehind &= &I != &Kill;
    if (auto *Store = dyn_cast<StoreInst>(&I); Store && IsBehind)
      Needed.insert(Store->getPointerOperand());
    else if (Needed.count(&I) || I.mayReadOrWriteMemory() ||
             (isa<CallInst>(I) && !isALUInstruction(I)))
      Needed.insert(I.op_begin(), I.op_end());
  }
  return Needed;
}

/// What the last block gets for the outputs of invocations that it kills may be anything.
static bool forgetOutputsOfKilled(const CallInst &Kill) {
  BasicBlock &Last = const_cast<BasicBlock &>(*Kill.getParent());
  if (!isa<ReturnInst>(Last.getTerminator()))
    return false;
  const auto Needed = findNeeded(Kill);
  bool Changed = false;
  for (const BasicBlock *Way : predecessors(&Last)) {
    if (!isKilled(Kill, *Way))
      continue;
    for (PHINode &Phi : Last.phis()) {
      if (Needed.count(&Phi) || isa<Constant>(Phi.getIncomingValueForBlock(Way)))
        continue;
      Phi.setIncomingValueForBlock(Way, UndefValue::get(Phi.getType()));
      Changed = true;
    }
  }
  return Changed;
}

namespace {

class KillFolding : public FunctionPass {
public:
  static char ID;
  KillFolding() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Fold kills into branches"; }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool KillFolding::runOnFunction(Function &F) {
  const Function *Kill = F.getParent()->getFunction("llvm.zgpu.kill");
  if (!Kill)
    return false;
  SmallVector<CallInst *, 8> Kills;
  for (User *U : const_cast<Function *>(Kill)->users())
    if (auto *Call = dyn_cast<CallInst>(U); Call && Call->getFunction() == &F)
      Kills.push_back(Call);
  bool Changed = false;
  if (getShaderLangFirstElement(F.getParent()) == ShaderType::Geometry)
    for (const CallInst *Call : Kills)
      Changed |= forgetOutputsOfKilled(*Call);
  for (CallInst *Call : Kills)
    while (BranchInst *Branch = findRemovableBranch(*Call)) {
      foldIntoBranch(*Call, *Branch);
      Changed = true;
    }
  return Changed;
}

char KillFolding::ID = 0;
static PassEntry<KillFolding> Entry("kill-merge", "Fold kills into branches");

FunctionPass *createKillFoldingPass() { return new KillFolding(); }

} // namespace zgpu
