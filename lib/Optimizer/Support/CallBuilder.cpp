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

CallInst *createLike(CallInst &Call, unsigned ID, ArrayRef<Type *> Types,
                     ArrayRef<Value *> Operands) {
  IRBuilder<> Builder(&Call);
  CallInst *New = createCall(Builder, ID, Types, Operands);
  New->getCalledFunction()->setAttributes(Call.getCalledFunction()->getAttributes());
  New->setAttributes(Call.getAttributes());
  New->copyMetadata(Call);
  New->takeName(&Call);
  if (isa<FPMathOperator>(New) && isa<FPMathOperator>(Call))
    New->copyFastMathFlags(&Call);
  return New;
}

SmallVector<Type *, 4> getOverloadTypes(const CallInst &Call) {
  SmallVector<Type *, 4> Types;
  Function *F = Call.getCalledFunction();
  const unsigned ID = getIntrinsicID(*F);
  if (!Intrinsic::isGpuIntrinsic(ID)) {
    llvm::Intrinsic::getIntrinsicSignature(F, Types);
    return Types;
  }
  SmallVector<StringRef, 4> Results, Parameters;
  bool IsVarArg;
  Intrinsic::splitSignature(Intrinsic::getInfo(ID).Signature, Results, Parameters, IsVarArg);
  for (unsigned T = 0; Intrinsic::getInfo(ID).Kinds[T]; ++T) {
    const std::string Name = "T" + std::to_string(T);
    const unsigned P = find(Parameters, Name) - Parameters.begin();
    Types.push_back(!Results.empty() && Results[0] == Name ? Call.getType()
                                                           : Call.getArgOperand(P)->getType());
  }
  return Types;
}

} // namespace zgpu
