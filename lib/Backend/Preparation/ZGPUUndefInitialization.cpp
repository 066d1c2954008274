//===- ZGPUUndefInitialization.cpp - Undefined operands become zero -------===//
//
// So selection never has to make up a value, and two compiles, or two fibers, never
// see different ones. A shuffle keeps an undefined default: each fiber has a partner, and so
// nobody gets it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class ZGPUUndefInitialization : public ModulePass {
public:
  static char ID;
  ZGPUUndefInitialization() : ModulePass(ID) {}
  StringRef getPassName() const override { return "ZGPU Undef Initialization"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnModule(Module &M) override {
    bool Changed = false;
    for (Function &F : M)
      for (Instruction &I : instructions(F))
        for (Use &Operand : I.operands())
          if (Constant *Defined = isShuffleDefault(Operand) ? nullptr : getDefined(Operand)) {
            Operand.set(Defined);
            Changed = true;
          }
    return Changed;
  }

private:
  static bool isShuffleDefault(const Use &Operand) {
    constexpr unsigned Default = 3;
    const unsigned ID = getIntrinsicID(Operand.getUser());
    return (ID == Intrinsic::zgpu_fshuffle || ID == Intrinsic::zgpu_ishuffle) &&
           Operand.getOperandNo() == Default;
  }

  /// What stands for an operand that is undefined, as a whole or in single elements; else null.
  static Constant *getDefined(const Value *Operand) {
    if (isa<UndefValue>(Operand))
      return Constant::getNullValue(Operand->getType());
    auto *Vector = dyn_cast<ConstantVector>(Operand);
    if (!Vector || none_of(Vector->operands(), [](const Use &E) { return isa<UndefValue>(E); }))
      return nullptr;
    SmallVector<Constant *, 16> Elements;
    for (const Use &E : Vector->operands())
      Elements.push_back(isa<UndefValue>(E) ? Constant::getNullValue(E->getType())
                                            : cast<Constant>(E));
    return ConstantVector::get(Elements);
  }
};

} // namespace

char ZGPUUndefInitialization::ID = 0;

static PassEntry<ZGPUUndefInitialization> Entry("ZGPUUndefInitialization",
                                                "Replace Undefs with constants (zero)");

ModulePass *createZGPUUndefInitialization() { return new ZGPUUndefInitialization; }

} // namespace zgpu
