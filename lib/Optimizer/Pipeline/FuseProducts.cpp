//===- FuseProducts.cpp - Multiply-adds as the text has them --------------===//
//
//   %p = fmul contract float %a, %b
//   %s = fadd contract float %p, %c       =>      %s = mad(%a, %b, %c)
//
// A multiply-add rounds once. Two shaders that compute their position by the same text must get the
// same bits, so nobody may fuse behind `gl_Position` by what is around it: how often a product is
// used, or what other passes have made of the sum. This pass comes before all of them and looks at
// single expressions only, which are the same in both shaders. What goes through a variable isn't
// fused, since others may keep that variable in memory.
//
// Values that a shader has marked as `precise` have lost the flag by now, and stay as written.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

/// Front ends remember what they have just put into a variable, until a branch comes.
static bool isInVariable(const Value &V) {
  return any_of(V.users(), [](const User *U) { return isa<StoreInst, InsertElementInst>(U); });
}

static BinaryOperator *getProduct(Value *V, const Instruction &Sum) {
  auto *Product = dyn_cast<BinaryOperator>(V);
  return Product && Product->getOpcode() == Instruction::FMul && Product->hasAllowContract() &&
                 Product->getParent() == Sum.getParent() && !isInVariable(*Product)
             ? Product
             : nullptr;
}

/// The product that is written last: those before it are there by then.
static Value *fuse(Instruction &Sum) {
  const bool Subtracts = Sum.getOpcode() == Instruction::FSub;
  if ((Sum.getOpcode() != Instruction::FAdd && !Subtracts) || !Sum.getType()->isFloatTy() ||
      !Sum.hasAllowContract())
    return nullptr;
  Value *First = Sum.getOperand(0), *Second = Sum.getOperand(1);
  BinaryOperator *Product = getProduct(Second, Sum);
  const bool IsSecond = Product;
  if (!Product)
    Product = getProduct(First, Sum);
  if (!Product)
    return nullptr;
  IRBuilder<> B(&Sum);
  B.setFastMathFlags(Sum.getFastMathFlags());
  Value *Factor = Product->getOperand(0), *Addend = IsSecond ? First : Second;
  if (Subtracts)
    (IsSecond ? Factor : Addend) = B.CreateFNeg(IsSecond ? Factor : Addend);
  Function *Mad = Intrinsic::getDeclaration(Sum.getModule(), Intrinsic::zgpu_mad, Sum.getType());
  return B.CreateCall(Mad, {Factor, Product->getOperand(1), Addend});
}

namespace {

class FuseProducts : public FunctionPass {
public:
  static char ID;
  FuseProducts() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Fuse products with sums"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (Instruction &I : make_early_inc_range(instructions(F)))
      if (Value *Sum = fuse(I)) {
        cast<Instruction>(Sum)->copyMetadata(I);
        Sum->takeName(&I);
        I.replaceAllUsesWith(Sum);
        I.eraseFromParent();
        Changed = true;
      }
    return Changed;
  }
};

} // namespace

char FuseProducts::ID = 0;
static PassEntry<FuseProducts> Entry("fuse-products", "Fuse products with sums");

FunctionPass *createFuseProductsPass() { return new FuseProducts; }

} // namespace zgpu
