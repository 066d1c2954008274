// Literals that the shader's preamble writes, because the driver can't.

#include "Backend/Preparation/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Generic/PassRunner.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

// lower() keeps the module in M, so a test can read the metadata after it has the text. The next
// call of lower() replaces that module.
struct LiteralsInPreamble : testing::Test {
  LiteralsInPreamble() {
    selectChip(0x51010000);
    setTargetTriple(Context, Triple);
    TM.reset(static_cast<ZGPUTargetMachine *>(
        findZGPUTarget(Triple)->createTargetMachine(Triple, "", "", TargetOptions(), None)));
    TM->getCompileOptions().EnableLiteralPreloadViaPreamble = true;
  }

  /// Lowers the literals of a compute shader and returns it as text.
  std::string lower(StringRef Shader) {
    // !0 is taken here, so metadata in Shader has to begin at !1.
    const std::string Text = R"(
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
!zgpu.constant_store.limits = !{!0}
!0 = !{i32 192}
)" + Shader.str();
    SMDiagnostic Problem;
    M = parseAssemblyString(Text, Problem, Context);
    // The parser's message takes the place of the function's text, so a test that looks for a line
    // prints it on failure.
    if (!M)
      return Problem.getMessage().str();
    GpuPassManager PM;
    PM.add(createZGPULiteralLoweringPass(TM.get()));
    runPasses(PM, *M);
    std::string Result;
    raw_string_ostream(Result) << *M->getFunction("main");
    return Result;
  }

  static constexpr StringLiteral Triple = "q100v1-mobile-win32";
  // Members are constructed in this order and before the constructor's body, so the scope is there
  // before selectChip is called. Context stands before TM and M because it has to outlive the
  // module.
  ChipSelectionScope Saved;
  LLVMContext Context;
  ThreadContextScope Thread{Context};
  std::unique_ptr<ZGPUTargetMachine> TM;
  std::unique_ptr<Module> M;
};

// Nothing uses the texel. The tests differ in whether this call is there at all.
constexpr char Sample[] =
    "  %texel = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, "
    "i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> undef, i32 undef)\n";

TEST_F(LiteralsInPreamble, OnlyShadersThatSampleGetOne) {
  const std::string Head = "define float @main(float %x, i32 %i) {\nentry:\n  %slot = alloca i32\n";
  const std::string Sum = "  %y = fadd float %x, 1.5\n  %j = add i32 %i, 600\n  ret float %y\n}\n";

  std::string Text = lower(Head + Sample + Sum);
  // The first string spans several lines and so fixes their order: the alloca stays in front, then
  // the preamble begins and the float literal is stored. The last one shows that the addition
  // reads a register in place of 1.5.
  for (const char *Line :
       {"%slot = alloca i32, align 4\n  %preamble_uid = call i32 @llvm.zgpu.preamble.begin()\n"
        "  store float 1.500000e+00, float addrspace(2)* @preamble_fullLiteral0_c32, align 4, "
        "!uniform",
        "  store i32 600, i32 addrspace(2)* @preamble_intLiteral0_c33, align 4, !uniform",
        "  call void @llvm.zgpu.preamble.end(i32 %preamble_uid)\n  br label %main_shader",
        "%y = fadd float %x, %reg_preamble_fullLiteral0_c32"})
    EXPECT_NE(Text.find(Line), std::string::npos) << Line << "\n" << Text;
  ZGPUSymbolInfo Symbol;
  // The second entry belongs to the integer 600, and its location agrees with the c33 in the
  // variable's name.
  ZGPUSymbolInfo::readFromMDNode(M->getNamedMetadata("zgpu.preamble.const")->getOperand(1), Symbol);
  EXPECT_EQ(Symbol.Category, LGT_PREAMBLE_CONST);
  EXPECT_EQ(Symbol.getLocation(), 33u);
}

TEST_F(LiteralsInPreamble, NothingStaysWithoutLiterals) {
  // There is a sample but no literal, so no trace of a preamble may remain and the entry block
  // keeps its name.
  std::string Text = lower("define void @main() {\nentry:\n  %slot = alloca i32\n" +
                           std::string(Sample) + "  ret void\n}\n");
  EXPECT_EQ(Text.find("preamble"), std::string::npos) << Text;
  EXPECT_NE(Text.find("entry:"), std::string::npos) << Text;
  // Here it is the other way round: there is a literal but no sample, and 1.5 stays in the
  // addition.
  Text = lower("define float @main(float %x) {\n  %y = fadd float %x, 1.5\n  ret float %y\n}\n");
  EXPECT_NE(Text.find("fadd float %x, 1.500000e+00"), std::string::npos) << Text;
}

// What the preamble computes comes first, and literals begin behind a whole granule.
TEST_F(LiteralsInPreamble, ConstantsOfThePreambleComeFirst) {
  lower(R"(
define void @main() {
  ret void
}
!zgpu.preamble.const = !{!1, !2, !3}
!1 = !{!"a", i32 29, i32 3, i64 0, i32 4}
!2 = !{!"b", i32 29, i32 2, i64 1048576, i32 4}
!3 = !{!"c", i32 29, i32 4, i64 0, i32 4}
)");
  // The sizes are 3, 2 and 4, so from 32 on the places are 32, 32 + 3 = 35 and 35 + 2 = 37. The
  // second number is bit 20 of the location word, which "b" brings along as 1048576 and which has
  // to survive the placement.
  const std::pair<unsigned, uint64_t> Places[] = {{32, 0}, {35, 1}, {37, 0}};
  for (unsigned I = 0; I != 3; ++I) {
    ZGPUSymbolInfo Symbol;
    ZGPUSymbolInfo::readFromMDNode(M->getNamedMetadata("zgpu.preamble.const")->getOperand(I),
                                   Symbol);
    EXPECT_EQ(Symbol.getLocation(), Places[I].first);
    EXPECT_EQ(Symbol.LocationWord >> 20 & 1, Places[I].second);
    EXPECT_TRUE(Symbol.isPlaced());
  }
  // The last constant ends at 37 + 4 = 41, and the cursor moves on to 48 for the literals.
  EXPECT_EQ(TM->Constants.getConstSlotCursor().next, 48u);
}

} // namespace
