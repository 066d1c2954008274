/*
 * Tests analyses on small LLVM functions that are written as text, and compares what the analyses
 * say as one string per module. ask() adds the intrinsic declarations, parses the text and runs a
 * Questions pass, which requires the analysis under test and writes each named block and
 * instruction with the answer of a callback behind it. The expected strings therefore depend on
 * the order of blocks and instructions in the text. Two tests work without this path: one changes
 * levels in a UniformityAnalysis that it runs by hand, the other reads metadata lists directly.
 */
#include "Analysis/ControlDependency.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolLookups.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/FormatVariadic.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu {

/// Asks an analysis for all named instructions and blocks of a function.
template <typename AnalysisT> class Questions : public FunctionPass {
public:
  // The pass manager identifies a pass by the address of ID. As a member of the template it exists
  // once per AnalysisT, so two instantiations don't pass for the same pass.
  static char ID;
  using Question = function_ref<std::string(AnalysisT &, const Value &)>;
  // Ask only refers to the caller's callable and Answers to the caller's string, so both have to
  // live until the pass has run.
  Questions(Question Ask, std::string &Answers) : FunctionPass(ID), Ask(Ask), Answers(Answers) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    AU.addRequired<AnalysisT>();
  }
  // Goes through the function in layout order, a block before its own instructions. For a block
  // 'top' that gets '+' the string grows by 'top+ '. Unnamed values such as 'ret' and 'br' are
  // left out, and so are arguments. False means that the IR is as it was.
  bool runOnFunction(Function &F) override {
    auto Add = [&](const Value &V) {
      if (V.hasName())
        Answers += V.getName().str() + Ask(getAnalysis<AnalysisT>(), V) + " ";
    };
    for (const BasicBlock &Block : F) {
      Add(Block);
      for (const Instruction &I : Block)
        Add(I);
    }
    return false;
  }

private:
  Question Ask;
  std::string &Answers;
};
template <typename AnalysisT> char Questions<AnalysisT>::ID = 0;

template <typename AnalysisT>
static std::string ask(std::string Text, typename Questions<AnalysisT>::Question Question) {
  // The legacy pass manager creates required analyses by way of the pass registry, so they must be
  // registered before PM.run.
  registerPasses();
  // The tests call these intrinsics without declaring them. Appending works because LLVM assembly
  // may use a function before its declaration, and it leaves the line numbers of the test's own
  // text as they are.
  Text += R"(
    declare i32 @llvm.opencl.get.local.id(i32) #0
    declare i32 @llvm.opencl.get.group.id(i32) #1
    declare i32 @llvm.zgpu.sub.group.broadcast.int.i32(i32, i32, i32) #0
    declare float @llvm.zgpu.dsx.f32(float) #2
    declare float @llvm.zgpu.floor.f32(float) #0
    declare i32 @llvm.zgpu.preamble.begin() #2
    declare void @llvm.zgpu.preamble.end(i32) #2
    attributes #0 = { nounwind readnone }
    attributes #1 = { nounwind readonly }
    attributes #2 = { nounwind })";
  LLVMContext C;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(Text, Problem, C);
  EXPECT_TRUE(M) << Problem.getMessage().str() << " in line " << Problem.getLineNo() << Text;
  std::string Answers;
  legacy::PassManager PM;
  PM.add(new Questions<AnalysisT>(Question, Answers));
  PM.run(*M);
  return Answers;
}

