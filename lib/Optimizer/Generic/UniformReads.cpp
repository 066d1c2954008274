//===- UniformReads.cpp - Uniforms are values, not memory -----------------===//
//
// Nothing that a shader does changes a uniform. LLVM sees a load, though, and looks
// for a store that could have changed it: back to the function's start, for each load,
// which takes longer than all other work on a long shader with loops. So value numbering
// and the passes that move code out of loops see a call without memory instead:
//
//   %a = load float, float addrspace(8388608)* %p, align 4
//   %a = call float @read(float addrspace(8388608)* %p, i32 4)     ; readnone
//
// Loads with marks stay as they are, since calls are merged without regard to these.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// What tells our functions from those of the shader.
static constexpr StringLiteral ReadAttribute = "uniform-read";

static SmallSet<unsigned, 8> findUniformSpaces(const Module &M) {
  SmallSet<unsigned, 8> Spaces;
  if (const NamedMDNode *Symbols = M.getNamedMetadata(ModuleName::SymbolsConst))
    for (const MDNode *Node : Symbols->operands()) {
      ZGPUSymbolInfo Symbol;
      ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
      if (Symbol.Var && Symbol.Category == LGT_UNIFORM &&
          isNamedAddressSpace(Symbol.Var->getAddressSpace()))
        Spaces.insert(Symbol.Var->getAddressSpace());
    }
  return Spaces;
}

static Function *createRead(Module &M, const LoadInst &Load) {
  auto *Type = FunctionType::get(
      Load.getType(), {Load.getPointerOperandType(), llvm::Type::getInt32Ty(M.getContext())},
      /*isVarArg=*/false);
  Function *Read = Function::Create(Type, GlobalValue::ExternalLinkage, ReadAttribute, M);
  for (Attribute::AttrKind Kind :
       {Attribute::ReadNone, Attribute::NoUnwind, Attribute::WillReturn, Attribute::NoFree})
    Read->addFnAttr(Kind);
  Read->addFnAttr(ReadAttribute);
  return Read;
}

namespace {

class UniformsToValues : public FunctionPass {
public:
  static char ID;
  UniformsToValues() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Uniforms to values"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    const SmallSet<unsigned, 8> Uniforms = findUniformSpaces(*F.getParent());
    if (Uniforms.empty())
      return false;
    DenseMap<Type *, Function *> Reads; // by the type of the pointer
    for (Instruction &I : make_early_inc_range(instructions(F))) {
      auto *Load = dyn_cast<LoadInst>(&I);
      if (!Load || !Load->isSimple() || Load->hasMetadataOtherThanDebugLoc() ||
          !Uniforms.contains(Load->getPointerAddressSpace()))
        continue;
      Function *&Read = Reads[Load->getPointerOperandType()];
      if (!Read)
        Read = createRead(*F.getParent(), *Load);
      IRBuilder<> Builder(Load);
      CallInst *Value = Builder.CreateCall(
          Read, {Load->getPointerOperand(), Builder.getInt32(Load->getAlign().value())});
      Value->takeName(Load);
      Load->replaceAllUsesWith(Value);
      Load->eraseFromParent();
    }
    return !Reads.empty();
  }
};

class ValuesToUniforms : public FunctionPass {
public:
  static char ID;
  ValuesToUniforms() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Values to uniforms"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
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
};

} // namespace

char UniformsToValues::ID = 0;
char ValuesToUniforms::ID = 0;
static PassEntry<UniformsToValues> ToValues("uniforms-to-values", "Uniforms to values");
static PassEntry<ValuesToUniforms> ToUniforms("values-to-uniforms", "Values to uniforms");

FunctionPass *createUniformsToValuesPass() { return new UniformsToValues(); }
FunctionPass *createValuesToUniformsPass() { return new ValuesToUniforms(); }

} // namespace zgpu
