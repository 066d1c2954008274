//===- UnIfConversion.cpp - A switch becomes a branch again ---------------===//
//
// Shaders switch a texture on and off with an integer that all fibers share:
//
//   %f = sitofp i32 %on to float           %f = sitofp i32 %on to float
//   %x = fmul %f, %texel.x            =>   br (%f != 0), %then, %behind
//   %y = fmul %f, %texel.y            then:
//                                          %x = fmul %f, %texel.x
//                                          %y = fmul %f, %texel.y
//                                        behind:
//                                          phi [0, ...], [%x, %then]
//
// CodeSinking, which follows, takes the sample to where it is needed.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

class UnIfConversion : public FunctionPass {
public:
  static char ID;
  UnIfConversion() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "un-if conversion for uniform * texture"; }
  bool runOnFunction(Function &F) override;
};

using Products = SmallVector<Instruction *, 4>;

} // namespace

/// Does the load read a uniform that has an address space of its own?
static bool readsUniform(const LoadInst &Load) {
  const Module &M = *Load.getModule();
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  return Bases && isListed(M, ModuleName::SymbolsConst,
                           ZGPUNamedPointer::getAddrSpaceBase(Load.getPointerOperandType(), Bases));
}

/// Does V come from a sample, in at most three steps?
static bool comesFromSample(Value *V) {
  constexpr unsigned MostSteps = 3;
  SmallSetVector<Value *, 16> Reached;
  Reached.insert(V);
  for (unsigned Step = 0, Next = 0; Step <= MostSteps; ++Step)
    for (const unsigned End = Reached.size(); Next != End; ++Next) {
      auto *I = dyn_cast<Instruction>(Reached[Next]);
      if (!I)
        continue;
      if (!isa<ExtractElementInst>(I))
        Reached.insert(I->op_begin(), I->op_end());
      else if (getIntrinsicID(I->getOperand(0)) == Intrinsic::zgpu_fsample)
        return true;
    }
  return false;
}

/// The products of a switch, in their order; none unless they stand in a row.
static Products findProducts(Instruction &Switch) {
  Products Found;
  for (User *U : Switch.users()) {
    auto *Product = dyn_cast<BinaryOperator>(U);
    if (!Product)
      continue;
    Value *Other = Product->getOperand(Product->getOperand(0) == &Switch);
    if (Product->getOpcode() != Instruction::FMul || !comesFromSample(Other))
      return {};
    Found.push_back(Product);
  }
  if (any_of(Found, [&](auto *Product) { return Product->getParent() != Found[0]->getParent(); }))
    return {};
  sort(Found, [](auto *A, auto *B) { return A->comesBefore(B); });
  for (unsigned N = 1; N < Found.size(); ++N)
    if (Found[N - 1]->getNextNode() != Found[N])
      return {};
  return Found;
}

static void branchAround(Instruction &Switch, const Products &Row) {
  Constant *Zero = Constant::getNullValue(Switch.getType());
  BasicBlock *Before = Row[0]->getParent();
  Instruction *Behind = Row.back()->getNextNode();
  Value *IsOn = IRBuilder<>(Row[0]).CreateFCmpUNE(&Switch, Zero);
  Instruction *Branch = SplitBlockAndInsertIfThen(IsOn, Behind, /*Unreachable=*/false);
  IRBuilder<> B(&Behind->getParent()->front());
  for (Instruction *Product : Row) {
    Product->moveBefore(Branch);
    PHINode *Result = B.CreatePHI(Product->getType(), 2);
    // Moved products read each other, not the results.
    Product->replaceUsesWithIf(Result,
                               [&](const Use &U) { return !is_contained(Row, U.getUser()); });
    Result->addIncoming(Zero, Before);
    Result->addIncoming(Product, Branch->getParent());
  }
}

bool UnIfConversion::runOnFunction(Function &F) {
  SmallMapVector<Instruction *, Products, 4> Switches;
  for (Instruction &I : instructions(F)) {
    auto *Load = dyn_cast<LoadInst>(&I);
    if (!Load || !Load->getType()->isIntegerTy() || !Load->hasOneUse() || !readsUniform(*Load))
      continue;
    auto *Switch = dyn_cast<SIToFPInst>(Load->user_back());
    if (!Switch || (!Switch->getType()->isFloatTy() && !Switch->getType()->isHalfTy()))
      continue;
    if (Products Row = findProducts(*Switch); !Row.empty())
      Switches.insert({Switch, Row});
  }
  for (auto &[Switch, Row] : Switches)
    branchAround(*Switch, Row);
  return !Switches.empty();
}

char UnIfConversion::ID = 0;

static PassEntry<UnIfConversion> Entry("UnIfConv", "undo if conversion");

FunctionPass *createUnIfConversionPass() { return new UnIfConversion; }

} // namespace zgpu
