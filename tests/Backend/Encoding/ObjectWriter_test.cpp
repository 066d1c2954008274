// Whole compiles, from IR to the bytes of the object.

#include "Assembly/Disassembler/ObjectListing.h"
#include "Assembly/ShaderObject.h"
#include "Backend/CodeGen/LlcOptions.h"
#include "Backend/Encoding/Object/Records.h"
#include "zcc/LoadLLC.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

struct ObjectWriterTest : testing::Test {
  ObjectWriterTest() {
    LoadLLC(&LLC);
    Options = LLC.createCompiler("q100v1");
    set(4, 0x51010000);
    LLC.setCompilerOption(Options, 9, &Messages);
  }
  ~ObjectWriterTest() override { LLC.destroyCompiler(Options); }
  void set(uint32_t Number, uint32_t Value) { LLC.setCompilerOption(Options, Number, &Value); }

  std::string compile(StringRef IR) {
    char *Object;
    uint32_t Size;
    EXPECT_EQ(LLC.compileIRBuffer(Options, IR.data(), IR.size(), &Object, &Size, nullptr, 0), 0u)
        << Messages.str();
    std::string Bytes(Object, Size);
    delete[] Object;
    return Bytes;
  }

  LlcInterface LLC;
  LlcOptions *Options;
  std::string Text;
  raw_string_ostream Messages{Text};
};

std::string shader(unsigned Type, StringRef Body) {
  return "target triple = \"q100v1-mobile-win32\"\n"
         "@__tessaly_gShaderLang = constant <4 x i32> <i32 " +
         std::to_string(Type) + ", i32 15, i32 0, i32 0>\n" + Body.str() +
         "\n!zgpu.constant_store.limits = !{!99}\n!99 = !{i32 192}\n";
}

} // namespace

TEST_F(ObjectWriterTest, EmptyShaders) {
  for (unsigned Type : {0, 1, 7}) {
    std::string Bytes = compile(shader(Type, "define void @main() { ret void }"));
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Bytes, Object));
    EXPECT_EQ(Object.header.checksum, computeObjectChecksum(Bytes));
    EXPECT_EQ(Object.sections[SECT_STAGE_META_INFO].bytes.size(), 192u);
    EXPECT_TRUE(StringRef(cantFail(listShaderObject(Bytes))).contains("end;"));
  }
}

/// What front ends leave in lists reaches the driver's sections.
TEST_F(ObjectWriterTest, ListsOfFrontEnds) {
  const struct {
    const char *Lists;
    SectionType Section;
    std::vector<uint32_t> Words;
  } Cases[] = {
      // Ranges that touch become one.
      {"!zgpu.screen_coord_tex_usage = !{!0, !1}\n!0 = !{<4 x i32> <i32 5, i32 4, i32 2, i32 1>}\n"
       "!1 = !{<4 x i32> <i32 5, i32 0, i32 4, i32 1>}",
       SECT_SCREEN_COORD_TEXTURES,
       {5, 0, 6, 1}},
      {"!zgpu.screen_coord_tex_usage = !{!0, !1}\n!0 = !{<4 x i32> <i32 5, i32 5, i32 2, i32 1>}\n"
       "!1 = !{<4 x i32> <i32 5, i32 0, i32 4, i32 1>}",
       SECT_SCREEN_COORD_TEXTURES,
       {5, 0, 4, 1, 5, 5, 2, 1}},
      {"!zgpu_const_color_output_data = !{!0}\n"
       "!0 = !{i32 3, float 1.0, float 0.0, float 0.5, float 2.0}",
       SECT_CONST_COLOR_OUTPUTS,
       {3, 0x3F800000, 0, 0x3F000000, 0x40000000}},
      {"!zgpu.bad.locality = !{!0, !0}\n!0 = !{i32 2}",
       SECT_MEMORY_PATTERN_HINTS,
       {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4}},
      {"!zgpu_streamout_ele = !{!0}\n!0 = !{[6 x i32] zeroinitializer}",
       SECT_STREAM_OUTPUT_ELEMENTS,
       {0, 0, 0, 0, 0, 0}},
      // The last node is the usage, the others are buffers; 16 is the driver's own.
      {"!zgpu_binning = !{}\n!zgpu.cb.scs = !{!0, !1, !2}\n!0 = !{i32 3, i32 7, i32 2, i32 5}\n"
       "!1 = !{i32 3, i32 16, i32 2, i32 5}\n!2 = !{i32 8, i32 9}",
       SECT_CONST_BUF_DESCRIPTORS,
       {3, 1, 2, 7, 32, 1, 20, 0, 0, 0, 0, 0}},
      {"!zgpu_binning = !{}\n!zgpu.cb.scs = !{!0}\n!0 = !{i32 8, i32 9}",
       SECT_CONST_BUF_USAGE,
       {8, 9}},
      {"!zgpu.raypipeline.data = !{!0}\n!0 = !{<2 x i32> <i32 1, i32 2>}",
       SECT_RAY_PIPELINE,
       {1, 2, 0, 0, 0, 0, 0, 0}},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Lists);
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(
        compile(shader(1, ("define void @main() { ret void }\n" + Twine(Case.Lists)).str())),
        Object));
    const std::vector<uint8_t> &Bytes = Object.sections[Case.Section].bytes;
    std::vector<uint32_t> Words(Bytes.size() / 4);
    std::memcpy(Words.data(), Bytes.data(), Words.size() * 4);
    EXPECT_EQ(Words, Case.Words);
  }
}

/// A group that waits for all its members runs in double waves when single ones would be too many.
/// The shader learns the size that the driver is told.
TEST_F(ObjectWriterTest, ShadersKnowTheSizeOfTheirWaves) {
  const struct {
    const char *GroupSize;
    uint32_t Mode;
    const char *Code;
  } Cases[] = {{"64", 1, " 64;"}, {"1024", 2, " 128;"}};
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.GroupSize);
    const std::string Bytes = compile(shader(
        7,
        ("declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) nounwind\n"
         "declare void @llvm.tessaly.barrier(i32) nounwind\n"
         "declare i32 @llvm.zgpu.get.subgroup.size.i32() nounwind\n"
         "declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) nounwind\n"
         "define void @main() {\n"
         "  call void @llvm.opencl.reqd.work.group.size(i32 " +
         Twine(Case.GroupSize) +
         ", i32 1, i32 1)\n"
         "  call void @llvm.tessaly.barrier(i32 3)\n"
         "  %s = call i32 @llvm.zgpu.get.subgroup.size.i32()\n"
         "  %v = insertelement <1 x i32> undef, i32 %s, i32 0\n"
         "  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 0, i32 0, <1 x i32> %v)\n"
         "  ret void\n}")
            .str()));
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Bytes, Object));
    const auto &Info = Object.records<ZGPUShaderInfo>(SECT_SHADER_INFO).front();
    EXPECT_EQ(Info.waveSize >> 16, Case.Mode);
    const std::string Listing = cantFail(listShaderObject(Bytes));
    EXPECT_TRUE(StringRef(Listing).contains(Case.Code)) << Listing;
  }
}
