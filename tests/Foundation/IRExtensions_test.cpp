/*
 * Checks what the project adds to LLVM's IR: memory scopes kept in syncscope names, attributes
 * kept as strings and as a 64-bit mask, and settings kept in globals, metadata and module flags.
 * Modules are mostly parsed from small texts, read through the queries and compared with a table.
 * Failures that would end a compilation are caught with runProtected, which returns the message.
 */
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassTuning.h"
#include "Foundation/Recovery.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

// Gives null for a text that doesn't parse and puts LLVM's message into the failure.
static std::unique_ptr<Module> parse(LLVMContext &Context, const Twine &Text) {
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(Text.str(), Problem, Context);
  EXPECT_TRUE(M) << Problem.getMessage().str();
  return M;
}

TEST(IRExtensions, SyncScopes) {
  // A scope name holds the scope's number, the sum of the memory types and letters for flags:
  // zgpu.3.5 is the work group with types 1 and 4. CrossThread without types is LLVM's default and
  // has no name.
  const struct {
    Sync S;
    const char *Scope;
  } Cases[] = {
      {{MemoryScope::SingleThread}, "syncscope(\"singlethread\") "},
      {{MemoryScope::CrossThread}, ""},
      {{MemoryScope::Device}, "syncscope(\"zgpu.2.0\") "},
      {{MemoryScope::WorkGroup, MemoryType::Uniform | MemoryType::WorkGroup},
       "syncscope(\"zgpu.3.5\") "},
      {{MemoryScope::CrossThread, MemoryType::Output, true, true}, "syncscope(\"zgpu.1.64rw\") "},
  };
  LLVMContext Context;
  for (const auto &Case : Cases) {
    auto M =
        parse(Context, "define void @f() { fence " + Twine(Case.Scope) + "seq_cst\n ret void }");
    auto *Fence = cast<FenceInst>(&M->getFunction("f")->front().front());
    // LLVM gives out scope ids for each context by name, so equal ids mean that encodeSync built
    // the same name as the text.
    EXPECT_EQ(encodeSync(Context, Case.S), Fence->getSyncScopeID());
    EXPECT_TRUE(getSync(*Fence) == Case.S) << Case.Scope;
    EXPECT_EQ(getMemoryOrdering(*Fence), MemoryOrdering::SequentiallyConsistent);

    // Orderings that LLVM doesn't have come back, too.
    for (MemoryOrdering Ordering :
         {MemoryOrdering::Release, MemoryOrdering::AcquireReleaseMakeVisible,
          MemoryOrdering::None}) {
      Sync S = Case.S;
      Fence->setOrdering(getIROrdering(Ordering, S, /*IsFence=*/true));
      // The fence gets nothing but an LLVM ordering and a scope, so what the ordering can't say
      // has to travel in the scope. That is why S passes through getIROrdering before it is
      // encoded.
      Fence->setSyncScopeID(encodeSync(Context, S));
      EXPECT_EQ(getMemoryOrdering(*Fence), Ordering);
    }
  }

  // LLVM has 256 numbers for scopes and would silently begin again.
  std::optional<std::string> Failure = runProtected([&] {
    // 256 more names on top of those already in this context can't fit into LLVM's 8-bit ids.
    for (unsigned Types = 0; Types < 256; ++Types)
      encodeSync(Context, {MemoryScope::AllSVMDevices, Types});
  });
  EXPECT_EQ(Failure, "The module has too many different memory scopes");
  // Scopes from before the failure must still be readable.
  EXPECT_TRUE(decodeSync(Context, encodeSync(Context, Cases[3].S)) == Cases[3].S);
}

