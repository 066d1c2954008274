/*
 * Walks each block once and rewrites instructions into forms that selection matches well.
 * visitBlock moves Cursor along, and visitInstruction tries the rules for an opcode until one
 * applies; instructions made on the way go through WL and are visited before the walk goes on.
 * Rules that delete an instruction must use eraseInstruction, which keeps WL, Cursor and Visited
 * valid. What was collected for a block is used at its end, and registers for globals are placed
 * after the last block.
 */
#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Analysis/LoopRounds.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InlineAsm.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

namespace zgpu {

Instruction *InstWorklist::pop() {
  while (!Queue.empty()) {
    auto [I, Ticket] = Queue.front();
    Queue.pop_front();
    auto Known = Tickets.find(I);
    if (Known == Tickets.end() || Known->second != Ticket)
      continue;
    Tickets.erase(Known);
    return I;
  }
  return nullptr;
}

/// All fibers but one leave the shader's beginning at once, so the preamble comes first.
static void movePreambleToFront(BasicBlock &Entry) {
  SmallVector<Instruction *, 1> Begins;
  for (Instruction &I : Entry)
    if (getIntrinsicID(&I) == Intrinsic::zgpu_preamble_begin)
      Begins.push_back(&I);
  // Moving in reverse keeps the order when there are several: the first one is moved last and ends
  // up in front. They are collected beforehand, since moving changes the list that is being
  // walked.
  for (Instruction *Begin : reverse(Begins))
    Begin->moveBefore(&Entry.front());
}

void ZGPUISelPrepare::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.addRequired<DominatorTreeWrapperPass>();
  if (!TM || !isOwnGraphicsModule(TM->getCompileOptions().ShaderKind)) // those have no arguments
    AU.addRequired<ScalarEvolutionOnDemand>();
  AU.addPreserved<DominatorTreeWrapperPass>();
}

bool ZGPUISelPrepare::runOnFunction(Function &F) {
  Module &M = *F.getParent();
  HasChanged = false;
  IsKernel = isKernelModule(&M);
  if (IsKernel || isOwnGraphicsModule(&M) || isForeignModule(&M)) {
    DT = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
    Evolution = getAnalysisIfAvailable<ScalarEvolutionOnDemand>();
    auto *Loops = getAnalysisIfAvailable<LoopInfoWrapperPass>();
    LI = Loops ? &Loops->getLoopInfo() : nullptr;
    const CallInst *PreambleBegin = findPreambleBeginEnd(F).first;
    PreambleBlock = PreambleBegin ? PreambleBegin->getParent() : nullptr;
    // These members outlive a function and hold pointers into it, so they must be emptied before
    // the next one.
    Addresses.clear();
    RematCandidates.clear();
    UniformGlobals.clear();
    BlockwiseArguments.clear();
    if (Evolution)
      findBlockwiseArguments(F);
    const bool IsSplit = SplitsAtBarriers && splitAtBarriers(F);
    for (BasicBlock &BB : F) // a block that is split goes on in the next one
      HasChanged |= visitBlock(BB);
    HasChanged |= placeUGPRAllocations();
    // Added after the walk on purpose: visitBlock counts operands of multiply-adds only while
    // HasChanged is false, and a split alone shouldn't stop that.
    HasChanged |= IsSplit;
  }
  if (HasChanged)
    movePreambleToFront(F.getEntryBlock());
  // From now on replaceValue lets combine calls follow the new value instead of giving them undef.
  M.getOrInsertNamedMetadata(ModuleName::IselprepareDone);
  return HasChanged;
}

/// Traversals of trees in assembly need other registers than calls do. The last one counts.
static void noteTraversal(const Instruction &I, const ZGPUTargetMachine &TM) {
  auto *Call = dyn_cast<CallInst>(&I);
  if (!Call)
    return;
  if (getIntrinsicID(Call) == Intrinsic::zgpu_ttu)
    TM.Facts.setTTUFromInlineAsm(false);
  if (auto *Assembly = dyn_cast<InlineAsm>(Call->getCalledOperand()))
    if (StringRef(Assembly->getAsmString()).contains("tree_traversal"))
      TM.Facts.setTTUFromInlineAsm(true);
}

bool ZGPUISelPrepare::visitBlock(BasicBlock &BB) {
  bool Changed = false;
  CombineCalls.clear();
  MadOperands.clear();
  Mads.clear();
  KernelArgGEPs.clear();
  for (Instruction *I = &BB.front(); I; I = Cursor) {
    Cursor = I->getNextNode();
    if (TM)
      noteTraversal(*I, *TM);
    // The rest of the block now stands in a new one, which the loop in runOnFunction reaches next.
    if (splitAndRecreate(*I)) {
      Changed = true;
      break;
    }
    Visited = I;
    bool ChangedHere = visitInstruction(*I);
    while (Instruction *Next = WL.pop())
      ChangedHere |= visitInstruction(*Next);
    Changed |= ChangedHere;
    if (!HasChanged && !Changed && Visited)
      countMadOperands(*I);
  }
  Changed |= orderMadOperands();
  Changed |= foldConstantLoads();
  // splitCombines stands first, so that it runs even when Changed is already true.
  return splitCombines(BB) || Changed;
}