// Each case gives the level of each named instruction in the order of the text. In the loop that
// is left from its head, %i is 'w' because the fibers still inside have made the same number of
// rounds, while %next in the body is '-'. In the case after it the increment stands in the head
// itself, and there %i and %last are '-'.
TEST(UniformityAnalysis, Levels) {
  struct {
    const char *What, *Text, *Levels; // s: shader, w: wave, q: quad, -: not uniform
  } Cases[] = {
      {"single instructions", R"(
        define void @main(float %c, float addrspace(2)* %p, float addrspace(1)* %g, float* %q) {
          %sum = fadd float %c, 1.0
          %const = load float, float addrspace(2)* %p
          %volatile = load volatile float, float addrspace(2)* %p
          %global = load float, float addrspace(1)* %g
          %marked = load volatile float, float addrspace(1)* %g, !read_only_global_uniform_load !0
          %private = load float, float* %q
          %hinted = load float, float* %q, !zgpu.scalar.analysis.hint !1
          %nohint = load float, float* %q, !zgpu.scalar.analysis.hint !2
          %element = getelementptr float, float addrspace(2)* %p, i32 1
          %slot = alloca float
          %floor = call float @llvm.zgpu.floor.f32(float %const)
          %dx = call float @llvm.zgpu.dsx.f32(float %const)
          %group = call i32 @llvm.opencl.get.group.id(i32 0)
          %twice = add i32 %group, %group
          ret void
        }
        !0 = !{}
        !1 = !{i32 4}
        !2 = !{i32 4, i32 4})",
       "sum:s const:s volatile:- global:- marked:s private:- hinted:s nohint:- element:s slot:- "
       "floor:s dx:q group:w twice:w "},
      {"what a lane broadcasts is shared by the wave", R"(
        define void @main() {
          %id = call i32 @llvm.opencl.get.local.id(i32 0)
          %next = add i32 %id, 1
          %first = call i32 @llvm.zgpu.sub.group.broadcast.int.i32(i32 %next, i32 0, i32 0)
          %after = add i32 %first, 1
          ret void
        })",
       "id:- next:- first:w after:w "},
      {"arguments of functions that shaders call differ between fibers", R"(
        define i32 @helper(i32 %x) {
          %y = add i32 %x, 1
          ret i32 %y
        }
        define void @kernel(i32 %x) "kernel" {
          %z = add i32 %x, 1
          ret void
        })",
       "y:- z:s "},
      {"a branch decides what a PHI node is", R"(
        define void @main(i1 %c) {
        entry:
          %id = call i32 @llvm.opencl.get.local.id(i32 0)
          %odd = trunc i32 %id to i1
          br i1 %odd, label %then, label %join
        then:
          %inside = add i32 2, 3
          br label %join
        join:
          %chosen = phi i32 [ 1, %entry ], [ %inside, %then ]
          %user = add i32 %chosen, 1
          br i1 %c, label %other, label %end
        other:
          br label %end
        end:
          %same = phi i32 [ 1, %join ], [ 2, %other ]
          ret void
        })",
       "id:- odd:- inside:s chosen:- user:- same:s "},
      {"also when those that took it come from a branch that they share", R"(
        define void @main(i1 %c) {
        entry:
          %id = call i32 @llvm.opencl.get.local.id(i32 0)
          %odd = trunc i32 %id to i1
          br i1 %odd, label %then, label %join
        then:
          br i1 %c, label %one, label %two
        one:
          br label %join
        two:
          br label %join
        join:
          %chosen = phi i32 [ 1, %entry ], [ 2, %one ], [ 3, %two ]
          ret void
        })",
       "id:- odd:- chosen:- "},
      {"and when others have left on the way", R"(
        define void @main(i1 %c) {
        entry:
          %id = call i32 @llvm.opencl.get.local.id(i32 0)
          %odd = trunc i32 %id to i1
          br i1 %odd, label %one, label %two
        one:
          br i1 %c, label %one.on, label %gone
        one.on:
          br label %join
        two:
          br i1 %c, label %two.on, label %gone
        two.on:
          br label %join
        join:
          %chosen = phi i32 [ 1, %one.on ], [ 2, %two.on ]
          br i1 %c, label %more, label %both
        more:
          br label %both
        both:
          %same = phi i32 [ 1, %join ], [ 2, %more ]
          br label %end
        gone:
          br label %end
        end:
          ret void
        })",
       "id:- odd:- chosen:- same:s "},
      {"fibers count together until they leave the loop", R"(
        define void @main() {
        entry:
          %n = call i32 @llvm.opencl.get.local.id(i32 0)
          br label %head
        head:
          %i = phi i32 [ 0, %entry ], [ %next, %body ]
          %scaled = mul i32 %i, 4
          %more = icmp slt i32 %i, %n
          br i1 %more, label %body, label %exit
        body:
          %next = add i32 %i, 1
          br label %head
        exit:
          ret void
        })",
       "n:- i:w scaled:w more:- next:- "},
      {"and take different counts with them", R"(
        define void @main() {
        entry:
          %n = call i32 @llvm.opencl.get.local.id(i32 0)
          br label %head
        head:
          %i = phi i32 [ 0, %entry ], [ %next, %head ]
          %next = add i32 %i, 1
          %more = icmp slt i32 %next, %n
          br i1 %more, label %head, label %exit
        exit:
          %last = add i32 %i, 1
          ret void
        })",
       "n:- i:- next:- more:- last:- "},
      {"a branch inside the loop spoils the counter", R"(
        define void @main() {
        entry:
          %n = call i32 @llvm.opencl.get.local.id(i32 0)
          %c = icmp eq i32 %n, 3
          br label %head
        head:
          %i = phi i32 [ 0, %entry ], [ %next, %join ]
          %more = icmp slt i32 %i, %n
          br i1 %more, label %body, label %exit
        body:
          br i1 %c, label %two, label %one
        two:
          %i2 = add i32 %i, 2
          br label %join
        one:
          %i1 = add i32 %i, 1
          br label %join
        join:
          %next = phi i32 [ %i2, %two ], [ %i1, %one ]
          br label %head
        exit:
          ret void
        })",
       "n:- c:- i:- more:- i2:- i1:- next:- "},
      {"the preamble runs once for all", R"(
        define void @main(float* %p) {
        entry:
          %begin = call i32 @llvm.zgpu.preamble.begin()
          %early = load float, float* %p
          call void @llvm.zgpu.preamble.end(i32 0)
          br label %rest
        rest:
          %late = load float, float* %p
          ret void
        })",
       "begin:- early:s late:- "},
  };
  for (auto &Case : Cases) {
    // getLevel gives an index into the string, so 0 has to stand for the shader, 1 for the wave, 2
    // for the quad and 3 for not uniform. A new or moved level needs a change here as well.
    auto Level = [](UniformityAnalysis &UA, const Value &V) -> std::string {
      return isa<BasicBlock>(V) ? "" : std::string(":") + "swq-"[unsigned(UA.getLevel(&V))];
    };
    std::string Answers = ask<UniformityAnalysis>(Case.Text, Level), Levels;
    // Blocks have no level.
    SmallVector<StringRef, 32> Words;
    // -1 sets no limit to the number of pieces, and false drops empty ones, which the space behind
    // the last answer would otherwise leave.
    StringRef(Answers).split(Words, ' ', -1, false);
    for (StringRef Word : Words)
      if (Word.contains(':'))
        Levels += Word.str() + " ";
    EXPECT_EQ(Case.Levels, Levels) << Case.What;
  }
}

