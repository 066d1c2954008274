#include "Optimizer/Support/RuntimeLibrary.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/IR/Module.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace zgpu {

ArrayRef<uint8_t> getInt64Library() {
  alignas(4) static constexpr uint8_t Bitcode[] = {
#include "runtime/int64.inc"
  };
  return Bitcode;
}

ArrayRef<uint8_t> getKernelMathLibrary() {
  alignas(4) static constexpr uint8_t Bitcode[] = {
#include "runtime/kernel_math.inc"
  };
  return Bitcode;
}

static std::unique_ptr<Module> readLibrary(Module &M, ArrayRef<uint8_t> Bitcode) {
  const MemoryBufferRef Buffer(toStringRef(Bitcode), "library");
  Expected<std::unique_ptr<Module>> Library = parseBitcodeFile(Buffer, M.getContext());
  if (!Library)
    jumpToRecoveryPoint(("false && errorMsg.c_str(): " + toString(Library.takeError())).c_str());
  (*Library)->setDataLayout(M.getDataLayout());
  (*Library)->setTargetTriple(M.getTargetTriple());
  restoreIntrinsicAttributes(**Library);
  return std::move(*Library);
}

Function *declareLibraryFunction(Module &M, StringRef Name, FunctionType *Type) {
  if (GlobalValue *Old = M.getNamedValue(Name)) {
    if (Old->isDeclaration() && Old->getValueType() == Type)
      return cast<Function>(Old);
    Old->setName(Name + ".own");
  }
  return Function::Create(Type, GlobalValue::ExternalLinkage, Name, M);
}

void inlineLibraryCalls(Module &M, ArrayRef<uint8_t> Bitcode, ArrayRef<CallInst *> Calls) {
  SmallPtrSet<const Function *, 8> Own;
  uint64_t Size = 0;
  for (Function &F : M)
    if (!F.isDeclaration()) {
      Own.insert(&F);
      Size += getGeneratedSize(F);
    }
  if (Linker::linkModules(M, readLibrary(M, Bitcode), Linker::LinkOnlyNeeded))
    jumpToRecoveryPoint("a library can't be linked");

  std::vector<CallInst *> Worklist(Calls.begin(), Calls.end());
  while (!Worklist.empty()) {
    CallInst *Call = Worklist.back();
    Worklist.pop_back();
    if ((Size += getGeneratedSize(*Call->getCalledFunction())) > MostGeneratedInstructions)
      refuseInlinedFunctions();
    InlineFunctionInfo Info;
    [[maybe_unused]] const InlineResult Result = InlineFunction(*Call, Info);
    assert(Result.isSuccess() && "a library function can't be inlined");
    for (CallBase *Inner : Info.InlinedCallSites)
      if (!Inner->getCalledFunction()->isDeclaration())
        Worklist.push_back(cast<CallInst>(Inner));
  }
  // They call one another, so all of them go at once.
  std::vector<Function *> Linked;
  for (Function &F : M)
    if (!F.isDeclaration() && !Own.count(&F))
      Linked.push_back(&F);
  for (Function *F : Linked)
    F->dropAllReferences();
  for (Function *F : Linked)
    F->eraseFromParent();
}

} // namespace zgpu
