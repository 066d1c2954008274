//===- WrittenElements.cpp - Elements that are written under a condition --===//
//
// An array in registers is a vector. Where a short branch writes one of its elements, the optimiser
// makes a choice between two arrays, which takes a copy and a select for each element:
//
//   if (c) a[i] = x;     %b = insertelement %a, %x, %i         %old = extractelement %a, %i
//                        %a2 = select %c, %b, %a          =>   %new = select %c, %x, %old
//                                                              %a2 = insertelement %a, %new, %i
//
// Both ways may write some elements. The index must be in range whatever the condition says, so
// this comes behind the limits for indices.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

/// Shorter vectors are copied as fast.
static constexpr unsigned MostCopied = 4;
/// On each way. More would take longer than copies do.
static constexpr unsigned MostWritten = 4;

namespace {

class WrittenElements : public FunctionPass {
public:
  static char ID;
  WrittenElements() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// What Array was before, as far as nobody else needs what became of it. It comes first itself.
static SmallVector<Value *, MostWritten + 1> getStates(Value *Array) {
  SmallVector<Value *, MostWritten + 1> States = {Array};
  while (States.size() <= MostWritten && isa<InsertElementInst>(Array) && Array->hasOneUse())
    States.push_back(Array = cast<InsertElementInst>(Array)->getOperand(0));
  return States;
}

/// Takes what somebody has read already.
static Value *readElement(Value *Array, Value *Index, Instruction &Before) {
  constexpr unsigned MostUsers = 32;
  unsigned Seen = 0;
  if (!isa<Constant>(Array))
    for (User *U : Array->users()) {
      if (++Seen > MostUsers)
        break;
      auto *Known = dyn_cast<ExtractElementInst>(U);
      if (Known && Known->getIndexOperand() == Index && Known->getParent() == Before.getParent() &&
          Known->comesBefore(&Before))
        return Known;
    }
  return IRBuilder<>(&Before).CreateExtractElement(Array, Index);
}

/// Returns the array with the chosen elements, or null when the two aren't made of the same one.
static Value *chooseElements(SelectInst &Choice) {
  const auto WhenTrue = getStates(Choice.getTrueValue()),
             WhenFalse = getStates(Choice.getFalseValue());
  const auto *Common =
      find_if(WhenTrue, [&](Value *State) { return is_contained(WhenFalse, State); });
  if (Common == WhenTrue.end())
    return nullptr;
  Value *Array = *Common;
  IRBuilder<> Builder(&Choice);
  for (const auto *Way : {&WhenTrue, &WhenFalse})
    for (Value *State : reverse(makeArrayRef(Way->begin(), find(*Way, *Common)))) {
      auto *Write = cast<InsertElementInst>(State);
      Value *Index = Write->getOperand(2), *New = Write->getOperand(1);
      Value *Old = readElement(Array, Index, Choice);
      const bool IsTrue = Way == &WhenTrue;
      Value *Element =
          Builder.CreateSelect(Choice.getCondition(), IsTrue ? New : Old, IsTrue ? Old : New);
      Array = Builder.CreateInsertElement(Array, Element, Index);
    }
  return Array;
}

bool WrittenElements::runOnFunction(Function &F) {
  SmallVector<WeakTrackingVH, 8> Unused;
  for (Instruction &I : instructions(F)) {
    auto *Choice = dyn_cast<SelectInst>(&I);
    auto *Vector = Choice ? dyn_cast<FixedVectorType>(Choice->getType()) : nullptr;
    if (!Vector || Vector->getNumElements() <= MostCopied ||
        Choice->getCondition()->getType()->isVectorTy())
      continue;
    if (Value *Array = chooseElements(*Choice)) {
      Choice->replaceAllUsesWith(Array);
      Unused.push_back(Choice);
    }
  }
  RecursivelyDeleteTriviallyDeadInstructions(Unused);
  return !Unused.empty();
}

char WrittenElements::ID = 0;

static PassEntry<WrittenElements> Entry("WrittenElements",
                                        "Elements that are written under a condition");

FunctionPass *createWrittenElements() { return new WrittenElements; }

} // namespace zgpu
