#include "Optimizer/Generic/UniformReads.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Generic/ReadableVariables.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// What tells our functions from those of the shader.
static constexpr StringLiteral ReadAttribute = "uniform-read";

/// What IsAlwaysThere may leave a loop also when only some of its rounds read it.
static Function *createRead(Module &M, const LoadInst &Load, bool IsAlwaysThere) {
  auto *Type = FunctionType::get(
      Load.getType(), {Load.getPointerOperandType(), llvm::Type::getInt32Ty(M.getContext())},
      /*isVarArg=*/false);
  Function *Read = Function::Create(Type, GlobalValue::ExternalLinkage, ReadAttribute, M);
  for (Attribute::AttrKind Kind :
       {Attribute::ReadNone, Attribute::NoUnwind, Attribute::WillReturn, Attribute::NoFree})
    Read->addFnAttr(Kind);
  if (IsAlwaysThere)
    Read->addFnAttr(Attribute::Speculatable);
  Read->addFnAttr(ReadAttribute);
  return Read;
}

bool turnUniformsToValues(Function &F) {
  const SmallSet<unsigned, 8> Uniforms = findUniformSpaces(*F.getParent());
  if (Uniforms.empty())
    return false;
  const ReadableVariables Readable(*F.getParent());
  DenseMap<PointerIntPair<Type *, 1, bool>, Function *> Reads; // by the type of the pointer
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    auto *Load = dyn_cast<LoadInst>(&I);
    if (!Load || !Load->isSimple() || Load->hasMetadataOtherThanDebugLoc() ||
        !Uniforms.contains(Load->getPointerAddressSpace()))
      continue;
    const bool IsAlwaysThere = Readable.getReadBy(*Load);
    Function *&Read = Reads[{Load->getPointerOperandType(), IsAlwaysThere}];
    if (!Read)
      Read = createRead(*F.getParent(), *Load, IsAlwaysThere);
    IRBuilder<> Builder(Load);
    CallInst *Value = Builder.CreateCall(
        Read, {Load->getPointerOperand(), Builder.getInt32(Load->getAlign().value())});
    Value->takeName(Load);
    Load->replaceAllUsesWith(Value);
    Load->eraseFromParent();
  }
  return !Reads.empty();
}

bool turnValuesToUniforms(Function &F) {
  bool Changed = false;
  for (Function &Read : make_early_inc_range(*F.getParent())) {
    if (!Read.hasFnAttribute(ReadAttribute))
      continue;
    for (User *U : make_early_inc_range(Read.users())) {
      auto *Value = cast<CallInst>(U);
      if (Value->getFunction() != &F)
        continue;
      const Align Alignment(cast<ConstantInt>(Value->getArgOperand(1))->getZExtValue());
      LoadInst *Load = IRBuilder<>(Value).CreateAlignedLoad(Value->getType(),
                                                            Value->getArgOperand(0), Alignment);
      Load->takeName(Value);
      Value->replaceAllUsesWith(Load);
      Value->eraseFromParent();
      Changed = true;
    }
    if (Read.use_empty())
      Read.eraseFromParent();
  }
  return Changed;
}

namespace {

class UniformsToValues : public FunctionPass {
public:
  static char ID;
  UniformsToValues() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Uniforms to values"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveLoopForms(AU); }

  bool runOnFunction(Function &F) override { return turnUniformsToValues(F); }
};

class ValuesToUniforms : public FunctionPass {
public:
  static char ID;
  ValuesToUniforms() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Values to uniforms"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveLoopForms(AU); }

  bool runOnFunction(Function &F) override { return turnValuesToUniforms(F); }
};

} // namespace

char UniformsToValues::ID = 0;
char ValuesToUniforms::ID = 0;
static PassEntry<UniformsToValues> ToValues("uniforms-to-values", "Uniforms to values");
static PassEntry<ValuesToUniforms> ToUniforms("values-to-uniforms", "Values to uniforms");

FunctionPass *createUniformsToValuesPass() { return new UniformsToValues(); }
FunctionPass *createValuesToUniformsPass() { return new ValuesToUniforms(); }

} // namespace zgpu
