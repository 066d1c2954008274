//===- CopyStructArguments.cpp - Structures that are passed by value ------===//
//
// The callee may change what it gets by value, so the caller gives it a copy:
//
//   call @f(%S* byval(%S) %s)   =>   %copy = alloca %S
//                                    memcpy %copy, %s
//                                    call @f(%S* byval(%S) %copy)
//
// A kernel is called by the driver, which puts the structure into constant memory and passes its
// address there.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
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

/// Does nobody write to what Pointer leads to, or keep the address?
static bool isOnlyRead(const Value &Pointer) {
  return all_of(Pointer.uses(), [](const Use &U) {
    const User *I = U.getUser();
    if (isa<GetElementPtrInst, BitCastInst>(I))
      return isOnlyRead(*I);
    return isa<LoadInst>(I) || (isa<MemTransferInst>(I) && U.getOperandNo() == 1);
  });
}

static void readFromConstantMemory(Argument &A) {
  Function &F = *A.getParent();
  const DataLayout &DL = F.getParent()->getDataLayout();
  Type *Ty = A.getParamByValType(), *Word = DL.getIntPtrType(A.getType());
  const Align Alignment = std::max(A.getParamAlign().valueOrOne(), DL.getABITypeAlign(Ty));
  const bool IsOnlyRead = isOnlyRead(A);
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  auto *Address = cast<Instruction>(B.CreatePtrToInt(&A, Word));
  Value *Original = B.CreateIntToPtr(Address, Ty->getPointerTo(AddressSpace::Constant)), *New;
  if (IsOnlyRead) {
    New = B.CreateAddrSpaceCast(Original, A.getType()); // the accesses follow
  } else {
    auto *Copy = B.CreateAlloca(Ty);
    Copy->setAlignment(Alignment);
    B.CreateMemCpy(Copy, Alignment, Original, A.getParamAlign(), DL.getTypeAllocSize(Ty));
    New = B.CreatePointerBitCastOrAddrSpaceCast(Copy, A.getType());
  }
  A.replaceUsesWithIf(New, [Address](const Use &U) { return U.getUser() != Address; });
}

bool hasStructArguments(const Module &M) {
  return any_of(M, [](const Function &F) {
    return isKernel(F) && any_of(F.args(), [](const Argument &A) { return A.hasByValAttr(); });
  });
}

namespace {

class CopyStructArguments : public FunctionPass {
public:
  static char ID;
  CopyStructArguments() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    if (isKernel(F) && !F.isDeclaration())
      for (Argument &A : F.args())
        if (A.hasByValAttr() && !A.use_empty()) {
          readFromConstantMemory(A);
          Changed = true;
        }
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
