/*
 * Tells which instructions exchange something between invocations, and builds, recognizes and
 * hides the ways out of loops. isWayOut knows the pattern that createWayOut writes, and isMeeting
 * asks it first, or the question of each way out would count as a vote. findRepeatedQuestions
 * starts from the loops and follows the calls in them. OpenedWays redirects the branches in its
 * constructor and puts them back in its destructor.
 */
#include "Foundation/Meetings.h"
#include "Foundation/Intrinsics.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

namespace zgpu {

bool isMeeting(const Instruction &I) {
  if (isWayOut(I))
    return false;
  if (I.isAtomic() || I.isVolatile() || isVolatileCall(I))
    return true;
  const unsigned ID = getIntrinsicID(&I);
  switch (ID) {
  case Intrinsic::tessaly_barrier:
  case Intrinsic::zgpu_work_group_barrier:
  case Intrinsic::zgpu_sub_group_barrier:
    return true;
  default:
    return Intrinsic::hasTrait(ID, Intrinsic::Subgroup) ||
           Intrinsic::hasTrait(ID, Intrinsic::Atomic);
  }
}

bool callsFunction(const Instruction &I) { return isa<CallBase>(I) && !getIntrinsicID(&I); }

bool mayMeet(const Instruction &I) { return isMeeting(I) || callsFunction(I); }

bool asksMemory(const Instruction &I) {
  // An atomic operation whose result nobody uses only tells something, so it is no question.
  return !I.use_empty() && I.mayReadFromMemory() && isMeeting(I);
}

SmallSetVector<Instruction *, 8> findRepeatedQuestions(Module &M) {
  SmallSetVector<Instruction *, 8> Questions;
  if (none_of(M, [](const Function &F) { return any_of(instructions(F), asksMemory); }))
    return Questions;
  SmallSetVector<Function *, 8> Repeated;
  // A function that a loop calls counts as repeated in all its blocks. Only direct calls are
  // followed.
  auto Repeat = [&](Instruction &I) {
    auto *Call = dyn_cast<CallBase>(&I);
    if (asksMemory(I))
      Questions.insert(&I);
    else if (Call && Call->getCalledFunction())
      Repeated.insert(Call->getCalledFunction());
  };
  for (Function &F : M)
    if (!F.isDeclaration())
      for (auto Blocks = scc_begin(&F); !Blocks.isAtEnd(); ++Blocks)
        if (Blocks.hasCycle())
          for (BasicBlock *Block : *Blocks)
            for_each(*Block, Repeat);
  // Repeated grows during this walk, so it goes by index and reads the size anew each time. As a
  // set it takes each function once, which also ends the walk for recursive calls.
  for (unsigned N = 0; N != Repeated.size(); ++N)
    for (Instruction &I : instructions(*Repeated[N]))
      Repeat(I);
  return Questions;
}

/// LLVM takes a call with operands that it doesn't know for one that may change memory. So each
/// access stays one, and keeps its place.
static constexpr StringLiteral VolatileBundle = "volatile";

bool isVolatileCall(const Instruction &I) {
  auto *Call = dyn_cast<CallBase>(&I);
  return Call && Call->getOperandBundle(VolatileBundle);
}

CallInst *makeVolatile(CallInst &Access) {
  // A call can't get a bundle after it is made, so a copy takes its place. Access is gone
  // afterwards, and callers must go on with the result.
  CallInst *New = CallInst::Create(
      &Access, OperandBundleDef(VolatileBundle.str(), ArrayRef<Value *>()), &Access);
  New->copyMetadata(Access);
  Access.replaceAllUsesWith(New);
  Access.eraseFromParent();
  return New;
}

bool isWayOut(const BasicBlock &Block) {
  auto *Branch = dyn_cast_or_null<BranchInst>(Block.getTerminator());
  if (!Branch || !Branch->isConditional() ||
      getIntrinsicID(Branch->getCondition()) != Intrinsic::zgpu_subgroup_bany)
    return false;
  auto *Question = cast<CallInst>(Branch->getCondition());
  // The answer must serve this branch alone; a vote that is used elsewhere, too, stays a meeting.
  return Question->getParent() == &Block && Question->hasOneUse() &&
         match(Question->getArgOperand(0), PatternMatch::m_One());
}

bool isWayOut(const Instruction &I) {
  const Instruction *Branch = I.getParent()->getTerminator();
  return isWayOut(*I.getParent()) &&
         (&I == Branch || &I == cast<BranchInst>(Branch)->getCondition());
}

// Block must not have a terminator yet, as both instructions go to its end. PHIs in Behind are
// left to the caller. Behind is successor 0 and First successor 1, which OpenedWays relies on.
BranchInst *createWayOut(BasicBlock &Block, BasicBlock &Behind, BasicBlock &First) {
  Function *Any = Intrinsic::getDeclaration(Block.getModule(), Intrinsic::zgpu_subgroup_bany);
  auto *Here = CallInst::Create(Any, ConstantInt::getTrue(Block.getContext()), "", &Block);
  for (PHINode &Phi : First.phis())
    Phi.addIncoming(UndefValue::get(Phi.getType()), &Block);
  return BranchInst::Create(&Behind, &First, Here, &Block);
}

CallInst *keepWhole(BasicBlock &Block) {
  Function *Mark = Intrinsic::getDeclaration(Block.getModule(), Intrinsic::sideeffect);
  CallInst *Call = CallInst::Create(Mark, "", &*Block.getFirstInsertionPt());
  Call->setCannotDuplicate();
  return Call;
}

void keepFirstBlock(BasicBlock &First) {
  // Any mark in the block is enough, so a second call adds nothing.
  if (none_of(First, [](auto &I) { return getIntrinsicID(&I) == Intrinsic::sideeffect; }))
    keepWhole(First);
}

void releaseFirstBlocks(Module &M) {
  Function *Mark = M.getFunction("llvm.sideeffect");
  if (!Mark)
    return;
  // This takes out all marks in the module, those of keepWhole included.
  while (!Mark->use_empty())
    cast<Instruction>(Mark->user_back())->eraseFromParent();
  Mark->eraseFromParent();
}

OpenedWays::OpenedWays(Function &F) {
  for (BasicBlock &Block : F) {
    if (!isWayOut(Block))
      continue;
    auto *Branch = cast<BranchInst>(Block.getTerminator());
    Branches.push_back({Branch, Branch->getSuccessor(1)});
    // PHIs stay even when they are empty, because the destructor goes through the same ones again.
    for (PHINode &Phi : Branch->getSuccessor(1)->phis())
      Values.push_back(Phi.removeIncomingValue(&Block, /*DeletePHIIfEmpty=*/false));
    // Block is about to reach this successor by two edges, and a PHI needs an entry for each.
    for (PHINode &Phi : Branch->getSuccessor(0)->phis())
      Phi.addIncoming(Constant::getNullValue(Phi.getType()), &Block);
    Branch->setSuccessor(1, Branch->getSuccessor(0));
  }
}

OpenedWays::~OpenedWays() {
  const auto *Next = Values.begin();
  for (const auto &[Branch, First] : Branches) {
    BasicBlock *const Block = Branch->getParent();
    // The value from before comes first among Block's entries, and the 0 was appended. So the
    // first is taken out and its value written over the one that is left.
    for (PHINode &Phi : Branch->getSuccessor(0)->phis()) {
      Value *const Own = Phi.removeIncomingValue(Block, /*DeletePHIIfEmpty=*/false);
      Phi.setIncomingValueForBlock(Block, Own);
    }
    Branch->setSuccessor(1, First);
    // Values come back in the order in which they were taken, branch by branch and PHI by PHI. If
    // First gained or lost a PHI in the meantime, all later ones would get the wrong value.
    for (PHINode &Phi : First->phis())
      Phi.addIncoming(*Next++, Block);
  }
}

} // namespace zgpu
