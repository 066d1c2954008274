#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

/// The function's text, and the users of each value in the order in which passes see them.
static std::string describe(const Function &F) {
  std::string Text;
  raw_string_ostream OS(Text);
  OS << F;
  auto PrintUsers = [&](const Value &V) {
    for (const Use &U : V.uses())
      OS << U.getOperandNo() << *U.getUser() << '\n';
  };
  for (const Argument &A : F.args())
    PrintUsers(A);
  for (const BasicBlock &Block : F)
    PrintUsers(Block);
  for (const Instruction &I : instructions(F))
    PrintUsers(I);
  return OS.str();
}

TEST(InstructionsInOrder, OnlyTheirPlaceInMemoryChanges) {
  std::string Sums;
  for (unsigned I = 0; I != 6000; ++I)
    Sums += "%s" + std::to_string(I) + " = add i32 %n, " + std::to_string(I) + "\n";
  LLVMContext Context;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(R"(
    declare void @llvm.assume(i1)
    define i32 @f(i32 %a, i32* %p) {
    entry:
      br label %loop
    loop:
      %n = phi i32 [ %a, %entry ], [ %next, %loop ], [ %next, %loop ]
      %same = phi i32 [ 0, %entry ], [ %same, %loop ], [ %same, %loop ]
      %next = mul nsw i32 %n, %n, !zgpu.test !0
      %small = icmp ult i32 %next, %a
      call void @llvm.assume(i1 %small)
      store volatile i32 %next, i32* %p, align 2
      )" + Sums + R"(
      switch i32 %next, label %end [ i32 1, label %loop
                                     i32 2, label %loop ]
    end:
      ret i32 %s7
    }
    !0 = !{i32 1}
  )",
                                                  Problem, Context);
  ASSERT_TRUE(M) << Problem.getMessage().str();
  Function &F = *M->getFunction("f");
  const std::string Before = describe(F);
  std::vector<const Instruction *> Places;
  for (const Instruction &I : instructions(F))
    Places.push_back(&I);

  GpuPassManager PM;
  PM.add(createInstructionsInOrderPass());
  runPasses(PM, *M);

  EXPECT_FALSE(verifyModule(*M, &errs()));
  EXPECT_EQ(describe(F), Before);
  for (auto [I, Place] : zip(instructions(F), Places))
    ASSERT_EQ(&I == Place, isa<AssumeInst>(I)) << I.getOpcodeName();
}
