//===- NamedPointers_test.cpp - Accesses whose places the request changes ----===//

#include "Foundation/IRText.h"
#include "Foundation/Verifier.h"
#include "Program/NamedPointers/Passes.h"
#include "Request/CompileData.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "gtest/gtest.h"

using namespace llvm;

namespace zcc {

namespace {

/// What the pass makes of `main`.
std::string lower(const char *Source, const NamedPointerOptions &Options) {
  // Context stands before M because locals are destroyed in reverse order, and a module must go
  // before its context.
  LLVMContext Context;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = zgpu::parseModule(Source, Context, Problem);
  EXPECT_TRUE(M) << Problem.getMessage().str();
  legacy::PassManager PM;
  PM.add(createLowerNamedPointersPass(nullptr, nullptr, Options));
  PM.run(*M);
  std::string Text, Problems;
  raw_string_ostream OS(Text), Errors(Problems);
  // verifyModule gives true for a broken module, so false is the good answer. The problems are
  // collected for the message alone.
  EXPECT_FALSE(zgpu::verifyModule(*M, &Errors)) << Errors.str();
  // Only main is printed, so the tests find its instructions and the names of the metadata
  // attached to them, but not the globals or what the metadata holds.
  OS << *M->getFunction("main");
  return OS.str();
}

/// One uniform buffer that each draw binds elsewhere.
constexpr const char *DynamicBuffer = R"(
    target datalayout = "e-p:32:32-i32:32:32-v64:64:64-v96:128:128"
    @__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
    @block = addrspace(8388608) global [4 x <4 x float>] zeroinitializer
    @"$DynamicDescriptorOffsets" = addrspace(8388609) global [3 x i32] zeroinitializer
    @"$DynamicDescriptorUpperBound" = addrspace(8388610) global [3 x i32] zeroinitializer
    define <4 x float> @main() {
      %v = load <4 x float>, <4 x float> addrspace(8388608)* inttoptr (i32 32 to <4 x float> addrspace(8388608)*), align 16
      ret <4 x float> %v
    }
    !zgpu.named_addrspace.bases = !{!0, !1, !2}
    !0 = !{[4 x <4 x float>] addrspace(8388608)* @block}
    !1 = !{[3 x i32] addrspace(8388609)* @"$DynamicDescriptorOffsets"}
    !2 = !{[3 x i32] addrspace(8388610)* @"$DynamicDescriptorUpperBound"}
    !zrodeza_default_ubo_size = !{!6}
    !6 = !{i32 0}
    !zrodeza_cb_locations = !{!3, !4, !5}
    !3 = !{[4 x <4 x float>] addrspace(8388608)* @block, <13 x i32> <i32 2, i32 -1, i32 0, i32 0, i32 64, i32 0, i32 0, i32 0, i32 0, i32 64, i32 1, i32 2, i32 2>}
    !4 = !{[3 x i32] addrspace(8388609)* @"$DynamicDescriptorOffsets", <13 x i32> <i32 14, i32 -1, i32 0, i32 0, i32 24, i32 0, i32 0, i32 -1, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
    !5 = !{[3 x i32] addrspace(8388610)* @"$DynamicDescriptorUpperBound", <13 x i32> <i32 14, i32 -1, i32 12, i32 0, i32 24, i32 0, i32 0, i32 -1, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
  )";

TEST(NamedPointers, EachDrawBindsUniformBuffersElsewhere) {
  // Each case turns on one more option than the one before it. Without patching, the access names
  // the buffer's size, 64 bytes for four vec4. With patching, the offset of the draw comes in.
  // Robust access adds a clamp by imin and imax, and zeros outside need a comparison and a select
  // as well, because a clamped place alone would give data from inside the buffer.
  struct {
    bool IsPatched, IsRobust, GivesZeros;
    std::vector<const char *> Texts;
  } Cases[] = {
      {false, false, false, {"i32 2, i32 2, i32 0, i32 64)"}},
      {true,
       false,
       false,
       {"i32 14, i32 0", "!zgpu.per.draw.offset", "lshr i32", "!zgpu.use.per.draw.offset"}},
      {true, true, false, {"llvm.zgpu.imin", "llvm.zgpu.imax", "!zgpu.use.per.draw.offset"}},
      {true, true, true, {"icmp sge", "llvm.zgpu.imin", "select i1"}},
  };
  for (const auto &Case : Cases) {
    NamedPointerOptions Options;
    Options.IsVulkan = true;
    Options.PerDrawOffsets = Case.IsPatched;
    Options.RobustBufferAccess = Case.IsRobust;
    Options.ReadsZerosOutside = Case.GivesZeros;
    std::string Text = lower(DynamicBuffer, Options);
    size_t Position = 0;
    for (const char *Part : Case.Texts) {
      // The parts must come in the given order, as the search goes on from the last place found.
      Position = Text.find(Part, Position);
      ASSERT_NE(Position, std::string::npos) << Part << " is missing in\n" << Text;
    }
    // Checks the other direction too: without robust access no clamp may appear.
    EXPECT_EQ(Text.find("llvm.zgpu.imin") != std::string::npos, Case.IsRobust);
  }
}

/// Each element has two descriptors, whether uniform blocks are in descriptors or not.
TEST(NamedPointers, ArraysOfStorageBuffersHaveTheStrideOfTheLayout) {
  constexpr const char *Source = R"(
    target datalayout = "e-p:32:32-i32:32:32-v64:64:64-v96:128:128"
    @__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
    @"buffers[0]" = addrspace(8388608) global { i32 } zeroinitializer
    declare i32 @llvm.zgpu.ssbo.index(i32, i32, i32)
    define i32 @main(i32 %i) {
      %a = call i32 @llvm.zgpu.ssbo.index(i32 0, i32 %i, i32 8388608)
      %p = inttoptr i32 %a to i32 addrspace(8388608)*
      %v = load i32, i32 addrspace(8388608)* %p
      ret i32 %v
    }
    !zgpu.named_addrspace.bases = !{!0}
    !0 = !{{ i32 } addrspace(8388608)* @"buffers[0]"}
    !zgpu.symbols.buffer = !{!1}
    !1 = !{{ i32 } addrspace(8388608)* @"buffers[0]", i32 24, i32 1, i64 3758096384, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 1, i32 6, i32 0}
    !zgpu.bindless.uav = !{}
    !zrodeza_default_ubo_size = !{!2}
    !2 = !{i32 0}
  )";
  // The index 1 and the offset 6 repeat numbers in the metadata of the buffer above, so a change
  // on one side has to be made on the other.
  BindGroupElement Buffers;
  Buffers.bindlessIndex = 1;
  Buffers.elementOffset = 6;
  Buffers.elementCount = 2;
  Buffers.slotType = 3;
  // Two descriptors in 128 bytes are 64 bytes for each.
  Buffers.strideInBytes = 128;
  NamedPointerOptions Options;
  Options.IsVulkan = true;
  Options.Bindings = {Buffers};
  const std::string Text = lower(Source, Options);
  // The index counts descriptors, so element %i starts 2 * %i behind the first: element 3 is 6
  // descriptors on. With a factor of 1, element 1 would land on the second descriptor of element
  // 0.
  EXPECT_NE(Text.find("mul i32 %i, 2"), std::string::npos) << Text;
}

} // namespace

} // namespace zcc