TEST(UniformityAnalysis, Regions) {
  // Writes '+' for a block in the uniform region, '?' for one outside the region sets and '-' for
  // the rest. The uniform region is asked first, so a block for which both hold shows '+'.
  // Instructions appear as bare names.
  auto Region = [](UniformityAnalysis &UA, const Value &V) -> std::string {
    auto *Block = dyn_cast<BasicBlock>(&V);
    return !Block                          ? ""
           : UA.isInUniformRegion(Block)   ? "+"
           : UA.isOutsideRegionSets(Block) ? "?"
                                           : "-";
  };
  // The branch in 'top' depends on the local ID. Its direct target 'then' is expected outside the
  // region sets, 'after' inside them but not uniform, and 'join', where both ways meet, uniform
  // again.
  std::string Answers = ask<UniformityAnalysis>(R"(
    define void @main() {
    entry:
      %id = call i32 @llvm.opencl.get.local.id(i32 0)
      %c = icmp eq i32 %id, 0
      br label %top
    top:
      br i1 %c, label %then, label %join
    then:
      br label %after
    after:
      br label %join
    join:
      ret void
    })",
                                                Region);
  EXPECT_EQ("entry+ id c top+ then? after- join+ ", Answers);

  // A branch in a loop without end has no point where its ways meet.
  Answers = ask<UniformityAnalysis>(R"(
    define void @main() {
    entry:
      %id = call i32 @llvm.opencl.get.local.id(i32 0)
      %c = icmp eq i32 %id, 0
      br label %start
    start:
      br i1 %c, label %head, label %exit
    head:
      br i1 %c, label %then, label %latch
    then:
      br label %latch
    latch:
      br label %head
    exit:
      ret void
    })",
                                    Region);
  // Once 'head' is entered 'exit' can't be reached, and the expectation is '?' for the whole
  // function, even for 'entry', which stands before the divergent branch.
  EXPECT_EQ("entry? id c start? head? then? latch? exit? ", Answers);
}

