#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/PassTimers.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/PassRunner.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "llvm/Transforms/IPO.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Scalar/GVN.h"
#include "llvm/Transforms/Utils.h"
#include "gtest/gtest.h"
#include <thread>

using namespace llvm;
using namespace zgpu;

static constexpr const char *Shader = R"(
  target triple = "zgpu"
  declare float @llvm.zgpu.max.f32(float, float)
  define float @largest(float addrspace(1)* %data, i32 %n) {
  entry:
    %any = icmp sgt i32 %n, 0
    br i1 %any, label %loop, label %end
  loop:
    %i = phi i32 [ 0, %entry ], [ %next, %loop ]
    %best = phi float [ 0.0, %entry ], [ %better, %loop ]
    %p = getelementptr float, float addrspace(1)* %data, i32 %i
    %x = load float, float addrspace(1)* %p
    %better = call float @llvm.zgpu.max.f32(float %best, float %x)
    %next = add i32 %i, 1
    %more = icmp slt i32 %next, %n
    br i1 %more, label %loop, label %end
  end:
    %r = phi float [ 0.0, %entry ], [ %better, %loop ]
    ret float %r
  }
)";

static void optimise(Module &M) {
  GpuPassManager PM;
  for (Pass *P : {(Pass *)createInstructionCombiningPass(), (Pass *)createLoopRotatePass(),
                  (Pass *)createLICMPass(), (Pass *)createIndVarSimplifyPass(),
                  (Pass *)createLoopUnrollPass(), (Pass *)createGVNPass(),
                  (Pass *)createCFGSimplificationPass()})
    PM.add(P);
  runPasses(PM, M);
}

/// Compiles the shader. With Factor, the flag that the unroller reads holds that text, which fails
/// a check below many frames of LLVM.
static std::string compile(LLVMContext &Context, const char *Factor = nullptr) {
  std::string Text;
  std::optional<std::string> Failure = runProtected([&] {
    SMDiagnostic Problem;
    auto M = parseAssemblyString(Shader, Problem, Context);
    setTargetTriple(Context, M->getTargetTriple());
    if (Factor)
      M->addModuleFlag(Module::Error, "loopunroll.unroll.factor", MDString::get(Context, Factor));
    optimise(*M);
    raw_string_ostream(Text) << *M;
  });
  return Failure ? "failed: " + *Failure : Text;
}

TEST(PassRunner, FailureDeepInLLVMLeavesOthersAlone) {
  LLVMContext Context;
  const std::string Expected = compile(Context);
  ASSERT_NE(Expected.find("llvm.zgpu.max"), std::string::npos);

  std::vector<std::thread> Threads;
  for (unsigned T = 0; T < 6; ++T)
    Threads.emplace_back([&Expected, T] {
      LLVMContext Context;
      for (unsigned Try = 0; Try < 20; ++Try) {
        if ((Try + T) % 3 == 0)
          EXPECT_EQ(compile(Context, "all"),
                    "failed: isa<X>(Val) && \"cast<Ty>() argument of incompatible type!\"");
        else
          EXPECT_EQ(compile(Context), Expected);
      }
    });
  for (std::thread &T : Threads)
    T.join();
}

TEST(PassRunner, ReportedErrorsEndTheCompile) {
  LLVMContext Context;
  ext(Context);
  EXPECT_EQ(runProtected([&] {
              Module M("m", Context);
              Context.emitError("no such constraint");
              legacy::PassManager PM;
              runPasses(PM, M);
            }),
            "no such constraint");
}

TEST(PassRunner, TimersOnRequest) {
  LLVMContext Context;
  ThreadContextScope Thread(Context);
  compile(Context);
  std::string Report;
  raw_string_ostream OS(Report);
  printPassTimers(Context, OS);
  EXPECT_EQ(OS.str(), "");

  char Wanted = 1;
  ContextSlotScope Slot(Context, ContextSlot::TimingRecord, &Wanted);
  std::string Timed = compile(Context);
  printPassTimers(Context, OS);
  EXPECT_NE(OS.str().find("... Pass execution timing report ..."), std::string::npos);
  EXPECT_NE(OS.str().find("Unroll loops"), std::string::npos);
  Report.clear();
  printPassTimers(Context, OS); // each report begins anew
  EXPECT_EQ(OS.str().find("Unroll loops"), std::string::npos);
  Wanted = 0;
  EXPECT_EQ(compile(Context), Timed);
}
