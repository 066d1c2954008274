// Predicated branches and the repairs for single chips: code in, code out.

#include "../MachineCode.h"
#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"

using namespace llvm;
using namespace zgpu;

namespace {

// Chip IDs for selectChip. Kite and LateKite both turn short branches into predicated arms, but in
// the table below the LateKite row also ends with a NOP 6 where the arms join.
enum : uint32_t { Quail = 0x51010000, Kite = 0x01050000, LateKite = 0x01130000, Loon = 0x02040000 };

// One row of the table below. Before is parsed, SetUp changes the options or the function, and the
// text of the whole function after the pass has to equal After. SetUp does nothing unless a row
// gives one, and IR stays empty unless a row needs globals or metadata.
struct PassCase {
  const char *Name;
  uint32_t Chip;
  const char *Before, *After;
  void (*SetUp)(MachineCode &) = [](MachineCode &) {};
  const char *IR = "";
};

// The rows with a barrier in the arm and with a condition from a constant set this too. Their
// unchanged branch then shows that the pass declined, not that the option was off.
void allowPredication(MachineCode &Code) { Code.TM->getCompileOptions().EnablePredication = true; }
// Sets both alias options. The row with registers already in a row sets them as well, so that its
// unchanged sample comes from the operands and not from a disabled option.
void allowAliases(MachineCode &Code) {
  Code.TM->getCompileOptions().EnableAliasTP = Code.TM->getCompileOptions().EnableMultiAlias = true;
}
// Needs a parsed function, since block 0 itself becomes the preamble. That is why it is a SetUp
// function and not part of the input text.
void makePreamble(MachineCode &Code) {
  setPreamble(*Code.MF, &Code.getBlock(0));
  Code.TM->getCompileOptions().EnableEarlyPreamble = true;
}

// The compared value comes from a general register, so fibers may differ in $p0_a. The row where
// all fibers go the same way compares $c1_x instead and keeps its branch.
#define COMPARE "$p0_a = FCMP32pri $r0_a, 0, 4, 1\n"
#define ADD(Reg) Reg " = FADDrr $r4_a, $r4_a, 1\n"
// First and Second are the leading two of the register operands and Mods is the last operand. The
// alias rows vary just these: a sample with 4097 gets an ALIAS in front that takes over the 4097,
// and the sample itself is left with 1.
#define SAMPLE(First, Second, Mods)                                                                \
  "$r8_a, $r8_b, $r8_c, $r8_d = FSAMi " First ", " Second ", $hw_null0, $hw_null0, $hw_null0, "    \
  "$hw_null0, $hw_null0, $hw_null0, $hw_null0, 2, 3, 0, 0, 0, 0, " Mods "\n"
#define SCALAR_LOAD "$ur1_a, $ur1_b, $ur1_c, $ur1_d = LDCAUii 0, 0, 0, 4, 0, 0, 1\n"

// In the one-arm row the branch skips bb.1 where $p0_a holds, so the arm runs under PREDF. The
// 12289 of the branch moves to a NOP in front, and PREDF carries 1. With two arms and the
// condition inverted, PREDT opens the first arm, PREDF the second, and PREDE stands where they
// join. Two rows put a NOP before SHPE: one has a scalar load and 256 in its metadata, the other
// no load and 257.
const PassCase Cases[] = {
    {"one arm", Kite,
     "bb.0:\n" COMPARE "BRANCH $p0_a, %bb.2, 12289\nbb.1:\n" ADD("$r1_a") "bb.2:\nEND 1",
     "bb.0:\n" COMPARE
     "NOP 0, 12289\nPREDF $p0_a, %bb.2, 1\nbb.1:\n" ADD("$r1_a") "PREDE $p0_a, 1\nbb.2:\nEND 1\n",
     allowPredication},
    {"two arms, the condition inverted, with the extra time that some chips want", LateKite,
     "bb.0:\n" COMPARE "BRANCH $p0_a, %bb.2, 17\nbb.1:\n" ADD("$r1_a") "JUMP %bb.3, 1\nbb.2:\n" ADD(
         "$r1_b") "bb.3:\nEND 1",
     "bb.0:\n" COMPARE
     "PREDT $p0_a, %bb.2, 1\nbb.1:\n" ADD("$r1_a") "PREDF $p0_a, %bb.3, 1\nbb.2:\n" ADD(
         "$r1_b") "PREDE $p0_a, 1\nbb.3:\nNOP 6, 1\nEND 1\n",
     allowPredication},
    {"a barrier in an arm", Kite,
     "bb.0:\n" COMPARE "BRANCH $p0_a, %bb.2, 1\nbb.1:\nBAR 1\nbb.2:\nEND 1",
     "bb.0:\n" COMPARE "BRANCH $p0_a, %bb.2, 1\nbb.1:\nBAR 1\nbb.2:\nEND 1\n", allowPredication},
    {"all fibers go the same way", Kite,
     "bb.0:\n$p0_a = FCMP32pri $c1_x, 0, 4, 1\nBRANCH $p0_a, %bb.2, 1\nbb.1:\n" ADD(
         "$r1_a") "bb.2:\nEND 1",
     "bb.0:\n$p0_a = FCMP32pri $c1_x, 0, 4, 1\nBRANCH $p0_a, %bb.2, 1\nbb.1:\n" ADD(
         "$r1_a") "bb.2:\nEND 1\n",
     allowPredication},
    {"a barrier before the end", Quail, "END 1", "bb.0:\nNOP 6, 12288\nBAR 0\nEND 1\n",
     [](MachineCode &Code) { Code.TM->Waves.ShareMode = true; }},
    {"a chip without faults", Quail,
     "ISTOREgen $r0_a, 0, $r1_a, $hw_null1, $hw_null2, $hw_null3, 1, 1",
     "bb.0:\nISTOREgen $r0_a, 0, $r1_a, $hw_null1, $hw_null2, $hw_null3, 1, 1\n"},
    {"generic stores", Kite, "ISTOREgen $r0_a, 0, $r1_a, $hw_null1, $hw_null2, $hw_null3, 1, 1",
     "bb.0:\nISTOREgen $r0_a, 0, $r1_a, $hw_null1, $hw_null2, $hw_null3, 1, 1\nNOP 0, 8192\n"},
    {"address registers", Kite,
     "$hw_a0 = HIMOVAr $hr0_a, 1\nKILLFIBER $p0_a, 1\n$hw_a0 = HIMOVAr $hr0_a, 1\n"
     "$r0_a = FMAD32arr $r1_a, $hw_a0, 0, $r2_a, $r3_a, 8193",
     "bb.0:\n$hw_a0 = HIMOVAr $hr0_a, 1\nNOP 0, 1\nKILLFIBER $p0_a, 1\n$hw_a0 = HIMOVAr $hr0_a, 1\n"
     "NOP 0, 0\n$r0_a = FMAD32arr $r1_a, $hw_a0, 0, $r2_a, $r3_a, 8193\n"},
    {"varyings without a wait behind them", Kite,
     "$r0_a, $r0_b, $r0_c = LDLVi 0, 3, 1\n$r1_a = FADDrr $r4_a, $r4_a, 8193\n"
     "$r0_a, $r0_b, $r0_c = LDLVi 1, 3, 1\nEND 1",
     "bb.0:\n$r0_a, $r0_b, $r0_c = LDLVi 0, 3, 1\n$r1_a = FADDrr $r4_a, $r4_a, 8193\n"
     "$r0_a, $r0_b, $r0_c = LDLVi 1, 3, 1\nNOP 0, 8193\nEND 1\n"},
    {"uniform registers loaded in a preamble", Kite,
     "bb.0:\n" SCALAR_LOAD "SHPE 12289\nbb.1:\nEND 1",
     "bb.0:\n" SCALAR_LOAD "NOP 0, 4097\nSHPE 12289\nbb.1:\nEND 1\n", makePreamble,
     "define void @main() { ret void }\n!zgpu.constant_store.used = !{!0}\n!0 = !{i32 256}"},
    {"a derivative in two steps", Quail, "$r1_a, $r1_b = DSXPP2D killed $r2_a, $r2_b, 0, 0, 3",
     "bb.0:\nearly-clobber $r1_a, early-clobber $r1_b = DSXPP2D $r2_a, $r2_b, 0, 0, 3\n"
     "early-clobber $r1_a, early-clobber $r1_b = DSXPP2D killed $r2_a, $r2_b, 1, 0, 3\n"},
    {"a constant beside a register", Quail, SAMPLE("$r2_a", "$c3_x", "4097"),
     "bb.0:\n$r2_b, $hw_null1, $hw_null2, $hw_null3 = ALIAS $c3_x, $hw_null0, $hw_null0, "
     "$hw_null0, "
     "4097\n" SAMPLE("$r2_a", "$r2_b", "1"),
     allowAliases},
    {"registers in the wrong order", Quail, SAMPLE("$r2_b", "$r2_a", "1"),
     "bb.0:\n$r40_a, $r40_b, $hw_null2, $hw_null3 = ALIAS $r2_b, $r2_a, $hw_null0, $hw_null0, "
     "1\n" SAMPLE("$r40_a", "$r40_b", "1"),
     allowAliases},
    {"registers in a row, also those of the result", Quail, SAMPLE("$r8_a", "$r8_b", "1"),
     "bb.0:\n" SAMPLE("$r8_a", "$r8_b", "1"), allowAliases},
    {"many constants", Kite, "bb.0:\nSHPE 12289\nbb.1:\nEND 1",
     "bb.0:\nNOP 0, 4097\nSHPE 12289\nbb.1:\nEND 1\n", makePreamble,
     "define void @main() { ret void }\n!zgpu.constant_store.used = !{!0}\n!0 = !{i32 257}"},
};

// Writes the form that the After texts use. A block header appears even if the input had none, so
// a lone END 1 comes out below bb.0:, while live-ins and successors are left out. Flags such as
// killed and early-clobber are printed and therefore compared.
std::string print(const MachineFunction &MF) {
  std::string Text;
  raw_string_ostream OS(Text);
  for (const MachineBasicBlock &MBB : MF) {
    OS << "bb." << MBB.getNumber() << ":\n";
    for (const MachineInstr &MI : MBB)
      MI.print(OS, /*IsStandalone=*/false);
  }
  // The str() of the stream flushes it first, so that Text is complete when it is copied into the
  // result.
  return OS.str();
}

TEST(PostLatency, Cases) {
  ChipSelectionScope Saved;
  for (const PassCase &Case : Cases) {
    selectChip(Case.Chip);
    MachineCode Code(Case.Before, "", Case.IR);
    // Has to stand between parsing and the pass: SetUp reaches into the blocks and the target
    // machine that Code has just built, and the pass reads the options.
    Case.SetUp(Code);
    ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
    EXPECT_EQ(print(*Code.MF), Case.After) << Case.Name;
  }
}

/// The second arm reads its register after the first one ran for other fibers.
TEST(PostLatency, KeepsRegistersForTheSecondArm) {
  ChipSelectionScope Saved;
  selectChip(Kite);
  // Both arms kill $r4_a, which is right as long as a fiber takes one arm or the other. Once the
  // arms are predicated, bb.1 runs on into bb.2 and the first kill would end the register too
  // early.
  MachineCode Code("bb.0:\nliveins: $r0_a, $r4_a\n" COMPARE "BRANCH killed $p0_a, %bb.2, 1\n"
                   "bb.1:\nliveins: $r4_a\n$r1_a = FADDrr killed $r4_a, $r4_a, 1\nJUMP %bb.3, 1\n"
                   "bb.2:\nliveins: $r4_a\n$r1_a = FADDrr $r4_a, killed $r4_a, 1\n"
                   "bb.3:\nliveins: $r1_a\nFAKESTORE $r1_a, $r1_a, 1\nEND 1",
                   "tracksRegLiveness: true\n");
  allowPredication(Code);
  ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
  // The input tracks liveness, so the verifier also notices a read after a kill and a missing
  // live-in.
  EXPECT_TRUE(Code.MF->verify(nullptr, nullptr, /*AbortOnError=*/false));
  EXPECT_FALSE(Code.getBlock(1).front().killsRegister(ZGPU::R4_a));
  EXPECT_TRUE(Code.getBlock(2).front().killsRegister(ZGPU::R4_a));
  // What the first arm wrote to $r1_a has to survive the second arm, which writes the register for
  // the other fibers only. So the register is now live into bb.2 although bb.2 writes it.
  EXPECT_TRUE(Code.getBlock(2).isLiveIn(ZGPU::R1_a));
}

TEST(PostLatency, GathersFromFourPixels) {
  ChipSelectionScope Saved;
  selectChip(Quail);
  std::string Coordinates;
  // The instruction takes 14 registers here: the two coordinates $r2_a and $r2_b, then 12 null
  // registers.
  for (unsigned I = 0; I != 14; ++I)
    Coordinates += I < 2 ? (I ? "$r2_b, " : "$r2_a, ") : "$hw_null0, ";
  MachineCode Code("$r1_a, $r1_b, $r1_c, $r1_d = FSAMGPi " + Coordinates +
                   "2, 3, 0, 7, 0, 0, 0, 15");
  ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
  // One gather goes in and four come out, one for each pixel. The extra operand counts from 0 to 3
  // in the order of the instructions.
  ASSERT_EQ(Code.MF->front().size(), 4u);
  for (unsigned Pixel = 0; Pixel != 4; ++Pixel)
    EXPECT_EQ(ZGPUInstrInfo::getSAMGPExtraOperand(Code[Pixel])->getImm(), Pixel);
}

/// The sum is what counts, and that nothing stands before the end.
TEST(PostLatency, FillsVertexShaders) {
  ChipSelectionScope Saved;
  selectChip(Kite);
  MachineCode Code(ADD("$r0_a") "END 1", "",
                   "@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>\n"
                   "define void @main() { ret void }");
  ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
  // Two instructions go in, so 62 are added to reach 64. With the addition at index 0 and END
  // still at index 1, all of the filling lies behind the end.
  EXPECT_EQ(Code.MF->front().size(), 64u);
  EXPECT_EQ(Code[1].getOpcode(), unsigned(ZGPU::END));
}

/// On these chips a wait follows every so many accesses, unless there was one.
TEST(PostLatency, LimitsAccesses) {
  ChipSelectionScope Saved;
  selectChip(LateKite);
  // Read after selectChip, because the limit is a property of the selected chip.
  const unsigned Limit =
      getTargetFeatures().getUnsignedValue(ChipValue::MaxOutstandingMemoryAccesses);
  std::string Body;
  // There are twice as many loads as the limit allows, and the one at Limit / 2 brings a wait of
  // its own through 4097, which starts the count anew.
  for (unsigned I = 0; I != 2 * Limit; ++I)
    Body += "$r0_a = ILOADg $r4_a, 0, 1, " + std::to_string(I == Limit / 2 ? 4097 : 1) + "\n";
  MachineCode Code(Body);
  ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
  EXPECT_EQ(Code.MF->front().size(), 2 * Limit + 1);
  // With a limit of 8, say, load 4 waits, loads 5 to 12 are the next eight, and the NOP follows at
  // index 13. The three loads left don't reach the limit again, so 16 loads and one NOP make 17.
  EXPECT_EQ(Code[Limit / 2 + 1 + Limit].getOpcode(), unsigned(ZGPU::NOP));
}

/// A store of shared constants names 256 registers, most of them null.
std::string storeSharedConstants(unsigned Count) {
  std::string Text;
  for (unsigned I = 0; I != 256; ++I) {
    // Register 5, for example, is $c1_y: 5 / 4 is the row and 5 % 4 the letter. The text is made a
    // string within the same expression because a Twine only refers to its temporaries.
    Text += I < Count ? ("$c" + Twine(I / 4) + "_" + StringRef("xyzw").substr(I % 4, 1)).str()
                      : "$hw_null0";
    Text += I == 255 ? " = " : ", ";
  }
  // Count is the operand before the last, which the test below reads back.
  return Text + "FSTOREsc 1, " + std::to_string(Count) + ", 1\n";
}

TEST(PostLatency, RepeatsLastPreambleStore) {
  ChipSelectionScope Saved;
  selectChip(Loon);
  // The stores differ in their counts, 4 and 7, so that the test can tell which one was repeated.
  MachineCode Code("bb.0:\n" + storeSharedConstants(4) + storeSharedConstants(7) +
                       "NOP 0, 1\nSHPE 12289\nbb.1:\nEND 1",
                   "", "define void @main() { ret void }\n!zgpu.constant_store.used = !{}");
  makePreamble(Code);
  ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
  // The copy follows the store of 7 and precedes the NOP. It stores a single constant: operand 0
  // is still the first one, but operand 6, which was $c1_z in the original, is null. The original
  // keeps its 7.
  const MachineInstr &Copy = Code[2];
  ASSERT_EQ(Copy.getOpcode(), unsigned(ZGPU::FSTOREsc));
  EXPECT_EQ(ZGPUInstrInfo::getPenultimateOperandImm(Copy), 1u);
  EXPECT_EQ(Copy.getOperand(0).getReg(), Register(ZGPU::constFull(0)));
  EXPECT_EQ(Copy.getOperand(6).getReg(), Register(ZGPU::HW_NULL0));
  EXPECT_EQ(ZGPUInstrInfo::getPenultimateOperandImm(Code[1]), 7u);
  EXPECT_EQ(Code[3].getOpcode(), unsigned(ZGPU::NOP));
}

/// The sample is in a block of its own that nothing leads to.
TEST(PostLatency, PlacesDummySample) {
  ChipSelectionScope Saved;
  selectChip(Loon);
  const std::string Alias = "$r0_a, $r0_b, $r0_c, $r0_d = ALIAS $c1_x, $c1_y, $c1_z, $c1_w, 1\n";
  const std::string Sample =
      "$r1_a, $r1_b, $r1_c, $r1_d = FSAMi $r4_a, $r4_b, $hw_null0, $hw_null1, "
      "$hw_null2, 0, 0, 0, 0, 3, 3, 0, 0, 0, 0, 15\n";
  // The distance between the ALIAS and the sample decides. With 14 additions the function stays
  // one block, with 15 it gets the dummy sample.
  for (unsigned Between : {14, 15}) {
    std::string Body = Alias;
    for (unsigned I = 0; I != Between; ++I)
      Body += ADD("$r0_a");
    MachineCode Code(Body + Sample + "END 1");
    ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
    ASSERT_EQ(Code.MF->size(), Between == 14 ? 1u : 3u);
    if (Between == 15) {
      // The jump comes first and leads past the block of the dummy sample. That makes three
      // blocks: the jump, the dummy and the old code.
      EXPECT_TRUE(FLOWInstrInfo::isJump(Code[0]));
      EXPECT_EQ(Code[1].getOpcode(), unsigned(ZGPU::FSAMiA1));
      EXPECT_TRUE(Code[1].getParent()->pred_empty());
    }
  }
}

} // namespace
