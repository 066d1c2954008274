/*
 * Checks how many waves a function may use, which is worked out from the globals and metadata of
 * its module and from the chip when the function's info is made.
 */
#include "../MachineCode.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"

using namespace llvm;
using namespace zgpu;

TEST(MachineFunctionInfo, MaxWaves) {
  ChipSelectionScope Scope;
  ASSERT_TRUE(selectChip(getAllChips().back().getChipId()));
  const unsigned ChipWaves = getTargetFeatures().getUnsignedValue(ChipValue::MaxWaves);

  const std::string Main = "define void @main() { unreachable }\n";
  // Only the first number of the constant varies. The two texts below are left open in the same
  // way, and each case appends its number and the closing bracket.
  auto Language = [](const char *Type) {
    return std::string("@__tessaly_gShaderLang = constant <4 x i32> <i32 ") + Type +
           ", i32 15, i32 0, i32 0>\n";
  };
  const std::string Previous = "!zgpu.previous.vertex.size = !{!0}\n!0 = !{i32 ";
  const std::string Glue = "!zgpu_gluecode = !{}\n@__tessaly_DXMetaInfo = constant [2 x i32] [i32 0, i32 ";
  // A size of 100 or a last word of 64 lowers the limit, a 0 leaves that of the chip.
  const struct {
    std::string IR;
    unsigned MaxWaves;
  } Cases[] = {
      {Main, ChipWaves},
      {Main + Language("8"), std::min(ChipWaves, 256u)},
      {Main + Language("8") + Previous + "100}\n", 2},
      {Main + Language("8") + Previous + "0}\n", ChipWaves},
      {Main + Language("0") + Glue + "64]\n", 4},
      {Main + Language("0") + Glue + "0]\n", ChipWaves},
      {Main + Language("1") + Glue + "64]\n", ChipWaves},
  };
  for (const auto &Case : Cases) {
    MachineCode Code("END 0", "", Case.IR);
    EXPECT_EQ(Code.MF->getInfo<ZGPUMachineFunctionInfo>()->MaxWaves, Case.MaxWaves) << Case.IR;
  }
}
