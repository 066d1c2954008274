//===- FrozenConversions.cpp - Floats that no integer can hold ------------===//
//
//   %i = fptoui float %x to i32   =>   %i = fptoui float %x to i32
//                                      %f = freeze i32 %i
//
// `uint(-15.0)` has any value in a shader, and many that make noise ask for it. LLVM takes it for
// undefined, and with a branch on it all that the shader writes, as soon as %x turns out to be
// constant. So conversions are frozen while functions are inlined and loops are unrolled. Behind
// that they thaw, since nothing looks for them below a `freeze`.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

static bool isConversion(const Value *V) { return isa<FPToSIInst, FPToUIInst>(V); }

static bool freeze(Instruction &Conversion) {
  if (!isConversion(&Conversion) ||
      all_of(Conversion.users(), [](const User *U) { return isa<FreezeInst>(U); }))
    return false;
  auto *Frozen = new FreezeInst(&Conversion, "", Conversion.getNextNode());
  Conversion.replaceUsesWithIf(Frozen, [&](const Use &U) { return U.getUser() != Frozen; });
  return true;
}

static bool thaw(Instruction &I) {
  auto *Frozen = dyn_cast<FreezeInst>(&I);
  if (!Frozen)
    return false;
  Value *V = Frozen->getOperand(0);
  if (isa<UndefValue>(V))
    V = Constant::getNullValue(V->getType());
  else if (!isConversion(V))
    return false;
  Frozen->replaceAllUsesWith(V);
  Frozen->eraseFromParent();
  return true;
}

namespace {

class FrozenConversions : public FunctionPass {
public:
  static char ID;
  explicit FrozenConversions(bool Thaws = false) : FunctionPass(ID), Thaws(Thaws) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (Instruction &I : make_early_inc_range(instructions(F)))
      Changed |= Thaws ? thaw(I) : freeze(I);
    return Changed;
  }

private:
  const bool Thaws;
};

} // namespace

char FrozenConversions::ID = 0;
static PassEntry<FrozenConversions> Entry("frozen-conversions",
                                          "Floats that no integer can hold have some value");

FunctionPass *createFreezeConversionsPass() { return new FrozenConversions(); }
FunctionPass *createThawConversionsPass() { return new FrozenConversions(/*Thaws=*/true); }

} // namespace zgpu