TEST(IRExtensions, Attributes) {
  // Alignments are stored as their logarithm plus one: 3 << 16 is align 4 and 5 << 26 is
  // alignstack(16), while 5 << 58 is the plain number 5. One bit may print two names, as 1 << 36
  // does.
  const struct {
    uint64_t Mask;
    const char *Text;
  } Cases[] = {
      {0, ""},
      {1ull << 33 | 1, "zeroext kernel"},
      {3ull << 43, "Acc16Bit 3"},
      {5ull << 58 | 5 << 26 | 3 << 16, "alignstack(16) align 4 SchedulerHint 5"},
      {1ull << 36, "rs_input subgroup_uniform"},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(attributeText(Case.Mask), Case.Text);

  LLVMContext Context;
  auto M = parse(
      Context,
      "define void @f(i32* align 8 noalias \"write_only\" %a) nounwind \"kernel\" { ret void }");
  Function &F = *M->getFunction("f");
  setIRAttribute(F, IRAttribute::Acc16Bit, 2);
  EXPECT_EQ(attributeMask(F.getAttributes().getFnAttrs()), 2ull << 43 | 1ull << 33 | 1 << 5);
  EXPECT_EQ(attributeText(attributeMask(F.getAttributes().getParamAttrs(0))),
            "noalias write_only align 8");
  setIRAttribute(F, IRAttribute::Acc16Bit, 0);
  EXPECT_EQ(getIRAttribute(F, IRAttribute::Acc16Bit), 0u);
}

TEST(ModuleQueries, ShaderLanguage) {
  // Type and Kind are the first two elements of the record. Without a record they are 13 and 16,
  // and an undef kind also gives 16.
  const struct {
    const char *Record;
    unsigned Type, Kind;
    bool Foreign, Kernel, Graphics, Language, Legacy;
  } Cases[] = {
      {"", 13, 16, false, false, false, false, false},
      {"<i32 7, i32 7, i32 0, i32 0>", 7, 7, false, true, false, false, false},
      {"<i32 1, i32 15, i32 0, i32 0>", 1, 15, false, false, true, false, false},
      {"<i32 1, i32 1, i32 0, i32 0>", 1, 1, false, false, true, true, false},
      {"<i32 1, i32 13, i32 0, i32 0>", 1, 13, true, false, false, false, false},
      {"<i32 1, i32 14, i32 0, i32 0>", 1, 14, false, false, false, false, false},
      {"<i32 1, i32 undef, i32 0, i32 0>", 1, 16, false, false, false, false, false},
      {"zeroinitializer", 0, 0, false, false, false, true, true},
  };
  LLVMContext Context;
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Record);
    auto Owner = parse(Context, *Case.Record ? "@__tessaly_gShaderLang = constant <4 x i32> " +
                                                   Twine(Case.Record)
                                             : Twine(""));
    const Module *M = Owner.get();
    EXPECT_EQ(getShaderLangFirstElement(M), Case.Type);
    EXPECT_EQ(getShaderKind(M), Case.Kind);
    EXPECT_EQ(isForeignModule(M), Case.Foreign);
    EXPECT_EQ(isKernelModule(M), Case.Kernel);
    EXPECT_EQ(isGraphicsModule(M), Case.Graphics);
    EXPECT_EQ(isGraphicsLanguageModule(M), Case.Language);
    EXPECT_EQ(isLegacyGraphicsModule(M), Case.Legacy);
  }
}

TEST(ModuleQueries, Kernels) {
  LLVMContext Context;
  auto M = parse(Context, R"(
    define void @attribute() "kernel" { ret void }
    define void @state() "_state_function_" { ret void }
    define void @listed() { ret void }
    define void @cast() { ret void }
    define void @plain() { ret void }
    !opencl.kernels = !{!0, !1, !2}
    !0 = !{}
    !1 = !{i8* bitcast (void ()* @cast to i8*)}
    !2 = !{void ()* @listed, i32 1}
  )");
  // A kernel is marked by either attribute or by an entry of the metadata list that names the
  // function directly. The empty node is passed over, and the bitcast doesn't count.
  for (const char *Name : {"attribute", "state", "listed"})
    EXPECT_TRUE(isKernel(*M->getFunction(Name))) << Name;
  for (const char *Name : {"cast", "plain"})
    EXPECT_FALSE(isKernel(*M->getFunction(Name))) << Name;
}

TEST(PassTuning, LastValueHolds) {
  LLVMContext Context;
  Module M("m", Context);
  EXPECT_FALSE(hasAggregateAlloca(M));
  setScalarReplHasAggregateAlloca(M, 0);
  EXPECT_FALSE(hasAggregateAlloca(M));
  setScalarReplHasAggregateAlloca(M, 1);
  EXPECT_TRUE(hasAggregateAlloca(M));
  setSimplifyCFGFlags(M, 5, 2, 7);
  EXPECT_EQ(getTuningFlag(M, "simplifycfg.support.extra.instr"), 0u);
  EXPECT_EQ(getTuningFlag(M, "simplifycfg.ifconvert.threshold.uniform"), 7u);
  // A flag that was not set gives None, which differs from one set to 0.
  EXPECT_EQ(getTuningFlag(M, "loopunroll.unroll.factor"), None);

  M.setModuleFlag(Module::Error, "loopunroll.unroll.factor", MDString::get(Context, "many"));
  EXPECT_TRUE(runProtected([&] { getTuningFlag(M, "loopunroll.unroll.factor"); }));
}
