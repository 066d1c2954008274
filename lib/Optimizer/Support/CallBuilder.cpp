#include "Optimizer/Support/CallBuilder.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

CallInst *createCall(IRBuilderBase &Builder, unsigned ID, ArrayRef<Type *> Types,
                     ArrayRef<Value *> Operands) {
  Module *M = Builder.GetInsertBlock()->getModule();
  CallInst *Call = Builder.CreateCall(Intrinsic::getDeclaration(M, ID, Types), Operands);
  Call->addFnAttr(Attribute::NoUnwind);
  return Call;
}

Value *createCallOrFold(IRBuilderBase &Builder, unsigned ID, ArrayRef<Type *> Types,
                        ArrayRef<Value *> Operands) {
  CallInst *Call = createCall(Builder, ID, Types, Operands);
  Constant *Answer =
      all_of(Operands, [](Value *V) { return isa<Constant>(V); }) ? foldGpuCall(*Call) : nullptr;
  if (!Answer)
    return Call;
  Call->eraseFromParent();
  return Answer;
}

} // namespace zgpu
