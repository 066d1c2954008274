//===- StepsLast.cpp - Loops step when nobody needs the old value any more ===//
//
// What a loop carries from round to round has one register, as long as the new value is
// made behind the last use of the old one. Otherwise each round ends with a move:
//
//   %next = lshr i32 %x, 1              %again = icmp ugt i32 %x, 1
//   %again = icmp ugt i32 %x, 1    =>   %next = lshr i32 %x, 1
//
// A step alone between a loop's last branch and its next round comes before the branch, which
// spares each round a jump:
//
//   loop: br %done, %exit, %step        loop: %next = add %x, 1
//   step: %next = add %x, 1        =>         br %done, %exit, %loop
//         br %loop
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class StepsLast : public FunctionPass {
public:
  static char ID;
  StepsLast() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (BasicBlock &BB : make_early_inc_range(F))
      Changed |= foldLatch(BB);
    for (BasicBlock &BB : F)
      for (PHINode &Phi : BB.phis())
        for (Value *V : Phi.incoming_values())
          if (Instruction *Step = getStep(Phi, V))
            if (Instruction *Last = findLastUse(Phi, *Step))
              Moves[Step] = Last;
    // Only now, because each move makes LLVM count the instructions of a block again. Behind a step
    // that moves itself, this one would come too late for its users.
    for (auto [Step, Last] : Moves)
      if (!Moves.count(Last))
        Step->moveAfter(Last);
    Changed |= !Moves.empty();
    Moves.clear();
    return Changed;
  }

private:
  /// Vectors are put together in the registers of their elements.
  static bool isWork(const Instruction &I) {
    return !I.isTerminator() && !isa<InsertElementInst, ExtractElementInst, BitCastInst>(I);
  }

  /// In registers, an element that an array doesn't have is another value. The branch may be all
  /// that keeps the loop from it.
  static bool choosesElement(const Instruction &I) {
    return isa<InsertElementInst, ExtractElementInst>(I) &&
           !isa<Constant>(I.getOperand(I.getNumOperands() - 1));
  }

  static bool foldLatch(BasicBlock &Latch) {
    constexpr unsigned MostSteps = 2;
    BasicBlock *Last = Latch.getSinglePredecessor(), *Header = Latch.getSingleSuccessor();
    auto *Branch = Last ? dyn_cast<BranchInst>(Last->getTerminator()) : nullptr;
    if (!Branch || !Branch->isConditional() || Branch->getMetadata(ModuleName::PreserveCfg) ||
        !Header || Header == &Latch || isa<PHINode>(Latch.front()) ||
        count_if(Latch, isWork) > MostSteps || is_contained(successors(Last), Header) ||
        !all_of(Latch, [](const Instruction &I) {
          return I.isTerminator() || (isSafeToSpeculativelyExecute(&I) && !choosesElement(I));
        }))
      return false;
    // Only a loop goes back to where its own value comes from.
    const bool IsStep = any_of(Header->phis(), [&](const PHINode &Phi) {
      auto *Step = dyn_cast<Instruction>(Phi.getIncomingValueForBlock(&Latch));
      return Step && Step->getParent() == &Latch && is_contained(Step->operands(), &Phi);
    });
    if (!IsStep)
      return false;
    Last->getInstList().splice(Branch->getIterator(), Latch.getInstList(), Latch.begin(),
                               Latch.getTerminator()->getIterator());
    Branch->replaceSuccessorWith(&Latch, Header);
    Header->replacePhiUsesWith(&Latch, Last);
    Latch.eraseFromParent();
    return true;
  }

  /// V if it is made of the loop's value alone.
  static Instruction *getStep(const PHINode &Phi, Value *V) {
    auto *Step = dyn_cast<Instruction>(V);
    if (!Step || !isa<BinaryOperator, GetElementPtrInst>(Step) ||
        !is_contained(Step->operands(), &Phi))
      return nullptr;
    auto LivesOn = [&](const Value *Operand) {
      auto *I = dyn_cast<Instruction>(Operand);
      return !I || I == &Phi || I->getParent() != Step->getParent();
    };
    return all_of(Step->operands(), LivesOn) ? Step : nullptr;
  }

  /// The last use of the loop's value behind its step. Null when there is none, or when somebody
  /// needs the new value before.
  static Instruction *findLastUse(const PHINode &Phi, const Instruction &Step) {
    auto IsBehindStep = [&](const User *U) {
      auto *I = cast<Instruction>(U);
      return I->getParent() == Step.getParent() && !isa<PHINode>(I) && Step.comesBefore(I);
    };
    Instruction *Last = nullptr;
    for (const User *U : Phi.users())
      if (IsBehindStep(U) && (!Last || Last->comesBefore(cast<Instruction>(U))))
        Last = const_cast<Instruction *>(cast<Instruction>(U));
    if (!Last || Last->isTerminator())
      return nullptr;
    for (const User *U : Step.users())
      if (IsBehindStep(U) && !Last->comesBefore(cast<Instruction>(U)))
        return nullptr;
    return Last;
  }

  MapVector<Instruction *, Instruction *> Moves;
};

} // namespace

char StepsLast::ID = 0;

static PassEntry<StepsLast> Entry("zgpu-steps-last", "Steps of loops behind the old value's uses");

FunctionPass *createStepsLast() { return new StepsLast; }

} // namespace zgpu
