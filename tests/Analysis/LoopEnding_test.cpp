/*
 * Checks what getEnding says of loops written as LLVM IR text. Each case fills a template with a
 * start, a step, a comparison and a limit, parses it, and runs a small pass over the one function
 * in it. The pass hands the loop and the analyses to getEnding and leaves the answer in a variable
 * of the caller, where the tests compare it.
 */
#include "Analysis/LoopEnding.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/FormatVariadic.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu {

namespace {

// The pass manager owns and deletes its passes, so the answer goes through a reference to a
// variable that must outlive the run.
class Question : public FunctionPass {
public:
  static char ID;
  explicit Question(LoopEnding &Answer) : FunctionPass(ID), Answer(Answer) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &) override {
    // Takes the first outermost loop without a check, so the function must contain one.
    Answer = getEnding(**getAnalysis<LoopInfoWrapperPass>().getLoopInfo().begin(),
                       getAnalysis<ScalarEvolutionWrapperPass>().getSE(),
                       getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                       getAnalysis<LazyUniformityAnalysis>());
    return false;
  }

private:
  LoopEnding &Answer;
};
char Question::ID = 0;

} // namespace

/// for (T count = Start; count Goes Limit && light; count = Step), with %own as a number of each
/// invocation.
static LoopEnding ask(StringRef T, StringRef Start, StringRef Step, StringRef Goes,
                      StringRef Limit) {
  // The limit is compared with %next, so the body runs once before the first test. The volatile
  // load keeps LLVM from knowing %lit.
  const std::string Text = formatv(R"(
    define void @f({0} %own, i1* %light) {{
    entry:
      br label %loop
    loop:
      %count = phi {0} [ {1}, %entry ], [ %next, %loop ]
      %next = {2}
      %goes = {3} {0} %next, {4}
      %lit = load volatile i1, i1* %light
      %again = and i1 %goes, %lit
      br i1 %again, label %loop, label %end
    end:
      ret void
    })",
                                   T, Start, Step, Goes, Limit);
  // The legacy pass manager finds required analyses in the pass registry, so this comes before
  // PM.add.
  registerPasses();
  LLVMContext C;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(Text, Problem, C);
  EXPECT_TRUE(M) << Problem.getMessage().str() << Text;
  LoopEnding Answer = LoopEnding::Unknown;
  legacy::PassManager PM;
  PM.add(new Question(Answer));
  PM.run(*M);
  return Answer;
}

TEST(LoopEnding, CountsFloats) {
  // Rounding decides several rows. From 16777216 on, floats lie 2 apart, so adding 1 gives the
  // same number again. Halving reaches 0 in the end. Times 0.75, 1.0 falls to 0.1001 in the eighth
  // round, below 0.125; times -2, it reaches 1024 in the tenth.
  struct {
    const char *Start, *Step, *Goes, *Limit;
    bool Ends;
  } const Rows[] = {
      {"0.0", "fadd float %count, 1.0", "fcmp olt", "60000.0", true},
      {"0.0", "fadd float %count, 1.0", "fcmp olt", "70000.0", false}, // too many rounds
      {"0.0", "fsub float %count, 1.0", "fcmp olt", "60000.0", false}, // away from the limit
      {"0.0", "fsub float %count, 0.5", "fcmp ogt", "-9.0", true},
      {"16777216.0", "fadd float %count, 1.0", "fcmp olt", "16777300.0", false}, // too small a step
      {"16777216.0", "fadd float %count, 2.0", "fcmp olt", "16777300.0", true},
      {"5.0", "fadd float %count, 0.0", "fcmp olt", "6.0", false},
      {"5.0", "fadd float %count, 0.0", "fcmp olt", "4.0", true}, // it ends at once
      {"1.0", "fmul float %count, 2.0", "fcmp olt", "1024.0", true},
      {"1.0", "fmul float %count, 0.5", "fcmp olt", "1024.0", false},
      {"0.0", "fmul float %count, 2.0", "fcmp olt", "1024.0", false},
      {"1.0", "fdiv float %count, 2.0", "fcmp ogt", "0.0", true},
      {"1.0", "fmul float %count, 0.75", "fcmp ogt", "0.0",
       false}, // 0.75 * the smallest one is that
      {"1.0", "fmul float %count, 0.75", "fcmp ogt", "0.125", true},
      {"1.0", "fmul float %count, -2.0", "fcmp olt", "1024.0", true}, // LLVM plays few rounds
  };
  // A false row expects Unknown, not MayNotEnd, even where the count stands still.
  for (const auto &Row : Rows)
    EXPECT_EQ(ask("float", Row.Start, Row.Step, Row.Goes, Row.Limit),
              Row.Ends ? LoopEnding::Ends : LoopEnding::Unknown)
        << Row.Start << ", " << Row.Step << ", " << Row.Goes << " " << Row.Limit;
}

TEST(LoopEnding, KnowsWhatEachInvocationHas) {
  EXPECT_EQ(ask("i32", "0", "add nsw i32 %count, 1", "icmp slt", "100"), LoopEnding::Ends);
  EXPECT_EQ(ask("i32", "0", "add nsw i32 %count, %own", "icmp slt", "100"), LoopEnding::Unknown);
  // This step ignores %count, so %goes is the same in each round: with %own = 5, %next stays 4,
  // below 100.
  EXPECT_EQ(ask("i32", "0", "xor i32 %own, 1", "icmp slt", "100"), LoopEnding::MayNotEnd);
}

} // namespace zgpu
