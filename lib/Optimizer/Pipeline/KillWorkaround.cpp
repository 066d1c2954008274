//===- KillWorkaround.cpp - Kills only where every invocation comes by ----===//
//
// For hardware on which a kill inside a branch or loop goes wrong. The branch only notes that the
// invocation is to be killed; the kill itself runs where all ways have met again:
//
//     br %thin, %drop, %go                     br %thin, %drop, %go
//   drop:                                    drop:
//     kill(true)                        =>     store true, %killed
//     br %go                                   br %go
//   go:                                      go:
//     ...                                      kill(load %killed)
//
// Until then a killed invocation runs on, so each write to global memory is put behind a test of
// a flag that says whether it is still alive. What a skipped atomic would return is 0.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static cl::opt<bool> LoopsOnly("kill-workaround-loops-only", cl::Hidden, cl::init(false),
                               cl::desc("Kills outside loops stay where they are"));

static constexpr char DiscardFlagName[] = "__tessaly_Discard";

/// Flag becomes true where Condition is, in front of Kill.
static void noteKill(CallInst &Kill, Value &Flag) {
  IRBuilder<> Builder(&Kill);
  Value *Condition = Kill.getArgOperand(0);
  if (!match(Condition, m_One()))
    Condition = Builder.CreateOr(Builder.CreateLoad(Builder.getInt1Ty(), &Flag), Condition);
  Builder.CreateStore(Condition, &Flag);
}

/// SideEffect only runs while Flag is false.
static void wrapSideEffect(Instruction &SideEffect, Value &Flag) {
  BasicBlock *Before = SideEffect.getParent();
  BasicBlock *Wrapped = Before->splitBasicBlock(&SideEffect, "_wrapBB");
  BasicBlock *Next = Wrapped->splitBasicBlock(SideEffect.getNextNode(), "_wrapNextBB");

  Instruction *OldBranch = Before->getTerminator();
  IRBuilder<> Builder(OldBranch);
  Builder.CreateCondBr(Builder.CreateLoad(Builder.getInt1Ty(), &Flag), Next, Wrapped);
  OldBranch->eraseFromParent();

  if (SideEffect.use_empty())
    return;
  Builder.SetInsertPoint(Next, Next->getFirstInsertionPt());
  PHINode *Result = Builder.CreatePHI(SideEffect.getType(), 2, "potentially_skipped_value");
  SideEffect.replaceAllUsesWith(Result);
  Result->addIncoming(Constant::getNullValue(SideEffect.getType()), Before);
  Result->addIncoming(&SideEffect, Wrapped);
}

namespace {

class OpenGLKillWorkaround : public FunctionPass {
public:
  static char ID;
  OpenGLKillWorkaround() : FunctionPass(ID) {}

  StringRef getPassName() const override { return "OpenGL Kill Workaround Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<PostDominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  void findMainline(BasicBlock &Entry);
  BasicBlock &getMainlineBehind(BasicBlock &Block) const;
  void moveKill(CallInst &Kill);

  const PostDominatorTree *PostDominators = nullptr;
  const LoopInfo *Loops = nullptr;
  /// The blocks outside loops that every invocation passes, and the variables that say whether one
  /// is to be killed there.
  DenseMap<const BasicBlock *, AllocaInst *> Mainline;
};

} // namespace

void OpenGLKillWorkaround::findMainline(BasicBlock &Entry) {
  Mainline.clear();
  for (const DomTreeNode *Node = PostDominators->getNode(&Entry); Node && Node->getBlock();
       Node = Node->getIDom())
    if (!Loops->getLoopFor(Node->getBlock()))
      Mainline[Node->getBlock()] = nullptr;
}

BasicBlock &OpenGLKillWorkaround::getMainlineBehind(BasicBlock &Block) const {
  const DomTreeNode *curNode = PostDominators->getNode(&Block);
  assert(curNode && "can't find dom node for current BB!");
  const DomTreeNode *postDomNode = curNode->getIDom();
  while (postDomNode && !Mainline.count(postDomNode->getBlock()))
    postDomNode = postDomNode->getIDom();
  assert(postDomNode && "No mainline BB is found");
  return *postDomNode->getBlock();
}

void OpenGLKillWorkaround::moveKill(CallInst &Kill) {
  BasicBlock &Target = getMainlineBehind(*Kill.getParent());
  AllocaInst *&IsKilled = Mainline[&Target];
  if (IsKilled) {
    noteKill(Kill, *IsKilled);
    Kill.eraseFromParent();
    return;
  }
  BasicBlock &Entry = Kill.getFunction()->getEntryBlock();
  IRBuilder<> Builder(&Entry, Entry.begin());
  IsKilled = Builder.CreateAlloca(Builder.getInt1Ty());
  Builder.SetInsertPoint(Entry.getTerminator());
  Builder.CreateStore(Builder.getFalse(), IsKilled);
  noteKill(Kill, *IsKilled);

  Builder.SetInsertPoint(&Target, Target.getFirstInsertionPt());
  LoadInst *Condition = Builder.CreateLoad(Builder.getInt1Ty(), IsKilled);
  Kill.setArgOperand(0, Condition);
  Kill.moveAfter(Condition);
}

/// A new flag that is false when the shader begins.
static GlobalVariable *createDiscardFlag(Function &F) {
  IRBuilder<> Builder(F.getContext());
  auto *Flag = new GlobalVariable(*F.getParent(), Builder.getInt1Ty(), /*isConstant=*/false,
                                  GlobalValue::PrivateLinkage, Builder.getFalse(), DiscardFlagName);
  Flag->setAlignment(Align(4));
  BasicBlock &Entry = F.getEntryBlock();
  Builder.SetInsertPoint(
      &*find_if(Entry, [](const Instruction &I) { return !isa<AllocaInst>(I); }));
  Builder.CreateStore(Builder.getFalse(), Flag);
  return Flag;
}

bool OpenGLKillWorkaround::runOnFunction(Function &F) {
  if (F.getName() != ModuleName::Main || !F.getParent()->getFunction("llvm.zgpu.kill"))
    return false;
  PostDominators = &getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree();
  Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  findMainline(F.getEntryBlock());

  SmallVector<CallInst *, 8> Kills;
  SmallVector<Instruction *, 16> SideEffects;
  for (Instruction &I : instructions(F)) {
    const BasicBlock *Block = I.getParent();
    if (getIntrinsicID(&I) == Intrinsic::zgpu_kill) {
      if (LoopsOnly ? Loops->getLoopFor(Block) != nullptr : !Mainline.count(Block))
        Kills.push_back(cast<CallInst>(&I));
    } else if (writesGlobalMemory(&I))
      SideEffects.push_back(&I);
  }
  // Without a moved kill nobody runs on who shouldn't.
  if (Kills.empty())
    return false;

  GlobalVariable *Flag = SideEffects.empty()
                             ? F.getParent()->getGlobalVariable(DiscardFlagName, true)
                             : createDiscardFlag(F);
  for (CallInst *Kill : Kills) {
    if (Flag)
      noteKill(*Kill, *Flag);
    moveKill(*Kill);
  }
  for (Instruction *SideEffect : SideEffects)
    wrapSideEffect(*SideEffect, *Flag);
  return true;
}

char OpenGLKillWorkaround::ID = 0;
static PassEntry<OpenGLKillWorkaround> Entry("OpenGLKillWorkaround", "Kill Instruction Workaround");

} // namespace zgpu
