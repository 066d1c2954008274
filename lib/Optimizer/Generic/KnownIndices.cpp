//===- KnownIndices.cpp - Accesses to elements that don't exist -----------===//
//
//   load (getelementptr [8 x i32], %a, 0, 9)   =>   load (getelementptr [8 x i32], %a, 0, 7)
//
// An element behind the last one has any value in a shader, and what is written there is lost. LLVM
// takes such an element for undefined, and with a branch on it all that the shader writes. A write
// makes the whole array undefined as soon as that is a vector. Functions that are inlined often
// bring such indices, in code that tests them later or never runs.
//
// IndicesInRange.cpp does this for indices that aren't known.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

namespace zgpu {

/// 0 for what isn't counted.
static uint64_t countElements(const Type *Ty) {
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
    return Vector->getNumElements();
  return Ty->isArrayTy() ? Ty->getArrayNumElements() : 0;
}

/// Calls Visit for each index that is too large, with the last one that isn't.
static void visitWrongIndices(GetElementPtrInst &Address,
                              function_ref<void(Use &Index, uint64_t Last)> Visit) {
  const Value *Pointer = Address.getPointerOperand();
  auto *Variable = dyn_cast<AllocaInst>(Pointer);
  // LLVM writes element 9 of 8 as element 1 of the next variable.
  uint64_t Count = isa<GlobalVariable>(Pointer) || (Variable && !Variable->isArrayAllocation());
  Type *Ty = nullptr;
  for (Use &Operand : drop_begin(Address.operands())) {
    auto *Index = dyn_cast<ConstantInt>(Operand);
    if (Count && Index && Index->getValue().uge(Count))
      Visit(Operand, Count - 1);
    Ty = Ty ? GetElementPtrInst::getTypeAtIndex(Ty, Operand) : Address.getSourceElementType();
    Count = countElements(Ty);
  }
}

static bool isBeyond(GetElementPtrInst &Address) {
  bool IsWrong = false;
  visitWrongIndices(Address, [&](Use &, uint64_t) { IsWrong = true; });
  return IsWrong &&
         isa<AllocaInst, GlobalVariable>(getUnderlyingObject(Address.getPointerOperand()));
}

static void limitIndices(GetElementPtrInst &Address) {
  visitWrongIndices(Address, [](Use &Index, uint64_t Last) {
    Index.set(ConstantInt::get(Index->getType(), Last));
  });
}

namespace {

class KnownIndices : public FunctionPass {
public:
  static char ID;
  KnownIndices() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  void replaceAccesses(Instruction &Old, Instruction &New);

  SmallVector<GetElementPtrInst *, 64> Addresses; ///< still to be looked at
  SmallSetVector<Instruction *, 8> LostWrites;
};

} // namespace

/// What reads at Old reads at New, and what writes there goes.
void KnownIndices::replaceAccesses(Instruction &Old, Instruction &New) {
  SmallVector<Use *, 8> Uses;
  for (Use &U : Old.uses())
    Uses.push_back(&U);
  for (Use *U : Uses) {
    auto *User = cast<Instruction>(U->getUser());
    auto *Copy = dyn_cast<MemTransferInst>(User);
    auto *Filled = dyn_cast<MemIntrinsic>(User);
    if (isa<LoadInst>(User) || (Copy && U == &Copy->getRawSourceUse())) {
      U->set(&New);
    } else if ((Filled && U == &Filled->getRawDestUse()) ||
               (isa<StoreInst>(User) && U->getOperandNo() == StoreInst::getPointerOperandIndex())) {
      LostWrites.insert(User);
    } else if (isa<GetElementPtrInst, BitCastInst>(User)) {
      Instruction *Part = User->clone();
      Part->insertAfter(User);
      Part->setOperand(0, &New);
      replaceAccesses(*User, *Part);
      if (Part->use_empty())
        Part->eraseFromParent();
      else if (auto *Address = dyn_cast<GetElementPtrInst>(Part))
        Addresses.push_back(Address);
    }
  }
}

bool KnownIndices::runOnFunction(Function &F) {
  for (Instruction &I : instructions(F))
    if (auto *Address = dyn_cast<GetElementPtrInst>(&I);
        Address && Address->getPointerAddressSpace() == AddressSpace::Private && isBeyond(*Address))
      Addresses.push_back(Address);
  bool Changed = false;
  while (!Addresses.empty()) {
    GetElementPtrInst *Address = Addresses.pop_back_val();
    if (!isBeyond(*Address))
      continue;
    auto *Limited = cast<GetElementPtrInst>(Address->clone());
    Limited->insertAfter(Address);
    limitIndices(*Limited);
    replaceAccesses(*Address, *Limited);
    if (Limited->use_empty())
      Limited->eraseFromParent();
    Changed = true;
  }
  for (Instruction *Write : LostWrites)
    Write->eraseFromParent();
  LostWrites.clear();
  return Changed;
}

char KnownIndices::ID = 0;
static PassEntry<KnownIndices> Entry("known-indices", "Accesses stay inside of variables");

FunctionPass *createKnownIndicesPass() { return new KnownIndices; }

} // namespace zgpu
