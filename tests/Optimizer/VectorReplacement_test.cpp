#include "Foundation/Context.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

/// Does an array of 64 numbers get registers when this many stores find their element at run time?
static bool getsRegisters(unsigned Stores) {
  std::string Text = "define float @f(i32 %i, float %x) {\n%a = alloca [64 x float]\n"
                     "%p = getelementptr [64 x float], [64 x float]* %a, i32 0, i32 %i\n";
  for (unsigned I = 0; I != Stores; ++I)
    Text += "store float %x, float* %p\n";
  Text += "%r = load float, float* %p\nret float %r\n}\n";
  LLVMContext Context;
  SMDiagnostic Problem;
  auto M = parseAssemblyString(Text, Problem, Context);
  setTargetTriple(Context, M->getTargetTriple());
  GpuPassManager PM;
  PM.add(createVROAPass());
  runPasses(PM, *M);
  return none_of(instructions(*M->getFunction("f")),
                 [](const Instruction &I) { return isa<AllocaInst>(I); });
}

TEST(VectorReplacement, ArraysThatManyStoresWouldCopyStayInMemory) {
  EXPECT_TRUE(getsRegisters(100));
  EXPECT_FALSE(getsRegisters(200));
}
