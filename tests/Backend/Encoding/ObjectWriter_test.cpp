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
         "\n!zgpu.constant_store.limits = !{!0}\n!0 = !{i32 192}\n";
}

} // namespace

TEST_F(ObjectWriterTest, EmptyShaders) {
  for (unsigned Type : {0, 1, 7}) {
    std::string Bytes = compile(shader(Type, "define void @main() { ret void }"));
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Bytes, Object));
    EXPECT_EQ(Object.header.checksum, computeObjectChecksum(Bytes));
    EXPECT_EQ(Object.sections[SECT_STAGE_META_INFO].bytes.size(), 192u);
    errs() << cantFail(listShaderObject(Bytes)) << "\n";
  }
}
