/*
 * Feeds machine instructions written as text to the InstructionChecker and compares its report
 * with the expected words. Each case selects or keeps a chip, builds a MachineCode, and hands it
 * to validate, which turns the outcome into one string. The first test is about single
 * instructions and their operands, the second about where a function may end.
 */
#include "../MachineCode.h"
#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"

using namespace llvm;
using namespace zgpu;

static constexpr uint32_t KiteChip = 0x01010000, QuailChip = 0x51010000;

/// What the validator says about the code; nothing when all is well.
static std::string validate(MachineCode &Code) {
  // Capturing has to start before the checker runs, or its findings would go to the console. A
  // finding can arrive in two ways, as text on stderr or as the error that runProtected returns.
  // The text wins if there is some, and the error is used only when stderr stayed empty.
  testing::internal::CaptureStderr();
  std::optional<std::string> Error = runProtected([&] { InstructionChecker(*Code.MF).run(); });
  std::string Report = testing::internal::GetCapturedStderr();
  return Report.empty() ? Error.value_or("") : Report;
}

TEST(Validator, FindsWhatTheHardwareCannotDo) {
  // Limits are tried from both sides: as a signed immediate, 1023 and -1024 pass and 1024 doesn't;
  // as an offset of a load, 4095 passes and 4096 doesn't. The same rule can also depend on the
  // instruction, as two constant registers are refused for FADDrr but accepted for FCMP32rr on the
  // same chip.
  const struct {
    uint32_t Chip;
    // A finding is only a part of the report, so it may break off in the middle of a message. Null
    // asks for a report with nothing in it.
    const char *Instr, *Finding; // no finding: must pass
  } Cases[] = {
      // Two sources
      {KiteChip, "$r1_a = FADDrr $c0_x, $c0_y, 1", "NumConstRegsError: # of constant registers"},
      {KiteChip, "$p0_a = FCMP32rr $c0_x, $c0_y, 0, 1", nullptr},
      {QuailChip, "$r1_a = IADDri $r1_a, 1023, 1", nullptr},
      {QuailChip, "$r1_a = IADDri $r1_a, -1024, 1", nullptr},
      {QuailChip, "$r1_a = IADDri $r1_a, 1024, 1", "SImmRangeError: 1024 is out of range."},
      {QuailChip, "$r1_a = IADDri $r1_a, 4294967295, 1", nullptr}, // -1, however it was widened
      {QuailChip, "$r1_a = UADDri $r1_a, 1024, 1", "UImmRangeError: 1024 is out of range."},
      {QuailChip, "$r1_a = FADDri $r1_a, float 3.000000e+00, 1", "FImmRangeError: 3.000000e+00 is"},
      {QuailChip, "$r1_a = FADDri $r1_a, float 5.000000e-01, 1", nullptr},
      {QuailChip, "$r1_a = UADDrr $r2_a, $r3_a, 49", "SrcModNotAllowedError: SMOD.ABSNEG is not"},
      {QuailChip, "$r1_a = ANDrr $r2_a, $r3_a, 49", nullptr},
      {QuailChip, "$r1_a = FADDrr $r2_a, $hr3_a, 1", "SrcRegPrecisionMismatchError: Source reg"},
      {QuailChip, "$r1_a = BARYi 4, $r1_a, $r1_b, 131073", "DstAndSrcHaveSameRegError: Dest"},
      // Three sources, elementary functions
      {QuailChip, "$r1_a = IMAD24rrr $c0_x, $c0_y, $r1_a, 1", "RegClassMismatchError: C0.y: Full "},
      {QuailChip, "$r1_a = MAD32U16irr 3, $ur0_b, $ur0_c, 1", nullptr},
      {QuailChip, "$r1_a = FRCPr $c0_x, 1",
       "RegClassMismatchError: C0.x: Full precision constant: wrong register class. Temporary is "
       "expected."},
      // Moves
      {QuailChip, "$r1_a = IMOVri -70000, 1", nullptr},
      {QuailChip, "$hr1_a = HIMOVri 65536, 1", "UImmRangeError: 65536 is out of range."},
      {QuailChip, "$r1_a = FMOVri half 0xH3C00, 1", "FImmNotAllowedError: float 16 immediate"},
      {QuailChip, "$r1_a = FMOVrr $r2_a, 2049", "DstModNotAllowedError: DMOD.SAT is not allowed."},
      {QuailChip, "$r1_a = CVTr $r2_a, 256, 1", "The correct operand type is Half Register."},
      {QuailChip, "$r1_a = CVTr $r2_a, 261, 2049", nullptr}, // a float saturates to an integer
      {QuailChip, "$r1_a, $r1_b, $r1_c, $r1_d = FGATrr $r2_a, $r4_a, $r6_a, $r8_a, 4, 1", nullptr},
      {QuailChip, "$r1_c, $r1_a = ISWZrr $r1_b, $r1_c, 1191, 1", nullptr},
      {QuailChip, "$r1_a = CREATE_REGr $r2_a, 0, 1", "MIOpcodeUndefinedError: MI opcode "},
      // Textures
      {QuailChip,
       "$r1_a, $r1_b, $r1_c, $r1_d = FSAMi $r2_a, $r2_b, $hw_null0, $hw_null0, $hw_null0, "
       "$hw_null0, $hw_null0, "
       "$hw_null0, $hw_null0, 2, 3, 0, 0, 0, 0, 0",
       "InvalidTexDstMask: Expected 15 , Wrong mask: 0"},
      // Memory
      {QuailChip, "$r1_a = FLOADl $r2_a, 4095, 1, 1", nullptr},
      {QuailChip, "$r1_a = FLOADl $r2_a, 4096, 1, 1", "It must be >= -4096 < 4096."},
      {QuailChip, "$r1_a = FLOADl $hw_null0, 4000, 1, 1", "Unsupported addressing mode"},
      {QuailChip, "$r1_a = AADDls32 $r2_a, $r2_b, 0, $hr3_a, 1, 1", "RegClassMismatchError: HR3.X"},
      {QuailChip, "$r1_a = FLOADl $hr2_a, 0, 1, 1", "RegClassMismatchError: HR2.X"},
      {QuailChip, "$r1_a = FLOADl $r2_a, 0, 5, 1", "5: wrong vector size in LDST class"},
      {QuailChip, "$r1_a = FLOADl $r2_a, 0, 1, 131073", "RPTRangeError: Too large RPT. 1 must"},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Instr);
    // The cases mix chips, so the selection is renewed each time, before the code is built.
    ASSERT_TRUE(selectChip(Case.Chip));
    MachineCode Code(Case.Instr);
    // Set for every case, and before the checker runs; the case with an immediate in a MAD32U16 is
    // one that has three sources.
    Code.TM->getCompileOptions().EnableSignedImmInALU3 = true;
    const std::string Report = validate(Code);
    if (Case.Finding)
      EXPECT_TRUE(StringRef(Report).contains(Case.Finding)) << Report;
    else
      EXPECT_EQ(Report, "");
  }
}

TEST(Validator, ProgramsOfOtherLanguagesEndOnce) {
  // The END must exist, and it must be in the last block. With no END there is one message; with
  // an END in bb.0 and bb.1 still to come there is another, even though bb.1 ends properly.
  const std::pair<const char *, const char *> Cases[] = {
      {"NOP 0, 0", "No program end instruction"},
      {"bb.0:\nEND 0\nbb.1:\nEND 0", "Basic block with END instruction is not the last"},
      {"END 0", ""},
  };
  ASSERT_TRUE(selectChip(QuailChip));
  for (auto [Body, Finding] : Cases) {
    SCOPED_TRACE(Body);
    // Brings IR of its own, because the language constant in the module tells what kind of program
    // this is. The cases of the test above do without it.
    MachineCode Code(Body, "",
                     "@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 1, i32 0, i32 0>\n"
                     "define void @main() { ret void }");
    const std::string Report = validate(Code);
    EXPECT_TRUE(*Finding ? StringRef(Report).contains(Finding) : Report.empty())
        << "Report: " << Report;
  }
}
