#include "Optimizer/Generic/Passes.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

// A product that stays frozen can't be part of a sum. What may really be undefined stays.
TEST(FrozenValues, ProductsThaw) {
  LLVMContext Context;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(R"(
    define float @f(float %a, float %b, i32 %n) {
      %product = fmul contract float %a, %b
      %frozen = freeze float %product
      %sum = fadd contract float %frozen, %a
      %shifted = shl i32 1, %n
      %settled = freeze i32 %shifted
      %number = sitofp i32 %settled to float
      %limited = fmul nnan float %sum, %number
      %kept = freeze float %limited
      ret float %kept
    }
  )",
                                                  Problem, Context);
  ASSERT_TRUE(M) << Problem.getMessage().str();
  for (Instruction &I : make_early_inc_range(instructions(*M->getFunction("f"))))
    thawValue(I, /*ForCombiner=*/false);
  std::string Left;
  for (Instruction &I : instructions(*M->getFunction("f")))
    if (isa<FreezeInst>(I))
      Left += I.getName().str() + ' ';
  EXPECT_EQ(Left, "settled kept ");
}
