#include "Foundation/Context.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/GpuAA.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

// 8388608 is named address space 0, and so on. The first two may share memory, the third is the
// space of a shared variable.
static constexpr const char *Lists = R"(
  @ubo = external addrspace(8388608) global i32
  @ssbo = external addrspace(8388609) global i32
  @tile = external addrspace(8388610) global i32
  !zgpu.named_addrspace.bases = !{!0, !1, !2}
  !0 = !{i32 addrspace(8388608)* @ubo}
  !1 = !{i32 addrspace(8388609)* @ssbo}
  !2 = !{i32 addrspace(8388610)* @tile}
  !zgpu.symbols.shared = !{!2}
  !zgpu.glsl.addrspace.alias.set = !{!3}
  !3 = !{i32 8388608, i32 8388609}
)";

/// Do the addresses of the two loads in f alias?
static AliasResult getAlias(LLVMContext &Context, const Twine &FirstPointer,
                            const Twine &SecondPointer) {
  SMDiagnostic Problem;
  auto M = parseAssemblyString((Lists + Twine(R"(
    define void @f(i32* %p0, i32 addrspace(1)* %p1, i32 addrspace(2)* %p2, i32 addrspace(3)* %p3,
                   i32 addrspace(4)* %p4, i32 addrspace(5)* %p5, i32 addrspace(8388608)* %n0,
                   i32 addrspace(8388609)* %n1, i32 addrspace(8388610)* %n2) {
      load )") + FirstPointer + "\n load " +
                                SecondPointer + "\n ret void }")
                                   .str(),
                               Problem, Context);
  EXPECT_TRUE(M) << Problem.getMessage().str();
  auto First = inst_begin(M->getFunction("f"));
  GpuAA AA(*M);
  SimpleAAQueryInfo Query;
  AliasResult Result =
      AA.alias(MemoryLocation::get(&*First), MemoryLocation::get(&*std::next(First)), Query);
  return Result;
}

TEST(GpuAA, AddressSpaces) {
  const struct {
    const char *A, *B;
    bool MayMeet;
  } Cases[] = {
      {"i32, i32 addrspace(2)* %p2", "i32, i32 addrspace(4)* %p4", false},
      {"i32, i32 addrspace(1)* %p1", "i32, i32 addrspace(3)* %p3", false},
      {"i32, i32 addrspace(1)* %p1", "i32, i32 addrspace(4)* %p4", true},
      {"i32, i32 addrspace(5)* %p5", "i32, i32* %p0", false},
      {"i32, i32 addrspace(8388608)* %n0", "i32, i32 addrspace(8388609)* %n1", true},
      {"i32, i32 addrspace(8388608)* %n0", "i32, i32 addrspace(8388610)* %n2", false},
      {"i32, i32 addrspace(8388608)* %n0", "i32, i32 addrspace(1)* %p1", true},
      {"i32, i32 addrspace(1)* %p1", "i32, i32 addrspace(8388610)* %n2", false},
      {"i32, i32 addrspace(8388610)* %n2", "i32, i32 addrspace(3)* %p3", true},
      {"i32, i32 addrspace(3)* %p3", "i32, i32 addrspace(8388609)* %n1", false},
  };
  LLVMContext GPU, Other;
  setTargetTriple(GPU, "zgpu");
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.B);
    EXPECT_EQ(getAlias(GPU, Case.A, Case.B),
              Case.MayMeet ? AliasResult::MayAlias : AliasResult::NoAlias);
    EXPECT_EQ(getAlias(Other, Case.A, Case.B), AliasResult::MayAlias);
  }
}

TEST(GpuAA, ConstantAddresses) {
  const struct {
    const char *A, *B;
    bool MayMeet;
  } Cases[] = {
      {"<4 x i32>, <4 x i32>* inttoptr (i32 8 to <4 x i32>*)",
       "<4 x i32>, <4 x i32>* inttoptr (i32 24 to <4 x i32>*)", false},
      {"<8 x i32>, <8 x i32>* inttoptr (i32 8 to <8 x i32>*)",
       "<8 x i32>, <8 x i32>* inttoptr (i32 24 to <8 x i32>*)", true},
      // Below the pointer, only the size of the access there counts.
      {"i32, i32* getelementptr (i32, i32* null, i32 4)", "i32, i32* inttoptr (i32 12 to i32*)",
       false},
      {"i32, i32* getelementptr (i32, i32* null, i32 4)", "i32, i32* inttoptr (i32 14 to i32*)",
       true},
      // Global memory has no fixed layout.
      {"i32, i32 addrspace(1)* inttoptr (i32 8 to i32 addrspace(1)*)",
       "i32, i32 addrspace(1)* inttoptr (i32 24 to i32 addrspace(1)*)", true},
  };
  LLVMContext Context;
  for (const auto &Case : Cases)
    EXPECT_EQ(getAlias(Context, Case.A, Case.B),
              Case.MayMeet ? AliasResult::MayAlias : AliasResult::NoAlias)
        << Case.B;
}
