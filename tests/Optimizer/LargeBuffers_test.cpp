#include "Expansion.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

/// The module behind the expansion, of one access with this attribute word.
static std::string expand(StringRef Access, bool LargeBuffersAsTextures) {
  const std::string Text = (R"(
    target triple = "zgpu"
    @__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
    declare <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32, i32, i32, i32)
    declare void @llvm.zgpu.store.uav.i32.v4f32(i32, i32, i32, i32, <4 x float>)
    declare i32 @llvm.zgpu.uav.resinfo.i32(i32, i32, i32)
    define <4 x float> @main(i32 %i, <4 x float> %v) {
      %r = )" + Access + R"(
      ret <4 x float> %v
    })")
                               .str();
  UnifiedExpansionOptions Options;
  Options.LargeBuffersAsTextures = LargeBuffersAsTextures;
  std::string Result;
  std::optional<std::string> Failure = expandModule(
      Text, Options, [&](Module &M) { raw_string_ostream(Result) << *M.getFunction("main"); });
  return Failure ? "failed: " + *Failure : Result;
}

TEST(LargeBuffers, BecomeTextures) {
  const struct {
    const char *Access, *Expected;
  } Cases[] = {
      {"call <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32 22, i32 0, i32 3, i32 %i)",
       "@llvm.zgpu.load.uav.v4f32.v3i32(i32 272, i32 0, i32 3, <3 x i32>"},
      {"call <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32 22, i32 0, i32 3, i32 %i)",
       "phi <4 x float>"},
      {"call i32 @llvm.zgpu.uav.resinfo.i32(i32 6, i32 0, i32 3)", "@llvm.zgpu.get.resbase"},
      // Images of GLSL have no set.
      {"call i32 @llvm.zgpu.uav.resinfo.i32(i32 6, i32 -1, i32 3)",
       "@llvm.zgpu.get.resbase(i32 1057, i32 0, i32 3)"},
      // Without the mark.
      {"call <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32 20, i32 0, i32 3, i32 %i)",
       "@llvm.zgpu.load.uav.v4f32.i32(i32 20"},
  };
  for (const auto &Case : Cases) {
    const std::string Text = expand(Case.Access, true);
    EXPECT_NE(Text.find(Case.Expected), std::string::npos) << Case.Access << '\n' << Text;
    EXPECT_EQ(expand(Case.Access, false).find("resbase"), std::string::npos);
  }
}
