//===- Calls.cpp - Calls without a body get their code ---------------------===//

#include "RayPipeline/Calls.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

// Replaces calls of functions without a body by code from a callback, and finds such calls by the
// start of the callee's name. Both public forms use replace(), which gathers the functions before
// it erases them, so the walk over the module stays valid. Without a type, only Name itself or
// Name with a dot and a digit matches: `Name.1` does, `NameX` doesn't.
static void replace(Module &M, StringRef Name, bool HasType, CallLowering Lower) {
  SmallVector<Function *, 4> Functions;
  for (Function &F : M)
    if (F.isDeclaration() && F.getName().startswith(Name)) {
      const StringRef Rest = F.getName().drop_front(Name.size());
      if (HasType || Rest.empty() || (Rest[0] == '.' && Rest.size() > 1 && isDigit(Rest[1])))
        Functions.push_back(&F);
    }
  for (Function *F : Functions) {
    // Each call is erased in the loop, so the iterator has to move on first.
    for (User *U : make_early_inc_range(F->users())) {
      auto *Call = dyn_cast<CallInst>(U);
      assert(Call && Call->getCalledFunction() == F && "incorrect func call");
      IRBuilder<> Builder(Call);
      if (Value *New = Lower(*Call, Builder)) {
        if (isa<Instruction>(New) && !New->hasName())
          New->takeName(Call);
        Call->replaceAllUsesWith(New);
      }
      // A callback may return null only for a call whose result nobody uses.
      assert(Call->use_empty() && "a call of a ray shader has no code");
      Call->eraseFromParent();
    }
    F->eraseFromParent();
  }
}

void replaceCalls(Module &M, StringRef Name, CallLowering Lower) {
  replace(M, Name, /*HasType=*/false, Lower);
}
void replaceTypedCalls(Module &M, StringRef Name, CallLowering Lower) {
  replace(M, Name, /*HasType=*/true, Lower);
}

SmallVector<CallInst *, 8> getTypedCalls(Module &M, StringRef Name) {
  SmallVector<CallInst *, 8> Calls;
  for (Function &F : M)
    if (F.getName().startswith(Name))
      for (User *U : F.users())
        Calls.push_back(cast<CallInst>(U));
  return Calls;
}

bool isCallOf(const Instruction &I, StringRef Name) {
  auto *Call = dyn_cast<CallInst>(&I);
  const Function *F = Call ? Call->getCalledFunction() : nullptr;
  return F && F->getName().startswith(Name);
}

Value *getVectorElement(IRBuilderBase &Builder, Value *Vector, unsigned I) {
  if (auto *Call = dyn_cast<CallInst>(Vector);
      Call && zgpu::getIntrinsicID(Call) == zgpu::Intrinsic::zgpu_icreate_map3)
    return Call->getArgOperand(I);
  // Follows a chain of inserts back to the one that wrote element I. If a was put in place 0 and
  // then b in place 1, asking for 0 passes b and returns a. An insert at a variable place ends the
  // search with an extract.
  if (auto *Insert = dyn_cast<InsertElementInst>(Vector))
    if (auto *Place = dyn_cast<ConstantInt>(Insert->getOperand(2)))
      return Place->getZExtValue() == I ? Insert->getOperand(1)
                                        : getVectorElement(Builder, Insert->getOperand(0), I);
  return Builder.CreateExtractElement(Vector, I);
}

Function *getOnlyFunction(Module &M) {
  Function *Found = nullptr;
  for (Function &F : M) {
    if (F.isDeclaration())
      continue;
    // Null also stands for a module without any body.
    if (Found)
      return nullptr;
    Found = &F;
  }
  return Found;
}

} // namespace zcc
