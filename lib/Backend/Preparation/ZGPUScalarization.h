//===- ZGPUScalarization.h - Vectors become values for each element -------===//
//
//   %s = fadd <2 x float> %a, %b     =>   %s_0 = fadd float %a_0, %b_0
//   %x = extractelement %s, i32 1         %s_1 = fadd float %a_1, %b_1
//                                         (%x is %s_1)
//
// The pass goes through a function in an order in which each definition comes before
// its uses; only PHIs get their incoming values at the end. An instruction that the GPU
// executes on a whole vector stays, and its operands are put together again.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_ZGPUSCALARIZATION_H
#define ZGPU_BACKEND_PREPARATION_ZGPUSCALARIZATION_H

#include "Foundation/PassEntry.h"
#include "Optimizer/Support/ZGPUInstMap.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Pass.h"

namespace zgpu {

class ZGPUScalarization : public llvm::ModulePass {
public:
  static char ID;
  ZGPUScalarization() : ModulePass(ID) {}
  llvm::StringRef getPassName() const override { return "Scalarize Corvid BC instructions"; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnModule(llvm::Module &M) override;

private:
  void scalarizeFunction(llvm::Function &F);
  void scalarizeArguments(llvm::Function &F, llvm::BasicBlock &BB);
  void finishPHIs();
  void eraseTranslated();

  /// What stands for I from now on. I itself goes when the function is done.
  void replaceWith(llvm::Instruction &I, llvm::ArrayRef<llvm::Value *> Components);
  void replaceWith(llvm::Instruction &I, llvm::Value *Scalar);

  // Rules for instructions. Each one leaves I as it is, or calls replaceWith.
  void scalarizeInstruction(llvm::Instruction &I);
  void scalarizeElementwise(llvm::Instruction &I);
  void scalarizePHI(llvm::PHINode &I);
  void scalarizeLoad(llvm::LoadInst &I);
  void scalarizeExtractElement(llvm::ExtractElementInst &I);
  void scalarizeInsertElement(llvm::InsertElementInst &I);
  void scalarizeShuffleVector(llvm::ShuffleVectorInst &I);
  void keepWhole(llvm::Instruction &I);

  // Rules for calls of intrinsics.
  void scalarizeIntrinsicCall(llvm::CallInst &I);
  void scalarizeComponentwiseCall(llvm::CallInst &I);
  void scalarizeDotProduct(llvm::CallInst &I);
  void scalarizeGlobalGetReg(llvm::CallInst &I);
  void scalarizeInterpolate(llvm::CallInst &I);
  void scalarizeDebugIntrinsic(llvm::DbgVariableIntrinsic &I);

  llvm::Module *m_module = nullptr;
  bool m_shaderLangElement1Is1or15 = false;
  ZGPUInstMap m_valueMap;
  std::vector<llvm::Instruction *> Translated;
  std::vector<llvm::PHINode *>
      OpenPHIs; ///< translated PHIs whose parts have no incoming values yet
};

} // namespace zgpu

#endif
