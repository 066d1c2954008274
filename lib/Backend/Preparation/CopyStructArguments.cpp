//===- CopyStructArguments.cpp - Structures that are passed by value ------===//
//
// The callee may change what it gets by value, so the caller gives it a copy:
//
//   call @f(%S* byval(%S) %s)   =>   %copy = alloca %S
//                                    memcpy %copy, %s
//                                    call @f(%S* byval(%S) %copy)
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

static void copyArgument(CallInst &Call, unsigned Arg) {
  const DataLayout &DL = Call.getModule()->getDataLayout();
  Type *Ty = Call.getParamByValType(Arg);
  Value *Original = Call.getArgOperand(Arg);
  const Align Alignment = std::max(Call.getParamAlign(Arg).valueOrOne(), DL.getABITypeAlign(Ty));
  auto *Copy = new AllocaInst(Ty, DL.getAllocaAddrSpace(), nullptr, Alignment, "",
                              &Call.getFunction()->getEntryBlock().front());
  IRBuilder<> B(&Call);
  B.CreateMemCpy(Copy, Alignment, Original, Call.getParamAlign(Arg), DL.getTypeAllocSize(Ty));
  Call.setArgOperand(Arg, B.CreatePointerBitCastOrAddrSpaceCast(Copy, Original->getType()));
}

namespace {

class CopyStructArguments : public FunctionPass {
public:
  static char ID;
  CopyStructArguments() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (Instruction &I : make_early_inc_range(instructions(F)))
      if (auto *Call = dyn_cast<CallInst>(&I))
        for (unsigned Arg = 0; Arg != Call->arg_size(); ++Arg)
          if (Call->isByValArgument(Arg)) {
            copyArgument(*Call, Arg);
            Changed = true;
          }
    return Changed;
  }
};

} // namespace

char CopyStructArguments::ID = 0;

static PassEntry<CopyStructArguments> Entry("CopyStructArguments",
                                            "Copy structures that are passed by value");

FunctionPass *createCopyStructArguments() { return new CopyStructArguments; }

} // namespace zgpu
