/*
 * Checks how the statistics of two pieces of code are joined, and which wave size follows from
 * recorded work and a register count. The second test gives each case a target machine of its own,
 * records one function's counts in its Waves and then asks finalizeWaveSizeMode for the mode.
 */
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/WaveSizeStats.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;
using Stats = WaveSizeStats;

TEST(WaveSizeStats, PositionsMoveWhenCountsAreAdded) {
  Stats First, Second;
  First[Stats::Instructions] = 10;
  First[Stats::BaryExtent] = 7;
  Second[Stats::Instructions] = 5;
  Second[Stats::BaryExtent] = 3;
  // Neither side has set this position, so the sum has none either, which reads as -1.
  EXPECT_EQ(int(addWaveSizeStats(First, Second)[Stats::LastEndOfInput]), -1);
  Second[Stats::LastEndOfInput] = 2;
  Stats Sum = addWaveSizeStats(First, Second);
  // A position in the second part moves behind the instructions of the first: 10 + 2 = 12.
  EXPECT_EQ(Sum[Stats::LastEndOfInput], 12u);
  // An extent is the larger of the two, 7, and not their sum.
  EXPECT_EQ(Sum[Stats::BaryExtent], 7u);
  EXPECT_EQ(Sum[Stats::Instructions], 15u);
}

// The choice that the encoder gets, for a fragment shader whose registers leave as many fibers in
// flight with single waves as with double ones.
TEST(WaveSizeStats, WorkDecidesTheWaveSize) {
  SMDiagnostic Problem;
  LLVMContext Context;
  auto M = parseAssemblyString(
      "@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>\n"
      "define void @main() { ret void }",
      Problem, Context);
  ChipSelectionScope Chip;
  ASSERT_TRUE(selectChip(0x51010000));
  StringRef Triple = "q100v1-mobile-win32";
  // The second and third cases differ only in their registers. The last has no work at all, so its
  // 60 registers have to decide.
  const struct {
    unsigned FullPairs, Samples, Registers;
  } Cases[] = {{1000, 0, 4}, {10, 40, 4}, {10, 40, 40}, {0, 0, 60}};
  std::vector<unsigned> Modes;
  for (const auto &Case : Cases) {
    std::unique_ptr<ZGPUTargetMachine> TM(static_cast<ZGPUTargetMachine *>(
        findZGPUTarget(Triple)->createTargetMachine(Triple, "zgpu", "", TargetOptions(), None)));
    MachineModuleInfo MMI(TM.get());
    TM->getCompileOptions().EnableWaveSizeStats = true;
    Stats S;
    S[Stats::FullPairs] = Case.FullPairs;
    S[Stats::Samples] = Case.Samples;
    S[Stats::Instructions] = Case.FullPairs + Case.Samples;
    TM->Waves.recordFunctionWaveStats(S);
    Modes.push_back(finalizeWaveSizeMode(*TM, Case.Registers, *M));
    // Each case must reach a decision, but only the last one's is fixed below.
    EXPECT_NE(Modes.back(), unsigned(Wavesize_Unknown));
  }
  EXPECT_EQ(Modes.back(), unsigned(Wavesize_Single)); // more registers than a double wave has
}
