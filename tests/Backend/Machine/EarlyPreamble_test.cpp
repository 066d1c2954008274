// Which preambles the scalar pipe can run, and what becomes of them.

#include "../MachineCode.h"
#include "Backend/CodeGen/CompileDriver.h"
#include "Backend/Machine/ZGPUEarlyPreamble.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"
#include "llvm/AsmParser/Parser.h"

using namespace llvm;
using namespace zgpu;

namespace {

// The entry can leave for bb.2 through SHPS or GETONE. What a test writes after START is the
// preamble, bb.1, up to END_OF_PREAMBLE, and what follows that is the shader itself, bb.2.
#define START "bb.0:\nSHPS %bb.2, 1\nGETONE %bb.2, 1\nbb.1:\n"
#define END_OF_PREAMBLE "SHPE 1\nbb.2:\n"

// A parsed function with the options and the preamble mark that the pass looks for. The body must
// have a bb.1, since the constructor marks that block.
struct Function {
  explicit Function(const std::string &Body) : Code(Body) {
    setPreamble(*Code.MF, &Code.getBlock(1));
    Code.TM->getCompileOptions().EnableEarlyPreamble = true;
    Code.TM->getCompileOptions().RegAllocKind = GlobalAllocator;
    // Puts the cursor so far that no constant is left for values without a uniform register. A
    // test that wants some sets it back before run().
    Code.TM->Constants.getConstSlotCursor().next = 2048;
  }
  // The pass reports a refusal by clearing the option that the constructor set, so true means that
  // the preamble was accepted.
  bool run() {
    ZGPUEarlyPreamble().runOnMachineFunction(*Code.MF);
    return Code.TM->getCompileOptions().EnableEarlyPreamble;
  }
  MachineCode Code;
};

// The chip is selected anew before each test, and Saved lives as long as the fixture, thus around
// the whole test body.
class EarlyPreamble : public testing::Test {
  void SetUp() override { selectChip(0x51010000); }
  ChipSelectionScope Saved;
};

/// The multiply-add's modifiers: absolute first source, negated second one, negated absolute third
/// one.
TEST_F(EarlyPreamble, MovesIntoUniformRegisters) {
  Function F(START "%0:fullrc, %1:fullrc, %2:fullrc, %3:fullrc = LDCAii 0, 0, 0, 4, 0, 0, 1\n"
                   "%4:fullrc = FMAD32rri %0, %1, 1065353216, 865\n"
                   "$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc %4, %1, %2, %3, 4, 1\n" END_OF_PREAMBLE
                   "%5:fullrc = FADDrr $c5_x, $c5_y, 1\nEND 1");
  EXPECT_TRUE(F.run());
  // The load and the arithmetic change to uniform registers, and the multiply-add is split, with
  // %6 as the new value between. Its 865 is 1 + 32 + 64 + 256 + 512. The multiply keeps 1, 32 and
  // 64 for its two sources, which is 97. The third source is the second one of the addition, so
  // its 256 and 512 become 64 and 128, which gives 193.
  EXPECT_EQ(F.Code.print(1),
            "%0:ugprc, %1:ugprc, %2:ugprc, %3:ugprc = LDCAUii 0, 0, 0, 4, 0, 0, 1\n"
            "%6:ugprc = FMULrr %0, %1, 97\n"
            "%4:ugprc = FADDri %6, 1065353216, 193\n"
            "$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc %4, %1, %2, %3, 4, 1\n"
            "SHPE 1\n");
  // The shader keeps its register class and reads the same constants as before.
  EXPECT_EQ(F.Code.print(2), "%5:fullrc = FADDrr $c5_x, $c5_y, 1\nEND 1\n");
}

// Each instruction is alone in its preamble, so it must be the cause of the refusal: a 16-bit
// multiply-add, a load from memory, and a read of the physical register $r1_a.
TEST_F(EarlyPreamble, Refuses) {
  for (const char *Instr : {"IMAD16rrr $c1_x, $c1_y, $c1_z, 1", // can't be split
                            "ILOADg $c1_x, 0, 1, 1", "FADDrr $r1_a, $r1_a, 1"})
    EXPECT_FALSE(
        Function(START "%0:fullrc = " + std::string(Instr) + "\n" END_OF_PREAMBLE "END 1").run())
        << Instr;
}

/// There are 32 uniform registers, and here no constant is left.
TEST_F(EarlyPreamble, NeedsRoom) {
  // All values are computed before the first store, so they are alive at the same time. 31 of them
  // fit, while 32 are refused.
  for (unsigned Values : {31, 32}) {
    std::string Text = START;
    for (unsigned I = 0; I != Values; ++I)
      Text += "%" + std::to_string(I) + ":fullrc = FADDrr $c1_x, $c1_y, 1\n";
    for (unsigned I = 0; I < Values; I += 4) {
      Text += "$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc ";
      // Each store takes four values. With 31 of them the last store starts at 28 and would reach
      // for %31, so the index is held at 30.
      for (unsigned J = 0; J != 4; ++J)
        Text += "%" + std::to_string(std::min(I + J, Values - 1)) + ", ";
      Text += "4, 1\n";
    }
    EXPECT_EQ(Function(Text + END_OF_PREAMBLE "END 1").run(), Values == 31);
  }
}

/// What has no uniform register takes a constant, and the driver says how many the stage has.
TEST_F(EarlyPreamble, KeepsToTheConstantsOfTheStage) {
  // Again all 40 values are alive before the first store, more than there are uniform registers,
  // so some need constants. The two limits lie on either side of what that takes.
  for (unsigned Rows : {34, 35}) {
    std::string Text = START;
    for (unsigned I = 0; I != 40; ++I)
      Text += "%" + std::to_string(I) + ":fullrc = FADDrr $c1_x, $c1_y, 1\n";
    for (unsigned I = 0; I != 40; ++I)
      Text += "$c5_x, $hw_null0, $hw_null0, $hw_null0 = FSTOREc %" + std::to_string(I) +
              ", $hw_null0, $hw_null1, $hw_null2, 1, 1\n";
    Function F(Text + END_OF_PREAMBLE "END 1");
    // Replaces the 2048 of the constructor. Otherwise no constant would be left and the limit of
    // the stage would make no difference.
    F.Code.TM->Constants.getConstSlotCursor().next = 100;
    setNamedInt(*F.Code.MF->getFunction().getParent(), ModuleName::ConstantStoreLimits, Rows);
    EXPECT_EQ(F.run(), Rows == 35) << Rows;
  }
}

/// What the entry computes goes to where it is needed, twice when both sides need it.
TEST_F(EarlyPreamble, EmptiesTheEntry) {
  // The preamble needs %1 and through it %0, the shader needs %1 and %2. So the first two are
  // wanted on both sides and %2 only in the shader.
  Function F(
      "bb.0:\n%0:fullrc = IMOVri 1, 1\n%1:fullrc = IADDri %0, 2, 1\n%2:fullrc = IMOVri 3, 1\n"
      "SHPS %bb.2, 1\nGETONE %bb.2, 1\nbb.1:\n"
      "$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc %1, %1, %1, %1, 4, 1\n" END_OF_PREAMBLE
      "FAKESTORE %1, %2, 1\nEND 1");
  EXPECT_TRUE(F.run());
  // Only the two ways out of the entry remain.
  EXPECT_EQ(F.Code.print(0), "SHPS %bb.2, 1\nGETONE %bb.2, 1\n");
  // The preamble gets copies under new numbers, %3 for %1 and %4 for %0, so the copy of the
  // operand has the higher number but still stands first. The shader keeps the old numbers and the
  // general registers.
  EXPECT_EQ(F.Code.print(1), "%4:ugprc = IMOVri 1, 1\n%3:ugprc = IADDri %4, 2, 1\n"
                             "$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc %3, %3, %3, "
                             "%3, 4, 1\nSHPE 1\n");
  EXPECT_EQ(F.Code.print(2), "%0:fullrc = IMOVri 1, 1\n%1:fullrc = IADDri %0, 2, 1\n"
                             "%2:fullrc = IMOVri 3, 1\nFAKESTORE %1, %2, 1\nEND 1\n");
}

/// From the IR to the last pass. A load into the constant file is all that this preamble does.
TEST_F(EarlyPreamble, ComesThroughThePipeline) {
  constexpr char IR[] = R"(
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@block = addrspace(2) constant <8 x i32> <i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 8, i32 0>
define void @main() {
  %begin = call i32 @llvm.zgpu.preamble.begin()
  call void @llvm.zgpu.noptr.ldck(i32 40, i32 30, i32 3, i32 0, i32 2, i32 -1, i32 0), !ldck.def !0
  call void @llvm.zgpu.preamble.end(i32 %begin)
  br label %shader
shader:
  ret void
}
declare i32 @llvm.zgpu.preamble.begin() nounwind
declare void @llvm.zgpu.preamble.end(i32) nounwind
declare void @llvm.zgpu.noptr.ldck(i32, i32, i32, i32, i32, i32, i32) nounwind
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!1}
!zgpu.preamble.const = !{!2}
!0 = !{<8 x i32> addrspace(2)* @block}
!1 = !{i32 192}
!2 = !{<8 x i32> addrspace(2)* @block, i32 29, i32 8, i64 4503599627370656, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}
)";
  LLVMContext Context;
  ThreadContextScope Thread(Context);
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(IR, Problem, Context);
  ASSERT_TRUE(M) << Problem.getMessage().str();
  std::string Text;
  raw_string_ostream OS(Text);
  setTargetTriple(Context, M->getTargetTriple());
  CompileJob Job{LlcOptions(), *M};
  // The driver gets the chip that the fixture selected, and the triple of the module, so that
  // options and IR agree.
  Job.Options.ChipID = getTargetFeatures().getChipId();
  Job.Options.TargetTriple = M->getTargetTriple();
  Job.Options.EnablePreamble = Job.Options.EnableEarlyPreamble = true;
  Job.MachineCode = &OS;
  // A failure inside the compiler comes back as text instead of ending the test program. The next
  // check compares it with an empty string, so that the message appears in the report.
  std::optional<std::string> Failure = runProtected([&] { EXPECT_EQ(compile(Job), 0u); });
  EXPECT_EQ(Failure.value_or(""), "");
  // The scalar ALU writes a1, so the load waits for it.
  EXPECT_NE(OS.str().find("IMOVA1i 160, 1\n    NOP 0, 8193\n"), std::string::npos) << Text;
}

} // namespace
