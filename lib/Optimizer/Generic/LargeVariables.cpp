#include "Optimizer/Generic/LargeVariables.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Up to here, all the walks together take a few milliseconds.
static constexpr unsigned MostAccesses = 500;

static bool isLarge(const AllocaInst &Variable) {
  unsigned Accesses = 0;
  SmallVector<const Value *, 32> Addresses{&Variable};
  while (!Addresses.empty())
    for (const User *U : Addresses.pop_back_val()->users()) {
      if (++Accesses > MostAccesses)
        return true;
      if (isa<GetElementPtrInst, BitCastInst>(U))
        Addresses.push_back(U);
    }
  return false;
}

/// A function that seems to do something: its calls stay where they are.
static Function *createSource(Module &M, Type *Pointer) {
  Function *Source = Function::Create(FunctionType::get(Pointer, /*isVarArg=*/false),
                                      GlobalValue::ExternalLinkage, "large-variable", M);
  for (Attribute::AttrKind Kind :
       {Attribute::InaccessibleMemOnly, Attribute::NoUnwind, Attribute::WillReturn})
    Source->addFnAttr(Kind);
  Source->addRetAttr(Attribute::NoAlias);
  return Source;
}

HiddenVariables hideLargeVariables(Function &F) {
  Module &M = *F.getParent();
  HiddenVariables Hidden;
  for (Instruction &I : make_early_inc_range(F.getEntryBlock())) {
    auto *Variable = dyn_cast<AllocaInst>(&I);
    if (!Variable || Variable->isArrayAllocation() || !isLarge(*Variable))
      continue;
    const uint64_t Size = M.getDataLayout().getTypeAllocSize(Variable->getAllocatedType());
    CallInst *Call = IRBuilder<>(Variable).CreateCall(createSource(M, Variable->getType()));
    Call->addRetAttr(Attribute::getWithAlignment(M.getContext(), Variable->getAlign()));
    Call->addRetAttr(Attribute::getWithDereferenceableBytes(M.getContext(), Size));
    Call->copyMetadata(*Variable);
    Call->takeName(Variable);
    Variable->replaceAllUsesWith(Call);
    Variable->eraseFromParent();
    Hidden.push_back(Call);
  }
  return Hidden;
}

void showLargeVariables(HiddenVariables &Hidden) {
  for (const WeakVH &Handle : Hidden) {
    auto *Call = cast_or_null<CallInst>(Handle);
    if (!Call)
      continue;
    auto *Variable = new AllocaInst(Call->getType()->getPointerElementType(),
                                    Call->getType()->getPointerAddressSpace(), nullptr,
                                    *Call->getRetAlign(), "", Call);
    Variable->copyMetadata(*Call);
    Variable->takeName(Call);
    Call->replaceAllUsesWith(Variable);
    Function *Source = Call->getCalledFunction();
    Call->eraseFromParent();
    Source->eraseFromParent();
  }
  Hidden.clear();
}

} // namespace zgpu
