//===- KnownIndices.cpp - Reads of elements that a variable doesn't have --===//
//
//   load (getelementptr [8 x i32], %a, 0, 9)   =>   load (getelementptr [8 x i32], %a, 0, 7)
//
// An element behind the last one has any value in a shader. LLVM takes it for undefined, and with a
// branch on it all that the shader writes. Functions that are inlined often bring such indices, in
// code that tests them later or never runs. Writes stay: LLVM only drops them.
//
// IndicesInRange.cpp does this for indices that aren't known.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

static bool isOnlyRead(const Value &Address) {
  return all_of(Address.users(), [](const User *U) {
    return isa<LoadInst>(U) || (isa<GetElementPtrInst, BitCastInst>(U) && isOnlyRead(*U));
  });
}

/// 0 for what isn't counted.
static uint64_t countElements(const Type *Ty) {
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
    return Vector->getNumElements();
  return Ty->isArrayTy() ? Ty->getArrayNumElements() : 0;
}

static bool limitIndices(GetElementPtrInst &Address) {
  const Value *Pointer = Address.getPointerOperand();
  auto *Variable = dyn_cast<AllocaInst>(Pointer);
  // LLVM writes element 9 of 8 as element 1 of the next variable.
  uint64_t Count = isa<GlobalVariable>(Pointer) || (Variable && !Variable->isArrayAllocation());
  bool Changed = false;
  Type *Ty = nullptr;
  for (Use &Operand : drop_begin(Address.operands())) {
    auto *Index = dyn_cast<ConstantInt>(Operand);
    if (Count && Index && Index->getValue().uge(Count)) {
      if (!isa<AllocaInst, GlobalVariable>(getUnderlyingObject(Pointer)) || !isOnlyRead(Address))
        return Changed;
      Operand.set(ConstantInt::get(Index->getType(), Count - 1));
      Changed = true;
    }
    Ty = Ty ? GetElementPtrInst::getTypeAtIndex(Ty, Operand) : Address.getSourceElementType();
    Count = countElements(Ty);
  }
  return Changed;
}

namespace {

class KnownIndices : public FunctionPass {
public:
  static char ID;
  KnownIndices() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (Instruction &I : instructions(F))
      if (auto *Address = dyn_cast<GetElementPtrInst>(&I);
          Address && Address->getPointerAddressSpace() == AddressSpace::Private)
        Changed |= limitIndices(*Address);
    return Changed;
  }
};

} // namespace

char KnownIndices::ID = 0;
static PassEntry<KnownIndices> Entry("known-indices", "Reads stay inside of variables");

FunctionPass *createKnownIndicesPass() { return new KnownIndices; }

} // namespace zgpu