TEST(UniformityAnalysis, KeepsUpWithChanges) {
  LLVMContext C;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(R"(
    define void @main(i32 %x) {
      %a = add i32 %x, 1
      %b = add i32 %a, 1
      %c = add i32 %b, 1
      ret void
    })",
                                                  Problem, C);
  Function *F = M->getFunction("main");
  std::map<StringRef, Instruction *> I;
  for (Instruction &Instruction : instructions(F))
    I[Instruction.getName()] = &Instruction;
  UniformityAnalysis UA; // without a pass manager
  EXPECT_TRUE(UA.runOnFunction(*F));
  EXPECT_TRUE(UA.isInUniformRegion(&F->getEntryBlock()));
  // isUniform says no for an argument and for a constant, though %a, the sum of an argument and a
  // constant, is uniform below. For constants isUniformOrConstant is the question to ask.
  EXPECT_FALSE(UA.isUniform(F->getArg(0)));
  EXPECT_FALSE(UA.isUniform(ConstantInt::getTrue(C)));
  EXPECT_TRUE(UA.isUniformOrConstant(ConstantInt::getTrue(C)));

  // The change must reach the user %c but not the operand %a.
  UA.setNotUniform(I["b"]);
  EXPECT_TRUE(UA.isUniform(I["a"]));
  EXPECT_FALSE(UA.isUniform(I["c"]));
  // The second time it must not stop at what the first one has marked.
  UA.setPerShaderUniform(I["b"]);
  // The first parameter is the one that changes: %c, still not uniform from the step before, takes
  // over the level of %b.
  UA.copyUniformity(I["c"], I["b"]);
  EXPECT_TRUE(UA.isPerShaderUniform(I["c"]));
  UA.setNotUniform(I["a"]);
  EXPECT_FALSE(UA.isUniform(I["c"]));
}

TEST(LazyUniformityAnalysis, WalksUpTheOperands) {
  std::string Text = R"(
    @p = addrspace(2) constant float 1.0
    define void @main(float %x) {
      %v0 = load float, float addrspace(2)* @p
      %dx = call float @llvm.zgpu.dsx.f32(float %v0)
      %arg = fadd float %x, 1.0
  )";
  // Each step uses the one before twice, which doubles the paths; a walk that neither remembers
  // nor bounds its work would hardly end.
  for (unsigned I = 1; I != 27; ++I) // 67 million ways up to the load
    Text += formatv("%v{0} = fadd float %v{1}, %v{1}\n", I, I - 1);
  Text += "ret void }";
  auto Ask = [](LazyUniformityAnalysis &UA, const Value &V) -> std::string {
    return UA.isNotUniform(&V) ? UA.isQuadUniform(&V) ? ":q" : ":-" : "";
  };
  std::string Answers = ask<LazyUniformityAnalysis>(Text, Ask);
  // %arg is '-' here, whereas UniformityAnalysis gives 's' to such a sum of an argument of main.
  EXPECT_NE(std::string::npos, Answers.find("v0 dx:q arg:- v1 ")) << Answers;
  // The walk has a limit: 25 steps away from the load the answer is still uniform, and at 26 it
  // falls back to not uniform.
  EXPECT_NE(std::string::npos, Answers.find("v25 v26:- ")) << Answers;
}

