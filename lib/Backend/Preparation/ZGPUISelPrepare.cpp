#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/Module.h"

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
  for (Instruction *Begin : reverse(Begins))
    Begin->moveBefore(&Entry.front());
}

bool ZGPUISelPrepare::runOnFunction(Function &F) {
  Module &M = *F.getParent();
  bool Changed = false;
  if (isShaderLangPair7(&M) || isShaderLangElement1Equal15(&M) || isShaderLangElement1InMask(&M))
    for (BasicBlock &BB : F)
      Changed |= visitBlock(BB);
  if (Changed)
    movePreambleToFront(F.getEntryBlock());
  M.getOrInsertNamedMetadata("zgpu.iselprepare.done");
  return Changed;
}

bool ZGPUISelPrepare::visitBlock(BasicBlock &BB) {
  bool Changed = false;
  CombineCalls.clear();
  for (Instruction *I = &BB.front(); I; I = Cursor) {
    Cursor = I->getNextNode();
    WL.push(I);
    while (Instruction *Next = WL.pop())
      Changed |= visitInstruction(*Next);
  }
  return splitCombines(BB) || Changed;
}

bool ZGPUISelPrepare::visitInstruction(Instruction &I) {
  if (visitDead(I))
    return true;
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
    return visitVectorPHI(cast<PHINode>(I));
  case Instruction::Call:
    return Intrinsic::isCreateMapIntrinsic(getIntrinsicID(&I)) ? visitCreateMap(cast<CallInst>(I))
                                                               : visitScalar(I);
  default:
    return visitScalar(I);
  }
}

void ZGPUISelPrepare::eraseInstruction(Instruction &I) {
  WL.remove(&I);
  if (Cursor == &I)
    Cursor = I.getNextNode();
  I.eraseFromParent();
}

char ZGPUISelPrepare::ID = 0;

static PassEntry<ZGPUISelPrepare> Entry("ZGPUISelPrepare", "ZGPU Instruction Selection Prepare");

FunctionPass *createZGPUISelPreparePass() { return new ZGPUISelPrepare; }

} // namespace zgpu