bool ZGPUISelPrepare::visitInstruction(Instruction &I) {
  if (visitDead(I))
    return true;
  if (breakConstantExprOperands(I, Addresses, [this](Instruction *New) { WL.push(New); })) {
    WL.push(&I);
    return true;
  }
  switch (I.getOpcode()) {
  case Instruction::InsertElement:
    return InputVecToChain(cast<InsertElementInst>(I));
  case Instruction::ExtractElement:
    return visitExtract(cast<ExtractElementInst>(I));
  case Instruction::ShuffleVector:
    return visitShuffle(cast<ShuffleVectorInst>(I));
  case Instruction::Select:
    return visitVectorSelect(cast<SelectInst>(I)) || visitScalar(I);
  case Instruction::PHI:
    return visitVectorPHI(cast<PHINode>(I)) || visitScalarPHI(cast<PHINode>(I));
  case Instruction::Call:
    return visitLostQuestion(cast<CallInst>(I)) ||
           (isCreateMapCall(&I) ? visitCreateMap(cast<CallInst>(I))
                                : visitScalar(I) || sinkNegation(I));
  case Instruction::ICmp:
  case Instruction::FCmp:
    return visitScalar(I) || copyToReaders(I); // a branch takes the result of its own block at once
  case Instruction::Store:
    return storeToUniformRegs(cast<StoreInst>(I));
  case Instruction::FAdd:
  case Instruction::FSub:
  case Instruction::FMul:
    return combineSum(I);
  default:
    return visitScalar(I) || sinkNegation(I) || (isa<CastInst>(I) && visitCast(cast<CastInst>(I)));
  }
}

Value *ZGPUISelPrepare::simplify(Instruction &I, IRBuilder<> &B) {
  if (auto *Address = dyn_cast<GetElementPtrInst>(&I))
    return visitAddress(*Address, B);
  if (Value *New = visitUniformRegAccess(I, B))
    return New;
  const Type *Ty = I.getType();
  // Floats and halves pass through visitInteger too, and get to visitFloat only when it finds
  // nothing.
  if (Ty->isIntegerTy(32) || Ty->isIntegerTy(16) || Ty->isFloatTy() || Ty->isHalfTy())
    if (Value *New = visitInteger(I, B))
      return New;
  if (Ty->isFloatTy() || Ty->isHalfTy())
    return visitFloat(I, B);
  auto *Call = dyn_cast<CallInst>(&I);
  return Call && Ty->isIntegerTy() ? visitWorkItemID(*Call, B) : nullptr;
}

bool ZGPUISelPrepare::visitScalar(Instruction &I) {
  if (I.isTerminator() || I.getType()->isVoidTy())
    return false;
  IRBuilder<> B(&I);
  if (isa<FPMathOperator>(I))
    B.setFastMathFlags(I.getFastMathFlags());
  Instruction *Previous = I.getPrevNode();
  Value *New = simplify(I, B);
  if (!New)
    return false;
  for (Instruction *Made = Previous ? Previous->getNextNode() : &I.getParent()->front(); Made != &I;
       Made = Made->getNextNode())
    WL.push(Made);
  replaceUses(I, New);
  eraseDeadCombineAware(I);
  return true;
}

/// A vote that looked like a way out as long as it decided where to go. Who asks says yes himself.
bool ZGPUISelPrepare::visitLostQuestion(CallInst &Vote) {
  if (getIntrinsicID(&Vote) != Intrinsic::zgpu_subgroup_bany || isWayOut(Vote) ||
      !match(Vote.getArgOperand(0), PatternMatch::m_One()))
    return false;
  // Selects on the vote are resolved first; once the vote's uses are replaced, they could no
  // longer be found through it.
  for (User *U : Vote.users())
    if (auto *Choice = dyn_cast<SelectInst>(U); Choice && Choice->getCondition() == &Vote)
      replaceUses(*Choice, Choice->getTrueValue());
  replaceUses(Vote, ConstantInt::getTrue(Vote.getContext()));
  eraseInstruction(Vote);
  return true;
}

void ZGPUISelPrepare::eraseInstruction(Instruction &I) {
  // Without this, pop could hand out a pointer to the erased instruction.
  WL.remove(&I);
  if (Cursor == &I)
    Cursor = I.getNextNode();
  if (Visited == &I)
    Visited = nullptr;
  I.eraseFromParent();
}

char ZGPUISelPrepare::ID = 0;

static PassEntry<ZGPUISelPrepare> Entry("ZGPUISelPrepare", "ZGPU Instruction Selection Prepare");

// The constructor also accepts a null target machine. Then traversals aren't noted, and scalar
// evolution is required for shaders as well.
FunctionPass *createZGPUISelPreparePass(const ZGPUTargetMachine &TM, bool SplitsAtBarriers) {
  return new ZGPUISelPrepare(&TM, SplitsAtBarriers);
}

} // namespace zgpu
