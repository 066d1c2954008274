#include "Frontend/Builder/Rounds.h"
#include "Foundation/Meetings.h"
#include "Frontend/Builder/SharedAccesses.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

using BlockSet = SmallSetVector<BasicBlock *, 16>;

/// Blocks in which invocations meet, by themselves or in a function that is called there. Partial
/// gets the calls of functions in which perhaps not all do.
static SmallPtrSet<const BasicBlock *, 16>
findMeetings(const Module &M, SmallPtrSetImpl<const BasicBlock *> &Partial) {
  SmallPtrSet<const BasicBlock *, 16> Blocks;
  SmallSetVector<const Function *, 8> Functions;
  auto Add = [&](const Instruction &I) {
    Blocks.insert(I.getParent());
    Functions.insert(I.getFunction());
  };
  for (const Function &F : M)
    for (const Instruction &I : instructions(F))
      if (zgpu::isMeeting(I))
        Add(I);
  for (unsigned N = 0; N != Functions.size(); ++N)
    for (const User *U : Functions[N]->users())
      if (auto *Call = dyn_cast<CallBase>(U))
        Add(*Call);
  for (bool Changed = true; std::exchange(Changed, false);)
    for (const Function *F : Functions)
      if (any_of(*F, [&](const BasicBlock &Block) {
            return Block.getTerminator()->getNumSuccessors() > 1 || Partial.count(&Block);
          }))
        for (const User *U : F->users())
          if (auto *Call = dyn_cast<CallBase>(U))
            Changed |= Partial.insert(Call->getParent()).second;
  return Blocks;
}

/// All that the source has in the loop, also what doesn't lead back.
static BlockSet collectBody(const SourceLoop &L, const DominatorTree &Tree) {
  auto *First = cast<BasicBlock>(L.First);
  BlockSet Body;
  Body.insert(First);
  for (unsigned N = 0; N != Body.size(); ++N)
    for (BasicBlock *Next : successors(Body[N]))
      if (Next != L.Behind && Next != L.End && Tree.dominates(First, Next))
        Body.insert(Next);
  return Body;
}

/// Is there something that not all rounds do? Only that can end up behind the loop.
static bool hasMeetingOfSomeRounds(const BlockSet &Body, const DominatorTree &Tree,
                                   const SmallPtrSetImpl<const BasicBlock *> &Meetings,
                                   const SmallPtrSetImpl<const BasicBlock *> &Partial) {
  SmallVector<BasicBlock *, 2> Latches;
  for (BasicBlock *From : predecessors(Body[0]))
    if (Body.count(From))
      Latches.push_back(From);
  return !Latches.empty() && any_of(Body, [&](const BasicBlock *Block) {
    return Meetings.count(Block) &&
           (Partial.count(Block) || !all_of(Latches, [&](const BasicBlock *Latch) {
              return Tree.dominates(Block, Latch);
            }));
  });
}

static void closeWaysOut(const SourceLoop &L, const BlockSet &Body) {
  for (BasicBlock *Block : Body)
    for (Value *Outside : {static_cast<Value *>(L.Behind), static_cast<Value *>(L.End)}) {
      auto *Next = cast_or_null<BasicBlock>(Outside);
      if (!Next || !is_contained(successors(Block), Next))
        continue;
      BasicBlock *WayOut = BasicBlock::Create(Next->getContext(), "", Next->getParent(), Next);
      Block->getTerminator()->replaceSuccessorWith(Next, WayOut);
      Next->replacePhiUsesWith(Block, WayOut);
      zgpu::createWayOut(*WayOut, *Next, *Body[0]);
    }
}

/// When each first round does, this is no loop in the end, and only loops around can keep its work.
static bool mayReturn(const SourceLoop &L, const BlockSet &Body) {
  return L.End && any_of(Body, [&](BasicBlock *Block) {
           return is_contained(successors(Block), cast<BasicBlock>(L.End));
         });
}

