//===- StepsLast.cpp - Loops step when nobody needs the old value any more ===//
//
// What a loop carries from round to round has one register, as long as the new value is
// made behind the last use of the old one. Otherwise each round ends with a move:
//
//   %next = lshr i32 %x, 1              %again = icmp ugt i32 %x, 1
//   %again = icmp ugt i32 %x, 1    =>   %next = lshr i32 %x, 1
//
// Loop strength reduction leaves (%x + 1) - 1 where it found %x. That becomes %x again.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class StepsLast : public FunctionPass {
public:
  static char ID;
  StepsLast() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (BasicBlock &BB : F)
      for (PHINode &Phi : BB.phis())
        for (Value *V : Phi.incoming_values())
          if (Instruction *Step = getStep(Phi, V)) {
            Changed |= restoreOldValue(Phi, *Step);
            if (Instruction *Last = findLastUse(Phi, *Step))
              Moves[Step] = Last;
          }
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

  static bool restoreOldValue(PHINode &Phi, Instruction &Step) {
    const APInt *By, *Back;
    if (!match(&Step, m_Add(m_Specific(&Phi), m_APInt(By))))
      return false;
    SmallVector<Instruction *, 2> Restored;
    for (User *U : Step.users())
      if (match(U, m_Add(m_Specific(&Step), m_APInt(Back))) && *Back == -*By &&
          cast<Instruction>(U)->getParent() == Step.getParent())
        Restored.push_back(cast<Instruction>(U));
    for (Instruction *I : Restored) {
      I->replaceAllUsesWith(&Phi);
      I->eraseFromParent();
    }
    return !Restored.empty();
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
