//===- WideArrays.cpp - Arrays as wide as what is computed with them ------===//
//
// WideArithmetic computes medium precision with floats. An array of halves would need a conversion
// for each access, so it holds floats, too:
//
//     %a = alloca [8 x half]                            %a = alloca [8 x float]
//     %p = getelementptr %a, 0, %i                      %p = getelementptr %a, 0, %i
//     store half %h, %p                            =>   store float (fpext %h), %p
//
// Large arrays stay: they would need twice the registers, or leave them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// The same type with floats for its halves; null when it has other parts, or is no array.
static Type *getWideArray(Type *T) {
  auto *Array = dyn_cast<ArrayType>(T);
  if (!Array)
    return nullptr;
  Type *Element = Array->getElementType();
  Type *Wide = Element->isArrayTy() ? getWideArray(Element)
               : Element->getScalarType()->isHalfTy()
                   ? Element->getWithNewType(Type::getFloatTy(T->getContext()))
                   : nullptr;
  return Wide ? ArrayType::get(Wide, Array->getNumElements()) : nullptr;
}

/// Is the address only used to read and write numbers?
static bool isOnlyAccessed(const Value &Address) {
  return all_of(Address.users(), [&](const User *U) {
    if (auto *Load = dyn_cast<LoadInst>(U))
      return Load->isSimple() && Load->getType()->getScalarType()->isHalfTy();
    if (auto *Store = dyn_cast<StoreInst>(U))
      return Store->isSimple() && Store->getValueOperand()->getType()->getScalarType()->isHalfTy();
    return isa<GetElementPtrInst>(U) && isOnlyAccessed(*U);
  });
}

static Value *convert(IRBuilder<> &Builder, Instruction::CastOps Op, Value *V, Type *Scalar) {
  Value *Converted = Builder.CreateCast(Op, V, V->getType()->getWithNewType(Scalar));
  if (auto *I = dyn_cast<Instruction>(Converted))
    I->setMetadata(ConversionMark, MDNode::get(V->getContext(), {}));
  return Converted;
}

/// Lets all accesses go to Wide, the place of Narrow in the new array.
static void moveAccesses(Instruction &Narrow, Value *Wide) {
  for (User *U : make_early_inc_range(Narrow.users())) {
    auto *I = cast<Instruction>(U);
    IRBuilder<> Builder(I);
    if (auto *Load = dyn_cast<LoadInst>(I)) {
      Value *V = Builder.CreateLoad(Load->getType()->getWithNewType(Builder.getFloatTy()), Wide);
      Load->replaceAllUsesWith(convert(Builder, Instruction::FPTrunc, V, Builder.getHalfTy()));
    } else if (auto *Store = dyn_cast<StoreInst>(I)) {
      Builder.CreateStore(
          convert(Builder, Instruction::FPExt, Store->getValueOperand(), Builder.getFloatTy()),
          Wide);
    } else {
      auto *Address = cast<GetElementPtrInst>(I);
      SmallVector<Value *, 4> Indices(Address->indices());
      Type *T = Wide->getType()->getPointerElementType();
      moveAccesses(*Address, Address->isInBounds() ? Builder.CreateInBoundsGEP(T, Wide, Indices)
                                                   : Builder.CreateGEP(T, Wide, Indices));
    }
    I->eraseFromParent();
  }
}

namespace {

class WideArrays : public FunctionPass {
public:
  static char ID;
  WideArrays() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Hold medium precision in 32 bits"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool WideArrays::runOnFunction(Function &F) {
  constexpr uint64_t LargestArray = 64 * sizeof(float);
  if (!F.getParent()->getNamedMetadata(ModuleName::AllowFpConvFolding))
    return false;
  const DataLayout &DL = F.getParent()->getDataLayout();
  SmallVector<AllocaInst *, 8> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (isa<AllocaInst>(I))
      Variables.push_back(cast<AllocaInst>(&I));
  bool Changed = false;
  for (AllocaInst *Array : Variables) {
    Type *Wide = Array->isArrayAllocation() ? nullptr : getWideArray(Array->getAllocatedType());
    if (!Wide || DL.getTypeAllocSize(Wide) > LargestArray || !isOnlyAccessed(*Array))
      continue;
    IRBuilder<> Builder(Array);
    auto *New = Builder.CreateAlloca(Wide);
    New->takeName(Array);
    moveAccesses(*Array, New);
    Array->eraseFromParent();
    Changed = true;
  }
  return Changed;
}

char WideArrays::ID = 0;
static PassEntry<WideArrays> Entry("wide-arrays", "Hold medium precision in 32 bits");

FunctionPass *createWideArraysPass() { return new WideArrays(); }

} // namespace zgpu