/// Where I reads or writes: variables, or null for memory without a name. Functions that are called
/// may know the global variables, which then count as such memory.
static SmallVector<const Value *, 4> getPlaces(const Instruction &I, bool FunctionsKnowGlobals) {
  SmallVector<const Value *, 4> Places;
  for (const Value *Operand : I.operands()) {
    if (!Operand->getType()->isPointerTy() || isa<Function>(Operand))
      continue;
    const Value *Place = getUnderlyingObject(Operand, /*MaxLookup=*/0);
    const bool HasName =
        isa<AllocaInst, Argument>(Place) || (isa<GlobalVariable>(Place) && !FunctionsKnowGlobals);
    Places.push_back(HasName ? Place : nullptr);
  }
  if (Places.empty() || zgpu::callsFunction(I))
    Places.push_back(nullptr);
  return Places;
}

/// Do inner loops leave something by which the rounds of this loop choose their way? Then who has
/// done their work may have a way of his own, that only leads out.
static bool isLedByInnerLoops(const BlockSet &Body,
                              const SmallPtrSetImpl<const BasicBlock *> &Inner) {
  if (none_of(Body, [&](const BasicBlock *Block) { return Inner.count(Block); }))
    return false;
  const bool CallsFunctions =
      any_of(Body, [](const BasicBlock *Block) { return any_of(*Block, zgpu::callsFunction); });
  SmallSetVector<const Instruction *, 32> Led; // by inner loops, or a part of them
  DenseMap<const Value *, SmallVector<const Instruction *, 2>> Readers;
  for (const BasicBlock *Block : Body)
    for (const Instruction &I : *Block)
      if (Inner.count(Block))
        Led.insert(&I);
      else if (I.mayReadFromMemory())
        for (const Value *Place : getPlaces(I, CallsFunctions))
          Readers[Place].push_back(&I);

  for (unsigned N = 0; N != Led.size(); ++N) {
    const Instruction &I = *Led[N];
    if (I.isTerminator() && !Inner.count(I.getParent()))
      return true;
    for (const User *U : I.users())
      if (Body.count(const_cast<BasicBlock *>(cast<Instruction>(U)->getParent())))
        Led.insert(cast<Instruction>(U));
    if (!I.mayWriteToMemory())
      continue;
    for (const Value *Place : getPlaces(I, CallsFunctions)) {
      const auto Found = Readers.find(Place);
      if (Found == Readers.end())
        continue;
      Led.insert(Found->second.begin(), Found->second.end());
      Readers.erase(Found);
    }
  }
  return false;
}

/// A return leaves inner loops first.
void keepRoundsInside(Module &M, ArrayRef<SourceLoop> Loops) {
  if (Loops.empty())
    return;
  shareAccesses(M, Loops);
  SmallPtrSet<const BasicBlock *, 16> Partial, Meetings = findMeetings(M, Partial);
  if (Meetings.empty())
    return;
  const Function *Known = nullptr;
  DominatorTree Tree;
  SmallPtrSet<const BasicBlock *, 16> Inner, MeetingsOfInner; // of loops that count as a step
  for (const SourceLoop &L : reverse(Loops)) {
    if (!L.First)
      continue;
    Function *F = cast<BasicBlock>(L.First)->getParent();
    if (F != std::exchange(Known, F))
      Tree.recalculate(*F);
    const BlockSet Body = collectBody(L, Tree);
    if (isLedByInnerLoops(Body, Inner))
      for (const BasicBlock *Block : Body)
        if (MeetingsOfInner.erase(Block))
          Meetings.insert(Block);
    if (hasMeetingOfSomeRounds(Body, Tree, Meetings, Partial))
      closeWaysOut(L, Body);
    else if (mayReturn(L, Body))
      continue;
    // For a loop around, all of this is one step of its round.
    bool IsStep = false;
    for (const BasicBlock *Block : Body)
      if (Meetings.erase(Block)) {
        MeetingsOfInner.insert(Block);
        IsStep = true;
      }
    if (IsStep) {
      Meetings.insert(Body[0]);
      Inner.insert(Body.begin(), Body.end());
    }
  }
}

} // namespace zcc