TEST(CtrlDepGraph, FindsTheBranchThatDecides) {
  // 'T<A' says that A decides whether T runs. In the second text both P and Q can lead to B, and
  // the nearer one, Q, is expected. In the third, L decides whether the loop goes round again, so
  // it controls H and also itself. A block that runs in any case, such as J, has no controller.
  struct {
    const char *Text, *Controllers;
  } Cases[] = {
      {R"(define void @main(i1 %c) {
          A: br i1 %c, label %T, label %E
          T: br label %J
          E: br label %J
          J: ret void })",
       "A T<A E<A J "},
      {R"(define void @main(i1 %c) {
          P: br i1 %c, label %B, label %Q
          Q: br i1 %c, label %B, label %J
          B: br label %J
          J: ret void })",
       "P Q<P B<Q J "},
      {R"(define void @main(i1 %c) {
          E: br label %H
          H: br label %L
          L: br i1 %c, label %H, label %X
          X: ret void })",
       "E H<L L<L X "},
  };
  for (auto &Case : Cases)
    EXPECT_EQ(Case.Controllers, ask<CtrlDepGraph>(Case.Text, [](CtrlDepGraph &G, const Value &V) {
                auto *Block = dyn_cast<BasicBlock>(&V);
                BasicBlock *Controller = Block ? G.getControllingBlock(Block) : nullptr;
                return Controller ? "<" + Controller->getName().str() : "";
              }));
}

TEST(SymbolLookups, ReadTheLists) {
  LLVMContext C;
  SMDiagnostic Problem;
  // The fifth operand holds the ID above its low eight bits: 0x8D05 shifted right by 8 is 0x8D.
  // Entry !0 has the same ID but no global, so the lookup has to go on to !1. Entry !2 has another
  // shape and no fifth operand.
  std::unique_ptr<Module> M = parseAssemblyString(R"(
    @a = global i32 0
    @b = global i32 0
    !list = !{!0, !1, !2}
    !0 = !{null, i32 0, i32 0, i64 0, i32 u0x8D00, i32 0, i32 undef, i32 0}
    !1 = !{i32* @a, i32 0, i32 0, i64 0, i32 u0x8D05, i32 0, i32 undef, i32 0}
    !2 = !{i32* @b, <3 x i32> <i32 7, i32 8, i32 9>}
  )",
                                                  Problem, C);
  NamedMDNode *List = M->getNamedMetadata("list");
  EXPECT_EQ(M->getNamedGlobal("a"), findSymbolGlobalById(List, 0x8D));
  // 0x18D and 0x8D agree in their low eight bits, so a comparison of a truncated ID would find @a
  // here.
  EXPECT_EQ(nullptr, findSymbolGlobalById(List, 0x18D));

  CBLocation Location;
  EXPECT_TRUE(decodeCBLocation(List->getOperand(2), Location));
  EXPECT_EQ(M->getNamedGlobal("b"), Location.Global);
  EXPECT_EQ(7u, Location.cbSlot);
  EXPECT_EQ(9u, Location.Offset);
  EXPECT_EQ(0u, Location.Word3);
  // Location still holds slot 7 from the call before. A failed decoding must clear it and not
  // leave old values behind.
  EXPECT_FALSE(decodeCBLocation(List->getOperand(0), Location));
  EXPECT_EQ(0u, Location.cbSlot);
}

} // namespace zgpu
