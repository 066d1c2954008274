//===- StaticAnalysis.cpp - What an author may not have meant --------------===//
//
// A texture chooses its level by how the coordinate differs between neighbouring fragments. Where
// only some of them go, the others have no coordinate, and a bias is added to a level that is
// undefined. The link turns the codes that this pass leaves in `zgpu.warnings` into lines of the
// log.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Program/Passes/Passes.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

static bool isSampleWithBias(const Instruction &I) {
  constexpr uint64_t BiasMode = 1;
  const unsigned ID = getIntrinsicID(&I);
  if (ID != Intrinsic::zgpu_fsample && ID != Intrinsic::zgpu_fsample16_packed)
    return false;
  auto *Mode = dyn_cast<ConstantInt>(I.getOperand(4));
  return Mode && Mode->getZExtValue() == BiasMode;
}

namespace {

class StaticAnalysis : public ModulePass {
public:
  static char ID;
  StaticAnalysis() : ModulePass(ID) {}
  StringRef getPassName() const override { return "Static Analysis"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<UniformityAnalysis>();
    AU.setPreservesAll();
  }

  bool runOnModule(Module &M) override {
    if (getShaderLangFirstElement(&M) != ShaderType::Fragment)
      return false;
    bool Changed = false; // the analysis adds lists that a module lacks
    unsigned Found = 0;
    for (Function &F : M) {
      if (F.isDeclaration() || none_of(instructions(F), isSampleWithBias))
        continue;
      const UniformityAnalysis &Uniformity = getAnalysis<UniformityAnalysis>(F, &Changed);
      Found += count_if(instructions(F), [&](const Instruction &I) {
        return isSampleWithBias(I) && Uniformity.isOutsideRegionSets(I.getParent());
      });
    }
    constexpr uint32_t InNonUniformFlow = 0;
    Constant *Code = ConstantInt::get(Type::getInt32Ty(M.getContext()), InNonUniformFlow);
    for (unsigned I = 0; I != Found; ++I)
      M.getOrInsertNamedMetadata(ModuleName::Warnings)
          ->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(Code)));
    return Changed || Found;
  }
};

} // namespace

char StaticAnalysis::ID = 0;
static PassEntry<StaticAnalysis> Entry("StaticAnalysis", "Static Analysis", false, true);

ModulePass *createStaticAnalysisPass() { return new StaticAnalysis; }

} // namespace zcc
