//===- PrivateCopies.cpp - Copies of variables that are only read ---------===//
//
// A function has its own copy of each variable that it is called with. For an array in private
// memory that may take longer than all that the function does:
//
//   memcpy(parameter, a, 1200)        =>
//   x = parameter[i]                      x = a[i]
//
// The copy goes when
//   1. nothing else writes to it, and it is as large as the variable;
//   2. it is made on each way to a read;
//   3. nothing writes to the variable between the copy and a read;
//   4. nobody else has the address of either.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned MostUses = 512;
/// Instructions between a copy and what reads it.
static constexpr unsigned MostBetween = 16'384;

namespace {

/// What happens to a variable of the function.
struct VariableUses {
  SmallVector<Instruction *, 16> Reads, Writes;
  bool IsKnown = true;

  explicit VariableUses(AllocaInst &Variable) {
    SmallVector<Value *, 16> Addresses = {&Variable};
    unsigned Seen = 0;
    while (!Addresses.empty() && IsKnown)
      for (Use &U : Addresses.pop_back_val()->uses()) {
        auto *I = cast<Instruction>(U.getUser());
        auto *Copy = dyn_cast<MemCpyInst>(I);
        auto *Mark = dyn_cast<IntrinsicInst>(I);
        if (isa<GetElementPtrInst, BitCastInst>(I))
          Addresses.push_back(I);
        else if (isa<LoadInst>(I) || (Copy && &Copy->getRawSourceUse() == &U))
          Reads.push_back(I);
        else if ((isa<StoreInst>(I) && U.getOperandNo() == StoreInst::getPointerOperandIndex()) ||
                 (Copy && &Copy->getRawDestUse() == &U) || (Mark && Mark->isLifetimeStartOrEnd()))
          Writes.push_back(I);
        else
          IsKnown = false;
        IsKnown &= ++Seen <= MostUses;
      }
  }
};

class PrivateCopies : public FunctionPass {
public:
  static char ID;
  PrivateCopies() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// Does one of the writes lie on a way from a copy to a read, or a read where no copy was made?
/// Most reads are close to one, so this goes up from them.
static bool changesBehind(ArrayRef<MemCpyInst *> Copies, ArrayRef<Instruction *> Reads,
                          ArrayRef<Instruction *> Writes) {
  const SmallPtrSet<const Instruction *, 16> IsCopy(Copies.begin(), Copies.end()),
      IsRead(Reads.begin(), Reads.end()), IsWrite(Writes.begin(), Writes.end());
  SmallPtrSet<const BasicBlock *, 16> Visited;
  SmallVector<const Instruction *, 16> Worklist(Reads.begin(), Reads.end());
  unsigned Seen = 0;
  while (!Worklist.empty()) {
    const Instruction *I = Worklist.pop_back_val();
    const BasicBlock &Block = *I->getParent();
    for (I = I->getPrevNode(); I; I = I->getPrevNode()) {
      if (IsWrite.count(I) || ++Seen > MostBetween)
        return true;
      if (IsCopy.count(I) || IsRead.count(I))
        break; // others go on from there
    }
    if (I)
      continue;
    if (pred_empty(&Block))
      return true;
    for (const BasicBlock *Before : predecessors(&Block))
      if (Visited.insert(Before).second)
        Worklist.push_back(Before->getTerminator());
  }
  return false;
}

/// Several calls may share the variable.
static bool replaceByOriginal(AllocaInst &Variable) {
  const VariableUses Uses(Variable);
  const DataLayout &DL = Variable.getModule()->getDataLayout();
  const uint64_t Size = DL.getTypeStoreSize(Variable.getAllocatedType()).getFixedSize();
  AllocaInst *Original = nullptr;
  SmallVector<MemCpyInst *, 4> Copies;
  for (Instruction *Write : Uses.Writes) {
    if (Write->isLifetimeStartOrEnd())
      continue;
    auto *Copy = dyn_cast<MemCpyInst>(Write);
    auto *Source = Copy ? dyn_cast<AllocaInst>(Copy->getRawSource()->stripPointerCasts()) : nullptr;
    auto *Length = Copy ? dyn_cast<ConstantInt>(Copy->getLength()) : nullptr;
    if (!Source || (Original && Source != Original) || Copy->isVolatile() || !Length ||
        Length->getValue().ult(Size) || Copy->getRawDest()->stripPointerCasts() != &Variable)
      return false;
    Original = Source;
    Copies.push_back(Copy);
  }
  if (!Uses.IsKnown || !Original || Original == &Variable || !Original->isStaticAlloca() ||
      Original->getType() != Variable.getType() ||
      Original->getAllocatedType() != Variable.getAllocatedType())
    return false;
  const VariableUses Others(*Original);
  if (!Others.IsKnown || changesBehind(Copies, Uses.Reads, Others.Writes))
    return false;
  Original->setAlignment(std::max(Original->getAlign(), Variable.getAlign()));
  if (!Original->comesBefore(&Variable))
    Original->moveBefore(&Variable);
  for (Instruction *Write : Uses.Writes)
    Write->eraseFromParent();
  Variable.replaceAllUsesWith(Original);
  Variable.eraseFromParent();
  return true;
}

bool PrivateCopies::runOnFunction(Function &F) {
  SmallVector<AllocaInst *, 16> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I);
        Variable && Variable->isStaticAlloca() && Variable->getAllocatedType()->isAggregateType())
      Variables.push_back(Variable);
  bool Changed = false;
  for (AllocaInst *Variable : Variables)
    Changed |= replaceByOriginal(*Variable);
  return Changed;
}

char PrivateCopies::ID = 0;

static PassEntry<PrivateCopies> Entry("private-copies", "Copies of variables that are only read");

FunctionPass *createPrivateCopiesPass() { return new PrivateCopies; }

} // namespace zgpu
